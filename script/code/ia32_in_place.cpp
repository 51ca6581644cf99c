// Routines of the library that take a few instructions as a rule: these stand in the code itself,
// and the routine is called for the rest.
#include <algorithm>

#include "code/ia32_code_generator.h"
#include "runtime/program_support.h"
#include "script_base/program_layout.h"

namespace {

ScriptString NameOf(RuntimeRoutine routine) {
  return RuntimeRoutineTable().Get(static_cast<std::int32_t>(routine));
}

bool IsForObjects(RuntimeRoutine routine) {
  return routine == RuntimeRoutine::RuntimeLockObject ||
         routine == RuntimeRoutine::RuntimeUnlockObject;
}

// The first word of texts and objects counts the references. What each reference adds there, and
// what the last one leaves:
std::int32_t StepOf(RuntimeRoutine routine) {
  return IsForObjects(routine) ? kReference : 1;
}
std::int32_t LastOf(RuntimeRoutine routine) {
  return IsForObjects(routine) ? kNoReference + kReference : 1;
}
static_assert(offsetof(RuntimeObject, references) == 0 && offsetof(StringRecord, references) == 0);

}  // namespace

bool IA32CodeGenerator::TranslateInPlace(const IRInstruction& instruction) {
  const auto routine = static_cast<RuntimeRoutine>(instruction.a.GetValue().GetInteger());
  std::vector<const IROperand*>& arguments = mFunction.arguments;
  switch (routine) {
    case RuntimeRoutine::KeskYieldToKS:
      TranslateSafePoint();
      return true;
    case RuntimeRoutine::RuntimeFindArrayElement:
      TranslateElementSearch(instruction.c);
      break;
    case RuntimeRoutine::RuntimeLockString:
    case RuntimeRoutine::RuntimeLockObject:
      TranslateLock(*arguments[0], routine);
      break;
    case RuntimeRoutine::RuntimeUnlockString:
    case RuntimeRoutine::RuntimeUnlockObject:
      TranslateUnlock(*arguments[0], routine);
      break;
    case RuntimeRoutine::RuntimeLockUnlockStrings:
      TranslateLock(*arguments[0], RuntimeRoutine::RuntimeLockString);
      TranslateUnlock(*arguments[1], RuntimeRoutine::RuntimeUnlockString);
      break;
    case RuntimeRoutine::RuntimeLockUnlockObjects:
      TranslateLock(*arguments[0], RuntimeRoutine::RuntimeLockObject);
      TranslateUnlock(*arguments[1], RuntimeRoutine::RuntimeUnlockObject);
      break;
    default:
      return false;
  }
  arguments.clear();
  return true;
}

// Loops, and a GoTo, ask here whether the program shall pause. That is so when the stack's limit
// has been raised above esp.
void IA32CodeGenerator::TranslateSafePoint() {
  std::vector<HeldDouble> doubles;
  for (int i = kXmm0; i <= kXmm7; i++) {
    const std::vector<const Symbol*>& held = mFunction.registers[i].variables;
    const bool isInMemory = std::all_of(held.begin(), held.end(), [&](const Symbol* variable) {
      return !(*mUses)[*variable].isTransient && !(*mUses)[*variable].isShared;
    });
    const auto holder = static_cast<Register>(i);
    if (!isInMemory) {
      Vacate(holder);
    } else if (!held.empty()) {
      doubles.push_back({holder, held.front()});
    }
  }
  EmitCmpRegRM(kEsp, Place::Absolute(RelocationKind::kData, kStackLimitName, Callee::kLibrary));
  const std::uint32_t jump = EmitJcc(Condition::kBelow);
  mFunction.detours.push_back({{jump},
                               NameOf(RuntimeRoutine::KeskYieldToKS),
                               kNoRegister,
                               Size(),
                               kNoRegister,
                               std::move(doubles)});
}

// The arguments are an array and an index for each dimension. The first index varies fastest, so
// the others count whole rows:  elements + size * (i + length1 * (j + length2 * k))
void IA32CodeGenerator::TranslateElementSearch(const IROperand& result) {
  const std::vector<const IROperand*>& arguments = mFunction.arguments;
  const TypeKind kind = arguments[0]->GetType().elementKind;
  const std::uint8_t scale = kind == TypeKind::kDouble ? 3 : kind == TypeKind::kBoolean ? 0 : 2;
  const Register array = Load(*arguments[0]);
  TestForNil(*arguments[0], array, mFunction.boundsJumps);
  Register place = kNoRegister;
  for (std::size_t i = arguments.size() - 1; i > 0; i--) {
    const auto upperBound =
        Place::At(array, static_cast<std::int32_t>(sizeof(RuntimeArray) + 4 * (i - 1)));
    Register rows = kNoRegister;
    if (place != kNoRegister) {
      mFunction.busy = Only(array) | Only(place);
      rows = Allocate(kGeneral);
      EmitMovRegRM(rows, upperBound);
      EmitAddRMImm(rows, 1);
      EmitImulRegRM(rows, place);
      mFunction.busy = Only(array) | Only(rows);
    }
    const Register index = Load(*arguments[i]);
    EmitCmpRegRM(index, upperBound);
    mFunction.boundsJumps.push_back(EmitJcc(Condition::kGreater));
    EmitCmpRMImm(index, 0);
    mFunction.boundsJumps.push_back(EmitJcc(Condition::kLess));
    if (rows != kNoRegister) EmitAddRegRM(rows, index);
    place = rows != kNoRegister ? rows : index;
  }
  mFunction.busy = Only(array) | Only(place);
  const Register elements = Allocate(kGeneral);
  EmitMovRegRM(elements, Place::At(array, offsetof(RuntimeArray, elements)));
  mFunction.busy = Only(elements) | Only(place);
  const Place element = Place::Indexed(elements, place, scale);
  if (JoinWithAccess(result, element)) return;
  const Register address = Allocate(kGeneral);
  EmitLeaRegRM(address, element);
  Store(address, result);
}

