// Reads the stored values that a field has in many records without moving the field.
#pragma once

#include <vector>

#include "db/kernel/field/base_field.h"
#include "db/kernel/storage/file.h"

// Best asked in ascending order of records: then it reads the value file in large pieces. The field
// must keep its files open, and its values may not change meanwhile.
class FBL_ValueScan {
 public:
  explicit FBL_ValueScan(FBL_BaseField& field);

  // The record's value in the machine's byte order, computed for a calculated field, with a zero
  // byte after it. Valid until the next call.
  const u8* Read(RecID record);

  // Of the value read last.
  bool IsNull() const { return mIsNull; }
  u32 Length() const { return mLength; }  // of a text without the padding of its slot

 private:
  void ReadPiece(RecID record);

  FBL_BaseField& mField;
  FBL_EmbededFile* mFile = nullptr;  // the array of values that it reads in pieces, if there is one
  std::unique_ptr<FBL_PrefetchScope> mPrefetch;
  std::unique_ptr<FBL_BitSet> mNulls;
  const FBL_StoredValues mFormulaInput;  // also for who computes more from the same records
  u32 mValueSize;
  bool mIsText;
  std::vector<u8> mPiece;
  RecID mPieceStart = 0;  // its first record; 0: nothing read yet
  u32 mPieceCount = 0;
  std::vector<u8> mValue;
  u32 mLength = 0;
  bool mIsNull = false;
};
