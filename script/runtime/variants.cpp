/*
 * Packs a single value into a runtime object: a record behind the object's header holds a type
 * number and the raw bytes of the value. The makers all go through MakeVariant, and for a text or
 * an object they also take a reference, which VariantExit gives back. The readers choose the
 * conversion by the type number, while VariantHash and VariantEqual work on the raw words unless
 * the value is a text.
 */
#include "script/runtime/variants.h"

#include <bit>
#include <cstring>

#include "script/base/integers.h"
#include "script/runtime/exceptions.h"
#include "script/runtime/text_encoding.h"

namespace {

constexpr std::uint32_t kWhite = 0xFFFFFF;

VariantRecord& RecordOf(RuntimeObject* variant) {
  return *reinterpret_cast<VariantRecord*>(variant + 1);
}

template <class T>
T ValueOf(const VariantRecord& record) {
  T value;
  // Copied as bytes, since a double or a pointer may span several words.
  std::memcpy(&value, record.words, sizeof value);
  return value;
}

template <class T>
RuntimeObject* MakeVariant(std::int32_t type, T value) {
  RuntimeObject* const variant = RuntimeNewObject(GetBuiltInClass(BuiltInClass::kVariant));
  if (!variant) return nullptr;
  VariantRecord& record = RecordOf(variant);
  record.type = type;
  // Writes only as many bytes as the value has. VariantHash and VariantEqual read further words,
  // so for those they rely on what RuntimeNewObject left there.
  std::memcpy(record.words, &value, sizeof value);
  return variant;
}

ScriptString TextOf(const VariantRecord& record) {
  return ScriptString::Of(ValueOf<StringRecord*>(record));
}

void RaiseMismatch() {
  RaiseNewException(BuiltInClass::kTypeMismatchException);
}

// A number that is no Double keeps all its bits.
std::uint32_t WholeNumber(RuntimeObject* variant, std::uint32_t trueValue) {
  if (!variant) return 0;
  const VariantRecord& record = RecordOf(variant);
  // Anything but 0 counts as true, so a stored -1 also gives trueValue: 1 for variantToInt,
  // 0xFFFFFF for variantToColor.
  if (record.type == kVariantBoolean) return record.words[0] ? trueValue : 0;
  if (record.type == kVariantInteger || record.type == kVariantColor) return record.words[0];
  return static_cast<std::uint32_t>(TruncateToInteger(variantToDouble(variant)));
}

}  // namespace

void VariantExit(RuntimeObject* variant) {
  const VariantRecord& record = RecordOf(variant);
  if (record.type == kVariantString) StringRecord::Release(ValueOf<StringRecord*>(record));
  if (record.type == kVariantObject) RuntimeUnlockObject(ValueOf<RuntimeObject*>(record));
}

RuntimeObject* intToVariant(std::int32_t value) {
  return MakeVariant(kVariantInteger, value);
}

RuntimeObject* colorToVariant(std::uint32_t value) {
  return MakeVariant(kVariantColor, value);
}

RuntimeObject* doubleToVariant(double value) {
  return MakeVariant(kVariantDouble, value);
}

RuntimeObject* objectToVariant(RuntimeObject* value) {
  if (value) value = ObjectBehind(value);  // to be equal to itself
  RuntimeObject* const variant = MakeVariant(kVariantObject, value);
  // Only once the Variant exists, so that a failure leaves the object's count as it was.
  if (variant) RuntimeLockObject(value);
  return variant;
}

RuntimeObject* stringToVariant(const ScriptString& value) {
  StringRecord* const text = value.Share();
  RuntimeObject* const variant = MakeVariant(kVariantString, text);
  // The reference was taken before there was a Variant to own it, so it has to be given back here.
  if (!variant) StringRecord::Release(text);
  return variant;
}

RuntimeObject* booleanToVariant(std::int32_t value) {
  return MakeVariant(kVariantBoolean, value);
}

std::int32_t variantToInt(RuntimeObject* variant) {
  return static_cast<std::int32_t>(WholeNumber(variant, 1));
}

std::uint32_t variantToColor(RuntimeObject* variant) {
  return WholeNumber(variant, kWhite);
}

