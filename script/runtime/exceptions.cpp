#include "runtime/exceptions.h"

#include <cstring>
#include <new>
#include <utility>

#include "runtime/objects.h"
#include "script_base/call_site.h"

namespace {

// As generated functions and the stubs of library routines leave them on the stack.
struct Frame {
  Frame* caller;
  const std::uint8_t* returnAddress;
};

enum class Origin {
  kScript,   // Raise, or a function that an exception has left
  kLibrary,  // a routine that failed
};

// What is read at a call site in generated code.
struct CallSite {
  const std::uint8_t* marker;
  std::uint32_t signature;  // 0 if no clause covers it

  explicit CallSite(const std::uint8_t* place) : marker(place), signature(0) {
    // add esp, size
    if (marker[0] == 0x81 && marker[1] == 0xC4) marker += 6;
    if (marker[0] == 0xEB && marker[1] == kMarkerSize - 2) {
      std::memcpy(&signature, marker + kMarkerSignature, sizeof signature);
    }
  }

  std::int32_t SlotOffset() const {
    std::int16_t offset;
    std::memcpy(&offset, marker + kMarkerSlot, sizeof offset);
    return offset;
  }
};

// Makes the call return to the clause, which finds the exception in its slot.
void Divert(Frame& frame, const CallSite& site, RuntimeObject* exception) {
  frame.returnAddress = site.marker + kMarkerJump;
  if (site.SlotOffset() == 0) return;
  auto* const slot =
      reinterpret_cast<RuntimeObject**>(reinterpret_cast<char*>(frame.caller) + site.SlotOffset());
  RuntimeObject* const before = *slot;
  RuntimeLockObject(exception);
  *slot = exception;
  RuntimeUnlockObject(before);
}

// Goes up from the library's frame to the nearest call that a clause covers. Calls without one, and
// C++ frames that called back into the program, are passed: they end by themselves.
void Deliver(RuntimeObject* exception, Origin origin) {
  auto* frame = static_cast<Frame*>(CurrentRun.notedFrame);
  for (bool isFirst = true; frame; frame = frame->caller, isFirst = false) {
    // An exception is on its way to this caller already: the return leads to a marker's jump.
    if (*frame->returnAddress == 0xE9) return;
    const CallSite site(frame->returnAddress);
    const bool endsMain = CurrentRun.isDiscarded || (origin == Origin::kLibrary && isFirst);
    if (site.signature == kBoundInFunction || (site.signature == kBoundInMain && endsMain)) {
      return Divert(*frame, site, exception);
    }
  }
}

// With one reference. What fails on the way gives the spare one, and raises nothing.
RuntimeObject* MakeException(BuiltInClass exceptionClass) {
  CurrentRun.isMakingException = true;
  RuntimeClass* const table = GetBuiltInClass(exceptionClass);
  RuntimeObject* exception = table ? RuntimeNewObject(table) : nullptr;
  CurrentRun.isMakingException = false;
  if (exception) return exception;
  RuntimeLockObject(CurrentRun.spareException);
  return CurrentRun.spareException;
}

void RaiseNew(BuiltInClass exceptionClass, Origin origin) {
  if (CurrentRun.isMakingException) return;
  RuntimeObject* const exception = MakeException(exceptionClass);
  Deliver(exception, origin);
  ReportRuntimeError(kRuntimeErrorException);
  RuntimeUnlockObject(exception);
}

}  // namespace

void ReportRuntimeError(std::uint8_t code) {
  if (!CurrentRun.services || CurrentRun.isDiscarded) return;
  const FloatingPointScope modes(CurrentRun.hostModes);
  try {
    CurrentRun.services->ReportRuntimeError(code, 0);
  } catch (const std::bad_alloc&) {  // the host has no memory left, either
  }
}

void RaiseNewException(BuiltInClass exceptionClass) {
  RaiseNew(exceptionClass, Origin::kLibrary);
}

void RaiseException(RuntimeObject* exception) {
  if (!exception) return RaiseNew(BuiltInClass::kNilObjectException, Origin::kScript);
  Deliver(exception, Origin::kScript);
  ReportRuntimeError(kRuntimeErrorException);
}

// One that has used up the stack passes through thousands of functions.
void ReraiseException(RuntimeObject* exception) {
  Deliver(exception, Origin::kScript);
  const RuntimeClass* const overflow =
      CurrentRun.builtInClasses[static_cast<int>(BuiltInClass::kStackOverflowException)];
  if (!exception || !overflow || exception->GetClass() != overflow) {
    ReportRuntimeError(kRuntimeErrorException);
  }
}

void SetSpareException() {
  CurrentRun.spareException = MakeException(BuiltInClass::kOutOfMemoryException);
}

void ReleaseSpareException() {
  RuntimeUnlockObject(std::exchange(CurrentRun.spareException, nullptr));
}
