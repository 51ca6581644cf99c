/*
 * Collects marked keys with their records in chunks and sorts them by key, record and order of
 * arrival. Unlike the list, the chunks never move, so an entry needs just a place in them. Add
 * keeps to no limit: the caller can ask MemoryForNext beforehand and empty the sorter with Clear.
 */
#include "index/key_sorter.h"

#include <algorithm>
#include <cstring>

#include "index/secondary_index.h"

void FBL_KeySorter::Add(const FBL_IndexedField& field, const void* key, RecID record, bool mark) {
  const u32 length = field.GetKeyLength(key);
  // One byte more than the key, for the mark in front of it.
  if (mChunks.empty() || kChunkSize - mChunkUsed < length + 1) {
    mChunks.push_back(std::make_unique_for_overwrite<u8[]>(kChunkSize));
    mChunkUsed = 0;
  }
  const u32 place = (static_cast<u32>(mChunks.size()) - 1) * kChunkSize + mChunkUsed;
  mEntries.push_back({field.GetRank(key), record, place});
  u8* const kept = mChunks.back().get() + mChunkUsed;
  *kept = mark ? 1 : 0;
  std::memcpy(kept + 1, key, length);
  mChunkUsed += length + 1;
}

// Most orders are told by the ranks, without a look at the keys.
void FBL_KeySorter::Sort(const FBL_IndexedField& field) {
  const auto comesFirst = [](const Entry& a, const Entry& b) {
    // Places grow with each Add, so equal pairs stay in the order they came in.
    return a.record != b.record ? a.record < b.record : a.place < b.place;
  };
  std::sort(mEntries.begin(), mEntries.end(), [&](const Entry& a, const Entry& b) {
    return a.rank != b.rank ? a.rank < b.rank : comesFirst(a, b);
  });
  for (auto first = mEntries.begin(); first != mEntries.end();) {
    const u8* const key = KeyOf(*first);
    bool areSame = true;
    auto end = first + 1;
    for (; end != mEntries.end() && end->rank == first->rank; ++end) {
      areSame = areSame && field.CompareKeys(key, KeyOf(*end)) == 0;
    }
    if (!areSame) {
      std::sort(first, end, [&](const Entry& a, const Entry& b) {
        const i32 order = field.CompareKeys(KeyOf(a), KeyOf(b));
        return order != 0 ? order < 0 : comesFirst(a, b);
      });
    }
    first = end;
  }
}

void FBL_KeySorter::Clear() {
  mEntries.clear();
  mChunks.clear();
}

size_t FBL_KeySorter::MemoryForNext() const {
  // Counts a further chunk and the growth of a full list: 2 chunks and 1000 entries in a full list
  // give 3 chunks and 2000 entries.
  const bool isListFull = mEntries.size() == mEntries.capacity();
  const size_t entries = mEntries.capacity() + (isListFull ? mEntries.size() : 0);
  return (mChunks.size() + 1) * kChunkSize + entries * sizeof(Entry);
}
