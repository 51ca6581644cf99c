// Compiles and runs programs that are made at random, and compares what they print with what their
// evaluation says. For a long run, say how many in KESK_RANDOM_PROGRAMS, and where to start in
// KESK_FIRST_PROGRAM.
#include <gtest/gtest.h>

#include <cstdlib>

#include "random_programs/program.h"
#include "script/base/check.h"
#include "script/base/small_blocks.h"
#include "script/engine/script_engine.h"

namespace {

class RecordingEngine : public ScriptEngine {
 public:
  void Print(const char* text, std::int32_t length) override { printed.emplace_back(text, length); }
  void CompilerError(std::uint8_t number, std::int32_t line) override {
    ADD_FAILURE() << "error " << static_cast<int>(number) << " in line " << line + 1;
  }
  void RuntimeError(std::uint8_t, std::int32_t) override {}

  std::vector<std::string> printed;
};

unsigned Setting(const char* name, unsigned value) {
  const char* const text = std::getenv(name);
  return text ? static_cast<unsigned>(std::strtoul(text, nullptr, 10)) : value;
}

TEST(RandomPrograms, PrintWhatTheyShould) {
  const unsigned first = Setting("KESK_FIRST_PROGRAM", 1);
  const unsigned count = Setting("KESK_RANDOM_PROGRAMS", 200);
  for (unsigned seed = first; seed < first + count && !HasFailure(); seed++) {
    const Program program = MakeRandomProgram(seed);
    std::vector<std::string> expected;
    if (!Evaluate(program, expected)) continue;
    const std::string source = WriteSource(program);
    SCOPED_TRACE("program " + std::to_string(seed) + ":\n" + source);
    RecordingEngine engine;
    engine.SetSource(source);
    engine.Run();
    EXPECT_EQ(engine.printed, expected);
    const std::int32_t blocks = CountSmallBlocks();
    engine.Run();
    EXPECT_EQ(CountSmallBlocks(), blocks);
    EXPECT_EQ(CountFailedAssertions(), 0u);
  }
}

}  // namespace
