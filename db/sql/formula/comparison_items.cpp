/*
 * Evaluates conditions for one record at a time. MakeComparisonItem chooses a class by the kinds
 * of the two operands; the item reads the left and then the right one, and Holds turns their order
 * into 0 or 1. mIsNull tells after each read whether the operand was NULL, so it has to be checked
 * before the value is used. The logical items at the end work on the results of other items.
 */
#include "db/sql/formula/comparison_items.h"

#include <algorithm>
#include <compare>
#include <string_view>

#include "db/kernel/base/error.h"

namespace {

constexpr u32 kWholeText = 0xFFFFFFFF;

// Texts of at most so many characters are compared in buffers that the item keeps.
constexpr u32 kMaxBufferedLength = 0xFFFF;

// A NaN is unordered: only <> holds for it.
bool Holds(OBL_Comparison comparison, std::partial_ordering order) {
  // Integers and texts arrive with a strong ordering, which converts to the partial one that
  // doubles need.
  switch (comparison) {
    case OBL_Comparison::kEqual:
      return order == 0;
    case OBL_Comparison::kNotEqual:
      return order != 0;
    case OBL_Comparison::kLess:
      return order < 0;
    case OBL_Comparison::kLessEqual:
      return order <= 0;
    case OBL_Comparison::kGreater:
      return order > 0;
    case OBL_Comparison::kGreaterEqual:
      return order >= 0;
  }
  return false;
}

class ComparisonItem : public OBL_Item_Func_Cmp {
 public:
  ComparisonItem(OBL_ItemList operands, OBL_Comparison comparison)
      : OBL_Item_Func_Cmp(std::move(operands)), mComparison(comparison) {}

 protected:
  const OBL_Comparison mComparison;
};

// T: i64 or double.
template <class T>
class NumberComparison : public ComparisonItem {
 public:
  using ComparisonItem::ComparisonItem;

  i32 GetLong(RecID record) override {
    const T left = Ask<T>(0, record);
    // With a NULL on the left the right operand isn't read, and mIsNull stays set for the caller.
    if (mIsNull) return 0;
    const T right = Ask<T>(1, record);
    return !mIsNull && Holds(mComparison, left <=> right);
  }
};

class TextComparison : public ComparisonItem {
 public:
  using ComparisonItem::ComparisonItem;

  i32 GetLong(RecID record) override {
    const FBL_String left = AskText(0, record);
    if (mIsNull) return 0;
    const FBL_String right = AskText(1, record);
    return !mIsNull && Holds(mComparison, left.View() <=> right.View());
  }
};

// For texts of a bounded length: needs no memory for each record.
class ShortTextComparison : public ComparisonItem {
 public:
  // The lengths are asked of the item itself, which owns the operands by then; the list has been
  // moved from.
  ShortTextComparison(OBL_ItemList operands, OBL_Comparison comparison)
      : ComparisonItem(std::move(operands), comparison),
        mBuffers{std::vector<char>(GetTextLength(0, 0) + 1),
                 std::vector<char>(GetTextLength(1, 0) + 1)} {}

  i32 GetLong(RecID record) override {
    const std::string_view left = Read(0, record);
    if (mIsNull) return 0;
    const std::string_view right = Read(1, record);
    return !mIsNull && Holds(mComparison, left <=> right);
  }

 private:
  // The view points into the buffer of this operand and is good until the same operand is read
  // again. With a buffer for each, reading the right one leaves the left one intact. The length
  // comes from the returned end, not from a terminator.
  std::string_view Read(u32 index, RecID record) {
    std::vector<char>& buffer = mBuffers[index];
    const char* const end =
        AskString(index, record, buffer.data(), static_cast<u32>(buffer.size()));
    return {buffer.data(), static_cast<size_t>(end - buffer.data())};
  }

  std::vector<char> mBuffers[2];
};

bool HasShortText(OBL_Item& item) {
  // The length state says nothing before the analysis.
  if (item.GetLengthState() == OBL_Item::kNotAnalysed) item.Analyse();
  return item.GetLengthState() == OBL_Item::kFixedLength && item.GetLength(0) <= kMaxBufferedLength;
}

// Each kind of item is asked for the form in which it can tell: a Text field is no number.
bool IsNullFor(OBL_Item& item, RecID record) {
  // The value is read only for its effect on IsNull() and then dropped; for a field, a limit of 1
  // is enough for that.
  const OBL_Item::ValueKind kind = item.GetValueKind();
  if (kind == OBL_Item::kInteger || kind == OBL_Item::kDouble) {
    item.GetDouble(record);
  } else {
    item.GetStringObject(record, item.GetItemClass() == OBL_Item::kField ? 1 : kWholeText);
  }
  return item.IsNull();
}

}  // namespace

std::unique_ptr<OBL_Item> MakeComparisonItem(std::unique_ptr<OBL_Item> left,
                                             std::unique_ptr<OBL_Item> right,
                                             OBL_Comparison comparison) {
  if (!left || !right) throw xFBL_Exception(kErrorSyntaxError);
  const OBL_Item::ValueKind kind = CommonOperandKind(left->GetValueKind(), right->GetValueKind());
  // Has to be settled here, before the operands are moved into the list.
  const bool isShortText = kind == OBL_Item::kString && HasShortText(*left) && HasShortText(*right);
  OBL_ItemList operands;
  operands.push_back(std::move(left));
  operands.push_back(std::move(right));
  if (kind == OBL_Item::kInteger) {
    return std::make_unique<NumberComparison<i64>>(std::move(operands), comparison);
  }
  if (kind == OBL_Item::kDouble) {
    return std::make_unique<NumberComparison<double>>(std::move(operands), comparison);
  }
  if (isShortText) return std::make_unique<ShortTextComparison>(std::move(operands), comparison);
  // Two texts are compared as such even when they look like numbers: "10" is less than "9",
  // because '1' comes before '9'.
  return std::make_unique<TextComparison>(std::move(operands), comparison);
}

// ---- Logic

i32 OBL_Item_Func_Cmp_And::GetLong(RecID record) {
  // Without operands the result is 1, and that of OR is 0.
  for (u32 i = 0; i < GetArgumentCount(); ++i) {
    if (GetArgument(i).GetLong(record) == 0) return 0;
  }
  return 1;
}

i32 OBL_Item_Func_Cmp_Or::GetLong(RecID record) {
  for (u32 i = 0; i < GetArgumentCount(); ++i) {
    if (GetArgument(i).GetLong(record) != 0) return 1;
  }
  return 0;
}

i32 OBL_Item_Func_Cmp_Not::GetLong(RecID record) {
  // Read as a double so that a fraction counts as true: NOT 0.5 is 0.
  const double value = Ask<double>(0, record);
  return !mIsNull && value == 0;
}

i32 OBL_Item_Func_Cmp_IsNull::GetLong(RecID record) {
  return IsNullFor(GetArgument(0), record);
}

i32 OBL_Item_Func_Cmp_IsNotNull::GetLong(RecID record) {
  return !IsNullFor(GetArgument(0), record);
}
