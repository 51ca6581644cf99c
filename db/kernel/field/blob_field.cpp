// The value file holds a u32 for each record, the number of a chain's first segment. The chains lie
// in a BLOB file of its own, {T, 7, p}: {T, 14, p} for system tables, {T, 0xFFF9, p} for temporary
// ones. Only that file is enciphered.
//
// A compressed value is one zlib stream, and its chain gives the size before compression. Some
// databases hold the stream of an empty value, which is told by its content.
//
// The system items "Segment" and "Compression" tell the segment size and the level. In structure
// streams follows a u32 segment size, from format 292 on.
#include "db/kernel/field/blob_field.h"

#include <algorithm>

#include "db/kernel/base/error.h"
#include "db/kernel/base/hex_text.h"
#include "db/kernel/base/value_text.h"
#include "db/kernel/field/evaluation.h"
#include "db/kernel/field/field_items.h"
#include "db/kernel/field/value_scan.h"
#include "db/kernel/storage/compressor.h"
#include "db/kernel/storage/os_file.h"

namespace {

constexpr u16 kNeverSet = kIndexed | kUnique | kUniqueMark | kNullable;
constexpr u32 kSmallestSegment = 128;
constexpr u32 kCompressorBuffer = 51200;
constexpr u32 kPieceSize = 65536;
constexpr i16 kUsualLevel = 9;
constexpr u16 kFirstWithSegmentSize = 292;

u32 GetSizeOfFile(FBL_File& file) {
  const u64 length = file.GetLength();
  if (length > 0xFFFFFFFF) throw xFBL_Exception(kErrorBlobOffset);
  return static_cast<u32>(length);
}

void CheckRange(u32 size, u32 length, u32 offset) {
  if (offset > size || length > size - offset) throw xFBL_Exception(kErrorBlobOffset);
}

}  // namespace

BF_BLOB::BF_BLOB(const char* name, u16 flags) : BF_BLOB(name, kTypeBLOB, flags) {}

BF_BLOB::BF_BLOB(const char* name, u8 typeCode, u16 flags)
    : BF_ULONG(name, typeCode, flags & ~kNeverSet) {
  UseIndex<FBL_FieldIndex>();
  Join(MakeSharable<Family>());
}

BF_BLOB::~BF_BLOB() {
  FreeUnsaved();
  std::erase(mFamily->members, this);
}

void BF_BLOB::Join(const FBL_Handle<Family>& family) {
  if (mFamily) std::erase(mFamily->members, this);
  mFamily = family;
  mFamily->members.push_back(this);
}

void BF_BLOB::CopyKindProperties(FBL_BaseField& source) {
  if (auto* const other = dynamic_cast<BF_BLOB*>(&source)) Join(other->mFamily);
}

FBL_BLOBFile* BF_BLOB::GetBlobFile() const {
  return mProperties ? static_cast<FBL_BLOBFile*>(mProperties->files.second.get()) : nullptr;
}

// ---- Who holds a chain

// Makes a chain that no record has the current value. Nothing may fail between its making and this.
void BF_BLOB::Hold(u32 chain) {
  FreeUnsaved();
  mNumber = chain;
  mIsUnsaved = chain != 0;
  mIsNull = false;
  mHasChanged = true;
}

void BF_BLOB::FreeUnsaved() noexcept {
  if (!mIsUnsaved) return;
  mIsUnsaved = false;
  const u32 chain = std::exchange(mNumber, 0);
  try {
    if (FBL_BLOBFile* const file = GetBlobFile()) {
      const FBL_OpenedFile opened(*file);
      file->DeleteChain(chain);
    }
  } catch (...) {
    // Lost room, which the diagnosis reports.
  }
}

// A record's chain has been replaced, or goes with its record.
void BF_BLOB::Retire(u32 chain, u32 successor) {
  if (chain == 0) return;
  for (BF_BLOB* const field : mFamily->members) {
    if (field->mNumber == chain) field->mNumber = successor;
  }
  GetBlobFile()->DeleteChain(chain);
}

