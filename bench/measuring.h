// What the benchmarks of the database share.
#pragma once

#include <chrono>
#include <cstdio>
#include <stdexcept>

#include "base/integers.h"

// Runs the action and prints how long it took.
template <class Action>
double Time(const char* what, Action action) {
  const auto start = std::chrono::steady_clock::now();
  action();
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  std::printf("  %-44s %8.3f s\n", what, time.count());
  std::fflush(stdout);
  return time.count();
}

// Spreads numbers over 0 to count - 1. The factor is a prime, so that none comes twice.
inline i32 Scatter(u32 i, u32 count) {
  return static_cast<i32>(i * 2'654'435'761ULL % count);
}

inline void Require(bool isRight) {
  if (!isRight) throw std::runtime_error("a search gave a wrong answer");
}
