// What lies between generated code and the library, in every program.
//
// A call of a library routine goes to a stub, which jumps with the routine's address to
// kEnterLibraryName, for a function of the host to kEnterHostName. There a standard frame is made
// and noted, so that a raised exception finds the way up through generated frames only; the
// arguments are copied to where the stack is aligned; and the routine is called. Plain routines do
// without: kEnterPlainName only notes where they are called, for the one exception that they can
// raise, and jumps to them. Bare routines, which raise none, are called without a stub. C++ enters
// generated code through kGateName; see script/runtime/program_gate.h.
#pragma once

#include "script/code/code_unit.h"

inline constexpr const char* kEnterLibraryName = "%__EnterLibrary";
inline constexpr const char* kEnterPlainName = "%__EnterPlain";
inline constexpr const char* kEnterHostName = "%__EnterHost";

void AddIA32Glue(CodeUnit& unit);
