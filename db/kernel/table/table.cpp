// Locks are kept in the file {T, 0xFFFE, 0} for the table's id {T, k}, in the index container: one
// u32 for each record, the identifier of the thread that holds it, or 0.
#include "db/kernel/table/table.h"

#include <algorithm>
#include <exception>
#include <list>

#include "db/kernel/base/error.h"
#include "db/kernel/field/many_changes.h"
#include "db/kernel/storage/data_file.h"
#include "platform/system_info.h"

namespace {

// Does something with each field; a failure doesn't keep it from the others.
template <class F>
void ForEachField(const FBL_Array<FBL_BaseField*>& fields, F&& visit) {
  std::exception_ptr failure;
  for (FBL_BaseField* const field : fields) {
    try {
      visit(*field);
    } catch (...) {
      if (!failure) failure = std::current_exception();
    }
  }
  if (failure) std::rethrow_exception(failure);
}

// A table that wasn't closed in order can have a header that its bits don't bear out. Taking it at
// its word could put a new record over a live one.
void CheckHeader(FBL_DataBaseFile& records) {
  const RecID last = records.LastItem();
  const bool isCountPossible = records.recordCount <= last && (records.recordCount == 0) == !last;
  if (records.maxRecID == last && isCountPossible) return;
  records.maxRecID = last;
  records.recordCount = records.ToBitSet()->Count();
}

}  // namespace

FBL_Table::FBL_Table(FBL_DataBase& database, FBL_FileId recordFileId)
    : mDataBase(database), mRecordFile(database.GetRecordFile(recordFileId)) {}

FBL_Table::~FBL_Table() {
  try {
    FBL_Table::Close();
  } catch (...) {
    // Whoever needs to know has called Close.
  }
  mFields.DeleteItems();
  mDataBase.ReleaseRecordFile(mRecordFile);
}

// ---- The files

void FBL_Table::Init() {
  if (mIsInitialized) return;
  mIsInitialized = true;
  Prepare();
  OpenOrCreate();
}

void FBL_Table::OpenOrCreate() {
  if (!mRecordFile->Exists()) Create();
  Open();
}

void FBL_Table::Create() {
  for (FBL_BaseField* const field : mFields) field->GetFiles().CreateFiles();
  mRecordFile->Create();
  FBL_OpenedFile opened(*mRecordFile);
  mRecordFile->recordCount = 0;
  mRecordFile->maxRecID = 0;
  mRecordFile->WriteHeader();
  opened.Close();
  mCurrentRecord = 0;
}

void FBL_Table::Drop() {
  Close();
  ForEachField(mFields, [](FBL_BaseField& field) { field.DeleteFiles(); });
  DropLocks();
  mRecordFile->Delete();
  mRecordFile->recordCount = 0;
  mRecordFile->maxRecID = 0;
}

void FBL_Table::Open() {
  if (mIsOpen) return;
  mRecordFile->Open();
  try {
    mRecordFile->ReadHeader();
    CheckHeader(*mRecordFile);
  } catch (...) {
    mRecordFile->Close();
    throw;
  }
  mIsOpen = true;
  mCurrentRecord = 0;
  for (FBL_BaseField* const field : mFields) {
    try {
      field->OpenFiles();
      if (field->GetProperties().methodText) field->CompileMethod();
    } catch (const xFBL_Exception&) {  // the others can be used all the same
    }
  }
}

void FBL_Table::Close() {
  if (!mIsOpen) return;
  mIsOpen = false;
  std::exception_ptr failure;
  try {
    ForEachField(mFields, [](FBL_BaseField& field) { field.CloseFiles(); });
  } catch (...) {
    failure = std::current_exception();
  }
  mRecordFile->Close();
  if (!mRecordFile->IsOpen()) DropLocks();
  if (failure) std::rethrow_exception(failure);
}

void FBL_Table::Reopen() {
  Close();
  Open();
}

void FBL_Table::Flush() {
  mDataBase.Flush();
}

// ---- Fields

// Stored fields stand in the order in which they were made, that of their items.
u16 FBL_Table::AddField(FBL_BaseField* field) {
  if (!field) throw xFBL_Exception(kErrorAssertionNull);
  const RecID row = field->GetProperties().itemRow;
  u32 before = mFields.Count();
  if (row != 0) {
    while (before != 0 && mFields.GetItem(before)->GetProperties().itemRow >= row) --before;
  }
  mFields.InsertAt(before, field);
  return static_cast<u16>(before + 1);
}

void FBL_Table::RemoveField(FBL_BaseField* field) {
  mFields.Remove(mFields.IndexOf(field), true);
}

