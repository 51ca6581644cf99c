/*
 * Cuts lines of input into statements at their semicolons. Next goes through the text by character
 * and calls TakeLine when a line is used up. mClosing holds the character that ends an open quote
 * or bracket, or 0 outside of them; inside, semicolons and comment signs are plain text.
 */
#include "host/console/statement_reader.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "host/console/terminal_text.h"

namespace console {
namespace {

constexpr std::string_view kBlanks = " \t\r\n";

bool IsBlank(char character) {
  return kBlanks.find(character) != kBlanks.npos;
}

// As dumps have them.
bool IsCommentLine(std::string_view line) {
  line.remove_prefix(std::min(line.find_first_not_of(kBlanks), line.size()));
  return line.starts_with('#');
}

// A minus sign may stand in front of a negative number.
bool BeginsComment(std::string_view line, std::size_t position) {
  return line.substr(position).starts_with("--") &&
         (position == 0 || IsBlank(line[position - 1]) || line[position - 1] == ';');
}

}  // namespace

std::optional<std::string> StatementReader::Next() {
  while (mPosition < mLine.size() || TakeLine()) {
    // Jumps to the line break at the end, which still separates the words around the comment.
    if (mClosing == 0 && BeginsComment(mLine, mPosition)) mPosition = mLine.size() - 1;
    const char character = mLine[mPosition++];
    if (mClosing != 0) {
      // The opening quote is already in the statement, so back() has a character to read.
      const bool isEscaped = mClosing != ']' && mStatement.back() == '\\';
      if (character == mClosing && !isEscaped) mClosing = 0;
    } else if (character == ';') {
      if (!mStatement.empty()) return std::exchange(mStatement, {});
      continue;
    } else if (character == '\'' || character == '"') {
      mClosing = character;
    } else if (character == '[') {
      mClosing = ']';
    }
    if (mStatement.empty()) {
      if (IsBlank(character)) continue;
      mLineNumber = mLinesRead;
    }
    mStatement += character;
  }
  // A quote left open at the end of the input must not reach into the next statement, since the
  // prompt reads on after Ctrl-D.
  mClosing = 0;
  if (mStatement.empty()) return {};
  return std::exchange(mStatement, {});
}

// The next line with something in it that isn't a comment.
bool StatementReader::TakeLine() {
  while (std::optional<std::string> line = mReadLine(!mStatement.empty())) {
    const std::string_view text = ++mLinesRead == 1 ? WithoutByteOrderMark(*line) : *line;
    if (mClosing == 0 && IsCommentLine(text)) continue;
    // The line break also keeps the line from being empty, so Next has a character to read.
    mLine.assign(text) += '\n';
    mPosition = 0;
    return true;
  }
  mLine.clear();
  mPosition = 0;
  return false;
}

}  // namespace console
