#pragma once

#include <array>
#include <cstdint>

#include "platform/text_order.h"

namespace platform {

// What the characters of a code page are. Where a byte is a lead byte, it forms one character with
// the byte behind it; such characters have no case and aren't blank.
struct CodePage {
  bool isDoubleByte = false;  // whether there are lead bytes
  std::array<bool, 256> isLeadByte{};
  std::array<std::uint8_t, 256> upperCase{};
  std::array<std::uint8_t, 256> lowerCase{};
  std::array<bool, 256> isBlank{};
};

extern const CodePage kWesternCodePage;  // 1252

enum class DateOrder : std::uint8_t { kMonthDayYear = 0, kDayMonthYear = 1, kYearMonthDay = 2 };

// What depends on the user's language. The machine's own settings are never asked: files and
// results must not change with them.
struct LocaleProfile {
  DateOrder dateOrder = DateOrder::kMonthDayYear;
  char dateSeparator = '/';
  char timeSeparator = ':';
  // For texts made for people. Stored and exchanged numbers always have a point (number_text.h).
  char decimalSeparator = '.';
  char thousandsSeparator = ',';
  // Must outlive its use. String indexes are stored in this order: files that were filled under
  // another one need their indexes rebuilt.
  const TextOrder* textOrder = &kWesternOrder;
  // Must outlive its use, too.
  const CodePage* codePage = &kWesternCodePage;
};

// English until a host sets another one.
const LocaleProfile& GetLocaleProfile();

// Only before anything else runs: others keep what they read.
void SetLocaleProfile(const LocaleProfile& profile);

}  // namespace platform
