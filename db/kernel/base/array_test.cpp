/*
 * Tests how FBL_Array grows, numbers its positions and deletes its items, and when FBL_Deleter
 * lets an object live, with Item counting its living instances in a variable of the test so that a
 * missed delete shows as a wrong count.
 */
#include "db/kernel/base/array.h"

#include <gtest/gtest.h>

namespace {

// Counts the living ones, and leaves its list when it goes, as embedded files and cursors do.
class Item {
 public:
  explicit Item(i32& living, FBL_Array<Item*>* list = nullptr) : mLiving(living), mList(list) {
    ++mLiving;
  }
  ~Item() {
    --mLiving;
    // True keeps a list that owns its items from deleting this one a second time. During
    // DeleteItems the slot is already null, so IndexOf gives 0 and Remove does nothing.
    if (mList) mList->Remove(mList->IndexOf(this), true);
  }

 private:
  i32& mLiving;
  FBL_Array<Item*>* mList;
};

TEST(ArrayTest, GrowsByDoublingFromTen) {
  int items[21] = {};
  FBL_Array<int*> array;
  array.Append(&items[0]);
  EXPECT_EQ(array.Capacity(), 10u);
  for (int i = 1; i < 21; ++i) array.Append(&items[i]);
  EXPECT_EQ(array.Capacity(), 40u);
  EXPECT_EQ(array.GetItem(0), nullptr);
  EXPECT_EQ(array.GetItem(21), &items[20]);
  EXPECT_EQ(array.GetItem(22), nullptr);
  EXPECT_EQ(array.IndexOf(&items[4]), 5u);
  array.InsertAt(0, &items[20]);
  EXPECT_EQ(array.IndexOf(&items[4]), 6u);
  // The first three stay, now items[20], items[0] and items[1], so items[4] is gone.
  array.SetCapacity(3);
  EXPECT_EQ(array.Count(), 3u);
  EXPECT_EQ(array.IndexOf(&items[4]), 0u);
  array.SetCapacity(0);
  array.Append(&items[1]);
  EXPECT_EQ(array.Capacity(), 10u);
}

TEST(ArrayTest, DeletesWhatItOwns) {
  i32 living = 0;
  {
    FBL_Array<Item*> array(2, true);
    for (int i = 0; i < 6; ++i) array.Append(new Item(living));
    array.Remove(1);
    EXPECT_EQ(living, 5);
    Item* kept = array.GetItem(1);
    array.Remove(1, true);
    array.Remove(99);
    EXPECT_EQ(living, 5);
    delete kept;
    // Four items are left in the array, and the last one no longer fits.
    array.SetCapacity(3);
    EXPECT_EQ(living, 3);
  }
  EXPECT_EQ(living, 0);
}

TEST(ArrayTest, SurvivesItemsThatLeaveIt) {
  i32 living = 0;
  FBL_Array<Item*> array(10, false);
  // Only 70 items get the list. Each searches all 70,000 slots as it goes, so giving it to every
  // item would cost billions of comparisons.
  for (int i = 0; i < 70'000; ++i) array.Append(new Item(living, i % 1000 ? nullptr : &array));
  array.DeleteItems();
  EXPECT_EQ(living, 0);
  EXPECT_TRUE(array.IsEmpty());
}

TEST(DeleterTest, DeletesUnlessTheObjectWasHandedOn) {
  i32 living = 0;
  Item* item = new Item(living);
  { FBL_Deleter<Item> deleter(item); }
  EXPECT_EQ(living, 0);
  EXPECT_EQ(item, nullptr);

  item = new Item(living);
  Item* const handedOn = item;
  {
    FBL_Deleter<Item> deleter(item);
    // The deleter holds a reference to the variable, so at the end of the scope it finds null.
    item = nullptr;
  }
  item = handedOn;
  {
    FBL_Deleter<Item> deleter(item);
    deleter.Release();
  }
  EXPECT_EQ(living, 1);
  delete item;
}

}  // namespace
