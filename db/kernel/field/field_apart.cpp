/*
 * Moves a copy of a field from record to record while the source stays put. Each number first goes
 * through FindPart; stored values are then loaded at once, calculated ones when they are read.
 */
#include "db/kernel/field/field_apart.h"

#include "db/kernel/base/error.h"
#include "db/kernel/field/field_factory.h"

FBL_FieldApart::FBL_FieldApart(FBL_BaseField& source, const FBL_FieldTable* heir)
    : mSource(source),
      mHeir(heir && &heir->GetRecordFile() != &source.GetRecordFile() ? heir : nullptr),
      mField(CloneField(source, nullptr)) {
  if (!mField) throw xFBL_Exception(kErrorAssertionNull);
  mField->Attach(source.GetTable(), false);
  mField->ComputeFromStoredValues();
}

RecID FBL_FieldApart::FindPart(RecID record) const {
  return mHeir ? mHeir->FindPart(record, mSource) : record;
}

bool FBL_FieldApart::GoTo(RecID record) {
  const RecID part = FindPart(record);
  if (part != 0 && !mField->IsMethod()) {
    mField->LoadRecord(part);
    return true;
  }
  if (part == 0) mField->SetBlank();
  mField->SetCurrentRecID(part);  // a formula is computed when the value is read
  mField->SetChanged(false);
  return part != 0;
}
