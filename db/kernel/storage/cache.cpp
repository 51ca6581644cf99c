#include "db/kernel/storage/cache.h"

#include <algorithm>
#include <cstring>
#include <exception>
#include <functional>
#include <iterator>
#include <limits>
#include <new>
#include <vector>

#include "db/kernel/base/error.h"
#include "platform/error.h"
#include "platform/system_info.h"

namespace {

constexpr u32 kBlockCost = 68;       // what a block counts for beside its data
constexpr u32 kSpareRoom = 2116;     // always left free, for two of the smallest blocks
constexpr u32 kSmallestLoad = 1024;  // see MakeRoom
constexpr u32 kLargestCipheredWrite = 64 * kCipherUnit;

constexpr u32 kSmallestMainCache = 102'400;
constexpr u32 kMainLoadSize = 51'200;
constexpr u32 kDataFileCache = 32 * (kCipherUnit + kBlockCost);
constexpr u32 kDataFileLoadSize = 1024;

constexpr u32 kRegion =
    4096;  // the larger, the fewer entries for a block, and the more blocks in each

constexpr u32 kRegionsForRoom = 256;  // a smaller cache loads no more than is asked for

constexpr u64 kEndOfAllFiles = std::numeric_limits<u64>::max();

constexpr u64 RoundDown(u64 value) {
  return value / kCipherUnit * kCipherUnit;
}

constexpr u64 RoundUp(u64 value) {
  return RoundDown(value + kCipherUnit - 1);
}

void TransformUnits(const FBL_Encryption& cipher, u8* data, u32 length) {
  for (u32 start = 0; start < length; start += kCipherUnit) {
    cipher.ProcessBuffer(data + start, std::min(kCipherUnit, length - start));
  }
}

// Not destroyed when the process ends without FreeCaches: the files may be gone by then.
FBL_Cache* mainCache = nullptr;
FBL_Cache* dataFileCache = nullptr;

}  // namespace

void FBL_Block::Lock(FBL_BlockLocker& locker) {
  if (!mLocker && mPlace == Place::kCached) mLocker = &locker;
}

void FBL_Block::Unpin() {
  if (--mPins == 0 && mPlace != Place::kCached) delete this;
}

FBL_Cache::FBL_Cache(u32 capacity, u32 loadSize) : mCapacity(capacity), mLoadSize(loadSize) {}

FBL_Cache::~FBL_Cache() {
  try {
    FlushAll();
  } catch (...) {
    // Nobody is left who could do something about it.
  }
  while (mOldest) Release(*mOldest, FBL_Block::Place::kDropped);
}

// --- Finding and loading

// A file's blocks are found through its regions of fixed size, each of which knows the first block
// that holds any of it: unlike a search in the ordered map, that takes no longer in a large cache.
FBL_Block* FBL_Cache::Find(FBL_File& file, u64 offset) {
  FBL_Block* block = file.mCurrentBlock;
  if (block && block->Covers(offset, offset + 1)) return block;

  block = file.mFirstBlocks.Find(offset / kRegion);
  if (!block) return nullptr;
  for (auto next = block->mEntry; !block->Covers(offset, offset + 1); block = next->second) {
    if (++next == file.mBlocks.end() || next->first > offset) return nullptr;
  }
  file.mCurrentBlock = block;
  return block;
}

void FBL_Cache::AddToRegions(FBL_Block& block) {
  for (u64 region = block.mOffset / kRegion; region * kRegion < block.End(); ++region) {
    const FBL_Block* const first = block.mFile->mFirstBlocks.Find(region);
    if (!first || block.mOffset < first->mOffset) block.mFile->mFirstBlocks.Set(region, &block);
  }
}

void FBL_Cache::RemoveFromRegions(FBL_Block& block) {
  FBL_File& file = *block.mFile;
  const auto next = std::next(block.mEntry);
  for (u64 region = block.mOffset / kRegion; region * kRegion < block.End(); ++region) {
    if (file.mFirstBlocks.Find(region) != &block) continue;
    if (next != file.mBlocks.end() && next->first / kRegion == region) {
      file.mFirstBlocks.Set(region, next->second);
    } else {
      file.mFirstBlocks.Erase(region);
    }
  }
}

