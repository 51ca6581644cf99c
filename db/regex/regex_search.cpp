/*
 * Searches a text by trying the matcher only where a match could begin. The constructor compiles
 * and decodes the pattern, then reads from its first steps what every match begins with and a byte
 * that it must contain. Search lets NextCandidate jump from one possible start to the next by
 * these hints, gives up early when the required byte no longer occurs, and leaves the real
 * decision to the matcher.
 */
#include "db/regex/regex_search.h"

#include <algorithm>
#include <cstring>

namespace regex {
namespace {

// The next `byte` between two positions, the second included, or -1.
int FindByte(const std::uint8_t* text, int from, int last, int byte) {
  // Has to come first: the length below would be negative and turn into a huge unsigned one.
  if (from > last) return -1;
  const void* found = std::memchr(text + from, byte, last - from + 1);
  return found ? static_cast<int>(static_cast<const std::uint8_t*>(found) - text) : -1;
}

}  // namespace

// The members are built in the order of their declaration, each from those before it. Decode and
// the matcher get the copy of the table, which lasts as long as the expression does.
Expression::Expression(std::string_view pattern, bool ignoreCase, const CaseTable* fold)
    : mFold(fold ? std::optional<CaseTable>(*fold) : std::nullopt),
      mCompiled(CompileToCode(pattern, ignoreCase, fold)),
      mProgram(Decode(mCompiled.code, ignoreCase, mFold ? &*mFold : nullptr)),
      mMatcher(mProgram, mCompiled.groupCount, mFold ? &*mFold : nullptr) {
  FindLeadingSteps();
}

void Expression::FindLeadingSteps() {
  // The start of a group takes no text, so what stands behind it still begins every match.
  const Step* step = &mProgram.steps[mProgram.start];
  while (step->kind == StepKind::kGroupStart) step = &mProgram.steps[step->next];
  switch (step->kind) {
    case StepKind::kTextStart:
      mAtTextStart = true;
      break;
    case StepKind::kLineStart:
      mAtLineStart = true;
      break;
    case StepKind::kByte:
      mLiteral = {static_cast<std::uint8_t>(step->number)};
      break;
    case StepKind::kLiteral:
    case StepKind::kFoldedLiteral:
      PrepareLiteral(*step);
      break;
    case StepKind::kRun:
    case StepKind::kLazyRun:
      // A group's text would be shorter from within the run, which a back reference can tell.
      if (step->max == kNoLimit && !mProgram.refersBack) mLeadingRun = step->set;
      break;
    default:
      break;
  }
  // Behind a leading literal, since the search for that already makes sure of its bytes.
  FindRequiredByte(mLiteral.empty() ? step : &mProgram.steps[step->next]);
}

// Looks no further than the first choice.
void Expression::FindRequiredByte(const Step* step) {
  // Follows the steps that no match can avoid and keeps the last byte found. For the literal
  // "abc", a run and the literal "xy", it starts at the run and ends with 'y'.
  for (;;) {
    switch (step->kind) {
      case StepKind::kByte:
        mRequiredByte = step->number;
        break;
      case StepKind::kLiteral:
        mRequiredByte = mProgram.literals[step->number + step->max - 1];
        break;
      case StepKind::kLookAhead:
        // Jumps over the body: its bytes aren't part of the match, and those of a negative
        // look-ahead must not even be there.
        step = &mProgram.steps[step->other];
        break;
      case StepKind::kMatch:
      case StepKind::kSplit:
      case StepKind::kIterationStart:
      case StepKind::kIterationEnd:
      case StepKind::kCounted:
      case StepKind::kLazyCounted:
        return;
      // A folded literal is passed over as well, because the text may have its bytes in either
      // case.
      default:
        break;
    }
    step = &mProgram.steps[step->next];
  }
}

void Expression::PrepareLiteral(const Step& literal) {
  const auto first = mProgram.literals.begin() + literal.number;
  mLiteral.assign(first, first + literal.max);
  mLiteralFolded = literal.kind == StepKind::kFoldedLiteral;
  // A byte that isn't in the literal lets it move on by its whole length. Otherwise its last place
  // before the end counts: "abab" gives 1 for 'a', 2 for 'b' and 4 for the rest. The final byte is
  // left out, as it would give 0 and the search would stand still.
  mSkip.fill(literal.max);
  for (int c = 0; c < 256; ++c) {
    const std::uint8_t compared = mLiteralFolded ? (*mFold)[c] : c;
    for (int i = 0; i < literal.max - 1; ++i) {
      if (mLiteral[i] == compared) mSkip[c] = literal.max - 1 - i;
    }
  }
}

int Expression::FindLiteral(const std::uint8_t* text, int size, int from, int last) const {
  const int length = static_cast<int>(mLiteral.size());
  if (length == 1 && !mLiteralFolded) {
    return FindByte(text, from, std::min(last, size - 1), mLiteral[0]);
  }
  const auto same = [this](std::uint8_t wanted, std::uint8_t c) {
    return wanted == (mLiteralFolded ? (*mFold)[c] : c);
  };
  // Negative when the text is shorter than the literal, and then the loop isn't entered.
  last = std::min(last, size - length);
  while (from <= last) {
    const std::uint8_t end = text[from + length - 1];
    if (same(mLiteral.back(), end) &&
        std::equal(mLiteral.begin(), mLiteral.end() - 1, text + from, same)) {
      return from;
    }
    from += mSkip[end];
  }
  return -1;
}

// The next position where a match could begin, or -1.
int Expression::NextCandidate(const std::uint8_t* text, int size, int from, int last,
                              const std::uint8_t* fastMap) const {
  if (!mLiteral.empty()) return FindLiteral(text, size, from, last);
  if (mAtLineStart && from > 0 && text[from - 1] != '\n') {
    // The newline stands one before the candidate, so it is looked for up to `last` - 1.
    const int newline = FindByte(text, from, std::min(last, size) - 1, '\n');
    return newline < 0 ? -1 : newline + 1;
  }
  if (fastMap && !mProgram.first.anywhere) {
    const int end = std::min(last, size - 1);
    while (from <= end && !fastMap[text[from]]) ++from;
    // The map says nothing about the end of the text. With `size` and `last` both 5, position 5
    // remains after byte 4 and is worth trying only if a match can begin there.
    if (from > end && (end == last || !mProgram.first.atEnd)) return -1;
  }
  return from;
}

int Expression::Search(std::string_view subject, int start, int last, const std::uint8_t* fastMap,
                       bool wantsGroups, int& end) {
  const auto* text = reinterpret_cast<const std::uint8_t*>(subject.data());
  const int size = static_cast<int>(subject.size());
  // Only position 0 is left; a search that starts later finds nothing.
  if (mAtTextStart) last = std::min(last, 0);
  mMatcher.SetText(text, size, wantsGroups);
  int result = Matcher::kNoMatch;
  int requiredAt = -1;
  while (start <= last) {
    start = NextCandidate(text, size, start, last, fastMap);
    if (start < 0) break;
    // The place found stays good until `start` has passed it, so the text isn't scanned again for
    // each candidate. Once the byte is missing, later starts can't match either.
    if (mRequiredByte >= 0 && start > requiredAt) {
      requiredAt = FindByte(text, start, size - 1, mRequiredByte);
      if (requiredAt < 0) break;
    }
    const int length = mMatcher.MatchAt(start);
    if (length != Matcher::kNoMatch) {
      end = start + length;
      // A negative length other than kNoMatch is a failure of the matcher; it ends the search and
      // is returned, and `end` means nothing then.
      result = length < 0 ? length : start;
      break;
    }
    if (mLeadingRun) {
      while (start < last && (*mLeadingRun)[text[start]]) ++start;
    }
    // After a leading run this also passes the position where the run stopped: the failed attempt
    // has already tried the rest of the pattern from there.
    ++start;
  }
  mMatcher.Trim();
  return result;
}

}  // namespace regex
