// Writes records as delimited text.
#pragma once

#include <memory>
#include <vector>

#include "db/kernel/storage/task.h"
#include "db/sql/query/table_interface.h"
#include "db/sql/text/delimited_text.h"
#include "db/sql/text/record_view.h"
#include "db/sql/text/text_output.h"

// Dates, numbers and the like are written as their fields show them, binary values byte by byte.
// BLOBs and pictures give empty columns, and so do values that can't be read. Stopped, it leaves
// the records written so far.
class FBL_TextExporter : public FBL_Task {
 public:
  // The rows of a table, which it walks.
  FBL_TextExporter(OBL_I_Table& table, OBL_TextFile file);
  // Records of a base object, in the set's order; all fields are fields of it.
  FBL_TextExporter(const FBL_Set& records, const std::vector<FBL_BaseField*>& fields,
                   OBL_TextFile file);

  void Run() override;

 private:
  void ExportTable();
  void ExportRecords();
  void WriteLine();
  void AppendValue(FBL_BaseField& field);

  OBL_I_Table* mTable = nullptr;
  const FBL_Set* mRecords = nullptr;
  std::unique_ptr<OBL_RecordView> mView;
  std::vector<FBL_BaseField*> mFields;
  FBL_Delimiters mDelimiters;
  FBL_TextOutput mOutput;
  std::vector<char> mValue;
};