void BF_BLOB::ReplaceInRecord(RecID record, u32 oldChain, u32 chain) {
  FBL_EmbededFile& values = *mProperties->files.values;
  u32 stored = chain;
  if (values.IsSwapped()) SwapBytes(&stored, sizeof stored, false);
  values.SetPosition(u64{record - 1} * sizeof stored);
  values.Write(&stored, sizeof stored);
  Retire(oldChain, chain);
}

u32 BF_BLOB::LoadRecord(RecID record, void* out) {
  if (!out) FreeUnsaved();
  return BF_ULONG::LoadRecord(record, out);
}

void BF_BLOB::StoreRecord(RecID record) {
  FBL_BLOBFile* const file = GetBlobFile();
  if (!file) return BF_ULONG::StoreRecord(record);
  const FBL_OpenedFile opened(*file);
  const u32 old = mHasOldValue ? Load<u32>(mOldValue.data()) : 0;
  if (!mIsUnsaved && mNumber != old) Hold(file->CopyChain(*file, mNumber));
  BF_ULONG::StoreRecord(record);
  mIsUnsaved = false;
  if (mHasOldValue) Store<u32>(mOldValue.data(), mNumber);
  if (old != mNumber) Retire(old, mNumber);
}

// The number goes too: a record added later in this place would take it for its own.
void BF_BLOB::SetNullBit(RecID record) {
  if (FBL_BLOBFile* const file = GetBlobFile()) {
    const FBL_OpenedFile opened(*file);
    u32 chain = 0;
    BF_ULONG::LoadRecord(record, &chain);
    ReplaceInRecord(record, chain, 0);
  }
  BF_ULONG::SetNullBit(record);
}

void BF_BLOB::LoadOldValue() {
  BF_ULONG::LoadOldValue();
  mIsOldNull = Load<u32>(mOldValue.data()) == 0;
}

void BF_BLOB::SetValue(const void* value) {
  const u32 chain = Load<u32>(value);
  FBL_BLOBFile* const file = GetBlobFile();
  if (chain != mNumber && file) {
    const FBL_OpenedFile opened(*file);
    Hold(file->CopyChain(*file, chain));
  }
  mHasChanged = true;
}

void BF_BLOB::SetBlank() {
  FreeUnsaved();
  BF_ULONG::SetBlank();
}

// ---- Chains as content

// Also those of databases whose field was compressed before it held the value.
bool BF_BLOB::IsStream(u32 chain) {
  FBL_BLOBFile& file = *GetBlobFile();
  if (file.GetUncompressedSize(chain) != 0) return true;
  constexpr u8 kEmptyStream[] = {3, 0, 0, 0, 0, 1};  // after two bytes that tell the level
  u8 bytes[2 + sizeof kEmptyStream];
  if (!IsCompressed() || file.GetStoredSize(chain) != sizeof bytes) return false;
  file.ReadChain(bytes, sizeof bytes, chain, 0);
  return std::equal(bytes + 2, std::end(bytes), kEmptyStream);
}

u32 BF_BLOB::GetContentSize(u32 chain) {
  FBL_BLOBFile* const file = GetBlobFile();
  if (!file || chain == 0) return 0;
  const FBL_OpenedFile opened(*file);
  return IsStream(chain) ? file->GetUncompressedSize(chain) : file->GetStoredSize(chain);
}

// In the form of the file.
void BF_BLOB::ReadStored(u32 chain, void* out, u32 length, u32 offset) {
  FBL_BLOBFile& file = *GetBlobFile();
  if (!IsStream(chain)) return file.ReadChain(out, length, chain, offset);
  CheckRange(file.GetUncompressedSize(chain), length, offset);
  if (length == 0) return;
  if (offset != 0) {
    std::vector<u8> start(offset + length);
    ReadStored(chain, start.data(), offset + length, 0);
    std::copy_n(start.begin() + offset, length, static_cast<u8*>(out));
    return;
  }
  const auto compressor = CreateZipCompressor(mFamily->compressionLevel, kCompressorBuffer);
  const u32 storedSize = file.GetStoredSize(chain);
  compressor->BeginDecompress(out, length);
  for (u32 at = 0; at < storedSize && compressor->GetTotalOut() < length;) {
    const u32 size = std::min(storedSize - at, compressor->BufferSize());
    file.ReadChain(compressor->Buffer(), size, chain, at);
    compressor->DecompressStep(size);
    compressor->ResetBuffer(false);
    at += size;
  }
  compressor->EndDecompress();
}

