// CREATE, ALTER and DROP, and the commands that look after a database.
#include <optional>
#include <string>
#include <vector>

#include "db/binding/kit/kit_database.h"
#include "db/binding/kit/sql_commands.h"
#include "db/binding/kit/typed_fields.h"
#include "db/kernel/base/decimal.h"
#include "db/kernel/base/error.h"
#include "db/sql/text/text_output.h"
#include "platform/ascii.h"

namespace {

// The empty word is refused inside the loop, so a definition without a type ends in
// kErrorWrongFieldType even if an entry of kValueTypes has no word of its own.
u8 LookupTypeWord(std::string_view word) {
  for (const FBL_ValueType& type : kValueTypes) {
    if (!word.empty() && platform::EqualIgnoringCase(type.word, word)) return type.code;
  }
  throw xFBL_Exception(kErrorWrongFieldType);
}

// ---- Field definitions

struct FieldInfo {
  std::string name;
  u8 type = 0;
  std::string argument;  // a size, or the table that a pointer leads to
  // Stays null unless the brackets name a language; AddFieldFromInfo passes it on as it is.
  FBL_Language* language = nullptr;
  // Holds when REFERENCES comes without a full ON DELETE clause.
  OBL_Link::DeletionControl control = OBL_Link::kSetNull;
  // Without a value the field isn't calculated from a formula. METHOD() gives an empty text
  // instead, which reaches CreateField as "" and not as null.
  std::optional<std::string> methodText;
  bool isNullable = true;
  bool isUnique = false;
  bool isIndexed = false;
  bool isByWords = false;
  bool isCompressed = false;
};

// (size) or (size, language), behind the opening bracket.
void ReadArguments(SqlScanner& scanner, FieldInfo& info) {
  scanner.SkipBlanks();
  // A size is kept as text here, because the type decides later what the argument means;
  // AddFieldFromInfo turns it into a number.
  info.argument = scanner.ReadName();
  if (info.argument.empty()) throw xFBL_Exception(kErrorInvalidFieldLength);
  if (scanner.Take(',')) {
    scanner.SkipBlanks();
    const std::string language = scanner.ReadName();
    // The type must have been read before the brackets: only text types may name a language, so
    // (20, english) behind a number type is a syntax error.
    if (language.empty() || !IsTextType(info.type)) throw xFBL_Exception(kErrorSyntaxError);
    info.language = FindOrAddLanguage(language.c_str());
  }
  scanner.Expect(')', kErrorExpectedClosingBracket);
}

// The brackets of the formula count, wherever they stand.
std::string ReadFormula(SqlScanner& scanner) {
  scanner.Expect('(', kErrorExpectedOpeningBracket);
  std::string formula;
  // Depth starts at 1 for the bracket that was just taken. With "(a * (b + 1))" it rises to 2 at
  // the inner bracket, falls to 1 behind the 1 and reaches 0 at the last one, which leaves "a * (b
  // + 1)". The break skips the loop's step, so the closing bracket isn't added to the formula.
  for (u32 depth = 1;; formula += *scanner.GetPosition(), scanner.Take(*scanner.GetPosition())) {
    // Must come before the step that moves on, or a formula without its closing bracket would be
    // read past the end of the text.
    if (scanner.IsAtEnd()) throw xFBL_Exception(kErrorExpectedClosingBracket);
    if (*scanner.GetPosition() == '(') ++depth;
    if (*scanner.GetPosition() == ')' && --depth == 0) break;
  }
  scanner.Take(')');
  return formula;
}

// table [ON [DELETE [CASCADE | RESTRICT | SET NULL]]]
void ReadReference(SqlScanner& scanner, FieldInfo& info) {
  // The type word stands before the options, so it is known by now. The table name then replaces
  // whatever the brackets put into the argument.
  if (info.type != kTypeObjectPtr) throw xFBL_Exception(kErrorWrongFieldType);
  info.argument = scanner.ReadName();
  // The clause may break off behind the table, behind ON or behind DELETE; the control then keeps
  // the value it had.
  if (!scanner.TakeKeyword("on") || !scanner.TakeKeyword("delete")) return;
  if (scanner.TakeKeyword("cascade")) {
    info.control = OBL_Link::kCascade;
  } else if (scanner.TakeKeyword("restrict")) {
    info.control = OBL_Link::kRestrict;
  } else if (scanner.TakeKeyword("set")) {
    scanner.ExpectKeyword("null", kErrorExpectedNull);
    info.control = OBL_Link::kSetNull;
  }
}

// Takes one option and tells whether there was one. False means that something else stands here,
// such as the comma or bracket behind the definition, and the caller has to judge it.
bool ReadOption(SqlScanner& scanner, FieldInfo& info) {
  if (scanner.TakeKeyword("method")) {
    info.methodText = ReadFormula(scanner);
  } else if (scanner.TakeKeyword("not")) {
    scanner.ExpectKeyword("null", kErrorExpectedNull);
    info.isNullable = false;
  } else if (scanner.TakeKeyword("unique")) {
    info.isUnique = true;
  } else if (scanner.TakeKeyword("indexed")) {
    info.isIndexed = true;
  } else if (scanner.TakeKeyword("words")) {
    info.isByWords = true;
  } else if (scanner.TakeKeyword("compressed")) {
    info.isCompressed = true;
  } else if (scanner.TakeKeyword("references")) {
    ReadReference(scanner, info);
  } else {
    // A plain NULL is accepted but changes nothing, so it doesn't take back an earlier NOT NULL.
    return scanner.TakeKeyword("null");
  }
  return true;
}

// Reads "name type", then the optional brackets, then options in any order and number. It only
// collects: whether a size or a target table makes sense shows when AddFieldFromInfo creates the
// field.
FieldInfo ParseFieldDefinition(SqlScanner& scanner) {
  FieldInfo info;
  scanner.SkipBlanks();
  info.name = scanner.ReadFieldName(kErrorSqlFieldNotFound);
  info.type = LookupTypeWord(scanner.ReadName());
  if (scanner.Take('(')) ReadArguments(scanner, info);
  while (ReadOption(scanner, info)) {
  }
  // Take looks only at the character that stands here, so blanks left behind a closing bracket
  // would hide the comma from SqlCreate.
  scanner.SkipBlanks();
  return info;
}

// All of the field or nothing.
void AddFieldFromInfo(YDK_BaseObject& table, const FieldInfo& info) {
  YDK_FieldSettings settings;
  settings.language = info.language;
  settings.control = info.control;
  if (info.type == kTypeObjectPtr) {
    // The argument has two meanings: for a pointer it names the target table, for other types it
    // is the size.
    settings.target = table.GetDataBase().FindBaseObject(info.argument.c_str());
  } else {
    settings.size = static_cast<u32>(ReadLong(info.argument));
  }
  YDK_Field* const field = table.CreateField(info.name.c_str(), info.type, settings,
                                             info.methodText ? info.methodText->c_str() : nullptr);
  if (!field) throw xFBL_Exception(kErrorCannotCreateField);
  // The flags are set on a field that already exists in the table. If one is refused, the field
  // has to be deleted again to keep the promise above.
  try {
    if (info.isNullable) field->SetFlags(kNullable);
    if (info.isCompressed) field->SetFlags(kCompressed);
    if (info.isUnique) field->SetFlags(kUnique);
    if (info.isByWords) field->SetFlags(kIndexByWords);
    if (info.isIndexed) field->SetFlags(kIndexed);
  } catch (...) {
    try {
      table.DeleteField(*field);
    } catch (const xFBL_Exception&) {  // what led here says more
    }
    // The inner handler has ended, so this throws the error that the flags caused and not one from
    // DeleteField.
    throw;
  }
}

// ---- What the commands name

YDK_BaseObject& ReadTable(SqlCommand& command) {
  const std::string name = command.scanner.ReadTableName(kErrorSqlTableNotFound);
  YDK_BaseObject* const table = command.database.FindBaseObject(name.c_str());
  // A table without a kernel object counts as not found. RunOnTarget relies on this, as it
  // dereferences GetKernel without a check.
  if (!table || !table->GetKernel()) throw xFBL_Exception(kErrorSqlTableNotFound);
  return *table;
}

// Keeps the same rule for fields as ReadTable does for tables: what it returns has a kernel field.
YDK_Field& FindField(const YDK_BaseObject& table, const std::string& name) {
  YDK_Field* const field = table.GetFieldByName(name.c_str());
  if (!field || !field->GetKernel()) throw xFBL_Exception(kErrorSqlFieldNotFound);
  return *field;
}

// table.field, without a blank behind the full stop.
YDK_Field& ReadTableField(SqlCommand& command) {
  const YDK_BaseObject& table = ReadTable(command);
  command.scanner.Expect('.', kErrorExpectedFullStop);
  return FindField(table, command.scanner.ReadFieldName(kErrorSqlFieldNotFound));
}

// Which part of the database a command is for.
template <class OnDataBase, class OnTable, class OnField>
auto RunOnTarget(SqlCommand& command, OnDataBase onDataBase, OnTable onTable, OnField onField) {
  // DATABASE needs no name, since the command holds its database. The three callables must return
  // the same type, because auto allows only one for the whole function.
  if (command.scanner.TakeKeyword("database")) return onDataBase(command.database.GetKernel());
  if (command.scanner.TakeKeyword("table")) return onTable(*ReadTable(command).GetKernel());
  if (command.scanner.TakeKeyword("field")) return onField(*ReadTableField(command).GetKernel());
  throw xFBL_Exception(kErrorSyntaxError);
}

}  // namespace

