// Reads the condition of a WHERE clause:
//
//   or         and  { OR and }
//   and        predicate  { AND predicate }
//   predicate  NOT predicate  |  ( or )  |  comparison
//   comparison field operator value  |  value operator field
//              | field LIKE text [NO_CASE]  |  field REGEX text [NO_CASE]
//              | field IS [NOT] NULL  |  LEFT ( field , number ) = text
//              | field (= *= =* *=*) field
//   operator   = < > <= >= <>
//
// "value operator field" means "field operator value": 5 < a selects records whose a is less than
// 5. A name that is no field is a value.
#pragma once

#include <memory>

#include "db/sql/query/select_lexer.h"
#include "db/sql/query/statement.h"

// Brackets and NOTs inside each other.
constexpr u32 kMaxWhereNesting = 200;

// Starts on the token behind WHERE and ends on the first one that doesn't belong to the condition.
// Appends a link to the statement's for each comparison of two fields. These must hold for every
// row, so one under OR or NOT throws 613. What is left is the result: null for links only.
//
// Throws 603, 604 for what is no number where a field of numbers is compared with one, 606 to 609,
// 612, 613, 616 and 618.
std::unique_ptr<SQL_Where> ParseWhere(SQL_Lexer& lexer, SQL_Statement& statement);
