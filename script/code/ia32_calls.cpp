// Calls, and how exceptions come back from them.
#include "code/ia32_code_generator.h"
#include "code/ia32_glue.h"
#include "runtime/program_support.h"
#include "script_base/call_site.h"
#include "script_base/program_layout.h"

void IA32CodeGenerator::PushArgument(const IROperand& argument) {
  const TypeKind kind = argument.GetType().kind;
  mFunction.busy = 0;
  if (kind == TypeKind::kDouble) {
    const Register value = Load(argument);
    EmitSubRMImm(kEsp, 8);
    EmitMovsdRMReg(Place::At(kEsp), value);
  } else if (kind == TypeKind::kString && argument.IsConstant()) {
    EmitPushAddress({RelocationKind::kConstant, Callee::kProgram, argument.GetValue().GetText()});
  } else if (argument.IsConstant()) {
    EmitPushImm(kind == TypeKind::kSingle ? static_cast<std::int32_t>(argument.GetValue().GetBits())
                                          : WordOf(argument));
  } else if (kind == TypeKind::kSingle) {
    EmitPushRM(Home(*argument.GetSymbol()));
  } else {
    EmitPushRM(Read(argument));
  }
}

void IA32CodeGenerator::TranslateCall(const IRInstruction& instruction) {
  const auto& [opcode, a, b, c, line] = instruction;
  const auto routine = static_cast<RuntimeRoutine>(a.GetValue().GetInteger());
  if (opcode == IROpcode::Intrn && routine == RuntimeRoutine::KeskYieldToKS) {
    return TranslateSafePoint();
  }
  if (opcode == IROpcode::Intrn && routine == RuntimeRoutine::RuntimeFindArrayElement) {
    return TranslateElementSearch(c);
  }

  std::int32_t size = 0;
  for (auto argument = mFunction.arguments.rbegin(); argument != mFunction.arguments.rend();
       argument++) {
    PushArgument(**argument);
    size += SizeOfType((*argument)->GetType());
  }
  mFunction.arguments.clear();
  mFunction.busy = 0;

  if (opcode == IROpcode::Intrn) {
    VacateForCall();
    EmitCallRel({RelocationKind::kCall, Callee::kLibrary,
                 RuntimeRoutineTable().Get(a.GetValue().GetInteger())});
  } else if (opcode == IROpcode::Call) {
    VacateForCall();
    EmitCallRel({RelocationKind::kCall, GetCallee(a), a.GetValue().GetText()});
  } else if (a.IsConstant()) {
    VacateForCall();
    EmitCallRel(
        {RelocationKind::kHostCall, Callee::kProgram, {}, static_cast<std::uint32_t>(WordOf(a))});
  } else {
    const Place address = Read(a);
    VacateForCall();
    EmitCallRM(address);
  }
  if (size > 0) EmitAddRMImm(kEsp, size);
  EmitCallSiteMarker();

  if (c.IsEmpty()) return;
  if (IsFloatingKind(c.GetType().kind)) {
    StoreFromX87(c);
  } else {
    Store(kEax, c);
  }
}

void IA32CodeGenerator::EmitCallSiteMarker() {
  mFunction.markers.push_back(Size());
  mCode.Emit8(0xEB);
  mCode.Emit8(kMarkerSize - 2);
  mCode.AppendBytes(std::string_view("\0\0\0\0\0\0\0\0\0\0\0\0", kMarkerJump - kMarkerSignature));
  EmitJmp();
}

// Loops, and a GoTo, ask here whether the program shall pause. That is so when the stack's limit
// has been raised above esp.
void IA32CodeGenerator::TranslateSafePoint() {
  for (int i = kXmm0; i <= kXmm7; i++) Vacate(static_cast<Register>(i));
  EmitCmpRegRM(kEsp, Place::Absolute(RelocationKind::kData, kStackLimitName, Callee::kLibrary));
  const std::uint32_t jump = EmitJcc(Condition::kBelow);
  mFunction.detours.push_back({jump, Size(), kNoRegister});
}

