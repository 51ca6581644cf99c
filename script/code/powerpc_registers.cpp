// Which registers hold which values, and where values lie in memory.
#include <algorithm>

#include "script/code/powerpc_code_generator.h"

namespace {

// Whether what stands for one operand stands for the other. Unlike numbers, 0 and -0 differ.
bool HaveSameValue(const IROperand& a, const IROperand& b) {
  if (!a.IsConstant() || !b.IsConstant()) return a.GetSymbol() == b.GetSymbol();
  // The kind counts too, so an Integer 0 and nil don't share a register although both are loaded
  // by li 0.
  return a.GetType().kind == b.GetType().kind && a.GetValue().GetBits() == b.GetValue().GetBits() &&
         a.GetValue().GetText() == b.GetValue().GetText();
}

}  // namespace

PPCCodeGenerator::RegisterFile& PPCCodeGenerator::FileOf(const IROperand& operand) {
  return IsFloatingKind(operand.GetType().kind) ? mFunction.floating : mFunction.general;
}

// The highest free register, or else the one that hasn't been used for the longest time.
int PPCCodeGenerator::Allocate(const IROperand& operand) {
  RegisterFile& file = FileOf(operand);
  int best = kRegisterCount - 1;
  // From 31 downwards, so that the registers in use stay together at the top and lowestUsed alone
  // tells where they begin.
  for (int i = best; i >= file.first; i--) {
    const RegisterContents& candidate = file.registers[i];
    if (candidate.operands.empty()) {
      best = i;
      break;
    }
    if (candidate.lastUse < file.registers[best].lastUse) best = i;
  }
  // Nothing has to be written back: Store puts values into memory at once, so a register is just a
  // copy.
  file.registers[best].operands.clear();
  file.lowestUsed = std::min(file.lowestUsed, best);
  return best;
}

int PPCCodeGenerator::Load(const IROperand& operand) {
  RegisterFile& file = FileOf(operand);
  for (int i = kRegisterCount - 1; i >= file.first; i--) {
    RegisterContents& contents = file.registers[i];
    for (const IROperand* const held : contents.operands) {
      if (!HaveSameValue(*held, operand)) continue;
      // Marks the register as the newest, so that loading an instruction's second operand doesn't
      // take the register of its first.
      contents.lastUse = ++mFunction.uses;
      return i;
    }
  }

  int target;
  if (operand.IsConstant()) {
    target = Allocate(operand);
    LoadConstant(target, operand);
  } else {
    // Comes before Allocate because the home of a class member may need self loaded. A target
    // chosen earlier would still count as free, and self could land in it.
    const Place home = HomeOf(operand);
    target = Allocate(operand);
    EmitLoad(operand.GetType().kind, target, home);
  }
  // Only the operand's address is kept, so the operand must live as long as the register stands
  // for it.
  file.registers[target] = {{&operand}, ++mFunction.uses};
  return target;
}

void PPCCodeGenerator::LoadConstant(int target, const IROperand& constant) {
  const ConstValue& value = constant.GetValue();
  const auto lowWord = static_cast<std::uint32_t>(value.GetBits());
  switch (constant.GetType().kind) {
    case TypeKind::kBoolean:
    case TypeKind::kInteger:
    case TypeKind::kColor:
      // li extends the sign of 16 bits, so -1 takes one instruction and -40000 takes two.
      if (IsDisplacement(value.GetInteger())) return EmitLi(target, value.GetInteger());
      return LoadWord(target, lowWord);
    case TypeKind::kSingle:
      EmitLis(0, static_cast<std::uint16_t>(lowWord >> 16));
      // Left out if the low half is 0, as for 1.5, which is 0x3FC00000.
      if (lowWord & 0xFFFF) EmitOri(0, 0, static_cast<std::uint16_t>(lowWord));
      // The bits go through memory just below the stack pointer, from a general to a floating
      // register. Nothing may use that place before the lfs.
      EmitStw(0, kStackPointer, -4);
      return EmitLfs(target, kStackPointer, -4);
    case TypeKind::kDouble:
      // The high word goes to the lower address, as lfd expects on a big-endian machine.
      LoadWord(0, static_cast<std::uint32_t>(value.GetBits() >> 32));
      EmitStw(0, kStackPointer, -8);
      LoadWord(0, lowWord);
      EmitStw(0, kStackPointer, -4);
      return EmitLfd(target, kStackPointer, -8);
    case TypeKind::kString:
      // The relocation belongs to the next instruction, so it must stand directly before the lwz.
      mCode.AddRelocation({RelocationKind::kConstant, Callee::kProgram, value.GetText()});
      return EmitLwz(target, kDataPointer, 0);
    default:  // nil
      return EmitLi(target, 0);
  }
}

void PPCCodeGenerator::LoadWord(int target, std::uint32_t word) {
  EmitLis(target, static_cast<std::uint16_t>(word >> 16));
  // ori doesn't extend the sign, so the upper half needs no correction: -40000 is 0xFFFF63C0, made
  // of 0xFFFF and 0x63C0.
  EmitOri(target, target, static_cast<std::uint16_t>(word));
}

