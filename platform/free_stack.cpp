#include "platform/free_stack.h"

#include <pthread.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>

namespace platform {

namespace {

// Where the calling thread's stack may lie. It grows down from the end, and can be used down to
// `lowest`.
struct StackRange {
  std::uintptr_t start = 0;
  std::uintptr_t lowest = 0;
  std::uintptr_t end = 0;
};

// A stack without limit may grow until it comes near other memory, which the system can put
// anywhere below it later: count on this much only.
constexpr std::uintptr_t kUnlimitedStack = 64u << 20;

// What the system needs for a call on the way to a signal handler or into the C library.
constexpr std::size_t kReserve = 16u << 10;

// Makes the main thread's stack reach down to an address. Otherwise it grows only when it is used,
// and other memory may lie there by then. The system is asked to write something there, since that
// only fails where there is no room, and doesn't end the process.
bool GrowStack(std::uintptr_t address) {
  return syscall(SYS_getcpu, address, nullptr, nullptr) == 0 || errno != EFAULT;
}

StackRange FindStack() {
  pthread_attr_t attributes;
  if (pthread_getattr_np(pthread_self(), &attributes) != 0) return {};
  void* lowest = nullptr;
  std::size_t size = 0;
  std::size_t guard = 0;
  pthread_attr_getstack(&attributes, &lowest, &size);
  pthread_attr_getguardsize(&attributes, &guard);
  pthread_attr_destroy(&attributes);

  StackRange range;
  range.start = reinterpret_cast<std::uintptr_t>(lowest);
  range.lowest = range.start + guard;
  range.end = range.start + size;

  rlimit limit;
  const bool isMainThread = gettid() == getpid();
  if (isMainThread && getrlimit(RLIMIT_STACK, &limit) == 0 && limit.rlim_cur == RLIM_INFINITY) {
    range.lowest = std::max(range.lowest, range.end - kUnlimitedStack);
  }
  const auto here = reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0));
  while (isMainThread && range.lowest + 2 * kReserve < here &&
         !GrowStack(range.lowest + kReserve)) {
    range.lowest += kReserve;
  }
  return range;
}

}  // namespace

std::size_t GetFreeStack() {
  // Finding it reads a file of the system for the main thread.
  thread_local const StackRange range = FindStack();
  const auto here = reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0));
  if (here < range.start || here >= range.end) return kUnknownStack;
  if (here < range.lowest) return 0;
  const std::size_t free = here - range.lowest;
  return free > kReserve ? free - kReserve : 0;
}

}  // namespace platform
