/*
 * Passes control between two threads: mState tells whose turn it is, under mMutex, and mChange
 * announces each change. RunFor turns kPaused into kRunning and waits; the program's thread turns
 * it back in PauseIfAsked, or into kEnded in End.
 */
#include "script/runtime/time_slices.h"

#include "script/runtime/run_context.h"
#include "script/runtime/stack_limit.h"

bool TimeSlices::RunFor(std::chrono::milliseconds time) {
  std::unique_lock lock(mMutex);
  if (mState == State::kPaused) {
    mState = State::kRunning;
    mChange.notify_all();
  }
  const auto hasStopped = [this] { return mState != State::kRunning; };
  if (!mChange.wait_for(lock, time, hasStopped)) {
    // The program stops only at its next PauseIfAsked or at its end, so this second wait has no
    // limit.
    mIsPauseWanted = true;
    RaiseStackLimit();
    mChange.wait(lock, hasStopped);
    mIsPauseWanted = false;
  }
  return mState == State::kEnded;
}

void TimeSlices::Discard() {
  const std::lock_guard lock(mMutex);
  mIsDiscardWanted = true;
  if (mState == State::kPaused) {
    mState = State::kRunning;
    mChange.notify_all();
  } else if (mState == State::kRunning) {
    RaiseStackLimit();
  }
}

bool TimeSlices::IsRunning() {
  const std::lock_guard lock(mMutex);
  return mState == State::kRunning;
}

void TimeSlices::End() {
  const std::lock_guard lock(mMutex);
  mState = State::kEnded;
  mChange.notify_all();
}

void TimeSlices::Begin() {
  std::unique_lock lock(mMutex);
  mChange.wait(lock, [this] { return mState == State::kRunning; });
}

void TimeSlices::PauseIfAsked() {
  std::unique_lock lock(mMutex);
  if (mIsPauseWanted && !mIsDiscardWanted) {
    // The thread that waits for this one gets its own record back.
    SwitchRun(*mOther);
    mState = State::kPaused;
    mChange.notify_all();
    mChange.wait(lock, [this] { return mState == State::kRunning; });
    SwitchRun(*mOther);
  }
  // Looked at after the wait as well, since Discard may be what woke this thread.
  if (mIsDiscardWanted) {
    mIsDiscardWanted = false;
    CurrentRun.isDiscarded = 1;
  }
}
