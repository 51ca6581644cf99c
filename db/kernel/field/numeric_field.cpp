/*
 * Takes numbers from other fields, texts and formulas and cuts them to the width of T; the current
 * one is in mNumber. Searches by text turn each end into a bound: the closest value of T and the
 * side of it on which the written number lies. FindRangeByText hands the bounds to FindRange as
 * pointers to values, while KeepByCondition tests the records of a given set one by one. Both
 * order numbers as the index does, which differs from Compare for NaNs.
 */
#include "db/kernel/field/numeric_field.h"

#include "db/kernel/base/byte_order.h"
#include "db/kernel/field/evaluation.h"
#include "db/kernel/field/number_conversion.h"
#include "db/kernel/field/number_index.h"

namespace {

// With the sign.
template <class T>
constexpr u32 MaxTextLength() {
  constexpr bool kIsSigned = !(T(-1) > T(0));
  if constexpr (kIsFraction<T>) return sizeof(T) == 8 ? 50 : 20;
  // Indexed by the size in bytes. The sign needs a place of its own at 2 and 4 bytes: -32768 has 6
  // characters and 65535 has 5. At 3 bytes -8388608 and 16777215 both have 8, and at 8 bytes the
  // longest of either kind has 20.
  constexpr u32 kOfUnsigned[] = {0, 3, 5, 8, 10, 0, 0, 0, 20};
  return kOfUnsigned[sizeof(T)] + (kIsSigned && (sizeof(T) == 2 || sizeof(T) == 4));
}

// Padding to 4 bytes would change the size of the values and the entry taken from the table above.
static_assert(sizeof(FBL_Medium<i32>) == 3);

}  // namespace

template <class T>
FBL_NumericField<T>::FBL_NumericField(const char* name, u16 flags)
    : FBL_NumericField(name, kNumberCode<T>, flags) {}

template <class T>
FBL_NumericField<T>::FBL_NumericField(const char* name, u8 typeCode, u16 flags)
    : FBL_BaseField(name, typeCode, flags | kValueFile) {
  SetValueStorage(&mNumber);
  UseIndex<FBL_NumberIndex<T>>();
}

// ---- The current value

template <class T>
u32 FBL_NumericField<T>::GetMaxTextLength() const {
  return MaxTextLength<T>();
}

template <class T>
void FBL_NumericField<T>::AssignFromField(FBL_BaseField& source) {
  // A calculated source must be up to date before it is asked for NULL, and NULL must be ruled out
  // before ConvertToNumber, which requires a value. A date has no number and becomes 0, not NULL.
  source.UpdateCalculatedValue();
  if (source.IsNull()) return SetBlank();
  mNumber = ConvertToNumber<T>(source).value_or(T{});
  mIsNull = false;
  mHasChanged = true;
}

template <class T>
FBL_String FBL_NumericField<T>::ParseValueText(const char*& cursor) {
  // The text is made from the number after the cut: "300,1" gives "44" for a u8 and leaves the
  // cursor at the comma. Where no number stands, the result is "0" and the cursor stays, so a loop
  // over a list must step on by itself.
  u32 consumed = 0;
  const T number = ReadNumber<T>(cursor, &consumed);
  cursor += consumed;
  FBL_String text;
  if constexpr (kIsFraction<T>) {
    text.AssignDouble(number);
  } else if constexpr (std::is_same_v<T, u64>) {
    // As an i64 the upper half of the range would be written as negative numbers.
    text.AssignULLong(number);
  } else {
    text.AssignLLong(number);
  }
  return text;
}

template <class T>
bool FBL_NumericField<T>::CalculateMethod(RecID record, void* out) {
  return Evaluate(out, [&](OBL_Item& item) {
    if constexpr (kIsFraction<T>) {
      Store<T>(out, static_cast<T>(item.GetDouble(record)));
    } else if constexpr (sizeof(T) == 8 || std::is_same_v<T, u32>) {
      // A u32 also needs the wide getter, because 4000000000 doesn't fit an i32. Narrower types
      // take the low bytes of an i32, so 257 is 1 in a u8.
      Store<T>(out, static_cast<T>(item.GetLLong(record)));
    } else {
      Store<T>(out, static_cast<T>(item.GetLong(record)));
    }
  });
}

