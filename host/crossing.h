// How values cross the boundary to the plug-ins: cdecl, in 32-bit words. A Boolean is a word of 1
// or 0, a Double takes two; strings, arrays and objects are pointers to the host's own.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "host/declaration.h"
#include "host/runtime.h"

namespace host {

// The arguments of one call. They borrow from the values that they were made of.
class Words {
 public:
  void Push(std::uint32_t word);
  void Push(const void* pointer) { Push(reinterpret_cast<std::uintptr_t>(pointer)); }
  // The value must fit the type (see Misfit).
  void Push(const Value& value, const Type& type);
  void Push(const Literal& literal, const Type& type);  // keeps the value itself

  // Calls the function and wraps what it returns, then throws what was raised below it, if
  // anything.
  Value Call(HostFunction function, const Type& resultType) const;

 private:
  template <class Result>
  Result CallFor(HostFunction function) const;

  // Always passed as a whole: the caller cleans the stack up, so a function doesn't mind more words
  // than it knows of.
  static constexpr std::size_t kLimit = 16;
  std::array<std::uint32_t, kLimit> mWords{};
  std::size_t mCount = 0;
  std::vector<Value> mKept;
};

// How badly a value fits a parameter: 0 for its own type, more if it must be converted; negative if
// it can't be.
int Misfit(const Value& value, const Type& type);

// Reads the value of a parameter, and moves on to the next one.
Value TakeParameter(const std::uint32_t*& word, const Type& type);

// A result for a plug-in, with a reference of its own if it is a string or an object.
std::uint32_t ResultWord(const Value& value, const Type& type);

struct ValueAccess {
  static const auto& Content(const Value& value) { return value.mValue; }
};

}  // namespace host
