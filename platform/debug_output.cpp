#include "platform/debug_output.h"

#include <atomic>

namespace platform {

namespace {
std::atomic<DebugSink> currentSink = nullptr;
}

void SetDebugSink(DebugSink sink) {
  currentSink = sink;
}

void WriteDebugOutput(const char* text) {
  const DebugSink sink = currentSink;
  if (sink != nullptr) sink(text);
}

}  // namespace platform
