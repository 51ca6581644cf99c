#pragma once

#include <cstdint>
#include <memory>

// The database's own regular expressions: over single bytes, without a notion of locale or of
// multibyte characters.
//
//   RegexPatternPtr pattern = NewRegexPattern(/*ignoreCase=*/true);
//   if (const char* error = CompileRegexPattern("colou?r", 7, pattern.get())) ...
//   if (SearchRegex(pattern.get(), text, size, 0, size, nullptr) >= 0) ...  // found
//
// Nothing here throws. Searching changes scratch memory inside the pattern, so a pattern serves one
// search at a time; different patterns may be searched by different threads.

namespace regex {
class Expression;
}

// Bits of RegexPattern::options.
constexpr std::uint32_t kRegexIgnoreCase = 0x1;

// A pattern is allocated with calloc, since FreeRegexPattern frees the record and the fast map with
// free. NewRegexPattern does that.
struct RegexPattern {
  // 256 bytes, or null. The compiler marks the bytes that a match can start with; without it the
  // search tries every position.
  std::uint8_t* fastMap;
  std::uint32_t options;          // set before compiling
  std::int32_t registerCount;     // capturing groups + 1; 0 until a pattern compiled
  regex::Expression* expression;  // the compiled pattern
};

// Where a match and its groups lie in the text. Zero-filled at first; the arrays are grown with
// realloc, and the caller frees them. Entry 0 is the whole match, entry g the last text that group
// g matched, or -1 and -1 when it took no part.
struct RegexRegisters {
  std::uint32_t allocated;
  std::uint32_t count;
  std::int32_t* starts;
  std::int32_t* ends;
};

constexpr std::int32_t kRegexNoMatch = -1;
// The search was given up, and whether the text matches is not known: too many ways to match were
// open at a look-ahead, memory for them ran out, or trying them all would take for ever. It must
// not be read as "no match".
constexpr std::int32_t kRegexGaveUp = -2;

// Installs the table of 256 bytes that maps each byte to the one it is compared as when case is
// ignored, for every pattern compiled from now on. It is copied. Until then, and after a null,
// ignoring case has no effect.
void SetRegexCaseTable(const std::uint8_t* table);

// Answers null, or a constant text that says what is wrong with the pattern. A pattern that failed
// to compile matches every text at its start, as an empty one does: don't search with it.
const char* CompileRegexPattern(const char* pattern, std::int32_t length, RegexPattern* record);

void FreeRegexPattern(RegexPattern* record);

// The offset of the first match that begins at `start` or at one of the `range` positions after it;
// kRegexNoMatch, also for a start outside the text; or kRegexGaveUp. The registers may be null.
std::int32_t SearchRegex(RegexPattern* pattern, const char* text, std::int32_t size,
                         std::int32_t start, std::int32_t range, RegexRegisters* registers);

// The length of the match that begins at `position`; kRegexNoMatch or kRegexGaveUp.
std::int32_t MatchRegexAt(RegexPattern* pattern, const char* text, std::int32_t size,
                          std::int32_t position, RegexRegisters* registers);

struct RegexPatternDeleter {
  void operator()(RegexPattern* pattern) const { FreeRegexPattern(pattern); }
};
using RegexPatternPtr = std::unique_ptr<RegexPattern, RegexPatternDeleter>;

// An empty record with a fast map, ready to be compiled; null when memory ran out.
RegexPatternPtr NewRegexPattern(bool ignoreCase);
