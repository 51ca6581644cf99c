// Which registers hold which values.
#include <algorithm>
#include <bit>

#include "script/code/ia32_code_generator.h"

namespace {

// True for Singles, too: in registers they are held as Doubles, and only their homes have 4 bytes.
bool IsDouble(const IROperand& operand) {
  return IsFloatingKind(operand.GetType().kind);
}

bool IsSingle(const IROperand& operand) {
  return operand.GetType().Is(TypeKind::kSingle);
}

// The register that a place is, for an operand of this kind.
Register RegisterOf(const Place& place, const IROperand& operand) {
  // Both kinds of registers are numbered from 0 in a place, so 2 is edx for an Integer but xmm2
  // for a Double.
  return static_cast<Register>(place.rm + (IsDouble(operand) ? kXmm0 : kEax));
}

}  // namespace

std::int32_t WordOf(const IROperand& constant) {
  switch (constant.GetType().kind) {
    case TypeKind::kBoolean:
    case TypeKind::kInteger:
    case TypeKind::kColor:
      return constant.GetValue().GetInteger();
    default:
      // Nil, for example. Texts and floating constants are dealt with before anyone asks here.
      return 0;
  }
}

// Prefers what costs least: a free register, then one whose value is in memory as well. Those that
// the function would have to save first come after that.
Register IA32CodeGenerator::Allocate(Registers choice) {
  // The register comes back empty and busy. It stays busy until the caller sets the mask anew, so
  // operands of one instruction don't displace each other.
  Register best = kNoRegister;
  std::pair<int, std::int32_t> bestCost;
  for (int i = 0; i < kRegisterCount; i++) {
    const auto candidate = static_cast<Register>(i);
    if (!(Only(candidate) & choice & ~mFunction.busy & ~mFunction.kept)) continue;
    const RegisterContents& contents = mFunction.registers[i];
    const bool needsSaving = Only(candidate) & kSaved & ~mFunction.used;
    const bool isOnlyCopy =
        std::any_of(contents.variables.begin(), contents.variables.end(), [&](const Symbol* held) {
          const VariableUse& use = (*mUses)[*held];
          return use.isTransient && !use.isStored;
        });
    // The cost decides first, then the age: (1, 12) wins over (1, 20) and over (2, 3). A value
    // that is nowhere else is given up last, since it must be written to memory.
    const int cost = isOnlyCopy ? 3 : needsSaving ? 2 : contents.variables.empty() ? 0 : 1;
    const std::pair<int, std::int32_t> total(cost, contents.lastUse);
    if (best == kNoRegister || total < bestCost) {
      best = candidate;
      bestCost = total;
    }
  }
  if (!Check(best != kNoRegister, "CGIA32")) return std::countr_zero(choice) ? kXmm0 : kEax;
  Vacate(best);
  mFunction.busy |= Only(best);
  mFunction.used |= Only(best);
  return best;
}

// Also marks the register as busy, so that a later Allocate for the same instruction can't take
// it. A variable may be in several registers; the lowest one in the choice is given.
Register IA32CodeGenerator::Find(const IROperand& operand, Registers choice) {
  if (operand.IsConstant()) return kNoRegister;
  const Symbol* const variable = operand.GetSymbol().Get();
  for (int i = 0; i < kRegisterCount; i++) {
    if (!(Only(static_cast<Register>(i)) & choice)) continue;
    RegisterContents& contents = mFunction.registers[i];
    for (const Symbol* const held : contents.variables) {
      if (held != variable) continue;
      contents.lastUse = ++mFunction.uses;
      mFunction.busy |= Only(static_cast<Register>(i));
      return static_cast<Register>(i);
    }
  }
  return kNoRegister;
}

// To be called once for a read, because the count decides when a transient value dies. After its
// last read the register is free, and nothing is written to memory.
void IA32CodeGenerator::CountRead(const IROperand& operand) {
  if (operand.IsConstant()) return;
  VariableUse& use = (*mUses)[*operand.GetSymbol()];
  if (--use.readsLeft == 0 && use.isTransient) Forget(*operand.GetSymbol());
}

