// The class model of a program: what it declares, together with the built-in functions and classes
// and the members of the context object. The declaration miner fills it before the program is
// translated.
#pragma once

#include <string_view>
#include <unordered_map>

#include "script/base/name_map.h"
#include "script/base/simple_vector.h"
#include "script/base/smart_ref.h"
#include "script/ir/types.h"

class DeclarationInfo : public Counted {
 public:
  virtual ~DeclarationInfo() = default;
  // As the code refers to the declaration: a function's link name, otherwise the name in the
  // source.
  const ScriptString& GetName() const { return mName; }
  // Not once it has been looked up in a list.
  void SetName(const ScriptString& name) { mName = name; }

 private:
  ScriptString mName;
};

class TypedInfo : public DeclarationInfo {
 public:
  const TypeDescriptor& GetType() const { return mType; }
  void SetType(const TypeDescriptor& type) { mType = type; }

 private:
  TypeDescriptor mType;
};

enum class Visibility : std::uint8_t {
  kPublic,
  kPrivate,
  kOwn,  // and never handed down to a subclass
};

class MemberInfo : public TypedInfo {
 public:
  Visibility visibility = Visibility::kPublic;
};

class VariableInfo : public MemberInfo {
 public:
  std::int32_t offset = 0;  // of a field, from the end of the object's head
};

enum class ParameterMode : std::uint8_t {
  kPlain,
  kOptional,  // its value is passed when the argument is left out
  kBound,     // its value is passed without an argument in the call
};

class ParameterInfo : public TypedInfo {
 public:
  ParameterMode mode = ParameterMode::kPlain;
  const ConstValue& GetValue() const { return mValue; }
  void SetValue(const ConstValue& value) { mValue = value; }

 private:
  ConstValue mValue;
};

enum class CallKind : std::uint8_t {
  kDirect,   // by link name: functions of the script, methods without a slot, built-ins
  kVirtual,  // through the object's method table; the slot is the place there
  kEvent,    // through the object's event entries; the slot is the event's number
  kHost,     // a member of the context object; the slot is its address
};

// A function, method or event. The type is that of the result; a Sub has none.
class FunctionInfo : public MemberInfo {
 public:
  CallKind callKind = CallKind::kDirect;
  std::uint32_t slot = 0;
  bool isOverridden = false;  // by a method of a subclass
  // A routine of the run-time library: calls of it never reach a procedure of the script that has
  // the same link name.
  bool isBuiltIn = false;

  // In the order of the call; the hidden "self" of a method comes first.
  const SimpleVector<SmartRef<ParameterInfo>>& GetParameters() const { return mParameters; }
  void AddParameter(SmartRef<ParameterInfo> parameter) { mParameters.Append(std::move(parameter)); }
  void InsertParameter(std::int32_t index, SmartRef<ParameterInfo> parameter) {
    mParameters.Insert(index, std::move(parameter));
  }

  // As the source calls it; overloads share it.
  const ScriptString& GetScriptName() const { return mScriptName; }
  void SetScriptName(const ScriptString& name) { mScriptName = name; }

 private:
  SimpleVector<SmartRef<ParameterInfo>> mParameters;
  ScriptString mScriptName;
};

using FunctionRef = SmartRef<FunctionInfo>;
using FunctionList = SimpleVector<FunctionRef>;

// Finds the declarations of a list by name without going through them all. The list only grows, at
// its end, and a name must not change once a lookup has seen it.
template <class Info, auto GetKey>
class DeclarationIndex {
 public:
  // The first of that name, or an empty handle.
  SmartRef<Info> FindFirst(const SimpleVector<SmartRef<Info>>& list, std::string_view name) {
    Update(list);
    const auto place = mPlaces.find(name);
    return place == mPlaces.end() ? SmartRef<Info>() : list[place->second[0]];
  }
  // All of that name, in the order of the list.
  SimpleVector<SmartRef<Info>> FindAll(const SimpleVector<SmartRef<Info>>& list,
                                       std::string_view name) {
    Update(list);
    SimpleVector<SmartRef<Info>> found;
    const auto place = mPlaces.find(name);
    if (place == mPlaces.end()) return found;
    for (const std::int32_t index : place->second) found.Append(list[index]);
    return found;
  }

 private:
  void Update(const SimpleVector<SmartRef<Info>>& list) {
    for (; mIndexed < list.Count(); mIndexed++) {
      const ScriptString& name = ((*list[mIndexed]).*GetKey)();
      mPlaces[name.View()].Append(mIndexed);
    }
  }

  std::unordered_map<std::string_view, SimpleVector<std::int32_t>, NameHash, NameEqual> mPlaces;
  std::int32_t mIndexed = 0;
};

