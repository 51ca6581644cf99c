/*
 * Translates a pattern into byte code in one pass, without a syntax tree. Run calls CompileNext
 * until the pattern ends, and each call takes one construct and appends its instructions.
 * Quantifiers and "|" come after the code they act on, so they insert instructions in front of it;
 * the stack of groups remembers where the current atom and alternative begin. Jumps are relative,
 * so a stretch of code that moves as a whole stays correct, but addresses kept outside the code do
 * not. Errors leave as a PatternError with one of the messages below.
 */
#include "db/regex/regex_compiler.h"

#include <algorithm>
#include <bitset>

namespace regex {
namespace {

constexpr char kPrematureEnd[] = "premature end of regular expression";
constexpr char kInvalid[] = "invalid regular expression";
constexpr char kUndefinedSequence[] = "undefined (?...) sequence";
constexpr char kUndefinedOption[] = "undefined (?...) inline option";
constexpr char kUnmatchedClose[] = "unmatched )";
constexpr char kUnmatchedOpen[] = "unmatched (";
constexpr char kBigQuantifier[] = "too big quantifier in {,}";
constexpr char kReversedQuantifier[] = "can't do {n,m} with n > m";
constexpr char kNestedQuantifier[] = "nested *?+ in regexp";
constexpr char kTooBig[] = "regular expression too big";

constexpr int kMaxGroups = 253;
// Limits a literal that grows byte by byte. RepeatByCopying may lengthen it further, up to the 255
// that the length byte can hold.
constexpr int kMaxLiteral = 127;
// Stands for no address, for the end of the pattern in Peek and for a whole class in
// TakeClassMember. It never equals a byte, as those are 0 to 255.
constexpr int kNone = -1;

using Members = std::bitset<256>;

constexpr bool IsDigit(int c) {
  return c >= '0' && c <= '9';
}
constexpr bool IsOctal(int c) {
  return c >= '0' && c <= '7';
}
constexpr bool IsUpper(int c) {
  return c >= 'A' && c <= 'Z';
}
constexpr bool IsLower(int c) {
  return c >= 'a' && c <= 'z';
}
constexpr bool IsAlpha(int c) {
  return IsUpper(c) || IsLower(c);
}
constexpr bool IsSpace(int c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}
constexpr bool IsGraph(int c) {
  return c > ' ' && c <= '~';
}

// The value of a hexadecimal digit, or -1. The "x" of an escape may be doubled, as in "\xx41".
constexpr int HexValue(int c) {
  if (IsDigit(c)) return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return c == 'x' ? 0 : -1;
}

struct NamedClass {
  std::string_view name;
  bool (*accepts)(int c);
};

// These are ASCII classes: bytes from 128 on belong to none of them. "xdigit" has to leave out
// 'x', which HexValue accepts.
constexpr NamedClass kNamedClasses[] = {
    {"alnum", [](int c) { return IsAlpha(c) || IsDigit(c); }},
    {"alpha", IsAlpha},
    {"blank", [](int c) { return c == ' ' || c == '\t'; }},
    {"cntrl", [](int c) { return c < 32 || c == 127; }},
    {"digit", IsDigit},
    {"graph", IsGraph},
    {"lower", IsLower},
    {"print", [](int c) { return c >= ' ' && c <= '~'; }},
    {"punct", [](int c) { return IsGraph(c) && !IsAlpha(c) && !IsDigit(c); }},
    {"space", IsSpace},
    {"upper", IsUpper},
    {"xdigit", [](int c) { return c != 'x' && HexValue(c) >= 0; }},
};
// The length of "xdigit", which limits how far TakeNamedClass looks for the closing ":]". A longer
// name must raise it.
constexpr int kLongestClassName = 6;

template <class Predicate>
Members MembersWhere(Predicate accepts) {
  Members members;
  for (int c = 0; c < 256; ++c) members[c] = accepts(c);
  return members;
}

// The classes that a letter after "\" stands for, the same within "[...]" and outside but for the
// vertical tab, which is a space only within.
bool ClassEscape(int letter, bool inBrackets, Members& members) {
  switch (letter) {
    case 'd':
    case 'D':
      members = MembersWhere(IsDigit);
      break;
    case 's':
    case 'S':
      members = MembersWhere(IsSpace);
      if (!inBrackets) members.reset('\v');
      break;
    case 'w':
    case 'W':
      members = MembersWhere([](int c) { return IsWordByte(static_cast<std::uint8_t>(c)); });
      break;
    default:
      return false;
  }
  // The capital letter is the complement. It is taken after the vertical tab was removed, so
  // outside brackets "\S" includes that byte.
  if (IsUpper(letter)) members.flip();
  return true;
}

struct Options {
  bool ignoreCase = false;
  bool dotMatchesNewline = false;
  bool extended = false;
};

// One level of parentheses; the pattern itself is the outermost.
struct Group {
  enum Kind { kPattern, kCapturing, kPlain, kLookAhead, kNegativeLookAhead };
  Kind kind = kPattern;
  int start = 0;            // its first instruction
  int number = 0;           // of a capturing group
  Options options;          // in force where it began
  int alternative = 0;      // where the current alternative begins
  int pendingJump = kNone;  // leaves the alternative before the current one
  int atom = kNone;         // what a quantifier here would repeat, up to the end of the code
};

class Compiler {
 public:
  Compiler(std::string_view pattern, bool ignoreCase, const CaseTable* fold)
      : mPattern(pattern), mFold(fold) {
    mOptions.ignoreCase = ignoreCase;
    // The pattern's own level is never popped, so Top() always has a group.
    mGroups.push_back(Group{});
  }

