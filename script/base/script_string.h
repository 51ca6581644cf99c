// Texts of the compiler and of the programs that it makes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// The encoding that texts of the compiler and number texts have; 0 is an unknown one.
inline constexpr std::int32_t DefaultEncoding = 1;

// A counted text, laid out as the host's own strings are. Compiled programs read it in place. The
// null pointer is the empty text; no record of length 0 is ever made.
struct StringRecord {
  std::int32_t references;
  char* buffer;  // the length, at most 255, then the text, then a NUL; the text may hold NULs too
  std::int32_t capacity;  // of the buffer
  std::int32_t length;    // of the text
  std::int32_t encoding;

  // Both take null.
  static void AddRef(StringRecord* record) {
    if (record) record->references++;
  }
  static void Release(StringRecord* record) {
    if (record && --record->references <= 0) Free(record);
  }

 private:
  static void Free(StringRecord* record);
};
static_assert(sizeof(StringRecord) == 20 && offsetof(StringRecord, buffer) == 4 &&
              offsetof(StringRecord, length) == 12);

// The texts of one character, which programs read from others again and again. They are shared for
// ever, since nobody gives back the reference that each has from the beginning. Compiled programs
// find them by their place.
class LetterTexts {
 public:
  struct alignas(32) Letter {
    StringRecord record;
    char buffer[3];
  };

  constexpr LetterTexts() : mLetters() {
    for (int i = 0; i < 512; i++) {
      Letter& letter = mLetters[i];
      letter.buffer[0] = 1;
      letter.buffer[1] = static_cast<char>(i);
      letter.buffer[2] = 0;
      letter.record = {1, letter.buffer, sizeof letter.buffer, 1, i / 256};
    }
  }
  // Null for other encodings than the unknown and the default one, 0 and 1.
  StringRecord* Find(char character, std::int32_t encoding) {
    const auto index = static_cast<std::uint8_t>(character);
    return (encoding & ~1) == 0 ? &mLetters[256 * encoding + index].record : nullptr;
  }

 private:
  Letter mLetters[512];
};
static_assert(sizeof(LetterTexts::Letter) == 32);
extern LetterTexts SharedLetters;

// A handle of a StringRecord: copies share it until one of them is changed. Where there is no
// memory for a new text, std::bad_alloc is thrown, and the handle keeps the old one.
class ScriptString {
 public:
  ScriptString() = default;
  ScriptString(const char* text);  // in the default encoding
  explicit ScriptString(std::string_view text, std::int32_t encoding = DefaultEncoding);
  ScriptString(const ScriptString& other) : mRecord(other.mRecord) {
    StringRecord::AddRef(mRecord);
  }
  ScriptString(ScriptString&& other) noexcept : mRecord(other.mRecord) { other.mRecord = nullptr; }
  ~ScriptString() { StringRecord::Release(mRecord); }
  ScriptString& operator=(ScriptString other) noexcept {
    StringRecord* const record = mRecord;
    mRecord = other.mRecord;
    other.mRecord = record;
    return *this;
  }

  // A handle that shares a record of somebody else, and one that takes over a reference to it.
  static ScriptString Of(StringRecord* record) {
    StringRecord::AddRef(record);
    return Adopt(record);
  }
  static ScriptString Adopt(StringRecord* record) {
    ScriptString string;
    string.mRecord = record;
    return string;
  }

  std::int32_t Length() const { return mRecord ? mRecord->length : 0; }
  bool IsEmpty() const { return !mRecord; }
  std::int32_t GetEncoding() const { return mRecord ? mRecord->encoding : 0; }
  // Of the record, and so of all handles that share it.
  void SetEncoding(std::int32_t encoding) {
    if (mRecord) mRecord->encoding = encoding;
  }
  // Both are valid until the handle changes or ends.
  const char* CStr() const { return mRecord ? mRecord->buffer + 1 : ""; }
  std::string_view View() const {
    return mRecord ? std::string_view(mRecord->buffer + 1, mRecord->length) : std::string_view();
  }

  // A new text of `length` bytes, still to be written through WritableAt. Its encoding is unknown.
  void Allocate(std::int64_t length);
  // A copy of the text, or `length` zero bytes if it is null. Its encoding is unknown. The text may
  // be part of this string's own.
  void Assign(const char* text, std::int64_t length);
  // In place while nobody shares the text. It gets more room than it needs, so that a text that is
  // put together from many pieces is copied only now and then.
  void Append(std::string_view text);

  // Where the byte at `index`, 0 to Length(), can be changed; the other handles keep the old text.
  // The address is valid until the handle is copied.
  char* WritableAt(std::int32_t index);

  // The record with one more reference, which the caller owns.
  StringRecord* Share() const {
    StringRecord::AddRef(mRecord);
    return mRecord;
  }
  // The record itself: the same for two handles means that they share it.
  const StringRecord* Record() const { return mRecord; }

  // Byte by byte; names are compared by EqualNames.
  friend bool operator==(const ScriptString& a, const ScriptString& b) {
    return a.mRecord == b.mRecord || a.View() == b.View();
  }

 private:
  StringRecord* mRecord = nullptr;
};

// Parts of a text. Positions count bytes from 0; what lies outside the text is left out. The whole
// of it is the text itself, shared.
ScriptString ScriptStringLeft(const ScriptString& text, std::int32_t length);
ScriptString ScriptStringRight(const ScriptString& text, std::int32_t length);
ScriptString ScriptStringMid(const ScriptString& text, std::int32_t start, std::int32_t length);
ScriptString ScriptStringMidFrom(const ScriptString& text, std::int32_t start);

ScriptString ScriptStringConcat(const ScriptString& a, const ScriptString& b);
ScriptString ScriptStringAppendChar(const ScriptString& text, std::uint8_t character);

// The encoding of a text that is joined from two.
std::uint32_t CombineEncodings(std::uint32_t a, std::uint32_t b);

// Numbers always have a point, whatever the machine's settings.
ScriptString IntegerToString(std::int32_t value);
ScriptString DoubleToString(double value, bool scientific = false);
// The decimal number at the start, after blanks and a sign; 0 without one. Too large a number
// wraps.
std::int32_t ParseInteger(const char* text);

// The upper-case form of each byte in the encoding of the language's names.
extern const std::uint8_t StringUpperCaseTable[256];

// -1, 0 or 1; letter case counts for nothing. A text sorts after each of its beginnings.
int CompareNoCase(std::string_view a, std::string_view b);
// As names: letter case counts for nothing.
bool EqualNames(std::string_view a, std::string_view b);
