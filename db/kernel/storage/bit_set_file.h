// Bit maps kept in embedded files: which records live, which values are NULL.
#pragma once

#include <memory>

#include "db/kernel/storage/embedded_file.h"
#include "db/kernel/storage/record_set.h"

class FBL_DataBase;

// A header of some bytes, then one bit per record as FBL_BitSet lays them out. All but
// SetBitCount and ToBitSet need the file open. Only this object may change the map while it lives.
class FBL_BitSetFile : public FBL_EmbededFile {
 public:
  FBL_BitSetFile(FBL_DataFile& container, FBL_FileId id, u16 headerSize);

  void ResetState() override;
  void SetLength(u64 length) override;

  u32 StoredBytes();                      // of the map
  bool GetBit(RecID record);              // false beyond the stored map
  void SetBit(RecID record, bool value);  // grows the map when needed; nothing for record 0

  // As long as it stays the same, no bit that was set has been cleared.
  u32 GetClearings() const { return mClearings; }

  RecID FirstItem();
  RecID LastItem();
  RecID NextItem(RecID after);
  RecID PrevItem(RecID before);
  RecID FirstClearItem();  // 0 when every stored bit is set

  void SetBitCount(u32 count);             // new bits are clear
  std::unique_ptr<FBL_BitSet> ToBitSet();  // a universe of all stored bits

 private:
  void ReadMap(u32 index, void* bytes, u32 count);
  void WriteMap(u32 index, const void* bytes, u32 count);
  u8 LoadByte(u32 index);
  RecID ScanUp(RecID from, u8 skip);

  static constexpr u32 kPieceSize = 256;

  bool HasByte(u32 index) const { return index - mPieceStart < mPieceSize; }

  u16 mHeaderSize;
  u8 mPiece[kPieceSize];  // of the map: neighbouring records are asked in turn
  u32 mPieceStart = 0;
  u32 mPieceSize = 0;  // 0: none is known
  u32 mClearings = 0;
  u32 mFullBytes = 0;  // so many at the start have no clear bit
};

// The record file of a table: {u32 record count, u32 highest RecID}, then the bits of the live
// records. The database shares one object between all tables over the same records.
class FBL_DataBaseFile : public FBL_BitSetFile {
 public:
  FBL_DataBaseFile(FBL_DataBase& database, FBL_DataFile& container, FBL_FileId id);
  ~FBL_DataBaseFile() override;

  u32 recordCount = 0;
  RecID maxRecID = 0;

  void ReadHeader();
  void WriteHeader();

  FBL_DataBase& GetDataBase() const { return mDataBase; }

  u32 useCount = 1;
  std::unique_ptr<FBL_ULongFile> lockFile;  // none until a record is locked

 private:
  FBL_DataBase& mDataBase;
};
