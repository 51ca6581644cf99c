#include "plugins/regex/matcher/replacement.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <limits>
#include <stdexcept>

#include "platform/ascii.h"

namespace {

constexpr std::uint32_t kNoNumber = std::numeric_limits<std::uint32_t>::max();

int DigitValue(char c) {
  if (platform::IsDigit(c)) return c - '0';
  return platform::IsHexDigit(c) ? platform::ToLower(c) - 'a' + 10 : 16;
}

// Reads the digits at `at` and moves past them. Too large a number gives kNoNumber.
std::uint32_t ReadDigits(std::string_view text, std::size_t& at, int base) {
  std::uint64_t number = 0;
  for (; at < text.size() && DigitValue(text[at]) < base; ++at) {
    number = std::min<std::uint64_t>(number * base + DigitValue(text[at]), kNoNumber);
  }
  return number;
}

// Reads what stands after \x as C's strtoul does: blanks, a sign and 0x may come first, and nothing
// is read if no digit follows them.
std::uint32_t ReadHexadecimal(std::string_view text, std::size_t& at) {
  std::size_t i = at;
  while (i < text.size() && platform::IsSpace(text[i])) ++i;
  const bool negative = i < text.size() && text[i] == '-';
  if (negative || (i < text.size() && text[i] == '+')) ++i;
  if (i + 2 < text.size() && text[i] == '0' && platform::ToLower(text[i + 1]) == 'x' &&
      platform::IsHexDigit(text[i + 2])) {
    i += 2;
  }
  const std::size_t firstDigit = i;
  const std::uint32_t number = ReadDigits(text, i, 16);
  if (i == firstDigit) return 0;
  at = i;
  return negative && number != kNoNumber ? 0 - number : number;
}

class LengthCounter {
 public:
  void Add(char) { Add(std::string_view("?")); }
  void Add(std::string_view text) {
    if (text.size() > kMaxLength - mLength) throw std::length_error("replacement too long");
    mLength += text.size();
  }
  std::size_t Length() const { return mLength; }

 private:
  static constexpr std::size_t kMaxLength = std::numeric_limits<std::int32_t>::max();
  std::size_t mLength = 0;
};

class Writer {
 public:
  explicit Writer(char* destination) : mDestination(destination) {}
  void Add(char c) { *mDestination++ = c; }
  void Add(std::string_view text) {
    std::copy(text.begin(), text.end(), mDestination);
    mDestination += text.size();
  }

 private:
  char* mDestination;
};

// Hands the expansion to `out` (a LengthCounter or a Writer) piece by piece.
template <class Out>
class Expansion {
 public:
  Expansion(std::string_view pattern, const MatchedText& match, char lineEnd, Out& out)
      : mPattern(pattern), mMatch(match), mLineEnd(lineEnd), mOut(out) {}

  void Run() {
    while (mAt < mPattern.size()) {
      const char c = mPattern[mAt++];
      if (c != '\\' && c != '$') {
        mOut.Add(c);
      } else if (mAt < mPattern.size()) {
        c == '$' ? AddDollarForm() : AddBackslashForm();
      }
    }
  }

 private:
  bool AtDigit() const { return platform::IsDigit(mPattern[mAt]); }

  bool IsGroup(std::uint32_t number) const {
    return number < static_cast<std::uint32_t>(mMatch.groups);
  }

  void AddGroup(std::uint32_t number) {
    const int start = mMatch.offsets[2 * number];
    const int end = mMatch.offsets[2 * number + 1];
    if (start >= 0) mOut.Add(std::string_view(mMatch.subject + start, end - start));
  }

  void AddDollarForm() {
    if (AtDigit()) {
      const std::uint32_t number = ReadDigits(mPattern, mAt, 10);
      if (IsGroup(number)) AddGroup(number);
      return;
    }
    switch (mPattern[mAt++]) {
      case '&':
        return AddGroup(0);
      case '`':
        return mOut.Add(mMatch.before);
      case '\'':
        return mOut.Add(mMatch.after);
    }
  }

  void AddBackslashForm() {
    if (AtDigit()) return AddNumber();
    const char c = mPattern[mAt++];
    switch (c) {
      case 'c':
      case 'C':
        if (mAt < mPattern.size()) mOut.Add(static_cast<char>(mPattern[mAt++] - 0x40));
        return;
      case 'x':
      case 'X':
        return mOut.Add(static_cast<char>(ReadHexadecimal(mPattern, mAt)));
      case 'f':
        return mOut.Add('\f');
      case 'n':
        return mOut.Add(mLineEnd);
      case 'r':
        return mOut.Add('\r');
      case 't':
        return mOut.Add('\t');
      default:
        return mOut.Add(c);
    }
  }

