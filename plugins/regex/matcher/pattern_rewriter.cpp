#include "plugins/regex/matcher/pattern_rewriter.h"

#include <pcre.h>

#include <algorithm>
#include <vector>

#include "platform/ascii.h"

namespace {

constexpr std::string_view kOptionLetters = "imsxXJU-";
constexpr std::string_view kNewlineVerbs[] = {"(*CR)", "(*LF)", "(*CRLF)", "(*ANY)", "(*ANYCRLF)"};

class Rewriter {
 public:
  Rewriter(std::string_view pattern, LineEndType type, int compileFlags, int execFlags)
      : mPattern(pattern),
        mType(type),
        mLineEnds(type == LineEndType::kCrOrLf ? "\\r\\n" : LineEndEscape()),
        mStartIsLineStart((execFlags & PCRE_NOTBOL) == 0),
        mOptions{.multiline = (compileFlags & PCRE_MULTILINE) != 0,
                 .dotAll = (compileFlags & PCRE_DOTALL) != 0,
                 .extended = (compileFlags & PCRE_EXTENDED) != 0} {}

  std::string Rewrite() {
    while (mAt < mPattern.size()) RewriteItem();
    // PCRE leaves this out again. But a pattern that mentions \r is also tried between CR and LF.
    if (mType == LineEndType::kCrOrLf) mOut += "\\r{0}";
    return std::move(mOut);
  }

 private:
  // The options that (?msx) changes. A change lasts to the end of the group that it stands in.
  struct Options {
    bool multiline;
    bool dotAll;
    bool extended;
  };

  const char* LineEndEscape() const { return LineEndChar(mType) == '\r' ? "\\r" : "\\n"; }

  std::string AtLastLineEnd() const { return "(?=[" + mLineEnds + "]?\\z)"; }

  bool Follows(std::string_view text) const { return mPattern.substr(mAt).starts_with(text); }

  void Copy(std::size_t count) {
    mOut += mPattern.substr(mAt, count);
    mAt += std::min(count, mPattern.size() - mAt);
  }

  // Copies up to and including `end`, or all and `end` if it doesn't follow, as \E needn't.
  void CopyThrough(std::string_view end) {
    const std::size_t found = mPattern.find(end, mAt);
    Copy(found == std::string_view::npos ? mPattern.size() : found + end.size() - mAt);
    if (found == std::string_view::npos) mOut += end;
  }

  void Replace(std::size_t count, std::string_view replacement) {
    mAt += count;
    mOut += replacement;
  }

  void RewriteItem() {
    switch (mPattern[mAt]) {
      case '\\':
        return RewriteEscape();
      case '[':
        return RewriteClass();
      case '(':
        return OpenGroup();
      case ')':
        if (!mOuterOptions.empty()) {
          mOptions = mOuterOptions.back();
          mOuterOptions.pop_back();
        }
        return Copy(1);
      case '^':
        if (!mOptions.multiline) return Copy(1);
        return Replace(1, (mStartIsLineStart ? "(?<![^" : "(?<=[") + mLineEnds + "])");
      case '$':
        // PCRE's multi-line $ is just right. The other one may only match at the last of these.
        if (mOptions.multiline) return Copy(1);
        return Replace(1, "(?m)$(?-m)" + AtLastLineEnd());
      case '.':
        // PCRE knows single line-end characters itself, and is faster with them.
        if (mOptions.dotAll || mType != LineEndType::kCrOrLf) return Copy(1);
        return Replace(1, "[^\\r\\n]");
      case '#':
        return mOptions.extended ? SkipComment() : Copy(1);
      default:
        return Copy(1);
    }
  }

  // \x outside classes.
  void RewriteEscape() {
    switch (mAt + 1 < mPattern.size() ? mPattern[mAt + 1] : '\0') {
      case 'Q':
        return CopyThrough("\\E");
      case 'c':
        return Copy(3);
      case 'p':
      case 'P':
        return Follows("\\p{") || Follows("\\P{") ? CopyThrough("}") : Copy(2);
      case 'n':
        return RewriteLineEndEscape();
      case 'N':
        return mType == LineEndType::kCrOrLf ? Replace(2, "[^\\r\\n]") : Copy(2);
      case 'Z':
        return Replace(2, AtLastLineEnd());
      default:
        return Copy(2);
    }
  }

