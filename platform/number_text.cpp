/*
 * Formatting goes through std::to_chars and reading through strtod_l with a C locale, so the
 * host's locale has no say. A text to read is first measured by a small grammar here, and the
 * conversion then sees just the characters which that accepted.
 */
#include "platform/number_text.h"

#include <locale.h>
#include <stdlib.h>

#include <algorithm>
#include <array>
#include <charconv>

#include "platform/ascii.h"

namespace platform {

namespace {

// The largest double has 309 digits before the point.
constexpr int kMostWholeDigits = 309;

std::string Format(double value, std::chars_format format, int precision) {
  std::array<char, 64> shortText;
  const auto result = std::to_chars(shortText.begin(), shortText.end(), value, format, precision);
  if (result.ec == std::errc()) return std::string(shortText.begin(), result.ptr);

  // Room for the longest result, so the second attempt needs no check: the lowest double with 2
  // decimals takes 1 + 309 + 1 + 2 = 313 characters of 331. A negative precision counts as 6 in
  // std::to_chars, hence the maximum.
  std::string text(kMostWholeDigits + std::max(precision, 6) + 16, '\0');
  text.resize(std::to_chars(text.data(), text.data() + text.size(), value, format, precision).ptr -
              text.data());
  return text;
}

// Where the digits or the point of a number are, behind white space and a sign.
std::size_t FindNumber(std::string_view text) {
  std::size_t start = 0;
  while (start < text.size() && IsSpace(text[start])) start++;
  if (start < text.size() && (text[start] == '-' || text[start] == '+')) start++;
  return start;
}

std::size_t CountDigits(std::string_view text, std::size_t from) {
  std::size_t end = from;
  while (end < text.size() && IsDigit(text[end])) end++;
  return end - from;
}

// The length of the number without a sign that the text begins with, or 0.
std::size_t DecimalLength(std::string_view text) {
  const std::size_t wholeDigits = CountDigits(text, 0);
  std::size_t end = wholeDigits;
  std::size_t decimals = 0;
  if (end < text.size() && text[end] == '.') {
    decimals = CountDigits(text, end + 1);
    end += 1 + decimals;
  }
  // A point needs a digit on one side at least: "7." and ".5" are numbers, "." is none.
  if (wholeDigits + decimals == 0) return 0;

  if (end < text.size() && ToLower(text[end]) == 'e') {
    const std::size_t sign =
        end + 1 < text.size() && (text[end + 1] == '+' || text[end + 1] == '-') ? 1 : 0;
    const std::size_t digits = CountDigits(text, end + 1 + sign);
    // Without digits the exponent isn't part of the number: "2e-" ends after the 2.
    if (digits > 0) end += 1 + sign + digits;
  }
  return end;
}

// Not std::from_chars: the 32-bit library computes it in extended precision, and is off by a bit
// for some numbers.
double ToDouble(const std::string& number) {
  // Made once, at the first call, and kept for the rest of the process.
  static const locale_t plainLocale = newlocale(LC_ALL_MASK, "C", nullptr);
  return strtod_l(number.c_str(), nullptr, plainLocale);
}

}  // namespace

std::string FormatGeneral(double value, int precision) {
  return Format(value, std::chars_format::general, precision);
}

std::string FormatGeneralUpper(double value, int precision) {
  std::string text = FormatGeneral(value, precision);
  std::transform(text.begin(), text.end(), text.begin(), ToUpper);
  return text;
}

std::string FormatScientific(double value, int precision) {
  return Format(value, std::chars_format::scientific, precision);
}

std::string FormatFixed(double value, int decimals) {
  return Format(value, std::chars_format::fixed, decimals);
}

double ParseDouble(std::string_view text, std::size_t* used) {
  const std::size_t end = MeasureDouble(text);
  if (used != nullptr) *used = end;
  if (end == 0) return 0;
  const std::size_t start = FindNumber(text);
  // The copy ends where the number does. From "0x10" just "0" is passed on, since strtod_l would
  // read the whole as hexadecimal 16.
  const double value = ToDouble(std::string(text.substr(start, end - start)));
  // FindNumber stops right behind a sign, so it is the character before start. Negating the
  // finished value also turns "-0" into negative zero.
  return start > 0 && text[start - 1] == '-' ? -value : value;
}

std::size_t MeasureDouble(std::string_view text) {
  const std::size_t start = FindNumber(text);
  const std::size_t length = DecimalLength(text.substr(start));
  return length == 0 ? 0 : start + length;
}

}  // namespace platform
