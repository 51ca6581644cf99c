// The records of a base object and their deletion.
#include <list>

#include "base/error.h"
#include "field/blob_field.h"
#include "object/base_object.h"
#include "object/delete_records.h"
#include "object/object_database.h"

// Marks a record as being deleted for a scope. Records that cascade to one another in a ring are
// met again on the way round.
class OBL_BaseObject::DeletionMark {
 public:
  DeletionMark(OBL_BaseObject& object, RecID record)
      : mObject(object), mRecord(object.mUnderDeletion.insert(record).second ? record : 0) {}
  DeletionMark(const DeletionMark&) = delete;
  DeletionMark& operator=(const DeletionMark&) = delete;
  ~DeletionMark() {
    if (mRecord != 0) mObject.mUnderDeletion.erase(mRecord);
  }

 private:
  OBL_BaseObject& mObject;
  RecID mRecord;
};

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

// ---- Deleting one record

// Called for a derived object: goes to the part that it has of a record of its parent.
bool OBL_BaseObject::FindPartOf(RecID parentRecord) {
  BF_TablePTR* const pointer = mOwnTable->GetTablePtrField();
  if (!pointer || parentRecord == 0) return false;
  const auto found = pointer->FindValueSorted(&parentRecord);
  return found && found->Count() != 0 && mOwnTable->GoToRecord(found->Items()[0]);
}

// The parts of the current record that go with it, as records of the objects that defined them.
std::vector<std::pair<OBL_BaseObject*, RecID>> OBL_BaseObject::GetPartsAbove() const {
  std::vector<std::pair<OBL_BaseObject*, RecID>> parts;
  const OBL_BaseObject* object = this;
  const OBL_ObjectTable* table = mOwnTable;
  while (object->mInheritance == kOneChild && object->mParent) {
    object = object->mParent;
    table = table->GetParentTable();
    if (table->GetCurrentRecord() == 0) break;
    parts.emplace_back(const_cast<OBL_BaseObject*>(object), table->GetCurrentRecord());
  }
  return parts;
}

bool OBL_BaseObject::AllLinksAllowDeletion() {
  for (OBL_Link* const link : mLinks) {
    if (!link->AllowsDeletion(this)) return false;
  }
  return true;
}

// Asked for the current record with all parts that will go, before anything changes.
bool OBL_BaseObject::AllowsDeletion() {
  if (!mOwnTable->CanModify(GetCurrentRecord()) || !AllLinksAllowDeletion()) return false;
  for (const auto& [object, record] : GetPartsAbove()) {
    if (!object->mOwnTable->CanModify(record)) return false;
    if (object->mLinks.IsEmpty()) continue;  // nobody to ask about its current record
    if (object->GetCurrentRecord() != record && !object->GoToRecord(record)) continue;
    if (!object->AllLinksAllowDeletion()) return false;
  }
  for (OBL_BaseObject* const child : mChildren) {
    if (child->mInheritance != kManyChildren || !child->FindPartOf(GetCurrentRecord())) continue;
    if (!child->AllowsDeletion()) return false;
  }
  return true;
}

bool OBL_BaseObject::DeleteRecord() {
  const RecID record = GetCurrentRecord();
  if (IsReadOnly() || record == 0 || IsUnderDeletion(record)) return false;
  const FBL_Operation operation(GetStoredDataBase());
  RequireKey();
  if (mChildKind == kOneChild) {
    for (OBL_BaseObject* const child : mChildren) {
      if (child->mInheritance != kOneChild || !child->FindPartOf(record)) continue;
      if (!child->DeleteRecord()) return false;
      if (!mOwnTable->NextRecord()) mOwnTable->LastRecord();
      return true;
    }
    if (mIsAbstract) throw xOBL_CorruptedChain();
  }
  if (!AllowsDeletion()) return false;

  const DeletionMark mark(*this, record);
  for (OBL_BaseObject* const child : mChildren) {
    if (child->mInheritance == kManyChildren && child->FindPartOf(record)) child->DeleteRecord();
  }
  DeleteOwnRecord(record);
  return true;
}

