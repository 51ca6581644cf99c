#include "db/sql/query/cursor_table_tmp.h"

#include <algorithm>
#include <numeric>

#include "db/kernel/base/error.h"
#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/string_field.h"
#include "db/kernel/field/text_field.h"
#include "db/sql/query/join_set_builder.h"
#include "db/sql/query/row_groups.h"

namespace {

constexpr const char* kRecIDName = "RecID";
constexpr RecID kOnlyRecord = 1;

FBL_String GetColumnName(const SQL_SelectExpr& item) {
  constexpr const char* kWords[] = {"", "Count(*)", "Count", "Sum", "Avg", "Min", "Max"};
  if (item.kind == SQL_SelectExpr::kField) return item.field->GetName();
  FBL_String name(kWords[item.kind]);
  if (item.kind == SQL_SelectExpr::kCountAll) return name;
  name.Append(item.isDistinct ? "(DISTINCT " : "(").Append(item.field->GetName()).Append(')');
  return name;
}

u8 GetColumnType(const SQL_SelectExpr& item) {
  switch (item.kind) {
    case SQL_SelectExpr::kCountAll:
    case SQL_SelectExpr::kCount:
      return kTypeULong;
    case SQL_SelectExpr::kSum:
      return GetSumType(item.field->GetTypeCode());
    case SQL_SelectExpr::kAvg:
      return kTypeDouble;
    default:
      break;
  }
  // The numbers of records are copies here: they neither link nor number anything.
  const u8 type = item.field->GetTypeCode();
  const bool isRecord = type == kTypeObjectPtr || type == kTypeTablePtr || type == kTypeRecID;
  return isRecord ? kTypeULong : type;
}

// Whether a column is made from values that are enciphered with another key than the database's. A
// formula can read any field of its table.
bool ReadsUnderOwnKey(const SQL_Statement& statement) {
  const auto hasOwnKey = [](const FBL_BaseField* field) {
    const FBL_CipherHandle encryptor = field->GetFiles().GetEncryptor();
    return encryptor && !AreSameCipher(encryptor, field->GetDataBase()->GetEncryptor());
  };
  return std::ranges::any_of(statement.select, [&](const SQL_SelectExpr& item) {
    if (!item.field) return false;
    if (!item.field->IsMethod()) return hasOwnKey(item.field);
    return std::ranges::any_of(statement.objects[item.entry].object->GetFields(), hasOwnKey);
  });
}

}  // namespace

// Not by way of Drop, which empties the object first and does nothing for a read-only one.
OBL_CursorTable_Tmp::~OBL_CursorTable_Tmp() {
  if (!mObject) return;
  try {
    mObject->GetOwnTable()->Drop();
  } catch (...) {  // temporary files that stay go when the database is next opened
  }
  delete mObject;
}

// ---- Computing the rows

void OBL_CursorTable_Tmp::Prepare(const SQL_Statement& statement) {
  const bool isNew = !mObject;
  if (isNew) {
    mObject = OBL_BaseObject::New(mDataBase, "tmp", nullptr, OBL_BaseObject::kNoInheritance, true);
    mObject->OpenTables();
    // None of their keys: whoever has one of them mustn't find the values of the others here.
    if (ReadsUnderOwnKey(statement)) mObject->GetKeys().TakeRandomKey();
    for (const SQL_SelectExpr& item : statement.select) AddColumn(item);
    mDefinitions = GetDefinitions();
    mHasOneRow = statement.objects.size() == 1 && statement.groupBy.empty();
  } else {
    mObject->GoToRecord(kOnlyRecord);
  }
  const std::vector<SQL_SortKey> order = MakeOrder(statement);

  std::vector<u32> entries(statement.objects.size());
  std::iota(entries.begin(), entries.end(), 0);
  const SQL_RowGroups groups(statement, FindRows(mDataBase, statement, entries));
  std::vector<SQL_RowGroups::Writer> writers;
  for (const SQL_SelectExpr& item : statement.select) writers.push_back(groups.Compute(item));

  OBL_JoinSet_Ram rows(1);
  for (u32 group = 0; group < groups.Count(); ++group) {
    mObject->SetBlank();
    for (u32 column = 0; column < writers.size(); ++column) {
      writers[column](group, *mColumns[column]);
    }
    RecID record = kOnlyRecord;
    if (isNew) {
      record = mObject->AddRecord();
    } else {
      mObject->UpdateRecord();
    }
    rows.AddTuple({&record, 1});
  }
  if (statement.isDistinct) {
    std::vector<SQL_SortKey> keys;
    for (FBL_BaseField* const column : mColumns) keys.push_back({0, column, mObject});
    KeepDistinctRows(rows, keys);
  }
  if (!order.empty()) rows.Sort(order);
  mRows = std::move(rows);
}

