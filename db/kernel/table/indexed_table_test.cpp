/*
 * Tests a table that keeps its fields' indexes in step, first in a long random run and then one
 * behaviour at a time. In the run, an accepted add, update or delete goes both to the table and to
 * a map from record id to field texts, and searches and full passes compare the two. Several of
 * the later tests damage or drop an index, leave a change unstored or make a delete fail, and then
 * search by value to see which records the index leads to. Record ids start at 1 throughout, so 0
 * can stand for no record.
 */
#include "db/kernel/table/indexed_table.h"

#include <map>
#include <optional>
#include <random>
#include <set>
#include <string>

#include "db/kernel/base/error.h"
#include "db/kernel/field/boolean_field.h"
#include "db/kernel/field/date_field.h"
#include "db/kernel/field/numeric_field.h"
#include "db/kernel/field/text_field.h"
#include "db/kernel/field/var_char_field.h"
#include "db/kernel/table/table_test_support.h"
#include "platform/error.h"

namespace {

using Text = std::optional<std::string>;  // none: NULL

// A null string becomes an empty optional, so NULL and a text of length zero stay different when
// rows are compared.
Text TextOf(FBL_BaseField& field) {
  const auto text = field.GetString(5000);
  return text ? Text(text->CString()) : Text();
}

std::set<RecID> Members(const FBL_Set& records) {
  std::set<RecID> members;
  const auto iterator = records.CreateIterator();
  for (RecID record = iterator->FirstItem(); record != 0; record = iterator->NextItem()) {
    members.insert(record);
  }
  return members;
}

class IndexedTableTest : public TableTest<FBL_IndexedTable> {
 protected:
  // Overwrites a field's index from there on.
  void DamageIndex(u32 position, u32 start) {
    // The index must already have a file, and start must not lie beyond its end, since the
    // difference becomes the size of the garbage.
    FBL_SecondaryIndex& index = *Field(position).GetIndex().GetFile();
    FBL_OpenedFile opened(index);
    const std::vector<u8> garbage(index.GetLength() - start, 0xEE);
    index.SetPosition(start);
    index.Write(garbage.data(), static_cast<u32>(garbage.size()));
  }

  // Both ends of the range are the same value and both are included, which makes it a search for
  // exactly that value.
  std::set<RecID> Find(u32 position, const char* text) {
    const FBL_String value(text);
    return Members(*Field(position).FindRangeByText(&value, true, &value, true));
  }
};

// --- A long random run against a plain model

class RandomRun : public IndexedTableTest {
 protected:
  // These are field positions, which also index a Row. They must follow the order of the Add calls
  // in the constructor.
  enum : u32 { kNumber = 1, kName, kAmount, kDay, kMark, kNote, kText, kFields = kText };
  using Row = std::vector<Text>;  // from position 1 on

  // Mixes unique, indexed and plain fields, nullable or not. Mark and Text have no index flag, yet
  // they are searched like the others.
  RandomRun() {
    Add<BF_LONG>("Number", u16{kUnique | kNullable});
    Add<BF_STRING>("Name", u16{12}, u16{kIndexed});
    Add<BF_DOUBLE>("Amount", u16{kIndexed | kNullable});
    Add<BF_DATE>("Day", u16{kIndexed});
    Add<BF_BOOL>("Mark", u16{0});
    Add<BF_VarChar>("Note", u16{300}, u16{kIndexed | kNullable});
    Add<BF_TEXT>("Text", u16{0});
  }

  u32 Pick(u32 below) { return static_cast<u32>(mRandom() % below); }

  // The ranges are small so that values repeat and unique numbers clash: Number has only 600
  // values, -300 to 299. Lengths stay within the fields: a Note has at most 279 letters and 2
  // digits, 281 of its 300.
  std::string RandomText(u32 position) {
    switch (position) {
      case kNumber:
        return std::to_string(static_cast<i32>(Pick(600)) - 300);
      case kAmount:
        return std::to_string(Pick(40)) + ".5";
      case kDay:
        return "0" + std::to_string(1 + Pick(9)) + "/1" + std::to_string(Pick(9)) + "/2001";
      case kMark:
        return Pick(2) ? "true" : "false";
      case kNote:
        return std::string(Pick(280), 'a' + Pick(4)) + std::to_string(Pick(50));
      case kText:
        return std::to_string(Pick(400)) + std::string(Pick(3000), 'x');
      default:
        return "n" + std::to_string(Pick(90));
    }
  }