FBL_Block& FBL_Cache::Use(FBL_Block& block) {
  MoveToFront(block);
  if (block.mValidLength < block.mCapacity) {
    // The file may have grown since; what it gained here is zero, as the data is.
    const u64 length = block.mFile->GetLength();
    const u64 content = length > block.mOffset ? length - block.mOffset : 0;
    block.mValidLength =
        std::max(block.mValidLength, static_cast<u32>(std::min<u64>(content, block.mCapacity)));
  }
  return block;
}

FBL_Block& FBL_Cache::GetBlock(FBL_File& file, u64 offset, u32 wanted, bool forWrite) {
  FBL_Block* found = Find(file, offset);
  // What can't be written leaves the last of the room to others. It may fill the rest, since
  // undoing a change that has failed needs blocks, too. Blocks that stay anyway can be changed.
  const auto stays = [&] { return found && (found->mDirty || found->IsPinned()); };
  if (forWrite && mUsed > mCapacity && !stays() && file.IsStuck()) {
    while (mUsed > mCapacity) {
      if (EvictOne()) continue;
      // Only what is in use or stuck is left. Writing tells why no more can be changed.
      auto dirty = mDirtyBlocks.lower_bound(BlockKey(&file, 0));
      if (dirty == mDirtyBlocks.end()) dirty = mDirtyBlocks.begin();
      if (dirty == mDirtyBlocks.end()) break;
      WriteBack(*dirty->second);
    }
    found = Find(file, offset);
  }
  if (found) return Use(*found);
  const u32 size = ChooseLoadSize(file, offset, wanted, forWrite);
  const bool hasRoom = mCapacity >= kRegionsForRoom * kRegion;
  if (hasRoom && size < kRegion && offset >= kRegion && file.GetClusterSize(offset) >= kRegion) {
    FBL_Block& block = LoadRegion(file, offset);
    if (block.Covers(offset, offset + 1)) return block;
  }
  return Load(file, offset, size);
}

// The region around an offset, or what is missing of it there: that costs no more than a part, and
// regions of few blocks are searched faster.
FBL_Block& FBL_Cache::LoadRegion(FBL_File& file, u64 offset) {
  const u64 region = offset / kRegion * kRegion;
  const auto next = file.mBlocks.lower_bound(offset);
  const u64 before = next == file.mBlocks.begin() ? 0 : std::prev(next)->second->End();
  const u64 start = std::max(region, before);
  return Load(file, start, static_cast<u32>(region + kRegion - start));
}

u32 FBL_Cache::ChooseLoadSize(FBL_File& file, u64 offset, u32 wanted, bool forWrite) {
  u64 start = 0;
  u64 end = 0;
  u32 unit = 0;
  file.GetPrefetchRange(start, end, unit);
  if (start <= offset && offset < end) return static_cast<u32>(std::min<u64>(unit, end - offset));

  // The headers at the start of files are read alone.
  const bool loadsAround = forWrite && offset > kCipherUnit && !file.IsWriteThrough();
  if (loadsAround) wanted = std::max(wanted, mLoadSize);
  return std::min(wanted, file.GetClusterSize(offset));
}

// No block may cover the offset.
FBL_Block& FBL_Cache::Load(FBL_File& file, u64 offset, u32 size) {
  const u64 start = RoundDown(offset);
  size = std::clamp<u32>(size, 1, mCapacity / 10);
  const u32 wanted = static_cast<u32>(RoundUp(offset - start + size));
  std::unique_ptr<FBL_Block> block;
  while (!block) {
    MakeRoom(wanted);
    // What was written back may have needed the same part of the file.
    if (FBL_Block* const loaded = Find(file, offset)) return Use(*loaded);

    const auto next = file.mBlocks.lower_bound(start);
    const u64 room = next == file.mBlocks.end() ? wanted : next->first - start;
    block = NewBlock(file, start, static_cast<u32>(std::min<u64>(wanted, room)));
    // The process may have no piece of memory of this size left, though the cache isn't full.
    if (!block && !EvictOne()) throw xFBL_Exception(kErrorAssertionNull);
  }
  ReadIn(*block);
  return Insert(std::move(block));
}

