// The records of a base object.
#include "base/error.h"
#include "field/blob_field.h"
#include "object/base_object.h"
#include "object/object_database.h"

// ---- Reading

u32 OBL_BaseObject::GetRecordCount() const {
  return mOwnTable ? mOwnTable->GetRecordCount() : 0;
}

std::unique_ptr<FBL_BitSet> OBL_BaseObject::GetAllRecords() const {
  return mOwnTable->GetAllRecords();
}

void OBL_BaseObject::SetBlank() {
  for (OBL_ObjectTable* const table : mTables) table->SetBlank();
}

std::unique_ptr<FBL_ArraySet> OBL_BaseObject::MapToOwnTable(std::unique_ptr<FBL_ArraySet> records,
                                                            OBL_ObjectTable* table) {
  const u32 level = mTables.IndexOf(table);
  if (level == 0) throw xFBL_Exception(kErrorAssertionFailed);
  for (u32 below = level + 1; below <= mTables.Count(); ++below) {
    BF_TablePTR* const pointer = mTables.GetItem(below)->GetTablePtrField();
    pointer->GetIndex().EnsureIndexBuilt();
    records = pointer->GetIndex().GetFile()->FindByKeySet(*records);
    if (!records) records = std::make_unique<FBL_ArraySet>();
  }
  return records;
}

RecID OBL_BaseObject::FindPart(RecID record, const FBL_BaseField& field) const {
  return mOwnTable->FindPart(record, field);
}

// ---- Adding and changing

RecID OBL_BaseObject::AddRecord() {
  if (IsReadOnly()) return 0;
  const FBL_Operation operation(GetStoredDataBase());
  RequireKey();
  for (OBL_ObjectTable* const table : mTables) table->CheckUniqueBeforeAdd();
  try {
    return mOwnTable->AddRecord();
  } catch (...) {
    try {
      for (FBL_BaseField* const field : mFields) {
        if (auto* const blob = dynamic_cast<BF_BLOB*>(field)) blob->DeleteData();
      }
      mOwnTable->SyncParents();
    } catch (const xFBL_Exception&) {  // what led here says more
    }
    throw;
  }
}

bool OBL_BaseObject::AllowsUpdate() {
  RequireKey();
  for (OBL_ObjectTable* const table : mTables) {
    const RecID record = table->GetCurrentRecord();
    if (record != 0 && !table->CanModify(record)) return false;
  }
  for (OBL_ObjectTable* const table : mTables) {
    // The part that a record has lost isn't stored.
    if (table->GetCurrentRecord() != 0) table->CheckUniqueBeforeUpdate();
  }
  return true;
}

bool OBL_BaseObject::UpdateRecord() {
  if (IsReadOnly() || GetCurrentRecord() == 0) return false;
  const FBL_Operation operation(GetStoredDataBase());
  if (!AllowsUpdate()) return false;
  std::vector<FBL_BaseField*> changed;
  for (FBL_BaseField* const field : mFields) {
    if (field->HasChanged()) changed.push_back(field);
  }
  for (OBL_ObjectTable* const table : mTables) table->StoreChanges();
  // A table keeps the indexes of its calculated fields right as long as they use its own fields.
  for (const FBL_BaseField* const field : changed) {
    auto* const owner = static_cast<OBL_BaseObject*>(field->GetOwner());
    if (owner) owner->DropMethodIndexes({owner->mOwnTable->FindCopy(*field)}, false);
  }
  return true;
}
