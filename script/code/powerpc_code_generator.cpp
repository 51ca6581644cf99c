/*
 * Turns the intermediate code into one RelocatableCode per function, in a single pass.
 * BeginFunction resets mFunction, Translate appends the body to mCode and notes there what can't
 * be known yet, and EndFunction fills in those places and puts the frame around the body. Thus a
 * function must reach Retrn or Stop before the next one begins, or its code is lost. Values too
 * large for their fields don't stop the pass; Generate checks for them at the end.
 */
#include "script/code/powerpc_code_generator.h"

#include <set>
#include <tuple>

#include "script/runtime/program_support.h"

namespace {

// Variables up to this size are cleared without a loop.
constexpr std::int32_t kSmallFrame = 64;
// Instructions reach so many bytes from r2 on.
constexpr std::uint32_t kMostData = 0x8000;

bool IsDestructor(const ScriptString& function) {
  return function.View().find('~') != std::string_view::npos;
}

// What the linker will put into the data block: the variables, the descriptor of the main program,
// and a slot for each text, function and routine that the code names.
std::uint32_t SizeOfData(const CodeUnit& unit) {
  // The descriptor of the main program takes these 8 bytes, as that of any other function does
  // below. Texts and routines need only an address, 4 bytes.
  std::uint32_t size = 8;
  for (const auto& [name, variableSize] : unit.dataSizes) size += variableSize;
  std::set<std::tuple<bool, Callee, std::string_view>> slots;
  for (const RelocatableCode& function : unit.functions) {
    for (const auto& [kind, callee, name, hostAddress, offset] : function.GetRelocations()) {
      const bool isText = kind == RelocationKind::kConstant;
      const bool isRoutine = callee == Callee::kLibrary;
      // Variables are already counted through dataSizes, and a direct call within the program
      // needs no slot. A call of a library routine does, since its stub goes through one.
      if (!isText && !isRoutine && kind != RelocationKind::kAddress) continue;
      // The set makes a name count once, however many functions use it.
      if (slots.emplace(isText, callee, name.View()).second) size += isText || isRoutine ? 4 : 8;
    }
  }
  return size;
}

}  // namespace

std::unique_ptr<CodeUnit> PPCCodeGenerator::Generate(const IRCode& program,
                                                     const SimpleVector<SmartRef<Scope>>& scopes) {
  mUnit = std::make_unique<CodeUnit>(Target::kPowerPC);
  mProgram = &program;
  mScopes = &scopes;
  mCurrent = 0;
  BeginFunction(kMainFunctionName);
  for (; mCurrent < program.Count(); mCurrent++) Translate(program[mCurrent]);
  // mIsInReach isn't part of mCode, so it outlives the change of functions: one bad field anywhere
  // discards the whole unit.
  if (!IsInReach() || SizeOfData(*mUnit) > kMostData) return nullptr;
  return std::move(mUnit);
}

void PPCCodeGenerator::BeginFunction(const ScriptString& name) {
  mCode = RelocatableCode(ByteOrder::kBigEndian, name);
  mFunction = {};
  // Calls come before the Catch that covers them, so the clauses are counted in advance.
  // EmitCallSiteMarker writes markers only while some are still ahead.
  for (std::int32_t i = mCurrent; i < mProgram->Count(); i++) {
    const IROpcode opcode = (*mProgram)[i].opcode;
    if (opcode == IROpcode::Retrn || opcode == IROpcode::Stop) break;
    if (opcode == IROpcode::Catch) mFunction.catchesAhead++;
  }
}

// The frame goes around the body once it is known what the body needs.
void PPCCodeGenerator::EndFunction() {
  // Branches count from themselves, so they can be patched before the body moves behind the entry
  // code.
  for (const auto& [branch, label] : mFunction.jumps) {
    const auto place = mFunction.labels.find(label);
    if (Check(place != mFunction.labels.end(), "CGPPC")) PatchBranch(branch, place->second);
  }
  // These were written as if arguments and result took no room. With 8 bytes of arguments and a
  // result of 4, a variable at offset 0 moves from 24 to 36.
  for (const std::uint32_t access : mFunction.frameAccesses) {
    MoveDisplacement(access, mFunction.argumentsSize + mFunction.resultSize);
  }
  const RelocatableCode body =
      std::exchange(mCode, RelocatableCode(ByteOrder::kBigEndian, mCode.GetName()));
  EmitFrame(body);
  mUnit->functions.Append(std::move(mCode));
}

