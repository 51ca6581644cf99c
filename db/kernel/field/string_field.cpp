// The value file holds GetMaxLength + 1 bytes for each record: the text and zeros, or raw data. The
// system items "MaxLength" and "Language" tell the rest. In structure streams follows:
//
//   u16 maximum length (one byte below format 292), u16 language (from format 2 on), not used
#include "db/kernel/field/string_field.h"

#include <algorithm>

#include "db/kernel/base/value_text.h"
#include "db/kernel/field/character_table.h"
#include "db/kernel/field/evaluation.h"
#include "db/kernel/field/field_factory.h"
#include "db/kernel/field/field_items.h"
#include "db/kernel/field/regex_formula.h"
#include "db/kernel/field/string_keys.h"

namespace {

constexpr u16 kFirstWithLanguage = 2;
constexpr u16 kFirstWithWideLength = 292;

std::string_view TextOf(const void* value) {
  return static_cast<const char*>(value);
}

}  // namespace

BF_STRING::BF_STRING(const char* name, u16 maxLength, u16 flags)
    : BF_STRING(name, kTypeString, maxLength, flags) {}

BF_STRING::BF_STRING(const char* name, u8 typeCode, u16 maxLength, u16 flags)
    : FBL_BaseField(name, typeCode, kValueFile), mMaxLength(maxLength) {
  if (mProperties) mProperties->language = FindOrAddLanguage("ASCII");
  UseIndex<FBL_TextIndex>();
  // The class is named in these calls because a constructor doesn't reach the overrides of
  // subclasses.
  BF_STRING::SetFlag(flags, false);
  BF_STRING::AdoptLength(maxLength);
  // A field begins in a family of its own; CopyKindProperties moves it into that of its source.
  Join(MakeSharable<Family>());
}

BF_STRING::~BF_STRING() {
  // SetMaxLength on another member would otherwise call a field that is gone.
  Leave();
}

// ---- Length and language

void BF_STRING::Join(const FBL_Handle<Family>& family) {
  Leave();
  mFamily = family;
  mFamily->members.push_back(this);
}

void BF_STRING::Leave() {
  if (mFamily) std::erase(mFamily->members, this);
}

void BF_STRING::CopyKindProperties(FBL_BaseField& source) {
  const auto* const other = dynamic_cast<const BF_STRING*>(&source);
  if (!other) return;
  AdoptLength(other->mMaxLength);
  Join(other->mFamily);
}

// Keeps what still fits of the current value.
void BF_STRING::AdoptLength(u16 length) {
  mMaxLength = length;
  // The first resize cuts and the second adds zeros, so a cut text still ends in one: at length 3,
  // abcdef becomes abc and three zero bytes. The buffer may move, hence the new SetValueStorage.
  mBuffer.resize(length);
  mBuffer.resize(length + 3u);  // the binary kinds keep a length too
  SetValueStorage(mBuffer.data());
}

void BF_STRING::SetMaxLength(u16 length, bool store) {
  if (length == mMaxLength) return;
  FBL_WholeChange change(store ? GetStoredDataBase() : nullptr);
  // The values come first: the conversion reads them through this field, which needs its old
  // length for that, and if it throws, no field object has changed its length yet.
  if (mTable && mProperties->files.values) RewriteValues(length);
  for (BF_STRING* const field : mFamily->members) field->AdoptLength(length);
  if (mOwner && mTable) {
    mOwner->RecompileMethodFields();
    mOwner->DropDependentMethodIndexes(this);  // texts may have been cut
  }
  if (!store || !MayStoreItems()) return;
  GetDataBase()->RunForGood(
      [&] { GetItemTable()->SetIntValue(mProperties->itemRow, kItemMaxLength, length); });
  change.Finish();
}

// A temporary field of the same type and language, but with the new length, receives the converted
// values. Its files then replace those of this field, whose own mMaxLength stays the old one until
// SetMaxLength goes through the family.
void BF_STRING::RewriteValues(u16 length) {
  const std::unique_ptr<FBL_BaseField> made = CreateFieldByType(GetName().CString(), GetTypeCode());
  BF_STRING& resized = dynamic_cast<BF_STRING&>(*made);
  resized.AdoptLength(length);
  resized.mProperties->language = mProperties->language;
  resized.ConvertFrom(*this, length < mMaxLength);  // the keys of longer texts stay as they are
  FBL_FieldProperties& properties = resized.GetProperties();
  mProperties->files.values = std::move(properties.files.values);
  mProperties->files.second = std::move(properties.files.second);
  GetIndex().AttachIndex();
}