// The register may still stand for the variable, or even be its home, so the caller must not
// change it. LoadCopy is for that.
Register IA32CodeGenerator::Load(const IROperand& operand, Registers choice) {
  const Register holder = Find(operand, choice);
  if (holder != kNoRegister) {
    CountRead(operand);
    return holder;
  }
  if (operand.IsConstant() && !IsDouble(operand)) {
    const Register target = Allocate(choice);
    LoadCopyInto(target, operand);
    return target;
  }

  // The read is counted last, since a value that has been read for the last time is forgotten.
  const Registers busy = mFunction.busy;
  // The value may be in a register that the caller can't use; then it is copied from there and not
  // from memory.
  const Register other = Find(operand, ~choice);
  const Place source = other != kNoRegister   ? Place(other)
                       : operand.IsConstant() ? Read(operand)
                                              : Home(*operand.GetSymbol());
  mFunction.busy = busy;  // a field's value may take the place of the object's address
  // If the object's address was in eax, eax may be chosen here. Vacating leaves its value in
  // place, so that mov eax, [eax+8] still works.
  const Register target = Allocate(choice);
  if (IsSingle(operand) && !operand.IsConstant()) {
    // The register isn't noted as a copy of the Single, so the next read converts it again from
    // memory.
    EmitCvtss2sdRegRM(target, source);
  } else {
    Move(target, source);
    if (!operand.IsConstant()) {
      mFunction.registers[target].variables.push_back(operand.GetSymbol().Get());
    }
  }
  CountRead(operand);
  return target;
}

Register IA32CodeGenerator::Load(const IROperand& operand) {
  return Load(operand, IsDouble(operand) ? kDouble : kGeneral);
}

// Gives a register that the caller may change.
Register IA32CodeGenerator::LoadCopy(const IROperand& operand) {
  if (operand.IsConstant() && !IsDouble(operand)) return Load(operand);
  const Place source = Read(operand);
  if (source.IsRegister()) {
    const Register holder = RegisterOf(source, operand);
    // Nothing stands here any more, as after the last read of a transient value, so the register
    // itself can be given away. A variable kept in esi is copied instead.
    if (mFunction.registers[holder].variables.empty()) return holder;
  }
  const Register target = Allocate(IsDouble(operand) ? kDouble : kGeneral);
  Move(target, source);
  return target;
}

void IA32CodeGenerator::LoadCopyInto(Register target, const IROperand& operand) {
  // Marked before the operand is read, or Read could take this very register for a Single or for
  // an object's address.
  mFunction.busy |= Only(target);
  mFunction.used |= Only(target);
  if (operand.IsConstant()) {
    Vacate(target);
    if (operand.GetType().Is(TypeKind::kString)) {
      EmitMovRegAddress(
          target, {RelocationKind::kConstant, Callee::kProgram, operand.GetValue().GetText()});
    } else {
      EmitMovRegImm(target, WordOf(operand));
    }
    return;
  }
  // Read comes before Vacate: a transient value that is read for the last time is then forgotten
  // already, and isn't written to memory for nothing.
  const Place source = Read(operand);
  // What the register knows goes to memory, but its value stays.
  Vacate(target);
  if (!source.IsRegister() || RegisterOf(source, operand) != target) Move(target, source);
}

// Gives a register or a place in memory, whichever the operand is in, so that an instruction can
// use it directly. What can't be used from memory is loaded: Singles, which must be widened, and
// constants other than floating ones.
Place IA32CodeGenerator::Read(const IROperand& operand) {
  if (operand.IsConstant() && IsDouble(operand)) {
    const double value = operand.GetValue().GetNumber(operand.GetType().kind);
    // The constant's name is its own 8 bytes, by which the linker finds its address. Single
    // constants are laid down as Doubles, too, and need no conversion.
    const std::string_view bytes(reinterpret_cast<const char*>(&value), sizeof value);
    return Place::Absolute(RelocationKind::kConstant, ScriptString(bytes));
  }
  if (operand.IsConstant() || IsSingle(operand)) return Load(operand);
  const Register holder = Find(operand, ~Registers{0});
  const Place place = holder != kNoRegister ? Place(holder) : Home(*operand.GetSymbol());
  CountRead(operand);
  return place;
}

