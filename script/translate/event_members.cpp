// WithEvents members, and the methods that handle events.
//
//   WithEvents source As Timer
//   Sub Ring(times As Integer) Handles source.Elapsed
//
// The member is a hidden field with a getter and a setter. The setter writes the methods into the
// event entries of the object that the member receives, and takes them out of those of the object
// that it held.
#include <algorithm>

#include "script/base/program_layout.h"
#include "script/ir/link_names.h"
#include "script/translate/class_functions.h"
#include "script/translate/emitters.h"
#include "script/translate/handled_events.h"
#include "script/translate/translators.h"

namespace {

constexpr std::int32_t kReceiverOffset = offsetof(RuntimeEventEntry, receiver);

// An event of the member's object, and the method that handles it.
struct MemberHandler {
  std::int32_t entry;  // where the event's entry lies, from that object
  ScriptString method;
};

SimpleVector<MemberHandler> FindMemberHandlers(const ScriptString& member, const ClassInfo& owner) {
  SimpleVector<MemberHandler> handlers;
  for (const EventBinding& binding : owner.GetBindings()) {
    if (!EqualNames(binding.source.View(), member.View())) continue;
    const FunctionRef event = CheckHandler(binding, owner);
    if (!event) break;
    handlers.Append({EventOffset(event->slot), binding.handler});
  }
  return handlers;
}

ScriptString GetterName(const ClassInfo& classInfo, const ScriptString& member) {
  return MangleMemberName(classInfo.GetName(),
                          MangleParameterType(member, {TypeKind::kObject, classInfo.GetName()}));
}

// The entries of the old object that call this one: emptied
// The free entries of the new object: filled
class HandlerExchange {
 public:
  HandlerExchange(const SemRef& self, SemCode& code)
      : mSelf(self->GetOperand()),
        mCode(code),
        mWord(NewAddress("eventHandler")),
        mMethod(NewAddress("funcptr")) {}

  void Unhook(const IROperand& object, const SimpleVector<MemberHandler>& handlers) {
    const IROperand end = NewLabel();
    mCode.Emit(IROpcode::IfEQi, object, OperandZero, end);
    for (const MemberHandler& handler : handlers) {
      const IROperand next = NewLabel();
      mCode.Emit(IROpcode::PeekI, object, Receiver(handler), mWord);
      mCode.Emit(IROpcode::IfNEi, mWord, mSelf, next);
      mCode.Emit(IROpcode::PeekI, object, IntegerOperand(handler.entry), mWord);
      mCode.Emit(IROpcode::FuncAddr, NameOperand(handler.method), EmptyOperand, mMethod);
      mCode.Emit(IROpcode::IfNEi, mWord, mMethod, next);
      mCode.Emit(IROpcode::PokeI, OperandZero, IntegerOperand(handler.entry), object);
      mCode.Emit(IROpcode::PokeI, OperandZero, Receiver(handler), object);
      mCode.Emit(IROpcode::Label, next);
    }
    mCode.Emit(IROpcode::Label, end);
  }

  void Hook(const IROperand& object, const SimpleVector<MemberHandler>& handlers) {
    const IROperand end = NewLabel();
    mCode.Emit(IROpcode::IfEQi, object, OperandZero, end);
    for (const MemberHandler& handler : handlers) {
      const IROperand next = NewLabel();
      mCode.Emit(IROpcode::PeekI, object, IntegerOperand(handler.entry), mWord);
      mCode.Emit(IROpcode::IfNEi, mWord, OperandZero, next);
      mCode.Emit(IROpcode::PokeI, mSelf, Receiver(handler), object);
      mCode.Emit(IROpcode::FuncAddr, NameOperand(handler.method), EmptyOperand, mMethod);
      mCode.Emit(IROpcode::PokeI, mMethod, IntegerOperand(handler.entry), object);
      mCode.Emit(IROpcode::Label, next);
    }
    mCode.Emit(IROpcode::Label, end);
  }

 private:
  static IROperand Receiver(const MemberHandler& handler) {
    return IntegerOperand(handler.entry + kReceiverOffset);
  }

