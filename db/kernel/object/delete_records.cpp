#include "object/delete_records.h"

#include "object/base_object.h"

OBL_DeleteRecords::OBL_DeleteRecords(OBL_BaseObject& object, std::unique_ptr<FBL_Set> records,
                                     const char* name)
    : FBL_Task(name), mObject(object), mRecords(std::move(records)) {}

void OBL_DeleteRecords::Run() {
  const FBL_StTask finishing(*this);
  SetState(kRunning);
  FBL_ProgressPacer pacer(*this, mRecords->Count());
  const auto records = mRecords->CreateIterator();
  for (bool more = records->First(); more && !IsStopped(); more = records->Next()) {
    const RecID record = records->Current();
    const bool isLocked = mObject.GetOwnTable()->GetRecordLockOwner(record) != 0;
    if (!isLocked && mObject.GoToRecord(record)) mObject.DeleteRecord();
    pacer.ItemDone();
  }
  if (IsStopped()) return;
  Notify(100);
  Notify(200);
}
