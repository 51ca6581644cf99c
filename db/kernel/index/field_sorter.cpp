/*
 * Gathers pairs of key and record in memory, sorts them by key and then by record, and writes them
 * to the pages of an index in batches. Add copies each key into a chunk and calls Flush itself
 * once the next pair might exceed the budget. What is left after the last Add stays in memory, so
 * the caller has to end with a Flush of its own. The first batch is appended to an index without
 * pages, which is quick; later ones have to be merged in record by record.
 */
#include <algorithm>
#include <cstring>

#include "db/kernel/index/secondary_index.h"
#include "platform/system_info.h"

namespace {
constexpr u32 kChunkSize = 64 * 1024;
}  // namespace

FBL_FieldSorter::FBL_FieldSorter(FBL_SecondaryIndex& index, u32 recordCount, FBL_Task& task)
    : mIndex(index),
      mTask(task),
      mPacer(task, recordCount, 2),
      mBudget(std::min(platform::GetPhysicalMemory() / 4 * 3, platform::kLargestSortBuffer)) {
  // The list gets at most half of the budget, which leaves the rest to the chunks with the keys.
  mEntries.reserve(std::min<u32>(recordCount, mBudget / 2 / sizeof(Entry)));
}

FBL_FieldSorter::~FBL_FieldSorter() = default;

u32 FBL_FieldSorter::KeepKey(const void* key) {
  const bool hasLengthByte = mIndex.mKind == FBL_SecondaryIndex::Kind::kString;
  // A string key begins with its length byte, so three letters take 4 bytes.
  const u32 length =
      hasLengthByte ? *static_cast<const u8*>(key) + 1u : mIndex.mField.GetMaxKeyLength();
  if (mChunks.empty() || kChunkSize - mChunkUsed < length) {
    mChunks.push_back(std::make_unique_for_overwrite<u8[]>(kChunkSize));
    mChunkUsed = 0;
  }
  std::memcpy(mChunks.back().get() + mChunkUsed, key, length);
  // The place packs chunk and offset into one number that KeyOf takes apart again: offset 100 in
  // the third chunk is 2 * 65536 + 100 = 131172.
  const u32 place = (static_cast<u32>(mChunks.size()) - 1) * kChunkSize + mChunkUsed;
  mChunkUsed += length;
  return place;
}

const u8* FBL_FieldSorter::KeyOf(const Entry& entry) const {
  return mChunks[entry.key / kChunkSize].get() + entry.key % kChunkSize;
}

void FBL_FieldSorter::Add(const void* key, RecID record) {
  mEntries.push_back({mIndex.mField.GetRank(key), record, KeepKey(key)});
  const size_t used = mChunks.size() * kChunkSize + mEntries.capacity() * sizeof(Entry);
  const bool isListFull = mEntries.size() == mEntries.capacity();
  // The next pair may need a new chunk, and a full list grows. One that is full at 1000 entries is
  // counted as 2000 here.
  if (used + kChunkSize + (isListFull ? mEntries.size() * sizeof(Entry) : 0) > mBudget) Flush();
}

// Most orders are told by the ranks, without a look at the keys.
void FBL_FieldSorter::Sort() {
  std::sort(mEntries.begin(), mEntries.end(), [](const Entry& a, const Entry& b) {
    return a.rank != b.rank ? a.rank < b.rank : a.record < b.record;
  });
  const FBL_IndexedField& field = mIndex.mField;
  for (auto first = mEntries.begin(); first != mEntries.end();) {
    const u8* const key = KeyOf(*first);
    bool areSame = true;
    auto end = first + 1;
    for (; end != mEntries.end() && end->rank == first->rank; ++end) {
      // Comparing with the first key is enough: if none differs from it, the order by record from
      // the first sort stands.
      areSame = areSame && field.CompareKeys(key, KeyOf(*end)) == 0;
    }
    if (!areSame) {
      std::sort(first, end, [&](const Entry& a, const Entry& b) {
        const i32 order = field.CompareKeys(KeyOf(a), KeyOf(b));
        return order != 0 ? order < 0 : a.record < b.record;
      });
    }
    first = end;
  }
}

void FBL_FieldSorter::Flush() {
  if (mTask.IsStopped()) return;
  Sort();
  // Asked before the loop, because the first Append adds pages and would turn the rest of the
  // batch into single insertions.
  const bool isFirstBatch = mIndex.PageCount() == 0;
  std::vector<RecID> records;
  for (auto entry = mEntries.begin(); entry != mEntries.end();) {
    if (mTask.IsStopped()) return;
    const u8* const key = KeyOf(*entry);
    records.clear();
    do {
      // Different words of a text may be the same one to the index.
      if (records.empty() || records.back() != entry->record) records.push_back(entry->record);
      mPacer.ItemDone();
      ++entry;
    } while (entry != mEntries.end() && mIndex.mField.CompareKeys(key, KeyOf(*entry)) == 0);
    if (isFirstBatch) {
      mIndex.mPages.Append(key, records);
    } else {
      for (const RecID record : records) mIndex.mPages.Insert({key, record});
    }
  }
  // The list keeps its capacity, which Add goes on counting, while the chunks are freed. Keys are
  // read from them up to here, so they can't go earlier.
  mEntries.clear();
  mChunks.clear();
}
