#include "db/kernel/base/hex_text.h"

#include <algorithm>

#include "platform/ascii.h"

namespace {

constexpr u32 kBytesPerLine = 16;
constexpr char kDigits[] = "0123456789ABCDEF";

char Visible(u8 byte) {
  return byte >= ' ' && byte < 0x7F ? static_cast<char>(byte) : '.';
}

u32 DigitValue(char digit) {
  const i32 value = static_cast<u8>(platform::ToUpper(digit));
  return static_cast<u32>(value < ':' ? value - '0' : value - 'A' + 10);
}

std::string_view SkipSpace(std::string_view text) {
  while (!text.empty() && platform::IsSpace(text[0])) text.remove_prefix(1);
  return text;
}

}  // namespace

FBL_String BinaryToHexText(const void* data, u32 length, bool withCharacters, u32 indent) {
  const u8* bytes = static_cast<const u8*>(data);
  const u32 tabs = indent > 0 ? indent + 1 : 0;
  const u32 lines = length / kBytesPerLine + (length % kBytesPerLine != 0);
  FBL_String text;
  text.Reserve(withCharacters ? (tabs + 50) * lines + length : tabs * lines + 3 * length);
  for (u32 start = 0; start < length; start += kBytesPerLine) {
    const u32 count = std::min(kBytesPerLine, length - start);
    if (start > 0) text.Append('\n');
    for (u32 i = 0; i < tabs; ++i) text.Append('\t');
    for (u32 i = start; i < start + count; ++i) {
      if (i > start) text.Append(' ');
      text.Append(kDigits[bytes[i] >> 4]).Append(kDigits[bytes[i] & 15]);
    }
    if (!withCharacters) continue;
    for (u32 column = 3 * count - 1; column < 3 * kBytesPerLine; ++column) text.Append(' ');
    text.Append('\t');
    for (u32 i = start; i < start + count; ++i) text.Append(Visible(bytes[i]));
  }
  return text;
}

std::vector<u8> HexTextToBinary(std::string_view text) {
  std::vector<u8> bytes;
  bytes.reserve(text.size() / 3 + 1);
  for (text = SkipSpace(text); text.size() >= 2; text = SkipSpace(text)) {
    bytes.push_back(static_cast<u8>(16 * DigitValue(text[0]) + DigitValue(text[1])));
    text.remove_prefix(std::min<std::size_t>(3, text.size()));
  }
  return bytes;
}
