// {T, k} is the id of the table's record file, p the field's position in the table:
//
//   values        {T, k, p}    GetValueSize bytes for each record from 1 on, or as the kind likes
//   second file                the kind's own
//   NULL marks    {T, 10, p}   one bit for each record; {T, 0xFFF6, p} for temporary tables
//
// While the values are converted from those of another kind, the new files are {T, 0xFFFF, p} and
// {T, 0xFFFC, p}.
#include "db/kernel/field/field_files.h"

#include <exception>

#include "db/kernel/base/error.h"
#include "db/kernel/field/base_field.h"

FBL_FieldFiles::~FBL_FieldFiles() {
  try {
    ForEachFile([](FBL_EmbededFile& file) {
      while (file.IsOpen()) file.Close();
    });
  } catch (...) {
    // Whoever needs to know has called CloseFiles.
  }
}

void FBL_FieldFiles::ForEachFile(const std::function<void(FBL_EmbededFile&)>& visit) {
  std::exception_ptr failure;
  for (FBL_EmbededFile* const file :
       {values.get(), second.get(), static_cast<FBL_EmbededFile*>(nulls.get())}) {
    if (!file) continue;
    try {
      visit(*file);
    } catch (...) {
      if (!failure) failure = std::current_exception();
    }
  }
  if (failure) std::rethrow_exception(failure);
}

// ---- Their names and places

u16 FBL_FieldFiles::GetPosition() const {
  return mOwnPosition != 0 ? mOwnPosition : mField.FieldIndex();
}

void FBL_FieldFiles::SetFileIds(u16 position) {
  ForEachFile([position](FBL_EmbededFile& file) {
    FBL_FileId id = file.GetId();
    id.position = position;
    file.ChangeId(id);
  });
}

FBL_DataFile& FBL_FieldFiles::ChooseContainerFile(bool forBlob) const {
  FBL_DataBase& database = *mField.GetDataBase();
  const u16 kind = mField.GetRecordFile().GetId().kind;
  FBL_DataFile* container = database.GetDataFile();
  if (kind == kKindSystemTable) {
    container = database.GetDescriptionFile();
  } else if (kind == kKindTemporaryTable || mField.HasTemporaryOwner()) {
    container = database.GetTempSpaceFile(true);
  } else if (forBlob) {
    container = database.GetBLOBFile();
  }
  if (!container) throw xFBL_DatabaseIsNotOpened();
  return *container;
}

// ---- NULL marks

void FBL_FieldFiles::CreateNullsFile() {
  if (!mField.GetTable() || !(mField.GetFlags() & kNullable) || nulls) return;
  FBL_FileId id = mField.GetRecordFile().GetId();
  id.kind = id.kind == kKindTemporaryTable ? kKindTemporaryNulls : kKindNulls;
  id.position = GetPosition();
  nulls = std::make_unique<FBL_BitSetFile>(ChooseContainerFile(false), id, 0);
}

void FBL_FieldFiles::AddNullsFile() {
  CreateNullsFile();
  if (!nulls || !mField.GetRecordFile().Exists()) return;
  nulls->Delete();  // left over from somewhere
  nulls->Create();
  if (!mField.GetRecordFile().IsOpen()) return;
  nulls->Open();
  if (const RecID highest = mField.GetRecordFile().maxRecID; highest != 0) {
    nulls->SetBitCount(highest);
  }
}

void FBL_FieldFiles::DropNullsFile() {
  if (nulls) nulls->Delete();
  nulls = nullptr;
}