double variantToDouble(RuntimeObject* variant) {
  if (!variant) return 0;
  const VariantRecord& record = RecordOf(variant);
  switch (record.type) {
    case kVariantInteger:
    case kVariantColor:
      // A color is read as signed, too: 0xFF000000 gives -16777216.
      return ValueOf<std::int32_t>(record);
    case kVariantDouble:
      return ValueOf<double>(record);
    case kVariantString:
      return SystemEncoding::Val(TextOf(record));
    case kVariantBoolean:
      return record.words[0] != 0;
    default:
      RaiseMismatch();
      return 0;
  }
}

RuntimeObject* variantToObject(RuntimeObject* variant) {
  if (!variant) return nullptr;
  const VariantRecord& record = RecordOf(variant);
  if (record.type != kVariantObject) {
    RaiseMismatch();
    return nullptr;
  }
  auto* const object = ValueOf<RuntimeObject*>(record);
  RuntimeLockObject(object);
  return object;
}

ScriptString variantToString(RuntimeObject* variant) {
  if (!variant) return {};
  const VariantRecord& record = RecordOf(variant);
  switch (record.type) {
    case kVariantInteger:
    case kVariantColor:
      return IntegerToString(ValueOf<std::int32_t>(record));
    case kVariantDouble:
      return SystemEncoding::CStr(ValueOf<double>(record));
    case kVariantString:
      return TextOf(record);
    case kVariantBoolean:
      return record.words[0] ? "True" : "False";
    default:
      RaiseMismatch();
      return {};
  }
}

bool variantToBoolean(RuntimeObject* variant) {
  if (!variant) return false;
  const VariantRecord& record = RecordOf(variant);
  if (record.type != kVariantString) return variantToDouble(variant) != 0;
  const ScriptString text = TextOf(record);
  // The text isn't taken as a number here: "2" and "1.0" both give false.
  return EqualNames(text.View(), "true") || text.View() == "1";
}

std::int32_t VarType(RuntimeObject* variant) {
  return variant ? RecordOf(variant).type : kVariantNull;
}

bool IsNumeric(RuntimeObject* variant) {
  const std::int32_t type = VarType(variant);
  // Goes by the type alone: the text "12" gives false, and so do colors and booleans.
  return type == kVariantInteger || type == kVariantDouble;
}

bool IsNull(RuntimeObject* variant) {
  return VarType(variant) == kVariantNull;
}

std::int32_t VariantHash(RuntimeObject* variant) {
  if (IsNull(variant)) return 0;
  const VariantRecord& record = RecordOf(variant);
  if (record.type != kVariantString) {
    const std::uint32_t first = record.words[0];
    // The shift keeps the sign, so this is no plain rotation: 5 becomes 0x50000, but a negative
    // number gets an upper half full of ones.
    const auto high = static_cast<std::uint32_t>(static_cast<std::int32_t>(first) >> 16);
    return static_cast<std::int32_t>((high | first << 16) ^ record.words[1] ^ record.words[2]);
  }
  std::uint32_t hash = 0;
  for (const char c : TextOf(record).View()) {
    const int folded = c >= 'a' && c <= 'z' ? c - 32 : c;  // bytes above 127 count as negative
    // Small letters count as capitals, so "ab" and "AB" both give 65 * 4 ^ 66 = 326. Each step
    // moves the older characters up by two bits, so only the last 16 have a say.
    hash = hash << 2 ^ static_cast<std::uint32_t>(folded);
  }
  return static_cast<std::int32_t>(hash);
}

bool VariantEqual(RuntimeObject* a, RuntimeObject* b) {
  if (a == b) return true;
  // Nothing is converted for a comparison: the Integer 1 and the Double 1 differ.
  if (!a || !b || VarType(a) != VarType(b)) return false;
  const VariantRecord& x = RecordOf(a);
  const VariantRecord& y = RecordOf(b);
  if (x.type == kVariantString) return SystemEncoding::Compare(TextOf(x), TextOf(y)) == 0;
  // Compares bits, not numbers: 0.0 and -0.0 differ, and two objects are equal only if they are
  // the same one.
  return std::memcmp(x.words, y.words, sizeof x.words) == 0;
}
