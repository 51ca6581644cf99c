#pragma once

#include <pthread.h>

#include <cstdint>

namespace platform {

// Excludes other threads. The thread that holds it may lock it again and must unlock it as often.
class Mutex {
 public:
  static constexpr std::uint32_t kNoLimit = 0x7FFFFFFF;

  Mutex();
  Mutex(const Mutex&) = delete;
  Mutex& operator=(const Mutex&) = delete;
  // No thread may hold it or wait for it.
  ~Mutex();

  // False when the time ran out. 0 doesn't wait; kNoLimit and above wait for ever. Setting the
  // system's clock doesn't change the time.
  bool Lock(std::uint32_t milliseconds = kNoLimit);

  // False, with nothing changed, when the calling thread doesn't hold it.
  bool Unlock();

 private:
  pthread_mutex_t mMutex;
};

// Holds a mutex for a scope, waiting for it as long as it takes.
class MutexGuard {
 public:
  explicit MutexGuard(Mutex& mutex) : mMutex(mutex) { mMutex.Lock(); }
  MutexGuard(const MutexGuard&) = delete;
  MutexGuard& operator=(const MutexGuard&) = delete;
  ~MutexGuard() { mMutex.Unlock(); }

 private:
  Mutex& mMutex;
};

}  // namespace platform
