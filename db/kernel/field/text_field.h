// Texts of any length.
#pragma once

#include "db/kernel/base/language.h"
#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/string_keys.h"

// The text is the BLOB value, without a zero byte after it. XML text is in hexadecimal digits, as
// for every BLOB.
//
// The field can be Indexed: by the first 255 characters of its texts, or by their words with
// IndexByWords; then it is never Unique. An empty text has no key. Searches take a text with a zero
// byte after it. They find an empty text only when they look for one, and then also the records
// without a value.
class BF_TEXT : public BF_BLOB {
 public:
  BF_TEXT(const char* name, u16 flags);

  const FBL_Language& GetLanguage() const { return *mProperties->language; }
  // The index is built anew when next used.
  void SetLanguage(FBL_Language* language, bool store) { SetTextLanguage(*this, language, store); }
  void SetLanguageByName(const char* name, bool store) {
    SetLanguage(FindOrAddLanguage(name), store);
  }

  char* ValueToText(char* out, u32 size) override;
  std::unique_ptr<FBL_String> GetString(u32 maxLength) override;  // null without a value
  void SetFromText(const char* text) override;
  FBL_String ParseValueText(const char*& cursor) override;  // ends at a quote

  void LoadOldValue() override;
  bool IsChanged() override;

  void SetFlag(u16 mask, bool store) override;
  void ClearFlag(u16 mask, bool store) override;
  void LoadItems(FBL_ItemTable& items) override;
  RecID StoreItems() override;
  void WriteStructure(FBL_FileStream& stream) override;
  void ReadStructure(FBL_FileStream& stream) override;

  std::unique_ptr<FBL_BitSet> FindValue(const void* text) override;
  std::unique_ptr<FBL_ArraySet> FindValueSorted(const void* text) override;
  // Bounds as for FBL_TextSearch::FindValues.
  std::unique_ptr<FBL_BitSet> FindRange(const void* low, bool includeLow, const void* high,
                                        bool includeHigh) override;
  std::unique_ptr<FBL_ArraySet> FindRangeSorted(const void* low, bool includeLow, const void* high,
                                                bool includeHigh) override;
  std::unique_ptr<FBL_BitSet> FindRangeByText(const FBL_String* low, bool includeLow,
                                              const FBL_String* high, bool includeHigh) override;
  std::unique_ptr<FBL_BitSet> FindBeginsWith(const char* text) override;

  i32 Compare(const void* a, const void* b) const override;  // two texts
  void MakeKeys(RecID record, const void* value, FBL_KeyList& keys) override;

 protected:
  void ConvertContent(void* bytes, u32 length, bool toMachine) const override;
  void MakeSearchKey(const void* value, FBL_KeyList& keys) override;

 private:
  bool IsIndexedByWords() const { return (GetFlags() & kIndexByWords) != 0; }
  void AddKeys(RecID record, const void* value, bool byWords, FBL_KeyList& keys);
  FBL_TextSearch MakeSearch(FBL_TextSearch::Bound low, FBL_TextSearch::Bound high);
  std::unique_ptr<FBL_BitSet> FindEmptyTexts();

  std::optional<FBL_String> mOldText;  // of a calculated field, while it has an old value
};
