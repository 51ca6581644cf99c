#pragma once

#include <vector>

#include "db/regex/regex_program.h"

namespace regex {

// Follows a program through a text, one way at a time. What else could be tried is kept on a stack
// of its own, never on the thread's, together with the values to restore on the way back.
class Matcher {
 public:
  // Offsets of a group's text, or -1. A group that has started and not ended has no end.
  struct Span {
    int start = -1;
    int end = -1;
  };

  enum Failure { kNoMatch = -1, kGaveUp = -2 };

  // Both must outlive the matcher; `fold` may be null when the program folds nothing.
  Matcher(const Program& program, int groupCount, const CaseTable* fold);

  // Begins a search in another text, which must stay until the search ends.
  void SetText(const std::uint8_t* text, int size, bool wantsGroups);

  // The length of the match that begins at `position`, or a Failure. Throws std::bad_alloc.
  int MatchAt(int position);

  // After a match, when they were wanted. Entry 0 isn't used.
  const std::vector<Span>& Groups() const { return mGroups; }

  // Gives back the memory that an unusual search needed.
  void Trim();

 private:
  struct Point {
    enum Kind : std::uint8_t {
      kAlternative,   // go on at step `index`, from `position`
      kRun,           // the run `index` may also end anywhere from `value` to `position`
      kLazyRun,       // the run `index`, now at `position`, may take more bytes, up to `value`
      kIteration,     // an iteration of loop `index` began here, a required one if `value` is 1
      kLookAhead,     // a look-ahead began here
      kRestoreGroup,  // group `index` lay from `position` to `value`
      kRestoreCount,  // loop `index` had begun `value` iterations
    };
    Kind kind;
    std::uint16_t words;
    int index;
    int position;
    int value;
  };

  static bool Restores(Point::Kind kind) {
    return kind == Point::kRestoreGroup || kind == Point::kRestoreCount;
  }
  // A run stands for as many points as it has ends left.
  static long long Words(const Point& point) {
    const int points = point.kind == Point::kRun ? point.position - point.value + 1 : 1;
    return static_cast<long long>(points) * point.words;
  }

  static constexpr int kMatched = -3;  // beside the failures

  // Each moves the position on over what its step takes.
  int Follow(const Step& step, int& at);
  bool TakeLiteral(const Step& step, int& at);
  bool TakeFoldedLiteral(const Step& step, int& at);
  bool TakeRun(const Step& step, int& at);
  bool TakeLazyRun(const Step& step, int& at);
  bool TakeSameAsGroup(const Step& step, int& at);
  int EndIteration(const Step& step, int at);
  int ChooseIteration(const Step& step, int at);
  void CountUp(const Step& step, int at);

  int IndexOf(const Step& step) const { return static_cast<int>(&step - mProgram.steps.data()); }
  void Push(Point::Kind kind, int index, int position, int value);
  void Grow();
  int GoBack(int& position);
  int GoBackInRun(Point& point);
  int GoOnInLazyRun(Point& point);
  void Restore(const Point& point);
  void StartGroup(int group, int position);
  void EndGroup(int group, int position);
  const Point* EmptyIteration(int loop, int position) const;
  int EndLookAhead();
  void DropLookAhead();

  bool CanFollow(const Step& run, int position) const {
    return position < mSize ? run.follow->bytes[mText[position]] != 0 : run.follow->atEnd;
  }
  bool IsWordBefore(int position) const {
    return position > 0 && (IsWordByte(mText[position - 1]) || mText[position - 1] >= 0x80);
  }
  bool IsWordAt(int position) const { return position < mSize && IsWordByte(mText[position]); }
  bool IsLineStart(int position) const {
    return position == 0 || (position < mSize && mText[position - 1] == '\n');
  }
  // After a final newline there is no further line to end.
  bool IsLineEnd(int position) const {
    if (position < mSize) return mText[position] == '\n';
    return mSize == 0 || mText[mSize - 1] != '\n';
  }

  const Program& mProgram;
  const CaseTable* mFold;
  const std::uint8_t* mText = nullptr;
  int mSize = 0;
  bool mKeepsGroups = false;
  std::vector<Span> mGroups;
  std::vector<int> mCounts;  // by loop: the iterations begun
  std::vector<Point> mStack;
  std::size_t mTop = 0;
  long long mWords = 0;
  int mPointWords = 0;
  long long mEffortLeft = 0;
};

}  // namespace regex
