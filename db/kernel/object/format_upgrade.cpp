// Databases of older formats, which are converted when they are opened.
//
// Below format 391 the structure is kept in a stream of the description file, {1, 2, 0}:
//
//   u32 count   of the base objects without a parent; their children stand inside them
//   records     one for each (base_object_items.cpp)
//   u32 count   of the links
//   records     one for each (link.cpp)
//
// Databases of formats 1 and 18 keep large values in another way (old_blob_file.cpp), under {T, 3,
// p} in the BLOB file, and the new ones under {T, 7, p}. Both name their values by numbers that the
// field's value file holds.
#include <algorithm>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/error.h"
#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/var_char_field.h"
#include "db/kernel/object/object_database.h"

namespace {

constexpr u32 kReadAhead = 10240;

// The rules by which the readers of stored structure work, for a scope.
class VersionScope {
 public:
  explicit VersionScope(u16 version) : mPrevious(LoadingFormatVersion) {
    LoadingFormatVersion = version;
  }
  VersionScope(const VersionScope&) = delete;
  VersionScope& operator=(const VersionScope&) = delete;
  ~VersionScope() { LoadingFormatVersion = mPrevious; }

 private:
  u16 mPrevious;
};

// Sets a flag for a scope.
class FlagScope {
 public:
  FlagScope(bool& flag, bool value) : mFlag(flag), mPrevious(flag) { mFlag = value; }
  FlagScope(const FlagScope&) = delete;
  FlagScope& operator=(const FlagScope&) = delete;
  ~FlagScope() { mFlag = mPrevious; }

 private:
  bool& mFlag;
  bool mPrevious;
};

std::vector<FBL_BaseField*> GetOwnFields(const OBL_BaseObject& object) {
  const auto& fields = object.GetOwnTable()->GetFields();
  return {fields.begin(), fields.end()};
}

// The large values of one field while they get their new form.
class BlobConversion {
 public:
  BlobConversion(BF_BLOB& field, FBL_DataFile& blobs)
      : mField(field),
        mBlobs(blobs),
        mValues(*field.GetProperties().files.values),
        mId(mValues.GetId()),
        mOld(blobs, mId, field.GetSegmentSize()) {}

  void Run() {
    if (!mOld.Exists()) return;  // there never was a value
    FBL_BLOBFile copy(mBlobs, {mId.word, kKindBlob, mId.position}, mField.GetSegmentSize());
    copy.Delete();  // left over from somewhere
    copy.Create();
    const std::vector<u32> numbers = CopyChains(copy);
    FBL_OpenedFile opened(mValues);
    mValues.SetPosition(0);
    mValues.Write(numbers.data(), static_cast<u32>(numbers.size()) * sizeof(u32));
    opened.Close();
    mOld.Delete();
  }

 private:
  // Returns what the value file is to hold.
  std::vector<u32> CopyChains(FBL_BLOBFile& copy) {
    std::vector<u32> numbers(mField.GetRecordFile().maxRecID);
    const FBL_OpenedFile openedCopy(copy);
    const FBL_OpenedFile openedOld(mOld);
    mOld.SetPrefetchSize(kReadAhead);
    const auto records = mField.GetTable()->GetAllRecords();
    std::vector<u8> bytes;
    for (RecID record = records->NextItem(0); record != 0; record = records->NextItem(record)) {
      u32 first = 0;
      mField.LoadRecord(record, &first);
      if (first == 0) continue;
      const u32 size = mOld.GetValueSize(first);
      bytes.resize(size + 1);
      mOld.ReadValue(first, bytes.data(), size);
      const u32 chain = copy.WriteChain(bytes.data(), size, 0, 0);
      numbers[record - 1] = mValues.IsSwapped() ? ReverseBytes(chain) : chain;
    }
    return numbers;
  }

  BF_BLOB& mField;
  FBL_DataFile& mBlobs;
  FBL_EmbededFile& mValues;
  FBL_FileId mId;
  FBL_oldBLOBFile mOld;
};

}  // namespace

// ---- The structure stream

