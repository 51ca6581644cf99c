// The keys of a base object. It is enciphered with the database's key, with one of its own, or not
// at all. A key is that of the fields that the object defined; inherited ones have their own
// object's. The system field "TablePtr" always has the database's.
#include "db/kernel/object/object_keys.h"

#include <random>

#include "db/kernel/base/error.h"
#include "db/kernel/field/field_items.h"
#include "db/kernel/object/base_object.h"
#include "db/kernel/object/object_database.h"
#include "db/kernel/object/object_items.h"
#include "platform/os_file.h"

namespace {

// Sits below the database's own row and holds the check text of its key; UseKey compares with it
// for objects that have no example of their own.
constexpr i32 kItemDataBaseExample = -112;

// Calculated fields could once be given a key, which nothing accepted afterwards: it doesn't count.
bool LacksFieldKey(const OBL_BaseObject& object, const FBL_BaseField& field) {
  if (field.IsMethod()) return false;
  FBL_ItemTable* const items = object.GetItems();
  const RecID row = field.GetProperties().itemRow;
  // Without a row or the flag the field has no key of its own, so none can be missing.
  if (!items || row == 0 || items->GetItemInt(row, kItemEncrypted) == 0) return false;
  const FBL_String example = items->GetItemValue(row, kItemEncryptedExample);
  const FBL_CipherHandle encryptor = field.GetFiles().GetEncryptor();
  // An example means that the key was stored by its check text: it is missing until the field has
  // an encryptor with the same text.
  return !example.IsEmpty() && !(encryptor && encryptor->GetCheckText() == example);
}

// Fields with another key keep it. After a failure all have the one that they had before.
void ReplaceFieldCiphers(const OBL_BaseObject& object, const std::vector<FBL_BaseField*>& fields,
                         const FBL_CipherHandle& oldDecryptor, const FBL_CipherHandle& newEncryptor,
                         const FBL_CipherHandle& newDecryptor) {
  struct Change {
    FBL_BaseField* field;
    FBL_CipherHandle encryptor;
  };
  std::vector<Change> done;
  try {
    for (FBL_BaseField* const field : fields) {
      // A field whose own key hasn't been given is left out even where its decryptor equals the
      // old one.
      if (!AreSameCipher(field->GetIndex().GetIndexDecryptor(), oldDecryptor) ||
          LacksFieldKey(object, *field))
        continue;
      const FBL_CipherHandle encryptor = field->GetIndex().GetIndexEncryptor();
      field->GetFiles().ReplaceCiphers(oldDecryptor, newEncryptor, newDecryptor);
      // Entered after success, so the field whose change threw is not in the list and the undo
      // doesn't touch it. The undo swaps the roles: it reads with the new decryptor and writes
      // with the former encryptor.
      done.push_back({field, encryptor});
    }
  } catch (...) {
    object.GetDataBase().RunForGood([&] {
      for (const Change& change : done) {
        change.field->GetFiles().ReplaceCiphers(newDecryptor, change.encryptor, oldDecryptor);
      }
    });
    throw;
  }
}

}  // namespace

// ---- Which key it is

OBL_DataBase& OBL_ObjectKeys::GetDataBase() const {
  return mObject.GetDataBase();
}

RecID OBL_ObjectKeys::GetRow() const {
  return mObject.GetItemRow();
}

// The object has a key of its own, which hasn't been given.
bool OBL_ObjectKeys::HasUnknownKey() const {
  FBL_ItemTable* const items = mObject.GetItems();
  if (mEncryptor || !items || GetRow() == 0) return false;
  // The flag without an example means the database's key, which isn't counted here; LacksKey looks
  // at that case by itself.
  return items->GetItemInt(GetRow(), kItemObjectEncrypted) != 0 &&
         !items->GetItemValue(GetRow(), kItemObjectExample).IsEmpty();
}

void OBL_ObjectKeys::LoadKeys() {
  if (mEncryptor) return;
  const FBL_CipherHandle& encryptor = GetDataBase().GetEncryptor();
  FBL_ItemTable* const items = mObject.GetItems();
  const RecID example = items && GetRow() != 0 ? items->FindItem(GetRow(), kItemObjectExample) : 0;
  if (example != 0) {
    const bool isEncrypted = items->GetItemInt(GetRow(), kItemObjectEncrypted) != 0;
    const FBL_String text = items->GetValue(example);
    // A plain object of an enciphered database: both handles stay empty.
    if (!isEncrypted && text.IsEmpty()) return;
    // With a key of its own that differs from the database's, the handles stay empty, which lets
    // HasUnknownKey answer true. If the check texts agree, the database's key is the right one and
    // is taken.
    if (isEncrypted && !text.IsEmpty() && !(encryptor && encryptor->GetCheckText() == text)) return;
  }
  mEncryptor = encryptor;
  mDecryptor = GetDataBase().GetDecryptor();
}

