// All that the library offers to programs, in one table: the functions that scripts can call, and
// the routines that only generated code does. To add a function, add its line.
#pragma once

#include <span>
#include <string_view>

#include "script/base/name_map.h"
#include "script/runtime/run_context.h"

// What a routine needs between itself and generated code; see ia32_glue.h.
enum class RoutineKind : std::uint8_t {
  kAny,
  // It raises no exception but RaiseOutOfMemory, reaches neither the host nor code of the program,
  // and computes nothing for which the standard library could want an aligned stack. So it needs no
  // frame.
  kPlain,
  kBare,  // a plain one that needs no memory, either, and so raises nothing
};

// `types` has the result and then, behind a colon, the parameters:
//   b Boolean  i Integer  d Double  s String  c Color  o Object  v Variant  a array of any kind
//   - no result
struct BuiltInFunction {
  const char* scriptName;  // null where no script can call it
  const char* types;
  const char* linkName;
  const void* routine;
  RoutineKind kind = RoutineKind::kAny;
};

std::span<const BuiltInFunction> GetBuiltInFunctions();

struct BuiltInClassInfo {
  const char* name;
  const char* superclass;  // null for none
  const char* lookupName;  // the link name of the routine that gives the class's table
  std::int32_t dataSize;   // of an object's fields
};

// In the order of BuiltInClass.
std::span<const BuiltInClassInfo, kBuiltInClassCount> GetBuiltInClassInfos();

RoutineKind KindOfRoutine(std::string_view linkName);

// Every routine's address by its link name.
void BuildRuntimeSymbols(StringMap& symbols);
