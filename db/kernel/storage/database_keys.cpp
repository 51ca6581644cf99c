// The database's password and its two encryption keys.
#include <algorithm>
#include <iterator>
#include <optional>

#include "db/kernel/base/error.h"
#include "db/kernel/storage/database.h"
#include "db/kernel/storage/password_hash.h"

namespace {

// Both are items under the database's own row and tell by nonzero that a key is in use.
enum Item : i32 { kEncrypted = -106, kStructureEncrypted = -107 };

// An open file answers from its header and a closed one is peeked at on disk, so a BLOB file that
// nobody has used yet can be checked without opening it. No readable header means an exception,
// not an empty hash.
FBL_PasswordHash GetStoredHash(FBL_DataFile& file) {
  const auto header =
      file.IsOpen() ? file.GetHeader() : FBL_DataFile::PeekHeader(file.GetPath().CString());
  if (!header) throw xFBL_DataFileError();
  FBL_PasswordHash hash;
  hash.words[0] = header->passwordHash[0];
  hash.words[1] = header->passwordHash[1];
  return hash;
}

}  // namespace

// The description and data files must both carry the hash. An index file of its own isn't asked,
// as ChangePassword stores none there.
bool FBL_DataBase::CheckPassword(const char* password) {
  const FBL_PasswordHash hash(password);
  if (!mDescriptionFile || GetStoredHash(*mDescriptionFile) != hash) return false;
  if (mDataFile && GetStoredHash(*mDataFile) != hash) return false;
  if (!mBLOBFile || !mBLOBFile->Exists()) return true;
  // A BLOB file is made without a password when it is first needed.
  const FBL_PasswordHash blobHash = GetStoredHash(*mBLOBFile);
  return blobHash == hash || blobHash == FBL_PasswordHash();
}

bool FBL_DataBase::ChangePassword(const char* oldPassword, const char* newPassword) {
  if (!CheckPassword(oldPassword)) return false;
  if (mReadOnly) throw xFBL_Exception(platform::kAccessDenied);
  // store skips files that aren't open, so an existing BLOB file is brought into use first;
  // otherwise it would keep the old hash and fail the next check.
  if (mBLOBFile && mBLOBFile->Exists()) GetBLOBFile();

  const auto store = [this](const FBL_PasswordHash& hash) {
    for (FBL_DataFile* const file : GetFiles()) {
      if (!file->IsOpen() || IsOnlyIndex(file)) continue;
      FBL_DataFileHeader header = file->GetHeader();
      std::copy(std::begin(hash.words), std::end(hash.words), header.passwordHash);
      file->SetHeader(header);
    }
  };
  FBL_WholeChange change(this);
  store(FBL_PasswordHash(newPassword));
  try {
    change.Finish();
  } catch (...) {
    // Every header gets the old hash back, so the password the caller still holds goes on being
    // accepted.
    store(FBL_PasswordHash(oldPassword));
    throw;
  }
  return true;
}

bool FBL_DataBase::IsEncrypted() {
  return mDataEncryptor || (mItemTable && mItemTable->GetItemInt(mItemRow, kEncrypted) != 0);
}

bool FBL_DataBase::IsStructureEncrypted() {
  if (mItemTable && mItemTable->GetItemEncryptor()) return true;
  // The header's flag can answer while mItemTable is still null, before the system tables are
  // open.
  if (mDescriptionFile && mDescriptionFile->GetHeader().structureEncrypted != 0) return true;
  return mItemTable && mItemTable->GetItemInt(mItemRow, kStructureEncrypted) != 0;
}

void FBL_DataBase::SetEncryption(const FBL_KeyHandle& key) {
  mDataEncryptor = CreateCipher(kBlowfish, key, false);
  mDataDecryptor = CreateCipher(kBlowfish, key, true);
}

void FBL_DataBase::SetStructureEncryption(const FBL_KeyHandle& key) {
  mStructureEncryptor = CreateCipher(kBlowfish, key, false);
  mStructureDecryptor = CreateCipher(kBlowfish, key, true);
}

void FBL_DataBase::ChangeStructureEncryption(const FBL_KeyHandle& oldKey,
                                             const FBL_KeyHandle& newKey) {
  if (!IsOpen() || !mItemTable) throw xFBL_DatabaseIsNotOpened();
  if (mReadOnly) throw xFBL_Exception(platform::kAccessDenied);
  FBL_CipherHandle oldDecryptor;
  // The old key is compared only when there is encryption to undo. Otherwise it is ignored and
  // oldDecryptor stays empty.
  if (IsStructureEncrypted()) {
    oldDecryptor = CreateCipher(kBlowfish, oldKey, true);
    if (!oldDecryptor || !AreSameCipher(oldDecryptor, mItemTable->GetItemDecryptor())) {
      throw xFBL_WrongStructureEncryptionKey();
    }
  }

  FBL_WholeChange change(this);
  // Kept because ReplaceItemCiphers may throw: the database's ciphers must go on matching those of
  // the item table.
  const FBL_CipherHandle previousEncryptor = mStructureEncryptor;
  const FBL_CipherHandle previousDecryptor = mStructureDecryptor;
  SetStructureEncryption(newKey);
  try {
    mItemTable->ReplaceItemCiphers(oldDecryptor, mStructureEncryptor, mStructureDecryptor);
  } catch (...) {
    mStructureEncryptor = previousEncryptor;
    mStructureDecryptor = previousDecryptor;
    throw;
  }

  const bool isEncrypted = static_cast<bool>(mStructureEncryptor);
  // The items already use the new cipher here, so a failure can't be answered by putting the old
  // ones back.
  RunForGood([&] { mItemTable->SetIntValue(mItemRow, kStructureEncrypted, isEncrypted); });
  FBL_DataFileHeader header = mDescriptionFile->GetHeader();
  header.structureEncrypted = isEncrypted;
  mDescriptionFile->SetHeader(header);
  change.Finish();
}
