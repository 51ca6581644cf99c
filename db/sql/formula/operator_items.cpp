#include "db/sql/formula/operator_items.h"

#include <cmath>

#include "db/kernel/base/checked.h"
#include "db/kernel/base/type_codes.h"
#include "db/kernel/base/value_text.h"

namespace {

constexpr u32 kResultLength = 30;

}  // namespace

double OBL_Item_Func_Neg::GetDouble(RecID record) {
  const double value = Ask<double>(0, record);
  return value == 0 ? 0 : -value;  // no negative zero
}

OBL_Item_Func_Oper::OBL_Item_Func_Oper(OBL_ItemList arguments)
    : OBL_OperatorChain(std::move(arguments)) {
  mLengthState = kFixedLength;
  mLength = kResultLength;
}

char* OBL_Item_Func_Oper::GetString(RecID record, char* buffer, u32 size) {
  const double value = GetDouble(record);
  return ConvertValueToString(&value, kTypeDouble, buffer, size);
}

i32 OBL_Item_Func_Plus::Combine(i32 left, i32 right) const {
  return static_cast<i32>(static_cast<u32>(left) + static_cast<u32>(right));
}

i64 OBL_Item_Func_Plus::Combine(i64 left, i64 right) const {
  return static_cast<i64>(static_cast<u64>(left) + static_cast<u64>(right));
}

i32 OBL_Item_Func_Minus::Combine(i32 left, i32 right) const {
  return static_cast<i32>(static_cast<u32>(left) - static_cast<u32>(right));
}

i64 OBL_Item_Func_Minus::Combine(i64 left, i64 right) const {
  return static_cast<i64>(static_cast<u64>(left) - static_cast<u64>(right));
}

i32 OBL_Item_Func_Mult::Combine(i32 left, i32 right) const {
  return static_cast<i32>(static_cast<u32>(left) * static_cast<u32>(right));
}

i64 OBL_Item_Func_Mult::Combine(i64 left, i64 right) const {
  return static_cast<i64>(static_cast<u64>(left) * static_cast<u64>(right));
}

i32 OBL_Item_Func_Div::Combine(i32 left, i32 right) const {
  return right == 0 ? 0 : Divide(left, right);
}

i64 OBL_Item_Func_Div::Combine(i64 left, i64 right) const {
  return right == 0 ? 0 : Divide(left, right);
}

double OBL_Item_Func_Div::Combine(double left, double right) const {
  return right == 0 ? 0 : left / right;
}

i32 OBL_Item_Func_Mod::Combine(i32 left, i32 right) const {
  return right == 0 ? 0 : Remainder(left, right);
}

i64 OBL_Item_Func_Mod::Combine(i64 left, i64 right) const {
  return right == 0 ? 0 : Remainder(left, right);
}

double OBL_Item_Func_Mod::Combine(double left, double right) const {
  return right == 0 ? 0 : std::fmod(left, right);
}

i32 OBL_Item_Func_ShiftLeft::Combine(i32 left, i32 right) const {
  return static_cast<i32>(static_cast<u32>(left) << (right & 31));
}

i64 OBL_Item_Func_ShiftLeft::Combine(i64 left, i64 right) const {
  return static_cast<i64>(static_cast<u64>(left) << (right & 63));
}
