/*
 * Keeps the link table in memory together with what is derived from it: the number of free
 * entries, a lower bound for the first free one, the changed pages, and which segments were in use
 * at the last flush. Changes go through Set or AddFreeEntries, which keep the first three in step.
 */
#include "db/kernel/storage/segment_links.h"

#include <algorithm>

#include "db/kernel/base/error.h"

void FBL_SegmentLinkTable::Load(FBL_File& file, u32 bytes, bool swapped) {
  Clear();
  mLinks.resize(bytes / 4);
  if (file.ReadAt(mLinks.data(), kTableOffset, bytes) != bytes) throw xFBL_DataFileError();
  if (swapped) {
    for (u32& link : mLinks) link = ReverseBytes(link);
  }
  mFreeCount = static_cast<u32>(std::count(mLinks.begin(), mLinks.end(), kFree));
  OnFlushed();
}

void FBL_SegmentLinkTable::Clear() {
  mLinks = {};
  mChangedPages.clear();
  OnFlushed();
  mFreeCount = 0;
  mLowestFree = 1;
}

void FBL_SegmentLinkTable::Set(u32 segment, u32 link) {
  u32& entry = mLinks[segment - 1];
  if (entry == link) return;
  if (entry == kFree) --mFreeCount;
  if (link == kFree) {
    ++mFreeCount;
    // FindFree doesn't look below this bound, so a segment freed there would be missed.
    mLowestFree = std::min(mLowestFree, segment);
  }
  entry = link;
  // Segments 1 to 256 are on page 0, and 257 begins page 1.
  mChangedPages.insert((segment - 1) / kPageEntries);
}

u32 FBL_SegmentLinkTable::FindFree() {
  while (mLowestFree <= Capacity() && Get(mLowestFree) != kFree) ++mLowestFree;
  return mLowestFree <= Capacity() ? mLowestFree : 0;
}

u32 FBL_SegmentLinkTable::FindPrevious(u32 segment) const {
  const auto found = std::find(mLinks.begin(), mLinks.end(), segment);
  return found == mLinks.end() ? 0 : static_cast<u32>(found - mLinks.begin()) + 1;
}

void FBL_SegmentLinkTable::AddFreeEntries(u32 count) {
  // The old capacity fills whole pages, so this is the first new one: growing from 256 to 512
  // marks page 1.
  const u32 firstPage = Capacity() / kPageEntries;
  mLinks.resize(mLinks.size() + count, kFree);
  mFreeCount += count;
  for (u32 page = firstPage; page < Capacity() / kPageEntries; ++page) mChangedPages.insert(page);
}

void FBL_SegmentLinkTable::OnFlushed() {
  // Set leaves this snapshot alone, so a segment freed since the flush still counts as used.
  mWasUsed.resize(mLinks.size());
  std::transform(mLinks.begin(), mLinks.end(), mWasUsed.begin(),
                 [](u32 link) { return link != kFree; });
}
