#pragma once

#include <optional>
#include <string_view>

#include "db/regex/regex_compiler.h"
#include "db/regex/regex_matcher.h"
#include "db/regex/regex_program.h"

namespace regex {

// A compiled pattern with all that searching needs: it finds the positions where a match could
// begin, and has the matcher try them.
class Expression {
 public:
  // `fold` may be null, and is copied. Throws PatternError and std::bad_alloc.
  Expression(std::string_view pattern, bool ignoreCase, const CaseTable* fold);
  Expression(const Expression&) = delete;
  Expression& operator=(const Expression&) = delete;

  int GroupCount() const { return mCompiled.groupCount; }
  const FirstBytes& First() const { return mProgram.first; }

  // The first position from `start` to `last` where a match begins, or a Matcher::Failure; `end` is
  // where that match ends. `fastMap` may be null. Throws std::bad_alloc.
  int Search(std::string_view text, int start, int last, const std::uint8_t* fastMap,
             bool wantsGroups, int& end);
  int GroupStart(int group) const { return mMatcher.Groups()[group].start; }
  int GroupEnd(int group) const { return mMatcher.Groups()[group].end; }

 private:
  void FindLeadingSteps();
  void PrepareLiteral(const Step& literal);
  void FindRequiredByte(const Step* step);
  int FindLiteral(const std::uint8_t* text, int size, int from, int last) const;
  int NextCandidate(const std::uint8_t* text, int size, int from, int last,
                    const std::uint8_t* fastMap) const;

  const std::optional<CaseTable> mFold;
  const CompiledCode mCompiled;
  const Program mProgram;
  Matcher mMatcher;

  // What every match begins with, where the pattern tells.
  bool mAtTextStart = false;
  bool mAtLineStart = false;
  std::vector<std::uint8_t> mLiteral;  // folded when mLiteralFolded
  bool mLiteralFolded = false;
  // By the text byte under the literal's end: how far the literal can move on.
  std::array<int, 256> mSkip{};
  // Of a run without an upper limit. A failed attempt has tried all its ends, so that attempts from
  // within the run would fail as well.
  const ByteSet* mLeadingRun = nullptr;
  // Stands somewhere in every match, after the leading literal; or -1.
  int mRequiredByte = -1;
};

}  // namespace regex
