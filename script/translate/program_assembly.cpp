// The parts of a program, put together in the order in which code generators read them: the main
// program, then every function.
#include "script/translate/emitters.h"
#include "script/translate/translators.h"

namespace {

void MoveDeclarations(const SemRef& declarations, bool areFunctions, SemCode& program) {
  for (const SemRef& declaration : Elements(declarations)) {
    SemCode* const code = declaration ? declaration->AsCode() : nullptr;
    if (code && IsFunctionBlock(code->GetInstructions()) == areFunctions) {
      program.Append(declaration);
    }
  }
}

}  // namespace

// The code of global and module variables; the main statements; END: the release of these
// variables; Stop; the functions.
void FinishProgram(const SemRef& declarations, const SemRef& statements) {
  SemCode program;
  MoveDeclarations(declarations, false, program);
  program.Append(statements);

  // Exit statements outside all loops lead here, and so does a failure of the run-time library: the
  // program ends, but its variables are released.
  const IROperand end = NewLabel();
  program.Emit(IROpcode::Label, end);
  PatchExitJumps(program.GetInstructions(), end);
  FinishJumps(program.GetInstructions());
  program.Emit(IROpcode::Catch);
  auto texts = MakeRef<SemCode>();
  for (const SmartRef<Scope>& scope : CurrentContext->scopes) {
    if (scope->GetKind() != ScopeKind::kGlobal) continue;
    program.Append(FinalizeObjects(*scope));
    texts->Append(FinalizeTexts(*scope));
  }
  program.Append(std::move(texts));
  program.Emit(IROpcode::Stop);

  MoveDeclarations(declarations, true, program);
  CurrentContext->programCode = std::move(program.GetInstructions());
}
