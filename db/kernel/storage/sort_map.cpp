/*
 * Stores a field's sort map as an embedded file of four-byte entries, which Create sizes and
 * GetEntry and SetEntry reach by position.
 */
#include "db/kernel/storage/sort_map.h"

#include "db/kernel/base/byte_order.h"
#include "db/kernel/storage/database.h"

FBL_SM::FBL_SM(FBL_DataBase& database, u32 entryCount, u32 ownerNumber, u16 fieldPosition,
               bool isOwned)
    : FBL_EmbededFile(*database.GetTempSpaceFile(false),
                      {ownerNumber, kKindSortMap, fieldPosition}),
      mEntryCount(entryCount),
      mIsOwned(isOwned) {}

FBL_SM::~FBL_SM() {
  if (mIsOwned) return;
  // An exception must not leave a destructor.
  try {
    Delete();
  } catch (...) {
    // The next map of this field deletes it.
  }
}

void FBL_SM::Create() {
  MoveToTempSpace();
  Delete();  // an older map, whose entries would stay
  FBL_EmbededFile::Create();
  FBL_OpenedFile opened(*this);
  // Widened before multiplying, since the byte length may exceed 32 bits.
  SetLength(u64{mEntryCount} * 4);
  opened.Close();
}

u32 FBL_SM::GetEntry(u32 n) {
  u8 bytes[4];
  // Entry n begins at byte 4n, so entry 3 is at 12. Reading moves the file's shared position.
  SetPosition(u64{n} * 4);
  Read(bytes, sizeof bytes);
  return LoadStored<u32>(bytes, IsSwapped());
}

void FBL_SM::SetEntry(u32 n, u32 value) {
  u8 bytes[4];
  StoreStored<u32>(bytes, value, IsSwapped());
  SetPosition(u64{n} * 4);
  Write(bytes, sizeof bytes);
}

void FBL_SM::Drop() {
  Close();
  Delete();
}