// The next instruction reads or writes at the place itself, if nothing else needs the address.
bool IA32CodeGenerator::JoinWithAccess(const IROperand& address, const Place& place) {
  if (!IsOnlyForNext(address)) return false;
  const IRInstruction& access = (*mProgram)[mNext];
  const bool isAccess = access.opcode >= IROpcode::PeekI && access.opcode <= IROpcode::PokeO;
  if (!isAccess || !access.b.IsEmpty()) return false;
  mNext++;
  mFunction.element = place;
  Translate(access);
  return true;
}

// A reference to an interface area, whose first word is even, is the routine's matter.
void IA32CodeGenerator::TranslateLock(const IROperand& counted, RuntimeRoutine routine) {
  if (counted.IsConstant()) return;  // nil
  VacateDoubles();
  mFunction.busy = 0;
  const Register reference = Load(counted);
  EmitCmpRMImm(reference, 0);
  const std::uint32_t isNil = EmitJcc(Condition::kEqual);
  if (IsForObjects(routine)) {
    EmitTestRM8Imm8(Place::At(reference), kNoReference);
    const std::uint32_t isInterface = EmitJcc(Condition::kEqual);
    mFunction.detours.push_back({{isInterface}, NameOf(routine), reference, 0, kNoRegister});
  }
  EmitAddRMImm(Place::At(reference), StepOf(routine));
  PatchJumpToHere(isNil);
  if (IsForObjects(routine)) mFunction.detours.back().resumption = Size();
}

// So is the last reference.
void IA32CodeGenerator::TranslateUnlock(const IROperand& counted, RuntimeRoutine routine) {
  if (counted.IsConstant()) return;
  VacateDoubles();
  mFunction.busy = 0;
  const Register reference = Load(counted);
  EmitCmpRMImm(reference, 0);
  const std::uint32_t isNil = EmitJcc(Condition::kEqual);
  Detour detour{{}, NameOf(routine), reference, 0, kNoRegister};
  if (IsForObjects(routine)) {
    EmitTestRM8Imm8(Place::At(reference), kNoReference);
    detour.jumps.push_back(EmitJcc(Condition::kEqual));
  }
  EmitCmpRMImm(Place::At(reference), LastOf(routine));
  detour.jumps.push_back(EmitJcc(Condition::kLessOrEqual));
  EmitSubRMImm(Place::At(reference), StepOf(routine));
  PatchJumpToHere(isNil);
  detour.resumption = Size();
  mFunction.detours.push_back(std::move(detour));
  ForgetShared();  // a destructor may have run
}

void IA32CodeGenerator::TranslateNilTest(const IROperand& object) {
  TestForNil(object, Read(object), mFunction.nilJumps);
}

// Once for a variable, until it may have changed.
void IA32CodeGenerator::TestForNil(const IROperand& operand, const Place& place,
                                   std::vector<std::uint32_t>& jumps) {
  const Symbol* const variable = operand.GetSymbol().Get();
  std::vector<const Symbol*>& there = mFunction.thereObjects;
  if (variable && std::find(there.begin(), there.end(), variable) != there.end()) return;
  EmitCmpRMImm(place, 0);
  jumps.push_back(EmitJcc(Condition::kEqual));
  if (variable) there.push_back(variable);
}

void IA32CodeGenerator::EmitDetours() {
  for (const Detour& detour : mFunction.detours) EmitDetour(detour);
  mFunction.detours.clear();

  EmitFailure(mFunction.boundsJumps, kIndexOutOfBoundsName);
  EmitFailure(mFunction.nilJumps, NameOf(RuntimeRoutine::RuntimeNilObject));
}

// Raises an exception, from which the program doesn't come back here.
void IA32CodeGenerator::EmitFailure(std::vector<std::uint32_t>& jumps,
                                    const ScriptString& routine) {
  if (jumps.empty()) return;
  for (const std::uint32_t jump : jumps) PatchJumpToHere(jump);
  jumps.clear();
  EmitCallRel({RelocationKind::kCall, Callee::kLibrary, routine});
  EmitCallSiteMarker();
  EmitUd2();
}

// For a division, the divisor is 0 or -1. For 0 an exception is raised, and -1 gives the opposite
// of eax, and no rest.
void IA32CodeGenerator::EmitDetour(const Detour& detour) {
  for (const std::uint32_t jump : detour.jumps) PatchJumpToHere(jump);
  const bool isDivision = detour.divisor != kNoRegister;
  std::uint32_t isMinusOne = 0;
  if (isDivision) {
    EmitCmpRMImm(detour.divisor, 0);
    isMinusOne = EmitJcc(Condition::kNotEqual);
  }

  EmitPushAll();
  const bool hasArgument = detour.argument != kNoRegister;
  if (hasArgument) EmitPushReg(detour.argument);
  EmitCallRel({RelocationKind::kCall, Callee::kLibrary, detour.routine});
  if (hasArgument) EmitAddRMImm(kEsp, 4);
  EmitCallSiteMarker();
  EmitPopAll();
  for (const auto& [holder, variable] : detour.doubles) Move(holder, Home(*variable));

  if (isDivision) {
    PatchJumpToHere(isMinusOne);
    EmitNegRM(kEax);
    EmitXorRegRM(kEdx, kEdx);
  }
  PatchJump(EmitJmp(), detour.resumption);
}
