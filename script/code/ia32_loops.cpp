// What makes loops fast.
//
// 1. The three variables that a function names most, except Doubles and Singles, have a register as
//    their home, esi, edi or ebx, from its first instruction to its last. They are never in memory,
//    so nobody may have their address; see variable_uses.h. Calls leave these registers alone, also
//    when an exception ends them, so that clauses find the variables there, too.
// 2. Doubles lie in memory, and each assignment writes them there. A loop without calls and labels
//    has copies of those that it reads, from xmm7 down, whenever a round begins.
// 3. Where a loop begins with a comparison, the jump at its end repeats it and goes on behind it.
//
//   For i = 0 To last                       xor esi, esi        i is esi, last edi, values ebx
//                                           cmp edi, esi
//                                           jl end
//                                           movsd xmm7, [sum]
//     sum = sum + values(i)           body: test ebx, ebx       is there an array?
//                                           je failure
//                                           cmp esi, [ebx+16]   is i below its length?
//                                           jae failure
//                                           mov eax, [ebx+12]
//                                           movsd xmm0, [eax+esi*8]
//                                           movapd xmm1, xmm7
//                                           addsd xmm1, xmm0
//                                           movsd [sum], xmm1
//   Next                                    cmp esp, [limit]    shall the program pause?
//                                           jb detour           which comes back with sum in xmm1
//                                     next: add esi, 1
//                                           movapd xmm7, xmm1
//                                           cmp edi, esi
//                                           jge body            behind its first test
//                                      end:
#include <algorithm>
#include <iterator>

#include "script/code/ia32_code_generator.h"

namespace {

// Saving a register costs more than a variable gains that is named less often.
constexpr double kLeastWeight = 10;

// The routines that loops need stand in the code itself.
bool IsCall(const IRInstruction& instruction) {
  if (instruction.opcode != IROpcode::Intrn) {
    return instruction.opcode == IROpcode::Call || instruction.opcode == IROpcode::CallInd;
  }
  const auto routine = static_cast<RuntimeRoutine>(instruction.a.GetValue().GetInteger());
  return routine != RuntimeRoutine::KeskYieldToKS &&
         routine != RuntimeRoutine::RuntimeFindArrayElement;
}

}  // namespace

// All instructions must do with the other three general registers.
void IA32CodeGenerator::KeepMostUsed() {
  std::vector<const Symbol*> variables = mUses->OfFunction(mFunction.number);
  std::erase_if(variables, [&](const Symbol* variable) {
    const VariableUse& use = (*mUses)[*variable];
    return use.isTransient || use.isShared || use.weight < kLeastWeight ||
           IsFloatingKind(variable->GetType().kind);
  });
  std::stable_sort(variables.begin(), variables.end(), [&](const Symbol* a, const Symbol* b) {
    return (*mUses)[*a].weight > (*mUses)[*b].weight;
  });
  constexpr Register kKeepers[] = {kEsi, kEdi, kEbx};
  for (std::size_t i = 0; i < std::min(variables.size(), std::size(kKeepers)); i++) {
    const Register keeper = kKeepers[i];
    (*mUses)[*variables[i]].keeper = keeper;
    mFunction.registers[keeper].variables.push_back(variables[i]);
    mFunction.kept |= Only(keeper);
    mFunction.used |= Only(keeper);
    EmitXorRegRM(keeper, keeper);
  }
}

// A variable whose home is a register changes there:  i = i + n  is one instruction. Gives that
// register, or none when the result goes elsewhere.
Register IA32CodeGenerator::FindChanged(const IROperand& changed, const IROperand& result) {
  if (changed.IsConstant()) return kNoRegister;
  const Symbol& variable = *changed.GetSymbol();
  const Register keeper = (*mUses)[variable].keeper;
  if (keeper == kNoRegister) return kNoRegister;
  if (result.GetSymbol() != changed.GetSymbol()) {
    if (!IsOnlyForNext(result)) return kNoRegister;
    const IRInstruction& next = (*mProgram)[mNext];
    if (next.opcode != IROpcode::Store || next.c.GetSymbol() != changed.GetSymbol()) {
      return kNoRegister;
    }
    mNext++;
  }
  Renew(variable);
  return keeper;
}

