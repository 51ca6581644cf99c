/*
 * Most operations of a file are handed to its container, which owns the storage, the table of
 * descriptors and a list of the file objects made on it. The object itself keeps the id, the
 * ciphers, the number of Opens, the position and the length. While it is open the length in memory
 * counts; when closed it is worked out from the table and the cache. Byte streams and word files
 * add number formats on top through Read, Write and SetPosition.
 */
#include "db/kernel/storage/embedded_file.h"

#include <algorithm>
#include <vector>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/error.h"
#include "db/kernel/storage/cache.h"
#include "db/kernel/storage/data_file.h"
#include "db/kernel/storage/database.h"

FBL_EmbededFile::FBL_EmbededFile(FBL_DataFile& container, FBL_FileId id)
    : mId(id), mContainer(&container) {
  mContainer->mEmbeddedFiles.Append(this);
}

FBL_EmbededFile::FBL_EmbededFile(FBL_DataFile& container, FBL_FileId id, FBL_Cache& cache)
    : FBL_File(cache), mId(id), mContainer(&container) {
  mContainer->mEmbeddedFiles.Append(this);
}

// An exception leaving a destructor would end the program, so it stops here. The removal below
// then runs either way, or the container would keep a pointer to a dead object.
FBL_EmbededFile::~FBL_EmbededFile() {
  try {
    GetCache().WriteBackFile(*this);
  } catch (...) {
    // Whoever needs to know has called Flush.
  }
  mContainer->mEmbeddedFiles.Remove(mContainer->mEmbeddedFiles.IndexOf(this));
}

// The check comes before the reset, so an existing file keeps its state and content.
void FBL_EmbededFile::Create() {
  if (Exists()) return;
  ResetState();
  mContainer->CreateEmbeddedFile(mId);
}

void FBL_EmbededFile::Delete() {
  if (!Exists() || IsReadOnly()) return;
  FBL_File::Delete();
  ResetState();
  mContainer->DeleteEmbeddedFile(mContainer->mFilesTable.FindIndex(mId));
}

bool FBL_EmbededFile::Exists() {
  return mContainer->mFilesTable.FindIndex(mId) >= 0;
}

void FBL_EmbededFile::Open() {
  if (mOpenCount == 0) {
    if (mContainer->FindUsable(mId) < 0) return;
    // GetLength must run while the count is still 0; later it would just return the old mLength.
    mLength = GetLength();
    mPosition = 0;
  }
  ++mOpenCount;
}

// Only the last Close flushes and rewinds. The count drops after the flush, so a file whose flush
// throws stays open.
void FBL_EmbededFile::Close() {
  if (mOpenCount == 0) return;
  if (mOpenCount == 1) {
    if (IsWriteThrough()) Flush();
    mPosition = 0;
  }
  --mOpenCount;
}

u32 FBL_EmbededFile::ReadAt(void* buffer, u64 position, u32 count) {
  return mContainer->ReadEmbedded(*this, buffer, position, count);
}

u32 FBL_EmbededFile::WriteAt(const void* buffer, u64 position, u32 count) {
  mContainer->WriteEmbedded(*this, buffer, position, count);
  mLength = LengthAfterWrite(position + count);
  return count;
}

// Cached blocks can reach beyond the length in the table: after 5 bytes are written and not
// flushed, the table says 0, the cache ends at 5, and the result is 5.
u64 FBL_EmbededFile::GetLength() {
  if (mOpenCount != 0) return mLength;
  const auto found = mContainer->mFilesTable.FindDescriptor(mId);
  return found ? std::max(found->descriptor.length, CachedEnd()) : 0;
}

void FBL_EmbededFile::PrepareWrite(u64 position, u64 count) {
  mContainer->PrepareEmbedded(*this, position, count);
}

void FBL_EmbededFile::SetLength(u64 length) {
  mContainer->RequireWritable();
  mContainer->SetEmbeddedLength(*this, length);
  // Compares with the old length, so it must come before the assignment. Blocks left past the new
  // end would make CachedEnd report too much.
  if (length < mLength) CutCachedBlocks(length);
  mLength = length;
}

void FBL_EmbededFile::SetCipher(const FBL_CipherHandle& cipher, CipherUse use) {
  FBL_CipherHandle& slot = use == kEncryptor ? mWriteCipher : mReadCipher;
  if (slot == cipher) return;
  // Pending writes must go out under the old cipher, so the slot changes only after the flush.
  Flush();
  GetCache().DropFileBlocks(*this);
  slot = cipher;
}

void FBL_EmbededFile::ChangeCipher(const FBL_CipherHandle& old,
                                   const FBL_CipherHandle& newEncryptor,
                                   const FBL_CipherHandle& newDecryptor) {
  if (!AreSameCipher(mReadCipher, old) && !AreSameCipher(mWriteCipher, old)) return;
  if (GetLength() != 0) {
    FBL_OpenedFile opened(*this);
    Flush();
    mContainer->ReplaceCiphers(*this, {mWriteCipher, mReadCipher}, {newEncryptor, newDecryptor});
    GetCache().DropFileBlocks(*this);
    opened.Close();
  }
  // Set only once the container has succeeded; if it throws, the object still holds the pair that
  // fits the stored bytes.
  mWriteCipher = newEncryptor;
  mReadCipher = newDecryptor;
}

