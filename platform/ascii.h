#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace platform {

// Character classes and case of ASCII, independent of any locale and of the sign of char. Bytes
// from 0x80 up belong to no class and have no case.

constexpr bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}
constexpr bool IsUpper(char c) {
  return c >= 'A' && c <= 'Z';
}
constexpr bool IsLower(char c) {
  return c >= 'a' && c <= 'z';
}
constexpr bool IsLetter(char c) {
  return IsUpper(c) || IsLower(c);
}
constexpr bool IsLetterOrDigit(char c) {
  return IsLetter(c) || IsDigit(c);
}
constexpr bool IsHexDigit(char c) {
  return IsDigit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
}
// Blank, tab, line feed, vertical tab, form feed, carriage return.
constexpr bool IsSpace(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}

constexpr char ToUpper(char c) {
  return IsLower(c) ? static_cast<char>(c - 'a' + 'A') : c;
}
constexpr char ToLower(char c) {
  return IsUpper(c) ? static_cast<char>(c - 'A' + 'a') : c;
}

constexpr bool EqualIgnoringCase(std::string_view a, std::string_view b) {
  if (a.size() != b.size()) return false;
  for (std::size_t i = 0; i < a.size(); i++) {
    if (ToUpper(a[i]) != ToUpper(b[i])) return false;
  }
  return true;
}

// Each byte's upper-case form, for code that translates through a table.
inline constexpr std::array<std::uint8_t, 256> kUpperCaseTable = [] {
  std::array<std::uint8_t, 256> table{};
  for (int i = 0; i < 256; i++) {
    table[i] = static_cast<std::uint8_t>(ToUpper(static_cast<char>(i)));
  }
  return table;
}();

}  // namespace platform
