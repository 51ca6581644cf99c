/*
 * Makes functions that a compilation can call out of the members of a host object. Import collects
 * the public members of the object's class, and AddMethod and AddProperty add single ones. Declare
 * then parses each declaration and adds it to a module, with the object's address bound as the
 * first parameter. It changes nothing in the collection, so it can be called for several modules.
 */
#include "script/engine/context_members.h"

#include <algorithm>
#include <string_view>

#include "glue/host_services.h"
#include "script/source/miner.h"

namespace {

bool CanCross(const TypeDescriptor& type) {
  // A String passed by value gets through the default, while a ByRef one is held back.
  switch (type.kind) {
    case TypeKind::kObject:
    case TypeKind::kArray:
    case TypeKind::kClassReference:
      return false;
    case TypeKind::kByRef:  // the host has other texts and objects than scripts
      return type.elementKind != TypeKind::kString && type.elementKind != TypeKind::kObject;
    default:
      return true;
  }
}

// One type that can't cross, be it the result or a parameter, rules out the whole function.
bool CanCross(const FunctionInfo& function) {
  const auto& parameters = function.GetParameters();
  return CanCross(function.GetType()) &&
         std::all_of(parameters.begin(), parameters.end(),
                     [](const auto& parameter) { return CanCross(parameter->GetType()); });
}

SmartRef<ParameterInfo> BoundParameter(std::uintptr_t value) {
  const auto parameter = MakeRef<ParameterInfo>();
  parameter->mode = ParameterMode::kBound;
  parameter->SetType(TypeKind::kInteger);
  // Only 32 bits are kept, which must be enough for the addresses that SelfParameter passes.
  parameter->SetValue(ConstValue::OfInteger(static_cast<std::int32_t>(value)));
  return parameter;
}

SmartRef<ParameterInfo> SelfParameter(const HostObject* context) {
  return BoundParameter(reinterpret_cast<std::uintptr_t>(context));
}

void BindTo(FunctionInfo& function, HostFunction address) {
  function.callKind = CallKind::kHost;
  function.slot = reinterpret_cast<std::uintptr_t>(address);
}

// Both accessors carry the property's name. Declare adds what tells them apart, a result type for
// the getter and a value parameter for the setter. The host function gets the object first and
// `parameter` second.
FunctionRef MakeAccessor(const VariableInfo& property, HostFunction address,
                         const HostObject* context, std::uint32_t parameter) {
  const auto accessor = MakeRef<FunctionInfo>();
  accessor->SetName(property.GetName());
  accessor->SetScriptName(property.GetName());
  BindTo(*accessor, address);
  accessor->AddParameter(SelfParameter(context));
  accessor->AddParameter(BoundParameter(parameter));
  return accessor;
}

bool IsPrivate(const HostString* declaration) {
  // The space at the end belongs to it, so that "PrivateCount As Integer" stays public. A text
  // shorter than this just differs.
  constexpr std::string_view kPrivate = "Private ";
  const std::string_view text(HostStringText(declaration), HostStringLength(declaration));
  return EqualNames(text.substr(0, kPrivate.size()), kPrivate);
}

}  // namespace

void ContextMembers::AddMethod(HostFunction function, const char* declaration) {
  mMethods.Append({function, declaration});
}

void ContextMembers::AddProperty(HostFunction getter, HostFunction setter, std::uint32_t parameter,
                                 const char* declaration) {
  mProperties.Append({getter, setter, parameter, declaration});
}

void ContextMembers::Import(const HostObject* context) {
  HostClass* const hostClass = context->hostClass;
  if (!hostClass) return;
  for (std::int32_t i = 0, count = KeskCountClassMethods(hostClass); i < count; i++) {
    HostFunction function = nullptr;
    HostString* declaration = nullptr;
    // The declaration is looked at only if the call succeeded, but it is given back in either
    // case.
    if (KeskGetClassMethod(hostClass, i, &function, &declaration) && !IsPrivate(declaration)) {
      AddMethod(function, HostStringText(declaration));
    }
    KeskUnlockString(declaration);
  }
  for (std::int32_t i = 0, count = KeskCountClassProperties(hostClass); i < count; i++) {
    HostFunction getter = nullptr;
    HostFunction setter = nullptr;
    std::uint32_t parameter = 0;
    HostString* declaration = nullptr;
    if (KeskGetClassProperty(hostClass, i, &getter, &setter, &parameter, &declaration) &&
        !IsPrivate(declaration)) {
      AddProperty(getter, setter, parameter, HostStringText(declaration));
    }
    KeskUnlockString(declaration);
  }
}

void ContextMembers::Declare(const HostObject* context, ModuleInfo& module) const {
  for (const Method& method : mMethods) {
    const FunctionRef function = ParseHostMethodDeclaration(method.declaration);
    // What doesn't parse or can't cross is passed over without an error.
    if (!function || !CanCross(*function)) continue;
    BindTo(*function, method.function);
    // Put in after CanCross has seen the declared parameters, and in front of them: "Sub Log(msg
    // As String)" takes the object, then msg.
    function->InsertParameter(0, SelfParameter(context));
    module.AddFunction(function);
  }
  for (const Property& property : mProperties) {
    const SmartRef<VariableInfo> variable = ParseHostPropertyDeclaration(property.declaration);
    if (!variable || !CanCross(variable->GetType())) continue;
    if (property.getter) {
      const FunctionRef getter =
          MakeAccessor(*variable, property.getter, context, property.parameter);
      getter->SetType(variable->GetType());
      module.AddFunction(getter);
    }
    if (property.setter) {
      const FunctionRef setter =
          MakeAccessor(*variable, property.setter, context, property.parameter);
      const auto value = MakeRef<ParameterInfo>();
      value->SetType(variable->GetType());
      // For "Count As Integer" the setter takes the object, `parameter` and an Integer, in this
      // order.
      setter->AddParameter(value);
      module.AddFunction(setter);
    }
  }
}
