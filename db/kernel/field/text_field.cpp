// The system item "Language" tells the name of the language. In structure streams a u16 follows
// that isn't used.
#include "db/kernel/field/text_field.h"

#include <algorithm>

#include "db/kernel/field/character_table.h"
#include "db/kernel/field/field_items.h"

namespace {

// As a length limit it cuts nothing off.
constexpr u32 kWhole = 0xFFFFFFFF;

// The view points into the vector, so it must become an FBL_String before a temporary vector goes
// at the end of the statement.
std::string_view TextOf(const std::vector<u8>& bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// The texts lie apart from the records.
class LongTextIndex : public FBL_TextIndex {
 public:
  using FBL_TextIndex::FBL_TextIndex;
  void CollectKeys(FBL_FieldSorter& sorter, FBL_Task& task, const FBL_BitSet* records) override {
    // Declared out here so that the prefetch lasts until the base class has gone through the
    // records. It stays empty when there is no file of texts.
    std::optional<FBL_PrefetchScope> prefetch;
    if (FBL_EmbededFile* const texts = mField.GetFiles().second.get()) {
      prefetch.emplace(*texts, 0, texts->GetLength());
    }
    FBL_TextIndex::CollectKeys(sorter, task, records);
  }
};

}  // namespace

BF_TEXT::BF_TEXT(const char* name, u16 flags) : BF_BLOB(name, kTypeText, flags) {
  if (mProperties) mProperties->language = FindOrAddLanguage("ASCII");
  UseIndex<LongTextIndex>();
  // Sends the flags of construction through PrepareTextFlags as well.
  BF_TEXT::SetFlag(flags, false);
}

// ---- The current value

void BF_TEXT::ConvertContent(void* bytes, u32 length, bool toMachine) const {
  if (!GetBlobFile()->IsSwapped()) return;
  if (toMachine) {
    FBL_ForeignCharsToNative(bytes, length);
  } else {
    FBL_NativeCharsToForeign(bytes, length);
  }
}

std::unique_ptr<FBL_String> BF_TEXT::GetString(u32 maxLength) {
  RequireOwnKey();
  if (HasMethod()) {
    auto text = EvaluateText(mCurrentRecID, maxLength);
    return text ? std::make_unique<FBL_String>(std::move(*text)) : nullptr;
  }
  if (IsNull()) return nullptr;
  // The value in the record isn't the text but the number by which ReadContent gets it.
  return std::make_unique<FBL_String>(TextOf(ReadContent(mNumber, maxLength)));
}

char* BF_TEXT::ValueToText(char* out, u32 size) {
  // Without room for the zero byte nothing is written. Otherwise the result points to that byte,
  // and a missing value gives an empty text.
  if (size == 0) return out;
  const auto text = GetString(size - 1);
  char* const end = text ? out + text->View().copy(out, size - 1) : out;
  *end = 0;
  return end;
}

void BF_TEXT::SetFromText(const char* text) {
  if (!text) text = "";
  WriteData(text, static_cast<u32>(std::strlen(text)), 0);
}

FBL_String BF_TEXT::ParseValueText(const char*& cursor) {
  // Stops before the first quote of either kind, or at the end of the text, and leaves the cursor
  // there for the caller.
  const FBL_String text(std::string_view(cursor, std::strcspn(cursor, "'\"")));
  cursor += text.Length();
  return text;
}

void BF_TEXT::LoadOldValue() {
  BF_BLOB::LoadOldValue();
  // The old value of a calculated field doesn't hold its text, so the text is worked out now,
  // before the fields it depends on change. AddKeys needs it later to find the keys to remove.
  mOldText = HasMethod() ? EvaluateText(mCurrentRecID, kWhole) : std::nullopt;
}

bool BF_TEXT::IsChanged() {
  if (!HasMethod()) return BF_BLOB::IsChanged();
  // No text and an empty text count as different here.
  return EvaluateText(mCurrentRecID, kWhole) != mOldText;
}

// ---- Flags and stored descriptions

void BF_TEXT::SetFlag(u16 mask, bool store) {
  if (mProperties) AddFlags(PrepareTextFlags(*this, mask & ~kNullable, store), store);
}

void BF_TEXT::ClearFlag(u16 mask, bool store) {
  if (!mProperties) return;
  // The index holds words, which can't serve as keys of whole texts. It is dropped only if the
  // flag was set and is now cleared.
  if (mask & GetFlags() & kIndexByWords) GetIndex().DropIndexFile();
  BF_BLOB::ClearFlag(mask, store);
}

void BF_TEXT::LoadItems(FBL_ItemTable& items) {
  BF_BLOB::LoadItems(items);
  mProperties->language =
      FindOrAddLanguage(items.GetItemValue(mProperties->itemRow, kItemLanguage).CString());
}

RecID BF_TEXT::StoreItems() {
  const RecID row = BF_BLOB::StoreItems();
  // Row 0 means that the base class stored no row to add the language to.
  if (row != 0) GetItemTable()->SetValue(row, kItemLanguage, GetLanguage().GetName().CString());
  return row;
}

void BF_TEXT::WriteStructure(FBL_FileStream& stream) {
  BF_BLOB::WriteStructure(stream);
  // ReadStructure takes these two bytes off again; without them it would read whatever follows two
  // bytes off.
  stream.WriteU16(0);
}

void BF_TEXT::ReadStructure(FBL_FileStream& stream) {
  BF_BLOB::ReadStructure(stream);
  stream.ReadU16();
  // The stream doesn't carry the language.
  mProperties->language = GetDefaultLanguage();
}

// ---- Searches

// A text longer than a key is told apart from those that begin alike; a shorter one finds them.
FBL_TextSearch BF_TEXT::MakeSearch(FBL_TextSearch::Bound low, FBL_TextSearch::Bound high) {
  FBL_TextSearch::TextReader readText;
  const auto isLong = [](FBL_TextSearch::Bound bound) {
    return bound && bound->size() > kMaxKeyText;
  };
  if (!IsIndexedByWords() && (isLong(low) || isLong(high))) {
    readText = [this](RecID record) {
      if (HasMethod()) return EvaluateText(record, kWhole).value_or(FBL_String());
      // Loads into a local number, so that the current value stays as it is.
      u32 chain = 0;
      LoadRecord(record, &chain);
      return FBL_String(TextOf(ReadContent(chain, kWhole)));
    };
  }
  return FBL_TextSearch(*this, GetLanguage(), std::move(readText));
}

// They are among those that the index has no keys for.
std::unique_ptr<FBL_BitSet> BF_TEXT::FindEmptyTexts() {
  if (!mTable) return std::make_unique<FBL_BitSet>(0);
  // A search without bounds gives the records that have a key. Inverted, it also includes numbers
  // without a record, which the next step takes out. What remains may still have a text: "..." has
  // no key in an index by words, so the loop looks at the contents.
  auto found = MakeSearch({}, {}).FindRange({}, false, {}, false);
  found->Invert();
  found->AndWith(*mTable->GetAllRecords());
  for (RecID record = found->NextItem(0); record != 0; record = found->NextItem(record)) {
    if (HasMethod()) {
      // One character is enough to tell.
      const auto text = EvaluateText(record, 1);
      if (text && !text->IsEmpty()) found->Remove(record);
    } else {
      u32 chain = 0;
      LoadRecord(record, &chain);
      if (GetContentSize(chain) != 0) found->Remove(record);
    }
  }
  return found;
}

std::unique_ptr<FBL_BitSet> BF_TEXT::FindValue(const void* text) {
  if (text) return FindRange(text, true, text, true);
  const auto current = GetString(kWhole);
  // Null asks for the current value. The second call gets a text, so it goes no deeper, and a
  // missing value is looked for as an empty text.
  return FindValue(current ? current->CString() : "");
}

std::unique_ptr<FBL_ArraySet> BF_TEXT::FindValueSorted(const void* text) {
  if (text) return FindRangeSorted(text, true, text, true);
  const auto current = GetString(kWhole);
  return FindValueSorted(current ? current->CString() : "");
}

std::unique_ptr<FBL_BitSet> BF_TEXT::FindRange(const void* low, bool includeLow, const void* high,
                                               bool includeHigh) {
  const FBL_TextSearch::Bound from = FBL_TextSearch::BoundOf(low),
                              to = FBL_TextSearch::BoundOf(high);
  // Only when both bounds are given and empty. With just one of them empty, the search goes by the
  // keys, which empty texts lack.
  if (from && to && from->empty() && to->empty()) return FindEmptyTexts();
  return MakeSearch(from, to).FindValues(low, includeLow, high, includeHigh);
}

std::unique_ptr<FBL_ArraySet> BF_TEXT::FindRangeSorted(const void* low, bool includeLow,
                                                       const void* high, bool includeHigh) {
  const FBL_TextSearch::Bound from = FBL_TextSearch::BoundOf(low),
                              to = FBL_TextSearch::BoundOf(high);
  if (from && to && from->empty() && to->empty()) {
    return std::make_unique<FBL_ArraySet>(*FindEmptyTexts());
  }
  return MakeSearch(from, to).FindValuesSorted(low, includeLow, high, includeHigh);
}

std::unique_ptr<FBL_BitSet> BF_TEXT::FindRangeByText(const FBL_String* low, bool includeLow,
                                                     const FBL_String* high, bool includeHigh) {
  return FindRange(low ? low->CString() : nullptr, includeLow, high ? high->CString() : nullptr,
                   includeHigh);
}

std::unique_ptr<FBL_BitSet> BF_TEXT::FindBeginsWith(const char* text) {
  const FBL_TextSearch::Bound start = FBL_TextSearch::BoundOf(text ? text : "");
  // The start is also given as a bound, so that one longer than a key gets compared with whole
  // texts.
  return MakeSearch(start, {}).FindBeginsWith(*start);
}

// ---- The index

i32 BF_TEXT::Compare(const void* a, const void* b) const {
  // Both texts must be given, as the bounds are used without a test for null.
  return GetLanguage().Compare(*FBL_TextSearch::BoundOf(a), *FBL_TextSearch::BoundOf(b));
}

void BF_TEXT::MakeKeys(RecID record, const void* value, FBL_KeyList& keys) {
  AddKeys(record, value, IsIndexedByWords(), keys);
}

void BF_TEXT::MakeSearchKey(const void* value, FBL_KeyList& keys) {
  // What is looked for stays one key even if the index is by words, so "to be" isn't split into
  // two.
  AddKeys(mCurrentRecID, value, false, keys);
}

// Of a calculated field the value only tells whether it is the one kept aside.
void BF_TEXT::AddKeys(RecID record, const void* value, bool byWords, FBL_KeyList& keys) {
  // Words may stand anywhere in the text, while a key of the whole text needs only its beginning.
  const u32 length = byWords ? kWhole : kMaxKeyText;
  FBL_String text;
  if (!HasMethod()) {
    text = TextOf(ReadContent(Load<u32>(value), length));
  } else if (mHasOldValue && value == mOldValue.data()) {
    text = mOldText.value_or(FBL_String());
  } else {
    text = EvaluateText(record, length).value_or(FBL_String());
  }
  const std::string_view whole = text;
  // Searches take texts that end at a zero byte, so "ab", a zero byte and "cd" gets the key "ab".
  // Without a zero byte find gives npos, which keeps everything.
  const std::string_view kept = byWords ? whole : whole.substr(0, whole.find('\0'));
  if (!kept.empty()) AddTextKeys(kept, byWords, GetLanguage(), keys);
}
