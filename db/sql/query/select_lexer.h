// Cuts the text of a SELECT statement into tokens and looks up the fields that it names.
#pragma once

#include <cstddef>
#include <string_view>

#include "db/kernel/base/error.h"
#include "db/sql/query/statement.h"

enum class SQL_Token : u8 {
  kEnd,      // of the text: also ";"
  kForeign,  // a character that has no meaning here

  kAll,
  kAnd,
  kAsc,
  kAs,
  kAvg,
  kBetween,
  kCount,
  kDesc,
  kDistinct,
  kFrom,
  kGroupBy,
  kIn,
  kIs,
  kLeft,
  kLike,
  kMax,
  kMin,
  kNoCase,
  kNot,
  kNull,
  kOr,
  kOrderBy,
  kRegEx,
  kSelect,
  kSum,
  kWhere,

  kOpen,
  kClose,
  kComma,
  kStar,      // *
  kStarStar,  // **
  kEqual,
  kLess,
  kGreater,
  kLessOrEqual,
  kGreaterOrEqual,
  kNotEqual,
  kLeftOuter,   // *=
  kRightOuter,  // =*
  kFullOuter,   // *=*

  kText,           // a number, something in quotes, or a name that is no field
  kField,          // name, or entry.name
  kEntryStar,      // entry.*
  kEntryStarStar,  // entry.**
};

// A name is a word or stands in square brackets. Keywords are recognised in both, ignoring case,
// but not behind the full stop of "entry.name".
class SQL_Lexer {
 public:
  explicit SQL_Lexer(std::string_view text);

  // Go behind the next such keyword that has a blank or a line break after it. Anything may stand
  // before SELECT, also an open quote or, right before it, the mark that begins some files. FROM is
  // a word of its own outside of quotes and brackets, and not that of t.from.
  bool FindSelect();
  bool FindFrom();

  // From now on names are looked up in these FROM entries, in their order. They must live as long.
  void ResolveNames(const SQL_ObjectsArray& objects) { mObjects = &objects; }

  // Throws 602 for a name of no entry before a full stop, and 603 for none of its fields behind it.
  SQL_Token Next();
  SQL_Token Get() const { return mToken; }  // the current token
  // Of the current token.
  const SQL_EntryField& GetField() const { return mField; }  // of entry.* and entry.**: no field
  const FBL_String& GetText() const { return mText; }

  SQL_TextPlace GetPlace() const {
    return {static_cast<u32>(mStart - mBegin), static_cast<u32>(mPosition - mBegin)};
  }
  bool IsLiteral() const;  // a number or something in quotes
  bool IsNumber() const;   // without quotes, be it a date
  // Whether there is something in such a number, or right behind it, that belongs to none: 3-2, 5x.
  bool IsBrokenNumber() const;

  const char* GetPosition() const { return mPosition; }  // behind the current token
  const char* GetStart() const { return mStart; }        // of the current token
  void GoTo(const char* position) { mPosition = position; }

  [[noreturn]] void Fail(i32 code) const;

  // Goes on to the next token, or throws the code when this one is another.
  void Expect(SQL_Token token, i32 code) {
    if (mToken != token) Fail(code);
    Next();
  }

 private:
  SQL_Token Read();
  SQL_Token ReadOperator();
  SQL_Token ReadWord();
  SQL_Token ResolveName();
  void ScanName();
  std::ptrdiff_t GetNumberLength() const;  // of the one that begins the current token

  const char* mBegin;
  const char* mEnd;
  const char* mPosition;
  const char* mStart;
  const SQL_ObjectsArray* mObjects = nullptr;
  SQL_Token mToken = SQL_Token::kEnd;
  SQL_EntryField mField;
  FBL_String mText;
};
