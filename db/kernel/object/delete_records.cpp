/*
 * Deletes a set of records from a base object, either in one call on its table or record by
 * record. Run chooses the way once, before anything is deleted, and reports the end only if the
 * task wasn't stopped.
 */
#include "db/kernel/object/delete_records.h"

#include "db/kernel/object/base_object.h"

OBL_DeleteRecords::OBL_DeleteRecords(OBL_BaseObject& object, std::unique_ptr<FBL_Set> records,
                                     const char* name)
    : FBL_Task(name), mObject(object), mRecords(std::move(records)) {}

void OBL_DeleteRecords::Run() {
  const FBL_StTask finishing(*this);
  SetState(kRunning);
  if (GoTogether()) {
    DeleteTogether();
  } else {
    DeleteOneByOne();
  }
  if (IsStopped()) return;
  Notify(100);
  Notify(200);
}

bool OBL_DeleteRecords::GoTogether() {
  return FBL_SecondaryIndex::AreMany(mRecords->Count(), mObject.GetRecordCount()) &&
         mObject.StandsAlone() && !mObject.GetKeys().LacksKey();
}

void OBL_DeleteRecords::DeleteTogether() {
  OBL_ObjectTable& table = *mObject.GetOwnTable();
  FBL_BitSet going(table.GetMaxRecID());
  const auto records = mRecords->CreateIterator();
  for (RecID record = records->FirstItem(); record != 0; record = records->NextItem()) {
    // The set may name records that are gone, so the bit is checked before the lock.
    const bool isThere = table.GetRecordFile().GetBit(record);
    if (isThere && table.GetRecordLockOwner(record) == 0) going.Add(record);
  }
  table.DeleteRecords(going);
}

void OBL_DeleteRecords::DeleteOneByOne() {
  FBL_ProgressPacer pacer(*this, mRecords->Count());
  const auto records = mRecords->CreateIterator();
  // A stop takes effect between two records; those before it are already removed.
  for (bool more = records->First(); more && !IsStopped(); more = records->Next()) {
    const RecID record = records->Current();
    const bool isLocked = mObject.GetOwnTable()->GetRecordLockOwner(record) != 0;
    // RemoveRecord works on the current record, so GoToRecord has to succeed first.
    if (!isLocked && mObject.GoToRecord(record)) mObject.RemoveRecord();
    pacer.ItemDone();
  }
}
