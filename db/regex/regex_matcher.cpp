#include "db/regex/regex_matcher.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace regex {
namespace {

// A look-ahead is refused when more words than this would be in use on a stack that holds, for each
// point to go back to, four words and three more for every group up to the highest one in use.
constexpr int kMaxWordsAtLookAhead = 32767;
constexpr int kPointWords = 4;
constexpr int kGroupWords = 3;

constexpr std::size_t kFirstPoints = 64;
constexpr std::size_t kKeptPoints = 0x4000;
constexpr std::size_t kMaxPoints = 0x400000;  // 64 MB

// Some patterns, such as "(a+)+b", have more ways through a text than could ever be tried. The
// effort counts each way back as 1, and so many bytes taken or looked at again as well.
constexpr long long kMaxEffort = 10'000'000;
constexpr int kEffortPerByte = 64;
constexpr int kBytesPerEffort = 64;

}  // namespace

Matcher::Matcher(const Program& program, int groupCount, const CaseTable* fold)
    : mProgram(program), mFold(fold), mGroups(groupCount + 1), mCounts(program.loops) {}

void Matcher::SetText(const std::uint8_t* text, int size, bool wantsGroups) {
  mText = text;
  mSize = size;
  mKeepsGroups = wantsGroups || mProgram.refersBack;
  if (mKeepsGroups) std::fill(mGroups.begin(), mGroups.end(), Span{});
  mEffortLeft = kMaxEffort + static_cast<long long>(size) * kEffortPerByte;
}

void Matcher::Trim() {
  if (mStack.size() > kKeptPoints) std::vector<Point>().swap(mStack);
}

int Matcher::MatchAt(int start) {
  const Step* const steps = mProgram.steps.data();
  int next = mProgram.start;
  int at = start;
  mTop = 0;
  mWords = 0;
  mPointWords = kPointWords;
  for (;;) {
    next = Follow(steps[next], at);
    if (next >= 0) continue;
    if (next == kNoMatch) next = GoBack(at);
    if (next < 0) return next == kMatched ? at - start : next;
  }
}

// Answers the step to go on at, kNoMatch when this one doesn't match, kMatched at the end of the
// program, or kGaveUp.
inline int Matcher::Follow(const Step& step, int& at) {
  const int next = step.next;
  if (next < 0) __builtin_unreachable();  // steps lead to steps; spares MatchAt a test
  const auto goOnIf = [next](bool matches) { return matches ? next : kNoMatch; };
  switch (step.kind) {
    case StepKind::kMatch:
      return kMatched;
    case StepKind::kNothing:
      return next;
    case StepKind::kByte:
      if (at == mSize || mText[at] != step.number) return kNoMatch;
      ++at;
      return next;
    case StepKind::kLiteral:
      return goOnIf(TakeLiteral(step, at));
    case StepKind::kFoldedLiteral:
      return goOnIf(TakeFoldedLiteral(step, at));
    case StepKind::kSet:
      if (at == mSize || !(*step.set)[mText[at]]) return kNoMatch;
      ++at;
      return next;
    case StepKind::kRun:
      return goOnIf(TakeRun(step, at));
    case StepKind::kLazyRun:
      return goOnIf(TakeLazyRun(step, at));
    case StepKind::kSplit:
      Push(Point::kAlternative, step.other, at, 0);
      return next;
    case StepKind::kIterationStart:
      Push(Point::kIteration, step.number, at, step.min);
      return next;
    case StepKind::kIterationEnd:
      return EndIteration(step, at);
    case StepKind::kCountReset:
      Push(Point::kRestoreCount, step.number, 0, mCounts[step.number]);
      mCounts[step.number] = 0;
      return next;
    case StepKind::kCounted:
    case StepKind::kLazyCounted:
      return ChooseIteration(step, at);
    case StepKind::kCountUp:
      CountUp(step, at);
      return next;
    case StepKind::kGroupStart:
      StartGroup(step.number, at);
      return next;
    case StepKind::kGroupEnd:
      if (mKeepsGroups) EndGroup(step.number, at);
      return next;
    case StepKind::kSameAsGroup:
    case StepKind::kSameAsGroupFolded:
      return goOnIf(TakeSameAsGroup(step, at));
    case StepKind::kLookAhead:
      Push(Point::kLookAhead, 0, at, 0);
      return mWords > kMaxWordsAtLookAhead ? kGaveUp : next;
    case StepKind::kLookAheadEnd:
      at = EndLookAhead();
      return next;
    case StepKind::kLookAheadFail:
      DropLookAhead();
      return kNoMatch;
    case StepKind::kLineStart:
      return goOnIf(IsLineStart(at));
    case StepKind::kLineEnd:
      return goOnIf(IsLineEnd(at));
    case StepKind::kTextStart:
      return goOnIf(at == 0);
    case StepKind::kTextEnd:
      return goOnIf(at == mSize);
    case StepKind::kTextEndOrNewline:
      return goOnIf(at >= mSize - 1 && IsLineEnd(at));
    case StepKind::kWordStart:
      return goOnIf(!IsWordBefore(at) && IsWordAt(at));
    case StepKind::kWordEnd:
      return goOnIf(IsWordBefore(at) && !IsWordAt(at));
    case StepKind::kWordBoundary:
      return goOnIf(IsWordBefore(at) != IsWordAt(at));
    case StepKind::kNotWordBoundary:
      return goOnIf(IsWordBefore(at) == IsWordAt(at));
  }
  return kNoMatch;
}

