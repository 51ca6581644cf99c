// Consistency checks of the compiler. A check that fails is a fault of the compiler itself: it is
// reported to the debug output, and the step that needed the condition is left out.
#pragma once

#include <cstdint>
#include <source_location>

// Composes "<prefix><source> line <line>" and hands it to the debug output.
void AssertionFailed(const char* prefix, const char* source, std::int32_t line);

// How many checks have failed in this process. Tests expect it to stay the same.
std::uint32_t CountFailedAssertions();

// Gives the condition back:  if (!Check(value.IsValid(), "Arrays")) return {};
inline bool Check(bool condition, const char* source,
                  std::source_location place = std::source_location::current()) {
  if (!condition) {
    AssertionFailed("failed assertion: ", source, static_cast<std::int32_t>(place.line()));
  }
  return condition;
}
