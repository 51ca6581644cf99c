// A BLOB file begins with 1024 bytes of which 32 are used:
//   0   u32  segment size
//   4   u32  first segment of the chain of freed segments, 0 for none
//   8   24 bytes 0
// Segment n follows at 1024 + (n - 1) * segment size, with a header of 32 bytes and then data:
//   0   u32  next segment of the chain, 0 in the last
//   4   u32  first segment of the value; in a freed segment the one before it in the chain, or 0
//   8   u32  place in the value's chain, from 1; 0 marks a freed segment
//   12  u32  bytes of data used; all but the last segment of a value are full
//   16  u32  first segment: size of the value as stored
//   20  u32  first segment: its size before compression
//   24  8 bytes 0
// Integers are in the container's byte order. A value always has a segment, even an empty one.
// Freed segments at the end of the file are cut off.
#include "db/kernel/storage/blob_file.h"

#include <algorithm>
#include <limits>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/error.h"
#include "db/kernel/storage/data_file.h"
#include "db/kernel/storage/os_file.h"

namespace {

constexpr u32 kFileHeaderSize = 1024;
constexpr u32 kUsedHeaderSize = 32;
constexpr u32 kLargestSegment = 1 << 24;
constexpr u32 kCopySize = 64 * 1024;

// No stream of zlib holds more than 1032 bytes for one of its own.
constexpr u64 kMostExpansion = 1032;

void CheckValueSize(u64 size) {
  if (size > std::numeric_limits<u32>::max()) throw xFBL_Exception(kErrorBlobOffset);
}

// Runs what restores a state after a failure; a second failure there is hidden by the first.
template <class Action>
void TryTo(Action action) noexcept {
  try {
    action();
  } catch (...) {
  }
}

}  // namespace

struct FBL_BLOBFile::Segment {
  u32 number = 0;
  u32 next = 0;
  u32 first = 0;  // in a freed segment: the one before it
  u32 index = 0;
  u32 bytes = 0;
  u32 valueSize = 0;
  u32 uncompressedSize = 0;
};

FBL_BLOBFile::FBL_BLOBFile(FBL_DataFile& container, FBL_FileId id, u32 segmentSize)
    : FBL_EmbededFile(container, id), mSegmentSize(std::min(segmentSize, kLargestSegment)) {}

void FBL_BLOBFile::Create() {
  if (Exists()) return;
  FBL_EmbededFile::Create();
  Open();  // writes the header
  Close();
}

void FBL_BLOBFile::Open() {
  FBL_EmbededFile::Open();
  if (mOpenCount != 1) return;
  mLastFirst = 0;
  try {
    ReadFileHeader();
  } catch (...) {
    Close();
    throw;
  }
}

void FBL_BLOBFile::ReadFileHeader() {
  u8 header[kUsedHeaderSize] = {};
  SetPosition(0);
  if (GetLength() >= sizeof header) Read(header, sizeof header);
  const u32 segmentSize = LoadStored<u32>(header, IsSwapped());
  mFreedHead = LoadStored<u32>(header + 4, IsSwapped());
  if (segmentSize == 0 && IsEmpty()) {
    if (IsReadOnly()) return;
    WriteFileHeader(0);
    SetLength(kFileHeaderSize);
    return;
  }
  // A wrong size would make the next value as large as that. Enciphered files may be padded.
  const u64 rest = IsEmpty() ? 0 : (GetLength() - kFileHeaderSize) % std::max(segmentSize, 1u);
  if (segmentSize <= kSegmentHeaderSize || segmentSize > kLargestSegment ||
      rest >= (GetWriteCipher() ? kCipherUnit : 1)) {
    throw xFBL_DataFileError();
  }
  mSegmentSize = segmentSize;
}

bool FBL_BLOBFile::IsEmpty() {
  return GetLength() <= kFileHeaderSize;
}

u32 FBL_BLOBFile::SegmentsInFile() {
  const u64 length = GetLength();
  if (length <= kFileHeaderSize) return 0;
  const u64 count = (length - kFileHeaderSize) / mSegmentSize;
  return static_cast<u32>(std::min<u64>(count, std::numeric_limits<u32>::max()));
}

