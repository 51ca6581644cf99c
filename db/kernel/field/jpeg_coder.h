// Bitmaps to JPEG images and back.
//
// A packed device-independent bitmap is one block of memory, little-endian:
//   0   u32  size of this header, 40
//   4   i32  width
//   8   i32  height
//   12  u16  1
//   14  u16  bits per pixel: 1, 4, 8, 16, 24 or 32
//   16  u32  compression: 0
//   20  u32  bytes of the pixels
//   24  i32  pixels per metre, horizontally and (28) vertically
//   32  u32  colours in the table, 0 for all that the pixels can name; (36) u32 0
// Then comes the colour table, 4 bytes a colour: blue, green, red, 0. Pixels of more than 8 bits
// need none. Then the rows of pixels from the bottom up, each filled to a multiple of 4 bytes.
#pragma once

#include <span>
#include <vector>

#include "db/kernel/base/integers.h"

struct FBL_DibInfo {
  u32 width;
  u32 height;
  u32 bitsPerPixel;
  u32 paletteSize;
  u32 pixelsAt;  // offset of the rows
  u32 stride;    // bytes from row to row
  u32 size;      // bytes of the whole bitmap; 0: it is none, or of a form that isn't supported
};

// Reads a header of 40 bytes. Tells how long a bitmap is whose address is all that is known.
FBL_DibInfo AnalyseDib(const void* header);

// Empty when the bitmap isn't supported, too short, or larger than a JPEG image can be.
std::vector<u8> DibToJpeg(std::span<const u8> bitmap, u16 quality);

// Always with 24 bits per pixel. An image that ends early is decoded as far as it goes. Empty for
// what is no JPEG image.
std::vector<u8> JpegToDib(std::span<const u8> jpeg);
