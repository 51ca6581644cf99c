// Arithmetic that C++ leaves undefined for some operands, with the results that the database
// promises for them: those of the processor's own instructions where it has any.
#pragma once

#include <limits>
#include <type_traits>

#include "db/kernel/base/integers.h"

// Truncates towards zero. NaN and numbers outside the range of T give its smallest value.
template <class T>
constexpr T TruncateTo(double value) {
  static_assert(std::is_same_v<T, i32> || std::is_same_v<T, i64>);
  constexpr T kSmallest = std::numeric_limits<T>::min();
  constexpr double kLimit = -static_cast<double>(kSmallest);  // a power of two, so it is exact
  // Written so that a NaN fails the test. Between -2^31 - 1 and -2^31 truncation gives kSmallest.
  if (!(value < kLimit && value > -kLimit)) return kSmallest;
  return static_cast<T>(value);
}

// The divisor must not be 0. The smallest value divided by -1 wraps to itself, with remainder 0.
template <class T>
constexpr T Divide(T value, T divisor) {
  if constexpr (std::is_signed_v<T>) {
    if (divisor == -1) return static_cast<T>(std::make_unsigned_t<T>{0} - value);
  }
  return static_cast<T>(value / divisor);
}

template <class T>
constexpr T Remainder(T value, T divisor) {
  if constexpr (std::is_signed_v<T>) {
    if (divisor == -1) return 0;
  }
  return static_cast<T>(value % divisor);
}
