#include "script/base/script_string.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <limits>
#include <new>
#include <string>

#include "platform/number_text.h"
#include "script/base/small_blocks.h"

void StringRecord::Free(StringRecord* record) {
  SmallBlockFree(record->buffer, record->capacity);
  SmallBlockFree(record, sizeof(StringRecord));
}

constinit LetterTexts SharedLetters;

namespace {

// A length byte and a NUL stand around the text.
constexpr std::int32_t kExtraBytes = 2;

void SetLength(StringRecord& record, std::int32_t length) {
  record.length = length;
  record.buffer[0] = static_cast<char>(std::min(length, 255));
  record.buffer[1 + length] = 0;
}

[[noreturn]] [[gnu::cold]] void ThrowNoMemory() {
  throw std::bad_alloc();
}

// With room for a longer text, if wanted and there. Null for the empty text only. Everything but
// the text is written.
StringRecord* MakeRecord(std::int64_t length, std::int64_t room = 0) {
  constexpr std::int64_t kLongest = std::numeric_limits<std::int32_t>::max() - kExtraBytes;
  if (length <= 0) return nullptr;
  if (length > kLongest) ThrowNoMemory();
  const auto capacity =
      static_cast<std::int32_t>(std::min(std::max(length, room), kLongest)) + kExtraBytes;
  auto* const buffer = static_cast<char*>(SmallBlockAllocate(capacity));
  if (!buffer) {
    // Not less, or each letter would have the whole text copied until there is no memory at all.
    const std::int64_t leastRoom = length + length / 16;
    if (room > leastRoom) return MakeRecord(length, leastRoom);
    ThrowNoMemory();
  }
  auto* const record = static_cast<StringRecord*>(SmallBlockAllocate(sizeof(StringRecord)));
  if (!record) {
    SmallBlockFree(buffer, capacity);
    ThrowNoMemory();
  }
  *record = {1, buffer, capacity, 0, 0};
  SetLength(*record, static_cast<std::int32_t>(length));
  return record;
}

ScriptString CopyPart(const ScriptString& text, std::int32_t start, std::int32_t length) {
  if (length == 1) {
    StringRecord* const letter = SharedLetters.Find(text.CStr()[start], text.GetEncoding());
    if (letter) return ScriptString::Of(letter);
  }
  ScriptString part;
  part.Assign(text.CStr() + start, length);
  part.SetEncoding(text.GetEncoding());
  return part;
}

ScriptString Join(std::string_view a, std::string_view b) {
  ScriptString joined;
  joined.Allocate(static_cast<std::int64_t>(a.size()) + static_cast<std::int64_t>(b.size()));
  if (joined.IsEmpty()) return joined;
  char* const place = joined.WritableAt(0);
  std::copy(a.begin(), a.end(), place);
  std::copy(b.begin(), b.end(), place + a.size());
  return joined;
}

}  // namespace

ScriptString::ScriptString(const char* text) : ScriptString(std::string_view(text)) {}

ScriptString::ScriptString(std::string_view text, std::int32_t encoding) {
  Assign(text.data(), static_cast<std::int64_t>(text.size()));
  SetEncoding(encoding);
}

void ScriptString::Allocate(std::int64_t length) {
  *this = Adopt(MakeRecord(length));
}

void ScriptString::Assign(const char* text, std::int64_t length) {
  StringRecord* const record = MakeRecord(length);
  if (record && text) {
    std::memcpy(record->buffer + 1, text, record->length);
  } else if (record) {
    std::memset(record->buffer + 1, 0, record->length);
  }
  *this = Adopt(record);
}

void ScriptString::Append(std::string_view text) {
  if (text.empty()) return;
  const std::int32_t length = Length();
  if (mRecord && mRecord->references == 1 &&
      std::ssize(text) <= mRecord->capacity - kExtraBytes - length) {
    std::memcpy(mRecord->buffer + 1 + length, text.data(), text.size());
    mRecord->encoding = 0;
    SetLength(*mRecord, length + static_cast<std::int32_t>(text.size()));
    return;
  }
  const std::int64_t newLength = length + static_cast<std::int64_t>(text.size());
  const std::int64_t room = length == 0 ? newLength : newLength + newLength / 2;
  StringRecord* const record = MakeRecord(newLength, room);
  if (length > 0) std::memcpy(record->buffer + 1, CStr(), length);
  std::memcpy(record->buffer + 1 + length, text.data(), text.size());
  *this = Adopt(record);
}

