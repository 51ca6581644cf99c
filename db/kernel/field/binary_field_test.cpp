#include "db/kernel/field/binary_field.h"

#include "db/kernel/field/field_search.h"
#include "db/kernel/field/field_test_support.h"
#include "db/kernel/field/numeric_field.h"

namespace {

using Records = std::vector<RecID>;

template <class Field>
std::string Data(const Field& field) {
  return {field.GetData().begin(), field.GetData().end()};
}

template <class Field>
class BinaryFieldTest : public testing::Test {
 protected:
  Records Find(Field& field, SQL_Condition::Operator op, const char* text) {
    const SQL_Condition node(op, &field, text);
    const FBL_ArraySet found(*FindByCondition(field, &node));
    return {found.Items().begin(), found.Items().end()};
  }
};

using Kinds = testing::Types<BF_FixedBinary, BF_VarBinary>;
TYPED_TEST_SUITE(BinaryFieldTest, Kinds);

TYPED_TEST(BinaryFieldTest, KeepsAllBytes) {
  using namespace std::string_literals;
  const std::string values[] = {"a\0b"s, ""s, "\0\0"s, "0123456789ABCDEF\xFF"s, "a\0"s};
  for (const u8 byteOrder : {u8{1}, u8{2}}) {
    TestDataBase database(byteOrder);
    TestTable table(database);
    table.owner.SetKey("secret");
    auto& field = table.Add<TypeParam>("Data", 20, kIndexed | kUnique | kNullable);
    EXPECT_EQ(field.GetFlags() & (kIndexed | kUnique | kNullable), kNullable);
    for (const std::string& value : values) {
      field.SetData(value.data(), static_cast<u32>(value.size()));
      table.AddRecord();
    }
    field.SetBlank();
    table.AddRecord();
    table.GoTo(1);
    field.SetData("a", 1);
    field.LoadOldValue();
    EXPECT_TRUE(field.IsChanged());
    field.SetData("a\0b", 3);
    EXPECT_FALSE(field.IsChanged());
    field.FreeOldValue();

    for (const u16 length : {u16{20}, u16{50}, u16{2}}) {
      field.SetMaxLength(length, true);
      for (RecID record = 1; record <= 5; ++record) {
        table.GoTo(record);
        EXPECT_EQ(Data(field), values[record - 1].substr(0, length));
      }
      table.GoTo(6);
      EXPECT_TRUE(field.IsNull());
    }
    FBL_String report;
    EXPECT_TRUE(field.Diagnose(report, true)) << report.CString();
    table.Reopen();
    auto& reopened = table.Get<TypeParam>(1);
    table.GoTo(1);
    EXPECT_EQ(Data(reopened), "a\0"s);
    EXPECT_EQ(this->Find(reopened, SQL_Condition::kEqual, "61 00"), (Records{1, 5}));
    EXPECT_EQ(this->Find(reopened, SQL_Condition::kGreater, "00 00"), (Records{1, 4, 5}));
    EXPECT_EQ(this->Find(reopened, SQL_Condition::kRegEx, "^01"), Records{4});
    EXPECT_EQ(this->Find(reopened, SQL_Condition::kIsNull, ""), Records{6});
    u32 count = 0;
    EXPECT_TRUE(reopened.ContainsValue(&count));
    EXPECT_EQ(count, 2u);
  }
}

TYPED_TEST(BinaryFieldTest, TextsAndOtherKinds) {
  TypeParam field("Data", 20, kNullable);
  FBL_String text("0a 01 fF");
  field.SetFromUTF8(text);
  EXPECT_EQ(Data(field), "\x0A\x01\xFF");
  EXPECT_EQ(*field.GetString(100), "0A 01 FF");
  EXPECT_EQ(*field.GetString(1), "0A");
  EXPECT_EQ(*field.GetXmlString(2), "\n\t\t\t0A 01 FF\n\t\t");
  char raw[3];
  EXPECT_EQ(field.ValueToText(raw, 3), raw + 2);

  BF_LONG number("Number", kNullable);
  number.SetFromText("1");
  field.AssignFromField(number);
  EXPECT_EQ(Data(field), std::string("\1\0\0\0", 4));
  BF_STRING string("Text", 30, 0);
  string.SetText("123456789012345678901234567890");
  field.AssignFromField(string);
  EXPECT_EQ(Data(field), "12345678901234567890");
  string.AssignFromField(field);
  EXPECT_EQ(*string.GetString(100), "12345678901234567890");
  number.SetBlank();
  field.AssignFromField(number);
  EXPECT_TRUE(field.IsNull());
  EXPECT_EQ(Data(field), "");
  EXPECT_TRUE(field.GetString(100)->IsEmpty());
}

}  // namespace
