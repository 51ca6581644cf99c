// The set of one to four containers that hold a database.
#pragma once

#include <memory>
#include <vector>

#include "db/kernel/base/array.h"
#include "db/kernel/base/date_settings.h"
#include "db/kernel/storage/bit_set_file.h"
#include "db/kernel/storage/cipher.h"
#include "db/kernel/storage/data_file.h"
#include "db/kernel/storage/item_table.h"
#include "db/kernel/storage/undo_log.h"

// The file extensions, point included. Scripts may replace them; read at every Create and Open.
struct FBL_FileExtensions {
  FBL_String description = ".ydb";
  FBL_String data = ".dat";
  FBL_String index = ".ind";
  FBL_String blob = ".blb";
};
FBL_FileExtensions& GetFileExtensions();

// Which file plays which role is told by the storage mode (database.cpp has the table). The object
// layer derives from this and supplies the schema. Create or Open makes it open, Close returns it
// to the state of a new object; a failing Open leaves it closed.
//
// Whatever interrupts the process or the machine, the next Open finds what the last Flush saved.
// When something has failed that can't be undone, the database refuses further changes and flushes
// with that error, and what was changed since the last flush ends with Close.
class FBL_DataBase {
 public:
  FBL_DataBase();
  FBL_DataBase(const FBL_DataBase&) = delete;
  FBL_DataBase& operator=(const FBL_DataBase&) = delete;
  virtual ~FBL_DataBase();  // subclasses call Close in their own destructor

  FBL_String GetName() const;  // the description file's path; empty when closed
  u16 GetSchemaVersion() const;
  void SetSchemaVersion(u16 version);

  void Create(const char* path, u32 segmentSize, u8 storageMode, u8 byteOrder);
  void Open(const char* path, const char* password);
  void Close();
  virtual void ReleaseObjects();  // what lives in the files and must go before they close

  void LoadCurrent();
  void SaveStructure();

  FBL_DataFile* GetDescriptionFile() const { return mDescriptionFile; }
  FBL_DataFile* GetDataFile() const { return mDataFile; }
  FBL_DataFile* GetIndexFile() const { return mIndexFile; }
  FBL_DataFile* GetBLOBFile();  // made on first use
  // The index file, or a temporary file in its place when it is read-only and will be written.
  FBL_DataFile* GetTempSpaceFile(bool forWriting);

  virtual void WriteStructure(FBL_FileStream&) {}
  virtual void ReadStructure(FBL_FileStream&) {}
  void Compact();
  void CompactAll() { Compact(); }

  bool IsEncrypted();
  bool IsStructureEncrypted();
  virtual void SetEncryption(const FBL_KeyHandle& key);
  virtual void ChangeEncryption(const FBL_KeyHandle& /*oldKey*/, const FBL_KeyHandle& /*newKey*/) {}
  void SetStructureEncryption(const FBL_KeyHandle& key);
  void ChangeStructureEncryption(const FBL_KeyHandle& oldKey, const FBL_KeyHandle& newKey);

  bool IsOpen() const;
  // As a whole, when one of its files is.
  bool IsReadOnly() const { return mReadOnly; }
  void UpdateReadOnly();
  void Flush();

  // Ends the time in which an opening that fails leaves the undo log as it was found. Before
  // anything is written, and when the opening is through.
  void TakeOverUndoLog();

  // Saves in the undo log what the next flush will overwrite.
  void PrepareWrites();

  // Called when something couldn't be written: no more is changed until everything could be.
  void RequireFlush() { mMustFlush = true; }
  bool MustFlush() const { return mMustFlush; }

  // Runs steps that can't be undone: when they fail, the database refuses further changes.
  template <class Steps>
  void RunForGood(Steps steps);

  // The record file of a table, shared by all who ask for the same id.
  FBL_DataBaseFile* GetRecordFile(FBL_FileId id);
  void ReleaseRecordFile(FBL_DataBaseFile* file);

  bool CheckPassword(const char* password);
  bool ChangePassword(const char* oldPassword, const char* newPassword);

  u32 GetStorageMode() const;
  u32 GetSegmentSize() const;
  void StampCurrentVersion();
  void LoadStructure();

  const FBL_DateSettings& GetDateSettings() const { return mDateSettings; }
  void SetDateFormat(u8 format);
  void SetDateSeparator(char separator);
  void SetTimeSeparator(char separator);

  const FBL_CipherHandle& GetEncryptor() const { return mDataEncryptor; }
  const FBL_CipherHandle& GetDecryptor() const { return mDataDecryptor; }
  const FBL_CipherHandle& GetStructureEncryptor() const { return mStructureEncryptor; }
  const FBL_CipherHandle& GetStructureDecryptor() const { return mStructureDecryptor; }

  FBL_ItemTable* GetItemTable() const { return mItemTable; }
  RecID GetItemRow() const { return mItemRow; }

  // Grows whenever a name can have got another meaning: a table or a field has come, gone or
  // changed. Temporary objects don't count: no statement names them.
  u32 GetStructureVersion() const { return mStructureVersion; }
  void OnStructureChanged() { ++mStructureVersion; }

