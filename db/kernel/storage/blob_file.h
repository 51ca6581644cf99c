// The file of a field's large values, each a chain of segments.
#pragma once

#include <vector>

#include "db/kernel/base/string.h"
#include "db/kernel/storage/cache.h"
#include "db/kernel/storage/embedded_file.h"
#include "db/kernel/storage/record_set.h"

// A value is named by the number of its first segment; 0 is no value. Everything but Create needs
// the file open. Values of a damaged file whose chains can't be right throw 301.
class FBL_BLOBFile : public FBL_EmbededFile {
 public:
  static constexpr u32 kSegmentHeaderSize = 32;

  FBL_BLOBFile(FBL_DataFile& container, FBL_FileId id, u32 segmentSize);

  void Create() override;
  void Open() override;
  bool IsEmpty() override;

  u32 GetSegmentSize() const { return mSegmentSize; }
  u32 SegmentsInFile();
  u32 GetFreedHead() const { return mFreedHead; }  // the first freed segment, 0 for none

  // Writes bytes at an offset of the value, which grows when they pass its end; makes a new value
  // for first 0. Returns the first segment. An offset beyond the end throws 38. A failure leaves
  // the value as long as it was.
  u32 WriteChain(const void* data, u32 length, u32 first, u32 offset);
  void ReadChain(void* out, u32 length, u32 first, u32 offset);
  void DeleteChain(u32 first);  // of a damaged chain, what certainly belongs to the value
  void SetChainSize(u32 first, u32 size);  // added bytes are not written; 0 deletes the value
  u32 CopyChain(FBL_BLOBFile& source, u32 first);  // a new value here with the same bytes

  u32 GetStoredSize(u32 first);
  u32 GetUncompressedSize(u32 first);
  void SetUncompressedSize(u32 first, u32 size);

  // Makes the bytes of a file of the operating system the value. Returns its first segment, which
  // stays the same unless it was 0.
  u32 ImportFile(const char* path, u32 first);

  // Reports what is wrong with a value's chain or the chain of freed segments, and marks their
  // segments as used. True when nothing was found.
  bool CheckChain(FBL_String& report, bool verbose, u32 first, FBL_BitSet& used);
  bool CheckFreedChain(FBL_String& report, bool verbose, FBL_BitSet& used);
  void RepairFreedChain();
  void FreeOthers(const FBL_BitSet& used);  // all segments that aren't in the set

  // Whether a segment's header is all zero, as in the padding at the end of an enciphered file.
  bool IsBlankSegment(u32 segment);

 private:
  struct Segment;  // a segment's number and header

  u32 DataSize() const { return mSegmentSize - kSegmentHeaderSize; }
  u32 SegmentCount(u32 valueSize) const;
  u32 BytesInLast(u32 valueSize) const;
  u64 PositionOf(u32 segment) const;
  Segment ReadSegment(u32 number);
  void WriteSegment(const Segment& segment);
  void ReadFileHeader();
  void WriteFileHeader(u32 freedHead);

  // Values.
  Segment ReadFirst(u32 first);
  Segment GoTo(const Segment& first, u32 index);
  Segment GoToNext(const Segment& segment);
  template <class Transfer>
  void ForEachPiece(const Segment& first, u32 offset, u32 length, Transfer transfer);
  std::vector<u32> CollectChain(u32 first, u32 from, u32 index);
  u32 NewChain(u32 size);
  void Grow(const Segment& first, u32 size);
  void Shrink(const Segment& first, u32 size);
  void WriteSize(Segment first, const Segment& last, u32 size);
  template <class Writer>
  u32 WriteResized(u32 first, u32 size, Writer write);

  // Free segments.
  FBL_PinnedBlock PinHeader(const Segment& segment);
  bool ReadFreed(u32 number, Segment& segment);
  std::vector<u32> TakeSegments(u32 count);
  void AppendNewSegments(std::vector<u32>& numbers, u32 count, bool mayTakeBlank);
  void LinkSegments(const std::vector<u32>& numbers, u32 first, u32 index, u32 valueSize);
  void SetFreedHead(u32 head, u32 corrected, u32 backLink);
  void FreeSegments(const std::vector<u32>& numbers);
  bool Unlink(const Segment& freed);
  void TrimFreeTail();
  u32 FindFirstFreeSegment();

  bool CheckSegmentInFile(FBL_String& report, bool verbose, u32 number);

  u32 mSegmentSize;
  u32 mFreedHead = 0;  // first of the chain of freed segments

  // The place in a chain where the last operation ended: the next one often goes on there.
  u32 mLastFirst = 0;
  u32 mLastSegment = 0;
};

// The same as databases below format 391 stored it; only read, to be converted.
class FBL_oldBLOBFile : public FBL_EmbededFile {
 public:
  FBL_oldBLOBFile(FBL_DataFile& container, FBL_FileId id, u32 segmentSize);

  void Create() override;
  void Open() override;
  bool IsEmpty() override;

  u32 GetValueSize(u32 first);
  void ReadValue(u32 first, void* out, u32 size);

 private:
  struct Value {
    u32 size;
    u32 furtherSegments;
  };
  Value ReadHeader(u32 first);  // leaves the position after it
  void GoToSegment(u32 number);

  u32 mSegmentSize;
};
