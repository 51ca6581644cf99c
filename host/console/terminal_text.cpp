#include "host/console/terminal_text.h"

#include <algorithm>
#include <iterator>
#include <stdexcept>

namespace console {
namespace {

// The characters 0x80 to 0x9F; the others are the same in both codes. 0: none.
constexpr char32_t kSpecial[] = {
    0x20AC, 0,      0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0,      0x017D, 0,      0,      0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0,      0x017E, 0x0178,
};

// The length of the character at the start of the text, or 0 if it isn't UTF-8.
size_t CharacterLength(std::string_view text) {
  const auto first = static_cast<unsigned char>(text[0]);
  const size_t length = first < 0x80                    ? 1
                        : first >= 0xC2 && first < 0xE0 ? 2
                        : first >= 0xE0 && first < 0xF0 ? 3
                        : first >= 0xF0 && first < 0xF5 ? 4
                                                        : 0;
  if (length > text.size()) return 0;
  const auto continues = [](char byte) { return (byte & 0xC0) == 0x80; };
  return std::all_of(text.begin() + 1, text.begin() + std::max<size_t>(length, 1), continues)
             ? length
             : 0;
}

char32_t Decode(std::string_view character) {
  if (character.size() == 1) return static_cast<unsigned char>(character[0]);
  char32_t code = character[0] & (0x7F >> character.size());
  for (const char byte : character.substr(1)) code = code << 6 | (byte & 0x3F);
  return code;
}

}  // namespace

std::string ToDatabase(std::string_view utf8) {
  std::string text;
  while (!utf8.empty()) {
    const size_t length = CharacterLength(utf8);
    if (length == 0) throw std::runtime_error("This text isn't UTF-8.");
    const std::string_view character = utf8.substr(0, length);
    utf8.remove_prefix(length);
    const char32_t code = Decode(character);
    if (code < 0x80 || (code >= 0xA0 && code <= 0xFF)) {
      text += static_cast<char>(code);
      continue;
    }
    const auto special = std::find(std::begin(kSpecial), std::end(kSpecial), code);
    if (special == std::end(kSpecial)) {
      throw std::runtime_error("Texts can't hold the character " + std::string(character) +
                               ": they are Western European (code page 1252).");
    }
    text += static_cast<char>(0x80 + (special - kSpecial));
  }
  return text;
}

std::string ToTerminal(std::string_view text) {
  std::string utf8;
  for (const char byte : text) {
    char32_t code = static_cast<unsigned char>(byte);
    if (code >= 0x80 && code < 0xA0) code = kSpecial[code - 0x80];
    if (code < ' ' || code == 0x7F) code = ' ';
    if (code < 0x80) {
      utf8 += static_cast<char>(code);
    } else if (code < 0x800) {
      utf8 += {static_cast<char>(0xC0 | code >> 6), static_cast<char>(0x80 | (code & 0x3F))};
    } else {
      utf8 += {static_cast<char>(0xE0 | code >> 12), static_cast<char>(0x80 | (code >> 6 & 0x3F)),
               static_cast<char>(0x80 | (code & 0x3F))};
    }
  }
  return utf8;
}

std::string_view WithoutByteOrderMark(std::string_view text) {
  constexpr std::string_view kMark = "\xEF\xBB\xBF";
  return text.substr(text.starts_with(kMark) ? kMark.size() : 0);
}

}  // namespace console
