#pragma once

#include <memory>

#include "script/code/code_unit.h"
#include "script/ir/scope.h"

// Turns the intermediate code of a program into code for one kind of machine. One generator
// translates one program.
class CodeGenerator {
 public:
  virtual ~CodeGenerator() = default;

  // `scopes` are those of the source context, by number.
  virtual std::unique_ptr<CodeUnit> Generate(const IRCode& program,
                                             const SimpleVector<SmartRef<Scope>>& scopes) = 0;
};
