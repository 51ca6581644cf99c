/*
 * Turns a condition into a tree of comparisons by recursive descent: ParseOr calls ParseAnd, which
 * calls ParsePredicate, which reads a Comparison or starts again for brackets and NOT. They share
 * one lexer, and each leaves it on the first token that it didn't use. A comparison of two fields
 * goes to the statement's links and yields a null node, which ParseAnd drops and which OR and NOT
 * refuse. NOT gets no node of its own: Negate rewrites what stands below it.
 */
#include "db/sql/query/where_parser.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "db/kernel/base/decimal.h"

namespace {

using Token = SQL_Token;
using Node = std::unique_ptr<SQL_Where>;  // null: has become links

// What an operator means between a field and a value, and between two fields.
struct ComparisonOperator {
  Token token;
  SQL_Condition::Operator condition;
  // Empty when the operator can't stand between two fields; AddLink then fails.
  std::optional<SQL_LInfo::Kind> link;
};

// An outer operator between a field and a value still yields a node, with kNone as its condition.
constexpr ComparisonOperator kComparisons[] = {
    {Token::kEqual, SQL_Condition::kEqual, SQL_LInfo::kInner},
    {Token::kLess, SQL_Condition::kLess, {}},
    {Token::kGreater, SQL_Condition::kGreater, {}},
    {Token::kLessOrEqual, SQL_Condition::kLessOrEqual, {}},
    {Token::kGreaterOrEqual, SQL_Condition::kGreaterOrEqual, {}},
    {Token::kNotEqual, SQL_Condition::kNotEqual, {}},
    {Token::kLeftOuter, SQL_Condition::kNone, SQL_LInfo::kLeft},
    {Token::kRightOuter, SQL_Condition::kNone, SQL_LInfo::kRight},
    {Token::kFullOuter, SQL_Condition::kNone, SQL_LInfo::kFull},
};

const ComparisonOperator* FindComparison(Token token) {
  const auto known = std::find_if(std::begin(kComparisons), std::end(kComparisons),
                                  [token](const auto& known) { return known.token == token; });
  return known != std::end(kComparisons) ? known : nullptr;
}

// Swaps an operator for its opposite where it has one: NOT a < 5 becomes a >= 5, which the filter
// can still use as a bound of a range. Others, such as LIKE and IS NULL, toggle the flag, so that
// a double NOT restores them.
void Negate(SQL_Condition& condition) {
  constexpr std::pair<SQL_Condition::Operator, SQL_Condition::Operator> kOpposites[] = {
      {SQL_Condition::kEqual, SQL_Condition::kNotEqual},
      {SQL_Condition::kLess, SQL_Condition::kGreaterOrEqual},
      {SQL_Condition::kGreater, SQL_Condition::kLessOrEqual},
  };
  for (const auto& [one, other] : kOpposites) {
    if (condition.op != one && condition.op != other) continue;
    condition.op = condition.op == one ? other : one;
    return;
  }
  condition.negated = !condition.negated;
}

// By De Morgan's laws: NOT (a = 1 AND b < 2) becomes a <> 1 OR b >= 2.
void Negate(SQL_Where& node) {
  if (node.kind == SQL_Where::kComparison) return Negate(node.condition);
  node.kind = node.kind == SQL_Where::kAnd ? SQL_Where::kOr : SQL_Where::kAnd;
  for (SQL_Where& operand : node.operands) Negate(operand);
}

// One comparison, while it is read.
class Comparison {
 public:
  Comparison(SQL_Lexer& lexer, SQL_Statement& statement) : mLexer(lexer), mStatement(statement) {}

  // Parts are stored by what they are, not by where they stand, so 5 < a and a < 5 give the same
  // condition. When no operator came before the last part, the condition keeps kNone.
  Node Parse() {
    while (true) {
      ParsePart();
      if (mOther.field) return AddLink();
      if (mField.field && mValue) return MakeNode();
    }
  }

 private:
  void ParsePart();
  void ParsePattern();
  void ParseIsNull();
  void ParseLeft();

  void SetOperator(SQL_Condition::Operator op, std::optional<SQL_LInfo::Kind> link = {}) {
    if (mHasOperator) mLexer.Fail(kErrorWrongExpression);
    mHasOperator = true;
    mOperator = op;
    mLink = link;
  }
  void SetValue(FBL_String value) {
    if (mValue) mLexer.Fail(kErrorWrongExpression);
    mValue = std::move(value);
  }
  void TakeValue() {
    SetValue(mLexer.GetText());
    if (mLexer.IsLiteral()) mValuePlace = mLexer.GetPlace();
    mIsNumber = mLexer.IsNumber();
    mIsBrokenNumber = mLexer.IsBrokenNumber();
  }

