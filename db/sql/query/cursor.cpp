/*
 * Turns the text of a SELECT into a statement, runs it through one of two result tables and passes
 * the reading and editing calls on to that table. Prepare fills mStatement or mParseError, and
 * Open builds mTable from the statement; until then reading finds no table and gives zero, null or
 * false. Rest and Resume reuse both for a text that differs only in its values. The pointers in
 * mValues lead into mStatement and their places are offsets into mSQL, so these three must change
 * together.
 */
#include "db/sql/query/cursor.h"

#include <algorithm>

#include "db/kernel/base/error.h"
#include "db/sql/query/cursor_table_indirect.h"
#include "db/sql/query/cursor_table_tmp.h"
#include "db/sql/query/parser.h"
#include "db/sql/query/select_lexer.h"

OBL_Cursor::OBL_Cursor(OBL_DataBase& database) : mDataBase(database) {
  database.GetCursors().Append(this);
}

OBL_Cursor::OBL_Cursor(OBL_DataBase& database, std::unique_ptr<SQL_Statement> statement)
    : OBL_Cursor(database) {
  mStatement = std::move(statement);
  // There was no text to parse, and with the initial error Open would report a failure even after
  // finding the rows.
  mParseError = kErrorNone;
}

OBL_Cursor::~OBL_Cursor() {
  FBL_Array<OBL_DependentObject*>& cursors = mDataBase.GetCursors();
  cursors.Remove(cursors.IndexOf(this));
}

i32 OBL_Cursor::Prepare(const char* sql) {
  // The table goes before the statement it was prepared with, and mValues before the conditions it
  // points to.
  mTable = nullptr;
  mValues.clear();
  mStatement = nullptr;
  mParseError = kErrorNone;
  mSQL = FBL_String(sql);
  try {
    mStatement = ParseSelect(mDataBase, mSQL);
    // Kept for Rest and Resume, which give the statement up once the structure has changed since
    // it was parsed.
    mStructureVersion = mDataBase.GetStructureVersion();
  } catch (const xFBL_Exception& failure) {
    mParseError = failure.GetCode();
  }
  return mErrorCode = mParseError;
}

namespace {

// What can't be read would come out as garbage.
void RequireKeys(const SQL_Statement& statement) {
  const auto require = [](const auto& entries) {
    for (const SQL_EntryField& entry : entries) {
      if (entry.field) entry.field->RequireOwnKey();
    }
  };
  require(statement.select);
  require(statement.groupBy);
  require(statement.orderBy);
}

}  // namespace

i32 OBL_Cursor::Open() {
  mTable = nullptr;
  mErrorCode = mParseError;
  if (!mStatement) return mErrorCode;
  try {
    RequireKeys(*mStatement);
    if (mStatement->hasAggregates) {
      mTable = std::make_unique<OBL_CursorTable_Tmp>(mDataBase);
    } else {
      mTable = std::make_unique<OBL_CursorTable_Indirect>(mDataBase);
    }
    mTable->Prepare(*mStatement);
    mTable->First();
  } catch (const xFBL_Exception& failure) {
    mErrorCode = failure.GetCode();
  }
  return mErrorCode;
}

// ---- The same statement with other values

namespace {

// In the order of the text.
void CollectValues(SQL_Where& where, std::vector<SQL_Where*>& values) {
  // An end of 0 means that the node has no value in the text. TakeValues goes through the text
  // once from front to back, so the places must come out ascending.
  if (where.valuePlace.end != 0) values.push_back(&where);
  for (SQL_Where& operand : where.operands) CollectValues(operand, values);
}

}  // namespace

bool OBL_Cursor::Rest() {
  if (mErrorCode != 0 || !mTable || !mTable->Rest()) return false;
  if (mStructureVersion != mDataBase.GetStructureVersion()) return false;
  if (mValues.empty() && mStatement->where) CollectValues(*mStatement->where, mValues);
  return true;
}