std::vector<u8> BF_BLOB::ReadContent(u32 chain, u32 maxLength) {
  std::vector<u8> bytes;
  FBL_BLOBFile* const file = GetBlobFile();
  if (!file || chain == 0) return bytes;
  const FBL_OpenedFile opened(*file);
  bytes.resize(std::min(GetContentSize(chain), maxLength));
  const u32 length = static_cast<u32>(bytes.size());
  ReadStored(chain, bytes.data(), length, 0);
  ConvertContent(bytes.data(), length, true);
  return bytes;
}

u32 BF_BLOB::NewChain(const void* bytes, u32 length, bool compress) {
  if (compress && length != 0) return NewStream(bytes, length);
  return GetBlobFile()->WriteChain(bytes, length, 0, 0);
}

u32 BF_BLOB::NewStream(const void* bytes, u32 length) {
  FBL_BLOBFile& file = *GetBlobFile();
  const auto compressor = CreateZipCompressor(mFamily->compressionLevel, kCompressorBuffer);
  u32 chain = 0;
  try {
    compressor->BeginCompress(bytes, length);
    u32 written = 0;
    for (bool isFull = true; isFull;) {
      isFull = compressor->CompressStep();
      const u32 size = compressor->GetTotalOut() - written;
      chain = file.WriteChain(compressor->Buffer(), size, chain, written);
      compressor->ResetBuffer(true);
      written += size;
    }
    compressor->EndCompress();
    file.SetUncompressedSize(chain, length);
  } catch (...) {
    try {
      if (chain != 0) file.DeleteChain(chain);
    } catch (...) {  // what led here says more
    }
    throw;
  }
  return chain;
}

// The chain to change in place: the own unsaved one, or that of the record. The index still needs
// the record's old text, so there the changes go into a copy.
u32 BF_BLOB::GetEditableChain() {
  if (!mIsUnsaved && (GetFlags() & kIndexed)) {
    Hold(GetBlobFile()->CopyChain(*GetBlobFile(), mNumber));
  }
  return mNumber;
}

// ---- The bytes of the current value

std::optional<FBL_String> BF_BLOB::EvaluateText(RecID record, u32 maxLength) {
  FBL_String text;
  u32 unused;
  const bool hasText =
      Evaluate(&unused, [&](OBL_Item& item) { text = item.GetStringObject(record, maxLength); });
  return hasText ? std::optional(std::move(text)) : std::nullopt;
}

bool BF_BLOB::CalculateMethod(RecID record, void* out) {
  return Evaluate(out, [&](OBL_Item& item) {
    item.GetStringObject(record, 1);  // tells whether it is NULL
    Store<u32>(out, 1);
  });
}

u32 BF_BLOB::GetDataSize() {
  RequireOwnKey();
  if (!HasMethod()) return GetContentSize(mNumber);
  const auto text = EvaluateText(mCurrentRecID, 0xFFFFFFFF);
  return text ? text->Length() : 0;
}

u32 BF_BLOB::ReadData(void* out, u32 length, u32 offset) {
  RequireOwnKey();
  if (HasMethod()) {
    const auto text = EvaluateText(mCurrentRecID, 0xFFFFFFFF);
    if (!text || offset >= text->Length()) return 0;
    return static_cast<u32>(text->View().copy(static_cast<char*>(out), length, offset));
  }
  FBL_BLOBFile* const file = GetBlobFile();
  if (!file || mNumber == 0) {
    if (length != 0) std::memset(out, 0, length);
    return length;
  }
  const FBL_OpenedFile opened(*file);
  ReadStored(mNumber, out, length, offset);
  ConvertContent(out, length, true);
  return length;
}

