// The functions that the compiler makes for each class. Names with a point or a colon can't stand
// in the source, so scripts don't reach them:
//
//   Shape.__Lookup        gives the class's table, which it makes when it is first called in a run
//   Shape:Drawable.__Lookup  fills the table's entry for an interface
//   Shape.__Init          prepares a new object
//   Shape.__Exit          takes an object apart that nobody refers to any more
//
// The run-time library calls the last two; see RuntimeClass.
#pragma once

#include <cstddef>

#include "script/ir/source_context.h"

// A function under construction. Its scope is the current one until it is finished. A failure in it
// ends it and goes on to the caller, as in functions of the script.
class ClassFunction {
 public:
  // The parameters are the caller's, who holds what they refer to.
  ClassFunction(const ScriptString& linkName, std::initializer_list<TypeDescriptor> parameterTypes,
                const TypeDescriptor& resultType = {});

  const SemRef& GetParameter(std::int32_t index) const { return mParameters[index]; }
  // What the function gives back; 0 until something is stored there.
  IROperand GetResult() const;
  SemCode& GetCode() { return *mCode; }

  // The fields of the object can be used by name from here on.
  void UseFieldsOf(const SemRef& object);

  // Closes the scope. The clean-up runs also when the function failed.
  SemRef Finish(SemRef cleanUp = {});

 private:
  SmartRef<SemCode> mCode;
  SimpleVector<SemRef> mParameters;
};

SemRef GenerateClassLookup(const ClassInfo& classInfo);
SemRef GenerateInterfaceLookup(const ClassInfo& classInfo, const ClassInfo& interface);
// `members` holds the code of the fields, and the methods, which are passed over.
SemRef GenerateClassInit(ClassInfo& classInfo, const SemRef& members);
SemRef GenerateClassExit(ClassInfo& classInfo);

// The method of the class that answers for a method of an interface, or an empty handle.
FunctionRef MatchInterfaceMethod(const FunctionInfo& method, const ClassInfo& classInfo);

// The event that the binding's method handles. Error 39 and an empty handle if there is none, or if
// the method doesn't match it.
FunctionRef CheckHandler(const EventBinding& binding, const ClassInfo& owner);

// Of a WithEvents member: the field that holds its object, and the function that changes it.
ScriptString EventMemberField(const ScriptString& member);
ScriptString EventMemberSetter(const ClassInfo& classInfo, const ScriptString& member,
                               const TypeDescriptor& type);

// A variable for an address, or for another word that isn't counted.
IROperand NewAddress(const char* name);

// Where something lies in an object or a class table.
inline IROperand Offset(std::size_t offset) {
  return IntegerOperand(static_cast<std::int32_t>(offset));
}
