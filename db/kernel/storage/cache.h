// The block cache: all input and output of the database goes through it.
//
// A block holds a range of one file that begins at a multiple of 1024. Blocks are written back when
// they must make room, when their file is flushed or, for write-through files, at once. Those of
// files with ciphers are deciphered on the way in and enciphered on the way out.
#pragma once

#include <map>
#include <memory>
#include <utility>

#include "db/kernel/base/integers.h"
#include "db/kernel/storage/file.h"

// One cached range. Its address and that of its data stay the same until it is released. Only a
// pinned or locked block may be kept beyond the next call of the cache, and a locker must forget it
// on kBlockReleased: when every block is locked, the oldest goes all the same.
class FBL_Block {
 public:
  FBL_Block(const FBL_Block&) = delete;
  FBL_Block& operator=(const FBL_Block&) = delete;

  u8* Data() { return mData.get(); }
  u64 Offset() const { return mOffset; }
  u32 ValidLength() const { return mValidLength; }  // bytes of Data() that hold file content
  u32 Capacity() const { return mCapacity; }        // bytes of Data(); those past the valid are 0
  bool Covers(u64 start, u64 end) const { return mOffset <= start && end <= mOffset + mCapacity; }
  bool IsDirty() const { return mDirty; }
  FBL_File& File() const { return *mFile; }

  // Locks and their notices, which only tests use: the database pins. The first locker stays until
  // Unlock; another one's Lock does nothing.
  void Lock(FBL_BlockLocker& locker);
  void Unlock() { mLocker = nullptr; }
  FBL_BlockLocker* Locker() const { return mLocker; }

  // Counted pins for the length of one operation: a pinned block stays, whatever else must go. Use
  // FBL_PinnedBlock; a few at a time, since a small cache has room for ten large blocks only.
  //
  // Should another range need a block that holds part of this one, the data here becomes a copy:
  // what MarkBlockDirty is told of goes to the new block, but not the other way. Pins end before
  // the file does.
  void Pin() { ++mPins; }
  void Unpin();
  bool IsPinned() const { return mPins != 0; }

 private:
  friend class FBL_Cache;
  FBL_Block() = default;

  u64 End() const { return mOffset + mCapacity; }

  std::unique_ptr<u8[]> mData;
  FBL_File* mFile = nullptr;
  FBL_BlockLocker* mLocker = nullptr;
  u32 mPins = 0;
  FBL_Block* mOlder = nullptr;  // in the order of use
  FBL_Block* mNewer = nullptr;
  std::map<u64, FBL_Block*>::iterator mEntry;  // in its file
  u64 mLastUse = 0;                            // grows from the oldest to the newest
  u64 mOffset = 0;
  u32 mCapacity = 0;
  u32 mValidLength = 0;
  bool mDirty = false;
  u32 mDirtyLow = 0;  // [low, high) of the data differs from the file
  u32 mDirtyHigh = 0;

  // What became of a block that left the cache while it was pinned: the last Unpin deletes it.
  enum class Place : u8 { kCached, kReplaced, kDropped };
  Place mPlace = Place::kCached;
};

// Pins a block for as long as it exists.
class FBL_PinnedBlock {
 public:
  FBL_PinnedBlock() = default;
  explicit FBL_PinnedBlock(FBL_Block& block) : mBlock(&block) { mBlock->Pin(); }
  FBL_PinnedBlock(FBL_PinnedBlock&& other) noexcept
      : mBlock(std::exchange(other.mBlock, nullptr)) {}
  FBL_PinnedBlock& operator=(FBL_PinnedBlock&& other) noexcept {
    std::swap(mBlock, other.mBlock);
    return *this;
  }
  ~FBL_PinnedBlock() {
    if (mBlock) mBlock->Unpin();
  }

  FBL_Block* operator->() const { return mBlock; }
  FBL_Block& operator*() const { return *mBlock; }
  explicit operator bool() const { return mBlock != nullptr; }

 private:
  FBL_Block* mBlock = nullptr;
};

class FBL_Cache {
 public:
  // loadSize: the least number of bytes to load for a block that is about to be written.
  FBL_Cache(u32 capacity, u32 loadSize);
  FBL_Cache(const FBL_Cache&) = delete;
  FBL_Cache& operator=(const FBL_Cache&) = delete;
  ~FBL_Cache();  // writes back what it can

