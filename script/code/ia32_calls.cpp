// Calls, and how exceptions come back from them.
#include <algorithm>

#include "script/base/call_site.h"
#include "script/base/program_layout.h"
#include "script/code/ia32_code_generator.h"
#include "script/runtime/program_support.h"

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
  if (opcode == IROpcode::Intrn && TranslateInPlace(instruction)) return;
  if (opcode == IROpcode::Call && TranslateTextFunction(instruction)) return;

  std::int32_t size = 0;
  for (auto argument = mFunction.arguments.rbegin(); argument != mFunction.arguments.rend();
       argument++) {
    PushArgument(**argument);
    size += SizeOfType((*argument)->GetType());
  }
  mFunction.arguments.clear();
  mFunction.busy = 0;
  mFunction.mostArguments = std::max(mFunction.mostArguments, size);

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
  NoteCall();
  if (size > 0) EmitAddRMImm(kEsp, size);

  if (c.IsEmpty()) return;
  if (IsFloatingKind(c.GetType().kind)) {
    StoreFromX87(c);
  } else {
    Store(kEax, c);
  }
}

// A Return of a number leaves it in eax and goes to the exit, where there is nothing to clean up.
// The exit stands right behind the last one.
bool IA32CodeGenerator::TranslateReturn(const IRInstruction& store) {
  const TypeKind kind = store.c.GetType().kind;
  const IRInstruction& jump = (*mProgram)[mNext];
  if (jump.opcode != IROpcode::Jump || store.c.IsConstant()) return false;
  if (kind != TypeKind::kInteger && kind != TypeKind::kBoolean) return false;
  if (mUses->ResultAt(jump.c.GetValue().GetInteger()) != store.c.GetSymbol().Get()) return false;
  LoadCopyInto(kEax, store.a);
  mNext++;
  if (IsNext(jump.c)) {
    EmitExit();
  } else {
    mFunction.returns.push_back(EmitJmp());
  }
  return true;
}

// Binds the calls since the last Catch to the code that follows. They return to a pad that empties
// the x87 registers, where a result may lie, and takes esp back to its place in the frame: the
// arguments of the call are still on the stack. In a program that is being discarded the pad of a
// clause leads on to the default handler, the last Catch of the function, which has no end label.
void IA32CodeGenerator::TranslateCatch(const IROperand& slot, const IROperand& end) {
  const bool isNeeded = HasDetours() || !mFunction.calls.empty() || !mFunction.discardJumps.empty();
  if (end.IsEmpty()) {
    ForgetAll();
    // Normal flow finds no exception in the slot, unless it comes from an earlier Catch like this.
    const std::int32_t begin = mNext;
    if (mFunction.handlers.empty() && IsForExceptions(*mProgram, mCurrent)) {
      const IROperand& done = (*mProgram)[mNext].c;
      while (!((*mProgram)[mNext].opcode == IROpcode::Label && (*mProgram)[mNext].a == done))
        mNext++;
    }
    if (!isNeeded) return;
    mFunction.handlers.push_back(
        {std::exchange(mFunction.detours, {}), std::exchange(mFunction.boundsJumps, {}),
         std::exchange(mFunction.nilJumps, {}), std::exchange(mFunction.calls, {}),
         std::exchange(mFunction.discardJumps, {}), &slot, Size(), begin, mNext});
    return;
  }
  EmitJumpTo(end);
  EmitDetours();
  ForgetAll();
  if (!isNeeded) return;
  EmitLandingPad(slot);
  EmitCmpRMImm(Place::Absolute(RelocationKind::kData, kIsDiscardedName, Callee::kLibrary), 0);
  mFunction.discardJumps.push_back(EmitJcc(Condition::kNotEqual));
}

void IA32CodeGenerator::EmitHandler(Handler& handler) {
  mFunction.detours = std::move(handler.detours);
  mFunction.boundsJumps = std::move(handler.boundsJumps);
  mFunction.nilJumps = std::move(handler.nilJumps);
  mFunction.calls = std::move(handler.calls);
  EmitDetours();
  const std::uint32_t pad = EmitLandingPad(*handler.slot);
  for (const std::uint32_t jump : handler.discardJumps) PatchJump(jump, pad);
  ForgetAll();
  TranslateRange(handler.begin, handler.end);
  PatchJump(EmitJmp(), handler.resumption);
  EmitDetours();
}

// Gives the place of its first instruction, behind the LandingPadHead.
std::uint32_t IA32CodeGenerator::EmitLandingPad(const IROperand& slot) {
  const std::int32_t place = slot.IsEmpty() ? 0 : PlaceInFrame(*slot.GetSymbol());
  mCode.Emit32(static_cast<std::uint32_t>(place));
  mCode.Emit32(mFunction.isMain);
  const std::uint32_t pad = Size();
  for (const std::uint32_t call : mFunction.calls) mCode.AddCallSite({call, pad});
  mFunction.calls.clear();
  mCode.Emit8(kLandingPadStart);
  EmitLeaRegRM(kEsp, Place::At(kEbp, kOpen));
  mFunction.stackPositions.push_back(Size() - 4);
  EmitEmms();
  return pad;
}
