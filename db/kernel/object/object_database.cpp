/*
 * Keeps the list of everything that lives in a database, and moves its description between memory
 * and the system tables. At opening, OpenSystemTables makes those tables, then LoadItems reads the
 * settings, checks the data key and rebuilds base objects before links; SaveItems writes the same
 * items back. Objects attach themselves to CurrentDataBase, so both opening steps set it first.
 * mItemTable and mSysItems are one object, which is null while a database of an old format has no
 * system tables. Changes to objects or keys run inside an FBL_WholeChange, whose Finish is reached
 * only if no step has thrown.
 */
#include "db/kernel/object/object_database.h"

#include <algorithm>

#include "db/kernel/base/error.h"
#include "db/kernel/field/field_factory.h"
#include "db/kernel/object/object_pointer.h"
#include "platform/ascii.h"
#include "platform/os_file.h"

OBL_DataBase* CurrentDataBase = nullptr;

namespace {

// The items of the database itself.
enum Item : i32 {
  // These numbers are stored in databases and must keep their values.
  kDateFormat = -100,
  kDateSeparator = -101,
  kTimeSeparator = -102,
  kEncrypted = -106,
  kStructureEncrypted = -107,
  kTimeOut = -108,
  kBaseObjectLastID = -110,
  kFieldLastID = -111,
  kEncryptedExample = -112,  // the check text of the data key
};

// From this format on the structure is kept in the system tables, before in a stream.
constexpr u16 kFirstWithItems = 391;

char FirstCharacter(const FBL_String& text) {
  return text.IsEmpty() ? 0 : text[0];
}

// Works from the end, so the system tables, which stand first among the base objects, are deleted
// last.
template <class T>
void DeleteLast(FBL_Array<T*>& items) {
  T* const last = items.GetItem(items.Count());
  delete last;
  items.Remove(items.IndexOf(last));  // most have left the list by themselves
}

}  // namespace

OBL_DataBase::OBL_DataBase() {
  CurrentDataBase = this;
}

OBL_DataBase::~OBL_DataBase() {
  try {
    // An exception that left a destructor would end the program. The objects are released below
    // even if Close has failed.
    OBL_DataBase::Close();
  } catch (...) {
    // Whoever needs to know has called Close.
  }
  OBL_DataBase::ReleaseObjects();
  // Another database may have become the current one since; that one must stay.
  if (CurrentDataBase == this) CurrentDataBase = nullptr;
}

// Cursors own temporary objects; links know base objects, those know their parents.
void OBL_DataBase::ReleaseObjects() {
  while (!mCursors.IsEmpty()) DeleteLast(mCursors);
  while (!mLinks.IsEmpty()) DeleteLast(mLinks);
  while (!mTempBaseObjects.IsEmpty()) DeleteLast(mTempBaseObjects);
  // The item table is itself one of the base objects deleted next. Clearing the pointers first
  // keeps code that tests them, such as NextBaseObjectID, from reaching a deleted table.
  mItemTable = nullptr;
  mItemRow = 0;
  mSysItems = nullptr;
  while (!mBaseObjects.IsEmpty()) DeleteLast(mBaseObjects);
  mTimeOut = 0xFFFFFFFF;
  mBaseObjectLastID = 0;
  mFieldLastID = 0;
  mIsStructureLoaded = false;
  FBL_DataBase::ReleaseObjects();
}

// ---- Base objects

OBL_BaseObject* OBL_DataBase::FindBaseObject(const char* name) const {
  if (!name) return nullptr;
  for (OBL_BaseObject* const object : mBaseObjects) {
    if (platform::EqualIgnoringCase(object->GetName(), name)) return object;
  }
  return nullptr;
}

OBL_BaseObject* OBL_DataBase::FindBaseObjectByID(i32 number) const {
  for (OBL_BaseObject* const object : mBaseObjects) {
    if (object->GetNumber() == number) return object;
  }
  return nullptr;
}

