// The layout of a container. Integers are little-endian when byte 1 of the file is 2, else
// big-endian.
//
//   0     header, 44 bytes
//           0  u8   0
//           1  u8   byte order
//           2  u16  32; 64 in a file whose table of files was converted
//           4  u16  format version, then u16 schema version: one u32
//           8  u32  segment size S, a multiple of 1024 from 1024 to 65536
//          12  u32  number L of segments that hold the link table
//          16  u32  number of embedded files, the table of files included
//          20  u32  first segment of the table of files
//          24  u32  storage mode of the database
//          28  u32  password hash, two words
//          36  u32  1 while the file is open: found at opening, it tells of a crash
//          40  u32  1 when the database's structure is enciphered
//          44  u32  in the description and the data file: a number that tells whether an undo log
//                   is theirs (undo_log.cpp), in the machine's order
//   48    zeros
//   1024  segments: number n, from 1, begins at 1024 + (n - 1) * S
//
// Segments 1 to L are the link table, one u32 per segment: 0 for a free one, 0xFFFFFFFF for the
// last of a chain, else the number of the next in the chain. Those of the table itself name
// themselves. Entries count from segment 1, so the table has room for L * S / 4 segments.
//
// An embedded file is a chain of segments. Each has an entry in the table of files:
//
//   0   u32  first segment
//   4   u32  number of segments: as many as the length needs, but at least 1
//   8   u64  length in bytes
//   16  u32, u16, u16  id: word, kind, position; all zero in a free entry
//
// Format versions up to 393 have a u32 length and so entries of 20 bytes, until they are converted.
// Entry 0 describes the table itself. What a chain holds past its file's length is undefined: it is
// cleared when the file grows over it. Enciphered files are stored in whole units of 1024 bytes.
//
// A container that a process left open may have parts of what it was doing then. undo_log.cpp tells
// how it gets back to the last flush.
#include "db/kernel/storage/data_file.h"

#include <algorithm>
#include <cstring>
#include <exception>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/error.h"
#include "db/kernel/storage/cache.h"
#include "db/kernel/storage/database.h"
#include "platform/error.h"

namespace {

constexpr u32 kHeaderSize = 44;
constexpr u32 kHeaderArea = 1024;
constexpr u32 kOpenWordOffset = 36;
constexpr u32 kLogNumberOffset = 44;
constexpr u32 kSmallestSegment = 1024;
constexpr u32 kLargestSegment = 65536;

constexpr u8 kLittleEndian = 2;
constexpr u16 kConvertedMark = 64;
constexpr u16 kLastOldTableVersion = 393;
constexpr u32 kEntrySize = 24;
constexpr u32 kOldEntrySize = 20;

constexpr FBL_FileId kFilesTableId{0, 1, 0};

// The words of the header from offset 4 on.
template <class Header, class Visit>
void VisitWords(Header& header, Visit visit) {
  u32 offset = 4;
  for (auto* word :
       {&header.version, &header.segmentSize, &header.linkTableSegments, &header.fileCount,
        &header.filesTableSegment, &header.storageMode, &header.passwordHash[0],
        &header.passwordHash[1], &header.openWord, &header.structureEncrypted}) {
    visit(offset, *word);
    offset += 4;
  }
}

void EncodeHeader(const FBL_DataFileHeader& header, u8* bytes) {
  const bool swapped = header.byteOrder != kLittleEndian;
  bytes[0] = 0;
  bytes[1] = header.byteOrder;
  StoreStored<u16>(bytes + 2, header.tableMark, swapped);
  VisitWords(header,
             [&](u32 offset, u32 word) { StoreStored<u32>(bytes + offset, word, swapped); });
}

FBL_DataFileHeader DecodeHeader(const u8* bytes) {
  FBL_DataFileHeader header;
  header.byteOrder = bytes[1];
  const bool swapped = header.byteOrder != kLittleEndian;
  header.tableMark = LoadStored<u16>(bytes + 2, swapped);
  VisitWords(header,
             [&](u32 offset, u32& word) { word = LoadStored<u32>(bytes + offset, swapped); });
  return header;
}

bool IsSegmentSize(u32 size) {
  return size >= kSmallestSegment && size <= kLargestSegment && size % kSmallestSegment == 0;
}

bool IsPlausible(const FBL_DataFileHeader& header) {
  return IsSegmentSize(header.segmentSize) && header.linkTableSegments != 0 &&
         header.filesTableSegment > header.linkTableSegments;
}

void EncodeDescriptor(const FBL_FileDescriptor& descriptor, u32 size, bool swapped, u8* bytes) {
  StoreStored<u32>(bytes, descriptor.firstSegment, swapped);
  StoreStored<u32>(bytes + 4, descriptor.segmentCount, swapped);
  if (size == kEntrySize) {
    StoreStored<u64>(bytes + 8, descriptor.length, swapped);
  } else {
    StoreStored<u32>(bytes + 8, static_cast<u32>(descriptor.length), swapped);
  }
  StoreStored<u32>(bytes + size - 8, descriptor.id.word, swapped);
  StoreStored<u16>(bytes + size - 4, descriptor.id.kind, swapped);
  StoreStored<u16>(bytes + size - 2, descriptor.id.position, swapped);
}

FBL_FileDescriptor DecodeDescriptor(const u8* bytes, u32 size, bool swapped) {
  FBL_FileDescriptor descriptor;
  descriptor.firstSegment = LoadStored<u32>(bytes, swapped);
  descriptor.segmentCount = LoadStored<u32>(bytes + 4, swapped);
  descriptor.length = size == kEntrySize ? LoadStored<u64>(bytes + 8, swapped)
                                         : LoadStored<u32>(bytes + 8, swapped);
  descriptor.id.word = LoadStored<u32>(bytes + size - 8, swapped);
  descriptor.id.kind = LoadStored<u16>(bytes + size - 4, swapped);
  descriptor.id.position = LoadStored<u16>(bytes + size - 2, swapped);
  return descriptor;
}

}  // namespace

