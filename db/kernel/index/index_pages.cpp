/*
 * Finds, inserts and removes pairs of key and record in pages whose logical order is that of the
 * keys. An operation gets the bucket of its key, Locate picks a page of that bucket by the starts
 * of the pages, and the format object reads or changes the entries there. When a page is full,
 * Insert makes room and tries again; when one is empty or nearly so, Remove drops or joins it.
 * Page file, directory, kept starts, group marks and bucket totals have to stay in step, so pages
 * come through AddPage and go through DropPage or DropPages.
 */
#include "db/kernel/index/index_pages.h"

#include <functional>
#include <utility>

#include "db/kernel/base/error.h"
#include "db/kernel/index/secondary_index.h"

namespace {
// As the record of a searched item, these lead to the first or the last page of a key whose
// records fill a group.
constexpr RecID kBeforeRecords = 0;
constexpr RecID kBehindRecords = 0xFFFFFFFF;
}  // namespace

FBL_IndexPages::FBL_IndexPages(FBL_PageFile& file, std::unique_ptr<FBL_LogicalPage> format,
                               FBL_IndexedField& field, bool isUnique)
    : mFile(file),
      mFormat(std::move(format)),
      mField(field),
      mDirectory(file, field.GetBucketCount()),
      mStarts(field.GetMaxKeyLength() + 1),  // a length byte
      mIsUnique(isUnique) {}

void FBL_IndexPages::ReadDirectory() {
  mStarts.Clear();
  mDirectory.Read();
}

void FBL_IndexPages::Clear() {
  mStarts.Clear();
  mDirectory.Clear();
}

u8 FBL_IndexPages::BucketOf(const void* key) const {
  return mDirectory.HasBuckets() ? mField.GetBucket(key) : 0;
}

// --- Finding -------------------------------------------------------------------------------------

// The page of the bucket, which has some, where the item is or belongs: the last one that doesn't
// start after it, else the first one.
u32 FBL_IndexPages::Locate(u8 bucket, const FBL_IndexItem& item) {
  u32 first = mDirectory.FirstPage(bucket);
  u32 last = mDirectory.LastPage(bucket);
  const u64 rank = mFormat->GetRank(item);
  // Neighbours mostly come one after another, those of many sorted keys a few pages on.
  if (first < last && first <= mLastPage && mLastPage <= last) {
    if (StartsAfter(mLastPage, item, rank)) {
      last = std::max(first, mLastPage - 1);
    } else {
      first = mLastPage;
      // From page 10 of a bucket that ends at 100, this tries 11 and then 27. If 27 starts after
      // the item, the search below has 11 to 26 left, otherwise 27 to 100.
      for (const u32 step : {1, 16}) {
        if (first + step > last) break;
        if (StartsAfter(first + step, item, rank)) {
          last = first + step - 1;
          break;
        }
        first += step;
      }
    }
  }
  while (first < last) {
    // Rounded up, so that `first = middle` makes progress: for 4 and 5 the middle is 5. Rounded
    // down it would be 4 again, without end.
    const u32 middle = last - (last - first) / 2;
    // These are the pages at or next to the middle of the next step, one for either outcome.
    mStarts.Prefetch(mFile.PhysicalOf(middle - (middle - first) / 2));
    mStarts.Prefetch(mFile.PhysicalOf(last - (last - middle) / 2));
    if (StartsAfter(middle, item, rank)) {
      last = middle - 1;
    } else {
      first = middle;
    }
  }
  // Older files may hold group pages without records: nothing belongs there.
  u8 buffer[FBL_LogicalPage::kMaxKeyLength];
  while (ContinuesGroup(first) && StartOf(first, buffer).record == 0) --first;
  mLastPage = first;
  return first;
}

bool FBL_IndexPages::StartsAfter(u32 page, const FBL_IndexItem& item, u64 rank) {
  u8 buffer[FBL_LogicalPage::kMaxKeyLength];
  const FBL_PageStarts::Start start = StartOf(page, buffer);
  if (start.rank != rank) return rank < start.rank;
  const i32 order = mFormat->CompareWithStart(item, start);
  // A page that goes on with a group has the same key as the one before it, so the record decides.
  // If two pages of a group start with records 5 and 900, record 700 belongs to the first of them.
  // A start without a record says nothing, and the page before is asked instead.
  if (order != 0 || !ContinuesGroup(page)) return order < 0;
  return start.record == 0 ? StartsAfter(page - 1, item, rank) : item.record < start.record;
}

