#include "db/regex/regex_program.h"

#include <algorithm>
#include <utility>

namespace regex {
namespace {

constexpr int kNone = -1;

// How many steps are looked at to find what can follow one: long rows of optional parts would take
// quadratic time otherwise.
constexpr int kMaxLookedAt = 200;

// The instructions that become a step with nothing but its kind.
constexpr std::pair<Opcode, StepKind> kPlainSteps[] = {
    {stop_nowidth, StepKind::kLookAheadEnd},
    {pop_and_fail, StepKind::kLookAheadFail},
    {begline, StepKind::kLineStart},
    {endline, StepKind::kLineEnd},
    {begbuf, StepKind::kTextStart},
    {endbuf, StepKind::kTextEnd},
    {endbuf2, StepKind::kTextEndOrNewline},
    {wordbeg, StepKind::kWordStart},
    {wordend, StepKind::kWordEnd},
    {wordbound, StepKind::kWordBoundary},
    {notwordbound, StepKind::kNotWordBoundary},
};

// Until ResolveTargets, steps lead to addresses in the code, or directly to a step.
constexpr int DirectlyTo(std::size_t step) {
  return ~static_cast<int>(step);
}

class Decoder {
 public:
  Decoder(const Code& code, bool ignoreCase, const CaseTable* fold)
      : mCode(code),
        mSize(static_cast<int>(code.size())),
        mFold(fold),
        mIgnoreCase(ignoreCase),
        mStepAt(code.size() + 1, kNone),
        mLeadsTo(code.size() + 1, kNone),
        mClosing(code.size() + 1, kNone),
        mLoopAt(code.size() + 1, kNone) {}

  Program Run() {
    FindLoops();
    for (int address = 0; address < mSize;) address = DecodeAt(address);
    mStepAt[mSize] = static_cast<int>(mSteps.size());
    Add(StepKind::kMatch, mSize);
    ResolveTargets();
    RemoveNeedlessGuards();
    mProgram.first = FirstFrom(mProgram.start, kNone);
    for (Step& step : mSteps) {
      if (step.kind == StepKind::kRun || step.kind == StepKind::kLazyRun) SettleRun(step);
    }
    return std::move(mProgram);
  }

 private:
  // The reference is good until the next step is added.
  Step& Add(StepKind kind, int next, int other) {
    Step& step = mSteps.emplace_back();
    step.kind = kind;
    step.next = next;
    step.other = other;
    return step;
  }
  Step& Add(StepKind kind, int next) { return Add(kind, next, next); }
  ByteSet DotSet() const {
    return BytesWhere([this](std::uint8_t c) { return mDotMatchesNewline || c != '\n'; });
  }
  const ByteSet* Keep(const ByteSet& set) { return &*mProgram.sets.insert(set).first; }

  void FindLoops();
  int DecodeAt(int address);
  int DecodeRun(int address);
  void DecodeInstruction(int address, int next);
  void DecodeLoopHead(int address);
  void DecodeCountedHead(int address);
  void DecodeLiteral(int address, int next);
  int Iterations(int close) const;
  bool SetAt(int address, ByteSet& set) const;
  bool IsOneByte(int address, int end, ByteSet& set) const;

  void ResolveTargets();
  void RemoveNeedlessGuards();
  int SkipNothing(int index) const;
  FirstBytes FirstFrom(int start, int end);
  void SettleRun(Step& run);

