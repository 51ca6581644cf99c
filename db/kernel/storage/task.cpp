/*
 * Passes a task's progress to its observer, at a pace that follows the number of items.
 */
#include "db/kernel/storage/task.h"

#include <utility>

FBL_Task::FBL_Task(const char* name) : mName(name) {}

FBL_Task::~FBL_Task() = default;

void FBL_Task::SetObserver(std::unique_ptr<FBL_Progresser> observer) {
  mOwnedObserver = std::move(observer);
  mObserver = mOwnedObserver.get();
}

void FBL_Task::SetObserver(FBL_Progresser* observer) {
  // Destroys an observer the task owned; the caller's must outlive its use here.
  mOwnedObserver = nullptr;
  mObserver = observer;
}

void FBL_Task::Notify(u32 value) {
  if (mObserver) mObserver->Progress(value);
}

void FBL_Task::AdvanceProgress() {
  if (mProgress < 100) ++mProgress;
  Notify(mProgress);
}

FBL_ProgressPacer::FBL_ProgressPacer(FBL_Task& task, u32 items, u32 phases)
    : mTask(task), mStep(items * 0.01 * phases), mThreshold(mStep) {}

void FBL_ProgressPacer::ItemDone() {
  // With 1000 items in two phases the step is 20, so item 21 brings the first point.
  if (++mDone <= mThreshold) return;
  mThreshold += mStep;
  mTask.AdvanceProgress();
}

u32 RunTask(std::unique_ptr<FBL_Task> task) {
  task->Run();
  // Read before the task is destroyed on return.
  return task->GetErrorCode();
}
