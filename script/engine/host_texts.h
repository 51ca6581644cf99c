#pragma once

#include "script/base/name_map.h"

// Adds the routines through which texts cross to the members of the context object and back.
void AddHostTextRoutines(StringMap& symbols);