// --- The table of files

FBL_FilesTableEmb::FBL_FilesTableEmb(FBL_DataFile& container)
    : FBL_EmbededFile(container, kFilesTableId, container.GetCache()) {}

FBL_FileDescriptor FBL_FilesTableEmb::ReadDescriptor(i32 index) {
  return index >= 0 && index < Count() ? mEntries[index].descriptor : FBL_FileDescriptor{};
}

void FBL_FilesTableEmb::WriteDescriptor(i32 index, const FBL_FileDescriptor& descriptor) {
  if (index < 0 || index > Count()) throw xFBL_Exception(kErrorAssertionFailed);
  FBL_FileDescriptor stored = descriptor;
  if (stored.IsLive()) stored.segmentCount = mContainer->SegmentsFor(stored.length);
  if (index == Count()) mContainer->ResizeFilesTable(Count() + 1);
  SetEntry(index, stored);
  MarkChanged(index, index + 1);
}

void FBL_FilesTableEmb::MarkChanged(i32 first, i32 end) {
  mChangedFirst = mChangedEnd == 0 ? first : std::min(mChangedFirst, first);
  mChangedEnd = std::max(mChangedEnd, end);
}

std::optional<FBL_FilesTableEmb::Found> FBL_FilesTableEmb::FindDescriptor(FBL_FileId id) {
  const i32 index = FindIndex(id);
  if (index < 0) return std::nullopt;
  return Found{mEntries[index].descriptor, index};
}

i32 FBL_FilesTableEmb::FindFreeEntry() {
  return mFreeEntries.empty() ? Count() : *mFreeEntries.begin();
}

i32 FBL_FilesTableEmb::FindIndex(FBL_FileId id) const {
  const auto found = mIndexes.find(id);
  return found == mIndexes.end() ? -1 : found->second;
}

void FBL_FilesTableEmb::SetEntry(i32 index, const FBL_FileDescriptor& descriptor) {
  if (index == Count()) mEntries.emplace_back();
  Entry& entry = mEntries[index];
  if (FindIndex(entry.descriptor.id) == index) mIndexes.erase(entry.descriptor.id);
  if (entry.descriptor.firstSegment != descriptor.firstSegment) {
    entry.milestones.clear();
    entry.isDamaged = false;
  }
  entry.descriptor = descriptor;
  if (descriptor.IsLive()) {
    mIndexes[descriptor.id] = index;
    mFreeEntries.erase(index);
  } else {
    mFreeEntries.insert(index);
  }
  if (index == 0) mLength = descriptor.length;
}

