#include "db/sql/query/where_filter.h"

#include <algorithm>
#include <optional>

#include "db/kernel/base/error.h"

namespace {

bool ComparesSomething(SQL_Condition::Operator op) {
  return op >= SQL_Condition::kEqual && op <= SQL_Condition::kBeginsWith;
}

// A comparison that the kind of field can't answer selects nothing, negated or not.
std::unique_ptr<FBL_BitSet> FindRecords(OBL_BaseObject& object, const SQL_Condition& condition) {
  if (!ComparesSomething(condition.op)) throw xFBL_Exception(kErrorWrongExpression);
  auto found = object.FindByCondition(&condition);
  return found ? std::move(found)
               : std::make_unique<FBL_BitSet>(object.GetOwnTable()->GetMaxRecID());
}

bool IsLowerBound(SQL_Condition::Operator op) {
  return op == SQL_Condition::kGreater || op == SQL_Condition::kGreaterOrEqual;
}

bool IsUpperBound(SQL_Condition::Operator op) {
  return op == SQL_Condition::kLess || op == SQL_Condition::kLessOrEqual;
}

// "a >= 5 AND a < 9" as one condition: apart, each of the two can select half a table. None where
// the two say something else. Of texts that are indexed by words, different words may satisfy them;
// and a Boolean takes bounds that are the same for that value, though they are excluded.
std::optional<SQL_Condition> MakeRange(const SQL_Where& one, const SQL_Where& other) {
  if (one.kind != SQL_Where::kComparison || other.kind != SQL_Where::kComparison) return {};
  const SQL_Condition& first = one.condition;
  const SQL_Condition& second = other.condition;
  if (IsUpperBound(first.op) && IsLowerBound(second.op)) return MakeRange(other, one);
  if (!IsLowerBound(first.op) || !IsUpperBound(second.op)) return {};
  if (one.entry != other.entry || first.field != second.field) return {};
  if (first.negated || second.negated) return {};
  const u8 type = first.field->GetTypeCode();
  const bool isByWords = (first.field->GetFlags() & kIndexByWords) != 0;
  if (type == kTypeText || type == kTypeBoolean || isByWords) return {};
  SQL_Condition range(first.op, first.field, first.value);
  range.upper = {second.value, second.op == SQL_Condition::kLessOrEqual};
  return range;
}

}  // namespace

SQL_WhereFilter::SQL_WhereFilter(const SQL_Statement& statement)
    : mStatement(statement), mRecords(statement.objects.size()) {
  if (statement.where) {
    Node root = Evaluate(*statement.where);
    const auto demand = [this](Node& node) {
      if (node.kind == SQL_Where::kComparison) {
        mRecords[node.entry] = std::move(node.records);
      } else {
        mRest.push_back(std::move(node));
      }
    };
    if (root.kind == SQL_Where::kAnd) {
      for (Node& operand : root.operands) demand(operand);
    } else {
      demand(root);
    }
  }
  for (u32 entry = 0; entry < mRecords.size(); ++entry) {
    if (!mRecords[entry]) mRecords[entry] = statement.objects[entry].object->GetAllRecords();
  }
}

// Equalities first: they mostly leave few records, and then the rest needn't be searched for.
// Patterns last: a search for one reads all texts.
void SQL_WhereFilter::EvaluateAnd(const std::vector<SQL_Where>& operands, Node& node) const {
  const auto turnOf = [](const SQL_Where& operand) {
    const SQL_Condition::Operator op = operand.condition.op;
    if (operand.kind != SQL_Where::kComparison) return 1;
    if (op == SQL_Condition::kEqual) return 0;
    return op == SQL_Condition::kPattern || op == SQL_Condition::kRegEx ? 2 : 1;
  };
  const auto compare = [&](u32 entry, const SQL_Condition& condition) {
    if (!KeepFew(node, entry, condition)) Combine(node, Evaluate(entry, condition));
  };
  for (const int turn : {0, 1, 2}) {
    for (size_t i = 0; i < operands.size(); ++i) {
      const SQL_Where& operand = operands[i];
      if (turnOf(operand) != turn) continue;
      const auto range =
          i + 1 < operands.size() ? MakeRange(operand, operands[i + 1]) : std::nullopt;
      if (range) {
        compare(operand.entry, *range);
        ++i;
      } else if (operand.kind == SQL_Where::kComparison) {
        compare(operand.entry, operand.condition);
      } else {
        Join(node, Evaluate(operand));
      }
    }
  }
}

// When the entry has few records left, their values tell which of them satisfy the condition.
bool SQL_WhereFilter::KeepFew(Node& node, u32 entry, const SQL_Condition& condition) const {
  constexpr u32 kFew = 100;
  const auto known = std::find_if(node.operands.begin(), node.operands.end(), [&](const Node& one) {
    return one.kind == SQL_Where::kComparison && one.entry == entry;
  });
  return known != node.operands.end() && known->records->Count() <= kFew &&
         mStatement.objects[entry].object->KeepByCondition(condition, *known->records);
}

// What is of the same kind comes in with its operands.
void SQL_WhereFilter::Join(Node& node, Node operand) {
  if (operand.kind != node.kind) return Combine(node, std::move(operand));
  for (Node& inner : operand.operands) Combine(node, std::move(inner));
}

SQL_WhereFilter::Node SQL_WhereFilter::Evaluate(u32 entry, const SQL_Condition& condition) const {
  Node node;
  node.entry = entry;
  node.records = FindRecords(*mStatement.objects[entry].object, condition);
  return node;
}

// An AND or OR whose operands all concern one entry becomes a single set.
SQL_WhereFilter::Node SQL_WhereFilter::Evaluate(const SQL_Where& where) const {
  Node node;
  node.kind = where.kind;
  if (where.kind == SQL_Where::kComparison) return Evaluate(where.entry, where.condition);
  if (where.kind == SQL_Where::kAnd) {
    EvaluateAnd(where.operands, node);
  } else {
    for (const SQL_Where& operand : where.operands) Join(node, Evaluate(operand));
  }
  if (node.operands.size() != 1) return node;
  Node single = std::move(node.operands.front());
  return single;
}

// At most one set for each entry.
void SQL_WhereFilter::Combine(Node& node, Node operand) {
  if (operand.kind == SQL_Where::kComparison) {
    for (Node& other : node.operands) {
      if (other.kind != SQL_Where::kComparison || other.entry != operand.entry) continue;
      other.records = node.kind == SQL_Where::kAnd ? other.records->Intersection(*operand.records)
                                                   : other.records->Union(*operand.records);
      return;
    }
  }
  node.operands.push_back(std::move(operand));
}

bool SQL_WhereFilter::Accepts(const RecID* tuple) const {
  return std::all_of(mRest.begin(), mRest.end(),
                     [tuple](const Node& node) { return node.Accepts(tuple); });
}

bool SQL_WhereFilter::Node::Accepts(const RecID* tuple) const {
  const auto accepts = [tuple](const Node& node) { return node.Accepts(tuple); };
  switch (kind) {
    case SQL_Where::kAnd:
      return std::all_of(operands.begin(), operands.end(), accepts);
    case SQL_Where::kOr:
      return std::any_of(operands.begin(), operands.end(), accepts);
    case SQL_Where::kComparison:
      break;
  }
  return records->Include(tuple[entry]);
}
