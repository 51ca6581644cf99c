// A field's files. {T, k} is the id of the table's record file, p the field's position in the
// table:
//
//   values        {T, k, p}    GetValueSize bytes for each record from 1 on, or as the kind likes
//   second file                the kind's own
//   NULL marks    {T, 10, p}   one bit for each record; {T, 0xFFF6, p} for temporary tables
//   index         {T, 5, p}
//   sort map      {n, 6, p}    n: the owner's number
//
// While the values are converted from those of another kind, the new files are {T, 0xFFFF, p} and
// {T, 0xFFFC, p}.
#include <exception>

#include "base/error.h"
#include "field/base_field.h"
#include "field/field_apart.h"

namespace {

// Does something with each file that there is; a failure doesn't keep it from the others.
template <class F>
void ForEachFile(FBL_FieldProperties& properties, F&& visit) {
  std::exception_ptr failure;
  for (FBL_EmbededFile* const file : {properties.valueFile.get(), properties.secondFile.get(),
                                      static_cast<FBL_EmbededFile*>(properties.nullsFile.get())}) {
    if (!file) continue;
    try {
      visit(*file);
    } catch (...) {
      if (!failure) failure = std::current_exception();
    }
  }
  if (failure) std::rethrow_exception(failure);
}

}  // namespace

// ---- Files

FBL_DataFile& FBL_BaseField::ChooseContainerFile(bool forBlob) {
  FBL_DataBase& database = mTable->GetDataBase();
  const u16 kind = GetRecordFile().GetId().kind;
  FBL_DataFile* container = database.GetDataFile();
  if (kind == kKindSystemTable) {
    container = database.GetDescriptionFile();
  } else if (kind == kKindTemporaryTable || HasTemporaryOwner()) {
    container = database.GetTempSpaceFile(true);
  } else if (forBlob) {
    container = database.GetBLOBFile();
  }
  if (!container) throw xFBL_DatabaseIsNotOpened();
  return *container;
}

void FBL_BaseField::CreateStorageObjects(u16 position) {
  if (mTable) {
    FBL_FileId id = GetRecordFile().GetId();
    id.position = position;
    if ((mProperties->flags & kValueFile) && !mProperties->valueFile) {
      mProperties->valueFile = std::make_unique<FBL_EmbededFile>(ChooseContainerFile(false), id);
    }
    CreateNullsFile();
  }
  InheritEncryption();
}

void FBL_BaseField::CreateNullsFile() {
  if (!mTable || !(mProperties->flags & kNullable) || mProperties->nullsFile) return;
  FBL_FileId id = GetRecordFile().GetId();
  id.kind = id.kind == kKindTemporaryTable ? kKindTemporaryNulls : kKindNulls;
  id.position = GetFilePosition();
  mProperties->nullsFile = std::make_unique<FBL_BitSetFile>(ChooseContainerFile(false), id, 0);
}

void FBL_BaseField::CreateFiles() {
  ForEachFile(*mProperties, [](FBL_EmbededFile& file) { file.Create(); });
}

void FBL_BaseField::DeleteFiles() {
  ForEachFile(*mProperties, [](FBL_EmbededFile& file) { file.Delete(); });
}

void FBL_BaseField::OpenFiles() {
  ForEachFile(*mProperties, [](FBL_EmbededFile& file) { file.Open(); });
  AttachIndex();
}

void FBL_BaseField::CloseFiles() {
  ForEachFile(*mProperties, [](FBL_EmbededFile& file) { file.Close(); });
}

void FBL_BaseField::Flush() {
  ForEachFile(*mProperties, [](FBL_EmbededFile& file) { file.Flush(); });
}

void FBL_BaseField::SetRecordCount(u32 maxRecID) {
  if (FBL_EmbededFile* const file = mProperties->valueFile.get()) {
    FBL_OpenedFile opened(*file);
    file->SetLength(u64{maxRecID} * GetValueSize());
    opened.Close();
  }
  if (mProperties->nullsFile) mProperties->nullsFile->SetBitCount(maxRecID);
}

