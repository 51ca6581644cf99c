// Sorting the records of a base object.
#pragma once

#include <vector>

#include "db/kernel/field/base_field.h"

class OBL_BaseObject;

struct OBL_SortItem {
  FBL_BaseField* field;
  bool ascending = true;
};

using OBL_SortOrder = std::vector<OBL_SortItem>;

// What comes of it besides, for who asks.
struct OBL_SortGroups {
  u16 level = 0;                               // after which item groupStarts is taken; 0: never
  std::unique_ptr<FBL_BitSet> groupStarts;     // places in the result, from 1, where a group begins
  std::unique_ptr<FBL_BitSet> distinctStarts;  // the same for records equal in all items
  u16 appliedLevels = 0;                       // items used until no two records were equal
};

// Null when there is nothing to sort, or the first item's field has no order.
std::unique_ptr<FBL_ArraySet> SortRecords(OBL_BaseObject& object, std::unique_ptr<FBL_Set> records,
                                          const OBL_SortOrder& order,
                                          OBL_SortGroups* groups = nullptr);
