#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace platform {

// Numbers as text with a decimal point, whatever locale the host has set.

// As printf's "%.<precision>g"; FormatGeneralUpper as "%.<precision>G" (1E+20).
std::string FormatGeneral(double value, int precision = 6);
std::string FormatGeneralUpper(double value, int precision = 6);

// As printf's "%.<precision>e".
std::string FormatScientific(double value, int precision = 6);

// As printf's "%.<decimals>f": up to 309 digits before the point.
std::string FormatFixed(double value, int decimals = 6);

// The decimal number at the start of the text, after white space: sign, digits, point, exponent.
// 0 when there is none; too large gives infinity, too small 0. Words such as "nan" or "infinity"
// are no numbers: a name must not become one. When given, used gets the characters taken, 0 for
// none.
double ParseDouble(std::string_view text, std::size_t* used = nullptr);

// How many characters ParseDouble takes.
std::size_t MeasureDouble(std::string_view text);

}  // namespace platform
