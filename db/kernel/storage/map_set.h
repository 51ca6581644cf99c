// Orders records by one field after another.
#pragma once

#include <memory>
#include <vector>

#include "db/kernel/storage/record_set.h"

class FBL_SM;

// Pairs of a record and its key: its place in the order built so far. Make it for a set of records,
// take the keys of the first field's sort map, sort, then refine by each further field while
// HasDuplicates.
class FBL_MapSet {
 public:
  struct Pair {
    u32 key = 0;
    RecID value = 0;
  };

  explicit FBL_MapSet(u32 count);

  u32 Count() const { return static_cast<u32>(mPairs.size()); }
  std::vector<Pair>& Pairs() { return mPairs; }

  void SetValuesFromBitSet(const FBL_BitSet& records);  // ascending, as many as there are pairs
  void SetKeysFromSortMap(FBL_SM* map);                 // null: all keys 0
  void SortByKey(bool ascending);
  void CheckDuplicateKeys();
  bool HasDuplicates() const { return mDuplicates; }

  // Orders the runs of equal keys by another field, and numbers the keys anew.
  void RefineByField(FBL_SM* map, bool ascending);

  void SortRuns();                             // runs of equal keys by record
  std::unique_ptr<FBL_ArraySet> ToArraySet();  // the records in order, ties by record

  // Over the pairs' places from 1: the first of each run of equal keys.
  std::unique_ptr<FBL_BitSet> FirstOfEachKey() const;

 private:
  std::vector<Pair> mPairs;
  bool mDuplicates = true;
};
