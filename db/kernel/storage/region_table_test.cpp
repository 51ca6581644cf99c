/*
 * Makes the same random changes to a region table and a std::map and compares a lookup after each.
 */
#include "db/kernel/storage/region_table.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace {

TEST(RegionTableTest, KnowsWhatAMapKnows) {
  std::mt19937 random(1);
  FBL_RegionTable table;
  std::map<u64, FBL_Block*> expected;
  // Only the addresses count; nothing is read through these pointers.
  char blocks[100];
  for (u32 i = 0; i < 200'000; ++i) {
    // Neighbours, and those that want the same place.
    const u64 region = random() % 40 + (u64{random() % 3} << 32) + (random() % 2) * 1024;
    auto* const block = reinterpret_cast<FBL_Block*>(&blocks[random() % sizeof blocks]);
    // Erases in 3 of 9 cases, then in 6 of 9.
    const u32 step = i % 20'000 < 10'000 ? 3 : 6;  // grows, then shrinks
    if (random() % 9 < step) {
      table.Erase(region);
      expected.erase(region);
    } else {
      table.Set(region, block);
      expected[region] = block;
    }
    // Changing the low two bits also asks for neighbours that may be absent.
    const u64 asked = region ^ (random() % 4);
    const auto entry = expected.find(asked);
    ASSERT_EQ(table.Find(asked), entry == expected.end() ? nullptr : entry->second);
  }
}

}  // namespace