  // Nothing computes here: a <> 3-2 must not compare with 3.
  void CheckNumber() {
    if (!mIsNumber || !IsNumberType(mField.field->GetTypeCode())) return;
    // The comparison has been read to its end, so this is the token behind it: in a <> 3-2, what
    // follows the 3.
    const Token next = mLexer.Get();
    const bool isFormula = next == Token::kStar || next == Token::kForeign ||
                           (next == Token::kText && mLexer.IsNumber());
    if (mIsBrokenNumber || isFormula) mLexer.Fail(kErrorSyntaxError);
  }

  Node AddLink() {
    if (!mLink) mLexer.Fail(kErrorWrongLink);
    // The field written first is the left one; the sides that kLeft and kRight speak of depend on
    // this order.
    mStatement.links.push_back(MakeFieldLink(mStatement.objects, mField, mOther, *mLink));
    return nullptr;
  }
  Node MakeNode() {
    CheckNumber();
    auto node = std::make_unique<SQL_Where>();
    node->entry = mField.entry;
    // Moves the value out, so a Comparison can make one node only.
    node->condition = SQL_Condition(mOperator, mField.field, std::move(*mValue), mFlag);
    node->valuePlace = mValuePlace;
    return node;
  }

  SQL_Lexer& mLexer;
  SQL_Statement& mStatement;
  SQL_EntryField mField;
  SQL_EntryField mOther;
  std::optional<FBL_String> mValue;
  SQL_TextPlace mValuePlace;
  bool mIsNumber = false;
  bool mIsBrokenNumber = false;
  bool mHasOperator = false;
  SQL_Condition::Operator mOperator = SQL_Condition::kNone;
  std::optional<SQL_LInfo::Kind> mLink;
  // For LIKE and REGEX, 1 when case matters; for LEFT, the number in its brackets; otherwise 0.
  u32 mFlag = 0;
};

void Comparison::ParsePart() {
  switch (mLexer.Get()) {
    case Token::kField:
      (mField.field ? mOther : mField) = mLexer.GetField();
      mLexer.Next();
      return;
    case Token::kText:
      TakeValue();
      mLexer.Next();
      return;
    case Token::kLike:
    case Token::kRegEx:
      return ParsePattern();
    case Token::kIs:
      return ParseIsNull();
    case Token::kLeft:
      return ParseLeft();
    default:
      break;
  }
  const ComparisonOperator* const known = FindComparison(mLexer.Get());
  if (!known) mLexer.Fail(kErrorWrongExpression);
  SetOperator(known->condition, known->link);
  mLexer.Next();
}

void Comparison::ParsePattern() {
  SetOperator(mLexer.Get() == Token::kLike ? SQL_Condition::kPattern : SQL_Condition::kRegEx);
  if (mLexer.Next() != Token::kText) mLexer.Fail(kErrorWrongExpression);
  TakeValue();
  mFlag = 1;  // case-sensitive
  // The lexer is already past the pattern here, so only NO_CASE remains to be stepped over.
  if (mLexer.Next() != Token::kNoCase) return;
  mFlag = 0;
  mLexer.Next();
}

void Comparison::ParseIsNull() {
  const bool isNegated = mLexer.Next() == Token::kNot;
  if (isNegated) mLexer.Next();
  mLexer.Expect(Token::kNull, kErrorExpectedNull);
  SetOperator(isNegated ? SQL_Condition::kIsNotNull : SQL_Condition::kIsNull);
  // NULL needs no value, but Parse goes on reading until there is one.
  SetValue({});
}

// LEFT(a, 3) = 'abc' becomes kBeginsWith with the value abc and the flag 3. It supplies field,
// operator and value at once, so Parse ends after it, and any of them read before makes it fail.
void Comparison::ParseLeft() {
  if (mField.field) mLexer.Fail(kErrorWrongExpression);
  mLexer.Next();
  mLexer.Expect(Token::kOpen, kErrorExpectedOpeningBracket);
  if (mLexer.Get() != Token::kField) mLexer.Fail(kErrorSqlFieldNotFound);
  mField = mLexer.GetField();
  mLexer.Next();
  mLexer.Expect(Token::kComma, kErrorExpectedComma);
  if (mLexer.Get() != Token::kText) mLexer.Fail(kErrorExpectedValue);
  mFlag = ReadULong(mLexer.GetText());
  mLexer.Next();
  mLexer.Expect(Token::kClose, kErrorExpectedClosingBracket);
  mLexer.Expect(Token::kEqual, kErrorWrongExpression);
  if (mLexer.Get() != Token::kText) mLexer.Fail(kErrorExpectedValue);
  SetOperator(SQL_Condition::kBeginsWith);
  TakeValue();
  mLexer.Next();
}

class WhereParser {
 public:
  WhereParser(SQL_Lexer& lexer, SQL_Statement& statement) : mLexer(lexer), mStatement(statement) {}

