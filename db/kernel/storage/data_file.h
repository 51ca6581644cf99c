// The container: one file of the operating system that holds any number of embedded files.
#pragma once

#include <functional>
#include <optional>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "db/kernel/base/array.h"
#include "db/kernel/base/integers.h"
#include "db/kernel/storage/embedded_file.h"
#include "db/kernel/storage/os_file.h"
#include "db/kernel/storage/segment_links.h"
#include "db/kernel/storage/undo_log.h"

class FBL_DataBase;

constexpr u32 kFormatVersion = 400;

// The container's header as it is in memory; data_file.cpp describes the layout of the file.
struct FBL_DataFileHeader {
  u8 byteOrder = 2;  // 2: little-endian, any other: big-endian
  u16 tableMark = 32;
  u32 version = (1 << 16) | kFormatVersion;  // schema version, format version
  u32 segmentSize = 0;
  u32 linkTableSegments = 1;
  u32 fileCount = 1;
  u32 filesTableSegment = 2;
  u32 storageMode = 0;
  u32 passwordHash[2] = {0, 0};
  u32 openWord = 0;
  u32 structureEncrypted = 0;

  u16 FormatVersion() const { return static_cast<u16>(version); }
  u16 SchemaVersion() const { return static_cast<u16>(version >> 16); }
};

// The table of embedded files, itself an embedded file of the container: entry 0 describes it. It
// is kept in memory as a whole; the container writes it when it is flushed.
class FBL_FilesTableEmb : public FBL_EmbededFile {
 public:
  explicit FBL_FilesTableEmb(FBL_DataFile& container);

  FBL_FileDescriptor ReadDescriptor(i32 index);  // all zero for a negative or missing index

  // At most one past the last entry, which adds one. The segment count follows from the length.
  void WriteDescriptor(i32 index, const FBL_FileDescriptor& descriptor);

  struct Found {
    FBL_FileDescriptor descriptor;
    i32 index;
  };
  std::optional<Found> FindDescriptor(FBL_FileId id);
  i32 FindIndex(FBL_FileId id) const;  // -1 when there is none
  i32 FindFreeEntry();

 private:
  friend class FBL_DataFile;

  struct Entry {
    FBL_FileDescriptor descriptor;
    bool isDamaged = false;       // its chain can't be right
    std::vector<u32> milestones;  // the 1st, 17th, 33rd ... segment, as far as looked up
  };

  // The ids of a database's files differ in few bits.
  struct IdHash {
    std::size_t operator()(FBL_FileId id) const {
      return (id.word * 0x9E3779B1u) ^ ((u32{id.kind} << 16 | id.position) * 0x85EBCA6Bu);
    }
  };

  i32 Count() const { return static_cast<i32>(mEntries.size()); }
  void SetEntry(i32 index, const FBL_FileDescriptor& descriptor);
  void RemoveEntry(i32 index);
  void MarkChanged(i32 first, i32 end);
  void Clear();

  u32 mEntrySize = 24;
  std::vector<Entry> mEntries;
  std::unordered_map<FBL_FileId, i32, IdHash> mIndexes;  // of the live entries
  std::set<i32> mFreeEntries;
  i32 mChangedFirst = 0;  // entries [first, end) aren't written yet
  i32 mChangedEnd = 0;
};

// The container's own tables are kept in memory and written when it is flushed or closed. One that
// has an undo log can be taken back to its last flush: that is what its database does after a
// crash. One without, on its own or for temporary files, is of no use then.
//
// Values read from the file are checked before they are used: what can't be right throws 301.
class FBL_DataFile : public FBL_FileWin {
 public:
  // Opens nothing. The database may be null for a container on its own; it must outlive this.
  FBL_DataFile(const char* path, FBL_DataBase* database);
  ~FBL_DataFile() override;

  void Open() override;  // throws 320 for a file of a newer format, which stays untouched
  void Close() override;
  void Flush() override;
  u32 WriteAt(const void* buffer, u64 position, u32 count) override;
  void PrepareWrite(u64 position, u64 count) override;

  // Before Open. Without a log that can be written, the container is read-only.
  void SetUndoLog(FBL_UndoLog& log, FBL_UndoLog::Role role);

  // A flush of all containers of a database together: first every embedded file, then the tables,
  // and when that is on the disk and the log empty, OnFlushed.
  void WriteBackEmbeddedFiles();
  void WriteTables();
  void OnFlushed();
  void PrepareWrites();                            // saves what both would overwrite now
  bool HasChanged() const { return mHasChanged; }  // something was written since the last flush

  // Closes it without writing anything, as it would be after a crash; not marked as open any more
  // when it is still as it was flushed.
  void Abandon(bool isAsFlushed);

  // Replaces any file of that path by an empty container, left closed. The segment size becomes a
  // multiple of 1024 from 1024 to 65536; byte order 0 means little-endian. Beside a description
  // file it gets the permissions of that, and takes the place of a link.
  void CreateNew(u32 segmentSize, u8 storageMode, u8 byteOrder);
  bool Exists() override;  // false for one whose making was interrupted

  // Moves segments from the end into free ones and shortens the file; nothing when not open.
  void Compact();

  const FBL_DataFileHeader& GetHeader() const { return mHeader; }

  // Stores the header in the file too. What describes the container's own structure (byte order,
  // segments, files, open word) stays as it is.
  void SetHeader(const FBL_DataFileHeader& header);

