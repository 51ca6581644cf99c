// A Color is a word with red in bits 16 to 23, green in bits 8 to 15 and blue in bits 0 to 7. In
// the other colour models, components run from 0 to 1.
#pragma once

#include <cstdint>

std::int32_t readColorRed(std::uint32_t color);
std::int32_t readColorGreen(std::uint32_t color);
std::int32_t readColorBlue(std::uint32_t color);
double readColorHue(std::uint32_t color);
double readColorSaturation(std::uint32_t color);
double readColorValue(std::uint32_t color);
double readColorCyan(std::uint32_t color);
double readColorMagenta(std::uint32_t color);
double readColorYellow(std::uint32_t color);

// Components outside their range count as its ends.
std::uint32_t RuntimeRGB(std::int32_t red, std::int32_t green, std::int32_t blue);
std::uint32_t RuntimeHSV(double hue, double saturation, double value);
std::uint32_t RuntimeCMY(double cyan, double magenta, double yellow);
