// The members of objects that translators use.
#pragma once

#include "script/translate/operands.h"

// The method of the class that takes the arguments, and the field of that name, if they may be used
// here.
FunctionRef FindUsableMethod(const ClassRef& owner, const ScriptString& name,
                             const SemRef& arguments);
SmartRef<VariableInfo> FindUsableField(const ClassRef& owner, const ScriptString& name);

// The array in a field. The object is kept for as long as the array may be in use, unless nothing
// can let go of it until then; see ReleaseArrayOwner.
SmartRef<FieldArray> ReadArrayField(const SemRef& object, const SmartRef<VariableInfo>& field,
                                    bool isAtRisk, SemCode& code);
