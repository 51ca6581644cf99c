/*
 * Turns a program's intermediate code into a CodeUnit, one function after the other, with the main
 * program first. TranslateRange steps through the instructions and Translate hands each to the
 * method for its opcode. A label with a text begins a function, and Retrn or Stop ends it. What is
 * known of the current function gathers in mFunction: jumps, detours and handlers are only noted
 * while the body is written. EndFunction then writes the rare code, fills in the jumps and puts
 * the entry in front.
 */
#include "script/code/ia32_code_generator.h"

#include "script/base/call_site.h"
#include "script/code/ia32_glue.h"
#include "script/runtime/program_support.h"

namespace {

// Frames up to this size are cleared without a loop, and those up to the other one without a zero
// in a register.
constexpr std::int32_t kSmallFrame = 256;
constexpr std::int32_t kTinyFrame = 12;

}  // namespace

// The program must stay unchanged until this returns, because mProgram and the operands noted in
// mFunction are pointers into it.
std::unique_ptr<CodeUnit> IA32CodeGenerator::Generate(const IRCode& program,
                                                      const SimpleVector<SmartRef<Scope>>&) {
  mUnit = std::make_unique<CodeUnit>(Target::kIA32);
  mProgram = &program;
  mUses = std::make_unique<VariableUses>(program);
  for (const auto& [symbol, use] : *mUses) {
    if (symbol->GetStorageClass() == ScopeKind::kGlobal) {
      mUnit->dataSizes.Add(symbol->GetLinkName(), SizeOfType(symbol->GetType()));
    }
  }

  // The main program has no label of its own that would begin it. isMain is set afterwards, since
  // BeginFunction resets all of mFunction.
  BeginFunction(kMainFunctionName, 0);
  mFunction.isMain = true;
  TranslateRange(0, program.Count());
  AddIA32Glue(*mUnit);
  return std::move(mUnit);
}

// mNext is a member because the methods for single instructions move it on when they take several
// at once: TranslateReturn takes the Jump behind a Store, PlaceParameters a whole run of GetP.
// EmitHandler also calls this, for instructions that were skipped before.
void IA32CodeGenerator::TranslateRange(std::int32_t begin, std::int32_t end) {
  for (mNext = begin; mNext < end;) {
    mCurrent = mNext;
    const IRInstruction& instruction = (*mProgram)[mCurrent];
    mFunction.busy = 0;
    if (IsNilTest(*mProgram, mNext)) {
      mNext += kNilTestLength;
      TranslateNilTest(instruction.a);
      continue;
    }
    // This has to come before Translate, where mNext already means the following instruction.
    mNext++;
    Translate(instruction);
  }
}

void IA32CodeGenerator::BeginFunction(const ScriptString& name, std::int32_t number) {
  mCode = RelocatableCode(ByteOrder::kLittleEndian, name);
  mFunction = {};
  mFunction.number = number;
  KeepMostUsed();
}

// The entry goes in front of the body once it is known which registers the body uses. What rarely
// runs stands behind the return.
void IA32CodeGenerator::EndFunction() {
  EmitResult();
  EmitExit();
  // The pending detours must be written before the handlers, because EmitHandler replaces these
  // lists with its own.
  EmitDetours();
  // EmitHandler translates an earlier range and moves mNext. Without the old value the loop in
  // TranslateRange would go on behind that range and translate the code after it again.
  const std::int32_t next = mNext;
  for (std::size_t i = 0; i < mFunction.handlers.size(); i++) {  // they can have handlers, too
    // Moved out of the vector, because a Catch inside the handler may append to it and so move its
    // elements in memory.
    Handler handler = std::move(mFunction.handlers[i]);
    EmitHandler(handler);
  }
  mNext = next;
  // Text detours and jumps wait until here because the handlers can add to both.
  EmitTextDetours();
  PatchJumps();
  // Each PutP must have met its call, and each discard jump a last Catch that took it over.
  Check(mFunction.arguments.empty() && mFunction.discardJumps.empty(), "CGIA32");

  // The name is read before the exchange. Jumps inside the body are relative, so they stay right
  // when it moves behind the entry.
  const RelocatableCode body =
      std::exchange(mCode, RelocatableCode(ByteOrder::kLittleEndian, mCode.GetName()));
  EmitEntry(body);
  mUnit->functions.Append(std::move(mCode));
}