// The key may be put into the buffer, which has room for any.
FBL_PageStarts::Start FBL_IndexPages::StartOf(u32 page, u8* buffer) {
  // Starts are kept by physical number, so they stay right when an insertion shifts the logical
  // numbers. After a miss the key lies in the caller's buffer, which must live as long as the
  // result is used.
  const u32 physical = mFile.PhysicalOf(page);
  FBL_PageStarts::Start start = mStarts.Find(physical);
  if (start.key) return start;
  const u32 length = mFormat->ReadStart(mFile.GetPhysicalPage(physical), buffer, start.record);
  start.key = buffer;
  start.rank = mFormat->GetRank({buffer, start.record});
  mStarts.Keep(physical, start, length);
  return start;
}

bool FBL_IndexPages::ContinuesKey(u32 page) {
  // With bucket totals, a bucket holds a single key, so each of its pages but the first continues
  // that key.
  if (!mFormat->HasBucketTotal()) return ContinuesGroup(page);
  return mDirectory.FirstPage(mDirectory.BucketOf(page)) != page;
}

bool FBL_IndexPages::Contains(const void* key) {
  const u8 bucket = BucketOf(key);
  if (mDirectory.IsEmpty(bucket)) return false;
  const FBL_IndexItem item{key, kBeforeRecords};
  return mFormat->Find(mFile.GetPage(Locate(bucket, item)), item).hasKey;
}

RecID FBL_IndexPages::FindRecord(const void* key) {
  const u8 bucket = BucketOf(key);
  if (mDirectory.IsEmpty(bucket)) return 0;
  const FBL_IndexItem item{key, kBeforeRecords};
  const u32 page = Locate(bucket, item);
  const FBL_LogicalPage::Place place = mFormat->Find(mFile.GetPage(page), item);
  if (!place.hasKey) return 0;
  ReadRuns(page, place.entry, place.entry + 1, mFound);
  return mFound.records.empty() ? 0 : mFound.records.front();
}

u32 FBL_IndexPages::CountRecords(const void* key) {
  if (!Contains(key)) return 0;
  // The first page of the bucket has the sum, which saves the walk over the key's pages.
  if (mFormat->HasBucketTotal()) {
    return mFormat->GetBucketTotal(mFile.GetPage(mDirectory.FirstPage(BucketOf(key))));
  }
  u32 count = 0;
  Walk(LowerBound(key), UpperBound(key), [&](const FBL_PageRuns& runs, bool) {
    count += static_cast<u32>(runs.records.size());
    return true;
  });
  return count;
}

FBL_IndexPosition FBL_IndexPages::LowerBound(const void* key) {
  return Seek({key, kBeforeRecords}, false);
}

FBL_IndexPosition FBL_IndexPages::UpperBound(const void* key) {
  return Seek({key, kBehindRecords}, true);
}

FBL_IndexPosition FBL_IndexPages::Seek(const FBL_IndexItem& item, bool behindKey) {
  const u8 bucket = BucketOf(item.key);
  if (mDirectory.IsEmpty(bucket)) return {mDirectory.FirstPage(bucket), 0};
  const u32 page = Locate(bucket, item);
  const FBL_LogicalPage::Place place = mFormat->Find(mFile.GetPage(page), item);
  // Behind the key means one entry further: if it is entry 3, UpperBound gives 4. A key that isn't
  // there has the same place for both bounds.
  return {page, static_cast<u16>(place.entry + (behindKey && place.hasKey))};
}

