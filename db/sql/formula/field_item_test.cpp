/*
 * Checks field items directly and through calculated fields, on small objects built anew in each
 * test. The fixture installs the formula compiler, and the tests then compare what fields,
 * formulas and searches give with texts and record numbers. They cover conversions, unsaved edits,
 * formulas over formulas, rings of formulas, inherited fields and date settings. Where a value
 * depends on the current record, the position of the object matters, and the helper Values changes
 * it.
 */
#include "db/sql/formula/field_item.h"

#include "db/kernel/base/date_settings.h"
#include "db/kernel/base/value_text.h"
#include "db/kernel/object/object_test_support.h"
#include "db/sql/formula/formulas.h"

namespace {

// The compiler is a global hook, so the destructor takes it out again and leaves nothing behind
// for tests that work without formulas.
class FieldItemTest : public ObjectTest {
 protected:
  FieldItemTest() { InitFormulas(); }
  ~FieldItemTest() override { FormulaCompiler = nullptr; }

  static FBL_BaseField& AddField(Object& object, const char* name, u8 type,
                                 const char* formula = nullptr, u32 size = 0) {
    FBL_BaseField& field = *object.CreateField(name, type, {.size = size, .methodText = formula});
    // Nullable, so that an empty value can count as NULL instead of 0 or an empty text.
    field.SetFlag(kNullable, true);
    return field;
  }

  // Tells a missing string from an empty one, but not from a field that holds the word NULL.
  static std::string TextOf(FBL_BaseField& field) {
    const auto text = field.GetString(1000);
    return text ? text->CString() : "NULL";
  }