// ---- Tables

void SqlCreate(SqlCommand& command) {
  SqlScanner& scanner = command.scanner;
  scanner.ExpectKeyword("table", kErrorExpectedTable);
  const std::string name = scanner.ReadTableName(kErrorSqlTableNotFound);
  scanner.Expect('(', kErrorExpectedOpeningBracket);
  std::vector<FieldInfo> fields;
  // All definitions are read before anything is created, so a syntax error in the last one leaves
  // no table behind. The loop asks for at least one field.
  do {
    fields.push_back(ParseFieldDefinition(scanner));
  } while (scanner.Take(','));
  scanner.Expect(')', kErrorExpectedComma);

  FBL_WholeChange change(&command.database.GetKernel());
  // Pointer targets are looked up while the fields are added, so by then this table has been
  // created.
  YDK_BaseObject& table = command.database.CreateBaseObject(name.c_str());
  // When one fails, the table stays with those before it.
  for (const FieldInfo& field : fields) AddFieldFromInfo(table, field);
  change.Finish();
}

void SqlAlter(SqlCommand& command) {
  SqlScanner& scanner = command.scanner;
  scanner.ExpectKeyword("table", kErrorExpectedTable);
  YDK_BaseObject& table = ReadTable(command);
  FBL_WholeChange change(&command.database.GetKernel());
  if (scanner.TakeKeyword("drop")) {
    YDK_Field& field = FindField(table, scanner.ReadFieldName(kErrorSqlFieldNotFound));
    // A field can be found by name and still have index 0. Such a field can't be dropped and is
    // reported as not found.
    if (table.GetFieldIndex(&field) == 0) throw xFBL_Exception(kErrorSqlFieldNotFound);
    table.DeleteField(field);
  } else if (scanner.TakeKeyword("add")) {
    AddFieldFromInfo(table, ParseFieldDefinition(scanner));
  } else {
    return;
  }
  change.Finish();
}