  void RewriteLineEndEscape() { Replace(2, LineEndEscape()); }

  // [...], where only \n matters. A ] right at the start is a member.
  void RewriteClass() {
    Copy(1);
    bool negated = false;
    while (true) {
      if (Follows("\\E")) {
        Copy(2);
      } else if (Follows("\\Q\\E")) {
        Copy(4);
      } else if (Follows("^") && !negated) {
        negated = true;
        Copy(1);
      } else {
        break;
      }
    }
    if (Follows("]")) Copy(1);
    while (mAt < mPattern.size() && mPattern[mAt] != ']') {
      if (Follows("\\n")) {
        RewriteLineEndEscape();
      } else if (Follows("\\Q")) {
        CopyThrough("\\E");
      } else if (mPattern[mAt] == '\\') {
        Copy(Follows("\\c") ? 3 : 2);
      } else {
        Copy(PosixNameLength());
      }
    }
    Copy(1);
  }

  // The length of [:name:] here, or 1 if this is none.
  std::size_t PosixNameLength() const {
    if (!Follows("[:") && !Follows("[.") && !Follows("[=")) return 1;
    const char mark = mPattern[mAt + 1];
    for (std::size_t i = mAt + 2; i + 1 < mPattern.size(); ++i) {
      if (mPattern[i] == mark && mPattern[i + 1] == ']') return i + 2 - mAt;
      if (mPattern[i] == ']' || mPattern[i] == '\\' || mPattern[i] == '[') return 1;
    }
    return 1;
  }

  void OpenGroup() {
    if (Follows("(?#")) return CopyThrough(")");
    if (Follows("(*") && mAt + 2 < mPattern.size() &&
        (mPattern[mAt + 2] == ':' || platform::IsLetter(mPattern[mAt + 2]))) {
      for (std::string_view verb : kNewlineVerbs) {
        if (Follows(verb)) return Replace(verb.size(), "");  // the script's option decides
      }
      return CopyThrough(")");
    }
    const Options outer = mOptions;
    if (Follows("(?")) {
      const std::size_t end = mPattern.find_first_not_of(kOptionLetters, mAt + 2);
      const char last = end == std::string_view::npos ? '\0' : mPattern[end];
      if (last == ')' || last == ':') {
        ChangeOptions(mPattern.substr(mAt + 2, end - mAt - 2));
        Copy(end + 1 - mAt);
        if (last == ':') mOuterOptions.push_back(outer);
        return;
      }
    }
    mOuterOptions.push_back(outer);
    Copy(1);
  }

  void ChangeOptions(std::string_view letters) {
    bool on = true;
    for (char letter : letters) {
      if (letter == '-') on = false;
      if (letter == 'm') mOptions.multiline = on;
      if (letter == 's') mOptions.dotAll = on;
      if (letter == 'x') mOptions.extended = on;
    }
  }

  // A blank keeps apart what the comment stood between, as in \1#...
  void SkipComment() {
    while (mAt < mPattern.size() && !IsLineEnd(mType, mPattern[mAt])) ++mAt;
    if (mAt < mPattern.size()) ++mAt;
    mOut += ' ';
  }

  std::string_view mPattern;
  LineEndType mType;
  std::string mLineEnds;  // as members of a class
  bool mStartIsLineStart;
  std::size_t mAt = 0;
  Options mOptions;
  std::vector<Options> mOuterOptions;  // of the open groups
  std::string mOut;
};

}  // namespace

std::string RewritePattern(std::string_view pattern, LineEndType type, int compileFlags,
                           int execFlags) {
  return Rewriter(pattern, type, compileFlags, execFlags).Rewrite();
}

int NewlineFlag(LineEndType type) {
  if (type == LineEndType::kCrOrLf) return PCRE_NEWLINE_ANYCRLF;
  return type == LineEndType::kCr ? PCRE_NEWLINE_CR : PCRE_NEWLINE_LF;
}