  // What a calculated field gives for every record, one behind the other.
  static std::string Values(Object& object, const char* name) {
    std::string values;
    // Walks the object through its records, so a test has to go to its record again before it
    // edits one.
    for (bool more = object.FirstRecord(); more; more = object.NextRecord()) {
      values += (values.empty() ? "" : " ") + TextOf(*object.FindField(name));
    }
    return values;
  }
};

TEST_F(FieldItemTest, EveryKindAsEveryKindOfValue) {
  const struct {
    u8 type;
    const char* value;
    i32 asLong;
    i64 asLLong;
    double asDouble;
    const char* asText;
  } cases[] = {
      {kTypeBoolean, "1", 1, 1, 1, "1"},
      {kTypeByte, "200", 200, 200, 200, "200"},
      {kTypeShort, "-300", -300, -300, -300, "-300"},
      {kTypeUShort, "65000", 65000, 65000, 65000, "65000"},
      {kTypeMedium, "-8000000", -8000000, -8000000, -8000000, "-8000000"},
      {kTypeUMedium, "16000000", 16000000, 16000000, 16000000, "16000000"},
      {kTypeLong, "-5", -5, -5, -5, "-5"},
      {kTypeULong, "4000000000", -294967296, 4000000000, 4000000000, "4000000000"},
      {kTypeLLong, "4294967303", 7, 4294967303, 4294967303, "4294967303"},
      {kTypeULLong, "9223372036854775808", 0, INT64_MIN, 9223372036854775808.0,
       "9223372036854775808"},
      {kTypeFloat, "2.75", 2, 2, 2.75, "2.75"},
      {kTypeDouble, "-2.7", -2, -2, -2.7, "-2.7"},
      {kTypeString, "010", 10, 8, 10, "010"},
      {kTypeVarChar, "0x1F", 0, 31, 0, "0x1F"},
      {kTypeDate, "08/25/2004", 8, 8, 8, "08/25/2004"},
      {kTypeTime, "10:20:30", 10, 10, 10, "10:20:30"},
      {kTypeVarBinary, "31 32 ", 12, 12, 12, "12"},
      {kTypeFixedBinary, "31 32 ", 12, 12, 12, "12"},
  };
  // Each kind gets an object of its own with two records, the value in the first and nothing in
  // the second. Some results look odd but follow from the conversions: 4000000000 less 2^32 is
  // -294967296, a date read as a number stops at the slash and gives 8, and the bytes 31 32 are
  // the characters "12", hence 12.
  for (const auto& expected : cases) {
    const std::string name = "T" + std::to_string(expected.type);
    Object& object = *database->CreateBaseObject(name.c_str());
    FBL_BaseField& field =
        AddField(object, "f", expected.type, nullptr, expected.type == kTypeBoolean ? 0 : 20);
    Add(object, {expected.value});
    Add(object, {""});  // the field is on this one now
    const auto item = MakeFieldItem(field, *object.GetOwnTable());
    // On the first round the field is on record 2, so record 1 comes from storage; on the second
    // it is the other way round. Both ways of reading must give the same.
    for (const bool isCurrent : {false, true}) {
      if (isCurrent) object.FirstRecord();
      EXPECT_EQ(item->GetLong(1), expected.asLong) << name;
      EXPECT_EQ(item->GetLLong(1), expected.asLLong) << name;
      EXPECT_EQ(item->GetDouble(1), expected.asDouble) << name;
      char text[30];
      // GetString returns the end of the text, where the closing zero byte stands.
      EXPECT_EQ(*item->GetString(1, text, sizeof text), 0) << name;
      EXPECT_STREQ(text, expected.asText) << name;
      EXPECT_FALSE(item->IsNull()) << name;

      EXPECT_EQ(item->GetLong(2), 0) << name;
      // A Boolean stays 0 rather than NULL, even with the nullable flag set by AddField.
      EXPECT_EQ(item->IsNull(), expected.type != kTypeBoolean) << name;
      // Reading another record must not move the field.
      EXPECT_EQ(field.GetCurrentRecID(), isCurrent ? 1u : 2u) << name;
    }
  }
  Object& object = *database->CreateBaseObject("Others");
  EXPECT_EQ(MakeFieldItem(AddField(object, "b", kTypeBLOB), *object.GetOwnTable()), nullptr);
  EXPECT_EQ(MakeFieldItem(AddField(object, "p", kTypePicture), *object.GetOwnTable()), nullptr);
}

TEST_F(FieldItemTest, UnsavedValuesCountAndStay) {
  Object& object = *database->CreateBaseObject("T");
  FBL_BaseField& number = AddField(object, "n", kTypeLong);
  FBL_BaseField& text = AddField(object, "t", kTypeText);
  FBL_BaseField& twice = AddField(object, "twice", kTypeLong, "n * 2");
  FBL_BaseField& label = AddField(object, "label", kTypeVarChar, "IFNULL(t, 'no text')", 40);
  FBL_BaseField& copy = AddField(object, "copy", kTypeText, "t");
  // Needs a calculated text and a stored one in the same formula. In record 2 both are NULL, and
  // the second condition makes the result 0.
  FBL_BaseField& isLong = AddField(object, "isLong", kTypeBoolean, "copy > 'm' AND t IS NOT NULL");
  Add(object, {"1", "one"});
  Add(object, {"2"});
  Add(object, {"3", "three"});
  EXPECT_EQ(Values(object, "twice"), "2 4 6");
  EXPECT_EQ(Values(object, "copy"), "one NULL three");
  EXPECT_EQ(Values(object, "isLong"), "1 0 1");

  // The edits below stay unsaved until UpdateRecord. Formulas on this record must see them at
  // once: 20 * 2 is 40, and "an edit" sorts before 'm', so isLong turns to 0.
  object.GoToRecord(2);
  number.SetFromText("20");
  text.SetFromText("an edit");
  EXPECT_EQ(TextOf(twice), "40");
  EXPECT_EQ(TextOf(copy), "an edit");
  EXPECT_EQ(TextOf(label), "an edit");
  EXPECT_EQ(TextOf(isLong), "0");
  // A search reads all records.
  EXPECT_EQ(Find(object, "twice", "6"), (std::vector<RecID>{3}));
  EXPECT_EQ(Find(object, "copy", "one"), (std::vector<RecID>{1}));
  // The searches went over the other records, yet the edits in the fields are still there.
  EXPECT_EQ(TextOf(number), "20");
  EXPECT_EQ(TextOf(text), "an edit");
  object.UpdateRecord();
  // Once stored, the new value is found and the old one, 2 * 2, is gone.
  EXPECT_EQ(Find(object, "twice", "40"), (std::vector<RecID>{2}));
  EXPECT_EQ(Find(object, "twice", "4"), (std::vector<RecID>{}));
  EXPECT_EQ(Find(object, "copy", "an edit"), (std::vector<RecID>{2}));
  EXPECT_EQ(Values(object, "copy"), "one an edit three");
}

TEST_F(FieldItemTest, FormulasOverFormulas) {
  Object& object = *database->CreateBaseObject("T");
  FBL_BaseField& number = AddField(object, "n", kTypeLong);
  AddField(object, "twice", kTypeLong, "n * 2");
  AddField(object, "words", kTypeString, "IF(twice > 3, 'many', n)", 20);
  FBL_BaseField& last = AddField(object, "last", kTypeVarChar, "IFNULL(words, 'none')", 20);
  last.SetFlag(kIndexed, true);
  for (const char* const value : {"1", "", "2"}) Add(object, {value});
  // For n = 1, twice is 2, which isn't above 3, so words takes n. An empty n makes words NULL and
  // last 'none'. For n = 2, twice is 4 and gives 'many'.
  EXPECT_EQ(Values(object, "last"), "1 none many");

  // An index over the last one follows a change of the first.
  EXPECT_EQ(Find(object, "last", "many"), (std::vector<RecID>{3}));
  object.FirstRecord();
  number.SetFromText("5");
  // The change reaches last through words and twice, though its own formula names neither n nor
  // twice. With n = 5, twice is 10, and the index has to move record 1 to 'many'.
  EXPECT_TRUE(last.IsMethodDirty());
  object.UpdateRecord();
  EXPECT_EQ(Find(object, "last", "many"), (std::vector<RecID>{1, 3}));
  EXPECT_TRUE(last.GetProperties().method->UsesField(object.FindField("words")));
  // UsesField answers for the fields named in the formula itself, not for those further down the
  // chain.
  EXPECT_FALSE(last.GetProperties().method->UsesField(&number));

  // An unknown name still lets the field be created, with NULL as its value. A missing bracket
  // raises an error when the field is added.
  FBL_BaseField& unlike = AddField(object, "broken", kTypeLong, "nosuch");
  EXPECT_EQ(TextOf(unlike), "NULL");
  EXPECT_EQ(CodeOf([&] { AddField(object, "bad", kTypeLong, "(n"); }),
            kErrorExpectedClosingBracket);
}

TEST_F(FieldItemTest, FormulasThatNeedThemselvesAreNull) {
  Object& object = *database->CreateBaseObject("T");
  AddField(object, "n", kTypeLong);
  // The three start out over n, so that each name exists before the formulas are turned into a
  // ring.
  for (const char* const name : {"a", "b", "c"}) AddField(object, name, kTypeLong, "n");
  object.FindField("a")->SetMethodText("b + 1", true, true);
  object.FindField("b")->SetMethodText("IFNULL(c, 10)", true, true);
  object.FindField("c")->SetMethodText("a + 1", true, true);
  Add(object, {"1"});
  // A field met again within its own calculation counts as NULL. For a that goes a, b, c, a: c is
  // NULL, b falls back to 10 and a is 11. Starting from c, b finds c NULL, so b is 10, a is 11 and
  // c is 12.
  EXPECT_EQ(Values(object, "a"), "11");
  EXPECT_EQ(Values(object, "b"), "10");
  EXPECT_EQ(Values(object, "c"), "12");
  object.FindField("n")->SetFromText("2");
  // None of the three depends on n any more, and asking must come to an end in spite of the ring.
  EXPECT_FALSE(object.FindField("a")->IsMethodDirty());

  // A long line of fields, each over the one before: what is too far away is NULL.
  std::string before = "n";
  for (u32 i = 0; i < 60; ++i) {
    const std::string name = "f" + std::to_string(i);
    AddField(object, name.c_str(), kTypeLong, (before + " + 1").c_str());
    before = name;
  }
  // f49 nests 50 formulas and gives 1 + 50. f50 nests 51, so f0 is NULL, and every sum built on it
  // is NULL too.
  EXPECT_EQ(Values(object, "f49"), "51");
  EXPECT_EQ(Values(object, "f50"), "NULL");
}

TEST_F(FieldItemTest, InheritedFieldsAreThoseOfTheRecordsPart) {
  Object& person = *database->CreateBaseObject("Person");
  AddField(person, "age", kTypeLong);
  AddField(person, "note", kTypeText);
  AddField(person, "next", kTypeLong, "age + 1");
  Object& driver = *database->CreateBaseObject("Driver", &person, Object::kOneChild);
  AddField(driver, "car", kTypeVarChar, nullptr, 20);
  AddField(driver, "older", kTypeLong, "next + 1");
  AddField(driver, "text", kTypeVarChar, "IFNULL(note, car)", 20);
  // A person who is no driver comes first, so that the record numbers of the two objects differ.
  // Taking a driver's number for a person's would give 12 instead of 22 for the first driver.
  Add(person, {"10", "Al"});
  Add(driver, {"20", "Bo", "", "van"});
  Add(driver, {"30", "", "", "bus"});
  EXPECT_EQ(Values(driver, "older"), "22 32");
  EXPECT_EQ(Find(driver, "older", "32"), (std::vector<RecID>{2}));
  // The first driver has a note; the second has none and shows the car instead.
  EXPECT_EQ(Find(driver, "text", "Bo"), (std::vector<RecID>{1}));
  driver.FirstRecord();
  // An unsaved edit of an inherited field counts just like one of the object's own.
  driver.FindField("note")->SetFromText("Cy");
  EXPECT_EQ(TextOf(*driver.FindField("text")), "Cy");
}

TEST_F(FieldItemTest, DatesAreWrittenByTheSettingsOfTheirDatabase) {
  Object& object = *database->CreateBaseObject("T");
  AddField(object, "day", kTypeDate);
  FBL_BaseField& copy = AddField(object, "copy", kTypeDate, "IFNULL(day, '2/3/2004')");
  AddField(object, "isFirst", kTypeBoolean, "day = '01/02/2004'");
  Add(object, {"1/2/2004"});
  Add(object, {""});
  FBL_DateSettings others;
  others.order = FBL_DateSettings::kDayMonthYear;
  others.dateSeparator = '.';
  for (object.FirstRecord();;) {
    // Foreign settings are put in force before each calculation. If the formula used them,
    // '2/3/2004' would be read with day and month exchanged.
    CurrentDateSettings = &others;
    copy.UpdateCalculatedValue();
    // The check itself writes a date, so it needs the settings of the database.
    CurrentDateSettings = &database->GetDateSettings();
    const bool isFirst = object.GetCurrentRecord() == 1;
    char text[30];
    ConvertValueToString(copy.GetValuePointer(), kTypeDate, text, sizeof text);
    EXPECT_STREQ(text, isFirst ? "01/02/2004" : "02/03/2004");
    CurrentDateSettings = &others;
    EXPECT_EQ(TextOf(*object.FindField("isFirst")), isFirst ? "1" : "0");
    if (!object.NextRecord()) break;
  }
  // The settings in others end with this test, so the global pointer must not keep pointing at
  // them.
  CurrentDateSettings = &DefaultDateSettings();
}

}  // namespace