void PPCCodeGenerator::EmitFrame(const RelocatableCode& body) {
  const int general = mFunction.general.lowestUsed;
  const int floating = mFunction.floating.lowestUsed;
  // Seen from the caller's r1, so the same places serve before the frame is made and after it is
  // gone. If r30 is the lowest used, r30 is at -8 and r31 at -4; f31 would then be at -16.
  const auto generalPlace = [](int which) { return -4 * (kRegisterCount - which); };
  const auto floatingPlace = [&](int which) {
    return generalPlace(general) - 8 * (kRegisterCount - which);
  };
  const std::int32_t result = kLinkageArea + mFunction.argumentsSize;
  const std::int32_t variables = result + mFunction.resultSize;
  const std::int32_t variablesSize = mFunction.scope ? mFunction.scope->GetSize() : 0;
  // Rounded up to a multiple of 16: variables from 36 on, 12 bytes of them and two saved general
  // registers make 56, thus 64.
  const std::int32_t size = (variables + variablesSize - floatingPlace(floating) + 15) & -16;
  // The loop that clears larger frames compares, and so changes the condition register as well.
  const bool savesConditions = mFunction.usesConditionRegister || variablesSize > kSmallFrame;

  // Must come before anything is saved, as it may return at once.
  if (IsDestructor(mCode.GetName())) EmitDiscardTest();
  for (int i = general; i < kRegisterCount; i++) EmitStw(i, kStackPointer, generalPlace(i));
  for (int i = floating; i < kRegisterCount; i++) EmitStfd(i, kStackPointer, floatingPlace(i));
  if (mFunction.makesCalls) {
    EmitMflr(0);
    EmitStw(0, kStackPointer, 8);
  }
  if (savesConditions) {
    EmitMfcr(0);
    EmitStw(0, kStackPointer, 4);
  }
  EmitStwu(kStackPointer, kStackPointer, -size);
  // Clearing comes first, or it would wipe out the parameters. It writes only r0, r11 and r12, so
  // the arguments are still in their registers.
  ClearVariables(variables, variablesSize);
  CopyParameters(variables, size);

  mCode.Append(body);

  // The result is in the frame, so it must be read before r1 moves back.
  if (mFunction.resultSize == 8) EmitLfd(1, kStackPointer, result);
  if (mFunction.resultSize == 4) EmitLwz(3, kStackPointer, result);
  EmitAddi(kStackPointer, kStackPointer, size);
  if (savesConditions) {
    EmitLwz(0, kStackPointer, 4);
    EmitMtcr(0);
  }
  if (mFunction.makesCalls) {
    EmitLwz(0, kStackPointer, 8);
    EmitMtlr(0);
  }
  for (int i = general; i < kRegisterCount; i++) EmitLwz(i, kStackPointer, generalPlace(i));
  for (int i = floating; i < kRegisterCount; i++) EmitLfd(i, kStackPointer, floatingPlace(i));
  EmitBlr();
}

// At the end of a run the objects that are left are emptied by their __Exit functions. Destructors,
// the only functions of the script that these call, return at once then.
void PPCCodeGenerator::EmitDiscardTest() {
  // The linker makes an "lwz" of this "addi", which leaves the variable's address in r12; the next
  // instruction reads its value.
  mCode.AddRelocation({RelocationKind::kAddress, Callee::kLibrary, kIsDiscardedName});
  EmitAddi(12, kDataPointer, 0);
  EmitLwz(0, 12, 0);
  EmitCmpwi(0, 0, 0);
  // If the value is 0, this skips the "blr" and the function goes on.
  EmitBc(kIfOne, kEqualBit, 8);
  EmitBlr();
}

void PPCCodeGenerator::ClearVariables(std::int32_t start, std::int32_t size) {
  if (size == 0) return;
  EmitLi(0, 0);
  if (size <= kSmallFrame) {
    for (std::int32_t i = 0; i < size; i += 4) EmitStw(0, kStackPointer, start + i);
    return;
  }
  constexpr int kPlace = 11;
  constexpr int kLast = 12;
  // One word early, because "stwu" adds 4 before it stores. The loop ends only when both registers
  // are equal, so the size must be a multiple of 4.
  EmitAddi(kPlace, kStackPointer, start - 4);
  EmitAddi(kLast, kStackPointer, start + size - 4);
  const std::uint32_t loop = Size();
  EmitStwu(0, kPlace, 4);
  EmitCmpw(0, kPlace, kLast);
  // Size() is still the offset of this branch, so the distance is -8, back over two instructions.
  EmitBc(kIfZero, kEqualBit, static_cast<std::int32_t>(loop - Size()));
}

