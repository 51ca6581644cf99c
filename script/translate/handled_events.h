// Which event a Handles clause means.
#pragma once

#include "script/ir/declarations.h"

// The event of the object in the WithEvents member, or of the class's own objects without one. An
// empty handle if there is none of that name.
FunctionRef FindHandledEvent(const ClassInfo& owner, const ScriptString& member,
                             const ScriptString& event);
