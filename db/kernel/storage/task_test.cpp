/*
 * Runs a task that does nothing but count items, and records what its observer is told. The
 * observer runs inside the task's loop, so it can look at the count at that moment or stop the
 * task from there.
 */
#include "db/kernel/storage/task.h"

#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>
#include <vector>

namespace {

class Observer : public FBL_Progresser {
 public:
  explicit Observer(std::function<void(u32)> tell) : mTell(std::move(tell)) {}
  void Progress(u32 value) override { mTell(value); }

 private:
  std::function<void(u32)> mTell;
};

class CountingTask : public FBL_Task {
 public:
  CountingTask(u32 items, u32 phases, u32& done)
      : FBL_Task("Counting"), mItems(items), mPhases(phases), mDone(done) {}

  void Run() override {
    // Declared first, so that the state becomes finished on both ways out.
    const FBL_StTask finish(*this);
    SetState(kRunning);
    FBL_ProgressPacer pacer(*this, mItems, mPhases);
    // mDone goes up after ItemDone, so during a call to the observer it is still the number of
    // items before this one.
    for (mDone = 0; mDone < mItems && !IsStopped(); ++mDone) pacer.ItemDone();
    if (IsStopped()) return;
    Notify(100);
    Notify(200);
    mErrorCode = 42;
  }

 private:
  u32 mItems;
  u32 mPhases;
  u32& mDone;
};

TEST(TaskTest, PacesItsProgress) {
  u32 done = 0;
  std::vector<u32> moments;  // the item at which each point was told
  auto task = std::make_unique<CountingTask>(1000, 2, done);
  task->SetObserver(std::make_unique<Observer>([&](u32 value) {
    if (value < 100) moments.push_back(done + 1);
  }));
  EXPECT_EQ(RunTask(std::move(task)), 42u);
  // Points come at items 21, 41 and so on to 981, which makes 49.
  ASSERT_EQ(moments.size(), 49u);
  EXPECT_EQ(moments.front(), 21u);
  EXPECT_EQ(moments.back(), 981u);
}

TEST(TaskTest, StopsWhenItsObserverSaysSo) {
  u32 done = 0;
  std::vector<u32> values;
  CountingTask task(1000, 1, done);
  Observer observer([&](u32 value) {
    values.push_back(value);
    if (value == 3) task.SetState(FBL_Task::kStopped);
  });
  task.SetObserver(&observer);
  task.Run();
  EXPECT_EQ(values, (std::vector<u32>{1, 2, 3}));
  // The step is 10, so the third point comes at item 31, which is still counted before the loop
  // ends.
  EXPECT_EQ(done, 31u);
  EXPECT_EQ(task.GetState(), FBL_Task::kFinished);

  values.clear();
  CountingTask empty(0, 1, done);
  empty.SetObserver(&observer);
  empty.Run();
  // Without items no point is told, but completion is.
  EXPECT_EQ(values, (std::vector<u32>{100, 200}));
}

}  // namespace