// ---- The current value

void BF_STRING::SetText(std::string_view text) {
  // Without a zero byte find gives the largest size_t, which is never the minimum. With a maximum
  // of 3, abcd is stored as abc.
  const size_t length = std::min({text.size(), text.find('\0'), size_t{mMaxLength}});
  std::memmove(mBuffer.data(), text.data(), length);  // it may be the field's own
  std::fill(mBuffer.begin() + length, mBuffer.end(), 0);
  mIsNull = false;
  mHasChanged = true;
}

void BF_STRING::SetValue(const void* value) {
  // A value that fills the slot may lack its zero byte, so no more than mMaxLength bytes are
  // looked at.
  SetText({static_cast<const char*>(value), strnlen(static_cast<const char*>(value), mMaxLength)});
}

void BF_STRING::SetFromText(const char* text) {
  SetText(text ? text : "");
}

u16 BF_STRING::GetString(void* out, u16 size) const {
  // The subtraction is done as int, so maximum lengths of 0 and 1 go below zero and give 0 instead
  // of a huge number.
  const u32 room = std::max(mMaxLength - 2, 0);
  // The slot may hold a text instead, whose first two characters then read as a length. For abc
  // that number is above 20000; with a maximum of 20 it is cut to 18, the room after the length.
  const u32 length = std::min({u32{Load<u16>(mBuffer.data())}, u32{size}, room});
  std::memcpy(out, &mBuffer[2], length);
  return static_cast<u16>(length);
}

void BF_STRING::SetString(const void* data, u16 length) {
  const u32 kept = std::min<u32>(length, std::max(mMaxLength - 2, 0));
  std::fill(mBuffer.begin(), mBuffer.end(), 0);
  if (mMaxLength >= 2) {
    Store<u16>(mBuffer.data(), static_cast<u16>(kept));
    std::memcpy(&mBuffer[2], data, kept);
  }
  mIsNull = false;
  mHasChanged = true;
}

void BF_STRING::AssignFromField(FBL_BaseField& source) {
  source.UpdateCalculatedValue();
  if (source.IsNull()) {
    SetBlank();
    return;
  }
  switch (source.GetTypeCode()) {
    case kTypeString:
    case kTypeVarChar: {
      // With raw data, if there is any.
      const BF_STRING& other = dynamic_cast<const BF_STRING&>(source);
      // Whole slots are copied, as raw data can contain zero bytes. From a maximum of 20 to one of
      // 10 the stored length may still say 18; GetString then returns 8 bytes.
      const u32 length = std::min(mMaxLength, other.mMaxLength);
      std::copy_n(other.mBuffer.begin(), length, mBuffer.begin());
      std::fill(mBuffer.begin() + length, mBuffer.end(), 0);
      mIsNull = false;
      mHasChanged = true;
      break;
    }
    case kTypeText: {
      const auto text = source.GetString(mMaxLength);
      SetText(text ? text->View() : std::string_view());
      break;
    }
    default: {
      // Numbers in full: what doesn't fit is cut afterwards.
      std::vector<char> text(std::max(mMaxLength + 1u, kMaxNumberText));
      const char* const end = source.ValueToText(text.data(), static_cast<u32>(text.size()));
      SetText({text.data(), static_cast<size_t>(end - text.data())});
    }
  }
}

// Reads one value and leaves the cursor behind it. Quotes are optional, either kind closes the
// other, and there is no escape: from 'abc',5 it takes abc and stops at the comma. Without quotes
// it reads up to the next quote or the end.
FBL_String BF_STRING::ParseValueText(const char*& cursor) {
  constexpr const char* kQuotes = "'\"";
  const auto isQuote = [](char c) { return c == '\'' || c == '"'; };
  if (isQuote(*cursor)) ++cursor;
  const size_t length = std::strcspn(cursor, kQuotes);
  const FBL_String text(std::string_view(cursor, length));
  cursor += length;
  if (isQuote(*cursor)) ++cursor;
  return text;
}