u32 FBL_BLOBFile::SegmentCount(u32 valueSize) const {
  return valueSize == 0 ? 1 : (valueSize - 1) / DataSize() + 1;
}

u32 FBL_BLOBFile::BytesInLast(u32 valueSize) const {
  return valueSize - (SegmentCount(valueSize) - 1) * DataSize();
}

u64 FBL_BLOBFile::PositionOf(u32 segment) const {
  return kFileHeaderSize + u64{segment - 1} * mSegmentSize;
}

FBL_BLOBFile::Segment FBL_BLOBFile::ReadSegment(u32 number) {
  if (number - 1 >= SegmentsInFile()) throw xFBL_DataFileError();
  u8 header[kSegmentHeaderSize];
  SetPosition(PositionOf(number));
  Read(header, sizeof header);
  const auto word = [&](u32 offset) { return LoadStored<u32>(header + offset, IsSwapped()); };
  return {number, word(0), word(4), word(8), word(12), word(16), word(20)};
}

void FBL_BLOBFile::WriteSegment(const Segment& segment) {
  u8 header[kSegmentHeaderSize] = {};
  const u32 words[] = {segment.next,  segment.first,     segment.index,
                       segment.bytes, segment.valueSize, segment.uncompressedSize};
  for (u32 i = 0; i < std::size(words); ++i)
    StoreStored<u32>(header + 4 * i, words[i], IsSwapped());
  SetPosition(PositionOf(segment.number));
  Write(header, sizeof header);
}

void FBL_BLOBFile::WriteFileHeader(u32 freedHead) {
  u8 header[kUsedHeaderSize] = {};
  StoreStored<u32>(header, mSegmentSize, IsSwapped());
  StoreStored<u32>(header + 4, freedHead, IsSwapped());
  SetPosition(0);
  Write(header, sizeof header);
  mFreedHead = freedHead;
}

// ---- Values

FBL_BLOBFile::Segment FBL_BLOBFile::ReadFirst(u32 first) {
  const Segment segment = ReadSegment(first);
  if (segment.index != 1 || segment.first != first ||
      SegmentCount(segment.valueSize) > SegmentsInFile()) {
    throw xFBL_DataFileError();
  }
  return segment;
}

FBL_BLOBFile::Segment FBL_BLOBFile::GoToNext(const Segment& segment) {
  if (segment.next == 0) throw xFBL_Exception(kErrorBlobOffset);
  const Segment next = ReadSegment(segment.next);
  // Rising places also keep a chain from running in a circle.
  if (next.first != segment.first || next.index != segment.index + 1) throw xFBL_DataFileError();
  return next;
}

FBL_BLOBFile::Segment FBL_BLOBFile::GoTo(const Segment& first, u32 index) {
  Segment segment = first;
  if (mLastFirst == first.number && index > 1) {
    const Segment last = ReadSegment(mLastSegment);
    if (last.index <= index) segment = last;
  }
  while (segment.index < index) segment = GoToNext(segment);
  mLastFirst = first.number;
  mLastSegment = segment.number;
  return segment;
}

// Sets the file's position to each piece of the value's range in turn and calls transfer(size).
template <class Transfer>
void FBL_BLOBFile::ForEachPiece(const Segment& first, u32 offset, u32 length, Transfer transfer) {
  if (length == 0) return;
  Segment segment = GoTo(first, offset / DataSize() + 1);
  u32 start = offset % DataSize();
  while (true) {
    const u32 size = std::min(length, DataSize() - start);
    SetPosition(PositionOf(segment.number) + kSegmentHeaderSize + start);
    transfer(size);
    length -= size;
    if (length == 0) break;
    segment = GoToNext(segment);
    start = 0;
  }
  mLastSegment = segment.number;
}

// The segments that belong to the value from that one on, which should have that place. Ends
// where a damaged chain leaves the value.
std::vector<u32> FBL_BLOBFile::CollectChain(u32 first, u32 from, u32 index) {
  std::vector<u32> numbers;
  const u32 count = SegmentsInFile();
  while (from - 1 < count) {
    const Segment segment = ReadSegment(from);
    if (segment.first != first || segment.index != index) break;
    numbers.push_back(from);
    from = segment.next;
    ++index;
  }
  return numbers;
}

