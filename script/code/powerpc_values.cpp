// Moves, memory, arithmetic, comparisons and conversions.
#include "script/code/powerpc_code_generator.h"

namespace {

TypeKind KindInMemory(IROpcode access) {
  switch (access) {
    case IROpcode::PeekF:
    case IROpcode::PokeF:
      return TypeKind::kSingle;
    case IROpcode::PeekD:
    case IROpcode::PokeD:
      return TypeKind::kDouble;
    default:
      return TypeKind::kInteger;
  }
}

}  // namespace

// With a NaN, = and < are false, <> and <= are true: A <= B stands for "not A > B".
PPCCodeGenerator::Condition PPCCodeGenerator::ConditionOf(IROpcode comparison) {
  switch (comparison) {
    case IROpcode::EQd:
    case IROpcode::EQi:
    case IROpcode::IfEQd:
    case IROpcode::IfEQi:
      return {kEqualBit, false};
    case IROpcode::NEd:
    case IROpcode::NEi:
    case IROpcode::IfNEd:
    case IROpcode::IfNEi:
      return {kEqualBit, true};
    case IROpcode::LTd:
    case IROpcode::LTi:
    case IROpcode::IfLTd:
    case IROpcode::IfLTi:
      return {kLessBit, false};
    // Every opcode not named above counts as <=. For 3 <= 3 the greater bit is 0, and isZero turns
    // that into true.
    default:
      return {kGreaterBit, true};
  }
}

void PPCCodeGenerator::TranslateRef(const IROperand& variable, const IROperand& result) {
  if (!Check(!variable.IsConstant(), "CGPPC")) return;
  const Place home = HomeOf(variable);
  const int address = Allocate(result);
  EmitAddi(address, home.base, home.displacement);
  Store(address, result);
}

PPCCodeGenerator::Place PPCCodeGenerator::PlaceInMemory(const IROperand& address,
                                                        const IROperand& offset) {
  const int base = Load(address);
  if (offset.IsEmpty()) return {base, 0};
  // This means something for constants only. One that fits, such as 8, goes into the instruction
  // itself; any other offset is loaded into a register of its own.
  const std::int32_t displacement = offset.GetValue().GetInteger();
  if (offset.IsConstant() && IsDisplacement(displacement)) return {base, displacement};
  return {base, 0, Load(offset)};
}

void PPCCodeGenerator::TranslatePeek(const IRInstruction& instruction) {
  const Place source = PlaceInMemory(instruction.a, instruction.b);
  const int value = Allocate(instruction.c);
  EmitLoad(KindInMemory(instruction.opcode), value, source);
  if (instruction.opcode != IROpcode::PeekB) return Store(value, instruction.c);
  // Any value but 0 counts as True and has to become 1. With 5 the equal bit is 0, which gives 1;
  // with 0 the bit is 1, which gives 0.
  EmitCmpwi(0, value, 0);
  StoreCondition({kEqualBit, true}, instruction.c);
}

void PPCCodeGenerator::TranslatePoke(const IRInstruction& instruction) {
  const TypeKind kind = KindInMemory(instruction.opcode);
  const int value = Load(instruction.a);
  // Here c is the address and a the value, the other way round than in TranslatePeek; b is the
  // offset in both.
  const Place target = PlaceInMemory(instruction.c, instruction.b);
  EmitStore(kind, Rounded(kind, value), target);
  // The address may be that of a variable.
  ForgetAll();
}

void PPCCodeGenerator::TranslateArithmetic(const IRInstruction& instruction) {
  const int a = Load(instruction.a);
  // A negation has no second operand. b then repeats a, and the negations don't look at it.
  const int b = instruction.b.IsEmpty() ? a : Load(instruction.b);
  const int result = Allocate(instruction.c);
  switch (instruction.opcode) {
    case IROpcode::AddI:
      EmitAdd(result, a, b);
      break;
    case IROpcode::AddD:
      EmitFadd(result, a, b);
      break;
    case IROpcode::SubI:
      // subf takes its first source from its second, so the operands are swapped to get a - b.
      EmitSubf(result, b, a);
      break;
    case IROpcode::SubD:
      EmitFsub(result, a, b);
      break;
    case IROpcode::MulI:
      EmitMullw(result, a, b);
      break;
    case IROpcode::MulD:
      EmitFmul(result, a, b);
      break;
    case IROpcode::DivI:
      EmitDivw(result, a, b);
      break;
    case IROpcode::DivD:
      EmitFdiv(result, a, b);
      break;
    case IROpcode::Mod:  // a - a \ b * b
      // For -7 Mod 3, divw truncates to -2, times 3 is -6, and -7 - -6 leaves -1: the sign is that
      // of a. Both a and b are read after result is first written, so it needs a register apart
      // from theirs.
      EmitDivw(result, a, b);
      EmitMullw(result, result, b);
      EmitSubf(result, result, a);
      break;
    case IROpcode::NegI:
      EmitNeg(result, a);
      break;
    default:
      EmitFneg(result, a);
  }
  Store(result, instruction.c);
}

