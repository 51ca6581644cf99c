// Counted strings and objects.
//
// A string is its record and its text, each in a malloc'ed block. An object is one block: the head,
// then the data of its classes, root first. The host's part of the head holds:
//   word 2  the count of references
//   word 3  the event handlers, or null
//   word 4  1 while its destructors run

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <new>

#include "host/object_head.h"
#include "host/runtime.h"

namespace host {
namespace {

constexpr std::int32_t kUnknownEncoding = 0;

// Plug-ins may count from several threads.
template <class Count>
void Increment(Count& count) {
  std::atomic_ref(count).fetch_add(1, std::memory_order_relaxed);
}

template <class Count>
bool DecrementToZero(Count& count) {
  return std::atomic_ref(count).fetch_sub(1, std::memory_order_acq_rel) == 1;
}

void Construct(const HostClass& hostClass, HostObject* object) {
  if (hostClass.super) Construct(*hostClass.super, object);
  if (hostClass.record->constructor) hostClass.record->constructor(object);
}

}  // namespace

HostString* NewString(const char* text, std::int32_t length) {
  if (length < 0) return nullptr;
  auto* string = static_cast<HostString*>(std::malloc(sizeof(HostString)));
  auto* buffer = static_cast<char*>(std::malloc(static_cast<std::size_t>(length) + 2));
  if (!string || !buffer) {
    std::free(string);
    std::free(buffer);
    return nullptr;
  }
  buffer[0] = static_cast<char>(std::min(length, 255));
  if (text) {
    std::memcpy(buffer + 1, text, static_cast<std::size_t>(length));
  } else {
    std::memset(buffer + 1, 0, static_cast<std::size_t>(length));
  }
  buffer[length + 1] = 0;
  *string = {1, buffer, length, length, kUnknownEncoding};
  ++Current().liveStrings;
  return string;
}

void LockString(HostString* string) {
  if (string) Increment(string->references);
}

void UnlockString(HostString* string) {
  if (!string || !DecrementToZero(string->references)) return;
  std::free(string->buffer);
  std::free(string);
  --Current().liveStrings;
}

HostObject* NewRawInstance(HostClass& hostClass) {
  void* memory = std::calloc(1, hostClass.instanceSize);
  if (!memory) throw std::bad_alloc();
  auto* object = static_cast<HostObject*>(memory);
  object->hostClass = &hostClass;
  HeadOf(object).references = 1;
  ++hostClass.liveInstances;
  return object;
}

HostObject* NewInstance(HostClass& hostClass) {
  HostObject* object = NewRawInstance(hostClass);
  Construct(hostClass, object);
  return object;
}

void LockObject(HostObject* object) {
  if (object) Increment(HeadOf(object).references);
}

void UnlockObject(HostObject* object) {
  if (!object || !DecrementToZero(HeadOf(object).references)) return;
  // A destructor may lock and unlock its own object; that must not destroy it again.
  HeadOf(object).references = 1u << 30;
  for (HostClass* owner = object->hostClass; owner; owner = owner->super) {
    if (owner->record->destructor) owner->record->destructor(object);
  }
  DropHandlers(object);
  --object->hostClass->liveInstances;
  std::free(object);
}

}  // namespace host
