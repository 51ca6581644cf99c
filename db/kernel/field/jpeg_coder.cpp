// libjpeg reports errors by leaving its functions through longjmp. Every function here that calls
// setjmp therefore has plain variables only, and the frames between are libjpeg's own; what has to
// be freed belongs to its callers.
#include "db/kernel/field/jpeg_coder.h"

#include <csetjmp>
#include <cstdio>
#include <cstdlib>

// These need <cstdio>.
#include <jerror.h>
#include <jpeglib.h>

#include "db/kernel/base/byte_order.h"
#include "platform/debug_output.h"

namespace {

constexpr u32 kHeaderSize = 40;
constexpr u32 kLargestBitmap = 1 << 29;  // a few bytes of JPEG can claim to be any size
constexpr u32 kPixelsPerMetre = 2953;

// Rounds a row up to whole groups of 32 bits: 3 pixels of 24 bits are 72 bits, which take 3 groups
// or 12 bytes. The u64 keeps large widths from overflowing.
u64 StrideOf(u32 width, u32 bitsPerPixel) {
  return (u64{width} * bitsPerPixel + 31) / 32 * 4;
}

// ---- Errors

struct ErrorExit {
  jpeg_error_mgr manager;  // first, so that its address is this one's
  std::jmp_buf target;
};

// Takes the place of libjpeg's own output, which would go to stderr.
void OutputMessage(j_common_ptr info) {
  char text[JMSG_LENGTH_MAX];
  info->err->format_message(info, text);
  platform::WriteDebugOutput(text);
}

// libjpeg doesn't expect this to return. The function that set the target must still be running
// when the jump is made.
[[noreturn]] void JpegErrorExit(j_common_ptr info) {
  OutputMessage(info);
  std::longjmp(reinterpret_cast<ErrorExit*>(info->err)->target, 1);
}

jpeg_error_mgr* InitErrorExit(ErrorExit& error) {
  jpeg_std_error(&error.manager);
  error.manager.error_exit = JpegErrorExit;
  error.manager.output_message = OutputMessage;
  return &error.manager;
}

// ---- Coding

// A buffer that grows as the image is written to it.
struct Destination {
  jpeg_destination_mgr manager;  // first, as above
  u8* buffer;
  u32 size;
  u32 capacity;
};

Destination& GetDestination(j_compress_ptr info) {
  return *reinterpret_cast<Destination*>(info->dest);
}

// Called for the first buffer and whenever libjpeg has filled the present one, so all of the old
// capacity is in use. The capacity goes from 0 to 65536 and then doubles.
boolean Enlarge(j_compress_ptr info) {
  Destination& out = GetDestination(info);
  const u32 used = out.capacity;
  const u32 capacity = used != 0 ? 2 * used : 65536;
  // Doubling 2^31 wraps to 0, which fails the comparison and counts as out of memory. After a
  // failed realloc the old buffer still belongs to out and is freed by the Compressor.
  void* const buffer = capacity > used ? std::realloc(out.buffer, capacity) : nullptr;
  // Leaves through the error exit, so the lines below have a buffer.
  if (!buffer) ERREXIT1(info, JERR_OUT_OF_MEMORY, 0);
  out.buffer = static_cast<u8*>(buffer);
  out.capacity = capacity;
  out.manager.next_output_byte = out.buffer + used;
  out.manager.free_in_buffer = capacity - used;
  return TRUE;
}

void StartOutput(j_compress_ptr info) {
  Enlarge(info);
}

void EndOutput(j_compress_ptr info) {
  Destination& out = GetDestination(info);
  // The last buffer is rarely full; what is still free doesn't belong to the image.
  out.size = out.capacity - static_cast<u32>(out.manager.free_in_buffer);
}

// Owns what libjpeg and Enlarge allocate, so that it is freed after a jump too. Not copyable,
// because info points at the error manager inside it.
struct Compressor {
  Compressor() {
    info.err = InitErrorExit(error);
    out.manager.init_destination = StartOutput;
    out.manager.empty_output_buffer = Enlarge;
    out.manager.term_destination = EndOutput;
  }
  Compressor(const Compressor&) = delete;
  Compressor& operator=(const Compressor&) = delete;
  ~Compressor() {
    jpeg_destroy_compress(&info);
    std::free(out.buffer);
  }

