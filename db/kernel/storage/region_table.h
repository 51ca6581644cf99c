// Finds the blocks that a file has in the cache.
#pragma once

#include <vector>

#include "db/kernel/base/integers.h"

class FBL_Block;

// The first block in each region of a file. Eight neighbours stand side by side, at a place that
// follows from their number; when a place is taken, the next free one is.
class FBL_RegionTable {
 public:
  FBL_Block* Find(u64 region) const {  // null when there is none
    if (mUsed == 0) return nullptr;
    return mEntries[FindPlace(region)].first;
  }

  void Set(u64 region, FBL_Block* first) {  // not null
    if (2 * (mUsed + 1) > mEntries.size()) Grow();
    Entry& entry = mEntries[FindPlace(region)];
    if (!entry.first) ++mUsed;
    entry = {region, first};
  }

  void Erase(u64 region) {
    if (!Find(region)) return;
    u32 free = FindPlace(region);
    // What was put behind the taken place moves up, so that searches don't end at the gap.
    for (u32 next = Next(free); mEntries[next].first; next = Next(next)) {
      const u32 home = HomeOf(mEntries[next].region);
      if (((next - home) & Mask()) < ((next - free) & Mask())) continue;
      mEntries[free] = mEntries[next];
      free = next;
    }
    mEntries[free].first = nullptr;
    --mUsed;
  }

 private:
  struct Entry {
    u64 region = 0;
    FBL_Block* first = nullptr;
  };

  u32 Mask() const { return static_cast<u32>(mEntries.size()) - 1; }
  u32 HomeOf(u64 region) const {
    const u32 scattered = static_cast<u32>(region / 8) * 2'654'435'761u >> 8;
    return (scattered * 8 + static_cast<u32>(region % 8)) & Mask();
  }
  u32 Next(u32 place) const { return (place + 1) & Mask(); }

  // Where the region is, or the free place where it would go.
  u32 FindPlace(u64 region) const {
    u32 place = HomeOf(region);
    while (mEntries[place].first && mEntries[place].region != region) place = Next(place);
    return place;
  }

  void Grow() {
    constexpr u32 kLeastEntries = 16;
    std::vector<Entry> old(mEntries.empty() ? kLeastEntries : 2 * mEntries.size());
    old.swap(mEntries);
    for (const Entry& entry : old) {
      if (entry.first) mEntries[FindPlace(entry.region)] = entry;
    }
  }

  std::vector<Entry> mEntries;  // a power of two of them, at most half of them in use
  u32 mUsed = 0;
};
