/*
 * Keeps a truth value as one bit per record and answers searches from these bits instead of an
 * index file. Loading and storing move a bit between the file and the current value; a calculated
 * field has no bit file, and its values come from the formula. A range can only mean the true
 * records, the false ones, both or neither, so FindRange settles which and builds the result from
 * FindTrue. The sort map is derived from the bits and has to be dropped when a whole column is
 * replaced.
 */
#include "db/kernel/field/boolean_field.h"

#include <algorithm>

#include "db/kernel/base/error.h"
#include "db/kernel/base/value_text.h"
#include "db/kernel/field/evaluation.h"
#include "db/kernel/field/number_conversion.h"
#include "db/kernel/field/value_scan.h"

namespace {

// Taken out of the flags both on construction and in SetFlag, so requests for them are ignored
// without an error.
constexpr u16 kNeverSet = kUnique | kUniqueMark | kNullable;

bool IsTrue(const void* value) {
  return *static_cast<const u8*>(value) != 0;
}

}  // namespace

// The bits are one already.
class BF_BOOL::Index : public FBL_FieldIndex {
 public:
  explicit Index(BF_BOOL& field) : FBL_FieldIndex(field), mBits(field) {}
  // There is no index file to drop, only the sort map.
  void DropIndexFile() override { DropSortHelper(); }
  bool EnsureIndexBuilt() override { return true; }

  bool HasOrder() const override { return true; }

 protected:
  // Gives false records place 1 and true ones place 2, so equal values share a place. Entry 0
  // belongs to no record and is skipped.
  std::unique_ptr<FBL_SM> BuildSortMap() override {
    const auto records = mBits.FindTrue();
    return MakeFilledMap([&records](FBL_SM& map) {
      for (RecID record = 1; record < map.EntryCount(); ++record) {
        map.SetEntry(record, records->Include(record) ? 2 : 1);
      }
      map.Flush();
    });
  }

 private:
  BF_BOOL& mBits;
};

BF_BOOL::BF_BOOL(const char* name, u16 flags)
    : FBL_BaseField(name, kTypeBoolean, (flags & ~kNeverSet) | kIndexed | kValueFile) {
  // The base class reaches the current value through this pointer, so mBit must stay the one place
  // where it is kept.
  SetValueStorage(&mBit);
  mIsNull = false;
  if (mProperties) mProperties->index = std::make_unique<Index>(*this);
}

// The cast relies on MakeValueFile, which makes no other kind of file for this field.
FBL_BitSetFile* BF_BOOL::GetBits() const {
  return static_cast<FBL_BitSetFile*>(mProperties->files.values.get());
}

// The sort map goes: it is made from the bits.
void BF_BOOL::SetColumn(const void* bytes, u32 size) {
  FBL_BitSetFile* const bits = GetBits();
  if (!bits) return;
  // Refused before anything is dropped or written.
  if (bits->IsReadOnly()) throw xFBL_Exception(kErrorCannotBeUpdated);
  const FBL_Operation operation(GetStoredDataBase());
  RequireKey();
  // Indexes of calculated fields that use this one would no longer match the new bits.
  if (mOwner) mOwner->DropDependentMethodIndexes(this);
  FBL_OpenedFile opened(*bits);
  bits->SetPosition(0);
  // The shorter length wins, so a column that is too long can't make the file grow: of 4 bytes
  // given for 2 stored, 2 are written.
  bits->Write(bytes, std::min(size, bits->StoredBytes()));
  bits->SetLength(bits->GetLength());  // so that it forgets the byte that it read last
  opened.Close();
  GetIndex().DropSortHelper();
}

// ---- The current value

void BF_BOOL::SetValue(const void* value) {
  // Any byte but 0 becomes 1, so the current value is always a clean 0 or 1 here.
  mBit = IsTrue(value);
  mIsNull = false;
  mHasChanged = true;
}

// Of larger numbers only the lowest byte counts.
void BF_BOOL::AssignFromField(FBL_BaseField& source) {
  // A calculated source has to be worked out before it can be asked whether it is NULL.
  source.UpdateCalculatedValue();
  if (source.IsNull()) return SetBlank();
  // A source that yields no number leaves the bit as it was, but the field still counts as
  // changed.
  mBit = ConvertToNumber<u8>(source).value_or(mBit) != 0;
  mIsNull = false;
  mHasChanged = true;
}

// Moves the cursor past the characters that were read, so that the caller can go on behind them.
// The number is returned as read, not reduced to 0 or 1.
FBL_String BF_BOOL::ParseValueText(const char*& cursor) {
  u32 consumed = 0;
  const u8 number = ReadNumber<u8>(cursor, &consumed);
  cursor += consumed;
  return FBL_String().AssignULong(number);
}

// With an out pointer this only delivers the byte: the current value, the current record and the
// change mark stay as they are. Without one the bit becomes the current value. The result is the
// size of the value, 1.
u32 BF_BOOL::LoadRecord(RecID record, void* out) {
  if (out && HasMethod()) {
    CalculateMethod(record, out);
    return 1;
  }
  FBL_BitSetFile* const bits = GetBits();
  // Without a bit file the value is 0.
  const u8 bit = bits && bits->GetBit(record);
  if (out) {
    *static_cast<u8*>(out) = bit;
    return 1;
  }
  mBit = bit;
  mCurrentRecID = record;
  mIsNull = false;
  mHasChanged = false;
  return 1;
}

void BF_BOOL::StoreRecord(RecID record) {
  mCurrentRecID = record;
  // A calculated field has nothing to write, but still takes the record number and loses its
  // change mark.
  if (FBL_BitSetFile* const bits = GetBits()) bits->SetBit(record, mBit != 0);
  mHasChanged = false;
}

