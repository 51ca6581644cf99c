#include "script/translate/arguments.h"

#include <algorithm>

#include "script/translate/emitters.h"
#include "script/translate/translators.h"

ParameterCounts::ParameterCounts(const FunctionInfo& function) {
  for (const SmartRef<ParameterInfo>& parameter : function.GetParameters()) {
    if (parameter->mode == ParameterMode::kPlain) mPlain++;
    if (parameter->mode == ParameterMode::kOptional) mOptional++;
  }
}

bool ParameterCounts::TakesArgument(const ParameterInfo& parameter, std::int32_t argumentCount) {
  if (parameter.mode != ParameterMode::kOptional) return parameter.mode == ParameterMode::kPlain;
  return mPlain + mOptionalSeen++ < argumentCount;
}

namespace {

// The value of a parameter that gets no argument.
SemRef ValueOfParameter(const ParameterInfo& parameter, SemCode& code) {
  const SemRef value = MakeRef<SemConstant>(parameter.GetValue(), parameter.GetType());
  if (!parameter.GetType().Is(TypeKind::kString)) return value;
  return TakeOperand(TranslateStringLiteral(value), code);
}

}  // namespace

ArgumentPasser::ArgumentPasser(const FunctionInfo& function, std::span<const SemRef> arguments,
                               bool hasReceiver, SemCode& code)
    : mCode(code) {
  const std::int32_t given = static_cast<std::int32_t>(arguments.size()) + hasReceiver;
  ParameterCounts counts(function);
  if (given < counts.Least()) ReportCompileError(kErrorTooFewArguments);
  if (given > counts.Most()) ReportCompileError(kErrorTooManyArguments);

  std::size_t next = 0;
  for (const SmartRef<ParameterInfo>& parameter : function.GetParameters()) {
    const bool takes = counts.TakesArgument(*parameter, given);
    if (hasReceiver && parameter == function.GetParameters()[0]) continue;
    SemRef argument;
    if (takes) {
      argument = next < arguments.size() ? arguments[next++] : MakeRef<SemConstant>(OperandZero);
    }
    // Making a Variant, or reading an object out of one, releases what the last call left there.
    const bool mayRun =
        argument && (::MayRunProgram(argument) ||
                     IsVariantType(parameter->GetType()) != IsVariantType(argument->GetType()));
    mPassed.Append({parameter.Get(), argument, mayRun});
  }
}

bool ArgumentPasser::MayRunProgram() const {
  return std::any_of(mPassed.begin(), mPassed.end(),
                     [](const Passed& passed) { return passed.mayRunProgram; });
}

SemRef ArgumentPasser::KeepReceiver(const SemRef& argument) {
  const SemRef object = ReadObject(TakeOperand(argument, mCode), mCode);
  if (IsOwnedTemporary(object)) {
    if (!argument->IsSymbol()) mKept.Append(object);
    return object;
  }
  if (!MayRunProgram() || IsSelfOrMe(object)) return object;
  mKept.Append(KeepReference(object->GetOperand(), mCode));
  return mKept.Top();
}

void ArgumentPasser::Convert(const SemRef& receiver) {
  if (receiver) mValues.Append(receiver);
  std::int32_t last = mPassed.Count() - 1;  // that may run the program
  while (last > 0 && !mPassed[last].mayRunProgram) last--;
  for (std::int32_t i = 0; i < mPassed.Count(); i++) {
    const ParameterInfo& parameter = *mPassed[i].parameter;
    const SemRef& argument = mPassed[i].argument;
    mValues.Append(argument ? ConvertArgument(argument, parameter.GetType(), i >= last)
                            : ValueOfParameter(parameter, mCode));
  }
}

void ArgumentPasser::Put() {
  for (const SemRef& value : mValues) mCode.Emit(IROpcode::PutP, value->GetOperand());
}

void ArgumentPasser::MakeHostTexts() {
  for (SemRef& value : mValues) {
    if (!value->GetType().Is(TypeKind::kString)) continue;
    const SemRef text = NewTemporary(TypeKind::kInteger, "hosttext");
    mCode.Emit(IROpcode::PutP, value->GetOperand());
    mCode.Emit(IROpcode::PutP, IntegerOperand(mHostTexts.Count()));
    for (const SemRef& other : mHostTexts) mCode.Emit(IROpcode::PutP, other->GetOperand());
    mCode.Emit(IROpcode::Call, NameOperand(kMakeHostText, Callee::kLibrary), EmptyOperand,
               text->GetOperand());
    mHostTexts.Append(text);
    value = text;
  }
}

void ArgumentPasser::ReleaseHostTexts() {
  for (const SemRef& text : mHostTexts) {
    mCode.Emit(IROpcode::PutP, text->GetOperand());
    mCode.Emit(IROpcode::Call, NameOperand(kReleaseHostText, Callee::kLibrary));
  }
  mHostTexts.Clear();
}

void ArgumentPasser::Release() {
  ReleaseHostTexts();
  for (const SemRef& kept : mKept) EmitReleaseValue(kept, mCode);
  for (const SemRef& value : mValues) ReleaseArrayOwner(value, mCode);
}

// `isLast` says that no code of the program runs any more before the call.
SemRef ArgumentPasser::ConvertArgument(const SemRef& argument, const TypeDescriptor& type,
                                       bool isLast) {
  if (type.Is(TypeKind::kByRef)) return ConvertByRefArgument(argument, type);
  SemRef given = TakeOperand(argument, mCode);
  // An object in a field is sure to be there until the function takes its own reference.
  if (isLast && given->GetType().ValueKind() == TypeKind::kObject) given = ReadObject(given, mCode);
  const SemRef value = ConvertValue(given, type, mCode);
  // Nobody else has the temporaries that came with the argument's own code or were made for it.
  const auto keep = [&](const SemRef& object) {
    if (object->GetType().Is(TypeKind::kObject) && IsOwnedTemporary(object)) mKept.Append(object);
  };
  if (!argument->IsSymbol()) keep(given);
  if (value != given) keep(value);
  return value;
}

// The address of a variable, or the one that a ByRef parameter has.
SemRef ArgumentPasser::ConvertByRefArgument(const SemRef& argument, const TypeDescriptor& type) {
  if (!argument->IsSymbol() || IsSelfOrMe(argument)) {
    ReportCompileError(kErrorNotAVariable);
    return argument;
  }
  const TypeDescriptor variable = argument->GetType();
  // What the function reads there must be of the parameter's class, and so must what it stores.
  if (!IsSameType(variable.ValueType(), type.ElementType())) {
    ReportCompileError(kErrorTypeMismatch);
    return argument;
  }
  if (variable.Is(TypeKind::kByRef)) return argument;
  const SemRef address = NewTemporary(type, "address");
  mCode.Emit(IROpcode::Ref, argument->GetOperand(), EmptyOperand, address->GetOperand());
  return address;
}
