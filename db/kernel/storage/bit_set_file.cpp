/*
 * Keeps one bit per record behind a header: record 1 is the lowest bit of the first byte, record 9
 * that of the second. Single bits are read through mPiece, a window on the bytes last loaded,
 * which has to follow every write to a byte it covers; searches go on in larger blocks past it. A
 * change of length empties the window, and mFullBytes, where the search for a clear bit starts,
 * moves back when bits are cleared or cut off.
 */
#include "db/kernel/storage/bit_set_file.h"

#include <algorithm>
#include <bit>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/storage/data_file.h"

namespace {

constexpr u32 kScanSize = 256;  // bytes looked at together when searching

// The last byte that holds bits of records.
constexpr u64 kMostBytes = 0x1FFFFFFF;

}  // namespace

FBL_BitSetFile::FBL_BitSetFile(FBL_DataFile& container, FBL_FileId id, u16 headerSize)
    : FBL_EmbededFile(container, id), mHeaderSize(headerSize) {}

void FBL_BitSetFile::ResetState() {
  FBL_EmbededFile::ResetState();
  ++mClearings;
  mPieceSize = 0;
  mFullBytes = 0;
}

void FBL_BitSetFile::SetLength(u64 length) {
  ++mClearings;
  FBL_EmbededFile::SetLength(length);
  mPieceSize = 0;
  mFullBytes = std::min(mFullBytes, StoredBytes());
}

u32 FBL_BitSetFile::StoredBytes() {
  const u64 length = GetLength();
  // The cap keeps StoredBytes() * 8 + 1, which LastItem needs, within 32 bits.
  return length > mHeaderSize ? static_cast<u32>(std::min(length - mHeaderSize, kMostBytes)) : 0;
}

void FBL_BitSetFile::ReadMap(u32 index, void* bytes, u32 count) {
  SetPosition(u64{mHeaderSize} + index);
  Read(bytes, count);
}

void FBL_BitSetFile::WriteMap(u32 index, const void* bytes, u32 count) {
  SetPosition(u64{mHeaderSize} + index);
  Write(bytes, count);
}

u8 FBL_BitSetFile::LoadByte(u32 index) {
  if (!HasByte(index)) {
    // Emptied before the read, so that a read that throws doesn't leave a half-filled window that
    // looks valid.
    mPieceSize = 0;
    const u32 start = index - index % kPieceSize;
    const u32 stored = StoredBytes();
    const u32 size = stored > index ? std::min(stored - start, kPieceSize) : index - start + 1;
    ReadMap(start, mPiece, size);
    mPieceStart = start;
    mPieceSize = size;
  }
  return mPiece[index - mPieceStart];
}

bool FBL_BitSetFile::GetBit(RecID record) {
  const u32 index = (record - 1) / 8;
  // Record 0 and records past the end count as clear, and nothing is read for them.
  return record != 0 && (HasByte(index) || index < StoredBytes()) &&
         (LoadByte(index) >> (record - 1) % 8 & 1) != 0;
}

void FBL_BitSetFile::SetBit(RecID record, bool value) {
  if (record == 0) return;
  if (!value) ++mClearings;
  const u32 stored = StoredBytes();
  // Can be one byte more than the bit needs: record 16 is in byte 1, but the file grows to 16 / 8
  // + 1 = 3 bytes.
  const u32 needed = record / 8 + 1;  // the length that tables check their files for
  if (stored < needed) {
    const u8 zeros[kScanSize] = {};
    for (u32 at = stored; at < needed; at += kScanSize) {
      WriteMap(at, zeros, std::min(needed - at, kScanSize));
    }
  }

  const u32 index = (record - 1) / 8;
  const u8 bit = static_cast<u8>(1 << (record - 1) % 8);
  const u8 old = LoadByte(index);
  const u8 changed = value ? old | bit : old & ~bit;
  if (changed == old) return;
  WriteMap(index, &changed, 1);
  mPiece[index - mPieceStart] = changed;
  if (!value) mFullBytes = std::min(mFullBytes, index);
}

