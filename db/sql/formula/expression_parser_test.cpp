#include "db/sql/formula/expression_parser.h"

#include "db/kernel/object/object_test_support.h"

namespace {

// A table "T" with these records:
//
//   record  n (Long)  big (LLong)  d (Double)  s (String)  v (VarChar)  [or] (Long)
//   1       7         4294967303   -2.5        'abc'       '12abc'      1
//   2       NULL      NULL         NULL        NULL        NULL         NULL
//   3       -7        -1           0           'B'         '0x1A'       0
class ExpressionTest : public ObjectTest {
 protected:
  ExpressionTest() : table(*database->CreateBaseObject("T")) {
    const std::pair<const char*, u8> fields[] = {{"n", kTypeLong},    {"big", kTypeLLong},
                                                 {"d", kTypeDouble},  {"s", kTypeString},
                                                 {"v", kTypeVarChar}, {"or", kTypeLong}};
    for (const auto& [name, type] : fields) {
      table
          .CreateField(name, type, {.size = type == kTypeString || type == kTypeVarChar ? 20u : 0})
          ->SetFlag(kNullable, true);
    }
    Add(table, {"7", "4294967303", "-2.5", "abc", "12abc", "1"});
    Add(table, {});
    Add(table, {"-7", "-1", "0", "B", "0x1A", "0"});
  }

  std::unique_ptr<OBL_Item> Parse(std::string_view text) {
    return OBL_ExpressionParser(*table.GetOwnTable()).ParseExpressionText(text);
  }

  std::string Evaluate(std::string_view formula, RecID record) {
    const auto item = Parse(formula);
    if (!item) return "none";
    const FBL_String text = item->GetStringObject(record, 1000);
    return item->IsNull() ? "NULL" : text.CString();
  }

