#include "script/runtime/exceptions.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "script/base/call_site.h"
#include "script/runtime/objects.h"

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

// Of the clause that covers the call which returns here; null if none does.
const std::uint8_t* FindLandingPad(const std::uint8_t* returnAddress) {
  const auto place = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(returnAddress));
  const auto site =
      std::ranges::lower_bound(CurrentRun.callSites, place, {}, &CallSite::returnPlace);
  if (site == CurrentRun.callSites.end() || site->returnPlace != place) return nullptr;
  return reinterpret_cast<const std::uint8_t*>(std::uintptr_t{site->landingPad});
}

// Makes the call return to the clause, which finds the exception in its slot.
void Divert(Frame& frame, const std::uint8_t* landingPad, std::int32_t slotOffset,
            RuntimeObject* exception) {
  frame.returnAddress = landingPad;
  if (slotOffset == 0) return;
  auto* const slot =
      reinterpret_cast<RuntimeObject**>(reinterpret_cast<char*>(frame.caller) + slotOffset);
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
    // An exception is on its way to this caller already.
    if (*frame->returnAddress == kLandingPadStart) return;
    const std::uint8_t* const landingPad = FindLandingPad(frame->returnAddress);
    if (!landingPad) continue;
    LandingPadHead head;
    std::memcpy(&head, landingPad - sizeof head, sizeof head);
    const bool endsMain = CurrentRun.isDiscarded || (origin == Origin::kLibrary && isFirst);
    if (!head.isInMain || endsMain) return Divert(*frame, landingPad, head.slot, exception);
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

void RaiseOutOfMemory() {
  const PlainCall call = CurrentRun.plainCall;
  const bool isPlain = !CurrentRun.notedFrame && call.returnPlace;
  // Aligned, and so the stack from here on: the program's isn't, but the host may need it.
  alignas(16) Frame frame = {};
  if (isPlain) {  // there is no frame that could be diverted, so it gets one for a moment
    frame = {static_cast<Frame*>(call.callerFrame), *call.returnPlace};
    CurrentRun.notedFrame = &frame;
  }
  Deliver(CurrentRun.spareException, Origin::kLibrary);  // a new one might find no memory, either
  if (isPlain) *call.returnPlace = frame.returnAddress;
  ReportRuntimeError(kRuntimeErrorException);
}

void RaiseException(RuntimeObject* exception) {
  if (!exception) return RaiseNew(BuiltInClass::kNilObjectException, Origin::kScript);
  Deliver(exception, Origin::kScript);
  ReportRuntimeError(kRuntimeErrorException);
}

// Where the stack or the memory is used up, an exception passes through thousands of functions.
void ReraiseException(RuntimeObject* exception) {
  Deliver(exception, Origin::kScript);
  const RuntimeClass* const overflow =
      CurrentRun.builtInClasses[static_cast<int>(BuiltInClass::kStackOverflowException)];
  const bool isOverflow = exception && overflow && exception->GetClass() == overflow;
  if (!isOverflow && exception != CurrentRun.spareException) {
    ReportRuntimeError(kRuntimeErrorException);
  }
}

void SetSpareException() {
  CurrentRun.spareException = MakeException(BuiltInClass::kOutOfMemoryException);
}

void ReleaseSpareException() {
  RuntimeUnlockObject(std::exchange(CurrentRun.spareException, nullptr));
}
