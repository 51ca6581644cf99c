/*
 * Looks up declarations by name through indexes that catch up with their lists at each lookup, so
 * a declaration needs its final name before the first lookup that follows its adding.
 */
#include "script/ir/declarations.h"

#include <string>

void ClassInfo::InheritInterfaceNames(const ClassInfo& superclass) {
  // Names A and B of the superclass and an own C give A, B, C. A second call would add A and B
  // again.
  SimpleVector<ScriptString> names = superclass.mInterfaceNames;
  for (ScriptString& name : mInterfaceNames) names.Append(std::move(name));
  mInterfaceNames = std::move(names);
}

SmartRef<VariableInfo> ClassInfo::FindField(std::string_view name) const {
  return mFieldIndex.FindFirst(mFields, name);
}

FunctionList ClassInfo::FindMethods(std::string_view scriptName) const {
  return mMethodIndex.FindAll(mMethods, scriptName);
}

FunctionRef ClassInfo::FindEvent(std::string_view scriptName) const {
  return mEventIndex.FindFirst(mEvents, scriptName);
}

bool ClassInfo::ContainsName(std::string_view name) const {
  // For a member Timer this looks for the field #Timer.
  return FindField("#" + std::string(name)).IsValid();  // where its object lies
}

FunctionRef ModuleInfo::FindFunction(std::string_view linkName) const {
  return mFunctionIndex.FindFirst(mFunctions, linkName);
}

FunctionList ModuleInfo::FindFunctions(std::string_view scriptName) const {
  return mScriptNameIndex.FindAll(mFunctions, scriptName);
}

ClassRef ModuleInfo::FindClass(std::string_view name) const {
  return mClassIndex.FindFirst(mClasses, name);
}

SmartRef<ModuleInfo> ModuleInfo::FindModule(std::string_view name) const {
  return mModuleIndex.FindFirst(mModules, name);
}