  const Code& mCode;
  const int mSize;
  const CaseTable* mFold;
  // Options hold for the code between their instructions, whatever way the matcher comes from.
  bool mIgnoreCase;
  bool mDotMatchesNewline = false;
  Program mProgram;
  std::vector<Step>& mSteps = mProgram.steps;
  // By address:
  std::vector<int> mStepAt;   // the first step decoded from there
  std::vector<int> mLeadsTo;  // where an instruction without a step of its own goes on
  std::vector<int> mClosing;  // of a loop's head: the jump back to it
  std::vector<int> mLoopAt;   // of a loop's head: its number
  std::vector<int> mLookedAt;
  int mLook = 0;
};

void Decoder::FindLoops() {
  for (int address = 0; address < mSize; address = After(mCode, address)) {
    switch (mCode[address]) {
      case maybe_finalize_jump:
      case finalize_push:
      case jump_n:
      case finalize_push_n: {
        const int head = TargetOf(mCode, address);
        mClosing[head] = address;
        mLoopAt[head] = mProgram.loops++;
        break;
      }
      default:
        break;
    }
  }
}

// Answers the address to go on at.
int Decoder::DecodeAt(int address) {
  const std::size_t first = mSteps.size();
  int next = DecodeRun(address);
  if (next == kNone) {
    next = After(mCode, address);
    // Only the first of the two is decoded: it resets the count, whose value the head knows.
    if (mCode[address] == set_number_at) next = After(mCode, next);
    DecodeInstruction(address, next);
  }
  if (mSteps.size() > first) {
    mStepAt[address] = static_cast<int>(first);
  } else if (mLeadsTo[address] == kNone) {
    mLeadsTo[address] = next;
  }
  return next;
}

// How often a loop may run, from the jump that closes it.
int Decoder::Iterations(int close) const {
  if (mCode[close] != jump_n && mCode[close] != finalize_push_n) return kNoLimit;
  const int most = NumberAt(mCode, close + 3) + 1;
  return most == kUnbounded ? kNoLimit : most;
}

// Repeats of a single byte, as in "a?", ".*", "[a-z]+?" and "\d{2,5}". Answers the address after
// them, or kNone when something else is at the address.
int Decoder::DecodeRun(int address) {
  int head = address;
  int min = 0;
  bool lazy = false;
  switch (mCode[address]) {
    case anychar_repeat: {
      Step& run = Add(StepKind::kRun, address + 1);
      run.max = kNoLimit;
      run.set = Keep(DotSet());
      return address + 1;
    }
    case on_failure_jump:
      break;
    case dummy_failure_jump:
      head = address + 3;
      min = 1;
      break;
    case try_next:
      head = address + 3;
      lazy = true;
      break;
    case set_number_at:
      head = address + 10;
      min = NumberAt(mCode, head + 3);
      break;
    default:
      return kNone;
  }
  const int exit = TargetOf(mCode, head);
  const int close = mClosing[head];
  ByteSet set;
  if (!IsOneByte(After(mCode, head), close == kNone ? exit : close, set)) return kNone;
  if (close != kNone && (mCode[close] == finalize_push || mCode[close] == finalize_push_n)) {
    lazy = true;
  }
  Step& run = Add(lazy ? StepKind::kLazyRun : StepKind::kRun, exit);
  run.min = min;
  run.max = close == kNone ? 1 : Iterations(close);
  run.set = Keep(set);
  return exit;
}

void Decoder::DecodeInstruction(int address, int next) {
  const auto addNumbered = [&](StepKind kind) { Add(kind, next).number = mCode[address + 1]; };
  switch (mCode[address]) {
    case exactn:
      return DecodeLiteral(address, next);
    case anychar:
    case charset:
    case charset_not:
    case wordchar:
    case notwordchar: {
      ByteSet set;
      SetAt(address, set);
      Add(StepKind::kSet, next).set = Keep(set);
      return;
    }

    case jump:
    case jump_past_alt:
      mLeadsTo[address] = TargetOf(mCode, address);
      return;
    case on_failure_jump:
      return DecodeLoopHead(address);
    case dummy_failure_jump: {
      Step& step = Add(StepKind::kIterationStart, TargetOf(mCode, address));
      step.number = mLoopAt[next];
      step.min = 1;
      return;
    }
    case set_number_at:
      Add(StepKind::kCountReset, next).number = mLoopAt[next];
      return;
    case succeed_n:
      return DecodeCountedHead(address);
    case maybe_finalize_jump:
    case finalize_push:
    case jump_n:
    case finalize_push_n: {
      const int head = TargetOf(mCode, address);
      Add(StepKind::kIterationEnd, next, head).number = mLoopAt[head];
      return;
    }

    case start_memory:
      return addNumbered(StepKind::kGroupStart);
    case stop_memory:
      return addNumbered(StepKind::kGroupEnd);
    case duplicate:
      mProgram.refersBack = true;
      return addNumbered(mIgnoreCase && mFold ? StepKind::kSameAsGroupFolded
                                              : StepKind::kSameAsGroup);
    case casefold_on:
    case casefold_off:
      mIgnoreCase = mCode[address] == casefold_on;
      return;
    case posix_on:
    case posix_off:
      mDotMatchesNewline = mCode[address] == posix_on;
      return;

    case start_nowidth:
      // The target is the operand of the stop_nowidth.
      Add(StepKind::kLookAhead, next, TargetOf(mCode, address) - 1);
      return;
    default:
      // What isn't among them has nothing to do at run time.
      for (const auto& [opcode, kind] : kPlainSteps) {
        if (opcode == mCode[address]) Add(kind, next);
      }
  }
}

// An optional part, an alternative, or the head of a loop.
void Decoder::DecodeLoopHead(int address) {
  const int exit = TargetOf(mCode, address);
  const int close = mClosing[address];
  int body = address + 3;
  // In front of "a??" stands a try_next, which has no step of its own.
  bool lazy = address >= 3 && mLeadsTo[address - 3] == address && mCode[address - 3] == try_next;
  if (close != kNone) {
    lazy = mCode[close] == finalize_push;
    body = DirectlyTo(mSteps.size() + 1);
  }
  Add(StepKind::kSplit, lazy ? exit : body, lazy ? body : exit);
  if (close != kNone) Add(StepKind::kIterationStart, address + 3).number = mLoopAt[address];
}

void Decoder::DecodeCountedHead(int address) {
  const int close = mClosing[address];
  const int min = NumberAt(mCode, address + 3);
  Step& head = Add(mCode[close] == finalize_push_n ? StepKind::kLazyCounted : StepKind::kCounted,
                   DirectlyTo(mSteps.size() + 1), TargetOf(mCode, address));
  head.number = mLoopAt[address];
  head.min = min;
  head.max = Iterations(close);
  Step& body = Add(StepKind::kCountUp, After(mCode, address));
  body.number = mLoopAt[address];
  body.min = min;
}

// Bytes that are compared exactly and those that are folded become steps of their own.
void Decoder::DecodeLiteral(int address, int next) {
  const CaseTable* fold = mIgnoreCase ? mFold : nullptr;
  int last = kNone;
  for (int at = address + 2; at < next; ++at) {
    bool exact = fold == nullptr;
    if (mCode[at] == kExactNext && at + 1 < next) {
      exact = true;
      ++at;
    }
    const StepKind kind = exact ? StepKind::kLiteral : StepKind::kFoldedLiteral;
    if (last == kNone || mSteps[last].kind != kind) {
      if (last != kNone) mSteps[last].next = DirectlyTo(mSteps.size());
      last = static_cast<int>(mSteps.size());
      Add(kind, next).number = static_cast<int>(mProgram.literals.size());
    }
    ++mSteps[last].max;
    mProgram.literals.push_back(exact ? mCode[at] : (*fold)[mCode[at]]);
  }
  if (last != kNone && mSteps[last].kind == StepKind::kLiteral && mSteps[last].max == 1) {
    mSteps[last].kind = StepKind::kByte;
    mSteps[last].number = mProgram.literals.back();
  }
}

// The bytes that an instruction accepts which always takes exactly one.
bool Decoder::SetAt(int address, ByteSet& set) const {
  const std::uint8_t* operand = &mCode[address] + 1;
  const CaseTable* fold = mIgnoreCase ? mFold : nullptr;
  const auto folded = [&](std::uint8_t c) { return fold ? (*fold)[c] : c; };
  switch (mCode[address]) {
    case exactn:
      if (operand[0] == 1) {
        set = BytesWhere([&](std::uint8_t c) { return folded(c) == folded(operand[1]); });
        return true;
      }
      if (operand[0] == 2 && operand[1] == kExactNext) {
        set = BytesWhere([&](std::uint8_t c) { return c == operand[2]; });
        return true;
      }
      return false;
    case anychar:
      set = DotSet();
      return true;
    case charset:
    case charset_not:
      set = BytesWhere([&](std::uint8_t raw) {
        const std::uint8_t c = folded(raw);
        const bool in = c / 8 < operand[0] && (operand[1 + c / 8] >> c % 8 & 1);
        return in == (mCode[address] == charset);
      });
      return true;
    case wordchar:
      set = BytesWhere(IsWordByte);
      return true;
    case notwordchar:
      set = BytesWhere([](std::uint8_t c) { return !IsWordByte(c); });
      return true;
    default:
      return false;
  }
}

// Whether the code up to `end` takes one byte and does nothing else.
bool Decoder::IsOneByte(int address, int end, ByteSet& set) const {
  while (address < end && mCode[address] == start_paren) ++address;
  if (address >= end || !SetAt(address, set)) return false;
  address = After(mCode, address);
  while (address < end && mCode[address] == stop_paren) ++address;
  return address == end;
}

void Decoder::ResolveTargets() {
  // Jumps without a step lead forward, so what they lead to is known when going backward.
  for (int address = mSize; address >= 0; --address) {
    if (mLeadsTo[address] != kNone) mStepAt[address] = mStepAt[mLeadsTo[address]];
  }
  const auto resolve = [&](int target) { return target < 0 ? ~target : mStepAt[target]; };
  for (Step& step : mSteps) {
    step.next = resolve(step.next);
    step.other = resolve(step.other);
  }
  mProgram.start = mStepAt[0];
}

// Most loops take at least one byte in every iteration.
void Decoder::RemoveNeedlessGuards() {
  std::vector<int> ends(mProgram.loops, kNone);
  std::vector<bool> needed(mProgram.loops);
  for (std::size_t i = 0; i < mSteps.size(); ++i) {
    if (mSteps[i].kind == StepKind::kIterationEnd) ends[mSteps[i].number] = static_cast<int>(i);
  }
  for (const Step& step : mSteps) {
    if (step.kind != StepKind::kIterationStart && step.kind != StepKind::kCountUp) continue;
    const FirstBytes first = FirstFrom(step.next, ends[step.number]);
    if (first.anywhere || first.atEnd) needed[step.number] = true;
  }
  for (Step& step : mSteps) {
    switch (step.kind) {
      case StepKind::kCountUp:
        step.guarded = needed[step.number];
        break;
      case StepKind::kIterationStart:
        if (!needed[step.number]) step.kind = StepKind::kNothing;
        break;
      case StepKind::kIterationEnd:
        if (needed[step.number]) break;
        step.kind = StepKind::kNothing;
        step.next = step.other;
        break;
      default:
        break;
    }
  }
  for (Step& step : mSteps) {
    step.next = SkipNothing(step.next);
    step.other = SkipNothing(step.other);
  }
  mProgram.start = SkipNothing(mProgram.start);
}

int Decoder::SkipNothing(int index) const {
  while (mSteps[index].kind == StepKind::kNothing) index = mSteps[index].next;
  return index;
}

// Where the step `end` can be reached without taking a byte, the answer is "anywhere".
FirstBytes Decoder::FirstFrom(int start, int end) {
  FirstBytes first;
  mLookedAt.resize(mSteps.size());
  ++mLook;
  std::vector<int> pending{start};
  const auto addSet = [&](const ByteSet& set) {
    for (std::size_t c = 0; c < set.size(); ++c) first.bytes[c] |= set[c];
  };
  for (int count = 0; !pending.empty(); ++count) {
    const int index = pending.back();
    pending.pop_back();
    if (index == end || count == kMaxLookedAt) {
      first.anywhere = true;
      return first;
    }
    if (mLookedAt[index] == mLook) continue;
    mLookedAt[index] = mLook;
    const Step& step = mSteps[index];
    switch (step.kind) {
      case StepKind::kByte:
        first.bytes[step.number] = 1;
        break;
      case StepKind::kLiteral:
        first.bytes[mProgram.literals[step.number]] = 1;
        break;
      case StepKind::kFoldedLiteral:
        for (int c = 0; c < 256; ++c) {
          if ((*mFold)[c] == mProgram.literals[step.number]) first.bytes[c] = 1;
        }
        break;
      case StepKind::kSet:
        addSet(*step.set);
        break;
      case StepKind::kRun:
      case StepKind::kLazyRun:
        addSet(*step.set);
        if (step.min == 0) pending.push_back(step.next);
        break;
      case StepKind::kSplit:
      case StepKind::kIterationEnd:
      case StepKind::kCounted:
      case StepKind::kLazyCounted:
        pending.push_back(step.next);
        pending.push_back(step.other);
        break;
      case StepKind::kLookAhead:
        // What follows the look-ahead decides.
        pending.push_back(mSteps[step.other].next);
        break;
      case StepKind::kTextEndOrNewline:
      case StepKind::kLineEnd:
        first.bytes['\n'] = 1;
        first.atEnd = true;
        break;
      case StepKind::kTextEnd:
        first.atEnd = true;
        break;
      case StepKind::kMatch:
      case StepKind::kSameAsGroup:
      case StepKind::kSameAsGroupFolded:
      case StepKind::kLookAheadEnd:
      case StepKind::kLookAheadFail:
        first.anywhere = true;
        return first;
      default:
        pending.push_back(step.next);
    }
  }
  return first;
}

void Decoder::SettleRun(Step& run) {
  const FirstBytes follow = FirstFrom(run.next, kNone);
  if (follow.anywhere) return;
  run.exclusive = true;
  for (int c = 0; c < 256; ++c) {
    if ((*run.set)[c] && follow.bytes[c]) run.exclusive = false;
  }
  // Then there is one end to try, however many bytes the run prefers.
  if (run.exclusive) run.kind = StepKind::kRun;
  run.follow = mProgram.follows.emplace_back(std::make_unique<FirstBytes>(follow)).get();
}

}  // namespace

Program Decode(const Code& code, bool ignoreCase, const CaseTable* fold) {
  return Decoder(code, ignoreCase, fold).Run();
}

}  // namespace regex
