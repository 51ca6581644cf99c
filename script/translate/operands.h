// The operands of a construct while its code is put together.
#pragma once

#include "ir/source_context.h"

// Puts the value's own code at the end of `code`, and gives what is left of the value: a constant
// or a variable. Never an empty handle; a value that there is not has no type.
SemRef TakeOperand(SemRef value, SemCode& code);

// The same for an argument of a call: other holders of it are left without its code, too.
SemRef TakeArgument(const SemRef& argument, SemCode& code);

// Whether code of the program may run while these are computed: a procedure, or the destructor of
// an object that is released on the way. Then nothing that is only borrowed is sure to live on.
bool MayRunProgram(const SemRef& values);

// A reference of its own to an object that others could let go of before it is used. Given back by
// EmitReleaseValue right after the last use.
SemRef HoldObject(const SemRef& object, SemCode& code);

// Reads the object behind a ByRef value, still borrowed. Other values are given back.
SemRef ReadObject(const SemRef& object, SemCode& code);

// Raises a NilObjectException at run time if the object is nil.
void EmitNilTest(const SemRef& object, SemCode& code);

// The class that a value's type names: of the object, or of what a ByRef leads to. An array isn't
// one of its elements. An empty handle if there is none.
ClassRef ClassOfValue(const SemRef& value);

// Whether the value is an object that others keep; see Ownership.
bool IsBorrowedObject(const SemRef& value);

// The receiver of the method that is being translated. An empty handle outside a method.
SemRef SelfValue();
// Whether the value is this receiver, or the object whose event the method handles. Neither can be
// assigned to.
bool IsSelfOrMe(const SemRef& value);
