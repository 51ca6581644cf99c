// Numbers made from texts and from the values of other fields. T is what a numeric field holds.
#pragma once

#include <algorithm>
#include <optional>
#include <string_view>

#include "base/byte_order.h"
#include "base/checked.h"
#include "base/decimal.h"
#include "field/numeric_field.h"

// Texts and fractions become these numbers by way of a signed 32-bit one.
template <class T>
constexpr bool kIsReadAsLong =
    sizeof(T) <= 2 || std::is_same_v<T, FBL_Medium<i32>> || std::is_same_v<T, i32>;

// Reads the number at the start of a text and cuts it to the width of T. consumed, when given, gets
// the count of characters read: 0 when there was no number, which gives 0.
template <class T>
T ReadNumber(std::string_view text, u32* consumed = nullptr) {
  if constexpr (std::is_floating_point_v<T>) {
    return static_cast<T>(ReadDouble(text, consumed));
  } else if constexpr (std::is_same_v<T, i64>) {
    return ReadLLong(text, consumed);
  } else if constexpr (std::is_same_v<T, u64>) {
    return ReadULLong(text, consumed);
  } else if constexpr (kIsReadAsLong<T>) {
    return static_cast<T>(ReadLong(text, consumed));
  } else {
    return static_cast<T>(ReadULong(text, consumed));
  }
}

template <class T>
FBL_NumberBound<T> ReadNumberBound(std::string_view text) {
  if constexpr (std::is_floating_point_v<T>) {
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
  if constexpr (std::is_floating_point_v<Source> && !std::is_floating_point_v<T>) {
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
  switch (source.GetTypeCode()) {
    case kTypeBoolean:
    case kTypeByte:
      return CutNumber<T>(Load<u8>(value));
    case kTypeShort:
      return CutNumber<T>(Load<i16>(value));
    case kTypeUShort:
      return CutNumber<T>(Load<u16>(value));
    case kTypeMedium:
      return CutNumber<T>(i32{Load<FBL_Medium<i32>>(value)});
    case kTypeUMedium:
      return CutNumber<T>(u32{Load<FBL_Medium<u32>>(value)});
    case kTypeLong:
      return CutNumber<T>(Load<i32>(value));
    case kTypeULong:
    case kTypeTablePtr:
    case kTypeObjectPtr:
    case kTypeRecID:
      return CutNumber<T>(Load<u32>(value));
    case kTypeLLong:
      return CutNumber<T>(Load<i64>(value));
    case kTypeULLong:
      return CutNumber<T>(Load<u64>(value));
    case kTypeFloat:
      return CutNumber<T>(Load<float>(value));
    case kTypeDouble:
      return CutNumber<T>(Load<double>(value));
    case kTypeString:
    case kTypeVarChar:
      if constexpr (std::is_same_v<T, i64>) {
        return ReadPrefixedLLong(static_cast<const char*>(value));
      } else {
        return ReadNumber<T>(static_cast<const char*>(value));
      }
    case kTypeFixedBinary:
    case kTypeVarBinary:
    case kTypeText:
    case kTypePicture:
    case kTypeBLOB:
      return T{};
    default:
      return std::nullopt;
  }
}
