// Reads the fields of a base object's records, apart from its current record.
#pragma once

#include <vector>

#include "db/kernel/field/field_apart.h"
#include "db/kernel/object/base_object.h"

class OBL_RecordView {
 public:
  // All of them must be fields of one base object, inherited ones included.
  explicit OBL_RecordView(const std::vector<FBL_BaseField*>& fields);

  void GoTo(RecID record);  // values that can't be read are blank
  const std::vector<FBL_BaseField*>& GetFields() const { return mFields; }

 private:
  OBL_ObjectTable* mTable = nullptr;
  std::vector<FBL_FieldApart> mApart;
  std::vector<FBL_BaseField*> mFields;
};

// The base object in whose tables the field stands.
OBL_BaseObject& GetBaseObject(const FBL_BaseField& field);
