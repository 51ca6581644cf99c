// A search condition over the fields of one table, as a tree.
#pragma once

#include <memory>
#include <optional>

#include "db/kernel/base/integers.h"
#include "db/kernel/base/string.h"

class FBL_BaseField;

struct SQL_Condition {
  enum Operator : u8 {
    kNone = 0,
    kAnd = 2,
    kOr = 3,
    kEqual = 5,
    kLess = 6,
    kGreater = 7,
    kLessOrEqual = 8,
    kGreaterOrEqual = 9,
    kNotEqual = 10,
    kPattern = 11,
    kRegEx = 12,
    kIsNull = 13,
    kIsNotNull = 14,
    kBeginsWith = 15,
  };

  SQL_Condition() = default;
  SQL_Condition(Operator op, FBL_BaseField* field, FBL_String value, u32 flag = 0)
      : op(op), field(field), value(std::move(value)), flag(flag) {}

  std::unique_ptr<SQL_Condition> left;  // of AND and OR
  std::unique_ptr<SQL_Condition> right;
  bool negated = false;
  Operator op = kNone;
  FBL_BaseField* field = nullptr;
  FBL_String value;
  u32 flag = 0;  // of patterns: not 0 is case-sensitive

  // With kGreater and kGreaterOrEqual: the values end here, so that one search finds a whole range.
  struct Bound {
    FBL_String value;
    bool isIncluded;
  };
  std::optional<Bound> upper;
};

// Whether a value satisfies the comparison, its upper bound left aside: order is negative, 0 or
// positive as the value stands to that of the condition. None for what doesn't compare so.
inline std::optional<bool> SatisfiesOrder(const SQL_Condition& condition, i32 order) {
  switch (condition.op) {
    case SQL_Condition::kEqual:
      return order == 0;
    case SQL_Condition::kLess:
      return order < 0;
    case SQL_Condition::kGreater:
      return order > 0;
    case SQL_Condition::kLessOrEqual:
      return order <= 0;
    case SQL_Condition::kGreaterOrEqual:
      return order >= 0;
    case SQL_Condition::kNotEqual:
      return order != 0;
    default:
      return std::nullopt;
  }
}
