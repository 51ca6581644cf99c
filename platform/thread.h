#pragma once

#include <pthread.h>

#include <cstddef>
#include <functional>

namespace platform {

// A thread whose stack has a size of its own, not that of the user's limits.
class Thread {
 public:
  // Throws a std::system_error if there is no thread to be had.
  Thread(std::size_t stackSize, std::function<void()> run);
  Thread(const Thread&) = delete;
  Thread& operator=(const Thread&) = delete;
  // Waits for its end.
  ~Thread();

 private:
  std::function<void()> mRun;
  pthread_t mThread;
};

}  // namespace platform
