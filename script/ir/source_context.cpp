/*
 * Holds the state of the one compilation in progress and lets the translators declare and find
 * names, make temporaries and labels, and report errors. BeginParse must come first: the rest
 * works through CurrentContext, and much of it follows that pointer without a test. Scopes are
 * linked to their parents. OpenScope goes one level in and CloseScope one level out, while the
 * context's list keeps closed scopes too, so their numbers stay good.
 */
#include "script/ir/source_context.h"

#include "script/base/check.h"

namespace {

std::int32_t currentLine;
bool hasReportedError;
// Runs on from one compilation to the next, as BeginParse doesn't reset it.
std::uint32_t temporaryCount;

}  // namespace

SrcContext* CurrentContext;

SrcContext::SrcContext() : currentScope(MakeRef<Scope>(ScopeKind::kGlobal, "", nullptr)) {
  scopes.Append(currentScope);
}

SrcContext::~SrcContext() {
  if (CurrentContext == this) CurrentContext = nullptr;
}

void BeginParse(SrcContext& context) {
  CurrentContext = &context;
  // Errors that the context already holds stay in its list; only the flag starts anew.
  hasReportedError = false;
}

std::int32_t CurrentLine() {
  return currentLine;
}

void SetCurrentLine(std::int32_t line) {
  currentLine = line;
}

void ReportParserError(std::uint8_t number) {
  // Leaves hasReportedError alone, so after a mere parser error HasReportedError still gives
  // false.
  if (Check(CurrentContext, "grammar.tab")) {
    CurrentContext->errors.Append({number, CurrentLine()});
  }
}

void ReportCompileError(std::uint8_t number, std::int32_t line) {
  if (Check(CurrentContext, "grammar.tab")) CurrentContext->errors.Append({number, line});
  hasReportedError = true;
}

bool HasReportedError() {
  return hasReportedError;
}

void DeclareVariable(const SemRef& name) {
  Scope& scope = *CurrentContext->currentScope;
  // The class model has laid out the fields, for others use them, too.
  const ClassRef& owner = CurrentContext->currentClass;
  const SmartRef<VariableInfo> field = scope.GetKind() == ScopeKind::kClass && owner
                                           ? owner->FindField(name->ToString().View())
                                           : SmartRef<VariableInfo>();
  // Without a field record, the scope itself chooses the place.
  const SmartRef<Symbol> symbol =
      field ? scope.DeclareAt(name->ToString(), name->GetType(), field->offset)
            : scope.Declare(name->ToString(), name->GetType());
  if (name->IsIdentifier()) static_cast<SemIdentifier&>(*name).SetSymbol(symbol);
}

SemRef DeclareUnique(const SemRef& name) {
  const Scope* where = nullptr;
  CurrentContext->currentScope->Lookup(name->ToString().View(), &where);
  // A name found in an outer scope may be declared again here and then hides that one.
  if (where == CurrentContext->currentScope.Get()) {
    ReportCompileError(kErrorDeclaredTwice);
  } else {
    DeclareVariable(name);
  }
  return name;
}

SemRef LookupIdentifier(const SemRef& name) {
  const SmartRef<Symbol> symbol = CurrentContext->currentScope->Lookup(name->ToString().View());
  return symbol ? MakeRef<SemSymbol>(symbol) : SemRef();
}

SemRef NewTemporary(const TypeDescriptor& type, const char* base, Ownership ownership) {
  // With the base "text" and a count of 7, the name becomes text[#7].
  ScriptString name = base;
  name.Append("[#");
  name.Append(IntegerToString(static_cast<std::int32_t>(temporaryCount++)).View());
  name.Append("]");
  return MakeRef<SemSymbol>(CurrentContext->currentScope->DeclareHidden(name, type, ownership));
}

std::int32_t OpenScope(ScopeKind kind, const ScriptString& name) {
  SrcContext& context = *CurrentContext;
  context.currentScope = MakeRef<Scope>(kind, name, context.currentScope);
  context.scopes.Append(context.currentScope);
  if (kind == ScopeKind::kFunction) {
    // Comes before any other declaration in the new scope, which puts the slot first.
    context.currentScope->exceptionSlot =
        context.currentScope->DeclareHidden("exception", TypeKind::kObject, Ownership::kBorrowed);
  }
  // The index of the scope just appended: 1 for the first one after the global scope.
  return context.scopes.Count() - 1;
}

void CloseScope() {
  // The global scope has no parent and stays current.
  if (Check(CurrentContext->currentScope->GetParent().IsValid(), "SymbolUtilities")) {
    CurrentContext->currentScope = CurrentContext->currentScope->GetParent();
  }
}

IROperand NewLabel() {
  return IntegerOperand(CurrentContext->nextLabel++);
}

void PatchExitJumps(IRCode& code, const IROperand& label) {
  code.PatchJumps(kExitMarker, label);
}

void PatchReturnJumps(IRCode& code, const IROperand& label) {
  code.PatchJumps(kReturnMarker, label);
}
