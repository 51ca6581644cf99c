// text = text + more, without a copy of the text.
#pragma once

#include "script/ir/source_context.h"

// Translates the assignment if it only puts something behind what the variable holds. Otherwise it
// leaves everything as it is and gives false.
bool AppendToText(const SemRef& variable, const SemRef& value, SemCode& code);
