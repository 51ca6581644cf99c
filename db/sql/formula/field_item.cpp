/*
 * Gives a formula the value of a field for a record number, in the form asked for: integer,
 * double, text or length. MakeFieldItem picks the class by the form in which the field keeps its
 * values. Numbers, short texts, dates and binary values go through ReadValue, which takes them
 * from the field itself, from its formula or from storage; texts of any length go through Visit.
 * Both first turn the formula's record number into that of the field's table. Reading a value also
 * sets mIsNull, so ask for the value first and for NULL afterwards.
 */
#include "db/sql/formula/field_item.h"

#include "db/kernel/base/checked.h"
#include "db/kernel/base/hex_text.h"
#include "db/kernel/base/number_types.h"
#include "db/kernel/base/value_text.h"
#include "db/kernel/field/field_apart.h"
#include "db/kernel/field/text_field.h"
#include "db/kernel/object/object_table.h"
#include "db/sql/formula/literal_items.h"

// The text length is taken once, here, and doesn't follow a later change of the field. mHeir stays
// null when the field belongs to the formula's own table; record numbers then need no translation.
OBL_Item_Field::OBL_Item_Field(FBL_BaseField& field, const OBL_ObjectTable& table)
    : OBL_Item(OBL_Item::kField),
      mField(field),
      mHeir(field.GetTable() == &table ? nullptr : &table) {
  mLengthState = kFixedLength;
  mLength = field.GetMaxTextLength();
}

RecID OBL_Item_Field::FindPart(RecID record) const {
  return mHeir ? mHeir->FindPart(record, mField) : record;
}

const u8* OBL_Item_Field::ReadValue(RecID record) {
  mField.RequireOwnKey();
  const RecID part = FindPart(record);
  const bool isNullable = (mField.GetFlags() & kNullable) != 0;
  // A field that shows this part hands out its own memory, edits included, without a copy.
  // Calculated fields skip this and are worked out anew below.
  if (!mField.IsMethod() && mField.ShowsValueOf(part)) {
    mIsNull = mField.IsNull();
    return mIsNull ? nullptr : static_cast<const u8*>(mField.GetValuePointer());
  }
  // One zero byte more than the value takes, so that a text filling the whole size still has an
  // end for ReadText to find. The zeros are also what a field that can't be NULL gives when there
  // is nothing to load.
  mValue.assign(mField.GetValueSize() + 1, 0);
  // The record is there but its part in the field's table is gone. Record 0 goes on to the
  // branches below, so a calculated field is still worked out for it.
  if (part == 0 && record != 0) {
    mIsNull = isNullable;
  } else if (mField.IsMethod()) {
    mIsNull = !mField.CalculateMethod(part, mValue.data()) && isNullable;
  } else {
    mIsNull = isNullable && (part == 0 || mField.GetFiles().IsNullRecord(part));
    if (part != 0 && !mIsNull) mField.LoadRecord(part, mValue.data());
  }
  return mIsNull ? nullptr : mValue.data();
}

char* OBL_Item_Field::GetString(RecID record, char* buffer, u32 size) {
  const u8* const value = ReadValue(record);
  if (!value) return CopyItemText({}, buffer, size);
  return ConvertValueToString(value, mField.GetTypeCode(), buffer, size);
}

FBL_String OBL_Item_Field::GetStringObject(RecID record, u32 maxLength) {
  const u8* const value = ReadValue(record);
  if (!value) return {};
  char text[kMaxNumberText];
  const char* const end = ConvertValueToString(value, mField.GetTypeCode(), text, sizeof text);
  return FBL_String(std::string_view(text, end - text).substr(0, maxLength));
}

// A calculated field passes the question to its own formula, so a change is noticed through a
// chain of formulas.
bool OBL_Item_Field::IsDirty() const {
  return mField.IsMethod() ? mField.IsMethodDirty() : mField.HasChanged();
}

namespace {

// ---- Numbers. T: the form in which the field keeps them

template <class T>
class OBL_Item_TypeField : public OBL_Item_Field {
 public:
  OBL_Item_TypeField(FBL_BaseField& field, const OBL_ObjectTable& table)
      : OBL_Item_Field(field, table) {
    mKind = kIsFraction<T> ? kDouble : kInteger;
  }

  i32 GetLong(RecID record) override { return ReadAs<i32>(record); }
  i64 GetLLong(RecID record) override { return ReadAs<i64>(record); }
  double GetDouble(RecID record) override { return ReadAs<double>(record); }

 private:
  template <class Result>
  Result ReadAs(RecID record) {
    const u8* const value = ReadValue(record);
    if (!value) return 0;
    const auto number = Widen(Load<T>(value));
    // Fractions lose their decimals: 2.75 gives 2. Integers are cast and keep their low bits:
    // 4294967303 is 2^32 + 7, so GetLong gives 7.
    if constexpr (kIsFraction<T> && !std::is_floating_point_v<Result>) {
      return TruncateTo<Result>(number);
    } else {
      return static_cast<Result>(number);
    }
  }
};

// ---- Texts, and what is written as text: dates, times and binary values

class OBL_Item_StringField : public OBL_Item_Field {
 public:
  OBL_Item_StringField(FBL_BaseField& field, const OBL_ObjectTable& table)
      : OBL_Item_Field(field, table) {
    const FBL_ValueForm form = FormOf(field.GetTypeCode());
    mIsBinary = form == FBL_ValueForm::kBytes;
    mIsText = form == FBL_ValueForm::kText;
    mKind = mIsBinary ? kUndecided : kString;
  }