OBL_BaseObject* OBL_DataBase::FindTempBaseObjectByID(i32 number) const {
  for (OBL_BaseObject* const object : mTempBaseObjects) {
    if (object->GetNumber() == number) return object;
  }
  return nullptr;
}

std::vector<OBL_BaseObject*> OBL_DataBase::GetUserObjects() const {
  std::vector<OBL_BaseObject*> objects;
  for (OBL_BaseObject* const object : mBaseObjects) {
    if (!object->IsSystemObject()) objects.push_back(object);
  }
  return objects;
}

// The counter is stored with each step, so a number isn't given out again after reopening, even if
// its object is gone. The lock covers both the step and the store; otherwise a smaller number
// could be stored after a larger one.
i32 OBL_DataBase::NextBaseObjectID() {
  i32 number = 0;
  {
    const FBL_CriticalHolder numbering(mNumbering);
    number = ++mBaseObjectLastID;
    if (mItemTable) mItemTable->SetIntValue(mItemRow, kBaseObjectLastID, number);
  }
  return number;
}

// Temporary objects count downwards from -1 and so never collide with stored ones. The first gap
// is taken: with -1 and -3 in use the result is -2.
i32 OBL_DataBase::NextTempBaseObjectID() const {
  i32 number = -1;
  while (FindTempBaseObjectByID(number)) --number;
  return number;
}

OBL_BaseObject* OBL_DataBase::CreateBaseObject(const char* name, OBL_BaseObject* parent,
                                               OBL_BaseObject::Inheritance inheritance) {
  if (mReadOnly) return nullptr;
  FBL_WholeChange change(this);
  OBL_BaseObject* const object = OBL_BaseObject::New(*this, name, parent, inheritance, false);
  try {
    object->StoreItems();
    object->OpenTables();
  } catch (...) {
    // The row must be read before the object is deleted; it is needed afterwards to remove the
    // items already stored.
    const RecID row = object->GetItemRow();
    delete object;
    if (mItemTable) mItemTable->DeleteItem(row);
    throw;
  }
  change.Finish();
  return object;
}

// ---- Maintenance

void OBL_DataBase::ReindexAll() {
  FBL_WholeChange change(this);
  for (OBL_BaseObject* const object : mBaseObjects) object->RebuildIndexes();
  change.Finish();
}

void OBL_DataBase::DefragmentIndexes() {
  FBL_WholeChange change(this);
  for (OBL_BaseObject* const object : mBaseObjects) object->DefragmentIndexes();
  change.Finish();
}

void OBL_DataBase::Defragment() {
  DefragmentIndexes();
  CompactAll();
}

bool OBL_DataBase::Diagnose(FBL_String& report, bool verbose) {
  bool isSound = true;
  // No short circuit here: after a faulty object the others are still examined and reported.
  for (OBL_BaseObject* const object : mBaseObjects) isSound &= object->Diagnose(report, verbose);
  return isSound;
}

// ---- The data key

// The stored items must say how the data is enciphered. Without the key nothing is known that they
// don't say already.
void OBL_DataBase::StoreKeyItems() {
  if (!mDataEncryptor && IsEncrypted()) return;
  mItemTable->SetIntValue(mItemRow, kEncrypted, mDataEncryptor ? 1 : 0);
  if (mDataEncryptor) {
    mItemTable->SetValue(mItemRow, kEncryptedExample, mDataEncryptor->GetCheckText().CString());
  }
}

void OBL_DataBase::SetEncryption(const FBL_KeyHandle& key) {
  const FBL_CipherHandle encryptor = CreateCipher(kBlowfish, key, false);
  // With no open database or no item table there is nothing to compare with yet. LoadItems checks
  // the data key when the items are read.
  if (!encryptor || !IsOpen() || !mItemTable) return FBL_DataBase::SetEncryption(key);
  if (!IsEncrypted()) return ChangeEncryption(nullptr, key);
  const FBL_String example = mItemTable->GetItemValue(mItemRow, kEncryptedExample);
  if (!example.IsEmpty() && !(example == encryptor->GetCheckText())) {
    throw xFBL_WrongEncryptionKey();
  }
  // Set only after the check, so a wrong key leaves the present ciphers alone. The objects come
  // second because they take their key from the database.
  FBL_DataBase::SetEncryption(key);
  for (OBL_BaseObject* const object : GetUserObjects()) object->GetKeys().TakeDatabaseKey();
}

