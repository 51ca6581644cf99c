// A page of P bytes of an index whose keys may have many records:
//
//   0       u16 K, the number of keys
//   2       u16 R, the number of records
//   4       K entries in ascending order of keys, each the key and a u32, the number of its records
//           on this page
//   then    free space
//   P - 4R  the records, u32 each, from the end of the page downwards: slot j lies at P - 4(j + 1).
//           The first key's records come first, ascending, then the second key's
//
// A key whose records don't fit into one page has a group of pages, which hold no other key and are
// marked as a group in the inventory. The records of each are greater than those of the page
// before.
#include "db/kernel/index/counted_page.h"

#include <algorithm>
#include <cstring>

#include "db/kernel/base/error.h"
#include "db/kernel/index/secondary_index.h"

namespace {

constexpr u32 kKeyCountOffset = 0;
constexpr u32 kRecordCountOffset = 2;
constexpr u32 kHeaderSize = 4;
constexpr u32 kCountSize = 4;

u32 SlotOffset(const FBL_PhysicalPage& page, u32 slot) {
  // In a page of 4096 bytes slot 0 lies at 4092 and slot 2 at 4084. Higher slots lie at lower
  // addresses, which turns around the direction of each move of records below.
  return page.Size() - (slot + 1) * sizeof(RecID);
}

RecID RecordAt(const FBL_PhysicalPage& page, u32 slot) {
  return page.Get<u32>(SlotOffset(page, slot));
}

}  // namespace

FBL_CountedPage::FBL_CountedPage(const FBL_PageFile& file, FBL_IndexedField& field)
    : FBL_CountedPage(file, field, kHeaderSize, field.GetMaxKeyLength()) {}

FBL_CountedPage::FBL_CountedPage(const FBL_PageFile& file, FBL_IndexedField& field, u32 headerSize,
                                 u32 keyLength)
    : FBL_LogicalPage(file, field), mHeaderSize(headerSize), mKeyLength(keyLength) {}

u32 FBL_CountedPage::EntriesEnd(const FBL_PhysicalPage& page) const {
  // Right only for keys of one length: 3 keys of 8 bytes end at 4 + 3 * 12 = 40. With keys of
  // varying length the end can't be computed from their number, so a derived class must override
  // this and keep the end through SetEntries.
  return mHeaderSize + EntryCount(page) * (mKeyLength + kCountSize);
}

u32 FBL_CountedPage::EntryCount(const FBL_PhysicalPage& page) const {
  return page.Get<u16>(kKeyCountOffset);
}

u32 FBL_CountedPage::RecordCount(const FBL_PhysicalPage& page) const {
  const u32 count = page.Get<u16>(kRecordCountOffset);
  // The count is tested before it is used to find the lowest record, which would otherwise lie
  // inside or before the header.
  if (count > (page.Size() - mHeaderSize) / sizeof(RecID)) throw xFBL_SXCorrupted();
  return count;
}

u32 FBL_CountedPage::FreeSpace(const FBL_PhysicalPage& page) const {
  const u32 used = EntriesEnd(page) + RecordCount(page) * sizeof(RecID);
  // Entries grow upwards and records downwards, so they may meet but not overlap. Without the test
  // the difference would wrap around to a huge free space.
  if (used > page.Size()) throw xFBL_SXCorrupted();
  return page.Size() - used;
}

u32 FBL_CountedPage::ReadStart(const FBL_PhysicalPage& page, u8* key, RecID& record) const {
  if (EntryCount(page) == 0) throw xFBL_SXCorrupted();
  // The first entry lies right behind the header, so no Parse is needed and mEntries stays as it
  // was. Record 0 stands for a page without records.
  record = RecordCount(page) == 0 ? 0 : RecordAt(page, 0);
  const u8* const stored = page.Data() + mHeaderSize;
  return LoadKey(key, stored, KeyLength(stored));
}