// The arguments are an array and an index for each dimension. The first index varies fastest, so
// the others count whole rows:  elements + size * (i + length1 * (j + length2 * k))
void IA32CodeGenerator::TranslateElementSearch(const IROperand& result) {
  const std::vector<const IROperand*> arguments = std::exchange(mFunction.arguments, {});
  const bool isDouble = arguments[0]->GetType().elementKind == TypeKind::kDouble;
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
  EmitLeaRegRM(place, Place::Indexed(length, place, isDouble ? 3 : 2));
  Store(place, result);
}

// The code for safe points where the program pauses, and for divisors that IDIV can't take: it
// raises an exception for 0, and computes the result for -1.
void IA32CodeGenerator::EmitDetours() {
  for (const Detour& detour : mFunction.detours) {
    PatchJumpToHere(detour.jump);
    const bool isDivision = detour.divisor != kNoRegister;
    std::uint32_t isMinusOne = 0;
    if (isDivision) {
      EmitCmpRMImm(detour.divisor, 0);
      isMinusOne = EmitJcc(Condition::kNotEqual);
    }
    EmitPushAll();
    EmitCallRel({RelocationKind::kCall, Callee::kLibrary,
                 isDivision ? ScriptString(kDivisionByZeroName)
                            : RuntimeRoutineTable().Get(
                                  static_cast<std::int32_t>(RuntimeRoutine::KeskYieldToKS))});
    EmitCallSiteMarker();
    EmitPopAll();
    if (isDivision) {
      PatchJumpToHere(isMinusOne);
      EmitNegRM(kEax);
      EmitXorRegRM(kEdx, kEdx);
    }
    PatchJump(EmitJmp(), detour.resumption);
  }
  mFunction.detours.clear();

  if (mFunction.boundsJumps.empty()) return;
  for (const std::uint32_t jump : mFunction.boundsJumps) PatchJumpToHere(jump);
  mFunction.boundsJumps.clear();
  EmitCallRel({RelocationKind::kCall, Callee::kLibrary, kIndexOutOfBoundsName});
  EmitCallSiteMarker();
  EmitUd2();
}

// Binds the calls since the last Catch to the code that follows. They return to a pad that empties
// the x87 registers, where a result may lie, and takes esp back to its place in the frame: the
// arguments of the call are still on the stack. In a program that is being discarded the pad of a
// clause leads on to the default handler, the last Catch of the function, which has no end label.
void IA32CodeGenerator::TranslateCatch(const IROperand& slot, const IROperand& end) {
  const bool isClause = !end.IsEmpty();
  const bool isNeeded =
      !mFunction.markers.empty() || !mFunction.detours.empty() || !mFunction.discardJumps.empty();
  std::uint32_t over = 0;
  if (isClause) {
    EmitJumpTo(end);
  } else if (isNeeded) {
    over = EmitJmp();
  }
  EmitDetours();
  ForgetAll();
  if (!isNeeded) return;

  const std::uint32_t pad = Size();
  for (const std::uint32_t marker : mFunction.markers) {
    mCode.Write32At(marker + kMarkerSignature, mFunction.isMain ? kBoundInMain : kBoundInFunction);
    const std::int32_t place = slot.IsEmpty() ? 0 : FrameOffset(*slot.GetSymbol());
    mCode.Write16At(marker + kMarkerSlot, static_cast<std::uint16_t>(place));
    PatchJump(marker + kMarkerJump + 1, pad);
  }
  mFunction.markers.clear();
  if (!isClause) {
    for (const std::uint32_t jump : mFunction.discardJumps) PatchJump(jump, pad);
    mFunction.discardJumps.clear();
  }

  EmitEmms();
  EmitLeaRegRM(kEsp, Place::At(kEbp, 0));
  mFunction.stackPositions.push_back(Size() - 4);
  if (isClause) {
    EmitCmpRMImm(Place::Absolute(RelocationKind::kData, kIsDiscardedName, Callee::kLibrary), 0);
    mFunction.discardJumps.push_back(EmitJcc(Condition::kNotEqual));
  } else {
    PatchJumpToHere(over);
  }
}
