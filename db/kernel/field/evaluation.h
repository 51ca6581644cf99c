// Computing the formula of a calculated field, for the kinds.
#pragma once

#include <cstring>

#include "db/kernel/field/base_field.h"

// Marks a formula as being computed for a scope.
class FBL_EvaluationMark {
 public:
  explicit FBL_EvaluationMark(FBL_FieldProperties& properties) : mFlag(properties.isEvaluating) {
    mFlag = true;
  }
  FBL_EvaluationMark(const FBL_EvaluationMark&) = delete;
  FBL_EvaluationMark& operator=(const FBL_EvaluationMark&) = delete;
  ~FBL_EvaluationMark() { mFlag = false; }

 private:
  bool& mFlag;
};

template <class F>
bool FBL_BaseField::Evaluate(void* out, F&& compute) {
  FBL_FieldProperties& properties = *mProperties;
  OBL_Item* const method = GetMethod();
  const bool isNowhere = mComputesFromStored && mCurrentRecID == 0;
  if (method && !properties.isEvaluating && !isNowhere) {
    const FBL_EvaluationMark mark(properties);
    const FBL_StoredValues formulaInput(mComputesFromStored);
    compute(*method);
    if (!method->IsNull()) return true;
  }
  std::memset(out, 0, GetValueSize());
  return false;
}
