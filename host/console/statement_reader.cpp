#include "host/console/statement_reader.h"

#include <utility>

namespace console {
namespace {

constexpr const char* kBlanks = " \t\r\n";

}  // namespace

std::optional<std::string> StatementReader::Next() {
  while (position_ < line_.size() || TakeLine()) {
    const char character = line_[position_++];
    if (closing_ != 0) {
      const bool isEscaped = closing_ != ']' && statement_.back() == '\\';
      if (character == closing_ && !isEscaped) closing_ = 0;
    } else if (character == ';') {
      if (!statement_.empty()) return std::exchange(statement_, {});
      continue;
    } else if (character == '\'' || character == '"') {
      closing_ = character;
    } else if (character == '[') {
      closing_ = ']';
    }
    if (statement_.empty()) {
      if (std::string_view(kBlanks).find(character) != std::string_view::npos) continue;
      lineNumber_ = linesRead_;
    }
    statement_ += character;
  }
  closing_ = 0;
  if (statement_.empty()) return {};
  return std::exchange(statement_, {});
}

// The next line with something in it that isn't a comment.
bool StatementReader::TakeLine() {
  while (std::optional<std::string> line = readLine_(!statement_.empty())) {
    ++linesRead_;
    const size_t start = line->find_first_not_of(kBlanks);
    if (closing_ == 0 && start != std::string::npos && line->compare(start, 2, "--") == 0) continue;
    line_ = std::move(*line) + '\n';
    position_ = 0;
    return true;
  }
  line_.clear();
  position_ = 0;
  return false;
}

}  // namespace console
