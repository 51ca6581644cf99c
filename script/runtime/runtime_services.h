#pragma once

#include <cstdint>

// What happened in a running program, as its host knows it.
enum : std::uint8_t {
  kRuntimeErrorException = 2,      // an exception was raised
  kRuntimeErrorNoStack = 6,        // there isn't enough for a run inside an event handler
  kRuntimeErrorNoClassTable = 10,  // there was no memory for one
  kRuntimeErrorNoThread = 13,      // for a time slice
};

// The engine, as a running program reaches it. Called on the thread that runs the program, with the
// floating-point modes of its host. Where there is no memory they may throw std::bad_alloc, but
// nothing else.
class RuntimeServices {
 public:
  virtual ~RuntimeServices() = default;
  virtual void ReportRuntimeError(std::uint8_t code, std::int32_t line) {
    static_cast<void>(code), static_cast<void>(line);
  }
  virtual void Print(const char* text, std::int32_t length) {
    static_cast<void>(text), static_cast<void>(length);
  }
  // The answer, of `answerLength` bytes, to be freed with delete[]; or null.
  virtual char* Input(const char* prompt, std::int32_t length, std::int32_t* answerLength) {
    static_cast<void>(prompt), static_cast<void>(length);
    *answerLength = 0;
    return nullptr;
  }
  // At a safe point: the engine may make the program wait here.
  virtual void Yield() {}
};
