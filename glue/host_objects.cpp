/*
 * Reads the host's strings and instances in place, copying nothing; a nil string counts as empty
 * text.
 */
#include "glue/host_objects.h"

std::int32_t HostStringLength(const HostString* string) {
  return string ? string->length : 0;
}

const char* HostStringText(const HostString* string) {
  return string ? string->buffer + 1 : "";
}

void* InstanceData(HostObject* instance, const PluginClassRecord* record) {
  return reinterpret_cast<char*>(instance) + record->dataOffset;
}
