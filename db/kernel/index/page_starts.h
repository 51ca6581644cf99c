// What each page of an index starts with, so that a search needn't touch the pages that it only
// passes.
#pragma once

#include <algorithm>
#include <cstring>
#include <vector>

#include "base/integers.h"

// By physical page, since those keep their place when pages are inserted before them. Starts are
// kept as searches read them. Longer ones than the pages' size makes worth their memory aren't.
class FBL_PageStarts {
 public:
  static constexpr u32 kMaxLength = 31;

  explicit FBL_PageStarts(u32 maxLength) : mSlotSize(std::min(maxLength, kMaxLength) + 1) {}

  const u8* Find(u32 page) const {  // null: not known; valid until the next change
    const size_t slot = size_t{page} * mSlotSize;
    return slot < mSlots.size() && mSlots[slot] != 0 ? &mSlots[slot + 1] : nullptr;
  }

  void Keep(u32 page, const u8* start, u32 length) {
    if (length >= mSlotSize) return;
    const size_t slot = size_t{page} * mSlotSize;
    if (slot >= mSlots.size()) mSlots.resize(slot + mSlotSize);
    mSlots[slot] = 1;
    std::memcpy(&mSlots[slot + 1], start, length);
  }

  void Forget(u32 page) {
    const size_t slot = size_t{page} * mSlotSize;
    if (slot < mSlots.size()) mSlots[slot] = 0;
  }

  void Move(u32 from, u32 to) {
    if (const u8* const start = Find(from)) {
      const std::vector<u8> moved(start, start + mSlotSize - 1);
      Keep(to, moved.data(), mSlotSize - 1);
    } else {
      Forget(to);
    }
    Forget(from);
  }

  void Clear() { mSlots.clear(); }

 private:
  u32 mSlotSize;
  std::vector<u8> mSlots;  // each begins with whether the start is known
};
