// Locks of the kernel: the mutexes of each secondary index, and critical sections.
#pragma once

#include <memory>

#include "db/kernel/base/integers.h"
#include "platform/mutex.h"

constexpr u32 kNoTimeLimit = platform::Mutex::kNoLimit;

// The thread that holds the mutex may lock it again, and must unlock it as often.
class FBL_MutexWin {
 public:
  explicit FBL_MutexWin(bool initiallyOwned = false);

  // False when the time ran out. Throws 307 when the wait fails.
  bool Lock(u32 milliseconds = kNoTimeLimit);

  // Throws 307 when the calling thread doesn't hold the mutex.
  void Unlock();

 private:
  platform::Mutex mMutex;
};

using FBL_Mutex = FBL_MutexWin;

// Holds a mutex for a scope, waiting for it without limit.
class FBL_MutexHolder {
 public:
  explicit FBL_MutexHolder(FBL_Mutex& mutex) : mMutex(mutex) { mMutex.Lock(); }
  FBL_MutexHolder(const FBL_MutexHolder&) = delete;
  FBL_MutexHolder& operator=(const FBL_MutexHolder&) = delete;
  ~FBL_MutexHolder() { mMutex.Unlock(); }

 private:
  FBL_Mutex& mMutex;
};

// A lock without time-out; the thread inside may enter again.
class FBL_CriticalWin {
 public:
  void Enter();
  void Leave();

 private:
  platform::Mutex mMutex;
};

std::unique_ptr<FBL_CriticalWin> MakeCriticalSection();

// Is inside a critical section for a scope.
class FBL_CriticalHolder {
 public:
  explicit FBL_CriticalHolder(FBL_CriticalWin& section) : mSection(section) { mSection.Enter(); }
  FBL_CriticalHolder(const FBL_CriticalHolder&) = delete;
  FBL_CriticalHolder& operator=(const FBL_CriticalHolder&) = delete;
  ~FBL_CriticalHolder() { mSection.Leave(); }

 private:
  FBL_CriticalWin& mSection;
};