void PPCCodeGenerator::Compare(const IRInstruction& instruction) {
  const int a = Load(instruction.a);
  const int b = Load(instruction.b);
  mFunction.usesConditionRegister = true;
  if (!IsFloatingKind(instruction.a.GetType().kind)) {
    EmitCmpw(0, a, b);
  } else if (instruction.opcode == IROpcode::IfLTd || instruction.opcode == IROpcode::IfLEd) {
    // Both instructions set the same bits in field 0, so ConditionOf serves either. They differ in
    // the exception flags that a quiet NaN sets.
    EmitFcmpo(0, a, b);
  } else {
    EmitFcmpu(0, a, b);
  }
}

void PPCCodeGenerator::TranslateComparison(const IRInstruction& instruction) {
  Compare(instruction);
  StoreCondition(ConditionOf(instruction.opcode), instruction.c);
}

void PPCCodeGenerator::StoreCondition(Condition condition, const IROperand& result) {
  mFunction.usesConditionRegister = true;
  const int value = Allocate(result);
  EmitMfcr(value);
  // Bits count from the left, and the wanted one has to end at 31, the lowest. Bit 2, rotated left
  // by 3, lands there. The mask from 31 to 31 clears the others, which leaves 0 or 1.
  EmitRlwinm(value, value, condition.bit + 1, 31, 31);
  if (condition.isZero) EmitXori(value, value, 1);
  Store(value, result);
}

void PPCCodeGenerator::TranslateBranch(const IRInstruction& instruction) {
  Compare(instruction);
  const Condition condition = ConditionOf(instruction.opcode);
  NoteJump(instruction.c);
  EmitBc(condition.isZero ? kIfZero : kIfOne, condition.bit, 0);
}

// There is no instruction for it. But the double whose high word is 0x43300000 is 2^52 plus its low
// word, and with the sign bit turned round no Integer is below 0:
//   (2^52 + 2^31 + value) - (2^52 + 2^31)
void PPCCodeGenerator::TranslateIntegerToDouble(const IROperand& source, const IROperand& result) {
  const int integer = Load(source);
  const int value = Allocate(result);
  // Register 0 is scratch here, general and floating-point alike, so neither the integer nor the
  // result may live in it. The constant 2^52 + 2^31 is built first, below the stack pointer, and
  // goes to floating-point register 0.
  EmitLis(0, 0x4330);
  EmitStw(0, kStackPointer, -8);
  EmitLis(0, 0x8000);
  EmitStw(0, kStackPointer, -4);
  EmitLfd(0, kStackPointer, -8);
  // -1 becomes 0x7FFFFFFF, which is 2^31 - 1. Only the low word is stored again, as the high word
  // is still in place; the subtraction then gives exactly -1.
  EmitXoris(0, integer, 0x8000);
  EmitStw(0, kStackPointer, -4);
  EmitLfd(value, kStackPointer, -8);
  EmitFsub(value, value, 0);
  Store(value, result);
}

// Truncated. What no Integer can hold gives the nearest one, a NaN the smallest.
void PPCCodeGenerator::TranslateDoubleToInteger(const IROperand& source, const IROperand& result) {
  const int number = Load(source);
  const int value = Allocate(result);
  EmitFctiwz(0, number);
  EmitStfd(0, kStackPointer, -8);
  // fctiwz leaves the integer in the low half of the register, which in big-endian order is the
  // word at -4. -2.7 gives -2.
  EmitLwz(value, kStackPointer, -4);
  Store(value, result);
}
