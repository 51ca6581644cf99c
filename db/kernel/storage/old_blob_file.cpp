// BLOB files before format 391, never in reversed byte order:
//   0     u32  segment size
//   4     u32  0
//   1024  segment 1, segment 2, ...
// A value's first segment holds {u32 size, u32 k, k further segments' numbers}, then data up to its
// end; the further segments hold nothing but data.
#include <algorithm>
#include <vector>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/error.h"
#include "db/kernel/storage/blob_file.h"

namespace {

constexpr u32 kFileHeaderSize = 1024;
constexpr u32 kValueHeaderSize = 8;

}  // namespace

// A file yet to be created gets its segment size from here; for an existing one, Open replaces it
// by the stored size.
FBL_oldBLOBFile::FBL_oldBLOBFile(FBL_DataFile& container, FBL_FileId id, u32 segmentSize)
    : FBL_EmbededFile(container, id), mSegmentSize(segmentSize) {}

void FBL_oldBLOBFile::Create() {
  if (Exists()) return;
  FBL_EmbededFile::Create();
  FBL_EmbededFile::Open();
  u8 header[8] = {};
  Store<u32>(header, mSegmentSize);
  SetPosition(0);
  Write(header, sizeof header);
  // The length is raised to the full 1024 bytes, so that segment 1 starts right at the end and
  // IsEmpty holds until one is added.
  SetLength(kFileHeaderSize);
  Flush();
  Close();
}

void FBL_oldBLOBFile::Open() {
  FBL_EmbededFile::Open();
  // Nested openings find the size already loaded. If the first one fails on the header, Close
  // takes back the opening before the exception goes on.
  if (mOpenCount != 1) return;
  try {
    u8 header[8];
    SetPosition(0);
    Read(header, sizeof header);
    mSegmentSize = Load<u32>(header);
    // With 8 bytes or fewer, a value's first segment would have no room behind its header, and the
    // unsigned subtractions below could wrap.
    if (mSegmentSize <= kValueHeaderSize) throw xFBL_DataFileError();
  } catch (...) {
    Close();
    throw;
  }
}

bool FBL_oldBLOBFile::IsEmpty() {
  return GetLength() <= kFileHeaderSize;
}

FBL_oldBLOBFile::Value FBL_oldBLOBFile::ReadHeader(u32 first) {
  GoToSegment(first);
  u8 header[kValueHeaderSize];
  Read(header, sizeof header);
  const Value value{Load<u32>(header), Load<u32>(header + 4)};
  // Worked out in 64 bits, as the product may exceed a u32. With segments of 128 bytes and k = 2,
  // room is 384, which leaves 384 - 8 - 8 = 368 bytes of data; k itself can't exceed (128 - 8) / 4
  // = 30.
  const u64 room = (u64{value.furtherSegments} + 1) * mSegmentSize;
  if (value.furtherSegments > (mSegmentSize - kValueHeaderSize) / 4 ||
      value.size > room - kValueHeaderSize - 4 * u64{value.furtherSegments} ||
      value.size > GetLength()) {
    throw xFBL_DataFileError();
  }
  return value;
}

void FBL_oldBLOBFile::GoToSegment(u32 number) {
  const u64 position = kFileHeaderSize + u64{number - 1} * mSegmentSize;
  if (number == 0 || position >= GetLength()) throw xFBL_DataFileError();
  SetPosition(position);
}

u32 FBL_oldBLOBFile::GetValueSize(u32 first) {
  return ReadHeader(first).size;
}

void FBL_oldBLOBFile::ReadValue(u32 first, void* out, u32 size) {
  const Value value = ReadHeader(first);
  size = std::min(size, value.size);
  std::vector<u32> further(value.furtherSegments);
  // Continues where ReadHeader left the position, right behind the 8 bytes; the data follow
  // directly.
  Read(further.data(), 4 * value.furtherSegments);

  auto* to = static_cast<u8*>(out);
  u32 piece = std::min(size, mSegmentSize - kValueHeaderSize - 4 * value.furtherSegments);
  Read(to, piece);
  for (const u32 number : further) {
    to += piece;
    size -= piece;
    // Stops before looking up a segment that isn't needed: 200 bytes from 128-byte segments with k
    // = 2 take 112 from the first and 88 from the next.
    if (size == 0) break;
    GoToSegment(number);
    piece = std::min(size, mSegmentSize);
    Read(to, piece);
  }
}
