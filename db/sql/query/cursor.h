// Runs a SELECT statement and presents its result as a table.
#pragma once

#include <memory>

#include "db/kernel/base/error.h"
#include "db/kernel/object/object_database.h"
#include "db/sql/query/cursor_table.h"

// Stands in its database's list of cursors as long as it lives; the database deletes those that are
// left. Prepare, then Open; both can be called again. Without a result it has no fields and no
// rows, and is read-only.
//
// Failures of Prepare and Open become the error word. It keeps them until the next Prepare; that of
// a refused change doesn't keep Open from working.
class OBL_Cursor : public OBL_I_Table, public OBL_DependentObject {
 public:
  explicit OBL_Cursor(OBL_DataBase& database);
  OBL_Cursor(OBL_DataBase& database, std::unique_ptr<SQL_Statement> statement);  // prepared
  OBL_Cursor(const OBL_Cursor&) = delete;
  OBL_Cursor& operator=(const OBL_Cursor&) = delete;
  ~OBL_Cursor() override;

  i32 Prepare(const char* sql);  // parses; returns the error word
  i32 Open();                    // finds the rows and goes to the first; returns the error word

  // A statement that only compares with other values needn't be prepared anew. After Rest the
  // cursor has no rows and waits; false: it is of no further use. Resume runs the statement with
  // the values of this text. False, and it goes on waiting: the text says something else, or it
  // fails.
  bool Rest();
  bool Resume(const char* sql);

  OBL_DataBase& GetDataBase() const { return mDataBase; }
  const FBL_String& GetSQL() const { return mSQL; }  // as it was given
  i32 GetErrorCode() const { return mErrorCode; }
  bool Reads(const OBL_BaseObject& table) const;  // whether the statement names it or a child of it

  u16 GetFieldCount() const override;
  FBL_BaseField* GetField(u16 column) const override;
  u32 GetRecordCount() const override;
  void SetRecordCount(u32 /*count*/) {}  // a hint that no result needs

  bool First() override;
  bool Last() override;
  bool Next() override;
  bool Prev() override;
  bool GoToRecord(u32 row) override;
  u32 GetCurrentPosition() const override;

  // On a read-only result these fail with the error word 605.
  void SetBlank() override;
  bool AddRecord() override;
  bool UpdateRecord() override;
  bool UpdateAllRecords() override;  // flushes the database
  bool DeleteRecord() override;
  bool DeleteAllRecords() override;
  void DropRecord() override;
  bool IsReadOnly() const override;

  void ImportText(OBL_TextFile file) override;
  void ExportText(OBL_TextFile file) override;

 private:
  bool MayChange();
  bool TakeValues(const char* sql);

  OBL_DataBase& mDataBase;
  FBL_String mSQL;
  i32 mErrorCode = 0;
  i32 mParseError = kErrorExpectedSelect;     // until Prepare
  std::unique_ptr<SQL_Statement> mStatement;  // null until Prepare succeeds
  u32 mStructureVersion = 0;                  // of the database when it was prepared
  std::vector<SQL_Where*> mValues;  // of the resting statement: those with a value's place
  std::unique_ptr<OBL_CursorTable_Base> mTable;
};