// A label may stand behind the jumps to it, so they are filled in when all positions are known.
// Labels are those of the current function; a jump to another function's label fails the check.
void IA32CodeGenerator::PatchJumps() {
  for (const Jump& jump : mFunction.jumps) {
    const auto label = mFunction.labels.find(jump.label);
    if (Check(label != mFunction.labels.end(), "CGIA32")) PatchJump(jump.field, label->second);
  }
}

// EmitEntry pushes in this order and EmitExit pops in reverse, so both must see the same set.
std::vector<Register> IA32CodeGenerator::SavedRegisters() const {
  std::vector<Register> saved;
  for (const Register which : {kEbx, kEsi, kEdi}) {
    if (mFunction.used & Only(which)) saved.push_back(which);
  }
  return saved;
}

// No register can be saved any more that wasn't used before.
void IA32CodeGenerator::EmitExit() {
  // These jumps come from TranslateReturn with the result already in eax, and so land behind
  // EmitResult.
  for (const std::uint32_t jump : std::exchange(mFunction.returns, {})) PatchJumpToHere(jump);
  // The pops below are final, so code that follows must not begin to use another saved register.
  // If only ebx (0x08) was used, 0xC8 without it leaves 0xC0, and esi and edi are barred.
  mFunction.kept |= kSaved & ~mFunction.used;
  const std::vector<Register> saved = SavedRegisters();
  // The pops need esp at its place in the frame and must come before leave, which takes esp back
  // to ebp.
  for (auto which = saved.rbegin(); which != saved.rend(); which++) EmitPopReg(*which);
  EmitLeave();
  EmitRet();
}

void IA32CodeGenerator::EmitEntry(const RelocatableCode& body) {
  const std::int32_t size = mFunction.frameSize;
  EmitPushReg(kEbp);
  EmitMovRegRM(kEbp, kEsp);
  // The main program begins with enough stack for all but many arguments.
  const bool hasTest =
      mFunction.isMain ? mFunction.mostArguments > kLargeFrame : !mFunction.isGenerated;
  const std::int32_t neededStack = size + mFunction.mostArguments;
  const std::uint32_t detour = hasTest ? EmitStackTest(neededStack) : 0;
  // The stack detour comes back here, when only ebp has been pushed.
  const std::uint32_t start = Size();
  ClearFrame(size);
  const std::vector<Register> saved = SavedRegisters();
  for (const Register which : saved) EmitPushReg(which);

  const std::uint32_t bodyStart = Size();
  mCode.Append(body);
  // With 16 bytes of variables and two saved registers this is -24. Landing pads were written with
  // an open offset from ebp, because neither number was known then.
  const auto stackPosition = -(size + 4 * static_cast<std::int32_t>(saved.size()));
  for (const std::uint32_t field : mFunction.stackPositions) {
    // The fields were noted as offsets in the body, which now begins at bodyStart.
    mCode.Write32At(bodyStart + field, static_cast<std::uint32_t>(stackPosition));
  }
  if (hasTest) EmitStackDetour(detour, start, neededStack);
}

// The pushes reserve the frame and clear it at once. 12 bytes take three pushes of 0, 16 bytes a
// cleared eax pushed four times, and 260 bytes a loop of 65 rounds. eax and ecx are free here,
// since arguments come on the stack.
void IA32CodeGenerator::ClearFrame(std::int32_t size) {
  if (size <= kTinyFrame) {
    for (std::int32_t i = 0; i < size; i += 4) EmitPushImm(0);
    return;
  }
  EmitXorRegRM(kEax, kEax);
  if (size <= kSmallFrame) {
    for (std::int32_t i = 0; i < size; i += 4) EmitPushReg(kEax);
    return;
  }
  EmitMovRegImm(kEcx, size / 4);
  const std::uint32_t loop = Size();
  EmitPushReg(kEax);
  EmitSubRMImm(kEcx, 1);
  // The subtraction has set the flags, so the loop ends when ecx reaches 0.
  PatchJump(EmitJcc(Condition::kNotEqual), loop);
}

