// Unique calculated fields, before records change.
#pragma once

#include <memory>
#include <vector>

#include "db/kernel/object/base_object.h"

// What some records are about to get in one field.
struct OBL_NewValue {
  FBL_BaseField* field;                 // holds the value; a clone of the table's field, or itself
  std::unique_ptr<FBL_BitSet> records;  // as the table numbers them that the field belongs to
};

// Throws 344 when a Unique formula would then give a value twice, in the object or in any other
// that shares records with it by inheritance. Without `alsoOwn` the object's own tables are left
// out, and its current values stay. Moves the others to the records that they are at.
void CheckUniqueFormulas(OBL_BaseObject& object, const std::vector<OBL_NewValue>& values,
                         bool alsoOwn);