char* ScriptString::WritableAt(std::int32_t index) {
  static char scratch;  // the empty text has no bytes of its own
  if (mRecord && mRecord->references > 1) Assign(CStr(), Length());
  return mRecord ? mRecord->buffer + 1 + index : &scratch;
}

ScriptString ScriptStringLeft(const ScriptString& text, std::int32_t length) {
  if (length >= text.Length()) return text;
  return length <= 0 ? ScriptString() : CopyPart(text, 0, length);
}

ScriptString ScriptStringRight(const ScriptString& text, std::int32_t length) {
  if (length >= text.Length()) return text;
  return length <= 0 ? ScriptString() : CopyPart(text, text.Length() - length, length);
}

ScriptString ScriptStringMid(const ScriptString& text, std::int32_t start, std::int32_t length) {
  std::int64_t wanted = length;
  if (start < 0) {
    wanted += start;
    start = 0;
  }
  if (start >= text.Length() || wanted <= 0) return {};
  if (start == 0 && wanted == text.Length()) return text;
  return CopyPart(text, start,
                  static_cast<std::int32_t>(std::min<std::int64_t>(wanted, text.Length() - start)));
}

ScriptString ScriptStringMidFrom(const ScriptString& text, std::int32_t start) {
  if (start >= text.Length()) return {};
  return start <= 0 ? text : CopyPart(text, start, text.Length() - start);
}

ScriptString ScriptStringConcat(const ScriptString& a, const ScriptString& b) {
  if (b.IsEmpty()) return a;
  if (a.IsEmpty()) return b;
  ScriptString joined = Join(a.View(), b.View());
  joined.SetEncoding(static_cast<std::int32_t>(CombineEncodings(a.GetEncoding(), b.GetEncoding())));
  return joined;
}

ScriptString ScriptStringAppendChar(const ScriptString& text, std::uint8_t character) {
  const char byte = static_cast<char>(character);
  ScriptString longer = Join(text.View(), std::string_view(&byte, 1));
  if (character < 128) {
    longer.SetEncoding(text.IsEmpty()
                           ? DefaultEncoding
                           : static_cast<std::int32_t>(CombineEncodings(text.GetEncoding(), 1)));
  }
  return longer;
}

std::uint32_t CombineEncodings(std::uint32_t a, std::uint32_t b) {
  const auto isWestern = [](std::uint32_t code) { return code == 1 || code == 2; };
  const auto isApart = [](std::uint32_t code) { return code >= 256 && code <= 511; };
  if (a == b) return a;
  if (isWestern(a) && isWestern(b)) return 2;
  if (a == 1 && !isApart(b)) return b;
  if (b == 1 && !isApart(a)) return a;
  return 0;
}

ScriptString IntegerToString(std::int32_t value) {
  char digits[12];
  const char* const end = std::to_chars(std::begin(digits), std::end(digits), value).ptr;
  return ScriptString(std::string_view(digits, end - digits));
}

ScriptString DoubleToString(double value, bool scientific) {
  if (value == 0) value = 0;  // never "-0"
  return ScriptString(scientific ? platform::FormatScientific(value)
                                 : platform::FormatGeneral(value));
}

std::int32_t ParseInteger(const char* text) {
  while (*text == ' ') text++;
  const bool isNegative = *text == '-';
  if (isNegative || *text == '+') text++;
  std::uint32_t value = 0;
  for (; *text >= '0' && *text <= '9'; text++) value = value * 10 + (*text - '0');
  return static_cast<std::int32_t>(isNegative ? 0 - value : value);
}

