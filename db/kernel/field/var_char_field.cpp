// A field has two files in the container of its table, for the table's id {T, k} and position p:
//
//   values       {T, k, p}    see var_char_file.cpp; the characters of each text
//   references   {T, 12, p}   {T, 14, p} for system tables, {T, 0xFFF4, p} for temporary ones;
//                             never enciphered
#include "db/kernel/field/var_char_field.h"

#include "db/kernel/index/var_char_file.h"

namespace {

constexpr u16 kKindReferences = 12;
constexpr u16 kKindSystemReferences = 14;
constexpr u16 kKindTemporaryReferences = 0xFFF4;

// The table's own kind decides: a system table gives 14, a temporary one 0xFFF4, and whatever else
// 12.
u16 ReferenceKind(u16 tableKind) {
  if (tableKind == kKindSystemTable) return kKindSystemReferences;
  return tableKind == kKindTemporaryTable ? kKindTemporaryReferences : kKindReferences;
}

}  // namespace

BF_VarChar::BF_VarChar(const char* name, u16 maxLength, u16 flags)
    : BF_VarChar(name, kTypeVarChar, maxLength, flags) {}

BF_VarChar::BF_VarChar(const char* name, u8 typeCode, u16 maxLength, u16 flags)
    : BF_STRING(name, typeCode, maxLength, flags) {}

// The cast holds because MakeValueFile makes nothing but this type. Null while the field has no
// value file, which the callers test for.
FBL_VarCharFile* BF_VarChar::GetValueFile() const {
  return static_cast<FBL_VarCharFile*>(mProperties->files.values.get());
}

// ---- Records

u32 BF_VarChar::LoadRecord(RecID record, void* out) {
  u8* value = static_cast<u8*>(out);
  // Without a buffer from the caller the field itself moves to the record: its current record,
  // null flag and own buffer change. With one, the field's state stays as it was, and the null
  // flag says nothing of the value read.
  if (!out) {
    mCurrentRecID = record;
    mHasChanged = false;
    mIsNull = GetFiles().IsNullRecord(record);
    value = mValue;
    // ReadStored writes the characters and one zero only, so what a longer value left behind them
    // must go first.
    std::memset(value, 0, GetValueSize());
    // NULL and record 0 leave the buffer all zeros, and the value file isn't asked.
    if (mIsNull || record == 0) return 0;
  } else if (HasMethod()) {
    return FBL_BaseField::LoadRecord(record, out);
  }
  FBL_VarCharFile* const file = GetValueFile();
  return file ? ReadStored(*file, record, value) : 0;
}

void BF_VarChar::StoreRecord(RecID record) {
  mCurrentRecID = record;
  if (mProperties->files.nulls) {
    // The calculation comes before the null bit is stored, so that the bit belongs to the new
    // value and not to that of the record before.
    if (HasMethod()) UpdateCalculatedValue();
    GetFiles().StoreNullBit(record, mIsNull);
  }
  if (FBL_VarCharFile* const file = GetValueFile()) {
    // A NULL takes no characters in the file; its null bit alone tells it from an empty text.
    if (IsNull()) {
      file->WriteValue(record, nullptr, 0);
    } else {
      WriteStored(*file, record, mValue);
    }
  }
  mHasChanged = false;
}

void BF_VarChar::SetNullBit(RecID record) {
  if (FBL_VarCharFile* const file = GetValueFile()) file->WriteValue(record, nullptr, 0);
  BF_STRING::SetNullBit(record);
}

void BF_VarChar::BeginManyChanges() {
  if (FBL_VarCharFile* const file = GetValueFile()) file->BeginManyChanges();
}

void BF_VarChar::EndManyChanges() {
  if (FBL_VarCharFile* const file = GetValueFile()) file->EndManyChanges();
}

// The buffer needs room for the maximum length and one byte more: a text of full length still gets
// its zero behind it.
u32 BF_VarChar::ReadStored(FBL_VarCharFile& file, RecID record, u8* value) const {
  const u32 length = file.ReadValue(record, value, GetMaxLength());
  value[length] = 0;
  if (file.IsSwapped()) SwapBytes(value, length, true);
  return length;
}

