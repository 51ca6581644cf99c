/*
 * Puts fields into a test table, adds, changes and deletes records, and compares what searches and
 * texts give with hand-worked record numbers. Values go in through AddValues and come out through
 * Find, which turns a condition into a list of records. Calculated fields need CompileNames first:
 * it sets the global FormulaCompiler, which then makes a Twice item for a field's name. Several
 * tests call Reopen to check what was stored and not just kept in memory, and fetch their fields
 * from the table again afterwards. One long random test compares a table with a plain map.
 */
#include "db/kernel/field/base_field.h"

#include <map>
#include <random>

#include "db/kernel/field/field_search.h"
#include "db/kernel/field/field_test_support.h"
#include "db/kernel/field/numeric_field.h"

namespace {

// Record numbers start at 1, so 0 serves both as the start of the walk and as its end. An empty
// set gives an empty list.
std::vector<RecID> Items(const FBL_BitSet& set) {
  std::vector<RecID> items;
  for (RecID record = set.NextItem(0); record != 0; record = set.NextItem(record)) {
    items.push_back(record);
  }
  return items;
}
using Records = std::vector<RecID>;

// Computes twice the value of a field; the formula is its name.
class Twice : public OBL_Item {
 public:
  explicit Twice(FBL_BaseField& field) : mField(field) {}
  // Goes through GetDouble so that mIsNull is set here too.
  i32 GetLong(RecID record) override { return static_cast<i32>(GetDouble(record)); }
  double GetDouble(RecID record) override {
    i32 value = 0;
    // The value has three sources. A calculated field is worked out for the record; the current
    // record is read from memory, so that a change not yet stored counts; another record is read
    // into a local variable, which leaves the field's current value alone.
    if (mField.IsMethod()) {
      mIsNull = !mField.CalculateMethod(record, &value);
    } else if (record == mField.GetCurrentRecID()) {
      mField.GetValue(&value);
      mIsNull = mField.IsNull();
    } else {
      mField.LoadRecord(record, &value);
      // IsNull() of the field speaks of its current value, so for another record the files are
      // asked.
      mIsNull = mField.GetFiles().IsNullRecord(record);
    }
    return 2.0 * value;
  }
  // A change reaches this item directly, or through the formula of the field it reads.
  bool IsDirty() const override { return mField.HasChanged() || mField.IsMethodDirty(); }

 private:
  FBL_BaseField& mField;
};

class BaseFieldTest : public FieldTest {
 protected:
  // The compiler is global and reaches a table that ends with the test, so it must not stay set
  // for the next one.
  ~BaseFieldTest() override { FormulaCompiler = nullptr; }

  // A nullptr leaves the record blank, which is NULL in a nullable field. The records get the
  // numbers 1, 2, 3 and so on in a new table, but a deleted place is taken first.
  void AddValues(BF_LONG& field, std::initializer_list<const char*> values) {
    for (const char* value : values) {
      table.SetBlank();
      if (value) field.SetFromText(value);
      table.AddRecord();
    }
  }

  Records Find(FBL_BaseField& field, SQL_Condition::Operator op, const char* value = "") {
    const SQL_Condition node(op, &field, value);
    const auto found = FindByCondition(field, &node);
    // No set at all means that the condition couldn't be answered. 99999 is in no expected list,
    // so this can't pass for an empty result.
    return found ? Items(*found) : Records{99999};
  }

