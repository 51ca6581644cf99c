/*
 * Gives two string field types binary values: a u16 length followed by the bytes, in one buffer.
 * Values from text, other fields or AdoptLength all end in SetData, which cuts them to the maximum
 * and clears the rest. Searches use no index; ForEachValue reads each record, and a visitor adds
 * the matches to a set. GetString, GetXmlString and SetFromText use hexadecimal text, while
 * ValueToText, formulas and regular expressions work with the bytes themselves. The two classes at
 * the end settle how values are read from and written to their files.
 */
#include "db/kernel/field/binary_field.h"

#include <algorithm>

#include "db/kernel/base/hex_text.h"
#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/evaluation.h"
#include "db/kernel/field/regex_formula.h"
#include "db/kernel/field/value_scan.h"
#include "db/kernel/index/var_char_file.h"

namespace {

// Taken out of the flags in the constructor and in SetFlag, so neither can pass on an index or
// uniqueness to Base.
constexpr u16 kNeverSet = kIndexed | kUnique | kUniqueMark | kIndexByWords;

// A view into the value, not a copy, so it is good only as long as the value is. The length is
// taken as it stands; a caller with stored values has to limit it.
std::span<const u8> BytesOf(const void* value) {
  return {static_cast<const u8*>(value) + 2, Load<u16>(value)};
}

// Compares bytes as unsigned numbers; if one value begins the other, the shorter comes first, so
// 41 is before 41 00. Lengths fit in 16 bits, so their difference can't overflow.
i32 CompareBytes(std::span<const u8> a, std::span<const u8> b) {
  const i32 order = std::memcmp(a.data(), b.data(), std::min(a.size(), b.size()));
  return order != 0 ? order : static_cast<i32>(a.size()) - static_cast<i32>(b.size());
}

// The value form of the bytes that a text writes.
std::vector<u8> ValueOfText(std::string_view text) {
  std::vector<u8> value = HexTextToBinary(text);
  // The length has to fit in its u16. The maximum of the field isn't applied here, so a search
  // bound may be longer than any stored value and still compares rightly.
  value.resize(std::min<size_t>(value.size(), 0xFFFF));
  const u16 length = static_cast<u16>(value.size());
  // Makes room for the length in front: "4142" becomes the length 2 and the bytes 41 42.
  value.insert(value.begin(), 2, 0);
  Store<u16>(value.data(), length);
  return value;
}

// Calls visit(record, bytes) for every record that isn't NULL.
template <class F>
void ForEachValue(FBL_BaseField& field, u32 maxLength, F&& visit) {
  // A field outside a table has no records, so nothing is visited.
  if (!field.GetTable()) return;
  const auto records = field.GetTable()->GetAllRecords();
  FBL_ValueScan scan(field);
  for (RecID record = records->NextItem(0); record != 0; record = records->NextItem(record)) {
    const std::span<const u8> bytes = BytesOf(scan.Read(record));
    // IsNull belongs to the record just read, so it comes after Read. The limit keeps a wrong
    // stored length from leading past the end of the value.
    if (!scan.IsNull()) visit(record, bytes.first(std::min<size_t>(bytes.size(), maxLength)));
  }
}

// Without a table it is a set for no records, so searches can return it without a check for null.
std::unique_ptr<FBL_BitSet> MakeEmptySet(const FBL_BaseField& field) {
  return field.GetTable() ? field.GetTable()->MakeEmptySet() : std::make_unique<FBL_BitSet>(0);
}

}  // namespace

template <class Base>
FBL_BinaryField<Base>::FBL_BinaryField(const char* name, u8 typeCode, u16 maxLength, u16 flags)
    : Base(name, typeCode, maxLength, flags & ~kNeverSet) {
  // Base depends on the template parameter, so the word template is needed for the compiler to
  // read the < as the start of arguments.
  this->template UseIndex<FBL_FieldIndex>();
}

// ---- The current value

template <class Base>
std::span<const u8> FBL_BinaryField<Base>::GetData() const {
  return BytesOf(this->mValue);
}

// With a maximum of 4, the bytes 41 42 are kept as the length 2 and 41 42 00 00. Longer data is
// cut without an error.
template <class Base>
void FBL_BinaryField<Base>::SetData(const void* data, u32 length) {
  length = std::min<u32>(length, this->GetMaxLength());
  // The data may lie in this very buffer, so it is moved with memmove, and before the rest is
  // cleared. Data of length 0 may come with a null pointer.
  if (length != 0) std::memmove(this->mValue + 2, data, length);
  std::memset(this->mValue + 2 + length, 0, this->GetMaxLength() - length);
  Store<u16>(this->mValue, static_cast<u16>(length));
  // Setting a value of length 0 gives an empty value, not NULL.
  this->mIsNull = false;
  this->mHasChanged = true;
}

