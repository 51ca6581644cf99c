#include "db/kernel/object/object_table.h"

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/error.h"
#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/field_factory.h"
#include "db/kernel/field/string_field.h"
#include "db/kernel/object/base_object.h"
#include "db/kernel/object/object_database.h"

namespace {

constexpr u32 kDefaultLength = 20;
constexpr u32 kDefaultSegmentSize = 10240;

FBL_FileId ChooseId(const OBL_BaseObject& owner) {
  u16 kind = owner.GetNumber() < 0 ? kKindTemporaryTable : kKindTable;
  if (owner.IsSystemObject()) kind = kKindSystemTable;
  return {static_cast<u32>(owner.GetNumber()), kind, 0};
}

}  // namespace

OBL_ObjectTable::OBL_ObjectTable(OBL_BaseObject& owner) : OBL_ObjectTable(owner, ChooseId(owner)) {}

OBL_ObjectTable::OBL_ObjectTable(OBL_BaseObject& owner, FBL_FileId recordFileId)
    : FBL_IndexedTable(owner.GetDataBase(), recordFileId),
      mOwner(owner),
      mParent(owner.mTables.GetItem(owner.mTables.Count())) {
  owner.mTables.Append(this);
}

bool OBL_ObjectTable::IsOwnTable() const {
  return mOwner.GetOwnTable() == this;
}

// ---- Making the table

void OBL_ObjectTable::Prepare() {
  if (!mRecID) {
    auto field = std::make_unique<F_ID>("RecID");
    mRecID = field.get();
    AddSystemField(std::move(field));
  }
  if (!mTablePtr && (mParent || mOwner.HasLostParent())) {
    auto field = std::make_unique<BF_TablePTR>("TablePtr", mParent, u16{kIndexed | kUnique});
    mTablePtr = field.get();
    AddSystemField(std::move(field));
    // Always the database's key, whatever key the object has.
    mTablePtr->SetCipher(mDataBase.GetEncryptor(), FBL_EmbededFile::kEncryptor);
    mTablePtr->SetCipher(mDataBase.GetDecryptor(), FBL_EmbededFile::kDecryptor);
  }
}

void OBL_ObjectTable::AddSystemField(std::unique_ptr<FBL_BaseField> field) {
  ++mSystemFields;
  field->SetOwner(&mOwner);
  field->Attach(this, true);
  (void)field.release();
}

OBL_ObjectTable* OBL_ObjectTable::CloneFor(OBL_BaseObject& child) {
  auto* const table = new OBL_ObjectTable(child, mRecordFile->GetId());  // the child owns it
  if (mTablePtr) {
    AdoptOldPointers();
    table->mRecID = new F_ID("RecID");
    table->AddSystemField(std::unique_ptr<F_ID>(table->mRecID));
    auto pointer = std::make_unique<BF_TablePTR>(nullptr, nullptr, u16{0});
    ++table->mSystemFields;
    pointer->CopyProperties(*mTablePtr, table);
    pointer->SetTargetTable(table->mParent);
    table->mTablePtr = pointer.release();
  }
  table->Prepare();
  for (u32 i = mSystemFields + 1u; i <= mFields.Count(); ++i) table->AddCopy(*mFields.GetItem(i));
  return table;
}

// Older versions gave the tables of derived objects a file of their own for this field, at position
// 1: the records added through them have their pointers only there.
void OBL_ObjectTable::AdoptOldPointers() {
  FBL_EmbededFile& values = *mTablePtr->GetProperties().files.values;
  FBL_FileId id = values.GetId();
  id.position = 1;
  FBL_EmbededFile old(values.GetContainer(), id);
  if (IsReadOnly() || !old.Exists()) return;
  old.SetCipher(values.GetReadCipher(), FBL_EmbededFile::kDecryptor);
  mTablePtr->SetRecordCount(GetMaxRecID());
  FBL_OpenedFile opened(old);
  const auto records = GetAllRecords();
  for (RecID record = records->NextItem(0); record != 0; record = records->NextItem(record)) {
    RecID part = 0;
    mTablePtr->LoadRecord(record, &part);
    if (part != 0 || u64{record} * 4 > old.GetLength()) continue;
    old.SetPosition(u64{record - 1} * 4);
    old.Read(&part, sizeof part);
    if (old.IsSwapped()) part = ReverseBytes(part);
    mTablePtr->SetValue(&part);
    mTablePtr->StoreRecord(record);
  }
  mTablePtr->GetIndex().DropIndexFile();
  opened.Close();
  old.Delete();
}

// Without their key the indexes look damaged, and would be built from values that can't be read.
void OBL_ObjectTable::OpenOrCreate() {
  FBL_Table::OpenOrCreate();
  if (mOwner.GetKeys().LacksKey()) return;
  VerifyIndexes();
}

// ---- Fields

u16 OBL_ObjectTable::AddField(FBL_BaseField* field) {
  const u16 position = FBL_IndexedTable::AddField(field);
  if (position > mSystemFields) mOwner.InsertField(*this, field, position);
  return position;
}

void OBL_ObjectTable::RemoveField(FBL_BaseField* field) {
  FBL_IndexedTable::RemoveField(field);
  mOwner.ForgetField(*field);
}

