// A table's field, seen apart from the table's current record.
#pragma once

#include <memory>
#include <optional>

#include "field/base_field.h"
#include "object/base_object.h"

// Has a field object of its own over the same values. The table's may be one that it inherits.
class SQL_FieldView {
 public:
  SQL_FieldView(OBL_BaseObject& object, FBL_BaseField& field);

  FBL_BaseField& Get() const { return *mView; }
  FBL_BaseField& GetSource() const { return mSource; }

  // The records that it will be asked for are there. So it needn't look, until one is deleted.
  void ExpectRecords();

  // Where the values of a record of the table stand; 0 for a record that isn't there, or that has
  // lost the part it inherits.
  RecID FindPart(RecID record) const;

  // Goes to a record of the table. Without such a value the field is blank, and not changed.
  void Load(RecID record);

  void Reset();  // as it was when it was made

 private:
  OBL_BaseObject& mObject;
  FBL_BaseField& mSource;
  bool mIsInherited;
  std::optional<u32> mClearings;  // of the table's record file when all records were there
  std::unique_ptr<FBL_BaseField> mView;
};