i32 FBL_CountedPage::CompareAt(const FBL_PhysicalPage& page, u32 offset,
                               const FBL_IndexItem& item) const {
  const u8* const key = page.Data() + offset;
  // The offset is tested before KeyLength, which may read the first byte of the key.
  if (EntryCount(page) == 0 || offset >= page.Size() || KeyLength(key) > page.Size() - offset) {
    throw xFBL_SXCorrupted();
  }
  return CompareKeys(item.key, page, key, KeyLength(key));
}

// Fills mEntries, checking everything that the other operations rely on.
void FBL_CountedPage::Parse(const FBL_PhysicalPage& page) {
  const u32 keys = EntryCount(page);
  const u32 records = RecordCount(page);
  const u32 end = page.Size() - records * sizeof(RecID);
  // As many as there is room for at most, should the header be damaged.
  if (keys > (end - mHeaderSize) / kCountSize) throw xFBL_SXCorrupted();
  // The extra entry at the end spares a special case for the last key: entry i has mEntries[i +
  // 1].slot - mEntries[i].slot records, and its count lies just before mEntries[i + 1].offset. Two
  // keys of 8 bytes with 2 and 3 records give {4, 0}, {16, 2} and {28, 5}.
  mEntries.resize(keys + 1);
  Entry entry{mHeaderSize, 0};
  for (u32 i = 0; i < keys; ++i) {
    mEntries[i] = entry;
    // The key must begin below the records before its length byte may be read.
    if (entry.offset >= end) throw xFBL_SXCorrupted();
    const u32 countOffset = entry.offset + KeyLength(page.Data() + entry.offset);
    if (countOffset + kCountSize > end) throw xFBL_SXCorrupted();
    const u32 count = page.Get<u32>(countOffset);
    // Compared with what is left, since a sum with a damaged count could overflow and pass.
    if (count > records - entry.slot) throw xFBL_SXCorrupted();
    entry = {countOffset + kCountSize, entry.slot + count};
  }
  mEntries[keys] = entry;
  // The counts must add up to all records of the page, and the entries must end where the header
  // says.
  if (entry.slot != records || entry.offset != EntriesEnd(page)) throw xFBL_SXCorrupted();
}

void FBL_CountedPage::Read(const FBL_PhysicalPage& page, u32 firstEntry, u32 endEntry,
                           FBL_PageRuns& out) {
  Parse(page);
  for (u32 i = firstEntry; i < endEntry; ++i) {
    const u8* const key = page.Data() + mEntries[i].offset;
    // The difference of the first slots is the number of the key's records in the run. The records
    // follow below in the same order, so runs and records stay in step.
    AppendRun(out, key, KeyLength(key), mEntries[i + 1].slot - mEntries[i].slot);
  }
  out.records.reserve(RecordCount(page));
  for (u32 i = mEntries[firstEntry].slot; i < mEntries[endEntry].slot; ++i) {
    out.records.push_back(RecordAt(page, i));
  }
}

// Searches by halves for the first key not less than the item's, then for the record among that
// key's own. With keys B (2 records) and D, item C gives entry 1 and slot 2, where its record
// would go. The parsed entries stay for Insert and Remove, which rely on them.
FBL_LogicalPage::Place FBL_CountedPage::Find(const FBL_PhysicalPage& page,
                                             const FBL_IndexItem& item) {
  Parse(page);
  u32 low = 0;
  u32 high = KeyCount();
  Place place;
  while (low < high) {
    const u32 middle = (low + high) / 2;
    const i32 order = CompareAt(page, mEntries[middle].offset, item);
    if (order > 0) {
      low = middle + 1;
    } else {
      high = middle;
      place.hasKey = order == 0;  // keys are distinct, so an equal one stays the first not less
    }
  }
  place.entry = low;
  place.slot = mEntries[low].slot;
  if (place.hasKey) {
    const u32 first = place.slot;
    const u32 count = mEntries[low + 1].slot - first;
    const u32 nth =
        FindRecord(count, item.record, [&](u32 i) { return RecordAt(page, first + i); });
    place.slot = first + nth;
    place.hasRecord = nth < count && RecordAt(page, place.slot) == item.record;
  }
  // A key goes on behind the page only when it is alone there.
  place.isPastEnd =
      place.hasKey ? KeyCount() == 1 && place.slot == mEntries.back().slot : low == KeyCount();
  return place;
}