bool BF_BOOL::CalculateMethod(RecID record, void* out) {
  // Any number other than 0 counts as true, and only 0 or 1 is written.
  return Evaluate(out, [&](OBL_Item& item) { *static_cast<u8*>(out) = item.GetLong(record) != 0; });
}

void BF_BOOL::SetFlag(u16 mask, bool store) {
  FBL_BaseField::SetFlag(mask & ~kNeverSet, store);
}

void BF_BOOL::ClearFlag(u16 mask, bool store) {
  // The bits serve as the index and can't be taken away, so a request to clear Indexed is dropped.
  FBL_BaseField::ClearFlag(mask & ~kIndexed, store);
}

// ---- Searches

std::unique_ptr<FBL_BitSet> BF_BOOL::FindTrue() {
  RequireKey();
  // Starts from the existing records, because a bit alone doesn't tell whether its record exists.
  auto records = mTable->GetAllRecords();
  if (FBL_BitSetFile* const bits = GetBits()) {
    const auto found = bits->ToBitSet();
    records->AndWith(*found);
    return records;
  }
  FBL_ValueScan scan(*this);
  // Going on from the record number works even when that record has just been removed from the
  // set.
  for (RecID record = records->NextItem(0); record != 0; record = records->NextItem(record)) {
    if (!HasMethod() || !IsTrue(scan.Read(record))) records->Remove(record);
  }
  return records;
}

std::unique_ptr<FBL_BitSet> BF_BOOL::FindRange(const void* low, bool includeLow, const void* high,
                                               bool includeHigh) {
  if (!mTable) return std::make_unique<FBL_BitSet>(0);
  // Equal bounds mean that one value, whether they are included or not. Without this, true to true
  // with both excluded would find nothing.
  if (low && high && IsTrue(low) == IsTrue(high)) includeLow = includeHigh = true;
  const auto isInside = [&](bool value) {
    // A missing bound excludes nothing. With false as an excluded lower bound and no upper one,
    // true is above it and false is not, so only the true records remain.
    const bool isAbove = !low || value > IsTrue(low) || (includeLow && value == IsTrue(low));
    const bool isBelow = !high || value < IsTrue(high) || (includeHigh && value == IsTrue(high));
    return isAbove && isBelow;
  };
  const bool hasTrue = isInside(true);
  const bool hasFalse = isInside(false);
  // When both values fit, or neither, the bits needn't be read.
  if (hasTrue && hasFalse) return mTable->GetAllRecords();
  if (!hasTrue && !hasFalse) return mTable->MakeEmptySet();
  auto found = FindTrue();
  if (hasTrue) return found;
  // Inverting also brings in numbers of deleted records. If 2 and 4 are true and 5 is deleted, the
  // inverse has 1, 3 and 5, and the next step takes 5 out.
  found->Invert();
  found->AndWith(*mTable->GetAllRecords());
  return found;
}

std::unique_ptr<FBL_ArraySet> BF_BOOL::FindRangeSorted(const void* low, bool includeLow,
                                                       const void* high, bool includeHigh) {
  return std::make_unique<FBL_ArraySet>(*FindRange(low, includeLow, high, includeHigh));
}

std::unique_ptr<FBL_BitSet> BF_BOOL::FindRangeByText(const FBL_String* low, bool includeLow,
                                                     const FBL_String* high, bool includeHigh) {
  u8 lowBit = 0;
  u8 highBit = 0;
  if (low) ConvertStringToValue(&lowBit, kTypeBoolean, 1, low->CString());
  if (high) ConvertStringToValue(&highBit, kTypeBoolean, 1, high->CString());
  // A missing bound must be passed on as null. Sent as 0, an open lower end would become an
  // excluded false and lose the false records.
  return FindRange(low ? &lowBit : nullptr, includeLow, high ? &highBit : nullptr, includeHigh);
}

bool BF_BOOL::ContainsValue(u32* count) {
  UpdateCalculatedValue();
  // All matches are counted, even when the caller wants no count.
  const u32 found = FindValue(nullptr)->Count();
  if (count) *count = found;
  return found != 0;
}

// ---- The order of the values

i32 BF_BOOL::Compare(const void* a, const void* b) const {
  // The bytes are widened to int before the subtraction, so false against true gives -1 and
  // doesn't wrap.
  return *static_cast<const u8*>(a) - *static_cast<const u8*>(b);
}

// ---- Files

void BF_BOOL::SetRecordCount(u32 maxRecID) {
  if (FBL_BitSetFile* const bits = GetBits()) bits->SetBitCount(maxRecID);
}

// Adding a record can leave one byte more than the bits need.
bool BF_BOOL::DiagnoseRecords(FBL_String& details, bool verbose) {
  FBL_BitSetFile* const bits = GetBits();
  // A calculated field has no length to check.
  if (!bits) return true;
  const RecID highest = GetRecordFile().maxRecID;
  const u32 expected = highest / 8 + 1;
  // The two lengths differ only when the highest record is a multiple of 8: for 16 the bits need 2
  // bytes and 3 are also accepted, while for 10 both are 2.
  const u32 needed = highest / 8 + (highest % 8 != 0);
  const u64 length = bits->GetLength();
  // Enciphered files may have been written in whole units.
  const u32 most = GetFiles().GetEncryptor()
                       ? (expected + kCipherUnit - 1) / kCipherUnit * kCipherUnit
                       : expected;
  if (length >= needed && length <= most) return true;
  if (verbose) {
    details.Append("(!) Table has ").AppendULong(highest).Append(" physical records");
    details.Append(" so Bool field must have length = ").AppendULong(expected);
    details.Append(" but it is = ").AppendULLong(length).Append('\n');
  }
  return false;
}
