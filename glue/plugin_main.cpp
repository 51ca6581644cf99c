/*
 * Stores the resolver before anything else, because both the version announcement and the
 * plug-in's registrations look up their services through it.
 */
#include "glue/plugin_main.h"

#include <cstdint>

#include "glue/host_resolver.h"

void KeskPluginMain(HostResolver resolver) {
  constexpr std::int32_t kInterfaceVersion = 5;
  SetHostResolver(resolver);
  if (void* announce = FindHostService("RegisterPluginVersion")) {
    reinterpret_cast<void (*)(std::int32_t)>(announce)(kInterfaceVersion);
  }
  RegisterPlugin();
}