void OBL_BaseObject::DeleteOwnRecord(RecID record) {
  // What the links delete can lead the tables elsewhere, and the record away.
  if (GetCurrentRecord() != record && !mOwnTable->GoToRecord(record)) return;
  auto parts = GetPartsAbove();
  parts.insert(parts.begin(), {this, record});
  std::list<DeletionMark> marks;
  for (const auto& [object, part] : parts) marks.emplace_back(*object, part);
  for (const auto& [object, part] : parts) {
    for (OBL_Link* const link : object->mLinks) link->OnDeleteRecord(object, part);
    object->ReleaseParts(part);
  }
  if (GetCurrentRecord() != record && !mOwnTable->GoToRecord(record)) return;
  mOwnTable->SyncParents();

  OBL_ObjectTable* table = mOwnTable;
  for (size_t i = 0; i < parts.size(); ++i, table = table->GetParentTable()) {
    table->DeleteRecord(true);
  }
  mOwnTable->SyncParents();
}

// Derived objects without a rule of inheritance keep their records, and so do others whose record
// couldn't go. These lose the inherited part: another record will have its number.
void OBL_BaseObject::ReleaseParts(RecID record) {
  const RecID nowhere = 0;
  for (OBL_BaseObject* const child : mChildren) {
    if (!child->FindPartOf(record) || child->IsUnderDeletion(child->GetCurrentRecord())) continue;
    child->mOwnTable->GetTablePtrField()->SetValue(&nowhere);
    child->mOwnTable->UpdateRecord(false);
    std::vector<FBL_BaseField*> lost = child->GetFields(kStoredFields);
    std::erase_if(lost,
                  [child](const auto* field) { return field->GetTable() == child->mOwnTable; });
    child->DropMethodIndexes(std::move(lost), true);
  }
}

// ---- Deleting many

void OBL_BaseObject::DeleteRecords(std::unique_ptr<FBL_Set> records) {
  if (!records || IsReadOnly()) return;
  const FBL_Operation operation(GetStoredDataBase());
  if (const auto* const list = dynamic_cast<const FBL_ArraySet*>(records.get())) {
    records = std::make_unique<FBL_BitSet>(mOwnTable->GetMaxRecID(), *list);
  }
  RunTask(std::make_unique<OBL_DeleteRecords>(*this, std::move(records),
                                              "Deletion of BaseObject records"));
}

bool OBL_BaseObject::StandsAlone() const {
  return mLinks.IsEmpty() && mChildren.IsEmpty() && mTables.Count() == 1 && !mIsAbstract &&
         !mOwnTable->GetTablePtrField();
}

bool OBL_BaseObject::AllowsDeletionOfAll() {
  for (OBL_Link* const link : mLinks) {
    if (!link->AllowsDeletionOfAll(this)) return false;
  }
  for (OBL_BaseObject* const child : mChildren) {
    if (child->mInheritance != kNoInheritance && !child->AllowsDeletionOfAll()) return false;
  }
  return true;
}

void OBL_BaseObject::DeleteAllRecords() {
  if (IsReadOnly() || mIsEmptying) return;
  RequireKey();
  if (!AllowsDeletionOfAll()) throw xOBL_RelationIsNotEmpty();
  FBL_WholeChange change(GetStoredDataBase());
  RemoveAllRecords();
  change.Finish();
}

void OBL_BaseObject::RemoveAllRecords() {
  if (mIsEmptying) return;
  struct Mark {
    explicit Mark(bool& flag) : flag(flag) { flag = true; }
    ~Mark() { flag = false; }
    bool& flag;
  } mark(mIsEmptying);
  for (OBL_BaseObject* const child : mChildren) {
    if (child->mInheritance != kNoInheritance) child->RemoveAllRecords();
  }
  for (OBL_Link* const link : mLinks) link->OnDeleteAllRecords(this);
  if (!mChildren.IsEmpty() && mChildKind == kNoInheritance) {
    const auto records = GetAllRecords();
    for (RecID record = records->NextItem(0); record != 0; record = records->NextItem(record)) {
      ReleaseParts(record);
    }
  }
  FBL_DataBase* const database = GetStoredDataBase();
  if (!database) return mOwnTable->DeleteAllRecords();
  database->RunForGood([this] { mOwnTable->DeleteAllRecords(); });
}
