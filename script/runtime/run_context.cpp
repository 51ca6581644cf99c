/*
 * Begins and ends runs by exchanging the whole record in CurrentRun with the one in the scope.
 * mOther holds the new run's record until the first exchange, and then the outer run's until the
 * second.
 */
#include "script/runtime/run_context.h"

#include <utility>

#include "platform/free_stack.h"
#include "script/runtime/exceptions.h"
#include "script/runtime/objects.h"
#include "script/runtime/stack_limit.h"
#include "script/runtime/text_encoding.h"
#include "script/runtime/time_slices.h"

RunContext CurrentRun;

namespace {

// Left for the library, and for the functions that the compiler makes, which don't test the stack.
constexpr std::size_t kStackReserve = 128 << 10;

std::uint32_t FindLowestStack() {
  const auto here = reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0));
  const std::size_t free = platform::GetFreeStack();
  // With 1024 KB free, the limit lies 896 KB below this frame. Where the size is unknown, half of
  // it is kept back instead.
  const std::size_t reserve = free == platform::kUnknownStack ? free / 2 : kStackReserve;
  return static_cast<std::uint32_t>(here - free + reserve);
}

}  // namespace

void SwitchRun(RunContext& other) {
  std::swap(CurrentRun, other);
  // A pause may have been asked for since the limit in this record was written, so it is worked
  // out again.
  ResetStackLimit();
}

RunScope::RunScope(RuntimeServices& services, const void* gate, std::span<const CallSite> callSites,
                   TimeSlices* slices)
    : mModes(kProgramModes) {
  mOther.hostModes = mModes.Before();
  mOther.services = &services;
  mOther.gate = gate;
  mOther.callSites = callSites;
  mOther.slices = slices;
  mOther.lowestStack = FindLowestStack();
  SwitchRun(mOther);
  if (slices) slices->Attach(mOther);
  SetSpareException();
}

RunScope::~RunScope() {
  // All this clean-up works on CurrentRun, so the outer run's record comes back last.
  ReleaseSpareException();
  FreeRuntimeClasses();
  SystemEncoding::ForgetFields();
  SwitchRun(mOther);
}