void FBL_FilesTableEmb::RemoveEntry(i32 index) {
  if (index + 1 < Count()) {
    WriteDescriptor(index, {});
    return;
  }
  mContainer->ResizeFilesTable(index);
  SetEntry(index, {});
  mFreeEntries.erase(index);
  mEntries.pop_back();
}

void FBL_FilesTableEmb::Clear() {
  ResetState();
  mEntrySize = kEntrySize;
  mEntries.clear();
  mIndexes.clear();
  mFreeEntries.clear();
  mChangedFirst = mChangedEnd = 0;
}

// --- The container as a file

FBL_DataFile::FBL_DataFile(const char* path, FBL_DataBase* database)
    : FBL_FileWin(path, RequireCache(GetDataFileCache())),
      mDataBase(database),
      mFilesTable(*this) {}

FBL_DataFile::~FBL_DataFile() {
  if (!IsOpen()) return;
  mOpenCount = 1;
  try {
    Close();
  } catch (...) {
    // It stays marked as open: the next opening takes it back to the last flush.
  }
}

void FBL_DataFile::CreateNew(u32 segmentSize, u8 storageMode, u8 byteOrder) {
  ForgetTables();
  for (FBL_EmbededFile* const file : mEmbeddedFiles) file->ResetState();
  mHeader = {};
  mHeader.byteOrder = byteOrder == 0 ? kLittleEndian : byteOrder;
  mHeader.segmentSize = std::clamp(segmentSize / 1024 * 1024, kSmallestSegment, kLargestSegment);
  mHeader.storageMode = storageMode;
  mIsSwapped = mHeader.byteOrder != kLittleEndian;

  const u32 filesTable = mHeader.filesTableSegment;
  std::vector<u8> bytes(kHeaderArea + filesTable * mHeader.segmentSize);
  EncodeHeader(mHeader, bytes.data());
  u8* const links = bytes.data() + kHeaderArea;
  StoreStored<u32>(links, 1, mIsSwapped);
  StoreStored<u32>(links + 4, FBL_SegmentLinkTable::kLast, mIsSwapped);
  EncodeDescriptor({filesTable, 1, kEntrySize, kFilesTableId}, kEntrySize, mIsSwapped,
                   bytes.data() + SegmentOffset(filesTable));

  if (mUndoLog && mRole != FBL_UndoLog::kDescription) {
    mDataBase->TakeOverUndoLog();  // what it has saved of a lost file mustn't get into this one
    OpenAnew(mDataBase->GetName().CString());
  } else {
    CreateOSFile();
    FBL_FileWin::Open();
  }
  // The header last: a file without one counts as missing.
  try {
    const u32 size = static_cast<u32>(bytes.size());
    FBL_FileWin::WriteAt(bytes.data() + kHeaderSize, kHeaderSize, size - kHeaderSize);
    Sync();
    WithKernelErrors([this] { platform::SyncFolderOf(mPath.CString()); });
    FBL_FileWin::WriteAt(bytes.data(), 0, kHeaderSize);
  } catch (...) {
    FBL_FileWin::Close();
    throw;
  }
  FBL_FileWin::Close();
}

bool FBL_DataFile::Exists() {
  if (IsOpen()) return true;
  FBL_FileWin file(mPath.CString());
  if (!file.Exists()) return false;
  const FBL_OpenedFile opened(file);
  u8 start[2];
  return file.ReadAt(start, 0, sizeof start) == sizeof start && start[1] != 0;
}

void FBL_DataFile::SetUndoLog(FBL_UndoLog& log, FBL_UndoLog::Role role) {
  mUndoLog = &log;
  mRole = role;
}

void FBL_DataFile::Open() {
  const bool wasOpen = IsOpen();
  FBL_FileWin::Open();
  if (wasOpen) return;
  if (mUndoLog && !mUndoLog->IsWritable()) mReadOnly = true;
  try {
    LoadTables();
  } catch (...) {
    ForgetTables();
    FBL_FileWin::Close();
    throw;
  }
}

// Whatever fails, the file ends closed: without its tables, all segments would count as free. It
// stays marked as open then.
template <class Steps>
void FBL_DataFile::CloseAfter(Steps steps) {
  std::exception_ptr failure;
  try {
    steps();
  } catch (...) {
    failure = std::current_exception();
  }
  ForgetTables();
  FBL_FileWin::Close();
  if (failure) std::rethrow_exception(failure);
}