FBL_PhysicalPage FBL_IndexPages::ReadRuns(u32 page, u32 firstEntry, u32 endEntry,
                                          FBL_PageRuns& runs) {
  FBL_PhysicalPage held = mFile.GetPage(page);
  runs.Clear();
  // Walk asks for entries up to 0xFFFFFFFF, which is cut to what the page has. An empty range
  // leaves the runs empty, and Walk passes over such a page.
  endEntry = std::min(endEntry, mFormat->EntryCount(held));
  if (firstEntry >= endEntry) return held;
  mFormat->Read(held, firstEntry, endEntry, runs);
  if (mFormat->HasBucketTotal()) {
    // The key of such a page is the number of its bucket, which is taken from the directory.
    runs.keys.assign(1, mDirectory.BucketOf(page));
    runs.runs[0].key = runs.keys.data();
  }
  return held;
}

// --- Inserting -----------------------------------------------------------------------------------

bool FBL_IndexPages::Insert(const FBL_IndexItem& item) {
  const u8 bucket = BucketOf(item.key);
  u32 page;
  if (mDirectory.IsEmpty(bucket)) {
    page = mDirectory.FirstPage(bucket);
    AddPage(bucket, page);
  } else {
    page = Locate(bucket, item);
  }

  // Each round either stores the item or gets another page to try from MakeRoom. Its place is
  // looked up anew each time, since a split or a new page makes the old one invalid.
  for (;;) {
    FBL_LogicalPage::Place place;
    {
      FBL_PhysicalPage held = mFile.GetPage(page);
      place = mFormat->Find(held, item);
      // This comes before the test for the record, so a unique index also throws when the very
      // same pair is inserted twice.
      if (place.hasKey && mIsUnique) throw xFBL_FieldIsUnique();
      if (place.hasRecord) return false;
      // Even with space left, a page in the group of one key must not take in another key.
      const bool isOthersGroup = !place.hasKey && IsInGroup(page) && mFormat->EntryCount(held) != 0;
      if (!isOthersGroup && mFormat->Insert(held, place, item)) {
        // The item has become the first of the page, so the kept start is out of date.
        if (place.slot == 0) mStarts.Forget(held.Number());
        break;
      }
    }
    page = MakeRoom(bucket, page, place, item);
  }
  mLastPage = page;
  ChangeBucketTotal(bucket, 1);
  return true;
}

void FBL_IndexPages::Append(const void* key, std::span<const RecID> records) {
  if (mIsUnique && records.size() > 1) throw xFBL_FieldIsUnique();
  const u8 bucket = BucketOf(key);
  const bool isNew = mDirectory.IsEmpty(bucket);
  u32 page = mFile.PageCount();
  // Appending works only at the end of the file. With 8 pages, a new bucket must be due to start
  // at page 9, and a used one must end at page 8; otherwise the records are inserted one by one.
  if (isNew ? mDirectory.FirstPage(bucket) != page + 1 : mDirectory.LastPage(bucket) != page) {
    for (const RecID record : records) Insert({key, record});
    return;
  }

  // Formats with groups have a key's records on one page where they fit.
  const bool hasGroups = mFormat->HasGroups();
  const u32 size = mField.GetKeyLength(key) + sizeof(u32) + records.size() * sizeof(RecID);
  bool needsPage =
      isNew || (hasGroups && (IsInGroup(page) || mFormat->FreeSpace(mFile.GetPage(page)) < size));
  // Each round puts as many records on a page as the format takes, and what is left needs a fresh
  // page. With groups, that page is joined to the one before, because it goes on with the same
  // key.
  for (size_t done = 0; done < records.size(); needsPage = true) {
    if (needsPage) AddPage(bucket, ++page);
    if (hasGroups && done != 0) JoinGroup(page);
    FBL_PhysicalPage held = mFile.GetPage(page);
    done += mFormat->Append(held, key, records.subspan(done));
  }
  mLastPage = page;
  ChangeBucketTotal(bucket, static_cast<i32>(records.size()));
}

// Returns the page to try next.
u32 FBL_IndexPages::MakeRoom(u8 bucket, u32 page, const FBL_LogicalPage::Place& place,
                             const FBL_IndexItem& item) {
  const bool hasOneKey = mFormat->HasGroups() && mFormat->EntryCount(mFile.GetPage(page)) == 1;
  if (hasOneKey && !place.hasKey) return PageBesideKey(bucket, page, place.isPastEnd);

  const bool outgrows = hasOneKey || page == mDirectory.LastPage(bucket);
  // An item behind the end of the bucket's last page, or of a page with just its own key, gets an
  // empty page. Splitting there would leave half-filled pages behind when keys arrive in ascending
  // order. In the other cases the entries are shared out between two pages.
  if (!place.isPastEnd || !outgrows) return SplitPage(bucket, page, item);
  AddPage(bucket, page + 1);
  if (hasOneKey) JoinGroup(page + 1);
  return page + 1;
}

