// Keys with their records, copied, to be put in the order of an index.
#pragma once

#include <memory>
#include <vector>

#include "storage/record_set.h"

class FBL_IndexedField;

class FBL_KeySorter {
 public:
  struct Entry {
    u64 rank;  // of the key
    RecID record;
    u32 place;  // of the key in the chunks; ascends as entries are added
  };

  // The mark is for the caller.
  void Add(const FBL_IndexedField& field, const void* key, RecID record, bool mark = false);

  // By key, then record, then in the order in which they were added.
  void Sort(const FBL_IndexedField& field);

  void Reserve(u32 count) { mEntries.reserve(count); }
  void Clear();
  bool IsEmpty() const { return mEntries.empty(); }

  const std::vector<Entry>& Entries() const { return mEntries; }
  const u8* KeyOf(const Entry& entry) const { return Find(entry) + 1; }
  bool IsMarked(const Entry& entry) const { return *Find(entry) != 0; }

  size_t MemoryForNext() const;  // what this would take after one more Add, at most

 private:
  static constexpr u32 kChunkSize = 64 * 1024;

  const u8* Find(const Entry& entry) const {
    return mChunks[entry.place / kChunkSize].get() + entry.place % kChunkSize;
  }

  std::vector<Entry> mEntries;
  std::vector<std::unique_ptr<u8[]>> mChunks;  // for each entry the mark and the key
  u32 mChunkUsed = 0;                          // of the last one
};
