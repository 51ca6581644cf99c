/*
 * Turns texts into index keys, orders those keys by language and searches among them. A key holds
 * 255 characters at most, so a search first asks the index and then, where a bound fills its key,
 * reads whole texts to drop records that only look right. By words there is no text reader: the
 * keys alone decide, and a record found under several words is reduced to one entry. Changes of
 * language or flags drop the index when its keys no longer fit.
 */
#include "db/kernel/field/string_keys.h"

#include "db/kernel/field/character_table.h"
#include "db/kernel/field/field_items.h"
#include "db/kernel/field/word_list.h"

namespace {

// The length byte is read as unsigned, or lengths above 127 would turn negative. The view points
// into the key and holds no longer than it.
std::string_view TextOfKey(const void* key) {
  const char* const bytes = static_cast<const char*>(key);
  return {bytes + 1, static_cast<u8>(bytes[0])};
}

// Whether other texts can have the same key.
bool IsCut(FBL_TextSearch::Bound text) {
  // At exactly 255 nothing is lost, but a text of 300 characters that begins with these has the
  // same key, hence >= and not >.
  return text && text->size() >= kMaxKeyText;
}

// The key of a text to search for, if there is one.
class SearchKey {
 public:
  // The key lies in this object's own list, so it can be used only while the object lives. A
  // missing bound leaves it null, which stands for an open end.
  explicit SearchKey(FBL_TextSearch::Bound text) {
    if (!text) return;
    mKeys.AddText(text->data(), static_cast<u32>(text->size()));
    mKey = mKeys.Keys().front();
  }
  operator const void*() const { return mKey; }

 private:
  FBL_KeyList mKeys;
  const void* mKey = nullptr;
};

}  // namespace

// ---- Keys

void AddTextKeys(std::string_view text, bool byWords, const FBL_Language& language,
                 FBL_KeyList& keys) {
  if (!byWords) return keys.AddText(text.data(), static_cast<u32>(text.size()));
  const FBL_WordList words(text, language);
  for (const std::string_view word : words.Words()) {
    keys.AddText(word.data(), static_cast<u32>(word.size()));
  }
}

void SetTextLanguage(FBL_BaseField& field, FBL_Language* language, bool store) {
  FBL_FieldProperties& properties = field.GetProperties();
  if (!language || language == properties.language) return;
  FBL_WholeChange change(store ? field.GetStoredDataBase() : nullptr);
  // Has to be worked out before the language is replaced. From ASCII to English the order changes
  // and the index goes; between two languages that are both binary, or both not, it stays.
  const bool hasOtherOrder = language->IsBinary() != properties.language->IsBinary();
  // FBL_TextIndex refers to this very pointer, so from here on it compares by the new language.
  properties.language = language;
  if (hasOtherOrder && (field.GetFlags() & kIndexed)) field.GetIndex().DropIndexFile();
  if (!store || !field.MayStoreItems()) return;
  field.GetItemTable()->SetValue(properties.itemRow, kItemLanguage, language->GetName().CString());
  change.Finish();
}

// Reads the flags as they were, so it must run before the new ones are set. If the field only now
// goes by words, its Unique flags are cleared and the index of whole texts is dropped; if it
// already did, the index stays. A mask of kUnique and kIndexByWords comes back as kIndexByWords
// alone.
u16 PrepareTextFlags(FBL_BaseField& field, u16 mask, bool store) {
  constexpr u16 kUniqueFlags = kUnique | kUniqueMark;
  const bool wasByWords = (field.GetFlags() & kIndexByWords) != 0;
  if (!wasByWords && !(mask & kIndexByWords)) return mask;
  if (!wasByWords) {
    field.FBL_BaseField::ClearFlag(kUniqueFlags, store);
    field.GetIndex().DropIndexFile();
  }
  return mask & ~kUniqueFlags;
}

std::unique_ptr<FBL_SecondaryIndex> FBL_TextIndex::CreateIndexObject(bool unique) {
  // Different records may share a word, so an index by words can't be unique.
  return MakeFile(FBL_SecondaryIndex::Kind::kString, unique && !IsByWords());
}

