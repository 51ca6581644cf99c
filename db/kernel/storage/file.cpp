/*
 * Moves bytes between callers and the block cache at a position the file keeps, and passes the
 * flushing, dropping and cutting of its blocks on to the same cache. Read and Write advance the
 * position only after the cache call has returned, so a failure leaves it where it was. The length
 * is shared: the cache raises it as data is written, while CachedEnd and LengthAfterWrite help
 * subclasses keep it right.
 */
#include "db/kernel/storage/file.h"

#include <algorithm>
#include <array>
#include <utility>

#include "db/kernel/base/error.h"
#include "db/kernel/storage/cache.h"

FBL_File::FBL_File() : FBL_File(RequireCache(GetMainCache())) {}

FBL_File::FBL_File(FBL_Cache& cache) : mCache(&cache) {}

FBL_File::~FBL_File() {
  if (!mBlocks.empty()) mCache->DropFileBlocks(*this);
}

void FBL_File::Delete() {
  mCache->DropFileBlocks(*this);
}

u32 FBL_File::Read(void* buffer, u32 count) {
  // Needed for a count of 0, which the comparison below can't catch: at position 11 of 10 bytes
  // even an empty read fails, at 10 it doesn't.
  if (mPosition > GetLength()) throw xFBL_Exception(kErrorEndOfFile);
  if (mCache->Read(*this, mPosition, count, buffer) < count) {
    throw xFBL_Exception(kErrorEndOfFile);
  }
  mPosition += count;
  return count;
}

u32 FBL_File::Write(const void* buffer, u32 count) {
  if (count == 0) return 0;
  // Making room for the data may write other parts of this file, which must not move the position.
  const u64 start = mPosition;
  mCache->Write(*this, start, count, buffer);
  mPosition = start + count;
  return count;
}

void FBL_File::Flush() {
  if (!mBlocks.empty()) mCache->WriteBackFile(*this);
}

u32 FBL_File::GetClusterSize(u64 /*offset*/) {
  return 0xFFFFFFFF;
}

void FBL_File::GetPrefetchRange(u64& start, u64& end, u32& unit) {
  start = mPrefetchStart;
  end = mPrefetchEnd;
  unit = mPrefetchUnit != 0 ? mPrefetchUnit : mCache->Capacity() / 10;
}

void FBL_File::ResetState() {
  mCache->DropFileBlocks(*this);
  mLength = 0;
  mPosition = 0;
  mOpenCount = 0;
  mWriteThrough = false;
  mPrefetchStart = 0;
  mPrefetchEnd = 0;
  mPrefetchUnit = 0;
}

u32 FBL_File::ReadLine(void* buffer, u32 maximum, u8 stop) {
  const u32 count = mCache->Read(*this, mPosition, maximum, buffer, stop);
  mPosition += count;
  if (count == 0) return 0;

  const u8 last = static_cast<const u8*>(buffer)[count - 1];
  u8 next;
  // The LF is fetched by a read of its own, so it is found even when the CR was the last byte that
  // maximum allowed.
  if (stop == '\r' && last == '\r' && mCache->Read(*this, mPosition, 1, &next) == 1 &&
      next == '\n') {
    ++mPosition;
  }
  return last == '\n' ? count - 1 : count;
}

void FBL_File::ZeroRange(u64 start, u64 count) {
  static constexpr std::array<u8, 16 * kCipherUnit> kZeros{};
  const u64 length = GetLength();
  if (start >= length) return;

  // Comparing with length - start keeps start + count from overflowing: with length 100 and start
  // 40, counts 0 and 70 both end at 100, count 10 at 50.
  const u64 end = count == 0 || count > length - start ? length : start + count;
  while (start < end) {
    const u32 step = static_cast<u32>(std::min<u64>(kZeros.size(), end - start));
    mCache->Write(*this, start, step, kZeros.data());
    start += step;
  }
  Flush();
}

void FBL_File::SetPrefetchRange(u64 start, u64 end) {
  mPrefetchStart = start;
  mPrefetchEnd = end;
}

void FBL_File::SetPrefetchSize(u32 unit) {
  mPrefetchUnit = unit > mCache->Capacity() ? mCache->Capacity() / 10 : unit;
}

void FBL_File::SetWriteThrough(bool writeThrough) {
  if (writeThrough && !mWriteThrough) mCache->WriteBackFile(*this);
  mWriteThrough = writeThrough;
}

void FBL_File::CutCachedBlocks(u64 length) {
  mCache->CutFileBlocks(*this, length);
}

u64 FBL_File::CachedEnd() const {
  // Blocks past the end hold nothing until something is written into them.
  for (auto entry = mBlocks.rbegin(); entry != mBlocks.rend(); ++entry) {
    const FBL_Block& block = *entry->second;
    if (block.ValidLength() != 0) return block.Offset() + block.ValidLength();
  }
  return 0;
}

u64 FBL_File::LengthAfterWrite(u64 end) const {
  // With a cipher and a length of 1500 the last unit ends at 2048: a write up to there keeps 1500,
  // one up to 3072 makes it 3072.
  const u64 unitEnd = (mLength + kCipherUnit - 1) / kCipherUnit * kCipherUnit;
  const bool isFilling = mWriteCipher && end <= unitEnd;
  return isFilling ? mLength : std::max(mLength, end);
}

FBL_OpenedFile::~FBL_OpenedFile() {
  try {
    Close();
  } catch (...) {
    // Whoever needs to know has called Close.
  }
}

void FBL_OpenedFile::Close() {
  // The flag falls before the call, so the destructor doesn't close again after a Close that
  // threw.
  if (std::exchange(mOpen, false)) mFile.Close();
}
