// The inside of the host: what stands behind its handles and its services.
#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "glue/host_objects.h"
#include "glue/registration.h"
#include "host/declaration.h"
#include "host/host.h"

namespace host {

struct Method {
  std::string text;  // as registered
  Declaration declaration;
  HostFunction function;
  HostFunction assignmentSetter;
};

// Fields that the host reads and writes itself have accessors like all others, which find the field
// by `parameter`.
struct Property {
  std::string name;
  std::string typeName;
  Type type;
  HostFunction getter;  // (instance, parameter) -> value
  HostFunction setter;  // (instance, parameter, value), or null
  std::uint32_t parameter;
};

// What was found for the names that were asked for, spelled as they were: searching without regard
// to case takes much longer.
struct NameHash {
  using is_transparent = void;
  std::size_t operator()(std::string_view name) const {  // few names, so that this tells enough
    return name.empty() ? 0 : name.size() * 4096 + name.front() * 64u + name.back();
  }
};
template <class Found>
using FoundByName = std::unordered_map<std::string, Found, NameHash, std::equal_to<>>;

}  // namespace host

struct HostClass {
  std::string name;
  HostClass* super = nullptr;
  const PluginClassRecord* record = nullptr;
  std::uint32_t instanceSize = sizeof(HostObject);
  std::vector<host::Method> methods;
  std::vector<host::Property> properties;
  std::vector<PluginEventRecord*> events;
  std::atomic<std::int32_t> liveInstances = 0;
  host::FoundByName<std::vector<const host::Method*>> methodsByName;
  host::FoundByName<const host::Property*> propertiesByName;
};

struct HostArray {
  std::vector<host::String> elements;
};

namespace host {

struct Runtime {
  Settings settings;
  std::vector<std::unique_ptr<HostClass>> classes;
  FoundByName<HostClass*> classesByName;
  std::vector<Method> functions;
  // An event's word, which the plug-in gives back, is its position here, counted from 1.
  std::vector<Declaration> events;
  std::atomic<std::int32_t> liveStrings = 0;
  std::function<void()> yield;
  std::vector<void*> libraries;

  std::mutex mutex;  // for what follows; plug-ins may have threads
  std::exception_ptr pending;
  std::atomic<bool> hasPending = false;  // to be asked without the mutex
  std::string debugOutput;
};

// The runtime of the host that is alive.
Runtime& Current();

// No exception can cross a plug-in. What goes wrong below it is kept, and thrown once the plug-in's
// function has returned; the first problem counts.
void KeepException(std::exception_ptr exception);
void ThrowKeptException();
template <class Action>
void Guarded(Action action) {
  try {
    action();
  } catch (...) {
    KeepException(std::current_exception());
  }
}

// Classes: classes.cpp.
HostClass* FindClass(std::string_view name);     // null if there is none
HostClass& RequireClass(std::string_view name);  // UsageError if there is none
void RegisterClass(PluginClassRecord& record);
void RegisterClassExtension(PluginClassRecord& record);
void RegisterFunction(PluginMethodRecord& record);
// The steps from `hostClass` up to `ancestor`, or -1 if it isn't one.
int DistanceTo(const HostClass* hostClass, const HostClass* ancestor);

// Memory: memory.cpp. New strings and objects have one reference.
HostString* NewString(const char* text, std::int32_t length);
void LockString(HostString* string);
void UnlockString(HostString* string);
// An instance full of zeros, for which no constructor has run.
HostObject* NewRawInstance(HostClass& hostClass);
// After the constructors of its class and its ancestors, the root's first.
HostObject* NewInstance(HostClass& hostClass);
void LockObject(HostObject* object);
void UnlockObject(HostObject* object);  // at the last reference, destructors run, the root's last

// Calls: calls.cpp.
using Arguments = std::span<const Value>;
// A global function.
Value CallFunction(std::string_view name, Arguments arguments);
// `hostClass` says where the search for the member begins; the instance may be nil.
Value CallMethod(HostClass& hostClass, HostObject* instance, std::string_view name,
                 Arguments arguments);
void AssignToMethod(HostClass& hostClass, HostObject* instance, std::string_view name,
                    Arguments arguments, const Value& value);
Value GetProperty(HostClass& hostClass, HostObject* instance, std::string_view name);
void SetProperty(HostClass& hostClass, HostObject* instance, std::string_view name,
                 const Value& value);
Object NewObject(HostClass& hostClass, Arguments arguments);

// Events: events.cpp.
void RegisterEvent(PluginEventRecord& record);
void SetHandler(HostObject* object, std::string_view event, Object::Handler handler);
void DropHandlers(HostObject* object);
// The function through which a plug-in reaches the object's handler, or null.
HostFunction FindHandler(HostObject* object, std::uint32_t eventWord);

// What the host offers: services.cpp, own_classes.cpp.
void* ResolveService(const char* name);
void RegisterOwnClasses();
HostObject* NewMemoryBlock(std::int32_t size);  // of zeros; null if it can't be made
// Of a packed bitmap in a malloc'ed block, which it takes over.
HostObject* NewPicture(void* bitmap);
std::span<std::uint8_t> BytesOf(HostObject* object);
HostString* PathOf(HostObject* folderItem);  // borrowed
[[noreturn]] void Throw(const char* exceptionClass, std::string_view message);

}  // namespace host
