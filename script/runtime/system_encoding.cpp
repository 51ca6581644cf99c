#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <limits>
#include <utility>
#include <vector>

#include "platform/ascii.h"
#include "platform/locale_profile.h"
#include "platform/number_text.h"
#include "script/runtime/byte_ranges.h"
#include "script/runtime/number_format.h"
#include "script/runtime/text_encoding.h"

// Offsets count bytes from 0, positions characters from 1.
namespace {

constexpr std::int64_t kNotFound = -1;

const platform::CodePage& GetCodePage() {
  return *platform::GetLocaleProfile().codePage;
}

std::uint8_t ByteAt(std::string_view text, std::int64_t offset) {
  return static_cast<std::uint8_t>(text[offset]);
}

// 1, or 2 for a lead byte with one behind it.
std::int64_t CharacterLength(const platform::CodePage& page, std::string_view text,
                             std::int64_t offset) {
  return page.isLeadByte[ByteAt(text, offset)] && offset + 1 < std::ssize(text) ? 2 : 1;
}

// Where the character at this position begins. Behind the last one, it is the text's length; the
// offset of position 0 and below is negative.
std::int64_t OffsetOf(std::string_view text, std::int64_t position) {
  const platform::CodePage& page = GetCodePage();
  const std::int64_t index = position - 1;
  if (!page.isDoubleByte || index < 0) return std::min<std::int64_t>(index, std::ssize(text));
  std::int64_t offset = 0;
  for (std::int64_t i = 0; i < index && offset < std::ssize(text); i++) {
    offset += CharacterLength(page, text, offset);
  }
  return offset;
}

std::int64_t CountCharacters(std::string_view text) {
  const platform::CodePage& page = GetCodePage();
  if (!page.isDoubleByte) return std::ssize(text);
  std::int64_t count = 0;
  for (std::int64_t offset = 0; offset < std::ssize(text); count++) {
    offset += CharacterLength(page, text, offset);
  }
  return count;
}

// Whether the text, at the start of a character, goes on with `find`, case aside.
bool Matches(const platform::CodePage& page, const char* text, std::string_view find) {
  for (std::size_t i = 0; i < find.size(); i++) {
    const auto a = static_cast<std::uint8_t>(text[i]);
    const auto b = static_cast<std::uint8_t>(find[i]);
    if (page.upperCase[a] != page.upperCase[b]) return false;
    if (page.isLeadByte[a] && i + 1 < find.size()) {
      i++;
      if (text[i] != find[i]) return false;
    }
  }
  return true;
}

// What the bytes of a text count as in a search. Second bytes of a character are equal to no
// others.
class SearchUnits {
 public:
  explicit SearchUnits(const platform::CodePage& page) : mPage(page) {}

  std::uint16_t Next(char c) {
    const auto byte = static_cast<std::uint8_t>(c);
    const bool isSecond = std::exchange(mIsSecond, !mIsSecond && mPage.isLeadByte[byte]);
    return isSecond ? 0x100 | byte : mPage.upperCase[byte];
  }

