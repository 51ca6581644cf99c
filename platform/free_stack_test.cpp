#include "platform/free_stack.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

namespace platform {
namespace {

// Puts at least that many bytes on the stack, writing to all of them, and returns what is free
// then.
__attribute__((noinline)) std::size_t FreeStackBelow(std::size_t bytes) {
  volatile char filling[4096];
  for (std::size_t i = 0; i < sizeof filling; i += 64) filling[i] = 1;
  if (bytes <= sizeof filling) return GetFreeStack();
  const std::size_t free = FreeStackBelow(bytes - sizeof filling);
  return free + (filling[0] - 1);  // after the call, so that the frame stays
}

void ExpectUsable(std::size_t atLeast) {
  const std::size_t free = GetFreeStack();
  EXPECT_GE(free, atLeast);
  // Checked builds put more than the filling into each frame.
  const std::size_t used = std::min<std::size_t>(free, 32u << 20) / 10 * 8;
  EXPECT_LE(FreeStackBelow(used), free - used);
}

void TakeAllAddresses() {
  for (std::size_t size = 1u << 30; size >= 1u << 16;) {
    const int flags = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;
    if (mmap(nullptr, size, PROT_READ, flags, -1, 0) == MAP_FAILED) size /= 2;
  }
}

// The first test, since a stack that has once grown stays.
TEST(FreeStackTest, TheMainThreadCanUseItWhenNoAddressesAreLeft) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the checks need addresses of their own";
#endif
  for (const bool isFoundBefore : {false, true}) {
    const pid_t child = fork();
    if (child == 0) {
      if (isFoundBefore) GetFreeStack();
      TakeAllAddresses();
      ExpectUsable(isFoundBefore ? 1u << 20 : 0);
      _exit(HasFailure());
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0) << isFoundBefore;
  }
}

TEST(FreeStackTest, TheMainThreadCanUseWhatIsReported) {
  ExpectUsable(1u << 20);
}

TEST(FreeStackTest, AThreadCanUseWhatIsReported) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, 512u << 10);
  pthread_t thread;
  const auto run = [](void*) -> void* {
    EXPECT_LT(GetFreeStack(), 512u << 10);
    ExpectUsable(256u << 10);
    return nullptr;
  };
  ASSERT_EQ(pthread_create(&thread, &attributes, run, nullptr), 0);
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
}

// On the heap, below the thread's own.
TEST(FreeStackTest, LittleIsExpectedOfAnUnknownStack) {
  static ucontext_t outside, inside;
  static std::size_t free;
  std::vector<char> stack(256u << 10);
  getcontext(&inside);
  inside.uc_stack = {.ss_sp = stack.data(), .ss_flags = 0, .ss_size = stack.size()};
  inside.uc_link = &outside;
  makecontext(
      &inside, [] { free = GetFreeStack(); }, 0);
  swapcontext(&outside, &inside);
  EXPECT_EQ(free, kUnknownStack);
}

// The limit counts from the start of a program, so a fresh one runs the first test without any.
TEST(FreeStackTest, AStackWithoutLimitIsReportedToo) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "without a limit, libraries lie where the checks keep their notes";
#endif
  const pid_t child = fork();
  if (child == 0) {
    const rlimit limit{RLIM_INFINITY, RLIM_INFINITY};
    if (setrlimit(RLIMIT_STACK, &limit) != 0) _exit(77);
    execl("/proc/self/exe", "free_stack", "--gtest_filter=FreeStackTest.TheMainThread*", nullptr);
    _exit(78);
  }
  int status = 0;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  ASSERT_TRUE(WIFEXITED(status));
  if (WEXITSTATUS(status) == 77) GTEST_SKIP() << "the hard limit is in the way";
  if (WEXITSTATUS(status) == 78) GTEST_SKIP() << "an emulator can't start another program";
  EXPECT_EQ(WEXITSTATUS(status), 0);
}

}  // namespace
}  // namespace platform
