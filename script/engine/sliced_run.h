#pragma once

#include <chrono>
#include <functional>
#include <thread>

#include "runtime/time_slices.h"

// A program that runs in time slices, with the thread that it runs on.
class SlicedRun {
 public:
  // Starts with the first slice. `run` runs the program with the slices that it gets. Throws
  // std::system_error if there is no thread to be had.
  explicit SlicedRun(std::function<void(TimeSlices&)> run)
      : mThread([this, run = std::move(run)] {
          run(mSlices);
          mSlices.End();
        }) {}
  SlicedRun(const SlicedRun&) = delete;
  SlicedRun& operator=(const SlicedRun&) = delete;
  // Ends the program, if it hasn't ended, and waits for that.
  ~SlicedRun() {
    mSlices.Discard();
    mThread.join();
  }

  // True once the program has ended.
  bool RunFor(std::chrono::milliseconds time) { return mSlices.RunFor(time); }
  // Makes it end soon, without waiting.
  void Discard() { mSlices.Discard(); }
  bool IsOnThisThread() const { return mThread.get_id() == std::this_thread::get_id(); }

 private:
  TimeSlices mSlices;
  std::thread mThread;
};