void FBL_Cache::ReadIn(FBL_Block& block) {
  FBL_File& file = *block.mFile;
  u8* const data = block.mData.get();
  const u64 length = file.GetLength();
  u32 content = 0;
  u32 got = 0;
  if (length > block.mOffset) {
    content = static_cast<u32>(std::min<u64>(block.mCapacity, length - block.mOffset));
    const bool isCiphered = static_cast<bool>(file.mReadCipher);
    const u32 stored = isCiphered ? static_cast<u32>(RoundUp(content)) : content;
    got = std::min(file.ReadAt(data, block.mOffset, stored), stored);
    if (isCiphered) TransformUnits(*file.mReadCipher, data, got);
  }
  // What follows the end in its unit, and what the file has but never stored.
  got = std::min(got, content);
  std::memset(data + got, 0, block.mCapacity - got);
  block.mValidLength = content;
}

// --- Blocks that hold a whole range

bool FBL_Cache::FitsInOneBlock(u64 offset, u64 length) const {
  const u64 lead = offset - RoundDown(offset);
  return lead + length <= RoundUp(lead + std::min<u64>(length, mCapacity / 10));
}

FBL_Block& FBL_Cache::GetSpanBlock(FBL_File& file, u64 offset, u32 length) {
  FBL_Block* const block = Find(file, offset);
  if (block && block->Covers(offset, offset + length)) return Use(*block);
  if (!FitsInOneBlock(offset, length)) throw xFBL_Exception(kErrorCacheTooSmall);

  const u64 end = offset + length;
  WriteBackRange(file, offset, end);
  if (FBL_Block* const merged = Merge(file, RoundDown(offset), end)) return *merged;
  ReleaseRange(file, offset, end);

  // A whole number of spans, so that the next one doesn't begin in this block and end in another.
  const u32 size = std::min(ChooseLoadSize(file, offset, length, false), mCapacity / 10);
  return Load(file, offset, std::max(length, size - size % std::max<u32>(length, 1)));
}

FBL_Block& FBL_Cache::GetExactSpanBlock(FBL_File& file, u64 offset, u32 length) {
  const u64 end = offset + length;
  FBL_Block* const block = Find(file, offset);
  if (block && block->mOffset == RoundDown(offset) && block->End() == RoundUp(end)) {
    return Use(*block);
  }
  if (!FitsInOneBlock(offset, length)) throw xFBL_Exception(kErrorCacheTooSmall);
  WriteBackRange(file, offset, end);
  ReleaseRange(file, offset, end);
  return Load(file, offset, length);
}

// Makes one block of those that hold [start, end) without a gap: from start, a multiple of 1024, to
// the end of the last one. None of them may be dirty. Null, and nothing changed, when there is a
// gap or too much for one block.
FBL_Block* FBL_Cache::Merge(FBL_File& file, u64 start, u64 end) {
  FBL_Block* const first = Find(file, start);
  if (!first) return nullptr;
  std::vector<FBL_Block*> parts;
  u64 covered = start;
  for (auto entry = file.mBlocks.find(first->mOffset); covered < end; ++entry) {
    if (entry == file.mBlocks.end() || entry->first > covered) return nullptr;
    parts.push_back(entry->second);
    covered = entry->second->End();
  }
  if (!FitsInOneBlock(start, covered - start)) return nullptr;

  std::unique_ptr<FBL_Block> merged = NewBlock(file, start, static_cast<u32>(covered - start));
  if (!merged) return nullptr;
  for (FBL_Block* const part : parts) {
    const u64 from = std::max(start, part->mOffset);
    std::memcpy(merged->Data() + (from - start), part->Data() + (from - part->mOffset),
                static_cast<u32>(part->End() - from));
  }
  for (FBL_Block* const part : parts) Release(*part, FBL_Block::Place::kReplaced);
  return &Use(Insert(std::move(merged)));
}

