// One function for each construct of the language. The grammar's actions call them with the values
// of a construct's parts, each with its own code, in the order in which they stand in the source;
// an empty handle stands for a part that isn't there. The result is new code that holds that of the
// parts, and its value, if the construct has one.
//
// Whoever finds an error reports it and goes on. The result is then never run, but it is always
// there.
#pragma once

#include "script/ir/source_context.h"

// Declarations.
SemRef TranslateDimStatement(const SemRef& names, const SemRef& type);  // names with their bounds
SemRef DeclareConstant(const SemRef& name, const SemRef& value);        // gives the name
SemRef DeclareArrayVariable(const SemRef& name, const SemRef& type);    // gives the name
SemRef TypeKeywordValue(std::int32_t token);       // a value that carries the type of the keyword
SemRef ResolveClassType(const SemRef& className);  // the name, typed as an object of that class

// Expressions.
enum class BinaryOperator : std::uint8_t {
  kAdd,
  kSubtract,
  kMultiply,
  kDivide,
  kIntegerDivide,
  kModulo,
  kEqual,
  kNotEqual,
  kLess,
  kLessOrEqual,
  kGreater,
  kGreaterOrEqual,
};
SemRef TranslateBinaryOperator(SemRef left, BinaryOperator operation, SemRef right);
SemRef TranslateAnd(SemRef left, SemRef right);
SemRef TranslateOr(SemRef left, SemRef right);
SemRef TranslateNot(SemRef value);
SemRef TranslateNegate(SemRef value);
SemRef TranslateStringLiteral(const SemRef& literal);
// A variable, constant, call or cast; `valueUsed` is false for a call that stands as a statement.
SemRef TranslateIdentifier(const SemRef& name, const SemRef& arguments, bool valueUsed);
SemRef TranslateMemberCall(SemRef object, const SemRef& member, const SemRef& arguments,
                           bool valueUsed);
SemRef TranslateArrayElement(const SemRef& array, const SemRef& indexes);
SemRef TranslateNew(const SemRef& classType, const SemRef& arguments);
SemRef TranslateIsA(const SemRef& object, const SemRef& className);  // no class: any object
SemRef TranslateClassReference(const SemRef& className);
SemRef TranslateSelf();
SemRef TranslateMe();
SemRef TranslateSuper();

// Assignments.
SemRef TranslateAssignment(const SemRef& name, const SemRef& indexes, const SemRef& value);
SemRef TranslateMemberAssignment(const SemRef& object, const SemRef& member, const SemRef& indexes,
                                 const SemRef& value);
SemRef TranslateRedim(const SemRef& name, const SemRef& bounds);

// Statements. They take the code of their parts over.
SemRef TranslateDebugPrint(const SemRef& value);
SemRef TranslateIf(const SemRef& condition, SemRef thenStatements, SemRef elseIfClauses,
                   SemRef elseStatements);
SemRef TranslateElseIf(const SemRef& condition, SemRef statements);
SemRef TranslateDoLoop(const SemRef& topCondition, SemRef statements,
                       const SemRef& bottomCondition);
SemRef TranslateWhile(const SemRef& condition, SemRef statements);
SemRef TranslateFor(const SemRef& counter, const SemRef& start, bool isDownward, SemRef end,
                    SemRef step, SemRef statements);
SemRef TranslateForEach(const SemRef& variable, const SemRef& array, SemRef statements);
// The header puts its selector on the context's stack, the clauses use it, the end takes it off.
SemRef TranslateSelectCase(const SemRef& selector);
SemRef TranslateCaseClause(SemRef value, SemRef statements);
SemRef TranslateEndSelect(SemRef header, SemRef clauses, SemRef elseStatements);
SemRef TranslateExit();
SemRef TranslateGoTo(const SemRef& label);
SemRef TranslateLabel(const SemRef& label);
SemRef TranslateReturn(const SemRef& value);
SemRef TranslateRaise(const SemRef& exception);
// Every statement, when it is complete.
SemRef EndStatement(SemRef statement);

// Procedures. The grammar opens a function scope behind the name, then calls these in order, and
// closes the scope after the end.
void DeclareSelfParameter();
SemRef DeclareParameter(const SemRef& name, const SemRef& type, const SemRef& defaultValue);
void MarkByRefParameter(const SemRef& parameter);
SemRef TranslateHandlesClause(const SemRef& member, const SemRef& event);
void DeclareCatchVariable(const SemRef& name,
                          const SemRef& type);  // before the clause's statements
SemRef TranslateCatch(SemRef statements, const SemRef& name, const SemRef& type);
SemRef TranslateFunctionEnd(const SemRef& name, const SemRef& scopeNumber, const SemRef& parameters,
                            const SemRef& handlesClause, const SemRef& localDeclarations,
                            SemRef statements, SemRef catchClauses);

// Classes, interfaces and modules.
void TranslateClassHeader(const SemRef& className);
SemRef TranslateEndClass(const SemRef& className, const SemRef& members);
void CheckInherits(const SemRef& superclassName);
SemRef TranslateImplements(const SemRef& interfaceName);
SemRef TranslateEventMember(const SemRef& name, const SemRef& type);
SemRef TranslateEndInterface(const SemRef& interfaceName);
void TranslateModuleHeader(const SemRef& moduleName);
SemRef TranslateEndModule(const SemRef& members);

// The end of the source: puts the code of the whole program together in the context.
void FinishProgram(const SemRef& declarations, const SemRef& statements);
