// What programs do with each letter of a text, without calls and new texts:
//
//   For i = 1 To Len(text)
//     If Mid(text, i, 1) = "x" Then
//
// The routines are called for the rest: they decide wherever the code here doesn't know.
#include "platform/locale_profile.h"
#include "script/code/ia32_code_generator.h"
#include "script/runtime/program_support.h"

namespace {

Place LengthOf(Register text) {
  return Place::At(text, offsetof(StringRecord, length));
}

Place BufferOf(Register text) {
  return Place::At(text, offsetof(StringRecord, buffer));
}

// The byte at this index of a table of the library.
Place InTable(const char* table, Register index) {
  Place place = Place::Absolute(RelocationKind::kData, table, Callee::kLibrary);
  place.index = index;
  return place;
}

}  // namespace

bool IA32CodeGenerator::TranslateTextFunction(const IRInstruction& call) {
  // Where characters can take two bytes, positions must be counted.
  const bool isDoubleByte = platform::GetLocaleProfile().codePage->isDoubleByte;
  if (GetCallee(call.a) != Callee::kLibrary || isDoubleByte || call.c.IsEmpty()) return false;
  const std::vector<const IROperand*>& arguments = mFunction.arguments;
  const std::string_view name = call.a.GetValue().GetText().View();
  if (name == "StringDBCSLen" && !arguments[0]->IsConstant()) {
    TranslateTextLength(*arguments[0], call.c);
  } else if (name == "StringDBCSMid3" && !arguments[0]->IsConstant() &&
             *arguments[2] == OperandOne) {
    TranslateLetter(*arguments[0], *arguments[1], call.c);
  } else {
    return false;
  }
  mFunction.arguments.clear();
  return true;
}

void IA32CodeGenerator::TranslateTextLength(const IROperand& text, const IROperand& result) {
  const Register record = Load(text);
  const Register length = Allocate(kGeneral);
  EmitXorRegRM(length, length);
  EmitCmpRMImm(record, 0);
  const std::uint32_t isEmpty = EmitJcc(Condition::kEqual);
  EmitMovRegRM(length, LengthOf(record));
  PatchJumpToHere(isEmpty);
  Store(length, result);
}

// Gives one of the SharedLetters. The buffer begins with a byte for the length, so that the letter
// stands at its position, which counts from 1.
void IA32CodeGenerator::TranslateLetter(const IROperand& text, const IROperand& position,
                                        const IROperand& result) {
  VacateDoubles();
  const Register record = Load(text);
  const Register index = Load(position);
  const Register letter = Allocate(kGeneral);
  TextDetour detour{{}, "StringDBCSMid3", {record, index}, true, letter};
  EmitCmpRMImm(record, 0);
  detour.jumps.push_back(EmitJcc(Condition::kEqual));
  EmitLeaRegRM(letter, Place::At(index, -1));
  EmitCmpRegRM(letter, LengthOf(record));
  detour.jumps.push_back(EmitJcc(Condition::kNotBelow));
  EmitCmpRMImm(Place::At(record, offsetof(StringRecord, encoding)), 0);
  detour.jumps.push_back(EmitJcc(Condition::kNotEqual));
  EmitMovRegRM(letter, BufferOf(record));
  EmitMovzxRegRM8(letter, Place::Indexed(letter, index));
  EmitImulRegRMImm(letter, letter, sizeof(LetterTexts::Letter));
  EmitLeaRegRM(letter, InTable(kSharedLettersName, letter));
  EmitAddRMImm(Place::At(letter), 1);  // a reference
  EndTextDetour(std::move(detour));
  Store(letter, result);
}

// Whether texts are equal: the result is 0 if they are. It takes the routine only where texts of
// the same length begin with the same letter and go on.
bool IA32CodeGenerator::TranslateTextEquality(const IROperand& result) {
  const IROperand& a = *mFunction.arguments[0];
  const IROperand& b = *mFunction.arguments[1];
  if (a.IsConstant() || b.IsConstant() || !IsOnlyForNext(result)) return false;
  const IRInstruction& next = (*mProgram)[mNext];
  const bool isEquality = next.opcode == IROpcode::EQi || next.opcode == IROpcode::NEi;
  if (!isEquality || next.b != OperandZero) return false;

  VacateDoubles();
  const Register first = Load(a);
  const Register second = Load(b);
  const Register difference = Allocate(kWithLowByte);
  TextDetour detour{{}, "RuntimeStringCompare", {first, second}, false, difference};
  std::vector<std::uint32_t> isKnown;
  EmitXorRegRM(difference, difference);
  EmitCmpRegRM(first, second);
  isKnown.push_back(EmitJcc(Condition::kEqual));
  EmitMovRegImm(difference, 1);
  for (const Register text : {first, second}) {
    EmitCmpRMImm(text, 0);
    isKnown.push_back(EmitJcc(Condition::kEqual));
  }
  EmitMovRegRM(difference, LengthOf(first));
  EmitCmpRegRM(difference, LengthOf(second));
  isKnown.push_back(EmitJcc(Condition::kNotEqual));

  // The upper-case forms of the first letters.
  EmitMovRegRM(difference, BufferOf(first));
  EmitMovzxRegRM8(difference, Place::At(difference, 1));
  EmitMovzxRegRM8(difference, InTable(kUpperCaseName, difference));
  EmitPushReg(second);
  EmitMovRegRM(second, BufferOf(second));
  EmitMovzxRegRM8(second, Place::At(second, 1));
  EmitXorReg8RM8(difference, InTable(kUpperCaseName, second));
  EmitPopReg(second);
  isKnown.push_back(EmitJcc(Condition::kNotEqual));
  EmitCmpRMImm(LengthOf(first), 1);
  detour.jumps.push_back(EmitJcc(Condition::kNotEqual));
  for (const std::uint32_t jump : isKnown) PatchJumpToHere(jump);
  EndTextDetour(std::move(detour));
  Store(difference, result);
  return true;
}

void IA32CodeGenerator::EndTextDetour(TextDetour detour) {
  detour.resumption = Size();
  mFunction.textDetours.push_back(std::move(detour));
}

// With the texts that scripts can make these routines want no memory, the only thing that could
// raise an exception. So their calls belong to no clause.
void IA32CodeGenerator::EmitTextDetours() {
  for (const TextDetour& detour : mFunction.textDetours) {
    for (const std::uint32_t jump : detour.jumps) PatchJumpToHere(jump);
    EmitPushAll();
    if (detour.isForOneLetter) EmitPushImm(1);
    EmitPushReg(detour.arguments[1]);
    EmitPushReg(detour.arguments[0]);
    EmitCallRel({RelocationKind::kCall, Callee::kLibrary, detour.routine});
    EmitAddRMImm(kEsp, detour.isForOneLetter ? 12 : 8);
    EmitMovRMReg(Place::At(kEsp, 4 * (kEdi - detour.result)), kEax);
    EmitPopAll();
    PatchJump(EmitJmp(), detour.resumption);
  }
}
