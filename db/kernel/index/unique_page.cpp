// A page of a unique index:
//
//   0      u32 n, the number of entries
//   4      n entries in ascending order of keys, each the key and a u32, its record
//   then   free space
#include "db/kernel/index/unique_page.h"

#include <cstring>

#include "db/kernel/base/error.h"
#include "db/kernel/index/secondary_index.h"

namespace {
constexpr u32 kHeaderSize = 4;
}

FBL_UniquePage::FBL_UniquePage(const FBL_PageFile& file, FBL_IndexedField& field)
    : FBL_LogicalPage(file, field),
      mKeySize(field.GetMaxKeyLength()),
      mEntrySize(mKeySize + sizeof(RecID)) {}

u32 FBL_UniquePage::OffsetOf(u32 entry) const {
  return kHeaderSize + entry * mEntrySize;
}

// The offsets computed from the count rely on this check. With 4-byte keys, a page of 4096 bytes
// has room for (4096 - 4) / 8 = 511 entries.
u32 FBL_UniquePage::EntryCount(const FBL_PhysicalPage& page) const {
  const u32 count = page.Get<u32>(0);
  if (count > (page.Size() - kHeaderSize) / mEntrySize) throw xFBL_SXCorrupted();
  return count;
}

u32 FBL_UniquePage::FreeSpace(const FBL_PhysicalPage& page) const {
  return page.Size() - OffsetOf(EntryCount(page));
}

u32 FBL_UniquePage::ReadStart(const FBL_PhysicalPage& page, u8* key, RecID& record) const {
  if (EntryCount(page) == 0) throw xFBL_SXCorrupted();
  record = page.Get<u32>(OffsetOf(0) + mKeySize);
  return LoadKey(key, page.Data() + OffsetOf(0), mKeySize);
}

// The range isn't checked here: endEntry must not exceed EntryCount.
void FBL_UniquePage::Read(const FBL_PhysicalPage& page, u32 firstEntry, u32 endEntry,
                          FBL_PageRuns& out) {
  for (u32 i = firstEntry; i < endEntry; ++i) {
    AppendRun(out, page.Data() + OffsetOf(i), mKeySize, 1);
    out.records.push_back(page.Get<u32>(OffsetOf(i) + mKeySize));
  }
}

FBL_LogicalPage::Place FBL_UniquePage::Find(const FBL_PhysicalPage& page,
                                            const FBL_IndexItem& item) {
  // The steps of the search are too far apart for the processor to read ahead.
  for (u32 at = 0; at < page.Size(); at += 64) __builtin_prefetch(page.Data() + at);
  const u32 count = EntryCount(page);
  u32 low = 0;
  u32 high = count;
  bool found = false;
  // Entries before low are less than the key, those from high on are not. Among 10, 20, 30 a
  // search for 20 first sets high to 1 and found to true, then low to 1, and ends at entry 1.
  while (low < high) {
    const u32 middle = (low + high) / 2;
    const i32 order = CompareKeys(item.key, page, page.Data() + OffsetOf(middle), mKeySize);
    if (order > 0) {
      low = middle + 1;
    } else {
      high = middle;
      found = order == 0;  // keys are distinct, so an equal one stays the first not less
    }
  }
  return {
      .entry = low, .slot = low, .hasKey = found, .hasRecord = found, .isPastEnd = low == count};
}

// The place must come from Find on the page as it is now, with hasKey false: a second entry for
// the same key isn't noticed here. When there is no room, the page stays unchanged.
bool FBL_UniquePage::Insert(FBL_PhysicalPage& page, const Place& place, const FBL_IndexItem& item) {
  if (FreeSpace(page) < mEntrySize) return false;
  const u32 count = EntryCount(page);
  u8* const entry = page.Data() + OffsetOf(place.entry);
  // The two ranges can overlap, hence memmove; for a place past the end it moves nothing.
  std::memmove(entry + mEntrySize, entry, (count - place.entry) * mEntrySize);
  StoreKey(entry, item.key, mKeySize);
  page.Set<u32>(OffsetOf(place.entry) + mKeySize, item.record);
  page.Set<u32>(0, count + 1);
  page.MarkDirty();
  return true;
}

// The place must be that of an existing entry; otherwise the number of bytes to move would wrap
// around.
void FBL_UniquePage::Remove(FBL_PhysicalPage& page, const Place& place) {
  const u32 count = EntryCount(page);
  u8* const entry = page.Data() + OffsetOf(place.entry);
  std::memmove(entry, entry + mEntrySize, (count - place.entry - 1) * mEntrySize);
  page.Set<u32>(0, count - 1);
  page.MarkDirty();
}

// The key must be greater than those on the page, since nothing here sorts. Only the first record
// is taken, so records must not be empty; 0 means that the page is full.
u32 FBL_UniquePage::Append(FBL_PhysicalPage& page, const void* key,
                           std::span<const RecID> records) {
  if (FreeSpace(page) < mEntrySize) return 0;
  const u32 count = EntryCount(page);
  StoreKey(page.Data() + OffsetOf(count), key, mKeySize);
  page.Set<u32>(OffsetOf(count) + mKeySize, records.front());
  page.Set<u32>(0, count + 1);
  page.MarkDirty();
  return 1;
}

u32 FBL_UniquePage::RemoveRecords(FBL_PhysicalPage& page, const FBL_BitSet& records) {
  const u32 count = EntryCount(page);
  u32 kept = 0;
  for (u32 i = 0; i < count; ++i) {
    if (records.Include(page.Get<u32>(OffsetOf(i) + mKeySize))) continue;
    // If entries 1 and 3 of five go, entry 2 moves to 1 and entry 4 to 2, so the order stays.
    if (kept != i) std::memcpy(page.Data() + OffsetOf(kept), page.Data() + OffsetOf(i), mEntrySize);
    ++kept;
  }
  if (kept == count) return 0;
  page.Set<u32>(0, kept);
  page.MarkDirty();
  return count - kept;
}

// Of 5 entries, 2 stay and 3 move.
void FBL_UniquePage::Split(FBL_PhysicalPage& page, FBL_PhysicalPage& upper) {
  MoveTail(page, EntryCount(page) / 2, upper);
}

void FBL_UniquePage::MoveAllBehind(FBL_PhysicalPage& target, FBL_PhysicalPage& page) {
  MoveTail(page, 0, target);
}

// The caller sees to it that target has room and that its keys are less than those moved. Even a
// new target needs a valid count, as the entries go behind those it has.
void FBL_UniquePage::MoveTail(FBL_PhysicalPage& page, u32 firstEntry, FBL_PhysicalPage& target) {
  const u32 moved = EntryCount(page) - firstEntry;
  const u32 before = EntryCount(target);
  std::memcpy(target.Data() + OffsetOf(before), page.Data() + OffsetOf(firstEntry),
              moved * mEntrySize);
  target.Set<u32>(0, before + moved);
  target.MarkDirty();
  page.Set<u32>(0, firstEntry);
  page.MarkDirty();
}