  jpeg_compress_struct info{};
  ErrorExit error;
  // Zeroed, because Enlarge starts from a null buffer and a capacity of 0.
  Destination out{};
};

// Rows count from the bottom of the picture. A pixel that names a colour beyond the table has the
// last one.
void DibRowToRgb(const FBL_DibInfo& info, const u8* bitmap, u32 row, u8* out) {
  const u8* const pixels = bitmap + info.pixelsAt + row * info.stride;
  // The colour table ends where the rows begin.
  const u8* const palette = bitmap + info.pixelsAt - 4 * info.paletteSize;
  const auto put = [&out](const u8* color) {
    *out++ = color[2];
    *out++ = color[1];
    *out++ = color[0];
  };
  for (u32 x = 0; x < info.width; ++x) {
    if (info.bitsPerPixel >= 24) {
      put(pixels + x * (info.bitsPerPixel / 8));
    } else if (info.bitsPerPixel == 16) {
      const u32 pixel = Load<u16>(pixels + 2 * x);
      const auto widen = [pixel](u32 shift) {
        // Spreads 5 bits over a byte: 0 becomes 7 and 31 becomes 255.
        return static_cast<u8>((pixel >> shift & 31) * 8 + 7);
      };
      // Blue is in the lowest bits; the array has the order of the table's colours, which put
      // reverses.
      const u8 color[] = {widen(0), widen(5), widen(10)};
      put(color);
    } else {
      const u32 bit = x * info.bitsPerPixel;
      // The leftmost pixel has the highest bits of its byte. With 4 bits, pixel 1 starts at bit 4
      // and is shifted by 0, which gives the low half of byte 0.
      const u32 index =
          pixels[bit / 8] >> (8 - info.bitsPerPixel - bit % 8) & ((1u << info.bitsPerPixel) - 1);
      put(palette + 4 * (index < info.paletteSize ? index : info.paletteSize - 1));
    }
  }
}

bool Encode(Compressor& coder, const FBL_DibInfo& dib, const u8* bitmap, u16 quality, u8* row) {
  if (setjmp(coder.error.target)) return false;
  jpeg_create_compress(&coder.info);
  // Only after jpeg_create_compress, which clears the structure except for the error manager.
  coder.info.dest = &coder.out.manager;
  coder.info.image_width = dib.width;
  coder.info.image_height = dib.height;
  coder.info.input_components = 3;
  coder.info.in_color_space = JCS_RGB;
  // Chooses its settings by the input colour space, so that must be set before.
  jpeg_set_defaults(&coder.info);
  jpeg_set_quality(&coder.info, quality, TRUE);
  jpeg_start_compress(&coder.info, TRUE);
  while (coder.info.next_scanline < dib.height) {
    // JPEG begins with the top row, the bitmap with the bottom one: for a height of 10, scanline 0
    // is row 9.
    DibRowToRgb(dib, bitmap, dib.height - 1 - coder.info.next_scanline, row);
    jpeg_write_scanlines(&coder.info, &row, 1);
  }
  jpeg_finish_compress(&coder.info);
  return true;
}

// ---- Decoding

struct Decompressor {
  Decompressor() { info.err = InitErrorExit(error); }
  Decompressor(const Decompressor&) = delete;
  Decompressor& operator=(const Decompressor&) = delete;
  ~Decompressor() { jpeg_destroy_decompress(&info); }

  // Zeroed, so that destroying it does nothing if the decoder was never created, as for empty
  // input.
  jpeg_decompress_struct info{};
  ErrorExit error;
};

bool ReadHeader(Decompressor& decoder, const u8* jpeg, u32 length) {
  if (setjmp(decoder.error.target)) return false;
  jpeg_create_decompress(&decoder.info);
  jpeg_mem_src(&decoder.info, jpeg, length);  // ends an image whose end is missing
  jpeg_read_header(&decoder.info, TRUE);
  return true;
}

bool Decode(Decompressor& decoder, u8* pixels, u32 stride) {
  // The target set in ReadHeader ended with that function, so a new one is needed before libjpeg
  // is called again.
  if (setjmp(decoder.error.target)) return false;
  // Must stand between reading the header, which sets a default, and starting to decompress.
  decoder.info.out_color_space = JCS_RGB;
  jpeg_start_decompress(&decoder.info);
  while (decoder.info.output_scanline < decoder.info.output_height) {
    u8* row = pixels + (decoder.info.output_height - 1 - decoder.info.output_scanline) * stride;
    jpeg_read_scanlines(&decoder.info, &row, 1);
    // Swaps red and blue in place, as the bitmap wants blue first.
    for (u32 x = 0; x < decoder.info.output_width; ++x, row += 3) {
      const u8 red = row[0];
      row[0] = row[2];
      row[2] = red;
    }
  }
  jpeg_finish_decompress(&decoder.info);
  return true;
}

}  // namespace

