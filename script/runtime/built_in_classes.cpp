/*
 * Makes the class table of a built-in class when it is first asked for and keeps it in the current
 * run, so later calls get the same table.
 */
#include <new>

#include "script/runtime/built_ins.h"
#include "script/runtime/exceptions.h"
#include "script/runtime/objects.h"
#include "script/runtime/routine_entry.h"
#include "script/runtime/variants.h"

RuntimeClass* GetBuiltInClass(BuiltInClass builtInClass) {
  const auto index = static_cast<std::size_t>(builtInClass);
  if (CurrentRun.builtInClasses[index]) return CurrentRun.builtInClasses[index];

  const BuiltInClassInfo& info = GetBuiltInClassInfos()[index];
  // Only the exceptions have a superclass, all the same one.
  RuntimeClass* const superclass =
      info.superclass ? GetBuiltInClass(BuiltInClass::kRuntimeException) : nullptr;
  // The inner call has already reported the error.
  if (info.superclass && !superclass) return nullptr;
  RuntimeClass* const table = RuntimeNewClass(superclass, 0, 0);
  if (!table) {
    ReportRuntimeError(kRuntimeErrorNoClassTable);
    return nullptr;
  }
  try {
    table->name = ScriptString(info.name).Share();
  } catch (const std::bad_alloc&) {  // nobody reads it
  }
  // The table was made with sizes of 0; the real instance size is the object head plus the class's
  // own data.
  table->instanceSize = kObjectHeadSize + info.dataSize;
  if (builtInClass == BuiltInClass::kVariant) table->exit = EntryOf<VariantExit>();
  // Stored last, so after a failure the next call tries again.
  CurrentRun.builtInClasses[index] = table;
  return table;
}
