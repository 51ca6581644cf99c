/*
 * Checks bit sets and array sets of record numbers against plain standard containers. The random
 * test makes the same changes to a bit set and to a std::set that serves as the model, and
 * ExpectSame compares the two after each stage. Numbers outside the universe go to the bit set but
 * not to the model, so they must have no effect. The smaller tests fix the byte layout, the
 * iterator's positions, and how array sets treat order and duplicates.
 */
#include "db/kernel/storage/record_set.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace {

std::vector<RecID> Members(const FBL_Set& set) {
  std::vector<RecID> members;
  const auto iterator = set.CreateIterator();
  // An item of 0 ends the walk, so 0 can't be a record number.
  for (RecID r = iterator->FirstItem(); r != 0; r = iterator->NextItem()) members.push_back(r);
  return members;
}

std::vector<RecID> Members(const std::set<RecID>& set) {
  return {set.begin(), set.end()};
}

// Every way of asking must agree with the model.
void ExpectSame(const FBL_BitSet& set, const std::set<RecID>& model) {
  ASSERT_EQ(Members(set), Members(model));
  EXPECT_EQ(set.Count(), model.size());
  EXPECT_EQ(set.IsEmpty(), model.empty());

  const auto iterator = set.CreateIterator();
  std::vector<RecID> backwards;
  for (RecID r = iterator->LastItem(); r != 0; r = iterator->PrevItem()) backwards.push_back(r);
  EXPECT_EQ(backwards, std::vector<RecID>(model.rbegin(), model.rend()));

  u32 n = 0;
  // FindNth counts from 1: in {3, 5} the first is 3, and asking for a third gives 0.
  for (const RecID record : model) EXPECT_EQ(set.FindNth(++n), record);
  EXPECT_EQ(set.FindNth(n + 1), 0u);
  // Goes from 0 to one past the universe, as both numbers just outside must be reported absent.
  for (RecID r = 0; r <= set.BitCount() + 1; ++r) EXPECT_EQ(set.Include(r), model.count(r) != 0);
}

std::set<RecID> UpTo(const std::set<RecID>& set, u32 universe) {
  return {set.begin(), set.upper_bound(universe)};
}

TEST(BitSetTest, AgreesWithASetOfNumbers) {
  std::mt19937 random(7);
  for (const u32 universe : {0u, 1u, 8u, 31u, 32u, 33u, 64u, 100u, 257u, 2000u}) {
    const u32 otherUniverse = 64;
    for (int round = 0; round < 8; ++round) {
      FBL_BitSet set(universe);
      FBL_BitSet other(otherUniverse);
      std::set<RecID> model, otherModel;
      // Round 0 leaves the set empty; with a universe of 100, round 7 makes 175 changes.
      for (u32 i = 0; i < universe * round / 4; ++i) {
        const RecID record = random() % (universe + 3);
        if (random() % 4 != 0) {
          set.Add(record);
          if (record >= 1 && record <= universe) model.insert(record);
        } else {
          set.Remove(record);
          model.erase(record);
        }
      }
      const RecID from = random() % (universe + 2);
      const RecID to = random() % (universe + 40);
      if (round % 2 != 0) {
        // `from` may lie above `to`, which must change nothing, and `to` may lie up to 39 past the
        // universe, where the range has to be cut.
        set.SetRange(from, to);
        for (RecID r = std::max(from, 1u); r <= std::min(to, universe); ++r) model.insert(r);
      }
      for (u32 i = 0; i < 20; ++i) {
        const RecID record = random() % otherUniverse + 1;
        other.Add(record);
        otherModel.insert(record);
      }
      ExpectSame(set, model);

      std::set<RecID> both, either = model;
      for (const RecID r : otherModel) {
        if (model.count(r) != 0) both.insert(r);
        either.insert(r);
      }
      const auto united = set.Union(other);
      EXPECT_EQ(united->BitCount(), std::max(universe, otherUniverse));
      ExpectSame(*united, either);
      const auto common = set.Intersection(other);
      EXPECT_EQ(common->BitCount(), std::min(universe, otherUniverse));
      ExpectSame(*common, both);

      FBL_BitSet changed = set;
      changed.OrWith(other);
      // OrWith keeps its own universe, unlike Union: in a universe of 8, the other set's record 40
      // is dropped.
      ExpectSame(changed, UpTo(either, universe));
      changed = set;
      changed.AndWith(other);
      ExpectSame(changed, both);
      changed = set;
      changed.Invert();
      std::set<RecID> inverse;
      for (RecID r = 1; r <= universe; ++r) {
        if (model.count(r) == 0) inverse.insert(r);
      }
      ExpectSame(changed, inverse);

      // What a smaller universe cut off doesn't come back with a larger one.
      set.SetBitCount(universe / 2);
      // A universe of 33 shrinks to 16 and then grows to 103; records 17 to 33 must stay away.
      set.SetBitCount(universe + 70);
      ExpectSame(set, UpTo(model, universe / 2));
    }
  }
}

