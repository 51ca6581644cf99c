#include "script/base/script_string.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <limits>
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

// With room for a longer text, if wanted. Null when there is no memory. Everything but the text is
// written.
StringRecord* MakeRecord(std::int64_t length, std::int64_t room = 0) {
  constexpr std::int64_t kLongest = std::numeric_limits<std::int32_t>::max() - kExtraBytes;
  if (length <= 0 || length > kLongest) return nullptr;
  const auto capacity =
      static_cast<std::int32_t>(std::min(std::max(length, room), kLongest)) + kExtraBytes;
  auto* const buffer = static_cast<char*>(SmallBlockAllocate(capacity));
  if (!buffer) return nullptr;
  auto* const record = static_cast<StringRecord*>(SmallBlockAllocate(sizeof(StringRecord)));
  if (!record) {
    SmallBlockFree(buffer, capacity);
    return nullptr;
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
  StringRecord* record = MakeRecord(newLength, room);
  if (!record) record = MakeRecord(newLength);
  if (record) {
    if (length > 0) std::memcpy(record->buffer + 1, CStr(), length);
    std::memcpy(record->buffer + 1 + length, text.data(), text.size());
  }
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
