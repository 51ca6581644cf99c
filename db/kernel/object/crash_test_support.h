// For tests of what a process leaves that ends at any moment.
#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <functional>

#include "db/kernel/object/object_test_support.h"

// Runs the work in a process of its own and kills that after some time; returns whether it was done
// by then. No database may be open here.
inline bool KillAfter(u32 microseconds, const std::function<void()>& work) {
  const pid_t process = fork();
  if (process == 0) {
    try {
      work();
    } catch (const xFBL_Exception& failure) {
      std::fprintf(stderr, "failure %d\n", failure.GetCode());
      _exit(2);
    }
    _exit(0);
  }
  usleep(microseconds);
  kill(process, SIGKILL);
  int status = 0;
  waitpid(process, &status, 0);
  EXPECT_FALSE(WIFEXITED(status) && WEXITSTATUS(status) != 0) << "the work failed";
  return WIFEXITED(status);
}
