/*
 * Runs the scanners over C texts and joins what they took with what the cursor left, so that one
 * comparison checks both.
 */
#include "db/kernel/base/sql_text.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

namespace {

// What a scanner takes, and what it leaves, as "taken|left".
std::string Name(const char* text) {
  const char* cursor = text;
  FBL_String name;
  ScanSqlName(name, &cursor, text + std::strlen(text));
  return std::string(name.View()) + "|" + cursor;
}

std::string Quoted(const char* text) {
  const char* cursor = text;
  const FBL_String taken = ScanSqlQuotedString(&cursor, text + std::strlen(text));
  return std::string(taken.View()) + "|" + cursor;
}

TEST(SqlTextTest, ScansNames) {
  EXPECT_EQ(Name("[Order Details].x"), "Order Details|.x");
  EXPECT_EQ(Name(" \tprice>10"), "price|>10");
  EXPECT_EQ(Name("[open"), "open|");
  EXPECT_EQ(Name("[]x"), "|x");
  EXPECT_EQ(Name("  "), "|");
  // A character above 0x7F belongs to the name; as a signed char it would be a negative index into
  // the table of separators.
  EXPECT_EQ(Name("caf\xE9|"), "caf\xE9||");
}

TEST(SqlTextTest, ScansQuotedStrings) {
  EXPECT_EQ(Quoted("'it\\'s' x"), "it's| x");
  EXPECT_EQ(Quoted("\"it's\""), "it's|");
  // Backslashes don't escape each other: the second one takes the quote with it, so this text ends
  // without a closing quote.
  EXPECT_EQ(Quoted("'a\\b\\\\'"), "a\\b\\'|");
  EXPECT_EQ(Quoted("'abc"), "abc|");
  EXPECT_EQ(Quoted("'abc\\"), "abc\\|");
  EXPECT_EQ(Quoted(""), "|");
}

TEST(SqlTextTest, CopiesToLengthPrefixedStrings) {
  u8 out[256];
  CopyToPascalString(std::string(300, 'x').c_str(), out, 1000);
  EXPECT_EQ(out[0], 255);
  EXPECT_EQ(out[255], 'x');
  CopyToPascalString("abc", out, 2);
  EXPECT_EQ(out[0], 2);
  // Null changes nothing, so the length byte of the copy before still stands.
  CopyToPascalString(nullptr, out, 2);
  EXPECT_EQ(out[0], 2);
}

}  // namespace
