/*
 * Turns numbers into text, either with a given count of digits or by a pattern. In both cases
 * PrintNumber gets rounded digits from the platform, and zeros at the end of the fraction are
 * removed. For a pattern, the sign first selects a section, then ReadTraits counts its places,
 * because rounding and alignment must be settled before SectionWriter can write the first
 * character.
 */
#include "script/runtime/number_format.h"

#include <cmath>
#include <string>

#include "platform/locale_profile.h"
#include "platform/number_text.h"

namespace {

// In scientific notation, digits includes the one before the point, hence the subtraction.
std::string PrintNumber(double value, bool isFixed, std::int32_t digits) {
  if (value == 0 || std::isnan(value)) value = std::fabs(value);  // never "-0" or "-nan"
  return isFixed ? platform::FormatFixed(value, digits)
                 : platform::FormatScientific(value, digits - 1);
}

// Leaves what stands from end on, such as an exponent: "1.500e+10" with end 5 becomes "1.5e+10".
// Call it only for text with a point before end, which stops the search; "100" would shrink to
// "1".
void RemoveTrailingZeros(std::string& text, std::size_t end) {
  const std::size_t last = text.find_last_not_of('0', end - 1);
  text.erase(last + 1, end - last - 1);
}

// The section of the pattern that applies to a number of this sign.
std::string_view SelectFormatSection(int sign, std::string_view pattern) {
  if (EqualNames(pattern, "Scientific")) return "-#.000000E+";
  std::size_t separators[2];
  int count = 0;
  for (std::size_t i = 0; i < pattern.size() && count < 2; i++) {
    // An escaped semicolon doesn't separate sections.
    if (pattern[i] == '\\') {
      i++;
    } else if (pattern[i] == ';') {
      separators[count++] = i;
    }
  }
  // For "#;(#);0", positive numbers take "#", negative ones "(#)" and zero "0". With two sections,
  // zero shares the first. A NaN arrives with sign 0 and so is treated like zero.
  if (count == 0) return pattern;
  if (sign > 0 || (sign == 0 && count == 1)) return pattern.substr(0, separators[0]);
  if (sign == 0) return pattern.substr(separators[1] + 1);
  const std::string_view second = pattern.substr(separators[0] + 1);
  return count == 1 ? second : second.substr(0, separators[1] - separators[0] - 1);
}

// What a section asks for as a whole.
struct SectionTraits {
  std::int32_t wholePlaces = 0;
  std::int32_t fractionPlaces = 0;
  bool hasPercent = false;
  bool hasGrouping = false;
  bool hasExponent = false;
};

SectionTraits ReadTraits(std::string_view section) {
  SectionTraits traits;
  bool isFraction = false;
  for (std::size_t i = 0; i < section.size(); i++) {
    switch (section[i]) {
      case '\\':
        i++;
        break;
      case '#':
      case '0':
        // Places behind the exponent's letter don't count, as the exponent brings its own digits.
        if (!traits.hasExponent) (isFraction ? traits.fractionPlaces : traits.wholePlaces)++;
        break;
      case '.':
        isFraction = true;
        break;
      case '%':
        traits.hasPercent = true;
        break;
      case ',':
        traits.hasGrouping = true;
        break;
      case 'e':
      case 'E':
        traits.hasExponent = true;
        break;
    }
  }
  return traits;
}

// Writes one number by one section.
class SectionWriter {
 public:
  SectionWriter(double value, std::string_view section)
      : mSection(section),
        mTraits(ReadTraits(section)),
        mIsNegative(value < 0),
        mIsPositive(value > 0) {
    // From here on the number has no sign; one appears only where the section has a plus or minus.
    value = std::fabs(value);
    // Comes before printing, so that rounding applies to the percentage: 0.1256 by "0.0%" gives
    // "12.6%".
    if (mTraits.hasPercent) value *= 100;
    const std::int32_t places = mTraits.fractionPlaces;
    mNumber = PrintNumber(value, !mTraits.hasExponent, mTraits.hasExponent ? places + 1 : places);
    mExponent = std::min(mNumber.find('e'), mNumber.size());
    // Zeros that the pattern wants come back with its places.
    if (places > 0) {
      const std::size_t oldSize = mNumber.size();
      RemoveTrailingZeros(mNumber, mExponent);
      mExponent -= oldSize - mNumber.size();
    }
    mWholeDigits = static_cast<std::int32_t>(std::min(mNumber.find('.'), mExponent));
  }

