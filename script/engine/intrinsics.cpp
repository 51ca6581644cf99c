/*
 * Builds a module with the built-in functions and classes, which come from the tables of the
 * runtime. Each call makes a new module with new class declarations, while the function
 * declarations are made once and shared, so whoever gets a module must leave those unchanged.
 * TypeOf turns the type letters of the tables into descriptors.
 */
#include "script/engine/intrinsics.h"

#include <string_view>

#include "script/runtime/built_ins.h"

namespace {

TypeDescriptor TypeOf(char code) {
  switch (code) {
    case 'b':
      return TypeKind::kBoolean;
    case 'i':
      return TypeKind::kInteger;
    case 'd':
      return TypeKind::kDouble;
    case 's':
      return TypeKind::kString;
    case 'c':
      return TypeKind::kColor;
    case 'o':
      return TypeKind::kObject;
    case 'v':
      return {TypeKind::kObject, "Variant"};
    case 'a':
      return TypeKind::kArray;
    // Any other character gives a default descriptor.
    default:
      return {};
  }
}

FunctionRef DeclareBuiltin(const char* linkName, const char* scriptName,
                           const TypeDescriptor& result, std::string_view parameterTypes) {
  const FunctionRef function = MakeRef<FunctionInfo>();
  function->isBuiltIn = true;
  function->SetName(linkName);
  function->SetScriptName(scriptName);
  function->SetType(result);
  for (const char type : parameterTypes) {
    const auto parameter = MakeRef<ParameterInfo>();
    parameter->SetType(TypeOf(type));
    function->AddParameter(parameter);
  }
  return function;
}

// They never change, so all modules share them.
const FunctionList& DeclaredFunctions() {
  static const FunctionList functions = [] {
    FunctionList list;
    for (const BuiltInFunction& function : GetBuiltInFunctions()) {
      // Without a script name there is nothing that a script could call it by, so it isn't
      // declared.
      if (!function.scriptName) continue;
      // The first character is the result, the second is skipped, and each one after that is a
      // parameter: 'i' in front and "sd" from the third on make an Integer function of a String
      // and a Double.
      list.Append(DeclareBuiltin(function.linkName, function.scriptName, TypeOf(function.types[0]),
                                 function.types + 2));
    }
    return list;
  }();
  return functions;
}

}  // namespace

SmartRef<ModuleInfo> BuildIntrinsics() {
  const auto module = MakeRef<ModuleInfo>();
  for (const FunctionRef& function : DeclaredFunctions()) module->AddFunction(function);
  for (const BuiltInClassInfo& info : GetBuiltInClassInfos()) {
    const auto builtInClass = MakeRef<ClassInfo>();
    builtInClass->isBuiltIn = true;
    builtInClass->SetName(info.name);
    builtInClass->SetType({TypeKind::kObject, info.superclass ? info.superclass : ""});
    builtInClass->dataSize = info.dataSize;
    // Looked up among the classes added so far, so a superclass must stand before its subclasses
    // in the table.
    if (info.superclass) builtInClass->SetSuperclass(module->FindClass(info.superclass));
    builtInClass->AddMethod(
        DeclareBuiltin(info.lookupName, "__Lookup", TypeKind::kClassReference, ""));
    module->AddClass(builtInClass);
  }
  return module;
}
