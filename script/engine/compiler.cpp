/*
 * Goes through the text twice. MineDeclarations fills the module first, so that the parser, once
 * ResetLexer has gone back to the start, also knows what is declared further down.
 */
#include "script/engine/compiler.h"

#include "script/code/ia32_code_generator.h"
#include "script/code/powerpc_code_generator.h"
#include "script/source/lexer.h"
#include "script/source/miner.h"
#include "script/source/parser.h"

std::unique_ptr<CodeUnit> Compile(const char* text, Target target,
                                  const SmartRef<ModuleInfo>& module,
                                  SimpleVector<CompileError>& errors) {
  SrcContext context;
  BeginParse(context);
  context.programModule = module;
  MineDeclarations(text, *module);
  ResetLexer(text);
  const bool isParsed = yyparse() == 0;
  errors = context.errors;
  // The parser can recover from an error and still return 0, so the list counts, too.
  if (!isParsed || !errors.IsEmpty()) return nullptr;
  switch (target) {
    case Target::kPowerPC:
      return PPCCodeGenerator().Generate(context.programCode, context.scopes);
    case Target::kIA32:
      return IA32CodeGenerator().Generate(context.programCode, context.scopes);
  }
  return nullptr;
}