  // \12: a group, or else an octal number.
  void AddNumber() {
    std::size_t end = mAt;
    const std::uint32_t number = ReadDigits(mPattern, end, 10);
    if (end - mAt <= 2 && IsGroup(number)) {
      mAt = end;
      AddGroup(number);
    } else {
      mOut.Add(static_cast<char>(ReadDigits(mPattern, mAt, 8)));
    }
  }

  std::string_view mPattern;
  const MatchedText& mMatch;
  char mLineEnd;
  Out& mOut;
  std::size_t mAt = 0;
};

// The text that a run of replacements works on: `done`, which is finished, and the rest of the
// target behind it, which is searched next. Matches may look behind into `done`, so a copy of its
// end is kept right before the rest: the two are one subject without being copied for every match.
class Rest {
 public:
  Rest(std::string_view text, std::size_t lookBehind)
      : mLookBehind(lookBehind), mBuffer(lookBehind, '\0'), mStart(lookBehind) {
    mBuffer += text;
  }

  // The end of `done`, and the rest from the byte SearchStart() on.
  std::string_view Subject(const std::string& done, bool utf8) {
    mSearchStart = std::min(mLookBehind, done.size());
    while (utf8 && mSearchStart > 0 && IsInsideCharacter(done[done.size() - mSearchStart])) {
      --mSearchStart;
    }
    std::memcpy(&mBuffer[mStart - mSearchStart], done.data() + done.size() - mSearchStart,
                mSearchStart);
    return std::string_view(mBuffer).substr(mStart - mSearchStart);
  }

  int SearchStart() const { return mSearchStart; }

  // Drops everything before the offset `end` of the last subject.
  void DropThrough(int end) { mStart += end - mSearchStart; }

  std::string_view Text() const { return std::string_view(mBuffer).substr(mStart); }

 private:
  static bool IsInsideCharacter(char c) { return (c & 0xC0) == 0x80; }

  std::size_t mLookBehind;
  std::string mBuffer;
  std::size_t mStart;  // of the rest in mBuffer, never below mLookBehind
  std::size_t mSearchStart = 0;
};

// Whether PCRE would go on with a text into which `text` was inserted.
bool IsValidUtf8(std::string_view text) {
  static const auto anything = [] {
    std::string error;
    return CompiledPattern::Compile("", LineEndType::kLf, PCRE_UTF8, 0, error);
  }();
  MatchOffsets offsets;
  return anything->Match(text, 0, offsets) > 0;
}

}  // namespace

std::size_t ReplacementLength(std::string_view pattern, const MatchedText& match) {
  LengthCounter counter;
  Expansion(pattern, match, '\n', counter).Run();
  return counter.Length();
}

void WriteReplacement(char* destination, std::string_view pattern, const MatchedText& match,
                      char lineEnd) {
  Writer writer(destination);
  Expansion(pattern, match, lineEnd, writer).Run();
}

std::optional<ReplacedText> ReplaceMatches(const CompiledPattern& pattern, std::string_view target,
                                           int start, std::string_view replacement, char lineEnd,
                                           bool all) {
  std::string done;
  MatchOffsets offsets;

  // Moves the subject up to the end of the match to `done`, with the match replaced.
  const auto replace = [&](std::string_view subject, int from, int groups) {
    done += subject.substr(from, offsets[0] - from);
    const std::size_t length = done.size();
    MatchedText match{subject.data(), offsets, groups, done, subject.substr(offsets[1])};
    done.resize(length + ReplacementLength(replacement, match));
    match.before = std::string_view(done).substr(0, length);  // it may have moved
    WriteReplacement(done.data() + length, replacement, match, lineEnd);
    return std::string_view(done).substr(length);
  };

  const int groups = pattern.Match(target, start, offsets);
  // (?<=\Ka) finds matches that start before the search does. Replacing them would never end.
  if (groups == 0 || offsets[0] < start) return std::nullopt;
  std::string_view inserted = replace(target, 0, groups);
  const std::string_view after = target.substr(offsets[1]);
  if (!all || offsets[0] == offsets[1]) {
    const int position = done.size();
    done += after;
    return ReplacedText{std::move(done), position};
  }

  Rest rest(after, pattern.LookBehind());
  int position = done.size();
  while (!pattern.IsUtf8() || IsValidUtf8(inserted)) {
    const std::string_view subject = rest.Subject(done, pattern.IsUtf8());
    const int from = rest.SearchStart();
    const int found = pattern.MatchChecked(subject, from, offsets);
    if (found == 0 || offsets[0] < from) break;
    inserted = replace(subject, from, found);
    position = done.size();
    rest.DropThrough(offsets[1]);
    if (offsets[0] == offsets[1]) break;
  }
  done += rest.Text();
  return ReplacedText{std::move(done), position};
}
