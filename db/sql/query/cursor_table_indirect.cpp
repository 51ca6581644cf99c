/*
 * Holds a result as tuples of record numbers, one number for each table that is selected from, and
 * reads and writes the stored records through them. Prepare makes the columns, finds the rows and
 * sorts them; LoadCurrent then leads each column's own field to its record in the current tuple.
 * Edits travel back from these fields through CopyToTable into the tables' current values, which
 * the tables store. An entry number indexes mObjects, mClearings and the tuples alike, so all of
 * them must keep the order of mEntries. Whatever changes mRows must also set mPosition anew.
 */
#include "db/sql/query/cursor_table_indirect.h"

#include <algorithm>

#include "db/kernel/base/error.h"
#include "db/kernel/field/formula.h"
#include "db/kernel/object/unique_formulas.h"
#include "db/sql/query/join_set_builder.h"
#include "db/sql/query/row_groups.h"

namespace {

// Whether the object's record can be written, with all the parts that it inherits. Goes there.
bool MayModify(OBL_BaseObject& object, RecID record) {
  // Going there first makes each table's current record the part that belongs to this record. A
  // part of 0 has nothing to write and so doesn't stand in the way.
  if (!object.GoToRecord(record)) return false;
  const auto& tables = object.GetTables();
  return std::all_of(tables.begin(), tables.end(), [](OBL_ObjectTable* table) {
    const RecID part = table->GetCurrentRecord();
    return part == 0 || table->CanModify(part);
  });
}

// The table shows what is stored again, after values that were refused. For handlers of failures,
// which say more than one that happens here.
void DiscardValues(OBL_BaseObject& object) {
  try {
    if (const RecID record = object.GetCurrentRecord()) object.GoToRecord(record);
  } catch (const xFBL_Exception&) {
  }
}

}  // namespace

// ---- Finding the rows

void OBL_CursorTable_Indirect::Prepare(const SQL_Statement& statement) {
  // Columns exist already when a resting table is prepared again for the same statement with other
  // values; they are then reset instead of made.
  if (mColumns.empty()) {
    MakeColumns(statement);
  } else {
    for (Column& column : mColumns) {  // as new
      column.field.GoTo(0);
      column.field->SetCurrentRecID(column.field.GetSource().GetTable()->GetCurrentRecord());
    }
  }
  // Made before the search, so that an ORDER BY on a table that isn't selected fails without any
  // rows being looked for.
  const std::vector<SQL_SortKey> order = MakeOrder(statement);

  auto rows = FindRows(mDataBase, statement, mEntries);
  // Dropping duplicates puts the rows in the order of its own keys, so the sort for ORDER BY has
  // to come after it.
  if (statement.isDistinct) KeepDistinctRows(*rows, MakeDistinctKeys());
  if (!order.empty()) rows->Sort(order);
  mRows = std::move(rows);
  // One count for each object, as of now. ReadRecord compares them to learn whether records have
  // been deleted since.
  mClearings.clear();
  for (const OBL_BaseObject* const object : mObjects) {
    mClearings.push_back(object->GetOwnTable()->GetRecordFile().GetClearings());
  }

  // Every table of the statement counts here, but only the selected ones for the next line: a join
  // that selects from just one of its tables is joined and can still be edited.
  mIsJoined = statement.objects.size() > 1;
  mIsReadOnly = mObjects.size() > 1 &&
                std::any_of(statement.links.begin(), statement.links.end(),
                            [](const SQL_LInfo& info) { return info.link->HasManyBranch(); });
}

void OBL_CursorTable_Indirect::MakeColumns(const SQL_Statement& statement) {
  // Select items from the objects 2, 0 and 2 give mEntries 0, 2, and the columns get the entries
  // 1, 0 and 1. A tuple thus holds one number for each object in use, however many columns show
  // it.
  for (const SQL_SelectExpr& item : statement.select) mEntries.push_back(item.entry);
  std::sort(mEntries.begin(), mEntries.end());
  mEntries.erase(std::unique(mEntries.begin(), mEntries.end()), mEntries.end());

  for (const u32 entry : mEntries) mObjects.push_back(statement.objects[entry].object);
  mColumns.reserve(statement.select.size());
  for (const SQL_SelectExpr& item : statement.select) {
    const auto place = std::lower_bound(mEntries.begin(), mEntries.end(), item.entry);
    const u32 entry = static_cast<u32>(place - mEntries.begin());
    mColumns.push_back({FBL_FieldApart(*item.field, mObjects[entry]->GetOwnTable()), entry});
  }
}

