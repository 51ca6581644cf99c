#pragma once

#include <memory>

#include "script/code/code_unit.h"
#include "script/code/linked_program.h"

// Puts a program together in memory. `runtime` has the addresses of all that the library offers;
// see also script/runtime/program_support.h. Null if a name that the program uses is found nowhere,
// if the program is too large for the target's instructions, or if there is no memory.
std::unique_ptr<LinkedProgram> Link(const CodeUnit& unit, const StringMap& runtime);
