#include "table/indexed_table.h"

#include "base/error.h"

namespace {

// Leaves no index file where the index looks for one: its next use builds it from the table. One
// that can't be written is left for temporary space.
void DropIndex(FBL_BaseField& field) {
  try {
    field.DropIndexFile(true);
    FBL_SecondaryIndex* const index = field.GetIndex();
    if (index && index->Exists() && index->IsReadOnly()) {
      index->ResetState();
      index->MoveToTempSpace();
    }
  } catch (const xFBL_Exception&) {
    // The count of its keys tells when it is next loaded that it isn't complete.
  }
}

// Does something that needs a field's index; when it fails, the index is dropped.
template <class F>
bool TryIndex(FBL_BaseField& field, F&& change) {
  try {
    change();
    return true;
  } catch (const xFBL_Exception&) {
    DropIndex(field);
    return false;
  }
}

// Keeps the value aside that the index has a key of.
void LoadOldValueOf(FBL_BaseField& field) {
  const FBL_StoredValues formulaInput;
  field.LoadOldValue();
}

// Frees what LoadOldValue has kept, on every way out.
class OldValues {
 public:
  explicit OldValues(const FBL_Array<FBL_BaseField*>& fields) : mFields(fields) {}
  OldValues(const OldValues&) = delete;
  OldValues& operator=(const OldValues&) = delete;
  ~OldValues() {
    for (FBL_BaseField* const field : mFields) {
      if (field->HasOldValue()) field->FreeOldValue();
    }
  }

 private:
  const FBL_Array<FBL_BaseField*>& mFields;
};

}  // namespace

// ---- The files

void FBL_IndexedTable::OpenOrCreate() {
  FBL_Table::OpenOrCreate();
  VerifyIndexes();
}

void FBL_IndexedTable::Create() {
  FBL_Table::Create();
  for (FBL_BaseField* const field : mFields) {
    TryIndex(*field, [&] { field->CreateIndexFile(); });
  }
}

void FBL_IndexedTable::Drop() {
  DropAllIndexes();
  FBL_Table::Drop();
}

void FBL_IndexedTable::VerifyIndexes() {
  if (!mDataBase.ChecksIndexes()) return;
  for (FBL_BaseField* const field : mFields) {
    const auto open = [&] {
      field->AttachIndex();
      FBL_SecondaryIndex* const index = field->GetIndex();
      if (!index) return;
      FBL_OpenedFile opened(*index);
      opened.Close();
    };
    if (!TryIndex(*field, open)) TryIndex(*field, open);
    TryIndex(*field, [&] { field->GetSortHelper(false); });
  }
}

void FBL_IndexedTable::DropAllIndexes() {
  for (FBL_BaseField* const field : mFields) field->DropIndexFile(true);
}

bool FBL_IndexedTable::DropNonUniqueIndexes() {
  bool hasUnique = false;
  for (FBL_BaseField* const field : mFields) {
    field->AttachIndex();
    const FBL_SecondaryIndex* const index = field->GetIndex();
    if (!index) continue;
    if (index->IsUnique()) {
      hasUnique = true;
    } else {
      field->DropIndexFile(true);
      field->GetProperties().index = nullptr;
    }
  }
  return hasUnique;
}

void FBL_IndexedTable::OpenIndexes() {
  for (FBL_BaseField* const field : mFields) field->AttachIndex();
}

// ---- Unique values

void FBL_IndexedTable::CheckUniqueBeforeAdd() {
  CheckUniqueFrom(1);
}

void FBL_IndexedTable::CheckUniqueFrom(u16 position) {
  for (u32 i = position; i <= mFields.Count(); ++i) {
    if (mFields.GetItem(i)->IsTaken(0)) throw xFBL_FieldIsUnique();
  }
}

// ---- Records

RecID FBL_IndexedTable::AddRecord() {
  const RecID record = FBL_Table::AddRecord();
  for (FBL_BaseField* const field : mFields) {
    TryIndex(*field, [&] { field->IndexInsert(record, true); });
  }
  return record;
}

void FBL_IndexedTable::UpdateRecord(bool checkLock) {
  if (!MayChangeCurrent(checkLock)) return;
  const OldValues old(mFields);
  const std::vector<FBL_BaseField*> changed = CollectChanges();
  for (FBL_BaseField* const field : changed) {
    if (field->IsTaken(mCurrentRecord)) throw xFBL_FieldIsUnique();
  }
  StoreChanges(changed);
}