// Releases the blocks that hold any of the range. None may be dirty.
void FBL_Cache::ReleaseRange(FBL_File& file, u64 start, u64 end) {
  if (FBL_Block* const first = Find(file, start)) Release(*first, FBL_Block::Place::kReplaced);
  for (;;) {
    const auto next = file.mBlocks.lower_bound(start);
    if (next == file.mBlocks.end() || next->first >= end) return;
    Release(*next->second, FBL_Block::Place::kReplaced);
  }
}

// --- Reading and writing

u32 FBL_Cache::Read(FBL_File& file, u64 offset, u32 count, void* destination, i32 stop) {
  const u64 length = file.GetLength();
  if (offset >= length) return 0;
  count = static_cast<u32>(std::min<u64>(count, length - offset));

  u8* const out = static_cast<u8*>(destination);
  u32 done = 0;
  while (done < count) {
    FBL_Block& block = GetBlock(file, offset + done, count - done, false);
    const u32 at = static_cast<u32>(offset + done - block.mOffset);
    if (at >= block.mValidLength) break;
    const u32 step = std::min(count - done, block.mValidLength - at);
    if (stop == kNoStopByte) {
      std::memcpy(out + done, block.Data() + at, step);
    } else if (void* const afterStop = memccpy(out + done, block.Data() + at, stop, step)) {
      return static_cast<u32>(static_cast<u8*>(afterStop) - out);
    }
    done += step;
  }
  return done;
}

u32 FBL_Cache::Write(FBL_File& file, u64 offset, u32 count, const void* source) {
  const u8* const in = static_cast<const u8*>(source);
  u32 done = 0;
  while (done < count) {
    FBL_Block& block = GetBlock(file, offset + done, count - done, true);
    const u32 at = static_cast<u32>(offset + done - block.mOffset);
    const u32 step = std::min(count - done, block.mCapacity - at);
    MarkBlockDirty(block, offset + done, step);
    std::memcpy(block.Data() + at, in + done, step);
    done += step;
  }
  if (file.IsWriteThrough()) WriteBackFile(file);
  return count;
}

void FBL_Cache::MarkBlockDirty(FBL_Block& block, u64 offset, u32 length) {
  if (length == 0 || block.mPlace == FBL_Block::Place::kDropped) return;
  FBL_File& file = *block.mFile;
  u32 low = static_cast<u32>(offset - block.mOffset);
  const u32 high = low + length;
  if (block.mPlace == FBL_Block::Place::kReplaced) {
    // Somebody still works on the old data: pass the change on to the block that took its place.
    Write(file, offset, length, block.Data() + low);
    return;
  }
  // It could never be written back, nor make room for others.
  if (!block.mDirty && file.IsReadOnly()) throw xFBL_Exception(platform::kAccessDenied);

  if (file.mOpenCount != 0) {
    if (block.mOffset > file.mLength) {
      // Only the file can fill the gap before this block with zeros.
      const FBL_PinnedBlock pinned(block);
      MoveToFront(block);
      file.SetLength(block.mOffset);
    }
    file.mLength = std::max(file.mLength, offset + length);
  }

  // A gap inside the block is content from now on, and was never stored.
  low = std::min(low, block.mValidLength);
  block.mValidLength = std::max(block.mValidLength, high);
  if (block.mDirty) {
    block.mDirtyLow = std::min(block.mDirtyLow, low);
    block.mDirtyHigh = std::max(block.mDirtyHigh, high);
  } else {
    mDirtyBlocks.emplace(BlockKey(&file, block.mOffset), &block);
    block.mDirty = true;
    block.mDirtyLow = low;
    block.mDirtyHigh = high;
  }
}

// --- Writing back