// ---- Records

u32 BF_STRING::LoadRecord(RecID record, void* out) {
  FBL_BaseField::LoadRecord(record, out);
  // Only a load into the field itself returns 0, for NULL or record 0. With a buffer of the caller
  // the result is the text's length plus one, so 1 for an empty text.
  if (!out && (mIsNull || record == 0)) return 0;
  u8* const value = out ? static_cast<u8*>(out) : mBuffer.data();
  // Raw data may fill the slot up to here, and the count below needs a zero byte. So out must have
  // room for GetValueSize bytes.
  value[mMaxLength] = 0;
  return static_cast<u32>(TextOf(value).size()) + 1;
}

bool BF_STRING::CalculateMethod(RecID record, void* out) {
  return Evaluate(out, [&](OBL_Item& item) {
    char* const text = static_cast<char*>(out);
    const char* const end = item.GetString(record, text, GetValueSize());
    // Zeros up to the end of the slot, so that no bytes of a former value are left behind the
    // text.
    std::memset(text + (end - text), 0, GetValueSize() - (end - text));
  });
}

void BF_STRING::SwapBytes(void* value, u32 size, bool toMachine) const {
  if (toMachine) {
    FBL_ForeignCharsToNative(value, size);
  } else {
    FBL_NativeCharsToForeign(value, size);
  }
}

// ---- Flags and stored descriptions

void BF_STRING::SetFlag(u16 mask, bool store) {
  if (mProperties) FBL_BaseField::SetFlag(PrepareTextFlags(*this, mask, store), store);
}

void BF_STRING::ClearFlag(u16 mask, bool store) {
  if (!mProperties) return;
  // Tested before the base class clears the flag. Keys of single words are of no use to an index
  // of whole texts, so the file goes.
  if (mask & GetFlags() & kIndexByWords) GetIndex().DropIndexFile();
  FBL_BaseField::ClearFlag(mask, store);
}

void BF_STRING::LoadItems(FBL_ItemTable& items) {
  FBL_BaseField::LoadItems(items);
  const RecID row = mProperties->itemRow;
  if (items.FindItem(row, kItemMaxLength) != 0) {
    AdoptLength(static_cast<u16>(items.GetItemInt(row, kItemMaxLength)));
  }
  mProperties->language = FindOrAddLanguage(items.GetItemValue(row, kItemLanguage).CString());
}

RecID BF_STRING::StoreItems() {
  const RecID row = FBL_BaseField::StoreItems();
  if (row == 0) return 0;
  GetItemTable()->SetIntValue(row, kItemMaxLength, mMaxLength);
  GetItemTable()->SetValue(row, kItemLanguage, GetLanguage().GetName().CString());
  return row;
}

void BF_STRING::WriteStructure(FBL_FileStream& stream) {
  FBL_BaseField::WriteStructure(stream);
  stream.WriteU16(mMaxLength);
  stream.WriteU16(0);
}

void BF_STRING::ReadStructure(FBL_FileStream& stream) {
  FBL_BaseField::ReadStructure(stream);
  // Formats below 2 have one byte here, 2 to 291 one byte and the u16 of the language, later ones
  // two u16. Reading another width would shift everything that follows in the stream.
  AdoptLength(LoadingFormatVersion < kFirstWithWideLength ? stream.ReadU8() : stream.ReadU16());
  if (LoadingFormatVersion >= kFirstWithLanguage) stream.ReadU16();
  mProperties->language = GetDefaultLanguage();
}

// ---- Searches

FBL_TextSearch BF_STRING::MakeSearch() {
  FBL_TextSearch::TextReader readText;
  if (!IsIndexedByWords()) {
    // The reader loads into a buffer of its own instead of the field's current value. It holds the
    // field's address, so the search must not outlive the field.
    readText = [this, value = std::vector<u8>(GetValueSize() + 1)](RecID record) mutable {
      LoadRecord(record, value.data());
      return FBL_String(TextOf(value.data()));
    };
  }
  return FBL_TextSearch(*this, GetLanguage(), std::move(readText));
}

