// Any text may come as a source: it becomes a program or an error. Programs of tests/language,
// changed at random, are compiled, and run for a moment when they still can be.
//
// RANDOM_SEED and RANDOM_SECONDS in the environment make a longer search. A program that ends the
// process is left in mutated_program.bas.

#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <vector>

#include "script/base/check.h"
#include "script/engine/script_engine.h"

namespace {

using Lines = std::vector<std::string>;

// Lines with errors are left out, so that the programs to be changed can compile. Sorting the
// paths makes a seed give the same sources whatever order the directory has.
std::vector<Lines> ReadPrograms() {
  std::vector<std::filesystem::path> paths;
  for (const auto& entry : std::filesystem::directory_iterator(LANGUAGE_PROGRAMS)) {
    if (entry.path().extension() == ".bas") paths.push_back(entry.path());
  }
  std::sort(paths.begin(), paths.end());
  std::vector<Lines> programs;
  for (const std::filesystem::path& path : paths) {
    Lines lines;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
      const bool isError = line.find("// error ") != line.npos || line.ends_with("// with it");
      if (!isError) lines.push_back(line);
    }
    programs.push_back(lines);
  }
  return programs;
}

// All choices come from one generator, so the same programs and seed repeat the same sequence of
// sources. The programs themselves stay unchanged; a source starts from a copy.
class Mutator {
 public:
  Mutator(std::vector<Lines> programs, std::uint32_t seed)
      : mPrograms(std::move(programs)), mRandom(seed) {}

  std::string MakeSource() {
    Lines lines = Pick(mPrograms);
    for (std::size_t changes = 1 + Below(4); changes > 0; changes--) Change(lines);
    std::string source;
    for (const std::string& line : lines) source += line + '\n';
    return source;
  }

 private:
  // `limit` must not be 0. So neither the list of programs nor a program may be empty.
  std::size_t Below(std::size_t limit) { return mRandom() % limit; }
  template <class Element>
  Element& Pick(std::vector<Element>& from) {
    return from[Below(from.size())];
  }

  void Change(Lines& lines) {
    const auto place = lines.begin() + Below(lines.size());
    // Four of the eight numbers have a case of their own; the other four, half of all changes,
    // alter a word.
    switch (Below(8)) {
      case 0:
        // The last line stays, since the next change has to pick one.
        if (lines.size() > 1) lines.erase(place);
        break;
      case 1:
        std::swap(*place, Pick(lines));
        break;
      case 2: {
        const Lines& other = Pick(mPrograms);
        const auto start = other.begin() + Below(other.size());
        // One to twelve lines, but no more than the other program has from there on.
        const std::size_t count = std::min<std::size_t>(1 + Below(12), other.end() - start);
        lines.insert(place, start, start + count);
        break;
      }
      case 3:
        if (!place->empty()) (*place)[Below(place->size())] = static_cast<char>(1 + Below(255));
        break;
      default:
        ChangeWord(*place, Pick(lines));
    }
  }

  // Words and signs of a line.
  static Lines Split(const std::string& line) {
    const auto isWord = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) != 0; };
    Lines words;
    for (const char c : line) {
      // A run of letters and digits is one piece, any other character a piece by itself: "a1 + b"
      // gives "a1", " ", "+", " ", "b". Joined again, the pieces make the same line.
      if (words.empty() || !isWord(c) || !isWord(words.back().back())) words.emplace_back();
      words.back() += c;
    }
    return words;
  }

  void ChangeWord(std::string& line, const std::string& other) {
    // Both are split before `line` is cleared, because `other` may be the same string.
    Lines words = Split(line);
    Lines others = Split(other);
    if (words.empty() || others.empty()) return;
    const std::string word = Pick(others);
    const auto place = words.begin() + Below(words.size());
    switch (Below(3)) {
      case 0:
        words.erase(place);
        break;
      case 1:
        words.insert(place, word);
        break;
      default:
        *place = word;
    }
    line.clear();
    for (const std::string& part : words) line += part;
  }

  std::vector<Lines> mPrograms;
  std::mt19937 mRandom;
};

class CountingEngine : public ScriptEngine {
 public:
  void CompilerError(std::uint8_t, std::int32_t) override { errorCount++; }
  void RuntimeError(std::uint8_t, std::int32_t) override {}

  int errorCount = 0;
};

std::uint32_t Setting(const char* name, std::uint32_t fallback) {
  // A text that doesn't begin with a number counts as 0, not as the fallback.
  const char* const text = std::getenv(name);
  return text ? static_cast<std::uint32_t>(std::strtoul(text, nullptr, 10)) : fallback;
}

TEST(MutatedProgramsTest, EndInAnErrorOrAProgram) {
  Mutator mutator(ReadPrograms(), Setting("RANDOM_SEED", 1));
  const auto end =
      std::chrono::steady_clock::now() + std::chrono::seconds(Setting("RANDOM_SECONDS", 2));
  int count = 0;
  int programs = 0;
  for (; std::chrono::steady_clock::now() < end; count++) {
    const std::string source = mutator.MakeSource();
    // The temporary stream closes the file at the end of the statement, before the engine sees the
    // source, so the file is there if the process ends.
    std::ofstream("mutated_program.bas", std::ios::binary) << source;
    CountingEngine engine;
    engine.SetSource(source);
    engine.Precompile();
    if (engine.errorCount > 0) continue;
    programs++;
    // Runs once without going on afterwards, as a changed program may loop forever.
    engine.PartialRun(10, true);
    ASSERT_EQ(CountFailedAssertions(), 0u);
  }
  std::filesystem::remove("mutated_program.bas");
  RecordProperty("sources", count);
  // Without this, sources that all fail to compile would pass unnoticed.
  EXPECT_GT(programs, 0);
  std::cout << count << " sources, " << programs << " programs\n";
}

}  // namespace
