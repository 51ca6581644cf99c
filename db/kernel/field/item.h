// A node of an expression: computes a value for a record. The root of a calculated field's formula
// is one.
#pragma once

#include <memory>

#include "db/kernel/base/integers.h"
#include "db/kernel/base/string.h"
#include "db/kernel/storage/record_set.h"

class FBL_BaseField;
class FBL_FieldTable;

// The base class is also the item that stands for a missing operand: NULL for every record.
//
// Every value operation sets IsNull for the value that it has just delivered; a NULL comes as 0 or
// an empty text. Evaluating an item for some record leaves the fields it reads as they were.
class OBL_Item {
 public:
  enum ItemClass : u8 { kPlain = 0, kNumber = 2, kText = 3, kFunction = 4, kField = 5 };
  enum ValueKind : u8 { kUndecided = 0, kInteger = 1, kDouble = 2, kString = 3 };
  enum LengthState : u8 { kNotAnalysed = 0, kFixedLength = 1, kVaryingLength = 2 };

  explicit OBL_Item(ItemClass itemClass = kPlain) : mClass(itemClass) {}
  OBL_Item(const OBL_Item&) = delete;
  OBL_Item& operator=(const OBL_Item&) = delete;
  virtual ~OBL_Item() = default;

  virtual i32 GetLong(RecID record);
  virtual i64 GetLLong(RecID record);
  virtual double GetDouble(RecID record);

  // Writes at most size - 1 characters and a zero byte (nothing for size 0); returns the place of
  // the zero byte.
  virtual char* GetString(RecID record, char* buffer, u32 size);
  virtual FBL_String GetStringObject(RecID record, u32 maxLength);  // the whole text, cut to that

  virtual bool IsConstant() const { return false; }
  virtual u32 GetLength(RecID record);  // the most characters that the text can have
  virtual void Analyse() { mLengthState = kVaryingLength; }
  virtual bool IsDirty() const { return false; }  // a field that it reads holds a changed value
  virtual bool UsesField(const FBL_BaseField* /*field*/) const { return false; }

  bool IsNull() const { return mIsNull; }
  ItemClass GetItemClass() const { return mClass; }
  ValueKind GetValueKind() const { return mKind; }
  LengthState GetLengthState() const { return mLengthState; }

 protected:
  ItemClass mClass;
  ValueKind mKind = kUndecided;
  bool mIsNull = false;
  LengthState mLengthState = kNotAnalysed;
  u32 mLength = 0;  // valid for a fixed length
};

// Turns the text of a formula into items over the fields of a table and of those above it, to be
// asked for records of that table; throws when it can't. The expression parser above installs it;
// without one every formula is refused with 305.
using FBL_FormulaCompiler = std::unique_ptr<OBL_Item> (*)(const char* text, FBL_FieldTable& table);
extern FBL_FormulaCompiler FormulaCompiler;
