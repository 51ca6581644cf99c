// How objects of a class begin and end.
#include "script/base/program_layout.h"
#include "script/ir/link_names.h"
#include "script/translate/class_functions.h"
#include "script/translate/emitters.h"

namespace {

void CallOfSuperclass(const ClassInfo& classInfo, bool ClassInfo::*isNeeded, const char* function,
                      const SemRef& self, SemCode& code) {
  const ClassRef& superclass = classInfo.GetSuperclass();
  if (!superclass || superclass->isBuiltIn || !((*superclass).*isNeeded)) return;
  code.Emit(IROpcode::PutP, self->GetOperand());
  code.Emit(IROpcode::Call, NameOperand(MangleMemberName(superclass->GetName(), function)));
}

IROperand FieldOffset(const ClassInfo& classInfo, const ScriptString& interface,
                      const char* field) {
  const SmartRef<VariableInfo> info =
      classInfo.FindField(MangleMemberName(interface, field).View());
  return IntegerOperand(kObjectHeadSize + (info ? info->offset : 0));
}

// Fills the object's areas for the interfaces that this class adds, from the entries in the table
// of the object's own class, which may be a subclass.
void EmitInterfaceAreas(const ClassInfo& classInfo, const SemRef& self, SemCode& code) {
  const SimpleVector<ScriptString>& names = classInfo.GetInterfaceNames();
  const ClassRef& superclass = classInfo.GetSuperclass();
  const std::int32_t first = superclass ? superclass->GetInterfaceNames().Count() : 0;
  if (first == names.Count()) return;

  const IROperand object = self->GetOperand();
  const IROperand entries = NewAddress("interfaces");
  const IROperand word = NewAddress("interface");
  code.Emit(IROpcode::PeekI, object, Offset(offsetof(RuntimeObject, methods)), entries);
  code.Emit(IROpcode::PeekI, entries,
            Offset(offsetof(RuntimeClass, interfaces) - sizeof(RuntimeClass)), entries);
  for (std::int32_t i = first; i < names.Count(); i++) {
    const std::size_t entry = i * sizeof(RuntimeInterfaceEntry);
    code.Emit(IROpcode::PokeI, object, FieldOffset(classInfo, names[i], "__altBase"), object);
    code.Emit(IROpcode::PeekI, entries, Offset(entry + offsetof(RuntimeInterfaceEntry, methods)),
              word);
    code.Emit(IROpcode::PokeI, word, FieldOffset(classInfo, names[i], "__interfaceVtable"), object);
    code.Emit(IROpcode::PeekI, entries,
              Offset(entry + offsetof(RuntimeInterfaceEntry, interfaceClass)), word);
    code.Emit(IROpcode::PokeI, word, FieldOffset(classInfo, names[i], "__interfaceClassPtr"),
              object);
  }
}

// The methods that handle events of a superclass:  Sub Changed() Handles Event
void EmitOwnHandlers(const ClassInfo& classInfo, const SemRef& self, SemCode& code) {
  const IROperand handler = NewAddress("vector");
  for (const EventBinding& binding : classInfo.GetBindings()) {
    if (!binding.source.IsEmpty()) continue;
    const FunctionRef event = CheckHandler(binding, classInfo);
    if (!event) return;
    code.Emit(IROpcode::FuncAddr, NameOperand(binding.handler), EmptyOperand, handler);
    code.Emit(IROpcode::PokeI, handler, IntegerOperand(EventOffset(event->slot)),
              self->GetOperand());
  }
}

// A new object that couldn't be finished is thrown away without its __Exit. All that it can hold by
// then are its arrays, and these have no elements yet that count.
SemRef ReleaseArraysUnless(const IROperand& isFinished, const ClassInfo& classInfo) {
  const auto code = MakeRef<SemCode>();
  const IROperand done = NewLabel();
  code->Emit(IROpcode::IfNEi, isFinished, OperandZero, done);
  Scope fields(ScopeKind::kClass, classInfo.GetName(), nullptr);
  for (const SmartRef<VariableInfo>& field : classInfo.GetFields()) {
    if (!field->GetType().Is(TypeKind::kArray)) continue;
    const SmartRef<Symbol> array =
        fields.DeclareAt(field->GetName(), field->GetType(), field->offset);
    EmitArrayDisposal(MakeRef<SemSymbol>(array), *code);
  }
  code->Emit(IROpcode::Label, done);
  return code;
}

void CallDestructor(const ClassInfo& classInfo, const SemRef& self, SemCode& code) {
  const FunctionList destructors =
      classInfo.FindMethods(MangleDestructorName(classInfo.GetName()).View());
  if (destructors.IsEmpty()) return;
  if (const FunctionRef destructor = MatchSignature(destructors, self)) {
    EmitCall(destructor, self, code);
  } else {
    ReportCompileError(kErrorDestructor);
  }
}

// Gives Nil to the WithEvents members, so that the objects in them don't call this one any more.
void ReleaseEventMembers(const ClassInfo& classInfo, const SemRef& self, SemCode& code) {
  for (const ScriptString& member : classInfo.GetWithEventsNames()) {
    const SmartRef<VariableInfo> field = classInfo.FindField(EventMemberField(member).View());
    if (!field) continue;
    code.Emit(IROpcode::PutP, self->GetOperand());
    code.Emit(IROpcode::PutP, OperandZero);
    code.Emit(IROpcode::Call, NameOperand(EventMemberSetter(classInfo, member, field->GetType())));
  }
}

// The class's own fields. Those of the superclass lie before them.
SmartRef<Scope> OwnFields(const ClassInfo& classInfo) {
  const ClassRef& superclass = classInfo.GetSuperclass();
  const std::int32_t start = superclass ? superclass->dataSize : 0;
  const auto ownFields = MakeRef<Scope>(ScopeKind::kClass, classInfo.GetName(), nullptr);
  for (const SmartRef<VariableInfo>& field : classInfo.GetFields()) {
    if (field->offset >= start) {
      ownFields->DeclareAt(field->GetName(), field->GetType(), field->offset);
    }
  }
  return ownFields;
}

}  // namespace

