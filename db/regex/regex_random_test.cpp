// Compares the engine with a matcher that is too simple to be wrong, over random patterns.
#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "db/regex/regex_pattern.h"

namespace {

// A random pattern as a tree, which Print writes as source and SimpleMatcher matches directly.
// Repeats, captures and look-aheads have exactly one part, sequences and alternatives have one or
// more.
struct Node {
  enum Kind {
    // The two kinds of a single byte have to stay first: Print recognizes them by `<= kNotBytes`.
    kBytes,     // one byte out of `text`
    kNotBytes,  // one byte that isn't in `text`
    kSequence,
    kAlternatives,
    kRepeat,
    kCapture,
    kSameAsCapture,
    kLookAhead,
    kNegativeLookAhead,
    kLineStart,
    kLineEnd,
    kBoundary,
  };
  Kind kind;
  std::string text;
  std::vector<Node> parts;
  // `min`, `max` and `lazy` count for kRepeat alone; `number` is the group of a capture or of a
  // reference to one, from 1.
  int min = 0;
  int max = 0;
  bool lazy = false;
  int number = 0;
};

// Works as no limit because the matcher's 20'000 steps run out long before so many iterations;
// Print writes it as an open bound.
constexpr int kUnlimited = 1'000'000;

// Adds "(?:" only where the syntax would bind otherwise: around alternatives within a sequence,
// and around everything repeated that is more than one byte. Captures and look-aheads bring
// parentheses of their own.
std::string Print(const Node& node) {
  std::string result;
  switch (node.kind) {
    case Node::kBytes:
      if (node.text.size() == 1) return node.text == "\n" ? "\\n" : node.text;
      return "[" + node.text + "]";
    case Node::kNotBytes:
      return node.text == "\n" ? "." : "[^" + node.text + "]";
    case Node::kSequence:
      for (const Node& part : node.parts) {
        result += part.kind == Node::kAlternatives ? "(?:" + Print(part) + ")" : Print(part);
      }
      return result;
    case Node::kAlternatives:
      for (const Node& part : node.parts) result += (result.empty() ? "" : "|") + Print(part);
      // An empty first alternative leaves no mark above.
      if (Print(node.parts[0]).empty()) result = "|" + result;
      return result;
    case Node::kRepeat: {
      const bool isByte = node.parts[0].kind <= Node::kNotBytes;
      result = isByte ? Print(node.parts[0]) : "(?:" + Print(node.parts[0]) + ")";
      if (node.min == 0 && node.max == kUnlimited) {
        result += "*";
      } else if (node.min == 1 && node.max == kUnlimited) {
        result += "+";
      } else {
        // Bounds 2 and 4 give "{2,4}", 2 and 2 give "{2}", and 2 without a limit gives "{2,}".
        result += "{" + std::to_string(node.min);
        if (node.max == kUnlimited) {
          result += ",";
        } else if (node.max != node.min) {
          result += "," + std::to_string(node.max);
        }
        result += "}";
      }
      return result + (node.lazy ? "?" : "");
    }
    case Node::kCapture:
      return "(" + Print(node.parts[0]) + ")";
    case Node::kSameAsCapture:
      // The generator draws no digits as bytes, so the byte behind a reference can't lengthen its
      // number.
      return "\\" + std::to_string(node.number);
    case Node::kLookAhead:
      return "(?=" + Print(node.parts[0]) + ")";
    case Node::kNegativeLookAhead:
      return "(?!" + Print(node.parts[0]) + ")";
    case Node::kLineStart:
      return "^";
    case Node::kLineEnd:
      return "$";
    case Node::kBoundary:
      return "\\b";
  }
  return result;
}

// Draws patterns and texts from one random sequence. The same seed gives the same cases again, as
// long as the order of the draws stays as it is.
class Generator {
 public:
  explicit Generator(unsigned seed) : mRandom(seed) {}

  // From 0 to `count` - 1; `count` must not be 0.
  int Draw(int count) { return static_cast<int>(mRandom() % count); }
  std::string Text(int size) {
    std::string text;
    while (size-- > 0) text += "aaabbbABc \n"[Draw(11)];
    return text;
  }

