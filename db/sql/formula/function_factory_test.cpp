/*
 * Runs formulas against one small table and checks what the functions answer when read into a
 * buffer, as a string object, or as an i32, i64 or double. The fixture builds the table and lends
 * its own date settings; a test parses a formula's text, evaluates the item for record 1, which
 * has values, or record 2, which has NULLs, and compares. The value has to be asked for before the
 * null flag, because the flag belongs to the latest evaluation. Many tests walk a list of formulas
 * with their answers, so a further case is one more row. Others cover length bounds, the cipher,
 * day numbers and error codes.
 */
#include "db/sql/formula/function_factory.h"

#include <cmath>

#include "db/kernel/base/date_settings.h"
#include "db/kernel/object/object_test_support.h"
#include "db/sql/formula/expression_parser.h"

namespace {

// A table "T" whose second record has only NULLs. The first:
//   s (String) 'abc'   x (Text) 'Some text'   n (Long) 3
//   d (Date) 2000-01-01   t (Time) 10:20:30   m (DateTime) 2004-12-31 23:59:58
class FunctionTest : public ObjectTest {
 protected:
  FunctionTest() : table(*database->CreateBaseObject("T")) {
    // The texts given to Add below follow this order, so a field put in the middle needs its text
    // at the same place there.
    const std::pair<const char*, u8> fields[] = {{"s", kTypeString}, {"x", kTypeText},
                                                 {"n", kTypeLong},   {"d", kTypeDate},
                                                 {"t", kTypeTime},   {"m", kTypeDateTime}};
    for (const auto& [name, type] : fields) {
      // The 20 characters of the String field are behind the bounds in GreatestLengths, such as 20
      // for UPPER(s) and 16 for SUBSTR(s, 5). Each field is nullable so that the second record can
      // consist of NULLs.
      table.CreateField(name, type, {.size = type == kTypeString ? 20u : 0})
          ->SetFlag(kNullable, true);
    }
    Add(table, {"abc", "Some text", "3", "01/01/2000", "10:20:30", "12/31/2004 23:59:58"});
    Add(table, {});
    // The pointer leads to the member, so a test changes how dates are read and written by
    // assigning to settings, with no further call.
    CurrentDateSettings = &settings;
  }
  // A destructor's body runs before the members are destroyed, so settings still exists while it
  // is being forgotten.
  ~FunctionTest() override { ForgetDateSettings(settings); }

  // The parser is a temporary that is gone when this returns, so the item has to work without it.
  // Each call makes a new item, and no null flag is left over from an earlier evaluation. Errors
  // in the text come out as exceptions, which WrongCalls turns into codes.
  std::unique_ptr<OBL_Item> Parse(std::string_view text) {
    return OBL_ExpressionParser(*table.GetOwnTable()).ParseExpressionText(text);
  }

  // Through GetString, into a buffer for so many characters.
  std::string Buffered(std::string_view formula, u32 length = 100, RecID record = 1) {
    const auto item = Parse(formula);
    // One more than the length, for the zero byte. The '#' filling makes a forgotten zero byte
    // visible: in a zeroed buffer the check of *end would pass without the item having written
    // anything.
    std::vector<char> buffer(length + 1, '#');
    const char* const end = item->GetString(record, buffer.data(), length + 1);
    EXPECT_EQ(*end, 0) << formula;
    // The flag is valid now that GetString has run. The text is taken up to the returned end and
    // not up to the first zero byte, since the code that ENCODE makes can contain zero bytes.
    return item->IsNull() ? "NULL" : std::string(buffer.data(), end - buffer.data());
  }

  // Through GetStringObject.
  std::string AsObject(std::string_view formula, u32 limit = 0xFFFFFFFF, RecID record = 1) {
    const auto item = Parse(formula);
    // Has to come before IsNull, which tells about this evaluation. The limit goes to the item
    // itself, so cutting the text is the item's work and not the helper's.
    const FBL_String text = item->GetStringObject(record, limit);
    return item->IsNull() ? "NULL" : std::string(text.View());
  }

