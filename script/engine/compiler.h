// From source text to machine code.
#pragma once

#include <memory>

#include "script/code/code_unit.h"
#include "script/ir/source_context.h"

// The module has the built-in declarations and gets those of the program. The text ends with a line
// end and a NUL. Null if there are errors, which are added to the list, or if the program is too
// large for the target.
std::unique_ptr<CodeUnit> Compile(const char* text, Target target,
                                  const SmartRef<ModuleInfo>& module,
                                  SimpleVector<CompileError>& errors);
