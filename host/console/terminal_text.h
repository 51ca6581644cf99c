// Databases keep texts in code page 1252, terminals and files of today in UTF-8.
#pragma once

#include <string>
#include <string_view>

namespace console {

// Throws std::runtime_error for a character that the code page doesn't have.
std::string ToDatabase(std::string_view utf8);

// Each byte becomes one character. Line ends and other control characters become blanks.
std::string ToTerminal(std::string_view text);

// Files of some editors begin with one.
std::string_view WithoutByteOrderMark(std::string_view text);

}  // namespace console
