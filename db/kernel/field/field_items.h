// The items that describe a field, below its own row among the system items.
#pragma once

#include "db/kernel/base/integers.h"

enum FBL_FieldItem : i32 {
  kItemOfField = -3,  // the field's own row

  kItemFieldName = -301,
  kItemEncrypted = -302,
  kItemType = -303,
  kItemIndexed = -305,
  kItemUnique = -306,
  kItemNullable = -307,
  kItemByWords = -308,
  kItemCompressed = -309,
  kItemMethod = -310,
  kItemMaxLength = -320,
  kItemLanguage = -321,
  kItemSegment = -322,
  kItemCompression = -323,
  kItemMethodText = -325,
  kItemEncryptedExample = -332,
};
