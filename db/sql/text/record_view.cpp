/*
 * Keeps a separate reader for each field and moves them all to one record at a time.
 */
#include "db/sql/text/record_view.h"

#include "db/kernel/base/error.h"

OBL_BaseObject& GetBaseObject(const FBL_BaseField& field) {
  auto* const table = dynamic_cast<OBL_ObjectTable*>(field.GetTable());
  if (!table) throw xFBL_Exception(kErrorAssertionNull);
  return table->GetOwner();
}

OBL_RecordView::OBL_RecordView(const std::vector<FBL_BaseField*>& fields) {
  for (FBL_BaseField* const field : fields) {
    mTable = GetBaseObject(*field).GetOwnTable();
    mFields.push_back(&*mApart.emplace_back(*field, mTable));
  }
}

void OBL_RecordView::GoTo(RecID record) {
  // A number without a record is taken as 0.
  if (mTable && !mTable->GetRecordFile().GetBit(record)) record = 0;
  for (FBL_FieldApart& field : mApart) {
    try {
      field.GoTo(record);
    } catch (const xFBL_Exception&) {
      // A failure blanks this field alone, and the rest of the record is still read.
      field->SetBlank();
    }
  }
}
