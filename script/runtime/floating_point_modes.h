#pragma once

#include <cstdint>

// How the processor rounds, and which results interrupt the program: of its x87 part, which hands
// over results, and of its SSE part, which computes.
struct FloatingPointModes {
  std::uint32_t x87;
  std::uint32_t sse;
};

// Nearest even, 53 bits, no interruptions.
extern const FloatingPointModes kProgramModes;
// The same with 64 bits. The mathematical functions of the C library count on them.
extern const FloatingPointModes kMathematicsModes;

FloatingPointModes GetFloatingPointModes();
void SetFloatingPointModes(const FloatingPointModes& modes);

// Sets the modes for a scope.
class FloatingPointScope {
 public:
  explicit FloatingPointScope(const FloatingPointModes& modes) : mBefore(GetFloatingPointModes()) {
    SetFloatingPointModes(modes);
  }
  FloatingPointScope(const FloatingPointScope&) = delete;
  FloatingPointScope& operator=(const FloatingPointScope&) = delete;
  ~FloatingPointScope() { SetFloatingPointModes(mBefore); }

  const FloatingPointModes& Before() const { return mBefore; }

 private:
  FloatingPointModes mBefore;
};
