// Which segment of a container follows which: the segment-link table, kept in memory as a whole.
#pragma once

#include <set>
#include <vector>

#include "base/integers.h"
#include "storage/file.h"

// One entry per segment, numbered from 1; data_file.cpp describes its place in the file. Changes
// reach the file with Write.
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

  // Writes what changed since the last Write, the highest segments first. What can't be written
  // counts as changed still.
  void Write(FBL_File& file, bool swapped);

 private:
  static constexpr u32 kPageEntries = 256;

  std::vector<u32> mLinks;
  std::set<u32> mChangedPages;  // of 256 entries each
  u32 mFreeCount = 0;
  u32 mLowestFree = 1;  // no segment below is free
};