  // GetLong and GetLLong can differ for the same text: "010" is 10 here, but 8 for GetLLong, which
  // heeds prefixes.
  i32 GetLong(RecID record) override { return ReadLong(ReadText(record)); }
  i64 GetLLong(RecID record) override {
    const std::string_view text = ReadText(record);
    return mIsText ? ReadPrefixedLLong(text) : ReadLLong(text);  // 08/31 is no octal number
  }
  double GetDouble(RecID record) override { return ReadDouble(ReadText(record)); }

  char* GetString(RecID record, char* buffer, u32 size) override {
    return CopyItemText(ReadText(record), buffer, size);
  }

  // Binary values as hexadecimal digits.
  FBL_String GetStringObject(RecID record, u32 maxLength) override {
    // Cutting the bytes first keeps a long value from being converted in full. Each byte becomes
    // more than one character, so the digits are cut once more.
    const std::string_view text = ReadText(record).substr(0, maxLength);
    if (!mIsBinary) return FBL_String(text);
    return BinaryToHexText(text.data(), static_cast<u32>(text.size())).Truncate(maxLength);
  }

 private:
  // Valid until the next call. Empty for NULL.
  std::string_view ReadText(RecID record) {
    const u8* const value = ReadValue(record);
    if (!value) return {};
    const char* const characters = reinterpret_cast<const char*>(value);
    // The view is measured up to the first zero byte.
    if (mIsText) return characters;
    // The length stands in two bytes ahead of the data, so zero bytes within the value count.
    if (mIsBinary) return {characters + sizeof(u16), Load<u16>(value)};
    const char* const end = ConvertValueToString(value, mField.GetTypeCode(), mText, sizeof mText);
    return {mText, static_cast<size_t>(end - mText)};
  }

  bool mIsBinary;
  bool mIsText;
  char mText[kMaxNumberText];  // of a date or time
};

// ---- Texts of any length. They are no numbers: as such they are NULL

class OBL_Item_TextField : public OBL_Item_Field {
 public:
  OBL_Item_TextField(FBL_BaseField& field, const OBL_ObjectTable& table)
      : OBL_Item_Field(field, table) {
    mKind = kString;
    mLengthState = kVaryingLength;
  }

  // A record without a text has an empty one here.
  char* GetString(RecID record, char* buffer, u32 size) override {
    // Without this, size - 1 would wrap round to the greatest u32.
    if (size == 0) return buffer;
    char* const end = CopyItemText(GetStringObject(record, size - 1), buffer, size);
    mIsNull = false;
    return end;
  }

  FBL_String GetStringObject(RecID record, u32 maxLength) override {
    std::unique_ptr<FBL_String> text;
    Visit(record, [&](BF_TEXT& field) { text = field.GetString(maxLength); });
    // No string at all means NULL, while an empty one is a value.
    mIsNull = !text;
    return text ? std::move(*text) : FBL_String();
  }

  u32 GetLength(RecID record) override {
    u32 length = 0;
    Visit(record, [&](BF_TEXT& field) { length = field.GetDataSize(); });
    return length;
  }

 private:
  // Shows a field that is on the record. Another one over the same values takes the place of one
  // that is elsewhere, since that may hold a text that isn't stored yet.
  template <class F>
  void Visit(RecID record, F&& visit) {
    BF_TEXT& field = static_cast<BF_TEXT&>(mField);
    const RecID part = FindPart(record);
    if (field.ShowsValueOf(part)) return visit(field);
    // The visitor isn't called here, so callers start out with the result that stands for no text:
    // null or length 0.
    if (part == 0) return;
    FBL_FieldApart other(field);
    other.GoTo(part);
    visit(static_cast<BF_TEXT&>(*other));
  }
};

}  // namespace

std::unique_ptr<OBL_Item> MakeFieldItem(FBL_BaseField& field, const OBL_ObjectTable& table) {
  const u8 type = field.GetTypeCode();
  switch (FormOf(type)) {
    case FBL_ValueForm::kNumber:
    case FBL_ValueForm::kBoolean:
    case FBL_ValueForm::kRecord:
      // The argument of the lambda serves for its type alone, which becomes the T of the item.
      return VisitNumberType(type, [&]<class T>(T) -> std::unique_ptr<OBL_Item> {
        return std::make_unique<OBL_Item_TypeField<T>>(field, table);
      });
    case FBL_ValueForm::kCalendar:
    case FBL_ValueForm::kText:
    case FBL_ValueForm::kBytes:
      return std::make_unique<OBL_Item_StringField>(field, table);
    case FBL_ValueForm::kLongText:
      return std::make_unique<OBL_Item_TextField>(field, table);
    case FBL_ValueForm::kBlob:
    case FBL_ValueForm::kNone:
      break;
  }
  return nullptr;
}
