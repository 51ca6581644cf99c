/*
 * Compiles small patterns through the public functions, searches short texts and compares the
 * outcome as a string. The first four tests walk tables of cases; the others look at ranges,
 * register contents and searches that give up. The fixture installs an upper-case table for each
 * test and holds one set of registers, which its searches reuse.
 */
#include "db/regex/regex_pattern.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <string_view>

namespace {

class RegexPatternTest : public testing::Test {
 protected:
  RegexPatternTest() {
    std::uint8_t upper[256];
    // Only the 26 ASCII letters change: 'b' is 98, and 98 - 97 + 65 gives 66, 'B'.
    for (int c = 0; c < 256; ++c) upper[c] = c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c;
    SetRegexCaseTable(upper);
  }
  // The case table outlives the fixture, so it is taken out again; the register arrays belong to
  // the caller of the search.
  ~RegexPatternTest() override {
    SetRegexCaseTable(nullptr);
    std::free(mRegisters.starts);
    std::free(mRegisters.ends);
  }

  // A failed compile is reported but the record still comes back, so the caller's search runs on
  // and finds an empty match.
  RegexPatternPtr Compile(std::string_view source, bool ignoreCase = false) {
    RegexPatternPtr pattern = NewRegexPattern(ignoreCase);
    const char* error =
        CompileRegexPattern(source.data(), static_cast<int>(source.size()), pattern.get());
    EXPECT_EQ(error, nullptr) << source << ": " << error;
    return pattern;
  }

  // "offset+length" of the first match, or the negative result.
  std::string Find(RegexPattern* pattern, std::string_view text, int start = 0) {
    const int size = static_cast<int>(text.size());
    // The whole size is too long a range for a later start, but SearchRegex cuts it to the text.
    const int found = SearchRegex(pattern, text.data(), size, start, size, &mRegisters);
    if (found < 0) return std::to_string(found);
    EXPECT_EQ(found, mRegisters.starts[0]);
    return std::to_string(found) + "+" + std::to_string(mRegisters.ends[0] - found);
  }
  std::string Find(std::string_view source, std::string_view text, bool ignoreCase = false) {
    // The temporary pattern lives until the full expression ends, so the raw pointer holds during
    // the search.
    return Find(Compile(source, ignoreCase).get(), text);
  }

