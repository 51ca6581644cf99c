/*
 * Gives the answers of a missing operand, which are 0 or an empty text with the NULL mark set, and
 * builds string objects for items of any kind. GetStringObject relies on the virtual Analyse,
 * GetLength and GetString.
 */
#include "db/kernel/field/item.h"

#include <algorithm>

FBL_FormulaCompiler FormulaCompiler = nullptr;

i32 OBL_Item::GetLong(RecID /*record*/) {
  mIsNull = true;
  return 0;
}

i64 OBL_Item::GetLLong(RecID /*record*/) {
  mIsNull = true;
  return 0;
}

double OBL_Item::GetDouble(RecID /*record*/) {
  mIsNull = true;
  return 0;
}

char* OBL_Item::GetString(RecID /*record*/, char* buffer, u32 size) {
  mIsNull = true;
  if (size != 0) *buffer = 0;
  return buffer;
}

u32 OBL_Item::GetLength(RecID /*record*/) {
  return mLength;
}

FBL_String OBL_Item::GetStringObject(RecID record, u32 maxLength) {
  if (mLengthState == kNotAnalysed) {
    Analyse();
    // A fixed length is the same for every record, so record 0 will do and the result is kept.
    if (mLengthState == kFixedLength) mLength = GetLength(0);
  }
  const u32 length =
      std::min(mLengthState == kFixedLength ? mLength : GetLength(record), maxLength);

  char none;  // for texts without characters, which are asked all the same: they may be NULL
  FBL_String text(length, ' ');
  char* const start = length != 0 ? text.Data() : &none;
  // The extra byte is for the terminating zero; for length 0 it lands in none.
  const char* const end = GetString(record, start, length + 1);
  text.Truncate(static_cast<u32>(end - start));
  return text;
}