Place IA32CodeGenerator::Home(const Symbol& symbol) {
  switch (symbol.GetStorageClass()) {
    case ScopeKind::kGlobal: {
      // What only the main program uses lies in its frame, where processors reach it faster. But
      // the frame must stay small, or a program with many variables wouldn't run on a small stack.
      const VariableUse& use = (*mUses)[symbol];
      // A variable that has a place in the frame keeps it. Without the first test it would be
      // sought in the data as soon as the frame is large.
      const bool isInFrame = use.place != 0 || mFunction.frameSize < kLargeFrame;
      if (!use.isShared && isInFrame) return Place::At(kEbp, PlaceInFrame(symbol));
      return Place::Absolute(RelocationKind::kData, symbol.GetLinkName());
    }
    case ScopeKind::kFunction:
      return Place::At(kEbp, PlaceInFrame(symbol));
    case ScopeKind::kClass:
      if (!Check(mFunction.self, "CGIA32")) break;
      // For a field this may emit a load and take a register, so whatever the caller still needs
      // must be busy.
      return Place::At(Load(*mFunction.self), mFunction.selfOffset + symbol.GetOffset());
  }
  return Place::At(kEbp, 0);
}

std::int32_t IA32CodeGenerator::PlaceInFrame(const Symbol& symbol) {
  std::int32_t& place = (*mUses)[symbol].place;
  // 0 means that there is no place yet. With 8 bytes in use, a Double makes the frame 16 bytes
  // large and lies at ebp - 16.
  if (place == 0) {
    mFunction.frameSize += SizeOfType(symbol.GetType());
    place = -mFunction.frameSize;
  }
  return place;
}

void IA32CodeGenerator::Move(Register target, const Place& source) {
  if (!IsDoubleRegister(target)) {
    EmitMovRegRM(target, source);
  } else if (source.IsRegister()) {
    // Between registers movsd would leave the target's upper half as it was, and so depend on its
    // old value.
    EmitMovapdRegRM(target, source);
  } else {
    EmitMovsdRegRM(target, source);
  }
}

// Makes the register's value that of the variable. Older copies are forgotten first, since they
// are out of date.
void IA32CodeGenerator::Store(Register source, const IROperand& variable) {
  if (!Check(!variable.IsConstant(), "CGIA32")) return;
  mFunction.busy = Only(source);  // the operands aren't needed any more, but maybe the object is
  const Symbol& symbol = *variable.GetSymbol();
  VariableUse& use = (*mUses)[symbol];
  Forget(symbol);
  if (IsSingle(variable)) {
    // What stands for the variable must be rounded, so the register can't.
    const Register rounded = Allocate(kDouble);
    // 0.1, for example, must read back as about 0.10000000149. The source keeps its value, because
    // it may stand for a Double as well.
    EmitCvtsd2ssRegRM(rounded, source);
    EmitMovssRMReg(Home(symbol), rounded);
    return;
  }
  if (use.keeper != kNoRegister) {
    Renew(symbol);
    return Move(use.keeper, source);
  }
  use.isStored = false;
  // A transient value stays in its register until Vacate has to write it, and one that nobody
  // reads is dropped. Other variables are written at once, which is why Vacate may simply drop
  // their copies.
  if (use.isTransient) {
    if (use.readsLeft == 0) return;
  } else if (IsDoubleRegister(source)) {
    EmitMovsdRMReg(Home(symbol), source);
  } else {
    EmitMovRMReg(Home(symbol), source);
  }
  // Whatever the register stood for remains, so after b = a it can stand for both.
  mFunction.registers[source].variables.push_back(&symbol);
}

// Writes the constant without taking a register for it. On false nothing has been emitted, and the
// caller must load and store it.
bool IA32CodeGenerator::StoreConstant(const IROperand& constant, const IROperand& variable) {
  if (!constant.IsConstant() || constant.GetType().Is(TypeKind::kString) || IsDouble(constant) ||
      variable.IsConstant() || IsDouble(variable)) {
    return false;
  }
  const Symbol& symbol = *variable.GetSymbol();
  if ((*mUses)[symbol].isTransient) return false;
  if (const Register keeper = (*mUses)[symbol].keeper; keeper != kNoRegister) {
    Renew(symbol);
    EmitMovRegImm(keeper, WordOf(constant));
  } else {
    Forget(symbol);
    EmitMovRMImm(Home(symbol), WordOf(constant));
  }
  return true;
}