// Asked before every writing operation; once the answer is no, it stays so.
bool OBL_ObjectKeys::LacksKey() {
  FBL_ItemTable* const items = mObject.GetItems();
  // Without items or a row the answer is no, but it isn't remembered, so the question is asked
  // afresh once there is a row.
  if (!mMayLackKey || !items || GetRow() == 0) return false;
  if (HasUnknownKey()) return true;
  if (GetDataBase().IsEncrypted() && !GetDataBase().GetEncryptor()) {
    const BF_TablePTR* const pointer = mObject.GetOwnTable()->GetTablePtrField();
    // TablePtr has the database's key whatever the object has, so it alone can make the answer
    // yes.
    if (pointer && !pointer->GetFiles().GetEncryptor()) return true;
    // A plain object of such a database says so by its empty example.
    if (!mEncryptor && items->FindItem(GetRow(), kItemObjectExample) == 0) return true;
  }
  for (FBL_BaseField* const field : mObject.GetOwnFields()) {
    if (LacksFieldKey(mObject, *field)) return true;
  }
  // The inherited fields have their keys in the parent, so the question goes up the whole chain.
  if (mObject.GetParent() && mObject.GetParent()->GetKeys().LacksKey()) return true;
  mMayLackKey = false;
  return false;
}

void OBL_ObjectKeys::RequireKey() {
  if (LacksKey()) throw xFBL_WrongEncryptionKey();
}

bool OBL_ObjectKeys::LacksKeyOf(FBL_BaseField& field) {
  if (!LacksKey()) return false;
  // TablePtr is judged by the database, other fields by their own files.
  const bool isEncrypted = field.GetTypeCode() == kTypeTablePtr ? GetDataBase().IsEncrypted()
                                                                : field.GetFiles().IsEncrypted();
  return (isEncrypted && !field.GetFiles().GetEncryptor()) || LacksFieldKey(mObject, field);
}

bool OBL_ObjectKeys::IsEncrypted() const {
  if (mEncryptor) return true;
  FBL_ItemTable* const items = mObject.GetItems();
  // The stored flag counts too, so the answer is yes even while the key is missing; UseKey relies
  // on that.
  return items && GetRow() != 0 && items->GetItemInt(GetRow(), kItemObjectEncrypted) != 0;
}

void OBL_ObjectKeys::StoreKeyItems() {
  FBL_ItemTable& items = *mObject.GetItems();
  items.SetIntValue(GetRow(), kItemObjectEncrypted, mEncryptor ? 1 : 0);
  // Three states are told apart. Object and database agree, both plain or with the same key: no
  // example. A plain object in an enciphered database: an empty example. A key of its own: its
  // check text. A leftover example would make LoadKeys see the wrong state, so it is deleted.
  const bool isDatabasesKey = mEncryptor ? AreSameCipher(mEncryptor, GetDataBase().GetEncryptor())
                                         : !GetDataBase().IsEncrypted();
  if (!isDatabasesKey) {
    items.SetValue(GetRow(), kItemObjectExample,
                   mEncryptor ? mEncryptor->GetCheckText().CString() : "");
  } else if (const RecID stale = items.FindItem(GetRow(), kItemObjectExample)) {
    items.DeleteItem(stale);
  }
}

// ---- Giving and changing it

void OBL_ObjectKeys::SetKey(const FBL_CipherHandle& encryptor, const FBL_CipherHandle& decryptor) {
  mEncryptor = encryptor;
  mDecryptor = decryptor;
  for (FBL_BaseField* const field : mObject.GetOwnFields()) {
    field->SetCipher(encryptor, FBL_EmbededFile::kEncryptor);
    field->SetCipher(decryptor, FBL_EmbededFile::kDecryptor);
  }
  mMayLackKey = true;  // that of a field with a key of its own
}

void OBL_ObjectKeys::UseKey(const FBL_KeyHandle& key) {
  if (!GetDataBase().IsOpen()) throw xFBL_DatabaseIsNotOpened();
  const FBL_CipherHandle encryptor = CreateCipher(kBlowfish, key, false);
  if (!encryptor || !IsEncrypted()) throw xFBL_WrongEncryptionKey();

  FBL_String example;
  bool isDatabasesKey = false;
  if (FBL_ItemTable* const items = mObject.GetItems()) {
    example = items->GetItemValue(GetRow(), kItemObjectExample);
    isDatabasesKey = example.IsEmpty();
    if (isDatabasesKey)
      example = items->GetItemValue(GetDataBase().GetItemRow(), kItemDataBaseExample);
  }
  // Compared before SetKey, so that a refused key leaves the object as it was.
  if (!example.IsEmpty() && !(example == encryptor->GetCheckText())) {
    throw xFBL_WrongEncryptionKey();
  }

  const FBL_CipherHandle decryptor = CreateCipher(kBlowfish, key, true);
  SetKey(encryptor, decryptor);
  // With a key of the object's own, TablePtr is left alone, as this key isn't the database's.
  if (BF_TablePTR* const pointer = mObject.GetOwnTable()->GetTablePtrField();
      pointer && isDatabasesKey) {
    pointer->SetCipher(encryptor, FBL_EmbededFile::kEncryptor);
    pointer->SetCipher(decryptor, FBL_EmbededFile::kDecryptor);
  }
  ReopenWithKey();
}

