// Moves, memory, arithmetic, comparisons and conversions.
#include "script/code/ia32_code_generator.h"
#include "script/runtime/program_support.h"

namespace {

// The conditions are the signed ones, as Integers have a sign. What the cases don't name falls to
// "less or equal", so an opcode that is none of these comparisons would silently be taken for one.
Condition ConditionOf(IROpcode comparison) {
  switch (comparison) {
    case IROpcode::EQi:
    case IROpcode::IfEQi:
      return Condition::kEqual;
    case IROpcode::NEi:
    case IROpcode::IfNEi:
      return Condition::kNotEqual;
    case IROpcode::LTi:
    case IROpcode::IfLTi:
      return Condition::kLess;
    default:
      return Condition::kLessOrEqual;
  }
}

// For a < b, that of b > a.
Condition Exchanged(Condition condition) {
  // Equality and inequality are the same from both sides, so they pass unchanged.
  return condition == Condition::kLess          ? Condition::kGreater
         : condition == Condition::kLessOrEqual ? Condition::kNotLess
                                                : condition;
}

}  // namespace

// LEA computes the address of the variable's place in memory without reading it. A constant has no
// symbol and so no home, hence the check.
void IA32CodeGenerator::TranslateRef(const IROperand& variable, const IROperand& result) {
  if (!Check(!variable.IsConstant(), "CGIA32")) return;
  const Place home = Home(*variable.GetSymbol());
  const Register address = Allocate(kGeneral);
  EmitLeaRegRM(address, home);
  Store(address, result);
}

// Gives the operand for a memory access. A place waiting in mFunction.element goes first and is
// used up, so that it serves one access only, and both operands are ignored then. Otherwise the
// address goes to a register, and a constant offset becomes part of the operand, which saves a
// second register.
Place IA32CodeGenerator::PlaceInMemory(const IROperand& address, const IROperand& offset) {
  if (mFunction.element) return *std::exchange(mFunction.element, std::nullopt);
  const Register base = Load(address);
  if (offset.IsEmpty()) return Place::At(base);
  if (offset.IsConstant()) return Place::At(base, WordOf(offset));
  return Place::Indexed(base, Load(offset));
}

// Doubles are what the registers compute with, so a PeekF widens its value at once. A byte is
// reduced to 0 or 1.
void IA32CodeGenerator::TranslatePeek(const IRInstruction& instruction) {
  const Place source = PlaceInMemory(instruction.a, instruction.b);
  switch (instruction.opcode) {
    case IROpcode::PeekF: {
      const Register value = Allocate(kDouble);
      EmitCvtss2sdRegRM(value, source);
      return Store(value, instruction.c);
    }
    case IROpcode::PeekD: {
      const Register value = Allocate(kDouble);
      EmitMovsdRegRM(value, source);
      return Store(value, instruction.c);
    }
    case IROpcode::PeekB: {
      // The comparison makes 1 of every byte that isn't 0. Only its flags matter, so a jump that
      // follows can use them directly.
      EmitCmpRM8Imm8(source, 0);
      if (const auto branch = TakeBranch(instruction.c)) {
        return EmitJumpTo(branch->label,
                          branch->isTaken ? Condition::kNotEqual : Condition::kEqual);
      }
      const Register value = Allocate(kWithLowByte);
      EmitSetRM8(Condition::kNotEqual, value);
      // SETcc writes just the low byte. Clearing the register with XOR after the comparison would
      // destroy the flags, so the upper bytes are cleared here.
      EmitMovzxRegRM8(value, value);
      return Store(value, instruction.c);
    }
    default: {
      mFunction.busy = 0;  // the value may take the place of its address
      const Register value = Allocate(kGeneral);
      EmitMovRegRM(value, source);
      return Store(value, instruction.c);
    }
  }
}

