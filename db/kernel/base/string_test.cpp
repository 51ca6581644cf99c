/*
 * Pins down what callers of the string may rely on: limits on positions and lengths, exact
 * capacities, arguments that point into the string itself, and comparison by unsigned bytes.
 * Several cases reuse one string from step to step, so their order matters.
 */
#include "db/kernel/base/string.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(StringTest, ConstructorsEndAtTheGivenLimits) {
  EXPECT_EQ(FBL_String(static_cast<const char*>(nullptr)), "");
  EXPECT_EQ(FBL_String("abcdef", 3), "abc");
  EXPECT_EQ(FBL_String("ab", 100), "ab");
  EXPECT_EQ(FBL_String(3, 'x'), "xxx");
  EXPECT_EQ(FBL_String(std::string_view()), "");
  const FBL_String part(FBL_String("abcdef"), 4, 100, 10);
  EXPECT_EQ(part, "ef");
  // Two characters, ten of extra room and the NUL.
  EXPECT_EQ(part.Capacity(), 13u);
}

TEST(StringTest, CopiesAreIndependentAndMovedStringsStayUsable) {
  FBL_String original("text");
  FBL_String copy = original;
  copy.Data()[0] = 'n';
  EXPECT_EQ(original, "text");
  FBL_String taken = std::move(original);
  EXPECT_EQ(taken, "text");
  original.Assign("again");
  EXPECT_EQ(original, "again");
  // The view is turned into a temporary string before the assignment, so the old buffer can go.
  copy = copy.View();
  EXPECT_EQ(copy, "next");
  std::vector<FBL_String> many(20, FBL_String("x"));
  // Inserting in front shifts the other strings, which exercises both moves inside a container.
  many.insert(many.begin(), FBL_String("y"));
  EXPECT_EQ(many[0], "y");
  EXPECT_EQ(many[20], "x");
}

TEST(StringTest, AllocatesExactly) {
  FBL_String text("abcdef");
  EXPECT_EQ(text.Capacity(), 7u);
  text.Assign("xy");
  EXPECT_EQ(text.Capacity(), 7u);
  // Seven characters and the NUL no longer fit the 7 bytes kept from "abcdef".
  text.Append("12345");
  EXPECT_EQ(text.Capacity(), 8u);
  text.Assign("");
  EXPECT_EQ(text.Capacity(), 1u);
  // A null pointer is ignored whatever the length, so the single byte stays.
  EXPECT_EQ(text.Assign(nullptr, 5).Capacity(), 1u);
}

TEST(StringTest, TakesPiecesOfItself) {
  FBL_String text("abcdef");
  text.Append(text.View());
  EXPECT_EQ(text, "abcdefabcdef");
  // Takes "ab" from the front and puts it between the first "a" and "b", where the shifted tail
  // would otherwise have overwritten part of it.
  text.Insert(text.View().substr(0, 2), 1);
  EXPECT_EQ(text, "aabbcdefabcdef");
  text.Assign(text.View().substr(8, 3));
  EXPECT_EQ(text, "abc");
  // An empty view at the string's own NUL: the buffer it points into is replaced during the call.
  text.Assign(text.View().substr(3));
  EXPECT_EQ(text, "");
}

TEST(StringTest, InsertsAndErasesWithinItsLength) {
  FBL_String text("abef");
  EXPECT_EQ(text.Insert("cd", 2), "abcdef");
  EXPECT_EQ(text.Insert("g", 99), "abcdefg");
  EXPECT_EQ(text.Insert("", 0), "abcdefg");
  EXPECT_EQ(FBL_String(text).Erase(2, 100), "ab");
  EXPECT_EQ(FBL_String(text).Erase(1, 2), "adefg");
  // The largest count must be cut to the rest of the text before it is added to a position.
  EXPECT_EQ(FBL_String(text).Erase(2, 0xFFFFFFFF), "ab");
  EXPECT_EQ(FBL_String(text).Erase(7, 1), text);
  EXPECT_EQ(text.Truncate(3), "abc");
  EXPECT_EQ(text.Truncate(5), "abc");
}

