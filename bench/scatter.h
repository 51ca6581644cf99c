#pragma once

#include <cstdint>

// Spreads numbers over 0 to count - 1. The factor is a prime, so that none comes twice.
inline std::int32_t Scatter(std::uint32_t i, std::uint32_t count) {
  return static_cast<std::int32_t>(i * 2'654'435'761ULL % count);
}
