// The keys of a base object. It is enciphered with the database's key, with one of its own, or not
// at all. A key is that of the fields that the object defined; inherited ones have their own
// object's. The system field "TablePtr" always has the database's.
#include "base/error.h"
#include "field/field_items.h"
#include "object/base_object.h"
#include "object/object_database.h"
#include "object/object_items.h"
#include "platform/os_file.h"

namespace {

// Finds out whether an object has the key that its data needs, and gives, takes over or changes
// keys. Two stored items tell: a flag for encryption, and an example, the check text of the
// cipher. Without an example the object follows the database; a filled one belongs to a key of its
// own, and an empty one marks a plain object in an encrypted database. UseKey and TakeDatabaseKey
// hand ciphers to the fields and then reopen the tables, while ChangeKey enciphers the data anew
// and stores the items.
constexpr i32 kItemDataBaseExample = -112;

}  // namespace

// ---- Which key it is

// The object has a key of its own, which hasn't been given.
bool OBL_BaseObject::HasUnknownKey() {
  // An encrypted object without an example uses the database's key, so the answer for it is false
  // even while that key is missing. LacksKey looks at that case separately.
  FBL_ItemTable* const items = GetItems();
  if (mEncryptor || !items || mItemRow == 0) return false;
  return items->GetItemInt(mItemRow, kItemObjectEncrypted) != 0 &&
         !items->GetItemValue(mItemRow, kItemObjectExample).IsEmpty();
}

// Calculated fields could once be given a key, which nothing accepted afterwards: it doesn't count.
bool OBL_BaseObject::LacksFieldKey(FBL_BaseField& field) {
  if (field.IsMethod()) return false;
  FBL_ItemTable* const items = GetItems();
  const RecID row = field.GetProperties().itemRow;
  if (!items || row == 0 || items->GetItemInt(row, kItemEncrypted) == 0) return false;
  const FBL_String example = items->GetItemValue(row, kItemEncryptedExample);
  const FBL_CipherHandle encryptor = field.GetFiles().GetEncryptor();
  // Having a cipher isn't enough: it can be the object's, while the example belongs to the field's
  // own key. Only an equal check text counts.
  return !example.IsEmpty() && !(encryptor && encryptor->GetCheckText() == example);
}

// Takes the database's ciphers unless the example speaks against it. A plain object in an
// encrypted database, or one whose own key differs from the database's, keeps empty handles. Only
// the object's handles are set here, not those of its fields.
void OBL_BaseObject::LoadKeys() {
  if (mEncryptor) return;
  const FBL_CipherHandle& encryptor = mDataBase.GetEncryptor();
  FBL_ItemTable* const items = GetItems();
  const RecID example = items && mItemRow != 0 ? items->FindItem(mItemRow, kItemObjectExample) : 0;
  if (example != 0) {
    const bool isEncrypted = items->GetItemInt(mItemRow, kItemObjectEncrypted) != 0;
    const FBL_String text = items->GetValue(example);
    if (!isEncrypted && text.IsEmpty()) return;
    if (isEncrypted && !text.IsEmpty() && !(encryptor && encryptor->GetCheckText() == text)) return;
  }
  mEncryptor = encryptor;
  mDecryptor = mDataBase.GetDecryptor();
}

// Asked before every writing operation; once the answer is no, it stays so.
bool OBL_BaseObject::LacksKey() {
  FBL_ItemTable* const items = GetItems();
  // The flag is cleared below once nothing is missing, which spares later calls the whole search.
  // SetKey sets it again.
  if (!mMayLackKey || !items || mItemRow == 0) return false;
  if (HasUnknownKey()) return true;
  if (mDataBase.IsEncrypted() && !mDataBase.GetEncryptor()) {
    const BF_TablePTR* const pointer = mOwnTable->GetTablePtrField();
    // The pointer to the parent's record needs the database's key even if the object's own one has
    // been given.
    if (pointer && !pointer->GetFiles().GetEncryptor()) return true;
    // A plain object of such a database says so by its empty example.
    if (!mEncryptor && items->FindItem(mItemRow, kItemObjectExample) == 0) return true;
  }
  for (FBL_BaseField* const field : GetOwnFields()) {
    if (LacksFieldKey(*field)) return true;
  }
  // Inherited fields are enciphered with the key of the object that defined them, so a record is
  // complete only with the keys of all ancestors.
  if (mParent && mParent->LacksKey()) return true;
  mMayLackKey = false;
  return false;
}

void OBL_BaseObject::RequireKey() {
  if (LacksKey()) throw xFBL_WrongEncryptionKey();
}

