/*
 * Compares the offsets that CompiledPattern finds with tables written by hand, with a small
 * matcher that spells out the rules for anchors, and with PCRE itself run with LF as its line end.
 * The first two go through a loop that collects where matches start; the third looks at the
 * offsets of the groups too. The remaining tests cover refused patterns, searches that end in 0,
 * and threads with little stack.
 */
#include "plugins/regex/matcher/compiled_pattern.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <algorithm>
#include <functional>
#include <iterator>
#include <random>
#include <vector>

namespace {

// A refusal is recorded as a failure with PCRE's words and null is still returned, so this is for
// patterns that must compile.
std::unique_ptr<CompiledPattern> Compile(const std::string& pattern, LineEndType type,
                                         int flags = 0, int execFlags = 0) {
  std::string error;
  auto result = CompiledPattern::Compile(pattern, type, flags, execFlags, error);
  EXPECT_TRUE(result) << pattern << ": " << error;
  return result;
}

// The start offsets of the matches found by searching on behind the start of each.
std::vector<int> MatchStarts(const CompiledPattern& pattern, std::string_view text) {
  std::vector<int> starts;
  MatchOffsets offsets;
  // Going on one byte behind the start, not at the end, also finds overlapping matches and gets
  // past empty ones: .*zoo in "a zoo" gives 0, 1 and 2.
  for (int from = 0; pattern.Match(text, from, offsets) > 0; from = offsets[0] + 1) {
    starts.push_back(offsets[0]);
    if (offsets[0] == static_cast<int>(text.size())) break;
  }
  return starts;
}

TEST(CompiledPattern, LineEnds) {
  struct Case {
    const char* pattern;
    LineEndType type;
    int flags;
    const char* text;
    std::vector<int> starts;
  };
  constexpr auto kCr = LineEndType::kCr, kLf = LineEndType::kLf, kBoth = LineEndType::kCrOrLf;
  // In "a\r\nb" CR and LF each end a line, so ^ matches at 0, between them at 2, and at 3. Without
  // PCRE_MULTILINE, $ allows for a single line end after it, which is why a$ fails on "a\r\n".
  // (*COMMIT) must end the whole search when the first line fails, although "ab" follows on the
  // second.
  const Case cases[] = {
      {"^", kBoth, PCRE_MULTILINE, "a\r\nb", {0, 2, 3}},
      {"$", kBoth, PCRE_MULTILINE, "a\r\nb", {1, 2, 4}},
      {"^", kLf, PCRE_MULTILINE, "a\n", {0, 2}},
      {"^", kCr, PCRE_MULTILINE, "a\nb", {0}},
      {"$", kBoth, 0, "a\r", {1, 2}},
      {"a$", kBoth, 0, "a\r\n", {}},
      {"a.b", kCr, 0, "a\nb a\rb", {0}},
      {"a\\nb", kLf, 0, "a\nb a\rb", {0}},
      {"a\\nb", kCr, 0, "a\nb a\rb", {4}},
      {"(?x)a#\n(\rb", kCr, 0, "ab", {0}},
      {"(?<=^a)b", kBoth, PCRE_MULTILINE, "ab\rab b", {1, 4}},
      {"^zoo", kBoth, PCRE_MULTILINE, "a zoo\rzoo\nzo\r\nzoo", {6, 14}},
      {"^a(*COMMIT)b", kBoth, PCRE_MULTILINE, "ac\nab", {}},
      {".*zoo", kBoth, 0, "a zoo\rzo\nzoo", {0, 1, 2, 9}},
      {"^\xC3\xA9", kBoth, PCRE_MULTILINE | PCRE_UTF8, "a\xC3\xA9\n\xC3\xA9", {4}},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(MatchStarts(*Compile(c.pattern, c.type, c.flags), c.text), c.starts)
        << c.pattern << " in " << testing::PrintToString(c.text);
  }
}

// What the anchors and the dot mean, said as plainly as can be.
struct Model {
  LineEndType type;
  int flags;
  int execFlags;
  std::string text;

  bool EndsLine(std::size_t at) const { return IsLineEnd(type, text[at]); }

  // The size is compared first, so that EndsLine never reads past the text. In "a\r\n" this holds
  // at 2 but not at 1.
  bool AtLastLineEnd(std::size_t at) const { return at + 1 == text.size() && EndsLine(at); }

