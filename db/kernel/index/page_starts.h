// What each page of an index starts with, so that a search needn't touch the pages that it only
// passes.
#pragma once

#include <algorithm>
#include <cstring>
#include <vector>

#include "db/kernel/base/integers.h"
#include "db/kernel/storage/record_set.h"

// By physical page, since those keep their place when pages are inserted before them. Starts are
// kept as searches read them; those with long keys aren't, since they would take too much memory.
class FBL_PageStarts {
 public:
  struct Start {
    const u8* key;  // null: not known
    RecID record;
    u64 rank;  // of both, see FBL_LogicalPage::GetRank
  };

  explicit FBL_PageStarts(u32 maxKeyLength)
      : mSlotSize(sizeof(Head) + std::min(maxKeyLength, kMaxKeyLength)) {}

  Start Find(u32 page) const {  // valid until the next change
    const size_t slot = size_t{page} * mSlotSize;
    if (slot >= mSlots.size()) return {nullptr, 0, 0};
    Head head;
    std::memcpy(&head, &mSlots[slot], sizeof head);
    return {head.record == 0 ? nullptr : &mSlots[slot + sizeof head], head.record, head.rank};
  }

  // For a page that may be asked for soon: the processor gets it from memory meanwhile.
  void Prefetch(u32 page) const {
    const size_t slot = size_t{page} * mSlotSize;
    if (slot < mSlots.size()) __builtin_prefetch(&mSlots[slot]);
  }

  void Keep(u32 page, const Start& start, u32 keyLength) {
    const Head head{start.rank, start.record};
    if (keyLength > mSlotSize - sizeof head) return;
    const size_t slot = size_t{page} * mSlotSize;
    if (slot >= mSlots.size()) mSlots.resize(slot + mSlotSize);
    std::memcpy(&mSlots[slot], &head, sizeof head);
    std::memcpy(&mSlots[slot + sizeof head], start.key, keyLength);
  }

  void Forget(u32 page) {
    const size_t slot = size_t{page} * mSlotSize;
    if (slot < mSlots.size()) std::memset(&mSlots[slot], 0, sizeof(Head));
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

  struct Head {
    u64 rank;
    RecID record;  // 0: nothing is known of the page
  };

  u32 mSlotSize;
  std::vector<u8> mSlots;  // each the head and the key
};
