// Searches and replaces as scripts do, through the host.
#include <gtest/gtest.h>

#include <string>

#include "host/host_fixture.h"
#ifndef __SANITIZE_ADDRESS__
#include "heap_limit.h"
#endif

namespace {

class RegExTest : public HostTest {
 protected:
  RegExTest() { host.Load("KSRegEx350"); }

  // Both patterns are set anew, but the options stay at their defaults, on which many of the tests
  // rely.
  host::Object NewRegEx(const std::string& searchPattern, const std::string& replacement = "") {
    host::Object regEx = host.New("RegEx");
    regEx.Set("SearchPattern", searchPattern);
    regEx.Set("ReplacementPattern", replacement);
    return regEx;
  }

  // Gives the options that the RegEx itself uses, not a copy: what is set on them counts for its
  // later searches.
  static host::Object Options(const host::Object& regEx) { return regEx.Get("Options").AsObject(); }

  // A search without a result shows up as a text of its own, which can't be mixed up with an empty
  // match.
  static std::string Text(const host::Object& match, int group = 0) {
    return match.IsNil() ? "no match" : match.Call("SubExpressionString", group).AsString();
  }
};

// In "hello world" the match covers positions 2 to 4, so the next search starts at 5 and finds the
// single l at 9. The one after that finds nothing.
TEST_F(RegExTest, SearchesOnFromMatchToMatch) {
  const host::Object regEx = NewRegEx("(l+)(x)?O?");
  EXPECT_TRUE(regEx.Call("Search").IsNil());  // no target yet

  const host::Object match = regEx.Call("Search", "hello world").AsObject();
  EXPECT_EQ(Text(match), "llo");  // caseless by default
  // The whole match and the first group. The group (x) took no part and comes last, so it isn't
  // counted.
  EXPECT_EQ(match.Get("SubExpressionCount").AsInteger(), 2);
  EXPECT_EQ(Text(match, 1), "ll");
  EXPECT_EQ(match.Call("SubExpressionStart", 0).AsInteger(), 2);
  EXPECT_EQ(regEx.Get("SearchStartPosition").AsInteger(), 5);

  EXPECT_EQ(Text(regEx.Call("Search").AsObject()), "l");
  EXPECT_TRUE(regEx.Call("Search").IsNil());
  // From position 4 the first two l are left out; from 3 the result would be "lo".
  EXPECT_EQ(Text(regEx.Call("Search", "hello world", 4).AsObject()), "l");
  // Position 6 is beyond the end of the five characters, which gives Nil and no exception.
  EXPECT_TRUE(regEx.Call("Search", "hello", 6).IsNil());
  EXPECT_EQ(Text(match), "llo");  // keeps its own target

  // The pattern has a group 2, but the valid indexes end at the count of this match.
  EXPECT_EQ(Raised([&] { match.Call("SubExpressionString", 2); }), "OutOfBoundsException: ");
  EXPECT_EQ(Raised([&] { match.Call("SubExpressionStart", -1); }), "OutOfBoundsException: ");
  const host::Object nil = host.Nil("RegExMatch");
  EXPECT_EQ(Raised([&] { nil.Call("SubExpressionString", 0); }), "NilObjectException: ");
}

TEST_F(RegExTest, EmptyMatchesAndTargets) {
  const host::Object regEx = NewRegEx("x*");
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Text(regEx.Call("Search", "").AsObject()), "");
  // The a at position 0 is no x, so x* matches the empty text before it.
  EXPECT_EQ(Text(regEx.Call("Search", "ax").AsObject()), "");
  // An empty match ends where it starts, so the position stays at 0.
  EXPECT_EQ(Text(regEx.Call("Search").AsObject()), "");  // the same again
  EXPECT_EQ(regEx.Get("SearchStartPosition").AsInteger(), 0);
  // Without empty matches the search has to move on to the x at position 1.
  Options(regEx).Set("MatchEmpty", false);
  EXPECT_EQ(Text(regEx.Call("Search").AsObject()), "x");
}

