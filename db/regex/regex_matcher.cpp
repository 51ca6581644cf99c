#include "regex/regex_matcher.h"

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
  const std::uint8_t* const text = mText;
  const int size = mSize;
  const Step* step = steps + mProgram.start;
  int at = start;
  mTop = 0;
  mWords = 0;
  mPointWords = kPointWords;
  for (;;) {
    // Each case goes on at another step, or breaks when its step doesn't match.
    switch (step->kind) {
      case StepKind::kMatch:
        return at - start;
      case StepKind::kNothing:
        step = steps + step->next;
        continue;

      case StepKind::kByte:
        if (at == size || text[at] != step->number) break;
        ++at;
        step = steps + step->next;
        continue;
      case StepKind::kLiteral:
        if (size - at < step->max ||
            std::memcmp(text + at, &mProgram.literals[step->number], step->max) != 0) {
          break;
        }
        at += step->max;
        step = steps + step->next;
        continue;
      case StepKind::kFoldedLiteral: {
        if (size - at < step->max) break;
        const std::uint8_t* literal = &mProgram.literals[step->number];
        int same = 0;
        while (same < step->max && (*mFold)[text[at + same]] == literal[same]) ++same;
        if (same < step->max) break;
        at += same;
        step = steps + step->next;
        continue;
      }
      case StepKind::kSet:
        if (at == size || !(*step->set)[text[at]]) break;
        ++at;
        step = steps + step->next;
        continue;

      case StepKind::kRun: {
        const ByteSet& set = *step->set;
        const int limit = step->max < size - at ? at + step->max : size;
        int last = at;
        while (last < limit && set[text[last]]) ++last;
        mEffortLeft -= (last - at) / kBytesPerEffort;
        const int least = at + step->min;
        if (last < least) break;
        at = last;
        if (step->exclusive) {
          if (!CanFollow(*step, at)) break;
        } else {
          if (last > least) {
            Push(Point::kRun, static_cast<int>(step - steps), last - 1, least);
            mWords += static_cast<long long>(last - least - 1) * mPointWords;
          }
          if (step->follow && !CanFollow(*step, at)) break;
        }
        step = steps + step->next;
        continue;
      }
      case StepKind::kLazyRun: {
        const int limit = step->max < size - at ? at + step->max : size;
        if (size - at < step->min) break;
        const int least = at + step->min;
        while (at < least && (*step->set)[text[at]]) ++at;
        if (at < least) break;
        Push(Point::kLazyRun, static_cast<int>(step - steps), at, limit);
        if (step->follow && !CanFollow(*step, at)) break;
        step = steps + step->next;
        continue;
      }

      case StepKind::kSplit:
        Push(Point::kAlternative, step->other, at, 0);
        step = steps + step->next;
        continue;
      case StepKind::kIterationStart:
        Push(Point::kIteration, step->number, at, step->min);
        step = steps + step->next;
        continue;
      case StepKind::kIterationEnd:
        if (const Point* iteration = EmptyIteration(step->number, at)) {
          if (!iteration->value) break;
          step = steps + step->next;
        } else {
          step = steps + step->other;
        }
        continue;

      case StepKind::kCountReset:
        Push(Point::kRestoreCount, step->number, 0, mCounts[step->number]);
        mCounts[step->number] = 0;
        step = steps + step->next;
        continue;
      case StepKind::kCounted:
      case StepKind::kLazyCounted: {
        int first = step->next;
        if (mCounts[step->number] == step->max) {
          first = step->other;
        } else if (mCounts[step->number] >= step->min) {
          int second = step->other;
          if (step->kind == StepKind::kLazyCounted) std::swap(first, second);
          Push(Point::kAlternative, second, at, 0);
        }
        step = steps + first;
        continue;
      }
      case StepKind::kCountUp: {
        const int count = mCounts[step->number]++;
        Push(Point::kRestoreCount, step->number, 0, count);
        if (step->guarded) Push(Point::kIteration, step->number, at, count < step->min);
        step = steps + step->next;
        continue;
      }

      case StepKind::kGroupStart:
        StartGroup(step->number, at);
        step = steps + step->next;
        continue;
      case StepKind::kGroupEnd:
        if (mKeepsGroups) EndGroup(step->number, at);
        step = steps + step->next;
        continue;
      case StepKind::kSameAsGroup:
      case StepKind::kSameAsGroupFolded: {
        const int length =
            SameAsGroup(step->number, at, step->kind == StepKind::kSameAsGroupFolded);
        if (length < 0) break;
        at += length;
        step = steps + step->next;
        continue;
      }

      case StepKind::kLookAhead:
        Push(Point::kLookAhead, 0, at, 0);
        if (mWords > kMaxWordsAtLookAhead) return kGaveUp;
        step = steps + step->next;
        continue;
      case StepKind::kLookAheadEnd:
        at = EndLookAhead();
        step = steps + step->next;
        continue;
      case StepKind::kLookAheadFail:
        DropLookAhead();
        break;

      case StepKind::kLineStart:
        if (!IsLineStart(at)) break;
        step = steps + step->next;
        continue;
      case StepKind::kLineEnd:
        if (!IsLineEnd(at)) break;
        step = steps + step->next;
        continue;
      case StepKind::kTextStart:
        if (at != 0) break;
        step = steps + step->next;
        continue;
      case StepKind::kTextEnd:
        if (at != size) break;
        step = steps + step->next;
        continue;
      case StepKind::kTextEndOrNewline:
        if (at < size - 1 || !IsLineEnd(at)) break;
        step = steps + step->next;
        continue;
      case StepKind::kWordStart:
        if (IsWordBefore(at) || !IsWordAt(at)) break;
        step = steps + step->next;
        continue;
      case StepKind::kWordEnd:
        if (!IsWordBefore(at) || IsWordAt(at)) break;
        step = steps + step->next;
        continue;
      case StepKind::kWordBoundary:
      case StepKind::kNotWordBoundary:
        if ((IsWordBefore(at) != IsWordAt(at)) != (step->kind == StepKind::kWordBoundary)) break;
        step = steps + step->next;
        continue;
    }
    const int next = GoBack(at);
    if (next < 0) return next;
    step = steps + next;
  }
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

// The length of the group's text when it stands at `position` again, or -1. A group without a text
// is taken as empty.
int Matcher::SameAsGroup(int group, int position, bool folded) {
  const Span span = mGroups[group];
  if (span.end < 0) return 0;
  const int length = span.end - span.start;
  if (mSize - position < length) return -1;
  mEffortLeft -= length / kBytesPerEffort;
  const std::uint8_t* first = mText + span.start;
  const auto same = [&](std::uint8_t a, std::uint8_t b) {
    return folded ? (*mFold)[a] == (*mFold)[b] : a == b;
  };
  return std::equal(first, first + length, mText + position, same) ? length : -1;
}

}  // namespace regex
