#include "base/decimal.h"

#include <gtest/gtest.h>

namespace {

TEST(DecimalTest, TellsHowMuchBelongsToTheNumber) {
  u32 consumed = 99;
  EXPECT_EQ(ReadLong("  -12abc", &consumed), -12);
  EXPECT_EQ(consumed, 5u);
  EXPECT_EQ(ReadULong(" + 3", &consumed), 0u);
  EXPECT_EQ(consumed, 0u);
  EXPECT_EQ(ReadDouble(" 1.5e3x", &consumed), 1500.0);
  EXPECT_EQ(consumed, 6u);
  EXPECT_EQ(ReadULLong("-18446744073709551616"), 18446744073709551615u);
}

TEST(DecimalTest, ReadsPrefixesWhereAsked) {
  u32 consumed = 0;
  EXPECT_EQ(ReadPrefixedLLong("-0x1fg", &consumed), -31);
  EXPECT_EQ(consumed, 5u);
  EXPECT_EQ(ReadPrefixedLLong("0178"), 15);
  EXPECT_EQ(ReadPrefixedLLong("0xg", &consumed), 0);
  EXPECT_EQ(consumed, 1u);
  EXPECT_EQ(ReadPrefixedLLong("0x8000000000000000"), 9223372036854775807);
  EXPECT_EQ(ReadPrefixedLLong("90"), 90);
}

}  // namespace