TEST_F(RegExTest, OptionsTakeEffectAtTheNextSearch) {
  const host::Object regEx = NewRegEx("^A.b$");
  const host::Object options = Options(regEx);
  const auto found = [&](const char* target) { return !regEx.Call("Search", target).IsNil(); };
  // By default case doesn't matter, and both \r and \n bound a line, so ^ and $ match around the
  // middle part.
  EXPECT_TRUE(found("x\ra-b\nx"));
  options.Set("CaseSensitive", true);
  EXPECT_FALSE(found("x\ra-b\nx"));
  options.Set("CaseSensitive", false);
  // Now ^ and $ look at the target as a whole, and the middle part no longer counts as a line.
  options.Set("TreatTargetAsOneLine", true);
  EXPECT_FALSE(found("x\ra-b\nx"));
  // As one line, $ still matches before a line end that closes the target.
  EXPECT_TRUE(found("a-b\r"));
  options.Set("StringBeginIsLineBegin", false);
  EXPECT_FALSE(found("a-b\r"));
  options.Set("StringBeginIsLineBegin", true);
  // The dot doesn't take a line end, and \n is one under the default type.
  EXPECT_FALSE(found("a\nb"));
  // With type 2 the \n is an ordinary character, which the dot takes.
  options.Set("LineEndType", 2);
  EXPECT_TRUE(found("a\nb"));
  // A value out of range becomes 0, so the \n is a line end again.
  options.Set("LineEndType", 7);
  EXPECT_EQ(options.Get("LineEndType").AsInteger(), 0);
  EXPECT_FALSE(found("a\nb"));
  options.Set("DotMatchAll", true);
  EXPECT_TRUE(found("a\nb"));
  options.Set("UTF8", true);
  // The dot has to take both bytes of the é as one character. The literal is split since the b
  // would otherwise be read as a further hex digit.
  EXPECT_TRUE(
      found("a\xC3\xA9"
            "b"));
}

// With type 2 the \n in the pattern stands for \r. That "a\rb" is found at the end shows that
// neither the later change to the original nor the assignment of Nil reached the options of the
// RegEx.
TEST_F(RegExTest, AssignedOptionsAreCopied) {
  const host::Object regEx = NewRegEx("a\\nb");
  const host::Object options = host.New("RegExOptions");
  options.Set("LineEndType", 2);
  options.Set("Greedy", false);
  EXPECT_FALSE(regEx.Call("Search", "a\nb").IsNil());
  regEx.Set("Options", options);
  options.Set("LineEndType", 3);
  regEx.Set("Options", host.Nil("RegExOptions"));
  EXPECT_FALSE(regEx.Call("Search", "a\rb").IsNil());
  EXPECT_FALSE(Options(regEx).Get("Greedy").AsBoolean());
}

TEST_F(RegExTest, OptionsOutliveTheirRegEx) {
  host::Object regEx = NewRegEx("a");
  const host::Object options = Options(regEx);
  regEx.Call("Search", "a");
  // Drops the test's reference to the RegEx while the options are still held; setting them
  // afterwards has to work without it.
  regEx = host::Object();
  options.Set("LineEndType", 3);
  EXPECT_EQ(options.Get("LineEndType").AsInteger(), 3);
}