// ASCII, and the accented letters that names may have.
const std::uint8_t StringUpperCaseTable[256] = {
    0x00, 0x01, 0x02, 0x03, 0x04, 0x05, 0x06, 0x07, 0x08, 0x09, 0x0A, 0x0B, 0x0C, 0x0D, 0x0E, 0x0F,
    0x10, 0x11, 0x12, 0x13, 0x14, 0x15, 0x16, 0x17, 0x18, 0x19, 0x1A, 0x1B, 0x1C, 0x1D, 0x1E, 0x1F,
    0x20, 0x21, 0x22, 0x23, 0x24, 0x25, 0x26, 0x27, 0x28, 0x29, 0x2A, 0x2B, 0x2C, 0x2D, 0x2E, 0x2F,
    0x30, 0x31, 0x32, 0x33, 0x34, 0x35, 0x36, 0x37, 0x38, 0x39, 0x3A, 0x3B, 0x3C, 0x3D, 0x3E, 0x3F,
    0x40, 0x41, 0x42, 0x43, 0x44, 0x45, 0x46, 0x47, 0x48, 0x49, 0x4A, 0x4B, 0x4C, 0x4D, 0x4E, 0x4F,
    0x50, 0x51, 0x52, 0x53, 0x54, 0x55, 0x56, 0x57, 0x58, 0x59, 0x5A, 0x5B, 0x5C, 0x5D, 0x5E, 0x5F,
    0x60, 0x41, 0x42, 0x43, 0x44, 0x45, 0x46, 0x47, 0x48, 0x49, 0x4A, 0x4B, 0x4C, 0x4D, 0x4E, 0x4F,
    0x50, 0x51, 0x52, 0x53, 0x54, 0x55, 0x56, 0x57, 0x58, 0x59, 0x5A, 0x7B, 0x7C, 0x7D, 0x7E, 0x7F,
    0x80, 0x81, 0x82, 0x83, 0x84, 0x85, 0x86, 0xE7, 0xCB, 0xE5, 0x80, 0xCC, 0x81, 0x82, 0x83, 0xE9,
    0xE6, 0xE8, 0xEA, 0xED, 0xEB, 0xEC, 0x84, 0xEE, 0xF1, 0xEF, 0x85, 0xCD, 0xF2, 0xF4, 0xF3, 0x86,
    0xA0, 0xA1, 0xA2, 0xA3, 0xA4, 0xA5, 0xA6, 0xA7, 0xA8, 0xA9, 0xAA, 0xAB, 0xAC, 0xAD, 0xAE, 0xAF,
    0xB0, 0xB1, 0xB2, 0xB3, 0xB4, 0xB5, 0xB6, 0xB7, 0xB8, 0xB9, 0xBA, 0xBB, 0xBC, 0xBD, 0xAE, 0xAF,
    0xC0, 0xC1, 0xC2, 0xC3, 0xC4, 0xC5, 0xC6, 0xC7, 0xC8, 0xC9, 0xCA, 0xCB, 0xCC, 0xCD, 0xCE, 0xCE,
    0xD0, 0xD1, 0xD2, 0xD3, 0xD4, 0xD5, 0xD6, 0xD7, 0xD9, 0xD9, 0xDA, 0xDB, 0xDC, 0xDD, 0xDE, 0xDF,
    0xE0, 0xE1, 0xE2, 0xE3, 0xE4, 0xE5, 0xE6, 0xE7, 0xE8, 0xE9, 0xEA, 0xEB, 0xEC, 0xED, 0xEE, 0xEF,
    0xF0, 0xF1, 0xF2, 0xF3, 0xF4, 0x49, 0xF6, 0xF7, 0xF8, 0xF9, 0xFA, 0xFB, 0xFC, 0xFD, 0xFE, 0xFF,
};

int CompareNoCase(std::string_view a, std::string_view b) {
  const std::size_t common = std::min(a.size(), b.size());
  for (std::size_t i = 0; i < common; i++) {
    const int x = StringUpperCaseTable[static_cast<std::uint8_t>(a[i])];
    const int y = StringUpperCaseTable[static_cast<std::uint8_t>(b[i])];
    if (x != y) return x < y ? -1 : 1;
  }
  return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

bool EqualNames(std::string_view a, std::string_view b) {
  return a.size() == b.size() && CompareNoCase(a, b) == 0;
}
