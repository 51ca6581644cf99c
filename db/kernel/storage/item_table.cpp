/*
 * Integers are kept as decimal text: these methods convert them on the way into SetValue and out
 * of GetItemValue.
 */
#include "db/kernel/storage/item_table.h"

#include "db/kernel/base/type_codes.h"
#include "db/kernel/base/value_text.h"

RecID FBL_ItemTable::SetIntValue(RecID parent, i32 item, i32 value) {
  return SetValue(parent, item, FBL_String().AssignLong(value).CString());
}

i32 FBL_ItemTable::GetItemInt(RecID parent, i32 item) {
  i32 value = 0;
  ConvertStringToValue(&value, kTypeLong, 0, GetItemValue(parent, item).CString());
  return value;
}
