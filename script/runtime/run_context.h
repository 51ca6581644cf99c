// What a running program owns in the process. There is one record; whoever starts a program while
// another one runs or waits puts the other one's aside meanwhile, whole. Generated code reads and
// writes some of its words at their addresses.
#pragma once

#include <cstdint>
#include <span>

#include "script/base/call_site.h"
#include "script/base/program_layout.h"
#include "script/runtime/floating_point_modes.h"
#include "script/runtime/runtime_services.h"

class TimeSlices;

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

// What objects.cpp remembers of a run. The objects themselves belong to their classes.
struct ObjectsOfRun {
  // Where objects lie to which nobody has references any more, and which wait for the destructor
  // that runs to end.
  BlockPage* pagesWithWaiting = nullptr;
  std::int32_t destructorDepth = 0;
  struct InterfaceMethods* interfaceMethods = nullptr;
};

// A call of a routine that has no stub frame.
struct PlainCall {
  const std::uint8_t** returnPlace = nullptr;  // where the return address lies
  void* callerFrame = nullptr;
};

struct RunContext {
  // Compared with esp at every function's entry and in every loop. See stack_limit.h.
  std::uint32_t stackLimit = 0;
  // The stub frame through which the library was entered last; 0 when the run begins, and after a
  // plain call.
  void* notedFrame = nullptr;
  PlainCall plainCall;
  // Not 0 once the program has been told to end. Then clauses take no exception, no function of the
  // script begins, and nothing is reported.
  std::uint32_t isDiscarded = 0;
  FloatingPointModes hostModes = {};  // for calls of the host

  RuntimeServices* services = nullptr;
  RuntimeClass* classes = nullptr;  // all tables of the run, newest first
  ObjectsOfRun objects;
  RuntimeClass* builtInClasses[kBuiltInClassCount] = {};
  // Raised when there is no memory for any other exception, and to end a discarded program.
  RuntimeObject* spareException = nullptr;
  bool isMakingException = false;  // then a failure raises none

  const void* gate = nullptr;           // see program_gate.h
  std::span<const CallSite> callSites;  // by their addresses
  std::uint32_t lowestStack = 0;        // where the stack is really used up
  TimeSlices* slices = nullptr;         // of a program that runs in slices
};

extern RunContext CurrentRun;

// Makes CurrentRun the record of a new run on this thread until the scope ends. Such scopes nest:
// an event handler may run another program, or the same one again.
class RunScope {
 public:
  // The slices, if there are any, belong to this thread.
  RunScope(RuntimeServices& services, const void* gate, std::span<const CallSite> callSites,
           TimeSlices* slices);
  RunScope(const RunScope&) = delete;
  RunScope& operator=(const RunScope&) = delete;
  ~RunScope();

 private:
  RunContext mOther;
  FloatingPointScope mModes;
};

// Exchanges the record of the run that leaves the processor for that of the run that gets it.
void SwitchRun(RunContext& other);
