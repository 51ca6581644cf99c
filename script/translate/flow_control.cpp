// If and the loops, and the Exit statements that leave them.
//
// Every construct makes its code when all of it has been read, inner ones first. So an Exit belongs
// to the innermost construct that points the open jumps of its own code at its end.
#include "script/base/check.h"
#include "script/translate/emitters.h"
#include "script/translate/translators.h"

namespace {

// The condition as a Boolean that can be tested.
IROperand EmitCondition(const SemRef& condition, SemCode& code) {
  const std::int32_t first = code.GetInstructions().Count();
  const IROperand value = ConvertValue(condition, TypeKind::kBoolean, code)->GetOperand();
  ReleaseTemporaries(code, first);
  return value;
}

void EmitJump(SemCode& code, const IROperand& label) {
  code.Emit(IROpcode::Jump, EmptyOperand, EmptyOperand, label);
}

// What ends each pass of a loop: the program may be made to wait here.
void EmitYield(SemCode& code) {
  code.CallRoutine(RuntimeRoutine::KeskYieldToKS);
}

SemRef EndLoop(const SmartRef<SemCode>& loop, const IROperand& end) {
  loop->Emit(IROpcode::Label, end);
  PatchExitJumps(loop->GetInstructions(), end);
  return loop;
}

bool AreBoth(const SemRef& a, const SemRef& b, bool (*isWanted)(TypeKind)) {
  return isWanted(a->GetType().kind) && isWanted(b->GetType().kind);
}

bool IsIntegerKind(TypeKind kind) {
  return kind == TypeKind::kInteger;
}

// Leaves a For loop when its counter has passed the end value.
void EmitEndTest(const SemRef& counter, bool isDownward, SemRef end, const IROperand& label,
                 SemCode& code) {
  if (AreBoth(counter, end, IsIntegerKind)) {
    const IROperand value = counter->GetOperand();
    const IROperand limit = end->GetOperand();
    code.Append(std::move(end));
    code.Emit(IROpcode::IfLTi, isDownward ? value : limit, isDownward ? limit : value, label);
    return;
  }
  SemRef hasPassed = isDownward
                         ? TranslateBinaryOperator(counter, BinaryOperator::kLess, std::move(end))
                         : TranslateBinaryOperator(std::move(end), BinaryOperator::kLess, counter);
  if (!Check(hasPassed.IsValid(), "FlowControlStructures")) return;
  const IROperand result = hasPassed->GetOperand();
  code.Append(std::move(hasPassed));
  code.Emit(IROpcode::IfEQi, result, OperandTrue, label);
}

void EmitStep(const SemRef& counter, bool isDownward, SemRef step, SemCode& code) {
  const bool areIntegers = AreBoth(counter, step, IsIntegerKind);
  if (areIntegers || AreBoth(counter, step, IsFloatingKind)) {
    const IROpcode opcode = areIntegers ? (isDownward ? IROpcode::SubI : IROpcode::AddI)
                                        : (isDownward ? IROpcode::SubD : IROpcode::AddD);
    const IROperand value = step->GetOperand();
    code.Append(std::move(step));
    code.Emit(opcode, counter->GetOperand(), value, counter->GetOperand());
    return;
  }
  const BinaryOperator operation = isDownward ? BinaryOperator::kSubtract : BinaryOperator::kAdd;
  AssignValue(counter, TranslateBinaryOperator(counter, operation, std::move(step)), code);
}

}  // namespace

// If condition Then       condition; not true: NEXT
//   ...                   statements
//                         Jump END
// ElseIf ... / Else       Label NEXT; clauses, each with a jump to END; other statements
// End If                  Label END
SemRef TranslateIf(const SemRef& condition, SemRef thenStatements, SemRef elseIfClauses,
                   SemRef elseStatements) {
  const auto code = MakeRef<SemCode>();
  const bool hasMore = elseIfClauses || elseStatements;
  const IROperand end = NewLabel();
  const IROperand next = hasMore ? NewLabel() : end;

  const IROperand isTrue = EmitCondition(condition, *code);
  code->Emit(IROpcode::IfEQi, isTrue, OperandFalse, next);
  code->Append(std::move(thenStatements));
  if (hasMore) {
    EmitJump(*code, end);
    code->Emit(IROpcode::Label, next);
  }
  if (SemCode* const clauses = elseIfClauses ? elseIfClauses->AsCode() : nullptr) {
    PatchExitJumps(clauses->GetInstructions(), end);
    code->Append(std::move(elseIfClauses));
  }
  code->Append(std::move(elseStatements));
  code->Emit(IROpcode::Label, end);
  return code;
}

