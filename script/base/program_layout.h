// What compiled programs and the library that they call read and write in place. The translators
// emit code for these layouts, so nothing here can change alone. All words have 32 bits.
#pragma once

#include <cstddef>
#include <cstdint>

#include "script/base/block_pool.h"
#include "script/base/script_string.h"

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

// The head of every object. Its fields follow. Its event entries lie in front of it, the first one
// next to it, so that an event has the same place in the objects of subclasses.
//
// A reference designates an object or an interface area in it. The first word tells: it is odd in
// an object, and the object's address in an interface area.
struct RuntimeObject {
  // Each counts 2, and -1 stands for none. So taking one away from a living object gives a number
  // below 0 only if it was the last one.
  std::int32_t references;
  RuntimeMethod* methods;  // right behind the table of its class

  inline RuntimeClass* GetClass() const;
};
static_assert(sizeof(RuntimeObject) == 8 && offsetof(RuntimeObject, methods) == 4);

inline constexpr std::int32_t kObjectHeadSize = sizeof(RuntimeObject);
inline constexpr std::int32_t kObjectBit = 1;  // of that word
inline constexpr std::int32_t kNoReference = -1;
inline constexpr std::int32_t kReference = 2;

// Where the entry of an event lies, from the object.
constexpr std::int32_t EventOffset(std::int32_t slot) {
  return -(slot + 1) * static_cast<std::int32_t>(sizeof(RuntimeEventEntry));
}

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
// method table follows, then its interface entries.
struct RuntimeClass {
  RuntimeClass* superclass;
  StringRecord* name;         // with one reference
  RuntimeClass* next;         // of the run's tables
  std::int32_t instanceSize;  // with the head, without the event entries; 0 for an interface
  // Both are null where there is nothing to do. `init` returns 1 when it reached its end, 0 when an
  // exception left it.
  std::int32_t (*init)(RuntimeObject*);
  void (*exit)(RuntimeObject*);
  std::int32_t methodCount;
  RuntimeInterfaceEntry* interfaces;
  std::int32_t eventCount;
  std::int32_t interfaceCount;
  BlockPool objects;

  RuntimeMethod* Methods() { return reinterpret_cast<RuntimeMethod*>(this + 1); }
};
static_assert(sizeof(RuntimeClass) == 48 && offsetof(RuntimeClass, name) == 4 &&
              offsetof(RuntimeClass, instanceSize) == 12 && offsetof(RuntimeClass, init) == 16 &&
              offsetof(RuntimeClass, exit) == 20 && offsetof(RuntimeClass, interfaces) == 28 &&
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

RuntimeClass* RuntimeObject::GetClass() const {
  return reinterpret_cast<RuntimeClass*>(methods) - 1;
}
