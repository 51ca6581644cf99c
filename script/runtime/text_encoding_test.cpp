/*
 * Checks the text functions against results written out by hand and, for long searches, against
 * std::string::find. The plain tests use the locale profile they find and expect a single-byte
 * code page with comma and point as separators; a fixture puts in a double-byte page and restores
 * the old profile. Remembered fields outlive a call, so the test that fills them with long texts
 * also empties them. Some inputs are large enough that a slow way of searching would show as a
 * test that doesn't end.
 */
#include "script/runtime/text_encoding.h"

#include <gtest/gtest.h>

#include <cmath>

#include "platform/locale_profile.h"
#include "script/runtime/number_format.h"
#include "script/runtime/strings.h"

namespace {

using Byte = SingleByteEncoding;
using System = SystemEncoding;

// A text made of "<" and ">" pairs: each "<x" is a character of two bytes.
class DoubleByteTest : public testing::Test {
 protected:
  DoubleByteTest() {
    mPage = platform::kWesternCodePage;
    mPage.isDoubleByte = true;
    mPage.isLeadByte['<'] = true;
    platform::LocaleProfile profile = mOld;
    profile.codePage = &mPage;
    platform::SetLocaleProfile(profile);
  }
  // Runs before mPage is destroyed, so the global profile doesn't keep a pointer to a page that is
  // gone.
  ~DoubleByteTest() override { platform::SetLocaleProfile(mOld); }

