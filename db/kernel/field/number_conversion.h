// Numbers made from texts and from the values of other fields. T is what a numeric field holds.
#pragma once

#include <algorithm>
#include <optional>
#include <string_view>

#include "db/kernel/base/checked.h"
#include "db/kernel/field/numeric_field.h"

template <class T>
FBL_NumberBound<T> ReadNumberBound(std::string_view text) {
  if constexpr (kIsFraction<T>) {
    return {ReadNumber<T>(text)};
  } else {
    constexpr bool kIsSigned = !(T(-1) > T(0));
    constexpr u64 kHighest = ~u64{0} >> (64 - 8 * sizeof(T) + kIsSigned);
    const WrittenNumber number = ReadWrittenNumber(text);
    const u64 limit = !number.isNegative ? kHighest : kIsSigned ? kHighest + 1 : 0;
    const u64 magnitude = std::min(number.whole, limit);
    FBL_NumberBound<T> bound;
    bound.value = static_cast<T>(number.isNegative ? 0 - magnitude : magnitude);
    if (number.isMore || number.whole > limit) bound.side = number.isNegative ? -1 : 1;
    return bound;
  }
}

template <class T, class Source>
T CutNumber(Source value) {
  if constexpr (kIsFraction<Source> && !kIsFraction<T>) {
    return static_cast<T>(TruncateTo<std::conditional_t<kIsReadAsLong<T>, i32, i64>>(value));
  } else {
    return static_cast<T>(value);
  }
}

// The current value of a field, which must not be NULL, cut to the width of T. Binaries and BLOBs
// give 0. None from kinds that hold no number: dates and times.
template <class T>
std::optional<T> ConvertToNumber(const FBL_BaseField& source) {
  const void* const value = source.GetValuePointer();
  switch (FormOf(source.GetTypeCode())) {
    case FBL_ValueForm::kNumber:
    case FBL_ValueForm::kBoolean:
    case FBL_ValueForm::kRecord:
      return VisitNumber(source.GetTypeCode(), value,
                         [](auto number) { return std::optional(CutNumber<T>(Widen(number))); });
    case FBL_ValueForm::kText:
      if constexpr (std::is_same_v<T, i64>) {
        return ReadPrefixedLLong(static_cast<const char*>(value));
      } else {
        return ReadNumber<T>(static_cast<const char*>(value));
      }
    case FBL_ValueForm::kBytes:
    case FBL_ValueForm::kLongText:
    case FBL_ValueForm::kBlob:
      return T{};
    case FBL_ValueForm::kCalendar:
    case FBL_ValueForm::kNone:
      break;
  }
  return std::nullopt;
}