void FBL_DataFile::Close() {
  if (mOpenCount != 1) {
    FBL_FileWin::Close();
    return;
  }
  CloseAfter([this] {
    WriteBackEmbeddedFiles();
    WriteTables();
    OnFlushed();
    StoreOpenWord(0);
  });
}

void FBL_DataFile::Abandon(bool isAsFlushed) {
  for (FBL_EmbededFile* const file : mEmbeddedFiles) file->GetCache().DropFileBlocks(*file);
  GetCache().DropFileBlocks(*this);
  mOpenCount = 1;
  CloseAfter([&] {
    if (isAsFlushed) StoreOpenWord(0);
  });
}

// --- Writing

void FBL_DataFile::Flush() {
  if (IsOpen()) {
    WriteBackEmbeddedFiles();
    WriteTables();
  }
  FBL_FileWin::Flush();
  if (IsOpen() && !mUndoLog) OnFlushed();
}

void FBL_DataFile::WriteBackEmbeddedFiles() {
  for (u32 i = 1; i <= mEmbeddedFiles.Count(); ++i) {
    FBL_EmbededFile& file = *mEmbeddedFiles.GetItem(i);
    file.StoreState();
    file.GetCache().WriteBackFile(file);
  }
}

// Calls visit(bytes, offset in the container, count) for every piece.
template <class Visit>
void FBL_DataFile::VisitChangedTables(Visit visit) {
  FBL_FilesTableEmb& files = mFilesTable;
  const i32 first = files.mChangedFirst;
  const i32 end = std::min(files.mChangedEnd, files.Count());
  if (first < end) {
    const u32 size = files.mEntrySize;
    std::vector<u8> entries((end - first) * size);
    for (i32 i = first; i < end; ++i) {
      EncodeDescriptor(files.mEntries[i].descriptor, size, mIsSwapped,
                       &entries[(i - first) * size]);
    }
    VisitPieces(files.mEntries[0], u64{size} * first, entries.size(),
                [&](u64 place, u64 done, u32 count) {
                  visit(&entries[static_cast<u32>(done)], place, count);
                });
  }
  mLinks.VisitChanges(mIsSwapped, visit);
  if (mIsHeaderChanged) {
    u8 header[kHeaderSize];
    EncodeHeader(mHeader, header);
    visit(header, 0, kHeaderSize);
  }
}

void FBL_DataFile::PrepareWrites() {
  if (mReadOnly) return;
  for (FBL_EmbededFile* const file : mEmbeddedFiles) {
    try {
      file->GetCache().PrepareWrites(*file);
    } catch (const xFBL_DataFileError&) {  // told when that file is written
    }
  }
  VisitChangedTables([this](const u8*, u64 place, u32 count) { PrepareWrite(place, count); });
}

void FBL_DataFile::WriteTables() {
  if (mReadOnly) return;
  VisitChangedTables(
      [this](const u8* bytes, u64 place, u32 count) { WriteAt(bytes, place, count); });
  mFilesTable.mChangedFirst = mFilesTable.mChangedEnd = 0;
  mFilesTable.GetCache().DropFileBlocks(mFilesTable);
  mLinks.ClearChanges();
  mIsHeaderChanged = false;
}

void FBL_DataFile::OnFlushed() {
  mHasChanged = false;
  mLinks.OnFlushed();
  CutFreeEnd();
}

u32 FBL_DataFile::WriteAt(const void* buffer, u64 position, u32 count) {
  RequireWritable();
  try {
    if (mUndoLog) {
      mUndoLog->RequireAccepting();
      // Waiting for the disk takes long, so as much as possible is saved before.
      if (SaveFlushed(position, count) && !mUndoLog->IsSynced()) {
        mDataBase->PrepareWrites();
        mUndoLog->Sync();
      }
    }
    mHasChanged = true;
    return FBL_FileWin::WriteAt(buffer, position, count);
  } catch (...) {
    if (mUndoLog) mDataBase->RequireFlush();
    throw;
  }
}

void FBL_DataFile::PrepareWrite(u64 position, u64 count) {
  if (mUndoLog) SaveFlushed(position, count);
}

