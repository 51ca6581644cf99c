#include <algorithm>

#include "index/secondary_index.h"
#include "platform/system_info.h"

FBL_FieldSorter::FBL_FieldSorter(FBL_SecondaryIndex& index, u32 recordCount, FBL_Task& task)
    : mIndex(index),
      mTask(task),
      mPacer(task, recordCount, 2),
      mBudget(std::min(platform::GetPhysicalMemory() / 4 * 3, platform::kLargestSortBuffer)) {
  mKeys.Reserve(std::min<u32>(recordCount, mBudget / 2 / sizeof(FBL_KeySorter::Entry)));
}

void FBL_FieldSorter::Add(const void* key, RecID record) {
  mKeys.Add(*mIndex.mField, key, record);
  if (mKeys.MemoryForNext() > mBudget) Flush();
}

void FBL_FieldSorter::Flush() {
  if (mTask.IsStopped()) return;
  const FBL_IndexedField& field = *mIndex.mField;
  mKeys.Sort(field);
  const bool isFirstBatch = mIndex.PageCount() == 0;
  const auto& entries = mKeys.Entries();
  std::vector<RecID> records;
  for (auto entry = entries.begin(); entry != entries.end();) {
    if (mTask.IsStopped()) return;
    const u8* const key = mKeys.KeyOf(*entry);
    records.clear();
    do {
      // Different words of a text may be the same one to the index.
      if (records.empty() || records.back() != entry->record) records.push_back(entry->record);
      mPacer.ItemDone();
      ++entry;
    } while (entry != entries.end() && field.CompareKeys(key, mKeys.KeyOf(*entry)) == 0);
    if (isFirstBatch) {
      mIndex.mPages.Append(key, records);
    } else {
      for (const RecID record : records) mIndex.mPages.Insert({key, record});
    }
  }
  mKeys.Clear();
}
