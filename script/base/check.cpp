#include "script/base/check.h"

#include <string>

#include "platform/debug_output.h"

namespace {
std::uint32_t failedAssertions;
}

void AssertionFailed(const char* prefix, const char* source, std::int32_t line) {
  failedAssertions++;
  const std::string message = std::string(prefix) + source + " line " + std::to_string(line);
  platform::WriteDebugOutput(message.c_str());
}

std::uint32_t CountFailedAssertions() {
  return failedAssertions;
}
