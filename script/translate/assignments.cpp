// name = value, name(indexes) = value, object.member = value
//
// What is assigned to is a variable, a field or an element, or else a setter: a procedure of that
// name that takes the indexes and the value.
#include "script/translate/emitters.h"
#include "script/translate/members.h"
#include "script/translate/operands.h"
#include "script/translate/references.h"
#include "script/translate/text_appending.h"
#include "script/translate/translators.h"

namespace {

// The function that the arguments fit, called. Whether there is one.
bool CallSetter(const FunctionList& functions, const SemRef& arguments, SemCode& code) {
  // An empty list gives an invalid reference without asking MatchSignature, so a name without
  // functions counts as no setter.
  const FunctionRef setter =
      functions.IsEmpty() ? FunctionRef() : MatchSignature(functions, arguments);
  if (setter) EmitCall(setter, arguments, code);
  return setter.IsValid();
}

// object.field = value
//
// The object is kept until the value is stored, if computing it may run the program.
void AssignField(const SemRef& object, const SmartRef<VariableInfo>& field, const SemRef& value,
                 SemCode& code) {
  // ComputeValue isn't handed code, so nothing of the value is put there yet and the object's
  // instructions come first.
  const SemRef computed = ComputeValue(value, field->GetType());
  SemRef owner = ReadObject(TakeOperand(object, code), code);
  SemRef kept;
  // An owned temporary already holds a reference, which only has to be released at the end. A
  // borrowed object gets one only if the value may run the program, which could drop the last
  // other reference; self and Me go without. Otherwise kept stays empty and no release is emitted.
  if (IsOwnedTemporary(owner)) {
    kept = owner;
  } else if (MayRunProgram(computed) && !IsSelfOrMe(owner)) {
    owner = kept = KeepReference(owner->GetOperand(), code);
  }
  const SemRef address = TranslateFieldAccess(owner, field, code);
  if (!HasReportedError()) AssignValue(address, computed, code);
  // The address lies inside the object, so the release has to follow the store.
  if (kept) EmitReleaseValue(kept, code);
}

// object.field(indexes) = value
void AssignFieldElement(const SemRef& object, const SmartRef<VariableInfo>& field,
                        const SemRef& indexes, const SemRef& value, SemCode& code) {
  const SemRef owner = TakeOperand(object, code);
  if (!field->GetType().Is(TypeKind::kArray)) {
    AssignArrayElement(TranslateFieldAccess(owner, field, code), indexes, value, code);
    return;
  }
  // What ReadArrayField holds of the owner is let go only after the element is stored.
  const SemRef array = ReadArrayField(owner, field, true, code);
  AssignArrayElement(array, indexes, value, code);
  ReleaseArrayOwner(array, code);
}

}  // namespace

SemRef TranslateAssignment(const SemRef& name, const SemRef& indexes, const SemRef& value) {
  SemRef statement = MakeRef<SemCode>();
  SemCode& code = *statement->AsCode();
  const SrcContext& context = *CurrentContext;
  const ScriptString text = name->ToString();
  // Variables come first, so a variable hides a setter of the same name.
  if (const SemRef variable = LookupIdentifier(name)) {
    if (indexes) {
      AssignArrayElement(variable, indexes, value, code);
    } else if (!AppendToText(variable, value, code)) {
      AssignValue(variable, value, code);
    }
    return statement;
  }
  // For name(1, 2) = 5 the arguments are 1, 2, 5. A method gets self before them, since EmitCall
  // takes the first argument of a virtual method as its receiver.
  const SemRef arguments = ValueListAppend(indexes, value);
  const SemRef self = SelfValue();
  // The search goes from class to module to program and stops at the first fit, so at most one
  // call is emitted. Functions whose parameters don't fit don't end it.
  const bool isSet =
      (context.currentClass && self &&
       CallSetter(context.currentClass->FindMethods(text.View()), ValueListAppend(self, arguments),
                  code)) ||
      (context.currentModule &&
       CallSetter(context.currentModule->FindFunctions(text.View()), arguments, code)) ||
      CallSetter(context.programModule->FindFunctions(text.View()), arguments, code);
  if (!isSet) ReportCompileError(kErrorUnknownName);
  return statement;
}

SemRef TranslateMemberAssignment(const SemRef& object, const SemRef& member, const SemRef& indexes,
                                 const SemRef& value) {
  const ScriptString name = member->ToString();
  if (const ClassRef owner = ClassOfValue(object)) {
    SemRef statement = MakeRef<SemCode>();
    SemCode& code = *statement->AsCode();
    const SemRef arguments = ValueListAppend(object, ValueListAppend(indexes, value));
    // A setter that fits goes before a field of the same name.
    if (const FunctionRef setter = FindUsableMethod(owner, name, arguments)) {
      EmitCall(setter, arguments, code);
      return statement;
    }
    if (const SmartRef<VariableInfo> field = FindUsableField(owner, name)) {
      if (indexes) {
        AssignFieldElement(object, field, indexes, value, code);
      } else {
        AssignField(object, field, value, code);
      }
      return statement;
    }
  }
  // With neither setter nor field, x.Pad(3) = 5 is translated as Pad(x, 3) = 5.
  return TranslateAssignment(member, ValueListAppend(object, indexes), value);
}