 private:
  const platform::CodePage& mPage;
  bool mIsSecond = false;
};

// FindOffset for long texts, which could be compared nearly to their end at every place of the
// other one. After a difference this goes on with the longest beginning that fits there, as Knuth,
// Morris and Pratt do it.
std::int64_t FindLongText(std::string_view text, std::string_view find, std::int64_t from) {
  const platform::CodePage& page = GetCodePage();
  std::vector<std::uint16_t> wanted(find.size());
  SearchUnits findUnits(page);
  for (std::size_t i = 0; i < find.size(); i++) wanted[i] = findUnits.Next(find[i]);

  // How much of the beginning the first i + 1 units end with, themselves aside.
  std::vector<std::uint32_t> repeated(find.size());
  const auto match = [&](std::uint32_t length, std::uint16_t unit) {
    while (length > 0 && wanted[length] != unit) length = repeated[length - 1];
    return length + (wanted[length] == unit);
  };
  for (std::size_t i = 1; i < find.size(); i++) repeated[i] = match(repeated[i - 1], wanted[i]);

  SearchUnits textUnits(page);
  std::uint32_t length = 0;
  for (std::int64_t end = from; end < std::ssize(text);) {
    length = match(length, textUnits.Next(text[end++]));
    if (length == find.size()) return end - std::ssize(find);
  }
  return kNotFound;
}

// Whether a search for the text may as well heed the case of letters: it has none.
bool HasNoLetters(const platform::CodePage& page, std::string_view text) {
  return std::all_of(text.begin(), text.end(), [&](char c) {
    const auto byte = static_cast<std::uint8_t>(c);
    return page.upperCase[byte] == byte && page.lowerCase[byte] == byte;
  });
}

// FindOffset for a long text of single bytes. The byte under the last one of `find` tells how far
// it can be moved at least, as Horspool does it.
std::int64_t FindBySkipping(const platform::CodePage& page, std::string_view text,
                            std::string_view find, std::int64_t from) {
  if (HasNoLetters(page, find)) {
    const void* const found =
        memmem(text.data() + from, text.size() - from, find.data(), find.size());
    return found ? static_cast<const char*>(found) - text.data() : kNotFound;
  }
  const std::size_t end = find.size() - 1;
  std::array<std::uint8_t, 256> skips;  // by upper-case letter
  skips.fill(static_cast<std::uint8_t>(find.size()));
  for (std::size_t i = 0; i < end; i++) {
    skips[page.upperCase[ByteAt(find, i)]] = static_cast<std::uint8_t>(end - i);
  }
  const std::uint8_t wanted = page.upperCase[ByteAt(find, end)];
  for (std::size_t offset = from; offset + end < text.size();) {
    const std::uint8_t last = page.upperCase[ByteAt(text, offset + end)];
    if (last == wanted && Matches(page, text.data() + offset, find)) return offset;
    offset += skips[last];
  }
  return kNotFound;
}

// The next place at or after the offset where `find`, which isn't empty, stands.
std::int64_t FindOffset(std::string_view text, std::string_view find, std::int64_t from) {
  constexpr std::size_t kLongText = 64;
  constexpr std::int64_t kWorthSkipping = 256;  // more than a table costs
  const platform::CodePage& page = GetCodePage();
  const std::int64_t last = std::ssize(text) - std::ssize(find);
  from = std::max<std::int64_t>(from, 0);
  if (from > last) return kNotFound;
  if (find.size() > kLongText) return FindLongText(text, find, from);
  if (!page.isDoubleByte && find.size() > 1 && last - from >= kWorthSkipping) {
    return FindBySkipping(page, text, find, from);
  }
  const std::uint8_t first = page.upperCase[ByteAt(find, 0)];
  for (std::int64_t offset = from; offset <= last;) {
    if (page.upperCase[ByteAt(text, offset)] == first &&
        Matches(page, text.data() + offset, find)) {
      return offset;
    }
    offset += page.isDoubleByte ? CharacterLength(page, text, offset) : 1;
  }
  return kNotFound;
}

// A copy in which each character of one byte is what `convert` makes of it.
template <class Convert>
ScriptString Converted(const ScriptString& text, Convert convert) {
  const platform::CodePage& page = GetCodePage();
  ScriptString copy;
  copy.Assign(text.CStr(), text.Length());
  char* const bytes = copy.WritableAt(0);
  for (std::int64_t offset = 0; offset < copy.Length();) {
    const std::int64_t length = CharacterLength(page, text.View(), offset);
    const std::uint8_t byte = ByteAt(text.View(), offset);
    const std::uint8_t converted = convert(page, byte, length == 2);
    if (length == 1) bytes[offset] = static_cast<char>(converted);
    offset += length;
  }
  return copy;
}

std::int64_t FirstNotBlank(const ScriptString& text) {
  const platform::CodePage& page = GetCodePage();
  std::int64_t offset = 0;
  while (offset < text.Length() && page.isBlank[ByteAt(text.View(), offset)]) offset++;
  return offset;
}

// The offset behind the last character that isn't blank.
std::int64_t EndOfNotBlank(const ScriptString& text) {
  const platform::CodePage& page = GetCodePage();
  const std::string_view bytes = text.View();
  std::int64_t end = std::ssize(bytes);
  if (!page.isDoubleByte) {
    while (end > 0 && page.isBlank[ByteAt(bytes, end - 1)]) end--;
    return end;
  }
  end = 0;  // the second byte of a character may look like a blank, so it takes a walk
  for (std::int64_t offset = 0; offset < std::ssize(bytes);) {
    const std::int64_t length = CharacterLength(page, bytes, offset);
    const bool isBlank = length == 1 && page.isBlank[ByteAt(bytes, offset)];
    offset += length;
    if (!isBlank) end = offset;
  }
  return end;
}

// The fields of a text that a script looks up again and again, found without searching from the
// text's beginning each time.
class Fields {
 public:
  Fields() = default;
  Fields(const ScriptString& text, const ScriptString& separator)
      : mText(text), mSeparator(separator) {}