// The parameters stay where the caller has put them. They are named together, the last one first.
void IA32CodeGenerator::PlaceParameters() {
  std::int32_t end = mNext;
  while (end < mProgram->Count() && (*mProgram)[end].opcode == IROpcode::GetP) end++;
  // The caller's ebp and the return address take the first 8 bytes. If the first parameter is a
  // Double and the second an Integer, they lie at 8 and 16.
  std::int32_t place = 8;
  for (std::int32_t i = end - 1; i >= mCurrent; i--) {
    const IROperand& parameter = (*mProgram)[i].c;
    if (!Check(!parameter.IsConstant(), "CGIA32")) continue;
    VariableUse& use = (*mUses)[*parameter.GetSymbol()];
    use.place = place;
    // A parameter whose home is a register must be there before the body reads it.
    if (use.keeper != kNoRegister) Move(use.keeper, Place::At(kEbp, place));
    place += SizeOfType(parameter.GetType());
  }
  mNext = end;
}

// What spans pages could reach beyond the reserve before the next function notices.
std::uint32_t IA32CodeGenerator::EmitStackTest(std::int32_t neededStack) {
  const Place limit = Place::Absolute(RelocationKind::kData, kStackLimitName, Callee::kLibrary);
  // A large frame is tested by the lowest address it will reach, a small one by esp alone. Exactly
  // 4096 bytes still count as small.
  if (neededStack > kLargeFrame) {
    EmitLeaRegRM(kEax, Place::At(kEsp, -neededStack));
    EmitCmpRegRM(kEax, limit);
  } else {
    EmitCmpRegRM(kEsp, limit);
  }
  return EmitJcc(Condition::kBelow);
}

// The library decides whether the body begins after all; otherwise the function returns 0.
void IA32CodeGenerator::EmitStackDetour(std::uint32_t jump, std::uint32_t body,
                                        std::int32_t neededStack) {
  PatchJumpToHere(jump);
  EmitPushImm(neededStack > kLargeFrame ? neededStack : 0);
  EmitCallRel({RelocationKind::kCall, Callee::kLibrary, kStackLimitReachedName});
  EmitAddRMImm(kEsp, 4);
  EmitCmpRMImm(kEax, 0);
  // Any result but 0 resumes at the clearing of the frame, as if the test had passed.
  PatchJump(EmitJcc(Condition::kNotEqual), body);
  // eax is 0 already, but the caller expects a floating result in ST(0) and will pop it from
  // there.
  if (mFunction.result && IsFloatingKind(mFunction.result->GetType().kind)) EmitFldz();
  EmitPopReg(kEbp);
  EmitRet();
}

// An exception during the clean-up may have diverted the return to a clause of the caller, where
// nobody takes the result: then its reference is given back. Then the return leads to a landing
// pad.
void IA32CodeGenerator::EmitResult() {
  if (!mFunction.result) return;
  const IROperand& result = *mFunction.result;
  const TypeKind kind = result.GetType().kind;
  if (IsFloatingKind(kind)) {
    if (kind == TypeKind::kSingle && !result.IsConstant()) {
      // A Single variable has four bytes at home, while constants of both types are read as
      // Doubles. The value comes from memory because x87 loads can't read xmm registers.
      EmitFldSingle(Home(*result.GetSymbol()));
    } else {
      EmitFldDouble(result.IsConstant() ? Read(result) : Home(*result.GetSymbol()));
    }
    return;
  }
  LoadCopyInto(kEax, result);
  if ((kind != TypeKind::kString && kind != TypeKind::kObject) || result.IsConstant()) return;
  EmitMovRegRM(kEcx, Place::At(kEbp, 4));
  // EmitLandingPad starts its code with this byte, so the byte at the return address tells a pad
  // from a normal return.
  EmitCmpRM8Imm8(Place::At(kEcx), kLandingPadStart);
  const std::uint32_t isTaken = EmitJcc(Condition::kNotEqual);
  EmitPushReg(kEax);
  EmitCallRel({RelocationKind::kCall, Callee::kLibrary,
               kind == TypeKind::kString ? "RuntimeUnlockString" : "RuntimeUnlockObject"});
  EmitAddRMImm(kEsp, 4);
  EmitXorRegRM(kEax, kEax);
  PatchJumpToHere(isTaken);
}