u32 FBL_BLOBFile::NewChain(u32 size) {
  const std::vector<u32> numbers = TakeSegments(SegmentCount(size));
  try {
    LinkSegments(numbers, numbers.front(), 1, size);
  } catch (...) {
    TryTo([&] { FreeSegments(numbers); });
    throw;
  }
  return numbers.front();
}

// Writes the headers of taken segments as the end of a value, from that place in it on.
void FBL_BLOBFile::LinkSegments(const std::vector<u32>& numbers, u32 first, u32 index,
                                u32 valueSize) {
  for (std::size_t i = 0; i < numbers.size(); ++i) {
    const bool isLast = i + 1 == numbers.size();
    Segment segment;
    segment.number = numbers[i];
    segment.next = isLast ? 0 : numbers[i + 1];
    segment.first = first;
    segment.index = index++;
    segment.bytes = isLast ? BytesInLast(valueSize) : DataSize();
    segment.valueSize = segment.index == 1 ? valueSize : 0;
    WriteSegment(segment);
  }
}

// Writes the headers of a value's first and last segment, which may be the same one. Between the
// two writes the value has all segments that it needs: one may fail.
void FBL_BLOBFile::WriteSize(Segment first, const Segment& last, u32 size) {
  const bool isOne = first.number == last.number;
  const bool isGrowing = size > first.valueSize;
  if (isOne) first = last;
  first.valueSize = size;
  if (!isOne && isGrowing) WriteSegment(last);
  WriteSegment(first);
  if (!isOne && !isGrowing) WriteSegment(last);
}

void FBL_BLOBFile::Grow(const Segment& first, u32 size) {
  const u32 count = SegmentCount(first.valueSize);
  const Segment oldLast = GoTo(first, count);
  Segment last = oldLast;
  std::vector<u32> added;
  if (const u32 needed = SegmentCount(size); needed > count) {
    added = TakeSegments(needed - count);
    last.next = added.front();
    last.bytes = DataSize();
  } else {
    last.bytes = BytesInLast(size);
  }
  try {
    LinkSegments(added, first.number, count + 1, size);
    WriteSize(first, last, size);
  } catch (...) {
    TryTo([&] { WriteSize(first, oldLast, first.valueSize); });
    TryTo([&] { FreeSegments(added); });
    throw;
  }
}

void FBL_BLOBFile::Shrink(const Segment& first, u32 size) {
  const u32 count = SegmentCount(size);
  Segment last = GoTo(first, count);
  const std::vector<u32> rest = CollectChain(first.number, last.next, count + 1);
  last.next = 0;
  last.bytes = BytesInLast(size);
  WriteSize(first, last, size);
  FreeSegments(rest);
}

// Gives the value room for that many bytes, a new one for first 0, and calls write(first). When
// that fails, the value has its old size again.
template <class Writer>
u32 FBL_BLOBFile::WriteResized(u32 first, u32 size, Writer write) {
  const u32 oldSize = first != 0 ? ReadFirst(first).valueSize : 0;
  const bool isNew = first == 0;
  const bool isGrowing = !isNew && size > oldSize;
  if (isNew) first = NewChain(size);
  if (isGrowing) Grow(ReadFirst(first), size);
  try {
    write(first);
  } catch (...) {
    if (isNew) TryTo([&] { DeleteChain(first); });
    if (isGrowing) TryTo([&] { Shrink(ReadFirst(first), oldSize); });
    throw;
  }
  return first;
}

u32 FBL_BLOBFile::WriteChain(const void* data, u32 length, u32 first, u32 offset) {
  if (offset > GetStoredSize(first)) throw xFBL_Exception(kErrorBlobOffset);
  CheckValueSize(u64{offset} + length);
  return WriteResized(first, offset + length, [&](u32 value) {
    const auto* from = static_cast<const u8*>(data);
    ForEachPiece(ReadFirst(value), offset, length, [&](u32 size) {
      Write(from, size);
      from += size;
    });
  });
}

