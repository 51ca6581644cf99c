// Orders records by the values of one field.
#pragma once

#include <span>
#include <vector>

#include "db/kernel/field/base_field.h"
#include "db/kernel/object/base_object.h"

// The places of these records of the object (ascending, each once) in the order of the field, which
// may be one that the object inherits. Records with equal values share a place; NULLs have 0, the
// least value has 1, the next one 2 and so on.
//
// Values are read and compared as a whole, so every kind of field has an order: texts by their
// language, other bytes by their value. The field's current value stays as it is.
//
// Texts and bytes beyond the budget aren't kept in memory but read again for every comparison that
// the index can't save.
std::vector<u32> RankRecords(const OBL_BaseObject& object, FBL_BaseField& field,
                             std::span<const RecID> records, u32 budget = 48 << 20);
