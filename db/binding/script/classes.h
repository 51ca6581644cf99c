// The classes that scripts see. Each file has the tables of its own classes; the host writes into
// the records, which live as long as the plug-in.
#pragma once

#include <span>

#include "glue/registration.h"

PluginClassRecord& YDataBaseClass();
PluginClassRecord& YBaseObjectClass();
PluginClassRecord& YCursorClass();
PluginClassRecord& YFieldClass();

// All others, derived from YField: YBoolean to YObjectPtr, in the order of their registration.
std::span<PluginClassRecord* const> TypedFieldClasses();

// Hands all of them to the host, and the global functions.
void RegisterScriptClasses();
