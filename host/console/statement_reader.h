// Cuts a text into SQL statements.
#pragma once

#include <functional>
#include <optional>
#include <string>

namespace console {

// A statement ends with a semicolon that isn't in quotes or brackets, or with the text. Comments
// begin with "--" and end with the line. Lines that begin with "#" are some, too, as in SQL dumps.
// The database knows none.
class StatementReader {
 public:
  // Gives the next line, or nothing at the end. Told whether a statement has begun before it.
  using ReadLine = std::function<std::optional<std::string>(bool isContinued)>;

  explicit StatementReader(ReadLine readLine) : mReadLine(std::move(readLine)) {}

  // Without the semicolon; nothing at the end of the text.
  std::optional<std::string> Next();

  int LineNumber() const { return mLineNumber; }  // where the last statement began, from 1

 private:
  bool TakeLine();

  ReadLine mReadLine;
  std::string mLine;
  size_t mPosition = 0;  // in the line
  int mLinesRead = 0;
  int mLineNumber = 0;
  std::string mStatement;
  char mClosing = 0;  // what ends the quotes or brackets that are open
};

}  // namespace console
