#include "script/source/parser_actions.h"

#include <string>
#include <unordered_set>

#include "script/ir/link_names.h"

namespace {

// Names that have been declared so far, in upper case, for those that may stand only once.
std::unordered_set<std::string> declaredTypes;
std::unordered_set<std::string> declaredProcedures;

std::string FoldName(const ScriptString& name) {
  std::string folded(name.View());
  for (char& c : folded) c = static_cast<char>(StringUpperCaseTable[static_cast<std::uint8_t>(c)]);
  return folded;
}

// Classes, interfaces and modules, together with the built-in classes.
void DeclareTypeName(const SemRef& name) {
  const ClassRef known = CurrentContext->programModule->FindClass(name->ToString().View());
  const bool isBuiltIn = known && known->isBuiltIn;
  if (!declaredTypes.insert(FoldName(name->ToString())).second || isBuiltIn) {
    ReportCompileError(kErrorDeclaredTwice);
  }
}

// Where procedures of the program would have the same link name, calls couldn't tell them apart.
void DeclareProcedure(ScriptString name, const SemRef& parameters) {
  for (const SemRef& parameter : Elements(parameters)) {
    const TypeDescriptor type = parameter->GetType();
    if (type.ValueKind() != TypeKind::kNone) name = MangleParameterType(std::move(name), type);
  }
  const SrcContext& context = *CurrentContext;
  if (context.currentClass) name = MangleMemberName(context.currentClass->GetName(), name);
  if (context.currentModule) name = MangleMemberName(context.currentModule->GetName(), name);
  if (!declaredProcedures.insert(FoldName(name)).second) ReportCompileError(kErrorDeclaredTwice);
}

}  // namespace

void BeginProgram() {
  declaredTypes.clear();
  declaredProcedures.clear();
}

SemRef EndProgram(const SemRef& declarations, const SemRef& statements) {
  FinishProgram(declarations, statements);
  return {};
}

SemRef BeginProcedure() {
  SemRef scopeNumber = IntegerConstant(OpenScope(ScopeKind::kFunction));
  DeclareSelfParameter();
  return scopeNumber;
}

SemRef BeginBody(const SemRef& name, const SemRef& parameters, const SemRef& type,
                 const SemRef& handlesClause) {
  CurrentContext->returnType = type ? type->GetType() : TypeDescriptor();
  const std::span<const SemRef> handled = Elements(handlesClause);  // its code, member and event
  if (handled.size() == 3) {
    DeclareProcedure(InsertQualifier(handled[2]->ToString(), handled[1]->ToString()), {});
  } else {
    DeclareProcedure(name->ToString(), parameters);
  }
  return {};
}

SemRef EndProcedure(const SemRef& name, const SemRef& scopeNumber, const SemRef& parameters,
                    const SemRef& handlesClause, const SemRef& localDeclarations, SemRef statements,
                    SemRef catchClauses) {
  SemRef code =
      TranslateFunctionEnd(name, scopeNumber, parameters, handlesClause, localDeclarations,
                           std::move(statements), std::move(catchClauses));
  CloseScope();
  return code;
}

SemRef SetByRefType(SemRef parameter, const SemRef& type) {
  parameter->SetType(type->GetType());
  MarkByRefParameter(parameter);
  return parameter;
}

SemRef BeginCatch(const SemRef& name, const SemRef& type) {
  DeclareCatchVariable(name, type);
  return {};
}

SemRef AddConstant(const SemRef& name, const SemRef& value) {
  DeclareConstant(name, value);
  return {};
}

SemRef BeginClass(const SemRef& name) {
  DeclareTypeName(name);
  TranslateClassHeader(name);
  return {};
}

SemRef BeginInterface(const SemRef& name) {
  DeclareTypeName(name);
  OpenScope(ScopeKind::kClass);
  return {};
}

SemRef BeginModule(const SemRef& name) {
  DeclareTypeName(name);
  TranslateModuleHeader(name);
  return {};
}

SemRef Inherits(const SemRef& superclassName) {
  CheckInherits(superclassName);
  return {};
}

SemRef DeclareEventMember(const SemRef& name, const SemRef& type) {
  if (!CurrentContext->currentClass) {
    ReportCompileError(kErrorNoObject);
    return {};
  }
  DeclareProcedure(name->ToString(), {});    // the getter
  DeclareProcedure(name->ToString(), type);  // the setter
  return TranslateEventMember(name, type);
}

SemRef BeginHeader() {
  OpenScope(ScopeKind::kFunction);
  return {};
}

SemRef EndHeader() {
  CloseScope();
  return {};
}

SemRef IntegerConstant(std::int32_t value) {
  return MakeRef<SemConstant>(IntegerOperand(value));
}

SemRef NegateConstant(const SemRef& number) {
  const ConstValue value = number->GetValue();
  if (number->GetType().Is(TypeKind::kInteger)) {
    // The smallest Integer stays what it is.
    return IntegerConstant(static_cast<std::int32_t>(0u - value.GetInteger()));
  }
  return MakeRef<SemConstant>(ConstValue::OfDouble(-value.GetNumber(TypeKind::kDouble)),
                              TypeKind::kDouble);
}

SemRef NilConstant() {
  return MakeRef<SemConstant>(ConstValue(), TypeKind::kObject);
}

SemRef ParenthesizedValue(SemRef arguments) {
  return arguments ? arguments : MakeRef<SemList>(SimpleVector<SemRef>());
}

SemRef OneArgument(SemRef value) {
  if (!value || !Elements(value).empty()) return value;
  return MakeRef<SemList>(SimpleVector<SemRef>{std::move(value)});
}

SemRef StatementArguments(SemRef arguments) {
  return Elements(arguments).empty() ? SemRef() : arguments;
}
