/*
 * Checks ownership, nesting and time limits of the mutex, with a second thread that is joined
 * before its result counts.
 */
#include "platform/mutex.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/system_info.h"

namespace platform {
namespace {

template <class Function>
void InOtherThread(Function function) {
  std::thread(function).join();
}

TEST(MutexTest, ExcludesOthersUntilUnlockedAsOftenAsLocked) {
  Mutex mutex;
  EXPECT_FALSE(mutex.Unlock());
  EXPECT_TRUE(mutex.Lock());
  EXPECT_TRUE(mutex.Lock(0));
  EXPECT_TRUE(mutex.Unlock());

  InOtherThread([&] {
    EXPECT_FALSE(mutex.Unlock());
    EXPECT_FALSE(mutex.Lock(0));
    const std::uint32_t start = GetMillisecondTick();
    EXPECT_FALSE(mutex.Lock(60));
    // Unsigned subtraction gives the right span even if the tick wraps around between the two
    // readings.
    const std::uint32_t waited = GetMillisecondTick() - start;
    EXPECT_GE(waited, 59u);
    EXPECT_LT(waited, 5000u);
  });

  EXPECT_TRUE(mutex.Unlock());
  EXPECT_FALSE(mutex.Unlock());
  // This would hang if one level of the lock were left; the lock after it fails if the guard
  // doesn't unlock.
  InOtherThread([&] { const MutexGuard guard(mutex); });
  EXPECT_TRUE(mutex.Lock(0));
  EXPECT_TRUE(mutex.Unlock());
}

TEST(MutexTest, AWaitingThreadGetsItWhenItIsFree) {
  for (const std::uint32_t limit : {std::uint32_t{60'000}, Mutex::kNoLimit, ~0u}) {
    Mutex mutex;
    ASSERT_TRUE(mutex.Lock());
    std::thread waiting([&] {
      EXPECT_TRUE(mutex.Lock(limit));
      EXPECT_TRUE(mutex.Unlock());
    });
    // Gives the other thread time to start waiting. If it comes later, the test still passes.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_TRUE(mutex.Unlock());
    waiting.join();
  }
}

}  // namespace
}  // namespace platform
