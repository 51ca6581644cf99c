#include "db/kernel/base/mutex.h"

#include <gtest/gtest.h>

#include <thread>

#include "db/kernel/base/error.h"

namespace {

TEST(MutexTest, ExcludesOtherThreadsUntilUnlockedAsOftenAsLocked) {
  FBL_MutexWin mutex(true);
  const auto lockElsewhere = [&mutex] {
    bool locked = false;
    std::thread([&] {
      locked = mutex.Lock(0);
      if (locked) mutex.Unlock();
    }).join();
    return locked;
  };
  { FBL_MutexHolder again(mutex); }
  EXPECT_FALSE(lockElsewhere());
  mutex.Unlock();
  EXPECT_TRUE(lockElsewhere());
  EXPECT_THROW(mutex.Unlock(), xFBL_Exception);
}

TEST(CriticalSectionTest, LetsOneThreadInAtATime) {
  const auto section = MakeCriticalSection();
  i32 count = 0;
  const auto work = [&] {
    for (int i = 0; i < 2000; ++i) {
      FBL_CriticalHolder inside(*section);
      FBL_CriticalHolder insideAgain(*section);
      ++count;
    }
  };
  std::thread other(work);
  work();
  other.join();
  EXPECT_EQ(count, 4000);
}

}  // namespace