// For a key that can't live on the page of another one.
u32 FBL_IndexPages::PageBesideKey(u8 bucket, u32 page, bool behind) {
  // To come before the key, the new page takes the number `page` and pushes the present one to
  // page + 1.
  const u32 beside = behind ? page + 1 : page;
  // Behind a group, the next page of the bucket can take the key as its new first one if it isn't
  // part of a group itself. If it is full, the loop in Insert makes room there.
  const bool canUseNext =
      behind && IsInGroup(page) && beside <= mDirectory.LastPage(bucket) && !IsInGroup(beside);
  if (!canUseNext) AddPage(bucket, beside);
  return beside;
}

u32 FBL_IndexPages::SplitPage(u8 bucket, u32 page, const FBL_IndexItem& item) {
  AddPage(bucket, page + 1);
  {
    FBL_PhysicalPage held = mFile.GetPage(page);
    FBL_PhysicalPage upper = mFile.GetPage(page + 1);
    // Has to be asked before the split, which changes the entries. Both halves then have the same
    // key and must form a group.
    const bool hasOneKey = mFormat->HasGroups() && mFormat->EntryCount(held) == 1;
    mFormat->Split(held, upper);
    if (hasOneKey) JoinGroup(page + 1);
  }
  // AddPage forgot the start of the new page, so this reads the one that the split has just given
  // it.
  return StartsAfter(page + 1, item, mFormat->GetRank(item)) ? page : page + 1;
}

void FBL_IndexPages::AddPage(u8 bucket, u32 page) {
  // A removed page leaves its kept start behind, and its physical number may be given out again
  // here.
  mStarts.Forget(mFile.InsertPage(page).Number());
  mDirectory.PageInserted(bucket, page);
}

// The page goes on with the key of the page before it.
void FBL_IndexPages::JoinGroup(u32 page) {
  if (!mFile.IsGroupMember(page - 1)) mFile.SetGroupStart(page - 1);
  mFile.SetGroupMember(page);
}

// --- Removing ------------------------------------------------------------------------------------

bool FBL_IndexPages::Remove(const FBL_IndexItem& item) {
  // A counted page can have lost a record without harm to the others.
  const bool mayMiss = mFormat->HasGroups();
  const u8 bucket = BucketOf(item.key);
  if (mDirectory.IsEmpty(bucket)) {
    if (mayMiss) return false;
    throw xFBL_SXCorrupted();
  }

  const u32 page = Locate(bucket, item);
  bool isEmpty;
  {
    FBL_PhysicalPage held = mFile.GetPage(page);
    const FBL_LogicalPage::Place place = mFormat->Find(held, item);
    if (!place.hasRecord) {
      // A key found in a group without the record counts as damage, as does any miss in a format
      // without groups.
      if (mayMiss && !(place.hasKey && IsInGroup(page))) return false;
      throw xFBL_SXCorrupted();
    }
    mFormat->Remove(held, place);
    if (place.slot == 0) mStarts.Forget(held.Number());
    isEmpty = mFormat->EntryCount(held) == 0;
  }
  // Must come before the page is dropped: DropPage hands the total on from the first page, and a
  // bucket that loses its only page has nowhere left to count.
  ChangeBucketTotal(bucket, -1);
  if (isEmpty || MoveToPrevious(bucket, page)) DropPage(bucket, page);
  return true;
}

bool FBL_IndexPages::IsSparse(const FBL_PhysicalPage& page) const {
  // In whole numbers: of a page of 4096 bytes, at least 3277 must be free.
  return mFormat->FreeSpace(page) * 10 > mFile.GetPageSize() * 8;
}