bool FBL_EmbededFile::ChangeId(FBL_FileId id) {
  // Without this the test for a taken id would find the file itself and refuse.
  if (id == mId) return true;
  FBL_FilesTableEmb& table = mContainer->mFilesTable;
  if (table.FindIndex(id) >= 0) return false;
  if (const auto found = table.FindDescriptor(mId)) {
    mContainer->RequireWritable();
    FBL_FileDescriptor renamed = found->descriptor;
    renamed.id = id;
    table.WriteDescriptor(found->index, renamed);
  }
  mId = id;
  return true;
}

void FBL_EmbededFile::ReplaceFile(FBL_EmbededFile& replaced) {
  if (mContainer != replaced.mContainer) throw xFBL_Exception(kErrorAssertionFailed);
  mContainer->RequireWritable();
  Flush();
  replaced.StoreState();  // later it would go into the new content
  mContainer->ReplaceEmbeddedFile(replaced.mId, mId);

  mId = replaced.mId;
  const u64 length = mContainer->mFilesTable.FindDescriptor(mId)->descriptor.length;
  // Both objects now name the same stored file, so neither may keep blocks or a length from
  // before.
  for (FBL_EmbededFile* const file : {this, &replaced}) {
    GetCache().DropFileBlocks(*file);
    file->mLength = length;
  }
}

bool FBL_EmbededFile::IsReadOnly() const {
  return mContainer->IsReadOnly();
}

bool FBL_EmbededFile::IsStuck() const {
  const FBL_DataBase* const database = mContainer->GetDataBase();
  return database && database->MustFlush();
}

bool FBL_EmbededFile::IsSwapped() const {
  return mContainer->IsSwapped();
}

void FBL_EmbededFile::MoveToTempSpace() {
  if (!IsReadOnly() || !mContainer->GetDataBase()) return;
  FBL_DataFile* const space = mContainer->GetDataBase()->GetTempSpaceFile(true);
  // The list is reached through mContainer, so the object must leave the old one before the
  // pointer changes.
  mContainer->mEmbeddedFiles.Remove(mContainer->mEmbeddedFiles.IndexOf(this));
  mContainer = space;
  mContainer->mEmbeddedFiles.Append(this);
}

// --- Streams

u32 FBL_FileStream::WriteString(const char* text) {
  const u32 length = static_cast<u32>(std::string_view(text).size());
  WriteU32(length);
  Write(text, length);
  return length + 4;
}

u32 FBL_FileStream::ReadString(FBL_String& text) {
  const u32 length = ReadU32();
  // Tested before the buffer is made, so a damaged length can't ask for up to 4 GB.
  if (length > GetLength() - GetPosition()) throw xFBL_Exception(kErrorAssertionFailed);
  // Filled apart from the result, so text keeps its old value when Read throws.
  FBL_String read(length, ' ');
  if (length != 0) Read(read.Data(), length);
  text = std::move(read);
  return length + 4;
}

void FBL_FileStream::WriteU8(u8 value) {
  Write(&value, 1);
}

void FBL_FileStream::WriteU16(u16 value) {
  u8 bytes[2];
  StoreStored<u16>(bytes, value, IsSwapped());
  Write(bytes, sizeof bytes);
}

void FBL_FileStream::WriteU32(u32 value) {
  u8 bytes[4];
  StoreStored<u32>(bytes, value, IsSwapped());
  Write(bytes, sizeof bytes);
}

u8 FBL_FileStream::ReadU8() {
  u8 value;
  Read(&value, 1);
  return value;
}

u16 FBL_FileStream::ReadU16() {
  u8 bytes[2];
  Read(bytes, sizeof bytes);
  return LoadStored<u16>(bytes, IsSwapped());
}

u32 FBL_FileStream::ReadU32() {
  u8 bytes[4];
  Read(bytes, sizeof bytes);
  return LoadStored<u32>(bytes, IsSwapped());
}

// --- Words

u32 FBL_ULongFile::GetWord(u32 record) {
  // Record 3 lies at byte 8 and needs a length of 12. Record 0 wraps around here, which the next
  // line catches.
  const u64 position = u64{record - 1} * 4;
  if (record == 0 || position + 4 > GetLength()) return 0;
  u32 value;
  SetPosition(position);
  Read(&value, sizeof value);
  return value;
}

void FBL_ULongFile::SetWord(u32 record, u32 value) {
  if (record == 0) throw xFBL_Exception(kErrorAssertionFailed);
  SetPosition(u64{record - 1} * 4);
  Write(&value, sizeof value);
}

// Never lengthens: with 5 words stored, Truncate(9) compares 20 with 36 and does nothing.
void FBL_ULongFile::Truncate(u32 records) {
  if (GetLength() > u64{records} * 4) SetLength(u64{records} * 4);
}