  bool AreOf(const StringRecord* text) const { return mText.Record() == text; }
  bool AreDividedBy(const ScriptString& separator) const { return mSeparator == separator; }
  // Whether nobody else has the text any more.
  bool AreLeft() const { return !mText.IsEmpty() && mText.Record()->references == 1; }

  std::int32_t Count() {
    if (mCount == 0) GoTo(std::numeric_limits<std::int32_t>::max());
    return mCount;
  }
  ScriptString Get(std::int32_t index) {
    if (!GoTo(index)) return {};
    const std::int64_t end = FindOffset(mText.View(), mSeparator.View(), mOffset);
    return ByteRange(mText, mOffset, end == kNotFound ? mText.Length() : end);
  }

 private:
  static constexpr std::int32_t kInterval = 16;

  // False if there are fewer.
  bool GoTo(std::int32_t index);

  ScriptString mText;
  ScriptString mSeparator;
  std::int32_t mIndex = 1;  // of the field that was reached last, and where it begins
  std::int64_t mOffset = 0;
  std::vector<std::int32_t> mStarts;  // of the fields 17, 33, 49 ..., as far as they are known
  std::int32_t mCount = 0;            // 0 as long as nobody has been at the end
};

bool Fields::GoTo(std::int32_t index) {
  if (mCount > 0 && index > mCount) return false;
  const std::int32_t known = std::min<std::int32_t>((index - 1) / kInterval, std::ssize(mStarts));
  if (index < mIndex || mIndex <= known * kInterval) {
    mIndex = known * kInterval + 1;
    mOffset = known == 0 ? 0 : mStarts[known - 1];
  }
  while (mIndex < index) {
    const std::int64_t end = FindOffset(mText.View(), mSeparator.View(), mOffset);
    if (end == kNotFound) {
      mCount = mIndex;
      return false;
    }
    mOffset = end + mSeparator.Length();
    mIndex++;
    if (mIndex == kInterval * (std::ssize(mStarts) + 1) + 1) {
      mStarts.push_back(static_cast<std::int32_t>(mOffset));
    }
  }
  return true;
}

// Several texts are remembered, since loops over lines have loops over their fields inside. The
// least valuable one makes room for a new one. A text is worth its length, and what has been thrown
// away up to its last use: so a long one is searched again only after as much work on others.
struct RememberedFields {
  Fields fields;
  std::int64_t value = 0;
};
std::array<RememberedFields, 8> remembered;
std::int64_t valueThrownAway;

Fields& FieldsOf(const ScriptString& text, const ScriptString& separator) {
  auto found = std::find_if(remembered.begin(), remembered.end(), [&](const auto& each) {
    return each.fields.AreOf(text.Record()) && each.fields.AreDividedBy(separator);
  });
  if (found == remembered.end()) {
    for (RememberedFields& each : remembered) {
      if (each.fields.AreLeft()) each = {};
    }
    found = std::min_element(remembered.begin(), remembered.end(),
                             [](const auto& a, const auto& b) { return a.value < b.value; });
    valueThrownAway = std::max(valueThrownAway, found->value);
    found->fields = Fields(text, separator);
  }
  found->value = valueThrownAway + text.Length();
  return found->fields;
}

// Digits of the base up to the end of the text; all other characters are passed over.
double ParseDigits(std::string_view text, std::uint32_t base) {
  std::uint32_t value = 0;
  for (const char c : text) {
    const char letter = platform::ToUpper(c);
    const std::uint32_t digit = platform::IsDigit(c)             ? c - '0'
                                : letter >= 'A' && letter <= 'F' ? letter - 'A' + 10
                                                                 : base;
    if (digit < base) value = value * base + digit;
  }
  return static_cast<std::int32_t>(value);
}

// The first `most` occurrences of `find`.
ScriptString ReplaceOccurrences(const ScriptString& text, const ScriptString& find,
                                const ScriptString& replacement, std::int64_t most) {
  if (text.IsEmpty() || find.IsEmpty()) return text;
  const std::string_view source = text.View();
  std::int64_t count = 0;
  for (std::int64_t offset = 0; count < most; count++) {
    offset = FindOffset(source, find.View(), offset);
    if (offset == kNotFound) break;
    offset += find.Length();
  }
  if (count == 0) return text;

  ScriptString result;
  result.Allocate(source.size() + count * (std::int64_t{replacement.Length()} - find.Length()));
  if (result.IsEmpty()) return result;
  char* place = result.WritableAt(0);
  std::int64_t copied = 0;
  for (; count > 0; count--) {
    const std::int64_t offset = FindOffset(source, find.View(), copied);
    place = std::copy(source.begin() + copied, source.begin() + offset, place);
    place = std::copy_n(replacement.CStr(), replacement.Length(), place);
    copied = offset + find.Length();
  }
  std::copy(source.begin() + copied, source.end(), place);
  return result;
}

ScriptString OneCharacter(char c) {
  return ScriptString(std::string_view(&c, 1));
}

}  // namespace

