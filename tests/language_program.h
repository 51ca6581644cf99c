// The programs in tests/language. Each is an ordinary source text with expectations in comments:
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
#pragma once

#include <filesystem>
#include <string>
#include <vector>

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
  std::string Source(const ErrorLine* withError = nullptr) const;
};

LanguageProgram ReadProgram(const std::filesystem::path& path);