  // A tree of at most `depth` levels above its bytes: the parts get one level less, and level 0
  // gives a single byte, which ends the recursion.
  Node Pattern(int depth) {
    // Depth 3 marks the root, since the parts are always drawn with less. A pattern begun at
    // another depth would go on with the group numbers of the one before.
    if (depth == 3) mCaptures = 0;
    switch (depth == 0 ? 0 : Draw(9)) {
      case 1:
      case 2:
      case 3:
        return Parts(Node::kSequence, depth, 1 + Draw(4));
      case 4:
        return Parts(Node::kAlternatives, depth, 2 + Draw(2));
      case 5:
      case 6: {
        Node node = Parts(Node::kRepeat, depth, 1);
        node.min = Draw(4);
        // A limit is at most 2 above `min`, so "{0}" comes up as well as "{3,5}".
        node.max = Draw(2) ? kUnlimited : node.min + Draw(3);
        node.lazy = Draw(4) == 0;
        return node;
      }
      case 7: {
        // Taken before the body is drawn, because groups are numbered by their opening
        // parentheses: in "(a(b))" the outer one is 1.
        const int number = ++mCaptures;
        Node node = Parts(Node::kCapture, depth, 1);
        node.number = number;
        return node;
      }
      case 8:
        return Special(depth);
      default:
        return Byte();
    }
  }
  int Captures() const { return mCaptures; }

 private:
  Node Parts(Node::Kind kind, int depth, int count) {
    Node node{kind, {}, {}};
    while (count-- > 0) node.parts.push_back(Pattern(depth - 1));
    return node;
  }
  Node Byte() {
    static constexpr const char* kSets[] = {"a", "b", "a", "b", "ab", "c", "B", "bc", "\n", "A"};
    // The parts of a braced list are evaluated from left to right, which keeps the order of the
    // draws fixed.
    return {Draw(5) ? Node::kBytes : Node::kNotBytes, Draw(4) ? kSets[Draw(10)] : "\n", {}};
  }
  Node Special(int depth) {
    switch (Draw(7)) {
      case 0:
        return Parts(Node::kLookAhead, depth, 1);
      case 1:
        return Parts(Node::kNegativeLookAhead, depth, 1);
      case 2:
        return {Node::kLineStart, {}, {}};
      case 3:
        return {Node::kLineEnd, {}, {}};
      case 4:
        return {Node::kBoundary, {}, {}};
      default: {
        if (mCaptures == 0) return Byte();
        Node node{Node::kSameAsCapture, {}, {}};
        // Any group opened so far, even one that is still open here or that belongs to another
        // alternative. So references to unset groups are tested too.
        node.number = 1 + Draw(mCaptures);
        return node;
      }
    }
  }

  std::mt19937 mRandom;
  int mCaptures = 0;
};

// Thrown when the simple matcher has used up its steps; the test then drops the text instead of
// comparing it.
struct TooLong {};

// Calls what follows with each end that a node can have, in the order of preference, until that
// answers true.
class SimpleMatcher {
 public:
  using Then = std::function<bool(int)>;

  SimpleMatcher(std::string text, int captures, bool ignoreCase)
      : mText(std::move(text)), mSize(static_cast<int>(mText.size())), mIgnoreCase(ignoreCase) {
    // Element 0 is for the whole match and is filled in by the test, not by the matcher; -1 stands
    // for unset.
    spans.resize(captures + 1, {-1, -1});
  }

