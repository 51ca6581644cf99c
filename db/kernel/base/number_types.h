// The numbers that fields keep: which C++ type each type code has, and how all of them are read.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <type_traits>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/decimal.h"
#include "db/kernel/base/type_codes.h"

// A number of three bytes, which lie least significant first in every database.
template <class Wide>
class FBL_Medium {
 public:
  constexpr FBL_Medium() = default;
  constexpr FBL_Medium(Wide value)
      : mBytes{static_cast<u8>(value), static_cast<u8>(value >> 8), static_cast<u8>(value >> 16)} {}
  constexpr operator Wide() const {
    const u32 value = mBytes[0] | mBytes[1] << 8 | u32{mBytes[2]} << 16;
    return static_cast<Wide>(value << 8) >> 8;  // extends the sign of a signed one
  }

 private:
  u8 mBytes[3] = {};
};

// Calls visit with a 0 of the C++ type that values of this type have. For types whose values are no
// numbers it isn't called: then the result is that of a default constructor.
template <class Visit>
constexpr auto VisitNumberType(u8 typeCode, Visit&& visit) {
  switch (typeCode) {
    case kTypeBoolean:
    case kTypeByte:
      return visit(u8{});
    case kTypeShort:
      return visit(i16{});
    case kTypeUShort:
      return visit(u16{});
    case kTypeMedium:
      return visit(FBL_Medium<i32>{});
    case kTypeUMedium:
      return visit(FBL_Medium<u32>{});
    case kTypeLong:
    case kTypeDate:
      return visit(i32{});
    case kTypeULong:
    case kTypeTime:
    case kTypeObjectPtr:
    case kTypeTablePtr:
    case kTypeRecID:
      return visit(u32{});
    case kTypeLLong:
    case kTypeDateTime:
      return visit(i64{});
    case kTypeULLong:
      return visit(u64{});
    case kTypeFloat:
      return visit(float{});
    case kTypeDouble:
      return visit(double{});
    default:
      return decltype(visit(u8{}))();
  }
}

constexpr bool HoldsNumber(u8 typeCode) {
  return VisitNumberType(typeCode, [](auto) { return true; });
}

// Calls visit with the number in a value of any alignment.
template <class Visit>
auto VisitNumber(u8 typeCode, const void* value, Visit&& visit) {
  return VisitNumberType(typeCode, [&]<class T>(T) { return visit(Load<T>(value)); });
}

// The type whose numbers are of this C++ type.
template <class T>
constexpr u8 kNumberCode =
    std::find_if(std::begin(kValueTypes), std::end(kValueTypes), [](const FBL_ValueType& type) {
      return type.form == FBL_ValueForm::kNumber &&
             VisitNumberType(type.code, []<class U>(U) { return std::is_same_v<T, U>; });
    })->code;

// What arithmetic is done with.
template <class T>
using FBL_PlainNumber = std::conditional_t<std::is_arithmetic_v<T>, T, decltype(+T{})>;

// The widest number of the same kind: i64, u64 or double.
template <class T>
constexpr auto Widen(T number) {
  using Plain = FBL_PlainNumber<T>;
  using Whole = std::conditional_t<std::is_signed_v<Plain>, i64, u64>;
  return static_cast<std::conditional_t<std::is_floating_point_v<Plain>, double, Whole>>(number);
}

template <class T>
constexpr bool kIsFraction = std::is_floating_point_v<FBL_PlainNumber<T>>;

constexpr bool HoldsFraction(u8 typeCode) {
  return VisitNumberType(typeCode, []<class T>(T) { return kIsFraction<T>; });
}

// In the order of the numbers. NaNs are the smallest, and -0 is 0.
template <class T>
u64 RankNumber(T number) {
  constexpr u64 kSign = u64{1} << 63;
  const auto wide = Widen(number);
  if constexpr (kIsFraction<T>) {
    if (std::isnan(wide)) return 0;
    const u64 bits = std::bit_cast<u64>(wide + 0.0);  // which makes -0 the same as 0
    return (bits & kSign) != 0 ? ~bits : bits | kSign;
  } else if constexpr (std::is_signed_v<decltype(wide)>) {
    return static_cast<u64>(wide) ^ kSign;
  } else {
    return wide;
  }
}

// Texts and fractions become these numbers by way of a signed 32-bit one.
template <class T>
constexpr bool kIsReadAsLong =
    sizeof(T) <= 2 || std::is_same_v<T, FBL_Medium<i32>> || std::is_same_v<T, i32>;

// Reads the number at the start of a text and cuts it to the width of T. consumed, when given, gets
// the count of characters read: 0 when there was no number, which gives 0.
template <class T>
T ReadNumber(std::string_view text, u32* consumed = nullptr) {
  if constexpr (kIsFraction<T>) {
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
