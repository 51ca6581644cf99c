// For tests of result tables: statements built by hand, and results as text.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "db/kernel/object/object_test_support.h"
#include "db/sql/query/cursor_table.h"
#include "db/sql/query/relation.h"

// Fields are named "x" of the first FROM entry, or "1.x" of the second one.
class Query {
 public:
  explicit Query(std::vector<OBL_BaseObject*> tables) {
    // The entries get empty names, as Find goes by their numbers. The tables stay with the caller.
    for (OBL_BaseObject* const table : tables) statement.objects.push_back({table, ""});
  }

  Query& Link(const char* left, const char* right, SQL_LInfo::Kind kind = SQL_LInfo::kInner) {
    statement.links.push_back(MakeFieldLink(statement.objects, Find(left), Find(right), kind));
    return *this;
  }
  Query& Select(const std::vector<const char*>& names) {
    for (const char* const name : names) Add(SQL_SelectExpr::kField, name);
    return *this;
  }
  // Without a name the field stays unset, as Count(*) needs it.
  Query& Add(SQL_SelectExpr::Kind kind, const char* name, bool isDistinct = false) {
    SQL_SelectExpr item;
    // Sets only the part that the column shares with other fields, so kind and isDistinct follow
    // separately.
    if (name) static_cast<SQL_EntryField&>(item) = Find(name);
    item.kind = kind;
    item.isDistinct = isDistinct;
    statement.select.push_back(item);
    // No parser runs here, so the flag has to be kept up to date with the columns.
    statement.hasAggregates |= item.IsAggregate();
    return *this;
  }
  Query& GroupBy(const char* name) {
    statement.groupBy.push_back(Find(name));
    return *this;
  }
  Query& OrderBy(const char* name, bool isAscending = true) {
    SQL_OrderKey key;
    static_cast<SQL_EntryField&>(key) = Find(name);
    key.isAscending = isAscending;
    statement.orderBy.push_back(key);
    return *this;
  }
  // Sets the column number alone, counted from 1, where the other overload sets the field alone.
  Query& OrderBy(u32 column, bool isAscending = true) {
    SQL_OrderKey key;
    key.column = column;
    key.isAscending = isAscending;
    statement.orderBy.push_back(key);
    return *this;
  }
  Query& Distinct() {
    statement.isDistinct = true;
    return *this;
  }
  // Holds a single comparison; a second call replaces the first.
  Query& Where(const char* name, SQL_Condition::Operator op, const char* value) {
    const SQL_EntryField field = Find(name);
    statement.where = std::make_unique<SQL_Where>();
    statement.where->entry = field.entry;
    statement.where->condition = SQL_Condition(op, field.field, value);
    return *this;
  }

  SQL_Statement statement;

 private:
  SQL_EntryField Find(const char* name) const {
    // The test for an empty name comes first, since name[1] would lie behind its end. "1.x" gives
    // entry 1 and the field "x"; with one digit, entries 0 to 9 can be named, and the entry must
    // exist.
    const bool hasEntry = name[0] != 0 && name[1] == '.';
    const u32 entry = hasEntry ? static_cast<u32>(name[0] - '0') : 0;
    return {statement.objects[entry].object->FindField(name + (hasEntry ? 2 : 0)), entry};
  }
};

inline std::string TextOf(FBL_BaseField& field) {
  const auto text = field.GetString(1000);
  // A field that returns no text is shown as "-", so that it keeps its place in the row.
  return text ? text->CString() : "-";
}

inline std::string CurrentRow(const OBL_I_Table& table) {
  std::string row;
  for (u16 column = 1; column <= table.GetFieldCount(); ++column) {
    row += (column == 1 ? "" : " ") + TextOf(*table.GetField(column));
  }
  return row;
}

// Moves the table's cursor through all rows, so a current row set before is lost. An empty table
// gives an empty list.
inline std::vector<std::string> AllRows(OBL_I_Table& table) {
  std::vector<std::string> rows;
  for (bool more = table.First(); more; more = table.Next()) rows.push_back(CurrentRow(table));
  return rows;
}