std::unique_ptr<FBL_BitSet> BF_STRING::FindRange(const void* low, bool includeLow, const void* high,
                                                 bool includeHigh) {
  return MakeSearch().FindValues(low, includeLow, high, includeHigh);
}

std::unique_ptr<FBL_ArraySet> BF_STRING::FindRangeSorted(const void* low, bool includeLow,
                                                         const void* high, bool includeHigh) {
  return MakeSearch().FindValuesSorted(low, includeLow, high, includeHigh);
}

// Narrows the records in place. False means that the condition wasn't handled and the records are
// as they were.
bool BF_STRING::KeepByCondition(const SQL_Condition& node, FBL_BitSet& records) {
  if (node.negated) return false;
  if (node.op == SQL_Condition::kPattern || node.op == SQL_Condition::kRegEx) {
    records = *FindByRegExpr(*this, node.value.CString(), node.flag != 0,
                             std::make_unique<FBL_BitSet>(records));
    return true;
  }
  const bool isPrefix = node.op == SQL_Condition::kBeginsWith;
  // The 0 is a dummy: the call only asks whether the operator is a comparison at all. That is also
  // what allows the dereferencing below.
  const bool isComparison = SatisfiesOrder(node, 0).has_value();
  if ((!isPrefix && !isComparison) || IsIndexedByWords() || HasMethod()) return false;
  if (!GetIndex().GetFileForSearch() || !GetIndex().EnsureIndexBuilt()) return false;
  std::vector<u8> value(GetValueSize() + 1);
  records.KeepIf([&](RecID record) {
    // NULL meets none of the conditions tested here except not-equal.
    if (GetFiles().IsNullRecord(record)) return node.op == SQL_Condition::kNotEqual;
    LoadRecord(record, value.data());
    const std::string_view text = TextOf(value.data());
    if (isPrefix) return text.starts_with(node.value.View());
    // An upper bound that is included lets an equal text pass, as 0 < 1; one that isn't included
    // needs a result below 0.
    return *SatisfiesOrder(node, GetLanguage().Compare(text, node.value)) &&
           (!node.upper ||
            GetLanguage().Compare(text, node.upper->value) < (node.upper->isIncluded ? 1 : 0));
  });
  return true;
}

FBL_RecordLists BF_STRING::FindEachValue(std::span<const void* const> values) {
  FBL_KeyList keys;
  for (const void* const value : values) MakeSearchKey(value, keys);
  return FBL_BaseField::FindEachValue(keys.Keys());
}

bool BF_STRING::HasKeyOfItsOwn(const void* value) const {
  return !IsIndexedByWords() && TextOf(value).size() < kMaxKeyText;
}

// Two empty texts have the same characters, though they may be different bounds.
std::unique_ptr<FBL_BitSet> BF_STRING::FindRangeByText(const FBL_String* low, bool includeLow,
                                                       const FBL_String* high, bool includeHigh) {
  // The same object for both bounds means equality, as FBL_QueryParser::FindEqual passes it.
  // FindRange gets one address twice too, which keeps this case apart from two separate empty
  // bounds.
  if (low && low == high) {
    return FindRange(low->CString(), includeLow, low->CString(), includeHigh);
  }
  const auto bound = [](const FBL_String* text) {
    return text ? FBL_TextSearch::Bound(text->View()) : std::nullopt;
  };
  return MakeSearch().FindRange(bound(low), includeLow, bound(high), includeHigh);
}

std::unique_ptr<FBL_BitSet> BF_STRING::FindBeginsWith(const char* text) {
  return MakeSearch().FindBeginsWith(text ? text : "");
}

// ---- The index

i32 BF_STRING::Compare(const void* a, const void* b) const {
  return GetLanguage().Compare(TextOf(a), TextOf(b));
}

void BF_STRING::MakeKeys(RecID /*record*/, const void* value, FBL_KeyList& keys) {
  AddTextKeys(TextOf(value), IsIndexedByWords(), GetLanguage(), keys);
}

void BF_STRING::MakeSearchKey(const void* value, FBL_KeyList& keys) {
  // Unlike in MakeKeys, false is passed even for a field indexed by words: the value searched for
  // isn't split.
  AddTextKeys(TextOf(value), false, GetLanguage(), keys);
}
