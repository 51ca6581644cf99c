/*
 * Forwards calls to functions of the host that are looked up by name at their first use. A wrapper
 * keeps the service's name and signature in a function-local static Service, which asks
 * FindHostService for the address, remembers it and calls it. FindHostService asks the resolver
 * that SetHostResolver stored, so a wrapper called before that has nothing to call and gives an
 * empty result. Only addresses that were found are remembered, which lets a service turn up later.
 * The two RaiseHostException functions have no service of their own and combine other wrappers.
 */
#include "glue/host_services.h"

#include <atomic>
#include <cstring>

#include "glue/host_resolver.h"

namespace {

// A new resolver affects later lookups only: a Service that has found its address keeps it and
// doesn't ask again.
std::atomic<HostResolver> hostResolver = nullptr;

// A service of the host, looked up when first called. Threads that get there together look it up
// twice and store the same address.
template <class Signature>
class Service;

// Splits a function type such as double() into result and arguments, so that a wrapper states the
// service's signature once and both the cast and the call follow it.
template <class Result, class... Arguments>
class Service<Result(Arguments...)> {
 public:
  // Keeps the pointer, not a copy, so the name must outlive the object; the wrappers pass
  // literals. Being constexpr, it lets their statics be initialized before any thread can call
  // them.
  constexpr explicit Service(const char* name) : mName(name) {}

  Result operator()(Arguments... arguments) {
    // Relaxed order is enough, because the address is all that threads share here: no other data
    // is published along with it.
    Function* function = mFunction.load(std::memory_order_relaxed);
    if (!function) {
      function = reinterpret_cast<Function*>(FindHostService(mName));
      // Result() is 0, false or null, and also valid for void. Nothing is stored on this path, so
      // the next call asks the resolver again.
      if (!function) return Result();
      mFunction.store(function, std::memory_order_relaxed);
    }
    // Nothing compares the signature with the host's function. If the template argument of a
    // Service is wrong, the call still compiles and passes the wrong words.
    return function(arguments...);
  }

 private:
  using Function = Result(Arguments...);
  const char* mName;
  std::atomic<Function*> mFunction = nullptr;
};

}  // namespace

void SetHostResolver(HostResolver resolver) {
  hostResolver = resolver;
}

void* FindHostService(const char* name) {
  // One copy serves both the test and the call, so a resolver set by another thread in between
  // can't make them differ.
  HostResolver resolver = hostResolver;
  return resolver ? resolver(name) : nullptr;
}

void PluginRegisterClass(PluginClassRecord* record) {
  static Service<void(PluginClassRecord*)> service("PluginRegisterClass");
  service(record);
}

void PluginRegisterClassExtension(PluginClassRecord* record) {
  static Service<void(PluginClassRecord*)> service("PluginRegisterClassExtension");
  service(record);
}

void PluginRegisterMethod(PluginMethodRecord* record) {
  static Service<void(PluginMethodRecord*)> service("PluginRegisterMethod");
  service(record);
}

double KeskGetKSVersion() {
  static Service<double()> service("KeskGetKSVersion");
  return service();
}

bool KeskinRuntime() {
  // The result is declared as a whole word, as Booleans cross the boundary, and any word but 0
  // counts as true.
  static Service<HostBoolean()> service("KeskinRuntime");
  return service() != 0;
}

void KeskYieldToKS() {
  static Service<void()> service("KeskYieldToKS");
  service();
}

std::uint32_t KeskGetStackLimit() {
  static Service<std::uint32_t()> service("KeskGetStackLimit");
  return service();
}

// Shares the service's name with the overload above but has a Service of its own, since the
// signature belongs to the type. The two look up and remember the address separately.
void KeskGetStackLimit(std::uint32_t limit) {
  static Service<void(std::uint32_t)> service("KeskGetStackLimit");
  service(limit);
}

void KeskInitStackChecker(std::uint32_t word) {
  static Service<void(std::uint32_t)> service("KeskInitStackChecker");
  service(word);
}

void KeskDebugOutput(const char* text) {
  static Service<void(const char*)> service("KeskDebugOutput");
  service(text);
}

HostString* KeskBuildString(const char* text, std::int32_t length) {
  static Service<HostString*(const char*, std::int32_t)> service("KeskBuildString");
  return service(text, length);
}

void KeskLockString(HostString* string) {
  static Service<void(HostString*)> service("KeskLockString");
  service(string);
}

void KeskUnlockString(HostString* string) {
  static Service<void(HostString*)> service("KeskUnlockString");
  service(string);
}

const char* StringGetCString(HostString* string) {
  static Service<const char*(HostString*)> service("StringGetCString");
  return service(string);
}

HostObject* PluginNewInstance(const char* className) {
  static Service<HostObject*(const char*)> service("PluginNewInstance");
  return service(className);
}