// The fields with another value than the stored one, which each of them keeps aside; those computed
// from others come last.
std::vector<FBL_BaseField*> FBL_IndexedTable::CollectChanges() {
  std::vector<FBL_BaseField*> changed;
  for (FBL_BaseField* const field : mFields) {
    if (!IsStored(*field) || !field->HasChanged()) continue;
    bool isChanged = true;  // also when what is stored can't be read
    TryIndex(*field, [&] {
      field->LoadOldValue();
      isChanged = field->IsChanged();
    });
    if (isChanged) {
      changed.push_back(field);
    } else {
      field->FreeOldValue();
      field->SetChanged(false);
    }
  }
  for (FBL_BaseField* const field : mFields) {
    if (!field->HasMethod() || !field->IsMethodDirty()) continue;
    changed.push_back(field);
    if (!field->GetIndex()) continue;
    TryIndex(*field, [&] {
      field->EnsureIndexBuilt();
      LoadOldValueOf(*field);
    });
  }
  return changed;
}

void FBL_IndexedTable::StoreChanges(const std::vector<FBL_BaseField*>& changed) {
  try {
    for (FBL_BaseField* const field : changed) {
      TryIndex(*field, [&] { field->IndexRemove(mCurrentRecord, true); });
    }
    for (FBL_BaseField* const field : changed) field->StoreRecord(mCurrentRecord);
  } catch (...) {
    for (FBL_BaseField* const field : changed) DropIndex(*field);
    throw;
  }
  for (FBL_BaseField* const field : changed) {
    field->FreeOldValue();
    TryIndex(*field, [&] {
      const FBL_StoredValues formulaInput;
      field->IndexInsert(mCurrentRecord, true);
    });
  }
}

void FBL_IndexedTable::DeleteRecord(bool force) {
  if (!MayChangeCurrent(!force)) return;
  for (FBL_BaseField* const field : mFields) {
    if (IsStored(*field) && field->HasChanged()) {
      TryIndex(*field, [&] { field->LoadRecord(mCurrentRecord); });
    }
  }
  {
    const OldValues old(mFields);
    for (FBL_BaseField* const field : mFields) {
      TryIndex(*field, [&] {
        if (field->GetIndex()) LoadOldValueOf(*field);  // the current one may be unreadable
        field->IndexRemove(mCurrentRecord, true);
      });
    }
  }
  try {
    FBL_Table::DeleteRecord(true);
  } catch (...) {
    for (FBL_BaseField* const field : mFields) DropIndex(*field);  // the record may have stayed
    throw;
  }
}

void FBL_IndexedTable::DeleteRecords(const FBL_BitSet& records) {
  if (records.IsEmpty() || IsReadOnly()) return;
  for (FBL_BaseField* const field : mFields) {
    TryIndex(*field, [&] { field->IndexRemoveRecords(records); });
  }
  try {
    FBL_Table::DeleteRecords(records);
  } catch (...) {
    for (FBL_BaseField* const field : mFields) DropIndex(*field);  // some records have stayed
    throw;
  }
}

// ---- Searches

std::unique_ptr<FBL_BitSet> FBL_IndexedTable::FindByFieldQueries() {
  std::unique_ptr<FBL_BitSet> result;
  for (FBL_BaseField* const field : mFields) {
    if (result && result->IsEmpty()) {
      field->SetPendingQuery(nullptr);  // it would join the next search
      continue;
    }
    auto found = field->SearchByPendingQuery();
    if (!found) continue;
    result = result ? result->Intersection(*found) : std::move(found);
  }
  return result;
}

std::unique_ptr<FBL_BitSet> FBL_IndexedTable::FindByCondition(const SQL_Condition* node) {
  if (!node) throw xFBL_Exception(kErrorAssertionNull);
  if (node->op == SQL_Condition::kAnd || node->op == SQL_Condition::kOr) {
    if (!node->left || !node->right) throw xFBL_Exception(kErrorAssertionNull);
    auto left = FindByCondition(node->left.get());
    auto right = FindByCondition(node->right.get());
    if (!left || !right) return left ? std::move(left) : std::move(right);
    return node->op == SQL_Condition::kAnd ? left->Intersection(*right) : left->Union(*right);
  }
  if (!node->field) throw xFBL_Exception(kErrorAssertionFailed);
  auto found = node->field->FindByCondition(node);
  if (found && node->negated) {
    found->SetBitCount(GetMaxRecID());
    found->Invert();
    found->AndWith(*GetAllRecords());
  }
  return found;
}
