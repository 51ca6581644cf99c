/*
 * Reads an SQL statement from left to right, without building a tree. The scanner's methods share
 * one position in zero-terminated text and move it past what they take. Keywords, names and values
 * also take the blanks behind them; single characters don't, so callers skip blanks after a comma
 * or bracket.
 */
#include "db/binding/kit/sql_scanner.h"

#include <cstring>

#include "db/kernel/base/decimal.h"
#include "db/kernel/base/error.h"
#include "db/sql/text/name_limits.h"
#include "platform/ascii.h"

namespace {

constexpr const char* kBlanks = " \t\r\n";

bool IsOfWord(char c) {
  return platform::IsLetterOrDigit(c) || c == '_';
}

}  // namespace

bool HasOpenQuote(const char* text) {
  char closing = 0;
  for (const char* p = text; *p; ++p) {
    if (closing != 0) {
      // A backslash keeps a quote open but not a bracket: 'a\'b' and [a\] are both closed.
      if (*p == closing && (closing == ']' || p[-1] != '\\')) closing = 0;
    } else if (*p == '\'' || *p == '"' || *p == '[') {
      closing = *p == '[' ? ']' : *p;
    }
  }
  return closing != 0;
}

bool SqlValue::IsNull() const {
  return platform::EqualIgnoringCase(GetBytes(), "NULL");
}

void SqlScanner::SkipBlanks() {
  mPosition += std::strspn(mPosition, kBlanks);
}

// ---- Keywords

bool SqlScanner::IsKeyword(std::string_view word) const {
  const char* const start = mPosition + std::strspn(mPosition, kBlanks);
  // Text shorter than the word fails the comparison, so the character behind the word isn't read.
  // Otherwise that character keeps "where" from matching "whereabouts".
  const std::string_view found(start, strnlen(start, word.size()));
  return platform::EqualIgnoringCase(found, word) && !IsOfWord(start[word.size()]);
}

bool SqlScanner::TakeKeyword(std::string_view word) {
  if (!IsKeyword(word)) return false;
  SkipBlanks();
  mPosition += word.size();
  SkipBlanks();
  return true;
}

bool SqlScanner::Take(char character) {
  if (*mPosition != character) return false;
  ++mPosition;
  return true;
}

void SqlScanner::ExpectKeyword(std::string_view word, i32 error) {
  if (!TakeKeyword(word)) throw xFBL_Exception(error);
}

void SqlScanner::Expect(char character, i32 error) {
  if (!Take(character)) throw xFBL_Exception(error);
}

void SqlScanner::ExpectEnd() {
  SkipBlanks();
  // One semicolon may stand here; a second is an error.
  Take(';');
  SkipBlanks();
  if (!IsAtEnd()) throw xFBL_Exception(kErrorSyntaxError);
}

// ---- Names

std::string SqlScanner::ReadName() {
  const char* const start = mPosition;
  const char opening = *start;
  std::string name;
  if (opening == '\'' || opening == '"' || opening == '[') {
    const char* const end = std::strchr(start + 1, opening == '[' ? ']' : opening);
    if (!end) throw xFBL_Exception(kErrorSyntaxError);
    name.assign(start + 1, end);
    mPosition = end + 1;
  } else {
    while (IsOfWord(*mPosition)) ++mPosition;
    // Empty where no name starts: the overload with a length limit refuses that, other callers
    // must test it.
    name.assign(start, mPosition);
  }
  SkipBlanks();
  return name;
}

std::string SqlScanner::ReadName(size_t maxLength, i32 error) {
  std::string name = ReadName();
  if (name.empty() || name.size() > maxLength) throw xFBL_Exception(error);
  return name;
}

std::string SqlScanner::ReadTableName(i32 error) {
  return ReadName(kMaxTableName, error);
}

std::string SqlScanner::ReadFieldName(i32 error) {
  return ReadName(kMaxFieldName, error);
}

// ---- Values

SqlValue SqlScanner::ReadValue(std::span<const std::string_view> binds) {
  // Only ReadQuoted sets this again; a bind or plain value must not inherit it from the value
  // before.
  mHasOpenQuote = false;
  std::optional<SqlValue> value = ReadBind(binds);
  if (!value && (*mPosition == '\'' || *mPosition == '"')) value = ReadQuoted();
  if (!value) {
    // Operators don't end a value: 9-4 is read whole, so that RequireNumber can refuse it.
    const size_t length = std::strcspn(mPosition, " \t\r\n(),:;");
    value = SqlValue::Unquoted({mPosition, length});
    mPosition += length;
  }
  SkipBlanks();
  return std::move(*value);
}

std::optional<SqlValue> SqlScanner::ReadBind(std::span<const std::string_view> binds) {
  if (*mPosition != ':') return {};
  u32 length = 0;
  const i32 number = ReadLong(mPosition + 1, &length);
  // The position stays on the colon, where ReadValue then finds an empty value.
  if (number == 0) return {};
  if (number < 0 || static_cast<u32>(number) > binds.size()) {
    throw xFBL_Exception(kErrorInvalidFieldValue);
  }
  // Binds count from 1: :2 moves the position by two and gives binds[1].
  mPosition += 1 + length;
  return SqlValue(binds[number - 1]);
}

SqlValue SqlScanner::ReadQuoted() {
  const char quote = *mPosition++;
  const char* const start = mPosition;
  bool hasEscapes = false;
  // An unclosed string runs to the end of the text and is reported through mHasOpenQuote, not
  // thrown.
  for (; !IsAtEnd() && (*mPosition != quote || mPosition[-1] == '\\'); ++mPosition) {
    hasEscapes |= *mPosition == quote;
  }
  const std::string_view bytes(start, mPosition - start);
  mHasOpenQuote = !Take(quote);
  if (!hasEscapes) return SqlValue(bytes);
  std::string text;
  for (size_t i = 0; i < bytes.size(); ++i) {
    // Only a backslash before the same quote goes: it\'s becomes it's, other backslashes stay.
    const bool isEscape = bytes[i] == '\\' && i + 1 < bytes.size() && bytes[i + 1] == quote;
    if (!isEscape) text += bytes[i];
  }
  return SqlValue(std::move(text));
}