TEST_F(RegExTest, Replaces) {
  const host::Object regEx = NewRegEx("a(b)c", "[$&]");
  EXPECT_EQ(regEx.Call("Replace").AsString(), "");
  // Without ReplaceAllMatches one match is replaced. The result becomes the new target, with the
  // search going on behind the replacement at position 8, so the next call replaces the second
  // one.
  EXPECT_EQ(regEx.Call("Replace", "123abc456abc").AsString(), "123[abc]456abc");
  EXPECT_EQ(regEx.Call("Replace").AsString(), "123[abc]456[abc]");
  // Starting at 1 passes over the match at 0.
  EXPECT_EQ(regEx.Call("Replace", "abc abc", 1).AsString(), "abc [abc]");
  EXPECT_EQ(regEx.Call("Replace", "ab").AsString(), "ab");

  const host::Object match = regEx.Call("Search", "123abc456").AsObject();
  // The match made before keeps the replacement pattern of its time. Its own Replace gives just
  // the replacement, without the text around the match.
  regEx.Set("ReplacementPattern", "");
  EXPECT_EQ(match.Call("Replace").AsString(), "[abc]");
  EXPECT_EQ(match.Call("Replace", "$1\\n").AsString(), "b\n");
  EXPECT_EQ(host.New("RegExMatch").Call("Replace", "$'$0").AsString(), "");

  regEx.Set("SearchPattern", "a");
  regEx.Set("ReplacementPattern", "aa\\n");
  Options(regEx).Set("ReplaceAllMatches", true);
  Options(regEx).Set("LineEndType", 2);
  // Each a becomes two and a \r, as the line end of type 2. The a that are put in aren't searched
  // again, and the position ends at 7, the length of the result.
  EXPECT_EQ(regEx.Call("Replace", "aba").AsString(), "aa\rbaa\r");
  EXPECT_EQ(regEx.Get("SearchStartPosition").AsInteger(), 7);
}

TEST_F(RegExTest, WrongPatterns) {
  const host::Object regEx = NewRegEx("(a", "b");
  // Setting a wrong pattern raises nothing; the exception comes when it is used.
  const auto search = [&] { regEx.Call("Search", "a"); };
  EXPECT_EQ(Raised(search), "RegExSearchPatternException: missing )");
  EXPECT_EQ(Raised([&] { regEx.Call("Replace", "a"); }), "RegExSearchPatternException: missing )");
  // The length is given since the text would otherwise end at the null.
  regEx.Set("SearchPattern", std::string("a\0b", 3));
  EXPECT_EQ(Raised(search), "RegExSearchPatternException: SearchPattern contains a null");
  regEx.Set("SearchPattern", "a");
  EXPECT_EQ(regEx.Call("Replace").AsString(), "b");  // the target is still the one given last
}

// Hands strings that come from the RegEx back to it, which must not lose them while it replaces
// the old value. The inner Replace finds no a in "cb" and returns it as it is.
TEST_F(RegExTest, StringsAssignedToThemselves) {
  const host::Object regEx = NewRegEx("a", "b");
  regEx.Set("SearchPattern", regEx.Get("SearchPattern"));
  regEx.Call("Replace", "ca");
  EXPECT_EQ(regEx.Call("Replace", regEx.Call("Replace")).AsString(), "cb");
}

// There is no c, so the pattern fails from every start. Trying each one to the end would take
// about half a billion times a thousand steps, and recursion for each character could use up the
// stack.
TEST_F(RegExTest, EvilPatternOnAMillionCharacters) {
  const host::Object regEx = NewRegEx("(?:a|b)*c", "x");
  const std::string target(1'000'000, 'a');
  EXPECT_TRUE(regEx.Call("Search", target).IsNil());
  EXPECT_EQ(regEx.Call("Replace", target).AsString(), target);
}

#ifndef __SANITIZE_ADDRESS__
TEST_F(RegExTest, TextsForWhichThereIsNoMemory) {
  // The match is made before the limit is set. Its text has 1048576 characters, twice the number
  // given to the limit, and the replacement would be twice as long again.
  const host::Object match =
      NewRegEx("a+", "$0$0").Call("Search", std::string(1 << 20, 'a')).AsObject();
  const HeapLimit limit(1 << 19);
  EXPECT_EQ(Raised([&] { match.Call("SubExpressionString", 0); }), "OutOfMemoryException: ");
  EXPECT_EQ(Raised([&] { match.Call("Replace"); }), "OutOfMemoryException: ");
}
#endif

TEST(RegExRegistration, NeedsHost35) {
  // Loading goes through in both hosts; what differs is whether the class is there. 3.5 is exact
  // as a double, so the comparison is too.
  for (double version : {3.4, 3.5}) {
    host::Host host({.version = version});
    host.Load("KSRegEx350");
    EXPECT_EQ(host.HasClass("RegEx"), version >= 3.5);
  }
}

}  // namespace
