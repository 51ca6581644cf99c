// Reads the fields of a base object's records, apart from its current record.
#pragma once

#include <memory>
#include <vector>

#include "query/field_view.h"

class OBL_RecordView {
 public:
  // All of them must be fields of one base object, inherited ones included.
  explicit OBL_RecordView(const std::vector<FBL_BaseField*>& fields);

  void GoTo(RecID record);  // values that can't be read are blank
  const std::vector<FBL_BaseField*>& GetFields() const { return mFields; }

 private:
  std::vector<std::unique_ptr<SQL_FieldView>> mViews;
  std::vector<FBL_BaseField*> mFields;
};

// The base object in whose tables the field stands.
OBL_BaseObject& GetBaseObject(const FBL_BaseField& field);
