// The records through which a plug-in describes its classes, global functions and events to the
// host.
//
// All of them are rows of 32-bit words that the host reads in place, and keeps pointers into: they
// must be writable data that lives, unmoved, as long as the plug-in is loaded.
//
// A class is described from the inside out:
//
//   PluginMethodRecord methods[] = {
//       {Entry(Search), nullptr, "Search(TargetString as String) as RegExMatch"}};
//   PluginClassRecord regExClass = {.name = "RegEx", .dataSize = sizeof(RegExData),
//       .constructor = Construct, .destructor = Destroy,
//       .methods = methods, .methodCount = std::size(methods)};
#pragma once

#include <cstdint>

struct HostObject;

// A Boolean as it crosses the boundary: a whole word, 1 or 0. A plain bool would leave its upper
// bits undefined.
using HostBoolean = std::int32_t;

// Any function of the plug-in that the host calls. Which arguments it takes follows from the member
// that it implements. All are plain C functions; no exception may leave them.
using HostFunction = void (*)();

template <class Function>
HostFunction Entry(Function* function) {
  return reinterpret_cast<HostFunction>(function);
}

// In place of a getter or setter: the host itself reads or writes the field at `fieldOffset` of the
// plug-in data. A Boolean is one byte there, an Integer four, a String or object one counted
// reference.
inline const HostFunction kDirectField = reinterpret_cast<HostFunction>(~std::uintptr_t{0});

struct PluginPropertyRecord {
  const char* group = nullptr;
  const char* name;
  const char* typeName;  // as the script language spells it: "Integer", "String", "RegExOptions"
  std::uint32_t flags = 0;
  HostFunction getter;  // (instance) -> value, or kDirectField
  HostFunction setter =
      nullptr;  // (instance, word to ignore, value), kDirectField; none: read-only
  std::uint32_t fieldOffset = 0;
  std::uint32_t reserved[3] = {};
};

struct PluginMethodRecord {
  // (instance, declared parameters...) -> declared result. A global function takes no instance.
  HostFunction function;
  // (instance, declared parameters..., assigned value), or none: runs when a script assigns to a
  // call of the method.
  HostFunction assignmentSetter;
  const char* declaration;  // "Bool(offset as Integer) as Boolean"
};

struct PluginEventRecord {
  const char* declaration;     // "Print(msg As String)"
  std::uint32_t hostWord = 0;  // the host's name for the event, which it writes at registration
};

struct PluginClassRecord {
  std::uint32_t version = 5;
  const char* name;
  const char* superName = nullptr;
  std::uint32_t dataSize = 0;    // of the plug-in's data in every instance; it starts out as zeros
  std::uint32_t dataOffset = 0;  // of that data in an instance; the host writes it at registration
  void (*constructor)(HostObject* instance) = nullptr;
  void (*destructor)(HostObject* instance) = nullptr;
  PluginPropertyRecord* properties = nullptr;
  std::uint32_t propertyCount = 0;
  PluginMethodRecord* methods = nullptr;
  std::uint32_t methodCount = 0;
  PluginEventRecord* events = nullptr;
  std::uint32_t eventCount = 0;
  std::uint32_t reserved[5] = {};
};

static_assert(sizeof(PluginPropertyRecord) == 10 * 4);
static_assert(sizeof(PluginMethodRecord) == 3 * 4);
static_assert(sizeof(PluginEventRecord) == 2 * 4);
static_assert(sizeof(PluginClassRecord) == 18 * 4);
