// The kernel's list of objects, and the owner of one object for a scope.
#pragma once

#include <algorithm>
#include <type_traits>
#include <utility>
#include <vector>

#include "db/kernel/base/integers.h"

// FBL_Array<T*>: a growable array of pointers, which deletes its items when it owns them. Positions
// count from 1, with 0 for absent. Iterating (for (T* item : array)) is valid until the array
// changes.
template <class Pointer>
class FBL_Array {
  static_assert(std::is_pointer_v<Pointer>);

 public:
  explicit FBL_Array(u32 capacity = 0, bool owns = false) : mOwns(owns) {
    mItems.reserve(capacity);
  }
  FBL_Array(const FBL_Array&) = delete;
  FBL_Array& operator=(const FBL_Array&) = delete;
  ~FBL_Array() {
    if (mOwns) DeleteItems();
  }

  u32 Count() const { return static_cast<u32>(mItems.size()); }
  bool IsEmpty() const { return mItems.empty(); }
  u32 Capacity() const { return static_cast<u32>(mItems.capacity()); }

  // Null outside 1..Count().
  Pointer GetItem(u32 position) const {
    return position - 1 < Count() ? mItems[position - 1] : nullptr;
  }

  u32 IndexOf(std::type_identity_t<const std::remove_pointer_t<Pointer>*> item) const {
    const auto found = std::find(mItems.begin(), mItems.end(), item);
    return found == mItems.end() ? 0 : static_cast<u32>(found - mItems.begin()) + 1;
  }

  void Append(Pointer item) {
    MakeRoom();
    mItems.push_back(item);
  }

  // Before the item with this 0-based index; past the end means at the end.
  void InsertAt(u32 index, Pointer item) {
    MakeRoom();
    mItems.insert(mItems.begin() + std::min(index, Count()), item);
  }

  // Does nothing outside 1..Count(). An owned item is deleted unless it is to be left alive.
  void Remove(u32 position, bool leaveAlive = false) {
    if (position - 1 >= Count()) return;
    const Pointer item = mItems[position - 1];
    mItems.erase(mItems.begin() + (position - 1));
    if (mOwns && !leaveAlive) delete item;
  }

  // Keeps the first items that fit; owned items that don't are deleted.
  void SetCapacity(u32 capacity) {
    std::vector<Pointer> surplus;
    if (capacity < Count()) {
      surplus.assign(mItems.begin() + capacity, mItems.end());
      mItems.resize(capacity);
    }
    std::vector<Pointer> items;
    items.reserve(capacity);
    items.assign(mItems.begin(), mItems.end());
    mItems.swap(items);
    if (mOwns) {
      for (const Pointer item : surplus) delete item;
    }
  }

  // Deletes every item, owned or not. An item's destructor may remove itself or others from this
  // array meanwhile: it finds those only that still live.
  void DeleteItems() {
    while (!mItems.empty()) {
      for (u32 i = 0; i < Count(); ++i) delete std::exchange(mItems[i], nullptr);
      std::erase(mItems, nullptr);
    }
  }

  auto begin() const { return mItems.begin(); }
  auto end() const { return mItems.end(); }

 private:
  void MakeRoom() {
    if (mItems.size() == mItems.capacity()) mItems.reserve(mItems.empty() ? 10 : 2 * Count());
  }

  std::vector<Pointer> mItems;
  bool mOwns;
};

// Deletes the object that a pointer variable designates when the scope ends, and sets the variable
// to null. Setting the variable to null before, or Release, hands the object on. Where no existing
// variable has to be served, a std::unique_ptr says the same.
template <class T>
class FBL_Deleter {
 public:
  explicit FBL_Deleter(T*& variable, bool owns = true) : mVariable(variable), mOwns(owns) {}
  FBL_Deleter(const FBL_Deleter&) = delete;
  FBL_Deleter& operator=(const FBL_Deleter&) = delete;
  ~FBL_Deleter() {
    if (mOwns) delete std::exchange(mVariable, nullptr);
  }

  void Release() { mOwns = false; }

 private:
  T*& mVariable;
  bool mOwns;
};
