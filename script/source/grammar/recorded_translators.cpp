// Translators that translate nothing: each gives a text which says what the parser called it with.
// A statement is an instruction with its text, an expression a value with one.
#include "grammar/recorded_translators.h"

#include "script/translate/translators.h"

// FinishProgram replaces the whole text at the end of a program; nothing is added to it along the
// way.
std::string RecordedProgram;

namespace {

using std::string;

// Gives the text of whatever the parser hands over, calling itself for the members of lists and
// the results of code. Null becomes "-", a list gets brackets, and code without a result gets
// braces around its instructions, so a list [a, null] prints as "[a, -]".
string Text(const SemRef& value) {
  if (!value) return "-";
  if (value->IsList()) {
    string text;
    for (const SemRef& member : Elements(value)) text += (text.empty() ? "" : ", ") + Text(member);
    return "[" + text + "]";
  }
  SemCode* const code = value->AsCode();
  if (!code) return string(value->ToString().View());
  // The result has to be tried before the instructions: code made by Expression has no
  // instructions and would print as "{}".
  if (code->GetResult()) return Text(code->GetResult());
  string text;
  for (const IRInstruction& instruction : code->GetInstructions()) {
    // Reads back the operand that Statement stored. Code that holds several statements gives "{let
    // x - 1; let y - 2}".
    text += (text.empty() ? "" : "; ") + string(instruction.a.GetValue().GetText().View());
  }
  return "{" + text + "}";
}

// The text becomes the name of an identifier, and that the result of the code, so an outer
// expression gets it back through Text and builds on it: "(d * -e)" turns into "(c + (d * -e))".
SemRef Expression(const string& text) {
  return MakeRef<SemCode>(MakeRef<SemIdentifier>(ScriptString(text)));
}

// The parts become text at once, in the order given, and end up in a single instruction. Null
// parts are kept as "-", so Statement("let", x, null, 1) gives "let x - 1". The opcode only serves
// to carry the text.
template <class... Parts>
SemRef Statement(const char* name, const Parts&... parts) {
  const auto code = MakeRef<SemCode>();
  string text = name;
  ((text += " " + Text(parts)), ...);
  code->Emit(IROpcode::Debug, NameOperand(ScriptString(text)));
  return code;
}

}  // namespace

// Error 11 for a name that begins with "bad", so that a test can say when the parse ends.
SemRef TranslateIdentifier(const SemRef& name, const SemRef& arguments, bool valueUsed) {
  if (name->ToString().View().starts_with("bad")) ReportCompileError(kErrorUnknownName);
  // A call whose value is unused has to be a statement, or it would leave no instruction to print.
  // Foo 1, 2 gives "call Foo [1, 2]".
  if (!valueUsed) return Statement("call", name, arguments);
  return Expression(Text(name) + (arguments ? "(" + Text(arguments) + ")" : ""));
}
SemRef TranslateMemberCall(SemRef object, const SemRef& member, const SemRef& arguments,
                           bool valueUsed) {
  if (!valueUsed) return Statement("call", object, member, arguments);
  return Expression(Text(object) + "." + Text(member) +
                    (arguments ? "(" + Text(arguments) + ")" : ""));
}
SemRef TranslateBinaryOperator(SemRef left, BinaryOperator operation, SemRef right) {
  // Indexed by the value of BinaryOperator, so the signs must stand in the order of that enum, and
  // a new operator needs its sign here.
  const char* const signs[] = {"+", "-", "*", "/", "\\", "Mod", "=", "<>", "<", "<=", ">", ">="};
  return Expression("(" + Text(left) + " " + signs[static_cast<int>(operation)] + " " +
                    Text(right) + ")");
}
SemRef TranslateAnd(SemRef left, SemRef right) {
  return Expression("(" + Text(left) + " And " + Text(right) + ")");
}
SemRef TranslateOr(SemRef left, SemRef right) {
  return Expression("(" + Text(left) + " Or " + Text(right) + ")");
}
// Adds no parentheses of its own; the operand shows how far Not reaches. Not a = b gives "(Not a =
// b)", where Not takes a alone, while a comparison as operand would give "Not (a = b)".
SemRef TranslateNot(SemRef value) {
  return Expression("Not " + Text(value));
}
SemRef TranslateNegate(SemRef value) {
  return Expression("-" + Text(value));
}
SemRef TranslateStringLiteral(const SemRef& literal) {
  return literal;
}
SemRef TranslateNew(const SemRef& classType, const SemRef& arguments) {
  return Expression("New " + Text(classType) + (arguments ? "(" + Text(arguments) + ")" : ""));
}
// For IsA Object the class name comes in as null and prints as "-".
SemRef TranslateIsA(const SemRef& object, const SemRef& className) {
  return Expression("(" + Text(object) + " IsA " + Text(className) + ")");
}
SemRef TranslateClassReference(const SemRef& className) {
  return Expression("Class " + Text(className));
}
SemRef TranslateSelf() {
  return Expression("Self");
}
SemRef TranslateMe() {
  return Expression("Me");
}
SemRef TranslateSuper() {
  return Expression("Super");
}

