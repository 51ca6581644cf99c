#pragma once

#include <array>
#include <cstdint>

namespace regex {

// A set of byte values as one flag for each: a look-up is a single load.
using ByteSet = std::array<std::uint8_t, 256>;

template <class Predicate>
ByteSet BytesWhere(Predicate accepts) {
  ByteSet set;
  for (int c = 0; c < 256; ++c) set[c] = accepts(static_cast<std::uint8_t>(c)) ? 1 : 0;
  return set;
}

// Maps each byte to the one that it is compared as when case is ignored.
using CaseTable = std::array<std::uint8_t, 256>;

// Digits, the letters of ASCII and "_", whatever the locale.
constexpr bool IsWordByte(std::uint8_t c) {
  return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_';
}

}  // namespace regex
