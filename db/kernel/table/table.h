// The storage of one table's records.
#pragma once

#include <memory>
#include <vector>

#include "db/kernel/base/array.h"
#include "db/kernel/field/base_field.h"
#include "db/kernel/field/field_context.h"

// A record file tells which records live; each field keeps its own values. The table goes from
// record to record and takes its fields along: after every move they hold that record's values.
//
// Record locks are advisory: they are kept per thread, in a temporary file that goes when the table
// closes, and only UpdateRecord and DeleteRecord look at them.
class FBL_Table : public FBL_FieldTable {
 public:
  // Opens nothing; Init does.
  FBL_Table(FBL_DataBase& database, FBL_FileId recordFileId);
  FBL_Table(const FBL_Table&) = delete;
  FBL_Table& operator=(const FBL_Table&) = delete;
  virtual ~FBL_Table();  // closes, and deletes the fields

  void Init();  // once: Prepare, then OpenOrCreate
  virtual void Prepare() {}
  virtual void OpenOrCreate();
  virtual void Create();
  virtual void Drop();
  void Open();  // fields that can't be opened are left as the failure left them
  void Close();
  void Reopen();
  void Flush();

  FBL_DataBase& GetDataBase() const override { return mDataBase; }
  FBL_DataBaseFile& GetRecordFile() const override { return *mRecordFile; }
  RecID GetCurrentRecord() const override { return mCurrentRecord; }
  u32 GetRecordCount() const { return mRecordFile->recordCount; }
  RecID GetMaxRecID() const { return mRecordFile->maxRecID; }
  bool IsReadOnly() const { return mRecordFile->IsReadOnly(); }

  const FBL_Array<FBL_BaseField*>& GetFields() const { return mFields; }
  u16 AddField(FBL_BaseField* field) override;
  void RemoveField(FBL_BaseField* field) override;
  u16 FieldIndex(const FBL_BaseField* field) const override;

  virtual RecID AddRecord();                  // from the fields' current values; becomes current
  virtual void UpdateRecord(bool checkLock);  // stores the fields that have changed
  virtual void DeleteRecord(bool force);      // force: whoever has locked it
  // Those of a set, which must be there, whoever has locked them. Ends where DeleteRecord would end
  // with the last of them.
  virtual void DeleteRecords(const FBL_BitSet& records);
  void DeleteAllRecords();

  virtual bool FirstRecord();
  virtual bool LastRecord();
  virtual bool NextRecord(bool tolerant = false);  // tolerant: values that can't be read are blank
  virtual bool PrevRecord();
  virtual bool GoToRecord(RecID record);  // false, and nothing changed, when there is none
  void SetBlank();                        // the current values, not the record

  bool LockRecord(RecID record);    // false: another thread holds it, or there is none
  void UnlockRecord(RecID record);  // throws 307 when the calling thread doesn't hold it
  u32 GetRecordLockOwner(RecID record);
  bool CanModify(RecID record);

 protected:
  static bool IsStored(const FBL_BaseField& field);  // has values of its own
  bool MayChangeCurrent(bool checkLock);
  void LoadFields(bool tolerant);  // the current record's values

  FBL_DataBase& mDataBase;
  FBL_DataBaseFile* mRecordFile;  // shared with other tables over the same records
  FBL_Array<FBL_BaseField*> mFields{10, true};
  RecID mCurrentRecord = 0;
  bool mIsInitialized = false;
  bool mIsOpen = false;

 private:
  RecID ChooseNewRecord();
  void TakeBack(RecID record, const std::vector<FBL_BaseField*>& stored);
  void RemoveFromFiles(RecID record);
  void LeaveDeleted();
  void TrimAfterHighest();
  bool MoveTo(RecID record, bool tolerant);
  void LeaveRecord();            // none is current then
  FBL_ULongFile& GetLockFile();  // makes it
  void DropLocks();
};
