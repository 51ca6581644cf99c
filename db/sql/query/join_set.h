// The rows of a SELECT before any value is read: tuples of record numbers.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "db/kernel/field/base_field.h"
#include "db/kernel/object/base_object.h"
#include "db/kernel/storage/embedded_file.h"
#include "db/kernel/storage/record_set.h"

class FBL_DataBase;

// By what rows are sorted: a field of the table whose records stand in that column.
struct SQL_SortKey {
  u32 column;  // of the tuples, from 0
  FBL_BaseField* field;
  OBL_BaseObject* object;  // the column's table; the field may be one that it inherits
  bool isAscending = true;
};

// Rows in memory. They count from 1; a tuple has one record number per column, 0 for none.
class OBL_JoinSet_Ram {
 public:
  explicit OBL_JoinSet_Ram(u32 width) : mWidth(width) {}
  OBL_JoinSet_Ram(u32 width, std::vector<RecID> tuples);  // one behind the other

  u32 Width() const { return mWidth; }
  u32 Count() const { return static_cast<u32>(mTuples.size() / mWidth) - mGap; }

  // Valid until the set changes. Throws 307 for a row that isn't there.
  std::span<const RecID> ReadTuple(u32 row) const;

  void AddTuple(std::span<const RecID> tuple);
  void RemoveTuple(u32 row);
  void KeepTuples(const FBL_BitSet& rows);
  void Clear();

  // The records of one column in the order of the rows, without 0. With once, each only where it
  // stands first.
  std::unique_ptr<FBL_ArraySet> GetArraySet(u32 column, bool once = false) const;

  // Rows that are equal in all keys keep their order. NULL, and no record, come before all values;
  // the values of every kind of field are compared as a whole.
  //
  // Returns for each row, from index 0, how many leading keys it shares with the row before it; 0
  // for the first one. So the rows where the first n keys change are those with less than n.
  std::vector<u16> Sort(const std::vector<SQL_SortKey>& keys);

 private:
  void MoveGap(u32 row);
  void CloseGap();

  u32 mWidth;
  std::vector<RecID> mTuples;

  // Rows that are removed one after the other are mostly neighbours. The room that they leave stays
  // there, so that the rest needn't move each time.
  u32 mGapStart = 0;  // rows before it
  u32 mGap = 0;       // rows that it could hold
};

// Rows in a temporary file: the steps of a join can have any number of them. First all are written,
// then they are read in order, as often as needed.
class OBL_JoinSet_Disk {
 public:
  OBL_JoinSet_Disk(FBL_DataBase& database, u32 width);
  OBL_JoinSet_Disk(const OBL_JoinSet_Disk&) = delete;
  OBL_JoinSet_Disk& operator=(const OBL_JoinSet_Disk&) = delete;
  ~OBL_JoinSet_Disk();  // the file goes too

  u32 Width() const { return mWidth; }
  u64 Count() const { return mCount; }

  void AddTuple(std::span<const RecID> tuple);
  void Rewind();             // to the first row; after the last AddTuple
  const RecID* ReadTuple();  // the next row, null after the last one; valid until the next

 private:
  void WriteBuffer();

  FBL_DataBase& mDataBase;
  u32 mWidth;
  u64 mCount = 0;
  u64 mNext = 0;                           // the row that is read next, from 0
  std::unique_ptr<FBL_EmbededFile> mFile;  // made when the buffer is full for the first time
  std::vector<RecID> mBuffer;              // what isn't written yet, or has been read last
  u32 mUsed = 0;                           // record numbers of it that have been handed out
  bool mIsReading = false;
};
