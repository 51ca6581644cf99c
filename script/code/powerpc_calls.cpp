// Calls, and the marks for exceptions.
#include <algorithm>

#include "script/code/powerpc_code_generator.h"
#include "script/code/powerpc_glue.h"

namespace {

// Routines with any number of arguments may write all registers in which some can travel to the
// places of these arguments.
constexpr std::int32_t kSizeOfAnyArguments = 104;

bool TakesAnyArguments(const IRInstruction& call) {
  const auto routine = static_cast<RuntimeRoutine>(call.a.GetValue().GetInteger());
  return call.opcode == IROpcode::Intrn && (routine == RuntimeRoutine::RuntimeCreateArray ||
                                            routine == RuntimeRoutine::RuntimeFindArrayElement);
}

// Behind a call that a clause covers, for whoever raises an exception. 24 bytes:
//    0   a branch over the rest, for calls that return normally
//    4   a signature once the marker is bound, 0 before
//    8   2 bytes: where the exception goes, from the function's r1, or 0; then 6 bytes: 0
//   16   "nop", to which the call returns after an exception, and a branch to the clause
constexpr std::uint32_t kMarkerSize = 24;
constexpr std::uint32_t kMarkerSignature = 4;
constexpr std::uint32_t kMarkerSlot = 8;
constexpr std::uint32_t kMarkerBranch = 20;
constexpr std::uint32_t kIsBound = 0x0411;

}  // namespace

// Doubles take two words in the list. Those of general registers stay unused then.
PPCCodeGenerator::ArgumentPlaces::Argument PPCCodeGenerator::ArgumentPlaces::Next(
    const TypeDescriptor& type) {
  constexpr int kFirstFloating = 1;
  constexpr int kLastFloating = 13;
  constexpr int kFirstGeneral = 3;
  constexpr int kLastGeneral = 10;
  const std::int32_t offset = mSize;
  mSize += SizeOfType(type);
  const bool isFloating = IsFloatingKind(type.kind);
  const int which = isFloating ? kFirstFloating + mFloatingCount++ : kFirstGeneral + offset / 4;
  return {which <= (isFloating ? kLastFloating : kLastGeneral) ? which : kNoRegister, offset};
}

void PPCCodeGenerator::PutArgument(const IROperand& argument) {
  const TypeKind kind = argument.GetType().kind;
  const int value = Load(argument);
  const auto [which, offset] = mFunction.arguments.Next(argument.GetType());
  mFunction.argumentsSize = std::max(mFunction.argumentsSize, mFunction.arguments.GetSize());
  if (which == kNoRegister) {
    EmitStore(kind, value, {kStackPointer, kLinkageArea + offset});
  } else if (IsFloatingKind(kind)) {
    EmitFmr(which, value);
  } else {
    EmitMr(which, value);
  }
}

void PPCCodeGenerator::TranslateCall(const IRInstruction& instruction) {
  const auto& [opcode, a, b, c, line] = instruction;
  constexpr int kDescriptor = 12;
  Relocation function = {RelocationKind::kCall, Callee::kProgram, kPointerGlueName};
  if (opcode == IROpcode::Call) {
    function.callee = GetCallee(a);
    function.name = a.GetValue().GetText();
  } else if (opcode == IROpcode::CallInd) {
    EmitMr(kDescriptor, Load(a));
  } else {
    mCode.AddRelocation({RelocationKind::kAddress, Callee::kLibrary,
                         RuntimeRoutineTable().Get(a.GetValue().GetInteger())});
    EmitAddi(kDescriptor, kDataPointer, 0);
  }
  mCode.AddRelocation(std::move(function));
  EmitBl(0);
  mCode.Emit32(kRestoreDataPointer);

  ForgetAll();
  mFunction.makesCalls = true;
  mFunction.arguments = {};
  if (TakesAnyArguments(instruction)) {
    mFunction.argumentsSize = std::max(mFunction.argumentsSize, kSizeOfAnyArguments);
  }
  EmitCallSiteMarker();
  if (!c.IsConstant()) Store(IsFloatingKind(c.GetType().kind) ? 1 : 3, c);
}

void PPCCodeGenerator::EmitCallSiteMarker() {
  if (mFunction.catchesAhead == 0) return;
  mFunction.markers.push_back(Size());
  EmitB(kMarkerSize);
  for (int i = 0; i < 3; i++) mCode.Emit32(0);
  EmitNop();
  EmitB(0);
}

// Binds the calls since the last Catch to the code that follows.
void PPCCodeGenerator::TranslateCatch(const IROperand& slot, const IROperand& end) {
  if (!end.IsEmpty()) {
    NoteJump(end);
    EmitB(0);
  }
  ForgetAll();
  for (const std::uint32_t marker : mFunction.markers) {
    mCode.Write32At(marker + kMarkerSignature, kIsBound);
    if (!slot.IsEmpty()) {
      const std::int32_t place = kLinkageArea + slot.GetSymbol()->GetOffset();
      mCode.Write16At(marker + kMarkerSlot, static_cast<std::uint16_t>(place));
      // The low half of that word is the slot's place, as displacements are those of instructions.
      mFunction.frameAccesses.push_back(marker + kMarkerSlot - 2);
    }
    PatchBranch(marker + kMarkerBranch, Size());
  }
  mFunction.markers.clear();
  mFunction.catchesAhead--;
}

// The place of the result lies right below the variables.
void PPCCodeGenerator::TranslateResult(const IROperand& result) {
  const TypeKind kind = result.GetType().kind;
  const bool isFloating = IsFloatingKind(kind);
  const int value = Load(result);
  mFunction.resultSize = isFloating ? 8 : 4;
  mFunction.frameAccesses.push_back(Size());
  EmitStore(isFloating ? TypeKind::kDouble : kind, value,
            {kStackPointer, kLinkageArea - mFunction.resultSize});
}