// False when nothing there belongs to what was flushed.
bool FBL_DataFile::SaveFlushed(u64 position, u64 count) {
  mDataBase->TakeOverUndoLog();
  const u64 end = position + count;
  const auto wasFree = [this](u64 place) {
    return place >= kHeaderArea &&
           mLinks.WasFree(static_cast<u32>((place - kHeaderArea) / mHeader.segmentSize) + 1);
  };
  const auto endOfPart = [&](u64 place) {
    if (place < kHeaderArea) return std::min<u64>(end, kHeaderArea);
    const u64 segment = (place - kHeaderArea) / mHeader.segmentSize;
    return std::min(end, kHeaderArea + (segment + 1) * mHeader.segmentSize);
  };
  bool isNeeded = false;
  while (position < end) {
    const u64 start = position;
    const bool isFree = wasFree(start);
    while (position < end && wasFree(position) == isFree) position = endOfPart(position);
    if (isFree) continue;
    mUndoLog->Save(mRole, *this, start, position);
    isNeeded = true;
  }
  return isNeeded;
}

void FBL_DataFile::SetHeader(const FBL_DataFileHeader& header) {
  FBL_OpenedFile opened(*this);
  RequireWritable();
  mHeader.version = header.version;
  mHeader.storageMode = header.storageMode;
  std::copy(std::begin(header.passwordHash), std::end(header.passwordHash), mHeader.passwordHash);
  mHeader.structureEncrypted = header.structureEncrypted;
  mIsHeaderChanged = true;
  opened.Close();
}

std::optional<FBL_DataFileHeader> FBL_DataFile::PeekHeader(const char* path) {
  FBL_FileWin file(path);
  if (!file.Exists()) return std::nullopt;
  const FBL_OpenedFile opened(file);
  u8 bytes[kHeaderSize];
  if (file.ReadAt(bytes, 0, kHeaderSize) != kHeaderSize) return std::nullopt;
  const FBL_DataFileHeader header = DecodeHeader(bytes);
  if (!IsPlausible(header)) return std::nullopt;
  return header;
}

// By words that no write changes, since the header can have been written in part.
std::optional<u32> FBL_DataFile::PeekStorageMode(const platform::OsFile& file) {
  u8 bytes[kHeaderSize];
  if (file.ReadAt(0, bytes, kHeaderSize) != kHeaderSize) return std::nullopt;
  const FBL_DataFileHeader header = DecodeHeader(bytes);
  if (!IsSegmentSize(header.segmentSize)) return std::nullopt;
  return header.storageMode;
}

std::optional<u32> FBL_DataFile::PeekStorageMode(const std::string& path) {
  using platform::OsFile;
  return WithKernelErrors(
      [&] { return PeekStorageMode(OsFile::Open(path, OsFile::Access::kReadOnly)); });
}

// Asks for no more than that, since the header can have been written in part.
bool FBL_DataFile::IsMarkedOpen(const std::string& path) {
  using platform::OsFile;
  if (!platform::FileExists(path)) return false;
  const OsFile file = OsFile::Open(path, OsFile::Access::kReadOnly);
  u8 word[4];
  return file.ReadAt(kOpenWordOffset, word, sizeof word) == sizeof word && Load<u32>(word) != 0;
}

void FBL_DataFile::RequireWritable() const {
  if (!IsOpen()) throw xFBL_Exception(kErrorAssertionFailed);
  if (mReadOnly) throw xFBL_Exception(platform::kAccessDenied);
}

// --- Loading and storing the tables

void FBL_DataFile::LoadTables() {
  u8 bytes[kHeaderSize];
  if (ReadAt(bytes, 0, kHeaderSize) != kHeaderSize) throw xFBL_DataFileError();
  mHeader = DecodeHeader(bytes);
  mIsSwapped = mHeader.byteOrder != kLittleEndian;
  if (!IsPlausible(mHeader)) throw xFBL_DataFileError();  // no database, whatever its version says
  if (mHeader.FormatVersion() > kFormatVersion) throw xFBL_CantOpenNewVersion();

  LoadLinks();
  LoadFilesTable();
  CheckChains();
  mLinks.OnFlushed();
  mFilesTable.Open();

  mHeader.openWord = 1;
  StoreOpenWord(1);
  if (mReadOnly) return;
  if (mFilesTable.mEntrySize == kOldEntrySize) ConvertFilesTable();
  // Those of a process that ended before it could delete them.
  for (i32 i = mFilesTable.Count() - 1; i > 0; --i) {
    const FBL_FileDescriptor file = mFilesTable.ReadDescriptor(i);
    if (file.IsLive() && file.id.IsTemporary()) DeleteEmbeddedFile(i);
  }
}

