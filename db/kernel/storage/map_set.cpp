/*
 * Orders records by several fields without comparing all fields at once. The first sort goes by
 * the keys of one sort map; each RefineByField then sorts only inside runs of equal keys and
 * replaces the keys by places counted from 1. Runs are found by comparing neighbours, so SortByKey
 * must come before CheckDuplicateKeys and whatever follows it. The later steps rely on
 * mDuplicates: while it is false, SortRuns has nothing to do.
 */
#include "db/kernel/storage/map_set.h"

#include <algorithm>

#include "db/kernel/storage/sort_map.h"

namespace {

using Pair = FBL_MapSet::Pair;

// Ties by record, whatever the direction.
template <class Iterator>
void SortPairs(Iterator first, Iterator last, bool ascending) {
  if (ascending) {
    std::sort(first, last, [](const Pair& a, const Pair& b) {
      return a.key != b.key ? a.key < b.key : a.value < b.value;
    });
  } else {
    std::sort(first, last, [](const Pair& a, const Pair& b) {
      return a.key != b.key ? a.key > b.key : a.value < b.value;
    });
  }
}

// Calls visit(first, last) for each run of equal keys. It may change the keys of the run.
template <class Visit>
void ForEachRun(std::vector<Pair>& pairs, Visit visit) {
  for (auto first = pairs.begin(); first != pairs.end();) {
    // The end is found before visit runs, so new keys given to this run can't join it to the next.
    const auto last = std::find_if(first, pairs.end(),
                                   [key = first->key](const Pair& p) { return p.key != key; });
    visit(first, last);
    first = last;
  }
}

bool HaveSameKey(const Pair& a, const Pair& b) {
  return a.key == b.key;
}

}  // namespace

FBL_MapSet::FBL_MapSet(u32 count) : mPairs(count) {}

void FBL_MapSet::SetValuesFromBitSet(const FBL_BitSet& records) {
  RecID record = 0;
  for (Pair& pair : mPairs) {
    record = records.NextItem(record);
    if (record == 0) break;
    pair.value = record;
  }
}

void FBL_MapSet::SetKeysFromSortMap(FBL_SM* map) {
  for (Pair& pair : mPairs) pair.key = map ? map->GetEntry(pair.value) : 0;
}

void FBL_MapSet::SortByKey(bool ascending) {
  SortPairs(mPairs.begin(), mPairs.end(), ascending);
}

void FBL_MapSet::CheckDuplicateKeys() {
  mDuplicates = std::adjacent_find(mPairs.begin(), mPairs.end(), HaveSameKey) != mPairs.end();
}

void FBL_MapSet::RefineByField(FBL_SM* map, bool ascending) {
  u32 place = 0;
  ForEachRun(mPairs, [&](auto first, auto last) {
    // A record alone in its run has its place already, so its key isn't looked up.
    if (last - first > 1) {
      for (auto pair = first; pair != last; ++pair) {
        pair->key = map ? map->GetEntry(pair->value) : 0;
      }
      SortPairs(first, last, ascending);
    }
    u32 previous = first->key;
    // Places count on over all runs: keys 4, 4, 9, where the new map gives the first two 7 and 5,
    // become 1, 2, 3 when ascending.
    ++place;
    for (auto pair = first; pair != last; ++pair) {
      if (pair->key != previous) ++place;
      previous = pair->key;
      pair->key = place;
    }
  });
  mDuplicates = place != Count();
}

void FBL_MapSet::SortRuns() {
  if (!mDuplicates) return;
  // Keys are equal within a run, so only the records decide here, and the direction of the earlier
  // sorts doesn't matter.
  ForEachRun(mPairs, [](auto first, auto last) { SortPairs(first, last, true); });
}

std::unique_ptr<FBL_ArraySet> FBL_MapSet::ToArraySet() {
  SortRuns();
  auto records = std::make_unique<FBL_ArraySet>(Count());
  for (const Pair& pair : mPairs) records->Append(pair.value);
  return records;
}

std::unique_ptr<FBL_BitSet> FBL_MapSet::FirstOfEachKey() const {
  auto places = std::make_unique<FBL_BitSet>(Count());
  if (!mDuplicates) {
    places->SetRange(1, Count());
    return places;
  }
  for (u32 i = 0; i < Count(); ++i) {
    // Places count from 1 but pairs from 0: keys 1, 1, 2 give the places 1 and 3.
    if (i == 0 || mPairs[i].key != mPairs[i - 1].key) places->Add(i + 1);
  }
  return places;
}
