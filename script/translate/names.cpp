// What a name or a literal in an expression stands for.
#include "script/translate/emitters.h"
#include "script/translate/operands.h"
#include "script/translate/translators.h"

// "text"
//
// The text is made when it is met first, and again only when its temporary has lost it:
//
//   IfNEi text, 0 -> made; PutP "text"; PutP 4; Intrn RuntimeBuildString -> text
//   made:
SemRef TranslateStringLiteral(const SemRef& literal) {
  const SemRef text = NewTemporary(TypeKind::kString, "literal");
  SemRef result = MakeRef<SemCode>(text);
  const std::int32_t length = literal->GetValue().GetText().Length();
  if (length == 0) return result;
  SemCode& code = *result->AsCode();
  const IROperand isMade = NewLabel();
  code.Emit(IROpcode::IfNEi, text->GetOperand(), OperandZero, isMade);
  code.CallRoutine(RuntimeRoutine::RuntimeBuildString,
                   {literal->GetOperand(), IntegerOperand(length)}, text->GetOperand());
  code.Emit(IROpcode::Label, isMade);
  return result;
}

namespace {

struct Call {
  FunctionRef function;  // an empty handle if nothing was found
  SemRef arguments;
  std::uint8_t error = kErrorUnknownName;  // to report then
};

// Sets the call to the function that takes the arguments. Whether there is one.
bool Find(const FunctionList& functions, const SemRef& arguments, Call& call) {
  if (functions.IsEmpty()) return false;
  call = {MatchSignature(functions, arguments), arguments, kErrorNoMatchingFunction};
  return call.function.IsValid();
}

// An event or a method of the class that is being translated, or else a function of the innermost
// place that has one for these arguments.
Call FindCall(const ScriptString& name, const SemRef& arguments) {
  const SrcContext& context = *CurrentContext;
  Call call;
  const ClassRef& own = context.currentClass;
  const SemRef self = SelfValue();
  if (own && self) {
    const SemRef all = ValueListAppend(self, arguments);
    if (const FunctionRef event = own->FindEvent(name.View())) return {event, all};
    if (Find(own->FindMethods(name.View()), all, call)) return call;
  }
  if (context.currentModule &&
      Find(context.currentModule->FindFunctions(name.View()), arguments, call)) {
    return call;
  }
  Find(context.programModule->FindFunctions(name.View()), arguments, call);
  return call;
}

SemRef TranslateCall(const Call& call) {
  SemRef value = MakeRef<SemCode>();
  SemCode& code = *value->AsCode();
  code.SetResult(EmitCall(call.function, call.arguments, code));
  return value;
}

SemRef TranslateCast(const ClassRef& target, const SemRef& arguments, bool valueUsed) {
  if (!valueUsed) ReportCompileError(kErrorUnusedResult);
  SemRef cast = MakeRef<SemCode>();
  SemCode& code = *cast->AsCode();
  code.SetResult(TranslateCast(target, arguments, code));
  return cast;
}

bool HasResult(const FunctionRef& function) {
  return !function->GetType().Is(TypeKind::kNone);
}

// What is nearest counts, and variables come before all else, but where they make no sense: only an
// array takes arguments, so `dog = Dog(pet)` is a cast; and a statement that is nothing but a
// variable does nothing, so a Sub is meant.
SemRef ResolveName(const SemRef& name, const SemRef& arguments, bool valueUsed) {
  const SrcContext& context = *CurrentContext;
  const ScriptString text = name->ToString();
  const ClassRef named = context.programModule->FindClass(text.View());
  if (const SemRef variable = LookupIdentifier(name)) {
    if (!valueUsed) {
      const Call call = FindCall(text, arguments);
      if (call.function && !HasResult(call.function)) return TranslateCall(call);
    }
    if (!arguments) return variable;
    const bool isCast = named && !variable->GetType().Is(TypeKind::kArray);
    return isCast ? TranslateCast(named, arguments, valueUsed)
                  : TranslateArrayElement(variable, arguments);
  }
  if (const IROperand* const constant = context.currentScope->LookupConstant(text.View())) {
    const SemRef value = MakeRef<SemConstant>(*constant);
    return constant->GetType().Is(TypeKind::kString) ? TranslateStringLiteral(value) : value;
  }
  if (named && arguments) return TranslateCast(named, arguments, valueUsed);
  if (named && context.currentClass) return name;  // whose ancestor's method may follow

  const Call call = FindCall(text, arguments);
  if (!call.function) {
    ReportCompileError(call.error);
    return MakeRef<SemCode>();
  }
  if (!valueUsed && HasResult(call.function)) ReportCompileError(kErrorUnusedResult);
  return TranslateCall(call);
}

}  // namespace

// Name, or Name(arguments)
SemRef TranslateIdentifier(const SemRef& name, const SemRef& arguments, bool valueUsed) {
  SemRef value = ResolveName(name, arguments, valueUsed);
  // A variable that stands alone in a line does nothing.
  return valueUsed || value->AsCode() ? value : MakeRef<SemCode>();
}

SemRef TranslateSelf() {
  if (SemRef self = SelfValue()) return self;
  ReportCompileError(kErrorSelfOutsideMethod);
  return MakeRef<SemCode>();
}

SemRef TranslateMe() {
  if (SemRef me = LookupIdentifier(MakeRef<SemIdentifier>("me"))) return me;
  if (SemRef self = SelfValue()) return self;
  ReportCompileError(kErrorMeOutsideMethod);
  return MakeRef<SemCode>();
}

// The name of the superclass, before a point: see TranslateMemberCall.
SemRef TranslateSuper() {
  const ClassRef& own = CurrentContext->currentClass;
  if (own && own->GetSuperclass()) return MakeRef<SemIdentifier>(own->GetSuperclass()->GetName());
  ReportCompileError(own ? kErrorNoSuperclass : kErrorSuperOutsideClass);
  return MakeRef<SemCode>();
}
