// Dates and times: packed numbers, which are in the order of the calendar.
// db/kernel/base/value_text.h tells how they are packed.
#pragma once

#include "db/kernel/field/numeric_field.h"

// Texts are written and read by the date settings of the field's database.
//
// From a field of another kind a value takes what the two have in common: a DateTime keeps its time
// when it is given a date. Texts are parsed; from anything else it takes nothing and stays as it
// is.
template <class Number>
class FBL_CalendarField : public FBL_NumericField<Number> {
 public:
  FBL_CalendarField(const char* name, u16 flags);

  char* ValueToText(char* out, u32 size) override;
  void SetFromText(const char* text) override;
  void AssignFromField(FBL_BaseField& source) override;
  FBL_String ParseValueText(const char*& cursor) override;  // takes the whole rest of the text
  bool CalculateMethod(RecID record, void* out) override;

 protected:
  FBL_NumberBound<Number> ReadBound(const FBL_String& text) const override;

 private:
  void UseDateSettings() const;
  Number ReadText(const char* text) const;
};

extern template class FBL_CalendarField<i32>;
extern template class FBL_CalendarField<u32>;
extern template class FBL_CalendarField<i64>;

using BF_DATE = FBL_CalendarField<i32>;
using BF_TIME = FBL_CalendarField<u32>;
using BF_DateTime = FBL_CalendarField<i64>;
