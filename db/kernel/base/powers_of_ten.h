#pragma once

#include <array>

// 10^0 to 10^31, each the product of the one before and 10: from 10^23 on they differ in the last
// bits from the nearest double, and rounded results depend on that.
constexpr std::array<double, 32> kPowersOfTen = [] {
  std::array<double, 32> powers{1.0};
  for (unsigned i = 1; i < powers.size(); ++i) powers[i] = powers[i - 1] * 10.0;
  return powers;
}();
