// Which segment of a container follows which: the segment-link table, kept in memory as a whole.
#pragma once

#include <set>
#include <vector>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/integers.h"
#include "db/kernel/storage/file.h"

// One entry per segment, numbered from 1; data_file.cpp describes its place in the file.
class FBL_SegmentLinkTable {
 public:
  static constexpr u32 kFree = 0;
  static constexpr u32 kLast = 0xFFFFFFFF;  // the last segment of a chain

  // Reads `bytes` bytes of entries, a multiple of 1024. Throws 301 when the file ends before.
  void Load(FBL_File& file, u32 bytes, bool swapped);
  void Clear();

  u32 Capacity() const { return static_cast<u32>(mLinks.size()); }  // segments that have an entry
  u32 CountFree() const { return mFreeCount; }

  u32 Get(u32 segment) const { return mLinks[segment - 1]; }
  void Set(u32 segment, u32 link);

  u32 FindFree();                       // the lowest, or 0
  u32 FindPrevious(u32 segment) const;  // the one whose entry names this segment, or 0

  void AddFreeEntries(u32 count);  // a multiple of 256

  // Whether nothing in the file depends on what the segment holds: it was free at the last flush.
  bool WasFree(u32 segment) const { return segment > mWasUsed.size() || !mWasUsed[segment - 1]; }
  void OnFlushed();

  // What changed since ClearChanges: calls visit(bytes, offset in the file, count) for each piece.
  template <class Visit>
  void VisitChanges(bool swapped, Visit visit) const;
  void ClearChanges() { mChangedPages.clear(); }

 private:
  static constexpr u32 kPageEntries = 256;
  static constexpr u32 kPageSize = 4 * kPageEntries;
  static constexpr u32 kTableOffset = 1024;

  std::vector<u32> mLinks;
  std::set<u32> mChangedPages;  // of 256 entries each
  std::vector<bool> mWasUsed;   // at the last flush
  u32 mFreeCount = 0;
  u32 mLowestFree = 1;  // no segment below is free
};

template <class Visit>
void FBL_SegmentLinkTable::VisitChanges(bool swapped, Visit visit) const {
  u8 bytes[kPageSize];
  for (const u32 page : mChangedPages) {
    for (u32 i = 0; i < kPageEntries; ++i) {
      StoreStored<u32>(bytes + 4 * i, mLinks[page * kPageEntries + i], swapped);
    }
    visit(bytes, kTableOffset + u64{page} * kPageSize, kPageSize);
  }
}
