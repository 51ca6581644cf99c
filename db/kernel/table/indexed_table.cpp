/*
 * Keeps the indexes of a table's fields in step with its records, while FBL_Table handles the
 * records themselves. Index entries are removed before stored values change or disappear and
 * inserted once the new ones are stored. Index work mostly runs inside TryIndex, field by field.
 * When storing or deleting fails midway, the indexes concerned are given up and the error is
 * passed on, because nobody knows then which values they should hold. Searches combine sets of
 * record numbers, where a null pointer means that there was nothing to search for.
 */
#include "db/kernel/table/indexed_table.h"

#include "db/kernel/base/error.h"
#include "db/kernel/field/field_search.h"

// ---- The files

void FBL_IndexedTable::OpenOrCreate() {
  FBL_Table::OpenOrCreate();
  VerifyIndexes();
}

void FBL_IndexedTable::Create() {
  FBL_Table::Create();
  for (FBL_BaseField* const field : mFields) {
    field->GetIndex().TryIndex([&] { field->GetIndex().CreateIndexFile(); });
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
      field->GetIndex().AttachIndex();
      FBL_SecondaryIndex* const index = field->GetIndex().GetFile();
      if (!index) return;
      // Opening is the test. Closing by hand instead of leaving it to the destructor lets an error
      // from it reach TryIndex.
      FBL_OpenedFile opened(*index);
      opened.Close();
    };
    // A failed first try is repeated from AttachIndex on. The second result isn't looked at, and
    // the loop goes on with the next field.
    if (!field->GetIndex().TryIndex(open)) field->GetIndex().TryIndex(open);
    field->GetIndex().TryIndex([&] { field->GetIndex().GetSortHelper(false); });
  }
}

void FBL_IndexedTable::DropAllIndexes() {
  for (FBL_BaseField* const field : mFields) field->GetIndex().DropIndexFile();
}

bool FBL_IndexedTable::DropNonUniqueIndexes() {
  bool hasUnique = false;
  for (FBL_BaseField* const field : mFields) {
    // GetFile is only asked after attaching, so that an index not yet in use is found too.
    field->GetIndex().AttachIndex();
    const FBL_SecondaryIndex* const index = field->GetIndex().GetFile();
    if (!index) continue;
    if (index->IsUnique()) {
      hasUnique = true;
    } else {
      field->GetIndex().DropIndexFile();
      field->GetIndex().DetachIndex();
    }
  }
  return hasUnique;
}

void FBL_IndexedTable::OpenIndexes() {
  for (FBL_BaseField* const field : mFields) field->GetIndex().AttachIndex();
}

// ---- Unique values

void FBL_IndexedTable::CheckUniqueBeforeAdd() {
  CheckUniqueFrom(1);
}

void FBL_IndexedTable::CheckUniqueBeforeUpdate() {
  for (FBL_BaseField* const field : mFields) {
    // Only unique fields whose value is about to change are looked up. The current record is
    // passed along, as its own entry is no conflict.
    if (!(field->GetFlags() & kUnique)) continue;
    if (!(field->HasMethod() ? field->IsMethodDirty() : field->HasChanged())) continue;
    if (field->IsTaken(mCurrentRecord)) throw xFBL_FieldIsUnique();
  }
}

void FBL_IndexedTable::CheckUniqueFrom(u16 position) {
  // Positions start at 1. The counter is wider than the position: with 65535 fields, a 16-bit one
  // would go from 65535 back to 0 and never end.
  for (u32 i = position; i <= mFields.Count(); ++i) {
    if (mFields.GetItem(i)->IsTaken(0)) throw xFBL_FieldIsUnique();
  }
}

// ---- Records

RecID FBL_IndexedTable::AddRecord() {
  const RecID record = FBL_Table::AddRecord();
  for (FBL_BaseField* const field : mFields) {
    field->GetIndex().TryIndex([&] { field->IndexInsert(record); });
  }
  return record;
}

void FBL_IndexedTable::UpdateRecord(bool checkLock) {
  if (!MayChangeCurrent(checkLock)) return;
  // Comes before anything is stored, so a duplicate leaves both the record and the indexes as they
  // were.
  CheckUniqueBeforeUpdate();
  StoreChanges();
}

