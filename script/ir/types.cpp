/*
 * Builds type descriptors and packs constants of different kinds into one 64-bit number plus a
 * text. A constant doesn't know its own kind, so whoever reads or prints it must pass the type it
 * was made with.
 */
#include "script/ir/types.h"

#include <bit>

TypeDescriptor TypeDescriptor::ByRef(const TypeDescriptor& target) {
  TypeDescriptor type(TypeKind::kByRef, target.className);
  // For a Double target, kind is kByRef and elementKind is kDouble, which ValueType later turns
  // back into a plain Double.
  type.elementKind = target.kind;
  return type;
}

TypeDescriptor TypeDescriptor::Array(const TypeDescriptor& element, std::uint32_t dimensionCount) {
  TypeDescriptor type(TypeKind::kArray, element.className);
  type.elementKind = element.kind;
  type.dimensionCount = dimensionCount;
  return type;
}

ScriptString TypeDescriptor::GetClassName() const {
  return kind == TypeKind::kObject || elementKind == TypeKind::kObject ? className : ScriptString();
}

std::int32_t SizeOfType(const TypeDescriptor& type) {
  return type.Is(TypeKind::kDouble) ? 8 : 4;
}

ConstValue ConstValue::OfInteger(std::int32_t value) {
  ConstValue constant;
  // Going through 32 unsigned bits keeps the high word 0: -1 is stored as 0xFFFFFFFF, and
  // GetInteger gives -1 again.
  constant.mNumber = static_cast<std::uint32_t>(value);
  return constant;
}

ConstValue ConstValue::OfSingle(float value) {
  ConstValue constant;
  constant.mNumber = std::bit_cast<std::uint32_t>(value);
  return constant;
}

ConstValue ConstValue::OfDouble(double value) {
  ConstValue constant;
  constant.mNumber = std::bit_cast<std::uint64_t>(value);
  return constant;
}

double ConstValue::GetNumber(TypeKind kind) const {
  switch (kind) {
    case TypeKind::kSingle:
      // Cut to the low word first, since a bit cast needs both sides to have the same size.
      return std::bit_cast<float>(static_cast<std::uint32_t>(mNumber));
    case TypeKind::kDouble:
      return std::bit_cast<double>(mNumber);
    default:
      return GetInteger();
  }
}

ScriptString ConstValue::ToString(const TypeDescriptor& type) const {
  switch (type.kind) {
    case TypeKind::kBoolean:
      return GetInteger() ? "True" : "False";
    case TypeKind::kInteger:
      return IntegerToString(GetInteger());
    case TypeKind::kSingle:
    case TypeKind::kDouble:
      return DoubleToString(GetNumber(type.kind));
    case TypeKind::kString:
      return ScriptStringConcat(ScriptStringConcat("\"", mText), "\"");
    case TypeKind::kArray:
      return "<array>";
    case TypeKind::kByRef:
      // A reference to an Integer constant 12 gives ->12.
      return ScriptStringConcat("->", ToString(type.ElementType()));
    default:
      return {};
  }
}
