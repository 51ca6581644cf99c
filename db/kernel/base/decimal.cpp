/*
 * Turns the start of a text into an integer, a double or the exact whole part of a written number.
 * The integer readers share one path: ReadInteger collects sign, 64-bit magnitude, overflow and
 * end, Report hands on the end, and ToSigned or ToUnsigned fits the value into the result type.
 * Doubles are left to the platform's parser. ReadWrittenNumber takes only the length from there
 * and works through the digits itself, so nothing is rounded.
 */
#include "db/kernel/base/decimal.h"

#include <algorithm>
#include <limits>
#include <string>

#include "platform/ascii.h"
#include "platform/number_text.h"

namespace {

constexpr u64 kLargest = std::numeric_limits<u64>::max();

struct Integer {
  bool isNegative = false;
  u64 magnitude = 0;  // kLargest when it doesn't fit
  bool overflows = false;
  std::size_t end = 0;  // 0 when there are no digits
};

// Gives 16 for a character that is no digit, which ends the loop of ReadInteger in each base.
u32 DigitValue(char c) {
  if (platform::IsDigit(c)) return c - '0';
  return platform::IsHexDigit(c) ? platform::ToUpper(c) - 'A' + 10 : 16;
}

// "0x1F" is hexadecimal, "017" octal, all else decimal. Steps over "0x" if a digit follows it.
u32 BaseFromPrefix(std::string_view text, std::size_t& position) {
  if (text.substr(position, 1) != "0") return 10;
  const std::string_view rest = text.substr(position + 1);
  if (rest.size() < 2 || platform::ToLower(rest[0]) != 'x' || !platform::IsHexDigit(rest[1])) {
    // The position stays on the 0, which is then read as an octal digit. So "0" alone counts as a
    // number, and "0xg" gives 0 with one character consumed.
    return 8;
  }
  position += 2;
  return 16;
}

Integer ReadInteger(std::string_view text, bool prefixed = false) {
  Integer result;
  std::size_t i = 0;
  while (i < text.size() && platform::IsSpace(text[i])) ++i;
  if (i < text.size() && (text[i] == '-' || text[i] == '+')) result.isNegative = text[i++] == '-';
  const u32 base = prefixed ? BaseFromPrefix(text, i) : 10;
  for (; i < text.size() && DigitValue(text[i]) < base; ++i) {
    const u32 digit = DigitValue(text[i]);
    // Tests whether magnitude * base + digit would pass kLargest, without computing it. After
    // 1844674407370955161 a digit 5 still fits, as (kLargest - 5) / 10 is that very number, but a
    // 6 doesn't. The flag stays set, and the loop goes on so that end covers the remaining digits.
    result.overflows |= result.magnitude > (kLargest - digit) / base;
    result.magnitude = result.overflows ? kLargest : result.magnitude * base + digit;
    result.end = i + 1;
  }
  return result;
}

template <class T>
T ToSigned(const Integer& integer) {
  constexpr u64 kMax = std::numeric_limits<T>::max();
  if (integer.isNegative) {
    // Magnitude 2147483648 also takes the first branch for i32, and the smallest value is then
    // exact. Negating the others can't overflow.
    return integer.magnitude > kMax ? std::numeric_limits<T>::min()
                                    : static_cast<T>(-static_cast<T>(integer.magnitude));
  }
  return static_cast<T>(integer.magnitude > kMax ? kMax : integer.magnitude);
}

template <class T>
T ToUnsigned(const Integer& integer) {
  constexpr T kMax = std::numeric_limits<T>::max();
  // For u64 only the flag tells an overflow from the largest value, which a minus sign would turn
  // into 1.
  if (integer.overflows || integer.magnitude > kMax) return kMax;
  const T magnitude = static_cast<T>(integer.magnitude);
  return integer.isNegative ? T{0} - magnitude : magnitude;
}

void Report(std::size_t end, u32* consumed) {
  if (consumed) *consumed = static_cast<u32>(end);
}

}  // namespace

i32 ReadLong(std::string_view text, u32* consumed) {
  const Integer integer = ReadInteger(text);
  Report(integer.end, consumed);
  return ToSigned<i32>(integer);
}

i64 ReadLLong(std::string_view text, u32* consumed) {
  const Integer integer = ReadInteger(text);
  Report(integer.end, consumed);
  return ToSigned<i64>(integer);
}

u32 ReadULong(std::string_view text, u32* consumed) {
  const Integer integer = ReadInteger(text);
  Report(integer.end, consumed);
  return ToUnsigned<u32>(integer);
}

u64 ReadULLong(std::string_view text, u32* consumed) {
  const Integer integer = ReadInteger(text);
  Report(integer.end, consumed);
  return ToUnsigned<u64>(integer);
}

i64 ReadPrefixedLLong(std::string_view text, u32* consumed) {
  const Integer integer = ReadInteger(text, true);
  Report(integer.end, consumed);
  return ToSigned<i64>(integer);
}

double ReadDouble(std::string_view text, u32* consumed) {
  std::size_t used = 0;
  const double value = platform::ParseDouble(text, &used);
  Report(used, consumed);
  return value;
}

u32 MeasureDouble(std::string_view text) {
  return static_cast<u32>(platform::MeasureDouble(text));
}

WrittenNumber ReadWrittenNumber(std::string_view text) {
  text = text.substr(0, MeasureDouble(text));
  WrittenNumber number;
  constexpr std::size_t kSurelyFits = 19;  // most numbers are short ones without a sign
  // Nineteen nines are below 2^64, so this loop can't overflow. An empty text, where there was no
  // number, passes the test too and gives 0.
  if (text.size() <= kSurelyFits && std::all_of(text.begin(), text.end(), platform::IsDigit)) {
    for (const char c : text) number.whole = number.whole * 10 + static_cast<u64>(c - '0');
    return number;
  }
  const std::size_t mantissaEnd = std::min(text.find_first_of("eE"), text.size());
  std::string digits;
  i64 wholeDigits = 0;  // that many of them, or more zeros, stand before the point
  bool hasPoint = false;
  // Stops before the exponent, whose minus sign must not make the number negative.
  for (const char c : text.substr(0, mantissaEnd)) {
    number.isNegative |= c == '-';
    hasPoint |= c == '.';
    if (!platform::IsDigit(c)) continue;
    digits += c;
    wholeDigits += !hasPoint;
  }
  // The exponent moves the point: "1.25e1" has the digits 125 and 1 + 1 = 2 whole ones, giving 12
  // and a rest. The count may become negative, and then all digits belong to the fraction.
  if (mantissaEnd != text.size()) wholeDigits += ReadLong(text.substr(mantissaEnd + 1));

  const auto append = [&number](u64 digit) {
    const bool fits = number.whole <= (kLargest - digit) / 10;
    number.whole = fits ? number.whole * 10 + digit : kLargest;
    number.isMore |= !fits;
  };
  i64 place = 0;
  for (const char digit : digits) {
    if (place++ < wholeDigits) {
      append(static_cast<u64>(digit - '0'));
    } else {
      number.isMore |= digit != '0';
    }
  }
  // Adds the zeros that the exponent asks for. Without the two further conditions "0e999999999"
  // and "1e999999999" would loop a billion times; the second stops at the first zero that doesn't
  // fit.
  for (; place < wholeDigits && number.whole != 0 && !number.isMore; ++place) append(0);
  return number;
}
