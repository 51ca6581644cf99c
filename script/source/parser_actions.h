// What the grammar's actions do besides calling translators: scopes that open in the middle of a
// construct, names that may stand only once, and constants.
#pragma once

#include "script/translate/translators.h"

// Before a parse, and as its last action.
void BeginProgram();
SemRef EndProgram(const SemRef& declarations, const SemRef& statements);

// Procedures: behind the name, behind the header's line, and at the end. A Sub has no type.
SemRef BeginProcedure();
SemRef BeginBody(const SemRef& name, const SemRef& parameters, const SemRef& type,
                 const SemRef& handlesClause);
SemRef EndProcedure(const SemRef& name, const SemRef& scopeNumber, const SemRef& parameters,
                    const SemRef& handlesClause, const SemRef& localDeclarations, SemRef statements,
                    SemRef catchClauses);
SemRef SetByRefType(SemRef parameter, const SemRef& type);
SemRef BeginCatch(const SemRef& name, const SemRef& type);

// Declarations.
SemRef AddConstant(const SemRef& name, const SemRef& value);  // an empty value
SemRef BeginClass(const SemRef& name);
SemRef BeginInterface(const SemRef& name);
SemRef BeginModule(const SemRef& name);
SemRef Inherits(const SemRef& superclassName);
SemRef DeclareEventMember(const SemRef& name, const SemRef& type);

// Headers without a body, whose parameters have a scope of their own.
SemRef BeginHeader();
SemRef EndHeader();

// Constants.
SemRef IntegerConstant(std::int32_t value);
SemRef NegateConstant(const SemRef& number);
SemRef NilConstant();

// `()` is a value without a type: an empty list. It fits nowhere, but a call that stands as a
// statement may have it instead of arguments:  Beep ()
SemRef ParenthesizedValue(SemRef arguments);
SemRef OneArgument(SemRef value);  // keeps an empty list apart from no arguments
SemRef StatementArguments(SemRef arguments);