void OBL_DataBase::WriteStructure(FBL_FileStream& stream) {
  std::vector<OBL_BaseObject*> roots;
  std::vector<OBL_Link*> links;
  for (OBL_BaseObject* const object : GetUserObjects()) {
    if (!object->GetParent()) roots.push_back(object);
  }
  for (OBL_Link* const link : mLinks) {
    const OBL_BaseObject* const first = link->BranchTable(1);
    if (first && first->GetNumber() >= 0 && !first->IsSystemObject()) links.push_back(link);
  }
  stream.WriteU32(static_cast<u32>(roots.size()));
  for (OBL_BaseObject* const object : roots) object->WriteStructure(stream);
  stream.WriteU32(static_cast<u32>(links.size()));
  for (OBL_Link* const link : links) link->WriteToStream(stream);
}

void OBL_DataBase::ReadStructure(FBL_FileStream& stream) {
  CurrentDataBase = this;
  for (u32 left = stream.ReadU32(); left != 0; --left) OBL_BaseObject::ReadFromStructure(stream);
  for (u32 left = stream.ReadU32(); left != 0; --left) ReadLink(stream);
  for (const OBL_BaseObject* const object : GetUserObjects()) {
    mBaseObjectLastID = std::max(mBaseObjectLastID, object->GetNumber());
  }
}

// ---- The steps. The first one loads the structure by the rules of the stored version; the last
// one saves it.

void OBL_DataBase::LoadAsVersion(u16 version) {
  if (mIsStructureLoaded) return;
  const VersionScope rules(version);
  const FlagScope indexes(mCheckIndexes, false);
  LoadCurrent();
  mIsStructureLoaded = true;
}

// An interrupted run can have left system tables with items.
bool OBL_DataBase::SaveUpgraded(bool readOnly) {
  if (readOnly) return true;
  MakeSystemTables();
  for (u32 i = 0; i < SystemObjectCount(); ++i) {
    OBL_BaseObject* const table = mBaseObjects.GetItem(mBaseObjects.Count());
    mBaseObjects.Remove(mBaseObjects.Count());
    mBaseObjects.InsertAt(0, table);
  }
  if (mSysItems->GetRecordCount() != 0) mSysItems->GetOwnTable()->DeleteAllRecords();
  mSysItems->GetDescriptions().Update();
  SaveStructure();
  StampCurrentVersion();
  for (OBL_BaseObject* const object : GetUserObjects()) object->GetOwnTable()->VerifyIndexes();
  return true;
}

bool OBL_DataBase::ConvertFromVersion1(bool readOnly) {
  LoadAsVersion(1);
  if (readOnly) return true;
  // Texts were in another order.
  for (OBL_BaseObject* const object : GetUserObjects()) {
    for (FBL_BaseField* const field : GetOwnFields(*object)) {
      if (field->GetTypeCode() == kTypeString) field->GetIndex().DropIndexFile();
    }
  }
  return true;
}

bool OBL_DataBase::ConvertFromVersion18(bool readOnly) {
  LoadAsVersion(18);
  if (readOnly) return false;
  ConvertBLOBFiles();
  return true;
}

bool OBL_DataBase::ConvertFromVersion289(bool readOnly) {
  LoadAsVersion(289);
  return SaveUpgraded(readOnly);
}

bool OBL_DataBase::ConvertFromVersion292(bool readOnly) {
  LoadAsVersion(292);
  return SaveUpgraded(readOnly);
}

bool OBL_DataBase::ConvertFromVersion384(bool readOnly) {
  LoadAsVersion(384);
  return SaveUpgraded(readOnly);
}

bool OBL_DataBase::ConvertFromVersion390(bool readOnly) {
  LoadAsVersion(390);
  return SaveUpgraded(readOnly);
}

// Values that can't be read without their key are converted when the key is given: until all are,
// the database keeps its version.
bool OBL_DataBase::ConvertFromVersion393(bool readOnly) {
  if (readOnly) return false;
  mUpgradingStorage = true;
  OBL_SysItemDescription& descriptions = mSysItems->GetDescriptions();
  UpgradeFieldStorage(*mSysItems);
  UpgradeFieldStorage(descriptions);
  descriptions.RebuildIndexes();
  descriptions.Update();
  LoadAsVersion(393);
  bool isComplete = true;
  for (OBL_BaseObject* const object : GetUserObjects()) isComplete &= UpgradeFieldStorage(*object);
  if (isComplete) StampCurrentVersion();
  for (OBL_BaseObject* const object : GetUserObjects()) object->GetOwnTable()->VerifyIndexes();
  return true;
}

