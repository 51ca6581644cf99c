/*
 * Runs the two field-walking tasks over small tables and checks what the field and its index hold
 * afterwards. AddNumbers gives record n the value n, so a test knows beforehand which values must
 * vanish and which must stay. Replace then applies one value or NULL to a set of records, and
 * searches through the field count the outcome. A search without limits or a count of the keys
 * shows that no record has lost its place in the index.
 */
#include "db/kernel/field/formula.h"

#include "db/kernel/field/field_test_support.h"
#include "db/kernel/field/numeric_field.h"
#include "db/kernel/field/text_field.h"

namespace {

// Keeps the progress reports and stops the task at the one that equals stopAt. Reports begin at 1
// here, so while stopAt is 0 the task pointer isn't used and may stay null.
class Counter : public FBL_Progresser {
 public:
  void Progress(u32 value) override {
    values.push_back(value);
    if (value == stopAt) task->SetState(FBL_Task::kStopped);
  }
  std::vector<u32> values;
  FBL_Task* task = nullptr;
  u32 stopAt = 0;
};

class Collect : public FBL_ConstFormula {
 public:
  explicit Collect(std::vector<std::pair<RecID, i32>>& found) : mFound(found) {}
  void Visit(RecID record, const void* value, u32 length, bool isNull) override {
    EXPECT_EQ(length, 4u);
    // AddNumbers stores positive numbers only, so -1 can't be mistaken for a value.
    mFound.emplace_back(record, isNull ? -1 : Load<i32>(value));
  }

