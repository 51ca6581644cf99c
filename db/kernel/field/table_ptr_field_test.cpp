/*
 * Checks that a unique pointer field accepts 0 in more than one record, finds those records with
 * and without Unique, and copes with an index that still has a key for 0. The tests share a unique
 * field without a target, and Add stores one record for each number, so records are numbered from
 * 1 in the order of the list.
 */
#include "db/kernel/field/table_ptr_field.h"

#include "db/kernel/field/field_test_support.h"

namespace {

class TablePtrFieldTest : public FieldTest {
 protected:
  void Add(std::initializer_list<u32> values) {
    for (const u32 value : values) {
      field.SetValue(&value);
      table.AddRecord();
    }
  }

  BF_TablePTR& field = table.Add<BF_TablePTR>("TablePtr", nullptr, kUnique);
};

TEST_F(TablePtrFieldTest, FollowsATable) {
  TestTable target(database, 2);
  target.AddRecord();
  target.AddRecord();
  field.SetTargetTable(&target);
  field.SetValueFromTable(target);
  EXPECT_EQ(Load<u32>(field.GetValuePointer()), 2u);
  EXPECT_TRUE(field.HasChanged());

  BF_TablePTR other("Other", nullptr, 0);
  other.CopyKindProperties(field);
  EXPECT_EQ(other.GetTargetTable(), &target);

  field.SetFlag(kNullable, true);
  field.ClearFlag(kIndexed, true);
  EXPECT_EQ(field.GetFlags() & (kNullable | kIndexed), kIndexed);
}

// Without Unique, a pointer to nowhere is a value like others. What was unique then stays findable.
TEST_F(TablePtrFieldTest, PointersToNowhereAreNeverTaken) {
  Add({0, 7, 0, 5});
  EXPECT_THROW(Add({7}), xFBL_FieldIsUnique);
  const u32 zero = 0;
  // The first round finds the zeros by their values, the second, after Unique is cleared, by their
  // keys.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(field.FindValue(&zero)->Count(), 2u);
    EXPECT_EQ(field.FindRange(nullptr, false, nullptr, false)->Count(), 4u);
    EXPECT_EQ(field.FindRange(&zero, false, nullptr, false)->Count(), 2u);
    field.ClearFlag(kUnique, true);
  }
  field.SetFlag(kUnique, true);
  EXPECT_EQ(field.FindValue(&zero)->Count(), 2u);
}

TEST_F(TablePtrFieldTest, ForgetsKeysOfOlderIndexes) {
  Add({0, 7, 0});
  const u32 zero = 0;
  FBL_SecondaryIndex& index = *field.GetIndex().GetFile();
  // Record 3 gets the key for 0 that an older index would have.
  index.RemoveRecord(3, FBL_SecondaryIndex::Keys());
  index.InsertRecord(3, &zero);
  // Record 3 counts once, though both its key and its value tell of 0.
  EXPECT_EQ(field.FindRangeSorted(&zero, true, nullptr, false)->Count(), 3u);

  table.GoTo(3);
  const u32 nine = 9;
  field.SetValue(&nine);
  table.UpdateRecord();
  EXPECT_FALSE(index.ContainsValue(&zero));
  // Record 1 has no key but still counts.
  EXPECT_EQ(index.GetKeyCount(), 3u);
  EXPECT_TRUE(field.FindValue(&nine)->Include(3));
}

}  // namespace
