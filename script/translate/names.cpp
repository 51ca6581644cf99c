// What a name or a literal in an expression stands for.
#include "translate/emitters.h"
#include "translate/operands.h"
#include "translate/translators.h"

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

// A call by name. The functions of the innermost place that takes the arguments are meant.
class NamedCall {
 public:
  NamedCall(const SemRef& arguments, bool valueUsed)
      : mArguments(arguments), mValueUsed(valueUsed) {}

  // The call, or an empty handle if none of the functions takes the arguments.
  SemRef Try(const FunctionList& functions, const SemRef& receiver = {}) {
    if (functions.IsEmpty()) return {};
    const SemRef arguments = ValueListAppend(receiver, mArguments);
    const FunctionRef function = MatchSignature(functions, arguments);
    mError = kErrorNoMatchingFunction;
    return function ? Emit(function, arguments) : SemRef();
  }

  SemRef Emit(const FunctionRef& function, const SemRef& arguments) const {
    if (!mValueUsed && !function->GetType().Is(TypeKind::kNone)) {
      ReportCompileError(kErrorUnusedResult);
    }
    SemRef call = MakeRef<SemCode>();
    SemCode& code = *call->AsCode();
    code.SetResult(EmitCall(function, arguments, code));
    return call;
  }

  // What to report when nothing was found.
  std::uint8_t Error() const { return mError; }

 private:
  const SemRef& mArguments;
  bool mValueUsed;
  std::uint8_t mError = kErrorUnknownName;
};

// An event or a method of the class that is being translated.
SemRef TryOwnMember(const ScriptString& name, const SemRef& arguments, NamedCall& call) {
  const ClassRef& own = CurrentContext->currentClass;
  const SemRef self = SelfValue();
  if (!own || !self) return {};
  if (const FunctionRef event = own->FindEvent(name.View())) {
    return call.Emit(event, ValueListAppend(self, arguments));
  }
  return call.Try(own->FindMethods(name.View()), self);
}

// One of the innermost place that knows the name.
SemRef TryProcedures(const ScriptString& name, const SemRef& arguments, NamedCall& call) {
  const SrcContext& context = *CurrentContext;
  if (SemRef member = TryOwnMember(name, arguments, call)) return member;
  if (context.currentModule) {
    if (SemRef found = call.Try(context.currentModule->FindFunctions(name.View()))) return found;
  }
  return call.Try(context.programModule->FindFunctions(name.View()));
}

// What is nearest counts, and variables come before all else. Only a variable that stands alone in
// a line gives way, since it does nothing there.
SemRef ResolveName(const SemRef& name, const SemRef& arguments, bool valueUsed) {
  const SrcContext& context = *CurrentContext;
  const ScriptString text = name->ToString();
  const SemRef variable = LookupIdentifier(name);
  // Only an array takes arguments, so `dog = Dog(pet)` is a cast.
  const bool isCast = variable && arguments && !variable->GetType().Is(TypeKind::kArray) &&
                      context.programModule->FindClass(text.View());
  NamedCall call(arguments, valueUsed);
  if (variable && !valueUsed && !arguments) {
    if (SemRef found = TryProcedures(text, arguments, call)) return found;
  }
  if (variable && !isCast) {
    return arguments ? TranslateArrayElement(variable, arguments) : variable;
  }
  if (const IROperand* const constant = context.currentScope->LookupConstant(text.View())) {
    const SemRef value = MakeRef<SemConstant>(*constant);
    return constant->GetType().Is(TypeKind::kString) ? TranslateStringLiteral(value) : value;
  }
  if (const ClassRef named = context.programModule->FindClass(text.View())) {
    if (arguments) {
      if (!valueUsed) ReportCompileError(kErrorUnusedResult);
      SemRef cast = MakeRef<SemCode>();
      SemCode& code = *cast->AsCode();
      code.SetResult(TranslateCast(named, arguments, code));
      return cast;
    }
    if (context.currentClass) return name;  // whose ancestor's method may follow
  }

  if (SemRef found = TryProcedures(text, arguments, call)) return found;
  ReportCompileError(call.Error());
  return MakeRef<SemCode>();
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
