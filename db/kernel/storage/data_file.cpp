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
//   44    zeros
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
// The order of writes. A process that ends between any two leaves a file that opens, with each
// embedded file as it was before or after the step under way: new segments are filled and linked
// before a descriptor counts them, and given back only when none does any more. The 8-byte halves
// of a descriptor never lie across a multiple of 1024. What the interrupted step leaves behind,
// segments that belong to no file above all, is cleaned up by the next Open.
#include "storage/data_file.h"

#include <algorithm>
#include <cstring>
#include <exception>

#include "base/byte_order.h"
#include "base/error.h"
#include "platform/error.h"
#include "storage/cache.h"

namespace {

constexpr u32 kHeaderSize = 44;
constexpr u32 kHeaderArea = 1024;
constexpr u32 kOpenWordOffset = 36;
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

bool IsPlausible(const FBL_DataFileHeader& header) {
  return header.segmentSize >= kSmallestSegment && header.segmentSize <= kLargestSegment &&
         header.segmentSize % kSmallestSegment == 0 && header.linkTableSegments != 0 &&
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

FBL_Cache& ExistingCache() {
  FBL_Cache* const cache = GetDataFileCache();
  if (!cache) throw xFBL_Exception(kErrorCacheMissing);
  return *cache;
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

  if (!mContainer->IsReadOnly()) {
    if (index == Count()) {
      mContainer->SetEmbeddedLength(*this, u64{mEntrySize} * (Count() + 1));
      SetEntry(index, {});
    }
    u8 bytes[kEntrySize];
    EncodeDescriptor(stored, mEntrySize, mContainer->IsSwapped(), bytes);
    mContainer->WriteEmbedded(*this, bytes, u64{mEntrySize} * index, mEntrySize);
    GetCache().DropFileBlocks(*this);
  }
  SetEntry(index, stored);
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
  mContainer->SetEmbeddedLength(*this, u64{mEntrySize} * index);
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
}

// --- The container as a file

FBL_DataFile::FBL_DataFile(const char* path, FBL_DataBase* database)
    : FBL_FileWin(path, ExistingCache()), mDataBase(database), mFilesTable(*this) {}

FBL_DataFile::~FBL_DataFile() {
  if (!IsOpen()) return;
  mOpenCount = 1;
  try {
    Close();
  } catch (...) {
    // The open word stays set: the next Open cleans up.
  }
}

void FBL_DataFile::CreateNew(u32 segmentSize, u8 storageMode, u8 byteOrder) {
  CreateOSFile();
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

  FBL_FileWin::Open();
  try {
    WriteAt(bytes.data(), 0, static_cast<u32>(bytes.size()));
  } catch (...) {
    FBL_FileWin::Close();
    throw;
  }
  FBL_FileWin::Close();
}

void FBL_DataFile::Open() {
  const bool wasOpen = IsOpen();
  FBL_FileWin::Open();
  if (wasOpen) return;
  mReadOnly = mReadOnly || mIsForReading;
  try {
    LoadTables();
  } catch (...) {
    ForgetTables();
    FBL_FileWin::Close();
    throw;
  }
}

void FBL_DataFile::Close() {
  if (mOpenCount != 1) {
    FBL_FileWin::Close();
    return;
  }
  // Whatever fails, the file ends closed. The open word stays set then, so that the next Open looks
  // for what is left over.
  std::exception_ptr failure;
  try {
    WriteBackEmbeddedFiles();
    WriteLinks();
    FBL_DataFileHeader header = mHeader;
    header.openWord = mDoubtful.empty() ? 0 : 1;  // they are as doubtful the next time
    WriteHeader(header);
  } catch (...) {
    failure = std::current_exception();
  }
  ForgetTables();
  FBL_FileWin::Close();
  if (failure) std::rethrow_exception(failure);
}

void FBL_DataFile::Flush() {
  if (IsOpen()) {
    WriteBackEmbeddedFiles();
    WriteLinks();
  }
  FBL_FileWin::Flush();
}

// The newest first: those of a table's values are younger than the one that tells which records
// live, and should the process end meanwhile, no record lives without its values.
void FBL_DataFile::WriteBackEmbeddedFiles() {
  for (u32 i = mEmbeddedFiles.Count(); i != 0; --i) {
    FBL_EmbededFile& file = *mEmbeddedFiles.GetItem(i);
    file.StoreState();
    file.GetCache().WriteBackFile(file);
  }
}

void FBL_DataFile::SetHeader(const FBL_DataFileHeader& header) {
  FBL_OpenedFile opened(*this);
  RequireWritable();
  FBL_DataFileHeader changed = mHeader;
  changed.version = header.version;
  changed.storageMode = header.storageMode;
  std::copy(std::begin(header.passwordHash), std::end(header.passwordHash), changed.passwordHash);
  changed.structureEncrypted = header.structureEncrypted;
  WriteHeader(changed);
  opened.Close();
}

std::optional<FBL_DataFileHeader> FBL_DataFile::PeekHeader(const char* path) {
  FBL_FileWin file(path);
  if (!file.Exists()) return std::nullopt;
  u8 bytes[kHeaderSize];
  file.Open();
  u32 got = 0;
  try {
    got = file.ReadAt(bytes, 0, kHeaderSize);
  } catch (...) {
    file.Close();
    throw;
  }
  file.Close();
  if (got != kHeaderSize) return std::nullopt;
  const FBL_DataFileHeader header = DecodeHeader(bytes);
  if (!IsPlausible(header)) return std::nullopt;
  return header;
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
  mWasFoundOpen = mHeader.openWord != 0;

  LoadLinks();
  if (IsGrowthInterrupted()) FinishGrowth();
  LoadFilesTable();
  if (IsGrowthInterrupted()) FinishGrowth();
  bool areChainsWhole = true;
  FindUsedSegments(areChainsWhole);
  mFilesTable.Open();

  if (!mWasFoundOpen) {
    mHeader.openWord = 1;
    if (!mReadOnly) {
      u8 word[4];
      StoreStored<u32>(word, 1, mIsSwapped);
      WriteAt(word, kOpenWordOffset, sizeof word);
    }
  } else {
    DeleteLeftoverFiles();
    FreeLostSegments();
    TrimFreeTail();
  }
  if (mFilesTable.mEntrySize == kOldEntrySize && !mReadOnly) ConvertFilesTable();
}

void FBL_DataFile::LoadLinks() {
  const auto namesItself = [this](u32 segment) {
    u8 link[4];
    const u64 offset = kHeaderArea + u64{4} * (segment - 1);
    return ReadAt(link, offset, sizeof link) == sizeof link &&
           LoadStored<u32>(link, mIsSwapped) == segment;
  };
  u32& count = mHeader.linkTableSegments;
  if (count >= CountSegments() || !namesItself(count)) throw xFBL_DataFileError();
  // When the table grows, the header is written last.
  if (mWasFoundOpen && namesItself(count + 1)) ++count;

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
  bool isWhole = true;
  FindUsedSegments(isWhole);
  if (!isWhole) throw xFBL_DataFileError();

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

// Writes the table anew beside the old one; the header switches from one to the other.
void FBL_DataFile::ConvertFilesTable() {
  const u32 count = static_cast<u32>(mFilesTable.Count());
  const u64 length = u64{count} * kEntrySize;
  const u32 first = AllocateChain(SegmentsFor(length));
  Entry converted;
  converted.descriptor = {first, SegmentsFor(length), length, kFilesTableId};

  std::vector<u8> table(static_cast<u32>(length));
  EncodeDescriptor(converted.descriptor, kEntrySize, mIsSwapped, table.data());
  for (u32 i = 1; i < count; ++i) {
    EncodeDescriptor(mFilesTable.mEntries[i].descriptor, kEntrySize, mIsSwapped,
                     &table[i * kEntrySize]);
  }
  VisitPieces(converted, 0, length, [&](u64 place, u64 done, u32 bytes) {
    WriteAt(table.data() + static_cast<u32>(done), place, bytes);
  });
  WriteLinks();

  FBL_DataFileHeader header = mHeader;
  const u32 oldFirst = header.filesTableSegment;
  header.filesTableSegment = first;
  header.tableMark = kConvertedMark;
  WriteHeader(header);
  mFilesTable.mEntrySize = kEntrySize;
  mFilesTable.SetEntry(0, converted.descriptor);
  FreeChain(oldFirst);
  WriteLinks();
}

void FBL_DataFile::ForgetTables() {
  mLinks.Clear();
  mFilesTable.Clear();
  mDoubtful.clear();
}

void FBL_DataFile::WriteHeader(const FBL_DataFileHeader& header) {
  if (!mReadOnly) {
    u8 bytes[kHeaderSize];
    EncodeHeader(header, bytes);
    WriteAt(bytes, 0, kHeaderSize);
  }
  mHeader = header;
}

void FBL_DataFile::WriteFileCount() {
  FBL_DataFileHeader header = mHeader;
  header.fileCount = static_cast<u32>(mFilesTable.mIndexes.size());
  WriteHeader(header);
}

void FBL_DataFile::WriteLinks() {
  if (!mReadOnly) mLinks.Write(*this, mIsSwapped);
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

  const u32 first = AllocateChain(1);
  try {
    WriteLinks();
    mFilesTable.WriteDescriptor(index, {first, 1, 0, id});
  } catch (...) {
    FreeChain(first);
    throw;
  }
  WriteFileCount();
}

void FBL_DataFile::DeleteEmbeddedFile(i32 index) {
  if (index < 1) return;
  const Entry& entry = mFilesTable.mEntries[index];
  mDoubtful.erase(entry.descriptor.id);
  const u32 first = entry.descriptor.firstSegment;
  const bool isDamaged = entry.isDamaged;  // its chain may lead into other files
  mFilesTable.RemoveEntry(index);
  if (!isDamaged) FreeChain(first);
  WriteLinks();
  WriteFileCount();
  TrimFreeTail();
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

  // For a moment both have the id: after a crash, the next Open keeps one of them.
  const FBL_FileDescriptor before = mFilesTable.ReadDescriptor(newIndex);
  FBL_FileDescriptor after = before;
  after.id = replaced;
  mFilesTable.WriteDescriptor(newIndex, after);
  try {
    DeleteEmbeddedFile(oldIndex);
  } catch (...) {
    const FBL_FileDescriptor old = mFilesTable.ReadDescriptor(oldIndex);
    // Without its descriptor the old file is gone, and only its segments wait to be written as
    // free.
    if (old.id != replaced) return;
    mFilesTable.WriteDescriptor(newIndex, before);
    mFilesTable.SetEntry(oldIndex, old);
    throw;
  }
}
