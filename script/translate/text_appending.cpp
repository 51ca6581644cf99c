#include "script/translate/text_appending.h"

#include <vector>

#include "script/translate/operands.h"

namespace {

bool IsJoining(const IRInstruction& instruction) {
  return instruction.opcode == IROpcode::Intrn &&
         instruction.a ==
             IntegerOperand(static_cast<std::int32_t>(RuntimeRoutine::RuntimeAddString));
}

// Where the texts are joined in ((text + a) + b) + c, the last place first. Each is the third of
// three instructions: PutP left; PutP right; Intrn. Nothing if the code ends in something else.
std::vector<std::int32_t> FindJoinings(const IRCode& code, const IROperand& text) {
  std::vector<std::int32_t> joinings;
  std::int32_t i = code.Count() - 1;
  while (i >= 2 && IsJoining(code[i])) {
    joinings.push_back(i);
    const IROperand& left = code[i - 2].a;
    if (left == text) return joinings;
    if (left.IsConstant() || !left.GetSymbol()->IsOwnedTemporary()) return {};
    do i--;
    while (i >= 0 && !(code[i].c == left));
  }
  return {};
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
//   a; b
//   Ref text -> place; PutP place; PutP a; Intrn RuntimeAppendString
//   PutP place; PutP b; Intrn RuntimeAppendString
bool AppendToText(const SemRef& variable, const SemRef& value, SemCode& code) {
  SemCode* const own = value->AsCode();
  const IROperand text = variable->GetOperand();
  if (!own || !text.GetType().Is(TypeKind::kString) || !own->GetType().Is(TypeKind::kString)) {
    return false;
  }
  IRCode& instructions = own->GetInstructions();
  const std::vector<std::int32_t> joinings = FindJoinings(instructions, text);
  if (joinings.empty() || UsesText(instructions, joinings.back() - 1, text)) return false;
  std::vector<IROperand> pieces;  // the last one first
  for (const std::int32_t joining : joinings) {
    pieces.push_back(instructions[joining - 1].a);
    for (std::int32_t i = joining; i > joining - 3; i--) instructions[i] = {};
  }
  TakeOperand(value, code);
  // Only now, since an exception leaves the text as it was. If there is no memory for one of the
  // pieces, though, those before it stay.
  const SemRef place = NewTemporary(TypeDescriptor::ByRef(text.GetType()), "place");
  code.Emit(IROpcode::Ref, text, EmptyOperand, place->GetOperand());
  for (auto piece = pieces.rbegin(); piece != pieces.rend(); piece++) {
    code.CallRoutine(RuntimeRoutine::RuntimeAppendString, {place->GetOperand(), *piece});
  }
  return true;
}
