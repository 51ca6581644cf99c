// Bytes of a bounded number.
#pragma once

#include <span>

#include "db/kernel/field/var_char_field.h"

// A value is a u16 length, as many bytes, and zeros up to GetValueSize. As text it is written in
// hexadecimal digits; ValueToText gives the bytes themselves.
//
// Binary fields are never Indexed or Unique. Searches look at every value, and their sorted results
// are in the order of the records.
template <class Base>
class FBL_BinaryField : public Base {
 public:
  std::span<const u8> GetData() const;  // of the current value
  void SetData(const void* data, u32 length);

  u32 GetValueSize() const override { return this->GetMaxLength() + 2u; }
  void SetValue(const void* value) override;
  void AssignFromField(FBL_BaseField& source) override;
  char* ValueToText(char* out, u32 size) override;
  std::unique_ptr<FBL_String> GetString(u32 maxLength) override;  // empty for NULL
  std::unique_ptr<FBL_String> GetXmlString(u32 indent) override;  // the same
  void SetFromText(const char* text) override;
  void SetFromUTF8(FBL_String& text) override;
  bool CalculateMethod(RecID record, void* out) override;
  void SetFlag(u16 mask, bool store) override;

  std::unique_ptr<FBL_BitSet> FindRange(const void* low, bool includeLow, const void* high,
                                        bool includeHigh) override;
  bool KeepByCondition(const SQL_Condition& /*node*/, FBL_BitSet& /*records*/) override {
    return false;
  }
  bool HasKeyOfItsOwn(const void* /*value*/) const override { return false; }
  std::unique_ptr<FBL_ArraySet> FindRangeSorted(const void* low, bool includeLow, const void* high,
                                                bool includeHigh) override;
  std::unique_ptr<FBL_BitSet> FindRangeByText(const FBL_String* low, bool includeLow,
                                              const FBL_String* high, bool includeHigh) override;
  std::unique_ptr<FBL_BitSet> FindBeginsWith(const char* /*text*/) override { return nullptr; }
  bool ContainsValue(u32* count) override;
  std::unique_ptr<FBL_BitSet> FindByRegEx(const char* pattern, bool caseSensitive) override;

  i32 Compare(const void* a, const void* b) const override;  // as bytes; the shorter one first
  void SwapBytes(void* value, u32 size, bool toMachine) const override;

 protected:
  FBL_BinaryField(const char* name, u8 typeCode, u16 maxLength, u16 flags);

  void AdoptLength(u16 length) override;
};

extern template class FBL_BinaryField<BF_STRING>;
extern template class FBL_BinaryField<BF_VarChar>;

// In slots of a fixed width, which hold the whole value form.
class BF_FixedBinary : public FBL_BinaryField<BF_STRING> {
 public:
  BF_FixedBinary(const char* name, u16 maxLength, u16 flags);
  u32 LoadRecord(RecID record, void* out = nullptr) override;
};

// The file of a VarChar field, with the bytes only.
class BF_VarBinary : public FBL_BinaryField<BF_VarChar> {
 public:
  BF_VarBinary(const char* name, u16 maxLength, u16 flags);

 protected:
  u32 ReadStored(FBL_VarCharFile& file, RecID record, u8* value) const override;
  void WriteStored(FBL_VarCharFile& file, RecID record, const u8* value) const override;
};