// Files of these names that are there already belong to nobody: an interrupted run left them.
void FBL_BaseField::Create() {
  DeleteFiles();
  CreateFiles();
  SetRecordCount(GetRecordFile().maxRecID);
  OpenFiles();
  DropIndexFile(true);
  if (FBL_SecondaryIndex* const index = GetIndex()) {
    FBL_OpenedFile opened(*index);  // builds it
    opened.Close();
  }
  StoreItems();
}

void FBL_BaseField::SetFileIds(u16 position) {
  FBL_FieldProperties& properties = *mProperties;
  const auto move = [position](FBL_EmbededFile& file) {
    FBL_FileId id = file.GetId();
    id.position = position;
    file.ChangeId(id);
  };
  // The map for sorting is made again when needed. One that lay under the old position would be
  // taken for that of the next field there.
  if (properties.sortMap) DropSortHelper();
  if (properties.mayHaveSortFile && mTable) {
    const FBL_EmbededFile* const file =
        properties.index ? properties.index.get() : properties.valueFile.get();
    if (file) MakeSortMap(0, file->GetId().position)->Drop();
    properties.mayHaveSortFile = false;
  }

  ForEachFile(properties, move);
  if (properties.index) {
    FBL_FileId id = properties.index->GetId();
    id.position = position;
    FBL_SecondaryIndex::ClaimId(properties.index->GetContainer(), id);
    move(*properties.index);
  } else {
    AttachIndex();
  }
}

// ---- Values of another kind

void FBL_BaseField::ConvertFrom(FBL_BaseField& source, bool dropSourceIndex) {
  const FBL_FieldProperties& old = *source.mProperties;
  // As far as this kind has them. Before there is a table only the flags themselves change, and
  // before there are values: a compressed value is written in another way.
  SetFlag(old.flags & ~(kValueFile | kIsMethod), false);
  if (!(old.flags & kValueFile) || !old.valueFile) return;
  try {
    MakeConvertedFiles(source);
    CopyValues(source);
    CheckConvertedValuesUnique(source);
    SwitchFiles(source);
  } catch (...) {
    ForgetFiles();
    throw;
  }
  mFilePosition = 0;
  if (dropSourceIndex) {
    source.DropIndexFile(true);
    source.DropSortHelper();
    source.mProperties->index = nullptr;
  }
}

// Under a position that no field has, so that they aren't taken for the source's; then under the
// names of files being converted.
void FBL_BaseField::MakeConvertedFiles(FBL_BaseField& source) {
  FBL_FieldProperties& properties = *mProperties;
  mTable = source.mTable;
  mOwner = source.mOwner;
  const u16 position = source.GetFilePosition();
  mFilePosition = position | 0x8000;
  CreateStorageObjects(mFilePosition);
  properties.nullsFile = nullptr;  // the source's marks stay as they are
  if (!properties.valueFile) throw xFBL_Exception(kErrorCannotCreateField);

  const auto rename = [position](FBL_EmbededFile& file, u16 kind) {
    const FBL_FileId id{file.GetId().word, kind, position};
    file.ChangeId(id);
  };
  mSecondFileKind = properties.secondFile ? properties.secondFile->GetId().kind : 0;
  rename(*properties.valueFile, kKindConvertedValues);
  if (properties.secondFile) rename(*properties.secondFile, kKindConvertedBlob);

  SetCipher(source.GetEncryptor(), FBL_EmbededFile::kEncryptor);
  SetCipher(source.GetDecryptor(), FBL_EmbededFile::kDecryptor);
  CreateFiles();
  ForEachFile(properties, [](FBL_EmbededFile& file) { file.Open(); });
}

