/*
 * Reads and loads the control registers of the x87 and SSE units by inline assembly.
 */
#include "script/runtime/floating_point_modes.h"

const FloatingPointModes kProgramModes = {0x027F, 0x1F80};
const FloatingPointModes kMathematicsModes = {0x037F, 0x1F80};

FloatingPointModes GetFloatingPointModes() {
  std::uint16_t x87;
  std::uint32_t sse;
  asm volatile("fnstcw %0" : "=m"(x87));
  asm volatile("stmxcsr %0" : "=m"(sse));
  return {x87, sse};
}

void SetFloatingPointModes(const FloatingPointModes& modes) {
  // Loads just 16 bits, the low half of the field.
  asm volatile("fldcw %0" : : "m"(modes.x87));
  asm volatile("ldmxcsr %0" : : "m"(modes.sse));
}
