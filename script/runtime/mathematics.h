// The mathematical functions of the language, as far as they differ from the standard ones. Outside
// its domain, a function gives a NaN.
#pragma once

#include <cstdint>

double RuntimeAbs(double x);
double RuntimeMax(double a, double b);  // b if they are equal or one is a NaN; RuntimeMin too
double RuntimeMin(double a, double b);
double RuntimeRound(double x);  // halves go up, also below 0

std::int32_t BitwiseAnd(std::int32_t a, std::int32_t b);
std::int32_t BitwiseOr(std::int32_t a, std::int32_t b);
std::int32_t BitwiseXor(std::int32_t a, std::int32_t b);
