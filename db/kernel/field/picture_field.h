// Pictures, stored as JPEG images.
#pragma once

#include <span>

#include "db/kernel/field/blob_field.h"

// Bitmaps are packed device-independent ones; jpeg_coder.h describes them.
class BF_Picture : public BF_BLOB {
 public:
  BF_Picture(const char* name, u16 flags);

  // Quality 0 to 100; more counts as 100. False, and the value as it was, for what is no bitmap or
  // can't be coded.
  bool SetPicture(std::span<const u8> bitmap, u16 quality);
  std::vector<u8> GetPicture();  // empty when there is none

  void PutJPEG(const void* jpeg, u32 length);  // not checked
  std::vector<u8> GetJPEG();                   // empty when there is none

 private:
  void StoreJPEG(std::span<const u8> jpeg, u32 width, u32 height);
};
