// Finds the rows of a statement: evaluates WHERE and joins the tables over the links.
#pragma once

#include <memory>
#include <vector>

#include "db/sql/query/join_set.h"
#include "db/sql/query/statement.h"

// The rows that FROM and WHERE select, one column for each of these FROM entries. Throws 616 for a
// condition that compares nothing and what the searches throw.
//
// With one table in ascending order of its records. With several, each row of the tables joined so
// far is followed by its partners in the order of the link.
//
// Comparisons that are joined by AND restrict their tables before the join, so an outer join keeps
// what they leave of the preserved table, and a partner that they exclude counts as none. Anything
// else is tested on the joined rows, where no record satisfies no comparison.
std::unique_ptr<OBL_JoinSet_Ram> FindRows(OBL_DataBase& database, const SQL_Statement& statement,
                                          const std::vector<u32>& entries);
