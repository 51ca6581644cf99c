#include "host/host.h"

#include <dlfcn.h>

#include <cstdio>

#include "glue/plugin_main.h"
#include "host/runtime.h"

namespace host {
namespace {

// Stays after the host has gone if something was left behind in it, which may still be used.
Runtime* current = nullptr;
bool isHostAlive = false;

}  // namespace

Runtime& Current() {
  return *current;
}

void KeepException(std::exception_ptr exception) {
  std::lock_guard lock(current->mutex);
  if (!current->pending) current->pending = std::move(exception);
  current->hasPending = true;
}

void ThrowKeptException() {
  if (!current->hasPending) return;
  std::exception_ptr exception;
  {
    std::lock_guard lock(current->mutex);
    exception = std::exchange(current->pending, nullptr);
    current->hasPending = false;
  }
  if (exception) std::rethrow_exception(exception);
}

RaisedException::RaisedException(const Object& exception)
    : RaisedException(exception.ClassName(), exception.IsA("RuntimeException")
                                                 ? exception.Get("Message").AsString()
                                                 : std::string()) {}

RaisedException::RaisedException(std::string className, std::string message)
    : std::runtime_error(message.empty() ? className : className + ": " + message),
      mClassName(std::move(className)),
      mMessage(std::move(message)) {}

Host::Host(Settings settings) {
  if (isHostAlive) throw UsageError("there is another host already");
  isHostAlive = true;
  current = new Runtime;
  current->settings = std::move(settings);
  RegisterOwnClasses();
}

Host::~Host() {
  isHostAlive = false;
  std::string leaks = LeakReport();
  if (!leaks.empty()) {
    std::fprintf(stderr, "Left behind in the host:\n%s", leaks.c_str());
    return;
  }
  for (auto library = current->libraries.rbegin(); library != current->libraries.rend();
       ++library) {
    dlclose(*library);
  }
  delete current;
  current = nullptr;
}

void Host::Load(const std::string& plugin) {
  std::string path = plugin.find('/') == plugin.npos
                         ? std::string(KESK_PLUGIN_FOLDER "/") + plugin + ".so"
                         : plugin;
  void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) throw std::runtime_error(dlerror());
  current->libraries.push_back(library);
  void* entry = dlsym(library, "KeskPluginMain");
  if (!entry) throw std::runtime_error(path + " is not a plug-in");
  reinterpret_cast<decltype(&KeskPluginMain)>(entry)(ResolveService);
  ThrowKeptException();
}

void Host::RegisterClass(PluginClassRecord& record) {
  host::RegisterClass(record);
}

void Host::SetServiceMissing(const std::string& service, bool missing) {
  if (missing) {
    current->settings.missingServices.insert(service);
  } else {
    current->settings.missingServices.erase(service);
  }
}

bool Host::HasClass(std::string_view className) const {
  return FindClass(className);
}

Object Host::Nil(std::string_view className) const {
  return Object::Adopt(nullptr, &RequireClass(className));
}

void Host::OnYield(std::function<void()> action) {
  current->yield = std::move(action);
}

std::string Host::TakeDebugOutput() {
  std::lock_guard lock(current->mutex);
  return std::exchange(current->debugOutput, {});
}

std::string Host::LeakReport() const {
  std::string report;
  auto add = [&](const std::string& kind, std::int32_t count) {
    if (count != 0) report += std::to_string(count) + " " + kind + "\n";
  };
  for (const auto& hostClass : current->classes) add(hostClass->name, hostClass->liveInstances);
  add("String", current->liveStrings);
  return report;
}

Object Host::NewWith(std::string_view className, std::span<const Value> arguments) {
  return NewObject(RequireClass(className), arguments);
}

Value Host::CallWith(std::string_view function, std::span<const Value> arguments) {
  return CallFunction(function, arguments);
}

}  // namespace host
