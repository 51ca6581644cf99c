/*
 * Hands the function and its argument to the gate of the current run.
 */
#include "script/runtime/program_gate.h"

#include "script/runtime/run_context.h"

std::uint32_t EnterProgram(const void* function, void* argument) {
  using Gate = std::uint32_t (*)(const void*, void*);
  return reinterpret_cast<Gate>(const_cast<void*>(CurrentRun.gate))(function, argument);
}