inline bool Matcher::TakeLiteral(const Step& step, int& at) {
  if (mSize - at < step.max) return false;
  if (std::memcmp(mText + at, &mProgram.literals[step.number], step.max) != 0) return false;
  at += step.max;
  return true;
}

inline bool Matcher::TakeFoldedLiteral(const Step& step, int& at) {
  if (mSize - at < step.max) return false;
  const std::uint8_t* const literal = &mProgram.literals[step.number];
  for (int i = 0; i < step.max; ++i) {
    if ((*mFold)[mText[at + i]] != literal[i]) return false;
  }
  at += step.max;
  return true;
}

inline bool Matcher::TakeRun(const Step& step, int& at) {
  const ByteSet& set = *step.set;
  const int limit = step.max < mSize - at ? at + step.max : mSize;
  const int least = at + step.min;
  int last = at;
  while (last < limit && set[mText[last]]) ++last;
  mEffortLeft -= (last - at) / kBytesPerEffort;
  if (last < least) return false;
  at = last;
  if (!step.exclusive && last > least) {
    Push(Point::kRun, IndexOf(step), last - 1, least);
    mWords += static_cast<long long>(last - least - 1) * mPointWords;
  }
  return !step.follow || CanFollow(step, at);
}

inline bool Matcher::TakeLazyRun(const Step& step, int& at) {
  if (mSize - at < step.min) return false;
  const int limit = step.max < mSize - at ? at + step.max : mSize;
  const int least = at + step.min;
  while (at < least && (*step.set)[mText[at]]) ++at;
  if (at < least) return false;
  Push(Point::kLazyRun, IndexOf(step), at, limit);
  return !step.follow || CanFollow(step, at);
}

inline int Matcher::EndIteration(const Step& step, int at) {
  const Point* const empty = EmptyIteration(step.number, at);
  if (!empty) return step.other;
  return empty->value ? step.next : kNoMatch;
}

inline int Matcher::ChooseIteration(const Step& step, int at) {
  const int count = mCounts[step.number];
  if (count == step.max) return step.other;
  if (count < step.min) return step.next;
  const bool isLazy = step.kind == StepKind::kLazyCounted;
  Push(Point::kAlternative, isLazy ? step.next : step.other, at, 0);
  return isLazy ? step.other : step.next;
}

inline void Matcher::CountUp(const Step& step, int at) {
  const int count = mCounts[step.number]++;
  Push(Point::kRestoreCount, step.number, 0, count);
  if (step.guarded) Push(Point::kIteration, step.number, at, count < step.min);
}

inline void Matcher::Push(Point::Kind kind, int index, int position, int value) {
  if (mTop == mStack.size()) Grow();
  const int words = Restores(kind) ? 0 : mPointWords;
  mWords += words;
  mStack[mTop++] = {kind, static_cast<std::uint16_t>(words), index, position, value};
}

void Matcher::Grow() {
  if (mStack.size() >= kMaxPoints) throw std::bad_alloc();
  mStack.resize(std::max(kFirstPoints, mStack.size() * 2));
}