void FBL_BLOBFile::ReadChain(void* out, u32 length, u32 first, u32 offset) {
  if (first == 0) return;
  const Segment segment = ReadFirst(first);
  if (offset > segment.valueSize) throw xFBL_Exception(kErrorBlobOffset);
  const u32 available = std::min(length, segment.valueSize - offset);
  auto* to = static_cast<u8*>(out);
  ForEachPiece(segment, offset, available, [&](u32 size) {
    Read(to, size);
    to += size;
  });
  if (available < length) throw xFBL_Exception(kErrorBlobOffset);
}

void FBL_BLOBFile::DeleteChain(u32 first) {
  FreeSegments(CollectChain(first, first, 1));
}

void FBL_BLOBFile::SetChainSize(u32 first, u32 size) {
  if (first == 0) return;
  if (size == 0) return DeleteChain(first);
  const Segment segment = ReadFirst(first);
  if (size > segment.valueSize) Grow(segment, size);
  if (size < segment.valueSize) Shrink(segment, size);
}

u32 FBL_BLOBFile::CopyChain(FBL_BLOBFile& source, u32 first) {
  if (first == 0) return 0;
  const u32 size = source.GetStoredSize(first);
  return WriteResized(0, size, [&](u32 value) {
    std::vector<u8> buffer(std::min(size, kCopySize));
    for (u32 offset = 0; offset < size; offset += kCopySize) {
      const u32 piece = std::min(size - offset, kCopySize);
      source.ReadChain(buffer.data(), piece, first, offset);
      WriteChain(buffer.data(), piece, value, offset);
    }
    SetUncompressedSize(value, source.GetUncompressedSize(first));
  });
}

u32 FBL_BLOBFile::ImportFile(const char* path, u32 first) {
  FBL_FileWin source(path);
  const FBL_OpenedFile opened(source);
  const u64 length = source.GetLength();
  CheckValueSize(length);
  const u32 size = static_cast<u32>(length);
  first = WriteResized(first, size, [&](u32 value) {
    std::vector<u8> buffer(std::min(size, kCopySize));
    for (u32 offset = 0; offset < size; offset += kCopySize) {
      const u32 piece = std::min(size - offset, kCopySize);
      if (source.ReadAt(buffer.data(), offset, piece) != piece) {
        throw xFBL_Exception(kErrorEndOfFile);
      }
      WriteChain(buffer.data(), piece, value, offset);
    }
  });
  if (const Segment segment = ReadFirst(first); segment.valueSize > size) Shrink(segment, size);
  return first;
}

u32 FBL_BLOBFile::GetStoredSize(u32 first) {
  return first != 0 ? ReadFirst(first).valueSize : 0;
}

u32 FBL_BLOBFile::GetUncompressedSize(u32 first) {
  if (first == 0) return 0;
  const Segment segment = ReadFirst(first);
  if (segment.uncompressedSize > segment.valueSize * kMostExpansion) throw xFBL_DataFileError();
  return segment.uncompressedSize;
}

void FBL_BLOBFile::SetUncompressedSize(u32 first, u32 size) {
  Segment segment = ReadFirst(first);
  segment.uncompressedSize = size;
  WriteSegment(segment);
}

// ---- Free segments
//
// Neighbours in the chain name each other, so a change writes two headers, and both or none must
// succeed. On a full disk, the cache can refuse to change a block, unless it is pinned: the second
// one is pinned before the first is written.

FBL_PinnedBlock FBL_BLOBFile::PinHeader(const Segment& segment) {
  return FBL_PinnedBlock(
      GetCache().GetBlock(*this, PositionOf(segment.number), kSegmentHeaderSize, true));
}

// False when the link to it is damaged. What hangs behind such a link is neither used nor lost:
// RepairFreedChain takes care of it.
bool FBL_BLOBFile::ReadFreed(u32 number, Segment& segment) {
  if (number - 1 >= SegmentsInFile()) return false;
  segment = ReadSegment(number);
  return segment.index == 0;
}