// Whether the next instruction reads the result, and no other one does.
bool IA32CodeGenerator::IsOnlyForNext(const IROperand& result) {
  if (mNext >= mProgram->Count()) return false;
  const VariableUse& use = (*mUses)[*result.GetSymbol()];
  const IRInstruction& next = (*mProgram)[mNext];
  return use.isTransient && use.readsLeft == 1 && (next.a == result || next.c == result);
}

// Whether the label comes next, so that no jump is needed.
bool IA32CodeGenerator::IsNext(const IROperand& label) {
  for (std::int32_t i = mNext; i < mProgram->Count(); i++) {
    const IRInstruction& next = (*mProgram)[i];
    if (next.opcode != IROpcode::Label || next.a.GetType().Is(TypeKind::kString)) break;
    if (next.a == label) return true;
  }
  return false;
}

void IA32CodeGenerator::TranslateJump(const IROperand& label) {
  if (IsNext(label)) return;
  const auto found = mFunction.loops.find(label.GetValue().GetInteger());
  if (found == mFunction.loops.end()) return EmitJumpTo(label);
  const Loop& loop = found->second;
  for (const auto& [holder, variable] : loop.doubles) Hold(holder, *variable);
  const Condition condition = CompareIntegers(*loop.comparison);
  PatchJump(EmitJcc(loop.endsWhenTrue ? Opposite(condition) : condition),
            IsThere(loop.tested) ? loop.behindTest : loop.body);
  if (!IsNext(*loop.end)) EmitJumpTo(*loop.end);
}

// Behind the comparison with which a loop begins.
void IA32CodeGenerator::NoteLoop(const IRInstruction& comparison, const IROperand& end,
                                 bool endsWhenTrue) {
  if (mCurrent == 0 || (*mProgram)[mCurrent - 1].opcode != IROpcode::Label) return;
  const IROperand& label = (*mProgram)[mCurrent - 1].a;
  if (label.GetType().Is(TypeKind::kString)) return;
  const std::int32_t number = label.GetValue().GetInteger();
  if (!mUses->IsLoop(number)) return;
  ForgetAll();  // the jump comes with other registers
  std::vector<HeldDouble> doubles = FindDoubles(label);
  for (const auto& [holder, variable] : doubles) Hold(holder, *variable);
  mFunction.newestLoop = &mFunction.loops[number];
  *mFunction.newestLoop = {&comparison, &end, endsWhenTrue, Size(), std::move(doubles)};
}

// The first four Doubles that a loop reads, and their registers. None if there are calls or labels
// in the loop.
std::vector<IA32CodeGenerator::HeldDouble> IA32CodeGenerator::FindDoubles(const IROperand& label) {
  std::vector<HeldDouble> doubles;
  for (std::int32_t i = mNext; i < mProgram->Count(); i++) {
    if (IsNilTest(*mProgram, i)) {
      i += kNilTestLength - 1;
      continue;
    }
    const IRInstruction& instruction = (*mProgram)[i];
    if (instruction.opcode == IROpcode::Jump && instruction.c == label) return doubles;
    if (instruction.opcode == IROpcode::Label || IsCall(instruction)) return {};
    for (const IROperand* const read : {&instruction.a, &instruction.b}) {
      if (read->IsConstant() || !read->GetType().Is(TypeKind::kDouble)) continue;
      const Symbol* const variable = read->GetSymbol().Get();
      const VariableUse& use = (*mUses)[*variable];
      const bool isKnown = std::any_of(doubles.begin(), doubles.end(), [&](const HeldDouble& held) {
        return held.variable == variable;
      });
      if (use.isTransient || use.isShared || isKnown || doubles.size() == 4) continue;
      doubles.push_back({static_cast<Register>(kXmm7 - doubles.size()), variable});
    }
  }
  return {};
}
