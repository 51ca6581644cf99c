/*
 * Tests how many characters the readers consume, which prefixes they follow and what they give at
 * the ends of the ranges, then runs ReadWrittenNumber through a table of texts.
 */
#include "db/kernel/base/decimal.h"

#include <gtest/gtest.h>

namespace {

TEST(DecimalTest, TellsHowMuchBelongsToTheNumber) {
  u32 consumed = 99;
  EXPECT_EQ(ReadLong("  -12abc", &consumed), -12);
  EXPECT_EQ(consumed, 5u);
  // A space after the sign ends the number before its first digit, so nothing is consumed, not
  // even the sign.
  EXPECT_EQ(ReadULong(" + 3", &consumed), 0u);
  EXPECT_EQ(consumed, 0u);
  EXPECT_EQ(ReadDouble(" 1.5e3x", &consumed), 1500.0);
  EXPECT_EQ(consumed, 6u);
  // An overflow gives the largest value before the minus sign is looked at.
  EXPECT_EQ(ReadULLong("-18446744073709551616"), 18446744073709551615u);
}

TEST(DecimalTest, ReadsPrefixesWhereAsked) {
  u32 consumed = 0;
  EXPECT_EQ(ReadPrefixedLLong("-0x1fg", &consumed), -31);
  EXPECT_EQ(consumed, 5u);
  // The 8 is no octal digit, so only 017 is read: 8 + 7 = 15.
  EXPECT_EQ(ReadPrefixedLLong("0178"), 15);
  EXPECT_EQ(ReadPrefixedLLong("0xg", &consumed), 0);
  EXPECT_EQ(consumed, 1u);
  // The bits aren't taken over as a negative number: 2^63 is out of range and gives the largest
  // i64.
  EXPECT_EQ(ReadPrefixedLLong("0x8000000000000000"), 9223372036854775807);
  EXPECT_EQ(ReadPrefixedLLong("90"), 90);
}

TEST(DecimalTest, TellsWhatIsWritten) {
  constexpr u64 kLargest = 0xFFFFFFFFFFFFFFFF;
  const struct {
    const char* text;
    bool isNegative;
    u64 whole;
    bool isMore;
  } cases[] = {
      {" 12", false, 12, false},
      {"-1.50x", true, 1, true},
      {"3.00", false, 3, false},
      {"1.25e1", false, 12, true},
      {"1.25e2", false, 125, false},
      {"12e-1", false, 1, true},
      {"-.5", true, 0, true},
      {"5e-999999999", false, 0, true},
      {"0e999999999", false, 0, false},
      {"1e999999999", false, kLargest, true},
      {"18446744073709551615", false, kLargest, false},
      {"18446744073709551616", false, kLargest, true},
      {"x", false, 0, false},
  };
  for (const auto& item : cases) {
    // Shared by all rows; the text printed on failure tells which one it was.
    const WrittenNumber number = ReadWrittenNumber(item.text);
    EXPECT_EQ(number.isNegative, item.isNegative) << item.text;
    EXPECT_EQ(number.whole, item.whole) << item.text;
    EXPECT_EQ(number.isMore, item.isMore) << item.text;
  }
}

}  // namespace
