// What cursors and their result tables have in common: numbered columns, and rows that are visited
// one at a time.
#pragma once

#include <memory>

#include "db/kernel/field/base_field.h"
#include "db/kernel/storage/file.h"

// A file of delimited text, and how the job over it is called.
struct OBL_TextFile {
  std::unique_ptr<FBL_File> file;
  char fieldDelimiter = '\t';
  char lineDelimiter = '\r';
  const char* taskName = nullptr;
};

// Columns and rows count from 1. The fields hold the values of the current row; changing them and
// calling UpdateRecord changes the row.
class OBL_I_Table {
 public:
  virtual ~OBL_I_Table() = default;

  virtual u16 GetFieldCount() const = 0;
  virtual FBL_BaseField* GetField(u16 column) const = 0;  // null when there is none
  virtual u32 GetRecordCount() const = 0;

  // These tell whether there was such a row. First and Last leave no current row when there is
  // none; Next and Prev stay where they are; GoToRecord leaves no current row and blank fields.
  virtual bool First() = 0;
  virtual bool Last() = 0;
  virtual bool Next() = 0;
  virtual bool Prev() = 0;
  virtual bool GoToRecord(u32 row) = 0;
  virtual u32 GetCurrentPosition() const = 0;  // 0: no current row

  // These tell whether it was done; otherwise nothing has changed.
  virtual void SetBlank() = 0;
  virtual bool AddRecord() = 0;
  virtual bool UpdateRecord() = 0;
  virtual bool UpdateAllRecords() = 0;  // the changed fields' values go to every row
  virtual bool DeleteRecord() = 0;
  virtual bool DeleteAllRecords() = 0;
  virtual void DropRecord() = 0;  // the current row leaves the result, its records stay
  virtual bool IsReadOnly() const = 0;

  virtual void ImportText(OBL_TextFile file) = 0;
  virtual void ExportText(OBL_TextFile file) = 0;
};

// The text layer above installs these; 307 without it.
struct OBL_TextPort {
  void (*exportTable)(OBL_I_Table& table, OBL_TextFile file);  // walks its rows
  void (*exportRecords)(const FBL_Set& records, const std::vector<FBL_BaseField*>& fields,
                        OBL_TextFile file);
  // Returns the new records of the table that has the fields.
  std::unique_ptr<FBL_ArraySet> (*importRecords)(const std::vector<FBL_BaseField*>& fields,
                                                 OBL_TextFile file);
};
extern OBL_TextPort TextPort;
