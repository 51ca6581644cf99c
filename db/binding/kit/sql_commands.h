// The SQL statements that change a database.
#pragma once

#include <span>
#include <string_view>

#include "db/binding/kit/sql_scanner.h"

class YDK_DataBase;

// What every command works on. The scanner stands behind the command's word.
struct SqlCommand {
  YDK_DataBase& database;
  SqlScanner scanner;
  std::span<const std::string_view> binds;
};

// Runs a statement by its first word; an unknown one does nothing. Returns the number of records
// that it was about, 0 for the commands that are about none.
u32 ExecuteSql(YDK_DataBase& database, const char* text, std::span<const std::string_view> binds);

// Each throws 605 for a read-only database, and what is wrong with the statement, before it changes
// anything.
//
//   INSERT INTO table [(field, ...)] VALUES (value, ...)
//   INSERT INTO table (field, ...) SELECT ...     records added before a failure stay
//   UPDATE table SET field = value, ... [WHERE condition]
//   DELETE FROM table [WHERE condition]
u32 SqlInsert(SqlCommand& command);
u32 SqlUpdate(SqlCommand& command);
u32 SqlDelete(SqlCommand& command);

//   CREATE TABLE table (definition, ...)          what was made before a failure stays
//   ALTER TABLE table DROP field
//   ALTER TABLE table ADD definition
//   DROP TABLE table                              nothing for an unknown one
//
//   definition  field type [(size [, language])] [METHOD (formula)] [[NOT] NULL] [UNIQUE] [INDEXED]
//               [WORDS] [COMPRESSED]
//               [REFERENCES table [ON DELETE (CASCADE | RESTRICT | SET NULL)]]
void SqlCreate(SqlCommand& command);
void SqlAlter(SqlCommand& command);
void SqlDrop(SqlCommand& command);

//   CONVERT RDBLINK table.foreignKey = table.primaryKey INTO [table.]pointer
//   REINDEX  (DATABASE | TABLE table | FIELD table.field)
//   DIAGNOSE (DATABASE | TABLE table | FIELD table.field)   into "diagnose report.txt"
//   COMPACT
//   DEFRAGMENT
void SqlConvert(SqlCommand& command);
void SqlReindex(SqlCommand& command);
void SqlDiagnose(SqlCommand& command);
void SqlCompact(SqlCommand& command);
void SqlDefragment(SqlCommand& command);