u16 FBL_Table::FieldIndex(const FBL_BaseField* field) const {
  return static_cast<u16>(mFields.IndexOf(field));
}

// ---- Changing records

// A hole, when there is one. The counts of a damaged file can promise one that isn't there.
RecID FBL_Table::ChooseNewRecord() {
  const RecID highest = mRecordFile->maxRecID;
  if (mRecordFile->recordCount == highest) return highest + 1;
  const RecID hole = mRecordFile->FirstClearItem();
  return hole != 0 && hole <= highest ? hole : highest + 1;
}

// The record begins to exist when all of its values are stored.
RecID FBL_Table::AddRecord() {
  const RecID record = ChooseNewRecord();
  std::vector<FBL_BaseField*> stored;
  stored.reserve(mFields.Count());
  try {
    // Formulas read the values of the others, which must be those of the new record by then.
    for (const bool hasValues : {true, false}) {
      for (FBL_BaseField* const field : mFields) {
        if (IsStored(*field) != hasValues) continue;
        field->StoreRecord(record);
        stored.push_back(field);
      }
    }
    if (mRecordFile->lockFile) mRecordFile->lockFile->SetWord(record, 0);
    mRecordFile->SetBit(record, true);
  } catch (...) {
    TakeBack(record, stored);
    throw;
  }
  mCurrentRecord = record;
  if (record > mRecordFile->maxRecID) mRecordFile->maxRecID = record;
  ++mRecordFile->recordCount;
  mRecordFile->WriteHeader();
  return record;
}

// Searches for NULL go by the marks alone, so none may stay, not even that of the field that
// failed.
void FBL_Table::TakeBack(RecID record, const std::vector<FBL_BaseField*>& stored) {
  for (FBL_BaseField* const field : mFields) {
    field->SetCurrentRecID(mCurrentRecord);
    try {
      if (std::find(stored.begin(), stored.end(), field) != stored.end()) {
        field->SetNullBit(record);
      } else {
        field->FBL_BaseField::SetNullBit(record);
      }
      if (record > mRecordFile->maxRecID) field->SetRecordCount(mRecordFile->maxRecID);
    } catch (...) {
      // What led here says more.
    }
  }
}

bool FBL_Table::IsStored(const FBL_BaseField& field) {
  return field.GetProperties().files.values != nullptr;
}

// Another table over the same records may have deleted it.
bool FBL_Table::MayChangeCurrent(bool checkLock) {
  return mCurrentRecord != 0 && mRecordFile->GetBit(mCurrentRecord) &&
         (!checkLock || CanModify(mCurrentRecord));
}

void FBL_Table::UpdateRecord(bool checkLock) {
  if (!MayChangeCurrent(checkLock)) return;
  for (FBL_BaseField* const field : mFields) {
    if (field->HasChanged()) field->StoreChange(mCurrentRecord);
  }
}

void FBL_Table::DeleteRecord(bool force) {
  if (!MayChangeCurrent(!force)) return;
  RemoveFromFiles(mCurrentRecord);
  LeaveDeleted();
}

void FBL_Table::DeleteRecords(const FBL_BitSet& records) {
  const RecID last = records.PrevItem(records.BitCount() + 1);
  if (last == 0 || IsReadOnly()) return;
  MoveTo(last, true);  // the fields let go of what they held
  std::list<FBL_ManyChanges> changes;
  for (FBL_BaseField* const field : mFields) changes.emplace_back(*field);
  RecID record = records.NextItem(0);
  try {
    for (; record != 0; record = records.NextItem(record)) RemoveFromFiles(record);
  } catch (...) {
    mRecordFile->WriteHeader();
    MoveTo(record, true);
    throw;
  }
  LeaveDeleted();
}

void FBL_Table::RemoveFromFiles(RecID record) {
  for (FBL_BaseField* const field : mFields) field->SetNullBit(record);
  mRecordFile->SetBit(record, false);
  --mRecordFile->recordCount;
}

// Goes on to the next record, or to the last one.
void FBL_Table::LeaveDeleted() {
  if (mRecordFile->recordCount == 0 || mCurrentRecord >= mRecordFile->maxRecID) {
    TrimAfterHighest();
    mCurrentRecord = mRecordFile->maxRecID;
  } else {
    mCurrentRecord = mRecordFile->NextItem(mCurrentRecord);
  }
  mRecordFile->WriteHeader();
  if (mCurrentRecord != 0) {
    LoadFields(false);
  } else {
    LeaveRecord();
  }
}

