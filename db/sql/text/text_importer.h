// Adds the records of a delimited text to a base object.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "db/kernel/object/base_object.h"
#include "db/kernel/storage/task.h"
#include "db/sql/query/table_interface.h"
#include "db/sql/text/delimited_text.h"

// Takes what FBL_TextExporter writes: the first column goes to the first field, and so on. Columns
// too many, those without a field, and those of calculated fields, BLOBs and pictures are passed
// over; fields without a column, or with an empty one, are blank.
//
// A record that a Unique field refuses is left out. Any other failure ends the import; the records
// added before stay. A text whose first record has no line delimiter adds nothing.
class FBL_TextImporter : public FBL_Task {
 public:
  // All fields are fields of one base object; a null one takes no column.
  FBL_TextImporter(std::vector<FBL_BaseField*> fields, OBL_TextFile file);

  void Run() override;

  std::unique_ptr<FBL_ArraySet> TakeNewRecords() { return std::move(mNewRecords); }

 private:
  void ImportAll(OBL_BaseObject& object, FBL_DelimitedReader& reader);
  void SetValues(const FBL_DelimitedReader& reader);
  void SetValue(FBL_BaseField& field);
  void AddRecord(OBL_BaseObject& object);

  std::vector<FBL_BaseField*> mFields;
  FBL_Delimiters mDelimiters;
  std::unique_ptr<FBL_File> mFile;
  std::string mValue;
  std::unique_ptr<FBL_ArraySet> mNewRecords = std::make_unique<FBL_ArraySet>();
};
