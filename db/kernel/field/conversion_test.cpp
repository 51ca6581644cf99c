// Every kind of field converted to every other.
#include <optional>

#include "db/kernel/field/field_test_support.h"
#include "db/kernel/field/text_field.h"

namespace {

// Each text in values fills one record of the source column, in this order.
struct Kind {
  u8 code;
  std::vector<const char*> values;
};

// The position in this list ties the test together: the parameter picks the source kind from it,
// and column i of both tables stands for the target at position i - 1. All columns of the first
// table begin as the source kind.
const std::vector<Kind>& Kinds() {
  static const std::vector<const char*> numbers = {"0", "1", "77"};
  // Some samples lie outside what smaller kinds can hold: 4000000000 fits 32 bits only without a
  // sign, and 5000000000 doesn't fit them at all, so that narrowing is compared as well.
  static const std::vector<Kind> kinds = {
      {kTypeBoolean, {"0", "1"}},
      {kTypeByte, numbers},
      {kTypeShort, {"0", "-77", "3000"}},
      {kTypeUShort, numbers},
      {kTypeMedium, {"-77", "1000000"}},
      {kTypeUMedium, numbers},
      {kTypeLong, {"-2000000000", "77"}},
      {kTypeULong, {"4000000000", "77"}},
      {kTypeLLong, {"-5000000000", "77"}},
      {kTypeULLong, {"5000000000", "77"}},
      {kTypeFloat, {"-1.5", "77"}},
      {kTypeDouble, {"-1.25", "1e300"}},
      {kTypeDate, {"12/31/1999", "2/3/2004"}},
      {kTypeTime, {"23:59:58", "1:2:3"}},
      {kTypeDateTime, {"12/31/1999 23:59:58"}},
      {kTypeString, {"", "77", "text"}},
      {kTypeVarChar, {"", "77", "text"}},
      {kTypeFixedBinary, {"41 42 00 43"}},
      {kTypeVarBinary, {"41 42 00 43"}},
      {kTypeBLOB, {"41 42 00 43"}},
      {kTypeText, {"77", "a text longer than twenty characters"}},
  };
  return kinds;
}

bool HasHexText(u8 code) {
  return code == kTypeFixedBinary || code == kTypeVarBinary || code == kTypeBLOB;
}

// A value without a text and a NULL give the same result, so the comparison can't tell them apart.
std::string Show(FBL_BaseField& field) {
  const auto text = field.GetString(1000);
  return text && !field.IsNull() ? std::string(text->View()) : "NULL";
}

// One column for each target holds the same values. What a column shows after its conversion is
// what a field of the target kind shows that takes the values over one by one.
class ConversionTest : public FieldTest, public testing::WithParamInterface<size_t> {};

TEST_P(ConversionTest, KeepsWhatTheOtherKindCanHold) {
  const Kind& source = Kinds()[GetParam()];
  // Half of the kinds are enciphered.
  if (GetParam() % 2 == 0) table.owner.SetKey("secret");
  // An optional, because this second table must be gone before the first one is reopened below.
  std::optional<TestTable> single(std::in_place, database, 2);
  for (const Kind& target : Kinds()) {
    auto column = CreateFieldByType("Column", source.code);
    column->SetFlag(kNullable, false);
    table.Add(std::move(column));
    single->Add(CreateFieldByType("Single", target.code));
  }
  for (const char* value : source.values) {
    for (u16 i = 1; i <= table.FieldCount(); ++i) {
      if (HasHexText(source.code)) {
        FBL_String text(value);
        table.Get(i).SetFromUTF8(text);
      } else {
        table.Get(i).SetFromText(value);
      }
    }
    table.AddRecord();
  }
  table.SetBlank();
  table.AddRecord();
  table.AddRecord();
  // Another record is added behind this one before it is deleted, which leaves a gap between live
  // records. The conversion has to step over it without shifting the values that follow.
  const RecID deleted = table.GetCurrentRecord();
  table.SetBlank();
  table.AddRecord();
  table.GoTo(deleted);
  table.DeleteRecord();

  std::vector<std::vector<std::string>> expected(Kinds().size());
  const auto records = table.GetAllRecords();
  for (u16 i = 1; i <= table.FieldCount(); ++i) {
    if (Kinds()[i - 1].code == source.code) continue;
    // The NULL marks stay, where both kinds have them.
    auto converted = CreateFieldByType("Column", Kinds()[i - 1].code);
    // Asked of a throwaway field, since the converted one doesn't exist yet: the flag only shows
    // up afterwards if the target kind accepts it.
    converted->SetFlag(kNullable, false);
    const bool keepsNulls = (converted->GetFlags() & table.Get(i).GetFlags() & kNullable) != 0;
    for (RecID r = records->NextItem(0); r != 0; r = records->NextItem(r)) {
      table.GoTo(r);
      // The field isn't blanked between records, just as the conversion reuses one field for all
      // of them. What a kind can't take over, such as a number given to a date, therefore leaves
      // the previous value in both.
      single->Get(i).AssignFromField(table.Get(i));
      // The columns of the second table weren't made nullable, so where marks are kept the
      // expectation comes from the source's mark and not from what the single field shows.
      const bool isNull = keepsNulls && table.Get(i).IsNull();
      expected[i - 1].push_back(isNull ? "NULL" : Show(single->Get(i)));
    }
    // Only now, after the expected values were read: the conversion replaces the source column
    // that they come from.
    table.Convert(i, CreateFieldByType("Column", Kinds()[i - 1].code));
  }
  // The second pass shows that the result is in the files and not just in the field objects.
  for (const bool isReopened : {false, true}) {
    if (isReopened) {
      single.reset();
      table.Reopen();
    }
    for (u16 i = 1; i <= table.FieldCount(); ++i) {
      if (Kinds()[i - 1].code == source.code) continue;
      FBL_BaseField& field = table.Get(i);
      EXPECT_EQ(field.GetTypeCode(), Kinds()[i - 1].code);
      std::vector<std::string> found;
      for (RecID r = records->NextItem(0); r != 0; r = records->NextItem(r)) {
        field.LoadRecord(r);
        found.push_back(Show(field));
      }
      EXPECT_EQ(found, expected[i - 1])
          << GetTypeName(source.code).CString() << " to "
          << GetTypeName(field.GetTypeCode()).CString() << (isReopened ? ", reopened" : "");
      FBL_String report;
      EXPECT_TRUE(field.Diagnose(report, true)) << report.CString();
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Kinds, ConversionTest, testing::Range(size_t{0}, Kinds().size()),
                         [](const auto& info) {
                           std::string name(GetTypeName(Kinds()[info.param].code).View());
                           // GoogleTest allows only letters, digits and underscores in the names
                           // of parameters, and type names can contain spaces.
                           std::erase(name, ' ');
                           return name;
                         });

}  // namespace
