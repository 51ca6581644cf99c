// Which function of a name is meant, and which can stand in for another.
#include <algorithm>

#include "script/translate/arguments.h"
#include "script/translate/emitters.h"

namespace {

// Whether the class is the named one, inherits it, or implements it as an interface.
bool IsKindOf(ClassRef derived, const ScriptString& name) {
  if (derived) {
    for (const ScriptString& implemented : derived->GetInterfaceNames()) {
      if (EqualNames(implemented.View(), name.View())) return true;
    }
  }
  for (; derived; derived = derived->GetSuperclass()) {
    if (EqualNames(derived->GetName().View(), name.View())) return true;
  }
  return false;
}

bool IsNumber(TypeKind kind) {
  return kind == TypeKind::kInteger || IsFloatingKind(kind);
}

// How well an argument goes with a parameter. An object of a named class goes with any parameter
// As Object, but leaves it to a function that names the class.
enum class Fit : std::uint8_t { kNone, kAsAnyObject, kGood };

Fit FitOf(const TypeDescriptor& parameterType, const SemRef& argumentValue) {
  const TypeDescriptor parameter = parameterType.ValueType();
  const TypeDescriptor argument = argumentValue->GetType().ValueType();
  const auto goodIf = [](bool fits) { return fits ? Fit::kGood : Fit::kNone; };
  if (argument.Is(TypeKind::kNone)) return Fit::kNone;
  if (IsSameType(argument, parameter)) return Fit::kGood;
  if (IsVariantType(parameter)) return goodIf(argument.kind <= TypeKind::kObject);
  if (IsVariantType(argument)) {
    return goodIf(parameter.kind < TypeKind::kObject ||
                  (parameter.Is(TypeKind::kObject) && parameter.className.IsEmpty()));
  }
  switch (parameter.kind) {
    case TypeKind::kInteger:
    case TypeKind::kSingle:
    case TypeKind::kDouble:
      return goodIf(IsNumber(argument.kind));
    case TypeKind::kObject:
      if (!argument.Is(TypeKind::kObject)) return Fit::kNone;
      if (parameter.className.IsEmpty()) return Fit::kAsAnyObject;
      return goodIf(IsKindOf(ClassOfValue(argumentValue), parameter.className));
    case TypeKind::kArray:  // without a type of its elements, it takes every array
      return goodIf(argument.Is(TypeKind::kArray) && parameter.elementKind == TypeKind::kNone);
    default:
      return Fit::kNone;
  }
}

// The worst fit of all arguments.
Fit FitOf(const FunctionInfo& function, std::span<const SemRef> arguments) {
  const auto given = static_cast<std::int32_t>(arguments.size());
  ParameterCounts counts(function);
  if (given < counts.Least() || given > counts.Most()) return Fit::kNone;
  Fit worst = Fit::kGood;
  std::size_t next = 0;
  for (const SmartRef<ParameterInfo>& parameter : function.GetParameters()) {
    if (!counts.TakesArgument(*parameter, given)) continue;
    worst = std::min(worst, FitOf(parameter->GetType(), arguments[next++]));
  }
  return worst;
}

// What a caller of the one can give and use, the other takes and gives, too.
bool IsSameParameterType(const TypeDescriptor& a, const TypeDescriptor& b) {
  if (a.kind != b.kind) return false;
  if (!a.Is(TypeKind::kArray) && !a.Is(TypeKind::kByRef)) return true;
  return a.elementKind == b.elementKind && a.dimensionCount == b.dimensionCount &&
         EqualNames(a.GetClassName().View(), b.GetClassName().View());
}

}  // namespace

FunctionRef MatchSignature(const FunctionList& candidates, const SemRef& arguments) {
  const std::span<const SemRef> values = Elements(arguments);
  FunctionRef best;
  Fit bestFit = Fit::kNone;
  bool isAmbiguous = false;
  for (const FunctionRef& candidate : candidates) {
    const Fit fit = FitOf(*candidate, values);
    if (fit == Fit::kNone || fit < bestFit) continue;
    isAmbiguous = fit == bestFit;
    bestFit = fit;
    best = candidate;
  }
  if (isAmbiguous) ReportCompileError(kErrorAmbiguousCall);
  return best;
}

bool ParameterKindsMatch(const FunctionInfo& original, const FunctionInfo& replacement,
                         bool skipFirst, const ModuleInfo& model) {
  const SimpleVector<SmartRef<ParameterInfo>>& parameters = original.GetParameters();
  const SimpleVector<SmartRef<ParameterInfo>>& others = replacement.GetParameters();
  if (parameters.Count() != others.Count()) return false;
  for (std::int32_t i = skipFirst ? 1 : 0; i < parameters.Count(); i++) {
    if (!IsSameParameterType(parameters[i]->GetType(), others[i]->GetType())) return false;
  }
  const TypeDescriptor& result = original.GetType();
  if (result.kind != replacement.GetType().kind) return false;
  if (!result.Is(TypeKind::kObject) || result.className.IsEmpty()) return true;
  return IsKindOf(model.FindClass(replacement.GetType().className.View()), result.className);
}

bool NameSameClasses(const FunctionInfo& a, const FunctionInfo& b) {
  for (std::int32_t i = 1; i < a.GetParameters().Count(); i++) {
    if (!IsSameType(a.GetParameters()[i]->GetType(), b.GetParameters()[i]->GetType())) return false;
  }
  return true;
}
