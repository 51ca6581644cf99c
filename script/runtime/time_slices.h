// Runs a program bit by bit, on a thread of its own. The thread that wants the program to go on
// waits meanwhile, so only one of them works at any time.
//
//   TimeSlices slices;
//   std::thread thread([&] { program->Run(services, &slices); slices.End(); });
//   while (!slices.RunFor(20ms)) { ... }  // between two slices the program waits at a safe point
//   thread.join();
//
// The program pauses at safe points only: in a loop, before a GoTo, and where a function of the
// script begins. While it is inside an event handler, or in a program that such a handler runs,
// RunFor waits for it.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>

struct RunContext;

class TimeSlices {
 public:
  TimeSlices() = default;
  TimeSlices(const TimeSlices&) = delete;
  TimeSlices& operator=(const TimeSlices&) = delete;

  // Lets the program begin or go on for this time. True once it has ended.
  bool RunFor(std::chrono::milliseconds time);

  // Makes the program end soon: its variables are released, nothing else of it runs, and nothing is
  // reported. Wakes it if it waits. From any thread, also from an event handler of the program.
  void Discard();

  // Whether the program runs now, and doesn't wait for its next slice.
  bool IsRunning();

  // The last thing that the program's thread does.
  void End();

  // For the run itself, on its thread: waits for the first slice.
  void Begin();
  // `other` is where the record of the run that has been put aside for this one lies.
  void Attach(RunContext& other) { mOther = &other; }
  bool HasRequest() const { return mIsPauseWanted || mIsDiscardWanted; }
  void PauseIfAsked();

 private:
  enum class State { kRunning, kPaused, kEnded };

  std::mutex mMutex;
  std::condition_variable mChange;  // of the state
  State mState = State::kPaused;
  std::atomic<bool> mIsPauseWanted = false;
  std::atomic<bool> mIsDiscardWanted = false;
  RunContext* mOther = nullptr;
};
