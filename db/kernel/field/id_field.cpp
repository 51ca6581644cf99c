/*
 * Derives everything from the record number itself, so loading reads no file and the index flags
 * are refused. Searches turn their limits into a closed range of numbers between 1 and the highest
 * record number, then keep those whose record exists. Sorted and text searches both go through
 * FindRange.
 */
#include "db/kernel/field/id_field.h"

#include <algorithm>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/field/number_conversion.h"

F_ID::F_ID(const char* name) : FBL_BaseField(name, kTypeRecID, 0) {
  SetValueStorage(&mNumber);
}

// With out given, only the number is written there and the field keeps its current record; without
// it, the field moves to the record.
u32 F_ID::LoadRecord(RecID record, void* out) {
  if (out) {
    Store<RecID>(out, record);
  } else {
    mNumber = record;
    mCurrentRecID = record;
    mIsNull = false;
    mHasChanged = false;
  }
  return sizeof record;
}

bool F_ID::CalculateMethod(RecID record, void* out) {
  LoadRecord(record, out);
  return true;
}

void F_ID::SetFlag(u16 mask, bool store) {
  FBL_BaseField::SetFlag(mask & ~(kIndexed | kUnique | kUniqueMark | kNullable), store);
}

namespace {
constexpr i64 kFew = 100;
}  // namespace

std::unique_ptr<FBL_BitSet> F_ID::FindRange(const void* low, bool includeLow, const void* high,
                                            bool includeHigh) {
  if (!mTable) return std::make_unique<FBL_BitSet>(0);
  i64 first = 1;
  i64 last = GetRecordFile().maxRecID;
  // An excluded limit moves by one. In i64 neither step can wrap: excluding a high limit of 0
  // gives -1 and thus an empty range.
  if (low) first = std::max(first, i64{Load<RecID>(low)} + !includeLow);
  if (high) last = std::min(last, i64{Load<RecID>(high)} - !includeHigh);
  auto found = mTable->MakeEmptySet();
  // Also taken when last lies below first, as in an empty table; the loop then does nothing, and
  // SetRange below gets no reversed limits.
  if (last - first < kFew) {  // a search for one record needn't read them all
    for (i64 record = first; record <= last; ++record) {
      if (GetRecordFile().GetBit(static_cast<RecID>(record)))
        found->Add(static_cast<RecID>(record));
    }
    return found;
  }
  found->SetRange(static_cast<RecID>(first), static_cast<RecID>(last));
  // The range includes numbers without a record; this removes them.
  found->AndWith(*mTable->GetAllRecords());
  return found;
}

std::unique_ptr<FBL_ArraySet> F_ID::FindRangeSorted(const void* low, bool includeLow,
                                                    const void* high, bool includeHigh) {
  return std::make_unique<FBL_ArraySet>(*FindRange(low, includeLow, high, includeHigh));
}

std::unique_ptr<FBL_BitSet> F_ID::FindRangeByText(const FBL_String* low, bool includeLow,
                                                  const FBL_String* high, bool includeHigh) {
  const auto from = low ? ReadNumberBound<RecID>(*low) : FBL_NumberBound<RecID>();
  const auto to = high ? ReadNumberBound<RecID>(*high) : FBL_NumberBound<RecID>();
  return FindRange(low ? &from.value : nullptr, from.HasValueAbove(includeLow),
                   high ? &to.value : nullptr, to.HasValueBelow(includeHigh));
}

bool F_ID::ContainsValue(u32* count) {
  const bool exists = mTable && GetRecordFile().GetBit(mNumber);
  if (count) *count = exists;
  return exists;
}

i32 F_ID::Compare(const void* a, const void* b) const {
  const RecID first = Load<RecID>(a);
  const RecID second = Load<RecID>(b);
  // A difference cast to i32 would have the wrong sign for distant numbers: 1 - 4294967295 wraps
  // to 2.
  return (first > second) - (first < second);
}
