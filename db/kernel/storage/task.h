// Long jobs: building an index, deleting records, applying formulas, import and export.
#pragma once

#include <memory>

#include "db/kernel/base/integers.h"
#include "db/kernel/base/string.h"

// Is told percentages from 1 on, and 100 and then 200 when the job is complete.
class FBL_Progresser {
 public:
  virtual ~FBL_Progresser() = default;
  virtual void Progress(u32 value) = 0;
};

// Made with its inputs, run once to completion on the calling thread, and destroyed. Whoever is
// called meanwhile (the observer above all) may stop it between two steps by setting its state.
class FBL_Task {
 public:
  enum State : u8 { kMade = 0, kRunning = 1, kFinished = 2, kStopped = 3 };

  explicit FBL_Task(const char* name);
  FBL_Task(const FBL_Task&) = delete;
  FBL_Task& operator=(const FBL_Task&) = delete;
  virtual ~FBL_Task();

  virtual void Run() = 0;
  void SetState(State state) { mState = state; }

  State GetState() const { return mState; }
  bool IsStopped() const { return mState >= kFinished; }
  const FBL_String& GetName() const { return mName; }
  u32 GetErrorCode() const { return mErrorCode; }

  // Observers, which only tests set.
  void SetObserver(std::unique_ptr<FBL_Progresser> observer);  // the task's own
  void SetObserver(FBL_Progresser* observer);                  // the caller's
  void Notify(u32 value);                                      // tells the observer, if any

  // Adds a point to the progress (100 at most) and tells the observer.
  void AdvanceProgress();

 protected:
  u16 mProgress = 0;
  u32 mErrorCode = 0;

 private:
  FBL_String mName;
  State mState = kMade;
  std::unique_ptr<FBL_Progresser> mOwnedObserver;
  FBL_Progresser* mObserver = nullptr;
};

// Sets the task's state to finished when the scope of its Run ends.
class FBL_StTask {
 public:
  explicit FBL_StTask(FBL_Task& task) : mTask(task) {}
  FBL_StTask(const FBL_StTask&) = delete;
  FBL_StTask& operator=(const FBL_StTask&) = delete;
  ~FBL_StTask() { mTask.SetState(FBL_Task::kFinished); }

 private:
  FBL_Task& mTask;
};

// Paces the progress of a loop: a point for every hundredth of the items, or for every fiftieth
// when the loop is one of two equal phases.
class FBL_ProgressPacer {
 public:
  FBL_ProgressPacer(FBL_Task& task, u32 items, u32 phases = 1);
  void ItemDone();

 private:
  FBL_Task& mTask;
  double mStep;
  double mThreshold;
  u32 mDone = 0;
};

// Runs a task, deletes it and returns its error code.
u32 RunTask(std::unique_ptr<FBL_Task> task);
