// The result of a SELECT with aggregates: computed once, and kept as records of a temporary base
// object "tmp", which goes with the table.
//
// Columns over a field are named after it: x, or Count(DISTINCT x). The second column of a name has
// " 2" after it, and so on.
#pragma once

#include <memory>
#include <vector>

#include "db/sql/query/cursor_table.h"
#include "db/sql/query/join_set.h"

class OBL_CursorTable_Tmp : public OBL_CursorTable_Base {
 public:
  using OBL_CursorTable_Base::OBL_CursorTable_Base;
  ~OBL_CursorTable_Tmp() override;

  void Prepare(const SQL_Statement& statement) override;

  bool Rest() override;

  u16 GetFieldCount() const override;
  FBL_BaseField* GetField(u16 column) const override;
  u32 GetRecordCount() const override;

  void SetBlank() override {}
  bool AddRecord() override { return false; }
  bool UpdateRecord() override { return false; }
  bool UpdateAllRecords() override { return false; }
  bool DeleteRecord() override { return false; }
  bool DeleteAllRecords() override { return false; }
  void DropRecord() override {}
  bool IsReadOnly() const override { return true; }

  void ImportText(OBL_TextFile /*file*/) override {}
  void ExportText(OBL_TextFile file) override;  // in the order in which the rows were computed

 protected:
  void LoadCurrent() override;

 private:
  void AddColumn(const SQL_SelectExpr& item);
  std::vector<SQL_SortKey> MakeOrder(const SQL_Statement& statement) const;

  struct Definition {
    FBL_String name;
    u16 flags;
    friend bool operator==(const Definition&, const Definition&) = default;
  };
  std::vector<Definition> GetDefinitions() const;

  OBL_BaseObject* mObject = nullptr;
  std::vector<FBL_BaseField*> mColumns;
  std::vector<Definition> mDefinitions;  // of the columns as they were made
  bool mHasOneRow = false;               // whatever values the statement has
  OBL_JoinSet_Ram mRows{1};              // the object's records in the order of the result
};
