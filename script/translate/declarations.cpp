// Dim, Const and the names of types.
#include <array>

#include "script/translate/emitters.h"
#include "script/translate/operands.h"
#include "script/translate/translators.h"

namespace {

// No code: frames, the data of a program and new objects are 0 at first, and a Dim runs only once.
void DeclarePlainVariable(const SemRef& name, const SemRef& type) {
  name->SetType(type->GetType());
  DeclareUnique(name);
}

}  // namespace

// Dim count, list(10) As Integer
//
// `names` is a list of names, each with its bounds behind it.
SemRef TranslateDimStatement(const SemRef& names, const SemRef& type) {
  SemRef declaration = MakeRef<SemCode>();
  SemCode& code = *declaration->AsCode();
  const std::span<const SemRef> parts = Elements(names);
  for (std::size_t i = 0; i < parts.size();) {
    const SemRef& name = parts[i++];
    SimpleVector<SemRef> bounds;
    while (i < parts.size() && !parts[i]->IsIdentifier()) bounds.Append(parts[i++]);
    if (bounds.IsEmpty()) {
      DeclarePlainVariable(name, type);
    } else {
      TranslateArrayDeclaration(name, bounds, type, code);
    }
  }
  return declaration;
}

// Const Limit = 100
SemRef DeclareConstant(const SemRef& name, const SemRef& value) {
  const IROperand constant = value ? value->GetOperand() : EmptyOperand;
  if (constant.IsConstant() && !constant.IsEmpty()) {
    CurrentContext->currentScope->AddConstant(name->ToString(), constant);
  } else {
    ReportCompileError(kErrorUnknownName);
  }
  return name;
}

// A type that a keyword names.
SemRef TypeKeywordValue(std::int32_t token) {
  struct Keyword {
    std::int32_t token;
    const char* name;
    TypeKind kind;
  };
  static constexpr std::array<Keyword, 7> kKeywords = {{
      {263, "Integer", TypeKind::kInteger},
      {271, "String", TypeKind::kString},
      {278, "Single", TypeKind::kSingle},
      {279, "Double", TypeKind::kDouble},
      {291, "Boolean", TypeKind::kBoolean},
      {304, "Color", TypeKind::kColor},
      {317, "Object", TypeKind::kObject},
  }};
  for (const Keyword& keyword : kKeywords) {
    if (keyword.token != token) continue;
    const SemRef type = MakeRef<SemIdentifier>(keyword.name);
    type->SetType(keyword.kind);
    return type;
  }
  Check(false, "Parser");
  return MakeRef<SemCode>();
}

// A type that a class names.
SemRef ResolveClassType(const SemRef& className) {
  const ScriptString name = className->ToString();
  const bool isKnown = CurrentContext->programModule->FindClass(name.View()).IsValid();
  if (!isKnown) ReportCompileError(kErrorUnknownName);
  className->SetType({TypeKind::kObject, isKnown ? name : ScriptString()});
  return className;
}

// DebugPrint value
SemRef TranslateDebugPrint(const SemRef& value) {
  SemRef statement = MakeRef<SemCode>();
  SemCode& code = *statement->AsCode();
  code.Emit(IROpcode::Debug, TakeOperand(value, code)->GetOperand());
  return statement;
}