// Takes segments out of the chain of freed ones, and lengthens the file when there are too few.
std::vector<u32> FBL_BLOBFile::TakeSegments(u32 count) {
  std::vector<u32> numbers;
  Segment freed;
  u32 next = mFreedHead;
  while (numbers.size() < count && ReadFreed(next, freed)) {
    // The back links keep a damaged chain from giving out a segment twice.
    if (!numbers.empty() && (next == mFreedHead || freed.first != numbers.back())) break;
    numbers.push_back(next);
    next = freed.next;
  }
  const bool hasTaken = !numbers.empty();
  if (numbers.size() < count) {
    AppendNewSegments(numbers, count - static_cast<u32>(numbers.size()), next == 0);
  }
  if (hasTaken) SetFreedHead(next, next, 0);
  return numbers;
}

// Lets the chain of freed segments begin with that one, and corrects the back link of another.
void FBL_BLOBFile::SetFreedHead(u32 head, u32 corrected, u32 backLink) {
  Segment segment;
  if (!ReadFreed(corrected, segment)) return WriteFileHeader(head);
  const FBL_PinnedBlock pinned = PinHeader(segment);
  WriteFileHeader(head);
  segment.first = backLink;
  WriteSegment(segment);
}

void FBL_BLOBFile::AppendNewSegments(std::vector<u32>& numbers, u32 count, bool mayTakeBlank) {
  u32 last = SegmentsInFile();
  // Enciphered files are padded, which may look like segments that nobody has used yet.
  while (mayTakeBlank && last != 0 && IsBlankSegment(last) &&
         std::find(numbers.begin(), numbers.end(), last) == numbers.end()) {
    --last;
  }
  if (count > std::numeric_limits<u32>::max() - 1 - last) throw xFBL_DataFileError();
  const u64 length = PositionOf(last + count + 1);
  if (length > GetLength()) SetLength(length);
  for (u32 i = 0; i < count; ++i) numbers.push_back(++last);
}

void FBL_BLOBFile::FreeSegments(const std::vector<u32>& numbers) {
  if (numbers.empty()) return;
  mLastFirst = 0;
  for (std::size_t i = 0; i < numbers.size(); ++i) {
    Segment segment;
    segment.number = numbers[i];
    segment.next = i + 1 < numbers.size() ? numbers[i + 1] : mFreedHead;
    segment.first = i != 0 ? numbers[i - 1] : 0;
    WriteSegment(segment);
  }
  SetFreedHead(numbers.front(), mFreedHead, numbers.back());
  TrimFreeTail();
}

// Takes a segment out of the chain of freed ones. False when its links are damaged.
bool FBL_BLOBFile::Unlink(const Segment& freed) {
  if (freed.number == mFreedHead) {
    SetFreedHead(freed.next, freed.next, 0);
    return true;
  }
  if (freed.first == 0) return freed.next == 0;  // blank: never used, so not in the chain
  Segment before, after;
  if (!ReadFreed(freed.first, before) || before.next != freed.number) return false;
  const bool hasNext = ReadFreed(freed.next, after) && after.first == freed.number;
  const FBL_PinnedBlock pinned = hasNext ? PinHeader(after) : FBL_PinnedBlock();
  before.next = freed.next;
  WriteSegment(before);
  if (hasNext) {
    after.first = before.number;
    WriteSegment(after);
  }
  return true;
}

void FBL_BLOBFile::TrimFreeTail() {
  const u32 count = SegmentsInFile();
  u32 kept = count;
  for (Segment last; ReadFreed(kept, last) && Unlink(last);) --kept;
  if (kept < count) SetLength(PositionOf(kept + 1));
}

u32 FBL_BLOBFile::FindFirstFreeSegment() {
  const u32 count = SegmentsInFile();
  for (u32 number = 1; number <= count; ++number) {
    const Segment segment = ReadSegment(number);
    if (segment.index == 0 && segment.first == 0) return number;
  }
  return 0;
}

void FBL_BLOBFile::RepairFreedChain() {
  if (mFreedHead > SegmentsInFile()) WriteFileHeader(FindFirstFreeSegment());
  FBL_BitSet seen(SegmentsInFile());
  Segment before, segment;
  for (u32 number = mFreedHead; number != 0; number = segment.next) {
    if (seen.Include(number) || !ReadFreed(number, segment)) {
      // The chain can't go on here.
      if (before.number == 0) {
        WriteFileHeader(0);
      } else {
        before.next = 0;
        WriteSegment(before);
      }
      break;
    }
    seen.Add(number);
    if (segment.first != before.number) {
      segment.first = before.number;
      WriteSegment(segment);
    }
    before = segment;
  }
  TrimFreeTail();
}