TEST(BitSetTest, PlacesRecordsAsInFiles) {
  // Record r is bit (r - 1) % 8 of byte (r - 1) / 8, counted from the lowest: 8 ends byte 0 and 9
  // begins byte 1. Sixteen records still take four bytes.
  FBL_BitSet set(16);
  set.Add(8);
  set.Add(9);
  EXPECT_EQ(set.Bytes().size(), 4u);
  EXPECT_EQ(set.Bytes()[0], 0x80);
  EXPECT_EQ(set.Bytes()[1], 0x01);
}

TEST(BitSetTest, IteratorGoesOnFromTheNthRecord) {
  FBL_BitSet set(30);
  for (const RecID record : {3, 5, 6, 20}) set.Add(record);
  const auto iterator = set.CreateIterator();
  EXPECT_TRUE(iterator->GoToNth(3));
  EXPECT_EQ(iterator->Current(), 6u);
  EXPECT_EQ(iterator->NextItem(), 20u);
  EXPECT_FALSE(iterator->GoToNth(5));
}

TEST(ArraySetTest, KeepsItsOrderUntilSorted) {
  const RecID items[] = {9, 4, 7, 4};
  FBL_ArraySet set;
  EXPECT_EQ(set.CreateIterator()->FirstItem(), 0u);
  set.AppendItems(items, 4);
  set.AppendItemsReversed(items + 2, 2);
  EXPECT_EQ(Members(set), (std::vector<RecID>{9, 4, 7, 4, 7, 4}));
  EXPECT_TRUE(set.Include(7));

  const auto iterator = set.CreateIterator();
  EXPECT_TRUE(iterator->GoToNth(3));
  EXPECT_EQ(iterator->PrevItem(), 4u);
  EXPECT_TRUE(iterator->Last());
  EXPECT_FALSE(iterator->Next());
  // A failed Next stays on the last item, while a failed GoToNth leaves no current item, which
  // reads as 0.
  EXPECT_EQ(iterator->Current(), 4u);
  EXPECT_FALSE(iterator->GoToNth(7));
  EXPECT_EQ(iterator->Current(), 0u);
  EXPECT_FALSE(iterator->GoToNth(0));

  // One 7 and one 4 go, which leaves 9, 4, 7, 4 to sort.
  set.RemoveItems(2, 2);
  set.Sort();
  EXPECT_EQ(Members(set), (std::vector<RecID>{4, 4, 7, 9}));
  EXPECT_TRUE(set.Include(7));
  EXPECT_FALSE(set.Include(5));
  set.RemoveItems(4, 100);
  set.Truncate(2);
  EXPECT_EQ(Members(set), (std::vector<RecID>{4, 4}));

  const FBL_BitSet bits(8, set);
  // The two 4s share one bit.
  EXPECT_EQ(Members(bits), std::vector<RecID>{4});
  EXPECT_TRUE(FBL_ArraySet(bits).IsSorted());
}

TEST(ArraySetTest, UnionHoldsCommonRecordsOnce) {
  const RecID some[] = {5, 1, 3};
  const RecID others[] = {4, 3};
  FBL_ArraySet a, b;
  a.AppendItems(some, 3);
  b.AppendItems(others, 2);
  // Neither input is sorted, yet the union comes out in ascending order.
  EXPECT_EQ(Members(*a.Union(b)), (std::vector<RecID>{1, 3, 4, 5}));
}

}  // namespace
