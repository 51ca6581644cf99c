// Modules. Their variables lie with the global ones, under names that begin with the module's.
#include "script/base/check.h"
#include "script/translate/translators.h"

void TranslateModuleHeader(const SemRef& moduleName) {
  const ScriptString name = moduleName->ToString();
  OpenScope(ScopeKind::kGlobal, name);
  CurrentContext->currentModule = CurrentContext->programModule->FindModule(name.View());
  Check(CurrentContext->currentModule.IsValid(), "Modules");
}

SemRef TranslateEndModule(const SemRef& members) {
  CurrentContext->currentModule.Release();
  CloseScope();
  return members;
}