  RegexRegisters mRegisters{};
};

struct Case {
  const char* pattern;
  // Carries its own length, since one of the texts contains a zero byte.
  std::string_view text;
  const char* result;
};

// In "baaabac" the look-ahead (?=(a+)) is not entered again for a shorter group: from 1 the group
// is "aaa" and \1 fails after "aaab", from 2 it is "aa" and fails too, and from 3 "a", "ab", "a"
// gives 3+3. Trying shorter groups would have given 1+5.
TEST_F(RegexPatternTest, Matches) {
  const Case kCases[] = {
      {"b", "abc", "1+1"},
      {"b", "xyz", "-1"},
      {"", "", "0+0"},
      {"", "abc", "0+0"},
      {"a.c", "a\nc", "-1"},
      {"(?p)a.c", "a\nc", "0+3"},
      {"((?p).)b.", "\nb\n", "-1"},
      {"(a|ab)(c|bcd)", "abcd", "0+4"},
      {"a{2,3}", "aaaa", "0+3"},
      {"a{2,3}?", "aaaa", "0+2"},
      {"a{0,3}?b", "aab", "0+3"},
      {"(?:ab){0,3}?", "abab", "0+0"},
      {"a{2", "xa{2", "1+3"},
      {"(?:\n.a|(a))", "Ba", "1+1"},
      {"(a)\\1", "aa", "0+2"},
      {"(a)|\\1b", "b", "0+1"},
      {"(a\\1)", "a", "0+1"},
      {"(?=ab)a", "xab", "1+1"},
      {"a(?!b)", "abac", "2+1"},
      {"(?=(a+))a*b\\1", "baaabac", "3+3"},
      {"\\x41\\x4a\\0\\07\\12", std::string_view("AJ\0\7\n", 5), "0+5"},
      {"[\\w-]+[^\\d\\s]", "..a-9\v", "2+2"},
      {"\\s", "\v ", "1+1"},
      {"[\\s]", "\v ", "0+1"},
      {"[[:alpha:][:digit:]_]+", "\xE9.a_1-", "2+3"},
      {"\xFF+", "a\xFF\xFF", "1+2"},
      {"(?x) a b # c\n c", "abc", "0+3"},
  };
  for (const Case& test : kCases) {
    EXPECT_EQ(Find(test.pattern, test.text), test.result) << test.pattern << " in " << test.text;
  }
}

// A newline that ends the text closes the last line without opening another: "$" matches "a\n" at
// 1, but "a\n$" finds nothing. The byte \xE9 counts as part of a word, so there is no boundary
// between it and "b"; its literal is split because the hex escape would swallow the "b".
TEST_F(RegexPatternTest, Anchors) {
  const Case kCases[] = {
      {"^b", "a\nb", "2+1"},
      {"^", "a\n", "0+0"},
      {"^b", "ab\n", "-1"},
      {"x$", "ax\n", "1+1"},
      {"$", "a\n", "1+0"},
      {"a\n$", "a\n", "-1"},
      {"x\\Z", "ax\n", "1+1"},
      {"x\\Z", "ax", "1+1"},
      {"x\\z", "ax\n", "-1"},
      {"\\Ab", "a\nb", "-1"},
      {"\\Aa|b", "cb", "1+1"},
      {"\\bfoo\\b", "a foo b", "2+3"},
      {"\\bfoo\\b", "afoob", "-1"},
      {"\\<b", "ab b", "3+1"},
      {"b\\>", "bc b", "3+1"},
      {"\\B", "a", "-1"},
      {"\\B", "", "0+0"},
      {"\\bb",
       "\xE9"
       "b",
       "-1"},
  };
  for (const Case& test : kCases) {
    EXPECT_EQ(Find(test.pattern, test.text), test.result) << test.pattern << " in " << test.text;
  }
}

// Outside brackets \x61 is compared exactly, so it skips the "A" of "Aa"; inside brackets it
// matches "A". An option set within a group ends with the group, which is why ((?i)a)b accepts
// "Ab" but not "AB".
TEST_F(RegexPatternTest, IgnoresCase) {
  const Case kCases[] = {
      {"abc", "xABCx", "1+3"},       {"[a-c]+", "CAB", "0+3"},        {"[^a]", "Ab", "1+1"},
      {"[[:lower:]]", "aA", "-1"},   {"\\d\\w", "A1a", "1+2"},        {"(a)\\1", "aA", "0+2"},
      {"\\x61", "Aa", "1+1"},        {"[\\x61]", "A", "0+1"},         {"[!-z]+", "a_b", "0+3"},
      {"(?-i)abc", "ABCabc", "3+3"}, {"a\\x62cd", "ABCDabCD", "4+4"},
  };
  for (const Case& test : kCases) {
    EXPECT_EQ(Find(test.pattern, test.text, true), test.result) << test.pattern;
  }
  EXPECT_EQ(Find("(?i)abc", "ABC"), "0+3");
  EXPECT_EQ(Find("(?i:a)b", "AB"), "0+2");
  EXPECT_EQ(Find("((?i)a)b", "AB"), "-1");
  EXPECT_EQ(Find("((?i)a)b", "Ab"), "0+2");
  EXPECT_EQ(Find("(?:((?i)a)|b)c", "Bcbc"), "2+2");
  SetRegexCaseTable(nullptr);
  EXPECT_EQ(Find("abc", "ABC", true), "-1");
}

// Short cuts that must not lose a match.
TEST_F(RegexPatternTest, ShortCuts) {
  // [a-b]{1,2}c on "aabc" takes "aa" from 0 and meets "b"; the match starts at 1, inside the run
  // just tried, so skipping the whole run would lose it. Loops such as (a*)+ and (?:$)* can
  // iterate without taking a byte and still have to end.
  const Case kCases[] = {
      {"(.|x)y", "aby", "1+2"},       {"(.*)\\1c", "xaac", "1+3"},
      {"([ab]+)\\1c", "abbc", "1+3"}, {"(?:a|ab){2}c", "abac", "0+4"},
      {"(?x)ab *", "abb", "0+3"},     {"ab(?#c)*", "abab", "0+2"},
      {"(a*)+b", "b", "0+1"},         {"(?:x(?:|z))*w", "xw", "0+2"},
      {"(?:$)*a", "a", "0+1"},        {"(?:^|b)+a", "a", "0+1"},
      {"[a-b]{1,2}c", "aabc", "1+3"}, {"a*?$", "baa", "1+2"},
      {"(?=a)*a", "ba", "1+1"},       {"(?=a){7}a", "ba", "1+1"},
      {"(?:a?){9}b", "ab", "0+2"},
  };
  for (const Case& test : kCases) {
    EXPECT_EQ(Find(test.pattern, test.text), test.result) << test.pattern << " in " << test.text;
  }
  // No upper bound means none.
  EXPECT_EQ(Find("a{2,}b", std::string(50'000, 'a') + "b"), "0+50001");
  // The single "ab" at 0 is below the minimum of two, so the match is the "ababc" at 4.
  EXPECT_EQ(Find("(?:ab){2,}c", "ab" + std::string(2, 'x') + "ababc"), "4+5");
}

TEST_F(RegexPatternTest, RangeAndRegisters) {
  const RegexPatternPtr pattern = Compile("(a)|(b)(c)?");
  EXPECT_EQ(mRegisters.allocated, 0u);
  EXPECT_EQ(Find(pattern.get(), "xba", 1), "1+1");
  // Four registers are needed, but at least ten are allocated.
  EXPECT_EQ(mRegisters.allocated, 10u);
  EXPECT_EQ(mRegisters.count, 4u);
  EXPECT_EQ(mRegisters.starts[1], -1);
  EXPECT_EQ(mRegisters.starts[2], 1);
  EXPECT_EQ(mRegisters.ends[2], 2);
  EXPECT_EQ(mRegisters.ends[3], -1);
  EXPECT_EQ(Find(pattern.get(), "xba", 4), "-1");
  EXPECT_EQ(Find(pattern.get(), "xba", -1), "-1");
  // A range of 1 allows starts 0 and 1 only; the "b" at 2 needs a range of 2.
  EXPECT_EQ(SearchRegex(pattern.get(), "xxba", 4, 0, 1, nullptr), -1);
  EXPECT_EQ(SearchRegex(pattern.get(), "xxba", 4, 0, 2, nullptr), 2);
  EXPECT_EQ(SearchRegex(Compile("^a").get(), "x\na", 3, 0, 1, nullptr), -1);
  EXPECT_EQ(MatchRegexAt(pattern.get(), "xxbc", 4, 2, nullptr), 2);
  EXPECT_EQ(MatchRegexAt(pattern.get(), "xxbc", 4, 1, nullptr), -1);

  const RegexPatternPtr failed = NewRegexPattern(false);
  EXPECT_NE(CompileRegexPattern("a(", 2, failed.get()), nullptr);
  EXPECT_EQ(failed->registerCount, 0);
  // Though registerCount is 0, the search fills entry 0, which Find compares with the offset.
  EXPECT_EQ(Find(failed.get(), "xyz"), "0+0");
}

// The 40 letters have 39 gaps, each of which may or may not divide two iterations of (?:a+)+, so
// there are 2^39 ways to fail. The result is -2 because not all of them were tried.
TEST_F(RegexPatternTest, GivesUpInsteadOfGuessing) {
  // Too many ways are open when the look-ahead begins.
  EXPECT_EQ(Find(".*(?=b)", std::string(8'000, 'a') + "b"), "0+8000");
  // A match does exist here, at 0+9000, so answering -1 would be wrong.
  EXPECT_EQ(Find(".*(?=b)", std::string(9'000, 'a') + "b"), "-2");
  // More ways than could be tried.
  EXPECT_EQ(Find("(?:a+)+b", std::string(40, 'a')), "-2");
  // The search after that one isn't harmed.
  const RegexPatternPtr pattern = Compile("(?:a|b|ab)*c");
  // Each search must reach a definite answer, and the second one reuses the pattern after the
  // first has failed.
  EXPECT_EQ(Find(pattern.get(), std::string(60, 'a') + "b"), "-1");
  EXPECT_EQ(Find(pattern.get(), std::string(100'000, 'a') + "c"), "0+100001");
}

}  // namespace
