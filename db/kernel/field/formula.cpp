/*
 * Runs a formula over a set of records of one field, either to store new values or only to show
 * the present ones to a visitor. Both are tasks that go through a bit set of records and can be
 * stopped between two of them. FBL_ApplyFormula loads, computes, checks and stores record by
 * record through a field object of its own, and brings the index along at each step or once at the
 * end. FBL_UseFormula reads values with a scan, or whole contents for BLOBs.
 */
#include "db/kernel/field/formula.h"

#include <algorithm>
#include <optional>

#include "db/kernel/base/error.h"
#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/field_apart.h"
#include "db/kernel/field/many_changes.h"
#include "db/kernel/field/value_scan.h"

namespace {

// The records of a set that the table can have.
std::unique_ptr<FBL_BitSet> ToBitSet(std::unique_ptr<FBL_Set> records, FBL_BaseField& field) {
  if (!records) throw xFBL_Exception(kErrorAssertionNull);
  auto bits = std::make_unique<FBL_BitSet>(field.GetRecordFile().maxRecID);
  const auto iterator = records->CreateIterator();
  for (RecID record = iterator->FirstItem(); record != 0; record = iterator->NextItem()) {
    bits->Add(record);
  }
  return bits;
}

// Reads ahead in a file for a scope, if there is one.
class ReadAhead {
 public:
  // A null file is allowed and means that nothing is read ahead, as for fields that lack the
  // second file.
  explicit ReadAhead(FBL_EmbededFile* file) {
    if (file) mScope = std::make_unique<FBL_PrefetchScope>(*file, 0, file->GetLength());
  }

 private:
  std::unique_ptr<FBL_PrefetchScope> mScope;
};

}  // namespace

// A null pointer makes a formula that sets NULL. Otherwise the bytes are copied, so the caller's
// memory may go away. The size must not exceed the field's value size, since Compute copies all of
// it into a buffer of that size.
FBL_ReplaceFormula::FBL_ReplaceFormula(const void* value, u32 size) : mIsNull(value == nullptr) {
  const u8* const bytes = static_cast<const u8*>(value);
  if (value) mValue.assign(bytes, bytes + size);
}

void FBL_ReplaceFormula::Compute(RecID /*record*/, void* value, bool& isNull) {
  isNull = mIsNull;
  if (!mValue.empty()) std::memcpy(value, mValue.data(), mValue.size());
}

// ---- Storing values

FBL_ApplyFormula::FBL_ApplyFormula(FBL_BaseField& field, std::unique_ptr<FBL_Formula> formula,
                                   std::unique_ptr<FBL_Set> records, const char* name)
    : FBL_Task(name),
      mField(field),
      mFormula(std::move(formula)),
      mRecords(ToBitSet(std::move(records), field)) {
  if (field.GetFlags() & kConstant) throw xFBL_FieldIsConstant();
}

void FBL_ApplyFormula::Run() {
  SetState(kRunning);
  const FBL_StTask running(*this);
  if (mField.IsMethod()) return;
  const FBL_Operation operation(mField.GetStoredDataBase());
  FBL_DataBaseFile& table = mField.GetRecordFile();
  // Takes out records that don't exist at the time of the run, so that nothing is stored for them
  // and the count is right for the choice below.
  mRecords->AndWith(*mField.GetTable()->GetAllRecords());

  if (const u32 count = mRecords->Count(); count != 0) {
    mField.RequireKey();
    mField.GetIndex().AttachIndex();
    // The index of a Unique field is needed to tell which values are taken.
    const bool hasIndex = mField.GetIndex().GetFile() != nullptr;
    // With many records one pass over the index at the end replaces an update for each. A Unique
    // field can't wait for that: IsTaken must see the values stored for the records before.
    const bool updatesTogether = hasIndex && !(mField.GetFlags() & kUnique) &&
                                 FBL_SecondaryIndex::AreMany(count, table.recordCount);
    // The sort helper and the indexes of dependent formulas reflect the old values, so they go
    // before the first change.
    mField.GetIndex().DropSortHelper();
    if (FBL_FieldOwner* const owner = mField.GetOwner()) owner->DropDependentMethodIndexes(&mField);
    if (updatesTogether) {
      ApplyTogether(count);
    } else {
      mField.GetIndex().EnsureIndexBuilt();
      ApplyToAll(count, hasIndex);
    }
  }
  if (GetState() != kRunning) return;
  Notify(100);
  Notify(200);
}

// The index follows when all values are stored. Until then it is of no use.
void FBL_ApplyFormula::ApplyTogether(u32 count) {
  try {
    // Only this path creates the set, and Apply fills it when it is there. It holds the records
    // whose value really changed, so the index pass can leave out the others.
    mChanged = std::make_unique<FBL_BitSet>(mRecords->BitCount());
    ApplyToAll(count, false);
    if (!IsStopped()) mField.GetIndex().GetFile()->UpdateRecords(*mChanged, *this);
  } catch (...) {
    // Some values may be stored already while the index still has the old ones. Dropping it keeps
    // searches from using it.
    mField.GetIndex().DropIndexFile();
    throw;
  }
  // Asked again, because the stop can also come while the index is being updated.
  if (IsStopped()) mField.GetIndex().DropIndexFile();  // it doesn't know all new values
}