  // Reads the header of a file that isn't open, without changing or locking it for longer than the
  // read; none when there is no such file or it is no container.
  static std::optional<FBL_DataFileHeader> PeekHeader(const char* path);

  // None for a file that is no container. It tells after a crash, too.
  static std::optional<u32> PeekStorageMode(const platform::OsFile& file);
  static std::optional<u32> PeekStorageMode(const std::string& path);

  // Whether there is a container that is open, or was when a process ended.
  static bool IsMarkedOpen(const std::string& path);
  void MarkOpen() { StoreOpenWord(1); }  // Open does, unless the undo log is still as it was found

  // The number of the undo log that the container knows, 0 for none. Stored at once, and past the
  // log.
  static u32 PeekLogNumber(const std::string& path);
  void StoreLogNumber(u32 number);

  void DeleteFilesOfKind(u16 kind);  // none may be open

  // Files of a kind that can't be trusted after that: whoever knows what to do with one takes it
  // off the list before using it. The rest is deleted; none of those may be open.
  void DoubtFilesOfKind(u16 kind);
  bool TakeDoubtful(FBL_FileId id);  // whether it was on the list
  void DeleteDoubtfulFiles();

  bool IsSwapped() const { return mIsSwapped; }
  FBL_DataBase* GetDataBase() const { return mDataBase; }
  FBL_FilesTableEmb& GetFilesTable() { return mFilesTable; }

 private:
  friend class FBL_EmbededFile;
  friend class FBL_FilesTableEmb;
  using Entry = FBL_FilesTableEmb::Entry;

  // For the embedded files. Lengths here are those stored, without what is still only cached.
  i32 FindUsable(FBL_FileId id) const;  // -1 when there is none; throws 301 for a damaged one
  void CreateEmbeddedFile(FBL_FileId id);
  void DeleteEmbeddedFile(i32 index);
  void ReplaceEmbeddedFile(FBL_FileId replaced, FBL_FileId replacement);
  void SetEmbeddedLength(FBL_EmbededFile& file, u64 length);
  u32 ReadEmbedded(FBL_EmbededFile& file, void* buffer, u64 position, u32 length);
  void WriteEmbedded(FBL_EmbededFile& file, const void* buffer, u64 position, u32 length);
  Entry& GetEntry(const FBL_EmbededFile& file);
  void Lengthen(FBL_EmbededFile& file, u64 length, u64 dataStart);
  void ClearStored(FBL_EmbededFile& file, u64 from, u64 to, u64 newSpace);
  u64 ClearEndOfUnit(FBL_EmbededFile& file, u64 from);
  void PrepareEmbedded(const FBL_EmbededFile& file, u64 position, u64 length);
  void RequireWritable() const;  // throws 307 when closed, 5 when read-only

  // Enciphers the stored bytes of a file anew, in place. A failure leaves them as they were.
  struct Ciphers {
    FBL_CipherHandle encryptor;
    FBL_CipherHandle decryptor;
  };
  void ReplaceCiphers(FBL_EmbededFile& file, const Ciphers& old, const Ciphers& replacement);

  // The header and the tables.
  void LoadTables();
  void LoadLinks();
  void LoadFilesTable();
  void ConvertFilesTable();
  void ResizeFilesTable(i32 count);
  void ForgetTables();
  template <class Steps>
  void CloseAfter(Steps steps);
  void StoreOpenWord(u32 word);
  void CountFiles();
  template <class Visit>
  void VisitChangedTables(Visit visit);
  bool SaveFlushed(u64 position, u64 count);

  // Segments and their chains.
  u64 SegmentOffset(u32 segment) const;
  u32 CountSegments();  // whole ones in the file
  u32 SegmentsFor(u64 length) const;
  bool CanHoldFile(u32 segment) const;
  u32 NextSegment(u32 segment) const;
  u32 NthSegment(Entry& entry, u32 n) const;

  // For each part of a file's range that lies in one piece: its offset in the container, its offset
  // in the range, its length.
  using PieceVisitor = std::function<void(u64 place, u64 done, u32 count)>;
  void VisitPieces(Entry& entry, u64 position, u64 length, const PieceVisitor& visit) const;

  u32 AllocateChain(u32 count, u64* newSpace = nullptr);
  void FreeChain(u32 first);
  u64 AppendSegments(Entry& entry, u32 count);
  void TruncateChain(Entry& entry, u32 keep);
  void CutFreeEnd();

  // What leads to a segment: the descriptor of its file, or the segment before it.
  struct Pointer {
    i32 file = -1;
    u32 previous = 0;
  };
  void CopySegment(u32 from, u32 to);
  void Redirect(Pointer pointer, u32 to);
  void GrowLinkTable();
  bool CheckChains();

  FBL_DataBase* mDataBase;
  FBL_UndoLog* mUndoLog = nullptr;
  FBL_UndoLog::Role mRole = FBL_UndoLog::kDescription;
  FBL_Array<FBL_EmbededFile*> mEmbeddedFiles{20};  // those that exist in memory; not owned
  FBL_DataFileHeader mHeader;
  bool mIsSwapped = false;
  bool mIsHeaderChanged = false;
  bool mHasChanged = false;
  std::unordered_set<FBL_FileId, FBL_FilesTableEmb::IdHash> mDoubtful;
  FBL_SegmentLinkTable mLinks;
  FBL_FilesTableEmb mFilesTable;
};
