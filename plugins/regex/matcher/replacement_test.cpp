/*
 * Checks the expansion of replacement patterns on its own, then whole replacements in a text. For
 * the first, a match in a fixed text is expanded as a caller has to do it: measure, reserve,
 * write. For the second, fixed cases pin down the text and the position after a run over all
 * matches, and random texts compare such a run with single replacements that each search a text
 * built anew. The single steps are the model: the run, which puts just the end of the finished
 * text before the rest, must give the same.
 */
#include "plugins/regex/matcher/replacement.h"

#include <gtest/gtest.h>

#include <random>

namespace {

std::unique_ptr<CompiledPattern> Compile(const std::string& pattern, int flags = 0) {
  std::string error;
  auto result = CompiledPattern::Compile(pattern, LineEndType::kCrOrLf, flags, 0, error);
  EXPECT_TRUE(result) << pattern << ": " << error;
  return result;
}

// The expansion for the first match of `search` in `text`.
std::string Expand(std::string_view replacement, const std::string& search, std::string_view text) {
  MatchOffsets offsets;
  const int groups = Compile(search)->Match(text, 0, offsets);
  EXPECT_GT(groups, 0);
  const MatchedText match{text.data(), offsets, groups, text.substr(0, offsets[0]),
                          text.substr(offsets[1])};
  // WriteReplacement knows no bounds, so the string must have its full length first. Were the
  // measured length too large, the NULs left at the end would make the comparison fail.
  std::string expansion(ReplacementLength(replacement, match), '\0');
  WriteReplacement(expansion.data(), replacement, match, '\r');
  return expansion;
}

TEST(Replacement, Syntax) {
  using namespace std::string_literals;
  struct Case {
    std::string replacement, search, expansion;
  };
  // Some results are numbers cut to a byte: \1234 has too many digits for a group, and octal 1234
  // is 0x29C, which leaves 0x9C; \x-BF is 0 - 0xBF, which leaves 0x41, an A. $4294967296 must not
  // wrap around to $0.
  const Case cases[] = {
      {"[$&]", "abc", "[abc]"},
      {"$'", "abc", "456"},
      {"$`", "abc", "123"},
      {"<$1$2$10>", "a(b)c", "<b>"},
      {"$0\\0\\1", "a(b)c", "abcabcb"},
      {"<$1\\1>", "(x)?a(b)", "<>"},
      {"<$4294967295$99999999999$4294967296>", "a", "<>"},
      {"\\1", "a", "\x01"},
      {"\\10", "(a)(b)", "\x08"},
      {"\\12", "(1)(2)(3)(a)(b)(c)(4)(5)(6)()()()", ""},
      {"\\12", "a", "\n"},
      {"\\123\\1234", "(a)", "S\x9C"},
      {"\\8\\9", "a", "\0008\0009"s},
      {"ab$", "a", "ab"},
      {"ab\\", "a", "ab"},
      {"ab\\c", "a", "ab"},
      {"<$x$$>", "a", "<>"},
      {"\\q\\\\\\$\\&", "a", "q\\$&"},
      {"\\cA\\ca\\C@", "a", "\x01!\0"s},
      {"\\x41\\X 0x42\\x-1\\x-BF\\xg\\x0xg\\x141", "a", "AB\xFF\x41\0g\0xgA"s},
      {"\\f\\n\\r\\t", "a", "\f\r\r\t"},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(Expand(c.replacement, c.search, "123abc456"), c.expansion) << c.replacement;
  }
}

struct Replacement {
  std::string text;
  int position;
  bool operator==(const Replacement&) const = default;
};

void PrintTo(const Replacement& r, std::ostream* out) {
  *out << testing::PrintToString(r.text) << " at " << r.position;
}

Replacement ReplaceAll(const CompiledPattern& pattern, const std::string& text, int start,
                       const std::string& replacement) {
  const auto replaced = ReplaceMatches(pattern, text, start, replacement, '\n', true);
  // Without a match the text and the start come back unchanged, as from ReplaceStepByStep, so that
  // both can be compared.
  return replaced ? Replacement{replaced->text, replaced->position} : Replacement{text, start};
}

TEST(Replacement, ReplacesAll) {
  struct Case {
    std::string search, text;
    int start;
    std::string replacement;
    Replacement expected;
  };
  // In the case with $` and $', b in abcd becomes <abcd>, then c sees a<abcd> before it and d
  // behind it and becomes <a<abcd>d>. That ends at byte 7 + 10 = 17.
  const Case cases[] = {
      {"a", "aaa", 0, "aa", {"aaaaaa", 6}},
      {"a", "aaab", 1, "", {"ab", 1}},
      {"x*", "abxx", 0, "-", {"-abxx", 1}},
      {"x", "abc", 1, "-", {"abc", 1}},
      {"(b)|c",
       "abcd",
       0,
       "<$`$1$'>",
       {"a<abcd>"
        "<a<abcd>d>d",
        17}},
      // Every search sees the text as the last replacement left it.
      {"^a", "aaab", 0, "", {"b", 0}},
      {"\\ba", "aaab", 0, "", {"b", 0}},
      {"(?<=b)a", "baaa", 0, "b", {"bbbb", 4}},
      {"(?<=\\Ka)", "aaa", 0, "a", {"aaa", 1}},
      {"(?=ab\\K)", "ab", 0, "x", {"ab", 0}},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(ReplaceAll(*Compile(c.search), c.text, c.start, c.replacement), c.expected)
        << c.search;
  }
}

// The same one match at a time, each time in a fresh text.
Replacement ReplaceStepByStep(const CompiledPattern& pattern, std::string text, int start,
                              const std::string& replacement) {
  while (true) {
    MatchOffsets offsets;
    // ReplaceMatches doesn't tell whether the match was empty, so the same search is made here
    // first. The loop must stop after an empty match because the run over all matches does.
    const bool empty = pattern.Match(text, start, offsets) > 0 && offsets[0] == offsets[1];
    const auto replaced = ReplaceMatches(pattern, text, start, replacement, '\n', false);
    if (!replaced) return {text, start};
    text = replaced->text;
    start = replaced->position;
    if (empty) return {text, start};
  }
}

TEST(Replacement, OnePassGivesWhatStepsGive) {
  const char* const kPatterns[] = {
      "a",         "^a",          "a$",          "^.",           "\\ba",
      "\\Ba.",     "(?<=a)b",     "(?<!ab)[ab]", "(?<=(a)b)b?a", "(?<=(?<=a)b)a",
      "(?<=^ab)a", "(?<=^ab?)|b", "\\Ga",        "\\Aa",         "(?<=a\xC3\xA9)a",
      "(a)|b\\n",  "\\w\\b",      "(?<=\\bab)a", "[^a]+",        "(?<=\\A.)a"};
  // \xE9 inserts a byte that is no valid UTF-8 by itself. With PCRE_UTF8 both ways must stop after
  // it.
  const char* const kReplacements[] = {"", "a", "b\\n", "$1b", "ab$&", "\xC3\xA9", "\\xE9", "$`"};
  const char* const kCharacters[] = {"a", "a", "b", "\n", "\r", "\xC3\xA9"};
  // The fixed seed gives the same texts in every run, so a failure can be repeated.
  std::mt19937 random(1);
  for (const char* search : kPatterns) {
    for (int flags : {0, PCRE_MULTILINE, PCRE_MULTILINE | PCRE_UTF8}) {
      std::string error;
      const auto pattern = CompiledPattern::Compile(search, LineEndType::kCrOrLf, flags, 0, error);
      if (!pattern) continue;  // a look-behind of no fixed length
      for (int i = 0; i < 100; ++i) {
        std::string text;
        for (int n = random() % 10; n > 0; --n) text += kCharacters[random() % 6];
        const std::string replacement = kReplacements[random() % 8];
        ASSERT_EQ(ReplaceAll(*pattern, text, 0, replacement),
                  ReplaceStepByStep(*pattern, text, 0, replacement))
            << search << " by " << replacement << " in " << testing::PrintToString(text)
            << ", flags " << flags;
      }
    }
  }
}

}  // namespace
