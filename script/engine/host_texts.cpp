#include "script/engine/host_texts.h"

#include <memory>

#include "glue/host_services.h"
#include "script/base/runtime_routines.h"
#include "script/runtime/routine.h"

namespace {

// Hosts take strings that they have made themselves only, even though both look alike.
HostString* MakeHostText(const ScriptString& text) {
  return KeskBuildString(text.CStr(), text.Length());
}

void ReleaseHostText(HostString* text) {
  KeskUnlockString(text);
}

ScriptString TakeHostText(HostString* result) {
  const std::unique_ptr<HostString, void (*)(HostString*)> taken(result, KeskUnlockString);
  ScriptString text;
  text.Assign(HostStringText(result), HostStringLength(result));
  return text;
}

}  // namespace

void AddHostTextRoutines(StringMap& symbols) {
  const auto add = [&](const char* name, const void* routine) {
    symbols.Add(name, reinterpret_cast<std::uintptr_t>(routine));
  };
  add(kMakeHostText, RoutineOf<MakeHostText>());
  add(kReleaseHostText, RoutineOf<ReleaseHostText>());
  add(kTakeHostText, RoutineOf<TakeHostText>());
}
