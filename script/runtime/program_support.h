// What generated code needs of the library besides the routines that scripts and translators know.
// Scripts can't write these names.
#pragma once

#include "script/base/name_map.h"

inline constexpr const char* kStackLimitName = "%__StackLimit";
inline constexpr const char* kNotedFrameName = "%__NotedFrame";
inline constexpr const char* kPlainCallName = "%__PlainCall";
inline constexpr const char* kIsDiscardedName = "%__IsDiscarded";
inline constexpr const char* kHostModesName = "%__HostModes";
inline constexpr const char* kProgramModesName = "%__ProgramModes";
inline constexpr const char* kStackLimitReachedName = "%__StackLimitReached";
inline constexpr const char* kObjectIsLetGoName = "%__ObjectIsLetGo";
inline constexpr const char* kDivisionByZeroName = "%__DivisionByZero";
inline constexpr const char* kIndexOutOfBoundsName = "%__IndexOutOfBounds";
inline constexpr const char* kSharedLettersName = "%__SharedLetters";
inline constexpr const char* kUpperCaseName = "%__UpperCase";  // of each byte

// Adds the addresses to the table in which the linker looks up the library's names.
void AddProgramSupport(StringMap& symbols);
