/*
 * Implements the text functions for encodings in which each character is one byte, so that lengths
 * and positions are plain byte counts. Scripts count positions from 1 and the helpers from 0,
 * which is why 1 is taken off on the way in and added to what a search finds.
 */
#include <algorithm>
#include <charconv>
#include <cstring>

#include "script/runtime/byte_ranges.h"
#include "script/runtime/text_encoding.h"

namespace {

ScriptString Digits(std::int32_t value, int base) {
  char digits[32];
  // Negative values are written as their 32-bit pattern: -1 gives FFFFFFFF in base 16. In base 2
  // that takes 32 digits, which just fills the buffer.
  const auto end =
      std::to_chars(std::begin(digits), std::end(digits), static_cast<std::uint32_t>(value), base)
          .ptr;
  std::transform(digits, end, digits, [](char c) {
    return static_cast<char>(StringUpperCaseTable[static_cast<std::uint8_t>(c)]);
  });
  return ScriptString(std::string_view(digits, end - digits));
}

}  // namespace

std::int32_t SingleByteEncoding::Asc(const ScriptString& text) {
  return static_cast<std::uint8_t>(*text.CStr());
}

ScriptString SingleByteEncoding::Chr(std::int32_t code) {
  // Only the low eight bits count: 321 gives the same byte as 65.
  const char byte = static_cast<char>(code);
  return ScriptString(std::string_view(&byte, 1), 0);
}

std::int32_t SingleByteEncoding::Len(const ScriptString& text) {
  return text.Length();
}

ScriptString SingleByteEncoding::Left(const ScriptString& text, std::int32_t count) {
  return ScriptStringLeft(text, count);
}

ScriptString SingleByteEncoding::Right(const ScriptString& text, std::int32_t count) {
  return ScriptStringRight(text, count);
}

ScriptString SingleByteEncoding::Mid(const ScriptString& text, std::int32_t start,
                                     std::int32_t count) {
  // A start below 1 still uses up part of the count: start 0 with count 3 asks for the bytes from
  // -1 up to 2. The sums are made in 64 bits, since the lowest start minus 1 would overflow.
  if (start > 0) return ScriptStringMid(text, start - 1, count);
  return ByteRange(text, std::int64_t{start} - 1, std::int64_t{start} - 1 + count);
}

ScriptString SingleByteEncoding::MidToEnd(const ScriptString& text, std::int32_t start) {
  return ByteRange(text, std::int64_t{start} - 1, text.Length());
}

std::int32_t SingleByteEncoding::InStr(std::int32_t start, const ScriptString& text,
                                       const ScriptString& find) {
  if (text.IsEmpty()) return 0;
  // An empty search text gives the start back as it came, even 0 or one behind the end.
  if (find.IsEmpty()) return start;
  const std::int32_t from = std::max(start, 1) - 1;
  // Without this the remaining length below could be negative, and huge as an unsigned size.
  if (from >= text.Length()) return 0;
  // Its time is proportional to the texts, as that of std::string_view::find isn't.
  const void* const place =
      memmem(text.CStr() + from, text.Length() - from, find.CStr(), find.Length());
  // The place is counted from the beginning of the text, not from the start: looking for "bc" in
  // "abcabc" from 3 finds offset 4 and gives 5.
  return place ? static_cast<std::int32_t>(static_cast<const char*>(place) - text.CStr()) + 1 : 0;
}

std::int32_t SingleByteEncoding::InStrFromStart(const ScriptString& text,
                                                const ScriptString& find) {
  // Start 0 searches like 1, but makes an empty search text give 0.
  return InStr(0, text, find);
}

ScriptString SingleByteEncoding::Bin(std::int32_t value) {
  return Digits(value, 2);
}

ScriptString SingleByteEncoding::Hex(std::int32_t value) {
  return Digits(value, 16);
}

ScriptString SingleByteEncoding::Oct(std::int32_t value) {
  return Digits(value, 8);
}
