#include "script/runtime/routine.h"

#include <gtest/gtest.h>

#include <new>

namespace {

ScriptString FindNoMemory(const ScriptString&) {
  throw std::bad_alloc();
}

// The frames of generated code that called it can't be unwound.
TEST(RoutineTest, NoExceptionLeavesIt) {
  using Routine = StringRecord* (*)(StringRecord*);
  const auto routine = reinterpret_cast<Routine>(const_cast<void*>(RoutineOf<FindNoMemory>()));
  const ScriptString text = "text";
  StringRecord* const argument = text.Share();
  EXPECT_EQ(routine(argument), nullptr);
  EXPECT_EQ(argument->references, 2);
  StringRecord::Release(argument);
}

}  // namespace