void FBL_Cache::Clean(FBL_Block& block) {
  if (!block.mDirty) return;
  mDirtyBlocks.erase(BlockKey(block.mFile, block.mOffset));
  block.mDirty = false;
}

// Writing into an embedded file makes its container read and write its own tables, which may come
// back to this cache, and to this very block.
void FBL_Cache::WriteBack(FBL_Block& block) {
  if (!block.mDirty) return;
  const FBL_PinnedBlock pinned(block);
  if (block.mLocker) block.mLocker->BlockNotify(kBlockWritingBack, block);

  // The block counts as clean from here on, so that what is changed meanwhile makes it dirty anew.
  auto entry = mDirtyBlocks.extract(BlockKey(block.mFile, block.mOffset));
  const u32 low = block.mDirtyLow;
  const u32 high = block.mDirtyHigh;
  block.mDirty = false;
  ++mWriteBacks;
  try {
    FBL_OpenedFile opened(*block.mFile);
    WriteBytes(block, low, high);
    opened.Close();
    --mWriteBacks;
  } catch (...) {
    --mWriteBacks;
    const u32 highNow = std::min(high, block.mValidLength);  // the file may have been cut
    if (block.mPlace == FBL_Block::Place::kCached && low < highNow) {
      block.mDirtyLow = block.mDirty ? std::min(block.mDirtyLow, low) : low;
      block.mDirtyHigh = block.mDirty ? std::max(block.mDirtyHigh, highNow) : highNow;
      block.mDirty = true;
      mDirtyBlocks.insert(std::move(entry));
    }
    throw;
  }
}

void FBL_Cache::WriteBytes(FBL_Block& block, u32 low, u32 high) {
  FBL_File& file = *block.mFile;
  if (!file.mWriteCipher) {
    file.WriteAt(block.Data() + low, block.mOffset + low, high - low);
    return;
  }
  low = static_cast<u32>(RoundDown(low));
  high = static_cast<u32>(RoundUp(high));
  std::vector<u8> ciphered;
  while (low < high) {
    const u32 step = std::min(high - low, kLargestCipheredWrite);
    ciphered.assign(block.Data() + low, block.Data() + low + step);
    TransformUnits(*file.mWriteCipher, ciphered.data(), step);
    file.WriteAt(ciphered.data(), block.mOffset + low, step);
    low += step;
  }
}

// Writes back the dirty blocks that hold any of the range, in the order of the file.
void FBL_Cache::WriteBackRange(FBL_File& file, u64 start, u64 end) {
  const FBL_Block* const first = Find(file, start);
  u64 next = first ? first->mOffset : start;
  const auto nextDirty = [&]() -> FBL_Block* {
    const auto entry = mDirtyBlocks.lower_bound(BlockKey(&file, next));
    const bool isInRange =
        entry != mDirtyBlocks.end() && entry->first.first == &file && entry->first.second < end;
    return isInRange ? entry->second : nullptr;
  };

  FBL_Block* block = nextDirty();
  if (!block) return;
  FBL_OpenedFile opened(file);
  for (; block; block = nextDirty()) {
    next = block->mOffset + 1;
    WriteBack(*block);
  }
  opened.Close();
}

void FBL_Cache::WriteBackFile(FBL_File& file) {
  WriteBackRange(file, 0, kEndOfAllFiles);
}

void FBL_Cache::PrepareWrites(FBL_File& file) {
  for (auto entry = mDirtyBlocks.lower_bound(BlockKey(&file, 0));
       entry != mDirtyBlocks.end() && entry->first.first == &file; ++entry) {
    const FBL_Block& block = *entry->second;
    const u64 start = RoundDown(block.mOffset + block.mDirtyLow);
    file.PrepareWrite(start, RoundUp(block.mOffset + block.mDirtyHigh) - start);
  }
}

