#include "db/kernel/base/mutex.h"

#include "db/kernel/base/error.h"

FBL_MutexWin::FBL_MutexWin(bool initiallyOwned) {
  if (initiallyOwned) Lock();
}

bool FBL_MutexWin::Lock(u32 milliseconds) {
  const bool isLocked = mMutex.Lock(milliseconds);
  // Without a limit no time can have run out.
  if (!isLocked && milliseconds >= kNoTimeLimit) throw xFBL_Exception(kErrorAssertionFailed);
  return isLocked;
}

void FBL_MutexWin::Unlock() {
  if (!mMutex.Unlock()) throw xFBL_Exception(kErrorAssertionFailed);
}

void FBL_CriticalWin::Enter() {
  mMutex.Lock();
}

void FBL_CriticalWin::Leave() {
  if (!mMutex.Unlock()) throw xFBL_Exception(kErrorAssertionFailed);
}

std::unique_ptr<FBL_CriticalWin> MakeCriticalSection() {
  return std::make_unique<FBL_CriticalWin>();
}
