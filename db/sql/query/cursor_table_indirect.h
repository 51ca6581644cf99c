// The result of a SELECT without aggregates: rows of record numbers, whose values are read when the
// row becomes current.
#pragma once

#include <memory>
#include <vector>

#include "db/kernel/field/field_apart.h"
#include "db/sql/query/cursor_table.h"
#include "db/sql/query/join_set.h"

// Only the FROM entries of which a field is selected are kept in the rows. When there is one, or
// they are linked one to one, the rows can be edited: changes go to the tables at once. Records
// that others delete meanwhile stay in the rows, blank, and can't be edited.
class OBL_CursorTable_Indirect : public OBL_CursorTable_Base {
 public:
  using OBL_CursorTable_Base::OBL_CursorTable_Base;

  void Prepare(const SQL_Statement& statement) override;  // 640: ORDER BY a table without a column

  bool Rest() override;

  u16 GetFieldCount() const override;
  FBL_BaseField* GetField(u16 column) const override;
  u32 GetRecordCount() const override;

  bool AddRecord() override;
  bool UpdateRecord() override;
  bool UpdateAllRecords() override;
  bool DeleteRecord() override;
  bool DeleteAllRecords() override;
  void DropRecord() override;
  bool IsReadOnly() const override;

  void ImportText(OBL_TextFile file) override;
  void ExportText(OBL_TextFile file) override;

 protected:
  void LoadCurrent() override;

 private:
  void MakeColumns(const SQL_Statement& statement);

  struct Column {
    FBL_FieldApart field;
    u32 entry;  // of the rows

    bool HasNewValue() const { return field->HasChanged() && !field->IsMethod(); }
  };
  using Tuple = std::vector<RecID>;

  std::vector<SQL_SortKey> MakeOrder(const SQL_Statement& statement) const;
  std::vector<SQL_SortKey> MakeDistinctKeys() const;

  bool MayEdit() const { return !mIsReadOnly && mPosition != 0; }
  RecID ReadRecord(u32 row, u32 entry) const;
  Tuple GetCurrentTuple() const;
  bool AreThere(const Tuple& tuple) const;
  bool HasChanges(u32 entry) const;
  bool MayDelete(u32 entry, RecID record) const;
  void CopyToTable(u32 entry, bool changedOnly);
  void RemoveCurrentRow();

  std::vector<u32> mEntries;              // of FROM, by entry of the rows
  std::vector<OBL_BaseObject*> mObjects;  // by entry of the rows
  std::vector<u32> mClearings;            // of their record files when all rows were there
  std::vector<Column> mColumns;
  std::unique_ptr<OBL_JoinSet_Ram> mRows = std::make_unique<OBL_JoinSet_Ram>(1);
  bool mIsReadOnly = true;
  bool mIsJoined = false;
};
