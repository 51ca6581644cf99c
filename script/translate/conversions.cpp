#include <algorithm>

#include "script/base/check.h"
#include "script/base/integers.h"
#include "script/base/program_layout.h"
#include "script/ir/link_names.h"
#include "script/translate/emitters.h"
#include "script/translate/value_opcodes.h"

IROpcode PeekOpcode(TypeKind kind) {
  switch (kind) {
    case TypeKind::kBoolean:
      return IROpcode::PeekB;
    case TypeKind::kSingle:
      return IROpcode::PeekF;
    case TypeKind::kDouble:
      return IROpcode::PeekD;
    case TypeKind::kString:
      return IROpcode::PeekS;
    case TypeKind::kObject:
      return IROpcode::PeekO;
    default:
      return IROpcode::PeekI;
  }
}

IROpcode PokeOpcode(TypeKind kind) {
  switch (kind) {
    case TypeKind::kBoolean:
      return IROpcode::PokeB;
    case TypeKind::kSingle:
      return IROpcode::PokeF;
    case TypeKind::kDouble:
      return IROpcode::PokeD;
    case TypeKind::kString:
      return IROpcode::PokeS;
    case TypeKind::kObject:
      return IROpcode::PokeO;
    default:
      return IROpcode::PokeI;
  }
}

bool IsVariantType(const TypeDescriptor& type) {
  return type.ValueKind() == TypeKind::kObject && EqualNames(type.className.View(), "Variant");
}

bool IsSameType(const TypeDescriptor& a, const TypeDescriptor& b) {
  if (a.kind != b.kind) return false;
  switch (a.kind) {
    case TypeKind::kObject:
      return EqualNames(a.className.View(), b.className.View());
    case TypeKind::kArray:
      return a.elementKind == b.elementKind && a.dimensionCount == b.dimensionCount;
    case TypeKind::kByRef:
      return a.elementKind == b.elementKind;
    default:
      return true;
  }
}

TypeDescriptor CommonOperandType(const TypeDescriptor& a, const TypeDescriptor& b) {
  const TypeKind kindA = a.ValueKind();
  const TypeKind kindB = b.ValueKind();
  const auto isNumber = [](TypeKind kind) {
    return kind == TypeKind::kInteger || IsFloatingKind(kind);
  };
  if (isNumber(kindA) && isNumber(kindB)) {
    return kindA == TypeKind::kInteger && kindB == TypeKind::kInteger ? TypeKind::kInteger
                                                                      : TypeKind::kDouble;
  }
  const bool isComparable = kindA == TypeKind::kBoolean || kindA == TypeKind::kString ||
                            kindA == TypeKind::kColor || kindA == TypeKind::kObject;
  return isComparable && kindA == kindB ? kindA : TypeKind::kNone;
}

