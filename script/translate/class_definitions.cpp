// Classes and interfaces. What they look like is known from the class model before the source is
// translated; what stands here opens and closes them, and checks their lines.
#include "script/base/check.h"
#include "script/translate/class_functions.h"
#include "script/translate/translators.h"

namespace {

ClassRef FindClass(const SemRef& name) {
  return CurrentContext->programModule->FindClass(name->ToString().View());
}

}  // namespace

// Class name
void TranslateClassHeader(const SemRef& className) {
  OpenScope(ScopeKind::kClass, className->ToString());
  const ClassRef classInfo = FindClass(className);
  CurrentContext->currentClass = classInfo;
  if (!Check(classInfo.IsValid(), "Classes") || !classInfo->GetSuperclass()) return;
  for (const SmartRef<VariableInfo>& field : classInfo->GetSuperclass()->GetFields()) {
    // A field without a type stands in a line that is wrong, maybe further down.
    if (field->visibility == Visibility::kOwn || field->GetType().Is(TypeKind::kNone)) continue;
    CurrentContext->currentScope->DeclareAt(field->GetName(), field->GetType(), field->offset);
  }
}

// End Class: a list of functions, those that the compiler makes and the methods.
SemRef TranslateEndClass(const SemRef&, const SemRef& members) {
  const ClassRef classInfo = CurrentContext->currentClass;
  SemRef functions;
  if (classInfo) {
    functions = MakeRef<SemList>(SimpleVector<SemRef>{GenerateClassInit(*classInfo, members),
                                                      GenerateClassExit(*classInfo),
                                                      GenerateClassLookup(*classInfo)});
    NameMap<bool> done;  // a class may name an interface that its superclass has, too
    for (const ScriptString& name : classInfo->GetInterfaceNames()) {
      const ClassRef interface = CurrentContext->programModule->FindClass(name.View());
      if (!interface || !interface->isInterface || done.Find(name.View())) continue;
      done.Add(name, true);
      functions =
          ValueListAppend(std::move(functions), GenerateInterfaceLookup(*classInfo, *interface));
    }
  }
  for (const SemRef& member : Elements(members)) {
    const SemCode* const code = member ? member->AsCode() : nullptr;
    if (code && IsFunctionBlock(code->GetInstructions())) {
      functions = ValueListAppend(std::move(functions), member);
    }
  }
  CurrentContext->currentClass.Release();
  CloseScope();
  return functions;
}

// Inherits superclass
void CheckInherits(const SemRef& superclassName) {
  const ClassRef& classInfo = CurrentContext->currentClass;
  if (classInfo &&
      !EqualNames(classInfo->GetType().GetClassName().View(), superclassName->ToString().View())) {
    ReportCompileError(kErrorOtherSuperclass);
  }
  const ClassRef superclass = FindClass(superclassName);
  if (!superclass) {
    ReportCompileError(kErrorUnknownName);
  } else if (superclass->isInterface) {
    ReportCompileError(kErrorInheritsInterface);
  }
}

// Implements interface: the class must have all its methods. The code for it is made at the end of
// the class.
SemRef TranslateImplements(const SemRef& interfaceName) {
  const ClassRef& classInfo = CurrentContext->currentClass;
  const ClassRef interface = FindClass(interfaceName);
  if (!interface) {
    ReportCompileError(kErrorUnknownName);
  } else if (!interface->isInterface) {
    ReportCompileError(kErrorNotAnInterface);
  } else if (classInfo) {
    for (const FunctionRef& method : interface->GetMethods()) {
      if (method->callKind == CallKind::kVirtual && !MatchInterfaceMethod(*method, *classInfo)) {
        ReportCompileError(kErrorMethodMissing);
      }
    }
  }
  return MakeRef<SemCode>();
}

// End Interface
SemRef TranslateEndInterface(const SemRef& interfaceName) {
  const ClassRef interface = FindClass(interfaceName);
  const SemRef lookup =
      Check(interface.IsValid(), "Classes") ? GenerateClassLookup(*interface) : SemRef();
  CloseScope();
  return lookup;
}
