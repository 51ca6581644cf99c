/*
 * Builds a recursive pthread mutex whose timed lock tries at once, then waits until a point on the
 * monotonic clock.
 */
#include "platform/mutex.h"

#include <time.h>

#include <cerrno>

namespace platform {

Mutex::Mutex() {
  pthread_mutexattr_t attributes;
  pthread_mutexattr_init(&attributes);
  pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
  pthread_mutex_init(&mMutex, &attributes);
  pthread_mutexattr_destroy(&attributes);
}

Mutex::~Mutex() {
  pthread_mutex_destroy(&mMutex);
}

bool Mutex::Lock(std::uint32_t milliseconds) {
  if (milliseconds >= kNoLimit) return pthread_mutex_lock(&mMutex) == 0;
  if (pthread_mutex_trylock(&mMutex) == 0) return true;
  if (milliseconds == 0) return false;

  constexpr long kSecond = 1'000'000'000;
  timespec end;
  clock_gettime(CLOCK_MONOTONIC, &end);
  end.tv_sec += milliseconds / 1000;
  end.tv_nsec += milliseconds % 1000 * 1'000'000;
  // A timespec must stay below a full second of nanoseconds: at 0.5 s on the clock, 700 ms more
  // make 1'200'000'000, which becomes one second and 200'000'000.
  if (end.tv_nsec >= kSecond) {
    end.tv_sec++;
    end.tv_nsec -= kSecond;
  }
  return pthread_mutex_clocklock(&mMutex, CLOCK_MONOTONIC, &end) == 0;
}

bool Mutex::Unlock() {
  return pthread_mutex_unlock(&mMutex) == 0;
}

}  // namespace platform
