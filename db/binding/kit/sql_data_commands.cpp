// INSERT, UPDATE and DELETE. The last two edit the result of a SELECT that is never written as
// text.
#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <string>
#include <vector>

#include "db/binding/kit/kit_database.h"
#include "db/binding/kit/sql_commands.h"
#include "db/kernel/base/decimal.h"
#include "db/kernel/base/error.h"
#include "db/kernel/base/number_types.h"
#include "db/kernel/field/blob_field.h"
#include "db/sql/query/where_parser.h"

namespace {

using Names = std::vector<std::string>;
using Fields = std::vector<FBL_BaseField*>;

// Not the system's tables: they describe the others.
OBL_BaseObject& FindTable(SqlCommand& command, const std::string& name) {
  const YDK_BaseObject* const table = command.database.FindBaseObject(name.c_str());
  if (!table || !table->GetKernel()) throw xFBL_Exception(kErrorSqlTableNotFound);
  return *table->GetKernel();
}

Fields FindFields(const OBL_BaseObject& table, const Names& names) {
  Fields fields;
  for (const std::string& name : names) {
    fields.push_back(table.FindField(name.c_str()));
    if (!fields.back()) throw xFBL_Exception(kErrorSqlFieldNotFound);
  }
  return fields;
}

// What isn't finite, as dumps write it, for fields that can hold it.
std::optional<double> ReadNotFinite(const FBL_BaseField& field, const SqlValue& value) {
  if (!value.IsUnquoted() || !HoldsFraction(field.GetTypeCode())) return {};
  std::string_view text = value.GetBytes();
  const double sign = text.starts_with('-') ? -1 : 1;
  if (sign < 0) text.remove_prefix(1);
  if (text == "INF") return std::copysign(std::numeric_limits<double>::infinity(), sign);
  if (text == "NAN") return std::copysign(std::numeric_limits<double>::quiet_NaN(), sign);
  return {};
}

// Nothing computes here, and no other field is read: a = 9-4 must not store 9, nor a = b 0.
void RequireNumber(const FBL_BaseField& field, const SqlValue& value) {
  if (!value.IsUnquoted() || value.IsNull() || !IsNumberType(field.GetTypeCode())) return;
  if (ReadNotFinite(field, value)) return;
  u32 length = MeasureDouble(value.GetBytes());
  if (length == value.GetBytes().size()) return;
  if (field.GetTypeCode() == kTypeLLong) ReadPrefixedLLong(value.GetBytes(), &length);
  if (length != value.GetBytes().size()) throw xFBL_Exception(kErrorSyntaxError);
}

// Fields of whole numbers read digits only: 1e3 becomes 1000 for them.
std::string WriteOutExponent(const FBL_BaseField& field, const SqlValue& value) {
  const std::string_view text = value.GetBytes();
  const u8 type = field.GetTypeCode();
  const u32 length = MeasureDouble(text);
  const bool hasExponent = text.substr(0, length).find_first_of("eE") != std::string_view::npos;
  const bool isWhole = IsNumberType(type) && !HoldsFraction(type);
  if (!value.IsUnquoted() || !hasExponent || !isWhole) return std::string(text);
  const WrittenNumber number = ReadWrittenNumber(text);
  return (number.isNegative ? "-" : "") + std::to_string(number.whole);
}

void SetValue(FBL_BaseField& field, const SqlValue& value) {
  const std::string_view bytes = value.GetBytes();
  if (value.IsNull()) {
    field.SetBlank();
  } else if (auto* const blob = dynamic_cast<BF_BLOB*>(&field)) {
    // A null pointer would mean that there is no value.
    blob->WriteData(bytes.empty() ? "" : bytes.data(), static_cast<u32>(bytes.size()), 0);
  } else if (const auto number = ReadNotFinite(field, value)) {
    VisitNumberType(field.GetTypeCode(), [&]<class T>(T) {
      const T stored = static_cast<T>(*number);
      field.SetValue(&stored);
    });
  } else {
    field.SetFromText(WriteOutExponent(field, value).c_str());  // up to its first zero byte
  }
}

// ---- The records of a statement

// The rest of an UPDATE or DELETE: a condition or nothing. A SELECT ignores what it can't make
// sense of; here that would hit records that the statement wants to spare.
void ReadCondition(SqlScanner& scanner, SQL_Statement& statement) {
  if (!scanner.TakeKeyword("where")) return scanner.ExpectEnd();
  const char* const condition = scanner.GetPosition();
  SQL_Lexer lexer(condition);
  lexer.ResolveNames(statement.objects);
  lexer.Next();
  statement.where = ParseWhere(lexer, statement);
  if (lexer.Get() != SQL_Token::kEnd || HasOpenQuote(condition)) {
    throw xFBL_Exception(kErrorSyntaxError);
  }
  SqlScanner(lexer.GetStart()).ExpectEnd();
}

// The records that the rest of the statement is about, with these fields as columns.
std::unique_ptr<OBL_Cursor> FindRecords(SqlCommand& command, OBL_BaseObject& table,
                                        const Names& names) {
  auto statement = std::make_unique<SQL_Statement>();
  statement->objects.push_back({&table, table.GetName()});
  ReadCondition(command.scanner, *statement);
  for (FBL_BaseField* const field : FindFields(table, names)) {
    statement->select.push_back({SQL_EntryField{field}});
  }
  command.database.EndDeclaration();
  auto cursor = std::make_unique<OBL_Cursor>(command.database.GetKernel(), std::move(statement));
  if (const i32 error = cursor->Open()) throw xFBL_Exception(error);
  return cursor;
}

// ---- INSERT

template <class F>
void AddRecord(OBL_BaseObject& table, F&& setValues) {
  const RecID current = table.GetCurrentRecord();
  try {
    table.SetBlank();
    setValues();
    table.AddRecord();
  } catch (...) {
    // Whoever works on the current record must not store these values there.
    try {
      if (!table.GoToRecord(current)) table.SetBlank();
    } catch (const xFBL_Exception&) {  // the first failure says more
    }
    throw;
  }
}

u32 InsertValues(SqlCommand& command, const std::string& tableName, const Names& names) {
  SqlScanner& scanner = command.scanner;
  scanner.Expect('(', kErrorExpectedOpeningBracket);
  std::vector<SqlValue> values;
  do {
    scanner.SkipBlanks();
    values.push_back(scanner.ReadValue(command.binds));
  } while (scanner.Take(','));
  scanner.Expect(')', kErrorExpectedComma);
  scanner.ExpectEnd();
  if (!names.empty() && names.size() != values.size()) {
    throw xFBL_Exception(kErrorMissingFieldValues);
  }

  OBL_BaseObject& table = FindTable(command, tableName);
  Fields fields = FindFields(table, names);
  if (names.empty()) fields = table.GetFields(OBL_BaseObject::kStoredFields);
  if (fields.size() != values.size()) throw xFBL_Exception(kErrorMissingFieldValues);
  for (size_t i = 0; i < fields.size(); ++i) RequireNumber(*fields[i], values[i]);

  AddRecord(table, [&] {
    for (size_t i = 0; i < fields.size(); ++i) SetValue(*fields[i], values[i]);
  });
  return 1;
}

u32 InsertSelect(SqlCommand& command, const std::string& tableName, const Names& names) {
  const auto source = command.database.OpenCursor(command.scanner.GetPosition());
  if (names.empty()) throw xFBL_Exception(kErrorSqlFieldNotFound);
  if (names.size() != source->GetFieldCount()) throw xFBL_Exception(kErrorMissingFieldValues);
  OBL_BaseObject& table = FindTable(command, tableName);
  const Fields fields = FindFields(table, names);
  OBL_Cursor& from = source->GetKernel();
  for (bool more = from.First(); more; more = from.Next()) {
    AddRecord(table, [&] {
      for (u16 i = 0; i < fields.size(); ++i) fields[i]->AssignFromField(*from.GetField(i + 1));
    });
  }
  return from.GetRecordCount();
}

// ---- UPDATE

class Update {
 public:
  Update(OBL_Cursor& cursor, const std::vector<SqlValue>& values)
      : mCursor(cursor), mValues(values) {
    for (u16 column = 1; column <= mValues.size(); ++column) {
      mFields.push_back(mCursor.GetField(column));
      if (mFields.back()->IsMethod() || mFields.back()->GetTypeCode() == kTypeRecID) {
        throw xFBL_Exception(kErrorCannotBeUpdated);
      }
      RequireNumber(*mFields.back(), mValues[column - 1]);
    }
  }