void IA32CodeGenerator::Translate(const IRInstruction& instruction) {
  const auto& [opcode, a, b, c, line] = instruction;
  switch (opcode) {
    case IROpcode::NoOp:
      return EmitNop();
    case IROpcode::Debug:
    case IROpcode::Symbl:
      return;
    case IROpcode::Store:
      // TranslateReturn is asked first, as it may also take the Jump that follows. Only what
      // neither shortcut handles goes through a register.
      if (TranslateReturn(instruction) || StoreConstant(a, c)) return;
      return Store(Load(a), c);
    case IROpcode::Ref:
      return TranslateRef(a, c);
    case IROpcode::PeekI:
    case IROpcode::PeekB:
    case IROpcode::PeekF:
    case IROpcode::PeekD:
    case IROpcode::PeekS:
    case IROpcode::PeekO:
      return TranslatePeek(instruction);
    case IROpcode::PokeI:
    case IROpcode::PokeB:
    case IROpcode::PokeF:
    case IROpcode::PokeD:
    case IROpcode::PokeS:
    case IROpcode::PokeO:
      return TranslatePoke(instruction);
    case IROpcode::AddI:
    case IROpcode::SubI:
    case IROpcode::MulI:
      return TranslateIntegerArithmetic(instruction);
    case IROpcode::AddD:
    case IROpcode::SubD:
    case IROpcode::MulD:
    case IROpcode::DivD:
      return TranslateDoubleArithmetic(instruction);
    case IROpcode::DivI:
    case IROpcode::Mod:
      return TranslateDivision(instruction);
    case IROpcode::NegI:
    case IROpcode::NegD:
      return TranslateNegation(instruction);
    case IROpcode::EQi:
    case IROpcode::NEi:
    case IROpcode::LTi:
    case IROpcode::LEi:
      return TranslateIntegerComparison(instruction);
    case IROpcode::EQd:
    case IROpcode::NEd:
    case IROpcode::LTd:
    case IROpcode::LEd:
      return TranslateDoubleComparison(instruction);
    case IROpcode::ItoD:
    case IROpcode::DtoI:
      return TranslateConversion(instruction);
    case IROpcode::Label:
      return TranslateLabel(instruction);
    case IROpcode::Jump:
      return TranslateJump(c);
    case IROpcode::IfEQi:
    case IROpcode::IfNEi:
    case IROpcode::IfLTi:
    case IROpcode::IfLEi:
      return TranslateIntegerBranch(instruction, c, true);
    case IROpcode::IfEQd:
    case IROpcode::IfNEd:
    case IROpcode::IfLTd:
    case IROpcode::IfLEd:
      return TranslateDoubleBranch(instruction, c, true);
    case IROpcode::PutP:
      // Only noted here; TranslateCall pushes the arguments in reverse, so that the first one ends
      // up lowest.
      return mFunction.arguments.push_back(&a);
    case IROpcode::GetP:
      return PlaceParameters();
    case IROpcode::Intrn:
    case IROpcode::Call:
    case IROpcode::CallInd:
      return TranslateCall(instruction);
    case IROpcode::FuncAddr: {
      const Register address = Allocate(kGeneral);
      EmitMovRegAddress(address, {RelocationKind::kAddress, GetCallee(a), a.GetValue().GetText()});
      return Store(address, c);
    }
    case IROpcode::SetMe:
      // Fields are named relative to self, so what registers know of them must be forgotten before
      // it changes.
      ForgetShared();
      mFunction.self = &a;
      if (b.IsConstant()) mFunction.selfOffset = b.GetValue().GetInteger();
      return;
    case IROpcode::Rval:
      // The value is loaded at the end of the function, by EmitResult.
      mFunction.result = &a;
      return;
    case IROpcode::Catch:
      return TranslateCatch(a, c);
    case IROpcode::Retrn:
    case IROpcode::Stop:
      return EndFunction();
  }
  Check(false, "CGIA32");
}

void IA32CodeGenerator::TranslateLabel(const IRInstruction& instruction) {
  const IROperand& label = instruction.a;
  // A text names a new function, a number a place inside the current one.
  if (label.GetType().Is(TypeKind::kString)) {
    BeginFunction(label.GetValue().GetText(), mFunction.number + 1);
    mFunction.isGenerated = WordOf(instruction.b) != 0;
  } else {
    // Control may come from anywhere.
    ForgetAll();
    mFunction.labels.emplace(label.GetValue().GetInteger(), Size());
  }
}

void IA32CodeGenerator::EmitJumpTo(const IROperand& label) {
  // The target stays open until PatchJumps, even if the label is already known.
  mFunction.jumps.push_back({EmitJmp(), label.GetValue().GetInteger()});
}

void IA32CodeGenerator::EmitJumpTo(const IROperand& label, Condition condition) {
  mFunction.jumps.push_back({EmitJcc(condition), label.GetValue().GetInteger()});
}
