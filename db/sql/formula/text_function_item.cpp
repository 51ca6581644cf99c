#include "db/sql/formula/text_function_item.h"

#include <algorithm>

#include "db/sql/formula/literal_items.h"

// ---- Arguments

FBL_String OBL_TextCall::Text(u32 index, u32 maxLength, Form form) {
  if (mIsNull) return {};
  OBL_Item& argument = mFunction.GetArgument(index);
  FBL_String text;
  if (form == kObject) {
    text = argument.GetStringObject(mRecord, maxLength);
  } else if (auto* const function = dynamic_cast<OBL_Item_Func_Text*>(&argument)) {
    // Without a buffer for the greatest length, which can be far more than the text has.
    text = function->Compute(mRecord, kBuffer, maxLength);
  } else {
    text = argument.OBL_Item::GetStringObject(mRecord, maxLength);  // reads through GetString
  }
  mIsNull = argument.IsNull();
  return text;
}

i32 OBL_TextCall::Long(u32 index) {
  if (mIsNull) return 0;
  const i32 value = mFunction.GetArgument(index).GetLong(mRecord);
  mIsNull = mFunction.GetArgument(index).IsNull();
  return value;
}

i64 OBL_TextCall::LLong(u32 index) {
  if (mIsNull) return 0;
  const i64 value = mFunction.GetArgument(index).GetLLong(mRecord);
  mIsNull = mFunction.GetArgument(index).IsNull();
  return value;
}

// ---- Lengths

u64 OBL_TextLengths::Text(u32 index) {
  OBL_Item& argument = mFunction.GetArgument(index);
  if (argument.GetLengthState() == OBL_Item::kNotAnalysed) argument.Analyse();
  if (argument.GetLengthState() != OBL_Item::kFixedLength) {
    mDependOnRecord = true;
    if (mRecord == 0) return 0;
  }
  return argument.GetLength(mRecord);
}

u64 OBL_TextLengths::Number(u32 index) {
  if (!IsConstant(index)) {
    mDependOnRecord = true;
    if (mRecord == 0) return 0;
  }
  return static_cast<u64>(std::max(0, mFunction.GetArgument(index).GetLong(mRecord)));
}

// ---- The item

OBL_Item_Func_Text::OBL_Item_Func_Text(OBL_ItemList arguments, const OBL_TextFunction* function)
    : OBL_Item_Func_String(std::move(arguments)), mFunction(*function) {}

FBL_String OBL_Item_Func_Text::Compute(RecID record, OBL_TextCall::Form form, u32 limit) {
  OBL_TextCall call(*this, record, form, limit);
  FBL_String text = mFunction.compute(call);
  mIsNull = call.IsNull();
  if (mIsNull) return {};
  if (text.Length() > limit) text.Truncate(limit);
  return text;
}

char* OBL_Item_Func_Text::GetString(RecID record, char* buffer, u32 size) {
  const u32 limit = size != 0 ? size - 1 : 0;
  return CopyItemText(Compute(record, OBL_TextCall::kBuffer, limit), buffer, size);
}

FBL_String OBL_Item_Func_Text::GetStringObject(RecID record, u32 maxLength) {
  return Compute(record, OBL_TextCall::kObject, maxLength);
}

u32 OBL_Item_Func_Text::GetLength(RecID record) {
  if (mLengthState == kFixedLength) return mLength;
  OBL_TextLengths lengths(*this, record);
  return ClampLength(mFunction.greatestLength(lengths));
}

void OBL_Item_Func_Text::Analyse() {
  OBL_TextLengths lengths(*this, 0);
  mLength = ClampLength(mFunction.greatestLength(lengths));
  mLengthState = lengths.DependOnRecord() ? kVaryingLength : kFixedLength;
}
