/*
 * Tests a Boolean field on a small table: how texts are read, which flags stay, how the bit file
 * grows, and what searches and the diagnosis return. Most tests add records through the field and
 * then compare record numbers or file lengths worked out by hand. Some change the file length or
 * the whole column behind the records, to see that lost bits read as false and that the sort map
 * is made anew.
 */
#include "db/kernel/field/boolean_field.h"

#include "db/kernel/field/field_test_support.h"

namespace {

class BooleanFieldTest : public FieldTest {
 protected:
  // Sets the value before each AddRecord, which stores it. In an empty table the records are
  // numbered from 1 in the order of the list.
  void Add(std::initializer_list<bool> values) {
    for (const bool value : values) {
      const u8 bit = value;
      field.SetValue(&bit);
      table.AddRecord();
    }
  }

  // Asks for two flags that the field must refuse.
  BF_BOOL& field = table.Add<BF_BOOL>("Flag", kUnique | kNullable);
};

std::vector<RecID> Items(const FBL_BitSet& set) {
  const FBL_ArraySet items(set);
  return {items.Items().begin(), items.Items().end()};
}

// What follows a leading "1" or "true" is ignored and case doesn't matter. Anything else is false,
// even "2", which as a number would not be 0.
TEST_F(BooleanFieldTest, ReadsTexts) {
  for (const char* text : {"1", "1abc", "true", "TRUE", "truex"}) {
    field.SetFromText(text);
    EXPECT_EQ(field.GetString(10)->View(), "1") << text;
  }
  for (const char* text : {"", "0", "T", "yes", "2"}) {
    field.SetFromText(text);
    EXPECT_EQ(field.GetString(10)->View(), "0") << text;
  }
}

TEST_F(BooleanFieldTest, IsAlwaysIndexedAndNothingElse) {
  const u16 flags = kIndexed | kValueFile;
  EXPECT_EQ(field.GetFlags(), flags);
  field.SetFlag(kUnique | kNullable, true);
  // Clearing Indexed has to be ignored as well.
  field.ClearFlag(kIndexed, true);
  EXPECT_EQ(field.GetFlags(), flags);
  EXPECT_TRUE(field.GetIndex().EnsureIndexBuilt());
  EXPECT_FALSE(field.GetIndex().GetFile());
}

TEST_F(BooleanFieldTest, FileGrowsWithTheRecords) {
  FBL_EmbededFile& file = *field.GetProperties().files.values;
  const u8 yes = 1;
  field.SetValue(&yes);
  // The length is the record number divided by 8, plus 1: record 8 already takes a second byte
  // that its bit doesn't need, 9 fits into it, and 16 takes a third.
  const std::pair<RecID, u64> lengths[] = {{8, 2}, {9, 2}, {16, 3}};
  for (const auto& [record, length] : lengths) {
    field.StoreRecord(record);
    EXPECT_EQ(file.GetLength(), length);
  }
  // Far beyond the end of the file, where records are false.
  field.LoadRecord(1000);
  EXPECT_EQ(*static_cast<const u8*>(field.GetValuePointer()), 0);
}

TEST_F(BooleanFieldTest, DiagnosisChecksTheLength) {
  Add({true, true, true, true, true, true, true, true});
  FBL_String report;
  EXPECT_TRUE(field.DiagnoseRecords(report, true));
  // Cuts the file from 2 bytes to 1. For 8 records both lengths pass.
  field.SetRecordCount(8);  // as Create does on a table with records
  EXPECT_TRUE(field.DiagnoseRecords(report, true));
  Add({true, true});
  // With 10 records 2 bytes are needed, so the same cut now loses bits.
  field.SetRecordCount(8);
  EXPECT_FALSE(field.DiagnoseRecords(report, true));
  EXPECT_EQ(report,
            "(!) Table has 10 physical records so Bool field must have length = 2 but it is = 1\n");
  // Missing bits are false.
  const u8 no = 0;
  // Both records were added as true; their bits went with the second byte.
  EXPECT_EQ(Items(*field.FindValue(&no)), (std::vector<RecID>{9, 10}));
}

TEST_F(BooleanFieldTest, FindsRanges) {
  Add({false, true, false, true, false});
  // Record 5 is false and then deleted, so it must not turn up in results that are made by
  // inverting the true records.
  table.GoTo(5);
  table.DeleteRecord();
  const std::vector<RecID> none, isFalse = {1, 3}, isTrue = {2, 4}, all = {1, 2, 3, 4};
  const u8 no = 0, yes = 1;
  const struct {
    const u8* low;
    bool includeLow;
    const u8* high;
    bool includeHigh;
    const std::vector<RecID>& expected;
  } cases[] = {
      {&no, true, &no, true, isFalse},       {&yes, false, &yes, false, isTrue},
      {&no, true, &yes, true, all},          {&no, false, &yes, true, isTrue},
      {&no, true, &yes, false, isFalse},     {&no, false, &yes, false, none},
      {nullptr, false, &yes, true, all},     {nullptr, false, &yes, false, isFalse},
      {nullptr, false, &no, true, isFalse},  {nullptr, false, &no, false, none},
      {&yes, true, nullptr, false, isTrue},  {&yes, false, nullptr, false, none},
      {&no, true, nullptr, false, all},      {&no, false, nullptr, false, isTrue},
      {nullptr, false, nullptr, false, all}, {&yes, true, &no, true, none},
  };
  // Equal bounds find their value even when excluded, a null bound is open, and bounds in the
  // wrong order find nothing.
  for (const auto& [low, includeLow, high, includeHigh, expected] : cases) {
    EXPECT_EQ(Items(*field.FindRange(low, includeLow, high, includeHigh)), expected)
        << &low - &cases[0].low;
  }
}

TEST_F(BooleanFieldTest, KeepsAMapForSortingAndTakesAWholeColumn) {
  Add({false, true, false, true, true, false, false, false, true});
  const auto places = [&] {
    // Fetched anew on each call, since the map is dropped when the column is replaced.
    FBL_SM* const map = field.GetIndex().GetSortHelper(true);
    std::vector<u32> entries;
    for (u32 i = 0; i < map->EntryCount(); ++i) entries.push_back(map->GetEntry(i));
    return entries;
  };
  EXPECT_EQ(places(), (std::vector<u32>{0, 1, 2, 1, 2, 2, 1, 1, 1, 2}));
  // A removed record gets place 0, in front of both values.
  field.IndexRemove(5);
  EXPECT_EQ(places()[5], 0u);

  field.LoadRecord(2);
  // The lowest bit is record 1, so records 1 and 2 become true. Nine records have 2 bytes, and the
  // two bytes of ones behind them must be left out.
  const u8 bits[] = {0b00000011, 0, 0xFF, 0xFF};
  field.SetColumn(bits, sizeof bits);
  EXPECT_EQ(field.GetProperties().files.values->GetLength(), 2u);
  // Record 5 has place 1 again, because the new map knows only the bits and not the earlier
  // removal.
  EXPECT_EQ(places(), (std::vector<u32>{0, 2, 2, 1, 1, 1, 1, 1, 1, 1}));
  // Record 4 was true before the column was replaced.
  field.LoadRecord(4);
  EXPECT_EQ(*static_cast<const u8*>(field.GetValuePointer()), 0);
}

}  // namespace
