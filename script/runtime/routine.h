#pragma once

#include <cstdint>
#include <exception>
#include <new>
#include <type_traits>

#include "script/base/script_string.h"
#include "script/runtime/exceptions.h"
#include "script/runtime/routine_entry.h"

// Functions of the library work with ScriptStrings and bools. Generated code passes a text as a
// borrowed StringRecord, takes one with a reference of its own, and has Booleans as whole words.
// RoutineOf<Function>() is the address that it can call. No C++ exception leaves it: where there is
// no memory, it raises an OutOfMemoryException.
namespace routine {

template <class T>
struct Crossing {
  using Word = T;
  static T FromProgram(Word word) { return word; }
  static Word ToProgram(T value) { return value; }
};

// The program keeps the text for as long as the function runs, so that nothing is counted.
class BorrowedText {
 public:
  BorrowedText(StringRecord* record) : mText(ScriptString::Adopt(record)) {}
  BorrowedText(const BorrowedText&) = delete;
  ~BorrowedText() {}
  operator const ScriptString&() const { return mText; }

 private:
  union {
    ScriptString mText;  // is never given back
  };
};

template <>
struct Crossing<ScriptString> {
  using Word = StringRecord*;
  static BorrowedText FromProgram(Word word) { return word; }
  static Word ToProgram(const ScriptString& value) { return value.Share(); }
};

template <>
struct Crossing<bool> {
  using Word = std::int32_t;
  static bool FromProgram(Word word) { return word != 0; }
  static Word ToProgram(bool value) { return value; }
};

template <auto function, class Type = decltype(function)>
struct Adapter;

template <auto function, class Result, class... Parameters>
struct Adapter<function, Result (*)(Parameters...)> {
  template <class T>
  using CrossingOf = Crossing<std::remove_cvref_t<T>>;

  static auto Call(typename CrossingOf<Parameters>::Word... words) {
    const auto call = [&] {
      if constexpr (std::is_void_v<Result>) {
        function(CrossingOf<Parameters>::FromProgram(words)...);
      } else {
        return CrossingOf<Result>::ToProgram(
            function(CrossingOf<Parameters>::FromProgram(words)...));
      }
    };
    bool isMemoryLacking = false;
    try {
      return call();
    } catch (const std::bad_alloc&) {
      isMemoryLacking = true;
    } catch (const std::exception&) {
    }
    if (isMemoryLacking) RaiseOutOfMemory();  // the host may do anything meanwhile, so not above
    return decltype(call())();
  }
};

}  // namespace routine

template <auto function>
const void* RoutineOf() {
  return reinterpret_cast<const void*>(EntryOf<&routine::Adapter<function>::Call>());
}
