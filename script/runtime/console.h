// Functions that reach outside the program: its host, the clock, the random numbers of the process.
#pragma once

#include "script/base/script_string.h"

void Print(const ScriptString& text);
ScriptString Input(const ScriptString& prompt);
std::int32_t RuntimeTicks();   // milliseconds since the machine started
double RuntimeMicroseconds();  // the same, times 1000
double rnd();                  // from 0 to 1, both included