bool FBL_CountedPage::Insert(FBL_PhysicalPage& page, const Place& place,
                             const FBL_IndexItem& item) {
  const u32 keyLength = KeyLength(item.key);
  // A new key of 8 bytes needs 8 + 4 + 4 = 16 bytes, one more record of a known key only 4.
  const u32 entrySize = place.hasKey ? 0 : keyLength + kCountSize;
  // Nothing has been changed yet, so the caller can split the page and search again.
  if (FreeSpace(page) < entrySize + sizeof(RecID)) return false;

  // These are the entries that Find parsed; the page must not have changed since, and no other
  // page may have been parsed. After the insertion they are out of date.
  const u32 offset = mEntries[place.entry].offset;
  if (place.hasKey) {
    const u32 countOffset = mEntries[place.entry + 1].offset - kCountSize;
    page.Set<u32>(countOffset, page.Get<u32>(countOffset) + 1);
  } else {
    const u32 end = mEntries.back().offset;
    u8* const entry = page.Data() + offset;
    // Opens the gap before the key is stored, or the next entry would be overwritten.
    std::memmove(entry + entrySize, entry, end - offset);
    StoreKey(entry, item.key, keyLength);
    page.Set<u32>(offset + keyLength, 1);
    page.Set<u16>(kKeyCountOffset, KeyCount() + 1);
    // KeyCount still tells the number before the insertion. If the new key isn't the last, the old
    // last one is, moved up by the size of the new entry.
    const bool isLast = place.entry == KeyCount();
    SetEntries(page, isLast ? offset : mEntries[KeyCount() - 1].offset + entrySize,
               end + entrySize);
  }

  const u32 records = mEntries.back().slot;
  u8* const lowest = page.Data() + page.Size() - records * sizeof(RecID);
  // With 5 records and slot 2, the three from slot 2 on move down from P - 20 to P - 24, which
  // frees P - 12 for the new one.
  std::memmove(lowest - sizeof(RecID), lowest, (records - place.slot) * sizeof(RecID));
  page.Set<u32>(SlotOffset(page, place.slot), item.record);
  page.Set<u16>(kRecordCountOffset, records + 1);
  page.MarkDirty();
  return true;
}

u32 FBL_CountedPage::Append(FBL_PhysicalPage& page, const void* key,
                            std::span<const RecID> records) {
  const u32 keyLength = KeyLength(key);
  const u32 entrySize = keyLength + kCountSize;
  const u32 free = FreeSpace(page);
  if (free < entrySize + sizeof(RecID)) return 0;
  // With 100 bytes free and a key of 8 there is room for (100 - 12) / 4 = 22 records. The caller
  // gets the number taken and must place the rest elsewhere.
  const u32 added = std::min<u32>((free - entrySize) / sizeof(RecID), records.size());

  // The key always becomes a new last entry, so it must be greater than those on the page. The end
  // is taken before the number of keys grows, because it may be computed from that number.
  const u32 offset = EntriesEnd(page);
  StoreKey(page.Data() + offset, key, keyLength);
  page.Set<u32>(offset + keyLength, added);
  page.Set<u16>(kKeyCountOffset, EntryCount(page) + 1);
  SetEntries(page, offset, offset + entrySize);

  const u32 slot = RecordCount(page);
  for (u32 i = 0; i < added; ++i) page.Set<u32>(SlotOffset(page, slot + i), records[i]);
  page.Set<u16>(kRecordCountOffset, slot + added);
  page.MarkDirty();
  return added;
}

