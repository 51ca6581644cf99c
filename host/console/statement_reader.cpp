#include "host/console/statement_reader.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace console {
namespace {

constexpr const char* kBlanks = " \t\r\n";

bool IsComment(std::string_view line) {
  line.remove_prefix(std::min(line.find_first_not_of(kBlanks), line.size()));
  return line.starts_with("--") || line.starts_with('#');
}

}  // namespace

std::optional<std::string> StatementReader::Next() {
  while (mPosition < mLine.size() || TakeLine()) {
    const char character = mLine[mPosition++];
    if (mClosing != 0) {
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
      if (std::string_view(kBlanks).find(character) != std::string_view::npos) continue;
      mLineNumber = mLinesRead;
    }
    mStatement += character;
  }
  mClosing = 0;
  if (mStatement.empty()) return {};
  return std::exchange(mStatement, {});
}

// The next line with something in it that isn't a comment.
bool StatementReader::TakeLine() {
  while (std::optional<std::string> line = mReadLine(!mStatement.empty())) {
    ++mLinesRead;
    if (mClosing == 0 && IsComment(*line)) continue;
    mLine = std::move(*line) + '\n';
    mPosition = 0;
    return true;
  }
  mLine.clear();
  mPosition = 0;
  return false;
}

}  // namespace console
