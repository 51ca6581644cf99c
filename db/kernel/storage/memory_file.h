// For tests: a file in memory that keeps a log and fails on demand, and a cipher that shows whether
// whole units went through it.
#pragma once

#include <algorithm>
#include <cstring>
#include <ostream>
#include <vector>

#include "db/kernel/base/error.h"
#include "db/kernel/storage/cache.h"
#include "db/kernel/storage/file.h"
#include "platform/error.h"

// Behaves as a file in the segments of a container: whole units are stored, and what lies past the
// end stays there until the file grows over it.
class MemoryFile : public FBL_File {
 public:
  explicit MemoryFile(FBL_Cache& cache) : FBL_File(cache) {}

  // A file with this content.
  MemoryFile(FBL_Cache& cache, std::vector<u8> content)
      : FBL_File(cache), bytes(std::move(content)), storedLength(bytes.size()) {}

  void Open() override {
    if (mOpenCount++ != 0) return;
    mLength = std::max(storedLength, CachedEnd());
    mPosition = 0;
  }
  void Close() override {
    if (mOpenCount != 0) --mOpenCount;
  }

  u32 ReadAt(void* buffer, u64 position, u32 count) override {
    reads.push_back({position, position + count});
    const u64 end = std::min<u64>(bytes.size(), mReadCipher ? UnitEnd(storedLength) : storedLength);
    if (position >= end) return 0;
    count = static_cast<u32>(std::min<u64>(count, end - position));
    std::memcpy(buffer, bytes.data() + position, count);
    return count;
  }

  u32 WriteAt(const void* buffer, u64 position, u32 count) override {
    if (!IsOpen()) throw xFBL_Exception(platform::kInvalidHandle);
    const bool fails = writesBeforeFailure == 0;
    if (writesBeforeFailure > 0) --writesBeforeFailure;
    const u64 end = position + count;
    Reserve(end);
    if (position > storedLength && !mWriteCipher) Clear(storedLength, position);
    std::memcpy(bytes.data() + position, buffer, fails ? count / 2 : count);
    mIsStuck = fails;
    if (fails) throw xFBL_Exception(platform::kDiskFull);
    mLength = LengthAfterWrite(end);
    storedLength = std::max(storedLength, std::min(end, mLength));
    writes.push_back({position, end});
    return count;
  }

  void SetLength(u64 length) override {
    if (length > mLength && mWriteCipher) {
      const u64 position = GetPosition();
      SetPosition(mLength);
      const std::vector<u8> zeros(length - mLength);
      Write(zeros.data(), static_cast<u32>(zeros.size()));
      SetPosition(position);
      return;
    }
    Reserve(length);
    if (length > storedLength && !mWriteCipher) Clear(storedLength, length);
    storedLength = length;
    if (length < mLength) CutCachedBlocks(length);
    mLength = length;
  }

  bool IsStuck() const override { return mIsStuck; }
  u64 GetLength() override { return IsOpen() ? mLength : std::max(storedLength, CachedEnd()); }

  void SetCiphers(const FBL_CipherHandle& encryptor, const FBL_CipherHandle& decryptor) {
    mWriteCipher = encryptor;
    mReadCipher = decryptor;
  }

  struct Range {
    u64 start, end;
    friend bool operator==(const Range&, const Range&) = default;
    friend std::ostream& operator<<(std::ostream& out, const Range& range) {
      return out << '[' << range.start << ", " << range.end << ')';
    }
  };

  std::vector<u8> bytes;
  u64 storedLength = 0;
  std::vector<Range> reads;
  std::vector<Range> writes;
  int writesBeforeFailure = -1;  // from 0 on, every write stores its first half and fails

 private:
  bool mIsStuck = false;

  static u64 UnitEnd(u64 length) { return (length + kCipherUnit - 1) / kCipherUnit * kCipherUnit; }

  // New segments hold what was in them before.
  void Reserve(u64 length) {
    if (length > bytes.size()) bytes.resize(UnitEnd(length), 0xEE);
  }
  void Clear(u64 start, u64 end) { std::fill(bytes.begin() + start, bytes.begin() + end, 0); }
};

// Every byte of a block of 8 depends on another one, and zeros don't stay zeros.
class ToyCipher : public FBL_Encryption {
 public:
  explicit ToyCipher(bool forDecryption) : mForDecryption(forDecryption) {}

  bool IsEqual(const FBL_Encryption* other) const override {
    return dynamic_cast<const ToyCipher*>(other) != nullptr;
  }
  void TransformBlock(u8* block) const override { Transform(block, block); }
  void Transform(const u8* in, u8* out) const override {
    u8 result[8];
    for (int i = 0; i < 8; ++i) {
      const int other = (i + 3) % 8;
      if (mForDecryption) {
        result[other] = in[i] ^ (0xA5 + i);
      } else {
        result[i] = in[other] ^ (0xA5 + i);
      }
    }
    std::memcpy(out, result, sizeof result);
  }
  u32 BlockSize() const override { return 8; }

 private:
  bool mForDecryption;
};
