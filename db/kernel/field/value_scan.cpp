/*
 * Reads the values of one field record by record, for searches that can't use an index. The
 * constructor settles where they come from: a formula, a file of values of equal size read in
 * pieces, or LoadRecord. Read puts each value in the same buffer, so its pointer, length and null
 * state hold until the next call.
 */
#include "db/kernel/field/value_scan.h"

#include <algorithm>
#include <typeinfo>

namespace {

constexpr u32 kPieceSize = 32768;

// A kind that lays its values out in another way has a value file of a class of its own.
FBL_EmbededFile* GetValueArray(const FBL_FieldProperties& properties) {
  FBL_EmbededFile* const file = properties.files.values.get();
  // Compares the exact class, since a cast would accept derived ones too.
  return file && typeid(*file) == typeid(FBL_EmbededFile) ? file : nullptr;
}

}  // namespace

FBL_ValueScan::FBL_ValueScan(FBL_BaseField& field)
    : mField(field),
      mFormulaInput(field.HasMethod()),
      mValueSize(field.GetValueSize()),
      mIsText(FormOf(field.GetTypeCode()) == FBL_ValueForm::kText),
      mValue(mValueSize + 1) {
  const FBL_FieldProperties& properties = field.GetProperties();
  if (field.HasMethod()) return;
  if (properties.files.values) {
    mPrefetch = std::make_unique<FBL_PrefetchScope>(*properties.files.values, 0,
                                                    properties.files.values->GetLength());
  }
  mFile = GetValueArray(properties);
  if (properties.files.nulls) mNulls = properties.files.nulls->ToBitSet();
}

const u8* FBL_ValueScan::Read(RecID record) {
  u8* const value = mValue.data();
  mLength = mValueSize;
  if (mField.HasMethod()) {
    // Without Nullable, a formula that gives nothing isn't taken as null.
    mIsNull = !mField.CalculateMethod(record, value) && (mField.GetFlags() & kNullable) != 0;
  } else {
    mIsNull = mNulls && mNulls->Include(record);
    if (mFile) {
      // A record before the piece wraps round to a huge number, so one comparison covers both
      // ends.
      if (record - mPieceStart >= mPieceCount) ReadPiece(record);
      std::memcpy(value, &mPiece[(record - mPieceStart) * mValueSize], mValueSize);
      // Swaps the copy, not the piece, which may be read again.
      if (mFile->IsSwapped()) mField.SwapBytes(value, mValueSize, true);
    } else {
      mLength = mField.LoadRecord(record, value);
      // The buffer has one byte more than the value for this zero.
      value[std::min(mLength, mValueSize)] = 0;
    }
  }
  if (mIsText) {
    mLength = static_cast<u32>(std::find(value, value + mValueSize, 0) - value);
  }
  return value;
}

// A file that ends before the record gives the error of a read past the end.
void FBL_ValueScan::ReadPiece(RecID record) {
  const u64 start = u64{record - 1} * mValueSize;
  const u64 length = mFile->GetLength();
  const u64 left = length > start ? (length - start) / mValueSize : 0;
  // Values of 4 bytes come 8192 at a time. At least one is read, even if it is larger than a piece
  // or past the end.
  const u32 count =
      static_cast<u32>(std::clamp<u64>(left, 1, std::max(kPieceSize / mValueSize, u32{1})));
  // If the read throws, no stale piece counts as loaded.
  mPieceCount = 0;
  mPiece.resize(count * mValueSize);
  mFile->SetPosition(start);
  mFile->Read(mPiece.data(), count * mValueSize);
  mPieceStart = record;
  mPieceCount = count;
}
