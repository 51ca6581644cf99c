// Turns the text of a formula into items. Formulas compute the values of calculated fields from the
// other fields of the same record.
//
//   expression   and  { OR and }
//   and          is   { AND is }
//   is           comparison  [ IS [NOT] NULL ]
//   comparison   not  [ (= < > <= >= <> !=) not ]
//   not          shift  |  NOT shift
//   shift        sum  { (<< >>) sum }
//   sum          product  { (+ -) product }
//   product      operand  { (* / %) operand }
//   operand      number  |  'text'  |  name  |  [name]  |  name ( arguments )
//                |  - operand  |  ( expression )  |  NULL
//
// So NOT a = b means (NOT a) = b, and a = b = c is read as a = b: what follows a complete
// expression isn't looked at. A ";" ends the text. A missing operand, and a name that is no field,
// are NULL; a missing operand of a comparison is an error.
#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "db/kernel/field/item.h"
#include "db/sql/formula/function_item.h"

class OBL_ObjectTable;

// Serves one text. Errors are thrown as xOBL_ParserError with the position in the text:
//   604 syntax error, also for more than kMaxNesting levels; 606 no NULL after IS; 608 no ")", an
//   unknown function, or too many arguments; 618 no "," between arguments; 619 too few of them
class OBL_ExpressionParser {
 public:
  // Brackets, calls and minus signs inside each other. Evaluation goes as deep.
  static constexpr u32 kMaxNesting = 200;

  // The text may name fields of the table and of those above it; they must live as long as the
  // items.
  // The missing fields are treated as if the table didn't have them yet.
  explicit OBL_ExpressionParser(const OBL_ObjectTable& table,
                                std::span<FBL_BaseField* const> missing = {})
      : mTable(table), mMissing(missing) {}

  // Null for a text without an expression.
  std::unique_ptr<OBL_Item> ParseExpressionText(std::string_view text);

  // ---- For functions, which find the parser on the "(" behind their name. Each call leaves it on
  // the token behind the last argument. An argument without any text is null.

  std::unique_ptr<OBL_Item> ParseExpression();              // the only one
  OBL_ItemList ParseArguments(u32 minCount, u32 maxCount);  // throws 608, 618, 619
  OBL_ItemList ParseArgumentList();                         // any number

 private:
  enum Token : u8;
  class Nesting;

  Token NextToken();
  Token ReadOperator();
  Token ReadName();
  void ReadNumber();
  [[noreturn]] void Fail(i32 code) const;
  void Expect(Token token, i32 code);  // and goes on to the next

  // Each starts on the first token of its construct and ends on the first one behind it.
  std::unique_ptr<OBL_Item> ParseOr();
  std::unique_ptr<OBL_Item> ParseAnd();
  std::unique_ptr<OBL_Item> ParseIsNull();
  std::unique_ptr<OBL_Item> ParseComparison();
  std::unique_ptr<OBL_Item> ParseNot();
  std::unique_ptr<OBL_Item> ParseShift();
  std::unique_ptr<OBL_Item> ParseAdditive();
  std::unique_ptr<OBL_Item> ParseMultiplicative();
  std::unique_ptr<OBL_Item> ParsePrimary();
  std::unique_ptr<OBL_Item> ParseName();

  const OBL_ObjectTable& mTable;
  std::span<FBL_BaseField* const> mMissing;
  const char* mStart = nullptr;
  const char* mEnd = nullptr;
  const char* mPosition = nullptr;  // behind the current token
  Token mToken{};
  std::unique_ptr<OBL_Item> mLiteral;  // of the current token
  FBL_String mName;                    // the same
  u32 mNesting = 0;
};
