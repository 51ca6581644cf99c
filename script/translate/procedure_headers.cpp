// What stands in the first line of a Sub or Function: its parameters, and the event that it
// handles.
#include "script/base/program_layout.h"
#include "script/ir/link_names.h"
#include "script/translate/emitters.h"
#include "script/translate/handled_events.h"
#include "script/translate/translators.h"

void DeclareSelfParameter() {
  const ClassRef& owner = CurrentContext->currentClass;
  if (!owner) return;
  const SemRef self = MakeRef<SemIdentifier>("self");
  self->SetType({TypeKind::kObject, owner->GetName()});
  DeclareVariable(self);
}

namespace {

// Whether a call could leave the argument out and get this value instead.
bool FitsParameter(const SemRef& value, const TypeDescriptor& type) {
  const auto parameter = MakeRef<ParameterInfo>();
  parameter->SetType(type);
  const auto function = MakeRef<FunctionInfo>();
  function->AddParameter(parameter);
  return MatchSignature({function}, value).IsValid();
}

// The method that gives the object in a WithEvents member.
FunctionRef FindMemberGetter(const ClassInfo& owner, const ScriptString& member) {
  const ScriptString linkName = MangleParameterType(MangleMemberName(owner.GetName(), member),
                                                    {TypeKind::kObject, owner.GetName()});
  for (const FunctionRef& method : owner.FindMethods(member.View())) {
    if (EqualNames(method->GetName().View(), linkName.View())) return method;
  }
  return {};
}

}  // namespace

FunctionRef FindHandledEvent(const ClassInfo& owner, const ScriptString& member,
                             const ScriptString& event) {
  ScriptString className = owner.GetName();
  if (!member.IsEmpty()) {
    const FunctionRef getter = FindMemberGetter(owner, member);
    className = getter ? getter->GetType().className : ScriptString();
  }
  for (ClassRef c = CurrentContext->programModule->FindClass(className.View()); c;
       c = c->GetSuperclass()) {
    if (const FunctionRef found = c->FindEvent(event.View())) return found;
  }
  return {};
}

namespace {

// The type of the object whose event is handled; a plain Object after an error.
TypeDescriptor FindSourceType(const ScriptString& member) {
  const ClassRef& owner = CurrentContext->currentClass;
  if (!owner) {
    ReportCompileError(kErrorNoObject);
  } else if (owner->ContainsName(member.View())) {
    if (const FunctionRef getter = FindMemberGetter(*owner, member)) {
      return {TypeKind::kObject, getter->GetType().className};
    }
    ReportCompileError(kErrorUnknownName);
  } else {
    ReportCompileError(owner->FindField(member.View()) ? kErrorNotAMethod : kErrorUnknownName);
  }
  return TypeKind::kObject;
}

// The object that handles an event stands in the entry of the object that raises it.
//
//   PeekO me - 12 * (number + 1) + 4 -> self; lock self
void EmitReceiver(const IROperand& me, const IROperand& self, const FunctionInfo& event,
                  SemCode& code) {
  const auto place = EventOffset(event.slot) + offsetof(RuntimeEventEntry, receiver);
  code.Emit(IROpcode::PeekO, me, IntegerOperand(static_cast<std::int32_t>(place)), self);
  code.CallRoutine(RuntimeRoutine::RuntimeLockObject, {self});
}

}  // namespace

// name As type = defaultValue
SemRef DeclareParameter(const SemRef& name, const SemRef& type, const SemRef& defaultValue) {
  name->SetType(type->GetType());
  DeclareUnique(name);
  if (defaultValue && !FitsParameter(defaultValue, type->GetType())) {
    ReportCompileError(kErrorDefaultValue);
  }
  return name;
}

void MarkByRefParameter(const SemRef& parameter) {
  const TypeDescriptor type = parameter->GetType();
  if (!type.Is(TypeKind::kArray)) parameter->SetType(TypeDescriptor::ByRef(type));
}

// Handles member.event
//
// Declares "me", the object that raises the event. Gives a list: the code that finds "self", the
// member, the event.
SemRef TranslateHandlesClause(const SemRef& member, const SemRef& event) {
  const SemRef name = MakeRef<SemIdentifier>("me");
  name->SetType(FindSourceType(member->ToString()));
  DeclareVariable(name);
  const SemRef me = LookupIdentifier(name);

  auto code = MakeRef<SemCode>(me);
  const SemRef self = LookupIdentifier(MakeRef<SemIdentifier>("self"));
  const ClassRef& owner = CurrentContext->currentClass;
  if (!self || !owner) {
    ReportCompileError(kErrorNoObject);
  } else if (const FunctionRef handled =
                 FindHandledEvent(*owner, member->ToString(), event->ToString())) {
    EmitReceiver(me->GetOperand(), self->GetOperand(), *handled, *code);
  }
  return ValueListAppend(code, ValueListAppend(member, event));
}
