// GoTo and its labels. A name gets its number where it is met first, in a GoTo or as a label.
#include "script/translate/emitters.h"
#include "script/translate/translators.h"

namespace {

NamedLabel& FindOrAddLabel(const SemRef& name) {
  NameMap<NamedLabel>& labels = CurrentContext->namedLabels;
  const ScriptString text = name->ToString();
  if (NamedLabel* const known = labels.Find(text.View())) return *known;
  labels.Add(text, {NewLabel().GetValue().GetInteger(), CurrentLine()});
  return *labels.Find(text.View());
}

}  // namespace

SemRef TranslateLabel(const SemRef& label) {
  const auto code = MakeRef<SemCode>();
  NamedLabel& place = FindOrAddLabel(label);
  if (place.isPlaced) ReportCompileError(kErrorDeclaredTwice);
  place.isPlaced = true;
  code->Emit(IROpcode::Label, IntegerOperand(place.number));
  return code;
}

// A GoTo can make a loop, so the program may be made to wait here as in every loop.
SemRef TranslateGoTo(const SemRef& label) {
  const auto code = MakeRef<SemCode>();
  code->CallRoutine(RuntimeRoutine::KeskYieldToKS);
  code->Emit(IROpcode::Jump, EmptyOperand, EmptyOperand,
             IntegerOperand(FindOrAddLabel(label).number));
  return code;
}

void FinishJumps(IRCode& statements) {
  for (IRInstruction& instruction : statements) {
    if (instruction.opcode == IROpcode::Jump &&
        instruction.c.GetValue().GetInteger() == kExitMarker) {
      instruction = {IROpcode::NoOp, EmptyOperand, EmptyOperand, EmptyOperand, instruction.line};
    }
  }
  for (const auto& label : CurrentContext->namedLabels) {
    if (!label.value.isPlaced) ReportCompileError(kErrorUnknownName, label.value.line);
  }
  CurrentContext->namedLabels.Clear();
}