FBL_DibInfo AnalyseDib(const void* header) {
  const u8* const bytes = static_cast<const u8*>(header);
  // All zero: returned as it is, its size of 0 means refusal.
  FBL_DibInfo info{};
  const i32 width = Load<i32>(bytes + 4);
  const i32 height = Load<i32>(bytes + 8);
  const u32 depth = Load<u16>(bytes + 14);
  const bool hasDepth =
      depth == 1 || depth == 4 || depth == 8 || depth == 16 || depth == 24 || depth == 32;
  // A negative height, which marks rows stored from the top down, is refused too.
  if (Load<u32>(bytes) != kHeaderSize || width <= 0 || height <= 0 || !hasDepth ||
      Load<u32>(bytes + 16) != 0) {
    return info;
  }
  const u32 colors = Load<u32>(bytes + 32);
  // Without a count, 8 bits or fewer get a full table, such as 256 colours for 8 bits. The table
  // for these depths is therefore never empty, which DibRowToRgb needs for its last colour.
  const u64 paletteSize = colors != 0 ? colors : depth <= 8 ? 1u << depth : 0;
  const u64 stride = StrideOf(width, depth);
  const u64 pixelsAt = kHeaderSize + 4 * paletteSize;
  // The first test keeps the subtraction in the second from wrapping. Together they hold the whole
  // size to 2^29, so the sums below fit in a u32.
  if (pixelsAt > kLargestBitmap || stride * height > kLargestBitmap - pixelsAt) return info;
  info.width = width;
  info.height = height;
  info.bitsPerPixel = depth;
  info.paletteSize = static_cast<u32>(paletteSize);
  info.pixelsAt = static_cast<u32>(pixelsAt);
  info.stride = static_cast<u32>(stride);
  info.size = info.pixelsAt + info.stride * info.height;
  return info;
}

std::vector<u8> DibToJpeg(std::span<const u8> bitmap, u16 quality) {
  // AnalyseDib reads the whole header without knowing the length, so this test comes first.
  if (bitmap.size() < kHeaderSize) return {};
  const FBL_DibInfo info = AnalyseDib(bitmap.data());
  if (info.size == 0 || info.size > bitmap.size()) return {};
  std::vector<u8> row(3 * info.width);
  Compressor coder;
  if (!Encode(coder, info, bitmap.data(), quality, row.data())) return {};
  // Copies the image before coder frees its buffer.
  return {coder.out.buffer, coder.out.buffer + coder.out.size};
}

std::vector<u8> JpegToDib(std::span<const u8> jpeg) {
  Decompressor decoder;
  if (jpeg.empty() || !ReadHeader(decoder, jpeg.data(), static_cast<u32>(jpeg.size()))) return {};
  const u32 width = decoder.info.image_width;
  const u32 height = decoder.info.image_height;
  const u64 stride = StrideOf(width, 24);
  // Tested before allocating, since the dimensions are only what the header claims.
  if (stride * height > kLargestBitmap) return {};
  const u32 imageSize = static_cast<u32>(stride * height);

  // Filled with zeros, which already are the right values for the compression and colour fields
  // that aren't stored below.
  std::vector<u8> bitmap(kHeaderSize + imageSize);
  Store<u32>(&bitmap[0], kHeaderSize);
  Store<u32>(&bitmap[4], width);
  Store<u32>(&bitmap[8], height);
  Store<u16>(&bitmap[12], 1);
  Store<u16>(&bitmap[14], 24);
  Store<u32>(&bitmap[20], imageSize);
  Store<u32>(&bitmap[24], kPixelsPerMetre);
  Store<u32>(&bitmap[28], kPixelsPerMetre);
  if (!Decode(decoder, &bitmap[kHeaderSize], static_cast<u32>(stride))) return {};
  return bitmap;
}
