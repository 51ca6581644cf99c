#include <algorithm>
#include <charconv>

#include "runtime/byte_ranges.h"
#include "runtime/text_encoding.h"

namespace {

ScriptString Digits(std::int32_t value, int base) {
  char digits[32];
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
  return ByteRange(text, std::int64_t{start} - 1, std::int64_t{start} - 1 + count);
}

ScriptString SingleByteEncoding::MidToEnd(const ScriptString& text, std::int32_t start) {
  return ByteRange(text, std::int64_t{start} - 1, text.Length());
}

std::int32_t SingleByteEncoding::InStr(std::int32_t start, const ScriptString& text,
                                       const ScriptString& find) {
  if (text.IsEmpty()) return 0;
  if (find.IsEmpty()) return start;
  const std::size_t from = start > 1 ? start - 1 : 0;
  return static_cast<std::int32_t>(text.View().find(find.View(), from) + 1);  // npos gives 0
}

std::int32_t SingleByteEncoding::InStrFromStart(const ScriptString& text,
                                                const ScriptString& find) {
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
