// Which file plays which role, by the storage mode that the description file's header keeps:
//
//   mode  description  data         index        BLOB
//   1     .ydb         description  description  description
//   2     .ydb         .dat         data         data
//   3     .ydb         .dat         .ind         data
//   4     .ydb         .dat         .ind         .blb
//   5     .ydb         description  .ind         description
//   6     .ydb         description  .ind         .blb
//   7     .ydb         description  description  .blb
//   8     .ydb         .dat         data         .blb
//
// A .blb file is made when it is first needed.
#include "db/kernel/storage/database.h"

#include <algorithm>
#include <exception>
#include <string>
#include <utility>

#include "db/kernel/base/error.h"
#include "db/kernel/storage/cache.h"
#include "platform/system_info.h"

u16 LoadingFormatVersion = kFormatVersion;

FBL_FileExtensions& GetFileExtensions() {
  static FBL_FileExtensions extensions;
  return extensions;
}

namespace {

constexpr u32 kLateSegmentSize = 32768;  // of files made after the database itself
constexpr u8 kDefaultByteOrder = 0;
constexpr u32 kLongestUnflushed = 60'000;  // milliseconds

// From this format on the structure is kept in the system tables, before in a stream.
constexpr u16 kFirstWithItems = 391;
constexpr FBL_FileId kStructureStream{1, 2, 0};

enum Setting : i32 { kDateFormat = -100, kDateSeparator = -101, kTimeSeparator = -102 };

using Log = FBL_UndoLog;

// Whether the role is played by a file of its own.
bool HasFile(u32 mode, Log::Role role) {
  switch (role) {
    case Log::kData:
      return (mode >= 2 && mode <= 4) || mode == 8;
    case Log::kIndex:
      return mode >= 3 && mode <= 6;
    case Log::kBlob:
      return mode == 4 || (mode >= 6 && mode <= 8);
    case Log::kDescription:
      break;
  }
  return true;
}

Log::Paths GetPaths(const char* path) {
  const FBL_FileExtensions& extensions = GetFileExtensions();
  std::string base = path;
  if (base.ends_with(extensions.description.View())) {
    base.resize(base.size() - extensions.description.Length());
  }
  Log::Paths paths;
  paths[Log::kDescription] = base + extensions.description.CString();
  paths[Log::kData] = base + extensions.data.CString();
  paths[Log::kIndex] = base + extensions.index.CString();
  paths[Log::kBlob] = base + extensions.blob.CString();
  return paths;
}

// Files with the names of the other roles are none of the database's.
Log::Paths KeepPathsOfMode(Log::Paths paths, u32 mode) {
  for (const Log::Role role : {Log::kData, Log::kIndex, Log::kBlob}) {
    if (!HasFile(mode, role)) paths[role].clear();
  }
  return paths;
}

// Asked before any file is opened: those that could be written must not be either, since all of
// them change together.
bool HasReadOnlyFile(const Log::Paths& containers) {
  return std::any_of(containers.begin(), containers.end(), [](const std::string& path) {
    return platform::FileExists(path) && platform::IsReadOnlyFile(path);
  });
}

// Runs steps that must all be taken, and passes the first failure on at the end.
class AllSteps {
 public:
  template <class Step>
  void Take(Step step) noexcept {
    try {
      step();
    } catch (...) {
      if (!mFirstFailure) mFirstFailure = std::current_exception();
    }
  }
  void Finish() const {
    if (mFirstFailure) std::rethrow_exception(mFirstFailure);
  }

 private:
  std::exception_ptr mFirstFailure;
};

}  // namespace

FBL_DataBase::FBL_DataBase() : mDateSettings(DefaultDateSettings()) {}

FBL_DataBase::~FBL_DataBase() {
  AllSteps().Take([this] { FBL_DataBase::Close(); });
  ForgetDateSettings(mDateSettings);
}

FBL_String FBL_DataBase::GetName() const {
  return mDescriptionFile ? mDescriptionFile->GetPath() : FBL_String();
}

bool FBL_DataBase::IsOpen() const {
  return mDescriptionFile && mDescriptionFile->IsOpen();
}

u32 FBL_DataBase::GetStorageMode() const {
  return mDescriptionFile ? mDescriptionFile->GetHeader().storageMode : 0;
}

u32 FBL_DataBase::GetSegmentSize() const {
  const FBL_DataFile* const file = mDataFile ? mDataFile : mDescriptionFile;
  return file ? file->GetHeader().segmentSize : 0;
}

// ---- Creating, opening and closing