void FBL_CountedPage::Remove(FBL_PhysicalPage& page, const Place& place) {
  // The place must have hasRecord and come from a Find on this page, unchanged since.
  const u32 offset = mEntries[place.entry].offset;
  const u32 next = mEntries[place.entry + 1].offset;
  const u32 count = page.Get<u32>(next - kCountSize);
  if (count > 1) {
    page.Set<u32>(next - kCountSize, count - 1);
  } else {
    // The key's last record takes the entry with it, so no key stays with a count of 0.
    const u32 end = mEntries.back().offset;
    const u32 size = next - offset;
    std::memmove(page.Data() + offset, page.Data() + next, end - next);
    std::memset(page.Data() + end - size, 0, size);
    const u32 keys = KeyCount();
    page.Set<u16>(kKeyCountOffset, keys - 1);
    // The last entry afterwards: none, so the end of the header; the one before, if the last was
    // removed; else the same one, moved down by the size of the gap.
    u32 last = mHeaderSize;
    if (keys > 1) {
      last = place.entry == keys - 1 ? mEntries[keys - 2].offset : mEntries[keys - 1].offset - size;
    }
    SetEntries(page, last, end - size);
  }

  const u32 records = mEntries.back().slot;
  u8* const lowest = page.Data() + page.Size() - records * sizeof(RecID);
  // With 5 records and slot 2, the two behind it move up from P - 20 to P - 16 and cover the
  // removed one.
  std::memmove(lowest + sizeof(RecID), lowest, (records - place.slot - 1) * sizeof(RecID));
  page.Set<u16>(kRecordCountOffset, records - 1);
  page.MarkDirty();
}

u32 FBL_CountedPage::RemoveRecords(FBL_PhysicalPage& page, const FBL_BitSet& records) {
  const u32 count = RecordCount(page);
  u8* const pageEnd = page.Data() + page.Size();
  const bool isSwapped = mFile.IsSwapped();
  const auto recordAt = [pageEnd, isSwapped](u32 slot) {
    return LoadStored<u32>(pageEnd - (slot + 1) * sizeof(RecID), isSwapped);
  };
  u32 slot = 0;
  while (slot < count && !records.Include(recordAt(slot))) ++slot;
  // The page is parsed only when a record really goes, so that a page without any costs no more
  // than this scan.
  if (slot == count) return 0;  // most pages, when few records go

  Parse(page);
  u32 keys = 0;
  u32 kept = 0;
  u32 last = mHeaderSize;
  u32 end = mHeaderSize;
  for (u32 i = 0; i < KeyCount(); ++i) {
    const u32 first = kept;
    const u32 next = mEntries[i + 1].slot;
    for (slot = mEntries[i].slot; slot < next; ++slot) {
      const RecID record = recordAt(slot);
      if (records.Include(record)) continue;
      ++kept;
      // Kept records close up towards the end of the page. Their number never exceeds that of the
      // slots read, so no unread record is overwritten.
      StoreStored<u32>(pageEnd - kept * sizeof(RecID), record, isSwapped);
    }
    // A key that lost all its records isn't copied, and the next one kept takes its room. Removing
    // 5 from A (3, 5), B (5) and C (9) leaves A and C with one record each.
    if (kept == first) continue;
    const u32 size = mEntries[i + 1].offset - mEntries[i].offset;
    std::memmove(page.Data() + end, page.Data() + mEntries[i].offset, size);
    last = end;
    end += size;
    // The entry was moved with its old count, which is replaced here.
    page.Set<u32>(end - kCountSize, kept - first);
    ++keys;
  }
  std::memset(page.Data() + end, 0, mEntries.back().offset - end);
  page.Set<u16>(kKeyCountOffset, keys);
  page.Set<u16>(kRecordCountOffset, kept);
  SetEntries(page, last, end);
  page.MarkDirty();
  return count - kept;
}

