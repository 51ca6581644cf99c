/*
 * Translates keys between the byte order of the file and that of the machine, so that comparisons
 * and ranks work on the machine's order whatever the file holds.
 */
#include "db/kernel/index/logical_page.h"

#include <cstring>

#include "db/kernel/index/secondary_index.h"

i32 FBL_LogicalPage::CompareWithStart(const FBL_IndexItem& item,
                                      const FBL_PageStarts::Start& start) const {
  return mField.CompareKeys(item.key, start.key);
}

u64 FBL_LogicalPage::GetRank(const FBL_IndexItem& item) const {
  return mField.GetRank(item.key);
}

i32 FBL_LogicalPage::CompareKeys(const void* key, const FBL_PhysicalPage& page, const u8* storedKey,
                                 u32 length) const {
  if (!page.IsSwapped()) return mField.CompareKeys(key, storedKey);
  // The key is converted in a copy, because the page's bytes must stay in the file's order; length
  // may be at most kMaxKeyLength.
  u8 swapped[kMaxKeyLength];
  LoadKey(swapped, storedKey, length);
  return mField.CompareKeys(key, swapped);
}

u32 FBL_LogicalPage::LoadKey(u8* out, const u8* storedKey, u32 length) const {
  std::memcpy(out, storedKey, length);
  if (mFile.IsSwapped()) mField.SwapKey(out, true);
  return length;
}

void FBL_LogicalPage::StoreKey(u8* out, const void* key, u32 length) const {
  std::memcpy(out, key, length);
  if (mFile.IsSwapped()) mField.SwapKey(out, false);
}

void FBL_LogicalPage::AppendRun(FBL_PageRuns& out, const u8* storedKey, u32 length,
                                u32 count) const {
  // Without conversion a run points straight into the page, so the page must stay pinned as long
  // as the run is read.
  if (mFile.IsSwapped()) {
    out.keys.reserve(mFile.GetPageSize());  // room for all, since the runs point into it
    const size_t start = out.keys.size();
    out.keys.insert(out.keys.end(), storedKey, storedKey + length);
    storedKey = out.keys.data() + start;
    mField.SwapKey(out.keys.data() + start, true);
  }
  out.runs.push_back({storedKey, count});
}
