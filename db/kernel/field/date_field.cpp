/*
 * Parses, prints and converts calendar values for three kinds of field, which differ only in their
 * number: i32 for a date, u32 for a time and i64 for both. Texts from callers, search bounds,
 * string fields and formulas all go through ReadText. The conversion functions take no settings
 * but use the shared CurrentDateSettings, so UseDateSettings must run before each parsing or
 * printing. Overloads of TakeDate and TakeTime pick the part that a kind has.
 */
#include "db/kernel/field/date_field.h"

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/value_text.h"
#include "db/kernel/field/evaluation.h"

namespace {

// The general case serves i64, the one instantiated number without a specialization.
template <class Number>
constexpr u8 kCode = kTypeDateTime;
template <>
constexpr u8 kCode<i32> = kTypeDate;
template <>
constexpr u8 kCode<u32> = kTypeTime;

// What each kind takes from a date and from a time.
void TakeDate(i32& value, i32 date) {
  value = date;
}
void TakeDate(u32& /*time*/, i32 /*date*/) {}
void TakeDate(i64& value, i32 date) {
  // The cast drops the old date and keeps the time without a sign, so that it can't spill into the
  // upper half. Date 5 put into 3 << 32 | 7 gives 5 << 32 | 7.
  value = i64{date} << 32 | static_cast<u32>(value);
}
void TakeTime(i32& /*date*/, u32 /*time*/) {}
void TakeTime(u32& value, u32 time) {
  value = time;
}
void TakeTime(i64& value, u32 time) {
  value = value >> 32 << 32 | time;
}

}  // namespace

template <class Number>
FBL_CalendarField<Number>::FBL_CalendarField(const char* name, u16 flags)
    : FBL_NumericField<Number>(name, kCode<Number>, flags) {}

template <class Number>
void FBL_CalendarField<Number>::UseDateSettings() const {
  // Without a database the settings stay those that were used last.
  if (const FBL_DataBase* const database = this->GetDataBase()) {
    CurrentDateSettings = &database->GetDateSettings();
  }
}

template <class Number>
Number FBL_CalendarField<Number>::ReadText(const char* text) const {
  UseDateSettings();
  Number value{};
  ConvertStringToValue(&value, kCode<Number>, sizeof value, text);
  return value;
}

template <class Number>
FBL_NumberBound<Number> FBL_CalendarField<Number>::ReadBound(const FBL_String& text) const {
  return {ReadText(text.CString())};
}

template <class Number>
char* FBL_CalendarField<Number>::ValueToText(char* out, u32 size) {
  UseDateSettings();
  return FBL_BaseField::ValueToText(out, size);
}

template <class Number>
void FBL_CalendarField<Number>::SetFromText(const char* text) {
  const Number value = ReadText(text);
  this->SetValue(&value);
}

template <class Number>
FBL_String FBL_CalendarField<Number>::ParseValueText(const char*& cursor) {
  const Number value = ReadText(cursor);
  cursor += std::strlen(cursor);
  char text[kMaxNumberText];
  // ReadText has already chosen the settings, so the text comes back in the same database's
  // format, with "5/6/7" becoming "05/06/2007" for month, day, year.
  ConvertValueToString(&value, kCode<Number>, text, sizeof text);
  return text;
}

template <class Number>
void FBL_CalendarField<Number>::AssignFromField(FBL_BaseField& source) {
  // A calculated source must be brought up to date before its NULL state and its value are read.
  source.UpdateCalculatedValue();
  if (source.IsNull()) return this->SetBlank();
  const void* const value = source.GetValuePointer();
  switch (source.GetTypeCode()) {
    case kTypeString:
    case kTypeVarChar:
      this->mNumber = ReadText(static_cast<const char*>(value));
      break;
    case kTypeDate:
      TakeDate(this->mNumber, Load<i32>(value));
      break;
    case kTypeTime:
      TakeTime(this->mNumber, Load<u32>(value));
      break;
    case kTypeDateTime:
      // The time lies in the first four bytes and the date in the next four. A date field ignores
      // the first call, a time field the second.
      TakeTime(this->mNumber, Load<u32>(value));
      TakeDate(this->mNumber, Load<i32>(static_cast<const u8*>(value) + 4));
      break;
    default:
      break;
  }
  // This holds even if nothing was taken over: a blank date given a number is no longer NULL
  // afterwards.
  this->mIsNull = false;
  this->mHasChanged = true;
}

template <class Number>
bool FBL_CalendarField<Number>::CalculateMethod(RecID record, void* out) {
  // The formula's result is fetched as text and parsed like any other. If there is none, Evaluate
  // fills out with zeros and returns false.
  return this->Evaluate(out, [&](OBL_Item& item) {
    char text[kMaxNumberText];
    item.GetString(record, text, sizeof text);
    Store<Number>(out, ReadText(text));
  });
}

// The members are defined only in this file, so a further number type needs its own line here.
template class FBL_CalendarField<i32>;
template class FBL_CalendarField<u32>;
template class FBL_CalendarField<i64>;
