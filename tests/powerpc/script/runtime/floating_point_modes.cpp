// In place of script/runtime/floating_point_modes.cpp: PowerPC has one way to compute, which the C
// library shares.
#include "script/runtime/floating_point_modes.h"

const FloatingPointModes kProgramModes = {};
const FloatingPointModes kMathematicsModes = {};

FloatingPointModes GetFloatingPointModes() {
  return {};
}

void SetFloatingPointModes(const FloatingPointModes&) {}