void SqlDrop(SqlCommand& command) {
  command.scanner.ExpectKeyword("table", kErrorExpectedTable);
  const std::string name = command.scanner.ReadTableName(kErrorSqlTableNotFound);
  FBL_WholeChange change(&command.database.GetKernel());
  command.database.DeleteBaseObject(command.database.FindBaseObject(name.c_str()));
  change.Finish();
}

// ---- Maintenance

void SqlConvert(SqlCommand& command) {
  SqlScanner& scanner = command.scanner;
  // Expects, for example, "rdblink orders.customer = customers.id into orders.buyer": the foreign
  // key, the primary key it refers to, and the pointer field to fill.
  scanner.ExpectKeyword("rdblink", kErrorSyntaxError);
  const YDK_Field& foreignKey = ReadTableField(command);
  scanner.Expect('=', kErrorExpectedEquals);
  // A table name begins where the scanner stands, so blanks behind the equals sign must go first.
  scanner.SkipBlanks();
  const YDK_Field& primaryKey = ReadTableField(command);
  scanner.ExpectKeyword("into", kErrorExpectedOpeningBracket);

  const YDK_BaseObject& table = *foreignKey.GetOwner();
  std::string name = scanner.ReadFieldName(kErrorSqlTableNotFound);
  // Only the full stop shows whether the name just read was a table or already the field. With
  // "orders.buyer" it was the table, which must be the one that holds the foreign key; with
  // "buyer" alone that table is implied.
  if (scanner.Take('.')) {
    if (command.database.FindBaseObject(name.c_str()) != &table) {
      throw xFBL_Exception(kErrorSqlTableNotFound);
    }
    name = scanner.ReadFieldName(kErrorSqlFieldNotFound);
  }
  auto* const pointer = dynamic_cast<YDK_ObjectPtr*>(&FindField(table, name));
  if (!pointer) throw xFBL_Exception(kErrorWrongFieldType);
  // The command names the foreign key first, but this call takes the primary key first.
  pointer->ConvertFromRDB(primaryKey, foreignKey);
}

// Needs a lambda for each target, unlike SqlDiagnose, because the rebuilding has another name in
// each kernel class.
void SqlReindex(SqlCommand& command) {
  RunOnTarget(
      command, [](OBL_DataBase& database) { database.ReindexAll(); },
      [](OBL_BaseObject& table) { table.RebuildIndexes(); },
      [](FBL_BaseField& field) { field.GetIndex().RebuildIndex(); });
}

void SqlCompact(SqlCommand& command) {
  command.database.GetKernel().Compact();
}

void SqlDefragment(SqlCommand& command) {
  command.database.GetKernel().Defragment();
}

void SqlDiagnose(SqlCommand& command) {
  FBL_String report;
  // One generic lambda serves all three targets, since each has a Diagnose with the same
  // arguments. It fills the report that is written below.
  const auto diagnose = [&report](auto& part) { return part.Diagnose(report, true); };
  const bool isSound = RunOnTarget(command, diagnose, diagnose, diagnose);
  // Opened only after the diagnosis, so a command that names no valid target throws before any
  // report file is begun.
  FBL_TextOutput file("diagnose report.txt", FBL_TextOutput::InNewFile());
  file.Text().append(isSound ? "All right!\n\n" : "Problems found!\n\n").append(report.View());
  file.Finish();
}