// False when a key is missing.
bool OBL_DataBase::UpgradeFieldStorage(OBL_BaseObject& object) {
  bool isComplete = true;
  for (FBL_BaseField* const field : GetOwnFields(object)) {
    auto* const text = dynamic_cast<BF_VarChar*>(field);
    auto* const blob = dynamic_cast<BF_BLOB*>(field);
    if ((!text && !blob) || object.GetRecordCount() == 0) continue;
    if (field->GetFiles().IsEncrypted() && !field->GetFiles().GetDecryptor()) {
      isComplete = false;
    } else if (text) {
      text->UpgradeValueFile();
    } else if (auto* const file =
                   static_cast<FBL_BLOBFile*>(blob->GetProperties().files.second.get());
               file && file->Exists()) {
      FBL_OpenedFile opened(*file);
      file->RepairFreedChain();
      opened.Close();
    }
  }
  return isComplete;
}

void OBL_DataBase::ConvertBLOBFiles() {
  std::vector<BF_BLOB*> fields;
  bool hasRecords = false;
  for (OBL_BaseObject* const object : GetUserObjects()) {
    for (FBL_BaseField* const field : GetOwnFields(*object)) {
      auto* const blob = dynamic_cast<BF_BLOB*>(field);
      if (!blob || !blob->GetProperties().files.values) continue;
      fields.push_back(blob);
      hasRecords |= object->GetRecordCount() != 0;
    }
  }
  if (fields.empty()) return;
  // In the container of the value files there is no telling where the large values are.
  FBL_DataFile* const blobs = GetBLOBFile();
  const bool isSeparate = blobs != GetDataFile();
  if (!isSeparate && hasRecords) throw xFBL_CantReadDomain();
  for (BF_BLOB* const field : fields) {
    if (isSeparate) BlobConversion(*field, *blobs).Run();
    field->GetProperties().files.second->Create();  // nothing when it exists
  }
  for (OBL_BaseObject* const object : GetUserObjects()) object->ReopenTables();
}

// ---- The structure key

namespace {

// A column of 32-bit values of a system table.
std::vector<u32> ReadColumn(FBL_DataFile& container, i32 table, u16 position,
                            const FBL_CipherHandle& encryptor, const FBL_CipherHandle& decryptor) {
  FBL_EmbededFile file(container, {static_cast<u32>(table), kKindSystemTable, position});
  if (!file.Exists()) return {};
  file.SetCipher(encryptor, FBL_EmbededFile::kEncryptor);
  file.SetCipher(decryptor, FBL_EmbededFile::kDecryptor);
  const FBL_OpenedFile opened(file);
  std::vector<u32> values(static_cast<size_t>(file.GetLength() / sizeof(u32)));
  file.Read(values.data(), static_cast<u32>(values.size() * sizeof(u32)));
  if (file.IsSwapped()) {
    for (u32& value : values) value = ReverseBytes(value);
  }
  return values;
}

}  // namespace

// Looks for the database's own item, without the indexes.
void OBL_DataBase::CheckStructureKey() {
  constexpr u16 kKind = 2;  // places among the fields
  constexpr u16 kItemDescrPtr = 2;
  constexpr u16 kParentPtr = 5;
  const std::vector<u32> kinds =
      ReadColumn(*GetDescriptionFile(), OBL_SysItemDescription::kNumber, kKind, nullptr, nullptr);
  const auto readItems = [this](u16 position) {
    return ReadColumn(*GetDescriptionFile(), OBL_SysItem::kNumber, position, mStructureEncryptor,
                      mStructureDecryptor);
  };
  const std::vector<u32> items = readItems(kItemDescrPtr);
  const std::vector<u32> parents = readItems(kParentPtr);
  for (size_t i = 0; i < items.size() && i < parents.size(); ++i) {
    const u32 kind = items[i] - 1;
    if (parents[i] == 0 && kind < kinds.size() && kinds[kind] == static_cast<u32>(kItemDataBase)) {
      return;
    }
  }
  throw xFBL_WrongStructureEncryptionKey();
}
