// What translators build their code from. Each appends to `code`, and the code of the values that
// it is given first. The values that come back have no code of their own any more, only an operand.
//
// Texts and objects are counted. Who owns a reference:
// - A variable, field, element or temporary that is owned holds one reference, or 0. Whoever makes
//   a temporary says so; a borrowed one holds none.
// - What ConvertValue gives is a constant, a variable or an owned temporary, and so stays valid
//   whatever runs before it is used. A variable is read only then.
// - Routines and functions borrow their arguments and give a reference with their result. So
//   whoever has an owned temporary filled by a call releases it first, with EmitReleaseValue: the
//   code may run again. Routine 14, a cast, gives none.
// - Releasing an object may run a destructor, which may change any variable, field and element that
//   it can reach, and raise. So a place is emptied or filled before what it held is released, and
//   an address found before a release or a call is found again after it.
// - What is read from a place through its address is borrowed until code may run that can change
//   that place. KeepReference gives it a reference of its own.
// - An object goes as soon as nobody needs it, for its destructor is part of the program. So
//   whoever has used an owned temporary last releases it. What is left over goes at the end of the
//   statement, and where an exception prevents that, at the end of the procedure.
#pragma once

#include "script/ir/source_context.h"

// Values and places.

// The value as the type wants it. Error 2 or 20 if it can't be. Never an empty handle.
SemRef ConvertValue(SemRef value, const TypeDescriptor& target, SemCode& code);
// The same type, letter case aside. The class of an array's elements and of what a ByRef leads to
// count for nothing.
bool IsSameType(const TypeDescriptor& a, const TypeDescriptor& b);
// The kind in which two values are computed or compared; none if they don't go together.
TypeDescriptor CommonOperandType(const TypeDescriptor& a, const TypeDescriptor& b);
bool IsVariantType(const TypeDescriptor& type);
// Converts the value and puts it into a variable, or where a ByRef leads. What the place held is
// released last, and nothing is stored after that. A temporary that comes with the code that fills
// it hands over its reference, and is 0 afterwards.
void AssignValue(const SemRef& destination, SemRef source, SemCode& code);
// An owned temporary with a reference of its own to the text or object in the operand.
SemRef KeepReference(const IROperand& borrowed, SemCode& code);
// Releases what an owned temporary still holds, before it is filled again. Nothing for other kinds
// and for borrowed ones.
void EmitReleaseValue(const SemRef& value, SemCode& code);
// Releases the objects that the temporaries still hold that the code from `first` on has filled.
// They would live on until the procedure ends.
void ReleaseTemporaries(SemCode& code, std::int32_t first = 0);
// Releases all that the variables of the scope hold, but those that are borrowed. Where destructors
// can still reach the variables, texts come after all objects, or a destructor could leave one
// there that nobody releases.
SemRef FinalizeScope(const Scope& scope, const SemRef& excluded = {});
SemRef FinalizeObjects(const Scope& scope, const SemRef& excluded = {});  // and arrays
SemRef FinalizeTexts(const Scope& scope);

// Arrays. `array` is a variable, or an array that was read out of an object which the code holds.

// The element's address, typed ByRef; the object itself where the array names the class of its
// elements.
SemRef TranslateArrayElement(const SemRef& array, const SemRef& indexes, SemCode& code);
void AssignArrayElement(const SemRef& array, const SemRef& indexes, const SemRef& value,
                        SemCode& code);
void TranslateArrayDeclaration(const SemRef& name, const SimpleVector<SemRef>& bounds,
                               const SemRef& type, SemCode& code);
void EmitArrayDisposal(const SemRef& array, SemCode& code);
bool IsArrayMethodName(const ScriptString& name);
SemRef TranslateArrayMethod(const SemRef& array, const ScriptString& name, const SemRef& arguments,
                            SemCode& code);

// Calls. The first argument is the receiver, for methods and events.

// The function that the arguments fit best. Error 24 if several do; an empty handle if none does.
FunctionRef MatchSignature(const FunctionList& candidates, const SemRef& arguments);
// The result's temporary; an empty handle for a Sub.
SemRef EmitCall(const FunctionRef& function, const SemRef& arguments, SemCode& code);
// The same, never through the method table: what Super calls.
SemRef EmitStaticCall(const FunctionRef& function, const SemRef& arguments, SemCode& code);
SemRef TranslateCast(const ClassRef& target, const SemRef& arguments, SemCode& code);

// Objects and classes.

// The class's table, from its lookup function.
SemRef CallClassLookup(const ScriptString& className, SemCode& code);
// Whether the code being translated may use a member that this class declares.
bool IsMemberAccessible(const ClassRef& owner, Visibility visibility);
// The field's address, typed ByRef, after the object was found not to be nil.
SemRef TranslateFieldAccess(const SemRef& object, const SmartRef<VariableInfo>& field,
                            SemCode& code);
// Whether one function can stand in for the other: the same parameters by kind, and for arrays and
// ByRef ones by element kind, dimensions and class, too; a result of the same kind and, for
// objects, of the original's class or a subclass. The model knows the classes.
bool ParameterKindsMatch(const FunctionInfo& original, const FunctionInfo& replacement,
                         bool skipFirst, const ModuleInfo& model);
// Whether two methods for which that holds name the same classes for their object parameters, too.
// Overloads may differ in them alone.
bool NameSameClasses(const FunctionInfo& a, const FunctionInfo& b);

// Procedures.

// What is left to do for Exit and GoTo when all statements of a procedure are there: an Exit
// outside everything that takes one does nothing, a GoTo without its label is error 11.
void FinishJumps(IRCode& statements);

// Exceptions.

// The clean-up of a function, run also when an exception passes through it, which then goes on to
// the caller. Where normal flow has less to release, that can be given, too. Nothing takes
// exceptions from there.
SemRef TranslateDefaultHandler(const SemRef& cleanUp, const SemRef& normalCleanUp = {});