void FBL_BaseField::CopyValues(FBL_BaseField& source) {
  const RecID highest = GetRecordFile().maxRecID;
  if (GetTypeCode() != kTypeObjectPtr) {  // numbers lead nowhere: those fields begin without links
    FBL_FieldApart reader(source);
    FBL_EmbededFile& values = *source.mProperties->valueFile;
    const FBL_PrefetchScope prefetch(values, 0, values.GetLength());

    const auto records = mTable->GetAllRecords();
    for (RecID record = 1; record <= highest; ++record) {
      if (records->Include(record)) {
        reader.GoTo(record);
        AssignFromField(*reader);
      } else {
        SetBlank();
      }
      StoreRecord(record);
    }
  }
  SetRecordCount(highest);
}

// Different values can have become the same, and then no index could be built.
void FBL_BaseField::CheckConvertedValuesUnique(FBL_BaseField& source) {
  if (!(mProperties->flags & kUnique)) return;
  struct BorrowedNulls {  // the source's marks, which this field takes over at the end
    BorrowedNulls(FBL_FieldProperties& own, FBL_FieldProperties& source)
        : own(own), source(source) {
      own.nullsFile.swap(source.nullsFile);
    }
    ~BorrowedNulls() { own.nullsFile.swap(source.nullsFile); }
    FBL_FieldProperties& own;
    FBL_FieldProperties& source;
  } const nulls(*mProperties, *source.mProperties);

  const std::unique_ptr<FBL_SecondaryIndex> probe = CreateIndexObject(true);
  if (!probe) return;
  FBL_FileId id = probe->GetId();
  id.kind |= 0x8000;
  probe->ChangeId(id);
  probe->Build();
  probe->Delete();
}

namespace {

// Closes a file for everybody and returns how many had it open.
u32 CloseForAll(FBL_EmbededFile* file) {
  u32 users = 0;
  for (; file && file->IsOpen(); ++users) file->Close();
  return users;
}

void OpenForAll(FBL_EmbededFile* file, u32 users) {
  for (u32 i = 0; file && i < users; ++i) file->Open();
}

}  // namespace

void FBL_BaseField::SwitchFiles(FBL_BaseField& source) {
  FBL_FieldProperties& properties = *mProperties;
  FBL_FieldProperties& old = *source.mProperties;
  Flush();
  CloseForAll(properties.valueFile.get());
  CloseForAll(properties.secondFile.get());
  const u32 users = CloseForAll(old.valueFile.get());
  CloseForAll(old.secondFile.get());

  if (old.secondFile) old.secondFile->Delete();
  if (FBL_EmbededFile* const second = properties.secondFile.get()) {
    const FBL_FileId id{second->GetId().word, mSecondFileKind, source.GetFilePosition()};
    FBL_EmbededFile(second->GetContainer(), id).Delete();  // left over from somewhere
    second->ChangeId(id);
  }
  properties.valueFile->ReplaceFile(*old.valueFile);
  old.valueFile = nullptr;
  old.secondFile = nullptr;
  OpenForAll(properties.valueFile.get(), users);
  OpenForAll(properties.secondFile.get(), users);
}

// After a failure: the field is as it was before it was to take values over.
void FBL_BaseField::ForgetFiles() {
  try {
    DeleteFiles();
  } catch (...) {
    // What led here says more, and the files are temporary ones.
  }
  mProperties->valueFile = nullptr;
  mProperties->secondFile = nullptr;
  mTable = nullptr;
  mFilePosition = 0;
}

void FBL_BaseField::Replace(FBL_BaseField& source) {
  FBL_FieldProperties& properties = *mProperties;
  FBL_FieldProperties& old = *source.mProperties;
  properties.itemRow = old.itemRow;
  properties.method = std::move(old.method);
  properties.methodText = std::move(old.methodText);
  if (old.flags & kIsMethod) {
    properties.flags = (properties.flags | kIsMethod) & ~kValueFile;
  }
  mTable = source.mTable;
  mOwner = source.mOwner;
  mCurrentRecID = source.mCurrentRecID;

  if (properties.flags & kNullable) {
    properties.nullsFile = std::move(old.nullsFile);
  } else if (old.nullsFile) {
    old.nullsFile->Delete();
    old.nullsFile = nullptr;
  }
  if (MayStoreItems()) StoreItems();
}
