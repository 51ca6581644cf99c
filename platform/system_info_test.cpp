/*
 * Checks thread numbers and the bounds of the memory size, without relying on a particular
 * machine.
 */
#include "platform/system_info.h"

#include <gtest/gtest.h>

#include <thread>

namespace platform {
namespace {

TEST(SystemInfoTest, EveryThreadHasItsNumber) {
  const std::uint32_t mine = GetThreadId();
  EXPECT_NE(mine, 0u);
  EXPECT_EQ(GetThreadId(), mine);
  // This thread lives on meanwhile, so its number can't be reused.
  std::thread([mine] {
    EXPECT_NE(GetThreadId(), 0u);
    EXPECT_NE(GetThreadId(), mine);
  }).join();
}

TEST(SystemInfoTest, PhysicalMemoryIsPlausible) {
  EXPECT_GE(GetPhysicalMemory(), 64u << 20);
  EXPECT_LE(GetPhysicalMemory(), 0x7FFFFFFFu);
}

}  // namespace
}  // namespace platform
