// What the two result tables share: the walk over the rows.
#pragma once

#include "db/kernel/object/object_database.h"
#include "db/sql/query/statement.h"
#include "db/sql/query/table_interface.h"

// Made empty, prepared once, then used. A table whose preparation failed is still safe to ask: it
// has no rows.
class OBL_CursorTable_Base : public OBL_I_Table {
 public:
  explicit OBL_CursorTable_Base(OBL_DataBase& database) : mDataBase(database) {}

  // Finds or computes the rows. The statement must live as long as the table.
  virtual void Prepare(const SQL_Statement& statement) = 0;

  // Lets go of the rows until it is prepared again, for the same statement with other values. False
  // for a table that can't be.
  virtual bool Rest() { return false; }

  bool First() override;
  bool Last() override;
  bool Next() override;
  bool Prev() override;
  bool GoToRecord(u32 row) override;
  u32 GetCurrentPosition() const override { return mPosition; }
  void SetBlank() override;  // the fields

  OBL_DataBase& GetDataBase() const { return mDataBase; }

 protected:
  virtual void LoadCurrent() = 0;  // the values of the row mPosition, which exists, into the fields

  OBL_DataBase& mDataBase;
  u32 mPosition = 0;  // 0: no current row
};