void FBL_IndexedTable::StoreChanges() {
  if (!MayChangeCurrent(false)) return;
  // Collected before anything is stored, so that removing, storing and inserting all deal with the
  // same fields.
  std::vector<FBL_BaseField*> computed;  // from what changes
  for (FBL_BaseField* const field : mFields) {
    if (field->HasMethod() && field->IsMethodDirty()) computed.push_back(field);
  }
  for (FBL_BaseField* const field : computed) {
    // The index is built and the old entry removed while the old values are still stored;
    // afterwards the old result couldn't be computed from them.
    field->GetIndex().TryIndex([&] { field->GetIndex().EnsureIndexBuilt(); });
    field->IndexRemoveStored(mCurrentRecord);
  }
  try {
    for (FBL_BaseField* const field : mFields) {
      if (IsStored(*field) && field->HasChanged()) field->StoreChange(mCurrentRecord);
    }
    for (FBL_BaseField* const field : computed) field->StoreRecord(mCurrentRecord);
  } catch (...) {
    for (FBL_BaseField* const field : computed) field->GetIndex().GiveUpIndex();
    throw;
  }
  for (FBL_BaseField* const field : computed) {
    field->GetIndex().TryIndex([&] {
      const FBL_StoredValues formulaInput;
      field->IndexInsert(mCurrentRecord);
    });
  }
}

void FBL_IndexedTable::DeleteRecord(bool force) {
  if (!MayChangeCurrent(!force)) return;
  for (FBL_BaseField* const field : mFields) {
    if (IsStored(*field) && field->HasChanged()) {
      // Unsaved edits are replaced by the stored values, on which the removal from the indexes
      // depends.
      field->GetIndex().TryIndex([&] { field->LoadRecord(mCurrentRecord); });
    }
  }
  for (FBL_BaseField* const field : mFields) field->IndexRemoveStored(mCurrentRecord);
  try {
    // The lock was already checked above, unless the caller forced the deletion.
    FBL_Table::DeleteRecord(true);
  } catch (...) {
    for (FBL_BaseField* const field : mFields)
      field->GetIndex().GiveUpIndex();  // the record may have stayed
    throw;
  }
}

void FBL_IndexedTable::DeleteRecords(const FBL_BitSet& records) {
  if (records.IsEmpty() || IsReadOnly()) return;
  for (FBL_BaseField* const field : mFields) {
    field->GetIndex().TryIndex([&] { field->GetIndex().IndexRemoveRecords(records); });
  }
  try {
    FBL_Table::DeleteRecords(records);
  } catch (...) {
    for (FBL_BaseField* const field : mFields)
      field->GetIndex().GiveUpIndex();  // some records have stayed
    throw;
  }
}

// ---- Searches

std::unique_ptr<FBL_BitSet> FBL_IndexedTable::FindByFieldQueries() {
  std::unique_ptr<FBL_BitSet> result;
  for (FBL_BaseField* const field : mFields) {
    // Once no record is left, further searches can't add any. For example, {1, 2, 3} and {2, 5}
    // give {2}, and with {7} nothing remains; the other fields only lose their queries.
    if (result && result->IsEmpty()) {
      field->SetPendingQuery(nullptr);  // it would join the next search
      continue;
    }
    auto found = SearchByPendingQuery(*field);
    if (!found) continue;
    result = result ? result->Intersection(*found) : std::move(found);
  }
  return result;
}

std::unique_ptr<FBL_BitSet> FBL_IndexedTable::FindByCondition(const SQL_Condition* node) {
  return FindByTree(node, [this](const SQL_Condition* leaf) {
    // The global function is meant; without the colons the name would be that of this method.
    auto found = ::FindByCondition(*leaf->field, leaf);
    if (found && leaf->negated) {
      // The set is first extended to the highest record number, so that inverting reaches all
      // records. With records 1, 2, 4 and 6 and a match on 2, inverting gives 1, 3, 4, 5 and 6,
      // and the last step removes 3 and 5, which don't exist.
      found->SetBitCount(GetMaxRecID());
      found->Invert();
      found->AndWith(*GetAllRecords());
    }
    return found;
  });
}