SemRef TranslateDimStatement(const SemRef& names, const SemRef& type) {
  return Statement("dim", names, type);
}
// Hands back the name alone; the value is dropped and doesn't show in the text.
SemRef DeclareConstant(const SemRef& name, const SemRef&) {
  return name;
}
// The array type is set on the name itself and doesn't print, so d() As Integer shows as plain d.
SemRef DeclareArrayVariable(const SemRef& name, const SemRef& type) {
  name->SetType(TypeDescriptor::Array(type->GetType(), 1));
  return name;
}
// Token 271 gives String and every other token Integer, so no further types can be told apart in
// the text. The type is set besides the name because DeclareParameter and DeclareArrayVariable
// read it with GetType.
SemRef TypeKeywordValue(std::int32_t token) {
  SemRef type = MakeRef<SemIdentifier>(token == 271 ? "String" : "Integer");
  type->SetType(token == 271 ? TypeKind::kString : TypeKind::kInteger);
  return type;
}
// Nothing is looked up, so a test can use a class that it never declares.
SemRef ResolveClassType(const SemRef& className) {
  className->SetType({TypeKind::kObject, className->ToString()});
  return className;
}

SemRef TranslateAssignment(const SemRef& name, const SemRef& indexes, const SemRef& value) {
  return Statement("let", name, indexes, value);
}
SemRef TranslateMemberAssignment(const SemRef& object, const SemRef& member, const SemRef& indexes,
                                 const SemRef& value) {
  return Statement("let", object, member, indexes, value);
}
SemRef TranslateRedim(const SemRef& name, const SemRef& bounds) {
  return Statement("redim", name, bounds);
}
SemRef TranslateDebugPrint(const SemRef& value) {
  return Statement("debug", value);
}
SemRef TranslateIf(const SemRef& condition, SemRef thenStatements, SemRef elseIfClauses,
                   SemRef elseStatements) {
  return Statement("if", condition, thenStatements, elseIfClauses, elseStatements);
}
SemRef TranslateElseIf(const SemRef& condition, SemRef statements) {
  return Statement("elseif", condition, statements);
}
// The conditions stand on either side of the statements, so "do a - b" has one at the top and one
// at the bottom, and "do - - -" has neither.
SemRef TranslateDoLoop(const SemRef& topCondition, SemRef statements,
                       const SemRef& bottomCondition) {
  return Statement("do", topCondition, statements, bottomCondition);
}
SemRef TranslateWhile(const SemRef& condition, SemRef statements) {
  return Statement("while", condition, statements);
}
// The step comes before the statements: "for i 1 9 2 -" has step 2 and an empty body, "for down i
// 9 1 - {exit}" no step.
SemRef TranslateFor(const SemRef& counter, const SemRef& start, bool isDownward, SemRef end,
                    SemRef step, SemRef statements) {
  return Statement(isDownward ? "for down" : "for", counter, start, end, step, statements);
}
SemRef TranslateForEach(const SemRef& variable, const SemRef& array, SemRef statements) {
  return Statement("each", variable, array, statements);
}
SemRef TranslateSelectCase(const SemRef& selector) {
  return Statement("select", selector);
}
SemRef TranslateCaseClause(SemRef value, SemRef statements) {
  return Statement("case", value, statements);
}
// The header is the statement from TranslateSelectCase, so it prints inside this one as "{select
// a}".
SemRef TranslateEndSelect(SemRef header, SemRef clauses, SemRef elseStatements) {
  return Statement("end", header, clauses, elseStatements);
}
SemRef TranslateExit() {
  return Statement("exit");
}
SemRef TranslateGoTo(const SemRef& label) {
  return Statement("goto", label);
}
SemRef TranslateLabel(const SemRef& label) {
  return Statement("label", label);
}
SemRef TranslateReturn(const SemRef& value) {
  return Statement("return", value);
}
SemRef TranslateRaise(const SemRef& exception) {
  return Statement("raise", exception);
}
SemRef EndStatement(SemRef statement) {
  return statement;
}

