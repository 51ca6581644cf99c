/*
 * Small arithmetic and bitwise functions without state, each a single expression.
 */
#include "script/runtime/mathematics.h"

#include <cmath>

double RuntimeAbs(double x) {
  return x < 0 ? -x : x;
}

double RuntimeMax(double a, double b) {
  return a > b ? a : b;
}

double RuntimeMin(double a, double b) {
  return a < b ? a : b;
}

// Rounding down after adding a half takes 2.5 to 3 and -2.5 to -2.
double RuntimeRound(double x) {
  return std::floor(x + 0.5);
}

std::int32_t BitwiseAnd(std::int32_t a, std::int32_t b) {
  return a & b;
}

std::int32_t BitwiseOr(std::int32_t a, std::int32_t b) {
  return a | b;
}

std::int32_t BitwiseXor(std::int32_t a, std::int32_t b) {
  return a ^ b;
}