template <class T>
void FBL_NumericField<T>::SwapBytes(void* value, u32 /*size*/, bool /*toMachine*/) const {
  // Swapping twice restores the value, so the direction doesn't matter. Values of 3 bytes are
  // stored unswapped in either byte order; existing files depend on it.
  if constexpr (sizeof(T) == 2) SwapBytes2(value);
  if constexpr (sizeof(T) == 4) SwapBytes4(value);
  if constexpr (sizeof(T) == 8) SwapBytes8(value);
}

// ---- Searches and the index

template <class T>
FBL_NumberBound<T> FBL_NumericField<T>::ReadBound(const FBL_String& text) const {
  return ReadNumberBound<T>(text);
}

template <class T>
std::unique_ptr<FBL_BitSet> FBL_NumericField<T>::FindRangeByText(const FBL_String* low,
                                                                 bool includeLow,
                                                                 const FBL_String* high,
                                                                 bool includeHigh) {
  const FBL_NumberBound<T> from = low ? ReadBound(*low) : FBL_NumberBound<T>();
  const FBL_NumberBound<T> to = high && high != low ? ReadBound(*high) : from;
  // For whole numbers, "1.5" is bound 1 with side 1: a range from it leaves out 1 even when
  // included, and one up to it has 1 even when not.
  includeLow = from.HasValueAbove(includeLow);
  includeHigh = to.HasValueBelow(includeHigh);
  // No value lies between two numbers that are closest to the same one.
  const bool isSame = low && high && FBL_NumberIndex<T>::Order(from.value, to.value) == 0;
  if (isSame && !(includeLow && includeHigh) && mTable) return mTable->MakeEmptySet();
  // The index finds a single value at once: it is told by the same pointer.
  const T* const end = isSame ? &from.value : &to.value;
  return FindRange(low ? &from.value : nullptr, includeLow, high ? end : nullptr, includeHigh);
}

template <class T>
bool FBL_NumericField<T>::KeepByCondition(const SQL_Condition& node, FBL_BitSet& records) {
  // False leaves the records as they were. Testing the operator with 0 here also guarantees that
  // the result of SatisfiesOrder can be dereferenced below.
  if (node.negated || !SatisfiesOrder(node, 0) || HasMethod()) return false;
  if (!GetIndex().GetFileForSearch() || !GetIndex().EnsureIndexBuilt()) return false;
  const FBL_NumberBound<T> bound = ReadBound(node.value);
  const FBL_NumberBound<T> upper = node.upper ? ReadBound(node.upper->value) : bound;
  // When the closest value is met, the side decides: 255 in a u8 field compares as smaller than
  // 300, so it doesn't count as equal to it.
  const auto compare = [](const T& value, const FBL_NumberBound<T>& number) {
    const i32 order = FBL_NumberIndex<T>::Order(value, number.value);
    return order != 0 ? order : -number.side;
  };
  records.KeepIf([&](RecID record) {
    if (GetFiles().IsNullRecord(record)) return node.op == SQL_Condition::kNotEqual;
    T value;
    LoadRecord(record, &value);
    return *SatisfiesOrder(node, compare(value, bound)) &&
           (!node.upper || compare(value, upper) < (node.upper->isIncluded ? 1 : 0));
  });
  return true;
}

template <class T>
i32 FBL_NumericField<T>::Compare(const void* a, const void* b) const {
  const T first = Load<T>(a);
  const T second = Load<T>(b);
  // With a NaN both comparisons fail and the result is -1, even for a NaN and itself. Keys are
  // therefore compared by the index's Order, not by this.
  if (first > second) return 1;
  return first == second ? 0 : -1;
}

// The header declares these as extern, so a new type must be listed in both places or its users
// won't link.
template class FBL_NumericField<u8>;
template class FBL_NumericField<i16>;
template class FBL_NumericField<u16>;
template class FBL_NumericField<FBL_Medium<i32>>;
template class FBL_NumericField<FBL_Medium<u32>>;
template class FBL_NumericField<i32>;
template class FBL_NumericField<u32>;
template class FBL_NumericField<i64>;
template class FBL_NumericField<u64>;
template class FBL_NumericField<float>;
template class FBL_NumericField<double>;