  bool ChecksIndexes() const { return mCheckIndexes; }
  bool IsUpgradingStorage() const { return mUpgradingStorage; }

 protected:
  // What the object layer supplies.
  virtual void LoadItems() = 0;
  virtual void SaveItems() = 0;
  virtual void OpenSystemTables(bool create) = 0;

  // Called when a structure key was given and the structure is kept in the system tables. Throws
  // 328 when it can't be read with that key. Only the description file is open yet, and nothing
  // may be written.
  virtual void CheckStructureKey() {}

  virtual bool ConvertFromVersion1(bool /*readOnly*/) { return true; }
  virtual bool ConvertFromVersion18(bool /*readOnly*/) { return true; }
  virtual bool ConvertFromVersion289(bool /*readOnly*/) { return true; }
  virtual bool ConvertFromVersion292(bool /*readOnly*/) { return true; }
  virtual bool ConvertFromVersion384(bool /*readOnly*/) { return true; }
  virtual bool ConvertFromVersion390(bool /*readOnly*/) { return true; }
  virtual bool ConvertFromVersion393(bool /*readOnly*/) { return true; }

  FBL_ItemTable* mItemTable = nullptr;  // set by the object layer
  RecID mItemRow = 0;                   // of the database's own item
  FBL_DateSettings mDateSettings;
  FBL_CipherHandle mDataEncryptor;
  FBL_CipherHandle mDataDecryptor;
  FBL_CipherHandle mStructureEncryptor;
  FBL_CipherHandle mStructureDecryptor;
  bool mReadOnly = false;
  bool mCheckIndexes = true;       // tables open or build their indexes when they open
  bool mUpgradingStorage = false;  // VarChar fields convert their old pages when they open

 private:
  friend class FBL_WholeChange;
  friend class FBL_Operation;
  using Files = std::vector<FBL_DataFile*>;

  void MakeOtherFiles(const FBL_UndoLog::Paths& paths, u32 storageMode);
  void CreateFiles(const char* path, u32 segmentSize, u8 storageMode, u8 byteOrder);
  void OpenFiles(const char* path, const char* password);
  Files GetFiles() const;  // each once, the description file first
  bool IsOnlyIndex(const FBL_DataFile* file) const {
    return file == mIndexFile && file != mDataFile;
  }
  FBL_DataFile* NewFile(const std::string& path, FBL_UndoLog::Role role);
  void CloseFiles(bool isSaved);
  void StampVersion(u16 schemaVersion);
  void StoreSetting(i32 item, char value);

  FBL_Array<FBL_DataBaseFile*> mRecordFiles{10};
  FBL_DataFile* mDescriptionFile = nullptr;  // several roles may be played by one file
  FBL_DataFile* mDataFile = nullptr;
  FBL_DataFile* mIndexFile = nullptr;
  FBL_DataFile* mBLOBFile = nullptr;
  std::unique_ptr<FBL_DataFile> mTempSpaceFile;
  bool mBLOBFileReady = false;

  std::unique_ptr<FBL_UndoLog> mUndoLog;
  bool mIsComplete = false;  // Create or Open came to its end
  u32 mWholeChanges = 0;     // running now, one inside the other
  u32 mOperations = 0;
  u32 mStructureVersion = 0;
  u32 mLastFlush = 0;       // a millisecond tick
  bool mMustFlush = false;  // before the next operation
};

template <class Steps>
void FBL_DataBase::RunForGood(Steps steps) {
  try {
    steps();
  } catch (const xFBL_Exception& failure) {
    if (mUndoLog) mUndoLog->Refuse(failure.GetCode());
    throw;
  }
}

// A change of the structure. It begins and ends with a flush, so that the files have all of it or
// nothing, whatever interrupts it. Flushes within it do nothing, and changes within it are part of
// it. One that isn't finished leaves what it has done, or undone, to the next flush. So does one
// within a change of records, such as an index that must be built anew: half a record mustn't be
// saved.
class FBL_WholeChange {
 public:
  explicit FBL_WholeChange(FBL_DataBase* database);  // none for what belongs to no database
  FBL_WholeChange(const FBL_WholeChange&) = delete;
  FBL_WholeChange& operator=(const FBL_WholeChange&) = delete;
  ~FBL_WholeChange();

  void Finish();

 private:
  FBL_DataBase* mDataBase;
};

// A change of records. After the outermost one, the database flushes by itself when the last flush
// is long ago.
class FBL_Operation {
 public:
  explicit FBL_Operation(FBL_DataBase* database);  // none for temporary records
  FBL_Operation(const FBL_Operation&) = delete;
  FBL_Operation& operator=(const FBL_Operation&) = delete;
  ~FBL_Operation();

 private:
  FBL_DataBase* const mDataBase;
};

// The format version whose rules the readers of stored structure follow: the current one, or an
// older one while a database of that version is converted.
extern u16 LoadingFormatVersion;