template <class Base>
void FBL_BinaryField<Base>::AdoptLength(u16 length) {
  // The value is copied first, because Base may change the buffer, and set again afterwards, cut
  // to the new length. SetValue would make it changed and not NULL, so both states are put back.
  const std::vector<u8> value(this->mValue, this->mValue + GetValueSize());
  const bool isNull = this->mIsNull;
  const bool hasChanged = this->mHasChanged;
  Base::AdoptLength(length);
  SetValue(value.data());
  this->mIsNull = isNull;
  this->mHasChanged = hasChanged;
}

template <class Base>
void FBL_BinaryField<Base>::SetValue(const void* value) {
  const std::span<const u8> bytes = BytesOf(value);
  SetData(bytes.data(), static_cast<u32>(bytes.size()));
}

template <class Base>
void FBL_BinaryField<Base>::AssignFromField(FBL_BaseField& source) {
  // A calculated source must be brought up to date before its NULL state and value are read.
  source.UpdateCalculatedValue();
  if (source.IsNull()) return this->SetBlank();
  const void* const value = source.GetValuePointer();
  switch (source.GetTypeCode()) {
    case kTypeString:
    case kTypeVarChar:
      // The characters are taken up to the closing zero, not as hexadecimal digits.
      return SetData(value, static_cast<u32>(std::strlen(static_cast<const char*>(value))));
    case kTypeText:
    case kTypeBLOB: {
      // The value in memory isn't the data here, so the data is read from its start, no more than
      // fits.
      BF_BLOB& blob = dynamic_cast<BF_BLOB&>(source);
      std::vector<u8> data(std::min<u32>(blob.GetDataSize(), this->GetMaxLength()));
      if (!data.empty()) blob.ReadData(data.data(), static_cast<u32>(data.size()), 0);
      return SetData(data.data(), static_cast<u32>(data.size()));
    }
    case kTypeFixedBinary:
    case kTypeVarBinary:
      return SetValue(value);
    default:
      // Other types give the bytes as they lie in memory, so a LONG gives four.
      return SetData(value, source.GetValueSize());
  }
}

template <class Base>
bool FBL_BinaryField<Base>::CalculateMethod(RecID record, void* out) {
  return this->Evaluate(out, [&](OBL_Item& item) {
    // The characters of the result become the bytes, with no hexadecimal reading. The limit given
    // to GetStringObject keeps them within out, and the clearing leaves zeros behind them.
    const FBL_String text = item.GetStringObject(record, this->GetMaxLength());
    std::memset(out, 0, GetValueSize());
    Store<u16>(out, static_cast<u16>(text.Length()));
    std::memcpy(static_cast<u8*>(out) + 2, text.CString(), text.Length());
  });
}

template <class Base>
void FBL_BinaryField<Base>::SwapBytes(void* value, u32 /*size*/, bool /*toMachine*/) const {
  // Only the length has a byte order. Swapping twice restores it, so the direction doesn't matter.
  SwapBytes2(value);
}

// ---- As text

template <class Base>
char* FBL_BinaryField<Base>::ValueToText(char* out, u32 size) {
  if (size == 0) return out;
  this->UpdateCalculatedValue();
  // One byte is kept for the closing zero. A zero byte inside the value ends the text early for a
  // reader of C strings, but the returned end is still right.
  const size_t length = this->IsNull() ? 0 : std::min<size_t>(GetData().size(), size - 1);
  std::memcpy(out, GetData().data(), length);
  out[length] = 0;
  return out + length;
}

template <class Base>
std::unique_ptr<FBL_String> FBL_BinaryField<Base>::GetString(u32 maxLength) {
  this->UpdateCalculatedValue();
  // NULL gives an empty string here, not a null pointer.
  if (this->IsNull()) return std::make_unique<FBL_String>();
  // The limit counts bytes, not the digits they are written with.
  const u32 length = std::min(static_cast<u32>(GetData().size()), maxLength);
  return std::make_unique<FBL_String>(BinaryToHexText(GetData().data(), length));
}

template <class Base>
std::unique_ptr<FBL_String> FBL_BinaryField<Base>::GetXmlString(u32 indent) {
  this->UpdateCalculatedValue();
  auto text = std::make_unique<FBL_String>();
  const std::span<const u8> data = GetData();
  if (this->IsNull() || data.empty()) return text;
  text->Append('\n');
  text->Append(BinaryToHexText(data.data(), static_cast<u32>(data.size()), false, indent));
  // The tabs put whatever follows on a line of its own, at the given depth.
  text->Append('\n').Append(FBL_String(indent, '\t'));
  return text;
}

template <class Base>
void FBL_BinaryField<Base>::SetFromText(const char* text) {
  // A null pointer counts as an empty text and gives a value of length 0. The temporary value
  // lives until SetValue has copied it.
  SetValue(ValueOfText(text ? text : "").data());
}

template <class Base>
void FBL_BinaryField<Base>::SetFromUTF8(FBL_String& text) {
  // A string without data leaves the field as it was.
  if (text.Data()) SetFromText(text.CString());
}

template <class Base>
void FBL_BinaryField<Base>::SetFlag(u16 mask, bool store) {
  Base::SetFlag(mask & ~kNeverSet, store);
}

// ---- Searches