void FBL_DataBase::Create(const char* path, u32 segmentSize, u8 storageMode, u8 byteOrder) {
  RequireCache(GetMainCache());
  Close();
  try {
    FBL_WholeChange change(this);
    CreateFiles(path, segmentSize, storageMode, byteOrder);
    OpenSystemTables(true);
    SaveStructure();
    change.Finish();
  } catch (...) {
    AllSteps().Take([this] { Close(); });
    throw;
  }
  mIsComplete = true;
}

void FBL_DataBase::Open(const char* path, const char* password) {
  RequireCache(GetMainCache());
  Close();
  try {
    FBL_WholeChange change(this);
    OpenFiles(path, password);
    UpdateReadOnly();
    OpenSystemTables(false);
    LoadStructure();
    mIndexFile->DeleteDoubtfulFiles();  // nobody has asked for these
    TakeOverUndoLog();
    change.Finish();
  } catch (...) {
    AllSteps().Take([this] { Close(); });
    throw;
  }
  mIsComplete = true;
}

FBL_DataFile* FBL_DataBase::NewFile(const std::string& path, FBL_UndoLog::Role role) {
  auto* const file = new FBL_DataFile(path.c_str(), this);
  file->SetUndoLog(*mUndoLog, role);
  return file;
}

void FBL_DataBase::CreateFiles(const char* path, u32 segmentSize, u8 storageMode, u8 byteOrder) {
  if (storageMode == 0 || storageMode > 8) storageMode = 4;
  const Log::Paths paths = GetPaths(path);
  const u32 descriptionSize = HasFile(storageMode, Log::kData) ? 4096 : segmentSize;
  mUndoLog = std::make_unique<FBL_UndoLog>(paths);
  mDescriptionFile = NewFile(paths[Log::kDescription], Log::kDescription);
  mDescriptionFile->CreateNew(descriptionSize, storageMode, byteOrder);
  mUndoLog->Discard();
  mUndoLog->SetDescription(*mDescriptionFile);
  mDescriptionFile->Open();

  MakeOtherFiles(paths, storageMode);
  if (HasFile(storageMode, Log::kData)) {
    mDataFile->CreateNew(segmentSize, storageMode, byteOrder);
    mDataFile->Open();
  }
  if (HasFile(storageMode, Log::kIndex)) {
    mIndexFile->CreateNew(segmentSize, storageMode,
                          storageMode == 6 ? kDefaultByteOrder : byteOrder);
    mIndexFile->Open();
  }
  if (HasFile(storageMode, Log::kBlob) && mBLOBFile->FBL_FileWin::Exists()) mBLOBFile->Delete();
}

// Nothing is changed before the structure key and the password are known to be right.
void FBL_DataBase::OpenFiles(const char* path, const char* password) {
  const Log::Paths paths = GetPaths(path);
  const char* const description = paths[Log::kDescription].c_str();
  FBL_FileWin file(description);
  file.Open();  // tells what is wrong with the path
  file.Close();
  const std::optional<u32> found = FBL_DataFile::PeekStorageMode(description);
  // Only an undo log can mend a header that was written in part. Other files get no log.
  if (!found || (!Log::Exists(paths) && !FBL_DataFile::PeekHeader(description))) {
    throw xFBL_DataFileError();
  }
  // The undo log must wait for the data: it can be played back only once.
  if (HasFile(*found, Log::kData) && !platform::FileExists(paths[Log::kData])) {
    throw xFBL_Exception(kErrorFileNotFound);
  }
  const Log::Paths containers = KeepPathsOfMode(paths, *found);
  mUndoLog = std::make_unique<FBL_UndoLog>(containers);
  const bool isSound = mUndoLog->PlayBack();
  if (HasReadOnlyFile(containers)) mUndoLog->SetForReading();
  mDescriptionFile = NewFile(description, Log::kDescription);
  mUndoLog->SetDescription(*mDescriptionFile);
  mDescriptionFile->Open();
  const FBL_DataFileHeader& header = mDescriptionFile->GetHeader();
  const u32 mode = header.storageMode;
  if (mode == 0 || mode > 8) throw xFBL_DataFileError();
  if (header.structureEncrypted != 0 && !mStructureEncryptor) {
    throw xFBL_WrongStructureEncryptionKey();
  }

  MakeOtherFiles(paths, mode);
  if (mStructureEncryptor && header.FormatVersion() >= kFirstWithItems) CheckStructureKey();

  if (HasFile(mode, Log::kData)) {
    if (!mDataFile->Exists()) throw xFBL_Exception(kErrorFileNotFound);
    mDataFile->Open();
  }
  if (!CheckPassword(password)) throw xFBL_Exception(kErrorWrongPassword);

  if (HasFile(mode, Log::kIndex)) {
    // Indexes can be built anew.
    if (!mIndexFile->Exists()) {
      mIndexFile->CreateNew(kLateSegmentSize, static_cast<u8>(mode), header.byteOrder);
    }
    mIndexFile->Open();
  }
  // An index that was only partly written can account for as many records as there are, and still
  // lead to wrong ones. Those of fields are made anew when they are first used; others are the only
  // place where their keys are.
  if (!isSound) {
    mIndexFile->DoubtFilesOfKind(kKindIndex);
    mIndexFile->DeleteFilesOfKind(kKindSortMap);
  }
}

