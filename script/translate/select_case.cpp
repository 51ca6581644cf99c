// Select Case. The selector is kept in a variable, which each clause compares with its own value.
//
// Select Case selector    S := selector
// Case value              S = value; not so: NEXT
//   ...                   statements; leave the Select Case; Label NEXT
// Else                    other statements
// End Select              Label END
#include "script/translate/emitters.h"
#include "script/translate/translators.h"

SemRef TranslateSelectCase(const SemRef& selector) {
  const auto code = MakeRef<SemCode>();
  const TypeDescriptor type = selector->GetType().ValueType();
  const SemRef kept = NewTemporary(type, "Select Case temp");
  if (type.Is(TypeKind::kNone)) {
    ReportCompileError(kErrorTypeMismatch);
  } else {
    AssignValue(kept, selector, *code);
  }
  CurrentContext->selectStack.Append(kept);
  return code;
}

SemRef TranslateCaseClause(SemRef value, SemRef statements) {
  const auto code = MakeRef<SemCode>();
  const IROperand next = NewLabel();
  SemRef isEqual = TranslateBinaryOperator(CurrentContext->selectStack.Top(),
                                           BinaryOperator::kEqual, std::move(value));
  const IROperand result = isEqual->GetOperand();
  code->Append(std::move(isEqual));
  code->Emit(IROpcode::IfEQi, result, OperandFalse, next);
  code->Append(std::move(statements));
  code->Append(TranslateExit());
  code->Emit(IROpcode::Label, next);
  return code;
}

SemRef TranslateEndSelect(SemRef header, SemRef clauses, SemRef elseStatements) {
  const auto code = MakeRef<SemCode>();
  code->Append(std::move(header));
  code->Append(std::move(clauses));
  code->Append(std::move(elseStatements));
  const IROperand end = NewLabel();
  code->Emit(IROpcode::Label, end);
  PatchExitJumps(code->GetInstructions(), end);
  CurrentContext->selectStack.Pop();
  return code;
}
