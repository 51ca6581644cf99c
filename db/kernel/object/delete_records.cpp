#include "object/delete_records.h"

#include <list>

#include "object/base_object.h"

OBL_DeleteRecords::OBL_DeleteRecords(OBL_BaseObject& object, std::unique_ptr<FBL_Set> records,
                                     const char* name)
    : FBL_Task(name), mObject(object), mRecords(std::move(records)) {}

void OBL_DeleteRecords::Run() {
  const FBL_StTask finishing(*this);
  SetState(kRunning);
  std::list<FBL_IndexChanges> changes;
  for (OBL_ObjectTable* const table : mObject.GetTables()) {
    for (FBL_BaseField* const field : table->GetFields()) changes.emplace_back(*field);
  }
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
