// Texts of a bounded length in slots of a fixed width.
#pragma once

#include <string_view>
#include <vector>

#include "db/kernel/base/language.h"
#include "db/kernel/field/base_field.h"
#include "db/kernel/field/string_keys.h"

// A value is a text with a zero byte after it; longer texts are cut to the field's maximum length.
// In place of a text a field can hold raw data: a u16 length and that many bytes.
//
// The texts are ordered by the field's language. The field is indexed by its whole texts or, with
// IndexByWords, by their words: then values are searched for as words. Such a field is never
// Unique.
class BF_STRING : public FBL_BaseField {
 public:
  BF_STRING(const char* name, u16 maxLength, u16 flags);
  ~BF_STRING() override;

  u16 GetMaxLength() const { return mMaxLength; }
  // Rewrites the stored values, which may be cut. 344 and nothing changed when the values of a
  // Unique field would no longer differ; 627 for a length that the kind can't have.
  void SetMaxLength(u16 length, bool store);

  const FBL_Language& GetLanguage() const { return *mProperties->language; }
  // The index is built anew when next used.
  void SetLanguage(FBL_Language* language, bool store) { SetTextLanguage(*this, language, store); }
  void SetLanguageByName(const char* name, bool store) {
    SetLanguage(FindOrAddLanguage(name), store);
  }

  void SetText(std::string_view text);  // ends at its first zero byte

  // The raw data, at most size bytes; returns their number. At most GetMaxLength - 2 are kept.
  u16 GetString(void* out, u16 size) const;
  void SetString(const void* data, u16 length);
  using FBL_BaseField::GetString;

  void CopyKindProperties(FBL_BaseField& source) override;
  u32 GetValueSize() const override { return mMaxLength + 1u; }
  u32 GetMaxTextLength() const override { return mMaxLength; }
  void SetValue(const void* value) override;
  void AssignFromField(FBL_BaseField& source) override;
  void SetFromText(const char* text) override;
  FBL_String ParseValueText(const char*& cursor) override;
  u32 LoadRecord(RecID record, void* out = nullptr) override;  // counts the zero byte; 0 for NULL
  bool CalculateMethod(RecID record, void* out) override;

  void SetFlag(u16 mask, bool store) override;
  void ClearFlag(u16 mask, bool store) override;
  void LoadItems(FBL_ItemTable& items) override;
  RecID StoreItems() override;
  void WriteStructure(FBL_FileStream& stream) override;
  void ReadStructure(FBL_FileStream& stream) override;

  // Bounds as for FBL_TextSearch::FindValues.
  std::unique_ptr<FBL_BitSet> FindRange(const void* low, bool includeLow, const void* high,
                                        bool includeHigh) override;
  bool KeepByCondition(const SQL_Condition& node, FBL_BitSet& records) override;
  FBL_RecordLists FindEachValue(std::span<const void* const> values) override;
  bool HasKeyOfItsOwn(const void* value) const override;
  std::unique_ptr<FBL_ArraySet> FindRangeSorted(const void* low, bool includeLow, const void* high,
                                                bool includeHigh) override;
  std::unique_ptr<FBL_BitSet> FindRangeByText(const FBL_String* low, bool includeLow,
                                              const FBL_String* high, bool includeHigh) override;
  std::unique_ptr<FBL_BitSet> FindBeginsWith(const char* text) override;

  i32 Compare(const void* a, const void* b) const override;
  void SwapBytes(void* value, u32 size, bool toMachine) const override;
  void MakeKeys(RecID record, const void* value, FBL_KeyList& keys) override;

 protected:
  BF_STRING(const char* name, u8 typeCode, u16 maxLength, u16 flags);

  void MakeSearchKey(const void* value, FBL_KeyList& keys) override;

  bool IsIndexedByWords() const { return (GetFlags() & kIndexByWords) != 0; }

  // Makes room for values of that length; what still fits of the current one stays.
  virtual void AdoptLength(u16 length);

 private:
  // Field objects over the same values: their lengths change together.
  struct Family : FBL_Sharable {
    std::vector<BF_STRING*> members;
  };
  void Join(const FBL_Handle<Family>& family);
  void Leave();

  void RewriteValues(u16 length);
  FBL_TextSearch MakeSearch();

  FBL_Handle<Family> mFamily;
  std::vector<u8> mBuffer;  // the current value; room for the value form of every subclass
  u16 mMaxLength;
};
