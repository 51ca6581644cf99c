// The operands of a construct while its code is put together.
#pragma once

#include "script/ir/source_context.h"

// Puts the value's own code at the end of `code`, and gives what is left of the value: a constant
// or a variable. Never an empty handle; a value that there is not has no type.
SemRef TakeOperand(const SemRef& value, SemCode& code);

// Whether code of the program may run while these are computed: a procedure, or the destructor of
// an object that is released on the way. Then nothing that is only borrowed is sure to live on, and
// elements may lie elsewhere. An array's Pop counts, too. Calls of the function `harmless` don't.
bool MayRunProgram(const SemRef& values, const IROperand& harmless = EmptyOperand);
bool MayRunProgram(const IRInstruction& instruction);

// Reads the object behind a ByRef value, still borrowed. Other values are given back.
SemRef ReadObject(const SemRef& object, SemCode& code);

// Raises a NilObjectException at run time if the object is nil.
void EmitNilTest(const SemRef& object, SemCode& code);

// The class that a value's type names: of the object, or of what a ByRef leads to. An array isn't
// one of its elements. An empty handle if there is none.
ClassRef ClassOfValue(const SemRef& value);

// Whether the value lies in a temporary that holds a reference to it.
bool IsOwnedTemporary(const SemRef& value);

// An array that was read out of an object, and the reference that keeps the object, if it needs
// one.
class FieldArray : public SemSymbol {
 public:
  FieldArray(const SemRef& array, SemRef owner)
      : SemSymbol(array->GetOperand().GetSymbol()), mOwner(std::move(owner)) {}
  const SemRef& GetOwner() const { return mOwner; }

 private:
  SemRef mOwner;
};

// Behind the last use of an array: gives back the object that it was read out of, if it was.
void ReleaseArrayOwner(const SemRef& array, SemCode& code);

// The receiver of the method that is being translated. An empty handle outside a method.
SemRef SelfValue();
// Whether the value is this receiver, or the object whose event the method handles. Neither can be
// assigned to.
bool IsSelfOrMe(const SemRef& value);