// The first record from there on whose bit differs from those of the byte `skip`, 0x00 or 0xFF.
RecID FBL_BitSetFile::ScanUp(RecID from, u8 skip) {
  const u32 stored = StoredBytes();
  u32 index = (from - 1) / 8;
  if (from == 0 || index >= stored) return 0;
  const auto firstOf = [skip](u32 place, u32 byte) {
    return place * 8 + std::countr_zero(byte ^ skip) + 1;
  };

  // Bits below the start are made equal to `skip` so that they can't be found. From record 12 the
  // mask is 0x07; with skip 0xFF a byte 0xF8 then becomes 0xFF, and the search goes on.
  const u8 seen = static_cast<u8>((1 << (from - 1) % 8) - 1);  // bits below from
  const u8 first = (LoadByte(index) & ~seen) | (skip & seen);
  if (first != skip) return firstOf(index, first);

  u8 bytes[kScanSize];
  for (++index; index < stored; index += kScanSize) {
    const u32 count = std::min(stored - index, kScanSize);
    ReadMap(index, bytes, count);
    const u8* found = std::find_if(bytes, bytes + count, [skip](u8 byte) { return byte != skip; });
    if (found != bytes + count) return firstOf(index + (found - bytes), *found);
  }
  return 0;
}

RecID FBL_BitSetFile::FirstItem() {
  return ScanUp(1, 0x00);
}

RecID FBL_BitSetFile::NextItem(RecID after) {
  return ScanUp(after + 1, 0x00);
}

RecID FBL_BitSetFile::LastItem() {
  return PrevItem(StoredBytes() * 8 + 1);
}

RecID FBL_BitSetFile::PrevItem(RecID before) {
  const u32 stored = StoredBytes();
  if (before <= 1 || stored == 0) return 0;
  // Counted from 0: before record 20 the highest candidate is bit 18, record 19. It is in byte 2,
  // where the mask 0xFF >> 5 = 0x07 leaves records 17 to 19.
  const u32 last = std::min(before - 2, stored * 8 - 1);  // the bit of the highest candidate
  const auto lastOf = [](u32 place, u8 byte) { return place * 8 + std::bit_width(byte); };

  u32 end = last / 8;
  const u8 first = LoadByte(end) & 0xFF >> (7 - last % 8);
  if (first != 0) return lastOf(end, first);

  u8 bytes[kScanSize];
  while (end != 0) {
    // `end` is the byte already looked at, so each block stops short of it and the blocks go
    // backwards.
    const u32 count = std::min(end, kScanSize);
    end -= count;
    ReadMap(end, bytes, count);
    for (u32 i = count; i != 0; --i) {
      if (bytes[i - 1] != 0) return lastOf(end + i - 1, bytes[i - 1]);
    }
  }
  return 0;
}

RecID FBL_BitSetFile::FirstClearItem() {
  const RecID record = ScanUp(mFullBytes * 8 + 1, 0xFF);
  // All bytes before the one found are full, so the next search starts there. With no clear bit,
  // all stored bytes are full and 0 is returned.
  mFullBytes = record != 0 ? (record - 1) / 8 : StoredBytes();
  return record;
}

void FBL_BitSetFile::SetBitCount(u32 count) {
  FBL_OpenedFile opened(*this);
  const u32 bytes = count / 8 + (count % 8 != 0);
  SetLength(u64{mHeaderSize} + bytes);
  // For 12 records the second byte keeps only its low four bits, mask 0x0F; otherwise searches
  // could still find records 13 to 16.
  if (const u32 used = count % 8; used != 0) {
    const u8 last = LoadByte(bytes - 1);
    const u8 cleared = last & ((1 << used) - 1);
    if (cleared != last) {
      WriteMap(bytes - 1, &cleared, 1);
      mPiece[bytes - 1 - mPieceStart] = cleared;
    }
  }
  opened.Close();
}

std::unique_ptr<FBL_BitSet> FBL_BitSetFile::ToBitSet() {
  const FBL_OpenedFile opened(*this);
  const u32 stored = StoredBytes();
  auto set = std::make_unique<FBL_BitSet>(stored * 8);
  if (stored != 0) {
    const FBL_PrefetchScope prefetch(*this, 0, GetLength());
    ReadMap(0, set->Bytes().data(), stored);
  }
  return set;
}

FBL_DataBaseFile::FBL_DataBaseFile(FBL_DataBase& database, FBL_DataFile& container, FBL_FileId id)
    : FBL_BitSetFile(container, id, 8), mDataBase(database) {}

FBL_DataBaseFile::~FBL_DataBaseFile() = default;

// Both numbers are converted by IsSwapped here and in WriteHeader, so the two methods must keep
// the same layout.
void FBL_DataBaseFile::ReadHeader() {
  u8 header[8];
  SetPosition(0);
  Read(header, sizeof header);
  recordCount = LoadStored<u32>(header, IsSwapped());
  maxRecID = LoadStored<u32>(header + 4, IsSwapped());
}

void FBL_DataBaseFile::WriteHeader() {
  u8 header[8];
  StoreStored<u32>(header, recordCount, IsSwapped());
  StoreStored<u32>(header + 4, maxRecID, IsSwapped());
  SetPosition(0);
  Write(header, sizeof header);
}