std::vector<OBL_CursorTable_Tmp::Definition> OBL_CursorTable_Tmp::GetDefinitions() const {
  std::vector<Definition> definitions;
  for (const FBL_BaseField* const column : mColumns) {
    definitions.push_back({column->GetName(), column->GetFlags()});
  }
  return definitions;
}

// The next time its record gets other numbers. Texts have more that a script can have changed.
bool OBL_CursorTable_Tmp::Rest() {
  const auto isText = [](const FBL_BaseField* column) {
    return dynamic_cast<const BF_STRING*>(column) || dynamic_cast<const BF_BLOB*>(column);
  };
  if (!mHasOneRow || std::any_of(mColumns.begin(), mColumns.end(), isText)) return false;
  if (GetDefinitions() != mDefinitions) return false;
  mRows.Clear();
  mPosition = 0;
  return true;
}

// Callers look columns up by name, and then rely on the type of what they find. The object has a
// field "RecID" already, of the same type as a column of that name.
void OBL_CursorTable_Tmp::AddColumn(const SQL_SelectExpr& item) {
  const bool isAggregate = item.IsAggregate();
  const bool hasValues = item.kind == SQL_SelectExpr::kField || item.kind == SQL_SelectExpr::kMin ||
                         item.kind == SQL_SelectExpr::kMax;
  const auto settings =
      hasValues ? OBL_BaseObject::GetSettings(*item.field) : OBL_BaseObject::FieldSettings();
  const FBL_String wanted = GetColumnName(item);
  const bool isRecID = CompareNoCaseUpTo(wanted, kRecIDName) == 0;
  FBL_String name(wanted);
  if (isRecID) name.Append(' ');
  for (u32 n = 2; mObject->FindField(name.CString()); ++n) {
    name = wanted;
    name.Append(' ').AppendULong(n);
  }
  FBL_BaseField* const column = mObject->CreateField(name.CString(), GetColumnType(item), settings);
  if (!column) throw xFBL_Exception(kErrorCannotCreateField);
  if (isAggregate || (item.field->GetFlags() & kNullable)) column->SetFlag(kNullable, false);
  if (isRecID) column->SetName(kRecIDName, false);
  mColumns.push_back(column);
}

std::vector<SQL_SortKey> OBL_CursorTable_Tmp::MakeOrder(const SQL_Statement& statement) const {
  std::vector<SQL_SortKey> order;
  for (const SQL_OrderKey& key : statement.orderBy) {
    if (key.column == 0 || key.column > mColumns.size()) {
      throw xFBL_Exception(kErrorSqlFieldNotFound);
    }
    order.push_back({0, mColumns[key.column - 1], mObject, key.isAscending});
  }
  return order;
}

// ---- Reading

u16 OBL_CursorTable_Tmp::GetFieldCount() const {
  return static_cast<u16>(mColumns.size());
}

FBL_BaseField* OBL_CursorTable_Tmp::GetField(u16 column) const {
  return column != 0 && column <= mColumns.size() ? mColumns[column - 1] : nullptr;
}

u32 OBL_CursorTable_Tmp::GetRecordCount() const {
  return mRows.Count();
}

void OBL_CursorTable_Tmp::LoadCurrent() {
  mObject->GoToRecord(mRows.ReadTuple(mPosition)[0]);
}

void OBL_CursorTable_Tmp::ExportText(OBL_TextFile file) {
  if (!TextPort.exportRecords) throw xFBL_Exception(kErrorAssertionFailed);
  if (!mObject) return;
  const FBL_BitSet records(mObject->GetOwnTable()->GetMaxRecID(), *mRows.GetArraySet(0));
  TextPort.exportRecords(records, mColumns, std::move(file));
}
