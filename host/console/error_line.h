#pragma once

#include <functional>
#include <string>
#include <vector>

namespace console {

struct CompileError {
  int line;  // counted from 0
  int number;

  bool operator==(const CompileError&) const = default;
};

using Lines = std::vector<std::string>;

// The compiler notices some errors only at the end of the statement or of the block, and counts the
// lines that it has read by then. This finds the line where the error is. `compile` gives the
// errors of other lines.
int FindErrorLine(const Lines& lines, const CompileError& error,
                  const std::function<std::vector<CompileError>(const Lines&)>& compile);

}  // namespace console
