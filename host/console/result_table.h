// Prints what a SELECT found.
#pragma once

#include "host/host.h"

namespace console {

// Numbers stand right, all else left. Of pictures and BLOBs only the size is shown.
void PrintTable(const host::Object& cursor);

}  // namespace console
