// The records of a base object: reading, finding, adding and changing them.
#include "db/kernel/base/error.h"
#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/field_search.h"
#include "db/kernel/object/base_object.h"
#include "db/kernel/object/object_database.h"
#include "db/kernel/object/unique_formulas.h"

// ---- Reading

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
  if (!mParent && mChildren.IsEmpty()) return true;

  std::vector<OBL_NewValue> values;
  for (OBL_ObjectTable* const table : mTables) {
    for (FBL_BaseField* const field : table->GetFields()) {
      if (!field->HasChanged() || field->IsMethod() || table->GetCurrentRecord() == 0) continue;
      values.push_back({field, std::make_unique<FBL_BitSet>(table->GetMaxRecID())});
      values.back().records->Add(table->GetCurrentRecord());
    }
  }
  CheckUniqueFormulas(*this, values, false);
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

OBL_ObjectTable* OBL_BaseObject::FindTableOf(const FBL_BaseField& field) const {
  for (OBL_ObjectTable* const table : mTables) {
    if (table->FindCopy(field)) return table;
  }
  return nullptr;
}

// ---- Searching

std::unique_ptr<FBL_BitSet> OBL_BaseObject::MapToOwnTable(std::unique_ptr<FBL_BitSet> records,
                                                          OBL_ObjectTable* table) {
  if (!records || table == mOwnTable) return records;
  const auto mapped = MapToOwnTable(std::make_unique<FBL_ArraySet>(*records), table);
  return std::make_unique<FBL_BitSet>(mOwnTable->GetMaxRecID(), *mapped);
}

std::unique_ptr<FBL_BitSet> OBL_BaseObject::FindBySearchSet(OBL_SearchSet& searchSet) {
  RequireKey();
  std::unique_ptr<FBL_BitSet> result;
  for (u16 i = 1; i <= searchSet.GroupCount(); ++i) {
    auto found = FindGroup(*searchSet.GetGroup(i));
    if (!found || found->IsEmpty()) continue;
    result = result ? result->Union(*found) : std::move(found);
  }
  return result;
}

std::unique_ptr<FBL_BitSet> OBL_BaseObject::FindGroup(OBL_ConditionGroup& group) {
  std::unique_ptr<FBL_BitSet> result;
  group.ApplyToTable(this);
  try {
    for (OBL_ObjectTable* const table : mTables) {
      auto found = MapToOwnTable(table->FindByFieldQueries(), table);
      if (!found) continue;
      result = result ? result->Intersection(*found) : std::move(found);
    }
  } catch (...) {
    // Queries that weren't asked would join the next search.
    for (OBL_FieldCondition& condition : group.Conditions()) {
      condition.field->SetPendingQuery(nullptr);
    }
    throw;
  }
  return result;
}

std::unique_ptr<FBL_BitSet> OBL_BaseObject::FindByCondition(const SQL_Condition* node) {
  if (node) RequireKey();
  return FindByTree(node, [this](const SQL_Condition* leaf) {
    OBL_ObjectTable* const table = FindTableOf(*leaf->field);
    return table ? MapToOwnTable(table->FindByCondition(leaf), table) : nullptr;
  });
}

bool OBL_BaseObject::KeepByCondition(const SQL_Condition& node, FBL_BitSet& records) {
  RequireKey();
  return mOwnTable->FindCopy(*node.field) && node.field->KeepByCondition(node, records);
}