  OBL_BaseObject& table;
  // Built anew for each test, so what DateSettings changes doesn't reach the others. Unchanged, it
  // puts the month first with slashes, as in 02/29/2000.
  FBL_DateSettings settings;
};

// A missing argument is NULL.
TEST_F(FunctionTest, Results) {
  // Some rules that the rows hold fast: ROUND takes halves upwards, so 2.5 gives 3 and -2.5 gives
  // -2, while TRUNCATE goes down, so -2.7 gives -3. A negative second argument counts places
  // before the point: ROUND(1250, -2) is 1300. 1 January 2000 was a Saturday, hence DAYOFWEEK 7,
  // counted from Sunday as 1, and WEEKDAY 5, counted from Monday as 0. WEEK gives 0 for that day
  // and 1 for Sunday the 2nd; with 1 as second argument weeks begin on Monday, and the 2nd still
  // has 0.
  const struct {
    // Positions in texts count from 1: LOCATE('b', 'abcb', 3) starts at the second "b" side of the
    // text and answers 4, counted from the beginning and not from the start of the search. 0 means
    // not found.
    const char* formula;
    // "NULL" stands for a set null flag. It differs from "", an empty text that isn't NULL:
    // LEFT(s, 0) gives "", LEFT('abc', NULL) gives "NULL".
    const char* result;
  } cases[] = {
      // Numbers.
      {"ABS(-2.5)", "2.5"},
      {"abs(-2147483648)", "2147483648"},
      {"SIGN(0)", "1"},
      {"SIGN(-0.5)", "1"},
      {"SIGN(-7)", "-1"},
      {"SQUARE(2.5)", "6.25"},
      {"SQRT(2.25)", "1.5"},
      {"SQRT(-1)", "NULL"},
      {"POW(-2, 3)", "-8"},
      {"POW(2, -1)", "0.5"},
      {"POW(0, 2)", "NULL"},
      {"POW(2, n)", "8"},
      {"EXP(0)", "1"},
      {"LOG(1)", "0"},
      {"LOG(-5)", "NULL"},
      {"LOG10(1000)", "3"},
      {"LOG10(0)", "NULL"},
      {"CEILING(2.1)", "3"},
      {"CEILING(-2.1)", "-2"},
      {"FLOOR(-2.1)", "-3"},
      {"ROUND(2.5)", "3"},
      {"ROUND(-2.5)", "-2"},
      {"ROUND(1234.5678, 2)", "1234.57"},
      {"ROUND(1250, -2)", "1300"},
      {"ROUND(1249, -2)", "1200"},
      {"ROUND(1.5, 40)", "1.5"},
      {"ROUND(1.5, 400)", "1.5"},
      {"ROUND(0, 400)", "0"},
      {"ROUND(1e300, 20)", "1E+300"},
      {"ROUND(-1.5, -400)", "0"},
      {"TRUNCATE(2.7)", "2"},
      {"TRUNCATE(-2.7)", "-3"},
      {"TRUNCATE(1299, -2)", "1200"},
      {"TRUNCATE(-1.25, 1)", "-1.3"},

      // Measuring.
      {"LENGTH(s)", "3"},
      {"LENGTH(x)", "9"},
      {"LENGTH(1234567)", "11"},
      {"LENGTH(REPEAT('ab', n))", "6"},
      {"LOCATE('b', 'abcb')", "2"},
      {"LOCATE('b', 'abcb', 3)", "4"},
      {"LOCATE('b', 'abcb', 5)", "0"},
      {"LOCATE('B', s)", "0"},
      {"LOCATE('x', s, -1)", "0"},
      {"LOCATE('a', s, 0)", "0"},
      {"LOCATE('a', s, 2147483647)", "0"},
      {"LOCATE('', s, 4)", "4"},
      {"LOCATE('', s, 5)", "0"},
      {"STRSPN('aabbc', 'ab')", "4"},
      {"STRSPN(s, '')", "0"},
      {"STRCSPN('abc,def', ',')", "3"},
      {"STRCSPN(s, '')", "3"},

      // Texts.
      {"LOWER('ABC\xC4')", "abc\xC4"},
      {"UPPER('abc\xE4')", "ABC\xE4"},
      {"REVERSE(s)", "cba"},
      {"LTRIM('  a b  ')", "a b  "},
      {"RTRIM('  a b  ')", "  a b"},
      {"TRIM('  a b  ')", "a b"},
      {"TRIM('\ta ')", "\ta"},
      {"CONCAT('<', TRIM('   '), '>')", "<>"},
      {"LEFT(s, 2)", "ab"},
      {"LEFT(s, 0)", ""},
      {"LEFT(s, 10)", "abc"},
      {"LEFT(NULL, -1)", ""},
      {"LEFT('abc', NULL)", "NULL"},
      {"RIGHT('abcdef', 2)", "ef"},
      {"RIGHT(NULL, -1)", "NULL"},
      {"SUBSTR('abcdef', 2, 3)", "bcd"},
      {"SUBSTR('abcdef', 5)", "ef"},
      {"SUBSTR('abcdef', 0)", ""},
      {"SUBSTR('abcdef', 7)", ""},
      {"SUBSTR('abc', 2, 0)", ""},
      {"SUBSTR(x, 6, 2147483647)", "text"},
      {"HEAD('  ab c', ' ')", "  "},
      {"TAIL('  ab c', ' ')", "ab c"},
      {"HEAD('ab,cd', NOT ',')", "ab"},
      {"TAIL('ab,cd', NOT ',')", ",cd"},
      {"HEAD(s, '')", ""},
      {"HEAD(s, NOT '')", "abc"},
      {"TAIL(s, '')", "abc"},
      {"LPAD(s, 6, 'xy')", "xyxabc"},
      {"RPAD(s, 8, 'xy')", "abcxyxyx"},
      {"LPAD('abcdef', 3, 'x')", "abcdef"},
      {"LPAD(s, 5, '')", "abc"},
      {"LPAD(NULL, 0, 'x')", ""},
      {"RPAD(s, 5, NULL)", "NULL"},
      {"SPACE(3)", "   "},
      {"SPACE(-1)", ""},
      {"REPEAT('ab', 3)", "ababab"},
      {"REPEAT('ab', 0)", ""},
      {"REPEAT('', 2000000000)", ""},
      {"CONCAT('a', n, 'b')", "a3b"},
      {"CONCAT('a', , 'b')", "NULL"},
      {"CONCAT()", "NULL"},
      {"REPLACE('aaa', 'a', 'bb')", "bbbbbb"},
      {"REPLACE('aaaa', 'aa', 'a')", "aa"},
      {"REPLACE('xabyab', 'ab', '')", "xy"},
      {"REPLACE('ABC', 'b', 'x')", "ABC"},
      {"REPLACE(s, '', 'y')", "abc"},
      {"REPLACE(s, 'x', NULL)", "abc"},
      {"REPLACE(s, 'b', NULL)", "NULL"},

      // Ciphers.
      {"DECODE(ENCODE('Some longer text than a block', 'key'), 'key')",
       "Some longer text than a block"},
      {"ENCODE('short', 'key')", "short"},
      {"ENCODE('12345678', '')", "NULL"},
      {"ENCODE('12345678', NULL)", "NULL"},

      // Dates.
      {"YEAR(d)", "2000"},
      {"YEAR(m)", "2004"},
      {"YEAR(t)", "NULL"},
      {"YEAR()", "NULL"},
      {"YEAR('abc')", "0"},
      {"TO_DAYS('abc')", "730453"},
      {"YEAR('03/15/44')", "1944"},
      {"YEAR('03/15/20')", "2020"},
      {"YEAR('03/15/21')", "1921"},
      {"YEAR('-3/15/1944')", "-1944"},
      {"MONTH('3.15.2004 and more')", "3"},
      {"MONTH(t)", "NULL"},
      {"DAYOFMONTH(m)", "31"},
      {"QUARTER('13/01/2000')", "5"},
      {"DAYOFYEAR(m)", "366"},
      {"DAYOFYEAR('03/01/2003')", "60"},
      {"DAYOFWEEK(d)", "7"},
      {"WEEKDAY(d)", "5"},
      {"WEEKDAY('01/01/1970')", "3"},
      {"WEEK(d)", "0"},
      {"WEEK('01/02/2000')", "1"},
      {"WEEK('01/02/2000', 1)", "0"},
      {"WEEK('01/09/2000', 1)", "1"},
      {"WEEK(m)", "52"},
      {"WEEK(m, 1)", "53"},
      {"WEEK('01/01/2003')", "1"},
      {"WEEK(d, NULL)", "NULL"},
      {"TO_DAYS(d)", "730485"},
      {"TO_DAYS('01/01/1970')", "719528"},
      {"FROM_DAYS(730485)", "01/01/2000"},
      {"FROM_DAYS(730544)", "02/29/2000"},
      {"FROM_DAYS(365)", "00/00/0000"},
      {"FROM_DAYS(366)", "01/01/0001"},
      {"FROM_DAYS(3652499)", "03/15/10000"},
      {"FROM_DAYS()", "NULL"},

      // Times.
      {"HOUR(t)", "10"},
      {"MINUTE(m)", "59"},
      {"SECOND(t)", "30"},
      {"HOUR(d)", "NULL"},
      {"HOUR('01/02/2003 10:20:30')", "1"},
      {"TIME_TO_SEC('01:01:01')", "3661"},
      {"TIME_TO_SEC('10:20')", "37200"},
      {"SEC_TO_TIME(-3661)", "-01:01:01"},
      {"SEC_TO_TIME(59)", "00:00:59"},
      {"SEC_TO_TIME(360000)", "100:00:00"},

      // Periods.
      {"PERIOD_ADD(200301, 2)", "200303"},
      {"PERIOD_ADD(9801, 3)", "199804"},
      {"PERIOD_ADD(6912, 1)", "207001"},
      {"PERIOD_ADD(200301, -1)", "200212"},
      {"PERIOD_ADD(0, NULL)", "0"},
      {"PERIOD_DIFF(200302, 200201)", "13"},
      {"PERIOD_DIFF(9802, 199901)", "-11"},
      {"PERIOD_DIFF(200301, 0)", "24036"},
  };
  // GetString and GetStringObject are separate ways to the text, so each row goes through both.
  // With room for 100 characters and no limit they have to agree; LimitedTexts and
  // InsertOverwritesInBuffersOnly show where they part.
  for (const auto& [formula, result] : cases) {
    EXPECT_EQ(Buffered(formula), result) << formula;
    EXPECT_EQ(AsObject(formula), result) << formula;
  }
}

// Read as doubles and compared within 1e-14, because these results are rounded on the way:
// RADIANS(30) is already inexact before SIN sees it.
TEST_F(FunctionTest, TranscendentalFunctions) {
  const double pi = std::acos(-1.0);
  const std::pair<const char*, double> cases[] = {{"RADIANS(180)", pi},
                                                  {"SIN(RADIANS(30))", 0.5},
                                                  {"COS(RADIANS(60))", 0.5},
                                                  {"TAN(RADIANS(45))", 1},
                                                  {"ASIN(0.5)", pi / 6},
                                                  {"ACOS(-1)", pi},
                                                  {"ATAN(-1)", -pi / 4},
                                                  {"SINH(1)", std::sinh(1.0)},
                                                  {"COSH(1)", std::cosh(1.0)},
                                                  {"TANH(0.5)", std::tanh(0.5)},
                                                  {"EXP(1)", std::exp(1.0)},
                                                  {"LOG(10)", std::log(10.0)},
                                                  {"POW(10, 0.5)", std::sqrt(10.0)}};
  for (const auto& [formula, result] : cases) {
    EXPECT_NEAR(Parse(formula)->GetDouble(1), result, 1e-14) << formula;
  }
  // Outside their domain these give NaN as an ordinary value with the null flag unset. SQRT(-1)
  // and LOG(-5) in Results are NULL instead, so the two groups mustn't be merged.
  for (const char* const formula : {"ASIN(2)", "ACOS(-1.5)", "POW(-8, 1 / 3)"}) {
    const auto item = Parse(formula);
    EXPECT_TRUE(std::isnan(item->GetDouble(1))) << formula;
    EXPECT_FALSE(item->IsNull()) << formula;
  }
  // e to the power of 1000 is beyond the largest double, about 1.8e308, and becomes infinity.
  // IntegerReadings has the same formula, where it turns into the smallest integer.
  EXPECT_TRUE(std::isinf(Parse("EXP(1000)")->GetDouble(1)));
}

TEST_F(FunctionTest, IntegerReadings) {
  // The readings may differ by more than their width. SQUARE(2.5) is 6.25 as a text but 4 here,
  // the square of 2. SQUARE(65536) is 4294967296, whose lower 32 bits are 0. In CONCAT(SPACE(30),
  // 7) the i32 is read from the first 29 characters, all of them spaces, while the i64 is read
  // from up to 49 and finds the 7.
  const struct {
    const char* formula;
    i32 narrow;
    i64 wide;
  } cases[] = {
      {"ABS(-2147483648)", INT32_MIN, 2147483648},
      {"SQUARE(2.5)", 4, 4},
      {"SQUARE(65536)", 0, 4294967296},
      {"CEILING(2.1)", 3, 3},
      {"EXP(1000)", INT32_MIN, INT64_MIN},
      {"LENGTH(s)", 3, 3},
      {"CONCAT('12', s)", 12, 12},
      {"CONCAT('1.5', 'e3')", 1, 1},
      {"CONCAT(SPACE(30), 7)", 0, 7},
      {"YEAR(m)", 2004, 2004},
  };
  for (const auto& [formula, narrow, wide] : cases) {
    EXPECT_EQ(Parse(formula)->GetLong(1), narrow) << formula;
    EXPECT_EQ(Parse(formula)->GetLLong(1), wide) << formula;
  }
  // The whole-number readings of this text stop at the point and give 1; the double takes the
  // exponent too, so 1.5e3 is 1500.
  EXPECT_EQ(Parse("CONCAT('1.5', 'e3')")->GetDouble(1), 1500);
}

// Each is NULL for a record of NULLs, in every reading.
TEST_F(FunctionTest, NullArguments) {
  for (const char* const formula : {"ABS(n)",
                                    "SIGN(n)",
                                    "SQUARE(n)",
                                    "SQRT(n)",
                                    "POW(2, n)",
                                    "ROUND(n)",
                                    "ROUND(1, n)",
                                    "LENGTH(s)",
                                    "LOCATE(s, 'a')",
                                    "LOCATE('a', s)",
                                    "LOCATE('a', 'a', n)",
                                    "STRSPN('a', s)",
                                    "UPPER(s)",
                                    "REVERSE(s)",
                                    "TRIM(s)",
                                    "LEFT('abc', n)",
                                    "RIGHT(s, 1)",
                                    "SUBSTR('abc', n)",
                                    "SUBSTR('abc', 1, n)",
                                    "HEAD('abc', s)",
                                    "TAIL(s, 'a')",
                                    "LPAD('a', n, 'b')",
                                    "SPACE(n)",
                                    "REPEAT(s, 2)",
                                    "REPLACE(s, 'a', 'b')",
                                    "REPLACE('a', s, 'b')",
                                    "INSERT('abc', n, 1, 'x')",
                                    "INSERT('abc', 1, 1, s)",
                                    "ENCODE(s, 'key')",
                                    "DECODE('abc', s)",
                                    "YEAR(d)",
                                    "YEAR(m)",
                                    "YEAR(s)",
                                    "HOUR(t)",
                                    "WEEK(d)",
                                    "WEEK('01/01/2000', n)",
                                    "PERIOD_ADD(n, 1)",
                                    "PERIOD_DIFF(200001, n)",
                                    "FROM_DAYS(n)",
                                    "SEC_TO_TIME(n)"}) {
    // One item serves three readings in a row, so each has to set the flag by itself. The flag is
    // asked after each of them, and the value that comes with it has to be 0.
    const auto item = Parse(formula);
    EXPECT_EQ(item->GetLong(2), 0) << formula;
    EXPECT_TRUE(item->IsNull()) << formula;
    EXPECT_EQ(item->GetLLong(2), 0) << formula;
    EXPECT_TRUE(item->IsNull()) << formula;
    EXPECT_EQ(item->GetDouble(2), 0) << formula;
    EXPECT_TRUE(item->IsNull()) << formula;
    EXPECT_EQ(Buffered(formula, 100, 2), "NULL") << formula;
    EXPECT_EQ(AsObject(formula, 100, 2), "NULL") << formula;
  }
}

// What doesn't fit is cut, in a buffer after the function did its work and in a string before.
TEST_F(FunctionTest, LimitedTexts) {
  // REVERSE('abcdef') with limit 4 shows the difference: the buffer gets the first four characters
  // of "fedcba", while the string object reverses "abcd" and gives "dcba". In CONCAT('ab', 'cd',
  // NULL) the string object is full at "abc" and isn't NULL, though the buffered reading is.
  const struct {
    const char* formula;
    u32 limit;
    const char* buffered;
    const char* object;
  } cases[] = {
      {"UPPER(s)", 2, "AB", "AB"},
      {"LTRIM('   abc')", 4, "abc", "a"},
      {"TAIL('   abc', ' ')", 4, "abc", "a"},
      {"REVERSE('abcdef')", 4, "fedc", "dcba"},
      {"TRIM(' a  b')", 3, "a", "a"},
      {"LEFT('abcdef', 4)", 2, "ab", "ab"},
      {"RIGHT('abcdef', 4)", 2, "ef", "ef"},
      {"SUBSTR('abcdef', 3)", 2, "cd", "cd"},
      {"LPAD(s, 9, 'xy')", 5, "xyabc", "xyabc"},
      {"LPAD('abcdef', 9, 'x')", 4, "abcd", "abcd"},
      {"RPAD(s, 9, 'xy')", 4, "abcx", "abcx"},
      {"SPACE(2147483647)", 2, "  ", "  "},
      {"REPEAT('ab', 2147483647)", 3, "aba", "aba"},
      {"CONCAT('ab', 'cd', NULL)", 3, "NULL", "abc"},
      {"REPLACE('abcd', 'a', 'xyz')", 4, "xyzb", "xyzb"},
      {"REPLACE('abcd', 'b', 'wxyz')", 3, "awx", "awx"},
      {"REPLACE('abcabc', 'abc', 'x')", 6, "xx", "xx"},
      {"REPLACE('ab', 'abc', 'x')", 2, "ab", "ab"},
      {"SEC_TO_TIME(3661)", 5, "01:01", "01:01"},
      {"UPPER(s)", 0, "", ""},
      {"CONCAT(s, s)", 0, "", ""},
  };
  for (const auto& [formula, limit, buffered, object] : cases) {
    // With limit 0 the buffer has one byte, which takes the zero byte, and the answer is an empty
    // text, not NULL.
    EXPECT_EQ(Buffered(formula, limit), buffered) << formula;
    EXPECT_EQ(AsObject(formula, limit), object) << formula;
  }
  // Size 0 leaves no room even for the zero byte, so nothing may be written, and the null buffer
  // comes back as the end.
  EXPECT_EQ(Parse("UPPER(s)")->GetString(1, nullptr, 0), nullptr);
}

TEST_F(FunctionTest, InsertOverwritesInBuffersOnly) {
  // In a buffer the new text replaces characters, no more than it has itself and no more than the
  // count: 'X' with count 3 overwrites just the "b" of "abcdef". It also stops at the old end, so
  // 'WXYZ' from position 5 leaves "abcdWX". As a string object the new text is put in between and
  // nothing is dropped. With a position outside the text or a negative count, the buffer keeps the
  // old text and the string object is empty.
  const struct {
    const char* formula;
    const char* buffered;
    const char* object;
  } cases[] = {
      {"INSERT('abcdef', 2, 3, 'XYZ')", "aXYZef", "aXYZbcdef"},
      {"INSERT('abcdef', 2, 3, 'X')", "aXcdef", "aXbcdef"},
      {"INSERT('abcdef', 5, 9, 'WXYZ')", "abcdWX", "abcdWXef"},
      {"INSERT('abc', 4, 1, 'x')", "abc", ""},
      {"INSERT('abc', 0, 1, 'x')", "abc", ""},
      {"INSERT('abc', 1, -1, 'x')", "abc", ""},
      {"INSERT('abc', 9, , 'x')", "abc", ""},
      {"UPPER(INSERT('abcdef', 2, 3, 'xyz'))", "AXYZEF", "AXYZBCDEF"},
  };
  for (const auto& [formula, buffered, object] : cases) {
    // The row with UPPER around INSERT shows that an outer function passes on the kind of reading
    // it was asked for, and with it the difference.
    EXPECT_EQ(Buffered(formula), buffered) << formula;
    EXPECT_EQ(AsObject(formula), object) << formula;
  }
  EXPECT_EQ(AsObject("INSERT('abcdef', 2, 3, 'XYZ')", 5), "aXYZb");
}

TEST_F(FunctionTest, GreatestLengths) {
  // The length is a bound, not the length of the actual text: s holds 3 characters but counts as
  // 20. SUBSTR(s, n) gives 18, since n is 3 and 20 - 2 characters can follow, and it varies
  // because n does. REPLACE('aaaa', 'a', 'bcd') can grow to 4 * 3 = 12. For REPEAT(s, 2147483647)
  // the product doesn't fit in 32 bits, and the bound stays at 0xFFFFFFFF.
  const struct {
    const char* formula;
    u32 length;
    bool isFixed;
  } cases[] = {
      {"UPPER(s)", 20, true},
      {"UPPER(x)", 9, false},
      {"LEFT(s, 5)", 5, true},
      {"LEFT(s, 0)", 0, true},
      {"RIGHT(s, n)", 20, true},
      {"SUBSTR(s, 5)", 16, true},
      {"SUBSTR(s, 5, 3)", 3, true},
      {"SUBSTR(s, 21)", 0, true},
      {"SUBSTR(s, n)", 18, false},
      {"LPAD('abc', -5, 'x')", 3, false},
      {"RPAD('abc', 7, 'x')", 7, true},
      {"RPAD('abc', n + 3, 'x')", 6, false},
      {"SPACE(n)", 3, false},
      {"REPEAT('ab', 3)", 6, true},
      {"REPEAT('ab', n)", 6, false},
      {"REPEAT(s, 2147483647)", 0xFFFFFFFF, true},
      {"REPLACE('aaaa', 'a', 'bcd')", 12, true},
      {"REPLACE('aaaa', s, 'bb')", 8, true},
      {"INSERT(s, 1, 5, 'abc')", 25, true},
      {"INSERT(s, 1, n, 'abc')", 23, true},
      {"CONCAT(s, 'abc', s)", 43, true},
      {"CONCAT(s, x)", 29, false},
      {"ENCODE(s, 'k')", 20, true},
      {"FROM_DAYS(n)", 11, true},
  };
  for (const auto& [formula, length, isFixed] : cases) {
    const auto item = Parse(formula);
    // Comes before the check of the state, because this call runs Analyse on an item that hasn't
    // been analysed yet.
    EXPECT_EQ(GetTextLengthOf(*item, 1), length) << formula;
    EXPECT_EQ(item->GetLengthState() == OBL_Item::kFixedLength, isFixed) << formula;
  }
}

// Blowfish as published, on its known answer for this key and block.
TEST_F(FunctionTest, EncodeTransformsWholeBlocks) {
  const std::string encoded = AsObject("ENCODE('BLOWFISHend', 'abcdefghijklmnopqrstuvwxyz')");
  // The literal is split because a hex escape takes every hex digit that follows: "\x03end" would
  // be read as \x03e and "nd". The first 8 characters are encoded as one block, and the 3 left
  // over stay as they are.
  EXPECT_EQ(encoded,
            "\x32\x4E\xD0\xFE\xF4\x13\xA2\x03"
            "end");
  EXPECT_EQ(Buffered("ENCODE('BLOWFISHend', 'abcdefghijklmnopqrstuvwxyz')"), encoded);
  // Blowfish repeats the key until it has gone through all its subkeys, so a key and its doubling
  // give the same code.
  EXPECT_EQ(AsObject("ENCODE('BLOWFISH', 'key')"), AsObject("ENCODE('BLOWFISH', 'keykey')"));

  // Some of these have zero bytes in their code.
  for (u32 i = 0; i < 200; ++i) {
    // These texts have 21 to 23 characters: two blocks of 8 are encoded and 5 to 7 characters stay
    // plain. The number in front changes the first block each time.
    const std::string text = std::to_string(i) + " bottles on the wall";
    const std::string formula = "DECODE(ENCODE('" + text + "', 'key'), 'key')";
    EXPECT_EQ(Buffered(formula), text);
    EXPECT_EQ(AsObject(formula), text);
  }
}

TEST_F(FunctionTest, DateSettings) {
  settings.order = FBL_DateSettings::kYearMonthDay;
  settings.dateSeparator = '-';
  EXPECT_EQ(AsObject("FROM_DAYS(730485)"), "2000-01-01");
  // The first "-" is the sign of the year, though it is also the separator set above, and slashes
  // are still accepted between the parts.
  EXPECT_EQ(AsObject("YEAR('-0044/03/15')"), "-44");
  settings.order = FBL_DateSettings::kDayMonthYear;
  // 730516 is 31 days after 1 January 2000, so 1 February, now with the day in front.
  EXPECT_EQ(AsObject("FROM_DAYS(730516)"), "01-02-2000");
  EXPECT_EQ(AsObject("MONTH('01-02-2000')"), "2");
  // With pivot 0 the year 44 stays as written; with the unchanged settings Results has 1944 for
  // it.
  settings.pivot = 0;
  EXPECT_EQ(AsObject("YEAR('15/03/44')"), "44");
}

// From the year 200 on.
TEST_F(FunctionTest, DayNumbersAndDatesMatch) {
  // The end, 3652060, is 1 January 9999 in the count that has 730485 for 1 January 2000. The step
  // is a prime, so the days visited move through weekdays, months and leap years instead of
  // repeating one pattern.
  for (i32 day = 73050; day < 3652060; day += 997) {
    const std::string number = std::to_string(day);
    EXPECT_EQ(AsObject("TO_DAYS(FROM_DAYS(" + number + "))"), number);
  }
}

TEST_F(FunctionTest, WrongCalls) {
  // Code 0 means that parsing succeeds. ABS() passes because a missing single argument counts as
  // NULL, while POW(2) lacks an argument that has to be there. An unknown name and a surplus
  // argument both end in the error about the closing bracket.
  const std::pair<const char*, i32> cases[] = {
      {"FOO(1)", kErrorExpectedClosingBracket},
      {"HEX(1)", kErrorExpectedClosingBracket},
      {"DEGREES(1)", kErrorExpectedClosingBracket},
      {"POW(2)", kErrorNotEnoughParameters},
      {"POW(1, 2, 3)", kErrorExpectedClosingBracket},
      {"POW(1 2)", kErrorExpectedComma},
      {"ABS(1, 2)", kErrorExpectedClosingBracket},
      {"ABS(1", kErrorExpectedClosingBracket},
      {"CONCAT(1 2)", kErrorExpectedComma},
      {"CONCAT(1", kErrorExpectedClosingBracket},
      {"ABS()", 0},
      {"POW(NULL, 2)", 0},
  };
  for (const auto& [formula, code] : cases) {
    EXPECT_EQ(CodeOf([&] { Parse(formula); }), code) << formula;
  }
  std::string many = "CONCAT('a'";
  // Starts at 1 because the first 'a' is already written, which makes 300 arguments, more than a
  // single byte could count.
  for (u32 i = 1; i < 300; ++i) many += ", 'a'";
  EXPECT_EQ(AsObject(many + ")"), std::string(300, 'a'));
}

}  // namespace
