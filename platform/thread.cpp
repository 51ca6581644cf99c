/*
 * Runs a function on a POSIX thread with a given stack size, from construction until the
 * destructor has joined it.
 */
#include "platform/thread.h"

#include <system_error>
#include <utility>

namespace platform {

Thread::Thread(std::size_t stackSize, std::function<void()> run) : mRun(std::move(run)) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, stackSize);
  const auto start = [](void* thread) -> void* {
    static_cast<Thread*>(thread)->mRun();
    return nullptr;
  };
  const int error = pthread_create(&mThread, &attributes, start, this);
  pthread_attr_destroy(&attributes);
  // After a throw here the destructor doesn't run, so no unstarted thread is joined.
  if (error != 0) throw std::system_error(error, std::generic_category());
}

Thread::~Thread() {
  pthread_join(mThread, nullptr);
}

}  // namespace platform