  u32 Capacity() const { return mCapacity; }

  // The block that holds the offset, loaded when needed with `wanted` bytes from there on, as far
  // as the file's cluster size, its prefetch range and a tenth of the cache allow. The file must be
  // open unless the block is cached.
  FBL_Block& GetBlock(FBL_File& file, u64 offset, u32 wanted, bool forWrite);

  // One block that holds the whole range; throws 309 when the cache is too small for it. The exact
  // form, which only tests use, gives one that holds no more than the range, rounded to 1024.
  FBL_Block& GetSpanBlock(FBL_File& file, u64 offset, u32 length);
  FBL_Block& GetExactSpanBlock(FBL_File& file, u64 offset, u32 length);

  static constexpr i32 kNoStopByte = -1;
  u32 Read(FBL_File& file, u64 offset, u32 count, void* destination, i32 stop = kNoStopByte);
  u32 Write(FBL_File& file, u64 offset, u32 count, const void* source);

  // For who changed a block's data in place: the range, in file offsets, must lie in the block.
  // Throws 5 for a read-only file, as Write does.
  void MarkBlockDirty(FBL_Block& block, u64 offset, u32 length);

  void MoveToFront(FBL_Block& block);  // most recently used

  // A block that can't be written stays dirty, and the failure is passed on.
  void WriteBackFile(FBL_File& file);
  void FlushAll();

  // Tells the file that its dirty blocks will be written.
  void PrepareWrites(FBL_File& file);

  void DropFileBlocks(FBL_File& file);  // without writing them back

 private:
  friend class FBL_File;
  friend class FBL_Block;

  void CutFileBlocks(FBL_File& file, u64 length);

  using BlockKey = std::pair<FBL_File*, u64>;  // of the block at this offset

  FBL_Block* Find(FBL_File& file, u64 offset);
  void AddToRegions(FBL_Block& block);
  void RemoveFromRegions(FBL_Block& block);
  FBL_Block& Use(FBL_Block& block);
  u32 ChooseLoadSize(FBL_File& file, u64 offset, u32 wanted, bool forWrite);
  FBL_Block& LoadRegion(FBL_File& file, u64 offset);
  FBL_Block& Load(FBL_File& file, u64 offset, u32 size);
  void ReadIn(FBL_Block& block);

  bool FitsInOneBlock(u64 offset, u64 length) const;
  void ReleaseRange(FBL_File& file, u64 start, u64 end);
  FBL_Block* Merge(FBL_File& file, u64 start, u64 end);

  void MakeRoom(u32 dataSize);
  bool EvictOne();
  FBL_Block* ChooseVictim();
  std::unique_ptr<FBL_Block> NewBlock(FBL_File& file, u64 offset, u32 capacity);
  FBL_Block& Insert(std::unique_ptr<FBL_Block> block);
  void Release(FBL_Block& block, FBL_Block::Place place);

  void Clean(FBL_Block& block);
  void WriteBack(FBL_Block& block);
  void WriteBackRange(FBL_File& file, u64 start, u64 end);
  void WriteBytes(FBL_Block& block, u32 low, u32 high);

  void PutInFront(FBL_Block& block);
  void TakeOut(FBL_Block& block);

  u32 mCapacity;
  u32 mLoadSize;
  u32 mUsed = 0;  // by the blocks, with what each one costs beside its data
  u32 mBlockCount = 0;
  u64 mLastUse = 0;
  FBL_Block* mNewest = nullptr;
  FBL_Block* mOldest = nullptr;
  std::map<BlockKey, FBL_Block*> mDirtyBlocks;
  u64 mLastStuck = 0;   // when a block that can't be written was last put in front
  u32 mWriteBacks = 0;  // running now, one inside the other
};

// The main cache serves every embedded file; the small one what is read and written of a container
// as a plain file (its own tables are kept in memory). Both are null before InitCaches and after
// FreeCaches.
FBL_Cache* GetMainCache();
FBL_Cache* GetDataFileCache();
FBL_Cache& RequireCache(FBL_Cache* cache);  // 306 for null

// Makes the caches unless they exist, and returns the main cache's capacity. 0 asks for an eighth
// of the memory, which is also the most that is given; 102,400 bytes are the least.
u32 InitCaches(u32 requestedBytes);

// Writes everything back and deletes the caches. Every file must be gone.
void FreeCaches();
