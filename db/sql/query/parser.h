// Reads SELECT statements.
#pragma once

#include <memory>
#include <string_view>

#include "db/sql/query/statement.h"

class OBL_DataBase;

// Names are resolved against the tables of the database, which must not change as long as the
// statement is used. Throws xOBL_ParserError with one of the codes 600 to 618.
std::unique_ptr<SQL_Statement> ParseSelect(OBL_DataBase& database, std::string_view text);
