// The functions of formulas that compute numbers from numbers.
#pragma once

#include <optional>

#include "db/sql/formula/function_item.h"

// A function of one number. No value is NULL; infinities and NaN are values.
using OBL_Calculation = std::optional<double> (*)(double x);

std::optional<double> SquareRoot(double x);  // NULL below 0
std::optional<double> Ceiling(double x);
std::optional<double> Floor(double x);
std::optional<double> Radians(double x);  // from degrees
std::optional<double> Sine(double x);
std::optional<double> Cosine(double x);
std::optional<double> Tangent(double x);
std::optional<double> ArcSine(double x);
std::optional<double> ArcCosine(double x);
std::optional<double> ArcTangent(double x);
std::optional<double> HyperbolicSine(double x);
std::optional<double> HyperbolicCosine(double x);
std::optional<double> HyperbolicTangent(double x);
std::optional<double> Exponential(double x);
std::optional<double> DecimalLogarithm(double x);  // NULL for 0 and below
std::optional<double> NaturalLogarithm(double x);  // the same

class OBL_Item_Func_Calculation : public OBL_Item_Func_Double {
 public:
  OBL_Item_Func_Calculation(OBL_ItemList arguments, OBL_Calculation calculation);
  double GetDouble(RecID record) override;

 private:
  OBL_Calculation mCalculation;
};

// Read as an integer, these two compute with integers, which wrap.
class OBL_Item_Func_Abs : public OBL_Item_Func_Double {
 public:
  using OBL_Item_Func_Double::OBL_Item_Func_Double;
  i32 GetLong(RecID record) override;
  i64 GetLLong(RecID record) override;
  double GetDouble(RecID record) override;
};

class OBL_Item_Func_Square : public OBL_Item_Func_Double {
 public:
  using OBL_Item_Func_Double::OBL_Item_Func_Double;
  i32 GetLong(RecID record) override;
  i64 GetLLong(RecID record) override;
  double GetDouble(RecID record) override;
};

// -1 for a negative integer, else 1, also for 0. Fractions are cut off first.
class OBL_Item_Func_Sign : public OBL_Item_Func_Int {
 public:
  using OBL_Item_Func_Int::OBL_Item_Func_Int;
  i32 GetLong(RecID record) override;
  i64 GetLLong(RecID record) override;
};

// POW(x, y). NULL for x = 0.
class OBL_Item_Func_Pow : public OBL_Item_Func_Double {
 public:
  using OBL_Item_Func_Double::OBL_Item_Func_Double;
  double GetDouble(RecID record) override;
};

// ROUND(x [, digits]) and TRUNCATE: to a number of digits behind the point, or before it when that
// is negative. ROUND takes a half up and TRUNCATE everything down, also below 0.
class OBL_Item_Func_Round : public OBL_Item_Func_Double {
 public:
  enum Mode : u8 { kRound, kTruncate };
  OBL_Item_Func_Round(OBL_ItemList arguments, Mode mode);
  double GetDouble(RecID record) override;

 private:
  Mode mMode;
};
