#include "regex/regex_search.h"

#include <algorithm>
#include <cstring>

namespace regex {
namespace {

// The next `byte` between two positions, the second included, or -1.
int FindByte(const std::uint8_t* text, int from, int last, int byte) {
  if (from > last) return -1;
  const void* found = std::memchr(text + from, byte, last - from + 1);
  return found ? static_cast<int>(static_cast<const std::uint8_t*>(found) - text) : -1;
}

}  // namespace

Expression::Expression(std::string_view pattern, bool ignoreCase, const CaseTable* fold)
    : fold_(fold ? std::optional<CaseTable>(*fold) : std::nullopt),
      compiled_(CompileToCode(pattern, ignoreCase, fold)),
      program_(Decode(compiled_.code, ignoreCase, fold_ ? &*fold_ : nullptr)),
      matcher_(program_, compiled_.groupCount, fold_ ? &*fold_ : nullptr) {
  FindLeadingSteps();
}

void Expression::FindLeadingSteps() {
  const Step* step = &program_.steps[program_.start];
  while (step->kind == StepKind::kGroupStart) step = &program_.steps[step->next];
  switch (step->kind) {
    case StepKind::kTextStart:
      atTextStart_ = true;
      break;
    case StepKind::kLineStart:
      atLineStart_ = true;
      break;
    case StepKind::kByte:
      literal_ = {static_cast<std::uint8_t>(step->number)};
      break;
    case StepKind::kLiteral:
    case StepKind::kFoldedLiteral:
      PrepareLiteral(*step);
      break;
    case StepKind::kRun:
    case StepKind::kLazyRun:
      // A group's text would be shorter from within the run, which a back reference can tell.
      if (step->max == kNoLimit && !program_.refersBack) leadingRun_ = step->set;
      break;
    default:
      break;
  }
  FindRequiredByte(literal_.empty() ? step : &program_.steps[step->next]);
}

// Looks no further than the first choice.
void Expression::FindRequiredByte(const Step* step) {
  for (;;) {
    switch (step->kind) {
      case StepKind::kByte:
        requiredByte_ = step->number;
        break;
      case StepKind::kLiteral:
        requiredByte_ = program_.literals[step->number + step->max - 1];
        break;
      case StepKind::kLookAhead:
        step = &program_.steps[step->other];
        break;
      case StepKind::kMatch:
      case StepKind::kSplit:
      case StepKind::kIterationStart:
      case StepKind::kIterationEnd:
      case StepKind::kCounted:
      case StepKind::kLazyCounted:
        return;
      default:
        break;
    }
    step = &program_.steps[step->next];
  }
}

void Expression::PrepareLiteral(const Step& literal) {
  const auto first = program_.literals.begin() + literal.number;
  literal_.assign(first, first + literal.max);
  literalFolded_ = literal.kind == StepKind::kFoldedLiteral;
  skip_.fill(literal.max);
  for (int c = 0; c < 256; ++c) {
    const std::uint8_t compared = literalFolded_ ? (*fold_)[c] : c;
    for (int i = 0; i < literal.max - 1; ++i) {
      if (literal_[i] == compared) skip_[c] = literal.max - 1 - i;
    }
  }
}

int Expression::FindLiteral(const std::uint8_t* text, int size, int from, int last) const {
  const int length = static_cast<int>(literal_.size());
  if (length == 1 && !literalFolded_) {
    return FindByte(text, from, std::min(last, size - 1), literal_[0]);
  }
  const auto same = [this](std::uint8_t wanted, std::uint8_t c) {
    return wanted == (literalFolded_ ? (*fold_)[c] : c);
  };
  last = std::min(last, size - length);
  while (from <= last) {
    const std::uint8_t end = text[from + length - 1];
    if (same(literal_.back(), end) &&
        std::equal(literal_.begin(), literal_.end() - 1, text + from, same)) {
      return from;
    }
    from += skip_[end];
  }
  return -1;
}

// The next position where a match could begin, or -1.
int Expression::NextCandidate(const std::uint8_t* text, int size, int from, int last,
                              const std::uint8_t* fastMap) const {
  if (!literal_.empty()) return FindLiteral(text, size, from, last);
  if (atLineStart_ && from > 0 && text[from - 1] != '\n') {
    const int newline = FindByte(text, from, std::min(last, size) - 1, '\n');
    return newline < 0 ? -1 : newline + 1;
  }
  if (fastMap && !program_.first.anywhere) {
    const int end = std::min(last, size - 1);
    while (from <= end && !fastMap[text[from]]) ++from;
    if (from > end && (end == last || !program_.first.atEnd)) return -1;
  }
  return from;
}

int Expression::Search(std::string_view subject, int start, int last, const std::uint8_t* fastMap,
                       bool wantsGroups, int& end) {
  const auto* text = reinterpret_cast<const std::uint8_t*>(subject.data());
  const int size = static_cast<int>(subject.size());
  if (atTextStart_) last = std::min(last, 0);
  matcher_.SetText(text, size, wantsGroups);
  int result = Matcher::kNoMatch;
  int requiredAt = -1;
  while (start <= last) {
    start = NextCandidate(text, size, start, last, fastMap);
    if (start < 0) break;
    if (requiredByte_ >= 0 && start > requiredAt) {
      requiredAt = FindByte(text, start, size - 1, requiredByte_);
      if (requiredAt < 0) break;
    }
    const int length = matcher_.MatchAt(start);
    if (length != Matcher::kNoMatch) {
      end = start + length;
      result = length < 0 ? length : start;
      break;
    }
    if (leadingRun_) {
      while (start < last && (*leadingRun_)[text[start]]) ++start;
    }
    ++start;
  }
  matcher_.Trim();
  return result;
}

}  // namespace regex
