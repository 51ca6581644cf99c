#include "platform/ascii.h"
#include "platform/locale_profile.h"

namespace platform {

namespace {

constexpr CodePage MakeWesternCodePage() {
  CodePage page;
  for (int i = 0; i < 256; i++) {
    page.upperCase[i] = page.lowerCase[i] = static_cast<std::uint8_t>(i);
    page.isBlank[i] = i == 0xA0 || IsSpace(static_cast<char>(i));  // A0: the no-break space
  }
  const auto addLetter = [&](int upper, int lower) {
    page.upperCase[lower] = static_cast<std::uint8_t>(upper);
    page.lowerCase[upper] = static_cast<std::uint8_t>(lower);
  };
  for (int letter = 'A'; letter <= 'Z'; letter++) addLetter(letter, letter + 0x20);
  for (int letter = 0xC0; letter <= 0xDE; letter++) {
    if (letter != 0xD7) addLetter(letter, letter + 0x20);  // the multiplication sign is no letter
  }
  addLetter(0x8A, 0x9A);  // S with caron
  addLetter(0x8C, 0x9C);  // OE
  addLetter(0x8E, 0x9E);  // Z with caron
  addLetter(0x9F, 0xFF);  // Y with diaeresis
  return page;
}

}  // namespace

constinit const CodePage kWesternCodePage = MakeWesternCodePage();

}  // namespace platform
