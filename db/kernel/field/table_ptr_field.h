// Numbers of records in another table.
#pragma once

#include "db/kernel/field/numeric_field.h"

// 0 points nowhere. The field is always Indexed and never becomes Nullable.
//
// Unique makes sure that no two records point to the same one; any number may point nowhere. Such
// records have no key in the unique index: searches whose range includes 0 look at the values.
class BF_TablePTR : public BF_ULONG {
 public:
  // The target, which may be null, must outlive the field or be replaced before it goes.
  BF_TablePTR(const char* name, FBL_FieldTable* target, u16 flags);

  FBL_FieldTable* GetTargetTable() const { return mTarget; }
  void SetTargetTable(FBL_FieldTable* target) { mTarget = target; }
  void SetValueFromTable(const FBL_FieldTable& table);  // points to its current record

  void CopyKindProperties(FBL_BaseField& source) override;
  void SetFlag(u16 mask, bool store) override;
  void ClearFlag(u16 mask, bool store) override;

  std::unique_ptr<FBL_BitSet> FindRange(const void* low, bool includeLow, const void* high,
                                        bool includeHigh) override;
  std::unique_ptr<FBL_ArraySet> FindRangeSorted(const void* low, bool includeLow, const void* high,
                                                bool includeHigh) override;
  bool KeepByCondition(const SQL_Condition& /*node*/, FBL_BitSet& /*records*/) override {
    return false;  // a pointer to nothing is stored in more than one way
  }
  bool HasKeyOfItsOwn(const void* value) const override { return Load<u32>(value) != 0; }
  bool ContainsValue(u32* count) override;
  void IndexRemove(RecID record) override;

  void MakeKeys(RecID record, const void* value, FBL_KeyList& keys) override;

 protected:
  BF_TablePTR(const char* name, u8 typeCode, FBL_FieldTable* target, u16 flags);

 private:
  bool IsUnlinkedAmong(const void* low, bool includeLow, const void* high, bool includeHigh) const;
  std::unique_ptr<FBL_BitSet> FindUnlinked();

  FBL_FieldTable* mTarget;
};
