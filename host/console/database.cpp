/*
 * Runs SQL statements on one database file through the host's YDataBase object. Run looks at the
 * first word of a statement and passes it to Create, Select or Execute; without a file mDatabase
 * is nil, and a "create" has to come first. The engine reports errors as numbers, which CheckError
 * reads after a call and turns into exceptions. Statements go in through ToDatabase, and names
 * come out through ToTerminal.
 */
#include "host/console/database.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <filesystem>
#include <stdexcept>
#include <system_error>

#include "host/console/result_table.h"
#include "host/console/terminal_text.h"

namespace console {
namespace {

constexpr std::string_view kExtension = ".ydb";
constexpr int kOneFile = 1;  // for the whole database
constexpr int kSegmentSize = 4096;
constexpr const char* kNoChange = "Nothing has changed.";

// In lower case, since FirstWord gives its word that way and Run compares them exactly.
constexpr std::string_view kCommands[] = {
    "select", "insert",  "update",  "delete",  "create",     "alter",
    "drop",   "convert", "reindex", "compact", "defragment", "diagnose",
};

// The errors for which the database has no words.
constexpr struct {
  int number;
  const char* text;
} kOtherErrors[] = {
    {-39, "The file ends too early"},
    {2, "There is no such file"},
    {3, "There is no such folder"},
    {5, "No permission for the file"},
    {8, "Out of memory"},
    {32, "The file is in use by another program"},
    {38, "A position behind the end of the value"},
    {112, "The disk is full"},
    {1001, "Wrong parameter of a pointer field"},
};

// Takes the letters, digits and underscores at the very beginning: "Create table a" gives
// "create", but "(select" or a leading blank gives an empty word, which Run refuses.
std::string FirstWord(const std::string& statement) {
  const auto end = std::find_if_not(statement.begin(), statement.end(), [](unsigned char byte) {
    return std::isalnum(byte) || byte == '_';
  });
  std::string word(statement.begin(), end);
  std::transform(word.begin(), word.end(), word.begin(),
                 [](unsigned char byte) { return std::tolower(byte); });
  return word;
}

[[noreturn]] void RefuseCommand(const std::string& word) {
  // The prompt's "help" comes here as a statement, because it isn't among the commands.
  std::string text = word.empty() || word == "help" ? "A statement begins with a command."
                                                    : word + " is no command.";
  text += " The commands are:";
  for (const std::string_view command : kCommands) text.append(" ").append(command);
  throw std::runtime_error(text);
}

std::string MissingText(const std::string& path) {
  return "There is no " + path + " yet. \"create table\" makes it.";
}

}  // namespace

Database::Database(host::Host& host, const std::string& path)
    : mHost(host), mPath(path.ends_with(kExtension) ? path : path + std::string(kExtension)) {
  mHost.Load("Y4KS");
  mHost.Call("YolvaneInit", 0);
  if (std::filesystem::exists(mPath)) {
    mDatabase = mHost.New("YDataBase");
    mDatabase.Call("Open", mHost.New("FolderItem", mPath));
    CheckError();
  } else if (std::filesystem::exists(path)) {
    // Reached when "notes.txt" exists but "notes.txt.ydb" doesn't. Without this the name would
    // pass for a database that is yet to be made.
    throw std::runtime_error(path + " is no database: their names end with " +
                             std::string(kExtension) + ".");
  }
}

// After a statement that failed, Close hasn't been called, and what was done before it counts.
Database::~Database() {
  try {
    Close();
  } catch (const std::exception& error) {
    std::fprintf(stderr, "Not all changes are saved. %s\n", error.what());
  }
  // The object is let go first, while its engine still runs.
  mDatabase = {};
  mHost.Call("YolvaneShutDown");
}

std::string Database::Run(const std::string& statement) {
  const std::string command = FirstWord(statement);
  if (std::find(std::begin(kCommands), std::end(kCommands), command) == std::end(kCommands)) {
    RefuseCommand(command);
  }
  if (mDatabase.IsNil()) {
    if (command == "create") return Create(ToDatabase(statement));
    // Lists of statements may drop their tables before they create them.
    if (command == "drop") return kNoChange;
    throw std::runtime_error(MissingText(mPath));
  }
  if (command != "select") return Execute(command, ToDatabase(statement));
  // A SELECT prints its table itself, so the callers get an empty text and print nothing more.
  Select(ToDatabase(statement));
  return {};
}

// Makes the file and runs the first statement in it. If either fails, mDatabase is nil again, so
// that a later "create" can try anew.
std::string Database::Create(const std::string& statement) {
  const host::Object file = mHost.New("FolderItem", mPath);
  mDatabase = mHost.New("YDataBase");
  bool isMade = false;
  try {
    mDatabase.Call("Create", file, kOneFile, kSegmentSize);
    CheckError();
    // From here on the file is this call's own work. If the engine's Create fails, whatever lies
    // at the path is left alone.
    isMade = true;
    const std::string done = Execute("create", statement);
    std::fprintf(stderr, "%s is a new database.\n", mPath.c_str());
    return done;
  } catch (const std::exception&) {
    mDatabase.Call("Close");
    mDatabase = {};
    // With an error code remove doesn't throw, so the exception that goes on is the one that tells
    // the cause.
    std::error_code ignored;
    if (isMade) std::filesystem::remove(mPath, ignored);
    throw;
  }
}

void Database::Select(const std::string& statement) {
  const host::Object cursor = mDatabase.Call("SqlSelect", statement).AsObject();
  CheckError();
  PrintTable(cursor);
}

std::string Database::Execute(const std::string& command, const std::string& statement) {
  const bool isAboutTables = command == "create" || command == "alter" || command == "drop";
  // Has to be read before the statement runs, to be compared with the tables after it.
  const std::string before = isAboutTables ? Describe() : "";
  const int count = mDatabase.Call("SqlExecute", statement).AsInteger();
  CheckError();
  if (command == "insert" || command == "update" || command == "delete") {
    return std::to_string(count) + (count == 1 ? " record" : " records");
  }
  if (command == "diagnose") return "The result is in the file \"diagnose report.txt\".";
  // Dropping a table that isn't there is no error.
  return isAboutTables && Describe() == before ? kNoChange : "Done.";
}

void Database::Flush() {
  if (mDatabase.IsNil()) return;
  mDatabase.Call("Flush");
  CheckError();
}

void Database::Close() {
  if (mDatabase.IsNil()) return;
  mDatabase.Call("Close");
  CheckError();
}

std::string Database::Describe() const {
  if (mDatabase.IsNil()) return MissingText(mPath) + '\n';
  std::string text;
  const int tableCount = mDatabase.Get("BaseObjectsCount").AsInteger();
  // Tables and fields are counted from 1, so the last index is the count itself. A table gives a
  // line such as "people (id, name)".
  for (int i = 1; i <= tableCount; ++i) {
    const host::Object table = mDatabase.Call("BaseObject", i).AsObject();
    text += ToTerminal(table.Get("Name").AsString()) + " (";
    const int fieldCount = table.Get("FieldCount").AsInteger();
    for (int field = 1; field <= fieldCount; ++field) {
      if (field > 1) text += ", ";
      text += ToTerminal(table.Call("Field", field).AsObject().Get("Name").AsString());
    }
    text += ")\n";
  }
  return text;
}

void Database::CheckError() const {
  const int number = mDatabase.Get("ErrNumber").AsInteger();
  if (number == 0) return;
  std::string text = mDatabase.Get("ErrString").AsString();
  const auto other = std::find_if(std::begin(kOtherErrors), std::end(kOtherErrors),
                                  [number](const auto& error) { return error.number == number; });
  // The engine's own words come first. For -39 without any, the message is "Error -39: The file
  // ends too early"; a number missing from the table gives "Unknown error".
  if (text.empty()) text = other != std::end(kOtherErrors) ? other->text : "Unknown error";
  throw std::runtime_error("Error " + std::to_string(number) + ": " + text);
}

}  // namespace console
