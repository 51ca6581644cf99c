// What the benchmarks of the database share.
#pragma once

#include <chrono>
#include <cstdio>
#include <stdexcept>

#include "scatter.h"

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

inline void Require(bool isRight) {
  if (!isRight) throw std::runtime_error("a search gave a wrong answer");
}
