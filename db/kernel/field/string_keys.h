// Keys of texts in an index, and searches among them: for every kind of field that holds texts.
//
// A key is a length byte and that many characters: the first 255 of a text, or one of its words.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string_view>

#include "db/kernel/base/language.h"
#include "db/kernel/field/base_field.h"

constexpr u32 kMaxKeyText = 255;

// The keys of a text: one for each of its different words, or a single one. A text without words
// has no keys by words.
void AddTextKeys(std::string_view text, bool byWords, const FBL_Language& language,
                 FBL_KeyList& keys);

// For fields of texts, with all that lie over the same values.
void SetTextLanguage(FBL_BaseField& field, FBL_Language* language, bool store);

// Before flags are set: a field that is indexed by words, or becomes so now, is never Unique.
// Returns the flags that are left.
u16 PrepareTextFlags(FBL_BaseField& field, u16 mask, bool store);

// In the order of the field's language. By words it has no place for each record.
class FBL_TextIndex : public FBL_FieldIndex {
 public:
  explicit FBL_TextIndex(FBL_BaseField& field)
      : FBL_FieldIndex(field), mLanguage(field.GetProperties().language) {}

  std::unique_ptr<FBL_SecondaryIndex> CreateIndexObject(bool unique) override;
  u32 GetKeyLength(const void* key) const override { return *static_cast<const u8*>(key) + 1u; }
  u32 GetMaxKeyLength() const override { return kMaxKeyText; }
  i32 CompareKeys(const void* a, const void* b) const override;
  u64 GetRank(const void* key) const override;
  void SwapKey(void* key, bool toMachine) const override;

  bool HasOrder() const override { return !IsByWords(); }

 private:
  bool IsByWords() const { return (mField.GetFlags() & kIndexByWords) != 0; }

  FBL_Language* const& mLanguage;  // the field's, which can be replaced
};

// Finds the records of a field by their texts. A missing bound is open. Sorted results are in the
// order of the texts, each record once; by words it stands where its first word found stands.
class FBL_TextSearch {
 public:
  using Bound = std::optional<std::string_view>;

  // The whole text of a record. Where keys hold the beginnings of texts only, it tells apart those
  // that begin alike.
  using TextReader = std::function<FBL_String(RecID)>;

  // Makes the field Indexed if it isn't. Without a reader the keys are words.
  FBL_TextSearch(FBL_BaseField& field, const FBL_Language& language, TextReader readText);

  std::unique_ptr<FBL_BitSet> FindRange(Bound low, bool includeLow, Bound high, bool includeHigh);
  std::unique_ptr<FBL_ArraySet> FindRangeSorted(Bound low, bool includeLow, Bound high,
                                                bool includeHigh);

  // As fields take their bounds: texts with a zero byte. The same pointer for both, with the lower
  // one included and the upper one not, finds the texts that begin with that one; with any other
  // choice those that equal it.
  std::unique_ptr<FBL_BitSet> FindValues(const void* low, bool includeLow, const void* high,
                                         bool includeHigh);
  std::unique_ptr<FBL_ArraySet> FindValuesSorted(const void* low, bool includeLow, const void* high,
                                                 bool includeHigh);
  static Bound BoundOf(const void* text) {
    return text ? Bound(static_cast<const char*>(text)) : std::nullopt;
  }

  // Letter case counts.
  std::unique_ptr<FBL_BitSet> FindBeginsWith(std::string_view prefix);
  std::unique_ptr<FBL_ArraySet> FindBeginsWithSorted(std::string_view prefix);

 private:
  std::unique_ptr<FBL_BitSet> MakeEmptySet() const;
  std::unique_ptr<FBL_BitSet> FindWronglyTaken(Bound low, bool includeLow, Bound high,
                                               bool includeHigh);

  FBL_BaseField& mField;
  const FBL_Language& mLanguage;
  TextReader mReadText;
  FBL_SecondaryIndex* mIndex;  // null for fields that can't have one: they find nothing
};
