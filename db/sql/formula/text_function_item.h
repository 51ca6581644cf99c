// The item of the functions whose result is a text, and what such a function is given. The
// functions themselves are plain ones; text_functions.h lists most of them.
#pragma once

#include "db/sql/formula/function_item.h"

// One evaluation of a text function: hands out the values of the arguments, and remembers whether
// one of them was NULL. From then on the result is NULL whatever the function returns, so functions
// don't look at that; the arguments left are no longer evaluated. A function that can tell its
// result without an argument doesn't ask for it, and its NULL doesn't count.
class OBL_TextCall {
 public:
  // Whether the text was asked for by GetString or by GetStringObject. Where the two differ, it is
  // about what is cut: GetString computes with whole texts and cuts the result to the buffer,
  // GetStringObject cuts the argument.
  enum Form : u8 { kBuffer, kObject };
  static constexpr u32 kUnlimited = 0xFFFFFFFF;

  OBL_TextCall(const OBL_Item_Func& function, RecID record, Form form, u32 limit = kUnlimited)
      : mFunction(function), mRecord(record), mLimit(limit), mForm(form) {}

  Form GetForm() const { return mForm; }
  u32 GetLimit() const { return mLimit; }  // what the result has beyond it is cut by the item
  u32 GetArgumentCount() const { return mFunction.GetArgumentCount(); }

  // The limit for reading a text that is to be shortened at its front or turned round.
  u32 GetReadLimit() const { return mForm == kBuffer ? kUnlimited : mLimit; }

  // Arguments, counted from 0.
  FBL_String Text(u32 index, u32 maxLength = kUnlimited) { return Text(index, maxLength, mForm); }
  FBL_String Text(u32 index, u32 maxLength, Form form);
  i32 Long(u32 index);
  i64 LLong(u32 index);

  bool IsNull() const { return mIsNull; }
  void SetNull() { mIsNull = true; }

 private:
  const OBL_Item_Func& mFunction;
  RecID mRecord;
  u32 mLimit;
  Form mForm;
  bool mIsNull = false;
};

// What the greatest length of a function's text is computed from. It notices whether an answer
// depends on the record.
class OBL_TextLengths {
 public:
  OBL_TextLengths(const OBL_Item_Func& function, RecID record)  // record 0: for any record
      : mFunction(function), mRecord(record) {}

  u32 GetArgumentCount() const { return mFunction.GetArgumentCount(); }
  bool IsConstant(u32 index) const { return mFunction.GetArgument(index).IsConstant(); }
  u64 Text(u32 index);    // the greatest length of an argument's text
  u64 Number(u32 index);  // an argument's value; 0 for a negative one

  bool DependOnRecord() const { return mDependOnRecord; }

 private:
  const OBL_Item_Func& mFunction;
  RecID mRecord;
  bool mDependOnRecord = false;
};

struct OBL_TextFunction {
  FBL_String (*compute)(OBL_TextCall& call);
  u64 (*greatestLength)(OBL_TextLengths& lengths);
};

class OBL_Item_Func_Text : public OBL_Item_Func_String {
 public:
  OBL_Item_Func_Text(OBL_ItemList arguments, const OBL_TextFunction* function);

  char* GetString(RecID record, char* buffer, u32 size) override;
  FBL_String GetStringObject(RecID record, u32 maxLength) override;
  u32 GetLength(RecID record) override;
  void Analyse() override;

  // The text in either form, at most limit characters.
  FBL_String Compute(RecID record, OBL_TextCall::Form form, u32 limit);

 private:
  const OBL_TextFunction& mFunction;
};