void FBL_Table::TrimAfterHighest() {
  const RecID highest = mRecordFile->LastItem();
  for (FBL_BaseField* const field : mFields) field->SetRecordCount(highest);
  mRecordFile->SetBitCount(highest);
  if (mRecordFile->lockFile) mRecordFile->lockFile->Truncate(highest);
  mRecordFile->maxRecID = highest;
}

void FBL_Table::DeleteAllRecords() {
  if (IsReadOnly()) return;
  Close();
  // Other tables over the same records have the same files open and go on using them.
  u32 others = 0;
  for (; mRecordFile->IsOpen(); ++others) mRecordFile->Close();
  Drop();
  Create();
  Open();
  for (; others != 0; --others) {
    mRecordFile->Open();
    for (FBL_BaseField* const field : mFields) field->OpenFiles();
  }
}

// ---- Going from record to record

void FBL_Table::LoadFields(bool tolerant) {
  for (FBL_BaseField* const field : mFields) {
    if (field->IsMethod()) {
      field->SetCurrentRecID(mCurrentRecord);
      field->SetChanged(false);
      continue;
    }
    if (field->LacksKey()) {
      field->SetBlank();
      field->SetCurrentRecID(mCurrentRecord);
      field->SetChanged(false);
      continue;
    }
    try {
      field->LoadRecord(mCurrentRecord);
    } catch (const xFBL_Exception&) {
      if (!tolerant) throw;
      field->SetBlank();
      field->SetCurrentRecID(mCurrentRecord);
      field->SetChanged(false);  // what can't be read now stays as it is
    }
  }
}

bool FBL_Table::MoveTo(RecID record, bool tolerant) {
  if (record == 0) return false;
  mCurrentRecord = record;
  LoadFields(tolerant);
  return true;
}

// Calculated fields would go on computing for a record that may be gone.
void FBL_Table::LeaveRecord() {
  mCurrentRecord = 0;
  for (FBL_BaseField* const field : mFields) field->SetCurrentRecID(0);
}

bool FBL_Table::FirstRecord() {
  LeaveRecord();
  return MoveTo(mRecordFile->FirstItem(), false);
}

bool FBL_Table::LastRecord() {
  LeaveRecord();
  return MoveTo(mRecordFile->LastItem(), false);
}

bool FBL_Table::NextRecord(bool tolerant) {
  return mCurrentRecord != 0 && MoveTo(mRecordFile->NextItem(mCurrentRecord), tolerant);
}

bool FBL_Table::PrevRecord() {
  return mCurrentRecord != 0 && MoveTo(mRecordFile->PrevItem(mCurrentRecord), false);
}

bool FBL_Table::GoToRecord(RecID record) {
  if (record == 0) LeaveRecord();
  return mRecordFile->GetBit(record) && MoveTo(record, false);
}

void FBL_Table::SetBlank() {
  for (FBL_BaseField* const field : mFields) field->SetBlank();
}

// ---- Locks

FBL_ULongFile& FBL_Table::GetLockFile() {
  std::unique_ptr<FBL_ULongFile>& locks = mRecordFile->lockFile;
  if (!locks) {
    FBL_FileId id = mRecordFile->GetId();
    id.kind = kKindLocks;
    auto made = std::make_unique<FBL_ULongFile>(*mDataBase.GetTempSpaceFile(true), id);
    made->Delete();  // left over from somewhere
    made->Create();
    made->Open();
    made->SetLength(u64{mRecordFile->maxRecID} * 4);
    locks = std::move(made);
  }
  return *locks;
}

void FBL_Table::DropLocks() {
  if (!mRecordFile->lockFile) return;
  mRecordFile->lockFile->Delete();
  mRecordFile->lockFile = nullptr;
}

bool FBL_Table::LockRecord(RecID record) {
  if (!mRecordFile->GetBit(record)) return false;
  FBL_ULongFile& locks = GetLockFile();
  const u32 owner = locks.GetWord(record);
  if (owner != 0) return owner == platform::GetThreadId();
  locks.SetWord(record, platform::GetThreadId());
  return true;
}

void FBL_Table::UnlockRecord(RecID record) {
  if (!mRecordFile->lockFile) return;
  if (GetRecordLockOwner(record) != platform::GetThreadId()) {
    throw xFBL_Exception(kErrorAssertionFailed);
  }
  mRecordFile->lockFile->SetWord(record, 0);
}

u32 FBL_Table::GetRecordLockOwner(RecID record) {
  return mRecordFile->lockFile ? mRecordFile->lockFile->GetWord(record) : 0;
}

bool FBL_Table::CanModify(RecID record) {
  if (record == 0 || IsReadOnly()) return false;
  const u32 owner = GetRecordLockOwner(record);
  return owner == 0 || owner == platform::GetThreadId();
}
