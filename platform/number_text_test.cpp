/*
 * Compares formatting with the system's printf, parsing with a table of texts, and finally both
 * directions with each other. The random values come from fixed seeds, so a failure can be
 * repeated.
 */
#include "platform/number_text.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <limits>
#include <random>

namespace platform {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();

std::string Printed(const char* format, int precision, double value) {
  // The longest text here has a sign, 309 digits, a point and 100 decimals, 411 characters.
  char text[700];
  std::snprintf(text, sizeof text, format, precision, value);
  return text;
}

double RandomDouble(std::mt19937_64& random) {
  for (;;) {
    // Random bits spread the values over all exponents, so huge and tiny ones are as common as
    // ordinary ones. Patterns for infinity and NaN are drawn again.
    const double value = std::bit_cast<double>(std::uint64_t{random()});
    if (std::isfinite(value)) return value;
  }
}

// The tests run in the C locale, where the system's own formatting is right.
TEST(NumberTextTest, WritesAsTheSystemDoesInTheCLocale) {
  std::mt19937_64 random(3);
  // Among them are values where the form changes: with six digits, 123456 is written out, 1234567
  // gets an exponent, and 9.9999995 rounds up to 10.
  std::vector<double> values = {
      0,    -0.0,  0.5,    100,  1e5,       123456,     1234567,
      1e16, 1e-4,  1e-5,   2.5,  1e300,     -1e-300,    9.9999995,
      0.1,  1e100, 5e-324, 1e22, kInfinity, -kInfinity, std::numeric_limits<double>::max()};
  for (int i = 0; i < 300; i++) values.push_back(RandomDouble(random));
  for (const double value : values) {
    // In the general format 0 counts as 1 digit; 100 decimals don't fit the short buffer of
    // Format.
    for (const int precision : {0, 1, 6, 16, 17, 100}) {
      EXPECT_EQ(FormatGeneral(value, precision), Printed("%.*g", precision, value));
      EXPECT_EQ(FormatGeneralUpper(value, precision), Printed("%.*G", precision, value));
      EXPECT_EQ(FormatFixed(value, precision), Printed("%.*f", precision, value));
    }
  }
}

TEST(NumberTextTest, ReadsTheNumberAtTheStart) {
  struct Case {
    std::string_view text;
    double value;
    std::size_t used;
  };
  const Case cases[] = {
      {"", 0, 0},
      {"  ", 0, 0},
      {"12", 12, 2},
      {" \t-1.5x", -1.5, 6},
      {"+.5", .5, 3},
      {"7.", 7, 2},
      {".", 0, 0},
      {"-", 0, 0},
      {"1,5", 1, 1},
      {"1e3", 1000, 3},
      {"1E+3.", 1000, 4},
      {"2e", 2, 1},
      {"2e-", 2, 1},
      {"0x10", 0, 1},
      {"nancy", 0, 0},
      {"Infinity", 0, 0},
      {"1e400", kInfinity, 5},
      {"-1e400", -kInfinity, 6},
      {"1e-400", 0, 6},
      {"+-1", 0, 0},
      {"0e999999999999", 0, 14},
      {"1e99999999999999", kInfinity, 16},
      {"1e-99999999999999", 0, 17},
      {"00001.5", 1.5, 7},
      // Rounded once only, which the processor's extended precision would spoil.
      {"4.517586136589271E+29", 0x1.6ced7ddf99c15p+98, 21},
      {"1.238169624350749E+26", 0x1.99ad0beeba793p+86, 21},
  };
  for (const Case& test : cases) {
    // Not a count that a case expects, so it shows if a text without a number leaves it unset.
    std::size_t used = 99;
    EXPECT_EQ(ParseDouble(test.text, &used), test.value) << test.text;
    EXPECT_EQ(used, test.used) << test.text;
  }
  // Needs its own check, since -0.0 == 0.0 holds.
  EXPECT_TRUE(std::signbit(ParseDouble("-0")));
  // A long mantissa and its exponent cancel each other out.
  EXPECT_EQ(ParseDouble("0." + std::string(400, '0') + "1e401"), 1);
  EXPECT_EQ(ParseDouble("1" + std::string(400, '0') + "e-400"), 1);
  // The same digits without the exponent exceed the largest double, about 1.8e308.
  EXPECT_EQ(ParseDouble("1" + std::string(400, '0')), kInfinity);
}

TEST(NumberTextTest, SeventeenDigitsBringBackEveryValue) {
  std::mt19937_64 random(4);
  // 17 significant digits tell any two doubles apart; with 16 some would come back as a neighbour.
  for (int i = 0; i < 2000; i++) {
    const double value = RandomDouble(random);
    ASSERT_EQ(ParseDouble(FormatGeneral(value, 17)), value);
  }
}

}  // namespace
}  // namespace platform
