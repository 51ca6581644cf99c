// True or false: one bit for each record.
#pragma once

#include "db/kernel/field/base_field.h"

// The bits are in an FBL_BitSetFile without a header; beyond its end records are false. They serve
// as the index too, so the field is always Indexed but has no index object; it is never Unique or
// Nullable.
class BF_BOOL : public FBL_BaseField {
 public:
  BF_BOOL(const char* name, u16 flags);

  // Replaces the stored bits from record 1 on, 8 by each byte, lowest bit first; what goes beyond
  // the present ones is left out. The current value stays as it is.
  void SetColumn(const void* bytes, u32 size);

  u32 GetValueSize() const override { return 1; }
  u32 GetMaxTextLength() const override { return 5; }
  void SetValue(const void* value) override;
  void AssignFromField(FBL_BaseField& source) override;
  FBL_String ParseValueText(const char*& cursor) override;
  u32 LoadRecord(RecID record, void* out = nullptr) override;
  void StoreRecord(RecID record) override;
  bool CalculateMethod(RecID record, void* out) override;
  void SetFlag(u16 mask, bool store) override;
  void ClearFlag(u16 mask, bool store) override;

  // Between equal bounds lies that value, also when they are excluded.
  std::unique_ptr<FBL_BitSet> FindRange(const void* low, bool includeLow, const void* high,
                                        bool includeHigh) override;
  std::unique_ptr<FBL_ArraySet> FindRangeSorted(const void* low, bool includeLow, const void* high,
                                                bool includeHigh) override;
  std::unique_ptr<FBL_BitSet> FindRangeByText(const FBL_String* low, bool includeLow,
                                              const FBL_String* high, bool includeHigh) override;
  bool ContainsValue(u32* count) override;

  i32 Compare(const void* a, const void* b) const override;
  void SetRecordCount(u32 maxRecID) override;
  bool DiagnoseRecords(FBL_String& details, bool verbose) override;

 protected:
  std::unique_ptr<FBL_EmbededFile> MakeValueFile(FBL_DataFile& container, FBL_FileId id) override {
    return std::make_unique<FBL_BitSetFile>(container, id, 0);
  }

 private:
  class Index;

  FBL_BitSetFile* GetBits() const;  // null for calculated fields
  std::unique_ptr<FBL_BitSet> FindTrue();

  u8 mBit = 0;  // the current value
};
