/*
 * Checks the conversion of values to text and back, mostly as round trips: a text is read into a
 * small buffer and written out again, so one case pins both directions. Direct calls check which
 * bytes are written and how dates are packed. Date cases depend on the global CurrentDateSettings,
 * which the fixture points at its own member and must release before that member dies.
 */
#include "db/kernel/base/value_text.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/date_settings.h"
#include "db/kernel/base/type_codes.h"

namespace {

// The text that a value has after it was read from a text.
std::string Through(u8 typeCode, const char* text) {
  // Eight bytes hold the widest type passed here. The zeros matter to kTypeText, which reads
  // nothing and leaves them.
  u8 value[8] = {};
  ConvertStringToValue(value, typeCode, 0, text);
  char out[kMaxNumberText];
  char* const end = ConvertValueToString(value, typeCode, out, sizeof out);
  EXPECT_EQ(*end, 0);
  return {out, end};
}

// Byte and Short keep the low bits: 300 - 256 gives 44, and 40000 - 65536 gives -25536. Long stops
// at its limits instead.
TEST(ValueTextTest, NumbersAreReadAndWritten) {
  const struct {
    u8 typeCode;
    const char* text;
    const char* expected;
  } kCases[] = {
      {kTypeBoolean, "1", "1"},
      {kTypeBoolean, "tRue!", "1"},
      {kTypeBoolean, "yes", "0"},
      {kTypeBoolean, "", "0"},
      {kTypeByte, "300", "44"},
      {kTypeShort, " -5 apples", "-5"},
      {kTypeShort, "40000", "-25536"},
      {kTypeUShort, "-1", "65535"},
      {kTypeLong, "99999999999", "2147483647"},
      {kTypeLong, "-99999999999", "-2147483648"},
      {kTypeLong, "0x10", "0"},
      {kTypeLong, "apples", "0"},
      {kTypeULong, "-1", "4294967295"},
      {kTypeObjectPtr, "4000000000", "4000000000"},
      {kTypeRecID, "+7", "7"},
      {kTypeMedium, "-1", "-1"},
      {kTypeMedium, "8388608", "-8388608"},
      {kTypeUMedium, "-1", "16777215"},
      {kTypeLLong, "-9223372036854775808", "-9223372036854775808"},
      {kTypeLLong, "9223372036854775808", "9223372036854775807"},
      {kTypeULLong, "18446744073709551615", "18446744073709551615"},
      {kTypeULLong, "99999999999999999999", "18446744073709551615"},
      {kTypeFloat, "1234567", "1.23457E+06"},
      {kTypeDouble, "0.1", "0.1"},
      {kTypeDouble, "-1e100", "-1E+100"},
      {kTypeDouble, "1,5", "1"},
      {kTypeDouble, "infinity", "0"},
      {kTypeText, "12", ""},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Through(c.typeCode, c.text), c.expected) << int{c.typeCode} << " " << c.text;
  }
}

TEST(ValueTextTest, WritesNoMoreThanTheTypeOrTheCapacityHas) {
  // The 9s show which bytes are touched: -1 fills three, and the fourth stays 9 as the top byte of
  // the loaded word.
  u8 medium[4] = {9, 9, 9, 9};
  ConvertStringToValue(medium, kTypeMedium, 0, "-1");
  EXPECT_EQ(Load<u32>(medium), 0x09FFFFFFu);

  char text[8];
  // Refills the buffer before a call, so that a byte left alone can be told from one written.
  const auto fresh = [&text] { return static_cast<char*>(std::memset(text, '#', sizeof text)); };
  ConvertStringToValue(fresh(), kTypeString, 4, "abcdef");
  EXPECT_EQ(std::string(text, 5), std::string("abc\0#", 5));
  EXPECT_EQ(ConvertValueToString("abcdef", kTypeVarChar, fresh(), 4), text + 3);
  EXPECT_EQ(std::string(text, 5), std::string("abc\0#", 5));
  // Three raw bytes are copied, the zero among them; the fourth stays # because no NUL follows.
  EXPECT_EQ(ConvertValueToString("a\0bc", kTypeVarBinary, fresh(), 4), text + 3);
  EXPECT_EQ(std::string(text, 4), std::string("a\0b#", 4));
  const i32 number = -1234567890;
  // Capacity counts the NUL: 6 leaves room for five characters, and 0 not even for the NUL.
  EXPECT_EQ(ConvertValueToString(&number, kTypeLong, fresh(), 6), text + 5);
  EXPECT_EQ(std::string(text, 7), std::string("-1234\0#", 7));
  EXPECT_EQ(ConvertValueToString(&number, kTypeLong, fresh(), 0), text);
  EXPECT_EQ(text[0], '#');
}

