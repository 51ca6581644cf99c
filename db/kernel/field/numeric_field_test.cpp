/*
 * Checks numeric fields through texts: a value is set from a text, converted, stored, searched or
 * calculated, and read back as a text. The first tests need no table and create fields by type
 * code; those with the fixture add fields to a table and look at indexes, stored bytes and found
 * records. Buckets and stored bytes are fixed expectations, because existing databases depend on
 * them. Boolean, date and record number fields are tested along with the plain numbers where they
 * share the behaviour.
 */
#include "db/kernel/field/numeric_field.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "db/kernel/field/field_test_support.h"
#include "db/kernel/field/id_field.h"
#include "db/kernel/field/string_field.h"

namespace {

// Gives NULL a text of its own, so that one string comparison covers the value and whether there
// is one.
std::string Text(FBL_BaseField& field) {
  const auto text = field.GetString(100);
  return text ? text->CString() : "NULL";
}

TEST(NumericField, TakesOverValuesOfOtherKinds) {
  // The order of these types is the order of the columns in the expected values below.
  const u8 targets[] = {kTypeByte,    kTypeShort, kTypeUShort, kTypeMedium,
                        kTypeUMedium, kTypeLong,  kTypeULong,  kTypeLLong,
                        kTypeULLong,  kTypeFloat, kTypeDouble, kTypeBoolean};
  // Whole numbers keep their low bytes: -70000 is 144 in a Byte, as -70000 + 274 * 256 = 144.
  // Texts stop at the limit of the type they are read as: "99999999999" is 2147483647 in a Long,
  // where the number 4000000000 wraps to -294967296. 1e20 becomes the lowest i32 or i64, whose low
  // bytes are 0, hence the zeros in narrow targets. A Boolean is cut too, so 512 and 0.7 give 0. A
  // prefix as in "0x10" is read for LLong alone.
  const struct {
    u8 source;
    const char* value;
    std::vector<std::string> expected;  // by target
  } cases[] = {
      {kTypeBoolean, "1", {"1", "1", "1", "1", "1", "1", "1", "1", "1", "1", "1", "1"}},
      {kTypeByte,
       "200",
       {"200", "200", "200", "200", "200", "200", "200", "200", "200", "200", "200", "1"}},
      {kTypeShort,
       "-2",
       {"254", "-2", "65534", "-2", "16777214", "-2", "4294967294", "-2", "18446744073709551614",
        "-2", "-2", "1"}},
      {kTypeShort,
       "512",
       {"0", "512", "512", "512", "512", "512", "512", "512", "512", "512", "512", "0"}},
      {kTypeUShort,
       "65535",
       {"255", "-1", "65535", "65535", "65535", "65535", "65535", "65535", "65535", "65535",
        "65535", "1"}},
      {kTypeMedium,
       "-70000",
       {"144", "-4464", "61072", "-70000", "16707216", "-70000", "4294897296", "-70000",
        "18446744073709481616", "-70000", "-70000", "1"}},
      {kTypeUMedium,
       "16777215",
       {"255", "-1", "65535", "-1", "16777215", "16777215", "16777215", "16777215", "16777215",
        "1.67772E+07", "16777215", "1"}},
      {kTypeLong,
       "-2147483648",
       {"0", "0", "0", "0", "0", "-2147483648", "2147483648", "-2147483648", "18446744071562067968",
        "-2.14748E+09", "-2147483648", "0"}},
      {kTypeULong,
       "4294967295",
       {"255", "-1", "65535", "-1", "16777215", "-1", "4294967295", "4294967295", "4294967295",
        "4.29497E+09", "4294967295", "1"}},
      {kTypeRecID,
       "4000000000",
       {"0", "10240", "10240", "7022592", "7022592", "-294967296", "4000000000", "4000000000",
        "4000000000", "4E+09", "4000000000", "0"}},
      {kTypeLLong,
       "-5000000001",
       {"255", "3583", "3583", "-389633", "16387583", "-705032705", "3589934591", "-5000000001",
        "18446744068709551615", "-5E+09", "-5000000001", "1"}},
      {kTypeULLong,
       "18446744073709551615",
       {"255", "-1", "65535", "-1", "16777215", "-1", "4294967295", "-1", "18446744073709551615",
        "1.84467E+19", "1.844674407370955E+19", "1"}},
      {kTypeFloat,
       "-3.75",
       {"253", "-3", "65533", "-3", "16777213", "-3", "4294967293", "-3", "18446744073709551613",
        "-3.75", "-3.75", "1"}},
      {kTypeDouble, "3.99", {"3", "3", "3", "3", "3", "3", "3", "3", "3", "3.99", "3.99", "1"}},
      {kTypeDouble, "0.7", {"0", "0", "0", "0", "0", "0", "0", "0", "0", "0.7", "0.7", "0"}},
      {kTypeDouble,
       "1e20",
       {"0", "0", "0", "0", "0", "-2147483648", "0", "-9223372036854775808", "9223372036854775808",
        "1E+20", "1E+20", "0"}},
      {kTypeString,
       "300",
       {"44", "300", "300", "300", "300", "300", "300", "300", "300", "300", "300", "1"}},
      {kTypeString,
       " -1x",
       {"255", "-1", "65535", "-1", "16777215", "-1", "4294967295", "-1", "18446744073709551615",
        "-1", "-1", "1"}},
      {kTypeVarChar,
       "99999999999",
       {"255", "-1", "65535", "-1", "16777215", "2147483647", "4294967295", "99999999999",
        "99999999999", "1E+11", "99999999999", "1"}},
      {kTypeVarChar, "0x10", {"0", "0", "0", "0", "0", "0", "0", "16", "0", "0", "0", "0"}},
      {kTypeString, "true", {"0", "0", "0", "0", "0", "0", "0", "0", "0", "0", "0", "0"}},
      {kTypeVarBinary, "31 32", {"0", "0", "0", "0", "0", "0", "0", "0", "0", "0", "0", "0"}},
  };
  for (const auto& [sourceCode, value, expected] : cases) {
    const auto source = CreateFieldByType("Source", sourceCode);
    source->SetFromText(value);
    // The loop below indexes expected by target, so a row that is too short has to stop the test
    // here.
    ASSERT_EQ(expected.size(), std::size(targets));
    for (size_t i = 0; i < std::size(targets); ++i) {
      const auto target = CreateFieldByType("Target", targets[i]);
      // Starting from 1 shows that an expected 0 was really assigned. The mark is cleared
      // afterwards, so that it can only come from AssignFromField.
      target->SetFromText("1");
      target->SetChanged(false);
      target->AssignFromField(*source);
      EXPECT_EQ(Text(*target), expected[i]) << GetTypeName(sourceCode).CString() << ' ' << value
                                            << " to " << GetTypeName(targets[i]).CString();
      EXPECT_TRUE(target->HasChanged());
    }
  }
}

// NULL and a value without a number must stay apart: a NULL source makes the target NULL, while a
// date makes it 0.
TEST(NumericField, TakesOverNullAndWhatIsNoNumber) {
  const auto source = CreateFieldByType("Source", kTypeLong);
  source->SetFlag(kNullable, false);
  source->SetBlank();
  const auto date = CreateFieldByType("Date", kTypeDate);
  date->SetFromText("1/2/2003");
  for (const u8 code : {kTypeByte, kTypeUMedium, kTypeLLong, kTypeDouble}) {
    const auto target = CreateFieldByType("Target", code);
    target->SetFlag(kNullable, false);
    target->SetFromText("7");
    target->AssignFromField(*source);
    EXPECT_TRUE(target->IsNull());
    // Lifting the NULL uncovers the number beneath it: it must be 0 and not the former 7.
    target->SetNull(false);
    EXPECT_EQ(Text(*target), "0");
    target->SetFromText("7");
    target->AssignFromField(*date);
    EXPECT_EQ(Text(*target), "0");
  }
}

// ParseValueText returns the number as the field would hold it and moves the cursor just behind
// what it read. Leading spaces are consumed and trailing ones are not. A Boolean keeps the low
// byte and isn't reduced to 0 or 1: 258 - 256 = 2.
TEST(NumericField, ReadsOneOfSeveralNumbers) {
  const struct {
    u8 code;
    const char* text;
    const char* number;
    const char* rest;
  } cases[] = {
      {kTypeByte, "300,1", "44", ",1"},
      {kTypeMedium, "  -5 6", "-5", " 6"},
      {kTypeULong, "-1", "4294967295", ""},
      {kTypeLLong, "-9000000000)", "-9000000000", ")"},
      {kTypeULLong, "18446744073709551615", "18446744073709551615", ""},
      {kTypeDouble, "2.5e1 x", "25", " x"},
      {kTypeLong, "x", "0", "x"},
      {kTypeBoolean, "258 ", "2", " "},
  };
  for (const auto& [code, text, number, rest] : cases) {
    const char* cursor = text;
    EXPECT_EQ(CreateFieldByType("Number", code)->ParseValueText(cursor), number) << text;
    EXPECT_STREQ(cursor, rest);
  }
}

class NumericFieldTest : public FieldTest {};

// The bucket is the highest byte, with 0x80 added for signed types so that negative numbers come
// first: for the Short -1 it is 0xFF + 0x80, cut to 0x7F, and for the Medium 65536 it is 1 + 0x80
// = 0x81. UMedium keeps 256 buckets but uses the first alone. Another result would look for keys
// where stored indexes don't have them.
TEST_F(NumericFieldTest, BucketsKeepTheOrderOfStoredIndexes) {
  const struct {
    u8 code;
    const char* value;
    u16 count;
    u8 bucket;
  } cases[] = {
      {kTypeByte, "7", 256, 7},          {kTypeShort, "-1", 256, 0x7F},
      {kTypeUShort, "258", 256, 1},      {kTypeMedium, "-1", 256, 0x7F},
      {kTypeMedium, "65536", 256, 0x81}, {kTypeUMedium, "16777215", 256, 0},
      {kTypeLong, "0", 256, 0x80},       {kTypeULong, "4294967295", 256, 255},
      {kTypeLLong, "-1", 0, 0},          {kTypeULLong, "1", 0, 0},
      {kTypeFloat, "5", 1, 0},           {kTypeDouble, "-5", 1, 0},
  };
  for (const auto& [code, value, count, bucket] : cases) {
    const auto field = CreateFieldByType("Number", code);
    field->SetFromText(value);
    EXPECT_EQ(field->GetIndex().GetBucketCount(), count);
    EXPECT_EQ(field->GetIndex().GetBucket(field->GetValuePointer()), bucket)
        << int{code} << ' ' << value;
  }
}

// Ranks are unsigned, so negative numbers have to be mapped below the positive ones. The lists
// take the ends of each whole type's range or values beyond 32 bits, and for fractions both signs
// and very small and large exponents.
TEST_F(NumericFieldTest, RanksAscendWithTheKeys) {
  const struct {
    u8 code;
    std::vector<const char*> ascending;
  } cases[] = {
      {kTypeShort, {"-32768", "-1", "0", "1", "32767"}},
      {kTypeMedium, {"-8388608", "-1", "0", "8388607"}},
      {kTypeUMedium, {"0", "8388608", "16777215"}},
      {kTypeLong, {"-2147483648", "-1", "0", "2147483647"}},
      {kTypeULong, {"0", "2147483648", "4294967295"}},
      {kTypeLLong, {"-9000000000", "-1", "0", "9000000000"}},
      {kTypeULLong, {"0", "9223372036854775808", "18446744073709551615"}},
      {kTypeFloat, {"-2.5", "-1.5", "0", "0.25", "3"}},
      {kTypeDouble, {"-1e300", "-2", "-1e-300", "0", "1e-300", "2", "1e300"}},
  };
  for (const auto& [code, ascending] : cases) {
    const auto field = CreateFieldByType("Number", code);
    std::vector<u64> ranks;
    for (const char* const value : ascending) {
      field->SetFromText(value);
      ranks.push_back(field->GetIndex().GetRank(field->GetValuePointer()));
    }
    // With less_equal two equal neighbours count as unsorted, so this demands strictly ascending
    // ranks: different numbers must not share one here.
    EXPECT_TRUE(std::is_sorted(ranks.begin(), ranks.end(), std::less_equal<>())) << int{code};
  }
  // Equal numbers are one key, and a NaN is the smallest.
  const BF_DOUBLE field("Number", 0);
  // The two zeros differ in their sign bit, so a rank taken from the plain bits would tell them
  // apart. The NaN has to come even below minus infinity.
  const double numbers[] = {0.0, -0.0, std::nan(""), -INFINITY};
  EXPECT_EQ(field.GetIndex().GetRank(&numbers[0]), field.GetIndex().GetRank(&numbers[1]));
  EXPECT_LT(field.GetIndex().GetRank(&numbers[2]), field.GetIndex().GetRank(&numbers[3]));
}

TEST_F(NumericFieldTest, StoresTheByteOrderOfTheDatabase) {
  // The argument 1 selects a database whose byte order is not that of the machine.
  TestDataBase swapped(1);
  TestTable other(swapped);
  // Values of 2, 4 and 8 bytes are stored with the highest byte first: 4660 is 0x1234 and becomes
  // 12 34. The Medium -2 stays FE FF FF, with its lowest byte first, since 3 bytes are not
  // swapped.
  const struct {
    u8 code;
    const char* value;
    std::vector<u8> stored;
  } cases[] = {
      {kTypeShort, "4660", {0x12, 0x34}},
      {kTypeMedium, "-2", {0xFE, 0xFF, 0xFF}},
      {kTypeULong, "1", {0, 0, 0, 1}},
      {kTypeDouble, "1", {0x3F, 0xF0, 0, 0, 0, 0, 0, 0}},
      {kTypeDateTime, "3/15/2004 13:45:30", {0x00, 0x0F, 0xA8, 0x6F, 0x00, 0x00, 0xDB, 0x5E}},
  };
  for (const auto& [code, value, stored] : cases) {
    FBL_BaseField& field = other.Add(CreateFieldByType("Number", code));
    field.SetFromText(value);
    // Storing must not leave the current value swapped in memory; the text would then change.
    const std::string before = Text(field);
    field.StoreRecord(2);
    EXPECT_EQ(Text(field), before);
    std::vector<u8> bytes(stored.size());
    FBL_EmbededFile& file = *field.GetProperties().files.values;
    // Values lie one after the other from record 1 on, so that of record 2 begins after the size
    // of one value.
    file.SetPosition(stored.size());
    file.Read(bytes.data(), static_cast<u32>(bytes.size()));
    EXPECT_EQ(bytes, stored) << value;
  }
}

// They have a place in the index, below all numbers, though they equal nothing.
TEST_F(NumericFieldTest, FindsAndForgetsNaNs) {
  // The NaNs go to records 2, 4 and 7, the zeros to 5 and 6, and -5 to record 3.
  auto& field = table.Add<BF_DOUBLE>("Number", kIndexed);
  for (const double value : {1.0, std::nan(""), -5.0, std::nan(""), 0.0, -0.0, std::nan("")}) {
    field.SetValue(&value);
    table.AddRecord();
  }
  const double nan = std::nan("");
  const double zero = 0;
  const double minusZero = -0.0;
  EXPECT_EQ(field.Compare(&nan, &nan), -1);
  EXPECT_EQ(field.Compare(&zero, &minusZero), 0);
  // A search that relied on Compare would find none of them, since a NaN isn't equal to itself
  // there. The index treats all NaNs as one key, and likewise both zeros.
  EXPECT_EQ(field.FindValue(&nan)->Count(), 3u);
  EXPECT_EQ(field.FindValue(&minusZero)->Count(), 2u);
  // Deleting one of several records with the same key must remove that record alone.
  table.GoTo(4);
  table.DeleteRecord();
  EXPECT_EQ(field.FindValue(&nan)->Count(), 2u);
  // The NaNs left, in records 2 and 7, come first in ascending order, so the third item is record
  // 3 with -5, the smallest real number.
  EXPECT_EQ(field.FindRangeSorted(nullptr, false, nullptr, false)->Items()[2], 3u);
}

// A formula that is the same for every record.
class Constant : public OBL_Item {
 public:
  explicit Constant(const char* text) : mText(text) {}
  // Goes through the wide value, so a number beyond 32 bits is cut and not misread.
  i32 GetLong(RecID) override { return static_cast<i32>(GetLLong(0)); }
  i64 GetLLong(RecID) override { return std::atoll(mText.CString()); }
  double GetDouble(RecID) override { return std::atof(mText.CString()); }
  char* GetString(RecID, char* buffer, u32 size) override {
    // At most size - 1 characters are copied, which leaves room for the closing 0; size must be at
    // least 1. The result points to that 0, not to the start.
    char* const end = buffer + mText.View().copy(buffer, size - 1);
    *end = 0;
    return end;
  }