  CompiledCode Run() {
    while (!AtEnd()) CompileNext();
    if (mGroups.size() > 1) throw PatternError{kUnmatchedOpen};
    // The last alternative simply runs off the end, and the one before it jumps there. In "a|b"
    // the pending jump at 6 leads to 12.
    if (Top().pendingJump != kNone) WriteJump(Top().pendingJump, jump, End());
    // Moves the code out, so a Compiler runs once. The second value is the number of capturing
    // groups.
    return {std::move(mCode), mNextGroup - 1};
  }

 private:
  Group& Top() { return mGroups.back(); }
  int End() const { return static_cast<int>(mCode.size()); }

  // The pattern.
  bool AtEnd() const { return mPosition == mPattern.size(); }
  // Looking past the end gives kNone, so callers can compare without asking AtEnd first.
  int Peek(std::size_t ahead = 0) const {
    const std::size_t at = mPosition + ahead;
    return at < mPattern.size() ? static_cast<std::uint8_t>(mPattern[at]) : kNone;
  }
  int Take() {
    // This is also what ends an unclosed "[" or "(?#", whose loops just keep taking bytes.
    if (AtEnd()) throw PatternError{kPrematureEnd};
    return static_cast<std::uint8_t>(mPattern[mPosition++]);
  }
  bool TakeIf(int c) {
    if (Peek() != c) return false;
    ++mPosition;
    return true;
  }
  int Fold(int c) const { return mOptions.ignoreCase && mFold ? (*mFold)[c] : c; }

  // The code.
  void MakeRoom(int bytes) const {
    // Keeps each address within 16 bits, which the wrapping displacements rely on.
    if (End() + bytes > kMaxCode) throw PatternError{kTooBig};
  }
  void Emit(std::initializer_list<int> bytes) {
    MakeRoom(static_cast<int>(bytes.size()));
    for (int byte : bytes) mCode.push_back(static_cast<std::uint8_t>(byte));
  }
  void EmitAtom(std::initializer_list<int> bytes) {
    Top().atom = End();
    Emit(bytes);
  }
  void Insert(int address, int bytes) {
    MakeRoom(bytes);
    // Everything from this address on moves up. Jumps within the moved part keep their
    // displacement, but a caller must work out End() and other later addresses again.
    mCode.insert(mCode.begin() + address, bytes, unused);
    mLiteral = kNone;  // may have moved
  }
  void WriteNumber(int address, int value) {
    mCode[address] = static_cast<std::uint8_t>(value);
    mCode[address + 1] = static_cast<std::uint8_t>(value >> 8);
  }
  void WriteJump(int address, Opcode opcode, int target) {
    mCode[address] = opcode;
    // The displacement counts from the end of its operand. A jump at 10 back to 4 stores 4 - 10 -
    // 3 = -9, as 0xFFF7, and TargetOf wraps it back to 4.
    WriteNumber(address + 1, target - address - 3);
  }
  void WriteCountedJump(int address, Opcode opcode, int target, int count) {
    // Counted jumps take 5 bytes, yet their displacement still counts from address + 3, in front
    // of the count.
    WriteJump(address, opcode, target);
    WriteNumber(address + 3, count);
  }

