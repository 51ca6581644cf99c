// Rows that are equal in some fields: DISTINCT, GROUP BY and the aggregates.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "db/sql/query/join_set.h"
#include "db/sql/query/statement.h"

// Sorts the rows and leaves the first one of each run that is equal in all keys.
void KeepDistinctRows(OBL_JoinSet_Ram& rows, const std::vector<SQL_SortKey>& keys);

// The type of the column that Sum makes of a field of this type. Throws 610 for what is no number.
u8 GetSumType(u8 fieldType);

// The groups of GROUP BY, and what a select list with aggregates gives for each of them.
class SQL_RowGroups {
 public:
  // The rows have a column for each FROM entry. All of them are one group when there is no GROUP BY
  // or no row. The statement must live as long as the groups.
  SQL_RowGroups(const SQL_Statement& statement, std::unique_ptr<OBL_JoinSet_Ram> rows);

  u32 Count() const { return static_cast<u32>(mStarts.size()) - 1; }

  // Computes a column for all groups. What it returns puts the value of a group, from 0, into a
  // field, and leaves the field alone when that is NULL.
  using Writer = std::function<void(u32 group, FBL_BaseField& target)>;
  Writer Compute(const SQL_SelectExpr& item) const;

 private:
  // A record of a group, once for each row that it stands in.
  struct Member {
    RecID record;
    u32 group;
    auto operator<=>(const Member&) const = default;
  };
  using Members = std::vector<Member>;

  OBL_BaseObject& ObjectOf(const SQL_SelectExpr& item) const {
    return *mStatement.objects[item.entry].object;
  }
  Members GetMembers(u32 entry) const;
  std::vector<u32> RankMembers(const SQL_SelectExpr& item, const Members& members) const;
  std::vector<RecID> FindFirst(u32 entry) const;
  std::vector<RecID> FindExtremes(const SQL_SelectExpr& item) const;
  bool KeepDistinct(const SQL_SelectExpr& item, Members& members) const;

  Writer CopyValues(const SQL_SelectExpr& item, std::vector<RecID> records) const;
  Writer AddUp(const SQL_SelectExpr& item) const;

  const SQL_Statement& mStatement;
  std::unique_ptr<OBL_JoinSet_Ram> mRows;  // group after group
  std::vector<u32> mStarts;                // the first row of each group, from 1, and the end
  bool mIsGrouped;
};
