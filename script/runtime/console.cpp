/*
 * Connects programs with their host, the clock and a random sequence. Without a host, Print does
 * nothing and Input gives an empty string.
 */
#include "script/runtime/console.h"

#include <memory>

#include "platform/system_info.h"
#include "script/runtime/run_context.h"

void Print(const ScriptString& text) {
  if (!CurrentRun.services) return;
  // The host runs in its own floating-point modes; the program's come back when the scope ends.
  const FloatingPointScope modes(CurrentRun.hostModes);
  CurrentRun.services->Print(text.CStr(), text.Length());
}

ScriptString Input(const ScriptString& prompt) {
  ScriptString answer;
  if (!CurrentRun.services) return answer;
  const FloatingPointScope modes(CurrentRun.hostModes);
  std::int32_t length = 0;
  // The array belongs to this function, which deletes it after copying the text.
  const std::unique_ptr<char[]> text(
      CurrentRun.services->Input(prompt.CStr(), prompt.Length(), &length));
  if (text) answer.Assign(text.get(), length);
  return answer;
}

std::int32_t RuntimeTicks() {
  return static_cast<std::int32_t>(platform::GetMillisecondTick());
}

double RuntimeMicroseconds() {
  return platform::GetMillisecondTick() * 1000.0;
}

double rnd() {
  // Each value comes once in 2^32. All programs share the sequence, and nothing restarts it.
  static std::uint32_t state = 0;
  // Unsigned overflow is intended: it keeps the state modulo 2^32.
  state = state * 0x7FF8A3ED + 0x2AA01D31;
  return state * (1.0 / 0xFFFFFFFF);
}
