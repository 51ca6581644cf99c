/*
 * Holds the number of a record in another table as an indexed u32. With Unique, MakeKeys gives no
 * key for 0, so a search that takes in 0 can't rest on the index alone: FindRange and
 * FindRangeSorted ask IsUnlinkedAmong, then join the index's records above 0 with those that
 * FindUnlinked gets by reading the values. Without Unique, 0 has a key and BF_ULONG does the
 * search by itself.
 */
#include "db/kernel/field/table_ptr_field.h"

#include "db/kernel/base/byte_order.h"
#include "db/kernel/field/number_index.h"
#include "db/kernel/field/value_scan.h"

namespace {

constexpr u32 kNowhere = 0;

// Stored indexes file record numbers as signed ones, of which none is negative.
class PointerIndex : public FBL_NumberIndex<u32> {
 public:
  using FBL_NumberIndex::FBL_NumberIndex;
  // Flipping the top bit turns 0x00 into 0x80 and 0x7F into 0xFF, the places of non-negative
  // numbers among signed ones.
  u8 GetBucket(const void* key) const override { return FBL_NumberIndex::GetBucket(key) ^ 0x80; }
};

}  // namespace

BF_TablePTR::BF_TablePTR(const char* name, FBL_FieldTable* target, u16 flags)
    : BF_TablePTR(name, kTypeTablePtr, target, flags) {}

BF_TablePTR::BF_TablePTR(const char* name, u8 typeCode, FBL_FieldTable* target, u16 flags)
    : BF_ULONG(name, typeCode, flags | kIndexed), mTarget(target) {
  UseIndex<PointerIndex>();
}

void BF_TablePTR::SetValueFromTable(const FBL_FieldTable& table) {
  const RecID record = table.GetCurrentRecord();
  SetValue(&record);
}

void BF_TablePTR::CopyKindProperties(FBL_BaseField& source) {
  if (const auto* const pointer = dynamic_cast<BF_TablePTR*>(&source)) mTarget = pointer->mTarget;
}

void BF_TablePTR::SetFlag(u16 mask, bool store) {
  BF_ULONG::SetFlag(mask & ~kNullable, store);
}

void BF_TablePTR::ClearFlag(u16 mask, bool store) {
  BF_ULONG::ClearFlag(mask & ~kIndexed, store);
}

// ---- Records that point nowhere

void BF_TablePTR::MakeKeys(RecID record, const void* value, FBL_KeyList& keys) {
  // Two keys for 0 would clash in a unique index.
  if ((GetFlags() & kUnique) && Load<u32>(value) == kNowhere) return;
  BF_ULONG::MakeKeys(record, value, keys);
}

// Whether a range has records that the index doesn't know.
bool BF_TablePTR::IsUnlinkedAmong(const void* low, bool includeLow, const void* high,
                                  bool includeHigh) const {
  // A range from 0 to 9 needs the values, as does one without bounds. From 3 to 9 it doesn't, nor
  // from 0 to 9 with 0 excluded, nor when it ends before 0.
  return (GetFlags() & kUnique) && (!low || (includeLow && Load<u32>(low) == kNowhere)) &&
         (!high || includeHigh || Load<u32>(high) != kNowhere);
}

std::unique_ptr<FBL_BitSet> BF_TablePTR::FindUnlinked() {
  if (!mTable) return std::make_unique<FBL_BitSet>(0);
  auto found = mTable->GetAllRecords();
  FBL_ValueScan scan(*this);
  for (RecID record = found->NextItem(0); record != 0; record = found->NextItem(record)) {
    // Read has to come first, since IsNull tells of the record read last.
    if (Load<u32>(scan.Read(record)) != kNowhere || scan.IsNull()) found->Remove(record);
  }
  return found;
}

std::unique_ptr<FBL_BitSet> BF_TablePTR::FindRange(const void* low, bool includeLow,
                                                   const void* high, bool includeHigh) {
  if (!IsUnlinkedAmong(low, includeLow, high, includeHigh)) {
    return BF_ULONG::FindRange(low, includeLow, high, includeHigh);
  }
  // Here low is null or 0, and no u32 is smaller, so the index is asked from just above 0.
  auto found = BF_ULONG::FindRange(&kNowhere, false, high, includeHigh);
  found->OrWith(*FindUnlinked());
  return found;
}

std::unique_ptr<FBL_ArraySet> BF_TablePTR::FindRangeSorted(const void* low, bool includeLow,
                                                           const void* high, bool includeHigh) {
  if (!IsUnlinkedAmong(low, includeLow, high, includeHigh)) {
    return BF_ULONG::FindRangeSorted(low, includeLow, high, includeHigh);
  }
  // These come first, as 0 is the lowest value. Leaving 0 out of the index's part keeps a record
  // with an old key for 0 from being listed twice.
  auto found = std::make_unique<FBL_ArraySet>(*FindUnlinked());
  const auto linked = BF_ULONG::FindRangeSorted(&kNowhere, false, high, includeHigh);
  found->AppendItems(linked->Items().data(), linked->Count());
  return found;
}

bool BF_TablePTR::ContainsValue(u32* count) {
  if (!(GetFlags() & kUnique) || mNumber != kNowhere || IsNull()) {
    return BF_ULONG::ContainsValue(count);
  }
  const u32 unlinked = FindUnlinked()->Count();
  if (count) *count = unlinked;
  return unlinked != 0;
}

// Unique indexes made long ago have a key for the one record that was allowed to point nowhere.
void BF_TablePTR::IndexRemove(RecID record) {
  if (record == 0) record = mCurrentRecID;
  // The index knows the record by its old value while one is kept.
  const u32 number = mHasOldValue ? Load<u32>(mOldValue.data()) : mNumber;
  FBL_SecondaryIndex* const index = GetIndex().GetFile();
  if ((GetFlags() & kUnique) && number == kNowhere && index && index->Exists() &&
      index->FindRecord(&kNowhere) == record) {
    // MakeKeys gives nothing for 0, so an entry without keys takes the place of the old key before
    // the base class removes the record.
    index->RemoveRecord(record, &kNowhere);
    index->InsertRecord(record, FBL_SecondaryIndex::Keys());
  }
  BF_ULONG::IndexRemove(record);
}
