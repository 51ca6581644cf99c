// The WHERE condition of a statement, evaluated table by table.
#pragma once

#include <memory>
#include <vector>

#include "db/kernel/storage/record_set.h"
#include "db/sql/query/statement.h"

// Each comparison is answered by its table, as the set of records that satisfy it. What concerns
// one FROM entry only is combined there; what is left mixes entries and is asked for joined rows.
class SQL_WhereFilter {
 public:
  // Throws 616 for a comparison that compares nothing.
  explicit SQL_WhereFilter(const SQL_Statement& statement);

  // What the whole condition demands of the records of an entry: all of them when it demands
  // nothing.
  const FBL_BitSet& GetRecords(u32 entry) const { return *mRecords[entry]; }

  // Whether a row satisfies the rest. `tuple` has a record for each entry, in their order; 0
  // satisfies no comparison.
  bool IsMixed() const { return !mRest.empty(); }
  bool Accepts(const RecID* tuple) const;

 private:
  struct Node {
    SQL_Where::Kind kind = SQL_Where::kComparison;
    std::vector<Node> operands;
    u32 entry = 0;
    std::unique_ptr<FBL_BitSet> records;  // of a comparison, or of several of one entry

    bool Accepts(const RecID* tuple) const;
  };

  Node Evaluate(const SQL_Where& where) const;
  Node Evaluate(u32 entry, const SQL_Condition& condition) const;
  void EvaluateAnd(const std::vector<SQL_Where>& operands, Node& node) const;
  bool KeepFew(Node& node, u32 entry, const SQL_Condition& condition) const;
  static void Join(Node& node, Node operand);
  static void Combine(Node& node, Node operand);

  const SQL_Statement& mStatement;
  std::vector<std::unique_ptr<FBL_BitSet>> mRecords;  // by entry
  std::vector<Node> mRest;                            // all must accept a row
};
