// A SELECT statement as the parser leaves it. Nothing here is evaluated.
//
// FROM entries are named by their position in the FROM list, from 0: one table can stand there more
// than once, so neither a table nor a field tells which entry is meant.
#pragma once

#include <memory>
#include <vector>

#include "db/kernel/field/condition.h"
#include "db/kernel/object/base_object.h"
#include "db/kernel/object/link.h"

// A FROM entry: a table and the name by which the statement refers to it.
struct OBL_Alias {
  OBL_BaseObject* object;
  FBL_String name;  // that of the table when no other was given
};

using SQL_ObjectsArray = std::vector<OBL_Alias>;

// A field of a FROM entry. It can be one that the table inherits: then its values stand under
// object->FindPart(record, *field), not under the entry's record.
struct SQL_EntryField {
  FBL_BaseField* field = nullptr;
  u32 entry = 0;
};

// A result column.
struct SQL_SelectExpr : SQL_EntryField {
  enum Kind : u8 { kField, kCountAll, kCount, kSum, kAvg, kMin, kMax };

  Kind kind = kField;
  bool isDistinct = false;  // of aggregates

  bool IsAggregate() const { return kind != kField; }
};

// Where in the text of the statement something stands; nowhere when it is empty.
struct SQL_TextPlace {
  u32 start = 0;
  u32 end = 0;
};

// The WHERE clause: comparisons of a field with a value, combined by AND and OR. NOT has been moved
// into the comparisons, comparisons of two fields have become links.
struct SQL_Where {
  enum Kind : u8 { kComparison, kAnd, kOr };

  Kind kind = kComparison;
  std::vector<SQL_Where> operands;  // of AND and OR: two or more. A chain of ANDs is one node, so
                                    // the depth of the tree is that of the brackets

  // Of a comparison; op is never kAnd or kOr. One with kNone compares nothing: the statement can be
  // parsed, but finding its rows throws 616.
  u32 entry = 0;
  SQL_Condition condition;
  SQL_TextPlace valuePlace;  // of a value that is a number or stands in quotes
};

// A link between two FROM entries.
struct SQL_LInfo {
  // Which entry keeps the records that have no partner in the other one.
  enum Kind : u8 { kInner, kLeft, kRight, kFull };

  OBL_Link* link = nullptr;
  std::unique_ptr<OBL_Link> owned;  // the same, when it was made for the statement
  u32 left = 0;                     // the entry written before the operator
  u32 right = 0;
  u16 leftBranch = 1;  // the branch of the link that the left entry stands for: 1 or 2
  Kind kind = kInner;
};

using SQL_LinkArray = std::vector<SQL_LInfo>;

// The link that "left = right" stands for: a pointer field, or a relation made for the statement.
// Throws 613 for fields of the same entry and for fields that can't form a link.
SQL_LInfo MakeFieldLink(const SQL_ObjectsArray& objects, const SQL_EntryField& left,
                        const SQL_EntryField& right, SQL_LInfo::Kind kind);

// A key of ORDER BY. Its field and entry are always known, except for the columns of aggregates.
struct SQL_OrderKey : SQL_EntryField {
  u32 column = 0;  // the result column, from 1; 0 for a field that is none
  bool isAscending = true;
};

struct SQL_Statement {
  SQL_ObjectsArray objects;            // one or more
  SQL_LinkArray links;                 // join all entries into one tree: one fewer than entries
  std::unique_ptr<SQL_Where> where;    // null when no comparison is left
  std::vector<SQL_SelectExpr> select;  // one or more
  std::vector<SQL_EntryField> groupBy;
  std::vector<SQL_OrderKey> orderBy;  // with aggregates each has a column
  bool hasAggregates = false;
  bool isDistinct = false;      // DISTINCT after SELECT
  bool isFromDistinct = false;  // DISTINCT after FROM: drops rows equal to the one before
};