// All but the zeros at the end: raw data has zero bytes of its own.
void BF_VarChar::WriteStored(FBL_VarCharFile& file, RecID record, const u8* value) const {
  // With a maximum of 5, the bytes 'a', 0, 'b', 0, 0 are stored as 3 bytes: the zero in the middle
  // stays. A value of nothing but zeros has length 0.
  u32 length = GetMaxLength();
  while (length != 0 && value[length - 1] == 0) --length;
  if (!file.IsSwapped()) return file.WriteValue(record, value, length);
  // The bytes are swapped in a copy, because the caller's value must keep the machine's order.
  std::vector<u8> stored(value, value + length);
  SwapBytes(stored.data(), length, false);
  file.WriteValue(record, stored.data(), length);
}

// ---- Files

std::unique_ptr<FBL_EmbededFile> BF_VarChar::MakeValueFile(FBL_DataFile& container, FBL_FileId id) {
  auto& references = GetFiles().second;
  // The value file is built on the references file, so this one is made first and, owned by the
  // field's files, has to stay as long as the value file uses it. Both share word and position;
  // only the kind differs.
  references = std::make_unique<FBL_EmbededFile>(
      container, FBL_FileId{id.word, ReferenceKind(id.kind), id.position});
  return std::make_unique<FBL_VarCharFile>(container, id, GetMaxLength(), *references);
}

void BF_VarChar::SetRecordCount(u32 maxRecID) {
  if (FBL_VarCharFile* const file = GetValueFile()) {
    FBL_OpenedFile opened(*file);
    file->SetValueCount(maxRecID);
    opened.Close();
  }
  if (mProperties->files.nulls) mProperties->files.nulls->SetBitCount(maxRecID);
}

void BF_VarChar::OpenFiles() {
  BF_STRING::OpenFiles();
  // The base class opens the files first. An enciphered field without its key is passed over here,
  // and SetCipher makes up for it.
  if (GetDataBase()->IsUpgradingStorage()) UpgradeValueFile();
}

void BF_VarChar::DefragmentIndex() {
  BF_STRING::DefragmentIndex();
  if (FBL_VarCharFile* const file = GetValueFile()) file->Defragment();
}

void BF_VarChar::UpgradeValueFile() {
  FBL_VarCharFile* const file = GetValueFile();
  // Nothing to convert without a file on disk, and pages that can't be deciphered yet must not be
  // touched.
  if (!file || !file->Exists() || (GetFiles().IsEncrypted() && !GetFiles().GetDecryptor())) return;
  FBL_OpenedFile opened(*file);
  file->ConvertPages();
  opened.Close();
}

// ---- Encryption

void BF_VarChar::SetCipher(const FBL_CipherHandle& cipher, FBL_EmbededFile::CipherUse use) {
  // The base class hands on the cipher before the pages are converted, as converting has to read
  // them.
  BF_STRING::SetCipher(cipher, use);
  const bool canRead = cipher && use == FBL_EmbededFile::kDecryptor;
  const FBL_DataBase* const database = GetDataBase();
  // While the database isn't open yet, the upgrade is left to OpenFiles.
  if (canRead && database && database->IsOpen() && database->IsUpgradingStorage()) {
    UpgradeValueFile();
  }
}

// ---- Diagnosis

bool BF_VarChar::DiagnoseEmpty(FBL_String& details, bool verbose) {
  // True means that nothing is wrong: no value file, or one without pages. The text is added only
  // when verbose, but the result is false either way.
  FBL_VarCharFile* const file = GetValueFile();
  if (!file) return true;
  const FBL_OpenedFile opened(*file);
  const u32 pages = file->PageCount();
  if (pages == 0) return true;
  if (verbose) {
    details.Append("(!) Table is empty but VarChar file has ").AppendULong(pages);
    details.Append("logical pages.\n");
  }
  return false;
}

bool BF_VarChar::DiagnoseRecords(FBL_String& details, bool verbose) {
  FBL_VarCharFile* const file = GetValueFile();
  if (!file) return true;
  const FBL_OpenedFile opened(*file);
  return file->Diagnose(details, verbose, GetRecordFile());
}