void FBL_DataBase::TakeOverUndoLog() {
  if (!mUndoLog->IsAsFound()) return;
  RunForGood([this] {
    mUndoLog->TakeOver();
    for (FBL_DataFile* const file : GetFiles()) {
      if (file->IsOpen()) file->MarkOpen();
    }
  });
}

void FBL_DataBase::MakeOtherFiles(const Log::Paths& paths, u32 storageMode) {
  const auto make = [&](Log::Role role, FBL_DataFile* other) {
    return HasFile(storageMode, role) ? NewFile(paths[role], role) : other;
  };
  mDataFile = make(Log::kData, mDescriptionFile);
  mIndexFile = make(Log::kIndex, mDataFile);
  mBLOBFile = make(Log::kBlob, mDataFile);
  mBLOBFileReady = mBLOBFile == mDataFile;
}

void FBL_DataBase::Close() {
  if (!mDescriptionFile && !mUndoLog) return;
  AllSteps steps;
  // Objects that go can't report what they fail to write.
  bool isSaved = false;
  if (mIsComplete) {
    steps.Take([&] {
      Flush();
      isSaved = true;
    });
  }
  if (!isSaved && mUndoLog) mUndoLog->Refuse(platform::kAccessDenied);
  steps.Take([this] { ReleaseObjects(); });
  steps.Take([&] { CloseFiles(isSaved); });
  if (mTempSpaceFile) {
    steps.Take([this] {
      mTempSpaceFile->Close();
      mTempSpaceFile->Delete();
    });
    mTempSpaceFile = nullptr;
  }

  mDescriptionFile = mDataFile = mIndexFile = mBLOBFile = nullptr;
  mBLOBFileReady = false;
  mItemTable = nullptr;
  mItemRow = 0;
  mDateSettings = DefaultDateSettings();
  mDataEncryptor = mDataDecryptor = nullptr;
  mStructureEncryptor = mStructureDecryptor = nullptr;
  mReadOnly = false;
  mCheckIndexes = true;
  mUpgradingStorage = false;
  mIsComplete = false;
  mMustFlush = false;
  steps.Finish();
}

// The description file last, since its mark tells whether the undo log is of any use. What isn't
// saved is left to the next opening, which takes the containers back to the last flush.
void FBL_DataBase::CloseFiles(bool isSaved) {
  AllSteps steps;
  Files files = GetFiles();
  std::reverse(files.begin(), files.end());
  if (isSaved) {
    isSaved = false;
    steps.Take([&] {
      Flush();  // the objects have deleted their temporary files
      isSaved = true;
    });
  }
  const bool isAsFlushed = mUndoLog && mUndoLog->IsAsFlushed();
  for (FBL_DataFile* const file : files) {
    steps.Take([&] {
      if (!file->IsOpen()) return;
      if (isSaved) {
        file->Close();
      } else {
        file->Abandon(isAsFlushed);
      }
    });
    delete file;
  }
  if (mUndoLog && isAsFlushed) mUndoLog->Remove();
  mUndoLog = nullptr;
  steps.Finish();
}

void FBL_DataBase::ReleaseObjects() {
  mRecordFiles.DeleteItems();
}

FBL_DataBase::Files FBL_DataBase::GetFiles() const {
  Files files;
  for (FBL_DataFile* const file : {mDescriptionFile, mDataFile, mBLOBFile, mIndexFile}) {
    if (file && std::find(files.begin(), files.end(), file) == files.end()) files.push_back(file);
  }
  return files;
}

// When one of the files can't be written, none is opened for that.
void FBL_DataBase::UpdateReadOnly() {
  mReadOnly = mDescriptionFile->IsReadOnly();
}

