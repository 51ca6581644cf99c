// The number of a record in its table, as a field.
#pragma once

#include "db/kernel/field/base_field.h"

// Nothing is stored, and searches need no index. For them 0 is a number below that of every record.
class F_ID : public FBL_BaseField {
 public:
  explicit F_ID(const char* name);

  u32 GetValueSize() const override { return 4; }
  u32 GetMaxTextLength() const override { return 10; }
  void AssignFromField(FBL_BaseField& /*source*/) override {}
  FBL_String ParseValueText(const char*& /*cursor*/) override { return {}; }  // reads nothing
  u32 LoadRecord(RecID record, void* out = nullptr) override;
  void StoreRecord(RecID /*record*/) override {}
  bool CalculateMethod(RecID record, void* out) override;
  void SetFlag(u16 mask, bool store) override;

  std::unique_ptr<FBL_BitSet> FindRange(const void* low, bool includeLow, const void* high,
                                        bool includeHigh) override;
  std::unique_ptr<FBL_ArraySet> FindRangeSorted(const void* low, bool includeLow, const void* high,
                                                bool includeHigh) override;
  std::unique_ptr<FBL_BitSet> FindRangeByText(const FBL_String* low, bool includeLow,
                                              const FBL_String* high, bool includeHigh) override;
  bool ContainsValue(u32* count) override;

  i32 Compare(const void* a, const void* b) const override;

 private:
  RecID mNumber = 0;  // the current value
};
