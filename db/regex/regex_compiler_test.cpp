/*
 * Checks the compiler from outside, by the exact byte code it gives for accepted patterns and by
 * the error text it throws for refused ones. Two tests walk tables of patterns, and a third builds
 * long or deeply nested ones in loops. Nothing here ignores case, and the case table passed is
 * null throughout.
 */
#include "db/regex/regex_compiler.h"

#include <gtest/gtest.h>

#include <string>

namespace regex {
namespace {

// An empty answer means that the pattern compiled. Only PatternError is caught, so std::bad_alloc
// would fail the test. The text comes back as a std::string, which makes the comparisons below go
// by content, not by pointer.
std::string ErrorOf(std::string_view pattern) {
  try {
    CompileToCode(pattern, false, nullptr);
    return "";
  } catch (const PatternError& error) {
    return error.text;
  }
}

// Jump distances take two bytes, low byte first, and count from the byte after them. In "ab*" the
// on_failure_jump at offset 3 ends at 6, and 6 more lead to 12, the end of the code. The closing
// jump ends at 12, and 0xFFF7 is -9, which leads back to 3.
TEST(RegexCompiler, ByteCode) {
  const struct {
    std::string_view pattern;
    Code code;
  } kCases[] = {
      {"", {}},
      {"abc", {exactn, 3, 'a', 'b', 'c'}},
      {"ab*",
       {exactn, 1, 'a', on_failure_jump, 6, 0, exactn, 1, 'b', maybe_finalize_jump, 0xF7, 0xFF}},
      {"a{2,3}",
       {set_number_at, 18, 0,   2,      0,    set_number_at, 5, 0, 2, 0, succeed_n, 10, 0, 2, 0,
        exactn,        1,  'a', jump_n, 0xF5, 0xFF,          2, 0}},
      {"x{3}", {exactn, 3, 'x', 'x', 'x'}},
      {"(?:ab){2}", {start_paren, exactn, 4, 'a', 'b', 'a', 'b', stop_paren}},
      {"(a)(b)\\2",
       {start_memory, 1, 1,   exactn,      1, 'a', stop_memory, 1, 1, start_memory, 2, 1,
        exactn,       1, 'b', stop_memory, 2, 1,   duplicate,   2}},
      {"(a\\1)", {start_memory, 1, 1, exactn, 1, 'a', duplicate, 1, stop_memory, 1, 1}},
      {"\\101", {exactn, 2, 0xFF, 'A'}},
      {"[\\101]", {charset, 9, 0, 0, 0, 0, 0, 0, 0, 0, 2, 0, 0}},
      {"a|b|c",
       {on_failure_jump, 6, 0,   exactn, 1, 'a', jump_past_alt, 6, 0,  on_failure_jump, 6, 0,
        exactn,          1, 'b', jump,   3, 0,   exactn,        1, 'c'}},
      {".*", {anychar_repeat}},
      {".+", {anychar, anychar_repeat}},
      {"a*?", {try_next, 9, 0, on_failure_jump, 6, 0, exactn, 1, 'a', finalize_push, 0xF7, 0xFF}},
      {"(?!a)",
       {start_nowidth, 8, 0, on_failure_jump, 4, 0, exactn, 1, 'a', pop_and_fail, stop_nowidth, 0,
        0}},
      {"((?p).)", {start_memory, 1, 1, posix_on, anychar, posix_off, stop_memory, 1, 1}},
      // Blanks and comments don't hide a quantifier from the literal before it.
      {"ab(?#c)?", {exactn, 1, 'a', on_failure_jump, 3, 0, exactn, 1, 'b'}},
      {"(?x)ab ?", {exactn, 1, 'a', on_failure_jump, 3, 0, exactn, 1, 'b'}},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(CompileToCode(test.pattern, false, nullptr).code, test.code) << test.pattern;
  }
}

// The last row, with an empty error, holds near misses that must compile: "a{32766}" is accepted
// where "a{32767}" is too big.
TEST(RegexCompiler, Errors) {
  const struct {
    const char* error;
    std::vector<std::string_view> patterns;
  } kCases[] = {
      {"premature end of regular expression",
       {"(?", "(?i", "(?#a", "[a", "[", "[]", "[^]", "[a\\", "[a-", "\\x"}},
      {"invalid regular expression",
       {"*a", "+", "(*)", "a|?", "{2}", "a{", "a\\", "[z-a]", "[a-\\d]", "[[:digit:]-z]",
        "[[:foo:]]", "^*"}},
      {"undefined (?...) sequence", {"(?z)", "(?<a>b)", "(?)"}},
      {"undefined (?...) inline option", {"(?iz)", "(?i-m)"}},
      {"unmatched )", {")", "(a))", "a)b"}},
      {"unmatched (", {"(", "(a", "(?:a(b)", "(?=a"}},
      {"too big quantifier in {,}", {"a{32767}", "a{1,32767}", "a{99999999999}"}},
      {"can't do {n,m} with n > m", {"a{3,2}", "a{1,0}"}},
      {"nested *?+ in regexp", {"a**", "a+*", "a?+", "a*?+"}},
      {"", {"a{2", "a{,3}", "a{}", "a{x}", "a{32766}", "[]a]", "[a-]", "[[:digit:]-]", "[[:a]"}},
  };
  for (const auto& test : kCases) {
    for (std::string_view pattern : test.patterns) {
      EXPECT_EQ(ErrorOf(pattern), test.error) << pattern;
    }
  }
}

TEST(RegexCompiler, Limits) {
  std::string groups;
  // Each further group is refused from the 254th on, though the code is still short: at six bytes
  // a group, 253 groups take 1518.
  for (int i = 0; i < 253; ++i) groups += "()";
  EXPECT_EQ(ErrorOf(groups), "");
  EXPECT_EQ(ErrorOf(groups + "()"), "regular expression too big");
  EXPECT_EQ(ErrorOf(std::string(64'000, 'a')), "");
  EXPECT_EQ(ErrorOf(std::string(66'000, 'a')), "regular expression too big");
  // Far more levels than a thread's stack would bear.
  std::string nested;
  // These groups don't capture, so the limit on groups above doesn't stop them.
  for (int i = 0; i < 10'000; ++i) nested += "(?:";
  nested += "a";
  for (int i = 0; i < 10'000; ++i) nested += ")?";
  EXPECT_EQ(ErrorOf(nested), "");
}

}  // namespace
}  // namespace regex