void PPCCodeGenerator::Store(int source, const IROperand& variable) {
  if (!Check(!variable.IsConstant(), "CGPPC")) return;
  // Other registers may still hold the old value, and Load would find it there.
  Forget(variable);
  RegisterFile& file = FileOf(variable);
  // In memory a Single is rounded, so the register can't stand for it. Nor can r3 and f1, where the
  // results of calls are.
  if (!variable.GetType().Is(TypeKind::kSingle) && source >= file.first) {
    RegisterContents& contents = file.registers[source];
    // The register may stand for several operands: after b := a it holds both. This must be noted
    // before HomeOf is called, which may load self; a fresh result would otherwise look like a
    // free register and be overwritten.
    contents.operands.push_back(&variable);
    contents.lastUse = ++mFunction.uses;
  }
  const int value = Rounded(variable.GetType().kind, source);
  const Place home = HomeOf(variable);
  EmitStore(variable.GetType().kind, value, home);
}

int PPCCodeGenerator::Rounded(TypeKind kind, int source) {
  if (kind != TypeKind::kSingle) return source;
  // Register 0 is never handed out by Allocate, so the rounded value does no harm there and the
  // source stays exact.
  EmitFrsp(0, source);
  return 0;
}

PPCCodeGenerator::Place PPCCodeGenerator::HomeOf(const IROperand& variable) {
  const Symbol& symbol = *variable.GetSymbol();
  switch (symbol.GetStorageClass()) {
    case ScopeKind::kGlobal: {
      const auto size = static_cast<std::uint32_t>(SizeOfType(variable.GetType()));
      const std::uint32_t* const known = mUnit->dataSizes.Find(symbol.GetLinkName().View());
      // A name can be used with different sizes. A smaller use doesn't replace the known size.
      if (!known || *known < size) mUnit->dataSizes.Add(symbol.GetLinkName(), size);
      // Marks the instruction that comes next, so the caller must emit its load or store right
      // after HomeOf, with nothing between. The same goes for the frame access below.
      mCode.AddRelocation({RelocationKind::kData, Callee::kProgram, symbol.GetLinkName()});
      return {kDataPointer, 0};
    }
    case ScopeKind::kFunction:
      mFunction.frameAccesses.push_back(Size());
      return {kStackPointer, kLinkageArea + symbol.GetOffset()};
    case ScopeKind::kClass:
      if (!Check(mFunction.self, "CGPPC")) break;
      // Loading self may emit an instruction of its own, and its register must stay untouched
      // until the member is accessed.
      return {Load(*mFunction.self), mFunction.selfOffset + symbol.GetOffset()};
  }
  return {kStackPointer, 0};
}

void PPCCodeGenerator::EmitLoad(TypeKind kind, int target, const Place& source) {
  const auto& [base, displacement, index] = source;
  const bool isIndexed = index != kNoRegister;
  if (kind == TypeKind::kDouble) {
    isIndexed ? EmitLfdx(target, index, base) : EmitLfd(target, base, displacement);
  } else if (kind == TypeKind::kSingle) {
    isIndexed ? EmitLfsx(target, index, base) : EmitLfs(target, base, displacement);
  } else {
    // All other kinds take a whole word, Booleans too.
    isIndexed ? EmitLwzx(target, index, base) : EmitLwz(target, base, displacement);
  }
}

void PPCCodeGenerator::EmitStore(TypeKind kind, int source, const Place& target) {
  const auto& [base, displacement, index] = target;
  const bool isIndexed = index != kNoRegister;
  if (kind == TypeKind::kDouble) {
    isIndexed ? EmitStfdx(source, index, base) : EmitStfd(source, base, displacement);
  } else if (kind == TypeKind::kSingle) {
    isIndexed ? EmitStfsx(source, index, base) : EmitStfs(source, base, displacement);
  } else {
    isIndexed ? EmitStwx(source, index, base) : EmitStw(source, base, displacement);
  }
}

// Whatever kind it was used as.
void PPCCodeGenerator::Forget(const IROperand& variable) {
  for (RegisterFile* const file : {&mFunction.general, &mFunction.floating}) {
    for (RegisterContents& contents : file->registers) {
      // Takes out just this variable. If r31 stands for a and b, a new value for b leaves it
      // standing for a.
      std::erase_if(contents.operands,
                    [&](const IROperand* held) { return HaveSameValue(*held, variable); });
    }
  }
}

void PPCCodeGenerator::ForgetAll() {
  for (RegisterFile* const file : {&mFunction.general, &mFunction.floating}) {
    // Memory is up to date, so nothing is stored. lowestUsed stays as it is, because the registers
    // have been overwritten and must still be restored at the end.
    for (RegisterContents& contents : file->registers) contents.operands.clear();
  }
}
