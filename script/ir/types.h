// How the compiler describes values: their types, and constants.
#pragma once

#include <cstdint>

#include "script/base/script_string.h"

enum class TypeKind : std::uint8_t {
  kNone,     // no type yet; the result of a Sub
  kBoolean,  // 1 or 0
  kInteger,
  kSingle,
  kDouble,
  kString,  // a StringRecord
  kColor,
  kObject,  // a reference to an object of the named class, of any class without a name
  kArray,
  kByRef,           // the address of a variable, field or element
  kClassReference,  // a class table
};

struct TypeDescriptor {
  TypeKind kind = TypeKind::kNone;
  TypeKind elementKind = TypeKind::kNone;  // of an array's elements, or of what a ByRef leads to
  std::uint32_t dimensionCount = 0;
  ScriptString className;  // of an object, or of the elements or the target that are objects

  TypeDescriptor() = default;
  TypeDescriptor(TypeKind kind, ScriptString className = {})
      : kind(kind), className(std::move(className)) {}

  // The type of a place that leads to a value of this type. An array can't be reached so.
  static TypeDescriptor ByRef(const TypeDescriptor& target);
  static TypeDescriptor Array(const TypeDescriptor& element, std::uint32_t dimensionCount);

  void SetClassName(const ScriptString& name) { className = name; }
  // Empty unless objects are meant.
  ScriptString GetClassName() const;

  bool Is(TypeKind wanted) const { return kind == wanted; }
  // The type of an array's elements, or of what a ByRef leads to.
  TypeDescriptor ElementType() const { return {elementKind, className}; }
  // The type of the value itself: what a ByRef leads to, and otherwise this type.
  TypeDescriptor ValueType() const { return Is(TypeKind::kByRef) ? ElementType() : *this; }
  TypeKind ValueKind() const { return Is(TypeKind::kByRef) ? elementKind : kind; }
};

// The bytes that a variable, field or parameter takes: 8 for a Double, otherwise 4.
std::int32_t SizeOfType(const TypeDescriptor& type);

inline bool IsFloatingKind(TypeKind kind) {
  return kind == TypeKind::kSingle || kind == TypeKind::kDouble;
}

// A constant. What its number means follows from the type that goes with it: a Single is a 32-bit
// float in the low word, a Double an IEEE double, all others are a 32-bit integer in the low word.
class ConstValue {
 public:
  ConstValue() = default;
  explicit ConstValue(ScriptString text) : mText(std::move(text)) {}
  static ConstValue OfInteger(std::int32_t value);
  static ConstValue OfSingle(float value);
  static ConstValue OfDouble(double value);

  std::int32_t GetInteger() const { return static_cast<std::int32_t>(mNumber); }
  // Of any numeric kind.
  double GetNumber(TypeKind kind) const;
  std::uint64_t GetBits() const { return mNumber; }
  const ScriptString& GetText() const { return mText; }
  void SetText(const ScriptString& text) { mText = text; }

  // As it would stand in the source: True, 12, 1.5, "text".
  ScriptString ToString(const TypeDescriptor& type) const;

 private:
  std::uint64_t mNumber = 0;
  ScriptString mText;
};
