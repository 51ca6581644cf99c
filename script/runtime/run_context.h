// What a running program owns in the process. There is one record; whoever starts a program while
// another one runs or waits puts the other one's aside meanwhile, whole. Generated code reads and
// writes some of its words at their addresses.
#pragma once

#include <cstdint>

#include "runtime/runtime_services.h"
#include "script_base/program_layout.h"

// The built-in classes, whose tables a run makes when it first needs them.
enum class BuiltInClass : std::uint8_t {
  kRuntimeException,
  kOutOfMemoryException,
  kNilObjectException,
  kIllegalCastException,
  kTypeMismatchException,
  kOutOfBoundsException,
  kStackOverflowException,
  kVariant,
};
inline constexpr int kBuiltInClassCount = 8;

struct RunContext {
  // Compared with esp at every function's entry and in every loop. See stack_limit.h.
  std::uint32_t stackLimit = 0;
  // The stub frame through which the library was entered last; 0 when the run begins.
  void* notedFrame = nullptr;
  RuntimeServices* services = nullptr;
  RuntimeClass* classes = nullptr;  // all tables of the run, newest first
  RuntimeClass* builtInClasses[kBuiltInClassCount] = {};
};

extern RunContext CurrentRun;