TEST(StringTest, ChangesCaseOfAsciiOnly) {
  // Bytes above 0x7F stay, though code page 1252 has letters there.
  EXPECT_EQ(FBL_String("aZ\xE4\xFF").ToUpper(), "AZ\xE4\xFF");
  EXPECT_EQ(FBL_String("aZ\xC4\xFF").ToLower(), "az\xC4\xFF");
  EXPECT_EQ(FBL_String().ToUpper(), "");
}

TEST(StringTest, FoldsUtf8) {
  EXPECT_EQ(FBL_String().AssignUTF8("caf\xC3\xA9!"), "caf\xE9!");
  // A three-byte sequence isn't decoded: the first two bytes fold to 0x82, and 0xAC, being below
  // 0xC0, passes unchanged.
  EXPECT_EQ(FBL_String().AssignUTF8("\xE2\x82\xAC"), "\x82\xAC");
  // A lead byte with nothing after it is kept.
  EXPECT_EQ(FBL_String().AssignUTF8("a\xC3"), "a\xC3");
  EXPECT_EQ(FBL_String().AssignUTF8("\xC3\xA9\xC3\xA9", 2), "\xE9");
  EXPECT_EQ(FBL_String("\xC3\xA9").AssignUTF8(nullptr), "\xE9");
}

TEST(StringTest, EscapesXml) {
  EXPECT_EQ(FBL_String("a<b & 'c'>").EscapeXml(), "a&lt;b &amp; 'c'&gt;");
  // Grows to five times its length, past the room reserved at first.
  EXPECT_EQ(FBL_String("&&&&").EscapeXml(), "&amp;&amp;&amp;&amp;");
}

TEST(StringTest, WritesNumbers) {
  FBL_String text;
  // Written as a difference because 2147483648 doesn't fit an int literal.
  EXPECT_EQ(text.AssignLong(-2147483647 - 1), "-2147483648");
  EXPECT_EQ(text.AssignULLong(18446744073709551615u), "18446744073709551615");
  // The sum is slightly more than 0.3, which six significant digits hide.
  EXPECT_EQ(text.AssignDouble(0.1 + 0.2), "0.3");
  EXPECT_EQ(text.AssignLLong(-5).AppendLong(-6).AppendULong(4294967295).AppendULLong(0),
            "-5-642949672950");
}

TEST(StringTest, FindsAndCuts) {
  const FBL_String text("abcabc");
  EXPECT_EQ(text.Find("bc", 2), 4u);
  EXPECT_EQ(text.Find("x"), FBL_String::kNotFound);
  EXPECT_EQ(text.Find("", 100), 6u);
  EXPECT_EQ(text.Find("c", 100), FBL_String::kNotFound);
  EXPECT_EQ(text.Left(2), "ab");
  EXPECT_EQ(text.Right(2), "bc");
  EXPECT_EQ(text.Right(100), text);
}

TEST(StringTest, ComparesUnsignedBytes) {
  EXPECT_GT(FBL_String("\xE4").Compare("z"), 0);
  EXPECT_LT(FBL_String("ab").Compare("abc"), 0);
  // A string that never stored anything differs here from one that holds an empty text.
  EXPECT_EQ(FBL_String().Compare(nullptr), 0);
  EXPECT_EQ(FBL_String().Compare(""), -1);
  EXPECT_EQ(FBL_String("").Compare(nullptr), 1);
}

TEST(StringTest, ComparesNamesWithoutCase) {
  EXPECT_EQ(CompareNoCaseUpTo("Name", "NAME"), 0);
  EXPECT_EQ(CompareNoCaseUpTo("abcX", "ABCY", 3), 0);
  EXPECT_LT(CompareNoCaseUpTo("abcX", "ABCY"), 0);
  EXPECT_GT(CompareNoCaseUpTo("\xE4", "z"), 0);
  EXPECT_LT(CompareNoCaseUpTo("a", "A_"), 0);
  // Holds because letters are folded to upper case; against a lower-case "a" the order would be
  // reversed.
  EXPECT_GT(CompareNoCaseUpTo("_", "A"), 0);
}

}  // namespace
