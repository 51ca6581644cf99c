#pragma once

#include "script/ir/declarations.h"

// A module with the built-in functions and classes. Each compilation gets one of its own, to which
// the program's declarations are added.
SmartRef<ModuleInfo> BuildIntrinsics();
