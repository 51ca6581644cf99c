/*
 * Reads a SELECT statement from left to right through pointers into the caller's text, which must
 * therefore outlive the lexer. Next() skips blanks, notes where the token starts and lets Read()
 * choose between the end, quoted text, a number, an operator and a word. ReadWord() tries the
 * keywords first and looks for fields only once ResolveNames() has given the FROM entries; until
 * then a name is plain text. Names and literals share one text buffer, so reading the next one
 * overwrites the last.
 */
#include "db/sql/query/select_lexer.h"

#include <algorithm>

#include "db/kernel/base/decimal.h"
#include "db/kernel/base/sql_text.h"
#include "platform/ascii.h"

namespace {

using Token = SQL_Token;

struct KnownToken {
  std::string_view text;
  Token token;
};

// Whole words are compared, so the order plays no part here, unlike in kOperators.
constexpr KnownToken kKeywords[] = {
    {"ALL", Token::kAll},       {"AND", Token::kAnd},   {"ASC", Token::kAsc},
    {"AS", Token::kAs},         {"AVG", Token::kAvg},   {"BETWEEN", Token::kBetween},
    {"COUNT", Token::kCount},   {"DESC", Token::kDesc}, {"DISTINCT", Token::kDistinct},
    {"FROM", Token::kFrom},     {"IN", Token::kIn},     {"IS", Token::kIs},
    {"LEFT", Token::kLeft},     {"LIKE", Token::kLike}, {"MAX", Token::kMax},
    {"MIN", Token::kMin},       {"NOT", Token::kNot},   {"NO_CASE", Token::kNoCase},
    {"NULL", Token::kNull},     {"OR", Token::kOr},     {"REGEX", Token::kRegEx},
    {"SELECT", Token::kSelect}, {"SUM", Token::kSum},   {"WHERE", Token::kWhere},
};

// Keywords only with BY behind them.
constexpr KnownToken kClauses[] = {{"GROUP", Token::kGroupBy}, {"ORDER", Token::kOrderBy}};

// The longer ones first.
constexpr KnownToken kOperators[] = {
    {"*=*", Token::kFullOuter},     {"**", Token::kStarStar},
    {"*=", Token::kLeftOuter},      {"=*", Token::kRightOuter},
    {"<>", Token::kNotEqual},       {"<=", Token::kLessOrEqual},
    {">=", Token::kGreaterOrEqual}, {"*", Token::kStar},
    {"=", Token::kEqual},           {"<", Token::kLess},
    {">", Token::kGreater},         {"(", Token::kOpen},
    {")", Token::kClose},           {",", Token::kComma},
};

bool IsQuote(char character) {
  return character == '\'' || character == '"';
}

bool IsLineBreak(char character) {
  return character == '\r' || character == '\n';
}

// What must stand behind SELECT and FROM.
bool EndsWord(char character) {
  // A tab or a bracket doesn't count.
  return character == ' ' || IsLineBreak(character);
}

// Signs and full stops count anywhere, so that a date such as 1-2-3 stays one token.
bool IsOfNumber(char character) {
  return platform::IsDigit(character) || character == '-' || character == '.' || character == '+';
}

}  // namespace

// The text ends at its first NUL. Without one, find() returns npos, the largest size_t, and min()
// takes the size.
SQL_Lexer::SQL_Lexer(std::string_view text)
    : mBegin(text.data()),
      mEnd(mBegin + std::min(text.size(), text.find('\0'))),
      mPosition(mBegin),
      mStart(mBegin) {}

// The error carries the offset behind what was read last, not that of the token's start.
void SQL_Lexer::Fail(i32 code) const {
  throw xOBL_ParserError(code, static_cast<u32>(mPosition - mBegin));
}

bool SQL_Lexer::FindSelect() {
  constexpr std::string_view kSelect = "SELECT";
  // More than six characters must be left, as the one behind the word is read too. SELECT at the
  // very end is therefore not found.
  for (; mEnd - mPosition > std::ssize(kSelect); ++mPosition) {
    const std::string_view word(mPosition, kSelect.size());
    if (!platform::EqualIgnoringCase(word, kSelect) || !EndsWord(*word.end())) continue;
    mPosition = word.end();
    return true;
  }
  return false;
}

bool SQL_Lexer::FindFrom() {
  while (mPosition < mEnd) {
    if (IsQuote(*mPosition)) {
      ScanSqlQuotedString(&mPosition, mEnd);
      continue;
    }
    const char* const start = mPosition;
    // Moves over a whole word or bracketed name at once, so that FROM inside one is passed over.
    // Where nothing is read, the step below keeps the loop going.
    if (!platform::IsSpace(*start)) ScanName();
    if (mPosition == start) {
      ++mPosition;
      continue;
    }
    // Taken from the statement and not from mText, so that [FROM] keeps its brackets and doesn't
    // match.
    const std::string_view word(start, mPosition - start);
    if (mPosition < mEnd && !EndsWord(*mPosition)) continue;
    const bool isField = start != mBegin && start[-1] == '.';
    if (!isField && platform::EqualIgnoringCase(word, "FROM")) return true;
  }
  return false;
}

