// The pages of an index in the order of its keys: finding, inserting and removing keys.
#pragma once

#include <algorithm>
#include <memory>
#include <span>

#include "db/kernel/base/index_position.h"
#include "db/kernel/index/index_directory.h"
#include "db/kernel/index/logical_page.h"

// A page that is full is split or gets a new one beside it; one that loses its last entry goes, and
// one that is nearly empty is joined to the page before it. A page belongs to one bucket, and a key
// to one page, unless its records need a group of pages.
//
// A failure in the middle leaves the pages as far as they got: the index must be made anew.
class FBL_IndexPages {
 public:
  FBL_IndexPages(FBL_PageFile& file, std::unique_ptr<FBL_LogicalPage> format,
                 FBL_IndexedField& field, bool isUnique);

  FBL_IndexDirectory& Directory() { return mDirectory; }

  // Whatever is known of the file's content: read it anew, or forget it.
  void ReadDirectory();
  void Clear();
  void PageMoved(u32 from, u32 to) { mStarts.Move(from, to); }  // physical pages

  // False when the key has the record already. 344, and nothing changed, for a key that a unique
  // index has.
  bool Insert(const FBL_IndexItem& item);

  // While an index is built: a key behind all others, or one whose bucket is out of their order,
  // and its ascending records.
  void Append(const void* key, std::span<const RecID> records);

  // False when the key doesn't have the record; 370 where only damage explains that.
  bool Remove(const FBL_IndexItem& item);

  // Removes the members of a set from all keys, without having to know these. Reads all pages.
  void RemoveRecords(const FBL_BitSet& records);

  bool Contains(const void* key);
  RecID FindRecord(const void* key);  // the first one; 0 when there is none
  u32 CountRecords(const void* key);

  // Where the first key that isn't less than this one, or that is greater, stands or would stand.
  // A position behind the last entry of a page means the first one of the next page.
  FBL_IndexPosition LowerBound(const void* key);
  FBL_IndexPosition UpperBound(const void* key);

  // Calls visit(runs, isContinued) for every page with entries from `from` on and before `end`,
  // until it returns false. isContinued: the first run goes on with the key of the page before.
  // Keys are in the machine's byte order. The visitor may search the index but not change it.
  template <class F>
  void Walk(const FBL_IndexPosition& from, const FBL_IndexPosition& end, F&& visit);

 private:
  u8 BucketOf(const void* key) const;
  FBL_IndexPosition Seek(const FBL_IndexItem& item, bool behindKey);

  u32 Locate(u8 bucket, const FBL_IndexItem& item);
  bool StartsAfter(u32 page, const FBL_IndexItem& item, u64 rank);  // of the item
  FBL_PageStarts::Start StartOf(u32 page, u8* buffer);
  bool IsInGroup(u32 page) { return mFormat->HasGroups() && mFile.IsGroupMember(page); }
  bool ContinuesGroup(u32 page) { return IsInGroup(page) && !mFile.IsGroupStart(page); }
  bool ContinuesKey(u32 page);

  u32 MakeRoom(u8 bucket, u32 page, const FBL_LogicalPage::Place& place, const FBL_IndexItem& item);
  u32 PageBesideKey(u8 bucket, u32 page, bool behind);
  u32 SplitPage(u8 bucket, u32 page, const FBL_IndexItem& item);
  void AddPage(u8 bucket, u32 page);
  void JoinGroup(u32 page);

  bool IsSparse(const FBL_PhysicalPage& page) const;
  bool MoveToPrevious(u8 bucket, u32 page);
  void DropPage(u8 bucket, u32 page);
  void DropPages(std::span<const u32> pages);
  void ChangeBucketTotal(u8 bucket, i32 by);

  // Fills the runs with the page's entries [firstEntry, endEntry); they last as long as the result.
  FBL_PhysicalPage ReadRuns(u32 page, u32 firstEntry, u32 endEntry, FBL_PageRuns& runs);

  FBL_PageFile& mFile;
  std::unique_ptr<FBL_LogicalPage> mFormat;
  FBL_IndexedField& mField;
  FBL_IndexDirectory mDirectory;
  FBL_PageStarts mStarts;
  bool mIsUnique;
  FBL_PageRuns mFound;  // by FindRecord: keeps its memory for the next time
  u32 mLastPage = 0;    // of the item before: neighbours mostly come one after another
};

template <class F>
void FBL_IndexPages::Walk(const FBL_IndexPosition& from, const FBL_IndexPosition& end, F&& visit) {
  constexpr u32 kAllEntries = 0xFFFFFFFF;
  FBL_PageRuns runs;
  const u32 last = std::min(end.page, mFile.PageCount());
  for (u32 page = std::max(from.page, 1u); page <= last; ++page) {
    const u32 firstEntry = page == from.page ? from.entry : 0;
    const u32 endEntry = page == end.page ? end.entry : kAllEntries;
    const FBL_PhysicalPage held = ReadRuns(page, firstEntry, endEntry, runs);
    if (runs.runs.empty()) continue;
    if (!visit(runs, firstEntry == 0 && ContinuesKey(page))) return;
  }
}