// Moves the entries of a page that is more than 80 % free to the page before, when that one is of
// the same bucket and at least 40 % free.
bool FBL_IndexPages::MoveToPrevious(u8 bucket, u32 page) {
  // The first test also keeps page - 1 from reaching into another bucket or below page 1. Pages of
  // a group stay apart because each belongs to one key.
  if (page == mDirectory.FirstPage(bucket) || IsInGroup(page) || IsInGroup(page - 1)) return false;
  FBL_PhysicalPage held = mFile.GetPage(page);
  if (!IsSparse(held)) return false;
  FBL_PhysicalPage previous = mFile.GetPage(page - 1);
  if (mFormat->FreeSpace(previous) * 10 < mFile.GetPageSize() * 4) return false;
  mFormat->MoveAllBehind(previous, held);
  return true;
}

void FBL_IndexPages::DropPage(u8 bucket, u32 page) {
  const u32 first = mDirectory.FirstPage(bucket);
  const bool isOnly = first == mDirectory.LastPage(bucket);
  // The total is on the bucket's first page. When that one goes and others stay, its follower
  // moves up to the same number and gets the total.
  const bool takesTotal = mFormat->HasBucketTotal() && page == first && !isOnly;
  const u32 total = takesTotal ? mFormat->GetBucketTotal(mFile.GetPage(page)) : 0;
  mFile.RemovePage(page);
  mDirectory.PageRemoved(bucket, isOnly);
  if (takesTotal) {
    FBL_PhysicalPage next = mFile.GetPage(first);
    mFormat->SetBucketTotal(next, total);
  }
}

void FBL_IndexPages::RemoveRecords(const FBL_BitSet& records) {
  // Page 0 is in no bucket, so the next Locate searches the whole range.
  mLastPage = 0;
  std::vector<u32> sparse;
  // No page is dropped in this loop or the next, since that would shift the numbers still to come
  // and those already noted.
  for (const u32 page : mFile.PagesInFileOrder()) {
    FBL_PhysicalPage held = mFile.GetPage(page);
    const u32 removed = mFormat->RemoveRecords(held, records);
    if (removed == 0) continue;
    mStarts.Forget(held.Number());
    if (IsSparse(held)) sparse.push_back(page);
    if (mFormat->HasBucketTotal()) {
      ChangeBucketTotal(mDirectory.BucketOf(page), -static_cast<i32>(removed));
    }
  }

  std::vector<u32> emptied;
  // From the back, so that entries can move on more than once: page 7 goes into 6, then 6 into 5.
  // Whether a page is empty is asked only when its turn comes, as the page behind may have filled
  // it.
  std::sort(sparse.begin(), sparse.end(), std::greater<>());
  for (const u32 page : sparse) {
    const bool isEmpty = mFormat->EntryCount(mFile.GetPage(page)) == 0;
    if (isEmpty || MoveToPrevious(mDirectory.BucketOf(page), page)) emptied.push_back(page);
  }
  std::reverse(emptied.begin(), emptied.end());
  DropPages(emptied);
}

// Ascending, and without entries.
void FBL_IndexPages::DropPages(std::span<const u32> pages) {
  if (mFormat->HasBucketTotal()) {
    for (size_t i = 0; i < pages.size(); ++i) {
      const u8 bucket = mDirectory.BucketOf(pages[i]);
      const u32 next = pages[i] + 1;
      // The total wanders on to the first page that stays.
      if (next > mDirectory.LastPage(bucket)) continue;
      FBL_PhysicalPage heir = mFile.GetPage(next);
      const u32 total = mFormat->GetBucketTotal(mFile.GetPage(pages[i]));
      // Going upwards, a total on page 4 passes through a dropped page 5 to page 6. A 0 isn't
      // passed on, so it can't overwrite a total.
      if (total != 0) mFormat->SetBucketTotal(heir, total);
    }
  }
  // The directory goes first, because it works with the page count from before the removal.
  mDirectory.RemovePages(pages);
  mFile.RemovePages(pages);
}

void FBL_IndexPages::ChangeBucketTotal(u8 bucket, i32 by) {
  if (!mFormat->HasBucketTotal()) return;
  // The bucket must have a page here, as the total is kept on its first one.
  FBL_PhysicalPage first = mFile.GetPage(mDirectory.FirstPage(bucket));
  mFormat->SetBucketTotal(first, mFormat->GetBucketTotal(first) + by);
}
