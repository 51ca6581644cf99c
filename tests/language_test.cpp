// Runs the programs in tests/language. Each is an ordinary source text with expectations in
// comments:
//
//   Print Str(6 * 7)    // expect: 42
//   Print missing       // error 11
//
// What is printed must be what is expected, in the order of the lines; where one line makes several
// outputs, " | " stands between them. What a function prints is expected beside its call.
//
// A line with an error isn't part of the program. It is put in alone to see that the program then
// fails to compile with that error, there. Lines below that end in "// with it" come and go with
// it.

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "engine/script_engine.h"
#include "runtime/objects.h"
#include "script_base/check.h"
#include "script_base/small_blocks.h"

namespace {

struct ErrorLine {
  std::size_t line;
  int number;
  std::size_t lastLine = line;  // of those that come with it
};

struct LanguageProgram {
  std::vector<std::string> lines;
  std::vector<std::string> expected;
  std::vector<ErrorLine> errors;
  int leftObjects = 0;  // "// left: 2" where objects hold each other at the end

  // Without the lines that have errors, but for one.
  std::string Source(const ErrorLine* withError = nullptr) const {
    std::string source;
    for (std::size_t i = 0; i < lines.size(); i++) {
      const bool isLeftOut = std::any_of(errors.begin(), errors.end(), [&](const auto& e) {
        return e.line <= i && i <= e.lastLine && !(withError && withError->line == e.line);
      });
      if (!isLeftOut) source += lines[i];
      source += '\n';
    }
    return source;
  }
};

// The text behind the mark, or nothing if the line doesn't have it.
std::string TextBehind(const std::string& line, const std::string& mark) {
  const std::size_t place = line.find(mark);
  return place == line.npos ? "" : line.substr(place + mark.size());
}

LanguageProgram ReadProgram(const std::filesystem::path& path) {
  LanguageProgram program;
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    if (std::string rest = TextBehind(line, "// expect: "); !rest.empty()) {
      const std::string separator = " | ";
      for (std::size_t end; (end = rest.find(separator)) != rest.npos;) {
        program.expected.push_back(rest.substr(0, end));
        rest.erase(0, end + separator.size());
      }
      program.expected.push_back(rest);
    } else if (line.ends_with("// expect:")) {
      program.expected.push_back("");
    }
    if (const std::string count = TextBehind(line, "// left: "); !count.empty()) {
      program.leftObjects += std::stoi(count);
    }
    if (const std::string number = TextBehind(line, "// error "); !number.empty()) {
      program.errors.push_back({program.lines.size(), std::stoi(number)});
    } else if (line.ends_with("// with it") && !program.errors.empty()) {
      program.errors.back().lastLine = program.lines.size();
    }
    program.lines.push_back(line);
  }
  return program;
}

class RecordingEngine : public ScriptEngine {
 public:
  void Print(const char* text, std::int32_t length) override { printed.emplace_back(text, length); }
  void CompilerError(std::uint8_t number, std::int32_t line) override {
    errors.push_back({static_cast<std::size_t>(line), number});
  }
  void RuntimeError(std::uint8_t, std::int32_t) override {}

  std::vector<std::string> printed;
  std::vector<ErrorLine> errors;
};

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
    engine.printed.clear();
    engine.Run();  // ends the other run first
    ASSERT_EQ(engine.printed, program.expected) << "after " << last << " pauses";
    ASSERT_EQ(CountSmallBlocks(), blocks) << "after " << last << " pauses";
  }
}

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
  }
}

std::vector<std::string> ListPrograms() {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(LANGUAGE_PROGRAMS)) {
    if (entry.path().extension() == ".bas") names.push_back(entry.path().filename());
  }
  std::sort(names.begin(), names.end());
  return names;
}

INSTANTIATE_TEST_SUITE_P(Programs, LanguageTest, testing::ValuesIn(ListPrograms()),
                         [](const auto& info) {
                           return info.param.substr(0, info.param.find('.'));
                         });

}  // namespace