// Narrows the object's answer down to one field: when only some key is missing, fields that are
// plain or have theirs can still be read.
bool OBL_BaseObject::LacksKeyOf(FBL_BaseField& field) {
  if (!LacksKey()) return false;
  const bool isEncrypted = field.GetTypeCode() == kTypeTablePtr ? mDataBase.IsEncrypted()
                                                                : field.GetFiles().IsEncrypted();
  return (isEncrypted && !field.GetFiles().GetEncryptor()) || LacksFieldKey(field);
}

// Also true while the key hasn't been given, because the stored flag answers then. UseKey depends
// on that.
bool OBL_BaseObject::IsEncrypted() {
  if (mEncryptor) return true;
  FBL_ItemTable* const items = GetItems();
  return items && mItemRow != 0 && items->GetItemInt(mItemRow, kItemObjectEncrypted) != 0;
}

void OBL_BaseObject::StoreKeyItems() {
  FBL_ItemTable& items = *GetItems();
  items.SetIntValue(mItemRow, kItemObjectEncrypted, mEncryptor ? 1 : 0);
  const bool isDatabasesKey =
      mEncryptor ? AreSameCipher(mEncryptor, mDataBase.GetEncryptor()) : !mDataBase.IsEncrypted();
  // An example is kept only where the object differs from its database. A plain object in an
  // encrypted one gets flag 0 and an empty example; if both have the same key, the flag is 1 and
  // an older example is removed, or LoadKeys would go by it.
  if (!isDatabasesKey) {
    items.SetValue(mItemRow, kItemObjectExample,
                   mEncryptor ? mEncryptor->GetCheckText().CString() : "");
  } else if (const RecID stale = items.FindItem(mItemRow, kItemObjectExample)) {
    items.DeleteItem(stale);
  }
}

// ---- Giving and changing it

void OBL_BaseObject::SetKey(const FBL_CipherHandle& cipher, FBL_EmbededFile::CipherUse use) {
  (use == FBL_EmbededFile::kEncryptor ? mEncryptor : mDecryptor) = cipher;
  for (FBL_BaseField* const field : GetOwnFields()) field->SetCipher(cipher, use);
  mMayLackKey = true;  // that of a field with a key of its own
}

// Gives the key of data that is enciphered already; nothing is enciphered anew. The checks all
// come before SetKey, so a rejected key leaves the present ciphers as they are.
void OBL_BaseObject::UseKey(const FBL_KeyHandle& key) {
  if (!mDataBase.IsOpen()) throw xFBL_DatabaseIsNotOpened();
  const FBL_CipherHandle encryptor = CreateCipher(kBlowfish, key, false);
  if (!encryptor || !IsEncrypted()) throw xFBL_WrongEncryptionKey();

  FBL_String example;
  bool isDatabasesKey = false;
  if (FBL_ItemTable* const items = GetItems()) {
    example = items->GetItemValue(mItemRow, kItemObjectExample);
    isDatabasesKey = example.IsEmpty();
    // Without an example of its own the object uses the database's key, so the key is compared
    // with the database's example.
    if (isDatabasesKey) example = items->GetItemValue(mDataBase.GetItemRow(), kItemDataBaseExample);
  }
  if (!example.IsEmpty() && !(example == encryptor->GetCheckText())) {
    throw xFBL_WrongEncryptionKey();
  }

  const FBL_CipherHandle decryptor = CreateCipher(kBlowfish, key, true);
  SetKey(encryptor, FBL_EmbededFile::kEncryptor);
  SetKey(decryptor, FBL_EmbededFile::kDecryptor);
  // The pointer field takes this key only if it is the database's. With a key of the object's own,
  // the pointer waits for TakeDatabaseKey.
  if (BF_TablePTR* const pointer = mOwnTable->GetTablePtrField(); pointer && isDatabasesKey) {
    pointer->SetCipher(encryptor, FBL_EmbededFile::kEncryptor);
    pointer->SetCipher(decryptor, FBL_EmbededFile::kDecryptor);
  }
  ReopenWithKey();
}

// The tables are reopened first, so that the indexes are verified with the new ciphers. That is
// left out while another key is missing, such as a parent's.
void OBL_BaseObject::ReopenWithKey() {
  ReopenTables();
  // A search without the key can have built one from what it saw.
  if (!LacksKey()) mOwnTable->VerifyIndexes();
}

void OBL_BaseObject::TakeDatabaseKey() {
  // Has to be noted before LoadKeys, which fills the handle. Only a key that was newly taken over
  // is passed on to the fields; an object with its own keeps it.
  const bool hadKey = static_cast<bool>(mEncryptor);
  LoadKeys();
  if (!hadKey && mEncryptor) {
    SetKey(mEncryptor, FBL_EmbededFile::kEncryptor);
    SetKey(mDecryptor, FBL_EmbededFile::kDecryptor);
  }
  // Done whatever key the object has, as this field follows the database.
  if (BF_TablePTR* const pointer = mOwnTable->GetTablePtrField()) {
    pointer->SetCipher(mDataBase.GetEncryptor(), FBL_EmbededFile::kEncryptor);
    pointer->SetCipher(mDataBase.GetDecryptor(), FBL_EmbededFile::kDecryptor);
  }
  ReopenWithKey();
}

