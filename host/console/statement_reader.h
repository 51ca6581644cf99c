// Cuts a text into SQL statements.
#pragma once

#include <functional>
#include <optional>
#include <string>

namespace console {

// A statement ends with a semicolon that isn't in quotes or brackets, or with the text. Lines that
// begin with "--" are comments; the database knows none.
class StatementReader {
 public:
  // Gives the next line, or nothing at the end. Told whether a statement has begun before it.
  using ReadLine = std::function<std::optional<std::string>(bool isContinued)>;

  explicit StatementReader(ReadLine readLine) : readLine_(std::move(readLine)) {}

  // Without the semicolon; nothing at the end of the text.
  std::optional<std::string> Next();

  int LineNumber() const { return lineNumber_; }  // where the last statement began, from 1

 private:
  bool TakeLine();

  ReadLine readLine_;
  std::string line_;
  size_t position_ = 0;  // in the line
  int linesRead_ = 0;
  int lineNumber_ = 0;
  std::string statement_;
  char closing_ = 0;  // what ends the quotes or brackets that are open
};

}  // namespace console
