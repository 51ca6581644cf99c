#include "script/source/lexer.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include "script/ir/source_context.h"
#include "script/source/tokens.h"

SemRef TokenValue;

namespace {

// What the characters of words and numbers are. Bytes from 128 up are letters.
constexpr bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}
constexpr bool IsWordStart(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c < 0;
}
constexpr bool IsWordCharacter(char c) {
  return IsWordStart(c) || IsDigit(c);
}

struct LexerState {
  const char* next = "";  // the text that is still to be read
  std::int32_t parenDepth = 0;
  // For telling assignments: the words so far outside parentheses, those behind a point apart;
  // whether the first one can begin an assignment; and whether its "=" can still come.
  std::int32_t wordCount = 0;
  bool hasFirstWord = false;
  bool startsWithName = false;
  bool mayAssign = true;
  bool afterLineEnd = true;  // where further line ends are passed over
};
LexerState lexer;

void BeginStatement() {
  lexer.parenDepth = 0;
  lexer.wordCount = 0;
  lexer.hasFirstWord = false;
  lexer.mayAssign = true;
}

void ForbidAssignment() {
  if (lexer.parenDepth == 0) lexer.mayAssign = false;
}

template <class Predicate>
std::string_view TakeWhile(const char* start, Predicate belongs) {
  while (belongs(*lexer.next)) lexer.next++;
  return {start, lexer.next};
}

bool Take(char wanted) {
  if (*lexer.next != wanted) return false;
  lexer.next++;
  return true;
}

std::int32_t FindKeyword(std::string_view word) {
  static const StringMap* const keywordMap = [] {
    auto* const map = new StringMap;  // for as long as the process lives
    std::uint32_t token = TK_IF;
    for (const char* const keyword : kKeywords) map->Add(keyword, token++);
    return map;
  }();
  const std::uint32_t* const token = keywordMap->Find(word);
  return token ? static_cast<std::int32_t>(*token) : IDENTIFIER;
}

std::int32_t ScanWord(const char* start) {
  const std::string_view word = TakeWhile(start, IsWordCharacter);
  const std::int32_t token = FindKeyword(word);
  if (token == IDENTIFIER) {
    TokenValue = MakeRef<SemIdentifier>(ScriptString(word));
  } else if (token == TK_TRUE || token == TK_FALSE) {
    TokenValue = MakeRef<SemConstant>(token == TK_TRUE ? OperandTrue : OperandFalse);
  }
  if (lexer.parenDepth == 0) lexer.wordCount++;
  if (!lexer.hasFirstWord) {
    lexer.hasFirstWord = true;
    lexer.startsWithName =
        token == IDENTIFIER || token == TK_SELF || token == TK_ME || token == TK_SUPER;
  }
  return token;
}

// Of a number that a Double can't hold: whether it is too large, not too small.
bool IsHugeNumber(std::string_view text) {
  const std::size_t exponentSign = text.find_first_of("eE");
  const std::string_view digits = text.substr(0, exponentSign);
  const std::size_t point = std::min(digits.find('.'), digits.size());
  const std::size_t first = digits.find_first_not_of("0.");
  if (first < point && exponentSign == std::string_view::npos) return true;
  // Where the first digit stands that counts, seen from the point, against the exponent.
  const double magnitude = static_cast<double>(point) - static_cast<double>(first);
  double exponent = 0;
  if (exponentSign != std::string_view::npos) {
    std::string_view rest = text.substr(exponentSign + 1);
    const bool isNegative = rest.starts_with('-');
    if (isNegative || rest.starts_with('+')) rest.remove_prefix(1);
    for (const char digit : rest) exponent = std::min(exponent * 10 + (digit - '0'), 1e10);
    if (isNegative) exponent = -exponent;
  }
  return magnitude + exponent > 0;
}

double ParseNumberText(std::string_view text) {
  double value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error == std::errc::result_out_of_range) {
    return IsHugeNumber(text) ? std::numeric_limits<double>::infinity() : 0;
  }
  return value;
}

std::int32_t MakeRealNumber(std::string_view text) {
  TokenValue = MakeRef<SemConstant>(ConstValue::OfDouble(ParseNumberText(text)), TypeKind::kDouble);
  return REALNUMBER;
}

std::int32_t MakeNumber(std::uint32_t value) {
  TokenValue = MakeRef<SemConstant>(IntegerOperand(static_cast<std::int32_t>(value)));
  return NUMBER;
}

std::int32_t ScanNumber(const char* start) {
  ForbidAssignment();
  std::string_view text = TakeWhile(start, IsDigit);
  bool isReal = text.size() > 10 || (text.size() == 10 && text > "2147483647");
  if (Take('.')) {
    isReal = true;
    text = TakeWhile(start, IsDigit);
  }
  if (Take('e') || Take('E')) {
    isReal = true;
    if (!Take('-')) Take('+');
    text = TakeWhile(start, IsDigit);
  }
  if (isReal) return MakeRealNumber(text);
  std::uint32_t value = 0;
  for (const char digit : text) value = value * 10 + (digit - '0');
  return MakeNumber(value);
}