void KeskLockObject(HostObject* object) {
  static Service<void(HostObject*)> service("KeskLockObject");
  service(object);
}

void KeskUnlockObject(HostObject* object) {
  static Service<void(HostObject*)> service("KeskUnlockObject");
  service(object);
}

void RuntimeRaiseException(HostObject* exception) {
  static Service<void(HostObject*)> service("RuntimeRaiseException");
  service(exception);
}

// Without an instance nothing is raised. Otherwise its one reference passes to
// RuntimeRaiseException, so it isn't unlocked here.
void RaiseHostException(const char* className) {
  if (HostObject* exception = PluginNewInstance(className)) RuntimeRaiseException(exception);
}

// The class must have the layout of HostException, as the cast isn't checked, and the message must
// not be null, as strlen reads it.
void RaiseHostException(const char* className, const char* message) {
  HostObject* exception = PluginNewInstance(className);
  if (!exception) return;
  HostString*& slot = static_cast<HostException*>(exception)->message;
  // The old text is released only after the slot has its new value, so the slot never points to a
  // released string. The reference that KeskBuildString returns stays with the slot; if it returns
  // null, the message is nil.
  HostString* old = slot;
  slot = KeskBuildString(message, static_cast<std::int32_t>(std::strlen(message)));
  if (old) KeskUnlockString(old);
  RuntimeRaiseException(exception);
}

// The host knows the event by hostWord, not by its declaration, so the record must have been
// registered first. It is read even if the host lacks the service, so it can't be null.
HostFunction GetEventInstance(HostObject* instance, const PluginEventRecord* event) {
  static Service<HostFunction(HostObject*, std::uint32_t)> service("GetEventInstance");
  return service(instance, event->hostWord);
}

HostString* KeskpathFromFolderItem(HostObject* folderItem) {
  static Service<HostString*(HostObject*)> service("KeskpathFromFolderItem");
  return service(folderItem);
}

HostObject* newMemoryBlock(std::int32_t size) {
  static Service<HostObject*(std::int32_t)> service("newMemoryBlock");
  return service(size);
}

std::uint8_t* memoryBlockGetPtr(HostObject* memoryBlock) {
  static Service<std::uint8_t*(HostObject*)> service("memoryBlockGetPtr");
  return service(memoryBlock);
}

std::int32_t memoryBlockGetSize(HostObject* memoryBlock) {
  static Service<std::int32_t(HostObject*)> service("memoryBlockGetSize");
  return service(memoryBlock);
}

// If the host lacks the service, the result is null and the block still belongs to the caller,
// even with `takeOver` 1.
HostObject* KeskBuildPictureFromDIB(void* bitmap, std::uint32_t takeOver) {
  static Service<HostObject*(void*, std::uint32_t)> service("KeskBuildPictureFromDIB");
  return service(bitmap, takeOver);
}

// Without the service the description keeps what it held, and no result tells the caller so.
void lockPictureDescription(HostObject* picture, PictureDescription* description) {
  static Service<void(HostObject*, PictureDescription*)> service("lockPictureDescription");
  service(picture, description);
}

void unlockPictureDescription(HostObject* picture) {
  static Service<void(HostObject*)> service("unlockPictureDescription");
  service(picture);
}

std::int32_t RuntimeUBound(HostArray* array) {
  static Service<std::int32_t(HostArray*)> service("RuntimeUBound");
  return service(array);
}

HostString* RuntimeDirectReadStringArray(HostArray* array, std::int32_t index) {
  static Service<HostString*(HostArray*, std::int32_t)> service("RuntimeDirectReadStringArray");
  return service(array, index);
}

std::int32_t KeskCountClassMethods(HostClass* hostClass) {
  static Service<std::int32_t(HostClass*)> service("KeskCountClassMethods");
  return service(hostClass);
}

// If the service is missing, the result is false and neither output is written, so callers should
// initialize both.
bool KeskGetClassMethod(HostClass* hostClass, std::int32_t index, HostFunction* function,
                        HostString** declaration) {
  static Service<HostBoolean(HostClass*, std::int32_t, HostFunction*, HostString**)> service(
      "KeskGetClassMethod");
  return service(hostClass, index, function, declaration) != 0;
}

std::int32_t KeskCountClassProperties(HostClass* hostClass) {
  static Service<std::int32_t(HostClass*)> service("KeskCountClassProperties");
  return service(hostClass);
}

bool KeskGetClassProperty(HostClass* hostClass, std::int32_t index, HostFunction* getter,
                          HostFunction* setter, std::uint32_t* parameter,
                          HostString** declaration) {
  static Service<HostBoolean(HostClass*, std::int32_t, HostFunction*, HostFunction*, std::uint32_t*,
                             HostString**)>
      service("KeskGetClassProperty");
  return service(hostClass, index, getter, setter, parameter, declaration) != 0;
}