void FBL_ApplyFormula::ApplyToAll(u32 count, bool keepsIndex) {
  // Works on a field object apart, so the loop doesn't disturb the current value of mField or an
  // edit in it.
  const FBL_FieldApart worker(mField);
  FBL_ULongFile* const locks = mField.GetRecordFile().lockFile.get();
  std::optional<FBL_OpenedFile> openedLocks;
  if (locks) openedLocks.emplace(*locks);
  const FBL_ManyChanges changes(mField);
  FBL_ProgressPacer pacer(*this, count);
  for (RecID record = mRecords->NextItem(0); record != 0 && !IsStopped();
       record = mRecords->NextItem(record)) {
    // A record with a lock word other than 0 is skipped without an error, but counts as progress.
    if (!locks || locks->GetWord(record) == 0) Apply(*worker, record, keepsIndex);
    pacer.ItemDone();
  }
  const RecID current = mField.GetCurrentRecID();
  // Shows the new value if the current record was in the set. An edit that hasn't been stored is
  // kept instead.
  if (!mField.HasChanged() && mRecords->Include(current)) mField.LoadRecord(current);
}

void FBL_ApplyFormula::Apply(FBL_BaseField& worker, RecID record, bool keepsIndex) {
  worker.LoadRecord(record);
  const u8* const present = static_cast<const u8*>(worker.GetValuePointer());
  // A copy of the present value, so the formula can compute the new one from the old in the same
  // buffer.
  std::vector<u8> value(present, present + worker.GetValueSize());
  bool isNull = worker.IsNull();
  mFormula->Compute(record, value.data(), isNull);
  // A NULL is stored with zero bytes, whatever the formula left in the buffer.
  if (isNull) std::fill(value.begin(), value.end(), 0);
  worker.SetValue(value.data());
  worker.SetNull(isNull);

  // Comes after the new value is set, as it looks at the keys of the current value, and before it
  // is stored. The record's own key is no conflict.
  if (worker.IsTaken(record)) throw xFBL_FieldIsUnique();
  if (worker.StoreChange(record, keepsIndex) && mChanged) mChanged->Add(record);
}

// ---- Looking at values

FBL_UseFormula::FBL_UseFormula(FBL_BaseField& field, std::unique_ptr<FBL_ConstFormula> visitor,
                               std::unique_ptr<FBL_Set> records, const char* name, BlobMode mode)
    : FBL_Task(name),
      mField(field),
      mVisitor(std::move(visitor)),
      mRecords(ToBitSet(std::move(records), field)),
      mMode(mode) {}

void FBL_UseFormula::Run() {
  SetState(kRunning);
  const FBL_StTask running(*this);
  const bool isBlob = dynamic_cast<BF_BLOB*>(&mField) != nullptr;
  // A calculated BLOB is visited by content whatever the mode; for stored ones the mode decides.
  if (isBlob && (mMode == BlobMode::kContent || mField.IsMethod())) {
    VisitContents();
  } else {
    VisitValues();
  }
  if (GetState() != kRunning) return;
  Notify(100);
  Notify(200);
}

void FBL_UseFormula::VisitValues() {
  FBL_ValueScan scan(mField);
  FBL_ProgressPacer pacer(*this, mRecords->Count());
  for (RecID record = mRecords->NextItem(0); record != 0 && !IsStopped();
       record = mRecords->NextItem(record)) {
    const u8* const value = scan.Read(record);
    // NULL records are shown too, marked as such, unlike in VisitContents.
    mVisitor->Visit(record, value, scan.Length(), scan.IsNull());
    pacer.ItemDone();
  }
}

void FBL_UseFormula::VisitContents() {
  FBL_FieldApart worker(mField);
  BF_BLOB& blob = dynamic_cast<BF_BLOB&>(*worker);
  const ReadAhead aheadInValues(blob.GetProperties().files.values.get());
  const ReadAhead aheadInContents(blob.GetProperties().files.second.get());
  FBL_ProgressPacer pacer(*this, mRecords->Count());
  std::vector<u8> content;
  for (RecID record = mRecords->NextItem(0); record != 0 && !IsStopped();
       record = mRecords->NextItem(record)) {
    worker.GoTo(record);
    // Records without content are passed over, so the visitor isn't called for them.
    if (const u32 length = blob.GetDataSize(); length != 0) {
      // One byte more than the content, and zero, so text ends properly: 3 bytes get a buffer of
      // 4, while the visitor is told 3. The buffer is used again for the next record, so a visitor
      // must not keep the pointer.
      content.assign(length + 1, 0);
      blob.ReadData(content.data(), length, 0);
      mVisitor->Visit(record, content.data(), length, false);
    }
    pacer.ItemDone();
  }
}
