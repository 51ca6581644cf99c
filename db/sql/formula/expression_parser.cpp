#include "db/sql/formula/expression_parser.h"

#include <algorithm>
#include <cstring>

#include "db/kernel/base/decimal.h"
#include "db/kernel/base/error.h"
#include "db/kernel/base/sql_text.h"
#include "db/kernel/object/object_table.h"
#include "db/sql/formula/comparison_items.h"
#include "db/sql/formula/field_item.h"
#include "db/sql/formula/function_factory.h"
#include "db/sql/formula/literal_items.h"
#include "db/sql/formula/operator_items.h"
#include "platform/ascii.h"

enum OBL_ExpressionParser::Token : u8 {
  kEnd,
  kForeign,  // a character that has no meaning here
  kAnd,
  kOr,
  kNot,
  kIs,
  kNull,
  kEqual,
  kNotEqual,
  kLess,
  kLessEqual,
  kGreater,
  kGreaterEqual,
  kShiftLeft,
  kShiftRight,
  kPlus,
  kMinus,
  kMultiply,
  kDivide,
  kModulo,
  kOpen,
  kClose,
  kComma,
  kName,
  kLiteral,
};

// Counts the levels of an expression for a scope.
class OBL_ExpressionParser::Nesting {
 public:
  explicit Nesting(OBL_ExpressionParser& parser) : mParser(parser) {
    if (mParser.mNesting == kMaxNesting) mParser.Fail(kErrorSyntaxError);
    ++mParser.mNesting;
  }
  Nesting(const Nesting&) = delete;
  Nesting& operator=(const Nesting&) = delete;
  ~Nesting() { --mParser.mNesting; }

 private:
  OBL_ExpressionParser& mParser;
};

void OBL_ExpressionParser::Fail(i32 code) const {
  throw xOBL_ParserError(code, static_cast<u32>(mPosition - mStart));
}

void OBL_ExpressionParser::Expect(Token token, i32 code) {
  if (mToken != token) Fail(code);
  NextToken();
}

// ---- Tokens

OBL_ExpressionParser::Token OBL_ExpressionParser::NextToken() {
  while (mPosition < mEnd && platform::IsSpace(*mPosition)) ++mPosition;
  if (mPosition == mEnd || *mPosition == ';') return mToken = kEnd;
  const char first = *mPosition;
  if (first == '\'') {
    mLiteral = std::make_unique<OBL_Item_Str>(ScanSqlQuotedString(&mPosition, mEnd));
    return mToken = kLiteral;
  }
  if (first == '.' || platform::IsDigit(first)) {
    ReadNumber();
    return mToken = kLiteral;
  }
  return mToken = first == '[' || platform::IsLetter(first) ? ReadName() : ReadOperator();
}

// Digits and full stops that follow the number belong to it, without a meaning.
void OBL_ExpressionParser::ReadNumber() {
  u32 length = 0;
  mLiteral = std::make_unique<OBL_Item_Double>(
      ReadDouble({mPosition, static_cast<size_t>(mEnd - mPosition)}, &length));
  mPosition = std::find_if(mPosition + length, mEnd, [](char character) {
    return character != '.' && !platform::IsDigit(character);
  });
}

OBL_ExpressionParser::Token OBL_ExpressionParser::ReadName() {
  struct Keyword {
    std::string_view word;
    Token token;
  };
  static constexpr Keyword kKeywords[] = {
      {"AND", kAnd}, {"OR", kOr}, {"NOT", kNot}, {"IS", kIs}, {"NULL", kNull}};

  const bool isBracketed = *mPosition == '[';
  ScanSqlName(mName, &mPosition, mEnd);
  if (isBracketed) return kName;
  if (mPosition < mEnd && *mPosition == '=' && mName.View().ends_with('!')) {
    --mPosition;  // a!=b
    mName.Truncate(mName.Length() - 1);
  }
  for (const Keyword& keyword : kKeywords) {
    if (CompareNoCaseUpTo(mName, keyword.word) == 0) return keyword.token;
  }
  return kName;
}