void FBL_Cache::FlushAll() {
  std::vector<std::pair<u64, BlockKey>> byLastUse;
  byLastUse.reserve(mDirtyBlocks.size());
  for (const auto& [key, block] : mDirtyBlocks) byLastUse.emplace_back(block->mLastUse, key);
  std::sort(byLastUse.begin(), byLastUse.end(), std::greater<>());

  // One file that can't be written must not keep the others from it.
  std::exception_ptr failure;
  for (const auto& [lastUse, key] : byLastUse) {
    const auto entry = mDirtyBlocks.find(key);
    if (entry == mDirtyBlocks.end()) continue;
    try {
      WriteBack(*entry->second);
    } catch (...) {
      if (!failure) failure = std::current_exception();
    }
  }
  if (failure) std::rethrow_exception(failure);
}

// --- Making room

// Blocks that can't be written stay, and may fill the cache. So it takes a quarter more as long as
// the search for a victim meets any.
void FBL_Cache::MakeRoom(u32 dataSize) {
  // What a write-back loads is let in without writing back more, one inside the other; the next
  // call makes up for it.
  if (mWriteBacks != 0) return;
  const u64 most = u64{mCapacity} + mCapacity / 4;
  const auto hasStuck = [this] { return mOldest && mOldest->mLastUse <= mLastStuck; };
  while (u64{mUsed} + dataSize + kSpareRoom > (hasStuck() ? most : mCapacity) && EvictOne()) {
  }
  if (mUsed + dataSize + kBlockCost > most) throw xFBL_Exception(kErrorAssertionNull);
}

// Releases one block, written back. False when there is none that may go.
bool FBL_Cache::EvictOne() {
  if (mWriteBacks != 0) return false;
  for (;;) {
    FBL_Block* const victim = ChooseVictim();
    if (!victim) return false;
    if (victim->mDirty) {
      const FBL_File& file = *victim->mFile;
      try {
        WriteBack(*victim);
      } catch (...) {
        if (!file.IsStuck()) throw;
      }
      continue;  // anything may have changed, so choose again
    }
    // The lockers need more, and smaller, blocks than the cache has room for.
    if (victim->mLocker && mLoadSize > kSmallestLoad) mLoadSize = (mLoadSize / 1024 + 1) / 2 * 1024;
    Release(*victim, FBL_Block::Place::kDropped);
    return true;
  }
}

// The oldest block; a locked one only when there are no others. Those that can't be written are put
// in front, out of the way.
FBL_Block* FBL_Cache::ChooseVictim() {
  FBL_Block* oldestLocked = nullptr;
  const u64 end = mLastUse;
  FBL_Block* next;
  for (FBL_Block* block = mOldest; block && block->mLastUse <= end; block = next) {
    next = block->mNewer;
    if (block->IsPinned()) continue;
    if (block->mDirty && block->mFile->IsStuck()) {
      TakeOut(*block);
      PutInFront(*block);
      mLastStuck = mLastUse;
      continue;
    }
    if (!block->mLocker) return block;
    if (!oldestLocked) oldestLocked = block;
  }
  return oldestLocked;
}

// Null when there is no memory for it. Blocks come from the heap: those of all sizes that go and
// come leave gaps in it of two thirds of the cache's size at most, which the rest of the process
// can use.
std::unique_ptr<FBL_Block> FBL_Cache::NewBlock(FBL_File& file, u64 offset, u32 capacity) {
  std::unique_ptr<FBL_Block> block(new FBL_Block);
  block->mData.reset(new (std::nothrow) u8[capacity]);
  if (!block->mData) return nullptr;
  block->mFile = &file;
  block->mOffset = offset;
  block->mCapacity = capacity;
  return block;
}

FBL_Block& FBL_Cache::Insert(std::unique_ptr<FBL_Block> block) {
  block->mEntry = block->mFile->mBlocks.emplace(block->mOffset, block.get()).first;
  FBL_Block& inserted = *block.release();
  inserted.mFile->mCurrentBlock = &inserted;
  mUsed += inserted.mCapacity + kBlockCost;
  ++mBlockCount;
  PutInFront(inserted);
  try {
    AddToRegions(inserted);
  } catch (const std::bad_alloc&) {
    Release(inserted, FBL_Block::Place::kDropped);
    throw;
  }
  return inserted;
}

