// What all functions that the host calls have in common: they trace themselves, find the kit object
// behind the script object, and let no exception through. A property reads like this:
//
//   i32 GetType(HostObject* instance) {
//     return Guarded<YDK_Field>("Field_GetType...", instance,
//                               [](YDK_Field& field) { return field.GetType(); });
//   }
#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <type_traits>

#include "db/binding/script/twin.h"
#include "db/kernel/base/integers.h"
#include "glue/host_objects.h"

// What the last guarded member failed with: a code of the kernel or of the operating system. 0:
// nothing. Shared by all databases of the process.
extern i32 LastErrorCode;

// 0: no trace, 1: failures only, from 2 on: every entry and exit.
extern u16 DebugTraceLevel;

// As printf, but adds no line end; what doesn't fit in 511 characters is cut.
[[gnu::format(printf, 1, 2)]] void TraceDebug(const char* format, ...);

// Writes the text now, and at the end of the scope how the member went.
class MemberTrace {
 public:
  explicit MemberTrace(const char* text);
  ~MemberTrace();
  MemberTrace(const MemberTrace&) = delete;
  MemberTrace& operator=(const MemberTrace&) = delete;

  void SkipExit() { mHasExit = false; }

 private:
  bool mHasExit = true;
};

// A trace text as a template argument, for members that differ in little else:
// template <TraceText trace> ... Guarded<YDK_Field>(trace.text, ...)
template <std::size_t size>
struct TraceText {
  consteval TraceText(const char (&source)[size]) { std::copy_n(source, size, text); }
  char text[size];
};

// For a catch (...) block: puts the code of the exception into LastErrorCode.
void RecordFailure() noexcept;

// The host takes whole words, also for a Boolean.
template <class T>
struct HostWordOf {
  using Type = T;
};
template <std::integral T>
requires(sizeof(T) < 4) struct HostWordOf<T> {
  using Type = i32;
};
template <class T>
using HostWord = typename HostWordOf<T>::Type;

// The action's result. When it throws, the failure is recorded and the result 0, false or null.
template <class Action>
auto Catch(Action action) -> HostWord<decltype(action())> {
  try {
    return action();
  } catch (...) {
    RecordFailure();
    return HostWord<decltype(action())>();
  }
}

// Runs action(kit object) as Catch does. A script object without one does nothing and gives 0,
// false or null. LastErrorCode stays as it is unless something fails: for reading.
template <class Kit, class Action>
auto Plain(const char* trace, HostObject* instance, Action action)
    -> HostWord<std::invoke_result_t<Action, Kit&>> {
  using Result = HostWord<std::invoke_result_t<Action, Kit&>>;
  const MemberTrace scope(trace);
  Kit* const kit = KitOf<Kit>(instance);
  if (!kit) return Result();
  return Catch([&]() -> Result { return action(*kit); });
}

// The same, but LastErrorCode tells afterwards how this call went.
template <class Kit, class Action>
auto Guarded(const char* trace, HostObject* instance, Action action)
    -> HostWord<std::invoke_result_t<Action, Kit&>> {
  using Result = HostWord<std::invoke_result_t<Action, Kit&>>;
  const MemberTrace scope(trace);
  LastErrorCode = 0;
  Kit* const kit = KitOf<Kit>(instance);
  if (!kit) return Result();
  return Catch([&]() -> Result { return action(*kit); });
}
