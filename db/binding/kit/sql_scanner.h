// Cuts SQL commands into keywords, names and values. SELECT statements and conditions are read by
// the query layer.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "db/kernel/base/integers.h"

// A value as it was written or bound; lives no longer than that text.
class SqlValue {
 public:
  explicit SqlValue(std::string_view bytes) : mBytes(bytes) {}
  explicit SqlValue(std::string unescaped) : mUnescaped(std::move(unescaped)) {}
  static SqlValue Unquoted(std::string_view bytes) {
    SqlValue value(bytes);
    value.mIsUnquoted = true;
    return value;
  }

  std::string_view GetBytes() const { return mUnescaped ? *mUnescaped : mBytes; }
  bool IsNull() const;  // the word, however it was written
  bool IsUnquoted() const { return mIsUnquoted; }

 private:
  std::string_view mBytes;
  std::optional<std::string> mUnescaped;
  bool mIsUnquoted = false;
};

// Whether the text ends within quotes or brackets.
bool HasOpenQuote(const char* text);

// Keywords are recognised in any letter case and may have blanks before them. Names and values
// begin where the scanner stands; it then passes over the blanks behind them.
class SqlScanner {
 public:
  explicit SqlScanner(const char* text) : mPosition(text) {}

  const char* GetPosition() const { return mPosition; }
  bool IsAtEnd() const { return *mPosition == 0; }
  void SkipBlanks();

  bool IsKeyword(std::string_view word) const;
  bool TakeKeyword(std::string_view word);  // with the blanks behind it
  bool Take(char character);                // only when it stands here
  void ExpectKeyword(std::string_view word, i32 error);
  void Expect(char character, i32 error);

  // Letters, digits and "_", or anything in quotes or square brackets; 604 when these aren't
  // closed. Throws the error for an empty name and for one that is too long.
  std::string ReadTableName(i32 error);
  std::string ReadFieldName(i32 error);
  std::string ReadName();  // can be empty

  //   'text' or "text"   a backslash before the quote makes it part of the text
  //   :2                 the second bind; 628 when there is none
  //   anything else      up to a blank or one of ( ) , : ;
  SqlValue ReadValue(std::span<const std::string_view> binds);
  bool HasOpenQuote() const { return mHasOpenQuote; }  // the last value ran to the end of the text

  // 604 when anything but blanks and one semicolon is left.
  void ExpectEnd();

 private:
  std::string ReadName(size_t maxLength, i32 error);
  std::optional<SqlValue> ReadBind(std::span<const std::string_view> binds);
  SqlValue ReadQuoted();

  const char* mPosition;
  bool mHasOpenQuote = false;
};
