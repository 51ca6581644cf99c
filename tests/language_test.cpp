// Runs the programs in tests/language; see language_program.h.

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

#include "language_program.h"
#include "script/base/check.h"
#include "script/base/small_blocks.h"
#include "script/engine/script_engine.h"
#include "script/runtime/objects.h"

namespace {

// Keeps the outputs and compile errors of all runs until a test clears them. Runtime errors aren't
// recorded: they can show only in what was printed.
class RecordingEngine : public ScriptEngine {
 public:
  void Print(const char* text, std::int32_t length) override { printed.emplace_back(text, length); }
  void CompilerError(std::uint8_t number, std::int32_t line) override {
    // Lines count from 0 here, like the indices of LanguageProgram.
    errors.push_back({static_cast<std::size_t>(line), number});
  }
  void RuntimeError(std::uint8_t, std::int32_t) override {}

  std::vector<std::string> printed;
  std::vector<ErrorLine> errors;
};

// Without errors the text is empty. Comparing it with "" therefore tests for none and shows those
// that there are in the failure message.
std::string Describe(const std::vector<ErrorLine>& errors) {
  std::string text;
  for (const ErrorLine& error : errors) {
    text += "error " + std::to_string(error.number) + " in line " + std::to_string(error.line + 1) +
            "; ";
  }
  return text;
}

class LanguageTest : public testing::TestWithParam<std::string> {
 protected:
  static std::filesystem::path Folder() { return LANGUAGE_PROGRAMS; }
};

TEST_P(LanguageTest, PrintsWhatIsExpected) {
  const LanguageProgram program = ReadProgram(Folder() / GetParam());
  RecordingEngine engine;
  engine.SetSource(program.Source());
  engine.Run();
  EXPECT_EQ(Describe(engine.errors), "");
  EXPECT_EQ(engine.printed, program.expected);
  EXPECT_EQ(CountFailedAssertions(), 0u);
}

// The first run isn't counted, as it may allocate what the engine keeps. After that the number of
// blocks must stay the same, while a program with "// left: 2" abandons 2000 objects more in 1000
// runs.
TEST_P(LanguageTest, LeavesNothingBehind) {
  const LanguageProgram program = ReadProgram(Folder() / GetParam());
  RecordingEngine engine;
  engine.SetSource(program.Source());
  engine.Run();
  const std::int32_t blocks = CountSmallBlocks();
  const std::int32_t abandoned = CountAbandonedObjects();
  constexpr int kRuns = 1000;
  for (int i = 0; i < kRuns; i++) {
    engine.printed.clear();
    engine.Run();
    ASSERT_EQ(CountSmallBlocks(), blocks) << "after run " << i;
  }
  EXPECT_EQ(CountAbandonedObjects(), abandoned + kRuns * program.leftObjects);
  EXPECT_EQ(engine.printed, program.expected);
}

// First counts the pauses of a whole run, then breaks off a new run after one call, two calls and
// so on. With 3 pauses, `last` goes up to 2, so three calls are made and the run is still
// unfinished when Run comes.
TEST_P(LanguageTest, PausesAndEndsAnywhere) {
  const LanguageProgram program = ReadProgram(Folder() / GetParam());
  RecordingEngine engine;
  engine.SetSource(program.Source());
  int pauses = 0;
  while (!engine.PartialRun(0, false)) pauses++;
  EXPECT_EQ(engine.printed, program.expected);

  const std::int32_t blocks = CountSmallBlocks();
  for (int last = 0; last < std::min(pauses, 100); last++) {
    for (int i = 0; i <= last; i++) engine.PartialRun(0, i == 0);
    // Drops what the broken run printed, so that the comparison sees the full run alone.
    engine.printed.clear();
    engine.Run();  // ends the other run first
    ASSERT_EQ(engine.printed, program.expected) << "after " << last << " pauses";
    ASSERT_EQ(CountSmallBlocks(), blocks) << "after " << last << " pauses";
  }
}

// Puts in the errors one at a time, each with a new engine. Only the first reported error counts,
// since others may follow from it; for a single line with index 5 it may be in 5 or 6.
TEST_P(LanguageTest, ReportsItsErrors) {
  const LanguageProgram program = ReadProgram(Folder() / GetParam());
  for (const ErrorLine& expected : program.errors) {
    SCOPED_TRACE(program.lines[expected.line]);
    RecordingEngine engine;
    engine.SetSource(program.Source(&expected));
    engine.Precompile();
    // An error at the end of a statement counts the line end behind it, too.
    EXPECT_TRUE(!engine.errors.empty() && engine.errors[0].number == expected.number &&
                engine.errors[0].line >= expected.line &&
                engine.errors[0].line <= expected.lastLine + 1)
        << "line " << expected.line + 1 << " gives " << Describe(engine.errors);
    EXPECT_EQ(CountFailedAssertions(), 0u);
  }
}

std::vector<std::string> ListPrograms() {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(LANGUAGE_PROGRAMS)) {
    if (entry.path().extension() == ".bas") names.push_back(entry.path().filename());
  }
  // The order of a directory iterator is unspecified; sorting keeps that of the tests stable.
  std::sort(names.begin(), names.end());
  return names;
}

INSTANTIATE_TEST_SUITE_P(Programs, LanguageTest, testing::ValuesIn(ListPrograms()),
                         [](const auto& info) {
                           return info.param.substr(0, info.param.find('.'));
                         });

}  // namespace
