// The result of a SELECT statement as scripts see it.
#pragma once

#include <memory>
#include <vector>

#include "db/binding/kit/base_object.h"
#include "db/sql/query/cursor.h"

class YDK_DataBase;

// Stands in its database's list as long as it lives. The database deletes those that are left when
// it closes, and when a table that they show is deleted or loses a field: make with new what may
// live until then.
//
// The kernel cursor walks and edits the rows; the columns' fields hold the values of its current
// row.
class YDK_Cursor {
 public:
  explicit YDK_Cursor(YDK_DataBase& database);
  YDK_Cursor(const YDK_Cursor&) = delete;
  YDK_Cursor& operator=(const YDK_Cursor&) = delete;
  ~YDK_Cursor();

  // Once. Returns what the query fails with, else 0; a cursor that failed has no columns and rows.
  i32 Open(const char* sql);

  // Between two uses, see OBL_Cursor. Resting, it has no script object, nor have its columns.
  bool Rest();
  bool Resume(const char* sql);

  YDK_DataBase& GetDataBase() const { return mDataBase; }
  OBL_Cursor& GetKernel() { return mKernel; }

  u16 GetFieldCount() const { return static_cast<u16>(mColumns.size()); }
  YDK_Field* GetField(u16 column) const;         // from 1; null when there is none
  YDK_Field* FindField(const char* name) const;  // the first of that name; ignores ASCII case

  void ImportText(const char* path, char fieldDelimiter, char lineDelimiter, const char* taskName);
  void ExportText(const char* path, char fieldDelimiter, char lineDelimiter, const char* taskName);

 private:
  void BuildFields();
  YDK_BaseObject& FindOwner(OBL_BaseObject& table);

  YDK_DataBase& mDataBase;
  OBL_Cursor mKernel;
  // For columns of tables that the database doesn't list: those of aggregates and the system's.
  std::vector<std::unique_ptr<YDK_BaseObject>> mTemporaryBaseObjects;
  std::vector<std::unique_ptr<YDK_Field>> mColumns;

 public:
  YDK_ScriptLink script;  // the first to go
};
