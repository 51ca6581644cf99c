#pragma once

#include <memory>
#include <set>
#include <vector>

#include "db/regex/byte_set.h"
#include "db/regex/regex_code.h"

// The byte code decoded for the matcher: jumps are resolved, case folding is settled for every
// instruction, and repeats of a single byte have become one step.

namespace regex {

enum class StepKind : std::uint8_t {
  kMatch,
  kNothing,        // only while decoding
  kByte,           // `number`
  kLiteral,        // `max` bytes at `number` of Program::literals
  kFoldedLiteral,  // the same, compared through the case table
  kSet,
  kRun,      // `min` to `max` bytes of a set, as many as possible
  kLazyRun,  // the same, as few as possible
  kSplit,    // goes on at `next`, and at `other` when that fails
  // An iteration that matches nothing would repeat for ever. Where a loop's body can do so, these
  // two enclose it; `number` is the loop. When an iteration made no progress, a required one (`min`
  // is 1) leaves the loop at `next`, another one fails. With progress, it goes on at `other`.
  kIterationStart,
  kIterationEnd,
  // Loops with counted iterations; `number` is the loop.
  kCountReset,
  kCounted,      // another iteration at `next`, or the exit at `other`
  kLazyCounted,  // the same, trying the exit first
  kCountUp,      // an iteration begins; `guarded` when it also acts as a kIterationStart
  kGroupStart,   // `number`, as in the next three
  kGroupEnd,
  kSameAsGroup,
  kSameAsGroupFolded,
  kLookAhead,  // its body is at `next`, its kLookAheadEnd at `other`
  kLookAheadEnd,
  kLookAheadFail,  // the body of a negative look-ahead matched
  kLineStart,
  kLineEnd,
  kTextStart,
  kTextEnd,
  kTextEndOrNewline,
  kWordStart,
  kWordEnd,
  kWordBoundary,
  kNotWordBoundary,
};

constexpr int kNoLimit = 0x7FFFFFFF;

// What a match can begin with from some step on.
struct FirstBytes {
  ByteSet bytes{};
  bool atEnd = false;     // it can also begin at the end of the text
  bool anywhere = false;  // it can be empty, or finding out would take too long
};

struct Step {
  StepKind kind = StepKind::kMatch;
  bool guarded = false;
  // Of a run: nothing in its set can follow it, so it only ends where its bytes do.
  bool exclusive = false;
  int next = 0;
  int other = 0;
  int number = 0;
  int min = 0;
  int max = 0;
  const ByteSet* set = nullptr;
  const FirstBytes* follow = nullptr;  // what can follow a run, or null for anything
};

struct Program {
  std::vector<Step> steps;
  int start = 0;
  int loops = 0;
  bool refersBack = false;
  FirstBytes first;
  std::vector<std::uint8_t> literals;
  // What the steps point to.
  std::set<ByteSet> sets;
  std::vector<std::unique_ptr<FirstBytes>> follows;
};

// `fold` may be null. Throws std::bad_alloc.
Program Decode(const Code& code, bool ignoreCase, const CaseTable* fold);

}  // namespace regex
