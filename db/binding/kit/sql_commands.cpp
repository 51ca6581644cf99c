/*
 * Matches the first word of a statement with a table of commands and hands the rest, with the
 * bound values, to the function found there.
 */
#include "db/binding/kit/sql_commands.h"

#include "db/binding/kit/kit_database.h"
#include "db/kernel/base/error.h"

namespace {

// Gives a command without a record count the signature that the table needs.
template <void (*Run)(SqlCommand&)>
u32 Without(SqlCommand& command) {
  Run(command);
  return 0;
}

constexpr struct {
  std::string_view word;
  u32 (*run)(SqlCommand&);
} kCommands[] = {
    {"insert", SqlInsert},
    {"update", SqlUpdate},
    {"delete", SqlDelete},
    {"create", Without<SqlCreate>},
    {"alter", Without<SqlAlter>},
    {"drop", Without<SqlDrop>},
    {"convert", Without<SqlConvert>},
    {"reindex", Without<SqlReindex>},
    {"compact", Without<SqlCompact>},
    {"defragment", Without<SqlDefragment>},
    {"diagnose", Without<SqlDiagnose>},
};

}  // namespace

u32 ExecuteSql(YDK_DataBase& database, const char* text, std::span<const std::string_view> binds) {
  SqlCommand command{database, SqlScanner(text), binds};
  for (const auto& known : kCommands) {
    if (!command.scanner.TakeKeyword(known.word)) continue;
    // Checked only once the word is known, so an unknown statement returns 0 even for a closed
    // database.
    if (!database.IsOpen()) throw xFBL_DatabaseIsNotOpened();
    return known.run(command);
  }
  return 0;
}
