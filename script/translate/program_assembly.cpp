// The parts of a program, put together in the order in which code generators read them: the main
// program, then every function.
#include "translate/emitters.h"
#include "translate/translators.h"

namespace {

// The part is at its end here, so its instructions can be taken rather than copied.
void MoveToProgram(const SemRef& part, SemCode& program) {
  SemCode* const code = part ? part->AsCode() : nullptr;
  if (!code) return;
  IRCode instructions = std::move(code->GetInstructions());
  for (IRInstruction& instruction : instructions) {
    program.GetInstructions().Append(std::move(instruction));
  }
}

void MoveDeclarations(const SemRef& declarations, bool areFunctions, SemCode& program) {
  const auto isWanted = [&](const SemRef& declaration) {
    SemCode* const code = declaration ? declaration->AsCode() : nullptr;
    return code && IsFunctionBlock(code->GetInstructions()) == areFunctions;
  };
  std::int32_t count = program.GetInstructions().Count();
  for (const SemRef& declaration : Elements(declarations)) {
    if (isWanted(declaration)) count += declaration->AsCode()->GetInstructions().Count();
  }
  program.GetInstructions().Reserve(count);
  for (const SemRef& declaration : Elements(declarations)) {
    if (isWanted(declaration)) MoveToProgram(declaration, program);
  }
}

}  // namespace

// The code of global and module variables; the main statements; END: the release of these
// variables; Stop; the functions.
void FinishProgram(const SemRef& declarations, const SemRef& statements) {
  SemCode program;
  MoveDeclarations(declarations, false, program);
  MoveToProgram(statements, program);

  // Exit statements outside all loops lead here, and so does a failure of the run-time library: the
  // program ends, but its variables are released.
  const IROperand end = NewLabel();
  program.Emit(IROpcode::Label, end);
  PatchExitJumps(program.GetInstructions(), end);
  FinishJumps(program.GetInstructions());
  program.Emit(IROpcode::Catch);
  for (const SmartRef<Scope>& scope : CurrentContext->scopes) {
    if (scope->GetKind() == ScopeKind::kGlobal) program.Append(FinalizeScope(scope));
  }
  program.Emit(IROpcode::Stop);

  MoveDeclarations(declarations, true, program);
  CurrentContext->programCode = std::move(program.GetInstructions());
}