void OBL_DataBase::ChangeEncryption(const FBL_KeyHandle& oldKey, const FBL_KeyHandle& newKey) {
  if (!IsOpen() || !mItemTable) throw xFBL_DatabaseIsNotOpened();
  if (mReadOnly) throw xFBL_Exception(platform::kAccessDenied);
  const FBL_CipherHandle oldDecryptor = mDataDecryptor;
  // The old key is compared with the cipher in use, not with the stored check text. An enciphered
  // database whose key hasn't been set is therefore refused whatever oldKey is; for a plain one
  // oldKey is ignored.
  if (IsEncrypted() &&
      !(oldDecryptor && AreSameCipher(oldDecryptor, CreateCipher(kBlowfish, oldKey, true)))) {
    throw xFBL_WrongEncryptionKey();
  }
  const FBL_CipherHandle encryptor = CreateCipher(kBlowfish, newKey, false);
  const FBL_CipherHandle decryptor = CreateCipher(kBlowfish, newKey, true);

  FBL_WholeChange change(this);
  const std::vector<OBL_BaseObject*> objects = GetUserObjects();
  // The objects need the old decryptor and both new ciphers at once, so this runs before the
  // database's own ciphers are replaced.
  OBL_ObjectKeys::ReplaceCiphers(objects, oldDecryptor, encryptor, decryptor);
  mDataEncryptor = encryptor;
  mDataDecryptor = decryptor;
  // The flag and check text must match the data as now enciphered, since LoadItems judges the next
  // key by them.
  RunForGood([&] {
    mItemTable->SetIntValue(mItemRow, kEncrypted, encryptor ? 1 : 0);
    mItemTable->SetValue(mItemRow, kEncryptedExample,
                         encryptor ? encryptor->GetCheckText().CString() : "");
    for (OBL_BaseObject* const object : objects) object->StoreItems();
  });
  change.Finish();
}

// ---- The structure

void OBL_DataBase::MakeSystemTables() {
  mSysItems = OBL_SysItem::Make(*this);
  mItemTable = mSysItems;
}

void OBL_DataBase::OpenSystemTables(bool create) {
  CurrentDataBase = this;
  FBL_DataFileHeader header = GetDescriptionFile()->GetHeader();
  if (create) {
    // The mark goes into the file header, which can be read before any item.
    if (mStructureEncryptor) {
      header.structureEncrypted = 1;
      GetDescriptionFile()->SetHeader(header);
    }
    MakeSystemTables();
    // Only a new database needs its descriptions filled in; an existing one has them stored.
    mSysItems->GetDescriptions().Fill();
  } else if (header.FormatVersion() >= kFirstWithItems) {
    MakeSystemTables();
  } else {
    // They are made once the structure has been read. Such databases were never enciphered.
    if (mDataEncryptor) throw xFBL_WrongEncryptionKey();
    if (mStructureEncryptor) throw xFBL_WrongStructureEncryptionKey();
  }
}