// Joins depend on more than names, and fields of some kinds keep more than a value.
bool OBL_CursorTable_Indirect::Rest() {
  const auto keepsMore = [](const Column& column) {
    const FBL_BaseField& field = *column.field;
    switch (field.GetTypeCode()) {
      case kTypeText:
      case kTypeBLOB:
      case kTypePicture:
      case kTypeObjectPtr:
      case kTypeTablePtr:
        return true;
      default:
        return field.IsMethod();
    }
  };
  if (mIsJoined || std::any_of(mColumns.begin(), mColumns.end(), keepsMore)) return false;
  // Only the rows go; the columns stay for the next Prepare. The position has to follow, as no row
  // is left for it to name.
  mRows->Clear();
  mPosition = 0;
  return true;
}

std::vector<SQL_SortKey> OBL_CursorTable_Indirect::MakeOrder(const SQL_Statement& statement) const {
  std::vector<SQL_SortKey> order;
  for (const SQL_OrderKey& key : statement.orderBy) {
    // Turns the object's number in the statement into its place in the tuple: with mEntries 0, 2,
    // a key on object 2 gets entry 1. An object that isn't selected has no record in the tuples to
    // sort by.
    const auto place = std::find(mEntries.begin(), mEntries.end(), key.entry);
    if (place == mEntries.end()) throw xFBL_Exception(kErrorOrderByNotSelected);
    const u32 entry = static_cast<u32>(place - mEntries.begin());
    order.push_back({entry, key.field, mObjects[entry], key.isAscending});
  }
  return order;
}

// The Indexed fields lead: without ORDER BY that is the order of the rows.
std::vector<SQL_SortKey> OBL_CursorTable_Indirect::MakeDistinctKeys() const {
  std::vector<SQL_SortKey> keys;
  for (const Column& column : mColumns) {
    keys.push_back({column.entry, &column.field.GetSource(), mObjects[column.entry]});
  }
  // Stable, so that the select order holds within both groups: for a, b and c with only b indexed,
  // the keys are b, a, c.
  std::stable_partition(keys.begin(), keys.end(), [](const SQL_SortKey& key) {
    return (key.field->GetFlags() & kIndexed) != 0;
  });
  return keys;
}

// ---- Reading

u16 OBL_CursorTable_Indirect::GetFieldCount() const {
  return static_cast<u16>(mColumns.size());
}

FBL_BaseField* OBL_CursorTable_Indirect::GetField(u16 column) const {
  return column != 0 && column <= mColumns.size() ? &*mColumns[column - 1].field : nullptr;
}

u32 OBL_CursorTable_Indirect::GetRecordCount() const {
  return mRows->Count();
}

bool OBL_CursorTable_Indirect::IsReadOnly() const {
  return mIsReadOnly;
}

// 0 for one that others have deleted: it needn't look until one is.
RecID OBL_CursorTable_Indirect::ReadRecord(u32 row, u32 entry) const {
  const RecID record = mRows->ReadTuple(row)[entry];
  FBL_DataBaseFile& records = mObjects[entry]->GetOwnTable()->GetRecordFile();
  // As long as the count is the one taken by Prepare, the record number is returned without
  // looking at the file; once it differs, the record's bit decides.
  return mClearings[entry] == records.GetClearings() || records.GetBit(record) ? record : 0;
}

void OBL_CursorTable_Indirect::LoadCurrent() {
  for (Column& column : mColumns) column.field.GoTo(ReadRecord(mPosition, column.entry));
}

// ---- Editing one row
//
// The tables go to the row's records right before these are written or deleted: one table can stand
// in the row twice, and what happens to one record can lead the tables elsewhere.