void BF_BLOB::WriteData(const void* data, u32 length, u32 offset) {
  FBL_BLOBFile* const file = GetBlobFile();
  if (!file) return;
  if (!data) return SetBlank();
  const FBL_OpenedFile opened(*file);
  std::vector<u8> converted;
  if (file->IsSwapped() && length != 0) {
    const u8* const bytes = static_cast<const u8*>(data);
    converted.assign(bytes, bytes + length);
    ConvertContent(converted.data(), length, false);
    data = converted.data();
  }
  if (offset == 0) {
    Hold(NewChain(data, length, IsCompressed()));
  } else if (mNumber != 0 && (IsCompressed() || IsStream(mNumber))) {
    const u32 size = GetContentSize(mNumber);
    CheckRange(size, 0, offset);
    CheckRange(0xFFFFFFFF, length, offset);
    std::vector<u8> value(std::max(size, offset + length));
    ReadStored(mNumber, value.data(), size, 0);
    std::copy_n(static_cast<const u8*>(data), length, value.begin() + offset);
    Hold(NewChain(value.data(), static_cast<u32>(value.size()), IsCompressed()));
  } else {
    file->WriteChain(data, length, GetEditableChain(), offset);
    mHasChanged = true;
  }
}

// The record keeps its chain until it is stored.
void BF_BLOB::DeleteData() {
  Hold(0);
}

void BF_BLOB::SetDataSize(u32 size) {
  FBL_BLOBFile* const file = GetBlobFile();
  if (!file || mNumber == 0) return;
  if (size == 0) return DeleteData();
  const FBL_OpenedFile opened(*file);
  u32 present = GetContentSize(mNumber);
  if (IsStream(mNumber)) {
    std::vector<u8> value(size);
    ReadStored(mNumber, value.data(), std::min(size, present), 0);
    return Hold(NewChain(value.data(), size, IsCompressed()));
  }
  const u32 chain = GetEditableChain();
  if (size < present) file->SetChainSize(chain, size);
  const std::vector<u8> zeros(size > present ? std::min(size - present, kPieceSize) : 0);
  while (present < size) {
    const u32 piece = std::min(size - present, kPieceSize);
    file->WriteChain(zeros.data(), piece, chain, present);
    present += piece;
  }
  mHasChanged = true;
}

void BF_BLOB::ImportFromFile(const char* path) {
  FBL_BLOBFile* const file = GetBlobFile();
  if (!file || !path) return;
  const FBL_OpenedFile opened(*file);
  if (!IsCompressed() && !file->IsSwapped()) return Hold(file->ImportFile(path, 0));
  FBL_FileWin source(path);
  const FBL_OpenedFile openedSource(source);
  const u32 length = GetSizeOfFile(source);
  std::vector<u8> bytes(length + 1);
  if (source.ReadAt(bytes.data(), 0, length) != length) throw xFBL_Exception(kErrorEndOfFile);
  WriteData(bytes.data(), length, 0);
}

void BF_BLOB::ExportToFile(const char* path) {
  UpdateCalculatedValue();
  if (!path || IsNull()) return;
  const u32 size = GetDataSize();
  const bool isWhole = HasMethod() || IsCompressed();
  std::vector<u8> bytes(isWhole ? size : std::min(size, kPieceSize));
  FBL_FileWin target(path);
  target.CreateOSFile();
  FBL_OpenedFile opened(target);
  for (u32 offset = 0; offset < size;) {
    const u32 piece = std::min(size - offset, static_cast<u32>(bytes.size()));
    ReadData(bytes.data(), piece, offset);
    target.Write(bytes.data(), piece);
    offset += piece;
  }
  target.Flush();
  opened.Close();
}