i32 FBL_TextIndex::CompareKeys(const void* a, const void* b) const {
  return mLanguage->Compare(TextOfKey(a), TextOfKey(b));
}

// The first eight characters, where the order is that of their codes.
u64 FBL_TextIndex::GetRank(const void* key) const {
  // A rank of 0 for each key leaves the decision to CompareKeys.
  if (!mLanguage->IsBinary()) return 0;
  const std::string_view text = TextOfKey(key);
  u64 rank = 0;
  for (u32 i = 0; i < sizeof rank; ++i) {
    // "ab" gives 0x6162 followed by six zero bytes. Equal ranks don't mean equal keys: texts may
    // first differ at the ninth character.
    rank = rank << 8 | (i < text.size() ? static_cast<u8>(text[i]) : 0);
  }
  return rank;
}

// The length byte is left alone, as it gives the number of characters in both directions.
void FBL_TextIndex::SwapKey(void* key, bool toMachine) const {
  u8* const bytes = static_cast<u8*>(key);
  if (toMachine) {
    FBL_ForeignCharsToNative(bytes + 1, bytes[0]);
  } else {
    FBL_NativeCharsToForeign(bytes + 1, bytes[0]);
  }
}

// ---- Searches

FBL_TextSearch::FBL_TextSearch(FBL_BaseField& field, const FBL_Language& language,
                               TextReader readText)
    : mField(field),
      mLanguage(language),
      mReadText(std::move(readText)),
      mIndex(field.GetIndex().GetFileForSearch()) {}

// Sized for the highest record, so that FindRange can invert it to get all the others.
std::unique_ptr<FBL_BitSet> FBL_TextSearch::MakeEmptySet() const {
  return std::make_unique<FBL_BitSet>(mField.GetTable() ? mField.GetRecordFile().maxRecID : 0);
}

// The records that have the key of a bound but, with their whole text, lie beyond it.
std::unique_ptr<FBL_BitSet> FBL_TextSearch::FindWronglyTaken(Bound low, bool includeLow, Bound high,
                                                             bool includeHigh) {
  auto wrong = MakeEmptySet();
  // The side is -1 for the lower bound, where texts before it are wrong, and 1 for the upper,
  // where those after it are. Let the bound be 255 letters a and "m": a text of 255 a and "b" is
  // wrong for low but right for high.
  const auto check = [&](std::string_view bound, bool isIncluded, i32 side) {
    const SearchKey key(bound);
    const auto alike = mIndex->FindRange(key, true, key, true);
    for (RecID record = alike->NextItem(0); record != 0; record = alike->NextItem(record)) {
      const i32 order = mLanguage.Compare(mReadText(record), bound);
      const bool isWrong = order == 0 ? !isIncluded : (order < 0) == (side < 0);
      if (isWrong) wrong->Add(record);
    }
  };
  if (IsCut(low)) check(*low, includeLow, -1);
  if (IsCut(high)) check(*high, includeHigh, 1);
  return wrong;
}

std::unique_ptr<FBL_BitSet> FBL_TextSearch::FindRange(Bound low, bool includeLow, Bound high,
                                                      bool includeHigh) {
  if (!mIndex) return MakeEmptySet();
  // A cut bound is searched as included even if it isn't: with 255 letters a excluded below, a
  // text of 256 has the same key and belongs to the result. FindWronglyTaken then names the
  // records to take out.
  const bool needsTexts = mReadText && (IsCut(low) || IsCut(high));
  const SearchKey from(low);
  const SearchKey to(high);
  // The index finds a single value at once: it is told by the same pointer.
  auto found =
      mIndex->FindRange(from, includeLow || (needsTexts && IsCut(low)), low == high ? from : to,
                        includeHigh || (needsTexts && IsCut(high)));
  if (needsTexts) {
    auto right = FindWronglyTaken(low, includeLow, high, includeHigh);
    right->Invert();
    found->AndWith(*right);
  }
  return found;
}

