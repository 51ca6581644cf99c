// Replacement patterns: what a script puts in place of a match.
//
//   $0 $1 ... $12 ...  the whole match, a group; nothing if there is no such group
//   \0 \1 ... \12      the same with one or two digits; if there is no such group, one byte: the
//                      octal number that the digits start with
//   $&  $`  $'         the whole match, the text before it, the text behind it
//   \xFF               one byte
//   \cA                one byte, 0x40 less than the character's
//   \n \r \t \f        line end (as the line-end type has it), CR, tab, form feed
//   \ and another      that character
//   $ and another      nothing
//
// Everything else stands for itself. A \, $ or \c that ends the pattern is dropped.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "plugins/regex/matcher/compiled_pattern.h"
#include "plugins/regex/matcher/line_ends.h"

// One match, as replacement patterns refer to it. `groups` counts the pairs of `offsets` into
// `subject` that are set; `before` and `after` are the texts around the match.
struct MatchedText {
  const char* subject;
  const MatchOffsets& offsets;
  int groups;
  std::string_view before;
  std::string_view after;
};

// The bytes that WriteReplacement writes. Throws std::length_error if no string could hold them.
std::size_t ReplacementLength(std::string_view pattern, const MatchedText& match);

// Writes the expansion of `pattern` for the match, without a final NUL. `lineEnd` is what \n gives.
void WriteReplacement(char* destination, std::string_view pattern, const MatchedText& match,
                      char lineEnd);

struct ReplacedText {
  std::string text;
  int position;  // behind the last inserted text, where the next search starts
};

// Replaces the first match from the byte `start` on; with `all` also every further one, each
// searched for behind the text inserted last, in the text as it then stands. An empty match is
// replaced, but ends this. None if nothing matches.
std::optional<ReplacedText> ReplaceMatches(const CompiledPattern& pattern, std::string_view target,
                                           int start, std::string_view replacement, char lineEnd,
                                           bool all);