bool SQL_Lexer::IsLiteral() const {
  return IsNumber() || (mStart < mEnd && IsQuote(*mStart));
}

bool SQL_Lexer::IsNumber() const {
  return mStart < mEnd && IsOfNumber(*mStart);
}

bool SQL_Lexer::IsBrokenNumber() const {
  if (!IsNumber()) return false;
  // In 5x the token ends behind 5 and a letter follows. In 3-2 the token is three characters long,
  // but the number that begins it is shorter.
  const bool runsOn =
      mPosition < mEnd && (platform::IsLetterOrDigit(*mPosition) || *mPosition == '_');
  return runsOn || GetNumberLength() != mPosition - mStart;
}

std::ptrdiff_t SQL_Lexer::GetNumberLength() const {
  return MeasureDouble({mStart, static_cast<size_t>(mEnd - mStart)});
}

SQL_Token SQL_Lexer::Next() {
  while (mPosition < mEnd && platform::IsSpace(*mPosition)) ++mPosition;
  // Must be set before Read(), which measures numbers from here and returns here when GROUP has no
  // BY.
  mStart = mPosition;
  return mToken = Read();
}

SQL_Token SQL_Lexer::Read() {
  // The position stays, so that further calls return kEnd again.
  if (mPosition == mEnd || *mPosition == ';') return Token::kEnd;
  if (IsQuote(*mPosition)) {
    mText = ScanSqlQuotedString(&mPosition, mEnd);
    return Token::kText;
  }
  if (IsOfNumber(*mPosition)) {
    // For 1e5 the run ends behind the 1, and the measured length takes in the rest. For 3-2 the
    // run is the longer one and stays whole, which IsBrokenNumber() relies on.
    mPosition = std::find_if_not(mPosition, mEnd, IsOfNumber);
    mPosition = std::max(mPosition, mStart + GetNumberLength());  // with its exponent
    mText.Assign(std::string_view(mStart, mPosition - mStart));
    return Token::kText;
  }
  return ReadOperator();
}

SQL_Token SQL_Lexer::ReadOperator() {
  if (platform::IsLetter(*mPosition)) return ReadWord();
  const std::string_view rest(mPosition, mEnd - mPosition);
  // The first match wins. With * in front, *=* would be read as * and =*.
  for (const KnownToken& known : kOperators) {
    if (!rest.starts_with(known.text)) continue;
    mPosition += known.text.size();
    return known.token;
  }
  return ReadWord();
}

SQL_Token SQL_Lexer::ReadWord() {
  ScanName();
  if (mPosition == mStart) {
    // Without this step the next call would stop at the same character.
    ++mPosition;
    return Token::kForeign;
  }
  for (const KnownToken& keyword : kKeywords) {
    if (platform::EqualIgnoringCase(mText, keyword.text)) return keyword.token;
  }
  for (const KnownToken& clause : kClauses) {
    if (!platform::EqualIgnoringCase(mText, clause.text)) continue;
    // This overwrites mText with the word behind. If it isn't BY, the first word is read again
    // from its start, so that GROUP or ORDER alone can still be a name.
    ScanName();
    if (platform::EqualIgnoringCase(mText, "BY")) return clause.token;
    mPosition = mStart;
    ScanName();
  }
  return mObjects ? ResolveName() : Token::kText;
}

// Into mText, whose room serves all names. A bracketed one can hold a line break: it stands for a
// blank.
void SQL_Lexer::ScanName() {
  ScanSqlName(mText, &mPosition, mEnd);
  std::replace_if(mText.Data(), mText.Data() + mText.Length(), IsLineBreak, ' ');
}

SQL_Token SQL_Lexer::ResolveName() {
  const SQL_ObjectsArray& objects = *mObjects;
  mField = {};
  if (mPosition == mEnd || *mPosition != '.') {
    // The first entry that has such a field wins, even if later ones have it too.
    for (u32 entry = 0; entry < objects.size(); ++entry) {
      FBL_BaseField* const field = objects[entry].object->FindField(mText.CString());
      if (!field) continue;
      mField = {field, entry};
      return Token::kField;
    }
    return Token::kText;
  }

  const auto named = std::find_if(objects.begin(), objects.end(), [this](const OBL_Alias& object) {
    return platform::EqualIgnoringCase(object.name, mText);
  });
  if (named == objects.end()) Fail(kErrorSqlTableNotFound);
  mField.entry = static_cast<u32>(named - objects.begin());
  ++mPosition;
  const std::string_view rest(mPosition, mEnd - mPosition);
  // Tested before the single *, which would match as well and leave the second one over.
  if (rest.starts_with("**")) {
    mPosition += 2;
    return Token::kEntryStarStar;
  }
  if (rest.starts_with('*')) {
    ++mPosition;
    return Token::kEntryStar;
  }
  // Not a text, unlike a single name that is no field: that would compare with something that
  // nobody has written.
  ScanName();
  mField.field = named->object->FindField(mText.CString());
  if (!mField.field) Fail(kErrorSqlFieldNotFound);
  return Token::kField;
}
