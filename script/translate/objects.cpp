// Objects are made, tested for their class, and cast.
#include "script/translate/emitters.h"
#include "script/translate/operands.h"
#include "script/translate/translators.h"

// Call Shape.__Lookup -> table
SemRef CallClassLookup(const ScriptString& className, SemCode& code) {
  const ClassRef found = CurrentContext->programModule->FindClass(className.View());
  if (!found) {
    ReportCompileError(kErrorUnknownName);
    return MakeRef<SemCode>();
  }
  // The script may have methods of that name, too, but none with such a result.
  for (const FunctionRef& lookup : found->FindMethods("__Lookup")) {
    if (lookup->GetType().Is(TypeKind::kClassReference)) return EmitCall(lookup, {}, code);
  }
  Check(false, "Classes");
  return MakeRef<SemCode>();
}

// Class Shape
SemRef TranslateClassReference(const SemRef& className) {
  SemRef table = MakeRef<SemCode>();
  SemCode& code = *table->AsCode();
  code.SetResult(CallClassLookup(className->ToString(), code));
  return table;
}

namespace {

// The constructor that takes the arguments, of the class or else of the nearest ancestor.
FunctionRef FindConstructor(ClassRef owner, const SemRef& arguments, bool& exists) {
  for (; owner; owner = owner->GetSuperclass()) {
    const FunctionList constructors = owner->FindMethods(owner->GetName().View());
    if (constructors.IsEmpty()) continue;
    exists = true;
    if (const FunctionRef constructor = MatchSignature(constructors, arguments)) return constructor;
  }
  return {};
}

}  // namespace

// New Shape(x)
//
//   Call Shape.__Lookup -> table; PutP table; Intrn RuntimeNewObject -> object
//   and a call of the constructor
SemRef TranslateNew(const SemRef& classType, const SemRef& arguments) {
  const SemRef object = NewTemporary(classType->GetType(), "new");
  SemRef creation = MakeRef<SemCode>(object);
  SemCode& code = *creation->AsCode();
  const ScriptString name = classType->ToString();
  const SemRef table = CallClassLookup(name, code);
  const ClassRef made = CurrentContext->programModule->FindClass(name.View());
  if (!made) return creation;
  if (made->isInterface) ReportCompileError(kErrorNewInterface);
  EmitReleaseValue(object, code);
  code.CallRoutine(RuntimeRoutine::RuntimeNewObject, {table->GetOperand()}, object->GetOperand());

  const SemRef all = ValueListAppend(object, arguments);
  bool exists = false;
  if (const FunctionRef constructor = FindConstructor(made, all, exists)) {
    EmitCall(constructor, all, code);
  } else if (exists || !Elements(arguments).empty()) {
    ReportCompileError(kErrorNoMatchingFunction);
  }
  return creation;
}

// object IsA Shape
//
//   Call Shape.__Lookup -> table; PutP object; PutP table; Intrn RuntimeObjectIsa -> result
SemRef TranslateIsA(const SemRef& object, const SemRef& className) {
  if (object->GetType().ValueKind() != TypeKind::kObject) {
    return MakeRef<SemConstant>(OperandFalse);
  }
  const SemRef result = NewTemporary(TypeKind::kBoolean, "isa");
  SemRef test = MakeRef<SemCode>(result);
  SemCode& code = *test->AsCode();
  const IROperand table =
      className ? CallClassLookup(className->ToString(), code)->GetOperand() : OperandZero;
  const SemRef tested = ReadObject(TakeOperand(object, code), code);
  code.CallRoutine(RuntimeRoutine::RuntimeObjectIsa, {tested->GetOperand(), table},
                   result->GetOperand());
  return test;
}

// Shape(object): the same object, or an exception.
//
//   Call Shape.__Lookup -> table; PutP object; PutP table; Intrn RuntimeCheckCast -> shape
SemRef TranslateCast(const ClassRef& target, const SemRef& arguments, SemCode& code) {
  const std::span<const SemRef> values = Elements(arguments);
  if (values.empty()) {
    ReportCompileError(kErrorTooFewArguments);
    return MakeRef<SemCode>();
  }
  if (values.size() > 1) ReportCompileError(kErrorTooManyArguments);
  const SemRef object = ConvertValue(values[0], TypeKind::kObject, code);
  const SemRef table = CallClassLookup(target->GetName(), code);
  const TypeDescriptor type = {TypeKind::kObject, target->GetName()};
  const SemRef cast = NewTemporary(type, "cast", Ownership::kBorrowed);
  const auto emitCast = [&] {
    code.CallRoutine(RuntimeRoutine::RuntimeCheckCast, {object->GetOperand(), table->GetOperand()},
                     cast->GetOperand());
  };
  if (values[0]->IsSymbol() || !IsOwnedTemporary(object)) {
    emitCast();
    return KeepReference(cast->GetOperand(), code);
  }
  // The reference of the temporary goes over to the result.
  const SemRef result = NewTemporary(type, "cast");
  EmitReleaseValue(result, code);
  emitCast();
  code.Emit(IROpcode::Store, cast->GetOperand(), EmptyOperand, result->GetOperand());
  code.Emit(IROpcode::Store, OperandZero, EmptyOperand, object->GetOperand());
  return result;
}
