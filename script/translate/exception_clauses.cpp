#include "translate/emitters.h"

// An exception that no clause took, or that left a clause, is in the slot, and is passed on once
// everything is released. What the clean-up itself raises goes straight to the caller.
//
//   Catch slot; <clean-up>; if slot isn't nil: reraise slot, unlock slot
SemRef TranslateDefaultHandler(const SemRef& cleanUp) {
  auto code = MakeRef<SemCode>();
  const IROperand slot = {CurrentContext->currentScope->exceptionSlot, TypeKind::kObject};
  const IROperand isNil = NewLabel();
  code->Emit(IROpcode::Catch, slot);
  code->Append(cleanUp);
  code->Emit(IROpcode::IfEQi, slot, OperandZero, isNil);
  code->CallRoutine(RuntimeRoutine::RuntimeReraiseException, {slot});
  code->CallRoutine(RuntimeRoutine::RuntimeUnlockObject, {slot});
  code->Emit(IROpcode::Label, isNil);
  return code;
}
