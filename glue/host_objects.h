// The host's objects, as far as plug-ins read them in place.
#pragma once

#include <cstddef>
#include <cstdint>

#include "glue/registration.h"

struct HostClass;  // known to the host only
struct HostArray;  // known to the host only

// A counted string. Nil is the null pointer and reads as the empty text.
struct HostString {
  std::int32_t references;
  char* buffer;  // one byte, then the text, then a NUL; the text may hold NULs too
  std::int32_t capacity;
  std::int32_t length;  // of the text, in bytes
  std::int32_t encoding;
};
static_assert(sizeof(HostString) == 20 && offsetof(HostString, length) == 12);

// The length in bytes; 0 for nil.
std::int32_t HostStringLength(const HostString* string);

// The NUL-terminated text, never null. It is the host's own and valid while the string is held.
const char* HostStringText(const HostString* string);

// The head of every counted object of the host. The data of its classes follows, root class first.
struct HostObject {
  std::uint32_t word0;
  HostClass* hostClass;
  std::uint32_t words2To5[4];
};
static_assert(sizeof(HostObject) == 24);

// An instance of RuntimeException or of a class derived from it.
struct HostException : HostObject {
  HostString* message;  // holds one reference
};
static_assert(sizeof(HostException) == 28);

struct HostMemoryBlock : HostObject {
  std::int32_t size;
  std::uint8_t* data;
};
static_assert(sizeof(HostMemoryBlock) == 32);

// What lockPictureDescription tells about a picture.
struct PictureDescription {
  std::uint32_t kind;
  // A packed device-independent bitmap (header, colour table, rows) in one malloc'ed block, which
  // stays the picture's own.
  void* bitmap;
  std::uint32_t reserved[6];
};

// The data that the class of `record` has in `instance`, which is of that class or of one derived
// from it, and not nil. Valid while the instance is held.
void* InstanceData(HostObject* instance, const PluginClassRecord* record);

template <class Data>
Data* InstanceData(HostObject* instance, const PluginClassRecord& record) {
  return static_cast<Data*>(InstanceData(instance, &record));
}
