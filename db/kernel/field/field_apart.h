// A table's field, seen apart from the table's current record.
#pragma once

#include <memory>

#include "db/kernel/field/base_field.h"

// Another field object over the same stored values: it reads and writes any record while the
// table's own stays where it is. Formulas are computed from stored values only. For reading many
// records one after the other FBL_ValueScan is faster.
class FBL_FieldApart {
 public:
  // The records that it goes to are those of the field's table; with an heir those of that table,
  // which has inherited the field. The field must outlive this. In the beginning it is blank, and
  // its record number is that of the table.
  explicit FBL_FieldApart(FBL_BaseField& source, const FBL_FieldTable* heir = nullptr);

  FBL_BaseField& operator*() const { return *mField; }
  FBL_BaseField* operator->() const { return mField.get(); }
  FBL_BaseField& GetSource() const { return mSource; }

  // Where a record has its value: the number in the field's table, or 0 when that part is gone.
  RecID FindPart(RecID record) const;

  // The record must be there. For one without that part, and for 0, it returns false, and the field
  // is blank and not changed.
  bool GoTo(RecID record);

 private:
  FBL_BaseField& mSource;
  const FBL_FieldTable* mHeir;  // null: numbers are the same
  std::unique_ptr<FBL_BaseField> mField;
};
