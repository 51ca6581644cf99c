#pragma once

#include <optional>
#include <string_view>

#include "regex/regex_compiler.h"
#include "regex/regex_matcher.h"
#include "regex/regex_program.h"

namespace regex {

// A compiled pattern with all that searching needs: it finds the positions where a match could
// begin, and has the matcher try them.
class Expression {
 public:
  // `fold` may be null, and is copied. Throws PatternError and std::bad_alloc.
  Expression(std::string_view pattern, bool ignoreCase, const CaseTable* fold);
  Expression(const Expression&) = delete;
  Expression& operator=(const Expression&) = delete;

  int GroupCount() const { return compiled_.groupCount; }
  const FirstBytes& First() const { return program_.first; }

  // The first position from `start` to `last` where a match begins, or a Matcher::Failure; `end` is
  // where that match ends. `fastMap` may be null. Throws std::bad_alloc.
  int Search(std::string_view text, int start, int last, const std::uint8_t* fastMap,
             bool wantsGroups, int& end);
  int GroupStart(int group) const { return matcher_.Groups()[group].start; }
  int GroupEnd(int group) const { return matcher_.Groups()[group].end; }

 private:
  void FindLeadingSteps();
  void PrepareLiteral(const Step& literal);
  void FindRequiredByte(const Step* step);
  int FindLiteral(const std::uint8_t* text, int size, int from, int last) const;
  int NextCandidate(const std::uint8_t* text, int size, int from, int last,
                    const std::uint8_t* fastMap) const;

  const std::optional<CaseTable> fold_;
  const CompiledCode compiled_;
  const Program program_;
  Matcher matcher_;

  // What every match begins with, where the pattern tells.
  bool atTextStart_ = false;
  bool atLineStart_ = false;
  std::vector<std::uint8_t> literal_;  // folded when literalFolded_
  bool literalFolded_ = false;
  // By the text byte under the literal's end: how far the literal can move on.
  std::array<int, 256> skip_{};
  // Of a run without an upper limit. A failed attempt has tried all its ends, so that attempts from
  // within the run would fail as well.
  const ByteSet* leadingRun_ = nullptr;
  // Stands somewhere in every match, after the leading literal; or -1.
  int requiredByte_ = -1;
};

}  // namespace regex
