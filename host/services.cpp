// The services that plug-ins look up by name. They are called from plug-ins: nothing may be thrown
// out of them.

#include <cstdlib>
#include <cstring>

#include "host/runtime.h"

namespace host {
namespace {

// Runs the action and returns its result, or a zero if it throws.
template <class Action>
auto Kept(Action action) {
  // Set to zero beforehand, so that this is what the plug-in receives when the action throws
  // before assigning.
  decltype(action()) result{};
  Guarded([&] { result = action(); });
  return result;
}

// The plug-in gets no answer here: the error is kept and comes out once its function has returned.
void RegisterPluginVersion(std::int32_t version) {
  if (version != 5) {
    Guarded([] { throw UsageError("the plug-in speaks another version of the interface"); });
  }
}

void PluginRegisterClass(PluginClassRecord* record) {
  Guarded([&] { RegisterClass(*record); });
}

void PluginRegisterClassExtension(PluginClassRecord* record) {
  Guarded([&] { RegisterClassExtension(*record); });
}

void PluginRegisterMethod(PluginMethodRecord* record) {
  Guarded([&] { RegisterFunction(*record); });
}

double KeskGetKSVersion() {
  return Current().settings.version;
}

HostBoolean KeskinRuntime() {
  return Current().settings.builtProgram;
}

void KeskYieldToKS() {
  Guarded([] {
    // Calling an empty std::function would itself throw, so a host without an action is passed
    // over.
    if (Current().yield) Current().yield();
  });
}

// This host sets no limit: a thread's stack ends where the operating system says.
std::uint32_t KeskGetStackLimit() {
  return 0;
}

void KeskInitStackChecker(std::uint32_t) {}

// Locked because plug-ins may write from several threads. No line end is added; those in the
// output are the plug-in's own.
void KeskDebugOutput(const char* text) {
  std::lock_guard lock(Current().mutex);
  Current().debugOutput += text;
}

const char* StringGetCString(HostString* string) {
  return HostStringText(string);
}

// An unknown class gives null without an exception, so a plug-in can test for it. Otherwise the
// plug-in receives the new instance's one reference.
HostObject* PluginNewInstance(const char* className) {
  return Kept([&]() -> HostObject* {
    HostClass* hostClass = FindClass(className);
    return hostClass ? NewInstance(*hostClass) : nullptr;
  });
}

// The throw gets no further than Guarded, so this returns and the plug-in's code runs on; the
// caller sees the exception when the plug-in's function is done. Adopt takes over the plug-in's
// reference, which it must not unlock again. If another exception is already kept, that one
// counts.
void RuntimeRaiseException(HostObject* exception) {
  Guarded([&] {
    if (exception) throw RaisedException(Object::Adopt(exception));
  });
}

HostObject* newMemoryBlock(std::int32_t size) {
  return Kept([&] { return NewMemoryBlock(size); });
}

// The pointer is borrowed and valid as long as the block lives. The class isn't checked, so the
// caller must pass a MemoryBlock or nil.
std::uint8_t* memoryBlockGetPtr(HostObject* memoryBlock) {
  return memoryBlock ? static_cast<HostMemoryBlock*>(memoryBlock)->data : nullptr;
}

std::int32_t memoryBlockGetSize(HostObject* memoryBlock) {
  return memoryBlock ? static_cast<HostMemoryBlock*>(memoryBlock)->size : 0;
}

HostObject* KeskBuildPictureFromDIB(void* bitmap, std::uint32_t takeOver) {
  // The result type is spelled out because the returns differ: a null pointer constant and an
  // object.
  return Kept([&]() -> HostObject* {
    if (!bitmap) return nullptr;
    // Checked before the picture is made, so after a refusal the bitmap still belongs to the
    // plug-in.
    if (takeOver != 1) throw UsageError("this host takes a picture's bitmap over, or refuses it");
    return NewPicture(bitmap);
  });
}

// The description is cleared first, so that a nil, or an object that isn't a picture, leaves it
// empty. The bitmap isn't copied: the pointer leads into the picture itself.
void lockPictureDescription(HostObject* picture, PictureDescription* description) {
  *description = {};
  Guarded([&] {
    if (picture) description->bitmap = BytesOf(picture).data();
  });
}

// Locking took no reference and made no copy, so there is nothing to give back.
void unlockPictureDescription(HostObject*) {}

// The highest index, not the count: three elements give 2. An empty array and a null one both give
// -1.
std::int32_t RuntimeUBound(HostArray* array) {
  return array ? static_cast<std::int32_t>(array->elements.size()) - 1 : -1;
}

HostString* RuntimeDirectReadStringArray(HostArray* array, std::int32_t index) {
  // This covers the null array too: its bound is -1, so an index from 0 up is too large and the
  // array isn't touched.
  if (index < 0 || index > RuntimeUBound(array)) return nullptr;
  // The copy adds a reference and Release passes it to the plug-in, which has to unlock it.
  return String(array->elements[static_cast<std::size_t>(index)]).Release();
}

// The members of a class are its own and then those that it inherits.
template <class Member>
const Member* FindMember(HostClass* hostClass, std::vector<Member> HostClass::*members,
                         std::int32_t index) {
  if (index < 0) return nullptr;
  auto position = static_cast<std::size_t>(index);
  // With 2 members in the class and 5 in its parent, index 3 misses the first list, becomes 3 - 2
  // = 1 and finds the parent's second member. An index past the root's last member ends in null.
  for (; hostClass; hostClass = hostClass->super) {
    const std::vector<Member>& own = hostClass->*members;
    if (position < own.size()) return &own[position];
    position -= own.size();
  }
  return nullptr;
}

template <class Member>
std::int32_t CountMembers(HostClass* hostClass, std::vector<Member> HostClass::*members) {
  std::size_t count = 0;
  // Counts along the same path that FindMember walks, so the indices from 0 to the count less one
  // are those that it finds. A name repeated in a subclass counts again.
  for (; hostClass; hostClass = hostClass->super) count += (hostClass->*members).size();
  return static_cast<std::int32_t>(count);
}

// As the script language declares a method: "Function Find(what As String) As Integer".
std::string ScriptDeclaration(const Method& method) {
  std::string text = method.text;
  // The trailing spaces matter: without them a method called "Subtract" would pass for a finished
  // declaration.
  for (std::string_view start : {"Public ", "Private ", "Protected ", "Sub ", "Function "}) {
    if (SameName(std::string_view(text).substr(0, start.size()), start)) return text;
  }
  if (text.find('(') == text.npos) {
    // The parentheses go right behind the name, not at the end, because a result type may follow:
    // "Count as Integer" becomes "Count() as Integer".
    std::size_t name = text.find(method.declaration.name);
    text.insert(name + method.declaration.name.size(), "()");
  }
  bool hasResult = method.declaration.result.kind != Kind::kNone;
  return (hasResult ? "Function " : "Sub ") + text;
}

HostString* Text(const std::string& text) {
  return String(text).Release();
}

std::int32_t KeskCountClassMethods(HostClass* hostClass) {
  return CountMembers(hostClass, &HostClass::methods);
}

// The out parameters are written only if the index is found. The declaration comes with a
// reference that the plug-in must give back.
HostBoolean KeskGetClassMethod(HostClass* hostClass, std::int32_t index, HostFunction* function,
                               HostString** declaration) {
  const Method* method = FindMember(hostClass, &HostClass::methods, index);
  if (!method) return false;
  *function = method->function;
  *declaration = Text(ScriptDeclaration(*method));
  return true;
}

std::int32_t KeskCountClassProperties(HostClass* hostClass) {
  return CountMembers(hostClass, &HostClass::properties);
}

// The setter is null for a read-only property; the declaration doesn't mention that. The parameter
// has to be handed to the accessors, since it tells them which field is meant.
HostBoolean KeskGetClassProperty(HostClass* hostClass, std::int32_t index, HostFunction* getter,
                                 HostFunction* setter, std::uint32_t* parameter,
                                 HostString** declaration) {
  const Property* property = FindMember(hostClass, &HostClass::properties, index);
  if (!property) return false;
  *getter = property->getter;
  *setter = property->setter;
  *parameter = property->parameter;
  *declaration = Text(property->name + " As " + property->typeName);
  return true;
}

struct NamedService {
  const char* name;
  HostFunction function;
};

// The entries share one function type, so the compiler can't check them against what a plug-in
// expects. Changing a name or signature breaks the plug-ins that look it up.
const NamedService kServices[] = {
    {"RegisterPluginVersion", Entry(RegisterPluginVersion)},
    {"PluginRegisterClass", Entry(PluginRegisterClass)},
    {"PluginRegisterClassExtension", Entry(PluginRegisterClassExtension)},
    {"PluginRegisterMethod", Entry(PluginRegisterMethod)},
    {"KeskGetKSVersion", Entry(KeskGetKSVersion)},
    {"KeskinRuntime", Entry(KeskinRuntime)},
    {"KeskYieldToKS", Entry(KeskYieldToKS)},
    {"KeskGetStackLimit", Entry(KeskGetStackLimit)},
    {"KeskInitStackChecker", Entry(KeskInitStackChecker)},
    {"KeskDebugOutput", Entry(KeskDebugOutput)},
    {"KeskBuildString", Entry(NewString)},
    {"KeskLockString", Entry(LockString)},
    {"KeskUnlockString", Entry(UnlockString)},
    {"StringGetCString", Entry(StringGetCString)},
    {"PluginNewInstance", Entry(PluginNewInstance)},
    {"KeskLockObject", Entry(LockObject)},
    {"KeskUnlockObject", Entry(UnlockObject)},
    {"RuntimeRaiseException", Entry(RuntimeRaiseException)},
    {"GetEventInstance", Entry(FindHandler)},
    {"KeskpathFromFolderItem", Entry(PathOf)},
    {"newMemoryBlock", Entry(newMemoryBlock)},
    {"memoryBlockGetPtr", Entry(memoryBlockGetPtr)},
    {"memoryBlockGetSize", Entry(memoryBlockGetSize)},
    {"KeskBuildPictureFromDIB", Entry(KeskBuildPictureFromDIB)},
    {"lockPictureDescription", Entry(lockPictureDescription)},
    {"unlockPictureDescription", Entry(unlockPictureDescription)},
    {"RuntimeUBound", Entry(RuntimeUBound)},
    {"RuntimeDirectReadStringArray", Entry(RuntimeDirectReadStringArray)},
    {"KeskCountClassMethods", Entry(KeskCountClassMethods)},
    {"KeskGetClassMethod", Entry(KeskGetClassMethod)},
    {"KeskCountClassProperties", Entry(KeskCountClassProperties)},
    {"KeskGetClassProperty", Entry(KeskGetClassProperty)},
};

}  // namespace

void* ResolveService(const char* name) {
  // Asked at each lookup, so a change of the setting affects later lookups, but a pointer already
  // handed out keeps working.
  if (Current().settings.missingServices.contains(name)) return nullptr;
  for (const NamedService& service : kServices) {
    // The spelling must match exactly, case included; an unknown name gives null, just like a
    // missing service.
    if (std::strcmp(service.name, name) == 0) return reinterpret_cast<void*>(service.function);
  }
  return nullptr;
}

}  // namespace host