  // All at once, so that they are all tested before one changes. The kernel looks at each record's
  // unique values by themselves; a single record gets everything together.
  void Run() {
    const u32 count = mCursor.GetRecordCount();
    if (count == 0) return;
    const bool hasUnique = std::any_of(mFields.begin(), mFields.end(), IsUnique);
    if (!hasUnique || count > 1) {
      if (hasUnique) RefuseRepeatedValues();
      SetValues([](const FBL_BaseField* field) { return !IsUnique(field); });
      mCursor.UpdateAllRecords();
    }
    if (!hasUnique) return;
    for (bool more = mCursor.First(); more; more = mCursor.Next()) {
      SetValues([count](const FBL_BaseField* field) { return count == 1 || IsUnique(field); });
      mCursor.UpdateRecord();
    }
    mCursor.GetDataBase().Flush();
  }

 private:
  static bool IsUnique(const FBL_BaseField* field) { return (field->GetFlags() & kUnique) != 0; }

  template <class Condition>
  void SetValues(Condition isWanted) {
    for (size_t i = 0; i < mFields.size(); ++i) {
      if (isWanted(mFields[i])) SetValue(*mFields[i], mValues[i]);
    }
  }

  // NULL and pointers to nothing can stand in a unique field more than once.
  void RefuseRepeatedValues() {
    for (size_t i = 0; i < mFields.size(); ++i) {
      FBL_BaseField& field = *mFields[i];
      if (!(field.GetFlags() & kUnique)) continue;
      SetValue(field, mValues[i]);
      u32 target = 1;
      if (field.GetTypeCode() == kTypeObjectPtr) field.GetValue(&target);
      if (!field.IsNull() && target != 0) throw xFBL_FieldIsUnique();
    }
  }