FBL_BaseField* OBL_ObjectTable::AddCopy(FBL_BaseField& field) {
  FBL_BaseField* const copy = CloneField(field, this);
  if (!copy) throw xFBL_Exception(kErrorAssertionNull);
  if (mIsOpen) copy->OpenFiles();
  return copy;
}

FBL_BaseField* OBL_ObjectTable::FindCopy(const FBL_BaseField& field) const {
  for (FBL_BaseField* const own : mFields) {
    if (&own->GetProperties() == &field.GetProperties()) return own;
  }
  return nullptr;
}

FBL_BaseField* OBL_ObjectTable::FindField(const char* name) const {
  if (mRecID && CompareNoCaseUpTo(mRecID->GetName(), name) == 0) return mRecID;
  for (const OBL_ObjectTable* const table : mOwner.GetTables()) {
    const auto& fields = table->GetFields();
    for (u32 i = table->mSystemFields + 1u; i <= fields.Count(); ++i) {
      if (CompareNoCaseUpTo(fields.GetItem(i)->GetName(), name) == 0) return fields.GetItem(i);
    }
    if (table == this) break;
  }
  return nullptr;
}

RecID OBL_ObjectTable::FindPart(RecID record, const FBL_BaseField& field) const {
  const OBL_ObjectTable* table = this;
  while (table && record != 0 && !table->FindCopy(field)) {
    if (table->mTablePtr) table->mTablePtr->LoadRecord(record, &record);
    table = table->mParent;
  }
  return table ? record : 0;
}

FBL_BaseField* OBL_ObjectTable::ChangeFieldType(FBL_BaseField* field, u8 newType, u32 param) {
  if (field->GetTypeCode() == newType) return field;
  auto made = CreateFieldByType(field->GetName().CString(), newType);
  if (!made) throw xFBL_Exception(kErrorAssertionNull);
  if (auto* const text = dynamic_cast<BF_STRING*>(made.get())) {
    if (param > 0xFFFF) throw xFBL_Exception(kErrorInvalidFieldLength);
    text->SetMaxLength(static_cast<u16>(param ? param : kDefaultLength), false);
  } else if (auto* const blob = dynamic_cast<BF_BLOB*>(made.get())) {
    blob->SetSegmentSize(param ? param : kDefaultSegmentSize, false);
  }
  made->ConvertFrom(*field, true);

  // The values are those of the new field now, whatever happens to its properties.
  const std::unique_ptr<FBL_BaseField> old(field);
  FBL_BaseField* const replacement = made.release();
  const u32 position = mFields.IndexOf(field);
  mFields.Remove(position, true);
  mFields.InsertAt(position - 1, replacement);
  mOwner.ReplaceField(*field, *replacement);
  mDataBase.RunForGood([&] { replacement->Replace(*field); });
  replacement->SetOwner(&mOwner);
  replacement->GetIndex().AttachIndex();
  return replacement;
}

// ---- Records

void OBL_ObjectTable::CheckUniqueBeforeAdd() {
  CheckUniqueFrom(mSystemFields + 1);
}

RecID OBL_ObjectTable::AddRecord() {
  if (!mTablePtr) return FBL_IndexedTable::AddRecord();
  RecID part = 0;
  if (mParent) part = mParent->AddRecord();
  mTablePtr->SetValue(&part);
  try {
    return FBL_IndexedTable::AddRecord();
  } catch (...) {
    if (mParent) mParent->UndoAddition();
    throw;
  }
}

void OBL_ObjectTable::UndoAddition() {
  try {
    DeleteRecord(true);
  } catch (...) {
    // What led here says more.
  }
  if (mParent) mParent->UndoAddition();
}

bool OBL_ObjectTable::FirstRecord() {
  const bool hasMoved = FBL_IndexedTable::FirstRecord();
  SyncParents();
  return hasMoved;
}

bool OBL_ObjectTable::LastRecord() {
  const bool hasMoved = FBL_IndexedTable::LastRecord();
  SyncParents();
  return hasMoved;
}

bool OBL_ObjectTable::NextRecord(bool tolerant) {
  if (!FBL_IndexedTable::NextRecord(tolerant)) return false;
  SyncParents(tolerant);
  return true;
}

bool OBL_ObjectTable::PrevRecord() {
  if (!FBL_IndexedTable::PrevRecord()) return false;
  SyncParents();
  return true;
}

bool OBL_ObjectTable::GoToRecord(RecID record) {
  const bool hasMoved = FBL_IndexedTable::GoToRecord(record);
  if (hasMoved || record == 0) SyncParents();
  return hasMoved;
}

void OBL_ObjectTable::SyncParents(bool tolerant) {
  if (!mParent) return;
  RecID part = 0;
  if (mCurrentRecord != 0) mTablePtr->GetValue(&part);
  try {
    if (mParent->GoToRecord(part)) return;
  } catch (const xFBL_Exception&) {
    if (!tolerant) throw;
    mParent->LoadFields(true);
    return mParent->SyncParents(true);
  }
  if (part != 0) mParent->GoToRecord(0);
  // The values of whatever record was current before belong to another one.
  for (OBL_ObjectTable* table = mParent; table && mCurrentRecord != 0; table = table->mParent) {
    table->SetBlank();
  }
}