void OBL_BaseObject::ChangeKey(const FBL_KeyHandle& oldKey, const FBL_KeyHandle& newKey) {
  if (IsReadOnly()) throw xFBL_Exception(platform::kAccessDenied);
  RequireKey();
  // A plain object has no decryptor, so there is no old key to compare.
  if (mDecryptor && !AreSameCipher(mDecryptor, CreateCipher(kBlowfish, oldKey, true))) {
    throw xFBL_WrongEncryptionKey();
  }
  const FBL_CipherHandle encryptor = CreateCipher(kBlowfish, newKey, false);
  const FBL_CipherHandle decryptor = CreateCipher(kBlowfish, newKey, true);
  FBL_WholeChange change(GetStoredDataBase());
  ReplaceFieldCiphers(GetOwnFields(), mDecryptor, encryptor, decryptor);
  // Set only after the fields have been converted: if that throws, the object still has the
  // handles that fit its data. StoreKeyItems reads the encryptor, so it must be the new one before
  // the items are stored.
  mEncryptor = encryptor;
  mDecryptor = decryptor;
  mDataBase.RunForGood([this] { StoreItems(); });
  change.Finish();
}

void OBL_BaseObject::ReplaceCiphers(const FBL_CipherHandle& oldDecryptor,
                                    const FBL_CipherHandle& newEncryptor,
                                    const FBL_CipherHandle& newDecryptor) {
  ReplaceCiphers({this}, oldDecryptor, newEncryptor, newDecryptor);
}

void OBL_BaseObject::ReplaceCiphers(const std::vector<OBL_BaseObject*>& objects,
                                    const FBL_CipherHandle& oldDecryptor,
                                    const FBL_CipherHandle& newEncryptor,
                                    const FBL_CipherHandle& newDecryptor) {
  std::vector<OBL_BaseObject*> withThatKey;
  std::vector<FBL_BaseField*> fields;
  for (OBL_BaseObject* const object : objects) {
    // An object whose own key is unknown has an empty decryptor and could pass for a plain one
    // when the old decryptor is empty, too.
    if (!object->HasUnknownKey() && AreSameCipher(object->mDecryptor, oldDecryptor)) {
      withThatKey.push_back(object);
      const std::vector<FBL_BaseField*> own = object->GetOwnFields();
      fields.insert(fields.end(), own.begin(), own.end());
    }
    // The pointer is added even if the object has another key, since it changes with the
    // database's.
    BF_TablePTR* const pointer = object->mOwnTable->GetTablePtrField();
    if (pointer) fields.push_back(pointer);
  }
  if (!fields.empty()) {
    // The fields of all objects go in one call, so that a failure in a later object also restores
    // those of earlier ones. The handles of the objects follow only after it has succeeded.
    objects.front()->ReplaceFieldCiphers(fields, oldDecryptor, newEncryptor, newDecryptor);
  }
  for (OBL_BaseObject* const object : withThatKey) {
    object->mEncryptor = newEncryptor;
    object->mDecryptor = newDecryptor;
  }
}

// Fields with another key keep it. After a failure all have the one that they had before.
void OBL_BaseObject::ReplaceFieldCiphers(const std::vector<FBL_BaseField*>& fields,
                                         const FBL_CipherHandle& oldDecryptor,
                                         const FBL_CipherHandle& newEncryptor,
                                         const FBL_CipherHandle& newDecryptor) {
  // Only the encryptor must be remembered for each field; the former decryptor is the same for
  // all, as others are skipped.
  struct Change {
    FBL_BaseField* field;
    FBL_CipherHandle encryptor;
  };
  std::vector<Change> done;
  try {
    for (FBL_BaseField* const field : fields) {
      if (!AreSameCipher(field->GetIndex().GetIndexDecryptor(), oldDecryptor) ||
          LacksFieldKey(*field))
        continue;
      // Must be read before the replacement, which exchanges it.
      const FBL_CipherHandle encryptor = field->GetIndex().GetIndexEncryptor();
      field->GetFiles().ReplaceCiphers(oldDecryptor, newEncryptor, newDecryptor);
      done.push_back({field, encryptor});
    }
  } catch (...) {
    mDataBase.RunForGood([&] {
      for (const Change& change : done) {
        // The roles are swapped: what was new is now the cipher to read with, and each field gets
        // its former pair back.
        change.field->GetFiles().ReplaceCiphers(newDecryptor, change.encryptor, oldDecryptor);
      }
    });
    // Passed on so that callers don't go on to set the new handles.
    throw;
  }
}
