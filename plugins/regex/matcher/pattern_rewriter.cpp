#include "matcher/pattern_rewriter.h"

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
      : pattern_(pattern),
        type_(type),
        lineEnds_(type == LineEndType::kCrOrLf ? "\\r\\n" : LineEndEscape()),
        startIsLineStart_((execFlags & PCRE_NOTBOL) == 0),
        options_{.multiline = (compileFlags & PCRE_MULTILINE) != 0,
                 .dotAll = (compileFlags & PCRE_DOTALL) != 0,
                 .extended = (compileFlags & PCRE_EXTENDED) != 0} {}

  std::string Rewrite() {
    while (at_ < pattern_.size()) RewriteItem();
    // PCRE leaves this out again. But a pattern that mentions \r is also tried between CR and LF.
    if (type_ == LineEndType::kCrOrLf) out_ += "\\r{0}";
    return std::move(out_);
  }

 private:
  // The options that (?msx) changes. A change lasts to the end of the group that it stands in.
  struct Options {
    bool multiline;
    bool dotAll;
    bool extended;
  };

  const char* LineEndEscape() const { return LineEndChar(type_) == '\r' ? "\\r" : "\\n"; }

  std::string AtLastLineEnd() const { return "(?=[" + lineEnds_ + "]?\\z)"; }

  bool Follows(std::string_view text) const { return pattern_.substr(at_).starts_with(text); }

  void Copy(std::size_t count) {
    out_ += pattern_.substr(at_, count);
    at_ += std::min(count, pattern_.size() - at_);
  }

  // Copies up to and including `end`, or all and `end` if it doesn't follow, as \E needn't.
  void CopyThrough(std::string_view end) {
    const std::size_t found = pattern_.find(end, at_);
    Copy(found == std::string_view::npos ? pattern_.size() : found + end.size() - at_);
    if (found == std::string_view::npos) out_ += end;
  }

  void Replace(std::size_t count, std::string_view replacement) {
    at_ += count;
    out_ += replacement;
  }

  void RewriteItem() {
    switch (pattern_[at_]) {
      case '\\':
        return RewriteEscape();
      case '[':
        return RewriteClass();
      case '(':
        return OpenGroup();
      case ')':
        if (!outerOptions_.empty()) {
          options_ = outerOptions_.back();
          outerOptions_.pop_back();
        }
        return Copy(1);
      case '^':
        if (!options_.multiline) return Copy(1);
        return Replace(1, (startIsLineStart_ ? "(?<![^" : "(?<=[") + lineEnds_ + "])");
      case '$':
        // PCRE's multi-line $ is just right. The other one may only match at the last of these.
        if (options_.multiline) return Copy(1);
        return Replace(1, "(?m)$(?-m)" + AtLastLineEnd());
      case '.':
        // PCRE knows single line-end characters itself, and is faster with them.
        if (options_.dotAll || type_ != LineEndType::kCrOrLf) return Copy(1);
        return Replace(1, "[^\\r\\n]");
      case '#':
        return options_.extended ? SkipComment() : Copy(1);
      default:
        return Copy(1);
    }
  }

  // \x outside classes.
  void RewriteEscape() {
    switch (at_ + 1 < pattern_.size() ? pattern_[at_ + 1] : '\0') {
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
        return type_ == LineEndType::kCrOrLf ? Replace(2, "[^\\r\\n]") : Copy(2);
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
    while (at_ < pattern_.size() && pattern_[at_] != ']') {
      if (Follows("\\n")) {
        RewriteLineEndEscape();
      } else if (Follows("\\Q")) {
        CopyThrough("\\E");
      } else if (pattern_[at_] == '\\') {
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
    const char mark = pattern_[at_ + 1];
    for (std::size_t i = at_ + 2; i + 1 < pattern_.size(); ++i) {
      if (pattern_[i] == mark && pattern_[i + 1] == ']') return i + 2 - at_;
      if (pattern_[i] == ']' || pattern_[i] == '\\' || pattern_[i] == '[') return 1;
    }
    return 1;
  }

  void OpenGroup() {
    if (Follows("(?#")) return CopyThrough(")");
    if (Follows("(*") && at_ + 2 < pattern_.size() &&
        (pattern_[at_ + 2] == ':' || platform::IsLetter(pattern_[at_ + 2]))) {
      for (std::string_view verb : kNewlineVerbs) {
        if (Follows(verb)) return Replace(verb.size(), "");  // the script's option decides
      }
      return CopyThrough(")");
    }
    const Options outer = options_;
    if (Follows("(?")) {
      const std::size_t end = pattern_.find_first_not_of(kOptionLetters, at_ + 2);
      const char last = end == std::string_view::npos ? '\0' : pattern_[end];
      if (last == ')' || last == ':') {
        ChangeOptions(pattern_.substr(at_ + 2, end - at_ - 2));
        Copy(end + 1 - at_);
        if (last == ':') outerOptions_.push_back(outer);
        return;
      }
    }
    outerOptions_.push_back(outer);
    Copy(1);
  }

  void ChangeOptions(std::string_view letters) {
    bool on = true;
    for (char letter : letters) {
      if (letter == '-') on = false;
      if (letter == 'm') options_.multiline = on;
      if (letter == 's') options_.dotAll = on;
      if (letter == 'x') options_.extended = on;
    }
  }

  // A blank keeps apart what the comment stood between, as in \1#...
  void SkipComment() {
    while (at_ < pattern_.size() && !IsLineEnd(type_, pattern_[at_])) ++at_;
    if (at_ < pattern_.size()) ++at_;
    out_ += ' ';
  }

  std::string_view pattern_;
  LineEndType type_;
  std::string lineEnds_;  // as members of a class
  bool startIsLineStart_;
  std::size_t at_ = 0;
  Options options_;
  std::vector<Options> outerOptions_;  // of the open groups
  std::string out_;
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
