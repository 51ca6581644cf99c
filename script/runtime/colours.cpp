/*
 * Converts between packed colours and their components in the RGB, HSV and CMY models. The readers
 * of hue, saturation and value each compute all three and return one. Whatever is built from
 * fractions goes through ColorFromUnits to RuntimeRGB, where components out of range are clamped.
 */
#include "script/runtime/colours.h"

#include <algorithm>
#include <cmath>

#include "script/base/integers.h"

namespace {

// Not the same as a division by 255, in the last bit.
constexpr double kUnit = 1.0 / 255;

// The mask lets callers shift the wanted byte down and leave other bits above it.
double ToUnit(std::uint32_t byte) {
  return (byte & 255) * kUnit;
}

// Truncates rather than rounds: 0.5 becomes 127.5 and then 127.
std::uint32_t ColorFromUnits(double red, double green, double blue) {
  return RuntimeRGB(TruncateToInteger(255 * red), TruncateToInteger(255 * green),
                    TruncateToInteger(255 * blue));
}

struct HueSaturationValue {
  double hue = 0;  // from red over green and blue, less than 1
  double saturation = 0;
  double value = 0;
};

HueSaturationValue RGBToHSV(std::uint32_t color) {
  const double red = ToUnit(color >> 16);
  const double green = ToUnit(color >> 8);
  const double blue = ToUnit(color);
  const double most = std::max({red, green, blue});
  const double delta = most - std::min({red, green, blue});
  HueSaturationValue result;
  result.value = most;
  // Greys end here with hue and saturation 0. Black must, since most would be a divisor of 0.
  if (delta == 0) return result;
  result.saturation = delta / most;
  result.hue = (red == most     ? (green - blue) / delta
                : green == most ? 2 + (blue - red) / delta
                                : 4 + (red - green) / delta) /
               6;
  // Reds that lean to blue come out negative: 0xFF00FF gives -1/6, which becomes 5/6.
  if (result.hue < 0) result.hue += 1;
  return result;
}

}  // namespace

std::int32_t readColorRed(std::uint32_t color) {
  return static_cast<std::int32_t>(color >> 16);
}

std::int32_t readColorGreen(std::uint32_t color) {
  return color >> 8 & 255;
}

std::int32_t readColorBlue(std::uint32_t color) {
  return color & 255;
}

double readColorHue(std::uint32_t color) {
  return RGBToHSV(color).hue;
}

double readColorSaturation(std::uint32_t color) {
  return RGBToHSV(color).saturation;
}

double readColorValue(std::uint32_t color) {
  return RGBToHSV(color).value;
}

// Inverting the word turns each byte into 255 minus itself, so full red has no cyan.
double readColorCyan(std::uint32_t color) {
  return ToUnit(~color >> 16);
}

double readColorMagenta(std::uint32_t color) {
  return ToUnit(~color >> 8);
}

double readColorYellow(std::uint32_t color) {
  return ToUnit(~color);
}

std::uint32_t RuntimeRGB(std::int32_t red, std::int32_t green, std::int32_t blue) {
  // Without the clamp, a component such as 256 or -1 would spill into its neighbours' bits.
  const auto clamp = [](std::int32_t component) {
    return static_cast<std::uint32_t>(std::clamp(component, 0, 255));
  };
  return clamp(red) << 16 | clamp(green) << 8 | clamp(blue);
}

std::uint32_t RuntimeHSV(double hue, double saturation, double value) {
  if (saturation == 0) return ColorFromUnits(value, value, value);
  // Hues out of range aren't wrapped: 1.5 counts as 0, which is red.
  if (hue >= 1 || hue < 0) hue = 0;
  hue *= 6;
  // The sector chooses which components get the highest and lowest level; the third one rises or
  // falls within it. Hue 0.25 at full saturation and value gives sector 1 and part 0.5, so red
  // falls to 127, green is 255 and blue 0.
  const double sector = std::floor(hue);
  const double part = hue - sector;
  const double low = (1 - saturation) * value;
  const double falling = (1 - saturation * part) * value;
  const double rising = (1 - (1 - part) * saturation) * value;
  switch (TruncateToInteger(sector)) {
    case 0:
      return ColorFromUnits(value, rising, low);
    case 1:
      return ColorFromUnits(falling, value, low);
    case 2:
      return ColorFromUnits(low, value, rising);
    case 3:
      return ColorFromUnits(low, falling, value);
    case 4:
      return ColorFromUnits(rising, low, value);
    case 5:
      return ColorFromUnits(value, low, falling);
    default:
      return 0;  // the hue isn't a number
  }
}

std::uint32_t RuntimeCMY(double cyan, double magenta, double yellow) {
  return ColorFromUnits(1 - cyan, 1 - magenta, 1 - yellow);
}
