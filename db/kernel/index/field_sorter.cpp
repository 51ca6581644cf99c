#include <algorithm>
#include <cstring>

#include "index/secondary_index.h"
#include "platform/system_info.h"

namespace {
constexpr u32 kChunkSize = 64 * 1024;
constexpr u32 kLargestKey = 256;
}  // namespace

FBL_FieldSorter::FBL_FieldSorter(FBL_SecondaryIndex& index, u32 recordCount, FBL_Task& task)
    : mIndex(index),
      mTask(task),
      mPacer(task, recordCount, 2),
      mBudget(std::min(platform::GetPhysicalMemory() / 4 * 3, platform::kLargestSortBuffer)) {
  mEntries.reserve(std::min<u32>(recordCount, mBudget / 2 / sizeof(Entry)));
}

FBL_FieldSorter::~FBL_FieldSorter() = default;

const u8* FBL_FieldSorter::KeepKey(const void* key) {
  const bool hasLengthByte = mIndex.mKind == FBL_SecondaryIndex::Kind::kString;
  const u32 length =
      hasLengthByte ? *static_cast<const u8*>(key) + 1u : mIndex.mField->GetMaxKeyLength();
  if (mChunks.empty() || kChunkSize - mChunkUsed < length) {
    mChunks.push_back(std::make_unique_for_overwrite<u8[]>(kChunkSize));
    mChunkUsed = 0;
  }
  u8* const kept = mChunks.back().get() + mChunkUsed;
  std::memcpy(kept, key, length);
  mChunkUsed += length;
  return kept;
}

void FBL_FieldSorter::Add(const void* key, RecID record) {
  mEntries.push_back({KeepKey(key), record});
  const size_t used = mChunks.size() * kChunkSize + mEntries.capacity() * sizeof(Entry);
  const bool isListFull = mEntries.size() == mEntries.capacity();
  if (used + kChunkSize + (isListFull ? mEntries.size() * sizeof(Entry) : 0) > mBudget) Flush();
}

void FBL_FieldSorter::Flush() {
  if (mTask.IsStopped()) return;
  const FBL_IndexedField& field = *mIndex.mField;
  const auto isBefore = [&](const Entry& a, const Entry& b) {
    const i32 order = field.CompareKeys(a.key, b.key);
    return order != 0 ? order < 0 : a.record < b.record;
  };
  // Values that ascend with the records, or are all the same, come in order.
  if (!std::is_sorted(mEntries.begin(), mEntries.end(), isBefore)) {
    std::sort(mEntries.begin(), mEntries.end(), isBefore);
  }
  for (const Entry& entry : mEntries) {
    if (mTask.IsStopped()) return;
    mIndex.mPages.Insert({entry.key, entry.record});
    mPacer.ItemDone();
  }
  mEntries.clear();
  mChunks.clear();
}
