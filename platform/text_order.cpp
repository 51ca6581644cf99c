#include "platform/text_order.h"

#include <algorithm>
#include <string_view>
#include <type_traits>

#include "platform/locale_profile.h"

namespace platform {

namespace {

enum Accent : std::uint8_t {
  kPlain,
  kAcute,
  kGrave,
  kCircumflex,
  kDiaeresis,
  kCaron,
  kTilde,
  kRing,
  kCedilla,
  kStroke,
  kHook,
  kLigature,
  kRaised,
};

// Signs in their order; controls come before and digits after them.
constexpr std::string_view kSigns =
    " !\"#$%&()*,./:;?@[\\]^_`{|}~"
    "\xA1\xA6\xA8\xAF\xB4\xB8\xBF\x88\x98"           // ¡ ¦ ¨ ¯ ´ ¸ ¿ ˆ ˜
    "\x91\x82\x93\x94\x84\x8B\x9B\xAB\xBB"           // ‘ ‚ “ ” „ ‹ › « »
    "+<=>\xB1\xD7\xF7"                               // + < = > ± × ÷
    "\xA2\xA3\xA4\xA5\x80"                           // ¢ £ ¤ ¥ €
    "\xA7\xA9\xAC\xAE\xB0\xB5\xB6\xB7"               // § © ¬ ® ° µ ¶ ·
    "\x86\x87\x95\x85\x89\x96\x97\x99\xBC\xBD\xBE";  // † ‡ • … ‰ – — ™ ¼ ½ ¾

// Left out of the first comparison: apostrophe, hyphen, curly apostrophe, soft hyphen.
constexpr std::string_view kIgnored = "'-\x92\xAD";

// Bytes that sort as other letters with an accent; each has the case of its base letter.
struct AccentedLetters {
  Accent accent;
  std::string_view letters;
  std::string_view bases;
  std::string_view secondBases = {};
};

constexpr AccentedLetters kAccented[] = {
    {kAcute, "\xC1\xE1\xC9\xE9\xCD\xED\xD3\xF3\xDA\xFA\xDD\xFD", "AaEeIiOoUuYy"},
    {kGrave, "\xC0\xE0\xC8\xE8\xCC\xEC\xD2\xF2\xD9\xF9", "AaEeIiOoUu"},
    {kCircumflex, "\xC2\xE2\xCA\xEA\xCE\xEE\xD4\xF4\xDB\xFB", "AaEeIiOoUu"},
    {kDiaeresis, "\xC4\xE4\xCB\xEB\xCF\xEF\xD6\xF6\xDC\xFC\x9F\xFF", "AaEeIiOoUuYy"},
    {kCaron, "\x8A\x9A\x8E\x9E", "SsZz"},
    {kTilde, "\xC3\xE3\xD1\xF1\xD5\xF5", "AaNnOo"},
    {kRing, "\xC5\xE5", "Aa"},
    {kCedilla, "\xC7\xE7", "Cc"},
    {kStroke, "\xD0\xF0\xD8\xF8", "DdOo"},                              // Ð ð Ø ø
    {kHook, "\x83", "f"},                                               // ƒ
    {kLigature, "\xC6\xE6\x8C\x9C\xDE\xFE\xDF", "AaOoTts", "eeeehhs"},  // Æ æ Œ œ Þ þ ß
    {kRaised, "\xAA\xBA\xB9\xB2\xB3\xA0", "ao123 "},  // ª º ¹ ² ³, no-break space
};

constexpr std::uint8_t Index(char c) {
  return static_cast<std::uint8_t>(c);
}

constexpr TextOrder MakeWesternOrder() {
  TextOrder order{};
  std::uint8_t next = 1;
  // Controls, and the codes that the code page leaves free.
  for (int i = 0; i < 32; i++) order[i].base = next++;
  for (const char c : {'\x7F', '\x81', '\x8D', '\x8F', '\x90', '\x9D'}) {
    order[Index(c)].base = next++;
  }
  for (const char c : kSigns) order[Index(c)].base = next++;
  for (char c = '0'; c <= '9'; c++) order[Index(c)].base = next++;
  for (char c = 'a'; c <= 'z'; c++) {
    order[Index(c)].base = next;
    order[Index(c) - 'a' + 'A'] = {.base = next, .letterCase = 1};
    next++;
  }
  for (const AccentedLetters& group : kAccented) {
    for (std::size_t i = 0; i < group.letters.size(); i++) {
      LetterOrder& letter = order[Index(group.letters[i])];
      letter = order[Index(group.bases[i])];
      letter.accent = group.accent;
      if (!group.secondBases.empty()) letter.secondBase = order[Index(group.secondBases[i])].base;
    }
  }
  return order;
}

constexpr bool LeavesOutOnlyIgnored(const TextOrder& order) {
  for (int i = 0; i < 256; i++) {
    const bool isIgnored = kIgnored.find(static_cast<char>(i)) != std::string_view::npos;
    if ((order[i].base == 0) != isIgnored) return false;
  }
  return true;
}
static_assert(LeavesOutOnlyIgnored(MakeWesternOrder()));

// Walks through the base letters of a text: none, one or two for each byte.
class BaseLetters {
 public:
  BaseLetters(const TextOrder& order, const char* text, std::uint32_t length)
      : mOrder(order), mNext(text), mEnd(text + length) {}

