// The files of a field: its values, its NULL marks, and what its kind keeps besides.
#pragma once

#include <functional>
#include <memory>

#include "db/kernel/storage/bit_set_file.h"
#include "db/kernel/storage/cipher.h"
#include "db/kernel/storage/embedded_file.h"

class FBL_BaseField;

// Clones share them. Any of them may be missing: a calculated field has no values of its own, and
// only Nullable fields have NULL marks.
class FBL_FieldFiles {
 public:
  explicit FBL_FieldFiles(FBL_BaseField& field) : mField(field) {}  // the source of the clones
  FBL_FieldFiles(const FBL_FieldFiles&) = delete;
  FBL_FieldFiles& operator=(const FBL_FieldFiles&) = delete;
  ~FBL_FieldFiles();  // closes them, deletes none

  std::unique_ptr<FBL_EmbededFile> second;  // a kind's own: BLOBs, the references of VarChar
  std::unique_ptr<FBL_EmbededFile> values;  // may refer to the second file, so it goes first
  std::unique_ptr<FBL_BitSetFile> nulls;    // set for NULL

  // For all that there are: a failure with one doesn't keep it from the others.
  void CreateFiles() { ForEachFile(&FBL_EmbededFile::Create); }
  void DeleteFiles() { ForEachFile(&FBL_EmbededFile::Delete); }
  void OpenFiles() { ForEachFile(&FBL_EmbededFile::Open); }
  void CloseFiles() { ForEachFile(&FBL_EmbededFile::Close); }
  void Flush() { ForEachFile(&FBL_EmbededFile::Flush); }

  // The number that they carry is the field's position in its table.
  u16 GetPosition() const;
  void SetFileIds(u16 position);
  // While values are converted the files have another one; 0 ends that.
  void SetOwnPosition(u16 position) { mOwnPosition = position; }
  FBL_DataFile& ChooseContainerFile(bool forBlob) const;

  // ---- NULL marks
  bool IsNullRecord(RecID record) const { return nulls && nulls->GetBit(record); }
  void StoreNullBit(RecID record, bool isNull) {
    if (nulls) nulls->SetBit(record, isNull);
  }
  void CreateNullsFile();  // makes the object
  void AddNullsFile();     // and the file: no record is NULL yet
  void DropNullsFile();

  // ---- Ciphers. Only the file with the values themselves is enciphered
  FBL_EmbededFile* GetEncipheredFile() const;
  FBL_CipherHandle GetEncryptor() const;
  FBL_CipherHandle GetDecryptor() const;
  void InheritEncryption();  // the ciphers of the owner, unless there are some
  bool IsEncrypted() const;
  void SetEncryption(const FBL_KeyHandle& key);  // the key of what is enciphered; 326: another one
  void ChangeEncryption(const FBL_KeyHandle& oldKey, const FBL_KeyHandle& newKey);
  // Nothing for a field with another key.
  void ReplaceCiphers(const FBL_CipherHandle& oldDecryptor, const FBL_CipherHandle& newEncryptor,
                      const FBL_CipherHandle& newDecryptor);

 private:
  void ForEachFile(const std::function<void(FBL_EmbededFile&)>& visit);

  FBL_BaseField& mField;
  u16 mOwnPosition = 0;
};