  // Only nullable fields ever become NULL, about one time in eight.
  void ChangeField(u32 position) {
    FBL_BaseField& field = Field(position);
    if ((field.GetFlags() & kNullable) && Pick(8) == 0) {
      field.SetBlank();
    } else {
      field.SetFromText(RandomText(position).c_str());
    }
  }

  Row CurrentRow() {
    // The unused entry at 0 lets positions index the row directly. The texts are read back from
    // the fields, so the model holds a value as the field shows it, not as it was typed in.
    Row row(1);
    for (u32 i = 1; i <= kFields; ++i) row.push_back(TextOf(Field(i)));
    return row;
  }

  // NULL is never taken, so many records may have it. An except of 0 leaves no record out, which
  // is what an add needs.
  bool IsTaken(const Text& number, RecID except) {
    for (const auto& [record, row] : mModel) {
      if (record != except && number && row[kNumber] == number) return true;
    }
    return false;
  }

  void AddOne() {
    for (u32 i = 1; i <= kFields; ++i) ChangeField(i);
    const Row row = CurrentRow();
    if (IsTaken(row[kNumber], 0)) {
      EXPECT_THROW(table->CheckUniqueBeforeAdd(), xFBL_FieldIsUnique);
      return;
    }
    table->CheckUniqueBeforeAdd();
    // A new record fills the lowest hole: with 1, 2 and 4 in the model it must become 3, and with
    // 1, 2 and 3 it becomes 4.
    RecID expected = 1;
    while (mModel.contains(expected)) ++expected;
    ASSERT_EQ(table->AddRecord(), expected);
    mModel[expected] = row;
  }

  void UpdateOne() {
    if (!GoToAny()) return;
    for (u32 i = 1; i <= kFields; ++i) {
      if (Pick(3) == 0) ChangeField(i);
    }
    const Row row = CurrentRow();
    const RecID record = table->GetCurrentRecord();
    if (IsTaken(row[kNumber], record)) {
      // The model keeps its old row here. The refused values remain in the fields until the next
      // move loads a record over them.
      EXPECT_THROW(table->UpdateRecord(true), xFBL_FieldIsUnique);
    } else {
      table->UpdateRecord(true);
      mModel[record] = row;
    }
  }

  void DeleteOne() {
    if (!GoToAny()) return;
    // The index entry to remove is that of the stored value, so an unstored change must not
    // mislead the delete.
    if (Pick(2)) ChangeField(1 + Pick(kFields));  // isn't stored
    const RecID record = table->GetCurrentRecord();
    table->DeleteRecord(false);
    mModel.erase(record);
    // After a delete the next living record is current, or the last one when none follows. With 2,
    // 5 and 9, deleting 5 leads to 9 and deleting 9 leads to 5; an emptied table gives 0.
    const auto next = mModel.upper_bound(record);
    const RecID last = mModel.empty() ? 0 : mModel.rbegin()->first;
    ASSERT_EQ(table->GetCurrentRecord(), next != mModel.end() ? next->first : last);
    if (last != 0) {
      EXPECT_EQ(CurrentRow(), mModel[table->GetCurrentRecord()]);
    }
  }

  bool GoToAny() {
    if (mModel.empty()) return false;
    // Takes the first living record at or after a random id. The id is at most the highest one, so
    // there is always a match: with 3 and 10, an id of 4 leads to 10.
    const auto next = mModel.lower_bound(1 + Pick(mModel.rbegin()->first));
    return table->GoToRecord(next->first);
  }

  void Search() {
    const u32 position = 1 + Pick(kFields);
    // Taking the value from the lowest record makes sure that a search in a filled table has
    // something to find.
    const Text wanted = mModel.empty() ? Text("5") : mModel.begin()->second[position];
    std::set<RecID> expected;
    for (const auto& [record, row] : mModel) {
      if (row[position] == wanted) expected.insert(record);
    }
    if (wanted) {
      EXPECT_EQ(Find(position, wanted->c_str()), expected) << position << " = " << *wanted;
    } else {
      // NULL has no text to search for, so it takes a search of its own.
      EXPECT_EQ(Members(*Field(position).FindNulls()), expected) << position;
    }
  }

