// The numbering of field types, shared by the kernel, the stored schema, SQL and the script
// classes.
#pragma once

#include <string_view>

#include "base/integers.h"
#include "base/string.h"

constexpr u8 kTypeTablePtr = 0;  // system field: the record's number in the table before
constexpr u8 kTypeEnum = 1;      // named, but no field class
constexpr u8 kTypeBoolean = 2;
constexpr u8 kTypeByte = 3;
constexpr u8 kTypeShort = 4;
constexpr u8 kTypeUShort = 5;
constexpr u8 kTypeLong = 6;
constexpr u8 kTypeULong = 7;
constexpr u8 kTypeFloat = 8;
constexpr u8 kTypeDouble = 9;
constexpr u8 kTypeString = 10;
constexpr u8 kTypeDate = 12;
constexpr u8 kTypeTime = 13;
constexpr u8 kTypeDateTime = 14;
constexpr u8 kTypeObjectPtr = 15;
constexpr u8 kTypeText = 17;
constexpr u8 kTypeSound = 18;  // named, but no field class
constexpr u8 kTypePicture = 19;
constexpr u8 kTypeMovie = 20;  // named, but no field class
constexpr u8 kTypeBLOB = 21;
constexpr u8 kTypeMedium = 22;
constexpr u8 kTypeUMedium = 23;
constexpr u8 kTypeFixedBinary = 24;
constexpr u8 kTypeVarBinary = 25;
constexpr u8 kTypeVarChar = 26;
constexpr u8 kTypeLLong = 27;
constexpr u8 kTypeULLong = 28;
constexpr u8 kTypeLongDouble = 29;  // named, but no field class
constexpr u8 kTypeRecID = 30;       // system field: the record's own number

// Those whose values are written as a number.
constexpr bool IsNumberType(u8 typeCode) {
  switch (typeCode) {
    case kTypeByte:
    case kTypeShort:
    case kTypeUShort:
    case kTypeMedium:
    case kTypeUMedium:
    case kTypeLong:
    case kTypeULong:
    case kTypeLLong:
    case kTypeULLong:
    case kTypeFloat:
    case kTypeDouble:
    case kTypeObjectPtr:
    case kTypeRecID:
      return true;
    default:
      return false;
  }
}

// The word that reports and dumps use for a type; empty for codes without one.
FBL_String GetTypeName(u8 typeCode);

// The code whose word this is, in the same letter case, or 0. Dumps call type 30 "ID" and type 29
// "LDouble", which GetTypeName doesn't.
u8 GetTypeCodeByName(std::string_view name);
