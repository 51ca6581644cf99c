#include "platform/number_text.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <limits>

#include "platform/ascii.h"

namespace platform {

namespace {

// The largest double has 309 digits before the point.
constexpr int kMostWholeDigits = 309;

std::string Format(double value, std::chars_format format, int precision) {
  std::array<char, 64> shortText;
  const auto result = std::to_chars(shortText.begin(), shortText.end(), value, format, precision);
  if (result.ec == std::errc()) return std::string(shortText.begin(), result.ptr);

  std::string text(kMostWholeDigits + std::max(precision, 6) + 16, '\0');
  text.resize(std::to_chars(text.data(), text.data() + text.size(), value, format, precision).ptr -
              text.data());
  return text;
}

// The parts of a number in a text that begins with it.
struct DecimalNumber {
  std::size_t length = 0;  // 0 when there is no number
  int magnitude = 0;       // the place of the first digit that isn't 0, counted from the point
  bool isZero = true;
};

std::size_t CountDigits(std::string_view text, std::size_t from) {
  std::size_t end = from;
  while (end < text.size() && IsDigit(text[end])) end++;
  return end - from;
}

// The exponent with its sign at the start of the text. Far beyond any double it stops counting.
int ReadExponent(std::string_view text) {
  constexpr int kEnough = 1'000'000'000;
  const bool isNegative = text[0] == '-';
  int exponent = 0;
  for (const char c : text) {
    if (IsDigit(c) && exponent < kEnough / 10) exponent = exponent * 10 + (c - '0');
  }
  return isNegative ? -exponent : exponent;
}

DecimalNumber ScanDecimal(std::string_view text) {
  DecimalNumber number;
  const std::size_t wholeDigits = CountDigits(text, 0);
  std::size_t end = wholeDigits;
  std::size_t decimals = 0;
  if (end < text.size() && text[end] == '.') {
    decimals = CountDigits(text, end + 1);
    if (wholeDigits + decimals > 0) end += 1 + decimals;
  }
  if (wholeDigits + decimals == 0) return number;

  const std::size_t first = text.substr(0, end).find_first_of("123456789");
  number.isZero = first == std::string_view::npos;
  if (!number.isZero) {
    number.magnitude = static_cast<int>(wholeDigits) - static_cast<int>(first);
  }

  if (end < text.size() && ToLower(text[end]) == 'e') {
    const std::size_t sign =
        end + 1 < text.size() && (text[end + 1] == '+' || text[end + 1] == '-') ? 1 : 0;
    const std::size_t digits = CountDigits(text, end + 1 + sign);
    if (digits > 0) {
      number.magnitude += ReadExponent(text.substr(end + 1, sign + digits));
      end += 1 + sign + digits;
    }
  }
  number.length = end;
  return number;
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

std::string FormatFixed(double value, int decimals) {
  return Format(value, std::chars_format::fixed, decimals);
}

double ParseDouble(std::string_view text, std::size_t* used) {
  std::size_t start = 0;
  while (start < text.size() && IsSpace(text[start])) start++;
  const bool isNegative = start < text.size() && text[start] == '-';
  if (isNegative || (start < text.size() && text[start] == '+')) start++;

  const DecimalNumber number = ScanDecimal(text.substr(start));
  if (used != nullptr) *used = number.length == 0 ? 0 : start + number.length;
  if (number.length == 0) return 0;

  double value = 0;
  if (!number.isZero) {
    const char* const first = text.data() + start;
    const auto result = std::from_chars(first, first + number.length, value);
    if (result.ec == std::errc::result_out_of_range) {
      value = number.magnitude > 0 ? std::numeric_limits<double>::infinity() : 0;
    }
  }
  return isNegative ? -value : value;
}

}  // namespace platform
