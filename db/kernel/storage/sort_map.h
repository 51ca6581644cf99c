// The place of every record in the order of one field.
#pragma once

#include "db/kernel/storage/embedded_file.h"

class FBL_DataBase;

// An embedded file of 32-bit entries in the container's byte order; entry r is record r's place,
// entry 0 tells whether the map is incomplete. Without an owning field the file goes with the
// object.
class FBL_SM : public FBL_EmbededFile {
 public:
  // The id is that of the field: its owner's number and its position.
  FBL_SM(FBL_DataBase& database, u32 entryCount, u32 ownerNumber, u16 fieldPosition, bool isOwned);
  ~FBL_SM() override;

  void Create() override;  // in temporary space when the index file is read-only; all entries 0

  u32 EntryCount() const { return mEntryCount; }
  u32 GetEntry(u32 n);
  void SetEntry(u32 n, u32 value);
  void Drop();  // closes and deletes the file

 private:
  u32 mEntryCount;
  bool mIsOwned;
};
