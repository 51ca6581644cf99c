#pragma once

#include <string>

// What the last parse translated.
extern std::string RecordedProgram;
