/*
 * Tests the results promised for operands at the edges of the integer ranges, and the access to
 * unaligned and byte-reversed values, whose expected numbers hold on a little-endian machine.
 */
#include "db/kernel/base/checked.h"

#include <gtest/gtest.h>

#include <cmath>

#include "db/kernel/base/byte_order.h"

namespace {

constexpr i32 kSmallest32 = std::numeric_limits<i32>::min();
constexpr i64 kSmallest64 = std::numeric_limits<i64>::min();

TEST(CheckedTest, TruncatesDoublesWithinTheRange) {
  EXPECT_EQ(TruncateTo<i32>(-3.99), -3);
  // The fraction is cut off before the range matters: this is still below the limit 2^31, while
  // the next value is the limit itself.
  EXPECT_EQ(TruncateTo<i32>(2147483647.9), 2147483647);
  EXPECT_EQ(TruncateTo<i32>(2147483648.0), kSmallest32);
  EXPECT_EQ(TruncateTo<i32>(-2147483648.9), kSmallest32);
  EXPECT_EQ(TruncateTo<i32>(NAN), kSmallest32);
  EXPECT_EQ(TruncateTo<i64>(1e18), 1'000'000'000'000'000'000);
  EXPECT_EQ(TruncateTo<i64>(9223372036854775808.0), kSmallest64);
  EXPECT_EQ(TruncateTo<i64>(-INFINITY), kSmallest64);
}

TEST(CheckedTest, Divides) {
  EXPECT_EQ(Divide(kSmallest32, -1), kSmallest32);
  // Both arguments must have the same type for T to be deduced, hence i64{-1}.
  EXPECT_EQ(Divide(kSmallest64, i64{-1}), kSmallest64);
  EXPECT_EQ(Divide(7, -2), -3);
  EXPECT_EQ(Remainder(kSmallest64, i64{-1}), 0);
  EXPECT_EQ(Remainder(-7, 2), -1);
}

TEST(ByteOrderTest, ReachesUnalignedAndReversedValues) {
  u8 bytes[9] = {0, 1, 2, 3, 4, 5, 6, 7, 8};
  EXPECT_EQ(Load<u32>(bytes + 1), 0x04030201u);
  EXPECT_EQ(LoadStored<u16>(bytes + 1, true), 0x0102);
  EXPECT_EQ(LoadStored<u64>(bytes + 1, true), 0x0102030405060708u);
  StoreStored<u32>(bytes + 1, 0x0A0B0C0D, true);
  EXPECT_EQ(bytes[1], 0x0A);
  // The bytes 0A 0B 0C 0D become 0D 0C 0B 0A, which a plain Load reads as the number stored.
  SwapBytes4(bytes + 1);
  EXPECT_EQ(Load<u32>(bytes + 1), 0x0A0B0C0Du);
}

}  // namespace
