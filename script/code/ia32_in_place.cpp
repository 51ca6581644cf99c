// Routines of the library that take a few instructions as a rule: these stand in the code itself,
// and the routine is called for the rest.
#include <algorithm>

#include "script/base/program_layout.h"
#include "script/code/ia32_code_generator.h"
#include "script/runtime/program_support.h"

namespace {

ScriptString NameOf(RuntimeRoutine routine) {
  return RuntimeRoutineTable().Get(static_cast<std::int32_t>(routine));
}

// The first word of texts and objects counts the references.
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
      LockText(*arguments[0]);
      break;
    case RuntimeRoutine::RuntimeUnlockString:
      UnlockText(*arguments[0]);
      break;
    case RuntimeRoutine::RuntimeLockUnlockStrings:
      LockText(*arguments[0]);
      UnlockText(*arguments[1]);
      break;
    case RuntimeRoutine::RuntimeLockObject:
      LockObject(*arguments[0]);
      break;
    case RuntimeRoutine::RuntimeUnlockObject:
      UnlockObject(*arguments[0]);
      break;
    case RuntimeRoutine::RuntimeLockUnlockObjects:
      LockObject(*arguments[0]);
      UnlockObject(*arguments[1]);
      break;
    case RuntimeRoutine::RuntimeStringCompare:
      if (!TranslateTextEquality(instruction.c)) return false;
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
    const auto length =
        Place::At(array, static_cast<std::int32_t>(sizeof(RuntimeArray) + 4 * (i - 1)));
    Register rows = kNoRegister;
    if (place != kNoRegister) {
      mFunction.busy = Only(array) | Only(place);
      rows = Allocate(kGeneral);
      EmitMovRegRM(rows, length);
      EmitImulRegRM(rows, place);
      mFunction.busy = Only(array) | Only(rows);
    }
    const Register index = Load(*arguments[i]);
    EmitCmpRegRM(index, length);
    mFunction.boundsJumps.push_back(EmitJcc(Condition::kNotBelow));  // below 0, too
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
  const bool isRead = access.opcode >= IROpcode::PeekI && access.opcode <= IROpcode::PeekO;
  const bool isWrite = access.opcode >= IROpcode::PokeI && access.opcode <= IROpcode::PokeO;
  if (!(isRead && access.a == address) && !(isWrite && access.c == address)) return false;
  if (!access.b.IsEmpty()) return false;
  mNext++;
  mFunction.element = place;
  Translate(access);
  return true;
}

Register IA32CodeGenerator::LoadCounted(const IROperand& counted) {
  VacateDoubles();
  mFunction.busy = 0;
  return Load(counted);
}

void IA32CodeGenerator::LockText(const IROperand& text) {
  if (text.IsConstant()) return;  // nil
  const Register record = LoadCounted(text);
  EmitCmpRMImm(record, 0);
  const std::uint32_t isNil = EmitJcc(Condition::kEqual);
  EmitAddRMImm(Place::At(record), 1);
  PatchJumpToHere(isNil);
}

// The last reference is the routine's matter.
void IA32CodeGenerator::UnlockText(const IROperand& text) {
  if (text.IsConstant()) return;
  const Register record = LoadCounted(text);
  EmitCmpRMImm(record, 0);
  const std::uint32_t isNil = EmitJcc(Condition::kEqual);
  EmitCmpRMImm(Place::At(record), 1);
  const std::uint32_t isLast = EmitJcc(Condition::kLessOrEqual);
  EmitSubRMImm(Place::At(record), 1);
  PatchJumpToHere(isNil);
  mFunction.detours.push_back(
      {{isLast}, NameOf(RuntimeRoutine::RuntimeUnlockString), record, Size(), kNoRegister});
}

// The receiver of a method is neither nil nor an interface area, so that its count can be changed
// at once.
bool IA32CodeGenerator::IsSelf(const IROperand& object) const {
  return mFunction.self && mFunction.self->GetSymbol() == object.GetSymbol();
}

// A reference to an interface area is the routine's matter.
void IA32CodeGenerator::LockObject(const IROperand& object) {
  if (object.IsConstant()) return;
  const Register reference = LoadCounted(object);
  if (IsSelf(object)) return EmitAddRMImm(Place::At(reference), kReference);
  EmitCmpRMImm(reference, 0);
  const std::uint32_t isNil = EmitJcc(Condition::kEqual);
  EmitTestRM8Imm8(Place::At(reference), kObjectBit);
  const std::uint32_t isInterface = EmitJcc(Condition::kEqual);
  EmitAddRMImm(Place::At(reference), kReference);
  PatchJumpToHere(isNil);
  mFunction.detours.push_back(
      {{isInterface}, NameOf(RuntimeRoutine::RuntimeLockObject), reference, Size(), kNoRegister});
}

// So is the end of an object.
void IA32CodeGenerator::UnlockObject(const IROperand& object) {
  if (object.IsConstant()) return;
  const Register reference = LoadCounted(object);
  std::uint32_t isNil = 0;
  std::uint32_t isInterface = 0;
  const bool needsTests = !IsSelf(object);
  if (needsTests) {
    EmitCmpRMImm(reference, 0);
    isNil = EmitJcc(Condition::kEqual);
    EmitTestRM8Imm8(Place::At(reference), kObjectBit);
    isInterface = EmitJcc(Condition::kEqual);
  }
  EmitSubRMImm(Place::At(reference), kReference);
  const std::uint32_t isLetGo = EmitJcc(Condition::kNegative);
  mFunction.detours.push_back({{isLetGo}, kObjectIsLetGoName, reference, Size(), kNoRegister});
  if (needsTests) {
    PatchJumpToHere(isNil);
    mFunction.detours.push_back({{isInterface},
                                 NameOf(RuntimeRoutine::RuntimeUnlockObject),
                                 reference,
                                 Size(),
                                 kNoRegister});
  }
  ForgetShared();  // a destructor may have run
}

void IA32CodeGenerator::TranslateNilTest(const IROperand& object) {
  TestForNil(object, Read(object), mFunction.nilJumps);
}

// Whether a test has shown that it isn't nil, and nothing may have changed it since.
bool IA32CodeGenerator::IsThere(const Symbol* variable) const {
  const std::vector<const Symbol*>& there = mFunction.thereObjects;
  return variable && std::find(there.begin(), there.end(), variable) != there.end();
}

void IA32CodeGenerator::TestForNil(const IROperand& operand, const Place& place,
                                   std::vector<std::uint32_t>& jumps) {
  const Symbol* const variable = operand.GetSymbol().Get();
  if (IsThere(variable)) return;
  Loop* const loop = mFunction.newestLoop;
  const bool isFirstInLoop = loop && loop->body == Size();
  EmitCmpRMImm(place, 0);
  jumps.push_back(EmitJcc(Condition::kEqual));
  if (variable) mFunction.thereObjects.push_back(variable);
  if (isFirstInLoop) {
    loop->tested = variable;
    loop->behindTest = Size();
  }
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
  NoteCall();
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
  NoteCall();
  if (hasArgument) EmitAddRMImm(kEsp, 4);
  EmitPopAll();
  for (const auto& [holder, variable] : detour.doubles) Move(holder, Home(*variable));

  if (isDivision) {
    PatchJumpToHere(isMinusOne);
    EmitNegRM(kEax);
    EmitXorRegRM(kEdx, kEdx);
  }
  PatchJump(EmitJmp(), detour.resumption);
}
