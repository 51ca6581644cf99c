// The functions of formulas that measure texts. Characters are bytes.
#pragma once

#include <string_view>

#include "db/sql/formula/function_item.h"

// Measures a text, some of them by a second one, which is empty for the others.
using OBL_Measure = size_t (*)(std::string_view text, std::string_view set);

size_t LengthOf(std::string_view text, std::string_view);         // up to a zero byte
size_t SpanWithin(std::string_view text, std::string_view set);   // leading ones in the set
size_t SpanOutside(std::string_view text, std::string_view set);  // leading ones not in the set

class OBL_Item_Func_Measure : public OBL_Item_Func_Int {
 public:
  OBL_Item_Func_Measure(OBL_ItemList arguments, OBL_Measure measure);
  i32 GetLong(RecID record) override;
  i64 GetLLong(RecID record) override;

 private:
  OBL_Measure mMeasure;
};

// LOCATE(part, text [, start]): the position of the first place from start on where the text has
// that part. Positions count from 1; 0 when there is none.
class OBL_Item_Func_Locate : public OBL_Item_Func_Int {
 public:
  using OBL_Item_Func_Int::OBL_Item_Func_Int;
  i32 GetLong(RecID record) override;
  i64 GetLLong(RecID record) override;

 private:
  i32 Find(RecID record, i32 start);
};
