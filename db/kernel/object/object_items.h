// The items that describe a base object, below its own row among the system items.
#pragma once

#include "db/kernel/base/integers.h"

enum OBL_BaseObjectItem : i32 {
  kItemObjectName = -200,
  kItemObjectEncrypted = -201,
  kItemObjectNumber = -202,  // links name their owner by it too
  kItemObjectParent = -203,  // the parent's name; empty for a root object
  kItemObjectInheritance = -204,
  kItemObjectAbstract = -205,

  // Tells which key enciphers the object: missing when it is the database's, else the check text of
  // the object's own; empty for a plain object of an enciphered database.
  kItemObjectExample = -206,
};
