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

// Where the count of the references lies.
Place CountOf(Register counted, RuntimeRoutine routine) {
  return Place::At(counted, IsForObjects(routine) ? offsetof(RuntimeObject, references)
                                                  : offsetof(StringRecord, references));
}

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
  VacateDoubles();
  EmitCmpRegRM(kEsp, Place::Absolute(RelocationKind::kData, kStackLimitName, Callee::kLibrary));
  const std::uint32_t jump = EmitJcc(Condition::kBelow);
  mFunction.detours.push_back(
      {{jump}, NameOf(RuntimeRoutine::KeskYieldToKS), kNoRegister, Size(), kNoRegister});
}

// The arguments are an array and an index for each dimension. The first index varies fastest, so
// the others count whole rows:  elements + size * (i + length1 * (j + length2 * k))
void IA32CodeGenerator::TranslateElementSearch(const IROperand& result) {
  const std::vector<const IROperand*>& arguments = mFunction.arguments;
  const TypeKind kind = arguments[0]->GetType().elementKind;
  const std::uint8_t scale = kind == TypeKind::kDouble ? 3 : kind == TypeKind::kBoolean ? 0 : 2;
  const Register array = Load(*arguments[0]);
  EmitCmpRMImm(array, 0);
  mFunction.boundsJumps.push_back(EmitJcc(Condition::kEqual));

  Register place = kNoRegister;
  const Register length = Allocate(kGeneral);
  for (std::size_t i = arguments.size() - 1; i > 0; i--) {
    const auto upperBound = static_cast<std::int32_t>(sizeof(RuntimeArray) + 4 * (i - 1));
    EmitMovRegRM(length, Place::At(array, upperBound));
    EmitAddRMImm(length, 1);
    const Registers busy = mFunction.busy;
    const Register index = place == kNoRegister ? LoadCopy(*arguments[i]) : Load(*arguments[i]);
    EmitCmpRegRM(index, length);
    mFunction.boundsJumps.push_back(EmitJcc(Condition::kNotBelow));  // below 0, too
    if (place == kNoRegister) {
      place = index;
    } else {
      EmitImulRegRM(place, length);
      EmitAddRegRM(place, index);
      mFunction.busy = busy;
    }
  }
  EmitMovRegRM(length, Place::At(array, offsetof(RuntimeArray, elements)));
  EmitLeaRegRM(place, Place::Indexed(length, place, scale));
  Store(place, result);
}

// A reference to an interface area, whose first word isn't 0, is the routine's matter.
void IA32CodeGenerator::TranslateLock(const IROperand& counted, RuntimeRoutine routine) {
  if (counted.IsConstant()) return;  // nil
  VacateDoubles();
  mFunction.busy = 0;
  const Register reference = Load(counted);
  EmitCmpRMImm(reference, 0);
  const std::uint32_t isNil = EmitJcc(Condition::kEqual);
  if (IsForObjects(routine)) {
    EmitCmpRMImm(Place::At(reference), 0);
    const std::uint32_t isInterface = EmitJcc(Condition::kNotEqual);
    mFunction.detours.push_back({{isInterface}, NameOf(routine), reference, 0, kNoRegister});
  }
  EmitAddRMImm(CountOf(reference, routine), 1);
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
    EmitCmpRMImm(Place::At(reference), 0);
    detour.jumps.push_back(EmitJcc(Condition::kNotEqual));
  }
  EmitCmpRMImm(CountOf(reference, routine), 1);
  detour.jumps.push_back(EmitJcc(Condition::kLessOrEqual));
  EmitSubRMImm(CountOf(reference, routine), 1);
  PatchJumpToHere(isNil);
  detour.resumption = Size();
  mFunction.detours.push_back(std::move(detour));
  ForgetShared();  // a destructor may have run
}

// Once for a variable, until it may have changed.
void IA32CodeGenerator::TranslateNilTest(const IROperand& object) {
  const Symbol* const variable = object.GetSymbol().Get();
  std::vector<const Symbol*>& there = mFunction.thereObjects;
  if (std::find(there.begin(), there.end(), variable) != there.end()) return CountRead(object);
  EmitCmpRMImm(Read(object), 0);
  mFunction.nilJumps.push_back(EmitJcc(Condition::kEqual));
  there.push_back(variable);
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

  if (isDivision) {
    PatchJumpToHere(isMinusOne);
    EmitNegRM(kEax);
    EmitXorRegRM(kEdx, kEdx);
  }
  PatchJump(EmitJmp(), detour.resumption);
}
