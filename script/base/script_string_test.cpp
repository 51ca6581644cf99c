#include "script/base/script_string.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <string>

#include "script/base/name_map.h"

namespace {

TEST(ScriptStringTest, RecordsHaveTheHostsLayout) {
  for (const std::int32_t length : {1, 255, 300}) {
    const ScriptString text(std::string(length, 'x'));
    EXPECT_EQ(static_cast<std::uint8_t>(text.CStr()[-1]), std::min(length, 255));
    EXPECT_EQ(text.CStr()[length], 0);
    EXPECT_EQ(text.Record()->length, length);
    EXPECT_GE(text.Record()->capacity, length + 2);
  }
  EXPECT_EQ(ScriptString("").Record(), nullptr);
}

TEST(ScriptStringTest, ChangingOneHandleLeavesTheOthers) {
  ScriptString a = "abc";
  ScriptString b = a;
  EXPECT_EQ(a.Record(), b.Record());
  *b.WritableAt(0) = 'x';
  EXPECT_EQ(a.View(), "abc");
  EXPECT_EQ(b.View(), "xbc");
  a.Append(a.View());
  a.Append(a.View());
  EXPECT_EQ(a.View(), "abcabcabcabc");
  a.Assign(a.CStr() + 2, 3);  // a part of itself
  EXPECT_EQ(a.View(), "cab");
}

TEST(ScriptStringTest, Parts) {
  const ScriptString text = "abcdef";
  const std::pair<ScriptString, const char*> cases[] = {
      {ScriptStringLeft(text, 2), "ab"},     {ScriptStringLeft(text, -1), ""},
      {ScriptStringRight(text, 2), "ef"},    {ScriptStringRight(text, 0), ""},
      {ScriptStringMid(text, -2, 5), "abc"}, {ScriptStringMid(text, 4, 9), "ef"},
      {ScriptStringMid(text, 6, 1), ""},     {ScriptStringMid(text, -5, -2147483647), ""},
      {ScriptStringMidFrom(text, 4), "ef"},  {ScriptStringMidFrom(text, 7), ""},
  };
  for (const auto& [part, expected] : cases) EXPECT_EQ(part.View(), expected);
  for (const ScriptString& whole : {ScriptStringLeft(text, 6), ScriptStringRight(text, 11),
                                    ScriptStringMid(text, 0, 6), ScriptStringMidFrom(text, -4),
                                    ScriptStringConcat(text, {}), ScriptStringConcat({}, text)}) {
    EXPECT_EQ(whole.Record(), text.Record());
  }
}

TEST(ScriptStringTest, LettersAreSharedUntilTheyChange) {
  for (const std::int32_t encoding : {0, 1, 7}) {
    const ScriptString text(std::string_view("ab\xE9"), encoding);
    ScriptString letter = ScriptStringRight(text, 1);
    letter.Append("c");
    EXPECT_EQ(letter.View(),
              "\xE9"
              "c");
    letter = ScriptStringMid(text, 2, 1);
    EXPECT_EQ(letter.GetEncoding(), encoding);
    *letter.WritableAt(0) = 'x';
    EXPECT_EQ(ScriptStringRight(text, 1).View(), "\xE9");
  }
}

TEST(ScriptStringTest, EncodingsOfJoinedTexts) {
  const std::int32_t cases[][3] = {{1, 2, 2}, {1, 300, 0}, {1, 7, 7}, {7, 1, 7},
                                   {3, 4, 0}, {5, 5, 5},   {0, 1, 0}};
  for (const auto& [a, b, expected] : cases) {
    const ScriptString joined = ScriptStringConcat(ScriptString(std::string_view("a"), a),
                                                   ScriptString(std::string_view("b"), b));
    EXPECT_EQ(joined.GetEncoding(), expected) << a << " and " << b;
  }
  EXPECT_EQ(ScriptStringAppendChar({}, 'x').GetEncoding(), 1);
  EXPECT_EQ(ScriptStringAppendChar("a", 0xE9).GetEncoding(), 0);
}

TEST(ScriptStringTest, Numbers) {
  EXPECT_EQ(IntegerToString(std::numeric_limits<std::int32_t>::min()).View(), "-2147483648");
  EXPECT_EQ(DoubleToString(-0.0).View(), "0");
  EXPECT_EQ(DoubleToString(1234567).View(), "1.23457e+06");
  EXPECT_EQ(DoubleToString(1.5, true).View(), "1.500000e+00");
  EXPECT_EQ(ParseInteger("  -12ab"), -12);
  EXPECT_EQ(ParseInteger("+7"), 7);
  EXPECT_EQ(ParseInteger("\t5"), 0);
}

TEST(ScriptStringTest, NamesIgnoreLetterCase) {
  EXPECT_EQ(CompareNoCase("abc", "ABD"), -1);
  EXPECT_EQ(CompareNoCase("ab", "abc"), -1);
  EXPECT_EQ(CompareNoCase("b\x8E", "B\x83"), 0);
  EXPECT_EQ(CompareNoCase("\xE9", "\xC9"), 1);
  StringMap map;
  map.Add("Caf\x8E", 1);
  map.Add("second", 2);
  map.Add("CAF\x83", 3);
  ASSERT_TRUE(map.Find("caf\x8E"));
  EXPECT_EQ(*map.Find("caf\x8E"), 3u);
  EXPECT_FALSE(map.Find("caf"));
  EXPECT_EQ(map.Count(), 2u);
  EXPECT_EQ(map.begin()->name.View(), "Caf\x8E");
}

}  // namespace