  // Backtracking happens through `then`: when it answers false, the node offers its next end.
  // Whenever the answer is false, `spans` is again what it was before the call, and every branch
  // that changes it has to keep to that.
  bool Match(const Node& node, int at, const Then& then) {
    if (++mSteps > 20'000) throw TooLong{};
    switch (node.kind) {
      case Node::kBytes:
      case Node::kNotBytes:
        return at < mSize && Holds(node.text, mText[at]) == (node.kind == Node::kBytes) &&
               then(at + 1);
      case Node::kSequence:
        return Sequence(node, 0, at, then);
      case Node::kAlternatives:
        // The order decides, not the length: "a|ab" takes "a" and comes to "ab" only when what
        // follows "a" fails.
        for (const Node& part : node.parts) {
          if (Match(part, at, then)) return true;
        }
        return false;
      case Node::kRepeat:
        return Repeat(node, 0, at, then);
      case Node::kCapture: {
        const auto before = spans[node.number];
        // The end stays at -1 while the group is open, so a reference from within its own body
        // finds it unset.
        spans[node.number] = {at, -1};
        if (Match(node.parts[0], at, [&](int end) {
              const auto open = spans[node.number];
              spans[node.number] = {at, end};
              if (then(end)) return true;
              // The body now looks for another end, and must find the group open as before.
              spans[node.number] = open;
              return false;
            })) {
          return true;
        }
        // Brings back the span of an earlier iteration. With "(?:(a))*" on "aa", the third
        // iteration opens the group at 2 and fails, and the group is 1 to 2 again.
        spans[node.number] = before;
        return false;
      }
      case Node::kSameAsCapture: {
        const auto [start, end] = spans[node.number];
        // A reference to an unset group matches the empty text instead of failing.
        if (end < 0) return then(at);
        if (mSize - at < end - start) return false;
        for (int i = 0; i < end - start; ++i) {
          if (Fold(mText[start + i]) != Fold(mText[at + i])) return false;
        }
        return then(at + end - start);
      }
      case Node::kLookAhead: {
        const auto before = spans;
        // The body's first way to match is final: if what follows fails, no other is tried. Its
        // groups stay set for what follows, which goes on at `at` and not behind the body.
        if (!Match(node.parts[0], at, [](int) { return true; })) return false;
        if (then(at)) return true;
        spans = before;
        return false;
      }
      case Node::kNegativeLookAhead: {
        const auto before = spans;
        if (!Match(node.parts[0], at, [](int) { return true; })) return then(at);
        // The body did match and has set its groups, which must not outlive the failure.
        spans = before;
        return false;
      }
      case Node::kLineStart:
        // No line begins behind a newline that ends the text: in "a\n" the line starts are 0 only.
        return (at == 0 || (at < mSize && mText[at - 1] == '\n')) && then(at);
      case Node::kLineEnd:
        // The counterpart at the end: in "a\n" a line ends at 1 but not at 2, while an empty text
        // has a line end at 0.
        return (at < mSize ? mText[at] == '\n' : mSize == 0 || mText[mSize - 1] != '\n') &&
               then(at);
      case Node::kBoundary:
        // Letters are the only word characters that the generated texts contain.
        return (at > 0 && std::isalpha(mText[at - 1])) != (at < mSize && std::isalpha(mText[at])) &&
               then(at);
    }
    return false;
  }

  std::vector<std::pair<int, int>> spans;

 private:
  char Fold(char c) const { return mIgnoreCase && c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c; }
  bool Holds(const std::string& set, char c) const {
    for (char member : set) {
      if (Fold(member) == Fold(c)) return true;
    }
    return false;
  }
  // Each end of one part is the start for the next. Capturing by reference is sound because the
  // callbacks run only while this call is active.
  bool Sequence(const Node& node, std::size_t index, int at, const Then& then) {
    if (index == node.parts.size()) return then(at);
    return Match(node.parts[index], at,
                 [&](int end) { return Sequence(node, index + 1, end, then); });
  }
  // `count` is the number of iterations completed before `at`.
  bool Repeat(const Node& node, int count, int at, const Then& then) {
    if (++mSteps > 20'000) throw TooLong{};
    const auto again = [&] {
      return count < node.max && Match(node.parts[0], at, [&](int end) {
               // Only an iteration that took something leads to another. A required one that took
               // nothing leaves the loop at once, as the remaining ones could be empty too;
               // "(?:^){3}" thus needs one pass.
               if (end != at) return Repeat(node, count + 1, end, then);
               // An optional iteration must take something, but for that of "a?".
               return (count < node.min || (node.min == 0 && node.max == 1)) && then(end);
             });
    };
    if (count < node.min) return again();
    // The order of the two attempts is all that distinguishes a lazy repeat from a greedy one.
    return node.lazy ? then(at) || again() : again() || then(at);
  }

  // Declared before mSize, which is computed from it in the constructor.
  const std::string mText;
  const int mSize;
  const bool mIgnoreCase;
  int mSteps = 0;
};

// Searches up to four texts with each pattern, once by trying the simple matcher at every position
// and once with the engine, and expects the same position and the same groups.
TEST(RegexRandom, AgreesWithSimpleMatcher) {
  std::uint8_t upper[256];
  // The same folding as SimpleMatcher::Fold, or the two would differ on patterns that ignore case.
  for (int c = 0; c < 256; ++c) upper[c] = c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c;
  SetRegexCaseTable(upper);
  RegexRegisters registers{};
  Generator generator(2024);
  int compared = 0;
  int matched = 0;
  for (int round = 0; round < 12'000 && !testing::Test::HasFailure(); ++round) {
    const Node node = generator.Pattern(3);
    const std::string source = Print(node);
    const bool ignoreCase = generator.Draw(3) == 0;
    const RegexPatternPtr pattern = NewRegexPattern(ignoreCase);
    const char* error =
        CompileRegexPattern(source.data(), static_cast<int>(source.size()), pattern.get());
    ASSERT_EQ(error, nullptr) << source;
    for (int i = 0; i < 4; ++i) {
      const std::string text = generator.Text(generator.Draw(10));
      const int size = static_cast<int>(text.size());
      int start = 0;
      int end = -1;
      std::vector<std::pair<int, int>> spans;
      try {
        // `size` itself is a start as well, for matches that are empty at the end of the text.
        for (; start <= size && end < 0; ++start) {
          // A new matcher for each start, with all groups unset and the full number of steps.
          SimpleMatcher simple(text, generator.Captures(), ignoreCase);
          simple.Match(node, start, [&](int at) {
            end = at;
            return true;
          });
          spans = simple.spans;
        }
      } catch (TooLong) {
        continue;
      }
      // The loop has moved on once more after the match: one found at 2 leaves `start` at 3.
      spans[0] = {start - 1, end};
      const int found = SearchRegex(pattern.get(), text.data(), size, 0, size, &registers);
      ++compared;
      ASSERT_EQ(found, end < 0 ? -1 : spans[0].first) << source << " in '" << text << "'";
      // Asking for no registers must not change the position that is found.
      ASSERT_EQ(SearchRegex(pattern.get(), text.data(), size, 0, size, nullptr), found) << source;
      if (found < 0) continue;
      ++matched;
      for (std::size_t group = 0; group < spans.size(); ++group) {
        ASSERT_EQ(registers.starts[group], spans[group].first)
            << source << " in '" << text << "', group " << group;
        ASSERT_EQ(registers.ends[group], spans[group].second)
            << source << " in '" << text << "', group " << group;
      }
    }
  }
  // Without these bounds the test could pass although the patterns hardly ever matched, or never
  // failed to.
  EXPECT_GT(matched, 12'000);
  EXPECT_GT(compared - matched, 6'000);
  std::free(registers.starts);
  std::free(registers.ends);
  SetRegexCaseTable(nullptr);
}

// Patterns come from users: whatever they type is refused or searched.
TEST(RegexRandom, SurvivesAnyPattern) {
  // Whole and broken bits of syntax, so that groups stay open, brackets are unbalanced and repeats
  // have nothing to repeat.
  static constexpr const char* kPieces[] = {
      "a",    "b",   "(",   ")",     "(?:", "(?=", "(?!", "(?i)", "(?x-i:",    "(?#", "|",  "*",
      "+",    "?",   "{2}", "{1,3}", "{,",  "{0}", "[",   "]",    "[^",        "-",   "\\", "\\d",
      "\\x4", "\\1", "^",   "$",     ".",   "\n",  " ",   "#",    "[:alpha:]", "{9}", ")",  "\xFF"};
  std::mt19937 random(7);
  int compiled = 0;
  for (int round = 0; round < 5'000; ++round) {
    std::string source;
    for (int size = random() % 12; size > 0; --size) {
      source += kPieces[random() % std::size(kPieces)];
    }
    const RegexPatternPtr pattern = NewRegexPattern(false);
    // A refusal is a good answer too; only patterns that compile are searched.
    if (CompileRegexPattern(source.data(), static_cast<int>(source.size()), pattern.get()))
      continue;
    ++compiled;
    const int found = SearchRegex(pattern.get(), "ab\naab b", 8, 0, 8, nullptr);
    ASSERT_TRUE(found >= kRegexGaveUp && found <= 8) << source;
  }
  // At least one pattern in ten has to compile, or hardly any search would be tested.
  EXPECT_GT(compiled, 500);
}

}  // namespace
