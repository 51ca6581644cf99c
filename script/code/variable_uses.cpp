/*
 * Collects for each variable what decides its place: which function names it, how often, and
 * whether it stays within one block. FindLoops has to run before the main pass, as Visit needs the
 * loop ends to raise the weight at a label. Visit sorts the operands into Read, Write and Pin,
 * which all go through Mention. The flags move one way only: isShared is set and isTransient is
 * cleared, and neither is taken back.
 */
#include "script/code/variable_uses.h"

#include <unordered_set>

bool IsForExceptions(const IRCode& program, std::int32_t index) {
  if (index + 1 >= program.Count()) return false;
  const IRInstruction& handler = program[index];
  const IRInstruction& test = program[index + 1];
  return handler.opcode == IROpcode::Catch && handler.c.IsEmpty() && !handler.a.IsEmpty() &&
         test.opcode == IROpcode::IfEQi && test.a == handler.a;
}

VariableUses::VariableUses(const IRCode& program) {
  FindLoops(program);
  FindResults(program);
  for (std::int32_t i = 0; i < program.Count(); i++) {
    // Loops whose last jump back lies before this instruction are over; the innermost is at the
    // back. Inside two nested loops the weight is 100, and leaving the inner one makes it 10
    // again.
    for (; !mLoops.empty() && mLoops.back() < i; mLoops.pop_back()) mWeight /= 10;
    if (IsNilTest(program, i)) {
      Read(program[i].a);
      // The whole test counts as one read. The loop's own i++ makes the last step.
      i += kNilTestLength - 1;
    } else {
      Visit(program[i]);
    }
  }
}

void VariableUses::FindLoops(const IRCode& program) {
  std::unordered_set<std::int32_t> passed;
  std::int32_t index = 0;
  for (const IRInstruction& instruction : program) {
    if (instruction.opcode == IROpcode::Label && !instruction.a.GetType().Is(TypeKind::kString)) {
      passed.insert(instruction.a.GetValue().GetInteger());
    } else if (instruction.opcode == IROpcode::Jump) {
      const std::int32_t label = instruction.c.GetValue().GetInteger();
      // Only a label already passed makes this a jump backwards. A later jump to the same label
      // overwrites the index, so the last one stays.
      if (passed.count(label)) mLoopEnds[label] = index;
    }
    index++;
  }
}

// end: Catch slot; IfEQi slot, 0 -> normal; what only exceptions need; normal: Rval result
void VariableUses::FindResults(const IRCode& program) {
  std::int32_t end = 0;
  for (std::int32_t i = 2; i < program.Count(); i++) {
    const IRInstruction& instruction = program[i];
    // The test is at i, its Catch at i - 1 and the label, if there is one, at i - 2. An end of 0
    // means that no label is known, and Rval is then ignored.
    if (IsForExceptions(program, i - 1)) {
      end = program[i - 2].opcode == IROpcode::Label ? program[i - 2].a.GetValue().GetInteger() : 0;
    } else if (instruction.opcode == IROpcode::Retrn) {
      end = 0;
    } else if (instruction.opcode == IROpcode::Rval && end != 0 && !instruction.a.IsConstant()) {
      mResults[end] = instruction.a.GetSymbol().Get();
    }
  }
}

void VariableUses::Visit(const IRInstruction& instruction) {
  const auto& [opcode, a, b, c, line] = instruction;
  switch (opcode) {
    case IROpcode::NoOp:
    case IROpcode::Debug:
    case IROpcode::Symbl:
    case IROpcode::Retrn:
    case IROpcode::Stop:
      break;
    case IROpcode::Label:
      mBlock++;
      if (a.GetType().Is(TypeKind::kString)) {
        mFunction++;
      } else if (const auto end = mLoopEnds.find(a.GetValue().GetInteger());
                 end != mLoopEnds.end()) {
        mLoops.push_back(end->second);
        mWeight *= 10;
      }
      break;
    case IROpcode::Catch:
      Pin(a);
      if (VariableUse* const use = Mention(a)) use->isShared = true;
      mBlock++;
      break;
    case IROpcode::Ref:
      Pin(a);
      if (VariableUse* const use = Mention(a)) use->isShared = true;
      Write(c);
      break;
    case IROpcode::PutP:
      mArguments.Append(a);
      break;
    case IROpcode::GetP:
      Pin(c);
      break;
    case IROpcode::SetMe:
    case IROpcode::Rval:
      Pin(a);
      break;
    case IROpcode::Intrn:
    case IROpcode::Call:
    case IROpcode::CallInd:
      for (const IROperand& argument : mArguments) Read(argument);
      mArguments.Clear();
      Read(a);
      Write(c);
      break;
    case IROpcode::PokeI:
    case IROpcode::PokeB:
    case IROpcode::PokeF:
    case IROpcode::PokeD:
    case IROpcode::PokeS:
    case IROpcode::PokeO:
      Read(a);
      Read(b);
      // This is the address to write to, so the variable that holds it is read. The default would
      // count it as written.
      Read(c);
      break;
    default:
      Read(a);
      Read(b);
      Write(c);
  }
}

VariableUse* VariableUses::Mention(const IROperand& operand) {
  if (operand.IsConstant()) return nullptr;
  const Symbol& symbol = *operand.GetSymbol();
  VariableUse& use = mUses[&symbol];
  if (use.function == -1) {
    use.function = mFunction;
    mVariables[mFunction].push_back(&symbol);
    use.block = mBlock;
  }
  const ScopeKind kind = symbol.GetStorageClass();
  // A global variable that the main program names first becomes shared when function 2 names it,
  // since 0 != 2. One that a function names first is shared at once.
  use.isShared |= use.function != mFunction || kind == ScopeKind::kClass ||
                  (kind == ScopeKind::kGlobal && mFunction != 0);
  use.weight += mWeight;
  use.isTransient &=
      use.block == mBlock && !use.isShared && !operand.GetType().Is(TypeKind::kSingle);
  return &use;
}

void VariableUses::Read(const IROperand& operand) {
  VariableUse* const use = Mention(operand);
  if (!use) return;
  // If it is read before any write, its value comes from elsewhere, so it is no temporary result.
  use->isTransient &= use->isWritten;
  use->readsLeft++;
}

void VariableUses::Write(const IROperand& operand) {
  if (VariableUse* const use = Mention(operand)) use->isWritten = true;
}

void VariableUses::Pin(const IROperand& operand) {
  if (VariableUse* const use = Mention(operand)) use->isTransient = false;
}
