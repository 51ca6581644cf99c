// Sets of records: what searches, selections, cursors and deletions hand on.
#pragma once

#include <bit>
#include <memory>
#include <span>
#include <vector>

#include "db/kernel/base/integers.h"

using RecID = u32;  // the number of a record in its table, from 1; 0: no record

// Walks a set. The bool operations go to a record and tell whether there was one; the Item forms
// return its number, or 0. Begin with First, Last or GoToNth: where a new iterator stands differs
// between the kinds of sets. The set must outlive the iterator and not change meanwhile.
class FBL_SetIterator {
 public:
  virtual ~FBL_SetIterator() = default;
  virtual RecID Current() const = 0;
  virtual bool First() = 0;
  virtual bool Last() = 0;
  virtual bool Next() = 0;
  virtual bool Prev() = 0;
  virtual bool GoToNth(u32 n) = 0;  // from 1, in the set's order

  RecID FirstItem() { return First() ? Current() : 0; }
  RecID LastItem() { return Last() ? Current() : 0; }
  RecID NextItem() { return Next() ? Current() : 0; }
  RecID PrevItem() { return Prev() ? Current() : 0; }
};

class FBL_Set {
 public:
  virtual ~FBL_Set() = default;
  virtual bool IsEmpty() const { return Count() == 0; }
  virtual u32 Count() const = 0;
  virtual bool Include(RecID record) const = 0;
  virtual std::unique_ptr<FBL_SetIterator> CreateIterator() const = 0;
};

// Several lists of records in one piece of memory. Lists may share their records.
class FBL_RecordLists {
 public:
  explicit FBL_RecordLists(u32 count) : mLists(count) {}  // empty ones

  // Valid until the next Extend.
  std::span<const RecID> operator[](u32 n) const {
    return {mRecords.data() + mLists[n].start, mLists[n].count};
  }

  // Adds records to a list, which must be new or the one that was extended last.
  void Extend(u32 n, std::span<const RecID> records) {
    List& list = mLists[n];
    if (list.count == 0) list.start = mRecords.size();
    list.count += static_cast<u32>(records.size());
    mRecords.insert(mRecords.end(), records.begin(), records.end());
  }
  void Share(u32 n, u32 other) { mLists[n] = mLists[other]; }

 private:
  struct List {
    size_t start = 0;
    u32 count = 0;
  };
  std::vector<RecID> mRecords;
  std::vector<List> mLists;
};

class FBL_ArraySet;

// Records of the universe 1..BitCount(). Few members are kept as a list, so that a small result
// costs as much as itself, whatever the size of its table; from some number on each record has a
// bit.
class FBL_BitSet final : public FBL_Set {
 public:
  explicit FBL_BitSet(u32 bitCount);
  FBL_BitSet(u32 bitCount, const FBL_ArraySet& records);  // those beyond the universe are left out

  bool IsEmpty() const override;
  u32 Count() const override;
  bool Include(RecID record) const override {
    if (mIsList) return IsInList(record);
    const u32 bit = record - 1;
    return bit < mBitCount && (mWords[bit / 32] >> bit % 32 & 1) != 0;
  }
  std::unique_ptr<FBL_SetIterator> CreateIterator() const override;

  u32 BitCount() const { return mBitCount; }
  void SetBitCount(u32 bitCount);  // new records are not members

  // Record r is bit (r - 1) % 8 of byte (r - 1) / 8. Those past the universe are clear and must
  // stay so. Valid until the set changes.
  std::span<u8> Bytes();

  void Add(RecID record);                         // nothing outside the universe
  void AddItems(std::span<const RecID> records);  // the same, in any order
  void Remove(RecID record);
  void SetRange(RecID from, RecID to);
  RecID FindNth(u32 n) const;          // 0 when there are fewer
  RecID NextItem(RecID after) const;   // the first member above, 0 when there is none
  RecID PrevItem(RecID before) const;  // the last member below, 0 when there is none

  void Invert();                         // within the universe
  void OrWith(const FBL_BitSet& other);  // members beyond this universe are left out
  void AndWith(const FBL_BitSet& other);
  std::unique_ptr<FBL_BitSet> Union(const FBL_BitSet& other) const;         // the larger universe
  std::unique_ptr<FBL_BitSet> Intersection(const FBL_BitSet& other) const;  // the smaller universe

  // Calls visit(record) for each member, ascending.
  template <class Visit>
  void ForEach(Visit visit) const {
    for (const RecID record : mFew) visit(record);
    for (u32 i = 0; i < mWords.size(); ++i) {
      for (u32 word = mWords[i]; word != 0; word &= word - 1) {
        visit(i * 32 + std::countr_zero(word) + 1);
      }
    }
  }

  // Keeps the members for which isRight(record) holds.
  template <class Predicate>
  void KeepIf(Predicate isRight) {
    std::vector<RecID> wrong;
    ForEach([&](RecID record) {
      if (!isRight(record)) wrong.push_back(record);
    });
    for (const RecID record : wrong) Remove(record);
  }

 private:
  u32 MostInList() const;
  bool IsInList(RecID record) const;
  void SpreadList();
  void ClearPadding();

  u32 mBitCount;
  bool mIsList = true;
  std::vector<RecID> mFew;  // ascending; empty when there are bits
  std::vector<u32> mWords;  // empty when there is a list
};

// Records in any order, which a sorted result keeps; a record may stand in it more than once.
class FBL_ArraySet : public FBL_Set {
 public:
  explicit FBL_ArraySet(u32 capacity = 0);
  explicit FBL_ArraySet(const FBL_BitSet& records);  // ascending

  u32 Count() const override { return static_cast<u32>(mItems.size()); }
  bool Include(RecID record) const override;
  std::unique_ptr<FBL_SetIterator> CreateIterator() const override;

  std::span<const RecID> Items() const { return mItems; }

  void Append(RecID record) { AppendItems(&record, 1); }
  void AppendItems(const RecID* items, u32 count);
  void AppendItemsReversed(const RecID* last, u32 count);  // *last, *(last - 1), ...
  void RemoveItems(u32 position, u32 count);               // from 1
  void Truncate(u32 count);                                // keeps the first items
  void Reserve(u32 capacity) { mItems.reserve(capacity); }

  void Sort();  // ascending
  bool IsSorted() const { return mSorted; }

  // Sorts both; a record of both stands once in the result.
  std::unique_ptr<FBL_ArraySet> Union(FBL_ArraySet& other);

 private:
  std::vector<RecID> mItems;
  bool mSorted = false;
};
