/*
 * Maps buckets to ranges of logical pages by storing just where each bucket starts; its end
 * follows from the start of the next used one. The starts are what is read and written, while
 * mPlaces is derived from them on demand and dropped when they change. Inserted or removed pages
 * shift the starts of the later buckets, so each change in the page file has to be reported here.
 */
#include "db/kernel/index/index_directory.h"

#include <algorithm>

namespace {
constexpr u32 kDirectoryOffset = 1024;
}

void FBL_IndexDirectory::Read() {
  mPlaces.clear();
  if (mFirstPages.empty()) return;
  mFile.SetPosition(kDirectoryOffset);
  mFile.Read(mFirstPages.data(), static_cast<u32>(mFirstPages.size() * sizeof(u32)));
  for (u32& page : mFirstPages) page = LoadStored<u32>(&page, mFile.IsSwapped());
}

void FBL_IndexDirectory::Write() {
  if (mFirstPages.empty()) return;
  std::vector<u32> stored;
  for (const u32 page : mFirstPages) stored.push_back(LoadStored<u32>(&page, mFile.IsSwapped()));
  mFile.SetPosition(kDirectoryOffset);
  mFile.Write(stored.data(), static_cast<u32>(stored.size() * sizeof(u32)));
}

void FBL_IndexDirectory::Clear() {
  mPlaces.clear();
  for (u32& page : mFirstPages) page = 0;
}

bool FBL_IndexDirectory::IsValid() const {
  if (mFirstPages.empty()) return true;
  u32 previous = 0;
  for (const u32 page : mFirstPages) {
    if (page == 0) continue;
    // The first used bucket must start at page 1 and later ones must ascend. With 6 pages, the
    // words 1, 0, 4 pass, but 2, 0, 4 don't.
    if (previous == 0 ? page != 1 : page <= previous) return false;
    previous = page;
  }
  const u32 pages = mFile.PageCount();
  return previous <= pages && (previous != 0 || pages == 0);
}

bool FBL_IndexDirectory::IsEmpty(u8 bucket) const {
  return mFirstPages.empty() ? mFile.PageCount() == 0 : mFirstPages[bucket] == 0;
}

u32 FBL_IndexDirectory::FirstPage(u8 bucket) {
  return mFirstPages.empty() ? 1 : FirstPageFrom(bucket);
}

u32 FBL_IndexDirectory::LastPage(u8 bucket) {
  return mFirstPages.empty() ? mFile.PageCount() : FirstPageFrom(bucket + 1u) - 1;
}

u8 FBL_IndexDirectory::BucketOf(u32 page) const {
  u8 bucket = 0;
  for (u32 i = 0; i < mFirstPages.size(); ++i) {
    if (mFirstPages[i] > page) break;
    // Empty buckets are passed over: with 1, 0, 4, page 3 is in bucket 0 and page 5 in bucket 2.
    if (mFirstPages[i] != 0) bucket = static_cast<u8>(i);
  }
  return bucket;
}

void FBL_IndexDirectory::PageInserted(u8 bucket, u32 page) {
  if (mFirstPages.empty()) return;
  if (mFirstPages[bucket] == 0) mFirstPages[bucket] = page;
  MovePagesAfter(bucket, 1);
}

void FBL_IndexDirectory::PageRemoved(u8 bucket, bool isNowEmpty) {
  if (mFirstPages.empty()) return;
  // When other pages remain, the word stays as it is, even if the first page went: the next one
  // has moved up to its number.
  if (isNowEmpty) mFirstPages[bucket] = 0;
  MovePagesAfter(bucket, -1);
}

void FBL_IndexDirectory::RemovePages(std::span<const u32> pages) {
  if (mFirstPages.empty() || pages.empty()) return;
  const auto countBelow = [pages](u32 page) {
    return static_cast<u32>(std::lower_bound(pages.begin(), pages.end(), page) - pages.begin());
  };
  // Needs the page count from before the removal. The loop runs backwards so that `end` is still
  // the old start of the next used bucket. With 1, 0, 4 and 6 pages, removing 2, 4, 5 and 6 takes
  // 3 of the 3 pages of bucket 2, whose word becomes 0, and 1 of the 3 pages of bucket 0, which
  // keeps its 1.
  u32 end = mFile.PageCount() + 1;
  for (u32 bucket = static_cast<u32>(mFirstPages.size()); bucket-- != 0;) {
    u32& first = mFirstPages[bucket];
    if (first == 0) continue;
    const u32 before = countBelow(first);
    const bool isNowEmpty = countBelow(end) - before == end - first;
    end = first;
    first = isNowEmpty ? 0 : first - before;
  }
  mPlaces.clear();
}

u32 FBL_IndexDirectory::FirstPageFrom(u32 bucket) {
  // Filled from the back, so that an empty bucket takes the start of the next used one. The words
  // 1, 0, 4 with 6 pages give 1, 4, 4, 7, and LastPage finds 3 for bucket 0 and 6 for bucket 2.
  if (mPlaces.empty()) {
    u32 place = mFile.PageCount() + 1;
    mPlaces.assign(mFirstPages.size() + 1, place);
    for (size_t i = mFirstPages.size(); i-- != 0;) {
      if (mFirstPages[i] != 0) place = mFirstPages[i];
      mPlaces[i] = place;
    }
  }
  return mPlaces[bucket];
}

void FBL_IndexDirectory::MovePagesAfter(u8 bucket, i32 by) {
  for (u32 i = bucket + 1u; i < mFirstPages.size(); ++i) {
    if (mFirstPages[i] != 0) mFirstPages[i] += by;
  }
  mPlaces.clear();
}