void FBL_DataBase::Flush() {
  if (GetMainCache() == nullptr || mReadOnly || !mDescriptionFile || mWholeChanges != 0) return;
  mUndoLog->RequireAccepting();
  mMustFlush = false;  // until a write fails again
  Files files = GetFiles();
  std::erase_if(files, [](const FBL_DataFile* file) { return !file->IsOpen(); });
  for (FBL_DataFile* const file : files) file->WriteBackEmbeddedFiles();
  for (FBL_DataFile* const file : files) file->WriteTables();

  if (!mUndoLog->IsAsFlushed()) {
    // Into a file that can't be lost, as indexes can, and that must go to the disk anyway.
    FBL_DataFile& file = mDataFile->HasChanged() ? *mDataFile : *mDescriptionFile;
    file.StoreLogNumber(mUndoLog->GetNextNumber());
  }

  // The system forgets what it couldn't bring to the disk: asked again, it would report success.
  RunForGood([&files] {
    for (FBL_DataFile* const file : files) {
      if (file->HasChanged()) file->Sync();
    }
  });
  mUndoLog->Empty();
  for (FBL_DataFile* const file : files) file->OnFlushed();
  mLastFlush = platform::GetMillisecondTick();
}

void FBL_DataBase::PrepareWrites() {
  for (FBL_DataFile* const file : GetFiles()) {
    if (file->IsOpen()) file->PrepareWrites();
  }
}

FBL_WholeChange::FBL_WholeChange(FBL_DataBase* database) : mDataBase(database) {
  if (!mDataBase) return;
  if (mDataBase->mWholeChanges == 0 && mDataBase->mOperations == 0) mDataBase->Flush();
  ++mDataBase->mWholeChanges;
}

FBL_WholeChange::~FBL_WholeChange() {
  if (mDataBase) --mDataBase->mWholeChanges;
}

void FBL_WholeChange::Finish() {
  if (!mDataBase) return;
  FBL_DataBase& database = *std::exchange(mDataBase, nullptr);
  --database.mWholeChanges;
  if (database.mOperations == 0) database.Flush();
}

FBL_Operation::FBL_Operation(FBL_DataBase* database) : mDataBase(database) {
  if (!mDataBase) return;
  if (mDataBase->mOperations == 0 && mDataBase->mWholeChanges == 0) {
    if (mDataBase->mUndoLog) mDataBase->mUndoLog->RequireAccepting();
    if (mDataBase->mMustFlush) {
      mDataBase->Flush();
      // Texts of a record that is to be added are saved now, so the record follows at the end.
      mDataBase->mLastFlush -= kLongestUnflushed + 1;
    }
  }
  ++mDataBase->mOperations;
}

// Not before an operation: texts of a record that is to be added are in the files by then, and
// would belong to no record if the process ended before it is there.
FBL_Operation::~FBL_Operation() {
  if (!mDataBase || --mDataBase->mOperations != 0) return;
  if (platform::GetMillisecondTick() - mDataBase->mLastFlush <= kLongestUnflushed) return;
  try {
    mDataBase->Flush();
  } catch (...) {
    mDataBase->mMustFlush = true;  // the next operation tells what is wrong
  }
}

void FBL_DataBase::Compact() {
  FBL_WholeChange change(this);
  for (FBL_DataFile* const file : GetFiles()) file->Compact();
  change.Finish();
}

// ---- The roles

FBL_DataFile* FBL_DataBase::GetBLOBFile() {
  if (mBLOBFileReady || !mBLOBFile) return mBLOBFile;
  if (!mBLOBFile->Exists()) {
    // An opening asks for it when fields have their values there, maybe on a disk that is away.
    if (!mIsComplete && platform::IsLink(mBLOBFile->GetPath().CString())) {
      throw xFBL_Exception(platform::kFileNotFound);
    }
    mBLOBFile->CreateNew(kLateSegmentSize, static_cast<u8>(GetStorageMode()), kDefaultByteOrder);
  }
  mBLOBFile->Open();
  mBLOBFileReady = true;
  return mBLOBFile;
}

FBL_DataFile* FBL_DataBase::GetTempSpaceFile(bool forWriting) {
  if (!forWriting || !mIndexFile || !mIndexFile->IsReadOnly()) return mIndexFile;
  if (!mTempSpaceFile) {
    std::string path;
    try {
      path = platform::MakeTemporaryFile("yol");
    } catch (const platform::Error& error) {
      throw xFBL_Exception(static_cast<i32>(error.code));
    }
    auto file = std::make_unique<FBL_DataFile>(path.c_str(), this);
    file->CreateNew(kLateSegmentSize, static_cast<u8>(GetStorageMode()), kDefaultByteOrder);
    file->Open();
    mTempSpaceFile = std::move(file);
  }
  return mTempSpaceFile.get();
}