// ElseIf condition Then    condition; not true: NEXT
//   ...                    statements; leave the If statement
//                          Label NEXT
SemRef TranslateElseIf(const SemRef& condition, SemRef statements) {
  const auto code = MakeRef<SemCode>();
  const IROperand isTrue = EmitCondition(condition, *code);
  const IROperand next = NewLabel();
  code->Emit(IROpcode::IfEQi, isTrue, OperandFalse, next);
  code->Append(std::move(statements));
  code->Append(TranslateExit());
  code->Emit(IROpcode::Label, next);
  return code;
}

SemRef TranslateExit() {
  const auto code = MakeRef<SemCode>();
  EmitJump(*code, IntegerOperand(kExitMarker));
  return code;
}

// Do Until topCondition         Label TOP; condition; true: END
//   ...                         statements; yield
// Loop Until bottomCondition    condition; not true: TOP; Label END
SemRef TranslateDoLoop(const SemRef& topCondition, SemRef statements,
                       const SemRef& bottomCondition) {
  const auto code = MakeRef<SemCode>();
  const IROperand top = NewLabel();
  const IROperand end = NewLabel();

  code->Emit(IROpcode::Label, top);
  if (topCondition) {
    const IROperand isTrue = EmitCondition(topCondition, *code);
    code->Emit(IROpcode::IfEQi, isTrue, OperandTrue, end);
  }
  code->Append(std::move(statements));
  EmitYield(*code);
  if (bottomCondition) {
    const IROperand isTrue = EmitCondition(bottomCondition, *code);
    code->Emit(IROpcode::IfEQi, isTrue, OperandFalse, top);
  } else {
    EmitJump(*code, top);
  }
  return EndLoop(code, end);
}

// While condition    Label TOP; condition; not true: END
//   ...              statements; yield
// Wend               Jump TOP; Label END
SemRef TranslateWhile(const SemRef& condition, SemRef statements) {
  const auto code = MakeRef<SemCode>();
  const IROperand top = NewLabel();
  const IROperand end = NewLabel();

  code->Emit(IROpcode::Label, top);
  const IROperand isTrue = EmitCondition(condition, *code);
  code->Emit(IROpcode::IfEQi, isTrue, OperandFalse, end);
  code->Append(std::move(statements));
  EmitYield(*code);
  EmitJump(*code, top);
  return EndLoop(code, end);
}

// For counter = start To end Step step    counter := start; Label TOP; end; end < counter: END
//   ...                                   statements; yield
// Next                                    step; counter := counter + step; Jump TOP; Label END
//
// End and step are computed again in each pass. The keyword alone gives the direction, not the sign
// of the step.
SemRef TranslateFor(const SemRef& counter, const SemRef& start, bool isDownward, SemRef end,
                    SemRef step, SemRef statements) {
  const auto code = MakeRef<SemCode>();
  const SemRef variable = LookupIdentifier(counter);
  if (!variable) {
    ReportCompileError(kErrorUnknownName);
    return code;
  }
  const IROperand topLabel = NewLabel();
  const IROperand endLabel = NewLabel();

  AssignValue(variable, start, *code);
  code->Emit(IROpcode::Label, topLabel);
  EmitEndTest(variable, isDownward, std::move(end), endLabel, *code);
  code->Append(std::move(statements));
  EmitYield(*code);
  if (!step) step = MakeRef<SemConstant>(OperandOne);
  EmitStep(variable, isDownward, std::move(step), *code);
  EmitJump(*code, topLabel);
  return EndLoop(code, endLabel);
}
