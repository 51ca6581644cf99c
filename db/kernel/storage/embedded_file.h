// A file stored in the segments of a container.
#pragma once

#include "db/kernel/base/integers.h"
#include "db/kernel/storage/file.h"

class FBL_DataFile;

// Names an embedded file within its container. A kind with its top bit set marks a temporary file,
// which doesn't survive an unclean close.
struct FBL_FileId {
  u32 word = 0;
  u16 kind = 0;
  u16 position = 0;

  bool IsNone() const { return word == 0 && kind == 0 && position == 0; }
  bool IsTemporary() const { return (kind & 0x8000) != 0; }
  friend bool operator==(const FBL_FileId&, const FBL_FileId&) = default;
};

// The kinds in use. A table's record file and its fields' value files share one of the first three.
enum FBL_FileKind : u16 {
  kKindTable = 3,                // in the data file
  kKindSystemTable = 13,         // in the description file
  kKindTemporaryTable = 0xFFFD,  // in temporary space
  kKindIndex = 5,
  kKindSortMap = 6,
  kKindBlob = 7,
  kKindSystemBlob = 14,
  kKindTemporaryBlob = 0xFFF9,
  kKindNulls = 10,
  kKindTemporaryNulls = 0xFFF6,
  kKindLocks = 0xFFFE,
  kKindConvertedValues = 0xFFFF,  // a value file being made anew
  kKindConvertedBlob = 0xFFFC,    // a BLOB file being made anew
};

// What the container's table of files says about one file.
struct FBL_FileDescriptor {
  u32 firstSegment = 0;  // 0: no storage
  u32 segmentCount = 0;
  u64 length = 0;
  FBL_FileId id;

  bool IsLive() const { return !id.IsNone() && firstSegment != 0; }
};

// The object can exist before its storage: Create makes it, Delete removes it, Exists tells. A file
// without storage never counts as open.
//
// The container must outlive the object.
class FBL_EmbededFile : public FBL_File {
 public:
  FBL_EmbededFile(FBL_DataFile& container, FBL_FileId id);
  ~FBL_EmbededFile() override;  // flushes; a failure is swallowed

  void Delete() override;
  void Open() override;
  void Close() override;
  u32 ReadAt(void* buffer, u64 position, u32 count) override;
  u32 WriteAt(const void* buffer, u64 position, u32 count) override;
  void PrepareWrite(u64 position, u64 count) override;
  void SetLength(u64 length) override;
  u64 GetLength() override;

  FBL_FileId GetId() const { return mId; }

  // What the object knows of the file and hasn't written yet goes into the file's blocks. Flush
  // does that, and the container before it writes back all blocks.
  virtual void StoreState() {}

  virtual void Create();  // nothing when the file exists; it ends closed
  bool Exists();

  enum CipherUse : u8 { kEncryptor = 0, kDecryptor = 1 };
  virtual void SetCipher(const FBL_CipherHandle& cipher, CipherUse use);

  // Re-enciphers the whole file from the key of `old` (none: from plain text) to the new pair.
  // Nothing happens when the file isn't enciphered with `old`. A failure leaves it as it was.
  void ChangeCipher(const FBL_CipherHandle& old, const FBL_CipherHandle& newEncryptor,
                    const FBL_CipherHandle& newDecryptor);

  // False, and nothing changed, when another file has that id. A file without storage only changes
  // its name in memory.
  bool ChangeId(FBL_FileId id);

  // Takes over the identity of an existing file of the same container, deleting that file. From
  // then on the other object reads the new content, as open as it was, with its own ciphers; use
  // only one of the two.
  void ReplaceFile(FBL_EmbededFile& replaced);

  bool IsReadOnly() const override;
  bool IsStuck() const override;
  FBL_DataFile& GetContainer() const { return *mContainer; }

  // True when the container's stored integers have the other byte order than this machine.
  bool IsSwapped() const;

  // Leaves a read-only container for the database's temporary space; before Create.
  void MoveToTempSpace();

 protected:
  friend class FBL_DataFile;
  FBL_EmbededFile(FBL_DataFile& container, FBL_FileId id, FBL_Cache& cache);

  FBL_FileId mId;
  FBL_DataFile* mContainer;
};

// Numbers and texts one after another, in the container's byte order: the structure streams of
// databases written long ago.
class FBL_FileStream : public FBL_EmbededFile {
 public:
  using FBL_EmbededFile::FBL_EmbededFile;

  u32 ReadString(FBL_String& text);  // u32 length, then the bytes; 307 when there are fewer
  u8 ReadU8();
  u16 ReadU16();
  u32 ReadU32();

  // Only tests write such streams.
  u32 WriteString(const char* text);  // returns length + 4
  void WriteU8(u8 value);
  void WriteU16(u16 value);
  void WriteU32(u32 value);
};

// A file of 32-bit words, one per record: the thread that locks it. In the machine's own order.
class FBL_ULongFile : public FBL_EmbededFile {
 public:
  using FBL_EmbededFile::FBL_EmbededFile;

  u32 GetWord(u32 record);  // records count from 1; past the end 0
  void SetWord(u32 record, u32 value);
  void Truncate(u32 records);  // keeps the words of records 1 to this one
};