  // The next base letter, 0 at the end of the text.
  std::uint8_t Next() {
    if (mSecondBase != 0) {
      const std::uint8_t base = mSecondBase;
      mSecondBase = 0;
      return base;
    }
    while (mNext != mEnd) {
      mLetter = &mOrder[Index(*mNext++)];
      if (mLetter->base != 0) {
        mSecondBase = mLetter->secondBase;
        return mLetter->base;
      }
    }
    return 0;
  }

  // What the last base letter came from.
  const LetterOrder& Letter() const { return *mLetter; }

 private:
  const TextOrder& mOrder;
  const char* mNext;
  const char* mEnd;
  const LetterOrder* mLetter = nullptr;
  std::uint8_t mSecondBase = 0;
};

int Sign(int difference) {
  return (difference > 0) - (difference < 0);
}

struct CaseCounts {
  std::uint8_t operator()(char c) const { return Index(c); }
};
struct CaseIgnored {
  const CodePage& codePage;
  std::uint8_t operator()(char c) const { return codePage.upperCase[Index(c)]; }
};

// `fold` gives what a byte counts as.
template <class Fold>
int Compare(const char* a, std::uint32_t aLength, const char* b, std::uint32_t bLength, Fold fold) {
  const std::uint32_t shorter = std::min(aLength, bLength);
  std::uint32_t same = 0;
  while (same < shorter && fold(a[same]) == fold(b[same])) same++;
  if (same == shorter) return (aLength > bLength) - (aLength < bLength);

  const TextOrder& order = *GetLocaleProfile().textOrder;
  // Mostly the first letters tell.
  const std::uint8_t aFirst = order[Index(a[same])].base;
  const std::uint8_t bFirst = order[Index(b[same])].base;
  if (aFirst != bFirst && aFirst != 0 && bFirst != 0) return aFirst < bFirst ? -1 : 1;
  BaseLetters aLetters(order, a + same, aLength - same);
  BaseLetters bLetters(order, b + same, bLength - same);
  int byAccent = 0;
  int byCase = 0;
  for (;;) {
    const std::uint8_t aBase = aLetters.Next();
    const std::uint8_t bBase = bLetters.Next();
    if (aBase != bBase) return aBase < bBase ? -1 : 1;
    if (aBase == 0) break;
    const LetterOrder& aLetter = aLetters.Letter();
    const LetterOrder& bLetter = bLetters.Letter();
    if (byAccent == 0) byAccent = Sign(aLetter.accent - bLetter.accent);
    if constexpr (std::is_same_v<Fold, CaseCounts>) {
      if (byCase == 0) byCase = Sign(aLetter.letterCase - bLetter.letterCase);
    }
  }
  if (byAccent != 0) return byAccent;
  if (byCase != 0) return byCase;

  // Only bytes left out so far can differ, or bytes that the order doesn't tell apart. A text
  // without a hyphen comes before the one with it.
  const std::uint8_t aByte = fold(a[same]);
  const std::uint8_t bByte = fold(b[same]);
  const int byIgnored = (order[aByte].base == 0) - (order[bByte].base == 0);
  return byIgnored != 0 ? byIgnored : Sign(aByte - bByte);
}

}  // namespace

constinit const TextOrder kWesternOrder = MakeWesternOrder();

int CompareText(const char* a, std::uint32_t aLength, const char* b, std::uint32_t bLength) {
  return Compare(a, aLength, b, bLength, CaseCounts());
}

int CompareTextIgnoringCase(const char* a, std::uint32_t aLength, const char* b,
                            std::uint32_t bLength) {
  return Compare(a, aLength, b, bLength, CaseIgnored{*GetLocaleProfile().codePage});
}

bool HasSameBaseLetters(const char* text, std::uint32_t textLength, const char* prefix,
                        std::uint32_t prefixLength) {
  const TextOrder& order = *GetLocaleProfile().textOrder;
  BaseLetters textLetters(order, text, textLength);
  BaseLetters prefixLetters(order, prefix, prefixLength);
  while (const std::uint8_t base = prefixLetters.Next()) {
    if (textLetters.Next() != base) return false;
  }
  return true;
}

}  // namespace platform
