#include "storage/segment_links.h"

#include <algorithm>
#include <iterator>

#include "base/byte_order.h"
#include "base/error.h"

namespace {

constexpr u32 kTableOffset = 1024;
constexpr u32 kPageSize = 1024;

}  // namespace

void FBL_SegmentLinkTable::Load(FBL_File& file, u32 bytes, bool swapped) {
  Clear();
  mLinks.resize(bytes / 4);
  if (file.ReadAt(mLinks.data(), kTableOffset, bytes) != bytes) throw xFBL_DataFileError();
  if (swapped) {
    for (u32& link : mLinks) link = ReverseBytes(link);
  }
  mFreeCount = static_cast<u32>(std::count(mLinks.begin(), mLinks.end(), kFree));
}

void FBL_SegmentLinkTable::Clear() {
  mLinks = {};
  mChangedPages.clear();
  mFreeCount = 0;
  mLowestFree = 1;
}

void FBL_SegmentLinkTable::Set(u32 segment, u32 link) {
  u32& entry = mLinks[segment - 1];
  if (entry == link) return;
  if (entry == kFree) --mFreeCount;
  if (link == kFree) {
    ++mFreeCount;
    mLowestFree = std::min(mLowestFree, segment);
  }
  entry = link;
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
  const u32 firstPage = Capacity() / kPageEntries;
  mLinks.resize(mLinks.size() + count, kFree);
  mFreeCount += count;
  for (u32 page = firstPage; page < Capacity() / kPageEntries; ++page) mChangedPages.insert(page);
}

void FBL_SegmentLinkTable::Write(FBL_File& file, bool swapped) {
  while (!mChangedPages.empty()) {
    const auto last = std::prev(mChangedPages.end());
    const u32 page = *last;
    u8 bytes[kPageSize];
    for (u32 i = 0; i < kPageEntries; ++i) {
      StoreStored<u32>(bytes + 4 * i, mLinks[page * kPageEntries + i], swapped);
    }
    file.WriteAt(bytes, kTableOffset + u64{page} * kPageSize, kPageSize);
    mChangedPages.erase(last);
  }
}
