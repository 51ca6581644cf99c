// Numbers and texts written in a formula.
#pragma once

#include <string_view>

#include "db/kernel/field/item.h"

class OBL_Item_Double : public OBL_Item {
 public:
  explicit OBL_Item_Double(double value);
  i32 GetLong(RecID record) override;
  i64 GetLLong(RecID record) override;
  double GetDouble(RecID /*record*/) override { return mValue; }
  char* GetString(RecID record, char* buffer, u32 size) override;
  FBL_String GetStringObject(RecID record, u32 maxLength) override;
  bool IsConstant() const override { return true; }

 private:
  double mValue;
  FBL_String mText;  // with six significant digits
};

// As a number it is what stands at its beginning: decimal for GetLong; for GetLLong hexadecimal
// after 0x and octal after another 0.
class OBL_Item_Str : public OBL_Item {
 public:
  explicit OBL_Item_Str(FBL_String text);
  i32 GetLong(RecID record) override;
  i64 GetLLong(RecID record) override;
  double GetDouble(RecID record) override;
  char* GetString(RecID record, char* buffer, u32 size) override;
  FBL_String GetStringObject(RecID record, u32 maxLength) override;
  bool IsConstant() const override { return true; }

 private:
  FBL_String mText;
};

// Writes a text as GetString has to.
char* CopyItemText(std::string_view text, char* buffer, u32 size);
