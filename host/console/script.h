#pragma once

#include <string>

namespace console {

// Compiles a program of the script language and runs it: what it prints goes to standard output,
// line by line, and what it asks for comes from standard input. Errors are told on standard error.
// True if there were none. Throws std::runtime_error if the file can't be read.
bool RunScript(const std::string& path);

}  // namespace console
