#include "index/logical_page.h"

#include <cstring>

#include "index/secondary_index.h"

namespace {
constexpr u32 kMaxKeySize = 256;  // a length byte and 255 characters
}

i32 FBL_LogicalPage::CompareKeys(const void* key, const u8* storedKey, u32 length) const {
  if (!mFile.IsSwapped()) return mField->CompareKeys(key, storedKey);
  u8 swapped[kMaxKeySize];
  std::memcpy(swapped, storedKey, length);
  mField->SwapKey(swapped, true);
  return mField->CompareKeys(key, swapped);
}

void FBL_LogicalPage::StoreKey(u8* out, const void* key, u32 length) const {
  std::memcpy(out, key, length);
  if (mFile.IsSwapped()) mField->SwapKey(out, false);
}

void FBL_LogicalPage::AppendRun(FBL_PageRuns& out, const u8* storedKey, u32 length,
                                u32 count) const {
  if (mFile.IsSwapped()) {
    out.keys.reserve(mFile.GetPageSize());  // room for all, since the runs point into it
    const size_t start = out.keys.size();
    out.keys.insert(out.keys.end(), storedKey, storedKey + length);
    storedKey = out.keys.data() + start;
    mField->SwapKey(out.keys.data() + start, true);
  }
  out.runs.push_back({storedKey, count});
}