void FBL_BLOBFile::FreeOthers(const FBL_BitSet& used) {
  std::vector<u32> others;
  for (u32 number = 1; number <= used.BitCount(); ++number) {
    if (!used.Include(number)) others.push_back(number);
  }
  FreeSegments(others);
}

bool FBL_BLOBFile::IsBlankSegment(u32 segment) {
  const Segment s = ReadSegment(segment);
  return (s.next | s.first | s.index | s.bytes | s.valueSize | s.uncompressedSize) == 0;
}

// ---- Diagnosis

namespace {

constexpr char kBlock[] = "\t\t\t\t\tBlock ";

void ReportWrongWord(FBL_String& report, const char* block, u32 number, const char* what, u32 right,
                     u32 found) {
  report.Append(block).AppendULong(number).Append(what);
  report.AppendULong(right).Append(" in fact ").AppendULong(found).Append('\n');
}

}  // namespace

bool FBL_BLOBFile::CheckSegmentInFile(FBL_String& report, bool verbose, u32 number) {
  const u64 length = GetLength();
  const u64 start = PositionOf(number);
  const u64 end = start + mSegmentSize;
  if (end <= length) return true;
  if (verbose) {
    const bool isBeyond = start > length;
    report.Append(kBlock).AppendULong(number);
    report.Append(isBeyond ? " has beging after EOF " : " has end after EOF ");
    report.Append("file length is ").AppendULLong(length);
    report.Append(isBeyond ? " but block beging is " : " but block end is ");
    report.AppendULLong(isBeyond ? start : end - 1).Append('\n');
  }
  return false;
}

bool FBL_BLOBFile::CheckChain(FBL_String& report, bool verbose, u32 first, FBL_BitSet& used) {
  bool isRight = true;
  const u32 count = SegmentsInFile();
  u32 place = 1;
  for (u32 number = first; number != 0 && place <= count + 1; ++place) {
    if (!CheckSegmentInFile(report, verbose, number)) return false;
    const Segment segment = ReadSegment(number);
    const bool wasUsed = used.Include(number);
    used.Add(number);
    if (wasUsed) {
      isRight = false;
      if (verbose) {
        report.Append(kBlock).AppendULong(number).Append(" already belong to OTHER record.");
        report.Append("Probably developer forget call SetBlank() before AddRecord().\n");
      }
    }
    const auto check = [&](bool isWordRight, const char* what, u32 right, u32 found) {
      if (isWordRight) return;
      isRight = false;
      if (verbose) ReportWrongWord(report, kBlock, number, what, right, found);
    };
    check(segment.bytes <= DataSize(), " has wrong mBytesInBlock must be <= ", DataSize(),
          segment.bytes);
    check(segment.index == place, " has wrong mIndex must be ", place, segment.index);
    check(segment.first == first, " has wrong mFirstBlock must be ", first, segment.first);
    // From here on everything was checked before: this chain runs in a circle or into another.
    if (wasUsed && segment.index != place) break;
    number = segment.next;
  }
  return isRight;
}

bool FBL_BLOBFile::CheckFreedChain(FBL_String& report, bool verbose, FBL_BitSet& used) {
  bool isRight = true;
  u32 before = 0;
  u32 left = SegmentsInFile() + 1;
  for (u32 number = mFreedHead; number != 0 && left != 0; --left) {
    if (!CheckSegmentInFile(report, verbose, number)) return false;
    const Segment segment = ReadSegment(number);
    const bool wasUsed = used.Include(number);
    used.Add(number);
    if (segment.first != before) {
      isRight = false;
      if (verbose) {
        ReportWrongWord(report, "\t\t\t\t\tDeleted block ", number,
                        " has wrong mPrevBlock must be ", before, segment.first);
      }
      if (wasUsed) break;  // a circle, or a value's segment
    }
    before = number;
    number = segment.next;
  }
  return isRight;
}
