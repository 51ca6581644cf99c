// What compiled programs and the library that they call read and write in place. The translators
// emit code for these layouts, so nothing here can change alone. All words have 32 bits.
#pragma once

#include <cstddef>
#include <cstdint>

#include "script_base/script_string.h"

struct RuntimeClass;

// A slot of a method table: eight bytes, of which the second word isn't used.
struct RuntimeMethod {
  void* code;
  std::uint32_t unused;
};
static_assert(sizeof(RuntimeMethod) == 8);

// An event of an object: what handles it, or 0, and the object that the handler belongs to.
struct RuntimeEventEntry {
  void* handler;
  struct RuntimeObject* receiver;
  std::uint32_t unused;
};
static_assert(sizeof(RuntimeEventEntry) == 12);

// The head of every object. Its fields follow, then its event entries.
//
// A reference designates an object or an interface area in it. The first word tells: 0 in an
// object, the object's address in an interface area.
struct RuntimeObject {
  RuntimeObject* object;  // always 0
  RuntimeMethod* methods;
  RuntimeEventEntry* events;
  RuntimeClass* runtimeClass;
  std::int32_t references;  // 1 in a new object, below 0 from the moment that it is being destroyed
};
static_assert(sizeof(RuntimeObject) == 20 && offsetof(RuntimeObject, methods) == 4 &&
              offsetof(RuntimeObject, events) == 8);

inline constexpr std::int32_t kObjectHeadSize = sizeof(RuntimeObject);

// Three hidden fields of an object, one such area for each interface of its class: "__altBase",
// "__interfaceVtable" and "__interfaceClassPtr".
struct RuntimeInterfaceArea {
  RuntimeObject* object;
  RuntimeMethod* methods;
  RuntimeClass* interfaceClass;
};
static_assert(sizeof(RuntimeInterfaceArea) == 12);

// One for each interface of a class.
struct RuntimeInterfaceEntry {
  RuntimeClass* interfaceClass;
  std::int32_t methodCount;
  RuntimeMethod* methods;
  std::int32_t areaOffset;  // of the interface area, from the start of an object
};
static_assert(sizeof(RuntimeInterfaceEntry) == 16);

// The table of a class or an interface, made when a run first needs it and freed when it ends. Its
// interface entries follow, then its method table.
struct RuntimeClass {
  RuntimeClass* superclass;
  StringRecord* name;         // with one reference
  RuntimeClass* next;         // of the run's tables
  std::int32_t instanceSize;  // with the head, without the event entries
  // Returns 1 when it reached its end, 0 when an exception left it. An interface has none.
  std::int32_t (*init)(RuntimeObject*);
  void (*exit)(RuntimeObject*);
  std::int32_t methodCount;
  RuntimeMethod* methods;
  std::int32_t eventCount;
  std::int32_t interfaceCount;
};
static_assert(sizeof(RuntimeClass) == 40 && offsetof(RuntimeClass, name) == 4 &&
              offsetof(RuntimeClass, instanceSize) == 12 && offsetof(RuntimeClass, init) == 16 &&
              offsetof(RuntimeClass, exit) == 20 && offsetof(RuntimeClass, methods) == 28 &&
              offsetof(RuntimeClass, eventCount) == 32);

// The head of an array; the length of each dimension follows. So one comparison, without signs,
// tells whether an index lies inside. The first index varies fastest.
struct RuntimeArray {
  std::int32_t references;   // always 1: an array belongs to one place
  std::int32_t elementSize;  // 8 for Doubles, 1 for Booleans, 4 for all others
  std::int32_t dimensionCount;
  std::uint8_t* elements;  // null when there are none

  std::uint32_t* Lengths() { return reinterpret_cast<std::uint32_t*>(this + 1); }
  const std::uint32_t* Lengths() const { return reinterpret_cast<const std::uint32_t*>(this + 1); }
};
static_assert(sizeof(RuntimeArray) == 16 && offsetof(RuntimeArray, elements) == 12);

// What an array's elements are, for whoever frees the array: it gives back their references.
enum class ArrayContent : std::int32_t { kPlain, kStrings, kObjects };

// The one field of a Variant, an object of the built-in class of that name. Words that a type
// doesn't use are 0.
struct VariantRecord {
  std::int32_t type;
  std::uint32_t words[3];
};
static_assert(sizeof(VariantRecord) == 16);
