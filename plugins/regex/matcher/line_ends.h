// Which bytes end a line of a searched text. A script chooses one of five types; whatever the type,
// each such byte is a line end of its own, so that CR LF can be two.
#pragma once

#include <cstdint>

enum class LineEndType : std::uint8_t {
  kCrOrLf = 0,
  kDefault = 1,  // LF
  kCr = 2,
  kLf = 3,
  kLf4 = 4,  // scripts use either number
};

// The byte that \n stands for.
constexpr char LineEndChar(LineEndType type) {
  return type == LineEndType::kCr ? '\r' : '\n';
}

constexpr bool IsLineEnd(LineEndType type, char c) {
  return c == LineEndChar(type) || (type == LineEndType::kCrOrLf && c == '\r');
}
