// Procedures, put together when their last line is reached:
//
//   Label name; Symbl scope; GetP, the last parameter first
//   an event handler's "self"; SetMe
//   a reference for each text and object among the parameters; casts of parameters
//   Dim; statements; clauses
//   Label RETURN; clean-up in the default handler; Rval result; Retrn
#include <algorithm>

#include "script/base/check.h"
#include "script/base/program_layout.h"
#include "script/ir/link_names.h"
#include "script/translate/emitters.h"
#include "script/translate/handled_events.h"
#include "script/translate/operands.h"
#include "script/translate/references.h"
#include "script/translate/short_lived.h"
#include "script/translate/translators.h"
#include "script/translate/value_opcodes.h"

namespace {

// The result lies in a variable until the clean-up is done.
SemRef ResultVariable() {
  Scope& scope = *CurrentContext->currentScope;
  if (!scope.resultSlot) {
    scope.resultSlot =
        scope.DeclareHidden("result", CurrentContext->returnType, Ownership::kBorrowed);
  }
  return MakeRef<SemSymbol>(scope.resultSlot);
}

// The hidden parameter of a method, typed like the variable that was declared for it.
SemRef HiddenParameter(const char* name) {
  const SemRef variable = LookupIdentifier(MakeRef<SemIdentifier>(name));
  if (!Check(variable.IsValid(), "Functions")) return {};
  const SemRef parameter = MakeRef<SemIdentifier>(name);
  parameter->SetType(variable->GetType());
  return parameter;
}

ScriptString LinkName(const ScriptString& name, const SemRef& parameters) {
  const SrcContext& context = *CurrentContext;
  ScriptString linkName = name;
  for (const SemRef& parameter : Elements(parameters)) {
    linkName = MangleParameterType(std::move(linkName), parameter->GetType());
  }
  if (context.currentClass) {
    linkName = MangleMemberName(context.currentClass->GetName(), linkName);
  }
  if (context.currentModule) {
    linkName = MangleMemberName(context.currentModule->GetName(), linkName);
  }
  return linkName;
}

// Arrays always belong to the caller. So do the objects that a function gets, if it runs nothing
// that could let go of them: it may call itself, since that wouldn't do it either.
bool IsBorrowed(const TypeDescriptor& parameter, bool mayRunProgram) {
  return parameter.Is(TypeKind::kArray) || (parameter.Is(TypeKind::kObject) && !mayRunProgram);
}

void LockParameters(std::span<const SemRef> parameters, bool mayRunProgram, SemCode& code) {
  for (const SemRef& parameter : parameters) {
    const TypeKind kind = parameter->GetType().kind;
    if (!IsCounted(kind) || IsBorrowed(parameter->GetType(), mayRunProgram)) continue;
    code.CallRoutine(kind == TypeKind::kString ? RuntimeRoutine::RuntimeLockString
                                               : RuntimeRoutine::RuntimeLockObject,
                     {parameter->GetOperand()});
  }
}

// What callers may mean when they reach this method through a table: the methods that it overrides,
// those of interfaces that it stands for, and the events that it handles.
FunctionList FindOriginals(const FunctionInfo& method) {
  const ModuleInfo& model = *CurrentContext->programModule;
  const ClassInfo& owner = *CurrentContext->currentClass;
  FunctionList originals;
  const auto addFrom = [&](const ClassRef& declaring) {
    if (!declaring) return;
    for (const FunctionRef& candidate : declaring->FindMethods(method.GetScriptName().View())) {
      if (ParameterKindsMatch(*candidate, method, true, model)) originals.Append(candidate);
    }
  };
  addFrom(owner.GetSuperclass());
  for (const ScriptString& name : owner.GetInterfaceNames()) addFrom(model.FindClass(name.View()));
  for (const EventBinding& binding : owner.GetBindings()) {
    if (!EqualNames(binding.handler.View(), method.GetName().View())) continue;
    const FunctionRef event = FindHandledEvent(owner, binding.source, binding.eventName);
    if (event && ParameterKindsMatch(*event, method, true, model)) originals.Append(event);
  }
  return originals;
}

// Callers of an original give objects of the class that it names for a parameter, which need not be
// the one that the method names. Until it is of that class, the parameter's variable stays nil.
//
//   given := parameter; parameter := 0; cast given -> parameter; lock parameter
void EmitParameterCast(const SemRef& parameter, SemCode& code) {
  const SemRef given = NewTemporary(TypeKind::kObject, "given");
  MoveReference(given, parameter->GetOperand(), code);
  const SemRef table = CallClassLookup(parameter->GetType().className, code);
  if (!table) return;
  code.CallRoutine(RuntimeRoutine::RuntimeCheckCast, {given->GetOperand(), table->GetOperand()},
                   parameter->GetOperand());
  code.CallRoutine(RuntimeRoutine::RuntimeLockObject, {parameter->GetOperand()});
}

void EmitParameterCasts(const ScriptString& name, const ScriptString& linkName,
                        std::span<const SemRef> parameters, SemCode& code) {
  const ClassRef& owner = CurrentContext->currentClass;
  const auto namesClass = [](const SemRef& parameter) {
    const TypeDescriptor type = parameter->GetType();
    return type.Is(TypeKind::kObject) && !type.className.IsEmpty();
  };
  if (!owner || std::none_of(parameters.begin() + 1, parameters.end(), namesClass)) return;
  for (const FunctionRef& method : owner->FindMethods(name.View())) {
    if (!EqualNames(method->GetName().View(), linkName.View())) continue;
    const FunctionList originals = FindOriginals(*method);
    for (std::size_t i = 1; i < parameters.size(); i++) {
      const TypeDescriptor type = parameters[i]->GetType();
      if (!namesClass(parameters[i])) continue;
      const bool isOther =
          std::any_of(originals.begin(), originals.end(), [&](const FunctionRef& original) {
            return !IsSameType(original->GetParameters()[static_cast<int>(i)]->GetType(), type);
          });
      if (isOther) EmitParameterCast(parameters[i], code);
    }
    return;
  }
}

// The clean-up of a function with a result. Whatever a destructor raises ends the call that ran it,
// and then leads on to the next instruction, so that the result can be cleared, too.
SemRef CatchEachRelease(const SemRef& cleanUp) {
  auto code = MakeRef<SemCode>();
  const IROperand slot = {CurrentContext->currentScope->exceptionSlot, TypeKind::kObject};
  for (const IRInstruction& instruction : cleanUp->AsCode()->GetInstructions()) {
    code->GetInstructions().Append(instruction);
    if (MayRunProgram(instruction)) code->Emit(IROpcode::Catch, slot);
  }
  return code;
}

// The clean-up, and the result, which nothing must follow but the return.
void EmitReturn(std::span<const SemRef> parameters, bool mayRunProgram, SemCode& code) {
  const Scope& scope = *CurrentContext->currentScope;
  SemRef kept;
  for (const SemRef& parameter : parameters) {
    if (IsBorrowed(parameter->GetType(), mayRunProgram)) kept = ValueListAppend(kept, parameter);
  }
  const SemRef cleanUp = FinalizeScope(scope, kept);
  const SemRef normal =
      FinalizeScope(scope, ValueListAppend(kept, FindShortLived(code.GetInstructions())));
  if (CurrentContext->returnType.Is(TypeKind::kNone)) {
    code.Append(TranslateDefaultHandler(cleanUp, normal));
  } else {
    const bool isNormalEmpty = normal->AsCode()->GetInstructions().IsEmpty();
    code.Append(
        TranslateDefaultHandler(CatchEachRelease(cleanUp), isNormalEmpty ? normal : SemRef()));
    code.Emit(IROpcode::Rval, ResultVariable()->GetOperand());
  }
  code.Emit(IROpcode::Retrn);
}

}  // namespace

