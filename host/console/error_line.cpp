/*
 * Finds the line of a compile error by trial. The reported line is emptied and the source compiled
 * again; if the same error stays, it belongs to an earlier line with code. If the line found ends
 * a block or a clause, FindBeginning goes up to where that began, and for lines with a condition a
 * second trial decides between the two.
 */
#include "host/console/error_line.h"

#include <algorithm>
#include <cctype>
#include <initializer_list>
#include <string_view>

namespace console {
namespace {

constexpr int kSyntaxError = 5;  // always noticed at once

// Compares the whole first word, without regard to case: "  ElseIf x" matches "elseif", but
// neither "else" nor "if".
bool StartsWith(const std::string& line, std::initializer_list<std::string_view> words) {
  const std::size_t start = std::min(line.find_first_not_of(" \t"), line.size());
  const auto isLetter = [](unsigned char c) { return std::isalpha(c); };
  std::string word(line.begin() + start,
                   std::find_if_not(line.begin() + start, line.end(), isLetter));
  for (char& c : word) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
  return std::find(words.begin(), words.end(), word) != words.end();
}

bool HasCode(const std::string& line) {
  std::string_view text = line;
  text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
  return !text.empty() && !text.starts_with("//") && !text.starts_with('\'') &&
         !StartsWith(line, {"rem"});
}

bool BeginsBlock(const std::string& line) {
  return StartsWith(line, {"if", "for", "while", "do", "select"});
}

bool EndsBlock(const std::string& line) {
  return StartsWith(line, {"end", "next", "wend", "loop"});
}

bool BeginsClause(const std::string& line) {
  return StartsWith(line, {"elseif", "case"});
}

// Such as End Sub: no error is its own.
bool EndsDeclaration(std::string line) {
  line.erase(0, std::min(line.find_first_not_of(" \t"), line.size()));
  return StartsWith(line, {"end"}) &&
         StartsWith(line.substr(3), {"sub", "function", "class", "interface", "module"});
}

// Up from the end of a block, or of a clause, to its beginning. That of a procedure stays.
int FindBeginning(const Lines& lines, int end, bool isClause) {
  // Counts the closed blocks that are still to be left on the way up. A "Next" raises it to 1, so
  // its "For" is passed over and lowers it to 0 again; the "While" around them is then found.
  int depth = 0;
  for (int line = end - 1; line >= 0; line--) {
    if (depth == 0 && (BeginsBlock(lines[line]) || (isClause && BeginsClause(lines[line])))) {
      return line;
    }
    depth += EndsBlock(lines[line]) - BeginsBlock(lines[line]);
  }
  return end;
}

}  // namespace

int FindErrorLine(const Lines& lines, const CompileError& error,
                  const std::function<std::vector<CompileError>(const Lines&)>& compile) {
  const int count = static_cast<int>(lines.size());
  int line = std::min(error.line, count);
  // An error behind the last line has no line that could be emptied.
  bool isBefore = line == count;
  if (!isBefore && error.number != kSyntaxError) isBefore = EndsDeclaration(lines[line]);
  if (!isBefore) {
    Lines without = lines;
    // Emptied, not removed: the lines below keep their numbers, so errors can be compared by line
    // and number.
    without[line].clear();
    const std::vector<CompileError> errors = compile(without);
    isBefore = std::find(errors.begin(), errors.end(), error) != errors.end();
  }
  if (isBefore) {
    while (line > 0 && !HasCode(lines[--line])) {
    }
  }
  if (error.number == kSyntaxError) return line;
  const bool endsClause =
      !isBefore && (BeginsClause(lines[line]) || StartsWith(lines[line], {"else"}));
  if (!EndsBlock(lines[line]) && !endsClause) return line;
  const int beginning = FindBeginning(lines, line, !isBefore);
  // The line can have a condition of its own. With one that surely fits, the error stays only if it
  // belongs to the beginning.
  Lines fitting = lines;
  if (StartsWith(lines[line], {"loop"})) {
    fitting[line] = "Loop";
  } else if (StartsWith(lines[line], {"elseif"})) {
    fitting[line] = "ElseIf True Then";
  } else if (StartsWith(lines[line], {"case"})) {
    // Right below a "Select Case" there is no earlier clause to copy a fitting line from, so the
    // error stays with this one.
    if (!StartsWith(lines[beginning], {"case"})) return line;
    fitting[line] = lines[beginning];
  } else {
    // The other ends, such as "End If" or "Else", have no condition to try out.
    return beginning;
  }
  const std::vector<CompileError> errors = compile(fitting);
  return std::find(errors.begin(), errors.end(), error) == errors.end() ? line : beginning;
}

}  // namespace console
