#include "script/runtime/stack_limit.h"

#include <atomic>

#include "platform/system_info.h"
#include "script/runtime/exceptions.h"
#include "script/runtime/run_context.h"
#include "script/runtime/time_slices.h"

namespace {

constexpr std::uint32_t kHighest = 0xFFFFFFFF;

std::atomic_ref<std::uint32_t> StackLimit() {
  return std::atomic_ref<std::uint32_t>(CurrentRun.stackLimit);
}

// Pauses the program if it shall. A discarded one gets an exception, again and again, until it has
// left all its functions.
void VisitSafePoint() {
  if (CurrentRun.slices) CurrentRun.slices->PauseIfAsked();
  ResetStackLimit();
  if (CurrentRun.isDiscarded) RaiseException(CurrentRun.spareException);
}

}  // namespace

// Another thread sets its request first and raises the word then. So a request that isn't seen here
// raises the word after this has written it.
void ResetStackLimit() {
  StackLimit() = CurrentRun.isDiscarded ? kHighest : CurrentRun.lowestStack;
  if (CurrentRun.slices && CurrentRun.slices->HasRequest()) StackLimit() = kHighest;
}

void RaiseStackLimit() {
  StackLimit() = kHighest;
}

std::int32_t StackLimitReached(std::uint32_t neededStack) {
  // Only the exception that ends the program is raised at an entry; what runs after it is clean-up,
  // whose functions don't begin.
  if (CurrentRun.isDiscarded) return 0;
  VisitSafePoint();
  if (CurrentRun.isDiscarded) return 0;
  const auto frame = reinterpret_cast<std::uintptr_t>(CurrentRun.notedFrame);
  if (frame >= std::uint64_t{CurrentRun.lowestStack} + neededStack) return 1;
  RaiseNewException(BuiltInClass::kStackOverflowException);
  return 0;
}

void YieldToHost() {
  static std::uint32_t lastTick;
  VisitSafePoint();
  if (!CurrentRun.services || platform::GetMillisecondTick() == lastTick) return;
  {
    const FloatingPointScope modes(CurrentRun.hostModes);
    CurrentRun.services->Yield();
  }
  lastTick = platform::GetMillisecondTick();
}