  // Tells whether the pattern matches starting exactly at `at`. Each call settles one pattern
  // character and recurses on the rest; anchors leave `at` alone, the others move it by one.
  // Without repeats or alternatives there is nothing to backtrack into. Z and n stand for \Z and
  // \n.
  bool MatchesAt(std::size_t at, std::string_view pattern) const {
    if (pattern.empty()) return true;
    const std::size_t size = text.size();
    const std::string_view next = pattern.substr(1);
    const bool multiline = flags & PCRE_MULTILINE;
    switch (pattern[0]) {
      case '^':
        // A line end as the last byte also starts a line, so ^ can match at the very end of the
        // text, where PCRE's own multi-line ^ would not.
        return (at == 0 ? !(execFlags & PCRE_NOTBOL) : multiline && EndsLine(at - 1)) &&
               MatchesAt(at, next);
      case '$':
        // PCRE_NOTEOL rules out the end of the text only; the position before a last line end
        // still counts.
        return (at == size  ? !(execFlags & PCRE_NOTEOL)
                : multiline ? EndsLine(at)
                            : AtLastLineEnd(at)) &&
               MatchesAt(at, next);
      case 'Z':
        return (at == size || AtLastLineEnd(at)) && MatchesAt(at, next);
      case '.':
        return at < size && ((flags & PCRE_DOTALL) || !EndsLine(at)) && MatchesAt(at + 1, next);
      // One byte only, even for kCrOrLf: there it is LF, and CR doesn't match.
      case 'n':
        return at < size && text[at] == LineEndChar(type) && MatchesAt(at + 1, next);
      default:
        return at < size && text[at] == pattern[0] && MatchesAt(at + 1, next);
    }
  }
};

// All strings of up to `length` characters of `alphabet`.
std::vector<std::string> Strings(std::string_view alphabet, std::size_t length) {
  std::vector<std::string> strings{""};
  // The list grows while it is walked, hence the index instead of iterators. For "ab" and length 2
  // it becomes "", a, b, aa, ab, ba, bb.
  for (std::size_t i = 0; i < strings.size(); ++i) {
    if (strings[i].size() == length) continue;
    for (char c : alphabet) strings.push_back(strings[i] + c);
  }
  return strings;
}

// Exhaustive within its bounds: 43 patterns under 27 combinations of type and flags, each on 121
// texts.
TEST(CompiledPattern, AgreesWithModelOfAnchors) {
  const std::vector<std::string> texts = Strings("a\r\n", 4);
  for (const std::string& pattern : Strings("^$Z.na", 2)) {
    std::string escaped;
    for (char c : pattern) escaped += c == 'Z' || c == 'n' ? std::string("\\") + c : std::string{c};
    for (LineEndType type : {LineEndType::kCrOrLf, LineEndType::kCr, LineEndType::kLf}) {
      for (int flags : {0, PCRE_MULTILINE, PCRE_DOTALL | PCRE_MULTILINE}) {
        for (int execFlags : {0, PCRE_NOTBOL, PCRE_NOTEOL}) {
          const auto compiled = Compile(escaped, type, flags, execFlags);
          for (const std::string& text : texts) {
            const Model model{type, flags, execFlags, text};
            std::vector<int> expected;
            for (std::size_t at = 0; at <= text.size(); ++at) {
              if (model.MatchesAt(at, pattern)) expected.push_back(at);
            }
            ASSERT_EQ(MatchStarts(*compiled, text), expected)
                << escaped << " in " << testing::PrintToString(text) << ", type "
                << static_cast<int>(type) << ", flags " << flags << ", " << execFlags;
          }
        }
      }
    }
  }
}

// Changes the text for kCr only. One byte replaces one byte, so offsets stay comparable with those
// from the LF text.
std::string WithLineEnds(std::string text, LineEndType type) {
  std::replace(text.begin(), text.end(), '\n', LineEndChar(type));
  return text;
}

// Where there is one kind of line end, and not at the end of the text, PCRE's own rules are ours.
TEST(CompiledPattern, AgreesWithPlainPcreWhereItMust) {
  const char* const kPieces[] = {
      "a",     "b",      "^",     "$",     ".",     "\\n",        "\\Z",    "(",
      "(?:",   "(?=",    "(?<!a", ")",     ")",     ")",          "|",      "*",
      "+?",    "{2}",    "(?m)",  "(?-m)", "(?s)",  "(?x)",       "(?s-m:", "[^a",
      "[]^",   "[\\n$.", "]",     "]",     "#",     " ",          "\n",     "\\Qa.^\\E",
      "(?#^)", "\\1",    "\\.",   "(?>",   "(?(1)", "[[:alpha:]", "\\N"};
  const std::vector<std::string> texts = Strings("ab\n.", 4);
  std::mt19937 random(1);
  int valid = 0;
  while (valid < 1000) {
    std::string pattern;
    // Joins 2 to 9 pieces. Many results are not valid patterns; those are dropped below and don't
    // count towards the 1000.
    for (int n = 2 + random() % 8; n > 0; --n) pattern += kPieces[random() % std::size(kPieces)];
    const int flags = random() % 2 ? PCRE_MULTILINE : 0;
    const char* error;
    int offset;
    pcre* plain = pcre_compile(pattern.c_str(), flags | PCRE_NEWLINE_LF, &error, &offset, nullptr);
    if (!plain) continue;
    ++valid;
    for (LineEndType type : {LineEndType::kLf, LineEndType::kCrOrLf, LineEndType::kCr}) {
      const auto compiled = Compile(WithLineEnds(pattern, type), type, flags);
      for (int i = 0; i < 10; ++i) {
        // The added "a" keeps a line end from being the last byte, where PCRE's rules for ^ differ
        // from ours.
        const std::string text = texts[random() % texts.size()] + "a";
        MatchOffsets expected{}, offsets{};
        const int groups = pcre_exec(plain, nullptr, text.data(), text.size(), 0, 0,
                                     expected.data(), expected.size());
        const int found = compiled->Match(WithLineEnds(text, type), 0, offsets);
        // PCRE's negative results count as 0, as they do in Match. Only the pairs of the reported
        // groups are compared.
        ASSERT_TRUE(found == std::max(groups, 0) &&
                    std::equal(offsets.begin(), offsets.begin() + 2 * found, expected.begin()))
            << testing::PrintToString(pattern) << " in " << testing::PrintToString(text)
            << ", type " << static_cast<int>(type) << ", flags " << flags;
      }
    }
    pcre_free(plain);
  }
}

TEST(CompiledPattern, RefusesWrongPatternsInPcresWords) {
  // Multi-line ^ is rewritten to a look-behind, so the message for ^* has to come from compiling
  // the pattern as it was written.
  for (auto [pattern, text] : {std::pair{"(a", "missing )"}, {"^*", "nothing to repeat"}}) {
    std::string error;
    EXPECT_FALSE(CompiledPattern::Compile(pattern, LineEndType::kCrOrLf, PCRE_MULTILINE, 0, error));
    EXPECT_EQ(error, text);
  }
}

TEST(CompiledPattern, GivesUp) {
  MatchOffsets offsets;
  const auto a = Compile("a?", LineEndType::kLf);
  EXPECT_EQ(a->Match("a", 2, offsets), 0);
  EXPECT_EQ(a->Match("a", -1, offsets), 0);
  // \K moves the start to 2 while the end stays at 0, which Match reports as no match.
  EXPECT_EQ(Compile("(?=ab\\K)", LineEndType::kLf)->Match("ab", 0, offsets), 0);
  // The bad byte lies behind the possible match, but PCRE checks the whole subject first.
  EXPECT_EQ(Compile("a", LineEndType::kLf, PCRE_UTF8)->Match("a\xFF", 0, offsets), 0);

  std::string groups;
  // 50 groups and the whole match need 51 pairs, one more than MatchOffsets has room for.
  for (int i = 0; i < kMaxGroups; ++i) groups += "()";
  EXPECT_EQ(Compile(groups, LineEndType::kLf)->Match("", 0, offsets), 0);
}

void RunWithStackOf(std::size_t bytes, std::function<void()> action) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  ASSERT_EQ(pthread_attr_setstacksize(&attributes, bytes), 0);
  pthread_t thread;
  const auto run = [](void* action) -> void* {
    (*static_cast<std::function<void()>*>(action))();
    return nullptr;
  };
  ASSERT_EQ(pthread_create(&thread, &attributes, run, &action), 0);
  // The thread uses `action` through a pointer to this function's parameter, so it must end before
  // the function returns.
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
}

TEST(CompiledPattern, DeepRecursionIsCutShort) {
  // First, since the stacks of finished threads are used again.
  RunWithStackOf(128 * 1024, [] {
    std::string error;
    // 240 groups at 768 bytes each come to 184320 bytes, more than the 131072 of this thread's
    // stack.
    const std::string nested = std::string(240, '(') + std::string(240, ')');
    EXPECT_FALSE(CompiledPattern::Compile(nested, LineEndType::kLf, 0, 0, error));
    EXPECT_EQ(error, "parentheses are too deeply nested (stack check)");
  });

  const std::string text(1'000'000, 'a');
  const auto search = [&] {
    MatchOffsets offsets;
    EXPECT_EQ(Compile("(?:a|b)*c", LineEndType::kLf)->Match(text, 0, offsets), 0);
    // A search that was cut short must not spoil later ones: the limit is worked out anew for each
    // call.
    EXPECT_EQ(Compile("(?:a|b)*", LineEndType::kLf)->Match("abab", 0, offsets), 1);
  };
  search();
  RunWithStackOf(256 * 1024, search);
}

}  // namespace