std::int32_t SystemEncoding::Asc(const ScriptString& text) {
  const std::int32_t first = SingleByteEncoding::Asc(text);
  const bool hasTwoBytes = text.Length() >= 2 && GetCodePage().isLeadByte[first];
  return hasTwoBytes ? first * 256 + ByteAt(text.View(), 1) : first;
}

ScriptString SystemEncoding::Chr(std::int32_t code) {
  if (!GetCodePage().isDoubleByte || code <= 255) return SingleByteEncoding::Chr(code);
  const char bytes[] = {static_cast<char>(code >> 8), static_cast<char>(code)};
  return ScriptString(std::string_view(bytes, 2), 0);
}

std::int32_t SystemEncoding::Len(const ScriptString& text) {
  return static_cast<std::int32_t>(CountCharacters(text.View()));
}

ScriptString SystemEncoding::Left(const ScriptString& text, std::int32_t count) {
  return ByteRange(text, 0, OffsetOf(text.View(), std::int64_t{count} + 1));
}

ScriptString SystemEncoding::Right(const ScriptString& text, std::int32_t count) {
  if (count <= 0) return {};
  return ByteRange(text, OffsetOf(text.View(), CountCharacters(text.View()) - count + 1),
                   text.Length());
}

ScriptString SystemEncoding::Mid(const ScriptString& text, std::int32_t start, std::int32_t count) {
  if (count <= 0) return {};
  if (!GetCodePage().isDoubleByte) return SingleByteEncoding::Mid(text, start, count);
  const std::string_view bytes = text.View();
  const std::int64_t from = OffsetOf(bytes, start);
  const std::int64_t behind = std::int64_t{start} + count;
  // From the start on, so that a loop over a long text needn't count from its beginning twice.
  const std::int64_t end =
      from < 0 ? OffsetOf(bytes, behind) : from + OffsetOf(bytes.substr(from), behind - start + 1);
  return ByteRange(text, from, end);
}

ScriptString SystemEncoding::MidToEnd(const ScriptString& text, std::int32_t start) {
  return ByteRange(text, OffsetOf(text.View(), start), text.Length());
}

std::int32_t SystemEncoding::InStr(std::int32_t start, const ScriptString& text,
                                   const ScriptString& find) {
  if (text.IsEmpty()) return 0;
  const bool isDoubleByte = GetCodePage().isDoubleByte;
  if (find.IsEmpty()) {
    if (!isDoubleByte) return start;
    return start < 1 ? 0 : std::min(start, Len(text));
  }
  const std::int64_t offset = FindOffset(text.View(), find.View(), OffsetOf(text.View(), start));
  if (offset == kNotFound) return 0;
  return static_cast<std::int32_t>(isDoubleByte ? CountCharacters(text.View().substr(0, offset)) + 1
                                                : offset + 1);
}

std::int32_t SystemEncoding::InStrFromStart(const ScriptString& text, const ScriptString& find) {
  return InStr(1, text, find);
}

std::int32_t SystemEncoding::CountFields(const ScriptString& text, const ScriptString& separator) {
  if (text.IsEmpty()) return 0;
  if (separator.IsEmpty()) return 1;
  return FieldsOf(text, separator).Count();
}

