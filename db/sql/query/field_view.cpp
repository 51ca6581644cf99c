/*
 * Shows the values of a field through a clone, so that reading another record doesn't move the
 * table. Load first looks for the record that holds the value, then reads it or leaves the clone
 * blank.
 */
#include "query/field_view.h"

#include "base/error.h"
#include "field/field_factory.h"

SQL_FieldView::SQL_FieldView(OBL_BaseObject& object, FBL_BaseField& field)
    : mObject(object),
      mSource(field),
      mIsInherited(!object.GetOwnTable()->FindCopy(field)),
      mView(CloneField(field, nullptr)) {
  if (!mView) throw xFBL_Exception(kErrorAssertionNull);
  mView->Attach(field.GetTable(), false);
  mView->ComputeFromStoredValues();
}

void SQL_FieldView::Reset() {
  mView->SetBlank();
  // Comes after blanking, so that the clone doesn't count as changed.
  mView->SetChanged(false);
  mView->SetCurrentRecID(mSource.GetTable()->GetCurrentRecord());
}

void SQL_FieldView::ExpectRecords() {
  mClearings = mObject.GetOwnTable()->GetRecordFile().GetClearings();
}

RecID SQL_FieldView::FindPart(RecID record) const {
  if (record == 0) return 0;
  FBL_DataBaseFile& records = mObject.GetOwnTable()->GetRecordFile();
  // While the count of clearings is the one remembered, the record is taken to be there. If
  // ExpectRecords was never called, the empty count differs from any number and each record is
  // looked up.
  if (mClearings != records.GetClearings() && !records.GetBit(record)) return 0;
  return mIsInherited ? mObject.FindPart(record, mSource) : record;
}

void SQL_FieldView::Load(RecID record) {
  const RecID part = FindPart(record);
  // A method has no stored value to be missing, so it must be told when there is no record to
  // compute from.
  if (mView->IsMethod()) mView->SetMethodNull(part == 0);
  if (part == 0) {
    mView->SetBlank();
    mView->SetCurrentRecID(0);
  } else if (mView->IsMethod()) {
    mView->SetCurrentRecID(part);  // computed when it is read
  } else {
    mView->LoadRecord(part);
  }
  mView->SetChanged(false);
}