OBL_CursorTable_Indirect::Tuple OBL_CursorTable_Indirect::GetCurrentTuple() const {
  // A copy, which the edits can go on using while mRows or the tables change.
  const auto tuple = mRows->ReadTuple(mPosition);
  return {tuple.begin(), tuple.end()};
}

// An outer join leaves places without a record.
bool OBL_CursorTable_Indirect::AreThere(const Tuple& tuple) const {
  // With record 4 present, the tuple 4, 0 passes; 0, 0 doesn't, having nothing to edit, nor does
  // 4, 9 when 9 has been deleted.
  bool hasRecord = false;
  for (u32 entry = 0; entry < tuple.size(); ++entry) {
    if (tuple[entry] == 0) continue;
    if (!mObjects[entry]->GetOwnTable()->GetRecordFile().GetBit(tuple[entry])) return false;
    hasRecord = true;
  }
  return hasRecord;
}

bool OBL_CursorTable_Indirect::HasChanges(u32 entry) const {
  return std::any_of(mColumns.begin(), mColumns.end(), [entry](const Column& column) {
    return column.entry == entry && column.HasNewValue();
  });
}

// Into the table's current values.
void OBL_CursorTable_Indirect::CopyToTable(u32 entry, bool changedOnly) {
  for (const Column& column : mColumns) {
    FBL_BaseField& field = *column.field;
    // Methods are computed, so they take no value. An update copies changed fields only, which
    // keeps it from writing back older values of the others; a new record needs them all.
    if (column.entry != entry || field.IsMethod() || (changedOnly && !field.HasChanged())) continue;
    column.field.GetSource().AssignFromField(field);
  }
}

bool OBL_CursorTable_Indirect::AddRecord() {
  if (mIsReadOnly) return false;
  Tuple added;
  // A row is added in all its tables or in none: when one refuses or fails, the records already
  // added for the others are deleted again.
  const auto takeBack = [&] {
    try {
      for (u32 entry = 0; entry < added.size(); ++entry) {
        if (mObjects[entry]->GoToRecord(added[entry])) mObjects[entry]->DeleteRecord();
      }
    } catch (const xFBL_Exception&) {  // what led here says more
    }
  };
  for (u32 entry = 0; entry < mObjects.size(); ++entry) {
    OBL_BaseObject& object = *mObjects[entry];
    try {
      // Blank first, or fields that aren't selected would carry values of the previous record into
      // the new one.
      object.SetBlank();
      CopyToTable(entry, false);
      if (const RecID record = object.AddRecord()) {
        added.push_back(record);
        continue;
      }
    } catch (...) {
      // The failing table is reset before the others are taken back, and the failure then goes on
      // to the caller unchanged.
      DiscardValues(object);
      takeBack();
      throw;
    }
    DiscardValues(object);
    takeBack();
    return false;
  }
  // The new row goes to the end whatever the ORDER BY says, and becomes the current one.
  mRows->AddTuple(added);
  mPosition = mRows->Count();
  LoadCurrent();
  return true;
}

bool OBL_CursorTable_Indirect::UpdateRecord() {
  if (!MayEdit()) return false;
  const Tuple tuple = GetCurrentTuple();
  if (!AreThere(tuple)) return false;
  std::vector<u32> changed;
  for (u32 entry = 0; entry < tuple.size(); ++entry) {
    if (HasChanges(entry)) changed.push_back(entry);
  }
  // Looks through all new values before any table is touched: one in a read-only table, or without
  // a record to hold it, refuses the whole update.
  for (const Column& column : mColumns) {
    if (!column.HasNewValue()) continue;
    if (mObjects[column.entry]->GetOwnTable()->IsReadOnly()) return false;
    if (column.field.FindPart(tuple[column.entry]) == 0) return false;
  }
  // With several tables all must allow it before the first one is written.
  const auto copy = [&](u32 entry) -> OBL_BaseObject& {
    mObjects[entry]->GoToRecord(tuple[entry]);
    CopyToTable(entry, true);
    return *mObjects[entry];
  };
  const auto allows = [&](u32 entry) { return copy(entry).AllowsUpdate(); };
  // Copies once more, even after the check has done so: the check may have led a table that stands
  // in the row twice to its other record.
  const auto store = [&](u32 entry) { return copy(entry).UpdateRecord(); };
  const auto discard = [&] {
    for (const u32 entry : changed) DiscardValues(*mObjects[entry]);
  };
  try {
    // A single changed table needs no check ahead, since its own UpdateRecord can refuse before
    // anything else is written.
    const bool isAllowed =
        changed.size() < 2 || std::all_of(changed.begin(), changed.end(), allows);
    if (!isAllowed || !std::all_of(changed.begin(), changed.end(), store)) {
      discard();
      return false;
    }
  } catch (...) {
    discard();
    throw;
  }
  // Read again, because a record can stand in the row twice and methods can depend on the values
  // just stored.
  LoadCurrent();
  return true;
}