// At once, and past the undo log, whose use depends on it.
void FBL_DataFile::StoreOpenWord(u32 word) {
  if (mReadOnly || (mUndoLog && mUndoLog->IsAsFound())) return;
  if (mUndoLog && mRole == FBL_UndoLog::kDescription) {
    const u32 number = word == 0 ? 0 : mUndoLog->GetNumber();
    FBL_FileWin::WriteAt(&number, kLogNumberOffset, sizeof number);
  }
  u8 bytes[4];
  StoreStored<u32>(bytes, word, mIsSwapped);
  FBL_FileWin::WriteAt(bytes, kOpenWordOffset, sizeof bytes);
}

void FBL_DataFile::StoreLogNumber(u32 number) {
  FBL_FileWin::WriteAt(&number, kLogNumberOffset, sizeof number);
  mHasChanged = true;
}

u32 FBL_DataFile::PeekLogNumber(const std::string& path) {
  using platform::OsFile;
  if (platform::GetFileLength(path) == 0) return 0;
  const OsFile file = OsFile::Open(path, OsFile::Access::kReadOnly);
  u32 number = 0;
  return file.ReadAt(kLogNumberOffset, &number, sizeof number) == sizeof number ? number : 0;
}

void FBL_DataFile::LoadLinks() {
  const auto namesItself = [this](u32 segment) {
    u8 link[4];
    const u64 offset = kHeaderArea + u64{4} * (segment - 1);
    return ReadAt(link, offset, sizeof link) == sizeof link &&
           LoadStored<u32>(link, mIsSwapped) == segment;
  };
  const u32 count = mHeader.linkTableSegments;
  if (count >= CountSegments() || !namesItself(count)) throw xFBL_DataFileError();
  const u64 bytes = u64{count} * mHeader.segmentSize;
  if (bytes > 0x7FFFFFFF) throw xFBL_DataFileError();
  mLinks.Load(*this, static_cast<u32>(bytes), mIsSwapped);
}

void FBL_DataFile::LoadFilesTable() {
  const bool isOld =
      mHeader.FormatVersion() <= kLastOldTableVersion && mHeader.tableMark != kConvertedMark;
  const u32 size = isOld ? kOldEntrySize : kEntrySize;
  const u32 first = mHeader.filesTableSegment;
  u8 bytes[kEntrySize];
  if (!CanHoldFile(first) || ReadAt(bytes, SegmentOffset(first), size) != size) {
    throw xFBL_DataFileError();
  }
  FBL_FileDescriptor own = DecodeDescriptor(bytes, size, mIsSwapped);
  own.firstSegment = first;
  if (own.id != kFilesTableId || own.length < size) throw xFBL_DataFileError();

  mFilesTable.Clear();
  mFilesTable.mEntrySize = size;
  mFilesTable.SetEntry(0, own);
  if (!CheckChains()) throw xFBL_DataFileError();

  std::vector<u8> table(static_cast<u32>(own.length / size * size));
  VisitPieces(mFilesTable.mEntries[0], 0, table.size(), [&](u64 place, u64 done, u32 count) {
    if (ReadAt(table.data() + static_cast<u32>(done), place, count) != count)
      throw xFBL_DataFileError();
  });
  for (u32 offset = size; offset < table.size(); offset += size) {
    mFilesTable.SetEntry(mFilesTable.Count(), DecodeDescriptor(&table[offset], size, mIsSwapped));
  }
  mHeader.fileCount = static_cast<u32>(mFilesTable.mIndexes.size());
}

void FBL_DataFile::ConvertFilesTable() {
  mFilesTable.mEntrySize = kEntrySize;
  ResizeFilesTable(mFilesTable.Count());
  mFilesTable.MarkChanged(0, mFilesTable.Count());
  mHeader.tableMark = kConvertedMark;
  mIsHeaderChanged = true;
}

