/*
 * Turns script texts into strings of the host and back, for calls to the members of the context
 * object. MakeArgument hands its string over to the caller, and ReleaseHostText is there to give
 * it back. TakeHostText makes a ScriptString of a result and gives the host's string back itself.
 */
#include "script/engine/host_texts.h"

#include <cstdarg>
#include <new>

#include "script/base/runtime_routines.h"
#include "script/runtime/routine.h"

HostText MakeHostText(std::string_view text) {
  const auto length = static_cast<std::int32_t>(text.size());
  HostText made(KeskBuildString(text.data(), length), KeskUnlockString);
  // Null is a failure only for a text with characters; for an empty one it is passed on.
  if (!made && length > 0) throw std::bad_alloc();
  return made;
}

namespace {

// The others were made before for the same call, which doesn't happen after an exception.
HostString* MakeArgument(StringRecord* text, std::int32_t otherCount, ...) {
  try {
    return MakeHostText(ScriptString::Of(text).View()).release();
  } catch (const std::bad_alloc&) {
  }
  std::va_list others;
  va_start(others, otherCount);
  while (otherCount-- > 0) KeskUnlockString(va_arg(others, HostString*));
  va_end(others);
  RaiseOutOfMemory();
  return nullptr;
}

void ReleaseHostText(HostString* text) {
  KeskUnlockString(text);
}

ScriptString TakeHostText(HostString* result) {
  // Gives the result back on return, even if Assign throws.
  const HostText taken(result, KeskUnlockString);
  ScriptString text;
  text.Assign(HostStringText(result), HostStringLength(result));
  return text;
}

}  // namespace

void AddHostTextRoutines(StringMap& symbols) {
  const auto add = [&](const char* name, const void* routine) {
    symbols.Add(name, reinterpret_cast<std::uintptr_t>(routine));
  };
  add(kMakeHostText, reinterpret_cast<const void*>(EntryOf<MakeArgument>()));
  add(kReleaseHostText, RoutineOf<ReleaseHostText>());
  add(kTakeHostText, RoutineOf<TakeHostText>());
}
