/*
 * Tests sets of rows whose columns are record numbers: the sets in memory, with their sorting and
 * removal of rows, and the set on disk. ObjectTest supplies the database, and each test builds
 * small tables in it. Sorted() orders the records of a table by one field and leaves what Sort
 * returned in the member shared, so a test looks at shared right after the call. Larger cases are
 * checked against a plain model, a stable sort or a vector that gets the same changes.
 */
#include "db/sql/query/join_set.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "db/kernel/field/string_field.h"
#include "db/kernel/object/object_test_support.h"
#include "db/sql/query/field_order.h"

namespace {

class JoinSetTest : public ObjectTest {
 protected:
  // Records of the table in the order of a field, NULLs first.
  std::vector<RecID> Sorted(Object& object, const char* field, bool isAscending = true) {
    // All records go into a set of one column, so column 0 of the sort key is the table itself.
    // Records of equal value come out in the order they have here.
    const auto all = Records(object.GetAllRecords().get());
    OBL_JoinSet_Ram rows(1, all);
    shared = rows.Sort({{0, object.FindField(field), &object, isAscending}});
    return Records(rows.GetArraySet(0).get());
  }

  // What the last Sorted() got from Sort: for each row, the number of leading keys that are equal
  // to those of the row before it, and 0 for the first row. With one key an entry is 0 or 1.
  std::vector<u16> shared;
};

TEST_F(JoinSetTest, EveryKindOfFieldHasAnOrder) {
  struct Case {
    u8 type;
    std::vector<const char*> values;  // ascending; the first one is NULL where that exists
  };
  // The two long texts differ in their last character only, at place 401, so an order made from
  // their beginnings alone can't tell them apart.
  const std::string longText(400, 'a');
  const std::string longer = longText + "b";
  for (const Case& c : {
           Case{kTypeLong, {"", "-70000", "-3", "0", "5", "70000"}},
           Case{kTypeByte, {"", "0", "5", "200"}},
           Case{kTypeMedium, {"", "-3", "0", "70000"}},
           Case{kTypeUShort, {"", "5", "40000"}},
           Case{kTypeLLong, {"", "-5000000000", "-1", "7", "5000000000"}},
           Case{kTypeULLong, {"", "7", "18446744073709551615"}},
           Case{kTypeDouble, {"", "-2.5", "-0.5", "0", "0.25", "1e300"}},
           Case{kTypeFloat, {"", "-2.5", "0.25"}},
           Case{kTypeDate, {"", "1/2/1999", "12/1/1999", "1/1/2000"}},
           Case{kTypeString, {"", "B", "a", "ab", "b"}},
           Case{kTypeVarChar, {"", "a", longText.c_str(), longer.c_str(), "b"}},
           Case{kTypeText, {"", "a", longText.c_str(), longer.c_str(), "b"}},
           Case{kTypeFixedBinary, {"", "00", "00 01", "80", "FF"}},
           Case{kTypeBLOB, {"", "00", "00 01", "80", "FF"}},
       }) {
    // Gives the table of each case a name of its own: T1, T2 and so on.
    static u32 number = 0;
    Object& object = Create(("T" + std::to_string(++number)).c_str(), {c.type});
    object.FindField("A")->SetFlag(kNullable, true);
    std::vector<RecID> expected;
    // The values are added from the last to the first, so record numbers run against the order of
    // values. For the four values of kTypeByte, "200" becomes record 1 and NULL record 4, and the
    // expected order is 4, 3, 2, 1. A sort that left the records as they were would fail.
    for (size_t i = 0; i < c.values.size(); ++i) {
      expected.insert(expected.begin(), Add(object, {c.values[c.values.size() - 1 - i]}));
    }
    EXPECT_EQ(Sorted(object, "A"), expected) << int{c.type};
    // A vector made from a count holds zeros: no two values of a case are equal, so no row shares
    // its key with the one before.
    EXPECT_EQ(shared, std::vector<u16>(expected.size())) << int{c.type};
    std::reverse(expected.begin(), expected.end());
    EXPECT_EQ(Sorted(object, "A", false), expected) << int{c.type};
  }
}

// An index has their beginnings, or their words, only.
TEST_F(JoinSetTest, LongTextsAreComparedAsAWhole) {
  Object& object = Create("T", {kTypeText});
  object.FindField("A")->SetFlag(kIndexByWords, true);
  const std::string start(300, 'x');
  // Records 1 to 4 end in c, a, b, a. The sort gives 2, 4, 3, 1: equal texts keep the order of
  // their record numbers, and only record 4 shares its key with its neighbour.
  for (const char* const end : {" c", " a", " b", " a"}) Add(object, {(start + end).c_str()});
  EXPECT_EQ(Sorted(object, "A"), (std::vector<RecID>{2, 4, 3, 1}));
  EXPECT_EQ(shared, (std::vector<u16>{0, 1, 0, 0}));
}

TEST_F(JoinSetTest, RanksMoreTextThanMayBeInMemory) {
  const std::string middle(300, 'x');
  for (const bool byWords : {false, true}) {
    Object& object = Create(byWords ? "Words" : "Texts", {kTypeText});
    object.FindField("A")->SetFlag(byWords ? kIndexByWords : kIndexed, true);
    // Each pair is the first and the last character around 300 times x. Five texts of 302
    // characters make 1510, more than the 1000 that RankRecords is given.
    for (const char* const ends : {"bb", "ab", "", "ba", "aa", "ba"}) {
      Add(object, {*ends ? (ends[0] + middle + ends[1]).c_str() : ""});
    }
    const std::vector<RecID> records{1, 2, 3, 4, 5, 6};
    // Ranks are dense and equal texts share one: the empty value has 0, "a...a" 1, "a...b" 2, both
    // "b...a" 3 and "b...b" 4.
    EXPECT_EQ(RankRecords(object, *object.FindField("A"), records, 1000),
              (std::vector<u32>{4, 2, 0, 3, 1, 3}));
  }
}

TEST_F(JoinSetTest, SortsByInheritedFieldsAndRecordNumbers) {
  Object& parent = Create("Parent", {kTypeLong});
  Object& child = Create("Child", {kTypeLong}, &parent);
  // The parent's own record comes first, so that the numbers differ: record 1 of the child is
  // record 2 of the parent. A sort that mixed them up would read the wrong values.
  Add(parent, {"0"});
  for (const char* const value : {"30", "10", "20"}) Add(child, {value, "1"});
  EXPECT_EQ(Sorted(child, "A"), (std::vector<RecID>{2, 3, 1}));
  EXPECT_EQ(Sorted(child, "RecID", false), (std::vector<RecID>{3, 2, 1}));
}

TEST_F(JoinSetTest, SortsLikeAComparisonOfAllKeys) {
  // A fixed seed gives the same data on each run, so a failure can be repeated.
  std::mt19937 random(3);
  Object& object = Create("T", {kTypeLong, kTypeString, kTypeByte});
  object.FindField("A")->SetFlag(kNullable, true);
  // Entry 0 is for record number 0, which stands for no record in a row. It has -1 in all fields,
  // the same as NULL in field A, and so sorts before the real values.
  std::vector<std::vector<int>> values(1);  // by record; those of none
  values[0] = {-1, -1, -1};
  for (u32 i = 0; i < 60; ++i) {
    // From -1 to 2, where -1 is added as an empty text, that is NULL. So few different values give
    // many equal keys.
    const int a = static_cast<int>(random() % 4) - 1;
    const int b = static_cast<int>(random() % 3);
    const int c = static_cast<int>(random() % 5);
    values.push_back({a, b, c});
    Add(object, {a < 0 ? "" : std::to_string(a).c_str(), std::to_string(b).c_str(),
                 std::to_string(c).c_str()});
  }
  for (u32 run = 0; run < 40; ++run) {
    // Runs 0 to 4 have 0 to 4 rows, for the edge cases. Later ones go from 800 rows in run 5 down
    // to 102 in run 39.
    const u32 count = run < 5 ? run : 4000 / run;
    std::vector<std::array<RecID, 3>> expected;
    OBL_JoinSet_Ram rows(3);
    for (u32 i = 0; i < count; ++i) {
      // The first two columns may be 0, for no record. The third numbers the rows and is no sort
      // key, so it shows whether rows with equal keys have kept their order.
      const RecID tuple[] = {static_cast<RecID>(random() % 61), static_cast<RecID>(random() % 61),
                             i + 1};
      rows.AddTuple(tuple);
      expected.push_back({tuple[0], tuple[1], tuple[2]});
    }
    std::vector<SQL_SortKey> keys;
    // The limit is drawn anew on each pass and is at most 4, so there are 0 to 4 keys. The same
    // field may come twice.
    for (u32 i = 0; i < random() % 5; ++i) {
      const u16 field = static_cast<u16>(random() % 3 + 1);
      keys.push_back(
          {static_cast<u32>(random() % 2), object.GetField(field), &object, random() % 2 == 0});
    }
    const auto valueOf = [&](const std::array<RecID, 3>& row, const SQL_SortKey& key) {
      return values[row[key.column]][object.FieldIndex(key.field) - 1];
    };
    const auto countShared = [&](const auto& a, const auto& b) {
      u16 equal = 0;
      while (equal < keys.size() && valueOf(a, keys[equal]) == valueOf(b, keys[equal])) ++equal;
      return equal;
    };
    std::stable_sort(expected.begin(), expected.end(), [&](const auto& a, const auto& b) {
      const u16 equal = countShared(a, b);
      // Rows equal in all keys compare as not less, which keeps them in place and stops the access
      // behind the last key. Otherwise the first different key decides; for a descending one the
      // result of < is turned round.
      return equal < keys.size() &&
             (valueOf(a, keys[equal]) < valueOf(b, keys[equal])) == keys[equal].isAscending;
    });
    const std::vector<u16> found = rows.Sort(keys);
    ASSERT_EQ(found.size(), count);
    for (u32 i = 0; i < count; ++i) {
      ASSERT_TRUE(std::ranges::equal(rows.ReadTuple(i + 1), expected[i])) << run << " " << i;
      // The counts are checked against neighbours in the expected order, so they must belong to
      // the sorted rows and not to the rows as added.
      ASSERT_EQ(found[i], i == 0 ? 0 : countShared(expected[i - 1], expected[i])) << run;
    }
  }
}

TEST_F(JoinSetTest, KeepsAndRemovesRows) {
  // Four rows of two columns: (1, 7), (0, 8), (1, 9), (3, 7). The 0 of the second row is left out
  // of the records of column 0; with true as second argument the repeated 1 comes once.
  OBL_JoinSet_Ram rows(2, {1, 7, 0, 8, 1, 9, 3, 7});
  EXPECT_EQ(Records(rows.GetArraySet(0).get()), (std::vector<RecID>{1, 1, 3}));
  EXPECT_EQ(Records(rows.GetArraySet(0, true).get()), (std::vector<RecID>{1, 3}));
  rows.RemoveTuple(2);
  EXPECT_EQ(Records(rows.GetArraySet(1).get()), (std::vector<RecID>{7, 9, 7}));
  // The bits are row numbers, counted from 1 after the removal. Bit 3 keeps the row (3, 7).
  FBL_BitSet last(3);
  last.Add(3);
  rows.KeepTuples(last);
  EXPECT_EQ(rows.Count(), 1u);
  EXPECT_EQ(rows.ReadTuple(1)[0], 3u);
  EXPECT_EQ(CodeOf([&] { rows.ReadTuple(2); }), kErrorAssertionFailed);
}

TEST_F(JoinSetTest, RemovesRowsInAnyOrder) {
  OBL_JoinSet_Ram rows(2);
  std::vector<RecID> expected;
  for (u32 step = 0; step < 400; ++step) {
    // Jumps about between 0 and the number of rows. The end itself is no row to remove, so that
    // case adds one, as does an empty set.
    const u32 place = step * 7919 % (static_cast<u32>(expected.size()) + 1);
    if (step % 5 < 3 || place == expected.size()) {
      const RecID tuple[] = {step + 1, step + 2};
      rows.AddTuple(tuple);
      expected.push_back(step + 1);
    } else {
      rows.RemoveTuple(place + 1);
      expected.erase(expected.begin() + place);
    }
    ASSERT_EQ(Records(rows.GetArraySet(0).get()), expected);
  }
  // Keeping all rows must change nothing, even after many removals.
  FBL_BitSet all(rows.Count());
  all.SetRange(1, rows.Count());
  rows.KeepTuples(all);
  EXPECT_EQ(Records(rows.GetArraySet(0).get()), expected);
}

TEST_F(JoinSetTest, FileHoldsAnyNumberOfRows) {
  for (const u32 count : {0u, 5u, 100'000u}) {
    OBL_JoinSet_Disk rows(*database, 3);
    for (RecID i = 0; i < count; ++i) {
      const RecID tuple[] = {i, i * 3, ~i};
      rows.AddTuple(tuple);
    }
    EXPECT_EQ(rows.Count(), count);
    // The second pass shows that Rewind leads back to the first row and that reading doesn't use
    // up the rows.
    for (u32 pass = 0; pass < 2; ++pass) {
      rows.Rewind();
      RecID i = 0;
      // ReadTuple gives null behind the last row, which ends the loop; i is then the number of
      // rows read.
      for (; const RecID* const tuple = rows.ReadTuple(); ++i) {
        ASSERT_TRUE(tuple[0] == i && tuple[1] == i * 3 && tuple[2] == ~i) << i;
      }
      EXPECT_EQ(i, count);
    }
  }
}

}  // namespace