// Whether the links to tables outside the row allow it; those within it go with the row. 326 when a
// key is missing.
bool OBL_CursorTable_Indirect::MayDelete(u32 entry, RecID record) const {
  OBL_BaseObject& object = *mObjects[entry];
  // This also leads the object to the record. AllowsDeletion below gets no record number, so it
  // depends on that.
  if (!MayModify(object, record)) return false;
  object.RequireKeysToDelete(record);
  return std::all_of(object.GetLinks().begin(), object.GetLinks().end(), [&](OBL_Link* link) {
    // A link counts as within the row when another of its tables is a branch of it. The same
    // object standing there twice doesn't count as another.
    const bool isWithin =
        std::any_of(mObjects.begin(), mObjects.end(), [&](const OBL_BaseObject* other) {
          return other != &object && link->FindBranch(other) != 0;
        });
    return isWithin || link->AllowsDeletion(&object);
  });
}

bool OBL_CursorTable_Indirect::DeleteRecord() {
  if (!MayEdit()) return false;
  const Tuple tuple = GetCurrentTuple();
  if (!AreThere(tuple)) return false;
  // Every table of a joined row is asked before the first deletion. With one table the loop
  // doesn't run, and DeleteRecord alone decides.
  for (u32 entry = 0; entry < tuple.size() && tuple.size() > 1; ++entry) {
    if (tuple[entry] != 0 && !MayDelete(entry, tuple[entry])) return false;
  }
  for (u32 entry = 0; entry < tuple.size(); ++entry) {
    // One that isn't there any more went with those before.
    const bool isThere = tuple[entry] != 0 && mObjects[entry]->GoToRecord(tuple[entry]);
    if (isThere && !mObjects[entry]->DeleteRecord()) return false;
  }
  RemoveCurrentRow();
  return true;
}

void OBL_CursorTable_Indirect::DropRecord() {
  if (mPosition != 0) RemoveCurrentRow();
}

void OBL_CursorTable_Indirect::RemoveCurrentRow() {
  mRows->RemoveTuple(mPosition);
  // Without row 3 of 5 the position stays 3, now the former row 4; without row 5 it becomes 4.
  // When the last remaining row goes it is 0, and the fields are blanked.
  GoToRecord(std::min(mPosition, mRows->Count()));
}

// ---- Editing all rows