  Object& table;
};

TEST_F(ExpressionTest, ResultsForEachRecord) {
  const struct {
    const char* formula;
    std::vector<std::string> results;  // one for all records, or one for each
  } cases[] = {
      // Precedence and grouping.
      {"1 + 2 * 3", {"7"}},
      {"(1 + 2) * 3", {"9"}},
      {"8 - 3 - 2", {"3"}},
      {"-2 * 3 + 10", {"4"}},
      {"- -(2)", {"2"}},
      {"1 + 1 << 2 - 1", {"4"}},
      {"100 / 5 / 2 % 4", {"2"}},
      {"n = 7 OR n = 1 AND n = 2", {"1", "0", "0"}},
      {"NOT 0 = 1", {"1"}},  // (NOT 0) = 1
      {"NOT (n = 7)", {"0", "NULL", "1"}},
      {"n NOT 0", {"1"}},
      {"NOT NOT 1", {"NULL"}},
      {"2 = 2 = 0", {"1"}},

      // Numbers.
      {"1.2.3 + 1", {"2.2"}},
      {".5+.25", {"0.75"}},
      {"1e3 + 1", {"1001"}},
      {"7 / 2", {"3.5"}},
      {"7 / 0", {"0"}},
      {"n / 0", {"0", "NULL", "0"}},
      {"n % 2", {"1", "NULL", "-1"}},
      {"-7.5 % 2", {"-1.5"}},
      {"n % 0", {"0", "NULL", "0"}},
      {"-n", {"-7", "NULL", "7"}},
      {"-0", {"0"}},
      {"1234567", {"1.23457e+06"}},
      {"'010' + 1", {"11"}},
      {"1 << 33", {"8589934592"}},
      {"1 << -1", {"-9223372036854775808"}},
      {"-8 >> 1", {"-4"}},

      // NULL.
      {"n + 1", {"8", "NULL", "-6"}},
      {"1 + n", {"8", "NULL", "-6"}},
      {"1 +", {"NULL"}},
      {"nosuch", {"none"}},
      {"nosuch + 1", {"NULL"}},
      {"n = n", {"1", "NULL", "1"}},
      {"n IS NULL", {"0", "1", "0"}},
      {"n IS NOT NULL", {"1", "0", "1"}},
      {"s IS NULL", {"0", "1", "0"}},
      {"n + 1 is null", {"0", "1", "0"}},
      {"n = 7 IS NULL", {"0", "1", "0"}},
      {"n = 7 AND 1", {"1", "0", "0"}},
      {"n = 7 OR 1 = 1", {"1"}},

      // Comparisons.
      {"n = '7'", {"1", "NULL", "0"}},
      {"big = n", {"0", "NULL", "0"}},
      {"big > n", {"1", "NULL", "1"}},
      {"d <= -2.5", {"1", "NULL", "0"}},
      {"n!=7", {"0", "NULL", "1"}},
      {"n <> 7", {"0", "NULL", "1"}},
      {"s < 'abd'", {"1", "NULL", "1"}},
      {"s >= 'ab'", {"1", "NULL", "0"}},
      {"s = 'ABC'", {"0", "NULL", "0"}},
      {"s = v", {"0", "NULL", "0"}},
      {"v = 12", {"1", "NULL", "0"}},
      {"'\xE9' > 'z'", {"1"}},

      // IF and IFNULL.
      {"IF(n = 7, s, 'other')", {"abc", "NULL", "other"}},
      {"if(n IS NULL, 'none', n)", {"7", "none", "-7"}},
      {"IFNULL(n, big)", {"7", "NULL", "-7"}},
      {"IFNULL(n, 5) + 1", {"8", "6", "-6"}},
      {"IFNULL(s, 'a longer text than any')", {"abc", "a longer text than any", "B"}},

      // Names, quotes and ends.
      {"[or] + [n]", {"8", "NULL", "-7"}},
      {"N + BIG", {"4294967310", "NULL", "-8"}},
      {"RecID * 10", {"10", "20", "30"}},
      {"'it\\'s'", {"it's"}},
      {"'open", {"open"}},
      {"1 ; + 1", {"1"}},
      {"1 # 2", {"1"}},
      {"", {"none"}},
      {" \t\n", {"none"}},
      {")", {"none"}},
  };
  for (const auto& [formula, results] : cases) {
    for (RecID record = 1; record <= 3; ++record) {
      EXPECT_EQ(Evaluate(formula, record), results[results.size() == 1 ? 0 : record - 1])
          << formula << " for record " << record;
    }
  }
}

// Names that a sum over their characters can't tell from keywords.
TEST_F(ExpressionTest, OnlyKeywordsAreKeywords) {
  for (const char* const name : {"BLE", "MQS", "ISO", "ORDER", "NULLS"}) {
    table.CreateField(name, kTypeLong, {});
    EXPECT_EQ(Evaluate(std::string("1 + ") + name, 1), "1") << name;
  }
}

TEST_F(ExpressionTest, IntegersKeepTheirWidth) {
  const struct {
    const char* formula;
    i32 narrow;
    i64 wide;
  } cases[] = {
      {"2147483647 + 1", -2147483648, 2147483648},
      {"-2147483648 / -1", -2147483648, 2147483648},
      {"-2147483648 % -1", 0, 0},
      {"(1 << 63) / -1", INT32_MIN, INT64_MIN},
      {"(1 << 31) / -1", INT32_MIN, -2147483648},
      {"-7 / 2", -3, -3},
      {"1.5 + 1", 2, 2},
      {"1e300", INT32_MIN, INT64_MIN},
      {"'010'", 10, 8},
      {"v", 12, 12},
      {"big", 7, 4294967303},
      {"1 << 33", 2, 8589934592},
  };
  for (const auto& [formula, narrow, wide] : cases) {
    const auto item = Parse(formula);
    EXPECT_EQ(item->GetLong(1), narrow) << formula;
    EXPECT_EQ(item->GetLLong(1), wide) << formula;
    EXPECT_FALSE(item->IsNull()) << formula;
  }
}

TEST_F(ExpressionTest, TextsAreCutToTheBuffer) {
  char buffer[8];
  for (const char* const formula : {"s", "'abc'", "IF(1, s, 0)", "IFNULL(s, 0)"}) {
    const auto item = Parse(formula);
    EXPECT_EQ(item->GetString(1, buffer, 3), buffer + 2) << formula;
    EXPECT_STREQ(buffer, "ab") << formula;
    EXPECT_EQ(item->GetString(1, buffer, sizeof buffer), buffer + 3) << formula;
    EXPECT_EQ(item->GetString(1, nullptr, 0), nullptr) << formula;
    EXPECT_EQ(item->GetStringObject(1, 1), "a") << formula;
  }
  for (const char* const formula : {"s", "IF(n, 1, 1)", "IFNULL(n, v)"}) {
    buffer[0] = 'x';
    EXPECT_EQ(Parse(formula)->GetString(2, buffer, sizeof buffer), buffer) << formula;
    EXPECT_STREQ(buffer, "") << formula;
  }
}

TEST_F(ExpressionTest, ErrorsCarryTheirCodeAndPlace) {
  const struct {
    const char* formula;
    i32 code;
    u32 position;
  } cases[] = {
      {"n IS 5", kErrorExpectedNull, 6},
      {"n IS NOT", kErrorExpectedNull, 8},
      {"(n + 1", kErrorExpectedClosingBracket, 6},
      {"(n # 1)", kErrorExpectedClosingBracket, 3},
      {"NoSuch(1)", kErrorExpectedClosingBracket, 7},
      {"IF(1, 2)", kErrorNotEnoughParameters, 8},
      {"IF(1 2, 3)", kErrorExpectedComma, 6},
      {"IF(1, 2, 3, 4)", kErrorExpectedClosingBracket, 11},
      {"IF(1, 2", kErrorExpectedComma, 7},
      {"1 + #", kErrorSyntaxError, 4},
      {"!n", kErrorSyntaxError, 0},
      {"\"n\"", kErrorSyntaxError, 0},
  };
  for (const auto& [formula, code, position] : cases) {
    try {
      Parse(formula);
      ADD_FAILURE() << formula;
    } catch (const xOBL_ParserError& failure) {
      EXPECT_EQ(failure.GetCode(), code) << formula;
      EXPECT_EQ(failure.GetPosition(), position) << formula;
    }
  }
  for (const char* const formula : {"n =", "= 1", "IF(n <> , 1, 2)"}) {
    EXPECT_EQ(CodeOf([&] { Parse(formula); }), kErrorSyntaxError) << formula;
  }
}

std::string Repeat(std::string_view text, u32 count) {
  std::string all;
  for (; count != 0; --count) all += text;
  return all;
}

TEST_F(ExpressionTest, DepthIsLimitedLengthIsNot) {
  constexpr u32 kMany = 40'000;
  EXPECT_EQ(Evaluate("0" + Repeat(" + 1", kMany), 1), "40000");
  EXPECT_EQ(Evaluate("1" + Repeat(" - n", kMany), 2), "NULL");
  EXPECT_EQ(Evaluate("1" + Repeat(" << 0", kMany), 1), "1");
  EXPECT_EQ(Evaluate("0" + Repeat(" OR 0", kMany), 1), "0");
  EXPECT_EQ(Evaluate("1" + Repeat(" AND 1", kMany), 1), "1");
  const auto sum = Parse("n" + Repeat(" + 1", kMany));
  EXPECT_TRUE(sum->UsesField(table.FindField("n")));
  EXPECT_FALSE(sum->UsesField(table.FindField("d")));

  constexpr u32 kDeep = OBL_ExpressionParser::kMaxNesting - 1;
  EXPECT_EQ(Evaluate(Repeat("(", kDeep) + "5" + Repeat(")", kDeep), 1), "5");
  EXPECT_EQ(Evaluate(Repeat("1 - (", kDeep) + "5" + Repeat(")", kDeep), 1), "-4");
  for (const char* const opening : {"(", "-", "- (", "1 + (", "IF(", "IFNULL(0, ", "NOT ("}) {
    EXPECT_EQ(CodeOf([&] { Parse(Repeat(opening, kMany)); }), kErrorSyntaxError) << opening;
  }
}

// Whatever the text is, it compiles or is refused.
TEST_F(ExpressionTest, AnyTextIsHandled) {
  const std::string_view pieces[] = {"n",    "s",  "(",   ")", "IF(", "IFNULL(", ",",    "'",  "\\",
                                     "NOT ", "IS", " ",   "=", "<",   ">",       "!",    "-",  "1e",
                                     ".",    "9",  "[",   "]", ";",   "\xFF",    "*",    "/0", "%",
                                     "<<",   ">>", "AND", "v", "big", " NULL ",  " OR ", "\n"};
  u32 random = 1;
  u32 evaluated = 0;
  for (u32 i = 0; i < 5000; ++i) {
    std::string text;
    for (u32 length = i % 12 + 1; length != 0; --length) {
      random = random * 1664525 + 1013904223;
      text += pieces[(random >> 16) % std::size(pieces)];
    }
    try {
      const auto item = Parse(text);
      if (!item) continue;
      for (RecID record = 1; record <= 3; ++record) {
        item->GetLong(record);
        item->GetLLong(record);
        item->GetDouble(record);
        item->GetStringObject(record, 0xFFFFFFFF);
      }
      ++evaluated;
    } catch (const xFBL_Exception& failure) {
      EXPECT_GE(failure.GetCode(), 600) << text;
    }
  }
  EXPECT_GT(evaluated, 500u);
}

}  // namespace