  void CompileNext();
  void AddLiteral(int byte, bool exact);
  bool QuantifierFollows() const;
  void SkipComment();

  void CompileEscape();
  int TakeHexEscape();
  int TakeOctalEscape();
  int EscapedByte(int letter);
  void CompileNumberEscape();

  void CompileClass();
  int TakeClassMember(Members& members);
  bool TakeNamedClass(Members& members);
  void EmitClass(Opcode opcode, const Members& members);

  void CompileQuantifier(int min, int max);
  void CompileBraces();
  bool TakeBounds(int& min, int& max);
  void Repeat(int min, int max, bool lazy);
  void RepeatLoop(int min, int max, bool lazy);
  void RepeatCounted(int min, int max, bool lazy);
  bool RepeatByCopying(int count);

  void CompileAlternative();
  void OpenParenthesis();
  void OpenGroup(Group::Kind kind);
  void CloseGroup();
  void CompileInlineOptions();
  void ChangeOptions(const Options& options);

  std::string_view mPattern;
  std::size_t mPosition = 0;
  const CaseTable* mFold;
  Code mCode;
  Options mOptions;
  std::vector<Group> mGroups;
  int mNextGroup = 1;
  int mLiteral = kNone;        // the exactn that a literal may be appended to
  int mPlainGroupEnd = kNone;  // the end of the code after the last stop_paren
};

void Compiler::CompileNext() {
  const int c = Take();
  if (mOptions.extended) {
    // Blanks and "#" comments emit nothing and leave the atom alone, so "a *" still repeats the a.
    // Classes read their own bytes, so a blank within "[...]" counts even here.
    if (IsSpace(c) && c != '\v') return;
    if (c == '#') {
      while (!AtEnd() && Take() != '\n') {
      }
      return;
    }
  }
  switch (c) {
    case '.':
      return EmitAtom({anychar});
    case '^':
      // An anchor isn't an atom: in "^*" at the start there is nothing to repeat, and the
      // quantifier is refused.
      return Emit({begline});
    case '$':
      return Emit({endline});
    case '[':
      return CompileClass();
    case '*':
      return CompileQuantifier(0, kUnbounded);
    case '+':
      return CompileQuantifier(1, kUnbounded);
    case '?':
      return CompileQuantifier(0, 1);
    case '{':
      return CompileBraces();
    case '|':
      return CompileAlternative();
    case '(':
      return OpenParenthesis();
    case ')':
      return CloseGroup();
    case '\\':
      return CompileEscape();
    default:
      return AddLiteral(c, false);
  }
}

// An exact literal is compared as it is even where case is ignored.
void Compiler::AddLiteral(int byte, bool exact) {
  // Folding happens here, once, and not each time the code runs.
  if (!exact) byte = Fold(byte);
  // The byte 0xFF is itself the mark for an exact byte, so it needs the mark in front even as an
  // ordinary literal.
  const bool escaped = exact || byte == kExactNext;
  const int length = escaped ? 2 : 1;
  // Extends the last literal only if no instruction has come after it. In "abc*" the b joins the
  // a, but the c gets its own exactn so that "*" repeats the c alone.
  const bool append = mLiteral != kNone && After(mCode, mLiteral) == End() &&
                      mCode[mLiteral + 1] + length <= kMaxLiteral && !QuantifierFollows();
  if (!append) {
    mLiteral = End();
    EmitAtom({exactn, 0});
  }
  if (escaped) Emit({kExactNext});
  Emit({byte});
  // The length counts the mark as well: an exact byte adds 2.
  mCode[mLiteral + 1] += length;
}

// A quantifier repeats one byte, which then needs an instruction of its own. Blanks and comments
// may stand between the two.
bool Compiler::QuantifierFollows() const {
  std::size_t at = mPosition;
  while (at < mPattern.size()) {
    const int c = static_cast<std::uint8_t>(mPattern[at]);
    if (mOptions.extended && IsSpace(c) && c != '\v') {
      ++at;
    } else if (mOptions.extended && c == '#') {
      at = std::min(mPattern.find('\n', at), mPattern.size());
    } else if (mPattern.substr(at, 3) == "(?#") {
      at = mPattern.find(')', at);
      // The comment never closes, so compiling it will throw anyway.
      if (at == std::string_view::npos) return false;
      ++at;
    } else {
      return c == '+' || c == '?' || c == '*' || c == '^' || c == '{';
    }
  }
  return false;
}

void Compiler::CompileEscape() {
  // Take would report a premature end; a single "\" at the end is an invalid expression instead.
  if (AtEnd()) throw PatternError{kInvalid};
  const int c = Take();
  Members members;
  switch (c) {
    case 'A':
      return Emit({begbuf});
    case 'z':
      return Emit({endbuf});
    case 'Z':
      return Emit({endbuf2});
    case 'b':
      return Emit({wordbound});
    case 'B':
      return Emit({notwordbound});
    case '<':
      return Emit({wordbeg});
    case '>':
      return Emit({wordend});
    case 'w':
      return EmitAtom({wordchar});
    case 'W':
      return EmitAtom({notwordchar});
    case 'x':
      return AddLiteral(TakeHexEscape(), true);
    case '0':
      return AddLiteral(TakeOctalEscape(), true);
    default:
      // Only 1 to 9 get here, as "\0" always begins an octal number.
      if (IsDigit(c)) return CompileNumberEscape();
      if (ClassEscape(c, false, members)) return EmitClass(charset, members);
      return AddLiteral(EscapedByte(c), false);
  }
}

int Compiler::TakeHexEscape() {
  if (AtEnd()) throw PatternError{kPrematureEnd};
  int value = 0;
  for (int digits = 0; digits < 2 && HexValue(Peek()) >= 0; ++digits) {
    // Takes at most two digits: "\x414" is the byte 0x41 followed by a literal "4".
    value = value * 16 + HexValue(Take());
  }
  return value;
}

int Compiler::TakeOctalEscape() {
  int value = 0;
  // After "\0" up to three more digits count, so "\0101" is 65. Three digits can reach 511, which
  // is cut to a byte below.
  for (int digits = 0; digits < 3 && IsOctal(Peek()); ++digits) value = value * 8 + Take() - '0';
  return value & 0xFF;
}

int Compiler::EscapedByte(int letter) {
  switch (letter) {
    case 'a':
      return '\a';
    case 'e':
      return 27;
    case 'f':
      return '\f';
    case 'n':
      return '\n';
    case 'r':
      return '\r';
    case 't':
      return '\t';
    case 'v':
      return '\v';
    default:
      return letter;
  }
}

// "\12" refers back to group 12 when the pattern has it by now, and is an octal number otherwise.
void Compiler::CompileNumberEscape() {
  // Goes back to the digit that CompileEscape has taken, and remembers it in case the number turns
  // out to be octal.
  const std::size_t firstDigit = --mPosition;
  // The loop stops growing the number at 254. That is never below mNextGroup, so a long row of
  // digits can't overflow or pass for a group.
  int number = 0;
  while (IsDigit(Peek())) number = std::min(number * 10 + Take() - '0', kMaxGroups + 1);
  // Groups count from their opening parenthesis on, so one that is still open can be referred to.
  if (number < mNextGroup) return EmitAtom({duplicate, number});
  mPosition = firstDigit;
  AddLiteral(TakeOctalEscape(), true);
}

void Compiler::CompileClass() {
  const Opcode opcode = TakeIf('^') ? charset_not : charset;
  Members members;
  bool first = true;
  // The first member is taken even if it is "]": "[]a]" holds "]" and "a".
  while (first || Peek() != ']') {
    first = false;
    if (Peek() == '[' && Peek(1) == ':' && TakeNamedClass(members)) continue;
    int low = TakeClassMember(members);
    // A class can't begin a range. In "[\d-z]" the "-" is read next, as an ordinary member.
    if (low == kNone) continue;
    int high = low;
    // A "-" right before the closing "]" is a member of its own.
    if (Peek() == '-' && Peek(1) != ']') {
      Take();
      Members ignored;
      // A class escape gives kNone here, which is below any byte, so "[a-\d]" is refused by the
      // test for a reversed range.
      high = TakeClassMember(ignored);
      // With case ignored, "a-Z" is a range of letters.
      if (low > high && high != kNone) {
        // "a-Z" is 97 to 90 and becomes 65 to 90 when the table maps to capitals. Where case
        // counts, Fold changes nothing and the range is refused.
        low = Fold(low);
        high = Fold(high);
      }
      if (low > high) throw PatternError{kInvalid};
    }
    // Members are stored in their folded form, like literals.
    for (int c = low; c <= high; ++c) members.set(Fold(c));
  }
  Take();
  EmitClass(opcode, members);
}

// The byte that stands next within "[...]", or kNone for an escape that adds a whole class.
int Compiler::TakeClassMember(Members& members) {
  const int c = Take();
  if (c != '\\') return c;
  const int letter = Take();
  Members added;
  if (ClassEscape(letter, true, added)) {
    members |= added;
    return kNone;
  }
  if (letter == 'x') return TakeHexEscape();
  // A backspace in here, where a word boundary would make no sense.
  if (letter == 'b') return '\b';
  if (IsDigit(letter)) {
    // Counts the digit just taken as the first of up to three: "[\101]" holds "A". There are no
    // references to groups within brackets.
    --mPosition;
    return TakeOctalEscape();
  }
  return EscapedByte(letter);
}

// "[:name:]". A "[:" that no ":]" closes soon enough is two ordinary members.
bool Compiler::TakeNamedClass(Members& members) {
  // Looks just far enough to see the longest name with its ":]".
  const std::string_view rest = mPattern.substr(mPosition + 2, kLongestClassName + 2);
  const std::size_t length = rest.find(":]");
  if (length == std::string_view::npos) {
    // In "[[:a]" this adds "[" and ":" and leaves the "a" and the "]" to the loop of CompileClass.
    members.set('[');
    members.set(':');
    mPosition += 2;
    return true;
  }
  const std::string_view name = rest.substr(0, length);
  const auto* named = std::find_if(std::begin(kNamedClasses), std::end(kNamedClasses),
                                   [&](const NamedClass& entry) { return entry.name == name; });
  // Once ":]" has been found, an unknown name is an error and no longer a row of plain members.
  if (named == std::end(kNamedClasses)) throw PatternError{kInvalid};
  members |= MembersWhere(named->accepts);
  mPosition += 2 + length + 2;
  // A named class can't begin a range: "[[:digit:]-z]" is refused, while the "-" in "[[:digit:]-]"
  // is a member.
  if (Peek() == '-' && Peek(1) != ']') throw PatternError{kInvalid};
  return true;
}

void Compiler::EmitClass(Opcode opcode, const Members& members) {
  int length = 32;
  std::uint8_t bitmap[32] = {};
  // Byte c sets bit c % 8 of bitmap byte c / 8. Zero bytes at the end are then dropped: "[0-9]"
  // reaches up to 57, in byte 7, and needs 8 bytes. An empty set needs none.
  for (int c = 0; c < 256; ++c) bitmap[c / 8] |= members[c] << c % 8;
  while (length > 0 && bitmap[length - 1] == 0) --length;
  EmitAtom({opcode, length});
  // The bitmap doesn't go through Emit, so the limit is checked here.
  MakeRoom(length);
  mCode.insert(mCode.end(), bitmap, bitmap + length);
  Emit({0, 0});
}

void Compiler::CompileQuantifier(int min, int max) {
  if (Top().atom == kNone) throw PatternError{kInvalid};
  const bool lazy = TakeIf('?');
  // Refuses "a**" and also "a+?+", as the "?" has been taken by now.
  if (Peek() == '*' || Peek() == '+') throw PatternError{kNestedQuantifier};
  Repeat(min, max, lazy);
}

// A "{" that no bounds follow is a literal.
void Compiler::CompileBraces() {
  // "a{" at the end of the pattern is an error, whereas "a{x" takes the brace as a literal.
  if (Top().atom == kNone || AtEnd()) throw PatternError{kInvalid};
  int min;
  int max;
  if (!TakeBounds(min, max)) return AddLiteral('{', false);
  // kUnbounded lies above kMaxRepeat and needs its exception, or "{2,}" would be too big.
  if (min > kMaxRepeat || (max > kMaxRepeat && max != kUnbounded)) {
    throw PatternError{kBigQuantifier};
  }
  if (max < min) throw PatternError{kReversedQuantifier};
  Repeat(min, max, TakeIf('?'));
}

// Reads "n}", "n,}" or "n,m}", or nothing.
bool Compiler::TakeBounds(int& min, int& max) {
  const std::size_t start = mPosition;
  const auto takeNumber = [&](int& number) {
    if (!IsDigit(Peek())) return false;
    // The loop holds the number at 32768 at most, so any row of digits stays too big without
    // overflowing.
    number = 0;
    while (IsDigit(Peek())) number = std::min(number * 10 + Take() - '0', kUnbounded + 1);
    // A written 32767 is too big, not unbounded.
    if (number == kUnbounded) ++number;
    return true;
  };
  if (takeNumber(min)) {
    max = min;
    // "{2}" sets both bounds to 2 and "{2,}" leaves the upper one open. "{,5}" has no lower bound
    // and isn't read as bounds at all.
    if (TakeIf(',') && !takeNumber(max)) max = kUnbounded;
    if (TakeIf('}')) return true;
  }
  // Gives back what was read, so that the text after the "{" compiles as ordinary pattern.
  mPosition = start;
  return false;
}

void Compiler::Repeat(int min, int max, bool lazy) {
  const int atom = Top().atom;
  if (min == 1 && max == 1) return;
  mLiteral = kNone;
  if (max == 0) {
    // The code for "{0}" stays but is jumped over, so groups within it keep their numbers.
    Insert(atom, 3);
    WriteJump(atom, jump, End());
  } else if (max == 1 || (max == kUnbounded && min <= 1)) {
    RepeatLoop(min, max, lazy);
  } else if (min != max || !RepeatByCopying(min)) {
    RepeatCounted(min, max, lazy);
  }
}

void Compiler::RepeatLoop(int min, int max, bool lazy) {
  const int atom = Top().atom;
  // A lone "." needs no loop: ".*" is one anychar_repeat, and ".+" an anychar with an
  // anychar_repeat after it.
  if (max == kUnbounded && !lazy && End() == atom + 1 && mCode[atom] == anychar) {
    if (min == 0) {
      mCode[atom] = anychar_repeat;
    } else {
      Emit({anychar_repeat});
    }
    return;
  }
  if (max == kUnbounded) Emit({unused, unused, unused});
  // The loop's head is an on_failure_jump. Lazy loops and "+" need one more instruction before it,
  // which is run once on entry.
  const int entry = lazy || min == 1 ? 3 : 0;
  Insert(atom, entry + 3);
  const int head = atom + entry;
  // Taken only after all the room has been made, so the targets below are final. For "a*" the
  // literal moves from 0 to 3, the on_failure_jump at 0 leads to 9 and the jump at 6 goes back to
  // 0.
  const int end = End();
  if (min == 1) {
    // Enters behind the on_failure_jump, so the first pass isn't optional. Later passes come
    // through the head.
    WriteJump(atom, dummy_failure_jump, head + 3);
  } else if (lazy) {
    WriteJump(atom, try_next, end);
  }
  WriteJump(head, on_failure_jump, end);
  if (max == kUnbounded) WriteJump(end - 3, lazy ? finalize_push : maybe_finalize_jump, head);
}

// Short atoms that repeat a fixed number of times are written out: answers false for others.
bool Compiler::RepeatByCopying(int count) {
  // The code only grows, so this holds just until something is emitted after the stop_paren.
  const bool plainGroup = mPlainGroupEnd == End();
  const int atom = Top().atom;
  // Copies go in front of the stop_paren, so that the group still closes once, at its end.
  const int end = End() - (plainGroup ? 1 : 0);
  const int literal = atom + (plainGroup && mCode[atom] == start_paren ? 1 : 0);
  const bool isLiteral = literal < end && mCode[literal] == exactn && After(mCode, literal) == end;
  int copied = atom;
  // A lone literal grows in place: "(?:ab){3}" becomes one exactn of 2 * 3 = 6 bytes. The total
  // must fit the length byte.
  if (isLiteral && mCode[literal + 1] * count < 256) {
    copied = literal + 2;
    mCode[literal + 1] *= count;
  } else if (end - atom >= 10 || count >= 5) {
    return false;
  }
  // A copy of its own, since the insertions below move or reallocate the code it comes from.
  const Code body(mCode.begin() + copied, mCode.begin() + end);
  MakeRoom(static_cast<int>(body.size()) * (count - 1));
  for (int i = 1; i < count; ++i) mCode.insert(mCode.begin() + end, body.begin(), body.end());
  // The stop_paren has moved; with the new mark a further "{n}" still recognizes the group.
  mPlainGroupEnd = plainGroup ? End() : kNone;
  return true;
}

void Compiler::RepeatCounted(int min, int max, bool lazy) {
  const int first = Top().atom;
  const int second = first + 5;
  const int head = second + 5;
  Emit({unused, unused, unused, unused, unused});
  // Room for two set_number_at and the succeed_n; the 5 bytes emitted before are for the jump at
  // the end.
  Insert(first, 15);
  const int end = End();
  // Both counts are set on each entry, so a loop within another loop starts afresh. For "a{2,9}"
  // at 0 the atom moves to 15 and the last jump to 18: this one writes 8 to 21, and the next
  // writes 2 to 13.
  WriteCountedJump(first, set_number_at, end - 2, max - 1);
  WriteCountedJump(second, set_number_at, head + 3, min);
  WriteCountedJump(head, succeed_n, end, min);
  // The first pass comes without this jump, so it allows one fewer than the maximum.
  WriteCountedJump(end - 5, lazy ? finalize_push_n : jump_n, head, max - 1);
}

void Compiler::CompileAlternative() {
  Group& group = Top();
  // Makes room for the on_failure_jump that tries the next alternative. The pending jump lies
  // right before this address and doesn't move.
  Insert(group.alternative, 3);
  // The jump that left the alternative before this one goes on to this one's own.
  if (group.pendingJump != kNone) WriteJump(group.pendingJump, jump_past_alt, End());
  // Its target isn't known yet: the next "|" or the end of the group or pattern writes it. In
  // "a|b" it is at 6, and the on_failure_jump at 0 leads to 9, where b begins.
  group.pendingJump = End();
  Emit({unused, unused, unused});
  WriteJump(group.alternative, on_failure_jump, End());
  group.alternative = End();
  // A quantifier can't reach back over the "|", so "a|*" is refused.
  group.atom = kNone;
}

void Compiler::OpenParenthesis() {
  if (!TakeIf('?')) return OpenGroup(Group::kCapturing);
  switch (Take()) {
    case ':':
      return OpenGroup(Group::kPlain);
    case '=':
      return OpenGroup(Group::kLookAhead);
    case '!':
      return OpenGroup(Group::kNegativeLookAhead);
    case '#':
      while (Take() != ')') {
      }
      return;
    case '-':
    case 'i':
    case 'p':
    case 'x':
      // Gives the letter back, since CompileInlineOptions reads all of them itself.
      --mPosition;
      return CompileInlineOptions();
    default:
      throw PatternError{kUndefinedSequence};
  }
}

void Compiler::OpenGroup(Group::Kind kind) {
  Group group;
  group.kind = kind;
  group.start = End();
  group.options = mOptions;
  switch (kind) {
    case Group::kCapturing:
      if (mNextGroup > kMaxGroups) throw PatternError{kTooBig};
      // Numbers follow the order of the opening parentheses.
      group.number = mNextGroup++;
      // The last byte is the count of groups, which CloseGroup fills in once those nested here are
      // known.
      Emit({start_memory, group.number, 0});
      break;
    case Group::kPlain:
      Emit({start_paren});
      break;
    case Group::kNegativeLookAhead:
      // CloseGroup writes both jumps, when it knows where the look-ahead ends.
      Emit({start_nowidth, 0, 0, on_failure_jump, 0, 0});
      break;
    default:
      Emit({start_nowidth, 0, 0});
  }
  // Lies behind the opening instructions, so whatever is inserted later stays within the group and
  // its start never moves.
  group.alternative = End();
  mGroups.push_back(group);
}

void Compiler::CloseGroup() {
  if (mGroups.size() == 1) throw PatternError{kUnmatchedClose};
  const Group group = Top();
  if (group.pendingJump != kNone) {
    // Only the last alternative, which has no on_failure_jump of its own, runs this; the jump from
    // the one before leads past it.
    Emit({push_dummy_failure});
    WriteJump(group.pendingJump, jump, End());
  }
  // Comes before the closing instruction, so the switch back is part of the group and is repeated
  // with it. In "(a(?i)b)c" the c minds case again.
  ChangeOptions(group.options);
  mGroups.pop_back();
  // From here on a quantifier repeats the whole group.
  Top().atom = group.start;
  switch (group.kind) {
    case Group::kCapturing: {
      // Counts this group and those opened within it: for the outer one of "((a)(b))" that is 4 -
      // 1 = 3.
      const int count = mNextGroup - group.number;
      mCode[group.start + 2] = static_cast<std::uint8_t>(count);
      Emit({stop_memory, group.number, count});
      break;
    }
    case Group::kPlain:
      Emit({stop_paren});
      mPlainGroupEnd = End();
      break;
    default:
      if (group.kind == Group::kNegativeLookAhead) {
        // Reached when the inner pattern matches, which is when a negative look-ahead has to fail.
        // If it doesn't match, the on_failure_jump leads past this to the stop_nowidth.
        Emit({pop_and_fail});
        WriteJump(group.start + 3, on_failure_jump, End());
      }
      // End() is where the stop_nowidth is about to go, so the target is its operand, one byte
      // further.
      WriteJump(group.start, start_nowidth, End() + 1);
      Emit({stop_nowidth, 0, 0});
      // A quantifier after a look-ahead repeats nothing.
      Top().atom = End();
  }
}

// "(?i)", "(?p-x:". Changes hold to the end of the enclosing group, even when a group opens here.
void Compiler::CompileInlineOptions() {
  // Changes are collected and take effect together at ")" or ":". In "(?i-x)" the "-" turns off
  // only the letters after it.
  Options options = mOptions;
  bool on = true;
  for (;;) {
    const int c = Take();
    switch (c) {
      case '-':
        on = false;
        break;
      case 'i':
        options.ignoreCase = on;
        break;
      case 'p':
        options.dotMatchesNewline = on;
        break;
      case 'x':
        options.extended = on;
        break;
      case ')':
      case ':':
        // Comes before OpenGroup, so the new group saves the changed options and closing it
        // doesn't undo them.
        ChangeOptions(options);
        if (c == ':') return OpenGroup(Group::kPlain);
        // The atom before can't be repeated across the options: "a(?i)*" is refused.
        Top().atom = kNone;
        return;
      default:
        throw PatternError{kUndefinedOption};
    }
  }
}

void Compiler::ChangeOptions(const Options& options) {
  // Only real changes emit code. The extended option emits none, as it affects just how the
  // pattern is read.
  if (options.ignoreCase != mOptions.ignoreCase) {
    Emit({options.ignoreCase ? casefold_on : casefold_off});
  }
  if (options.dotMatchesNewline != mOptions.dotMatchesNewline) {
    Emit({options.dotMatchesNewline ? posix_on : posix_off});
  }
  mOptions = options;
}

}  // namespace

CompiledCode CompileToCode(std::string_view pattern, bool ignoreCase, const CaseTable* fold) {
  // Starting with case ignored emits no casefold_on, so the code alone doesn't show it. The
  // pattern and the table are used only during this call.
  return Compiler(pattern, ignoreCase, fold).Run();
}

}  // namespace regex