// Between the values the texts must be the same, byte by byte.
bool OBL_Cursor::TakeValues(const char* sql) {
  const std::string_view known = mSQL;
  const std::string_view text = sql;
  SQL_Lexer lexer(text);
  std::vector<SQL_TextPlace> places;
  places.reserve(mValues.size());
  u32 knownEnd = 0;
  u32 end = 0;
  // When the known text has a = 5 and the new one a = 17, the part before the value matches and 17
  // is read as the literal; end then moves on by two characters, knownEnd by one. From there the
  // offsets differ, so each text needs its own.
  for (const SQL_Where* const where : mValues) {
    const std::string_view between = known.substr(knownEnd, where->valuePlace.start - knownEnd);
    if (!text.substr(end).starts_with(between)) return false;
    lexer.GoTo(text.data() + end + between.size());
    if (lexer.Next() != SQL_Token::kText || !lexer.IsLiteral()) return false;
    if (lexer.IsBrokenNumber() && IsNumberType(where->condition.field->GetTypeCode())) return false;
    places.push_back(lexer.GetPlace());
    // The literal must begin right behind the matched text, or what stands between them would go
    // unnoticed.
    if (places.back().start != end + between.size()) return false;
    end = places.back().end;
    knownEnd = where->valuePlace.end;
  }
  if (text.substr(end) != known.substr(knownEnd)) return false;

  // Values are replaced only after the whole text has matched, so a refused text leaves the
  // statement as it was. The places are replaced with them, because they refer to the text that
  // mSQL takes over below.
  for (u32 i = 0; i < places.size(); ++i) {
    lexer.GoTo(text.data() + places[i].start);
    lexer.Next();
    mValues[i]->condition.value = lexer.GetText();
    mValues[i]->valuePlace = places[i];
  }
  mSQL.Assign(text);
  return true;
}

bool OBL_Cursor::Resume(const char* sql) {
  if (mStructureVersion != mDataBase.GetStructureVersion() || !TakeValues(sql)) return false;
  CurrentDataBase = &mDataBase;
  try {
    mTable->Prepare(*mStatement);
    mTable->First();
    return true;
  } catch (const xFBL_Exception&) {
    // Drops what a failed run may have left, so that the cursor waits again; the next text is
    // compared with the one just taken.
    mTable->Rest();
    return false;
  }
}

bool OBL_Cursor::Reads(const OBL_BaseObject& table) const {
  if (!mStatement) return false;
  const SQL_ObjectsArray& objects = mStatement->objects;
  return std::any_of(objects.begin(), objects.end(), [&table](const auto& from) {
    // Climbs from each object of the statement through its parents until it meets the table or
    // runs out of them.
    const OBL_BaseObject* object = from.object;
    while (object && object != &table) object = object->GetParent();
    return object != nullptr;
  });
}

// ---- Reading

u16 OBL_Cursor::GetFieldCount() const {
  return mTable ? mTable->GetFieldCount() : 0;
}

FBL_BaseField* OBL_Cursor::GetField(u16 column) const {
  return mTable ? mTable->GetField(column) : nullptr;
}

u32 OBL_Cursor::GetRecordCount() const {
  return mTable ? mTable->GetRecordCount() : 0;
}

bool OBL_Cursor::First() {
  return mTable && mTable->First();
}

bool OBL_Cursor::Last() {
  return mTable && mTable->Last();
}

bool OBL_Cursor::Next() {
  return mTable && mTable->Next();
}

bool OBL_Cursor::Prev() {
  return mTable && mTable->Prev();
}

bool OBL_Cursor::GoToRecord(u32 row) {
  return mTable && mTable->GoToRecord(row);
}

u32 OBL_Cursor::GetCurrentPosition() const {
  return mTable ? mTable->GetCurrentPosition() : 0;
}

void OBL_Cursor::ExportText(OBL_TextFile file) {
  if (mTable) mTable->ExportText(std::move(file));
}

// ---- Editing

bool OBL_Cursor::IsReadOnly() const {
  return !mTable || mTable->IsReadOnly();
}

bool OBL_Cursor::MayChange() {
  if (!IsReadOnly()) return true;
  mErrorCode = kErrorCannotBeUpdated;
  return false;
}

void OBL_Cursor::SetBlank() {
  if (mTable) mTable->SetBlank();
}

bool OBL_Cursor::AddRecord() {
  return MayChange() && mTable->AddRecord();
}

bool OBL_Cursor::UpdateRecord() {
  return MayChange() && mTable->UpdateRecord();
}

bool OBL_Cursor::UpdateAllRecords() {
  {
    const FBL_Operation operation(&mDataBase);  // or a full disk could stop it between two fields
    if (!MayChange() || !mTable->UpdateAllRecords()) return false;
  }
  // The block above has ended the operation before this flush; a refused change returns without
  // one.
  mDataBase.Flush();
  return true;
}

bool OBL_Cursor::DeleteRecord() {
  return MayChange() && mTable->DeleteRecord();
}

bool OBL_Cursor::DeleteAllRecords() {
  return MayChange() && mTable->DeleteAllRecords();
}

void OBL_Cursor::DropRecord() {
  if (mTable) mTable->DropRecord();
}

void OBL_Cursor::ImportText(OBL_TextFile file) {
  if (MayChange()) mTable->ImportText(std::move(file));
}