  OBL_Cursor& mCursor;
  const std::vector<SqlValue>& mValues;
  Fields mFields;
};

}  // namespace

u32 SqlInsert(SqlCommand& command) {
  command.database.RequireWritable();
  SqlScanner& scanner = command.scanner;
  scanner.ExpectKeyword("into", kErrorExpectedOpeningBracket);
  const std::string table = scanner.ReadTableName(kErrorSqlTableNotFound);
  Names names;
  if (scanner.Take('(') && !scanner.IsAtEnd()) {
    do {
      scanner.SkipBlanks();
      names.push_back(scanner.ReadFieldName(kErrorSqlFieldNotFound));
    } while (scanner.Take(','));
    scanner.Expect(')', kErrorExpectedComma);
  }
  if (scanner.TakeKeyword("values")) return InsertValues(command, table, names);
  if (scanner.IsKeyword("select")) return InsertSelect(command, table, names);
  throw xFBL_Exception(kErrorExpectedValues);
}

u32 SqlUpdate(SqlCommand& command) {
  command.database.RequireWritable();
  SqlScanner& scanner = command.scanner;
  const std::string tableName = scanner.ReadName();
  if (tableName.empty()) throw xFBL_Exception(kErrorExpectedOpeningBracket);
  scanner.ExpectKeyword("set", kErrorExpectedOpeningBracket);
  Names names;
  std::vector<SqlValue> values;
  do {
    scanner.SkipBlanks();
    names.push_back(scanner.ReadFieldName(kErrorSqlFieldNotFound));
    scanner.Expect('=', kErrorExpectedEquals);
    scanner.SkipBlanks();
    values.push_back(scanner.ReadValue(command.binds));
    if (scanner.HasOpenQuote()) throw xFBL_Exception(kErrorSyntaxError);
  } while (scanner.Take(','));

  OBL_BaseObject& table = FindTable(command, tableName);
  const auto cursor = FindRecords(command, table, names);
  Update(*cursor, values).Run();
  return cursor->GetRecordCount();
}

u32 SqlDelete(SqlCommand& command) {
  command.database.RequireWritable();
  command.scanner.ExpectKeyword("from", kErrorExpectedFrom);
  const std::string tableName = command.scanner.ReadTableName(kErrorSqlTableNotFound);
  OBL_BaseObject& table = FindTable(command, tableName);
  const auto cursor = FindRecords(command, table, {"RecID"});
  const u32 count = cursor->GetRecordCount();
  const u32 before = table.GetRecordCount();
  cursor->DeleteAllRecords();
  // Records that a pointer protects stay; others can go with those that they point to.
  return std::min(count, before - table.GetRecordCount());
}
