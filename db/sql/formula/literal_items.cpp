#include "db/sql/formula/literal_items.h"

#include "db/kernel/base/checked.h"
#include "db/kernel/base/decimal.h"

char* CopyItemText(std::string_view text, char* buffer, u32 size) {
  if (size == 0) return buffer;
  char* const end = buffer + text.copy(buffer, size - 1);
  *end = 0;
  return end;
}

OBL_Item_Double::OBL_Item_Double(double value) : OBL_Item(kNumber), mValue(value) {
  mText.AssignDouble(value);
  mKind = kDouble;
  mLengthState = kFixedLength;
  mLength = mText.Length();
}

i32 OBL_Item_Double::GetLong(RecID /*record*/) {
  return TruncateTo<i32>(mValue);
}

i64 OBL_Item_Double::GetLLong(RecID /*record*/) {
  return TruncateTo<i64>(mValue);
}

char* OBL_Item_Double::GetString(RecID /*record*/, char* buffer, u32 size) {
  return CopyItemText(mText, buffer, size);
}

FBL_String OBL_Item_Double::GetStringObject(RecID /*record*/, u32 maxLength) {
  return mText.Left(maxLength);
}

OBL_Item_Str::OBL_Item_Str(FBL_String text) : OBL_Item(kText), mText(std::move(text)) {
  mKind = kString;
  mLengthState = kFixedLength;
  mLength = mText.Length();
}

i32 OBL_Item_Str::GetLong(RecID /*record*/) {
  return ReadLong(mText);
}

i64 OBL_Item_Str::GetLLong(RecID /*record*/) {
  return ReadPrefixedLLong(mText);
}

double OBL_Item_Str::GetDouble(RecID /*record*/) {
  return ReadDouble(mText);
}

char* OBL_Item_Str::GetString(RecID /*record*/, char* buffer, u32 size) {
  return CopyItemText(mText, buffer, size);
}

FBL_String OBL_Item_Str::GetStringObject(RecID /*record*/, u32 maxLength) {
  return mText.Left(maxLength);
}
