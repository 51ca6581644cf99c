// Changing the type of a field: another one takes over its values and what it has besides.
#include "db/kernel/base/error.h"
#include "db/kernel/field/base_field.h"
#include "db/kernel/field/field_apart.h"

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

class FBL_BaseField::Conversion {
 public:
  Conversion(FBL_BaseField& field, FBL_BaseField& source)
      : mField(field), mSource(source), mNew(field.GetFiles()), mOld(source.GetFiles()) {}

  void Run() {
    try {
      MakeFiles();
      CopyValues();
      CheckUnique();
      SwitchFiles();
    } catch (...) {
      ForgetFiles();
      throw;
    }
    mNew.SetOwnPosition(0);
  }

 private:
  // Under a position that no field has, so that they aren't taken for the source's; then under the
  // names of files being converted.
  void MakeFiles() {
    mField.mTable = mSource.mTable;
    mField.mOwner = mSource.mOwner;
    const u16 position = mOld.GetPosition();
    mNew.SetOwnPosition(position | 0x8000);
    mField.CreateStorageObjects(mNew.GetPosition());
    mNew.nulls = nullptr;  // the source's marks stay as they are
    if (!mNew.values) throw xFBL_Exception(kErrorCannotCreateField);

    const auto rename = [position](FBL_EmbededFile& file, u16 kind) {
      const FBL_FileId id{file.GetId().word, kind, position};
      file.ChangeId(id);
    };
    mSecondKind = mNew.second ? mNew.second->GetId().kind : 0;
    rename(*mNew.values, kKindConvertedValues);
    if (mNew.second) rename(*mNew.second, kKindConvertedBlob);

    mField.SetCipher(mOld.GetEncryptor(), FBL_EmbededFile::kEncryptor);
    mField.SetCipher(mOld.GetDecryptor(), FBL_EmbededFile::kDecryptor);
    mNew.CreateFiles();
    mNew.OpenFiles();
  }

  void CopyValues() {
    const RecID highest = mField.GetRecordFile().maxRecID;
    if (mField.GetTypeCode() !=
        kTypeObjectPtr) {  // numbers lead nowhere: those begin without links
      FBL_FieldApart reader(mSource);
      const FBL_PrefetchScope prefetch(*mOld.values, 0, mOld.values->GetLength());

      const auto records = mField.mTable->GetAllRecords();
      for (RecID record = 1; record <= highest; ++record) {
        if (records->Include(record)) {
          reader.GoTo(record);
          mField.AssignFromField(*reader);
        } else {
          mField.SetBlank();
        }
        mField.StoreRecord(record);
      }
    }
    mField.SetRecordCount(highest);
  }

  // Different values can have become the same, and then no index could be built.
  void CheckUnique() {
    if (!(mField.GetFlags() & kUnique)) return;
    struct BorrowedNulls {  // the source's marks, which this field takes over at the end
      BorrowedNulls(FBL_FieldFiles& own, FBL_FieldFiles& source) : own(own), source(source) {
        own.nulls.swap(source.nulls);
      }
      ~BorrowedNulls() { own.nulls.swap(source.nulls); }
      FBL_FieldFiles& own;
      FBL_FieldFiles& source;
    } const nulls(mNew, mOld);

    const std::unique_ptr<FBL_SecondaryIndex> probe = mField.GetIndex().CreateIndexObject(true);
    if (!probe) return;
    FBL_FileId id = probe->GetId();
    id.kind |= 0x8000;
    probe->ChangeId(id);
    probe->Build();
    probe->Delete();
  }

  void SwitchFiles() {
    mNew.Flush();
    CloseForAll(mNew.values.get());
    CloseForAll(mNew.second.get());
    const u32 users = CloseForAll(mOld.values.get());
    CloseForAll(mOld.second.get());

    if (mOld.second) mOld.second->Delete();
    if (mNew.second) {
      const FBL_FileId id{mNew.second->GetId().word, mSecondKind, mOld.GetPosition()};
      FBL_EmbededFile(mNew.second->GetContainer(), id).Delete();  // left over from somewhere
      mNew.second->ChangeId(id);
    }
    mNew.values->ReplaceFile(*mOld.values);
    mOld.values = nullptr;
    mOld.second = nullptr;
    OpenForAll(mNew.values.get(), users);
    OpenForAll(mNew.second.get(), users);
  }

  // After a failure: the field is as it was before it was to take values over.
  void ForgetFiles() {
    try {
      mField.DeleteFiles();
    } catch (...) {
      // What led here says more, and the files are temporary ones.
    }
    mNew.values = nullptr;
    mNew.second = nullptr;
    mField.mTable = nullptr;
    mNew.SetOwnPosition(0);
  }

  FBL_BaseField& mField;
  FBL_BaseField& mSource;
  FBL_FieldFiles& mNew;
  FBL_FieldFiles& mOld;
  u16 mSecondKind = 0;  // that of the new second file in the end
};

void FBL_BaseField::ConvertFrom(FBL_BaseField& source, bool dropSourceIndex) {
  const FBL_FieldProperties& old = *source.mProperties;
  // As far as this kind has them. Before there is a table only the flags themselves change, and
  // before there are values: a compressed value is written in another way.
  SetFlag(old.flags & ~(kValueFile | kIsMethod), false);
  if (!(old.flags & kValueFile) || !old.files.values) return;
  Conversion(*this, source).Run();
  if (dropSourceIndex) {
    source.GetIndex().DropIndexFile();
    source.GetIndex().DropSortHelper();
    source.GetIndex().DetachIndex();
  }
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
    properties.files.nulls = std::move(old.files.nulls);
  } else {
    old.files.DropNullsFile();
  }
  if (MayStoreItems()) StoreItems();
}
