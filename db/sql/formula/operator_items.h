// The arithmetic operators and shifts. Of two operands the right one isn't read when the left one
// is NULL.
#pragma once

#include "db/sql/formula/function_item.h"

class OBL_Item_Func_Neg : public OBL_Item_Func_Double {
 public:
  using OBL_Item_Func_Double::OBL_Item_Func_Double;
  double GetDouble(RecID record) override;
};

// An operator with two operands. In a - b - c the second minus has the first one as its left
// operand; such a chain can be very long, so it is computed in a loop, beginning with a.
template <class Base>
class OBL_OperatorChain : public Base {
 public:
  explicit OBL_OperatorChain(OBL_ItemList arguments) : Base(std::move(arguments)) {
    if (auto* const left = dynamic_cast<OBL_OperatorChain*>(&this->GetArgument(0))) {
      left->mNext = this;
      mFirst = left->mFirst;
    }
  }

  i32 GetLong(RecID record) override { return Compute<i32>(record); }
  i64 GetLLong(RecID record) override { return Compute<i64>(record); }

 protected:
  template <class T>
  T Compute(RecID record) {
    T value = mFirst->template Ask<T>(0, record);
    if (!mFirst->mIsNull) {
      for (OBL_OperatorChain* link = mFirst;; link = link->mNext) {
        const T right = link->template Ask<T>(1, record);
        if (link->mIsNull) break;
        value = link->Combine(value, right);
        if (link == this) return value;
      }
    }
    this->mIsNull = true;
    return 0;
  }

  virtual i32 Combine(i32 left, i32 right) const = 0;
  virtual i64 Combine(i64 left, i64 right) const = 0;
  virtual double Combine(double /*left*/, double /*right*/) const { return 0; }

 private:
  OBL_OperatorChain* mFirst = this;
  OBL_OperatorChain* mNext = nullptr;  // null for the last one
};

// Integers wrap around. Dividing by 0 gives 0. As a text the result is that of the doubles.
class OBL_Item_Func_Oper : public OBL_OperatorChain<OBL_Item_Func> {
 public:
  explicit OBL_Item_Func_Oper(OBL_ItemList arguments);
  double GetDouble(RecID record) override { return Compute<double>(record); }
  char* GetString(RecID record, char* buffer, u32 size) override;
};

class OBL_Item_Func_Plus : public OBL_Item_Func_Oper {
 public:
  using OBL_Item_Func_Oper::OBL_Item_Func_Oper;

 protected:
  i32 Combine(i32 left, i32 right) const override;
  i64 Combine(i64 left, i64 right) const override;
  double Combine(double left, double right) const override { return left + right; }
};

class OBL_Item_Func_Minus : public OBL_Item_Func_Oper {
 public:
  using OBL_Item_Func_Oper::OBL_Item_Func_Oper;

 protected:
  i32 Combine(i32 left, i32 right) const override;
  i64 Combine(i64 left, i64 right) const override;
  double Combine(double left, double right) const override { return left - right; }
};

class OBL_Item_Func_Mult : public OBL_Item_Func_Oper {
 public:
  using OBL_Item_Func_Oper::OBL_Item_Func_Oper;

 protected:
  i32 Combine(i32 left, i32 right) const override;
  i64 Combine(i64 left, i64 right) const override;
  double Combine(double left, double right) const override { return left * right; }
};

class OBL_Item_Func_Div : public OBL_Item_Func_Oper {
 public:
  using OBL_Item_Func_Oper::OBL_Item_Func_Oper;

 protected:
  i32 Combine(i32 left, i32 right) const override;
  i64 Combine(i64 left, i64 right) const override;
  double Combine(double left, double right) const override;
};

// The remainder has the sign of the left operand.
class OBL_Item_Func_Mod : public OBL_Item_Func_Oper {
 public:
  using OBL_Item_Func_Oper::OBL_Item_Func_Oper;

 protected:
  i32 Combine(i32 left, i32 right) const override;
  i64 Combine(i64 left, i64 right) const override;
  double Combine(double left, double right) const override;
};

// Of the count the low 5 bits matter, for GetLLong the low 6.
class OBL_Item_Func_ShiftLeft : public OBL_OperatorChain<OBL_Item_Func_Int> {
 public:
  using OBL_OperatorChain<OBL_Item_Func_Int>::OBL_OperatorChain;

 protected:
  i32 Combine(i32 left, i32 right) const override;
  i64 Combine(i64 left, i64 right) const override;
};

// Keeps the sign.
class OBL_Item_Func_ShiftRight : public OBL_OperatorChain<OBL_Item_Func_Int> {
 public:
  using OBL_OperatorChain<OBL_Item_Func_Int>::OBL_OperatorChain;

 protected:
  i32 Combine(i32 left, i32 right) const override { return left >> (right & 31); }
  i64 Combine(i64 left, i64 right) const override { return left >> (right & 63); }
};