FBL_DataBaseFile* FBL_DataBase::GetRecordFile(FBL_FileId id) {
  for (FBL_DataBaseFile* const file : mRecordFiles) {
    if (file->GetId() != id) continue;
    ++file->useCount;
    return file;
  }
  FBL_DataFile* container = nullptr;
  if (id.kind == kKindTable) container = mDataFile;
  if (id.kind == kKindSystemTable) container = mDescriptionFile;
  if (id.kind == kKindTemporaryTable) container = GetTempSpaceFile(true);
  if (!container) throw xFBL_Exception(kErrorAssertionNull);
  auto file = std::make_unique<FBL_DataBaseFile>(*this, *container, id);
  mRecordFiles.Append(file.get());
  return file.release();
}

void FBL_DataBase::ReleaseRecordFile(FBL_DataBaseFile* file) {
  if (--file->useCount != 0) return;
  mRecordFiles.Remove(mRecordFiles.IndexOf(file));
  delete file;
}

// ---- The structure and its versions

u16 FBL_DataBase::GetSchemaVersion() const {
  return IsOpen() ? mDescriptionFile->GetHeader().SchemaVersion() : 0;
}

void FBL_DataBase::SetSchemaVersion(u16 version) {
  if (!IsOpen()) return;
  if (mReadOnly) throw xFBL_Exception(platform::kAccessDenied);
  StampVersion(version);
}

void FBL_DataBase::StampCurrentVersion() {
  StampVersion(GetSchemaVersion());
}

void FBL_DataBase::StampVersion(u16 schemaVersion) {
  if (mBLOBFile && mBLOBFile->Exists()) GetBLOBFile();
  for (FBL_DataFile* const file : GetFiles()) {
    if (!file->IsOpen() || file->IsReadOnly()) continue;
    FBL_DataFileHeader header = file->GetHeader();
    header.version = static_cast<u32>(schemaVersion) << 16 | kFormatVersion;
    file->SetHeader(header);
  }
  Flush();
}

void FBL_DataBase::LoadStructure() {
  const u16 version = mDescriptionFile->GetHeader().FormatVersion();
  bool isLoaded = false;
  switch (version) {
    case kFormatVersion:
      LoadingFormatVersion = kFormatVersion;
      LoadCurrent();
      isLoaded = true;
      break;
    // Old versions go through all the steps from theirs on; the last one's answer counts.
    case 1:
      ConvertFromVersion1(mReadOnly);
      [[fallthrough]];
    case 18:
      ConvertFromVersion18(mReadOnly);
      [[fallthrough]];
    case 289:
      isLoaded = ConvertFromVersion289(mReadOnly);
      break;
    case 292:
      isLoaded = ConvertFromVersion292(mReadOnly);
      break;
    case 384:
      isLoaded = ConvertFromVersion384(mReadOnly);
      break;
    case 390:
      isLoaded = ConvertFromVersion390(mReadOnly);
      break;
    case 393:
      isLoaded = ConvertFromVersion393(mReadOnly);
      break;
    default:
      break;
  }
  if (!isLoaded) throw xFBL_CantReadDomain();
}

void FBL_DataBase::LoadCurrent() {
  if (LoadingFormatVersion >= kFirstWithItems) return LoadItems();
  FBL_FileStream stream(*mDescriptionFile, kStructureStream);
  const FBL_OpenedFile opened(stream);
  if (!stream.IsOpen()) throw xFBL_CantReadDomain();
  ReadStructure(stream);
}

void FBL_DataBase::SaveStructure() {
  if (!mReadOnly) SaveItems();
}

// ---- Settings

void FBL_DataBase::SetDateFormat(u8 format) {
  mDateSettings.order = static_cast<FBL_DateSettings::Order>(format);
  if (mItemTable && !mReadOnly) mItemTable->SetIntValue(mItemRow, kDateFormat, format);
}

void FBL_DataBase::SetDateSeparator(char separator) {
  mDateSettings.dateSeparator = separator;
  StoreSetting(kDateSeparator, separator);
}

void FBL_DataBase::SetTimeSeparator(char separator) {
  mDateSettings.timeSeparator = separator;
  StoreSetting(kTimeSeparator, separator);
}

void FBL_DataBase::StoreSetting(i32 item, char value) {
  const char text[] = {value, 0};
  if (mItemTable && !mReadOnly) mItemTable->SetValue(mItemRow, item, text);
}