void FBL_CountedPage::Split(FBL_PhysicalPage& page, FBL_PhysicalPage& upper) {
  Parse(page);
  const u32 keys = KeyCount();
  // A single key can't be divided between entries, so its records are, and both pages then hold
  // the same key.
  if (keys == 1) return MoveUpperRecords(page, upper);

  // After the entry that, with its records and all before it, fills half of the page.
  u32 split = 1;
  // Both pages get at least one key. In a page of 4096 bytes, 8-byte keys with 100, 500, 200 and
  // 50 records fill 412 bytes after the first and 2424 after the second, so two keys stay.
  while (split < keys - 1 &&
         mEntries[split].offset - mHeaderSize + mEntries[split].slot * sizeof(RecID) <
             page.Size() / 2) {
    ++split;
  }
  MoveTail(page, split, upper);
}

void FBL_CountedPage::MoveAllBehind(FBL_PhysicalPage& target, FBL_PhysicalPage& page) {
  // The entries must be those of the page that is emptied; the target is known by its header only.
  // Its keys must be less than those that come, as equal ones aren't merged.
  Parse(page);
  MoveTail(page, 0, target);
}

// The page must be the one parsed last.
void FBL_CountedPage::MoveTail(FBL_PhysicalPage& page, u32 firstEntry, FBL_PhysicalPage& target) {
  // The page must hold a key, and the target must have room for the moved entries and records,
  // which isn't checked here.
  const u32 keys = KeyCount();
  const Entry first = mEntries[firstEntry];
  const Entry end = mEntries.back();
  const u32 size = end.offset - first.offset;
  const u32 records = end.slot - first.slot;
  // Both are read before the target's header changes, since they tell where its old content ends.
  const u32 targetEnd = EntriesEnd(target);
  const u32 targetRecords = RecordCount(target);

  u8* const entries = page.Data() + first.offset;
  std::memcpy(target.Data() + targetEnd, entries, size);
  std::memset(entries, 0, size);
  // The moved records keep their order and go below the target's own. With 2 there and 3 coming,
  // they take P - 20 to P - 8, the slots 2 to 4.
  std::memcpy(target.Data() + target.Size() - (targetRecords + records) * sizeof(RecID),
              page.Data() + page.Size() - end.slot * sizeof(RecID), records * sizeof(RecID));

  target.Set<u16>(kKeyCountOffset, EntryCount(target) + keys - firstEntry);
  target.Set<u16>(kRecordCountOffset, targetRecords + records);
  // The last entry keeps its distance from the first one moved.
  SetEntries(target, targetEnd + mEntries[keys - 1].offset - first.offset, targetEnd + size);
  target.MarkDirty();

  page.Set<u16>(kKeyCountOffset, firstEntry);
  page.Set<u16>(kRecordCountOffset, first.slot);
  SetEntries(page, firstEntry == 0 ? mHeaderSize : mEntries[firstEntry - 1].offset, first.offset);
  page.MarkDirty();
}

// The greater half of the records of the only key goes to the other page, under the same key.
void FBL_CountedPage::MoveUpperRecords(FBL_PhysicalPage& page, FBL_PhysicalPage& upper) {
  const u32 records = mEntries.back().slot;
  const u32 moved = records / 2;
  const u32 end = mEntries.back().offset;
  const u32 size = end - mHeaderSize;
  // Overwrites the start of the other page, which must therefore be empty. The count comes along
  // with the key and is corrected below.
  std::memcpy(upper.Data() + mHeaderSize, page.Data() + mHeaderSize, size);
  // The greatest records lie lowest. Of 5, the two at P - 20 go to the very end of the other page
  // and become its slots 0 and 1, while 3 stay.
  std::memcpy(upper.Data() + upper.Size() - moved * sizeof(RecID),
              page.Data() + page.Size() - records * sizeof(RecID), moved * sizeof(RecID));
  upper.Set<u32>(end - kCountSize, moved);
  upper.Set<u16>(kKeyCountOffset, 1);
  upper.Set<u16>(kRecordCountOffset, moved);
  SetEntries(upper, mHeaderSize, end);
  upper.MarkDirty();

  // The only entry stays where it is, so SetEntries isn't needed for this page.
  page.Set<u32>(end - kCountSize, records - moved);
  page.Set<u16>(kRecordCountOffset, records - moved);
  page.MarkDirty();
}
