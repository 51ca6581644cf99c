#include "plugins/regex/matcher/pattern_rewriter.h"

#include <gtest/gtest.h>
#include <pcre.h>

namespace {

TEST(PatternRewriter, FindsWhatAsksForLineEnds) {
  struct Case {
    const char* pattern;
    LineEndType type;
    int flags;
    const char* rewritten;
  };
  constexpr auto kCr = LineEndType::kCr, kLf = LineEndType::kLf, kBoth = LineEndType::kCrOrLf;
  const Case cases[] = {
      // Literal text, classes and escapes stay, but for \n.
      {"\\^\\$\\.\\c^\\\\\\n", kCr, PCRE_MULTILINE, "\\^\\$\\.\\c^\\\\\\r"},
      {"\\Q^$.\\n\\E\\p{^Lu}\\x{24}", kCr, PCRE_MULTILINE, "\\Q^$.\\n\\E\\p{^Lu}\\x{24}"},
      {"[^.$\\n^]", kCr, PCRE_MULTILINE, "[^.$\\r^]"},
      {"[]\\n.][^]\\n.]", kCr, 0, "[]\\r.][^]\\r.]"},
      {"[\\E^]\\n][\\Q]\\n\\E\\n]", kCr, 0, "[\\E^]\\r][\\Q]\\n\\E\\r]"},
      {"[[:alpha:].][a[:.].", kBoth, 0, "[[:alpha:].][a[:.][^\\r\\n]\\r{0}"},
      {"[\\]\\n][\\c]\\n].", kBoth, 0, "[\\]\\n][\\c]\\n][^\\r\\n]\\r{0}"},
      {"a(?#^ .)(*THEN:^.)(*CRLF)\\N", kBoth, 0, "a(?#^ .)(*THEN:^.)[^\\r\\n]\\r{0}"},
      {"a\\Q.", kBoth, 0, "a\\Q.\\E\\r{0}"},
      // Inline options reach to the end of their group.
      {"(a(?s).|.)(?-s:.)(?s).", kBoth, 0, "(a(?s).|.)(?-s:[^\\r\\n])(?s).\\r{0}"},
      {"((?m)a)^(?i-m:^)(?<n>^)", kLf, 0, "((?m)a)^(?i-m:^)(?<n>^)"},
      {"(?m:^)^", kLf, 0, "(?m:(?<![^\\n]))^"},
      {"(?-1)(x)\\Z", kCr, 0, "(?-1)(x)(?=[\\r]?\\z)"},
      // Comments of the extended syntax end at a line end of the type.
      {"(?x)a#\n^\r.#", kCr, PCRE_DOTALL, "(?x)a . "},
      {"#.", kLf, PCRE_MULTILINE, "#."},
      {"(?x:a#.\n)#.[#]", kBoth, 0, "(?x:a )#[^\\r\\n][#]\\r{0}"},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(RewritePattern(c.pattern, c.type, c.flags, 0), c.rewritten);
  }
}

}  // namespace
