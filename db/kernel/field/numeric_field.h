// Numbers of a fixed width: one kind of field for each type.
#pragma once

#include "db/kernel/base/number_types.h"
#include "db/kernel/field/base_field.h"

// A number that a search names, among the values of a field: the closest one, and on which side of
// it the number lies. Conditions compare with 1.5 or 300 also where no value can be that.
template <class T>
struct FBL_NumberBound {
  T value{};
  i32 side = 0;  // -1: the number is smaller than the value, 1: it is larger

  // Whether a range that begins or ends with the number, included or not, has the value.
  bool HasValueAbove(bool isIncluded) const { return side < 0 || (side == 0 && isIncluded); }
  bool HasValueBelow(bool isIncluded) const { return side > 0 || (side == 0 && isIncluded); }
};

// Texts are read without errors: what is no number is 0, what doesn't fit is cut to the width, as
// are numbers of other kinds that are taken over.
//
// Subclasses give another type code to numbers that mean something else.
template <class T>
class FBL_NumericField : public FBL_BaseField {
 public:
  FBL_NumericField(const char* name, u16 flags);

  u32 GetValueSize() const override { return sizeof(T); }
  u32 GetMaxTextLength() const override;
  void AssignFromField(FBL_BaseField& source) override;
  FBL_String ParseValueText(const char*& cursor) override;
  bool CalculateMethod(RecID record, void* out) override;
  std::unique_ptr<FBL_BitSet> FindRangeByText(const FBL_String* low, bool includeLow,
                                              const FBL_String* high, bool includeHigh) override;

  bool KeepByCondition(const SQL_Condition& node, FBL_BitSet& records) override;
  bool HasKeyOfItsOwn(const void* /*value*/) const override { return true; }
  i32 Compare(const void* a, const void* b) const override;  // -1 when one is a NaN
  void SwapBytes(void* value, u32 size, bool toMachine) const override;

 protected:
  FBL_NumericField(const char* name, u8 typeCode, u16 flags);

  // The bound of a search that a text names.
  virtual FBL_NumberBound<T> ReadBound(const FBL_String& text) const;

  T mNumber{};  // the current value
};

extern template class FBL_NumericField<u8>;
extern template class FBL_NumericField<i16>;
extern template class FBL_NumericField<u16>;
extern template class FBL_NumericField<FBL_Medium<i32>>;
extern template class FBL_NumericField<FBL_Medium<u32>>;
extern template class FBL_NumericField<i32>;
extern template class FBL_NumericField<u32>;
extern template class FBL_NumericField<i64>;
extern template class FBL_NumericField<u64>;
extern template class FBL_NumericField<float>;
extern template class FBL_NumericField<double>;

using BF_BYTE = FBL_NumericField<u8>;
using BF_SHORT = FBL_NumericField<i16>;
using BF_USHORT = FBL_NumericField<u16>;
using BF_Medium = FBL_NumericField<FBL_Medium<i32>>;
using BF_UMedium = FBL_NumericField<FBL_Medium<u32>>;
using BF_LONG = FBL_NumericField<i32>;
using BF_ULONG = FBL_NumericField<u32>;
using BF_LLong = FBL_NumericField<i64>;
using BF_ULLong = FBL_NumericField<u64>;
using BF_FLOAT = FBL_NumericField<float>;
using BF_DOUBLE = FBL_NumericField<double>;