void OBL_ObjectKeys::ReopenWithKey() {
  mObject.ReopenTables();
  // A search without the key can have built one from what it saw.
  if (!LacksKey()) mObject.GetOwnTable()->VerifyIndexes();
}

void OBL_ObjectKeys::TakeStructureKey() {
  mEncryptor = GetDataBase().GetStructureEncryptor();
  mDecryptor = GetDataBase().GetStructureDecryptor();
}

void OBL_ObjectKeys::TakeRandomKey() {
  std::random_device random;
  const u32 words[] = {random(), random(), random(), random()};
  const FBL_KeyHandle key = MakeSharable<FBL_EncryptionKey>(words, u32{sizeof words});
  SetKey(CreateCipher(kBlowfish, key, false), CreateCipher(kBlowfish, key, true));
}

void OBL_ObjectKeys::TakeDatabaseKey() {
  // Remembered before LoadKeys, which can fill the handles: the fields are given ciphers just when
  // the key is new. TablePtr gets the database's in either case.
  const bool hadKey = static_cast<bool>(mEncryptor);
  LoadKeys();
  if (!hadKey && mEncryptor) SetKey(mEncryptor, mDecryptor);
  if (BF_TablePTR* const pointer = mObject.GetOwnTable()->GetTablePtrField()) {
    pointer->SetCipher(GetDataBase().GetEncryptor(), FBL_EmbededFile::kEncryptor);
    pointer->SetCipher(GetDataBase().GetDecryptor(), FBL_EmbededFile::kDecryptor);
  }
  ReopenWithKey();
}

void OBL_ObjectKeys::ChangeKey(const FBL_KeyHandle& oldKey, const FBL_KeyHandle& newKey) {
  if (mObject.IsReadOnly()) throw xFBL_Exception(platform::kAccessDenied);
  RequireKey();
  // A plain object has no decryptor, and then the old key isn't looked at.
  if (mDecryptor && !AreSameCipher(mDecryptor, CreateCipher(kBlowfish, oldKey, true))) {
    throw xFBL_WrongEncryptionKey();
  }
  const FBL_CipherHandle encryptor = CreateCipher(kBlowfish, newKey, false);
  const FBL_CipherHandle decryptor = CreateCipher(kBlowfish, newKey, true);
  FBL_WholeChange change(mObject.GetStoredDataBase());
  ReplaceFieldCiphers(mObject, mObject.GetOwnFields(), mDecryptor, encryptor, decryptor);
  // Reached when no field failed; after a failure the exception passes this by, and the handles
  // still fit the restored fields.
  mEncryptor = encryptor;
  mDecryptor = decryptor;
  GetDataBase().RunForGood([this] { mObject.StoreItems(); });
  change.Finish();
}

void OBL_ObjectKeys::ReplaceCiphers(const std::vector<OBL_BaseObject*>& objects,
                                    const FBL_CipherHandle& oldDecryptor,
                                    const FBL_CipherHandle& newEncryptor,
                                    const FBL_CipherHandle& newDecryptor) {
  std::vector<OBL_BaseObject*> withThatKey;
  std::vector<FBL_BaseField*> fields;
  for (OBL_BaseObject* const object : objects) {
    // An object whose key is unknown has empty handles as well, and would pass for a plain one
    // when a plain database gets a key.
    if (!object->GetKeys().HasUnknownKey() &&
        AreSameCipher(object->GetKeys().mDecryptor, oldDecryptor)) {
      withThatKey.push_back(object);
      const std::vector<FBL_BaseField*> own = object->GetOwnFields();
      fields.insert(fields.end(), own.begin(), own.end());
    }
    // Added for objects with another key too, because TablePtr follows the database.
    BF_TablePTR* const pointer = object->GetOwnTable()->GetTablePtrField();
    if (pointer) fields.push_back(pointer);
  }
  if (!fields.empty()) {
    // One call for the fields of all objects, so that a failure in the last object also undoes the
    // first. The front object merely lends its items and database.
    ReplaceFieldCiphers(*objects.front(), fields, oldDecryptor, newEncryptor, newDecryptor);
  }
  for (OBL_BaseObject* const object : withThatKey) {
    object->GetKeys().mEncryptor = newEncryptor;
    object->GetKeys().mDecryptor = newDecryptor;
  }
}