OBL_ExpressionParser::Token OBL_ExpressionParser::ReadOperator() {
  struct Operator {
    std::string_view text;
    Token token;
  };
  // The longer ones first.
  static constexpr Operator kOperators[] = {
      {"<<", kShiftLeft},  {"<=", kLessEqual}, {"<>", kNotEqual}, {">=", kGreaterEqual},
      {">>", kShiftRight}, {"!=", kNotEqual},  {"<", kLess},      {">", kGreater},
      {"=", kEqual},       {"+", kPlus},       {"-", kMinus},     {"*", kMultiply},
      {"/", kDivide},      {"%", kModulo},     {"(", kOpen},      {")", kClose},
      {",", kComma},
  };
  const std::string_view rest(mPosition, mEnd - mPosition);
  for (const Operator& known : kOperators) {
    if (!rest.starts_with(known.text)) continue;
    mPosition += known.text.size();
    return known.token;
  }
  return kForeign;
}

// ---- Constructs, from the weakest operator to the strongest

namespace {

template <class Item>
std::unique_ptr<OBL_Item> MakeUnary(std::unique_ptr<OBL_Item> operand) {
  OBL_ItemList operands;
  operands.push_back(std::move(operand));
  return std::make_unique<Item>(std::move(operands));
}

template <class Item>
std::unique_ptr<OBL_Item> MakeBinary(std::unique_ptr<OBL_Item> left,
                                     std::unique_ptr<OBL_Item> right) {
  OBL_ItemList operands;
  operands.push_back(std::move(left));
  operands.push_back(std::move(right));
  return std::make_unique<Item>(std::move(operands));
}

}  // namespace

std::unique_ptr<OBL_Item> OBL_ExpressionParser::ParseExpressionText(std::string_view text) {
  mStart = mPosition = text.data();
  mEnd = mStart + text.size();
  return ParseExpression();
}

std::unique_ptr<OBL_Item> OBL_ExpressionParser::ParseExpression() {
  const Nesting level(*this);
  NextToken();
  return ParseOr();
}

std::unique_ptr<OBL_Item> OBL_ExpressionParser::ParseOr() {
  auto first = ParseAnd();
  if (mToken != kOr) return first;
  OBL_ItemList operands;
  operands.push_back(std::move(first));
  while (mToken == kOr) {
    NextToken();
    operands.push_back(ParseAnd());
  }
  return std::make_unique<OBL_Item_Func_Cmp_Or>(std::move(operands));
}

std::unique_ptr<OBL_Item> OBL_ExpressionParser::ParseAnd() {
  auto first = ParseIsNull();
  if (mToken != kAnd) return first;
  OBL_ItemList operands;
  operands.push_back(std::move(first));
  while (mToken == kAnd) {
    NextToken();
    operands.push_back(ParseIsNull());
  }
  return std::make_unique<OBL_Item_Func_Cmp_And>(std::move(operands));
}

std::unique_ptr<OBL_Item> OBL_ExpressionParser::ParseIsNull() {
  auto operand = ParseComparison();
  if (mToken != kIs) return operand;
  const bool isNegated = NextToken() == kNot;
  if (isNegated) NextToken();
  Expect(kNull, kErrorExpectedNull);
  return isNegated ? MakeUnary<OBL_Item_Func_Cmp_IsNotNull>(std::move(operand))
                   : MakeUnary<OBL_Item_Func_Cmp_IsNull>(std::move(operand));
}

std::unique_ptr<OBL_Item> OBL_ExpressionParser::ParseComparison() {
  auto left = ParseNot();
  OBL_Comparison comparison;
  switch (mToken) {
    case kEqual:
      comparison = OBL_Comparison::kEqual;
      break;
    case kNotEqual:
      comparison = OBL_Comparison::kNotEqual;
      break;
    case kLess:
      comparison = OBL_Comparison::kLess;
      break;
    case kLessEqual:
      comparison = OBL_Comparison::kLessEqual;
      break;
    case kGreater:
      comparison = OBL_Comparison::kGreater;
      break;
    case kGreaterEqual:
      comparison = OBL_Comparison::kGreaterEqual;
      break;
    default:
      return left;
  }
  NextToken();
  return MakeComparisonItem(std::move(left), ParseNot(), comparison);
}

