// What each page of an index starts with, so that a search needn't touch the pages that it only
// passes.
#pragma once

#include <algorithm>
#include <cstring>
#include <vector>

#include "base/integers.h"
#include "storage/record_set.h"

// By physical page, since those keep their place when pages are inserted before them. Starts are
// kept as searches read them; those with long keys aren't, since they would take too much memory.
class FBL_PageStarts {
 public:
  struct Start {
    const u8* key;  // null: not known
    RecID record;
  };

  explicit FBL_PageStarts(u32 maxKeyLength)
      : mSlotSize(sizeof(RecID) + std::min(maxKeyLength, kMaxKeyLength)) {}

  Start Find(u32 page) const {  // valid until the next change
    const size_t slot = size_t{page} * mSlotSize;
    if (slot >= mSlots.size()) return {nullptr, 0};
    RecID record;
    std::memcpy(&record, &mSlots[slot], sizeof record);
    return {record == 0 ? nullptr : &mSlots[slot + sizeof record], record};
  }

  // For a page that may be asked for soon: the processor gets it from memory meanwhile.
  void Prefetch(u32 page) const {
    const size_t slot = size_t{page} * mSlotSize;
    if (slot < mSlots.size()) __builtin_prefetch(&mSlots[slot]);
  }

  void Keep(u32 page, const u8* key, u32 length, RecID record) {
    if (length > mSlotSize - sizeof record) return;
    const size_t slot = size_t{page} * mSlotSize;
    if (slot >= mSlots.size()) mSlots.resize(slot + mSlotSize);
    std::memcpy(&mSlots[slot], &record, sizeof record);
    std::memcpy(&mSlots[slot + sizeof record], key, length);
  }

  void Forget(u32 page) {
    const size_t slot = size_t{page} * mSlotSize;
    if (slot < mSlots.size()) std::memset(&mSlots[slot], 0, sizeof(RecID));
  }

  void Move(u32 from, u32 to) {
    const size_t source = size_t{from} * mSlotSize;
    const size_t target = size_t{to} * mSlotSize;
    Forget(to);
    if (source >= mSlots.size()) return;
    if (target >= mSlots.size()) mSlots.resize(target + mSlotSize);
    std::memcpy(&mSlots[target], &mSlots[source], mSlotSize);
    Forget(from);
  }

  void Clear() { mSlots.clear(); }

 private:
  static constexpr u32 kMaxKeyLength = 28;

  u32 mSlotSize;
  std::vector<u8> mSlots;  // each the record, 0 when nothing is known, and the key
};
