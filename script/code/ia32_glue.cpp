#include "script/code/ia32_glue.h"

#include "script/code/ia32_assembler.h"
#include "script/runtime/program_support.h"

namespace {

Place LibraryWord(const char* name) {
  return Place::Absolute(RelocationKind::kData, name, Callee::kLibrary);
}

void SetModes(Assembler& code, const char* modes) {
  code.EmitFldcw(LibraryWord(modes));
  code.EmitLdmxcsr(LibraryWord(modes).Plus(4));
}

// On entry eax has the routine's address.
RelocatableCode EnterCpp(const char* name, bool isHost) {
  Assembler code(name);
  code.EmitPushReg(kEbp);
  code.EmitMovRegRM(kEbp, kEsp);
  code.EmitMovRMReg(LibraryWord(kNotedFrameName), kEbp);

  // The arguments' size stands in the instruction behind the call that removes them, 81 C4.
  code.EmitMovRegRM(kEdx, Place::At(kEbp, 4));
  code.EmitAndRMImm(kEsp, -16);
  code.EmitCmpRM16Imm16(Place::At(kEdx), 0xC481);
  const std::uint32_t withoutArguments = code.EmitJcc(Condition::kNotEqual);
  code.EmitMovRegRM(kEcx, Place::At(kEdx, 2));
  code.EmitSubRegRM(kEsp, kEcx);
  code.EmitAndRMImm(kEsp, -16);

  const std::uint32_t loop = code.Size();
  code.EmitMovRegRM(kEdx, Place::Indexed(kEbp, kEcx).Plus(4));
  code.EmitMovRMReg(Place::Indexed(kEsp, kEcx).Plus(-4), kEdx);
  code.EmitSubRMImm(kEcx, 4);
  code.PatchJump(code.EmitJcc(Condition::kNotEqual), loop);
  code.PatchJumpToHere(withoutArguments);

  if (isHost) SetModes(code, kHostModesName);
  code.EmitCallRM(kEax);
  if (isHost) SetModes(code, kProgramModesName);
  code.EmitLeave();
  code.EmitRet();
  return std::move(code.Code());
}

// As EnterCpp, but the routine finds the stack as its caller left it.
RelocatableCode EnterPlain() {
  Assembler code(kEnterPlainName);
  code.EmitMovRMImm(LibraryWord(kNotedFrameName), 0);
  code.EmitMovRMReg(LibraryWord(kPlainCallName), kEsp);
  code.EmitMovRMReg(LibraryWord(kPlainCallName).Plus(4), kEbp);
  code.EmitJmpRM(kEax);
  return std::move(code.Code());
}

// An ordinary C function (function, argument). What it calls finds the noted frame in ebp, as if
// the library's caller had called it; 0 when a run begins.
RelocatableCode Gate() {
  Assembler code(kGateName);
  for (const Register saved : {kEbp, kEbx, kEsi, kEdi}) code.EmitPushReg(saved);
  code.EmitPushRM(LibraryWord(kNotedFrameName));
  code.EmitMovRegRM(kEax, Place::At(kEsp, 24));
  code.EmitSubRMImm(kEsp, 4);  // aligned, for the functions of built-in classes
  code.EmitPushRM(Place::At(kEsp, 32));
  code.EmitMovRegRM(kEbp, LibraryWord(kNotedFrameName));
  code.EmitCallRM(kEax);
  code.EmitAddRMImm(kEsp, 8);
  code.EmitPopRM(LibraryWord(kNotedFrameName));
  for (const Register saved : {kEdi, kEsi, kEbx, kEbp}) code.EmitPopReg(saved);
  code.EmitRet();
  return std::move(code.Code());
}

}  // namespace

void AddIA32Glue(CodeUnit& unit) {
  unit.functions.Append(EnterCpp(kEnterLibraryName, false));
  unit.functions.Append(EnterCpp(kEnterHostName, true));
  unit.functions.Append(EnterPlain());
  unit.functions.Append(Gate());
}
