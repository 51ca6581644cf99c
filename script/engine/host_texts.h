#pragma once

#include <memory>

#include "glue/host_services.h"
#include "script/base/name_map.h"

// A string of the host that is given back at the end.
using HostText = std::unique_ptr<HostString, decltype(&KeskUnlockString)>;

// Hosts take strings that they have made themselves only, even though both look alike. Throws
// std::bad_alloc if the host has no memory for it.
HostText MakeHostText(std::string_view text);

// Adds the routines through which texts cross to the members of the context object and back.
void AddHostTextRoutines(StringMap& symbols);
