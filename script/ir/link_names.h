// Link names: what the parts of a program are known by to the code generator and the linker. Those
// of functions carry the types of their parameters, since overloads share a name:
//
//   Sub Draw(x As Integer, label As String)  in class Shape:  Shape.Draw%is
#pragma once

#include "script/ir/types.h"

// The name with the code of one more parameter. A name that is moved in isn't copied.
ScriptString MangleParameterType(ScriptString name, const TypeDescriptor& type);
ScriptString MangleMemberName(const ScriptString& qualifier, const ScriptString& name);
ScriptString MangleDestructorName(const ScriptString& name);
ScriptString MangleInterfaceMember(const ScriptString& a, const ScriptString& b);

// The tag and "#" before the last part of the name: "A.b" and "x" give "A.x#b".
ScriptString InsertQualifier(const ScriptString& name, const ScriptString& tag);
ScriptString InsertHashMark(const ScriptString& name);