// Makes room for so many entries, and no more.
void FBL_DataFile::ResizeFilesTable(i32 count) {
  if (mReadOnly) return;
  Entry& own = mFilesTable.mEntries[0];
  const u32 had = SegmentsFor(own.descriptor.length);
  const u64 length = u64{mFilesTable.mEntrySize} * count;
  const u32 needed = SegmentsFor(length);
  if (needed > had) AppendSegments(own, needed - had);
  if (needed < had) TruncateChain(own, needed);
  FBL_FileDescriptor resized = own.descriptor;
  resized.length = length;
  resized.segmentCount = needed;
  mFilesTable.SetEntry(0, resized);
  mFilesTable.MarkChanged(0, 1);
}

void FBL_DataFile::ForgetTables() {
  mLinks.Clear();
  mFilesTable.Clear();
  mDoubtful.clear();
  mIsHeaderChanged = false;
  mHasChanged = false;
}

void FBL_DataFile::CountFiles() {
  mHeader.fileCount = static_cast<u32>(mFilesTable.mIndexes.size());
  mIsHeaderChanged = true;
}

// --- Embedded files

i32 FBL_DataFile::FindUsable(FBL_FileId id) const {
  const i32 index = mFilesTable.FindIndex(id);
  if (index >= 0 && mFilesTable.mEntries[index].isDamaged) throw xFBL_DataFileError();
  return index;
}

FBL_DataFile::Entry& FBL_DataFile::GetEntry(const FBL_EmbededFile& file) {
  const i32 index = FindUsable(file.mId);
  if (index < 0 || !file.IsOpen()) throw xFBL_Exception(kErrorAssertionFailed);
  return mFilesTable.mEntries[index];
}

void FBL_DataFile::CreateEmbeddedFile(FBL_FileId id) {
  RequireWritable();
  if (id.IsNone()) throw xFBL_Exception(kErrorAssertionFailed);
  // A segment that no file has yet would be lost if the link table grew now.
  const i32 index = mFilesTable.FindFreeEntry();
  if (index == mFilesTable.Count()) mFilesTable.WriteDescriptor(index, {});

  mFilesTable.WriteDescriptor(index, {AllocateChain(1), 1, 0, id});
  CountFiles();
}

void FBL_DataFile::DeleteEmbeddedFile(i32 index) {
  if (index < 1) return;
  const Entry& entry = mFilesTable.mEntries[index];
  mDoubtful.erase(entry.descriptor.id);
  const u32 first = entry.descriptor.firstSegment;
  const bool isDamaged = entry.isDamaged;  // its chain may lead into other files
  mFilesTable.RemoveEntry(index);
  if (!isDamaged) FreeChain(first);
  CountFiles();
  if (!mUndoLog) CutFreeEnd();
}

void FBL_DataFile::DeleteFilesOfKind(u16 kind) {
  for (i32 i = mFilesTable.Count() - 1; i > 0; --i) {
    const FBL_FileDescriptor file = mFilesTable.ReadDescriptor(i);
    if (file.IsLive() && file.id.kind == kind) DeleteEmbeddedFile(i);
  }
}

void FBL_DataFile::DoubtFilesOfKind(u16 kind) {
  for (i32 i = 1; i < mFilesTable.Count(); ++i) {
    const FBL_FileDescriptor file = mFilesTable.ReadDescriptor(i);
    if (file.IsLive() && file.id.kind == kind) mDoubtful.insert(file.id);
  }
}

bool FBL_DataFile::TakeDoubtful(FBL_FileId id) {
  return mDoubtful.erase(id) != 0;
}

void FBL_DataFile::DeleteDoubtfulFiles() {
  for (const FBL_FileId id : std::exchange(mDoubtful, {})) {
    DeleteEmbeddedFile(mFilesTable.FindIndex(id));
  }
}

void FBL_DataFile::ReplaceEmbeddedFile(FBL_FileId replaced, FBL_FileId replacement) {
  const i32 oldIndex = mFilesTable.FindIndex(replaced);
  const i32 newIndex = FindUsable(replacement);
  if (newIndex < 0) throw xFBL_Exception(kErrorAssertionFailed);

  FBL_FileDescriptor after = mFilesTable.ReadDescriptor(newIndex);
  after.id = replaced;
  DeleteEmbeddedFile(oldIndex);
  mFilesTable.WriteDescriptor(newIndex, after);
}
