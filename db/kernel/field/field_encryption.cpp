// The keys of a field. The file with the values and the index are enciphered, the NULL marks and
// the map for sorting are not.
#include "db/kernel/base/error.h"
#include "db/kernel/field/base_field.h"
#include "db/kernel/field/field_items.h"
#include "platform/error.h"

// Blobs and long texts have their contents in the second file, and that one is enciphered. The
// result is null as long as the file doesn't exist, which callers must check.
FBL_EmbededFile* FBL_FieldFiles::GetEncipheredFile() const {
  const FBL_ValueForm form = FormOf(mField.GetTypeCode());
  const bool isApart = form == FBL_ValueForm::kBlob || form == FBL_ValueForm::kLongText;
  return isApart ? second.get() : values.get();
}

FBL_CipherHandle FBL_FieldFiles::GetEncryptor() const {
  const FBL_EmbededFile* const file = GetEncipheredFile();
  return file ? file->GetWriteCipher() : nullptr;
}

FBL_CipherHandle FBL_FieldFiles::GetDecryptor() const {
  const FBL_EmbededFile* const file = GetEncipheredFile();
  return file ? file->GetReadCipher() : nullptr;
}

// Gives the field its owner's pair of ciphers. A field that already has an encryptor keeps it.
void FBL_FieldFiles::InheritEncryption() {
  const FBL_FieldOwner* const owner = mField.GetOwner();
  if (!owner || GetEncryptor()) return;
  const FBL_CipherHandle encryptor = owner->GetEncryptor();
  if (!encryptor) return;
  mField.SetCipher(encryptor, FBL_EmbededFile::kEncryptor);
  mField.SetCipher(owner->GetDecryptor(), FBL_EmbededFile::kDecryptor);
}

bool FBL_FieldFiles::IsEncrypted() const {
  // A cipher is there only once the key was given. Until then the stored item tells that the
  // values are enciphered.
  if (GetEncryptor()) return true;
  FBL_ItemTable* const items = mField.GetItemTable();
  const RecID row = mField.GetProperties().itemRow;
  return items && row != 0 && items->GetItemInt(row, kItemEncrypted) != 0;
}

// Supplies the key for values that are already enciphered and rewrites none of them;
// ChangeEncryption does that. A field that isn't enciphered refuses every key here.
void FBL_FieldFiles::SetEncryption(const FBL_KeyHandle& key) {
  const FBL_DataBase* const database = mField.GetDataBase();
  if (!database || !database->IsOpen()) throw xFBL_DatabaseIsNotOpened();
  const FBL_CipherHandle encryptor = CreateCipher(kBlowfish, key, false);
  if (!encryptor || !IsEncrypted()) throw xFBL_WrongEncryptionKey();

  // A field without an example has the key of its owner.
  FBL_ItemTable* const items = mField.GetItemTable();
  const RecID row = mField.GetProperties().itemRow;
  const FBL_String example =
      items && row != 0 ? items->GetItemValue(row, kItemEncryptedExample) : FBL_String();
  const FBL_FieldOwner* const owner = mField.GetOwner();
  const FBL_CipherHandle ownersKey = owner ? owner->GetEncryptor() : nullptr;
  // A stored example decides alone. Without one the key must equal that of the owner, if the owner
  // has one at this point.
  const bool isRight = !example.IsEmpty() ? example == encryptor->GetCheckText()
                                          : !ownersKey || AreSameCipher(encryptor, ownersKey);
  if (!isRight) throw xFBL_WrongEncryptionKey();

  mField.SetCipher(encryptor, FBL_EmbededFile::kEncryptor);
  mField.SetCipher(CreateCipher(kBlowfish, key, true), FBL_EmbededFile::kDecryptor);
  mField.CloseFiles();
  mField.OpenFiles();
}

// A calculated field stores nothing that a key of its own could protect.
void FBL_FieldFiles::ChangeEncryption(const FBL_KeyHandle& oldKey, const FBL_KeyHandle& newKey) {
  if (mField.IsMethod()) throw xFBL_Exception(kErrorFieldMethod);
  const FBL_CipherHandle current = GetDecryptor();
  // The current decryptor must be present, so an enciphered field needs its key through
  // SetEncryption or its owner first, even if oldKey is right. For a field that isn't enciphered
  // oldKey isn't looked at.
  if (IsEncrypted() &&
      (!current || !AreSameCipher(current, CreateCipher(kBlowfish, oldKey, true)))) {
    throw xFBL_WrongEncryptionKey();
  }
  FBL_DataBase* const database = mField.GetStoredDataBase();
  // Checked before any file or item is touched.
  if (database && database->IsReadOnly()) throw xFBL_Exception(platform::kAccessDenied);
  const FBL_CipherHandle encryptor = CreateCipher(kBlowfish, newKey, false);
  FBL_WholeChange change(database);
  ReplaceCiphers(current, encryptor, CreateCipher(kBlowfish, newKey, true));

  if (!mField.MayStoreItems()) return;
  mField.GetDataBase()->RunForGood([&] {
    FBL_ItemTable& items = *mField.GetItemTable();
    const RecID row = mField.GetProperties().itemRow;
    const FBL_FieldOwner* const owner = mField.GetOwner();
    // Without an encryptor the values are plain from now on, and the item says so.
    items.SetIntValue(row, kItemEncrypted, encryptor ? 1 : 0);
    // An example is stored only for a key that differs from the owner's, because SetEncryption
    // takes a field without one to share the owner's key.
    const bool isOwn = encryptor && !(owner && AreSameCipher(encryptor, owner->GetEncryptor()));
    // An example from an earlier key must be overwritten even when the field now has its owner's
    // key or none, or SetEncryption would go on comparing with it. If there was none and none is
    // needed, no item is made.
    if (isOwn || items.FindItem(row, kItemEncryptedExample) != 0) {
      items.SetValue(row, kItemEncryptedExample, isOwn ? encryptor->GetCheckText().CString() : "");
    }
  });
  change.Finish();
}

// Takes values and index from the old cipher to the new pair together, so that one key continues
// to serve both. It does nothing unless the index is read with the decryptor that the caller
// names.
void FBL_FieldFiles::ReplaceCiphers(const FBL_CipherHandle& oldDecryptor,
                                    const FBL_CipherHandle& newEncryptor,
                                    const FBL_CipherHandle& newDecryptor) {
  const FBL_CipherHandle decryptor = mField.GetIndex().GetIndexDecryptor();
  if (!AreSameCipher(decryptor, oldDecryptor)) return;
  if (FBL_DataBase* const database = mField.GetStoredDataBase()) database->OnStructureChanged();
  if (FBL_EmbededFile* const file = GetEncipheredFile()) {
    // The old decryptor reads what is there, and the new pair applies afterwards. The index below
    // gets the same three.
    file->ChangeCipher(decryptor, newEncryptor, newDecryptor);
  }
  mField.GetIndex().ChangeCipher(decryptor, newEncryptor, newDecryptor);
}