class DateTextTest : public testing::Test {
 protected:
  void SetUp() override {
    settings.dateSeparator = '.';
    CurrentDateSettings = &settings;
  }
  void TearDown() override { ForgetDateSettings(settings); }

  FBL_DateSettings settings;
};

// The pivot goes by the year's value, not its digits: 20 becomes 2020, 21 and 0021 both become
// 1921, and 121 stays.
TEST_F(DateTextTest, FollowsTheOrderOfTheSettings) {
  const struct {
    u8 order;
    u8 typeCode;
    const char* text;
    const char* expected;
  } kCases[] = {
      {0, kTypeDate, "3/7/2004", "03.07.2004"},
      {0, kTypeDate, "-3/7/44", "03.07.-0044"},
      {1, kTypeDate, "07.03.20", "07.03.2020"},
      {1, kTypeDate, "07.03.21", "07.03.1921"},
      {1, kTypeDate, "07.03.0021", "07.03.1921"},
      {1, kTypeDate, "07.03.121", "07.03.0121"},
      {2, kTypeDate, "2004-3-15", "2004.03.15"},
      {2, kTypeDate, "2004", "2004.00.00"},
      {2, kTypeDate, "2004-3-x", "2004.03.00"},
      {0, kTypeTime, "7:5:3", "07:05:03"},
      {0, kTypeTime, "123", "123:00:00"},
      {0, kTypeDateTime, "3/15/2004 13:45:30", "03.15.2004 13:45:30"},
      {1, kTypeDateTime, "15/3/2004 13:45", "15.03.2004 13:45:00"},
      {2, kTypeDateTime, "2004-03-15T13-45-30", "2004.03.15 13:45:30"},
      {2, kTypeDateTime, "-300/1/2 0:0:1", "-0300.01.02 00:00:01"},
  };
  for (const auto& c : kCases) {
    settings.order = c.order;
    EXPECT_EQ(Through(c.typeCode, c.text), c.expected) << int{c.order} << " " << c.text;
  }
  // The order is still 2 from the last case. With pivot 0 the year 21 is no longer moved to 1921.
  settings.pivot = 0;
  EXPECT_EQ(Through(kTypeDate, "21-1-1"), "0021.01.01");
}

TEST_F(DateTextTest, PacksValues) {
  u32 words[2];
  settings.order = FBL_DateSettings::kYearMonthDay;
  ConvertStringToValue(words, kTypeDateTime, 0, "2004-03-15 13:45:30");
  // 13 << 12 | 45 << 6 | 30 is 53248 + 2880 + 30; the date is 1026048 + 96 + 15.
  EXPECT_EQ(words[0], 56158u);
  EXPECT_EQ(words[1], 1026159u);
}

TEST_F(DateTextTest, SettingsThatGoLeaveTheDefaults) {
  // TearDown calls this again, so it has to bear settings that are no longer current.
  ForgetDateSettings(settings);
  EXPECT_EQ(CurrentDateSettings, &DefaultDateSettings());
  InitDateSettings();
  EXPECT_EQ(Through(kTypeDate, "3/7/4"), "03/07/2004");
}

}  // namespace
