// By what records are sorted.
#pragma once

#include <vector>

#include "field/base_field.h"

struct OBL_SortItem {
  FBL_BaseField* field;
  bool ascending = true;
};

using OBL_SortOrder = std::vector<OBL_SortItem>;