// Says that a method of the class handles an event.
struct EventBinding {
  ScriptString eventName;
  ScriptString handler;  // the method's link name
  ScriptString source;   // the WithEvents member that raises it; empty for the object's own event
};

// A class or an interface. Its type is an object of the superclass that it names. Lists hold the
// own declarations first; the miner then adds what is inherited, and counts and sizes include that.
class ClassInfo : public TypedInfo {
 public:
  bool isInterface = false;
  bool isBuiltIn = false;
  std::int32_t dataSize = 0;  // of an object's fields
  // Whether __Init and __Exit have anything to do. Known once the class has been translated.
  bool needsInit = true;
  bool needsExit = true;
  std::int32_t slotCount = 0;  // of the method table
  std::int32_t eventCount = 0;

  const SimpleVector<SmartRef<VariableInfo>>& GetFields() const { return mFields; }
  const FunctionList& GetMethods() const { return mMethods; }
  const FunctionList& GetEvents() const { return mEvents; }
  const SimpleVector<EventBinding>& GetBindings() const { return mBindings; }
  const SimpleVector<ScriptString>& GetInterfaceNames() const { return mInterfaceNames; }
  const SimpleVector<ScriptString>& GetWithEventsNames() const { return mWithEventsNames; }
  const SmartRef<ClassInfo>& GetSuperclass() const { return mSuperclass; }

  void AddField(SmartRef<VariableInfo> field) { mFields.Append(std::move(field)); }
  void AddMethod(FunctionRef method) { mMethods.Append(std::move(method)); }
  void AddEvent(FunctionRef event) { mEvents.Append(std::move(event)); }
  void AddBinding(EventBinding binding) { mBindings.Append(std::move(binding)); }
  void AddInterfaceName(const ScriptString& name) { mInterfaceNames.Append(name); }
  // Those of the superclass come first.
  void InheritInterfaceNames(const ClassInfo& superclass);
  void AddWithEventsName(const ScriptString& name) { mWithEventsNames.Append(name); }
  void SetSuperclass(SmartRef<ClassInfo> superclass) { mSuperclass = std::move(superclass); }

  // Each looks at the lists of this class alone.
  SmartRef<VariableInfo> FindField(std::string_view name) const;
  FunctionList FindMethods(std::string_view scriptName) const;
  FunctionRef FindEvent(std::string_view scriptName) const;
  // Whether it is a WithEvents member.
  bool ContainsName(std::string_view name) const;

 private:
  SimpleVector<SmartRef<VariableInfo>> mFields;
  FunctionList mMethods;
  FunctionList mEvents;
  SimpleVector<EventBinding> mBindings;
  SimpleVector<ScriptString> mInterfaceNames;
  SimpleVector<ScriptString> mWithEventsNames;
  SmartRef<ClassInfo> mSuperclass;
  mutable DeclarationIndex<VariableInfo, &VariableInfo::GetName> mFieldIndex;
  mutable DeclarationIndex<FunctionInfo, &FunctionInfo::GetScriptName> mMethodIndex;
  mutable DeclarationIndex<FunctionInfo, &FunctionInfo::GetScriptName> mEventIndex;
};

using ClassRef = SmartRef<ClassInfo>;

// A module, or the program's top level.
class ModuleInfo : public DeclarationInfo {
 public:
  const SimpleVector<SmartRef<VariableInfo>>& GetVariables() const { return mVariables; }
  const FunctionList& GetFunctions() const { return mFunctions; }
  const SimpleVector<ClassRef>& GetClasses() const { return mClasses; }

  void AddVariable(SmartRef<VariableInfo> variable) { mVariables.Append(std::move(variable)); }
  void AddFunction(FunctionRef function) { mFunctions.Append(std::move(function)); }
  void AddClass(ClassRef added) { mClasses.Append(std::move(added)); }
  void AddModule(SmartRef<ModuleInfo> module) { mModules.Append(std::move(module)); }

  // Each looks at the lists of this module alone.
  FunctionRef FindFunction(std::string_view linkName) const;
  FunctionList FindFunctions(std::string_view scriptName) const;
  ClassRef FindClass(std::string_view name) const;
  SmartRef<ModuleInfo> FindModule(std::string_view name) const;

 private:
  SimpleVector<SmartRef<VariableInfo>> mVariables;
  FunctionList mFunctions;
  SimpleVector<ClassRef> mClasses;
  SimpleVector<SmartRef<ModuleInfo>> mModules;
  mutable DeclarationIndex<FunctionInfo, &FunctionInfo::GetName> mFunctionIndex;
  mutable DeclarationIndex<FunctionInfo, &FunctionInfo::GetScriptName> mScriptNameIndex;
  mutable DeclarationIndex<ClassInfo, &ClassInfo::GetName> mClassIndex;
  mutable DeclarationIndex<ModuleInfo, &ModuleInfo::GetName> mModuleIndex;
};