// The value is loaded before the place is worked out, and constants are written without a register
// where the instruction allows it.
void IA32CodeGenerator::TranslatePoke(const IRInstruction& instruction) {
  const IROperand& value = instruction.a;
  if (instruction.opcode == IROpcode::PokeF) {
    // The rounding to single precision happens in a copy, or the variable would lose digits for
    // its later reads.
    const Register rounded = LoadCopy(value);
    EmitCvtsd2ssRegRM(rounded, rounded);
    EmitMovssRMReg(PlaceInMemory(instruction.c, instruction.b), rounded);
  } else if (instruction.opcode == IROpcode::PokeD) {
    const Register source = Load(value);
    EmitMovsdRMReg(PlaceInMemory(instruction.c, instruction.b), source);
  } else if (instruction.opcode == IROpcode::PokeB && value.IsConstant()) {
    EmitMovRM8Imm8(PlaceInMemory(instruction.c, instruction.b), WordOf(value) != 0);
  } else if (instruction.opcode == IROpcode::PokeB) {
    // On IA-32 only EAX, EBX, ECX and EDX have a low byte that can be stored.
    const Register source = Load(value, kWithLowByte);
    EmitMovRM8Reg(PlaceInMemory(instruction.c, instruction.b), source);
  } else if (value.IsConstant() && !value.GetType().Is(TypeKind::kString)) {
    EmitMovRMImm(PlaceInMemory(instruction.c, instruction.b), WordOf(value));
  } else {
    const Register source = Load(value);
    EmitMovRMReg(PlaceInMemory(instruction.c, instruction.b), source);
  }
  // The address may be that of a variable.
  ForgetShared();
}

// Whether the result can take the place of the right operand, and not of the left one.
bool IA32CodeGenerator::IsRightBetter(const IRInstruction& instruction) {
  // The right operand must be a variable, as its symbol is looked up; the caller tests that first.
  // With this as the last read of a transient value, its register may be overwritten.
  const VariableUse& use = (*mUses)[*instruction.b.GetSymbol()];
  return use.isTransient && use.readsLeft == 1 && Find(instruction.a, kGeneral) == kNoRegister &&
         Find(instruction.b, kGeneral) != kNoRegister;
}

// The instructions overwrite their left operand. Sums and products may swap their sides, so 5 + x
// is computed as x + 5 with an immediate value; a difference may not.
void IA32CodeGenerator::TranslateIntegerArithmetic(const IRInstruction& instruction) {
  const IROpcode opcode = instruction.opcode;
  const bool isExchanged = opcode != IROpcode::SubI && !instruction.b.IsConstant() &&
                           (instruction.a.IsConstant() || IsRightBetter(instruction));
  const IROperand& left = isExchanged ? instruction.b : instruction.a;
  const IROperand& right = isExchanged ? instruction.a : instruction.b;

  // If FindChanged gives a register, the operation is done right there, and the Store at the end
  // must be left out. Otherwise a copy is changed, so that the left operand keeps its value.
  const Register changed = FindChanged(left, instruction.c);
  const Register result = changed != kNoRegister ? changed : LoadCopy(left);
  if (right.IsConstant()) {
    const std::int32_t value = WordOf(right);
    if (opcode == IROpcode::AddI) {
      EmitAddRMImm(result, value);
    } else if (opcode == IROpcode::SubI) {
      EmitSubRMImm(result, value);
    } else {
      EmitImulRegRMImm(result, result, value);
    }
  } else {
    const Place value = Read(right);
    if (opcode == IROpcode::AddI) {
      EmitAddRegRM(result, value);
    } else if (opcode == IROpcode::SubI) {
      EmitSubRegRM(result, value);
    } else {
      EmitImulRegRM(result, value);
    }
  }
  if (changed == kNoRegister) Store(result, instruction.c);
}

// The SSE2 instructions overwrite their first operand, so the left one is copied. Every opcode not
// named here is taken as a division.
void IA32CodeGenerator::TranslateDoubleArithmetic(const IRInstruction& instruction) {
  const Register result = LoadCopy(instruction.a);
  const Place right = Read(instruction.b);
  switch (instruction.opcode) {
    case IROpcode::AddD:
      EmitAddsdRegRM(result, right);
      break;
    case IROpcode::SubD:
      EmitSubsdRegRM(result, right);
      break;
    case IROpcode::MulD:
      EmitMulsdRegRM(result, right);
      break;
    default:
      EmitDivsdRegRM(result, right);
  }
  Store(result, instruction.c);
}

