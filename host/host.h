// A small host for the plug-ins. Its callers work as a script would, by name:
//
//   host::Host host;
//   host.Load("KSRegEx350");
//   host::Object regEx = host.New("RegEx");
//   regEx.Set("SearchPattern", "l+");
//   host::Object match = regEx.Call("Search", "hello").AsObject();
//   match.Call("SubExpressionStart", 0).AsInteger();   // 2
//
// Of several methods of one name, the one whose declaration fits the arguments best is called.
//
// It has the classes RuntimeException (property Message) with the usual subclasses,
// MemoryBlock(size as Integer), FolderItem(path as String) with its NativePath, and
// Picture(width as Integer, height as Integer). Plug-ins add theirs.
#pragma once

#include <functional>
#include <set>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "glue/registration.h"
#include "host/values.h"

namespace host {

// An exception that a plug-in raised, or the host itself, as for a call on nil. It may outlive the
// host.
class RaisedException : public std::runtime_error {
 public:
  explicit RaisedException(const Object& exception);

  const std::string& ClassName() const { return mClassName; }  // "OutOfBoundsException"
  const std::string& Message() const { return mMessage; }

 private:
  RaisedException(std::string className, std::string message);

  std::string mClassName;
  std::string mMessage;
};

// A mistake in the calling code that a script's compiler would report: no such class, member or
// fitting overload, or a plug-in that breaks the rules of the interface.
class UsageError : public std::logic_error {
  using std::logic_error::logic_error;
};

struct Settings {
  double version = 5.5;                        // what plug-ins learn as the host's version
  bool builtProgram = true;                    // false: at design time
  std::set<std::string> missingServices = {};  // names of services that this host shall not have
};

// There is one host at a time. When it goes, its plug-ins are unloaded, so that the next one finds
// them as fresh as in a new process; if objects or strings are left over then, it complains on
// standard error.
class Host {
 public:
  explicit Host(Settings settings = {});
  ~Host();
  Host(const Host&) = delete;
  Host& operator=(const Host&) = delete;

  // Loads a plug-in of this build by its name, or any by a path with a slash in it. Throws
  // std::runtime_error if it can't be loaded, UsageError if it registers nonsense.
  void Load(const std::string& plugin);
  // Adds a class of the caller's own, in the same form as a plug-in does. The record and all it
  // refers to must outlive the host.
  void RegisterClass(PluginClassRecord& record);

  // From now on the service is there (or not) for plug-ins that haven't called it yet.
  void SetServiceMissing(const std::string& service, bool missing = true);

  bool HasClass(std::string_view className) const;

  // New Class(arguments): with arguments the constructor method that fits them runs, and nothing
  // else; without, the constructors of the class and its ancestors, the root's first.
  template <class... Arguments>
  Object New(std::string_view className, Arguments&&... arguments) {
    return NewWith(className, ToValues(std::forward<Arguments>(arguments)...));
  }
  // A variable of the class that holds nil.
  Object Nil(std::string_view className) const;

  // Calls a global function.
  template <class... Arguments>
  Value Call(std::string_view function, Arguments&&... arguments) {
    return CallWith(function, ToValues(std::forward<Arguments>(arguments)...));
  }

  // Runs whenever a plug-in lets the host process its events.
  void OnYield(std::function<void()> action);

  // What plug-ins wrote to the debug log since the last call.
  std::string TakeDebugOutput();

  // The objects and strings that are still referred to, one kind a line; empty if there are none.
  // Once the caller has dropped its own handles, whatever is left has leaked.
  std::string LeakReport() const;

 private:
  Object NewWith(std::string_view className, std::span<const Value> arguments);
  Value CallWith(std::string_view function, std::span<const Value> arguments);
};

}  // namespace host