  IROperand mSelf;
  SemCode& mCode;
  IROperand mWord;
  IROperand mMethod;
};

// result := the field's object, with a reference of its own
SemRef GenerateGetter(const ClassInfo& owner, const ScriptString& member, const SemRef& field) {
  ClassFunction function(GetterName(owner, member), {{TypeKind::kObject, owner.GetName()}},
                         field->GetType());
  SemCode& code = function.GetCode();
  function.UseFieldsOf(function.GetParameter(0));
  code.Emit(IROpcode::Store, field->GetOperand(), EmptyOperand, function.GetResult());
  code.CallRoutine(RuntimeRoutine::RuntimeLockObject, {function.GetResult()});
  return function.Finish();
}

// The old object is released last: its destructor may let go of this one, which is held meanwhile.
SemRef GenerateSetter(const ClassInfo& owner, const ScriptString& member, const SemRef& field) {
  const TypeDescriptor type = field->GetType();
  const SimpleVector<MemberHandler> handlers = FindMemberHandlers(member, owner);
  ClassFunction function(EventMemberSetter(owner, member, type),
                         {{TypeKind::kObject, owner.GetName()}, type});
  SemCode& code = function.GetCode();
  const SemRef& self = function.GetParameter(0);
  const IROperand newObject = function.GetParameter(1)->GetOperand();
  const IROperand oldObject = NewTemporary(type, "old", Ownership::kBorrowed)->GetOperand();

  function.UseFieldsOf(self);
  code.CallRoutine(RuntimeRoutine::RuntimeLockObject, {self->GetOperand()});
  code.CallRoutine(RuntimeRoutine::RuntimeLockObject, {newObject});
  code.Emit(IROpcode::Store, field->GetOperand(), EmptyOperand, oldObject);
  if (!handlers.IsEmpty()) {
    HandlerExchange exchange(self, code);
    exchange.Unhook(oldObject, handlers);
    exchange.Hook(newObject, handlers);
  }
  code.Emit(IROpcode::Store, newObject, EmptyOperand, field->GetOperand());
  code.CallRoutine(RuntimeRoutine::RuntimeUnlockObject, {oldObject});

  const auto cleanUp = MakeRef<SemCode>();
  cleanUp->CallRoutine(RuntimeRoutine::RuntimeUnlockObject, {self->GetOperand()});
  return function.Finish(cleanUp);
}

}  // namespace

ScriptString EventMemberField(const ScriptString& member) {
  return InsertHashMark(member);
}

ScriptString EventMemberSetter(const ClassInfo& classInfo, const ScriptString& member,
                               const TypeDescriptor& type) {
  return MangleParameterType(GetterName(classInfo, member), type);
}

FunctionRef CheckHandler(const EventBinding& binding, const ClassInfo& owner) {
  // Without a member, it is an event that the class has from its superclass.
  const bool isOwn = binding.source.IsEmpty();
  const ClassRef& superclass = owner.GetSuperclass();
  const FunctionRef event =
      isOwn && !superclass
          ? FunctionRef()
          : FindHandledEvent(isOwn ? *superclass : owner, binding.source, binding.eventName);
  const FunctionList methods = owner.FindMethods(
      (isOwn ? binding.eventName : InsertQualifier(binding.eventName, binding.source)).View());
  const bool matches =
      event && std::any_of(methods.begin(), methods.end(), [&](const FunctionRef& method) {
        return method->GetName() == binding.handler &&
               ParameterKindsMatch(*event, *method, true, *CurrentContext->programModule);
      });
  if (!matches) ReportCompileError(kErrorUnknownEvent);
  return matches ? event : FunctionRef();
}

SemRef TranslateEventMember(const SemRef& name, const SemRef& type) {
  const ClassRef owner = CurrentContext->currentClass;
  if (!owner) {
    ReportCompileError(kErrorNoObject);
    return MakeRef<SemCode>();
  }
  if (!type->GetType().Is(TypeKind::kObject)) {
    ReportCompileError(kErrorWithEventsType);
    return MakeRef<SemCode>();
  }
  const ScriptString member = name->ToString();
  const SemRef declared = MakeRef<SemIdentifier>(EventMemberField(member));
  declared->SetType(type->GetType());
  const SemRef field = LookupIdentifier(DeclareUnique(declared));
  return ValueListAppend(GenerateGetter(*owner, member, field),
                         GenerateSetter(*owner, member, field));
}
