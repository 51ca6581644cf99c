// Conditions: 1 for true; 0 for false, and for NULL.
#pragma once

#include <vector>

#include "db/sql/formula/function_item.h"

// A condition supplies GetLong.
class OBL_Item_Func_Cmp : public OBL_Item_Func_Int {
 public:
  using OBL_Item_Func_Int::OBL_Item_Func_Int;
  i64 GetLLong(RecID record) override { return GetLong(record); }
};

// Never NULL: an operand that is NULL counts as 0. Operands behind the one that decides aren't
// read.
class OBL_Item_Func_Cmp_And : public OBL_Item_Func_Cmp {
 public:
  using OBL_Item_Func_Cmp::OBL_Item_Func_Cmp;
  i32 GetLong(RecID record) override;
};

class OBL_Item_Func_Cmp_Or : public OBL_Item_Func_Cmp {
 public:
  using OBL_Item_Func_Cmp::OBL_Item_Func_Cmp;
  i32 GetLong(RecID record) override;
};

// NULL for NULL.
class OBL_Item_Func_Cmp_Not : public OBL_Item_Func_Cmp {
 public:
  using OBL_Item_Func_Cmp::OBL_Item_Func_Cmp;
  i32 GetLong(RecID record) override;

  // For functions to which NOT means something else: HEAD(text, NOT characters).
  std::unique_ptr<OBL_Item> TakeOperand() { return TakeArgument(0); }
};

class OBL_Item_Func_Cmp_IsNull : public OBL_Item_Func_Cmp {
 public:
  using OBL_Item_Func_Cmp::OBL_Item_Func_Cmp;
  i32 GetLong(RecID record) override;
};

class OBL_Item_Func_Cmp_IsNotNull : public OBL_Item_Func_Cmp {
 public:
  using OBL_Item_Func_Cmp::OBL_Item_Func_Cmp;
  i32 GetLong(RecID record) override;
};

enum class OBL_Comparison : u8 { kEqual, kNotEqual, kLess, kLessEqual, kGreater, kGreaterEqual };

// How two operands are compared: as texts or integers when both are, else as doubles.
constexpr OBL_Item::ValueKind CommonOperandKind(OBL_Item::ValueKind a, OBL_Item::ValueKind b) {
  return a == b && a != OBL_Item::kUndecided ? a : OBL_Item::kDouble;
}

// NULL when an operand is. Throws 604 when one is missing. Texts are compared byte by byte.
std::unique_ptr<OBL_Item> MakeComparisonItem(std::unique_ptr<OBL_Item> left,
                                             std::unique_ptr<OBL_Item> right,
                                             OBL_Comparison comparison);