// IDIV stops the process when the divisor is 0, and when the quotient of the smallest Integer and
// -1 doesn't fit. Both divisors are sorted out by one comparison; see EmitDetour.
void IA32CodeGenerator::TranslateDivision(const IRInstruction& instruction) {
  const IROperand& right = instruction.b;
  if (right.IsConstant() && WordOf(right) > 1) return DivideByConstant(instruction, WordOf(right));
  // IDIV divides EDX:EAX and leaves its results in both registers, so the divisor has to be
  // elsewhere.
  const Register divisor = Load(right, kGeneral & ~Only(kEax) & ~Only(kEdx));
  LoadCopyInto(kEax, instruction.a);
  Vacate(kEdx);
  mFunction.used |= Only(kEdx);
  mFunction.busy |= Only(kEdx);

  // Of the constants that get here, 1 and those below -1 need no test.
  const bool isHarmless = right.IsConstant() && WordOf(right) != 0 && WordOf(right) != -1;
  if (!isHarmless) {
    // Adding 1 turns the divisors -1 and 0 into 0 and 1, the only unsigned values up to 1; -2
    // becomes 4294967295 and passes. LEA leaves the divisor as it is, and EDX is free until CDQ
    // fills it.
    EmitLeaRegRM(kEdx, Place::At(divisor, 1));
    EmitCmpRMImm(kEdx, 1);
    const std::uint32_t jump = EmitJcc(Condition::kBelowOrEqual);
    mFunction.detours.push_back({{jump}, kDivisionByZeroName, kNoRegister, 0, divisor});
  }
  EmitCdq();
  EmitIdivRM(divisor);
  // The detour resumes behind IDIV, where the result is taken from EAX or EDX. It must still be
  // the last one in the list here, so nothing in between may add another.
  if (!isHarmless) mFunction.detours.back().resumption = Size();
  Store(instruction.opcode == IROpcode::DivI ? kEax : kEdx, instruction.c);
}

// Multiplies by the reciprocal, which takes less time:
//   a \ d = (a * factor >> 32 + shift), and 1 more below 0, with factor = 2^(32 + shift) / d + 1
// A factor that counts as negative lacks 2^32 then, so `a` is added.
void IA32CodeGenerator::DivideByConstant(const IRInstruction& instruction, std::int32_t divisor) {
  // The shift grows until the factor is exact enough for every Integer. For 3 it stays 0: the
  // factor 1431655766 times 3 exceeds 2^32 by 2, which is allowed. For 7 the excess is 3, then 6,
  // then 5 against limits of 2, 4 and 8, so the shift is 2 and the factor 2454267027, which has
  // its top bit set.
  std::uint8_t shift = 0;
  std::uint64_t power = std::uint64_t{1} << 32;
  const auto factor = [&] { return power / divisor + 1; };
  for (; factor() * divisor - power > std::uint64_t{2} << shift; shift++) power *= 2;

  // The dividend is read again after the multiplication, which overwrites EAX and EDX.
  const Register dividend = Load(instruction.a, kGeneral & ~Only(kEax) & ~Only(kEdx));
  for (const Register product : {kEax, kEdx}) {
    Vacate(product);
    mFunction.used |= Only(product);
    mFunction.busy |= Only(product);
  }
  EmitMovRegImm(kEax, static_cast<std::int32_t>(factor()));
  EmitImulRM(dividend);
  if (factor() >> 31) EmitAddRegRM(kEdx, dividend);
  if (shift > 0) EmitSarRMImm8(kEdx, shift);
  EmitMovRegRM(kEax, dividend);
  EmitSarRMImm8(kEax, 31);
  if (instruction.opcode == IROpcode::DivI) {
    EmitSubRegRM(kEdx, kEax);
    return Store(kEdx, instruction.c);
  }
  // a - d * (a \ d), without waiting for the whole quotient
  EmitAndRMImm(kEax, -divisor);
  EmitAddRegRM(kEax, dividend);
  EmitImulRegRMImm(kEdx, kEdx, divisor);
  EmitSubRegRM(kEax, kEdx);
  Store(kEax, instruction.c);
}