  Node ParseOr();

 private:
  Node ParseAnd();
  Node ParsePredicate();
  Node ParseNot();

  // Keeps the rule that AND and OR have two or more operands: a single one takes the place of the
  // node, and none, when all have become links, gives null.
  Node Combine(SQL_Where::Kind kind, std::vector<SQL_Where> operands) {
    if (operands.empty()) return nullptr;
    auto node = std::make_unique<SQL_Where>();
    if (operands.size() == 1) {
      *node = std::move(operands.front());
    } else {
      node->kind = kind;
      node->operands = std::move(operands);
    }
    return node;
  }

  // What has been read since there were so many links must be without one.
  void RefuseLinks(size_t before) {
    // Links are only ever appended, so an equal count means that none was added. Then the node
    // just read can't be null, and callers may dereference it.
    if (mStatement.links.size() != before) mLexer.Fail(kErrorWrongLink);
  }

  SQL_Lexer& mLexer;
  SQL_Statement& mStatement;
  u32 mNesting = 0;
};

Node WhereParser::ParseOr() {
  // Links made before this point are no concern of this OR: in a = b AND (c = 1 OR d = 2), with a
  // and b fields, the bracket starts with one link and must end with one.
  const size_t links = mStatement.links.size();
  Node first = ParseAnd();
  if (mLexer.Get() != Token::kOr) return first;
  RefuseLinks(links);
  std::vector<SQL_Where> operands;
  operands.push_back(std::move(*first));
  while (mLexer.Get() == Token::kOr) {
    mLexer.Next();
    Node operand = ParseAnd();
    RefuseLinks(links);
    operands.push_back(std::move(*operand));
  }
  return Combine(SQL_Where::kOr, std::move(operands));
}

Node WhereParser::ParseAnd() {
  std::vector<SQL_Where> operands;
  while (true) {
    // Null for a link, or for brackets that hold nothing but links.
    if (Node operand = ParsePredicate()) operands.push_back(std::move(*operand));
    if (mLexer.Get() != Token::kAnd) return Combine(SQL_Where::kAnd, std::move(operands));
    mLexer.Next();
  }
}

Node WhereParser::ParsePredicate() {
  const bool isNot = mLexer.Get() == Token::kNot;
  if (!isNot && mLexer.Get() != Token::kOpen) return Comparison(mLexer, mStatement).Parse();
  // Bounds the recursion, here and in Negate. NOT (a = 1) counts as two levels until it has been
  // read.
  if (++mNesting > kMaxWhereNesting) mLexer.Fail(kErrorWrongExpression);
  mLexer.Next();
  Node node;
  if (isNot) {
    node = ParseNot();
  } else {
    node = ParseOr();
    mLexer.Expect(Token::kClose, kErrorExpectedClosingBracket);
  }
  --mNesting;
  return node;
}

// Applies to one predicate: NOT a = 1 AND b = 2 negates a = 1 only.
Node WhereParser::ParseNot() {
  switch (mLexer.Get()) {
    case Token::kEnd:
    case Token::kForeign:
    case Token::kClose:
    case Token::kAnd:
    case Token::kOr:
    case Token::kGroupBy:
    case Token::kOrderBy:
      // Left to ParsePart, these tokens would fail with kErrorWrongExpression instead.
      mLexer.Fail(kErrorExpectedExpression);
    default:
      break;
  }
  const size_t links = mStatement.links.size();
  Node node = ParsePredicate();
  RefuseLinks(links);
  Negate(*node);
  return node;
}

}  // namespace

// A closing bracket too many isn't refused here: it ends the condition and stays the current token
// for the caller.
std::unique_ptr<SQL_Where> ParseWhere(SQL_Lexer& lexer, SQL_Statement& statement) {
  return WhereParser(lexer, statement).ParseOr();
}
