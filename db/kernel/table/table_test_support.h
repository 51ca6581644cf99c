// For tests of tables: a table of either class, with fields that come back when it is opened again.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "db/kernel/field/field_test_support.h"
#include "db/kernel/table/indexed_table.h"

template <class Table>
class TableTest : public testing::Test {
 protected:
  TableTest() { table = Open({}); }

  std::unique_ptr<Table> Open(const std::vector<RecID>& rows) {
    auto opened = std::make_unique<Table>(database, FBL_FileId{1, kKindTable, 0});
    for (const RecID row : rows) {
      auto field = CreateFieldFromItems(database.items, row);
      field->SetOwner(&owner);
      field->Attach(opened.get(), true);
      (void)field.release();
    }
    opened->Init();
    return opened;
  }

  template <class Field, class... Arguments>
  Field& Add(Arguments&&... arguments) {
    auto field = std::make_unique<Field>(std::forward<Arguments>(arguments)...);
    field->SetOwner(&owner);
    field->Attach(table.get(), true);
    Field& added = *field.release();
    added.Create();
    return added;
  }

  FBL_BaseField& Field(u32 position) { return *table->GetFields().GetItem(position); }

  // Closes the database. The table and its fields are other objects afterwards.
  void Reopen(void (TestDataBase::*reopen)() = &TestDataBase::Reopen) {
    std::vector<RecID> rows;
    for (FBL_BaseField* const field : table->GetFields()) {
      rows.push_back(field->GetProperties().itemRow);
    }
    table = nullptr;
    (database.*reopen)();
    table = Open(rows);
  }

  RecID AddNumber(i32 number) {
    Field(1).SetValue(&number);
    return table->AddRecord();
  }

  // The number of the current record.
  i32 Number() {
    i32 number = 0;
    Field(1).GetValue(&number);
    return number;
  }

  TestDataBase database;
  TestOwner owner;
  std::unique_ptr<Table> table;
};