// Takes the value from the top of the x87 stack. It goes to memory and no register has it, so even
// a transient value counts as stored at once.
void IA32CodeGenerator::StoreFromX87(const IROperand& variable) {
  if (!Check(!variable.IsConstant(), "CGIA32")) return;
  const Symbol& symbol = *variable.GetSymbol();
  Forget(symbol);
  (*mUses)[symbol].isStored = true;
  if (IsSingle(variable)) {
    EmitFstpSingle(Home(symbol));
  } else {
    EmitFstpDouble(Home(symbol));
  }
}

// Writes nothing. A nil test is forgotten as well, since it says nothing about the variable's next
// value.
void IA32CodeGenerator::Forget(const Symbol& variable) {
  std::erase(mFunction.thereObjects, &variable);
  for (RegisterContents& contents : mFunction.registers) {
    std::erase(contents.variables, &variable);
  }
}

// Writes only transient values that aren't in memory yet. The register's value itself stays until
// something else is loaded, and callers rely on that. A variable whose home is this register has
// no copy in memory, so it must be forgotten or renewed around this.
void IA32CodeGenerator::Vacate(Register which) {
  std::vector<const Symbol*>& variables = mFunction.registers[which].variables;
  for (const Symbol* const variable : variables) {
    VariableUse& use = (*mUses)[*variable];
    if (!use.isTransient || use.isStored) continue;
    if (IsDoubleRegister(which)) {
      EmitMovsdRMReg(Home(*variable), which);
    } else {
      EmitMovRMReg(Home(*variable), which);
    }
    // If another register holds the value as well, it isn't written again from there.
    use.isStored = true;
  }
  variables.clear();
}

void IA32CodeGenerator::VacateDoubles() {
  for (int i = kXmm0; i <= kXmm7; i++) Vacate(static_cast<Register>(i));
}

// To be called before the home register changes. After t = i both may be in esi; when i = i + 1
// follows, t is written to memory here, or it would change with i.
void IA32CodeGenerator::Renew(const Symbol& variable) {
  const Register keeper = (*mUses)[variable].keeper;
  Forget(variable);
  Vacate(keeper);
  mFunction.registers[keeper].variables.push_back(&variable);
}

// Sees to it that this register has a copy of the Double. Both ways into a loop's body come
// through here, so the body finds the same registers at the start and after a jump back.
void IA32CodeGenerator::Hold(Register holder, const Symbol& variable) {
  std::vector<const Symbol*>& held = mFunction.registers[holder].variables;
  if (std::find(held.begin(), held.end(), &variable) != held.end()) return;
  Vacate(holder);
  const IROperand operand(SmartRef<Symbol>(const_cast<Symbol*>(&variable)), TypeKind::kDouble);
  // The value may just have been computed in another register, and a copy from there saves reading
  // memory.
  const Register other = Find(operand, kDouble);
  Move(holder, other != kNoRegister ? Place(other) : Home(variable));
  held.push_back(&variable);
}

void IA32CodeGenerator::VacateForCall() {
  for (int i = 0; i < kRegisterCount; i++) {
    if (!(Only(static_cast<Register>(i)) & kSaved)) Vacate(static_cast<Register>(i));
  }
  // The called routine may change shared variables, so copies of them in saved registers are of no
  // use either.
  ForgetShared();
}

void IA32CodeGenerator::ForgetShared() {
  std::erase_if(mFunction.thereObjects,
                [&](const Symbol* variable) { return (*mUses)[*variable].isShared; });
  for (RegisterContents& contents : mFunction.registers) {
    std::erase_if(contents.variables,
                  [&](const Symbol* variable) { return (*mUses)[*variable].isShared; });
  }
}

// For places that are reached in several ways, where only the home registers are sure to hold what
// they should. Nothing is written, so a transient value that is still needed must be in memory
// before.
void IA32CodeGenerator::ForgetAll() {
  mFunction.thereObjects.clear();
  for (int i = 0; i < kRegisterCount; i++) {
    std::erase_if(mFunction.registers[i].variables,
                  [&](const Symbol* variable) { return (*mUses)[*variable].keeper != i; });
  }
}