void OBL_DataBase::LoadItems() {
  CurrentDataBase = this;
  OBL_SysItem& items = *mSysItems;
  mItemRow = items.FindItem(0, kItemDataBase);
  if (mItemRow == 0) throw xFBL_CantReadDomain();

  const i32 order = items.GetItemInt(mItemRow, kDateFormat);
  // A stored order outside the known range falls back to month, day, year.
  mDateSettings.order = order >= 0 && order <= FBL_DateSettings::kYearMonthDay
                            ? static_cast<u8>(order)
                            : static_cast<u8>(FBL_DateSettings::kMonthDayYear);
  mDateSettings.dateSeparator = FirstCharacter(items.GetItemValue(mItemRow, kDateSeparator));
  mDateSettings.timeSeparator = FirstCharacter(items.GetItemValue(mItemRow, kTimeSeparator));

  // A key is refused if the database is plain or if its check text differs. With no key set, the
  // structure loads without this check.
  if (mDataEncryptor) {
    const FBL_String example = items.GetItemValue(mItemRow, kEncryptedExample);
    if (items.GetItemInt(mItemRow, kEncrypted) == 0 ||
        (!example.IsEmpty() && !(example == mDataEncryptor->GetCheckText()))) {
      throw xFBL_WrongEncryptionKey();
    }
  }
  mBaseObjectLastID = std::max(items.GetItemInt(mItemRow, kBaseObjectLastID), 0);
  mFieldLastID = static_cast<u32>(items.GetItemInt(mItemRow, kFieldLastID));
  mTimeOut = static_cast<u32>(items.GetItemInt(mItemRow, kTimeOut));

  const auto objects = items.FindItems(mItemRow, kItemBaseObject);
  for (RecID row = objects ? objects->NextItem(0) : 0; row != 0; row = objects->NextItem(row)) {
    OBL_BaseObject::LoadFromItems(items, row);
  }
  // Links come after all base objects, because LoadLink looks for a pointer field in its owner,
  // which must exist. A null result is ignored: that link is left out and loading goes on.
  const auto links = items.FindItems(mItemRow, kItemLink);
  for (RecID row = links ? links->NextItem(0) : 0; row != 0; row = links->NextItem(row)) {
    LoadLink(items, row);
  }
  // A number that is in use must not be given away again.
  for (const OBL_BaseObject* const object : GetUserObjects()) {
    // If the stored counter is 7 but an object has number 9, the counter becomes 9 and the next
    // object gets 10.
    mBaseObjectLastID = std::max(mBaseObjectLastID, object->GetNumber());
  }
}

void OBL_DataBase::SaveItems() {
  FBL_ItemTable& items = *mItemTable;
  // Parent 0 is the top level, where LoadItems looks for this row.
  if (mItemRow == 0) mItemRow = items.AddItem(0, kItemDataBase);
  // A separator of 0 gives an empty text, which FirstCharacter turns back into 0.
  const char dateSeparator[] = {mDateSettings.dateSeparator, 0};
  const char timeSeparator[] = {mDateSettings.timeSeparator, 0};
  items.SetIntValue(mItemRow, kDateFormat, mDateSettings.order);
  items.SetValue(mItemRow, kDateSeparator, dateSeparator);
  items.SetValue(mItemRow, kTimeSeparator, timeSeparator);
  StoreKeyItems();
  items.SetIntValue(mItemRow, kStructureEncrypted, items.GetItemEncryptor() ? 1 : 0);
  items.SetIntValue(mItemRow, kBaseObjectLastID, mBaseObjectLastID);
  items.SetIntValue(mItemRow, kFieldLastID, static_cast<i32>(mFieldLastID));
  // Items hold signed numbers. The initial 0xFFFFFFFF is stored as -1, and the cast in LoadItems
  // restores it.
  items.SetIntValue(mItemRow, kTimeOut, static_cast<i32>(mTimeOut));

  for (OBL_BaseObject* const object : GetUserObjects()) object->StoreItems();
  for (OBL_Link* const link : mLinks) link->SaveToSysItems();
  Flush();
}

// ---- The kernel

void InitKernel() {
  InitDateSettings();
  InitLanguages();
  // The field layer can't know this class, so it gets a function that makes one. Only the name is
  // known at that point; the target starts as null and the deletion control as kSetNull.
  RegisterFieldKind(kTypeObjectPtr, [](const char* name) -> std::unique_ptr<FBL_BaseField> {
    return std::make_unique<F_ObjectPTR>(name, nullptr, OBL_Link::kSetNull);
  });
}

// Undoes InitKernel in reverse order; the registered field kind stays.
void TermKernel() {
  TermLanguages();
  FreeDateSettings();
}
