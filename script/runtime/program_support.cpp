/*
 * Gives the linker the addresses of the words, tables and functions that generated code uses
 * directly. The words lie in CurrentRun, whose place stays the same when runs are exchanged, so
 * one address serves each run.
 */
#include "script/runtime/program_support.h"

#include "platform/locale_profile.h"
#include "script/runtime/exceptions.h"
#include "script/runtime/objects.h"
#include "script/runtime/run_context.h"
#include "script/runtime/stack_limit.h"

namespace {

// Each exception class gets a function of its own, because the address must be callable without an
// argument.
template <BuiltInClass exceptionClass>
void Raise() {
  RaiseNewException(exceptionClass);
}

// Symbols are 32 bits wide; the upper half of a wider pointer would be lost here.
template <class T>
std::uint32_t AddressOf(T* object) {
  return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(object));
}

}  // namespace

void AddProgramSupport(StringMap& symbols) {
  symbols.Add(kStackLimitName, AddressOf(&CurrentRun.stackLimit));
  symbols.Add(kNotedFrameName, AddressOf(&CurrentRun.notedFrame));
  symbols.Add(kPlainCallName, AddressOf(&CurrentRun.plainCall));
  symbols.Add(kIsDiscardedName, AddressOf(&CurrentRun.isDiscarded));
  symbols.Add(kHostModesName, AddressOf(&CurrentRun.hostModes));
  symbols.Add(kProgramModesName, AddressOf(&kProgramModes));
  symbols.Add(kStackLimitReachedName, AddressOf(&StackLimitReached));
  symbols.Add(kObjectIsLetGoName, AddressOf(&ObjectIsLetGo));
  symbols.Add(kDivisionByZeroName, AddressOf(&Raise<BuiltInClass::kRuntimeException>));
  symbols.Add(kIndexOutOfBoundsName, AddressOf(&Raise<BuiltInClass::kOutOfBoundsException>));
  symbols.Add(kSharedLettersName, AddressOf(&SharedLetters));
  symbols.Add(kUpperCaseName, AddressOf(&platform::GetLocaleProfile().codePage->upperCase));
}
