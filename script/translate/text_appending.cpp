#include "translate/text_appending.h"

#include <iterator>

#include "translate/operands.h"

namespace {

bool IsJoining(const IRInstruction& instruction) {
  return instruction.opcode == IROpcode::Intrn &&
         instruction.a ==
             IntegerOperand(static_cast<std::int32_t>(RuntimeRoutine::RuntimeAddString));
}

// The place of the PutP in front of which ((text + a) + b) + c begins: that of the text. -1 if the
// code ends in something else.
std::int32_t FindBeginning(const IRCode& code, const IROperand& text) {
  std::int32_t i = code.Count() - 1;
  while (i >= 2 && IsJoining(code[i])) {
    const IROperand& left = code[i - 2].a;
    if (left == text) return i - 2;
    if (left.IsConstant() || !left.GetSymbol()->IsOwnedTemporary()) return -1;
    do i--;
    while (i >= 0 && !(code[i].c == left));
  }
  return -1;
}

// Whether the code from there on can tell that the text hasn't been joined yet.
bool UsesText(const IRCode& code, std::int32_t first, const IROperand& text) {
  for (std::int32_t i = first; i < code.Count(); i++) {
    const auto& [opcode, a, b, c, line] = code[i];
    if (MayRunProgram(code[i]) || a == text || b == text || c == text) return true;
  }
  return false;
}

}  // namespace

// text = text + a + b
//
//   a; b; joined := a + b
//   Ref text -> place; PutP place; PutP joined; Intrn RuntimeAppendString
bool AppendToText(const SemRef& variable, const SemRef& value, SemCode& code) {
  SemCode* const own = value->AsCode();
  const IROperand text = variable->GetOperand();
  if (!own || !text.GetType().Is(TypeKind::kString) || !own->GetType().Is(TypeKind::kString)) {
    return false;
  }
  const std::int32_t beginning = FindBeginning(own->GetInstructions(), text);
  if (beginning < 0 || UsesText(own->GetInstructions(), beginning + 1, text)) return false;
  const std::int32_t first = code.GetInstructions().Count();
  const SemRef added = TakeOperand(value, code);
  (*std::next(code.GetInstructions().begin(), first + beginning)).a = OperandZero;
  const SemRef place = NewTemporary(TypeDescriptor::ByRef(text.GetType()), "place");
  code.Emit(IROpcode::Ref, text, EmptyOperand, place->GetOperand());
  code.CallRoutine(RuntimeRoutine::RuntimeAppendString, {place->GetOperand(), added->GetOperand()});
  return true;
}