  // For formulas that are the name of a field of the table.
  void CompileNames() {
    // The lambda captures nothing and finds the table through this static pointer, which must be
    // set before a formula is compiled.
    sTable = &table;
    FormulaCompiler = [](const char* text, FBL_FieldTable&) -> std::unique_ptr<OBL_Item> {
      for (u16 i = 1; i <= sTable->FieldCount(); ++i) {
        FBL_BaseField& field = sTable->Get(i);
        // The item keeps a reference to the field, so the field has to outlive it.
        if (field.GetName() == text) return std::make_unique<Twice>(field);
      }
      throw xFBL_ParserError();
    };
  }
  static TestTable* sTable;
};
TestTable* BaseFieldTest::sTable;

TEST_F(BaseFieldTest, TextsNullsAndTheOldValue) {
  auto& field = table.Add<BF_LONG>("Number", kNullable);
  field.SetBlank();
  EXPECT_TRUE(field.IsNull());
  EXPECT_EQ(field.GetString(10), nullptr);
  // The x shows that a NULL really writes an empty text and doesn't just leave the buffer as it
  // was.
  char text[8] = "x";
  EXPECT_EQ(field.ValueToText(text, sizeof text), text);
  EXPECT_STREQ(text, "");

  field.SetFromText("-1234567");
  EXPECT_FALSE(field.IsNull());
  EXPECT_TRUE(field.HasChanged());
  // The limit of GetString counts characters, that of ValueToText the whole buffer with its
  // closing zero. So 3 and 4 both give "-12".
  EXPECT_EQ(*field.GetString(3), "-12");
  field.ValueToText(text, 4);
  EXPECT_STREQ(text, "-12");

  table.AddRecord();
  EXPECT_FALSE(field.HasChanged());
  field.SetFromText("5");
  // HasChanged tells that a value was set, IsChanged that it differs from the stored one. Writing
  // -1234567 again therefore makes IsChanged false, while NULL differs from every number.
  field.LoadOldValue();
  EXPECT_TRUE(field.IsChanged());
  field.SetFromText("-1234567");
  EXPECT_FALSE(field.IsChanged());
  field.SetNull(true);
  EXPECT_TRUE(field.IsChanged());
  field.FreeOldValue();

  // Without kNullable, SetNull(true) has no effect.
  field.ClearFlag(kNullable, true);
  field.SetNull(true);
  EXPECT_FALSE(field.IsNull());
}

TEST_F(BaseFieldTest, ConditionsFindRecords) {
  auto& field = table.Add<BF_LONG>("Number", kNullable);
  // After the deletion and the new record the values are 1: 5, 2: NULL, 3: 9, 4: 5, 5: -3.
  AddValues(field, {"5", nullptr, "7", "5", "-3"});
  table.GoTo(3);
  table.DeleteRecord();
  AddValues(field, {"9"});  // takes the place of record 3

  EXPECT_EQ(Find(field, SQL_Condition::kEqual, "5"), (Records{1, 4}));
  // Record 2 is NULL and still counts as not equal to 5, though no comparison by order finds it.
  EXPECT_EQ(Find(field, SQL_Condition::kNotEqual, "5"), (Records{2, 3, 5}));
  EXPECT_EQ(Find(field, SQL_Condition::kLess, "5"), (Records{5}));
  EXPECT_EQ(Find(field, SQL_Condition::kLessOrEqual, "5"), (Records{1, 4, 5}));
  EXPECT_EQ(Find(field, SQL_Condition::kGreater, "5"), (Records{3}));
  EXPECT_EQ(Find(field, SQL_Condition::kGreaterOrEqual, "5"), (Records{1, 3, 4}));
  EXPECT_EQ(Find(field, SQL_Condition::kIsNull), (Records{2}));
  EXPECT_EQ(Find(field, SQL_Condition::kIsNotNull), (Records{1, 3, 4, 5}));
  // A number has no beginning to search for. The answer is a null pointer, not an empty set, so
  // that a caller can tell "can't" from "none".
  const SQL_Condition begins(SQL_Condition::kBeginsWith, &field, "5");
  EXPECT_EQ(FindByCondition(field, &begins), nullptr);

  // The first search has made it Indexed for good.
  EXPECT_TRUE(field.GetFlags() & kIndexed);
  EXPECT_EQ(database.items.GetItemInt(field.GetProperties().itemRow, kItemIndexed), 1);
  // The index and the NULLs must give the same answers when read back from the files.
  table.Reopen();
  EXPECT_EQ(Find(table.Get(1), SQL_Condition::kEqual, "5"), (Records{1, 4}));
  EXPECT_EQ(Find(table.Get(1), SQL_Condition::kIsNull), (Records{2}));
}

TEST_F(BaseFieldTest, UniqueOverDuplicatesChangesNothing) {
  auto& field = table.Add<BF_LONG>("Number", kNullable);
  AddValues(field, {"5", nullptr, "7", "5", nullptr});
  const RecID row = field.GetProperties().itemRow;
  // Runs once without an index and once with one. The refused flag must leave the flags, the
  // stored item and the index as they were, so an index made just for the check may not remain in
  // the first round.
  for (const bool isIndexed : {false, true}) {
    if (isIndexed) field.SetFlag(kIndexed, true);
    const u16 flags = field.GetFlags();
    EXPECT_THROW(field.SetFlag(kUnique, true), xFBL_FieldIsUnique);
    EXPECT_EQ(field.GetFlags(), flags);
    EXPECT_EQ(database.items.GetItemInt(row, kItemUnique), 0);
    EXPECT_EQ(field.GetIndex().GetFile() != nullptr, isIndexed);
  }
  EXPECT_TRUE(field.GetIndex().GetFile()->Exists());
  EXPECT_EQ(Find(field, SQL_Condition::kEqual, "5"), (Records{1, 4}));

  // Record 4 becomes 6, which leaves 5, NULL, 7, 6, NULL and no value twice.
  table.GoTo(4);
  field.SetFromText("6");
  table.UpdateRecord();
  field.SetFlag(kUnique, true);  // two NULLs are no duplicates
  EXPECT_EQ(database.items.GetItemInt(row, kItemUnique), 1);
  field.SetFromText("7");
  // The argument is the record to leave out. The value 7 is in record 3, so it is taken for record
  // 4 but free for record 3 itself.
  EXPECT_TRUE(field.IsTaken(4));
  EXPECT_FALSE(field.IsTaken(3));
  EXPECT_THROW(table.UpdateRecord(), xFBL_FieldIsUnique);

  // Dropping kUnique keeps the index. The 7 refused above is still the current value, so the next
  // UpdateRecord can store it.
  field.ClearFlag(kUnique, true);
  EXPECT_EQ(field.GetFlags() & (kIndexed | kUnique), kIndexed);
  table.UpdateRecord();
  EXPECT_EQ(Find(field, SQL_Condition::kEqual, "7"), (Records{3, 4}));
}

TEST_F(BaseFieldTest, NullableCanBeAddedAndTakenBack) {
  auto& field = table.Add<BF_LONG>("Number", kIndexed);
  AddValues(field, {"5", "7"});
  // The records that exist already keep their values, so none of them becomes NULL.
  field.SetFlag(kNullable, true);
  EXPECT_EQ(Items(*field.FindNulls()), Records{});
  table.GoTo(1);
  field.SetBlank();
  table.UpdateRecord();
  EXPECT_EQ(Items(*field.FindNulls()), (Records{1}));
  // A blank value of 0 that is NULL must not be found as 0.
  EXPECT_EQ(Find(field, SQL_Condition::kEqual, "0"), Records{});
  // Taking the flag away turns the NULL of record 1 into a plain 0, which the index must then
  // find. Setting the flag again doesn't bring the NULL back.
  field.ClearFlag(kNullable, true);
  EXPECT_EQ(Find(field, SQL_Condition::kEqual, "0"), (Records{1}));
  field.SetFlag(kNullable, true);
  EXPECT_EQ(Items(*field.FindNulls()), Records{});
}

TEST_F(BaseFieldTest, TheSortMapFollowsTheIndex) {
  auto& field = table.Add<BF_LONG>("Number", kIndexed | kNullable);
  EXPECT_EQ(field.GetIndex().GetSortHelper(true), nullptr);  // no records
  AddValues(field, {"5", nullptr, "-7", "5", "9"});
  // With false the map is only looked up, with true it is made if needed.
  EXPECT_EQ(field.GetIndex().GetSortHelper(false), nullptr);
  const auto places = [](FBL_BaseField& of) {
    std::vector<u32> found;
    FBL_SM* const map = of.GetIndex().GetSortHelper(true);
    // Entry 0 belongs to no record, so the walk starts at 1.
    for (u32 n = 1; n < map->EntryCount(); ++n) found.push_back(map->GetEntry(n));
    return found;
  };
  // Each entry is the place of its record in the order of values: NULL is 1, -7 is 2, both 5s
  // share 3, and 9 is 4.
  EXPECT_EQ(places(field), (std::vector<u32>{3, 1, 2, 3, 4}));
  table.GoTo(1);
  table.DeleteRecord();
  ASSERT_NE(field.GetIndex().GetSortHelper(false), nullptr);
  // A deletion keeps the map and sets the entry of the record to 0.
  EXPECT_EQ(field.GetIndex().GetSortHelper(false)->GetEntry(1), 0u);

  // One from an earlier session goes as well when a record is added.
  table.Reopen();
  // The new record takes the free place 1. With 100 it is the highest value, so the map made
  // afterwards begins with place 5.
  table.Get(1).SetFromText("100");
  table.AddRecord();
  EXPECT_EQ(table.Get(1).GetIndex().GetSortHelper(false), nullptr);
  EXPECT_EQ(places(table.Get(1)), (std::vector<u32>{5, 1, 2, 3, 4}));
}

TEST_F(BaseFieldTest, CalculatedFields) {
  CompileNames();
  auto& number = table.Add<BF_LONG>("Number", kNullable);
  AddValues(number, {"5", nullptr, "7"});

  auto twice = std::make_unique<BF_LONG>("Twice", kNullable);
  // The owner is set before the formula, while the field isn't in the table yet.
  twice->SetOwner(&table.owner);
  twice->SetMethodText("Number", false, false);
  // A calculated field stores no values, so it has no value file.
  EXPECT_FALSE(twice->GetFlags() & kValueFile);
  auto& field = table.Add(std::move(twice));
  table.GoTo(1);
  EXPECT_EQ(*field.GetString(10), "10");
  // The 8 isn't stored. Twice reads it from the current value, which makes the result 16 and the
  // formula dirty.
  number.SetFromText("8");
  EXPECT_TRUE(field.IsMethodDirty());
  EXPECT_EQ(*field.GetString(10), "16");
  number.SetFromText("5");

  EXPECT_EQ(Find(field, SQL_Condition::kEqual, "14"), (Records{3}));
  EXPECT_EQ(Find(field, SQL_Condition::kIsNull), (Records{2}));
  // Calculating the other records for the searches must not move the table from record 1.
  EXPECT_EQ(number.GetCurrentRecID(), 1u);

  // The same formula in other letters changes nothing, also in quotes it would.
  const OBL_Item* const compiled = field.GetProperties().method.get();
  field.SetMethodText("NUMBER", true, true);
  EXPECT_EQ(field.GetProperties().method.get(), compiled);
  // No field has this name, so compiling fails and the field is NULL from then on. The second
  // formula differs only inside the quotes. Its own exception shows that it was taken as new and
  // not skipped as equal.
  EXPECT_THROW(field.SetMethodText("f('a')", true, true), xFBL_ParserError);
  EXPECT_EQ(field.GetString(10), nullptr);
  EXPECT_THROW(field.SetMethodText("F('A')", true, true), xFBL_ParserError);
  // The two new formulas count, although they failed; "NUMBER" doesn't.
  EXPECT_EQ(table.owner.dependentDrops, 2);

  // A formula that needs itself is NULL.
  field.SetMethodText("Twice", true, true);
  EXPECT_EQ(field.GetString(10), nullptr);
  EXPECT_FALSE(field.IsMethodDirty());
  EXPECT_EQ(Find(field, SQL_Condition::kIsNull), (Records{1, 2, 3}));

  table.Reopen();
  EXPECT_EQ(*table.Get(2).GetProperties().methodText, "Twice");
}

TEST_F(BaseFieldTest, ClonesShareTheValuesAndNotTheCurrentOne) {
  auto& field = table.Add<BF_LONG>("Number", kIndexed);
  AddValues(field, {"5", "7"});
  table.GoTo(1);
  std::unique_ptr<FBL_BaseField> clone(CloneField(field, nullptr));
  clone->Attach(&table, false);
  // Moves the clone alone to record 2; the original stays on record 1.
  clone->LoadRecord(2);
  EXPECT_EQ(*clone->GetString(9), "7");
  EXPECT_EQ(*field.GetString(9), "5");
  EXPECT_EQ(clone->GetCloneSource(), &field);
  EXPECT_EQ(Find(*clone, SQL_Condition::kEqual, "7"), (Records{2}));
  // The search through the clone left the index working with it. Once it is gone, the index must
  // do with the original field.
  clone = nullptr;  // the index asked it
  EXPECT_EQ(Find(field, SQL_Condition::kEqual, "7"), (Records{2}));
  // These codes stand for no field type, and the answer is a null pointer, not an exception.
  for (const int code : {0, 1, 11, 16, 18, 20, 29, 31, 255}) {
    EXPECT_EQ(CreateFieldByType("x", static_cast<u8>(code)), nullptr) << code;
  }
}

TEST_F(BaseFieldTest, ConvertsStoredValues) {
  auto& field = table.Add<BF_DOUBLE>("Number", kNullable | kUnique);
  for (const char* value : {"1.5", "-2", "3.25", "7"}) {
    field.SetFromText(value);
    table.AddRecord();
  }
  // Two NULLs in a unique field are allowed. They become records 5 and 6.
  for (int i = 0; i < 2; ++i) {
    table.SetBlank();
    table.AddRecord();
  }
  table.GoTo(2);
  table.DeleteRecord();
  table.GoTo(1);

  auto& number = table.Convert(1, std::make_unique<BF_LONG>("Number", 0));
  EXPECT_EQ(number.GetTypeCode(), kTypeLong);
  // The new field was made with no flags, so these come from the old one.
  EXPECT_EQ(number.GetFlags() & (kUnique | kNullable), kUnique | kNullable);
  // The current record stays 1, and its 1.5 has lost the fraction, as 3.25 in record 3 becomes 3.
  EXPECT_EQ(*number.GetString(9), "1");
  EXPECT_EQ(Find(number, SQL_Condition::kEqual, "3"), (Records{3}));
  EXPECT_EQ(Find(number, SQL_Condition::kIsNull), (Records{5, 6}));
  // Six places of 4 bytes: the deleted record 2 keeps its place, or the later records would shift.
  EXPECT_EQ(number.GetProperties().files.values->GetLength(), 6 * 4u);
  FBL_String report;
  EXPECT_TRUE(number.Diagnose(report, true)) << report.CString();

  table.Reopen();
  auto& again = table.Get<BF_LONG>(1);
  again.LoadRecord(4);
  EXPECT_EQ(*again.GetString(9), "7");
  EXPECT_EQ(Items(*again.FindNulls()), (Records{5, 6}));
}

TEST_F(BaseFieldTest, RefusesAConversionThatMakesUniqueValuesEqual) {
  auto& field = table.Add<BF_DOUBLE>("Number", kUnique);
  for (const char* value : {"1.5", "1.25"}) {
    field.SetFromText(value);
    table.AddRecord();
  }
  // 1.5 and 1.25 both become 1. After the refusal the old field must still have its values and a
  // working index.
  BF_LONG number("Number", 0);
  EXPECT_THROW(number.ConvertFrom(field, true), xFBL_FieldIsUnique);
  field.LoadRecord(2);
  EXPECT_EQ(*field.GetString(9), "1.25");
  EXPECT_EQ(Find(field, SQL_Condition::kEqual, "1.5"), (Records{1}));
}

// Everything that a table does, in any order, against a plain map; enciphered, plain and in the
// other byte order.
TEST_F(BaseFieldTest, StaysRightWhateverIsDone) {
  for (const int kind : {0, 1, 2}) {
    // Kind 2 sets a key; kinds 0 and 1 have none and differ only in the argument of the database.
    TestDataBase own(kind == 1 ? 1 : 2);
    TestTable records(own);
    if (kind == 2) records.owner.SetKey("secret");
    records.Add<BF_LONG>("Number", kIndexed | kNullable);
    std::map<RecID, i32> model;  // kNull for NULL
    // Values run from -100 to 99, so 1000 can't be one of them.
    constexpr i32 kNull = 1000;
    // The fixed seed makes a failing run repeatable.
    std::mt19937 random(kind);
    const auto set = [&](i32 value) {
      records.SetBlank();
      if (value != kNull) records.Get(1).SetValue(&value);
    };
    const auto find = [&](i32 low, i32 high) {
      Records found;
      for (const auto& [record, value] : model) {
        if (value != kNull && value >= low && value <= high) found.push_back(record);
      }
      return found;
    };
    for (int step = 0; step < 3000; ++step) {
      const i32 value = random() % 10 == 0 ? kNull : static_cast<i32>(random() % 200) - 100;
      // Takes the first record at or after a random number, which skips deleted ones. Since the
      // numbers start at 1, the highest is at least the size of the model, so end() comes up only
      // when the model is empty.
      const auto chosen = model.lower_bound(random() % (model.size() + 1));
      switch (random() % 8) {
        case 0:
        case 1:
        case 2:
          set(value);
          model[records.AddRecord()] = value;
          break;
        case 3:
        case 4:
          if (chosen == model.end()) break;
          // GoTo has to come before set, as it loads the stored value over the current one.
          records.GoTo(chosen->first);
          set(value);
          records.UpdateRecord();
          chosen->second = value;
          break;
        case 5:
          if (chosen == model.end()) break;
          records.GoTo(chosen->first);
          records.DeleteRecord();
          model.erase(chosen);
          break;
        case 6: {
          const i32 high = value + 20;
          // When value is kNull the range is 1000 to 1020, and both sides must be empty.
          ASSERT_EQ(Items(*records.Get(1).FindRange(&value, true, &high, true)), find(value, high));
          break;
        }
        default:
          // About one step in 400 reopens the table, some seven times in a run.
          if (random() % 50 == 0) records.Reopen();
          break;
      }
    }
    ASSERT_EQ(Items(*records.Get(1).FindNulls()).size(),
              static_cast<size_t>(std::count_if(model.begin(), model.end(), [](const auto& item) {
                return item.second == kNull;
              })));
    // Without bounds the search finds every value but no NULL, and -100 to 100 covers all of them
    // in the model.
    ASSERT_EQ(Items(*records.Get(1).FindRange(nullptr, true, nullptr, true)), find(-100, 100));
  }
}

TEST_F(BaseFieldTest, KeysProtectTheValues) {
  const auto makeKey = [](std::string_view text) {
    return MakeSharable<FBL_EncryptionKey>(text.data(), static_cast<u32>(text.size()));
  };
  auto& field = table.Add<BF_LONG>("Number", kIndexed);
  AddValues(field, {"5", "7"});
  // SetEncryption only hands over the key of files that are enciphered already. Enciphering plain
  // ones is the work of ChangeEncryption, with nullptr as the old or the new key for plain values.
  EXPECT_THROW(field.GetFiles().SetEncryption(makeKey("one")), xFBL_WrongEncryptionKey);
  field.GetFiles().ChangeEncryption(nullptr, makeKey("one"));
  EXPECT_TRUE(field.GetFiles().IsEncrypted());
  EXPECT_THROW(field.GetFiles().ChangeEncryption(makeKey("two"), nullptr), xFBL_WrongEncryptionKey);
  EXPECT_EQ(Find(field, SQL_Condition::kEqual, "7"), (Records{2}));

  table.Reopen();
  // That the files are enciphered is known without the key, but the key must be given again before
  // values are read.
  EXPECT_TRUE(table.Get(1).GetFiles().IsEncrypted());
  EXPECT_THROW(table.Get(1).GetFiles().SetEncryption(makeKey("two")), xFBL_WrongEncryptionKey);
  table.Get(1).GetFiles().SetEncryption(makeKey("one"));
  table.GoTo(2);
  EXPECT_EQ(*table.Get(1).GetString(9), "7");
  EXPECT_EQ(Find(table.Get(1), SQL_Condition::kEqual, "5"), (Records{1}));

  table.Get(1).GetFiles().ChangeEncryption(makeKey("one"), nullptr);
  table.Reopen();
  EXPECT_FALSE(table.Get(1).GetFiles().IsEncrypted());
  table.GoTo(1);
  EXPECT_EQ(*table.Get(1).GetString(9), "5");
}

TEST_F(BaseFieldTest, DiagnosisReportsAWrongLength) {
  auto& field = table.Add<BF_LONG>("Number", 0);
  FBL_String report;
  EXPECT_TRUE(field.Diagnose(report, true));
  AddValues(field, {"1", "2", "3", "4", "5"});
  EXPECT_TRUE(field.Diagnose(report, true));
  const char* const kRight = "-----> Field: \"Number' of type Long\nAll right.\n\n";
  // Diagnose appends to the report, so the two good runs stand one after the other.
  EXPECT_EQ(report, FBL_String(kRight).Append(kRight));

  // Five records of 4 bytes need 20; 16 bytes leave room for four.
  field.GetProperties().files.values->SetLength(16);
  report.Clear();
  // With false the result is the same but no text is written.
  EXPECT_FALSE(field.Diagnose(report, false));
  EXPECT_TRUE(report.IsEmpty());
  EXPECT_FALSE(field.Diagnose(report, true));
  EXPECT_EQ(report,
            "-----> Field: \"Number' of type Long\nProblems found!\n\n"
            "(!) Table has 5 physical records but field has 4\n\n\n");
  EXPECT_THROW(field.LoadRecord(5), xFBL_Exception);
}

TEST_F(BaseFieldTest, FilesMoveWithThePosition) {
  auto& first = table.Add<BF_LONG>("First", kIndexed | kNullable);
  auto& second = table.Add<BF_LONG>("Second", kIndexed | kNullable);
  AddValues(second, {"5", nullptr});
  // Makes a sort map, so that this file has to move too.
  second.GetIndex().GetSortHelper(true);
  // The index, the files and the stored items go while the field still belongs to the table.
  // RemoveField only takes it out, so it is deleted here.
  first.GetIndex().DropIndexFile();
  first.DeleteFiles();
  first.DeleteItems();
  table.RemoveField(&first);
  delete &first;
  // Field 2 is now at position 1, and Reopen looks for its files under that number.
  second.SetFileIds(1);
  table.Reopen();
  EXPECT_EQ(table.Get(1).GetName(), "Second");
  table.GoTo(1);
  EXPECT_EQ(*table.Get(1).GetString(9), "5");
  EXPECT_EQ(Items(*table.Get(1).FindNulls()), (Records{2}));
  EXPECT_EQ(Find(table.Get(1), SQL_Condition::kEqual, "5"), (Records{1}));
}

TEST_F(BaseFieldTest, StructureStreamsDescribeAField) {
  FBL_FileStream stream(*database.GetDescriptionFile(), {1, 99, 0});
  stream.Create();
  const FBL_OpenedFile opened(stream);
  BF_LONG number("Number", kNullable);
  BF_LONG formula("Formula", 0);
  formula.SetMethodText("Number", false, false);
  number.WriteStructure(stream);
  formula.WriteStructure(stream);
  // An entry written by hand, with a type code that CreateFieldByType doesn't know, so the third
  // read must fail.
  stream.WriteString("Unknown");
  stream.WriteU8(18);

  stream.SetPosition(0);
  // Each read goes on where the last one stopped. The plain field has a value file.
  EXPECT_EQ(ReadFieldStructure(stream)->GetFlags(), kNullable | kValueFile);
  const auto read = ReadFieldStructure(stream);
  EXPECT_EQ(read->GetName(), "Formula");
  EXPECT_EQ(*read->GetProperties().methodText, "Number");
  EXPECT_THROW(ReadFieldStructure(stream), xFBL_CantReadDomain);
}

}  // namespace