void IA32CodeGenerator::TranslateNegation(const IRInstruction& instruction) {
  const Register result = LoadCopy(instruction.a);
  if (instruction.opcode == IROpcode::NegI) {
    EmitNegRM(result);
  } else {
    // Only the sign changes, of 0 as well.
    const IROperand sign = IROperand::FromConstant(ConstValue::OfDouble(-0.0), TypeKind::kDouble);
    // -0.0 has just the sign bit set, which XORPD flips. The constant goes to a register because
    // the memory form would read 16 bytes.
    EmitXorpdRegRM(result, Load(sign));
  }
  Store(result, instruction.c);
}

// Emits the comparison and gives the condition to test. Nothing that changes the flags may come
// between this and their use.
Condition IA32CodeGenerator::CompareIntegers(const IRInstruction& instruction) {
  if (instruction.b.IsConstant() && !instruction.a.IsConstant()) {
    EmitCmpRMImm(Read(instruction.a), WordOf(instruction.b));
  } else if (instruction.a.IsConstant() && !instruction.b.IsConstant()) {
    // CMP takes an immediate value only on the right. So 5 < x compares x with 5 and asks for
    // "greater".
    EmitCmpRMImm(Read(instruction.b), WordOf(instruction.a));
    return Exchanged(ConditionOf(instruction.opcode));
  } else {
    const Register left = Load(instruction.a);
    EmitCmpRegRM(left, Read(instruction.b));
  }
  return ConditionOf(instruction.opcode);
}

void IA32CodeGenerator::TranslateIntegerComparison(const IRInstruction& instruction) {
  if (const auto branch = TakeBranch(instruction.c)) {
    return TranslateIntegerBranch(instruction, branch->label, branch->isTaken);
  }
  const Condition condition = CompareIntegers(instruction);
  const Register result = Allocate(kWithLowByte);
  EmitSetRM8(condition, result);
  EmitMovzxRegRM8(result, result);
  Store(result, instruction.c);
}

// With a NaN, = and < are false, <> and <= are true: A <= B stands for "not B < A".
void IA32CodeGenerator::TranslateDoubleComparison(const IRInstruction& instruction) {
  if (const auto branch = TakeBranch(instruction.c)) {
    return TranslateDoubleBranch(instruction, branch->label, branch->isTaken);
  }
  const bool isExchanged = instruction.opcode == IROpcode::LEd;
  const Register left = LoadCopy(isExchanged ? instruction.b : instruction.a);
  const Place right = Read(isExchanged ? instruction.a : instruction.b);
  EmitCmpsdRegRM(left, right,
                 instruction.opcode == IROpcode::EQd   ? DoubleComparison::kEqual
                 : instruction.opcode == IROpcode::NEd ? DoubleComparison::kNotEqual
                 : instruction.opcode == IROpcode::LTd ? DoubleComparison::kLess
                                                       : DoubleComparison::kNotLess);
  const Register result = Allocate(kGeneral);
  // CMPSD leaves all bits set for true and none for false; the lowest bit makes a Boolean of them.
  EmitMovdRMReg(result, left);
  EmitAndRMImm(result, 1);
  Store(result, instruction.c);
}

// A condition that only decides the jump behind it, perhaps after a Not, needs no Boolean. Gives
// that jump, which is then the caller's matter.
std::optional<IA32CodeGenerator::Branch> IA32CodeGenerator::TakeBranch(const IROperand& condition) {
  // Looking ahead moves mNext past the instructions that the jump absorbs. If no jump is found, it
  // goes back, and a Not passed on the way is translated as usual.
  const std::int32_t before = mNext;
  const IROperand* decisive = &condition;
  if (IsOnlyForNext(condition)) {
    const auto& [opcode, a, b, result, line] = (*mProgram)[mNext];
    if (opcode == IROpcode::EQi && a == condition && b == OperandFalse) {
      decisive = &result;
      mNext++;
    }
  }
  if (IsOnlyForNext(*decisive)) {
    const auto& [opcode, a, b, label, line] = (*mProgram)[mNext];
    const bool isBranch = opcode == IROpcode::IfEQi || opcode == IROpcode::IfNEi;
    if (isBranch && a == *decisive && b.IsConstant()) {
      mNext++;
      // A jump for "condition = 0" is taken when the condition is false, so this gives false. A
      // Not in between turns it round once more.
      const bool isTaken = (WordOf(b) != 0) == (opcode == IROpcode::IfEQi);
      return Branch{label, isTaken == (decisive == &condition)};
    }
  }
  mNext = before;
  return {};
}

