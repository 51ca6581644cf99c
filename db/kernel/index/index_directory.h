// The directory of an index: cuts its pages into buckets by a byte that ascends with the keys, so
// that a search looks at the pages of one bucket only.
#pragma once

#include <span>
#include <vector>

#include "db/kernel/index/page_file.h"

// In the file, from byte 1024: one 32-bit word per bucket, the logical number of the bucket's first
// page, or 0 when it has none. The pages of a bucket precede those of the next one. An index whose
// field has no buckets has no words, and all its pages are one bucket.
class FBL_IndexDirectory {
 public:
  FBL_IndexDirectory(FBL_PageFile& file, u16 bucketCount) : mFile(file), mFirstPages(bucketCount) {}

  void Read();
  void Write();
  void Clear();          // in memory only
  bool IsValid() const;  // the words can be right; asks for the page count

  bool HasBuckets() const { return !mFirstPages.empty(); }
  bool IsEmpty(u8 bucket) const;
  // Of an empty bucket: the first page after it, which is where its first page must go.
  u32 FirstPage(u8 bucket);
  u32 LastPage(u8 bucket);  // not for an empty bucket
  u8 BucketOf(u32 page) const;

  // After the page file gained or lost that page of the bucket.
  void PageInserted(u8 bucket, u32 page);
  void PageRemoved(u8 bucket, bool isNowEmpty);
  // Before the page file loses all of these, which are ascending.
  void RemovePages(std::span<const u32> pages);

 private:
  u32 FirstPageFrom(u32 bucket);
  void MovePagesAfter(u8 bucket, i32 by);

  FBL_PageFile& mFile;
  std::vector<u32> mFirstPages;

  // For each bucket and the end: the first page there or behind. Empty until asked for, and after a
  // change.
  std::vector<u32> mPlaces;
};
