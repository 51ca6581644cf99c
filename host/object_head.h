// The host's own part of an object's head.
#pragma once

#include <cstdint>

#include "glue/host_objects.h"

namespace host {

struct Handlers;

struct ObjectHead {
  std::uint32_t references;
  Handlers* handlers;  // of its events; null if it has none
  std::uint32_t unused[2];
};

inline ObjectHead& HeadOf(HostObject* object) {
  static_assert(sizeof(ObjectHead) == sizeof(object->words2To5));
  return reinterpret_cast<ObjectHead&>(object->words2To5);
}

}  // namespace host