// What stands before a NOT is dropped.
std::unique_ptr<OBL_Item> OBL_ExpressionParser::ParseNot() {
  auto operand = ParseShift();
  if (mToken != kNot) return operand;
  NextToken();
  return MakeUnary<OBL_Item_Func_Cmp_Not>(ParseShift());
}

std::unique_ptr<OBL_Item> OBL_ExpressionParser::ParseShift() {
  auto left = ParseAdditive();
  while (true) {
    const Token token = mToken;
    if (token != kShiftLeft && token != kShiftRight) return left;
    NextToken();
    auto right = ParseAdditive();
    left = token == kShiftLeft
               ? MakeBinary<OBL_Item_Func_ShiftLeft>(std::move(left), std::move(right))
               : MakeBinary<OBL_Item_Func_ShiftRight>(std::move(left), std::move(right));
  }
}

std::unique_ptr<OBL_Item> OBL_ExpressionParser::ParseAdditive() {
  auto left = ParseMultiplicative();
  while (true) {
    const Token token = mToken;
    if (token != kPlus && token != kMinus) return left;
    NextToken();
    auto right = ParseMultiplicative();
    left = token == kPlus ? MakeBinary<OBL_Item_Func_Plus>(std::move(left), std::move(right))
                          : MakeBinary<OBL_Item_Func_Minus>(std::move(left), std::move(right));
  }
}

std::unique_ptr<OBL_Item> OBL_ExpressionParser::ParseMultiplicative() {
  auto left = ParsePrimary();
  while (true) {
    const Token token = mToken;
    if (token != kMultiply && token != kDivide && token != kModulo) return left;
    NextToken();
    auto right = ParsePrimary();
    if (token == kMultiply) {
      left = MakeBinary<OBL_Item_Func_Mult>(std::move(left), std::move(right));
    } else if (token == kDivide) {
      left = MakeBinary<OBL_Item_Func_Div>(std::move(left), std::move(right));
    } else {
      left = MakeBinary<OBL_Item_Func_Mod>(std::move(left), std::move(right));
    }
  }
}

std::unique_ptr<OBL_Item> OBL_ExpressionParser::ParsePrimary() {
  switch (mToken) {
    case kMinus: {
      const Nesting level(*this);
      NextToken();
      return MakeUnary<OBL_Item_Func_Neg>(ParsePrimary());
    }
    case kOpen: {
      auto inner = ParseExpression();
      Expect(kClose, kErrorExpectedClosingBracket);
      return inner;
    }
    case kLiteral: {
      auto literal = std::move(mLiteral);
      NextToken();
      return literal;
    }
    case kNull:
      NextToken();
      return std::make_unique<OBL_Item>();
    case kName:
      return ParseName();
    case kForeign:
      Fail(kErrorSyntaxError);
    default:
      return nullptr;
  }
}

std::unique_ptr<OBL_Item> OBL_ExpressionParser::ParseName() {
  const FBL_String name = std::move(mName);
  if (NextToken() == kOpen) {
    auto function = MakeFunctionItem(*this, name);
    Expect(kClose, kErrorExpectedClosingBracket);
    return function;
  }
  FBL_BaseField* const field = mTable.FindField(name.CString());
  const bool isThere = field && std::ranges::find(mMissing, field) == mMissing.end();
  return isThere ? MakeFieldItem(*field, mTable) : nullptr;
}

// ---- The arguments of functions

OBL_ItemList OBL_ExpressionParser::ParseArguments(u32 minCount, u32 maxCount) {
  OBL_ItemList arguments;
  while (arguments.size() < maxCount) {
    arguments.push_back(ParseExpression());
    if (mToken == kClose) {
      if (arguments.size() < minCount) Fail(kErrorNotEnoughParameters);
      return arguments;
    }
    if (mToken != kComma) Fail(kErrorExpectedComma);
  }
  Fail(kErrorExpectedClosingBracket);
}

OBL_ItemList OBL_ExpressionParser::ParseArgumentList() {
  OBL_ItemList arguments;
  do {
    arguments.push_back(ParseExpression());
  } while (mToken == kComma);
  if (mToken != kClose && mToken != kEnd) Fail(kErrorExpectedComma);
  return arguments;
}
