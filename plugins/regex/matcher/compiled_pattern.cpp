#include "plugins/regex/matcher/compiled_pattern.h"

#include <algorithm>

#include "platform/free_stack.h"
#include "plugins/regex/matcher/pattern_rewriter.h"

namespace {

// PCRE recurses on the machine stack; a level takes about 400 bytes.
constexpr std::size_t kStackPerLevel = 512;
// While compiling, it's a level for each open group, of which there can be 250.
constexpr std::size_t kStackPerGroup = 768;
constexpr std::size_t kMaxOpenGroups = 250;

template <class Value>
Value Info(const pcre* code, int what) {
  Value value{};
  pcre_fullinfo(code, nullptr, what, &value);
  return value;
}

// True for a pattern that can match at the start of the search and of lines only.
bool StartsLines(const pcre* code) {
  return Info<int>(code, PCRE_INFO_FIRSTCHARACTERFLAGS) == 2;
}

// PCRE tells the longest look-behind in characters. They can be nested, so that their lengths add
// up. One character more tells the start of the text from any other position.
std::size_t BytesLookedAtBehind(const pcre* code, std::string_view pattern) {
  constexpr std::size_t kMaxBytesPerCharacter = 4;
  std::size_t count = 1;
  for (std::size_t i = 0; i + 1 < pattern.size(); ++i) {
    if (pattern.substr(i).starts_with("(?<") || pattern[i] == '\\') ++count;
  }
  return Info<int>(code, PCRE_INFO_MAXLOOKBEHIND) * count * kMaxBytesPerCharacter +
         kMaxBytesPerCharacter;
}

}  // namespace

CompiledPattern::Code CompiledPattern::CompileCode(const std::string& pattern, int flags,
                                                   std::string& error) {
  const char* text = nullptr;
  int offset = 0;
  Code code(pcre_compile(pattern.c_str(), flags, &text, &offset, nullptr));
  if (!code) error = text;
  return code;
}

std::unique_ptr<CompiledPattern> CompiledPattern::Compile(const std::string& pattern,
                                                          LineEndType type, int compileFlags,
                                                          int execFlags, std::string& error) {
  const std::size_t groups = std::count(pattern.begin(), pattern.end(), '(');
  if (std::min(groups, kMaxOpenGroups) * kStackPerGroup > platform::GetFreeStack()) {
    error = "parentheses are too deeply nested (stack check)";
    return nullptr;
  }
  // The rewriter needs a valid pattern, and errors must be about what the script wrote.
  const Code original = CompileCode(pattern, compileFlags | NewlineFlag(type), error);
  if (!original) return nullptr;

  std::unique_ptr<CompiledPattern> result(new CompiledPattern);
  const std::string rewritten = RewritePattern(pattern, type, compileFlags, execFlags);
  result->mCode = CompileCode(rewritten, compileFlags | NewlineFlag(type), error);
  if (!result->mCode) return nullptr;
  const pcre* code = result->mCode.get();
  const char* studyError = nullptr;
  result->mStudyData.reset(pcre_study(code, 0, &studyError));
  if (studyError) {
    error = studyError;
    return nullptr;
  }
  result->mLineEndType = type;
  result->mExecFlags = execFlags;
  result->mUtf8 = (Info<unsigned long>(code, PCRE_INFO_OPTIONS) & PCRE_UTF8) != 0;
  // (*COMMIT) ends a search within a single call.
  result->mOnlyAtLineStarts = StartsLines(original.get()) && !StartsLines(code) &&
                              pattern.find("(*COMMIT") == std::string::npos;
  result->mLookBehind = BytesLookedAtBehind(code, rewritten);
  return result;
}

int CompiledPattern::Match(std::string_view subject, int start, int moreFlags,
                           MatchOffsets& offsets) const {
  pcre_extra limits = mStudyData ? *mStudyData : pcre_extra{};
  limits.flags |= PCRE_EXTRA_MATCH_LIMIT_RECURSION;
  limits.match_limit_recursion = platform::GetFreeStack() / kStackPerLevel;

  const int flags = mExecFlags | moreFlags;
  const int groups = mOnlyAtLineStarts
                         ? MatchAtLineStarts(limits, subject, start, flags, offsets)
                         : pcre_exec(mCode.get(), &limits, subject.data(), subject.size(), start,
                                     flags, offsets.data(), offsets.size());
  // \K in a look-ahead can put the start of a match behind its end.
  return groups > 0 && offsets[0] <= offsets[1] ? groups : 0;
}

int CompiledPattern::MatchAtLineStarts(const pcre_extra& limits, std::string_view subject,
                                       int start, int flags, MatchOffsets& offsets) const {
  const int size = subject.size();
  while (true) {
    const int groups = pcre_exec(mCode.get(), &limits, subject.data(), size, start,
                                 flags | PCRE_ANCHORED, offsets.data(), offsets.size());
    if (groups != PCRE_ERROR_NOMATCH || start >= size) return groups;
    flags |= PCRE_NO_UTF8_CHECK;  // done by the first call
    do {
      ++start;
    } while (start < size && !IsLineEnd(mLineEndType, subject[start - 1]));
  }
}
