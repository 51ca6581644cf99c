// The host's resolver, which every service is looked up with.
#pragma once

#include "glue/plugin_main.h"

void SetHostResolver(HostResolver resolver);

// The address of the service, or null if the host has none of that name or is not known yet.
void* FindHostService(const char* name);