// Takes up the newest way that hasn't been tried. Answers its step, or a Failure.
int Matcher::GoBack(int& position) {
  if (--mEffortLeft < 0) return kGaveUp;
  while (mTop > 0) {
    Point& point = mStack[mTop - 1];
    switch (point.kind) {
      case Point::kAlternative:
        --mTop;
        mWords -= point.words;
        mPointWords = point.words;
        position = point.position;
        return point.index;
      case Point::kRun:
        position = GoBackInRun(point);
        if (position < 0) break;
        return mProgram.steps[point.index].next;
      case Point::kLazyRun:
        position = GoOnInLazyRun(point);
        if (position < 0) break;
        return mProgram.steps[point.index].next;
      default:
        --mTop;
        mWords -= point.words;
        Restore(point);
    }
  }
  return kNoMatch;
}

// Answers where the run ends next, or -1 when no end is left, and drops the point when it was the
// last one.
int Matcher::GoBackInRun(Point& point) {
  const Step& run = mProgram.steps[point.index];
  const int from = point.position;
  const int least = point.value;
  int end = from;
  if (run.follow) {
    while (end >= least && !CanFollow(run, end)) --end;
    mEffortLeft -= (from - end) / kBytesPerEffort;
  }
  mPointWords = point.words;
  mWords -= static_cast<long long>(from - std::max(end, least) + 1) * point.words;
  if (end <= least) --mTop;
  point.position = end - 1;
  return end < least ? -1 : end;
}

int Matcher::GoOnInLazyRun(Point& point) {
  const Step& run = mProgram.steps[point.index];
  const int from = point.position;
  int end = from;
  mPointWords = point.words;
  do {
    if (end == point.value || !(*run.set)[mText[end]]) {
      end = -1;
      break;
    }
    ++end;
  } while (run.follow && !CanFollow(run, end));
  if (end < 0) {
    --mTop;
    mWords -= point.words;
    return -1;
  }
  mEffortLeft -= (end - from) / kBytesPerEffort;
  point.position = end;
  return end;
}

void Matcher::Restore(const Point& point) {
  if (point.kind == Point::kRestoreGroup) {
    mGroups[point.index] = {point.position, point.value};
  } else if (point.kind == Point::kRestoreCount) {
    mCounts[point.index] = point.value;
  }
}

void Matcher::StartGroup(int group, int position) {
  mPointWords = std::max(mPointWords, kPointWords + kGroupWords * group);
  if (!mKeepsGroups) return;
  Push(Point::kRestoreGroup, group, mGroups[group].start, mGroups[group].end);
  mGroups[group] = {position, -1};
}

void Matcher::EndGroup(int group, int position) {
  Push(Point::kRestoreGroup, group, mGroups[group].start, mGroups[group].end);
  mGroups[group].end = position;
}

// The current iteration of a loop when it has taken nothing, else null. Positions on the stack
// never decrease upward, so only the newest points can tell.
const Matcher::Point* Matcher::EmptyIteration(int loop, int position) const {
  for (std::size_t i = mTop; i-- > 0;) {
    const Point& point = mStack[i];
    if (Restores(point.kind)) continue;
    if (point.position < position) return nullptr;
    if (point.kind == Point::kIteration && point.index == loop) return &point;
  }
  return nullptr;
}

// Forgets the other ways through the look-ahead, but not the values to restore when the search goes
// back beyond it. Answers where it began.
int Matcher::EndLookAhead() {
  std::size_t start = mTop;
  do {
    mWords -= Words(mStack[--start]);
  } while (mStack[start].kind != Point::kLookAhead);
  const int position = mStack[start].position;
  std::size_t kept = start;
  for (std::size_t i = start + 1; i < mTop; ++i) {
    if (Restores(mStack[i].kind)) mStack[kept++] = mStack[i];
  }
  mTop = kept;
  return position;
}

void Matcher::DropLookAhead() {
  Point::Kind kind;
  do {
    const Point& point = mStack[--mTop];
    kind = point.kind;
    mWords -= Words(point);
    Restore(point);
  } while (kind != Point::kLookAhead);
}

// Takes the group's text when it stands here again. A group without a text is taken as empty.
bool Matcher::TakeSameAsGroup(const Step& step, int& at) {
  const Span span = mGroups[step.number];
  if (span.end < 0) return true;
  const int length = span.end - span.start;
  if (mSize - at < length) return false;
  mEffortLeft -= length / kBytesPerEffort;
  const std::uint8_t* const first = mText + span.start;
  const auto same = [&](std::uint8_t a, std::uint8_t b) {
    return step.kind == StepKind::kSameAsGroupFolded ? (*mFold)[a] == (*mFold)[b] : a == b;
  };
  if (!std::equal(first, first + length, mText + at, same)) return false;
  at += length;
  return true;
}

}  // namespace regex
