#include "db/sql/formula/math_functions.h"

#include <cmath>
#include <numbers>

#include "db/kernel/base/powers_of_ten.h"

namespace {

template <class T>
T Magnitude(T value) {
  using Unsigned = std::make_unsigned_t<T>;  // the smallest value stays itself
  return value < 0 ? static_cast<T>(Unsigned{0} - static_cast<Unsigned>(value)) : value;
}

template <class T>
T SquareOf(T value) {
  const auto bits = static_cast<std::make_unsigned_t<T>>(value);
  return static_cast<T>(bits * bits);
}

double PowerOfTen(u32 exponent) {
  if (exponent < kPowersOfTen.size()) return kPowersOfTen[exponent];
  return std::exp2(exponent * std::log2(10.0));
}

}  // namespace

std::optional<double> SquareRoot(double x) {
  if (x < 0) return std::nullopt;
  return std::sqrt(x);
}

std::optional<double> Ceiling(double x) {
  return std::ceil(x);
}

std::optional<double> Floor(double x) {
  return std::floor(x);
}

std::optional<double> Radians(double x) {
  return x * (1.0 / 180.0) * std::numbers::pi;
}

std::optional<double> Sine(double x) {
  return std::sin(x);
}

std::optional<double> Cosine(double x) {
  return std::cos(x);
}

std::optional<double> Tangent(double x) {
  return std::tan(x);
}

std::optional<double> ArcSine(double x) {
  return std::atan2(x, std::sqrt(1 - x * x));
}

std::optional<double> ArcCosine(double x) {
  return 0.5 * std::numbers::pi - *ArcSine(x);
}

std::optional<double> ArcTangent(double x) {
  return std::atan(x);
}

std::optional<double> HyperbolicSine(double x) {
  return (std::exp(x) - std::exp(-x)) * 0.5;
}

std::optional<double> HyperbolicCosine(double x) {
  return (std::exp(x) + std::exp(-x)) * 0.5;
}

std::optional<double> HyperbolicTangent(double x) {
  return 1 - 2 / (std::exp(2 * x) + 1);
}

std::optional<double> Exponential(double x) {
  return std::exp(x);
}

std::optional<double> DecimalLogarithm(double x) {
  if (x <= 0) return std::nullopt;
  return std::log10(x);
}

std::optional<double> NaturalLogarithm(double x) {
  if (x <= 0) return std::nullopt;
  return std::log(x);
}

OBL_Item_Func_Calculation::OBL_Item_Func_Calculation(OBL_ItemList arguments,
                                                     OBL_Calculation calculation)
    : OBL_Item_Func_Double(std::move(arguments)), mCalculation(calculation) {}

double OBL_Item_Func_Calculation::GetDouble(RecID record) {
  const double x = Ask<double>(0, record);
  if (mIsNull) return 0;
  const std::optional<double> result = mCalculation(x);
  mIsNull = !result;
  return result.value_or(0);
}

i32 OBL_Item_Func_Abs::GetLong(RecID record) {
  return Magnitude(Ask<i32>(0, record));
}

i64 OBL_Item_Func_Abs::GetLLong(RecID record) {
  return Magnitude(Ask<i64>(0, record));
}

double OBL_Item_Func_Abs::GetDouble(RecID record) {
  return std::fabs(Ask<double>(0, record));
}

i32 OBL_Item_Func_Square::GetLong(RecID record) {
  return SquareOf(Ask<i32>(0, record));
}

i64 OBL_Item_Func_Square::GetLLong(RecID record) {
  return SquareOf(Ask<i64>(0, record));
}

double OBL_Item_Func_Square::GetDouble(RecID record) {
  const double x = Ask<double>(0, record);
  return x * x;
}

i32 OBL_Item_Func_Sign::GetLong(RecID record) {
  const i32 value = Ask<i32>(0, record);
  if (mIsNull) return 0;
  return value < 0 ? -1 : 1;
}

i64 OBL_Item_Func_Sign::GetLLong(RecID record) {
  const i64 value = Ask<i64>(0, record);
  if (mIsNull) return 0;
  return value < 0 ? -1 : 1;
}

double OBL_Item_Func_Pow::GetDouble(RecID record) {
  const double x = Ask<double>(0, record);
  mIsNull = mIsNull || x == 0;
  if (mIsNull) return 0;
  const double y = Ask<double>(1, record);
  return mIsNull ? 0 : std::pow(x, y);
}

OBL_Item_Func_Round::OBL_Item_Func_Round(OBL_ItemList arguments, Mode mode)
    : OBL_Item_Func_Double(std::move(arguments)), mMode(mode) {}

double OBL_Item_Func_Round::GetDouble(RecID record) {
  const double x = Ask<double>(0, record);
  if (mIsNull) return 0;
  const i32 digits = GetArgumentCount() > 1 ? static_cast<i32>(Ask<i64>(1, record)) : 0;
  if (mIsNull) return 0;

  const double half = mMode == kRound ? 0.5 : 0;
  const double power = PowerOfTen(static_cast<u32>(Magnitude(digits)));
  if (digits < 0) return std::isinf(power) ? 0 : std::floor(x / power + half) * power;
  const double shifted = x * power;
  // So many digits that there is nothing to round.
  return !std::isfinite(shifted) ? x : std::floor(shifted + half) / power;
}
