#pragma once

#include <cstdint>
#include <limits>

// Toward zero; what doesn't fit becomes the smallest Integer, as the processor has it.
inline std::int32_t TruncateToInteger(double value) {
  const bool fits = value > -2147483649.0 && value < 2147483648.0;
  return fits ? static_cast<std::int32_t>(value) : std::numeric_limits<std::int32_t>::min();
}