 private:
  FBL_String mText;
};

TEST_F(NumericFieldTest, Calculates) {
  // The compiler is shared by the whole program. It has to be in place before a field gets its
  // formula, and is reset at the end so that other tests don't get constants for formulas.
  FormulaCompiler = [](const char* text, FBL_FieldTable&) -> std::unique_ptr<OBL_Item> {
    return std::make_unique<Constant>(text);
  };
  // Numbers are cut as in assignments: 257 is 1 in a Byte and -1 is 16777215 in a UMedium. A
  // Boolean differs: the formula 256 counts as true, although its low byte is 0, whereas taking
  // over 512 from another field gives 0.
  const struct {
    u8 code;
    const char* formula;
    const char* value;
  } cases[] = {
      {kTypeByte, "257", "1"},
      {kTypeUMedium, "-1", "16777215"},
      {kTypeULong, "4000000000", "4000000000"},
      {kTypeLLong, "-5000000000", "-5000000000"},
      {kTypeFloat, "0.5", "0.5"},
      {kTypeBoolean, "256", "1"},
      {kTypeDate, "3/4/2005", "03/04/2005"},
  };
  for (const auto& [code, formula, value] : cases) {
    auto field = CreateFieldByType("Calculated", code);
    field->SetMethodText(formula, false, false);
    FBL_BaseField& added = table.Add(std::move(field));
    EXPECT_EQ(Text(added), value) << formula;
  }
  for (int i = 0; i < 3; ++i) table.AddRecord();
  // Field numbers begin at 1 and follow the order of the cases, hence i - 1. Both ends are the
  // same text, which asks for a single value, and a constant formula gives it in all three
  // records.
  for (u16 i = 1; i <= table.FieldCount(); ++i) {
    const FBL_String value(cases[i - 1].value);
    EXPECT_EQ(table.Get(i).FindRangeByText(&value, true, &value, true)->Count(), 3u) << i;
  }
  FormulaCompiler = nullptr;
}

TEST_F(NumericFieldTest, RecordNumbers) {
  // The value of this field is the number of the record itself, so results depend on which records
  // exist and not on anything assigned.
  auto& field = table.Add<F_ID>("RecID");
  const u32 one = 1;
  EXPECT_TRUE(field.FindRange(&one, true, nullptr, false)->IsEmpty());
  for (int i = 0; i < 6; ++i) table.AddRecord();
  table.GoTo(3);
  EXPECT_EQ(Text(field), "3");
  // Leaves a gap at 3, which no range below may contain, even when it lies between the ends.
  table.DeleteRecord();

  // Covers open ends, 0, which is no record number, the highest u32 as an end beyond the last
  // record, and ends in the wrong order, which find nothing.
  const struct {
    const char* low;
    bool includeLow;
    const char* high;
    bool includeHigh;
    std::vector<RecID> records;
  } cases[] = {
      {nullptr, false, nullptr, false, {1, 2, 4, 5, 6}},
      {"0", true, "0", true, {}},
      {nullptr, false, "0", false, {}},
      {nullptr, false, "0", true, {}},
      {"0", false, nullptr, false, {1, 2, 4, 5, 6}},
      {"0", true, nullptr, false, {1, 2, 4, 5, 6}},
      {"0", true, "5", true, {1, 2, 4, 5}},
      {"2", false, "5", false, {4}},
      {"2", true, "4294967295", true, {2, 4, 5, 6}},
      {"4294967295", false, nullptr, false, {}},
      {"5", true, "2", true, {}},
  };
  for (const auto& [low, includeLow, high, includeHigh, records] : cases) {
    const FBL_String lowText(low);
    const FBL_String highText(high);
    // An open end is told by a null pointer, so the texts made above are passed on only where the
    // case names one.
    const FBL_ArraySet found(*field.FindRangeByText(low ? &lowText : nullptr, includeLow,
                                                    high ? &highText : nullptr, includeHigh));
    EXPECT_EQ(std::vector(found.Items().begin(), found.Items().end()), records)
        << (low ? low : "") << " to " << (high ? high : "");
  }
  // This field accepts neither flag: both are dropped without an error.
  field.SetFlag(kIndexed | kUnique, true);
  EXPECT_EQ(field.GetFlags(), 0);
}

}  // namespace
