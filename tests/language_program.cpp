/*
 * Keeps test programs as numbered lines and gives their source back with erroneous lines blanked.
 * One pass over the file looks for the marks; an error entry gets the index that its line is about
 * to have, the number of lines stored so far. Source compares those indices, so `lines` must keep
 * its order afterwards.
 */
#include "language_program.h"

#include <algorithm>
#include <fstream>

namespace {

// The text behind the mark, or nothing if the line doesn't have it.
std::string TextBehind(const std::string& line, const std::string& mark) {
  const std::size_t place = line.find(mark);
  return place == line.npos ? "" : line.substr(place + mark.size());
}

}  // namespace

std::string LanguageProgram::Source(const ErrorLine* withError) const {
  std::string source;
  for (std::size_t i = 0; i < lines.size(); i++) {
    // Lines that are left out stay as empty ones, so the line numbers that the compiler reports
    // still fit the indices in `lines`.
    const bool isLeftOut = std::any_of(errors.begin(), errors.end(), [&](const auto& e) {
      return e.line <= i && i <= e.lastLine && !(withError && withError->line == e.line);
    });
    if (!isLeftOut) source += lines[i];
    source += '\n';
  }
  return source;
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
      // After "1 | 2" has given "1", the last or sole output remains.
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