void PPCCodeGenerator::CopyParameters(std::int32_t variables, std::int32_t frameSize) {
  ArgumentPlaces places;
  // The list has the last parameter first, but places must be handed out in the caller's order.
  for (auto place = mFunction.parameters.rbegin(); place != mFunction.parameters.rend(); place++) {
    const IROperand& parameter = **place;
    const TypeKind kind = parameter.GetType().kind;
    const auto [which, offset] = places.Next(parameter.GetType());
    if (which == kNoRegister) {
      // The argument is in the caller's frame, which starts `frameSize` above r1. It passes
      // through r0 or f0, which is also what `which` says to the store below.
      EmitLoad(kind, 0, {kStackPointer, frameSize + kLinkageArea + offset});
    }
    EmitStore(kind, which, {kStackPointer, variables + parameter.GetSymbol()->GetOffset()});
  }
}

void PPCCodeGenerator::Translate(const IRInstruction& instruction) {
  const auto& [opcode, a, b, c, line] = instruction;
  switch (opcode) {
    case IROpcode::NoOp:
      return EmitNop();
    case IROpcode::Debug:
      return;
    case IROpcode::Store:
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
    case IROpcode::AddD:
    case IROpcode::SubI:
    case IROpcode::SubD:
    case IROpcode::MulI:
    case IROpcode::MulD:
    case IROpcode::DivI:
    case IROpcode::DivD:
    case IROpcode::Mod:
    case IROpcode::NegI:
    case IROpcode::NegD:
      return TranslateArithmetic(instruction);
    case IROpcode::EQd:
    case IROpcode::EQi:
    case IROpcode::NEd:
    case IROpcode::NEi:
    case IROpcode::LTd:
    case IROpcode::LTi:
    case IROpcode::LEd:
    case IROpcode::LEi:
      return TranslateComparison(instruction);
    case IROpcode::ItoD:
      return TranslateIntegerToDouble(a, c);
    case IROpcode::DtoI:
      return TranslateDoubleToInteger(a, c);
    case IROpcode::Label:
      return TranslateLabel(a);
    case IROpcode::Jump:
      NoteJump(c);
      return EmitB(0);
    case IROpcode::IfEQd:
    case IROpcode::IfEQi:
    case IROpcode::IfNEd:
    case IROpcode::IfNEi:
    case IROpcode::IfLTd:
    case IROpcode::IfLTi:
    case IROpcode::IfLEd:
    case IROpcode::IfLEi:
      return TranslateBranch(instruction);
    case IROpcode::PutP:
      return PutArgument(a);
    case IROpcode::GetP:
      // Keeps a pointer into the program, which must therefore stay unchanged until EndFunction.
      if (Check(!c.IsConstant(), "CGPPC")) mFunction.parameters.push_back(&c);
      return;
    case IROpcode::Intrn:
    case IROpcode::Call:
    case IROpcode::CallInd:
      return TranslateCall(instruction);
    case IROpcode::FuncAddr: {
      const int address = Allocate(c);
      mCode.AddRelocation({RelocationKind::kAddress, GetCallee(a), a.GetValue().GetText()});
      EmitAddi(address, kDataPointer, 0);
      return Store(address, c);
    }
    case IROpcode::Symbl:
      mFunction.scope = mScopes->Get(a.GetValue().GetInteger()).Get();
      return;
    case IROpcode::SetMe:
      // The fields belong to another object from here on, so registers that stand for them no
      // longer hold.
      ForgetAll();
      mFunction.self = &a;
      if (b.IsConstant()) mFunction.selfOffset = b.GetValue().GetInteger();
      return;
    case IROpcode::Rval:
      return TranslateResult(a);
    case IROpcode::Catch:
      return TranslateCatch(a, c);
    case IROpcode::Retrn:
    case IROpcode::Stop:
      return EndFunction();
  }
  Check(false, "CGPPC");
}

void PPCCodeGenerator::TranslateLabel(const IROperand& label) {
  // A label with a text names a function; one with a number is a target for jumps.
  if (label.GetType().Is(TypeKind::kString)) return BeginFunction(label.GetValue().GetText());
  // Control may come from anywhere.
  ForgetAll();
  mFunction.labels.emplace(label.GetValue().GetInteger(), Size());
}

void PPCCodeGenerator::NoteJump(const IROperand& label) {
  // Size() is where the next instruction will go, so nothing may be written between this call and
  // the branch.
  mFunction.jumps.push_back({Size(), label.GetValue().GetInteger()});
}