void BF_BLOB::AssignFromField(FBL_BaseField& source) {
  source.UpdateCalculatedValue();
  if (source.IsNull()) return SetBlank();
  FBL_BLOBFile* const file = GetBlobFile();
  if (!file) return;
  auto* const blob = dynamic_cast<BF_BLOB*>(&source);
  if (!blob) {
    // Binary values may hold zero bytes and need as much room as their text.
    std::vector<char> text(std::max(source.GetMaxTextLength() + 1, kMaxNumberText));
    const char* const end = source.ValueToText(text.data(), static_cast<u32>(text.size()));
    return WriteData(text.data(), static_cast<u32>(end - text.data()), 0);
  }
  const FBL_OpenedFile opened(*file);
  FBL_BLOBFile* const sourceFile = blob->GetBlobFile();
  const bool hasSameForm = sourceFile && blob->IsCompressed() == IsCompressed() &&
                           sourceFile->IsSwapped() == file->IsSwapped() &&
                           (source.GetTypeCode() == GetTypeCode() || !file->IsSwapped());
  if (hasSameForm) {
    const FBL_OpenedFile openedSource(*sourceFile);
    return Hold(file->CopyChain(*sourceFile, blob->mNumber));
  }
  const u32 size = blob->GetDataSize();
  std::vector<u8> bytes(size + 1);
  blob->ReadData(bytes.data(), size, 0);
  WriteData(bytes.data(), size, 0);
}

// ---- As text

std::unique_ptr<FBL_String> BF_BLOB::GetString(u32 maxBytes) {
  std::vector<u8> bytes(std::min(GetDataSize(), maxBytes));
  const u32 length = static_cast<u32>(bytes.size());
  if (length != 0) ReadData(bytes.data(), length, 0);
  return std::make_unique<FBL_String>(BinaryToHexText(bytes.data(), length));
}

std::unique_ptr<FBL_String> BF_BLOB::GetXmlString(u32 indent) {
  auto text = std::make_unique<FBL_String>();
  std::vector<u8> bytes(GetDataSize());
  if (bytes.empty()) return text;
  const u32 length = static_cast<u32>(bytes.size());
  ReadData(bytes.data(), length, 0);
  text->Append('\n').Append(BinaryToHexText(bytes.data(), length, false, indent));
  text->Append('\n').Append(FBL_String(indent, '\t'));
  return text;
}

void BF_BLOB::SetFromHexText(std::string_view text) {
  const std::vector<u8> bytes = HexTextToBinary(text);
  if (!bytes.empty()) WriteData(bytes.data(), static_cast<u32>(bytes.size()), 0);
}

void BF_BLOB::SetFromText(const char* text) {
  SetFromHexText(text ? text : "");
}

void BF_BLOB::SetFromUTF8(FBL_String& text) {
  SetFromHexText(text);
}

// ---- Flags and stored descriptions

void BF_BLOB::SetSegmentSize(u32 size, bool store) {
  mFamily->segmentSize = std::max(size, kSmallestSegment);
  if (!store || !MayStoreItems()) return;
  FBL_WholeChange change(GetStoredDataBase());
  GetItemTable()->SetIntValue(mProperties->itemRow, kItemSegment,
                              static_cast<i32>(mFamily->segmentSize));
  change.Finish();
}

void BF_BLOB::SetFlag(u16 mask, bool store) {
  AddFlags(mask & ~kNeverSet, store);
}

void BF_BLOB::AddFlags(u16 mask, bool store) {
  if (!mProperties) return;
  if (mask & ~GetFlags() & kCompressed) {
    mFamily->compressionLevel = kUsualLevel;
    RewriteValues(true);
    if (store && MayStoreItems()) {
      GetItemTable()->SetIntValue(mProperties->itemRow, kItemCompression, kUsualLevel);
    }
  }
  BF_ULONG::SetFlag(mask, store);
}

void BF_BLOB::ClearFlag(u16 mask, bool store) {
  if (!mProperties) return;
  if (mask & GetFlags() & kCompressed) RewriteValues(false);
  BF_ULONG::ClearFlag(mask, store);
}

