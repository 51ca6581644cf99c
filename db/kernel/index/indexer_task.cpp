/*
 * Builds the index under its insertion mutex: Run creates the file, Fill sends the keys through a
 * sorter into the pages, and an exception or a stop deletes it again.
 */
#include "db/kernel/index/indexer_task.h"

#include "db/kernel/base/error.h"
#include "db/kernel/index/secondary_index.h"

void FBL_IndexerTask::Run() {
  const FBL_MutexHolder lock(mIndex.mInsertionMutex);
  const FBL_StTask running(*this);
  SetState(kRunning);
  // Asked under the mutex, so a task that waited for another build finds its result.
  if (mIndex.Exists()) return;
  try {
    mIndex.Create();
    if (mIndex.RecordCount() != 0) Fill();
  } catch (...) {
    try {
      mIndex.Delete();
    } catch (const xFBL_Exception&) {  // what led here says more
    }
    throw;
  }
  if (IsStopped()) {
    mIndex.Delete();
    return;
  }
  Notify(100);
  Notify(200);
}

void FBL_IndexerTask::Fill() {
  FBL_OpenedFile opened(mIndex);
  const u32 records = mIndex.RecordCount();
  FBL_FieldSorter sorter(mIndex, records, *this);
  mIndex.mField.CollectKeys(sorter, *this, nullptr);
  // Writes the last batch, which Add left in memory.
  sorter.Flush();
  if (IsStopped()) return;
  mIndex.ChangeKeyCount(static_cast<i32>(records - mIndex.mKeyCount));
  mIndex.Flush();
  opened.Close();
}
