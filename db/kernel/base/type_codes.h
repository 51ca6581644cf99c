// The types of fields: their numbering and what each is, for the kernel, the stored schema, SQL,
// the script classes and the console.
#pragma once

#include <iterator>
#include <string_view>

#include "db/kernel/base/integers.h"
#include "db/kernel/base/string.h"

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

// What the values of a type are. Switches over it have no default, so that a new form is forgotten
// in none of them.
enum class FBL_ValueForm : u8 {
  kNone,      // no field has values of the type
  kNumber,    // a number of the C++ type that VisitNumberType tells
  kBoolean,   // these three are numbers, too, but mean something else
  kRecord,    // the number of a record
  kCalendar,  // a date or a time, packed as db/kernel/base/value_text.h tells
  kText,      // characters and a NUL
  kBytes,     // their count as a u16, and they themselves
  kLongText,  // characters in segments, apart from the record
  kBlob,      // bytes in segments
};

struct FBL_ValueType {
  u8 code;
  std::string_view name = {};  // in reports and dumps
  // In SQL; with a Y before it the class that scripts see. Empty for types that users can't choose.
  std::string_view word = {};
  FBL_ValueForm form = FBL_ValueForm::kNone;
};

// Each at the place of its code.
constexpr FBL_ValueType kValueTypes[] = {
    {kTypeTablePtr, "", "", FBL_ValueForm::kRecord},
    {kTypeEnum, "Enum"},
    {kTypeBoolean, "Boolean", "Boolean", FBL_ValueForm::kBoolean},
    {kTypeByte, "Byte", "Byte", FBL_ValueForm::kNumber},
    {kTypeShort, "Short", "Short", FBL_ValueForm::kNumber},
    {kTypeUShort, "UShort", "UShort", FBL_ValueForm::kNumber},
    {kTypeLong, "Long", "Long", FBL_ValueForm::kNumber},
    {kTypeULong, "ULong", "ULong", FBL_ValueForm::kNumber},
    {kTypeFloat, "Float", "Float", FBL_ValueForm::kNumber},
    {kTypeDouble, "Double", "Double", FBL_ValueForm::kNumber},
    {kTypeString, "String", "String", FBL_ValueForm::kText},
    {11},
    {kTypeDate, "Date", "Date", FBL_ValueForm::kCalendar},
    {kTypeTime, "Time", "Time", FBL_ValueForm::kCalendar},
    {kTypeDateTime, "DateTime", "DateTime", FBL_ValueForm::kCalendar},
    {kTypeObjectPtr, "ObjectPtr", "ObjectPtr", FBL_ValueForm::kRecord},
    {16},
    {kTypeText, "Text", "Text", FBL_ValueForm::kLongText},
    {kTypeSound, "Sound"},
    {kTypePicture, "Picture", "Picture", FBL_ValueForm::kBlob},
    {kTypeMovie, "Movie"},
    {kTypeBLOB, "BLOB", "BLOB", FBL_ValueForm::kBlob},
    {kTypeMedium, "Medium", "Medium", FBL_ValueForm::kNumber},
    {kTypeUMedium, "UMedium", "UMedium", FBL_ValueForm::kNumber},
    {kTypeFixedBinary, "FixedBinary", "FixedBinary", FBL_ValueForm::kBytes},
    {kTypeVarBinary, "VarBinary", "VarBinary", FBL_ValueForm::kBytes},
    {kTypeVarChar, "VarChar", "VarChar", FBL_ValueForm::kText},
    {kTypeLLong, "Long Long", "LLong", FBL_ValueForm::kNumber},
    {kTypeULLong, "ULong Long", "ULLong", FBL_ValueForm::kNumber},
    {kTypeLongDouble, "Long Double"},
    {kTypeRecID, "", "", FBL_ValueForm::kRecord},
};

constexpr FBL_ValueType GetValueType(u8 typeCode) {
  return typeCode < std::size(kValueTypes) ? kValueTypes[typeCode] : FBL_ValueType{typeCode};
}

constexpr FBL_ValueForm FormOf(u8 typeCode) {
  return GetValueType(typeCode).form;
}

// Those whose values are written as a number.
constexpr bool IsNumberType(u8 typeCode) {
  const FBL_ValueForm form = FormOf(typeCode);
  return form == FBL_ValueForm::kNumber || form == FBL_ValueForm::kRecord;
}

constexpr bool IsTextType(u8 typeCode) {
  const FBL_ValueForm form = FormOf(typeCode);
  return form == FBL_ValueForm::kText || form == FBL_ValueForm::kLongText;
}

// The word that reports and dumps use for a type; empty for codes without one.
FBL_String GetTypeName(u8 typeCode);

// The code whose name this is, in the same letter case, or 0. Dumps call type 30 "ID" and type 29
// "LDouble", which GetTypeName doesn't.
u8 GetTypeCodeByName(std::string_view name);
