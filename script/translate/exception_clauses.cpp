// Exceptions: Raise, and the clauses at the end of a procedure.
//
// Every clause begins with a Catch, to which exceptions lead from the calls above it, down from the
// Catch before. The object comes in the function's exception slot and moves on from there, so that
// no variable ever holds an exception that isn't of its class.
#include "script/translate/emitters.h"
#include "script/translate/references.h"
#include "script/translate/translators.h"
#include "script/translate/value_opcodes.h"

namespace {

IROperand ExceptionSlot() {
  return {CurrentContext->currentScope->exceptionSlot, TypeKind::kObject};
}

bool IsExceptionType(const TypeDescriptor& type) {
  if (!type.Is(TypeKind::kObject)) return false;
  for (ClassRef c = CurrentContext->programModule->FindClass(type.className.View()); c;
       c = c->GetSuperclass()) {
    if (EqualNames(c->GetName().View(), "RuntimeException")) return true;
  }
  return false;
}

// What isn't of the class is raised again, for the next clause.
void EmitClassTest(const SemRef& type, SemCode& code) {
  const IROperand slot = ExceptionSlot();
  const IROperand fits = NewLabel();
  const SemRef isOfClass =
      TranslateIsA(MakeRef<SemSymbol>(slot.GetSymbol(), TypeKind::kObject), type);
  code.Append(isOfClass);
  code.Emit(IROpcode::IfEQi, isOfClass->GetOperand(), OperandTrue, fits);
  code.CallRoutine(RuntimeRoutine::RuntimeReraiseException, {slot});
  code.Emit(IROpcode::Label, fits);
}

void ClearNumber(const IROperand& place, SemCode& code) {
  const bool isFloating = IsFloatingKind(place.GetType().kind);
  const IROperand zero = isFloating
                             ? IROperand::FromConstant(ConstValue::OfDouble(0), TypeKind::kDouble)
                             : OperandZero;
  code.Emit(IROpcode::Store, zero, EmptyOperand, place);
}

}  // namespace

// Raise exception
SemRef TranslateRaise(const SemRef& exception) {
  auto code = MakeRef<SemCode>();
  const SemRef value = ConvertValue(exception, {TypeKind::kObject, "RuntimeException"}, *code);
  code->CallRoutine(RuntimeRoutine::RuntimeRaiseException, {value->GetOperand()});
  return code;
}

void DeclareCatchVariable(const SemRef& name, const SemRef& type) {
  name->SetType(type ? type->GetType() : TypeDescriptor(TypeKind::kObject, "RuntimeException"));
  DeclareUnique(name);
  if (type && !IsExceptionType(type->GetType())) ReportCompileError(kErrorNotAnException);
}

// Catch name As SomeException    Catch slot, END
//   ...                          slot isn't a SomeException: reraise slot
//                                name := slot; statements; Label END
SemRef TranslateCatch(SemRef statements, const SemRef& name, const SemRef& type) {
  auto code = MakeRef<SemCode>();
  const IROperand end = NewLabel();
  code->Emit(IROpcode::Catch, ExceptionSlot(), EmptyOperand, end);
  if (type) EmitClassTest(type, *code);
  if (name) {
    MoveReference(LookupIdentifier(name), ExceptionSlot(), *code);
  } else {
    DropReference(ExceptionSlot(), *code);
  }
  code->Append(std::move(statements));
  code->Emit(IROpcode::Label, end);
  return code;
}

// An exception that no clause took, or that left a clause, is in the slot. It is passed on once
// everything is released, the function's result included.
//
//   Catch slot; <clean-up>; slot is nil: DONE; clear the result; reraise slot; unlock slot; DONE
//
// With a clean-up of its own for normal flow:
//
//   Catch slot; slot is nil: NORMAL; <clean-up>; ...; unlock slot; Jump DONE
//   NORMAL; <clean-up>; DONE
SemRef TranslateDefaultHandler(const SemRef& cleanUp, const SemRef& normalCleanUp) {
  auto code = MakeRef<SemCode>();
  const SmartRef<Symbol>& result = CurrentContext->currentScope->resultSlot;
  const IROperand slot = ExceptionSlot();
  const IROperand normal = NewLabel();
  code->Emit(IROpcode::Catch, slot);
  if (!normalCleanUp) code->Append(cleanUp);
  code->Emit(IROpcode::IfEQi, slot, OperandZero, normal);
  if (normalCleanUp) code->Append(cleanUp);
  if (result && IsCounted(result->GetType().kind)) {
    DropReference({result, result->GetType()}, *code);
  } else if (result) {
    ClearNumber({result, result->GetType()}, *code);
  }
  code->CallRoutine(RuntimeRoutine::RuntimeReraiseException, {slot});
  code->CallRoutine(RuntimeRoutine::RuntimeUnlockObject, {slot});
  if (!normalCleanUp || normalCleanUp->AsCode()->GetInstructions().IsEmpty()) {
    code->Emit(IROpcode::Label, normal);
    return code;
  }
  const IROperand done = NewLabel();
  code->Emit(IROpcode::Jump, EmptyOperand, EmptyOperand, done);
  code->Emit(IROpcode::Label, normal);
  code->Append(normalCleanUp);
  code->Emit(IROpcode::Label, done);
  return code;
}