// Unique fields are left out: no two records could have the value.
bool OBL_CursorTable_Indirect::UpdateAllRecords() {
  if (!MayEdit()) return false;
  // Works in three passes: gather a task for each changed column, check the unique formulas
  // against all new values together, then run the tasks. A refusal or failure in the first two
  // leaves the stored values untouched.
  std::vector<std::unique_ptr<FBL_Task>> tasks;
  std::vector<FBL_BaseField*> fields;
  std::vector<std::vector<OBL_NewValue>> values(mObjects.size());
  for (const Column& column : mColumns) {
    FBL_BaseField& field = *column.field;
    // Needs kValueFile set and kUnique clear; with both set the masked flags differ from
    // kValueFile and the column is passed over.
    if (!field.HasChanged() || (field.GetFlags() & (kValueFile | kUnique)) != kValueFile) continue;
    if (mObjects[column.entry]->GetOwnTable()->IsReadOnly()) return false;

    auto records = std::make_unique<FBL_ArraySet>(mRows->Count());
    for (u32 row = 1; row <= mRows->Count(); ++row) {
      // Goes from the row's record to the part that holds this field. Rows without one, such as
      // those whose record was deleted meanwhile, are left out.
      const RecID part = column.field.FindPart(ReadRecord(row, column.entry));
      if (part != 0) records->Append(part);
    }
    const u32 highest = field.GetRecordFile().maxRecID;
    // Built from the records here, before the task below takes them over.
    values[column.entry].push_back({&field, std::make_unique<FBL_BitSet>(highest, *records)});
    const void* const value = field.IsNull() ? nullptr : field.GetValuePointer();
    tasks.push_back(std::make_unique<FBL_ApplyFormula>(
        column.field.GetSource(), std::make_unique<FBL_ReplaceFormula>(value, field.GetValueSize()),
        std::move(records), "Replacing..."));
    fields.push_back(&column.field.GetSource());
  }
  for (u32 entry = 0; entry < mObjects.size(); ++entry) {
    if (!values[entry].empty()) CheckUniqueFormulas(*mObjects[entry], values[entry], true);
  }
  for (u32 i = 0; i < tasks.size(); ++i) {
    // A field can be the clone of a clone; the one that is its own source is the defined one,
    // whose owner is asked to drop the indexes. This comes before Run, which changes the values
    // that they depend on.
    FBL_BaseField* defined = fields[i];
    while (defined->GetCloneSource() != defined) defined = defined->GetCloneSource();
    defined->GetOwner()->DropDependentMethodIndexes(defined);
    tasks[i]->Run();
  }
  LoadCurrent();
  return true;
}

// With several tables only the result is emptied.
bool OBL_CursorTable_Indirect::DeleteAllRecords() {
  if (mIsReadOnly) return false;
  if (mObjects.size() == 1) {
    if (mObjects[0]->GetOwnTable()->IsReadOnly()) return false;
    mObjects[0]->DeleteRecords(mRows->GetArraySet(0));
  }
  mRows->Clear();
  // Also blanks the fields, which would otherwise go on showing a row that is gone.
  GoToRecord(0);
  return true;
}

// ---- Text

void OBL_CursorTable_Indirect::ImportText(OBL_TextFile file) {
  if (mIsReadOnly || mObjects.size() != 1) throw xFBL_Exception(kErrorCannotBeUpdated);
  if (!TextPort.importRecords) throw xFBL_Exception(kErrorAssertionFailed);
  std::vector<FBL_BaseField*> fields;
  for (const Column& column : mColumns) fields.push_back(&column.field.GetSource());
  auto records = TextPort.importRecords(fields, std::move(file));
  // Without a set of records the rows and the position stay as they were.
  if (!records) return;
  // A union, so no record gets two rows: 3 and 8 with an imported 9 make three rows. Their order
  // is that of the set, not of an ORDER BY.
  if (mRows->Count() != 0) records = mRows->GetArraySet(0)->Union(*records);
  const auto items = records->Items();
  mRows = std::make_unique<OBL_JoinSet_Ram>(1, Tuple(items.begin(), items.end()));
  // Another record may stand there now.
  if (mPosition != 0) GoToRecord(std::min(mPosition, mRows->Count()));
}

void OBL_CursorTable_Indirect::ExportText(OBL_TextFile file) {
  if (!TextPort.exportTable || !TextPort.exportRecords) throw xFBL_Exception(kErrorAssertionFailed);
  std::vector<FBL_BaseField*> fields;
  bool hasInherited = false;
  for (const Column& column : mColumns) {
    fields.push_back(&column.field.GetSource());
    // A field that the object's own table has no copy of is inherited, so its values lie in the
    // records of another table.
    hasInherited |= !mObjects[column.entry]->GetOwnTable()->FindCopy(*fields.back());
  }
  // Rows of one table with fields of its own are just a set of records and can be exported as
  // such. Joined or inherited ones are exported through this table's own interface instead.
  if (!mIsJoined && !hasInherited) {
    return TextPort.exportRecords(*mRows->GetArraySet(0), fields, std::move(file));
  }
  // The export is handed this table and can move it, so the current row is restored afterwards.
  const u32 position = mPosition;
  TextPort.exportTable(*this, std::move(file));
  GoToRecord(position);
}