 private:
  // A reference, since the task owns the visitor and the test reads the results from outside.
  std::vector<std::pair<RecID, i32>>& mFound;
};

class FormulaTest : public FieldTest {
 protected:
  BF_LONG& AddNumbers(i32 count, u16 flags) {
    auto& field = table.Add<BF_LONG>("Number", flags);
    for (i32 i = 1; i <= count; ++i) {
      field.SetValue(&i);
      table.AddRecord();
    }
    return field;
  }
  std::unique_ptr<FBL_BitSet> Records(RecID from, RecID to) {
    auto set = table.MakeEmptySet();
    set->SetRange(from, to);
    return set;
  }
  void Replace(FBL_BaseField& field, const i32* value, std::unique_ptr<FBL_Set> records) {
    // Four bytes fit an i32 as well as the word that a text field stores for its content.
    FBL_ApplyFormula task(field, std::make_unique<FBL_ReplaceFormula>(value, 4),
                          std::move(records));
    task.Run();
  }
};

TEST_F(FormulaTest, StoresValuesAndKeepsTheIndex) {
  auto& field = AddNumbers(200, kIndexed | kNullable);
  const i32 value = 500;
  table.GoTo(2);
  Replace(field, &value, Records(2, 3));  // so few that the index follows record by record
  EXPECT_EQ(field.FindValue(&value)->Count(), 2u);
  EXPECT_EQ(*field.GetString(9), "500");  // still at record 2
  Replace(field, &value, Records(41, 100));
  // The 60 records from 41 to 100 join records 2 and 3.
  EXPECT_EQ(field.FindValue(&value)->Count(), 62u);
  EXPECT_EQ(field.GetIndex().GetFile()->GetKeyCount(), 200u);

  // Out of order and with a duplicate: the set still means records 3 and 50, so two of the 62
  // become NULL and 60 are left.
  auto ordered = std::make_unique<FBL_ArraySet>();
  for (const RecID record : {50, 3, 3}) ordered->Append(record);
  // Changes the current value of record 2 without storing it; the record itself still counts among
  // the 60.
  field.SetFromText("77");
  Replace(field, nullptr, std::move(ordered));
  EXPECT_EQ(field.FindNulls()->Count(), 2u);
  EXPECT_EQ(field.FindValue(&value)->Count(), 60u);
  // Records that became NULL still have a key each.
  EXPECT_EQ(field.GetIndex().GetFile()->GetKeyCount(), 200u);
  EXPECT_EQ(*field.GetString(9), "77");  // a changed value stays
}

TEST_F(FormulaTest, StoppedHalfWayTheIndexIsRight) {
  auto& field = AddNumbers(1000, kIndexed);
  const i32 value = 5000;
  Counter stopper;
  FBL_ApplyFormula task(field, std::make_unique<FBL_ReplaceFormula>(&value, 4), Records(1, 1000));
  stopper.task = &task;
  stopper.stopAt = 1;
  task.SetObserver(&stopper);
  task.Run();
  // The report of 1 comes when 11 of the 1000 records have their new value; the search without
  // limits must still find all of them.
  EXPECT_EQ(field.FindValue(&value)->Count(), 11u);
  EXPECT_EQ(field.FindRange(nullptr, false, nullptr, false)->Count(), 1000u);
}

TEST_F(FormulaTest, AUniqueFieldRefusesTakenValues) {
  auto& field = AddNumbers(10, kUnique);
  const i32 value = 500;
  EXPECT_THROW(Replace(field, &value, Records(1, 10)), xFBL_FieldIsUnique);
  // Record 1 got 500 before record 2 was refused.
  EXPECT_EQ(field.FindValue(&value)->Count(), 1u);
  EXPECT_EQ(field.FindRange(nullptr, false, nullptr, false)->Count(), 10u);
  // Record 7 holds 7 already, and its own value doesn't count as taken.
  const i32 own = 7;
  Replace(field, &own, Records(7, 7));
  // The false is the store argument: the flag is set all the same, as the refusal shows.
  field.SetFlag(kConstant, false);
  EXPECT_THROW(Replace(field, &own, Records(7, 7)), xFBL_FieldIsConstant);
}

TEST_F(FormulaTest, LeavesLockedRecordsOut) {
  auto& field = AddNumbers(3, 0);
  auto& locks = table.GetRecordFile().lockFile;
  locks = std::make_unique<FBL_ULongFile>(*database.GetTempSpaceFile(true),
                                          FBL_FileId{1, kKindLocks, 0});
  locks->Create();
  locks->Open();
  locks->SetWord(2, 4711);
  const i32 value = 0;
  // Record 2 is locked and keeps its 2, so only records 1 and 3 become 0.
  Replace(field, &value, Records(1, 3));
  EXPECT_EQ(field.FindValue(&value)->Count(), 2u);
  locks = nullptr;
}

TEST_F(FormulaTest, CopiesALargeValueForEachRecord) {
  auto& text = table.Add<BF_TEXT>("Text", 0);
  for (const char* value : {"first", "second", "third"}) {
    text.SetFromText(value);
    table.AddRecord();
  }
  table.GoTo(1);
  // The word that names the content of record 1, not the text itself.
  const i32 word = Load<i32>(text.GetValuePointer());
  Replace(text, &word, Records(2, 3));
  // If the records shared one content, deleting records 1 and 2 would take it away from record 3.
  table.GoTo(1);
  table.DeleteRecord();
  table.GoTo(2);
  table.DeleteRecord();
  table.GoTo(3);
  EXPECT_EQ(*text.GetString(99), "first");
  FBL_String report;
  EXPECT_TRUE(text.Diagnose(report, true)) << report.CString();
  Replace(text, nullptr, Records(3, 3));
  EXPECT_EQ(text.GetString(99), nullptr);
  EXPECT_TRUE(text.Diagnose(report, true)) << report.CString();
}

TEST_F(FormulaTest, ShowsEveryValueAndReportsProgress) {
  auto& field = AddNumbers(1000, kNullable);
  table.GoTo(3);
  field.SetBlank();
  table.UpdateRecord();
  table.GoTo(5);
  std::vector<std::pair<RecID, i32>> found;
  Counter counter;
  FBL_UseFormula task(field, std::make_unique<Collect>(found), Records(1, 1000));
  task.SetObserver(&counter);
  task.Run();
  ASSERT_EQ(found.size(), 1000u);
  EXPECT_EQ(found[1], std::pair(RecID{2}, 2));
  EXPECT_EQ(found[2], std::pair(RecID{3}, -1));
  EXPECT_EQ(found[999], std::pair(RecID{1000}, 1000));
  EXPECT_EQ(field.GetCurrentRecID(), 5u);
  // The 99th report is 99 and the last of the 101 is 200.
  ASSERT_EQ(counter.values.size(), 101u);
  EXPECT_EQ(counter.values[98], 99u);
  EXPECT_EQ(counter.values.back(), 200u);

  found.clear();
  Counter stopper;
  FBL_UseFormula stopped(field, std::make_unique<Collect>(found), Records(1, 1000));
  stopper.task = &stopped;
  stopper.stopAt = 1;
  stopped.SetObserver(&stopper);
  stopped.Run();
  EXPECT_EQ(found.size(), 11u);
  EXPECT_EQ(stopper.values.size(), 1u);
}

}  // namespace
