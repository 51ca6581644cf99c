/*
 * Checks the ordering against a stable sort of the same records by the same three columns, and
 * then the handling of too few pairs and of missing maps. The sort maps need a database, so the
 * fixture sets up the caches and a temporary database before each test and takes them down
 * afterwards.
 */
#include "db/kernel/storage/map_set.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "db/kernel/storage/cache.h"
#include "db/kernel/storage/database.h"
#include "db/kernel/storage/sort_map.h"

namespace {

class PlainDatabase : public FBL_DataBase {
 protected:
  void LoadItems() override {}
  void SaveItems() override {}
  void OpenSystemTables(bool) override {}
};

// Records 1 to count; each column gives every record its place in the order of one field.
class MapSetTest : public testing::Test {
 protected:
  MapSetTest() {
    InitCaches(1);
    mDatabase = std::make_unique<PlainDatabase>();
    mDatabase->Create(mPath.c_str(), 1024, 1, 0);
  }
  ~MapSetTest() override {
    // Undoes the constructor in reverse: a file drops its cached blocks when it is destroyed, so
    // the caches must outlive the database.
    mDatabase->Close();
    mDatabase = nullptr;
    FreeCaches();
    platform::DeleteFile(mPath + ".ydb");
    platform::DeleteFile(mPath);
  }

  std::unique_ptr<FBL_SM> MakeMap(const std::vector<u32>& places, u16 field) {
    auto map =
        std::make_unique<FBL_SM>(*mDatabase, static_cast<u32>(places.size()), 1, field, false);
    map->Create();
    map->Open();
    for (u32 i = 0; i < places.size(); ++i) map->SetEntry(i, places[i]);
    return map;
  }

  std::string mPath = platform::MakeTemporaryFile("kesk-map-set-");
  std::unique_ptr<PlainDatabase> mDatabase;
};

TEST_F(MapSetTest, OrdersByOneFieldAfterAnother) {
  constexpr u32 kCount = 300;
  std::mt19937 random(4);
  std::vector<u32> columns[3];
  for (auto& column : columns) {
    // One more than the records, as a record's number is its index and 0 is no record.
    column.resize(kCount + 1);
    // Six values in three columns make 216 combinations for 299 records, so some records tie to
    // the end and HasDuplicates must stay true.
    for (u32& place : column) place = random() % 6 + 1;
  }
  for (const bool ascending : {true, false}) {
    FBL_BitSet records(kCount);
    records.SetRange(1, kCount);
    records.Remove(17);
    FBL_MapSet set(records.Count());
    EXPECT_TRUE(set.HasDuplicates());
    set.SetValuesFromBitSet(records);
    set.SetKeysFromSortMap(MakeMap(columns[0], 1).get());
    set.SortByKey(ascending);
    set.CheckDuplicateKeys();
    EXPECT_TRUE(set.HasDuplicates());
    set.RefineByField(MakeMap(columns[1], 2).get(), !ascending);
    set.RefineByField(MakeMap(columns[2], 3).get(), ascending);
    EXPECT_TRUE(set.HasDuplicates());

    std::vector<RecID> expected;
    for (RecID r = records.NextItem(0); r != 0; r = records.NextItem(r)) expected.push_back(r);
    const auto compare = [&](RecID a, RecID b) {
      for (int i = 0; i < 3; ++i) {
        if (columns[i][a] != columns[i][b]) {
          return (columns[i][a] < columns[i][b]) == (i == 1 ? !ascending : ascending);
        }
      }
      return false;
    };
    // The records start in ascending order, so a stable sort leaves ties by record, as ToArraySet
    // does.
    std::stable_sort(expected.begin(), expected.end(), compare);
    const auto firsts = set.FirstOfEachKey();
    const auto result = set.ToArraySet();
    ASSERT_TRUE(std::equal(expected.begin(), expected.end(), result->Items().begin(),
                           result->Items().end()));
    for (u32 i = 1; i < expected.size(); ++i) {
      // For neighbours in the sorted list, compare is true just when they differ in some column,
      // which is where a new run begins; record i of the list has place i + 1.
      EXPECT_EQ(firsts->Include(i + 1), compare(expected[i - 1], expected[i]));
    }
  }
}

TEST_F(MapSetTest, FillsOnlyThePairsItHas) {
  FBL_BitSet records(9);
  records.SetRange(3, 9);
  FBL_MapSet set(2);
  set.SetValuesFromBitSet(records);
  EXPECT_EQ(set.Pairs()[1].value, 4u);
  set.SetKeysFromSortMap(nullptr);
  set.RefineByField(nullptr, true);
  EXPECT_TRUE(set.HasDuplicates());
  // Records 3 and 4 get the keys 2 and 1 from this map, so the one run splits and 4 comes first.
  set.RefineByField(MakeMap({0, 0, 0, 2, 1}, 1).get(), true);
  EXPECT_FALSE(set.HasDuplicates());
  EXPECT_EQ(set.FirstOfEachKey()->Count(), 2u);
  EXPECT_EQ(set.ToArraySet()->Items()[0], 4u);
}

}  // namespace