  void CheckAll() {
    ASSERT_EQ(table->GetRecordCount(), mModel.size());
    auto expected = mModel.begin();
    // Walks table and model in step; both go by ascending id, so a skipped or extra record shows
    // at once.
    for (bool more = table->FirstRecord(); more; more = table->NextRecord(), ++expected) {
      ASSERT_EQ(table->GetCurrentRecord(), expected->first);
      ASSERT_EQ(CurrentRow(), expected->second) << expected->first;
    }
    EXPECT_EQ(expected, mModel.end());
    for (u32 i = 1; i <= kFields; ++i) {
      // Groups the records by value, so that each search must give the whole group and nothing
      // else. An entry left behind by an update or delete shows up as an extra record.
      std::map<Text, std::set<RecID>> byValue;
      for (const auto& [record, row] : mModel) byValue[row[i]].insert(record);
      for (const auto& [value, records] : byValue) {
        if (!value) continue;
        ASSERT_EQ(Find(i, value->c_str()), records) << i << " = " << *value;
      }
    }
  }

  // The fixed seed makes the generator give the same numbers in each run, so a failure can be
  // repeated.
  std::mt19937 mRandom{4};
  // Must stay ordered by id: the expected neighbours and the highest record are read from that
  // order.
  std::map<RecID, Row> mModel;
};

TEST_F(RandomRun, KeepsRecordsAndIndexesRight) {
  // An ASSERT only leaves the function it stands in, so the loop itself has to ask whether one has
  // failed.
  for (u32 step = 1; step <= 4000 && !HasFatalFailure(); ++step) {
    const u32 choice = Pick(100);
    // Phases alternate every 1000 steps. Deletes always take 25 of 100 choices, while adds take 45
    // in a growing phase and 20 in a shrinking one; updates get the rest below 65.
    const bool isGrowing = step / 1000 % 2 == 0;
    if (choice < (isGrowing ? 45u : 20u)) {
      AddOne();
    } else if (choice < 65) {
      UpdateOne();
    } else if (choice < 90) {
      DeleteOne();
    } else {
      Search();
    }
    if (step % 500 == 0) {
      CheckAll();
      if (step % 1000 == 0) Reopen();
      // From here on, the indexes have to come back from the stored values while the run goes on.
      if (step == 2500) table->DropAllIndexes();
    }
  }
  // Step 4000 ended by reopening the table, so this pass sees what survived closing.
  CheckAll();
}

// --- Single behaviours

TEST_F(IndexedTableTest, ATakenValueStopsAnUpdateBeforeAnythingIsWritten) {
  auto& name = Add<BF_STRING>("Name", u16{10}, u16{kIndexed});
  auto& number = Add<BF_LONG>("Number", u16{kUnique | kNullable});
  name.SetFromText("first");
  number.SetFromText("0");
  table->AddRecord();
  name.SetFromText("second");
  number.SetBlank();  // is no second 0
  table->CheckUniqueBeforeAdd();
  table->AddRecord();

  name.SetFromText("third");
  number.SetFromText("0");
  EXPECT_THROW(table->UpdateRecord(true), xFBL_FieldIsUnique);
  // Name stands before Number, so its index would already hold "third" if fields were stored
  // before the unique check was finished.
  EXPECT_EQ(Find(1, "second"), std::set<RecID>{2});
  EXPECT_TRUE(Find(1, "third").empty());
  table->GoToRecord(2);
  EXPECT_EQ(TextOf(name), "second");

  table->FirstRecord();
  number.SetFromText("0");  // its own value
  name.SetFromText("third");
  table->UpdateRecord(true);
  EXPECT_EQ(Find(1, "third"), std::set<RecID>{1});
}

// The values i % 50 give each number from 0 to 49 exactly 40 records. Damage then comes before an
// add, an update, a delete and a reopening in turn, and the counts show whether the rebuilt index
// includes that very change.
TEST_F(IndexedTableTest, ADamagedIndexIsMadeAnew) {
  constexpr u32 kDirectory = 1024;
  constexpr u32 kPages = 3072;
  auto& number = Add<BF_LONG>("Number", u16{kIndexed});
  for (i32 i = 1; i <= 2000; ++i) AddNumber(i % 50);

  DamageIndex(1, kPages);
  AddNumber(7);
  EXPECT_EQ(Find(1, "7").size(), 41u);

  DamageIndex(1, kPages);
  // Record 7 holds 7, so the change takes the 7s from 41 back to 40 and brings the 8s to 41.
  // Deleting record 8 then leaves 40 of them.
  table->GoToRecord(7);
  number.SetFromText("8");
  table->UpdateRecord(true);
  EXPECT_EQ(Find(1, "7").size(), 40u);
  EXPECT_EQ(Find(1, "8").size(), 41u);

  DamageIndex(1, kPages);
  table->GoToRecord(8);
  table->DeleteRecord(false);
  EXPECT_EQ(Find(1, "8").size(), 40u);

  DamageIndex(1, kDirectory);
  Reopen();
  // No search comes in between, so the index must be complete right after reopening: 2000 records,
  // one added and one deleted.
  EXPECT_EQ(Field(1).GetIndex().GetFile()->GetKeyCount(), 2000u);
  EXPECT_EQ(Find(1, "8").size(), 40u);
}

// Another field's value plus one.
class Successor : public OBL_Item {
 public:
  explicit Successor(FBL_BaseField& field) : mField(field) {}
  i32 GetLong(RecID record) override {
    i32 value = 0;
    // While the field shows this record, its value in memory counts, even when not yet stored. For
    // another record the value is read into a local variable, which leaves the field's own value
    // alone.
    if (mField.ShowsValueOf(record)) {
      mField.GetValue(&value);
    } else {
      mField.LoadRecord(record, &value);
    }
    return value + 1;
  }
  double GetDouble(RecID record) override { return GetLong(record); }
  i64 GetLLong(RecID record) override { return GetLong(record); }
  // Nobody sets a calculated field, so a change of the source is the only sign that its result
  // differs from the stored state.
  bool IsDirty() const override { return mField.HasChanged(); }