namespace {

// Reads through the address.
SemRef ReadReferent(const SemRef& place, SemCode& code) {
  const TypeDescriptor type = place->GetType().ElementType();
  if (type.Is(TypeKind::kArray)) {
    ReportCompileError(kErrorArrayAsVariant);
    return place;
  }
  const bool isCounted = IsCounted(type.kind);
  const SemRef read =
      NewTemporary(type, "read", isCounted ? Ownership::kBorrowed : Ownership::kOwned);
  code.Emit(PeekOpcode(type.kind), place->GetOperand(), EmptyOperand, read->GetOperand());
  return isCounted ? KeepReference(read->GetOperand(), code) : read;
}

// Between Integer, Single and Double. Constants are converted here: to an Integer by truncation,
// not by rounding as at run time.
SemRef ConvertNumber(const SemRef& value, TypeKind target, SemCode& code) {
  const TypeKind kind = value->GetType().kind;
  const IROperand operand = value->GetOperand();
  if (operand.IsConstant()) {
    const double number = operand.GetValue().GetNumber(kind);
    const ConstValue constant =
        target == TypeKind::kInteger  ? ConstValue::OfInteger(TruncateToInteger(number))
        : target == TypeKind::kSingle ? ConstValue::OfSingle(static_cast<float>(number))
                                      : ConstValue::OfDouble(number);
    return MakeRef<SemConstant>(constant, target);
  }
  if (kind == TypeKind::kInteger && target == TypeKind::kSingle) {
    return ConvertNumber(ConvertNumber(value, TypeKind::kDouble, code), target, code);
  }
  const SemRef converted = NewTemporary(target, "number");
  const IROpcode opcode = target == TypeKind::kInteger ? IROpcode::DtoI
                          : kind == TypeKind::kInteger ? IROpcode::ItoD
                                                       : IROpcode::Store;
  code.Emit(opcode, operand, EmptyOperand, converted->GetOperand());
  return converted;
}

// The routine that takes a value of this kind out of a Variant; 0 if there is none.
RuntimeRoutine UnboxingRoutine(const TypeDescriptor& target) {
  switch (target.kind) {
    case TypeKind::kBoolean:
      return RuntimeRoutine::variantToBoolean;
    case TypeKind::kInteger:
      return RuntimeRoutine::variantToInt;
    case TypeKind::kSingle:
    case TypeKind::kDouble:
      return RuntimeRoutine::variantToDouble;
    case TypeKind::kString:
      return RuntimeRoutine::variantToString;
    case TypeKind::kColor:
      return RuntimeRoutine::variantToColor;
    case TypeKind::kObject:
      return target.className.IsEmpty() ? RuntimeRoutine::variantToObject : RuntimeRoutine{};
    default:
      return {};
  }
}

RuntimeRoutine BoxingRoutine(TypeKind kind) {
  switch (kind) {
    case TypeKind::kBoolean:
      return RuntimeRoutine::booleanToVariant;
    case TypeKind::kInteger:
      return RuntimeRoutine::intToVariant;
    case TypeKind::kDouble:
      return RuntimeRoutine::doubleToVariant;
    case TypeKind::kString:
      return RuntimeRoutine::stringToVariant;
    case TypeKind::kColor:
      return RuntimeRoutine::colorToVariant;
    case TypeKind::kObject:
      return RuntimeRoutine::objectToVariant;
    default:
      return {};
  }
}

SemRef CallConversion(RuntimeRoutine routine, const SemRef& value, const TypeDescriptor& target,
                      SemCode& code) {
  const SemRef converted = NewTemporary(target, "converted");
  EmitReleaseValue(converted, code);
  code.CallRoutine(routine, {value->GetOperand()}, converted->GetOperand());
  return converted;
}

// A reference to an interface is the address of the object's area for it; nil stays nil.
SemRef ConvertToInterface(const SemRef& object, const ClassRef& objectClass,
                          const TypeDescriptor& target, SemCode& code) {
  const ScriptString fieldName = MangleMemberName(target.className, "__altBase");
  const SmartRef<VariableInfo> area = objectClass->FindField(fieldName.View());
  if (!Check(area.IsValid(), "TypeConversions")) return object;
  const SemRef reference = NewTemporary(target, "interface", Ownership::kBorrowed);
  const IROperand isNil = NewLabel();
  code.Emit(IROpcode::Store, object->GetOperand(), EmptyOperand, reference->GetOperand());
  code.Emit(IROpcode::IfEQi, reference->GetOperand(), OperandZero, isNil);
  code.Emit(IROpcode::AddI, reference->GetOperand(), IntegerOperand(kObjectHeadSize + area->offset),
            reference->GetOperand());
  code.Emit(IROpcode::Label, isNil);
  return KeepReference(reference->GetOperand(), code);
}

// To any object, to the class of the value or one above it, or to an interface that it implements.
// An empty handle if it is none of these.
SemRef ConvertObject(const SemRef& value, const TypeDescriptor& target, SemCode& code) {
  if (target.className.IsEmpty()) return value;
  const std::string_view wanted = target.className.View();
  const ClassRef objectClass =
      CurrentContext->programModule->FindClass(value->GetType().className.View());
  for (ClassRef ancestor = objectClass; ancestor; ancestor = ancestor->GetSuperclass()) {
    if (EqualNames(ancestor->GetName().View(), wanted)) return value;
  }
  if (!objectClass) return {};
  const SimpleVector<ScriptString>& interfaces = objectClass->GetInterfaceNames();
  const bool isImplemented =
      std::any_of(interfaces.begin(), interfaces.end(),
                  [&](const ScriptString& name) { return EqualNames(name.View(), wanted); });
  return isImplemented ? ConvertToInterface(value, objectClass, target, code) : SemRef();
}

SemRef ConvertFittingValue(const SemRef& value, const TypeDescriptor& target, SemCode& code) {
  const TypeDescriptor type = value->GetType();
  const auto isNumber = [](TypeKind kind) {
    return kind == TypeKind::kInteger || IsFloatingKind(kind);
  };
  if (isNumber(type.kind) && isNumber(target.kind)) return ConvertNumber(value, target.kind, code);
  if (IsVariantType(type)) {
    const RuntimeRoutine routine = UnboxingRoutine(target);
    if (routine != RuntimeRoutine{}) return CallConversion(routine, value, target, code);
  }
  if (target.Is(TypeKind::kObject) && IsVariantType(target)) {
    if (type.Is(TypeKind::kSingle)) {  // Variants hold Doubles
      return ConvertFittingValue(ConvertNumber(value, TypeKind::kDouble, code), target, code);
    }
    const RuntimeRoutine routine = BoxingRoutine(type.kind);
    if (routine != RuntimeRoutine{}) return CallConversion(routine, value, target, code);
  }
  if (type.Is(TypeKind::kObject) && target.Is(TypeKind::kObject)) {
    return ConvertObject(value, target, code);
  }
  return {};
}

}  // namespace

SemRef ConvertValue(SemRef value, const TypeDescriptor& target, SemCode& code) {
  if (!Check(value.IsValid(), "TypeConversions")) return MakeRef<SemConstant>(OperandZero);
  if (SemCode* const own = value->AsCode()) {
    SemRef result = own->GetResult();
    code.Append(std::move(value));
    value = result ? std::move(result) : MakeRef<SemConstant>(EmptyOperand);
  }
  const TypeDescriptor type = value->GetType();
  const bool isAnyArray = target.Is(TypeKind::kArray) && target.dimensionCount == 0;
  if (IsSameType(type, target) || (isAnyArray && type.Is(TypeKind::kArray))) return value;
  if (type.Is(TypeKind::kByRef)) {
    value = ReadReferent(value, code);
    if (IsSameType(value->GetType(), target) || value->GetType().Is(TypeKind::kByRef)) return value;
  }
  if (SemRef converted = ConvertFittingValue(value, target, code)) return converted;
  ReportCompileError(kErrorTypeMismatch);
  return value;
}