  // Can be called only once, since it moves the result out. Characters without a case here are
  // dropped unless a backslash precedes them; a comma has already had its effect through the
  // traits.
  std::string Write() {
    for (std::size_t i = 0; i < mSection.size(); i++) {
      const char c = mSection[i];
      switch (c) {
        case '\\':
          if (++i < mSection.size()) mResult += mSection[i];
          break;
        case '#':
        case '0':
          WriteDigit(c == '0');
          mPlace++;
          break;
        case '.':
          if (!mIsFraction) mResult += platform::GetLocaleProfile().decimalSeparator;
          if (!mIsFraction) mPlace = 0;
          mIsFraction = true;
          break;
        case '+':
          if (mIsPositive) mResult += '+';
          [[fallthrough]];
        case '-':
          if (mIsNegative) mResult += '-';
          break;
        case '%':
        case '(':
        case ')':
          mResult += c;
          break;
        case 'e':
        case 'E':
          if (WriteExponent(c, i + 1 < mSection.size() ? mSection[i + 1] : 0)) i++;
          break;
      }
    }
    return std::move(mResult);
  }

 private:
  void WriteDigit(bool writesZero) {
    // For 1234567 by "#,##0", seven digits meet four places, so the first place writes "1,234" and
    // the other three add ",567".
    if (!mIsFraction && mPlace == 0 && mWholeDigits > mTraits.wholePlaces) {
      // Digits that have no place of their own stand at the first one.
      for (std::int32_t i = 0; i <= mWholeDigits - mTraits.wholePlaces; i++) {
        if (i > 0) WriteGroupSeparator(i);
        mResult += mNumber[i];
      }
      mHasDigit = true;
      return;
    }
    if (mHasExponent) return;
    // Whole places are aligned at the point, so the position is negative where the number has
    // fewer digits than the section has places: 42 by "0000" starts at -2 and gives "0042". In the
    // fraction, the added 1 skips the point.
    const std::int32_t position =
        mIsFraction ? mWholeDigits + 1 + mPlace : mWholeDigits - (mTraits.wholePlaces - mPlace);
    const bool hasDigit = position >= 0 && position < static_cast<std::int32_t>(mExponent);
    if (!hasDigit && !writesZero) return;
    // Without the check for an earlier digit, 123 by "#,###" would begin with a separator.
    if (!mIsFraction && mHasDigit) WriteGroupSeparator(position);
    mResult += hasDigit ? mNumber[position] : '0';
    mHasDigit = true;
  }

  void WriteGroupSeparator(std::int32_t position) {
    if (mTraits.hasGrouping && (mWholeDigits - position) % 3 == 0) {
      mResult += platform::GetLocaleProfile().thousandsSeparator;
    }
  }

  // Whether it used the character behind the letter.
  bool WriteExponent(char letter, char next) {
    if (mExponent == mNumber.size()) return false;  // infinity has none
    mResult += letter;
    std::string_view exponent = std::string_view(mNumber).substr(mExponent + 1);
    if (next == '-' && exponent.front() == '+') exponent.remove_prefix(1);
    mResult += exponent;
    mHasExponent = true;
    // Write must skip a sign used here, or it would take it for the sign of the number itself.
    return next == '+' || next == '-';
  }

  std::string_view mSection;
  SectionTraits mTraits;
  bool mIsNegative;
  bool mIsPositive;
  std::string mNumber;
  std::size_t mExponent;      // where the exponent's letter stands in the number, or its end
  std::int32_t mWholeDigits;  // before the point

  std::string mResult;
  std::int32_t mPlace = 0;  // counted anew behind the point
  bool mIsFraction = false;
  bool mHasDigit = false;
  bool mHasExponent = false;
};

}  // namespace

ScriptString NumberToText(double value, Notation notation, std::int32_t digits) {
  const double size = std::fabs(value);
  if (notation == Notation::kAutomatic) {
    const bool isExtreme = size > 1e6 || (size < 1e-5 && size != 0);
    notation = isExtreme ? Notation::kExponent : Notation::kFixed;
  }
  const bool isFixed = notation == Notation::kFixed;
  if (isFixed) {
    // Whole digits use up the count, and what remains goes to the fraction: 123.456 with 5 digits
    // keeps 2 and gives "123.46". The check of digits also ends the loop for infinity, which
    // division never makes smaller.
    for (double rest = size; rest >= 1 && digits > 0; rest /= 10) digits--;
  }
  std::string text = PrintNumber(value, isFixed, digits);
  // With no fraction digits there may be no point, and the zeros of 1200 have to stay.
  if (isFixed && digits != 0) {
    RemoveTrailingZeros(text, text.size());
    if (text.back() == '.') text.pop_back();
  }
  return ScriptString(text);
}

ScriptString FormatWithPattern(double value, const ScriptString& pattern) {
  const int sign = (value > 0) - (value < 0);
  return ScriptString(SectionWriter(value, SelectFormatSection(sign, pattern.View())).Write());
}