// Unwritten changes are lost.
void FBL_Cache::Release(FBL_Block& block, FBL_Block::Place place) {
  Clean(block);
  TakeOut(block);
  FBL_File& file = *block.mFile;
  RemoveFromRegions(block);
  file.mBlocks.erase(block.mEntry);
  if (file.mCurrentBlock == &block) file.mCurrentBlock = nullptr;
  mUsed -= block.mCapacity + kBlockCost;
  --mBlockCount;

  block.mPlace = place;
  const FBL_PinnedBlock pinned(block);  // deletes it, unless others have pinned it too
  if (FBL_BlockLocker* const locker = std::exchange(block.mLocker, nullptr)) {
    locker->BlockNotify(kBlockReleased, block);
  }
}

void FBL_Cache::DropFileBlocks(FBL_File& file) {
  while (!file.mBlocks.empty()) {
    Release(*file.mBlocks.begin()->second, FBL_Block::Place::kDropped);
  }
}

void FBL_Cache::CutFileBlocks(FBL_File& file, u64 length) {
  while (!file.mBlocks.empty()) {
    FBL_Block& last = *file.mBlocks.rbegin()->second;
    if (last.mOffset >= length) {
      Release(last, FBL_Block::Place::kDropped);
      continue;
    }
    const u64 keep = length - last.mOffset;
    if (keep < last.mValidLength) {
      last.mValidLength = static_cast<u32>(keep);
      std::memset(last.Data() + last.mValidLength, 0, last.mCapacity - last.mValidLength);
      last.mDirtyHigh = std::min(last.mDirtyHigh, last.mValidLength);
      if (last.mDirtyLow >= last.mDirtyHigh) Clean(last);
    }
    return;
  }
}

// --- The order of use

// Those that are among the newest quarter stay where they are: of the blocks in steady use hardly
// any has to move.
void FBL_Cache::MoveToFront(FBL_Block& block) {
  const u64 newerBlocks = mLastUse - block.mLastUse;  // at most
  if (newerBlocks <= mBlockCount / 4 || block.mPlace != FBL_Block::Place::kCached) return;
  TakeOut(block);
  PutInFront(block);
}

void FBL_Cache::PutInFront(FBL_Block& block) {
  block.mLastUse = ++mLastUse;
  block.mNewer = nullptr;
  block.mOlder = mNewest;
  (mNewest ? mNewest->mNewer : mOldest) = &block;
  mNewest = &block;
}

void FBL_Cache::TakeOut(FBL_Block& block) {
  (block.mOlder ? block.mOlder->mNewer : mOldest) = block.mNewer;
  (block.mNewer ? block.mNewer->mOlder : mNewest) = block.mOlder;
}

// --- The two caches of the process

FBL_Cache* GetMainCache() {
  return mainCache;
}

FBL_Cache* GetDataFileCache() {
  return dataFileCache;
}

FBL_Cache& RequireCache(FBL_Cache* cache) {
  if (!cache) throw xFBL_Exception(kErrorCacheMissing);
  return *cache;
}

u32 InitCaches(u32 requestedBytes) {
  if (mainCache) return mainCache->Capacity();
  const u32 most = std::min(platform::GetPhysicalMemory() / 8, platform::kLargestCache);
  const u32 wanted = requestedBytes == 0 ? most : std::max(requestedBytes, kSmallestMainCache);
  auto smallCache = std::make_unique<FBL_Cache>(kDataFileCache, kDataFileLoadSize);
  mainCache = new FBL_Cache(std::min(wanted, most), kMainLoadSize);
  dataFileCache = smallCache.release();
  return mainCache->Capacity();
}

void FreeCaches() {
  // What the main cache writes goes through the containers' tables in the other one.
  delete mainCache;
  mainCache = nullptr;
  delete dataFileCache;
  dataFileCache = nullptr;
}