// Return value
SemRef TranslateReturn(const SemRef& value) {
  auto code = MakeRef<SemCode>();
  if (CurrentContext->returnType.Is(TypeKind::kNone)) {
    ReportCompileError(kErrorReturnValue);
  } else {
    AssignValue(ResultVariable(), value, *code);
  }
  code->Emit(IROpcode::Jump, EmptyOperand, EmptyOperand, IntegerOperand(kReturnMarker));
  return code;
}

SemRef TranslateFunctionEnd(const SemRef& name, const SemRef& scopeNumber, const SemRef& parameters,
                            const SemRef& handlesClause, const SemRef& localDeclarations,
                            SemRef statements, SemRef catchClauses) {
  const std::span<const SemRef> handles = Elements(handlesClause);
  SemRef all = parameters;
  if (CurrentContext->currentClass) {
    all = ValueListAppend(HiddenParameter(handles.empty() ? "self" : "me"), parameters);
  }
  // The model keeps handlers apart from methods that the script calls.
  const ScriptString ownName = handles.size() == 3
                                   ? InsertQualifier(handles[2]->ToString(), handles[1]->ToString())
                                   : name->ToString();
  const ScriptString linkName = LinkName(ownName, handles.empty() ? all : SemRef());

  auto code = MakeRef<SemCode>();
  const IROperand label = NameOperand(linkName);
  code->Emit(IROpcode::Label, label);
  code->Emit(IROpcode::Symbl, scopeNumber->GetOperand());
  SimpleVector<SemRef> variables;
  for (const SemRef& parameter : Elements(all)) variables.Append(LookupIdentifier(parameter));
  const auto casts = MakeRef<SemCode>();
  EmitParameterCasts(ownName, linkName, {variables.begin(), variables.end()}, *casts);
  const bool mayRunProgram = !handles.empty() || MayRunProgram(casts) ||
                             MayRunProgram(localDeclarations) || MayRunProgram(statements, label) ||
                             MayRunProgram(catchClauses);
  for (std::int32_t i = variables.Count() - 1; i >= 0; i--) {
    code->Emit(IROpcode::GetP, EmptyOperand, EmptyOperand, variables[i]->GetOperand());
  }
  if (!handles.empty()) code->Append(handles[0]);
  if (CurrentContext->currentClass) {
    const SemRef self = LookupIdentifier(MakeRef<SemIdentifier>("self"));
    code->Emit(IROpcode::SetMe, self->GetOperand(), IntegerOperand(kObjectHeadSize));
  }
  LockParameters({variables.begin(), variables.end()}, mayRunProgram, *code);
  code->Append(casts);

  for (const SemRef& declaration : Elements(localDeclarations)) code->Append(declaration);
  code->Append(std::move(statements));
  code->Append(std::move(catchClauses));
  FinishJumps(code->GetInstructions());
  const IROperand end = NewLabel();
  code->Emit(IROpcode::Label, end);
  PatchReturnJumps(code->GetInstructions(), end);

  EmitReturn({variables.begin(), variables.end()}, mayRunProgram, *code);
  CurrentContext->returnType = {};
  return code;
}
