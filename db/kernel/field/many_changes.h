// What helps when records are changed all over a table.
#pragma once

#include <optional>

#include "db/kernel/field/base_field.h"

// For as long as it exists, the field's values are read ahead, and the kind puts off what it does
// to keep its files small.
class FBL_ManyChanges {
 public:
  explicit FBL_ManyChanges(FBL_BaseField& field) : mField(field) {
    if (FBL_EmbededFile* const values = field.GetProperties().files.values.get()) {
      mAhead.emplace(*values, 0, values->GetLength(), kReadAhead);
    }
    mField.BeginManyChanges();
  }
  FBL_ManyChanges(const FBL_ManyChanges&) = delete;
  FBL_ManyChanges& operator=(const FBL_ManyChanges&) = delete;
  ~FBL_ManyChanges() { mField.EndManyChanges(); }

 private:
  static constexpr u32 kReadAhead = 262'144;

  FBL_BaseField& mField;
  std::optional<FBL_PrefetchScope> mAhead;
};
