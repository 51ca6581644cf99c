// A value:
//   0   u32  20
//   4   u32  bytes after this word
//   8   u16  bytes of the JPEG image, cut to this width
//   10  4 bytes 0
//   14  u16  height, then (16) width, cut likewise; 0 when not known
//   18  the JPEG image
// The first two are in the byte order of the database. The rest of the header is not: it is only
// written.
#include "db/kernel/field/picture_field.h"

#include <algorithm>

#include "db/kernel/field/jpeg_coder.h"

namespace {

constexpr u32 kJpegKind = 20;
constexpr u32 kPrefixSize = 8;
constexpr u32 kHeaderSize = 18;

}  // namespace

BF_Picture::BF_Picture(const char* name, u16 flags) : BF_BLOB(name, kTypePicture, flags) {}

bool BF_Picture::SetPicture(std::span<const u8> bitmap, u16 quality) {
  const std::vector<u8> jpeg = DibToJpeg(bitmap, std::min<u16>(quality, 100));
  if (jpeg.empty()) return false;
  const FBL_DibInfo info = AnalyseDib(bitmap.data());
  StoreJPEG(jpeg, info.width, info.height);
  return true;
}

std::vector<u8> BF_Picture::GetPicture() {
  return JpegToDib(GetJPEG());
}

void BF_Picture::PutJPEG(const void* jpeg, u32 length) {
  StoreJPEG({static_cast<const u8*>(jpeg), length}, 0, 0);
}

void BF_Picture::StoreJPEG(std::span<const u8> jpeg, u32 width, u32 height) {
  const FBL_BLOBFile* const file = GetBlobFile();
  if (!file) return;
  const u32 length = static_cast<u32>(jpeg.size());
  std::vector<u8> value(kHeaderSize + jpeg.size());
  StoreStored<u32>(&value[0], kJpegKind, file->IsSwapped());
  StoreStored<u32>(&value[4], length + kHeaderSize - kPrefixSize, file->IsSwapped());
  Store<u16>(&value[8], static_cast<u16>(length));
  Store<u16>(&value[14], static_cast<u16>(height));
  Store<u16>(&value[16], static_cast<u16>(width));
  std::copy(jpeg.begin(), jpeg.end(), value.begin() + kHeaderSize);
  WriteData(value.data(), static_cast<u32>(value.size()), 0);
}

std::vector<u8> BF_Picture::GetJPEG() {
  const FBL_BLOBFile* const file = GetBlobFile();
  std::vector<u8> value(file ? GetDataSize() : 0);
  if (value.size() <= kHeaderSize) return {};
  ReadData(value.data(), static_cast<u32>(value.size()), 0);
  if (LoadStored<u32>(&value[0], file->IsSwapped()) != kJpegKind) return {};
  const u32 length = LoadStored<u32>(&value[4], file->IsSwapped());
  value.resize(std::min<u32>(value.size() - kPrefixSize, length) + kPrefixSize);

  constexpr u8 kStartOfImage[] = {0xFF, 0xD8};
  const auto header = value.begin() + std::min<u32>(kHeaderSize, value.size());
  const auto start =
      std::search(header, value.end(), std::begin(kStartOfImage), std::end(kStartOfImage));
  return {start, value.end()};
}