// The digits behind &H, &O and &B. Of a longer number, the low 32 bits count.
std::int32_t ScanBitPattern(std::int32_t bitsPerDigit) {
  std::uint32_t value = 0;
  for (;; lexer.next++) {
    const char c = *lexer.next;
    const char letter = static_cast<char>(c | 0x20);
    const std::int32_t digit = IsDigit(c)                       ? c - '0'
                               : letter >= 'a' && letter <= 'f' ? letter - 'a' + 10
                                                                : 16;
    if (digit >= 1 << bitsPerDigit) return MakeNumber(value);
    value = value << bitsPerDigit | digit;
  }
}

std::int32_t ScanAmpersand() {
  ForbidAssignment();
  if (Take('H') || Take('h')) return ScanBitPattern(4);
  if (Take('O') || Take('o')) return ScanBitPattern(3);
  if (Take('B') || Take('b')) return ScanBitPattern(1);
  return '&';
}

// Behind the opening quote. Two quotes in a row stand for one, and a line end belongs to the text.
std::int32_t ScanString() {
  ForbidAssignment();
  const char* const start = lexer.next;
  std::int32_t quoteCount = 0;
  for (;; lexer.next++) {
    if (!*lexer.next) break;
    if (*lexer.next != '"') continue;
    if (lexer.next[1] != '"') break;
    lexer.next++;
    quoteCount++;
  }
  const char* const end = lexer.next;
  Take('"');

  ScriptString text;
  if (quoteCount == 0) {
    text = ScriptString(std::string_view(start, end - start));
  } else {
    text.Allocate(end - start - quoteCount);
    const char* from = start;
    char* const to = text.IsEmpty() ? nullptr : text.WritableAt(0);
    for (std::int32_t i = 0; i < text.Length(); i++) {
      to[i] = *from;
      from += *from == '"' ? 2 : 1;
    }
    text.SetEncoding(DefaultEncoding);
  }
  TokenValue = MakeRef<SemConstant>(text);
  return STRING;
}

// A directive, such as #if. No other word may follow the sign.
std::int32_t ScanDirective(const char* start) {
  const std::string_view word =
      TakeWhile(start, [](char c) { return IsDigit(c) || (IsWordStart(c) && c > 0); });
  lexer.mayAssign = false;
  for (const std::int32_t token : {TK_PRAGMA, TK_COMPILEIF, TK_COMPILEELSE, TK_COMPILEENDIF}) {
    if (EqualNames(word, kKeywords[token - TK_IF])) return token;
  }
  return '#';
}

std::int32_t ScanPoint(const char* start) {
  if (Take('.')) return Take('.') ? ELLIPSIS : RANGE;
  if (IsDigit(*lexer.next)) return MakeRealNumber(TakeWhile(start, IsDigit));
  if (lexer.parenDepth == 0) lexer.wordCount--;
  return '.';
}

// The first "=" of a statement such as  x = 1,  a(i).b = 1  or  Me.x = 1  is an assignment; that of
// If a = b Then  and  For i = 1 To 9  isn't.
std::int32_t ScanEqualSign() {
  if (lexer.parenDepth != 0 || !lexer.mayAssign) return '=';
  lexer.mayAssign = false;
  if (lexer.wordCount == 1 && lexer.startsWithName) return ASSIGN;
  return '=';
}

std::int32_t EndLine() {
  SetCurrentLine(CurrentLine() + 1);
  return ENDL;
}

// The line end behind it is read next, and passed over.
std::int32_t SkipComment() {
  while (*lexer.next && *lexer.next != '\r' && *lexer.next != '\n') lexer.next++;
  return ENDL;
}

// One token, line ends and comments among them.
std::int32_t ScanToken() {
  while (*lexer.next == ' ' || *lexer.next == '\t') lexer.next++;
  const char* const start = lexer.next;
  const char c = *start;
  if (!c) return kEndOfText;
  lexer.next++;
  if (IsWordStart(c) || c == '~') {
    const std::int32_t token = ScanWord(start);
    return token == TK_REM ? SkipComment() : token;
  }
  if (IsDigit(c)) return ScanNumber(start);
  switch (c) {
    case '/':
      return *lexer.next == '/' ? SkipComment() : c;
    case '\'':
      return SkipComment();
    case '"':
      return ScanString();
    case '>':
      if (Take('=')) return GE_RELOP;
      return c;
    case '<':
      if (Take('=')) return LE_RELOP;
      if (Take('>')) return NE_RELOP;
      return c;
    case '.':
      return ScanPoint(start);
    case '#':
      return ScanDirective(start);
    case '&':
      return ScanAmpersand();
    case ',':
      ForbidAssignment();
      return c;
    case '=':
      return ScanEqualSign();
    case '(':
      lexer.parenDepth++;
      return c;
    case ')':
      lexer.parenDepth--;
      return c;
    case '\r':
      Take('\n');
      return EndLine();
    case '\n':
      return EndLine();
    default:
      return c;
  }
}

}  // namespace

void ResetLexer(const char* text) {
  lexer = LexerState();
  lexer.next = text;
  TokenValue.Release();
  SetCurrentLine(0);
}

std::int32_t NextToken() {
  TokenValue.Release();
  std::int32_t token = ScanToken();
  while (token == ENDL && lexer.afterLineEnd) {
    BeginStatement();
    token = ScanToken();
  }
  lexer.afterLineEnd = token == ENDL;
  if (token == ENDL) BeginStatement();
  return token;
}
