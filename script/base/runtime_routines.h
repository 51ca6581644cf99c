#pragma once

#include <cstdint>

#include "script/base/script_string.h"
#include "script/base/simple_vector.h"

// The routines of the run-time library that translators call by number.
enum class RuntimeRoutine : std::int32_t {
  RuntimeStringCompare = 1,
  RuntimeAddString = 2,
  RuntimeLockString = 3,
  RuntimeUnlockString = 4,
  RuntimeLockUnlockStrings = 5,
  RuntimeBuildString = 6,
  RuntimeLockObject = 7,
  RuntimeUnlockObject = 8,
  RuntimeLockUnlockObjects = 9,
  RuntimeNewObject = 10,
  RuntimeNewClass = 11,
  RuntimeNewVtable = 12,
  RuntimeObjectIsa = 13,
  RuntimeCheckCast = 14,
  VariantClassLookup = 15,
  VarType = 16,
  IsNumeric = 17,
  IsNull = 18,
  VariantHash = 19,
  VariantEqual = 20,
  variantToInt = 21,
  variantToColor = 22,
  variantToDouble = 23,
  variantToObject = 24,
  variantToString = 25,
  variantToBoolean = 26,
  intToVariant = 27,
  colorToVariant = 28,
  doubleToVariant = 29,
  objectToVariant = 30,
  stringToVariant = 31,
  booleanToVariant = 32,
  KeskYieldToKS = 33,
  RuntimeCreateArray = 34,
  RuntimeDisposeArray = 35,
  RuntimeSwapArrays = 36,
  RuntimeFindArrayElement = 37,
  RuntimeRemoveArrayElement = 38,
  RuntimeInsertArrayElement = 39,
  RuntimeUbound = 40,
  RuntimeUbound2Param = 41,
  RuntimeNilObject = 42,
  RuntimeRaiseException = 43,
  RuntimeReraiseException = 44,
  RuntimeExceptionLookup = 45,
  OutOfMemoryExceptionLookup = 46,
  NilObjectExceptionLookup = 47,
  TypeMismatchExceptionLookup = 49,
  OutOfBoundsExceptionLookup = 50,
  StackOverflowExceptionLookup = 51,
  RuntimeMoveArrayElements = 52,
  RuntimeAppendString = 53,
};

// The link names of these routines at their numbers. 0 and 48 are empty.
const SimpleVector<ScriptString>& RuntimeRoutineTable();

// Routines that are called by link name, for texts on their way to and from members of the context
// object. No name in a source can be like these.
// A host string, for a borrowed text. Behind it come the number of host strings that the same call
// has already, and these: they are released if there is no memory for the new one.
inline constexpr const char* kMakeHostText = "%__MakeHostText";
inline constexpr const char* kReleaseHostText = "%__ReleaseHostText";
// A text with a reference, for a host string, which is released.
inline constexpr const char* kTakeHostText = "%__TakeHostText";