// __Init of the superclass; the fields; the areas of the interfaces; the handlers of events
// result := 1
SemRef GenerateClassInit(ClassInfo& classInfo, const SemRef& members) {
  ClassFunction function(MangleMemberName(classInfo.GetName(), "__Init"), {TypeKind::kObject},
                         TypeKind::kInteger);
  SemCode& code = function.GetCode();
  const SemRef& self = function.GetParameter(0);
  function.UseFieldsOf(self);
  const std::int32_t start = code.GetInstructions().Count();
  CallOfSuperclass(classInfo, &ClassInfo::needsInit, "__Init", self, code);
  for (const SemRef& member : Elements(members)) {
    const SemCode* const memberCode = member ? member->AsCode() : nullptr;
    if (memberCode && !IsFunctionBlock(memberCode->GetInstructions())) code.Append(member);
  }
  EmitInterfaceAreas(classInfo, self, code);
  if (!classInfo.GetBindings().IsEmpty()) EmitOwnHandlers(classInfo, self, code);
  classInfo.needsInit = code.GetInstructions().Count() > start;
  code.Emit(IROpcode::Store, OperandOne, EmptyOperand, function.GetResult());
  return function.Finish(ReleaseArraysUnless(function.GetResult(), classInfo));
}

// The destructor; then, also when that failed:
// the WithEvents members; the fields; __Exit of the superclass; the texts in the fields
SemRef GenerateClassExit(ClassInfo& classInfo) {
  ClassFunction function(MangleMemberName(classInfo.GetName(), "__Exit"),
                         {{TypeKind::kObject, classInfo.GetName()}});
  const SemRef& self = function.GetParameter(0);
  function.UseFieldsOf(self);
  const std::int32_t start = function.GetCode().GetInstructions().Count();
  CallDestructor(classInfo, self, function.GetCode());

  const auto cleanUp = MakeRef<SemCode>();
  ReleaseEventMembers(classInfo, self, *cleanUp);
  const SmartRef<Scope> fields = OwnFields(classInfo);
  cleanUp->Append(FinalizeObjects(*fields));
  CallOfSuperclass(classInfo, &ClassInfo::needsExit, "__Exit", self, *cleanUp);
  cleanUp->Append(FinalizeTexts(*fields));
  classInfo.needsExit =
      function.GetCode().GetInstructions().Count() > start || !cleanUp->GetInstructions().IsEmpty();
  return function.Finish(cleanUp);
}
