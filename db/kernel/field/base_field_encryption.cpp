/*
 * Gives a field's ciphers to its value file and index, takes them over from the owner, and tests
 * keys before they are used. SetEncryption compares a key for an encrypted field with the stored
 * example or the owner's cipher, then installs one cipher for each direction. ChangeEncryption
 * wants the present ciphers loaded already, exchanges them through ReplaceCiphers and then updates
 * the items that later tests read.
 */
#include "base/error.h"
#include "field/base_field.h"
#include "field/field_items.h"

// The file with the values and the index are enciphered, the NULL marks and the map for sorting are
// not.

bool FBL_BaseField::LacksKey() {
  return mOwner && !IsMethod() && mOwner->LacksKeyOf(*this);
}

void FBL_BaseField::RequireOwnKey() {
  if (LacksKey()) throw xFBL_WrongEncryptionKey();
}

// Clones find their files as they are.
void FBL_BaseField::InheritEncryption() {
  // A field that already has an encryptor keeps it, so the owner's key doesn't displace one of its
  // own.
  if (!mOwner || mCloneSource != this || GetFiles().GetEncryptor()) return;
  const FBL_CipherHandle encryptor = mOwner->GetEncryptor();
  if (!encryptor) return;
  SetCipher(encryptor, FBL_EmbededFile::kEncryptor);
  SetCipher(mOwner->GetDecryptor(), FBL_EmbededFile::kDecryptor);
}

bool FBL_BaseField::IsEncrypted() {
  // A loaded cipher answers at once. Without one the stored item does, so a field counts as
  // encrypted before its key has been given, which SetEncryption relies on.
  if (GetFiles().GetEncryptor()) return true;
  FBL_ItemTable* const items = GetItemTable();
  return items && mProperties->itemRow != 0 &&
         items->GetItemInt(mProperties->itemRow, kItemEncrypted) != 0;
}

void FBL_BaseField::SetEncryption(const FBL_KeyHandle& key) {
  const FBL_DataBase* const database = GetDataBase();
  if (!database || !database->IsOpen()) throw xFBL_DatabaseIsNotOpened();
  const FBL_CipherHandle encryptor = CreateCipher(kBlowfish, key, false);
  if (!encryptor || !IsEncrypted()) throw xFBL_WrongEncryptionKey();

  // A field without an example has the key of its owner.
  FBL_ItemTable* const items = GetItemTable();
  const FBL_String example = items && mProperties->itemRow != 0
                                 ? items->GetItemValue(mProperties->itemRow, kItemEncryptedExample)
                                 : FBL_String();
  const FBL_CipherHandle ownersKey = mOwner ? mOwner->GetEncryptor() : nullptr;
  const bool isRight = !example.IsEmpty() ? example == encryptor->GetCheckText()
                                          : !ownersKey || AreSameCipher(encryptor, ownersKey);
  if (!isRight) throw xFBL_WrongEncryptionKey();

  // The ciphers are set only after the test, so a wrong key leaves those in place as they were.
  SetCipher(encryptor, FBL_EmbededFile::kEncryptor);
  SetCipher(CreateCipher(kBlowfish, key, true), FBL_EmbededFile::kDecryptor);
  CloseFiles();
  OpenFiles();
}

// A calculated field stores nothing that a key of its own could protect.
void FBL_BaseField::ChangeEncryption(const FBL_KeyHandle& oldKey, const FBL_KeyHandle& newKey) {
  if (IsMethod()) throw xFBL_Exception(kErrorFieldMethod);
  const FBL_CipherHandle current = GetFiles().GetDecryptor();
  // The old key matters only for an encrypted field. It is made into a decryptor to be comparable
  // with the loaded one; if none is loaded, the change is refused whatever the key.
  if (IsEncrypted() &&
      (!current || !AreSameCipher(current, CreateCipher(kBlowfish, oldKey, true)))) {
    throw xFBL_WrongEncryptionKey();
  }
  const FBL_CipherHandle encryptor = CreateCipher(kBlowfish, newKey, false);
  FBL_WholeChange change(GetStoredDataBase());
  ReplaceCiphers(current, encryptor, CreateCipher(kBlowfish, newKey, true));

  if (!MayStoreItems()) return;
  GetDataBase()->RunForGood([&] {
    FBL_ItemTable& items = *GetItemTable();
    items.SetIntValue(mProperties->itemRow, kItemEncrypted, encryptor ? 1 : 0);
    // An example is kept for a key that differs from the owner's. One stored earlier is
    // overwritten in either case, because SetEncryption asks it before the owner.
    const bool isOwn = encryptor && !(mOwner && AreSameCipher(encryptor, mOwner->GetEncryptor()));
    if (isOwn || items.FindItem(mProperties->itemRow, kItemEncryptedExample) != 0) {
      items.SetValue(mProperties->itemRow, kItemEncryptedExample,
                     isOwn ? encryptor->GetCheckText().CString() : "");
    }
  });
  change.Finish();
}

void FBL_BaseField::SetCipher(const FBL_CipherHandle& cipher, FBL_EmbededFile::CipherUse use) {
  if (FBL_EmbededFile* const file = GetFiles().GetEncipheredFile()) file->SetCipher(cipher, use);
  if (FBL_SecondaryIndex* const index = GetIndex().GetFile()) index->SetCipher(cipher, use);
}

void FBL_BaseField::ReplaceCiphers(const FBL_CipherHandle& oldDecryptor,
                                   const FBL_CipherHandle& newEncryptor,
                                   const FBL_CipherHandle& newDecryptor) {
  const FBL_CipherHandle decryptor = GetIndex().GetIndexDecryptor();
  if (!AreSameCipher(decryptor, oldDecryptor)) return;
  if (FBL_EmbededFile* const file = GetFiles().GetEncipheredFile()) {
    file->ChangeCipher(decryptor, newEncryptor, newDecryptor);
  }
  GetIndex().ChangeCipher(decryptor, newEncryptor, newDecryptor);
}