 private:
  FBL_BaseField& mField;
};

TEST_F(IndexedTableTest, IndexesOfCalculatedFieldsFollow) {
  // Being static, it can be used in the lambda below without a capture.
  static FBL_BaseField* source;
  FormulaCompiler = [](const char*, FBL_FieldTable&) -> std::unique_ptr<OBL_Item> {
    return std::make_unique<Successor>(*source);
  };
  source = &Add<BF_LONG>("Number", u16{0});
  const auto addCalculated = [&](const char* name, u16 flag) -> BF_LONG& {
    auto& field = Add<BF_LONG>(name, u16{0});
    // The table takes a field without a values file as calculated. The file has to be deleted
    // while the pointer still leads to it.
    field.GetProperties().files.values->Delete();
    field.GetProperties().files.values = nullptr;
    field.SetMethodText("Number + 1", true, true);
    field.SetFlag(flag, true);
    return field;
  };
  BF_LONG& next = addCalculated("Next", kUnique);
  addCalculated("Successor", kIndexed);
  for (i32 i = 1; i <= 20; ++i) {
    Field(1).SetValue(&i);
    table->CheckUniqueBeforeAdd();
    table->AddRecord();
  }
  // The fields still show record 20, whose successor 21 is in the index already.
  EXPECT_THROW(table->CheckUniqueBeforeAdd(), xFBL_FieldIsUnique);

  table->GoToRecord(5);
  source->SetFromText("8");
  // 8 would give record 5 the successor 9, which belongs to record 8.
  EXPECT_THROW(table->UpdateRecord(true), xFBL_FieldIsUnique);
  source->SetFromText("400");
  table->UpdateRecord(true);
  EXPECT_TRUE(Find(2, "6").empty());
  EXPECT_TRUE(Find(3, "6").empty());
  EXPECT_EQ(Find(3, "401"), std::set<RecID>{5});
  source->SetFromText("500");
  // Drops the index while a change is pending. The rebuilt one must hold 501 for record 5 and not
  // 401 as well, hence 20 keys for 20 records.
  next.GetIndex().DropIndexFile();
  table->UpdateRecord(true);
  EXPECT_TRUE(Find(2, "401").empty());
  EXPECT_EQ(Find(2, "501"), std::set<RecID>{5});
  EXPECT_EQ(next.GetIndex().GetFile()->GetKeyCount(), 20u);

  // The unstored 3 makes the field show 4, the key of record 3. The delete must remove 501 and
  // leave that 4 alone.
  source->SetFromText("3");
  table->DeleteRecord(true);
  EXPECT_TRUE(Find(2, "501").empty());
  EXPECT_EQ(Find(2, "4"), std::set<RecID>{3});
  // The compiler is global and would outlive this test.
  FormulaCompiler = nullptr;
}

TEST_F(IndexedTableTest, AddsInBulkWithoutIndexes) {
  Add<BF_LONG>("Number", u16{kIndexed});
  Add<BF_LONG>("Key", u16{kUnique});
  EXPECT_TRUE(table->DropNonUniqueIndexes());
  for (i32 i = 1; i <= 100; ++i) {
    Field(2).SetValue(&i);
    AddNumber(i / 2);
  }
  // Adding records must not bring the dropped index back; OpenIndexes then builds it from the
  // stored values. Halving gives 30 for both 60 and 61.
  EXPECT_EQ(Field(1).GetIndex().GetFile(), nullptr);
  table->OpenIndexes();
  EXPECT_EQ(Find(1, "30"), (std::set<RecID>{60, 61}));
  EXPECT_EQ(Find(2, "30"), std::set<RecID>{30});
}

TEST_F(IndexedTableTest, JoinsTheQueriesOfItsFields) {
  Add<BF_LONG>("Number", u16{kIndexed});
  Add<BF_LONG>("Tens", u16{kIndexed});
  for (i32 i = 1; i <= 40; ++i) {
    const i32 tens = i / 10;
    Field(2).SetValue(&tens);
    AddNumber(i);
  }
  EXPECT_EQ(table->FindByFieldQueries(), nullptr);
  const auto ask = [&](u32 position, const char* query) {
    Field(position).SetPendingQuery(std::make_unique<FBL_String>(query));
  };
  ask(1, "> 18");
  ask(2, "1");
  // Above 18 are 19 to 40, and tens of 1 are 10 to 19, so only 19 is in both.
  EXPECT_EQ(Members(*table->FindByFieldQueries()), std::set<RecID>{19});
  ask(1, "> 100");
  ask(2, "1");
  // Queries that match nothing give an empty set; null is kept for the case without queries.
  EXPECT_TRUE(table->FindByFieldQueries()->IsEmpty());
  EXPECT_EQ(table->FindByFieldQueries(), nullptr);  // the second one went with the first
}

TEST_F(IndexedTableTest, EvaluatesConditions) {
  auto& number = Add<BF_LONG>("Number", u16{kIndexed});
  for (i32 i = 1; i <= 6; ++i) AddNumber(i);
  table->GoToRecord(4);
  table->DeleteRecord(true);

  const auto leaf = [&](SQL_Condition::Operator op, const char* value) {
    return std::make_unique<SQL_Condition>(op, &number, value);
  };
  SQL_Condition both(SQL_Condition::kAnd, nullptr, {});
  both.left = leaf(SQL_Condition::kGreater, "1");
  both.right = leaf(SQL_Condition::kLess, "6");
  // Greater than 1 gives 2, 3, 5 and 6, less than 6 gives 1, 2, 3 and 5.
  EXPECT_EQ(Members(*table->FindByCondition(&both)), (std::set<RecID>{2, 3, 5}));
  both.left->negated = true;
  EXPECT_EQ(Members(*table->FindByCondition(&both)), std::set<RecID>{1});
  both.op = SQL_Condition::kOr;
  both.right->negated = true;
  // Negation must stay among living records: the deleted 4 is in neither index result, and a plain
  // complement would bring it in here.
  EXPECT_EQ(Members(*table->FindByCondition(&both)), (std::set<RecID>{1, 6}));

  // An operator that lacks an operand must throw, as must a comparison without a field.
  both.right = nullptr;
  EXPECT_THROW(table->FindByCondition(&both), xFBL_Exception);
  const SQL_Condition fieldless(SQL_Condition::kEqual, nullptr, "1");
  EXPECT_THROW(table->FindByCondition(&fieldless), xFBL_Exception);
}

TEST_F(IndexedTableTest, ARecordThatCantBeDeletedIsStillFound) {
  struct Undeletable : BF_LONG {
    using BF_LONG::BF_LONG;
    // The table marks the values of all fields before it clears the record's bit and lowers the
    // count. This failure in the second field therefore comes after Number was marked, but the
    // record still lives and its index entry must too.
    void SetNullBit(RecID) override { throw xFBL_Exception(platform::kDiskFull); }
  };
  Add<BF_LONG>("Number", u16{kIndexed});
  Add<Undeletable>("Second", u16{0});
  AddNumber(5);
  AddNumber(6);
  ASSERT_TRUE(table->GoToRecord(1));
  EXPECT_THROW(table->DeleteRecord(true), xFBL_Exception);
  EXPECT_EQ(table->GetRecordCount(), 2u);
  EXPECT_EQ(Find(1, "5"), std::set<RecID>{1});
  EXPECT_EQ(Find(1, "6"), std::set<RecID>{2});
}

}  // namespace
