// The kernel's file: bytes at 64-bit positions, read and written through a block cache.
#pragma once

#include <map>

#include "db/kernel/base/integers.h"
#include "db/kernel/storage/cipher.h"
#include "db/kernel/storage/region_table.h"

class FBL_Block;
class FBL_Cache;

constexpr u32 kCipherUnit = 1024;  // enciphered files are enciphered in units of this size

enum FBL_BlockNotice : u32 {
  kBlockReleased = 2,     // the block goes: forget it and every address into it
  kBlockWritingBack = 3,  // put the data into the file's byte order now
};

// Who pins a block of the cache is told what happens to it.
class FBL_BlockLocker {
 public:
  virtual ~FBL_BlockLocker() = default;
  virtual void BlockNotify(FBL_BlockNotice /*notice*/, FBL_Block& /*block*/) {}
};

// Opens nest: only the first Open opens and only the last Close closes. Files are used on one
// thread at a time. Cached blocks outlive Close; a closed file's blocks are still written back.
//
// Failures are xFBL_Exception with the operating system's number, or kErrorEndOfFile (-39) for a
// read past the end.
class FBL_File : public FBL_BlockLocker {
 public:
  FBL_File();  // in the main cache, which must exist
  FBL_File(const FBL_File&) = delete;
  FBL_File& operator=(const FBL_File&) = delete;
  ~FBL_File() override;  // drops the cached blocks; subclasses flush before

  virtual void Delete();  // drops the cached blocks; subclasses remove the file first
  virtual void Open() = 0;
  virtual void Close() = 0;
  bool IsOpen() const { return mOpenCount != 0; }
  virtual bool IsEmpty() { return GetLength() == 0; }
  virtual bool IsReadOnly() const { return false; }

  // True from a failing write on until all of the file's database could be written.
  virtual bool IsStuck() const { return false; }

  // At the position, which moves on. All bytes or -39.
  u32 Read(void* buffer, u32 count);
  virtual u32 Write(const void* buffer, u32 count);

  // Straight from and to the file, past the cache and the ciphers. ReadAt returns what there is;
  // WriteAt writes everything or throws. A file with ciphers is read and written in whole units,
  // also its last one: what follows the file's last byte there must be kept, but isn't part of its
  // length.
  virtual u32 ReadAt(void* buffer, u64 position, u32 count) = 0;
  virtual u32 WriteAt(const void* buffer, u64 position, u32 count) = 0;

  // Told before, when several writes are to come: what has to be done first for all of them, can be
  // done at once.
  virtual void PrepareWrite(u64 /*position*/, u64 /*count*/) {}

  virtual void SetLength(u64 length) = 0;  // new bytes read as 0
  virtual u64 GetLength() = 0;             // cached data past the stored end included
  virtual void Flush();                    // writes back every dirty block of this file

  // How the cache loads: at most so many bytes at once at this offset; and, inside [start, end), in
  // pieces of unit bytes.
  virtual u32 GetClusterSize(u64 offset);
  virtual void GetPrefetchRange(u64& start, u64& end, u32& unit);

  virtual void ResetState();

  u64 GetPosition() const { return mPosition; }
  void SetPosition(u64 position) { mPosition = position; }

  // Reads up to and including the stop byte, at most maximum bytes, and returns their number, less
  // one when the last is LF. A CR as stop byte takes a following LF with it: the position steps
  // over it, but it is neither stored nor counted.
  u32 ReadLine(void* buffer, u32 maximum, u8 stop);

  void SetPrefetchRange(u64 start, u64 end);  // (0, 0) for none
  void SetPrefetchSize(u32 unit);             // 0, or more than the cache holds: a tenth of it
  u32 GetPrefetchSize() const { return mPrefetchUnit; }

  // Only tests use these. ZeroRange clears the bytes of the range that lie inside the file (count
  // 0: up to its end), and flushes.
  void SetWriteThrough(bool writeThrough);
  bool IsWriteThrough() const { return mWriteThrough; }
  void ZeroRange(u64 start, u64 count);

  FBL_Cache& GetCache() const { return *mCache; }
  const FBL_CipherHandle& GetWriteCipher() const { return mWriteCipher; }
  const FBL_CipherHandle& GetReadCipher() const { return mReadCipher; }

 protected:
  friend class FBL_Cache;

  explicit FBL_File(FBL_Cache& cache);

  // Forgets cached data past the new end without writing it back; for SetLength.
  void CutCachedBlocks(u64 length);

  // Where the cached data ends. Close leaves unwritten data in the cache, so the length found at
  // Open, and that of a closed file, must be at least this.
  u64 CachedEnd() const;

  // The length after a WriteAt that ends there: the filling of the last unit doesn't count.
  u64 LengthAfterWrite(u64 end) const;

  u64 mLength = 0;  // while open; the cache raises it as data is written
  u64 mPosition = 0;
  u32 mOpenCount = 0;
  FBL_CipherHandle mWriteCipher;
  FBL_CipherHandle mReadCipher;

 private:
  FBL_Cache* mCache;
  std::map<u64, FBL_Block*> mBlocks;  // by file offset; the cache keeps it
  FBL_RegionTable mFirstBlocks;
  FBL_Block* mCurrentBlock = nullptr;
  bool mWriteThrough = false;
  u64 mPrefetchStart = 0;
  u64 mPrefetchEnd = 0;
  u32 mPrefetchUnit = 0;
};

// Opens a file for a scope and closes it on every way out.
class FBL_OpenedFile {
 public:
  explicit FBL_OpenedFile(FBL_File& file) : mFile(file) { mFile.Open(); }
  FBL_OpenedFile(const FBL_OpenedFile&) = delete;
  FBL_OpenedFile& operator=(const FBL_OpenedFile&) = delete;
  ~FBL_OpenedFile();  // a failing Close is swallowed: call Close where it matters

  void Close();

 private:
  FBL_File& mFile;
  bool mOpen = true;
};

// Lets the cache read ahead in a range of a file for a scope; in pieces of the file's own prefetch
// size when no other is given.
class FBL_PrefetchScope {
 public:
  FBL_PrefetchScope(FBL_File& file, u64 start, u64 end)
      : FBL_PrefetchScope(file, start, end, file.GetPrefetchSize()) {}
  FBL_PrefetchScope(FBL_File& file, u64 start, u64 end, u32 unit)
      : mFile(file), mUnitBefore(file.GetPrefetchSize()) {
    mFile.SetPrefetchRange(start, end);
    mFile.SetPrefetchSize(unit);
  }
  FBL_PrefetchScope(const FBL_PrefetchScope&) = delete;
  FBL_PrefetchScope& operator=(const FBL_PrefetchScope&) = delete;
  ~FBL_PrefetchScope() {
    mFile.SetPrefetchRange(0, 0);
    mFile.SetPrefetchSize(mUnitBefore);
  }

 private:
  FBL_File& mFile;
  u32 mUnitBefore;
};
