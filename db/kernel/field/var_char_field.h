// Texts that take no more room in the file than they need.
#pragma once

#include "db/kernel/field/string_field.h"

class FBL_VarCharFile;

// A value is what it is for BF_STRING; the greatest maximum length is FBL_VarCharFile::kMaxLength.
class BF_VarChar : public BF_STRING {
 public:
  BF_VarChar(const char* name, u16 maxLength, u16 flags);

  u32 LoadRecord(RecID record, void* out = nullptr) override;  // the characters; 0 for NULL
  void StoreRecord(RecID record) override;
  void SetNullBit(RecID record) override;  // a deleted record has an empty value
  void BeginManyChanges() override;
  void EndManyChanges() override;

  void SetRecordCount(u32 maxRecID) override;
  void OpenFiles() override;
  void DefragmentIndex() override;  // the values too

  void SetCipher(const FBL_CipherHandle& cipher, FBL_EmbededFile::CipherUse use) override;

  bool DiagnoseEmpty(FBL_String& details, bool verbose) override;
  bool DiagnoseRecords(FBL_String& details, bool verbose) override;

  // Turns the pages of databases below format 390 into the current layout. Waits for the key of an
  // enciphered field.
  void UpgradeValueFile();

 protected:
  BF_VarChar(const char* name, u8 typeCode, u16 maxLength, u16 flags);
  std::unique_ptr<FBL_EmbededFile> MakeValueFile(FBL_DataFile& container, FBL_FileId id) override;

  // Between the file and the form that a value has in memory. Reading begins with zeros in the
  // field's own buffer, with anything elsewhere, and returns the bytes of the value.
  virtual u32 ReadStored(FBL_VarCharFile& file, RecID record, u8* value) const;
  virtual void WriteStored(FBL_VarCharFile& file, RecID record, const u8* value) const;

 private:
  FBL_VarCharFile* GetValueFile() const;
};