void IA32CodeGenerator::TranslateIntegerBranch(const IRInstruction& instruction,
                                               const IROperand& label, bool isTaken) {
  const Condition condition = CompareIntegers(instruction);
  // For a jump on a false condition the opposite one is tested.
  const Condition leaves = isTaken ? condition : Opposite(condition);
  EmitJumpTo(label, leaves);
  NoteLoop(instruction, label, isTaken);
  // If object <> Nil Then
  const auto& [opcode, object, nil, result, line] = instruction;
  // The jump leaves when the object is Nil, so the code directly behind it runs only with an
  // object that is there.
  if (leaves == Condition::kEqual && object.GetType().Is(TypeKind::kObject) &&
      !object.IsConstant() && nil.IsConstant()) {
    mFunction.thereObjects.push_back(object.GetSymbol().Get());
  }
}

// UCOMISD compares like unsigned numbers. A NaN is "below" and "equal" to everything, and sets the
// flag for "unordered", too.
void IA32CodeGenerator::TranslateDoubleBranch(const IRInstruction& instruction,
                                              const IROperand& label, bool isTaken) {
  const IROpcode opcode = instruction.opcode;
  // a < b is asked as b > a, since "above" is false with a NaN while "below" would be true. For a
  // <= b the sides stay, and "below or equal" is true with a NaN, as it must be.
  const bool isLess = opcode == IROpcode::LTd || opcode == IROpcode::IfLTd;
  const Register left = Load(isLess ? instruction.b : instruction.a);
  EmitUcomisdRegRM(left, Read(isLess ? instruction.a : instruction.b));
  if (isLess) return EmitJumpTo(label, isTaken ? Condition::kAbove : Condition::kBelowOrEqual);
  if (opcode == IROpcode::LEd || opcode == IROpcode::IfLEd) {
    return EmitJumpTo(label, isTaken ? Condition::kBelowOrEqual : Condition::kAbove);
  }

  const bool isEqual = opcode == IROpcode::EQd || opcode == IROpcode::IfEQd;
  if (isEqual == isTaken) {
    // A NaN sets the flag for "equal" too, so it has to be led past the jump first.
    const std::uint32_t over = EmitJcc(Condition::kUnordered);
    EmitJumpTo(label, Condition::kEqual);
    PatchJumpToHere(over);
  } else {
    // A NaN is unequal to everything, so it takes the jump as well.
    EmitJumpTo(label, Condition::kUnordered);
    EmitJumpTo(label, Condition::kNotEqual);
  }
}

void IA32CodeGenerator::TranslateConversion(const IRInstruction& instruction) {
  if (instruction.opcode == IROpcode::ItoD) {
    // CVTSI2SD has no form with an immediate value, so a constant needs a register.
    const Place source =
        instruction.a.IsConstant() ? Place(Load(instruction.a)) : Read(instruction.a);
    const Register result = Allocate(kDouble);
    EmitXorpdRegRM(result, result);  // or the conversion waits for what the register held
    EmitCvtsi2sdRegRM(result, source);
    return Store(result, instruction.c);
  }
  const Place source = Read(instruction.a);
  const Register result = Allocate(kGeneral);
  // Rounds by the current SSE mode, by default to the nearest even number in a tie: 2.5 gives 2,
  // and 3.5 gives 4.
  EmitCvtsd2siRegRM(result, source);
  Store(result, instruction.c);
}