void DeclareSelfParameter() {}
// A default value is put behind its name in the list, so b = -2 gives b, -2. The type goes on the
// name, which MarkByRefParameter relies on when it wraps the type already there.
SemRef DeclareParameter(const SemRef& name, const SemRef& type, const SemRef& defaultValue) {
  name->SetType(type->GetType());
  return defaultValue ? ValueListAppend(name, defaultValue) : name;
}
void MarkByRefParameter(const SemRef& parameter) {
  parameter->SetType(TypeDescriptor::ByRef(parameter->GetType()));
}
// The empty code has neither result nor instructions and prints as "{}", which gives "[{}, w, E]".
SemRef TranslateHandlesClause(const SemRef& member, const SemRef& event) {
  return MakeRef<SemList>(SimpleVector<SemRef>{MakeRef<SemCode>(), member, event});
}
void DeclareCatchVariable(const SemRef& name, const SemRef&) {
  DeclareVariable(name);
}
SemRef TranslateCatch(SemRef statements, const SemRef& name, const SemRef& type) {
  return Statement("catch", name, type, statements);
}
// The second argument is dropped, so a Function and a Sub both print as "procedure" and a return
// type doesn't show.
SemRef TranslateFunctionEnd(const SemRef& name, const SemRef&, const SemRef& parameters,
                            const SemRef& handlesClause, const SemRef& localDeclarations,
                            SemRef statements, SemRef catchClauses) {
  return Statement("procedure", name, parameters, handlesClause, localDeclarations, statements,
                   catchClauses);
}

// Scopes are really opened and closed here, not just recorded, because the checks for double names
// need them: F in a class must not clash with F outside. TranslateEndClass has to undo both the
// scope and currentClass.
void TranslateClassHeader(const SemRef& className) {
  OpenScope(ScopeKind::kClass);
  CurrentContext->currentClass = MakeRef<ClassInfo>();
  CurrentContext->currentClass->SetName(className->ToString());
}
SemRef TranslateEndClass(const SemRef& className, const SemRef& members) {
  CloseScope();
  CurrentContext->currentClass = {};
  return Statement("class", className, members);
}
// Does nothing, so Inherits B leaves no trace in the text and B need not exist.
void CheckInherits(const SemRef&) {}
SemRef TranslateImplements(const SemRef& interfaceName) {
  return Statement("implements", interfaceName);
}
SemRef TranslateEventMember(const SemRef& name, const SemRef& type) {
  return Statement("withevents", name, type);
}
// Only the name is recorded; the methods of an interface don't show.
SemRef TranslateEndInterface(const SemRef& interfaceName) {
  CloseScope();
  return Statement("interface", interfaceName);
}
// The counterpart of TranslateClassHeader, with a global scope that bears the module's name;
// TranslateEndModule closes it and clears currentModule.
void TranslateModuleHeader(const SemRef& moduleName) {
  OpenScope(ScopeKind::kGlobal, moduleName->ToString());
  CurrentContext->currentModule = MakeRef<ModuleInfo>();
  CurrentContext->currentModule->SetName(moduleName->ToString());
}
SemRef TranslateEndModule(const SemRef& members) {
  CloseScope();
  CurrentContext->currentModule = {};
  return Statement("module", members);
}

void FinishProgram(const SemRef& declarations, const SemRef& statements) {
  RecordedProgram = (declarations ? Text(declarations) + " " : "") + Text(statements);
}