std::unique_ptr<FBL_ArraySet> FBL_TextSearch::FindRangeSorted(Bound low, bool includeLow,
                                                              Bound high, bool includeHigh) {
  if (!mIndex) return std::make_unique<FBL_ArraySet>();
  const bool needsTexts = mReadText && (IsCut(low) || IsCut(high));
  auto found = mIndex->FindRangeSorted(SearchKey(low), includeLow || (needsTexts && IsCut(low)),
                                       SearchKey(high), includeHigh || (needsTexts && IsCut(high)));
  // With whole texts as keys a record has one key, so nothing can repeat and the result stands as
  // it is.
  if (mReadText && !needsTexts) return found;

  // Starting with the wrong records makes the loop leave them out just like those already seen.
  auto done = needsTexts ? FindWronglyTaken(low, includeLow, high, includeHigh) : MakeEmptySet();
  auto once = std::make_unique<FBL_ArraySet>();
  for (const RecID record : found->Items()) {
    if (done->Include(record)) continue;
    once->Append(record);
    done->Add(record);
  }
  return once;
}

std::unique_ptr<FBL_BitSet> FBL_TextSearch::FindValues(const void* low, bool includeLow,
                                                       const void* high, bool includeHigh) {
  const Bound from = BoundOf(low);
  // Pointers are compared, not texts: two separate "abc" with the upper one excluded are an empty
  // range, not a prefix. Null for both means open at both ends.
  if (!low || low != high) return FindRange(from, includeLow, BoundOf(high), includeHigh);
  if (includeLow && !includeHigh) return FindBeginsWith(*from);
  return FindRange(from, true, from, true);
}

std::unique_ptr<FBL_ArraySet> FBL_TextSearch::FindValuesSorted(const void* low, bool includeLow,
                                                               const void* high, bool includeHigh) {
  const Bound from = BoundOf(low);
  if (!low || low != high) return FindRangeSorted(from, includeLow, BoundOf(high), includeHigh);
  if (includeLow && !includeHigh) return FindBeginsWithSorted(*from);
  return FindRangeSorted(from, true, from, true);
}

std::unique_ptr<FBL_BitSet> FBL_TextSearch::FindBeginsWith(std::string_view prefix) {
  if (!mIndex) return MakeEmptySet();
  return std::make_unique<FBL_BitSet>(mField.GetRecordFile().maxRecID,
                                      *FindBeginsWithSorted(prefix));
}

std::unique_ptr<FBL_ArraySet> FBL_TextSearch::FindBeginsWithSorted(std::string_view prefix) {
  auto found = std::make_unique<FBL_ArraySet>();
  if (!mIndex) return found;
  // Keys hold no more than this, so a longer prefix is looked up by its beginning and checked
  // against whole texts below.
  const std::string_view start = prefix.substr(0, kMaxKeyText);
  mIndex->VisitFrom(SearchKey(start), [&](const void* key, std::span<const RecID> records) {
    const std::string_view text = TextOfKey(key);
    // Returning false ends the walk. A key inside the run that doesn't start with the prefix
    // itself, as by letter case, is merely passed over.
    if (!mLanguage.InPrefixRun(text, start)) return false;
    if (text.starts_with(start)) {
      found->AppendItems(records.data(), static_cast<u32>(records.size()));
    }
    return true;
  });
  // Here > is enough: a prefix of exactly 255 lies wholly in the key, so a match there is a true
  // one.
  const bool needsTexts = mReadText && prefix.size() > kMaxKeyText;
  if (mReadText && !needsTexts) return found;

  auto done = MakeEmptySet();
  auto once = std::make_unique<FBL_ArraySet>();
  for (const RecID record : found->Items()) {
    // By words, a record with "red" and "rose" comes up twice for "r"; it keeps its first place.
    if (done->Include(record) || (needsTexts && !mReadText(record).View().starts_with(prefix))) {
      continue;
    }
    once->Append(record);
    done->Add(record);
  }
  return once;
}
