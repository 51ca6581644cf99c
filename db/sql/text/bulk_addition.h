// For adding many records at once.
#pragma once

#include "db/kernel/base/error.h"
#include "db/kernel/object/base_object.h"

// While it exists, the indexes of a base object's own fields aren't kept, except those of Unique
// fields. They build themselves anew on their next use.
class OBL_BulkAddition {
 public:
  explicit OBL_BulkAddition(OBL_BaseObject& object) : mTable(*object.GetOwnTable()) {
    mTable.DropNonUniqueIndexes();
  }
  OBL_BulkAddition(const OBL_BulkAddition&) = delete;
  OBL_BulkAddition& operator=(const OBL_BulkAddition&) = delete;
  ~OBL_BulkAddition() {
    try {
      mTable.OpenIndexes();
    } catch (const xFBL_Exception&) {
      // Whoever uses such an index will be told.
    }
  }

 private:
  OBL_ObjectTable& mTable;
};