ScriptString SystemEncoding::NthField(const ScriptString& text, const ScriptString& separator,
                                      std::int32_t index) {
  if (text.IsEmpty() || separator.IsEmpty() || index < 1) return {};
  return FieldsOf(text, separator).Get(index);
}

void SystemEncoding::ForgetFields() {
  remembered = {};
  valueThrownAway = 0;
}

void SystemEncoding::ForgetFields(const StringRecord* text) {
  for (RememberedFields& each : remembered) {
    if (each.fields.AreOf(text)) each = {};
  }
}

ScriptString SystemEncoding::Replace(const ScriptString& text, const ScriptString& find,
                                     const ScriptString& replacement) {
  return ReplaceOccurrences(text, find, replacement, 1);
}

ScriptString SystemEncoding::ReplaceAll(const ScriptString& text, const ScriptString& find,
                                        const ScriptString& replacement) {
  return ReplaceOccurrences(text, find, replacement, text.Length());
}

ScriptString SystemEncoding::Lowercase(const ScriptString& text) {
  return Converted(text, [](const platform::CodePage& page, std::uint8_t byte, bool) {
    return page.lowerCase[byte];
  });
}

ScriptString SystemEncoding::Uppercase(const ScriptString& text) {
  return Converted(text, [](const platform::CodePage& page, std::uint8_t byte, bool) {
    return page.upperCase[byte];
  });
}

ScriptString SystemEncoding::Titlecase(const ScriptString& text) {
  bool isWordStart = true;
  return Converted(text, [&](const platform::CodePage& page, std::uint8_t byte, bool hasTwoBytes) {
    const bool isFirst = isWordStart;
    isWordStart = !hasTwoBytes && page.isBlank[byte];
    return isFirst ? page.upperCase[byte] : page.lowerCase[byte];
  });
}

ScriptString SystemEncoding::LTrim(const ScriptString& text) {
  return ByteRange(text, FirstNotBlank(text), text.Length());
}

ScriptString SystemEncoding::RTrim(const ScriptString& text) {
  return ByteRange(text, 0, EndOfNotBlank(text));
}

ScriptString SystemEncoding::Trim(const ScriptString& text) {
  return ByteRange(text, FirstNotBlank(text), EndOfNotBlank(text));
}

std::int32_t SystemEncoding::Compare(const ScriptString& a, const ScriptString& b) {
  if (a.Record() == b.Record()) return 0;
  return platform::CompareTextIgnoringCase(a.CStr(), a.Length(), b.CStr(), b.Length());
}

std::int32_t SystemEncoding::StrComp(const ScriptString& a, const ScriptString& b,
                                     std::int32_t mode) {
  if (mode != 0) return platform::CompareText(a.CStr(), a.Length(), b.CStr(), b.Length());
  const int order = a.View().compare(b.View());  // of unsigned bytes
  return (order > 0) - (order < 0);
}

ScriptString SystemEncoding::Str(double value) {
  constexpr std::int32_t kDigits = 7;
  const bool isShort = std::fabs(value) <= 1e6;
  if (isShort && value == static_cast<std::int32_t>(value)) {
    return IntegerToString(static_cast<std::int32_t>(value));
  }
  return NumberToText(value, Notation::kAutomatic, kDigits);
}

ScriptString SystemEncoding::CStr(double value) {
  return Replace(Str(value), ".", OneCharacter(platform::GetLocaleProfile().decimalSeparator));
}

double SystemEncoding::Val(const ScriptString& text) {
  const std::string_view bytes = text.View();
  if (bytes.size() < 2 || bytes[0] != '&') return platform::ParseDouble(bytes);
  const std::string_view digits = bytes.substr(2);
  switch (platform::ToUpper(bytes[1])) {
    case 'H':
      return ParseDigits(digits, 16);
    case 'O':
      return ParseDigits(digits, 8);
    case 'B':
      return ParseDigits(digits, 2);
    default:
      return 0;
  }
}

double SystemEncoding::CDbl(const ScriptString& text) {
  const platform::LocaleProfile& profile = platform::GetLocaleProfile();
  const ScriptString digits = ReplaceAll(text, OneCharacter(profile.thousandsSeparator), {});
  return Val(ReplaceAll(digits, OneCharacter(profile.decimalSeparator), "."));
}
