/*
 * Measures texts and finds one inside another, turning the npos of a search that meets the end
 * into a length or a 0. Both classes read their texts through an OBL_TextCall and take over its
 * null state before they compute.
 */
#include "db/sql/formula/text_length_functions.h"

#include <algorithm>

#include "db/sql/formula/text_functions.h"

size_t LengthOf(std::string_view text, std::string_view) {
  return std::min(text.find('\0'), text.size());
}

size_t SpanWithin(std::string_view text, std::string_view set) {
  // A text wholly in the set gives npos, which min turns into its length; an empty set gives 0.
  return std::min(text.find_first_not_of(set), text.size());
}

size_t SpanOutside(std::string_view text, std::string_view set) {
  return std::min(text.find_first_of(set), text.size());
}

OBL_Item_Func_Measure::OBL_Item_Func_Measure(OBL_ItemList arguments, OBL_Measure measure)
    : OBL_Item_Func_Int(std::move(arguments)), mMeasure(measure) {}

i32 OBL_Item_Func_Measure::GetLong(RecID record) {
  OBL_TextCall call(*this, record, OBL_TextCall::kBuffer);
  const FBL_String text = call.Text(0);
  const FBL_String set = GetArgumentCount() > 1 ? call.Text(1) : FBL_String();
  mIsNull = call.IsNull();
  return mIsNull ? 0 : static_cast<i32>(mMeasure(text, set));
}

i64 OBL_Item_Func_Measure::GetLLong(RecID record) {
  return GetLong(record);
}

i32 OBL_Item_Func_Locate::GetLong(RecID record) {
  mIsNull = false;
  const i32 start = GetArgumentCount() > 2 ? Ask<i32>(2, record) : 1;
  return mIsNull ? 0 : Find(record, start);
}

i64 OBL_Item_Func_Locate::GetLLong(RecID record) {
  mIsNull = false;
  const i32 start = GetArgumentCount() > 2 ? static_cast<i32>(Ask<i64>(2, record)) : 1;
  return mIsNull ? 0 : Find(record, start);
}

i32 OBL_Item_Func_Locate::Find(RecID record, i32 start) {
  if (start < 1) return 0;
  OBL_TextCall call(*this, record, OBL_TextCall::kBuffer);
  const FBL_String part = call.Text(0);
  const FBL_String text = call.Text(1);
  mIsNull = call.IsNull();
  if (mIsNull) return 0;
  // Position 1 is offset 0: the part b in abcb from 3 on is sought at offset 2, found at 3 and
  // reported as 4. A start beyond the text finds nothing.
  const size_t found = text.View().find(part.View(), static_cast<size_t>(start - 1));
  return found == std::string_view::npos ? 0 : static_cast<i32>(found) + 1;
}
