/*
 * Builds the frame around the code of a compiler-made function. The constructor opens a scope and
 * emits the entry, the caller adds the body through GetCode, and Finish adds the clean-up and the
 * return. The result slot is looked up in the current scope, so scopes opened in between must be
 * closed first, and each function begun must be finished.
 */
#include "script/translate/class_functions.h"

#include "script/base/program_layout.h"
#include "script/translate/emitters.h"

// Label linkName; Symbl scope; GetP for each parameter, the last one first
ClassFunction::ClassFunction(const ScriptString& linkName,
                             std::initializer_list<TypeDescriptor> parameterTypes,
                             const TypeDescriptor& resultType)
    : mCode(MakeRef<SemCode>()) {
  const std::int32_t scopeNumber = OpenScope(ScopeKind::kFunction);
  mCode->Emit(IROpcode::Label, NameOperand(linkName), OperandTrue);
  mCode->Emit(IROpcode::Symbl, IntegerOperand(scopeNumber));
  for (const TypeDescriptor& type : parameterTypes) {
    mParameters.Append(NewTemporary(type, "parameter", Ownership::kBorrowed));
  }
  // Arguments come off in reverse: after PutP a; PutP b the first GetP yields b.
  for (std::int32_t i = mParameters.Count() - 1; i >= 0; i--) {
    mCode->Emit(IROpcode::GetP, EmptyOperand, EmptyOperand, mParameters[i]->GetOperand());
  }
  if (!resultType.Is(TypeKind::kNone)) {
    Scope& scope = *CurrentContext->currentScope;
    scope.resultSlot = scope.DeclareHidden("result", resultType, Ownership::kBorrowed);
  }
}

IROperand ClassFunction::GetResult() const {
  const SmartRef<Symbol>& slot = CurrentContext->currentScope->resultSlot;
  return {slot, slot->GetType()};
}

void ClassFunction::UseFieldsOf(const SemRef& object) {
  mCode->Emit(IROpcode::SetMe, object->GetOperand(), IntegerOperand(kObjectHeadSize));
}

// The clean-up precedes Rval, so it can still read the result, as that of __Init does. CloseScope
// comes last because GetResult needs the scope.
SemRef ClassFunction::Finish(SemRef cleanUp) {
  const auto release = MakeRef<SemCode>();
  release->Append(FinalizeScope(*CurrentContext->currentScope));
  release->Append(std::move(cleanUp));
  mCode->Append(TranslateDefaultHandler(release));
  if (CurrentContext->currentScope->resultSlot) mCode->Emit(IROpcode::Rval, GetResult());
  mCode->Emit(IROpcode::Retrn);
  CloseScope();
  return mCode;
}

IROperand NewAddress(const char* name) {
  return NewTemporary(TypeKind::kByRef, name, Ownership::kBorrowed)->GetOperand();
}
