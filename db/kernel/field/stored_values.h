// What formulas read.
#pragma once

#include "db/kernel/base/integers.h"

// Formulas read the fields' current values for the current record: those may not be stored yet, or
// another object may have changed the record since. For a scope they get the stored ones for every
// record, as keys of an index need them.
class FBL_StoredValues {
 public:
  explicit FBL_StoredValues(bool areWanted = true) : mAreWanted(areWanted) { sScopes += areWanted; }
  FBL_StoredValues(const FBL_StoredValues&) = delete;
  FBL_StoredValues& operator=(const FBL_StoredValues&) = delete;
  ~FBL_StoredValues() { sScopes -= mAreWanted; }

  static bool AreWanted() { return sScopes != 0; }

 private:
  static thread_local u32 sScopes;  // that want them
  const bool mAreWanted;
};
