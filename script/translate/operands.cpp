#include "script/translate/operands.h"

#include <algorithm>

#include "script/translate/emitters.h"

SemRef TakeOperand(const SemRef& value, SemCode& code) {
  const SemCode* const own = value ? value->AsCode() : nullptr;
  if (!own && value) return value;
  code.Append(value);
  return own && own->GetResult() ? own->GetResult() : MakeRef<SemCode>();
}

bool MayRunProgram(const IRInstruction& instruction) {
  switch (instruction.opcode) {
    case IROpcode::Call:
      return GetCallee(instruction.a) == Callee::kProgram;
    case IROpcode::CallInd:
      return true;
    case IROpcode::Intrn:
      switch (static_cast<RuntimeRoutine>(instruction.a.GetValue().GetInteger())) {
        case RuntimeRoutine::RuntimeUnlockObject:
        case RuntimeRoutine::RuntimeLockUnlockObjects:
        case RuntimeRoutine::RuntimeNewObject:
        case RuntimeRoutine::RuntimeDisposeArray:
        case RuntimeRoutine::RuntimeRemoveArrayElement:  // of Pop, after which indexes can be wrong
          return true;
        default:
          return false;
      }
    default:
      return false;
  }
}

bool MayRunProgram(const SemRef& values, const IROperand& harmless) {
  const std::span<const SemRef> elements = Elements(values);
  return std::any_of(elements.begin(), elements.end(), [&](const SemRef& value) {
    const SemCode* const code = value ? value->AsCode() : nullptr;
    if (!code) return false;
    const IRCode& instructions = code->GetInstructions();
    return std::any_of(instructions.begin(), instructions.end(), [&](const IRInstruction& each) {
      const bool isHarmless = each.opcode == IROpcode::Call && each.a == harmless;
      return !isHarmless && MayRunProgram(each);
    });
  });
}

SemRef ReadObject(const SemRef& object, SemCode& code) {
  const TypeDescriptor type = object->GetType();
  if (!type.Is(TypeKind::kByRef)) return object;
  const SemRef read = NewTemporary(type.ElementType(), "object", Ownership::kBorrowed);
  code.Emit(IROpcode::PeekO, object->GetOperand(), EmptyOperand, read->GetOperand());
  return read;
}

void EmitNilTest(const SemRef& object, SemCode& code) {
  const IROperand isThere = NewLabel();
  code.Emit(IROpcode::IfNEi, object->GetOperand(), OperandZero, isThere);
  code.CallRoutine(RuntimeRoutine::RuntimeNilObject);
  code.Emit(IROpcode::Label, isThere);
}

ClassRef ClassOfValue(const SemRef& value) {
  const TypeDescriptor type = value->GetType().ValueType();
  if (!type.Is(TypeKind::kObject)) return {};
  return CurrentContext->programModule->FindClass(type.className.View());
}

bool IsOwnedTemporary(const SemRef& value) {
  const IROperand operand = value->GetOperand();
  return !operand.IsConstant() && operand.GetSymbol()->IsOwnedTemporary();
}

void ReleaseArrayOwner(const SemRef& array, SemCode& code) {
  const auto* const field = dynamic_cast<const FieldArray*>(array.Get());
  if (field && field->GetOwner()) EmitReleaseValue(field->GetOwner(), code);
}

SemRef SelfValue() {
  return LookupIdentifier(MakeRef<SemIdentifier>("self"));
}

bool IsSelfOrMe(const SemRef& value) {
  const auto isSame = [&](const SemRef& object) {
    return object && object->GetOperand() == value->GetOperand();
  };
  return isSame(SelfValue()) || isSame(LookupIdentifier(MakeRef<SemIdentifier>("me")));
}
