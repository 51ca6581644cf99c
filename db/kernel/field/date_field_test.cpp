/*
 * Checks what calendar fields take over from other kinds, and that fields of two databases each
 * follow their own date settings. The first test assigns one source to a date, a time and a
 * combined field that already hold values; the second gives the same text to both databases.
 */
#include "db/kernel/field/date_field.h"

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/value_text.h"
#include "db/kernel/field/field_test_support.h"
#include "db/kernel/field/string_field.h"

namespace {

std::string Text(FBL_BaseField& field) {
  const auto text = field.GetString(100);
  return text ? text->CString() : "NULL";
}

TEST(DateField, TakesOverWhatTheKindsHaveInCommon) {
  // The last three are the texts expected in the target fields. 12/31/1999 and 01:02:03 are what
  // these start with, so seeing them again means that nothing was taken. A date leaves the
  // combined field its 01:02:03, while a string is parsed as a whole and resets the time to
  // 00:00:00.
  const struct {
    u8 source;
    const char* value;
    const char* date;
    const char* time;
    const char* dateTime;
  } cases[] = {
      {kTypeDate, "3/15/2004", "03/15/2004", "01:02:03", "03/15/2004 01:02:03"},
      {kTypeTime, "13:45:30", "12/31/1999", "13:45:30", "12/31/1999 13:45:30"},
      {kTypeDateTime, "3/15/2004 13:45:30", "03/15/2004", "13:45:30", "03/15/2004 13:45:30"},
      {kTypeString, "4/5/2006", "04/05/2006", "04:05:22", "04/05/2006 00:00:00"},
      {kTypeLong, "5", "12/31/1999", "01:02:03", "12/31/1999 01:02:03"},
  };
  for (const auto& [code, value, date, time, dateTime] : cases) {
    const auto source = CreateFieldByType("Source", code);
    source->SetFromText(value);
    BF_DATE dateField("Date", 0);
    BF_TIME timeField("Time", 0);
    BF_DateTime dateTimeField("DateTime", 0);
    dateField.SetFromText("12/31/1999");
    timeField.SetFromText("1:2:3");
    dateTimeField.SetFromText("12/31/1999 1:2:3");
    for (FBL_BaseField* field :
         {static_cast<FBL_BaseField*>(&dateField), static_cast<FBL_BaseField*>(&timeField),
          static_cast<FBL_BaseField*>(&dateTimeField)}) {
      field->AssignFromField(*source);
    }
    EXPECT_EQ(Text(dateField), date) << value;
    EXPECT_EQ(Text(timeField), time) << value;
    EXPECT_EQ(Text(dateTimeField), dateTime) << value;
  }
}

TEST(DateField, EveryDatabaseHasItsOwnFormat) {
  TestDataBase american, german;
  german.SetDateFormat(FBL_DateSettings::kDayMonthYear);
  german.SetDateSeparator('.');
  TestTable americanTable(american), germanTable(german);
  auto& first = americanTable.Add<BF_DATE>("Date", kIndexed);
  auto& second = germanTable.Add<BF_DATE>("Date", kIndexed);
  // March 4 for the first database and April 3 for the second. The slash is understood in both,
  // although the second one prints dots.
  for (BF_DATE* field : {&first, &second}) field->SetFromText("3/4/2005");
  americanTable.AddRecord();
  germanTable.AddRecord();
  EXPECT_EQ(Load<i32>(first.GetValuePointer()), PackDate(2005, 3, 4));
  EXPECT_EQ(Load<i32>(second.GetValuePointer()), PackDate(2005, 4, 3));
  EXPECT_EQ(Text(first), "03/04/2005");
  EXPECT_EQ(Text(second), "03.04.2005");

  const FBL_String text("3/4/2005");
  // The bounds are parsed by the settings of each field's database, so the same text finds a
  // different day in each.
  EXPECT_EQ(first.FindRangeByText(&text, true, &text, true)->Count(), 1u);
  EXPECT_EQ(second.FindRangeByText(&text, true, &text, true)->Count(), 1u);
  const char* cursor = "5/6/7";
  // The other database's settings were used last. With those the result would have dots, so this
  // also shows that the field switches back to its own.
  EXPECT_EQ(first.ParseValueText(cursor), "05/06/2007");
  EXPECT_STREQ(cursor, "");
}

}  // namespace