 private:
  // Initialized before the constructor's body replaces the profile, so this is the one from before
  // the test.
  platform::LocaleProfile mOld = platform::GetLocaleProfile();
  platform::CodePage mPage;
};

TEST(TextEncodingTest, PartsOfATextByPosition) {
  const ScriptString text = "abcdef";
  // Asks for positions 0 to 2. Position 0 lies before the text, so two characters are left.
  EXPECT_EQ(Byte::Mid(text, 0, 3), "ab");
  EXPECT_EQ(Byte::MidToEnd(text, 3), "cdef");
  EXPECT_EQ(Byte::Mid(text, 7, 1), "");
  EXPECT_EQ(System::Mid(text, 2, 3), "bcd");
  EXPECT_EQ(System::Mid(text, INT32_MIN, INT32_MAX), "");
  // Start and count add up to 4294967294, which doesn't fit in 32 bits.
  EXPECT_EQ(System::Mid(text, INT32_MAX, INT32_MAX), "");
  EXPECT_EQ(System::Mid(text, 5, INT32_MAX), "ef");
  // Comparing records shows that the whole text is shared, not copied.
  EXPECT_EQ(System::MidToEnd(text, -5).Record(), text.Record());
  EXPECT_EQ(System::Left(text, 2), "ab");
  EXPECT_EQ(System::Left(text, INT32_MAX).Record(), text.Record());
  EXPECT_EQ(System::Right(text, 2), "ef");
  EXPECT_EQ(System::Right(text, -1), "");
}

TEST(TextEncodingTest, SearchesOfBytesAreExactOthersIgnoreCase) {
  EXPECT_EQ(Byte::InStr(1, "ABC", "b"), 0);
  EXPECT_EQ(System::InStr(1, "ABC", "b"), 2);
  EXPECT_EQ(Byte::InStr(-3, "abcabc", "c"), 3);
  EXPECT_EQ(Byte::InStr(4, "abcabc", "c"), 6);
  EXPECT_EQ(Byte::InStr(5, "abc", ""), 5);
  EXPECT_EQ(Byte::InStrFromStart("abc", ""), 0);
  EXPECT_EQ(System::InStrFromStart("abc", ""), 1);
  // OffsetOf limits the start to 3, behind offset 2, the last place where "c" could stand.
  EXPECT_EQ(System::InStr(INT32_MAX, "abc", "c"), 0);
  // The offset is negative, even below 32 bits, and FindOffset raises it to 0.
  EXPECT_EQ(System::InStr(INT32_MIN, "abc", "c"), 3);
}

TEST(TextEncodingTest, Fields) {
  EXPECT_EQ(System::CountFields("a,b,,c", ","), 4);
  EXPECT_EQ(System::CountFields("", ","), 0);
  EXPECT_EQ(System::CountFields("abc", ""), 1);
  // One variable for all calls, because remembered fields are found by the record and not by the
  // bytes.
  const ScriptString text = "a,b,,c";
  std::string fields;
  // For 5, GoTo meets the end, notes a count of 4 and fails, which gives an empty text. Going back
  // to 2 then starts over at the first field.
  for (const int index : {1, 2, 3, 4, 5, 2, 1, 4}) {  // also backward and again
    fields += "[" + std::string(System::NthField(text, ",", index).View()) + "]";
  }
  EXPECT_EQ(fields, "[a][b][][c][][b][a][c]");
  EXPECT_EQ(System::NthField(text, "b", 2), ",,c");

  // Any order takes little time, whatever other texts are looked at meanwhile.
  std::string numbers;
  constexpr std::int32_t kCount = 100'000;
  for (std::int32_t i = 1; i <= kCount; i++) numbers += std::to_string(i) + ",";
  const ScriptString longText(numbers);
  std::vector<ScriptString> others;
  for (std::int32_t i = 1; i < kCount; i++) {
    // Jumps between both ends, 99999, 2, 99997, 4, and so reaches each field once. For 99997 the
    // search starts at field 99985, the nearest remembered start, and takes 12 steps.
    const std::int32_t index = i % 2 == 0 ? i : kCount - i;
    ASSERT_EQ(System::NthField(longText, ",", index), ScriptString(std::to_string(index)));
    // Kept alive so that these texts compete for the remembered places. Their worth of 3 bytes
    // each is too little to push out the long one.
    others.emplace_back("a=b");
    ASSERT_EQ(System::NthField(others.back(), "=", 2), "b");
  }
  // The comma at the end has an empty field behind it.
  EXPECT_EQ(System::CountFields(longText, ","), kCount + 1);
  System::ForgetFields();
}

TEST(TextEncodingTest, LongTextsThatNearlyOccurEverywhere) {
  const auto repeat = [](std::string_view text, int count) {
    std::string repeated;
    while (count-- > 0) repeated += text;
    return repeated;
  };
  const std::string wanted = repeat("aab", 40) + "aaa";
  // With 397 bytes, each way of searching gets its turn: `wanted` has 123 bytes and goes to
  // FindLongText; "bb" goes to FindBySkipping up to start 139, where 256 places are left, and is
  // compared place by place from there on.
  const std::string text = repeat("aab", 50) + "b" + wanted + wanted;
  for (const std::string& find : {wanted, std::string("bb"), std::string("baaa")}) {
    for (std::size_t start = 0; start <= text.size(); start++) {
      // If nothing is found, npos + 1 wraps around to 0, which is also what InStr gives.
      const auto expected = static_cast<std::int32_t>(text.find(find, start) + 1);
      const auto position = static_cast<std::int32_t>(start + 1);
      ASSERT_EQ(System::InStr(position, ScriptString(text), ScriptString(find)), expected) << start;
      ASSERT_EQ(Byte::InStr(position, ScriptString(text), ScriptString(find)), expected) << start;
    }
  }
  // The letters keep this from the exact memmem search. "E" and "l" both occur in the searched
  // text, so it moves by 3 or 1 and not by its full 6 bytes.
  EXPECT_EQ(System::InStr(1, ScriptString(repeat("El", 500) + "Needle"), "nEEDLE"), 1001);

  // Comparing each place by itself would take hours.
  const ScriptString longText(repeat("a", 1'000'000));
  // Differs in its last byte only. After 500,000 equal units FindLongText falls back to 499,999
  // and goes on with the next "a", without reading any byte of the text again.
  const ScriptString missing(repeat("A", 500'000) + "b");
  EXPECT_EQ(System::InStr(1, longText, missing), 0);
  EXPECT_EQ(Byte::InStr(1, longText, ScriptString(repeat("a", 500'000) + "b")), 0);
}

TEST(TextEncodingTest, Replacements) {
  EXPECT_EQ(System::Replace("Abc", "a", "x"), "xbc");
  // The search goes on in the source behind each find, so an "a" that was put in isn't replaced
  // again.
  EXPECT_EQ(System::ReplaceAll("aaa", "a", "aa"), "aaaaaa");
  // The new length is 4 + 2 * (0 - 2) = 0, so this returns before it asks for a place to write.
  EXPECT_EQ(System::ReplaceAll("xxxx", "xx", ""), "");
  EXPECT_EQ(System::ReplaceAll("aXbx", "x", "--"), "a--b--");
}

TEST(TextEncodingTest, CaseBlanksAndOrder) {
  EXPECT_EQ(System::Titlecase("hELLO wORLD o'neil"), "Hello World O'neil");
  // The literals are split because a hex escape would take the "a" behind it as another digit.
  EXPECT_EQ(System::Uppercase("\xE4\xDF"
                              "a"),
            "\xC4\xDF"
            "A");
  EXPECT_EQ(System::Trim(" \t abc \xA0"), "abc");
  EXPECT_EQ(System::Trim("   "), "");
  EXPECT_EQ(System::Compare("abc", "ABC"), 0);
  EXPECT_EQ(System::Compare("\xC4"
                            "b",
                            "\xE4"
                            "B"),
            0);
  EXPECT_EQ(System::Compare("a", "B"), -1);
  EXPECT_EQ(System::Compare("ab", "abc"), -1);
  EXPECT_EQ(System::StrComp("abc", "ABC", 0), 1);
  // Bytes compare as unsigned, 228 against 122; the locale's order in mode 1 puts the same letter
  // before "z".
  EXPECT_EQ(System::StrComp("\xE4", "z", 0), 1);
  EXPECT_EQ(System::StrComp("\xE4", "z", 1), -1);
}

TEST(TextEncodingTest, NumbersAndText) {
  EXPECT_EQ(Byte::Hex(-1), "FFFFFFFF");
  EXPECT_EQ(Byte::Oct(-8), "37777777770");
  EXPECT_EQ(Byte::Bin(5), "101");
  // ParseDigits passes over the "G", and its 32 bits are read as signed, so eight "F" are -1. An
  // unknown letter behind "&" gives 0.
  const std::pair<const char*, double> values[] = {
      {"&h1F", 31},       {"&h1G", 1},   {"&hFFFFFFFF", -1}, {"&o17", 15}, {"&b101", 5}, {"&x1", 0},
      {"12.5east", 12.5}, {"1e3", 1000}, {"1e", 1},          {"0x10", 0},  {"inf", 0},   {"", 0}};
  for (const auto& [text, value] : values) EXPECT_EQ(System::Val(text), value) << text;
  EXPECT_EQ(System::CDbl("1,234.5"), 1234.5);
}

TEST_F(DoubleByteTest, NoCharacterIsCut) {
  const ScriptString text = "x<ay";  // three characters
  EXPECT_EQ(System::Len(text), 3);
  EXPECT_EQ(System::Left(text, 2), "x<a");
  EXPECT_EQ(System::Mid(text, 2, 1), "<a");
  // Position 0 has a negative offset, so the end is counted from the text's beginning.
  EXPECT_EQ(System::Mid(text, 0, 2), "x");
  EXPECT_EQ(System::MidToEnd(text, 3), "y");
  EXPECT_EQ(System::Right(text, 1), "y");
  EXPECT_EQ(System::Asc("<a"), '<' * 256 + 'a');
  EXPECT_EQ(System::Chr('<' * 256 + 'a'), "<a");
  EXPECT_EQ(System::InStr(1, text, "a"), 0);  // a second byte
  EXPECT_EQ(System::InStr(1, text, "Y"), 3);
  EXPECT_EQ(System::InStr(9, text, ""), 3);
  const ScriptString longText(std::string(100, 'a') + "<");
  // The first "a" belongs to the "<" before it, which leaves 99 single ones where 100 are wanted.
  // With "<<" in front, all 100 are free and begin at the second character.
  EXPECT_EQ(System::InStr(1, ScriptString("<" + std::string(longText.View())), longText), 0);
  EXPECT_EQ(System::InStr(1, ScriptString("<<" + std::string(longText.View())), longText), 2);
  EXPECT_EQ(System::Uppercase(text), "X<aY");
  EXPECT_EQ(System::Trim("< <"), "< <");
}

TEST(NumberFormatTest, DigitsThatCount) {
  // Whole numbers up to a million take the integer path, which also turns -0.0 into "0". The
  // others get seven digits that count.
  const std::pair<double, const char*> texts[] = {{3.14159265, "3.141593"},
                                                  {100, "100"},
                                                  {-2.5, "-2.5"},
                                                  {1e6, "1000000"},
                                                  {12345678, "1.234568e+07"},
                                                  {0.00001, "0.00001"},
                                                  {0.00000999, "9.990000e-06"},
                                                  {-0.0, "0"},
                                                  {123456.7, "123456.7"},
                                                  {1.0 / 3, "0.3333333"}};
  for (const auto& [value, text] : texts) EXPECT_EQ(System::Str(value), text);
}

// A pattern may have sections for positive, negative and zero values. With a single one, the minus
// sign appears only if the pattern has it: -3 gives "3" for "0".
TEST(NumberFormatTest, Patterns) {
  const struct {
    double value;
    const char* pattern;
    const char* text;
  } cases[] = {{1234.5, "#,##0.00", "1,234.50"},
               {1234567.891, "#,##0.00", "1,234,567.89"},
               {12345, "#", "12345"},
               {5, "000", "005"},
               {5, "0,000", "0,005"},
               {0.5, "#.##", "0.5"},
               {1, "#.##", "1."},
               {0.256, "0.0%", "25.6%"},
               {-3, "0", "3"},
               {-3, "-0", "-3"},
               {-3, "0;(0)", "(3)"},
               {0, "0;(0);\\n\\o", "no"},
               {3, "+0", "+3"},
               {12345, "Scientific", "1.234500E+04"},
               {-0.00012, "scientific", "-1.200000E-04"},
               {12345, "0.0#e-", "1.23e04"},
               {12345, "\\$#,##0", "$12,345"},
               {1, "", ""},
               {1, "\\", ""}};
  for (const auto& [value, pattern, text] : cases) {
    EXPECT_EQ(FormatWithPattern(value, pattern), text) << pattern;
  }
  // As long as the number is.
  EXPECT_EQ(FormatWithPattern(1e300, "0").Length(), 301);
  // Has no expected text; the call only has to return.
  FormatWithPattern(INFINITY, "#,##0.00e+");
}

// Other variables may share its record.
TEST(TextEncodingTest, AnEmptyTextBehindOneChangesNothing) {
  ScriptString text("abc", DefaultEncoding);
  const ScriptString shared = text;
  // Returns before SetEncoding, which would otherwise work on a record that `shared` holds too.
  RuntimeAppendString(&text, {});
  EXPECT_EQ(text.Record(), shared.Record());
  EXPECT_EQ(shared.GetEncoding(), DefaultEncoding);
}

}  // namespace
