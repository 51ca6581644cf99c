// A page of an index on bytes, all of whose records have the value of its bucket:
//
//   0      u32 R, the number of records on this page
//   4      u32, on the first page of the bucket the records of the whole bucket, else 0
//   8      R records, u32 each, ascending
//   then   free space
#include "db/kernel/index/addressed_page.h"

#include <algorithm>
#include <cstring>

#include "db/kernel/base/error.h"

namespace {

constexpr u32 kTotalOffset = 4;
constexpr u32 kHeaderSize = 8;

// Slot 0 lies at byte 8, slot 3 at 8 + 3 * 4 = 20.
constexpr u32 OffsetOf(u32 slot) {
  return kHeaderSize + slot * sizeof(RecID);
}

}  // namespace

RecID FBL_AdressedPage::RecordAt(const FBL_PhysicalPage& page, u32 slot) {
  return page.Get<u32>(OffsetOf(slot));
}

u32 FBL_AdressedPage::EntryCount(const FBL_PhysicalPage& page) const {
  return RecordCount(page) == 0 ? 0 : 1;
}

u32 FBL_AdressedPage::RecordCount(const FBL_PhysicalPage& page) const {
  const u32 count = page.Get<u32>(0);
  // A page of 4096 bytes has room for (4096 - 8) / 4 = 1022 records. A greater count means damage,
  // and stopping here keeps FreeSpace from going below zero and the loops from leaving the page.
  if (count > (page.Size() - kHeaderSize) / sizeof(RecID)) throw xFBL_SXCorrupted();
  return count;
}

u32 FBL_AdressedPage::FreeSpace(const FBL_PhysicalPage& page) const {
  return page.Size() - OffsetOf(RecordCount(page));
}

u32 FBL_AdressedPage::ReadStart(const FBL_PhysicalPage& page, u8* /*key*/, RecID& record) const {
  if (RecordCount(page) == 0) throw xFBL_SXCorrupted();
  record = RecordAt(page, 0);
  // No key is written and its length is 0, since the bucket stands for the value.
  return 0;
}

i32 FBL_AdressedPage::CompareWithStart(const FBL_IndexItem& item,
                                       const FBL_PageStarts::Start& start) const {
  // Gives 1, 0 or -1. A plain difference of unsigned numbers would wrap around.
  return (item.record > start.record) - (item.record < start.record);
}

void FBL_AdressedPage::Read(const FBL_PhysicalPage& page, u32 /*firstEntry*/, u32 /*endEntry*/,
                            FBL_PageRuns& out) {
  // The range of entries doesn't matter, as a page has one at most. Its run carries no key.
  const u32 count = RecordCount(page);
  out.runs.push_back({nullptr, count});
  for (u32 i = 0; i < count; ++i) out.records.push_back(RecordAt(page, i));
}

FBL_LogicalPage::Place FBL_AdressedPage::Find(const FBL_PhysicalPage& page,
                                              const FBL_IndexItem& item) {
  const u32 count = RecordCount(page);
  // With the records 3, 7 and 9, item 7 gives slot 1 and hasRecord, item 8 gives slot 2 without
  // it, and item 10 gives slot 3, which is past the end.
  const u32 slot = FindRecord(count, item.record, [&](u32 i) { return RecordAt(page, i); });
  return {.entry = 0,
          .slot = slot,
          .hasKey = count != 0,
          .hasRecord = slot < count && RecordAt(page, slot) == item.record,
          .isPastEnd = slot == count};
}

bool FBL_AdressedPage::Insert(FBL_PhysicalPage& page, const Place& place,
                              const FBL_IndexItem& item) {
  // False leaves the page unchanged. The place must come from Find on the page as it is now; a
  // record already there isn't noticed here.
  if (FreeSpace(page) < sizeof(RecID)) return false;
  const u32 count = RecordCount(page);
  u8* const at = page.Data() + OffsetOf(place.slot);
  std::memmove(at + sizeof(RecID), at, (count - place.slot) * sizeof(RecID));
  page.Set<u32>(OffsetOf(place.slot), item.record);
  page.Set<u32>(0, count + 1);
  page.MarkDirty();
  return true;
}

void FBL_AdressedPage::Remove(FBL_PhysicalPage& page, const Place& place) {
  // The place must be one with hasRecord: with slot == count the length of the move would wrap
  // around.
  const u32 count = RecordCount(page);
  u8* const at = page.Data() + OffsetOf(place.slot);
  std::memmove(at, at + sizeof(RecID), (count - place.slot - 1) * sizeof(RecID));
  page.Set<u32>(0, count - 1);
  page.MarkDirty();
}

u32 FBL_AdressedPage::Append(FBL_PhysicalPage& page, const void* /*key*/,
                             std::span<const RecID> records) {
  const u32 count = RecordCount(page);
  // Takes as many as fit, perhaps none, and returns that number, so the caller knows where to go
  // on. The records must be ascending and greater than those on the page, as nothing is sorted
  // here.
  const u32 added = std::min<u32>(FreeSpace(page) / sizeof(RecID), records.size());
  for (u32 i = 0; i < added; ++i) page.Set<u32>(OffsetOf(count + i), records[i]);
  page.Set<u32>(0, count + added);
  page.MarkDirty();
  return added;
}

u32 FBL_AdressedPage::RemoveRecords(FBL_PhysicalPage& page, const FBL_BitSet& records) {
  const u32 count = RecordCount(page);
  u32 kept = 0;
  for (u32 i = 0; i < count; ++i) {
    const RecID record = RecordAt(page, i);
    // The kept count never passes i, so a write hits only slots that have been read. Removing 5
    // from 3, 5, 7 moves 7 to slot 1.
    if (!records.Include(record)) page.Set<u32>(OffsetOf(kept++), record);
  }
  // Each record was then written back to its own slot, so the page needs no writing.
  if (kept == count) return 0;
  page.Set<u32>(0, kept);
  page.MarkDirty();
  return count - kept;
}

void FBL_AdressedPage::Split(FBL_PhysicalPage& page, FBL_PhysicalPage& upper) {
  // Of 5 records the first 2 stay and the greater 3 go.
  MoveTail(page, RecordCount(page) / 2, upper);
}

void FBL_AdressedPage::MoveAllBehind(FBL_PhysicalPage& target, FBL_PhysicalPage& page) {
  MoveTail(page, 0, target);
}

void FBL_AdressedPage::MoveTail(FBL_PhysicalPage& page, u32 firstSlot, FBL_PhysicalPage& target) {
  // The target must have room, which isn't checked, and its records must be less than those moved,
  // or the order is lost. The bucket total stays behind on its page.
  const u32 moved = RecordCount(page) - firstSlot;
  const u32 before = RecordCount(target);
  std::memcpy(target.Data() + OffsetOf(before), page.Data() + OffsetOf(firstSlot),
              moved * sizeof(RecID));
  target.Set<u32>(0, before + moved);
  target.MarkDirty();
  page.Set<u32>(0, firstSlot);
  page.MarkDirty();
}

u32 FBL_AdressedPage::GetBucketTotal(const FBL_PhysicalPage& first) const {
  return first.Get<u32>(kTotalOffset);
}

void FBL_AdressedPage::SetBucketTotal(FBL_PhysicalPage& first, u32 total) {
  first.Set<u32>(kTotalOffset, total);
  // Only these four bytes have changed, so only they are marked.
  first.MarkDirty(kTotalOffset, sizeof(u32));
}
