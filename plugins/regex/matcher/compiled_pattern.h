// A pattern ready to be searched for with PCRE under our rules for line ends.
#pragma once

#include <pcre.h>

#include <array>
#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

#include "plugins/regex/matcher/line_ends.h"

// Pair n holds the start and end offsets of group n, pair 0 those of the whole match; -1 for a
// group that took no part. The last third is PCRE's work space, which leaves 50 pairs.
using MatchOffsets = std::array<int, 150>;
inline constexpr int kMaxGroups = 50;

class CompiledPattern {
 public:
  // The flags are PCRE's for compiling and for executing. None if PCRE refuses the pattern; `error`
  // then tells why in PCRE's words.
  static std::unique_ptr<CompiledPattern> Compile(const std::string& pattern, LineEndType type,
                                                  int compileFlags, int execFlags,
                                                  std::string& error);

  // Searches `subject` from the byte `start` on. Returns the number of
  // groups up to the last that took part, the whole match included, or 0 if there is no match or
  // the matcher gave up: on a wrong `start`, on more than kMaxGroups groups, on invalid UTF-8, or
  // because the pattern would take too much time or too much of the calling thread's stack.
  int Match(std::string_view subject, int start, MatchOffsets& offsets) const {
    return Match(subject, start, 0, offsets);
  }
  // The same for a subject that is known to be valid UTF-8, if the pattern is.
  int MatchChecked(std::string_view subject, int start, MatchOffsets& offsets) const {
    return Match(subject, start, PCRE_NO_UTF8_CHECK, offsets);
  }

  // True if the pattern and its subjects are UTF-8.
  bool IsUtf8() const { return mUtf8; }

  // No match depends on more bytes than this before the position where its search starts, except
  // on whether there are any.
  std::size_t LookBehind() const { return mLookBehind; }

 private:
  struct Deleter {
    void operator()(pcre* code) const { pcre_free(code); }
    void operator()(pcre_extra* studyData) const { pcre_free_study(studyData); }
  };
  using Code = std::unique_ptr<pcre, Deleter>;

  CompiledPattern() = default;
  static Code CompileCode(const std::string& pattern, int flags, std::string& error);
  int Match(std::string_view subject, int start, int moreFlags, MatchOffsets& offsets) const;
  int MatchAtLineStarts(const pcre_extra& limits, std::string_view subject, int start, int flags,
                        MatchOffsets& offsets) const;

  Code mCode;
  std::unique_ptr<pcre_extra, Deleter> mStudyData;
  LineEndType mLineEndType = {};
  int mExecFlags = 0;
  bool mUtf8 = false;
  bool mOnlyAtLineStarts = false;  // and PCRE doesn't know it
  std::size_t mLookBehind = 0;
};