void BF_BLOB::RewriteValues(bool compress) {
  FBL_BLOBFile* const file = GetBlobFile();
  if (!mTable || !file || !GetRecordFile().IsOpen()) return;
  const FBL_OpenedFile opened(*file);
  const auto records = mTable->GetAllRecords();
  for (RecID record = records->NextItem(0); record != 0; record = records->NextItem(record)) {
    u32 chain = 0;
    BF_ULONG::LoadRecord(record, &chain);
    if (chain == 0 || IsStream(chain) == compress) continue;
    std::vector<u8> bytes(GetContentSize(chain));
    const u32 length = static_cast<u32>(bytes.size());
    ReadStored(chain, bytes.data(), length, 0);
    ReplaceInRecord(record, chain, NewChain(bytes.data(), length, compress));
  }
}

void BF_BLOB::LoadItems(FBL_ItemTable& items) {
  BF_ULONG::LoadItems(items);
  mProperties->flags &= ~kNullable;
  const RecID row = mProperties->itemRow;
  const u32 segmentSize = static_cast<u32>(items.GetItemInt(row, kItemSegment));
  if (segmentSize > FBL_BLOBFile::kSegmentHeaderSize) mFamily->segmentSize = segmentSize;
  if (IsCompressed() && items.FindItem(row, kItemCompression) != 0) {
    mFamily->compressionLevel =
        static_cast<i16>(std::clamp(items.GetItemInt(row, kItemCompression), -1, 9));
  }
}

RecID BF_BLOB::StoreItems() {
  const RecID row = BF_ULONG::StoreItems();
  if (row == 0) return 0;
  FBL_ItemTable& items = *GetItemTable();
  items.SetIntValue(row, kItemSegment, static_cast<i32>(mFamily->segmentSize));
  if (IsCompressed()) items.SetIntValue(row, kItemCompression, mFamily->compressionLevel);
  return row;
}

void BF_BLOB::WriteStructure(FBL_FileStream& stream) {
  BF_ULONG::WriteStructure(stream);
  stream.WriteU32(mFamily->segmentSize);
}

void BF_BLOB::ReadStructure(FBL_FileStream& stream) {
  BF_ULONG::ReadStructure(stream);
  mProperties->flags &= ~kNullable;
  if (LoadingFormatVersion < kFirstWithSegmentSize) return;
  const u32 segmentSize = stream.ReadU32();
  if (segmentSize > FBL_BLOBFile::kSegmentHeaderSize) mFamily->segmentSize = segmentSize;
}

// ---- Searches

std::unique_ptr<FBL_BitSet> BF_BLOB::FindNulls() {
  if (!mTable) return std::make_unique<FBL_BitSet>(0);
  auto nulls = mTable->GetAllRecords();
  FBL_ValueScan scan(*this);
  for (RecID record = nulls->NextItem(0); record != 0; record = nulls->NextItem(record)) {
    if (Load<u32>(scan.Read(record)) != 0) nulls->Remove(record);
  }
  return nulls;
}

// ---- Files

void BF_BLOB::CreateStorageObjects(u16 position) {
  if (mTable && (GetFlags() & kValueFile) && !mProperties->files.second) {
    FBL_FileId id = GetRecordFile().GetId();
    id.kind = id.kind == kKindSystemTable      ? kKindSystemBlob
              : id.kind == kKindTemporaryTable ? kKindTemporaryBlob
                                               : kKindBlob;
    id.position = position;
    mProperties->files.second = std::make_unique<FBL_BLOBFile>(GetFiles().ChooseContainerFile(true),
                                                               id, mFamily->segmentSize);
  }
  BF_ULONG::CreateStorageObjects(position);
}

void BF_BLOB::DeleteFiles() {
  for (BF_BLOB* const field : mFamily->members) {
    field->mNumber = 0;
    field->mIsUnsaved = false;
  }
  BF_ULONG::DeleteFiles();
}

void BF_BLOB::CloseFiles() {
  FreeUnsaved();
  BF_ULONG::CloseFiles();
}
