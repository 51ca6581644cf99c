#pragma once

#include <chrono>
#include <functional>

#include "platform/thread.h"
#include "script/runtime/time_slices.h"

// A program that runs in time slices, with the thread that it runs on.
class SlicedRun {
 public:
  // Starts with the first slice. `run` runs the program with the slices that it gets. Throws
  // a std::exception if there is no thread to be had, or no memory.
  explicit SlicedRun(std::function<void(TimeSlices&)> run)
      : mRun(std::move(run)), mThread(kStackSize, [this] {
          mRun(mSlices);
          mSlices.End();
        }) {}
  SlicedRun(const SlicedRun&) = delete;
  SlicedRun& operator=(const SlicedRun&) = delete;
  // Ends the program, if it hasn't ended, and waits for that.
  ~SlicedRun() { mSlices.Discard(); }

  // True once the program has ended.
  bool RunFor(std::chrono::milliseconds time) { return mSlices.RunFor(time); }
  // Makes it end soon, without waiting.
  void Discard() { mSlices.Discard(); }
  // Within RunFor. Who asks was called by an event handler of the program then, be it through other
  // scripts and their threads: waiting for the program would take forever.
  bool IsRunning() { return mSlices.IsRunning(); }

 private:
  // What a main thread usually has, so that scripts can go as deep as in one piece. With more, an
  // exception would have more functions to leave, and no slice ends meanwhile.
  static constexpr std::size_t kStackSize = 8u << 20;

  TimeSlices mSlices;
  // Kept here, so that what it holds is released on the thread that ends the run.
  std::function<void(TimeSlices&)> mRun;
  platform::Thread mThread;
};