template <class Base>
i32 FBL_BinaryField<Base>::Compare(const void* a, const void* b) const {
  return CompareBytes(BytesOf(a), BytesOf(b));
}

template <class Base>
std::unique_ptr<FBL_BitSet> FBL_BinaryField<Base>::FindRange(const void* low, bool includeLow,
                                                             const void* high, bool includeHigh) {
  auto found = MakeEmptySet(*this);
  ForEachValue(*this, this->GetMaxLength(), [&](RecID record, std::span<const u8> bytes) {
    // Both orders are positive inside the range and 0 on a bound, so one test serves both ends. A
    // missing bound counts as 1 and excludes nothing. For the low bound 41 a record with 41 gives
    // 0 and is found only with includeLow.
    const i32 aboveLow = low ? CompareBytes(bytes, BytesOf(low)) : 1;
    const i32 belowHigh = high ? CompareBytes(BytesOf(high), bytes) : 1;
    const auto isInside = [](i32 order, bool isIncluded) {
      return order > 0 || (order == 0 && isIncluded);
    };
    if (isInside(aboveLow, includeLow) && isInside(belowHigh, includeHigh)) found->Add(record);
  });
  return found;
}

template <class Base>
std::unique_ptr<FBL_ArraySet> FBL_BinaryField<Base>::FindRangeSorted(const void* low,
                                                                     bool includeLow,
                                                                     const void* high,
                                                                     bool includeHigh) {
  return std::make_unique<FBL_ArraySet>(*FindRange(low, includeLow, high, includeHigh));
}

template <class Base>
std::unique_ptr<FBL_BitSet> FBL_BinaryField<Base>::FindRangeByText(const FBL_String* low,
                                                                   bool includeLow,
                                                                   const FBL_String* high,
                                                                   bool includeHigh) {
  // The vectors must live until the search is over. An empty text is a bound of length 0, while a
  // null pointer is no bound.
  std::vector<u8> lowValue, highValue;
  if (low) lowValue = ValueOfText(*low);
  if (high) highValue = ValueOfText(*high);
  return FindRange(low ? lowValue.data() : nullptr, includeLow, high ? highValue.data() : nullptr,
                   includeHigh);
}

template <class Base>
bool FBL_BinaryField<Base>::ContainsValue(u32* count) {
  // Set first, so that a NULL value, which is never looked for, leaves 0.
  if (count) *count = 0;
  this->UpdateCalculatedValue();
  if (this->IsNull()) return false;
  const u32 found = this->FindValue(nullptr)->Count();
  if (count) *count = found;
  return found != 0;
}

template <class Base>
std::unique_ptr<FBL_BitSet> FBL_BinaryField<Base>::FindByRegEx(const char* pattern,
                                                               bool caseSensitive) {
  auto found = MakeEmptySet(*this);
  FBL_RegExprFormula formula(*found, pattern, caseSensitive);
  ForEachValue(*this, this->GetMaxLength(), [&](RecID record, std::span<const u8> bytes) {
    // The pattern sees the bytes themselves, with their length, so a zero byte doesn't end them.
    formula.Visit(record, bytes.data(), static_cast<u32>(bytes.size()), false);
  });
  return found;
}

// The members are defined in this source file, so the code for both bases has to be made here.
template class FBL_BinaryField<BF_STRING>;
template class FBL_BinaryField<BF_VarChar>;

// ---- FixedBinary

BF_FixedBinary::BF_FixedBinary(const char* name, u16 maxLength, u16 flags)
    : FBL_BinaryField(name, kTypeFixedBinary, maxLength, flags) {}

// What the file has behind the bytes of a value means nothing.
u32 BF_FixedBinary::LoadRecord(RecID record, void* out) {
  FBL_BaseField::LoadRecord(record, out);
  // Without out the record was loaded into the current value, so that is what gets tidied.
  u8* const value = out ? static_cast<u8*>(out) : mValue;
  // A length above the maximum is cut and written back, since BytesOf relies on it: 9 becomes 4 in
  // a field of 4 bytes.
  const u16 length = std::min(Load<u16>(value), GetMaxLength());
  Store<u16>(value, length);
  std::memset(value + 2 + length, 0, GetMaxLength() - length);
  return length + 2u;
}

// ---- VarBinary

BF_VarBinary::BF_VarBinary(const char* name, u16 maxLength, u16 flags)
    : FBL_BinaryField(name, kTypeVarBinary, maxLength, flags) {}

u32 BF_VarBinary::ReadStored(FBL_VarCharFile& file, RecID record, u8* value) const {
  // The file has no length in front of the bytes; it comes from the count that was read.
  const u32 length = file.ReadValue(record, value + 2, GetMaxLength());
  Store<u16>(value, static_cast<u16>(length));
  return length + 2;
}

void BF_VarBinary::WriteStored(FBL_VarCharFile& file, RecID record, const u8* value) const {
  const std::span<const u8> bytes = BytesOf(value);
  // The length goes as an argument, without the two bytes in front.
  file.WriteValue(record, bytes.data(), static_cast<u32>(bytes.size()));
}
