/*
 * The tests drive a table over a test database and check its record count, highest record ID and
 * current record after each step. The fixture starts with an empty table that has one number
 * field; AddNumber puts a value into that field and adds a record from it. Some tests go on to
 * reopen the table, lock records from a second thread, write wrong numbers into the header or put
 * a second table over the same files. The steps within a test build on one another, since the
 * field's content, the current record and the locks carry over.
 */
#include "db/kernel/table/table.h"

#include <thread>

#include "db/kernel/field/numeric_field.h"
#include "db/kernel/field/string_field.h"
#include "db/kernel/table/table_test_support.h"

namespace {

class PlainTableTest : public TableTest<FBL_Table> {
 protected:
  PlainTableTest() { Add<BF_LONG>("Number", kNullable); }

  void AddNumbers(i32 count) {
    // IDs run from 1 without gaps only if the table was empty before, so record n holds n * 10.
    for (i32 i = 1; i <= count; ++i) ASSERT_EQ(AddNumber(i * 10), static_cast<RecID>(i));
  }

  void ExpectCounts(u32 records, RecID highest) {
    EXPECT_EQ(table->GetRecordCount(), records);
    EXPECT_EQ(table->GetMaxRecID(), highest);
  }
};

template <class F>
void InAnotherThread(F&& work) {
  // Joined at once, so the two threads never run side by side and only the identity of the caller
  // differs.
  std::thread(std::forward<F>(work)).join();
}

TEST_F(PlainTableTest, FillsHolesAndShrinks) {
  AddNumbers(3);
  table->GoToRecord(2);
  // Record 2 leaves a hole: the highest ID stays 3 and the table moves on to the next record.
  table->DeleteRecord(false);
  ExpectCounts(2, 3);
  EXPECT_EQ(table->GetCurrentRecord(), 3u);
  EXPECT_EQ(Number(), 30);

  // Record 3 was the last, so the highest ID drops past the hole to 1 and the file of values keeps
  // a single 4-byte number.
  table->DeleteRecord(false);
  ExpectCounts(1, 1);
  EXPECT_EQ(table->GetCurrentRecord(), 1u);
  EXPECT_EQ(Number(), 10);
  EXPECT_EQ(Field(1).GetProperties().files.values->GetLength(), 4u);

  EXPECT_EQ(AddNumber(5), 2u);
  EXPECT_EQ(AddNumber(6), 3u);
  table->FirstRecord();
  table->DeleteRecord(false);
  EXPECT_EQ(AddNumber(7), 1u);

  while (table->FirstRecord()) table->DeleteRecord(false);
  ExpectCounts(0, 0);
  EXPECT_EQ(table->GetCurrentRecord(), 0u);
  table->DeleteRecord(true);
  ExpectCounts(0, 0);
}

TEST_F(PlainTableTest, GoesFromRecordToRecord) {
  EXPECT_FALSE(table->FirstRecord());
  EXPECT_FALSE(table->NextRecord());
  AddNumbers(3);
  table->GoToRecord(2);
  table->DeleteRecord(false);

  EXPECT_TRUE(table->FirstRecord());
  EXPECT_FALSE(table->PrevRecord());
  EXPECT_TRUE(table->NextRecord());
  EXPECT_EQ(Number(), 30);
  EXPECT_FALSE(table->NextRecord());
  EXPECT_FALSE(table->GoToRecord(2));
  EXPECT_FALSE(table->GoToRecord(1000000));
  EXPECT_EQ(table->GetCurrentRecord(), 3u);
  EXPECT_TRUE(table->PrevRecord());
  EXPECT_EQ(Number(), 10);
  // A missing ID leaves the current record as it was, but 0 gives it up.
  EXPECT_FALSE(table->GoToRecord(0));
  EXPECT_EQ(table->GetCurrentRecord(), 0u);
  EXPECT_TRUE(table->LastRecord());
  EXPECT_EQ(table->GetCurrentRecord(), 3u);
}

TEST_F(PlainTableTest, KeepsWhatIsStored) {
  AddNumbers(20);
  table->GoToRecord(7);
  Field(1).SetFromText("-1");
  table->UpdateRecord(true);
  // Blanking changes only the field in memory; going to the record again brings back the stored
  // -1.
  Field(1).SetBlank();
  table->GoToRecord(7);
  EXPECT_EQ(Number(), -1);
  table->SetBlank();
  table->AddRecord();
  Reopen();
  ExpectCounts(21, 21);
  EXPECT_EQ(table->GetCurrentRecord(), 0u);
  table->GoToRecord(7);
  EXPECT_EQ(Number(), -1);
  table->LastRecord();
  EXPECT_TRUE(Field(1).IsNull());

  table->DeleteAllRecords();
  ExpectCounts(0, 0);
  EXPECT_EQ(AddNumber(3), 1u);
  Reopen();
  table->FirstRecord();
  EXPECT_EQ(Number(), 3);
}

TEST_F(PlainTableTest, LocksRecordsForOneThread) {
  AddNumbers(5);
  EXPECT_FALSE(table->LockRecord(0));
  EXPECT_FALSE(table->LockRecord(6));
  EXPECT_FALSE(table->CanModify(0));
  table->UnlockRecord(4);  // there are no locks yet
  EXPECT_TRUE(table->LockRecord(4));
  EXPECT_TRUE(table->LockRecord(4));
  EXPECT_TRUE(table->LockRecord(5));
  EXPECT_TRUE(table->CanModify(4));

  InAnotherThread([&] {
    EXPECT_FALSE(table->LockRecord(4));
    EXPECT_FALSE(table->CanModify(4));
    // Once there are locks, releasing one that this thread doesn't hold throws, even for record 1,
    // which nobody has locked.
    EXPECT_THROW(table->UnlockRecord(4), xFBL_Exception);
    EXPECT_THROW(table->UnlockRecord(1), xFBL_Exception);
    table->GoToRecord(4);
    Field(1).SetFromText("1");
    // Record 4 belongs to the first thread, so the update and the deletion after it change nothing
    // and don't throw either.
    table->UpdateRecord(true);
    table->DeleteRecord(false);
    ExpectCounts(5, 5);
    table->GoToRecord(5);
    // With true, record 5 goes in spite of its lock. The lock goes with it: the record that gets
    // ID 5 next has no owner.
    table->DeleteRecord(true);
  });
  ExpectCounts(4, 4);
  table->GoToRecord(4);
  EXPECT_EQ(Number(), 40);
  EXPECT_NE(table->GetRecordLockOwner(4), 0u);
  AddNumber(50);
  EXPECT_EQ(table->GetRecordLockOwner(5), 0u);
  EXPECT_TRUE(table->LockRecord(5));

  table->UnlockRecord(4);
  InAnotherThread([&] { EXPECT_TRUE(table->LockRecord(4)); });
  table->Reopen();
  EXPECT_EQ(table->GetRecordLockOwner(4), 0u);
}

TEST_F(PlainTableTest, NewRecordsNeverReplaceOthersInADamagedTable) {
  AddNumbers(5);
  // Pairs of record count and highest ID that contradict the five stored records. The next ID must
  // be 6 for each of them, not 3 after (2, 2) or 901 after (5, 900).
  for (const auto& [count, highest] :
       {std::pair<u32, RecID>(2, 2), {0, 0}, {3, 5}, {5, 900}, {7, 3}}) {
    table->GetRecordFile().recordCount = count;
    table->GetRecordFile().maxRecID = highest;
    table->GetRecordFile().WriteHeader();
    Reopen();
    const RecID added = AddNumber(60);
    EXPECT_EQ(added, 6u);
    EXPECT_TRUE(table->GetAllRecords()->Include(added));
    for (RecID record = 1; record <= 5; ++record) {
      EXPECT_TRUE(table->GoToRecord(record));
      EXPECT_EQ(Number(), static_cast<i32>(record * 10));
    }
    // Leaves five records again for the next pair.
    table->GoToRecord(6);
    table->DeleteRecord(true);
  }
}

TEST_F(PlainTableTest, MovesOntoUnreadableValuesWhenTolerant) {
  Add<BF_STRING>("Name", u16{10}, u16{0});
  Field(2).SetFromText("one");
  AddNumbers(3);
  // Six bytes hold the first 4-byte number and half of the second, so record 2 exists but its
  // number can't be read.
  Field(1).GetProperties().files.values->SetLength(6);
  table->FirstRecord();
  EXPECT_TRUE(table->NextRecord(true));
  EXPECT_EQ(table->GetCurrentRecord(), 2u);
  EXPECT_TRUE(Field(1).IsNull());
  EXPECT_STREQ(Field(2).GetString(10)->CString(), "one");
  EXPECT_THROW(table->NextRecord(), xFBL_Exception);
}

class FullField : public BF_LONG {
 public:
  using BF_LONG::BF_LONG;
  void StoreRecord(RecID record) override {
    // Thrown before the base class stores anything of this field.
    if (isFull) throw xFBL_Exception(112);
    BF_LONG::StoreRecord(record);
  }
  bool isFull = false;
};

TEST_F(PlainTableTest, AFailingAdditionLeavesNoRecord) {
  auto& full = Add<FullField>("Full", u16{0});
  AddNumbers(2);
  full.isFull = true;
  // The record that fails has a null in field 1. Neither that null nor a third 4-byte value may
  // stay behind.
  Field(1).SetBlank();
  EXPECT_THROW(table->AddRecord(), xFBL_Exception);
  ExpectCounts(2, 2);
  EXPECT_EQ(table->GetCurrentRecord(), 2u);
  EXPECT_TRUE(Field(1).FindNulls()->IsEmpty());
  EXPECT_EQ(Field(1).GetProperties().files.values->GetLength(), 8u);
  full.isFull = false;
  EXPECT_EQ(table->AddRecord(), 3u);
  EXPECT_EQ(Field(1).FindNulls()->Count(), 1u);
}

TEST_F(PlainTableTest, TwoTablesShareTheirRecords) {
  AddNumbers(3);
  // The same file ID as the fixture's table, so both work on the same records.
  FBL_Table other(database, {1, kKindTable, 0});
  CloneField(Field(1), &other);
  other.Init();
  EXPECT_EQ(other.GetRecordCount(), 3u);
  other.GoToRecord(2);
  table->GoToRecord(2);
  table->DeleteRecord(false);

  // This table still stands on record 2, which the other one has deleted. Updating must not bring
  // it back, and NextRecord has to find record 3 from there.
  other.GetFields().GetItem(1)->SetFromText("77");
  other.UpdateRecord(true);
  other.DeleteRecord(true);  // it is gone already
  ExpectCounts(2, 3);
  EXPECT_TRUE(other.NextRecord());
  EXPECT_EQ(other.GetCurrentRecord(), 3u);

  EXPECT_TRUE(other.LockRecord(3));
  // The lock outlasts this Close, as the other table is still open.
  other.Close();
  EXPECT_NE(table->GetRecordLockOwner(3), 0u);
  other.Open();

  table->DeleteAllRecords();
  EXPECT_FALSE(other.FirstRecord());
  AddNumber(8);
  table->Close();
  EXPECT_TRUE(other.FirstRecord());
  EXPECT_STREQ(other.GetFields().GetItem(1)->GetString(10)->CString(), "8");
  other.AddRecord();
  table->Open();
  ExpectCounts(2, 2);
}

TEST_F(PlainTableTest, KeepsFieldsInTheOrderOfTheirItems) {
  std::vector<std::unique_ptr<BF_LONG>> fields;
  FBL_Table other(database, {2, kKindTable, 0});
  // Item rows with the positions expected for them. Row 20 goes before 30, to position 2. Row 0
  // goes last, and 25 then stays behind it at 6 instead of moving before 30.
  const std::pair<RecID, u16> expected[] = {{0, 1}, {30, 2}, {20, 2}, {40, 4}, {0, 5}, {25, 6}};
  for (const auto& [row, position] : expected) {
    auto field = std::make_unique<BF_LONG>("Number", u16{0});
    field->GetProperties().itemRow = row;
    EXPECT_EQ(other.AddField(field.get()), position);
    fields.push_back(std::move(field));
  }
  EXPECT_THROW(other.AddField(nullptr), xFBL_Exception);
  // The vector is declared before the table and so outlives it; the fields are taken out while
  // both exist.
  for (const auto& field : fields) other.RemoveField(field.get());
  EXPECT_TRUE(other.GetFields().IsEmpty());
}

}  // namespace
