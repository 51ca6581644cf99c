// Exceptions of compiled programs. Raising one returns: the functions on the way to the clause that
// takes it end by ordinary returns. So a routine that raises gives back its own resources, and a
// result of 0, right after.
#pragma once

#include "script/runtime/run_context.h"

// Tells the host, unless the program has been discarded.
void ReportRuntimeError(std::uint8_t code);

// For the library's own failures.
void RaiseNewException(BuiltInClass exceptionClass);
// The only one that plain routines can raise, too; see ia32_glue.h.
void RaiseOutOfMemory();

// For the script's Raise statement, and for clauses that pass an exception on. Nil raises a
// NilObjectException instead.
void RaiseException(RuntimeObject* exception);
void ReraiseException(RuntimeObject* exception);

// The table of a built-in class in this run, made when it is first asked for. Null after an error
// if there is no memory.
RuntimeClass* GetBuiltInClass(BuiltInClass builtInClass);

// At the beginning and the end of a run.
void SetSpareException();
void ReleaseSpareException();
