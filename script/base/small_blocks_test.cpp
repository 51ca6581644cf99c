#include "script/base/small_blocks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace {

struct Block {
  char* place;
  std::int32_t size;
  char content;
};

// Each block is filled with a byte, and still has it when it is freed.
TEST(SmallBlocksTest, BlocksDontOverlap) {
  const std::int32_t before = CountSmallBlocks();
  std::mt19937 random(1);
  std::vector<Block> blocks;
  for (const std::size_t wanted : {5000, 0, 2000, 1000, 3000, 0}) {
    while (blocks.size() != wanted) {
      if (blocks.size() < wanted) {
        const std::int32_t size = 1 + static_cast<std::int32_t>(random() % 300);
        auto* const place = static_cast<char*>(SmallBlockAllocate(size));
        ASSERT_TRUE(place);
        const auto content = static_cast<char>(random());
        std::fill_n(place, size, content);
        blocks.push_back({place, size, content});
      } else {
        std::swap(blocks[random() % blocks.size()], blocks.back());
        const auto [place, size, content] = blocks.back();
        ASSERT_EQ(std::count(place, place + size, content), size);
        SmallBlockFree(place, size);
        blocks.pop_back();
      }
      ASSERT_EQ(CountSmallBlocks(), before + static_cast<std::int32_t>(blocks.size()));
    }
  }
}

TEST(SmallBlocksTest, NothingIsNoBlock) {
  EXPECT_EQ(SmallBlockAllocate(0), nullptr);
  EXPECT_EQ(SmallBlockAllocate(-1), nullptr);
  SmallBlockFree(nullptr, 4);
}

}  // namespace
