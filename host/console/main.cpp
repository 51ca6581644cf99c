// kesk: databases and scripts at the terminal.

#include <editline/readline.h>
#include <fcntl.h>
#include <strings.h>
#include <unistd.h>

#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <iostream>
#include <memory>
#include <optional>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "host/console/database.h"
#include "host/console/script.h"
#include "host/console/statement_reader.h"

namespace {

constexpr const char* kUsage =
    "Usage: kesk <script>.bas\n"
    "       kesk [--echo] <database> [SQL]\n"
    "\n"
    "Compiles the script and runs it.\n"
    "\n"
    "Opens the database and runs SQL statements: those given here, or those from standard input,\n"
    "which can be a terminal. They are separated by semicolons. A new database begins with a\n"
    "\"create table\".\n"
    "\n"
    "  --echo   show the lines of standard input between the results\n";

enum class Echo { kNo, kYes };

// Gives nothing at the end of the input, which differs from an empty line.
std::optional<std::string> ReadLine(std::istream& input) {
  std::string line;
  if (!std::getline(input, line)) return {};
  return line;
}

// Runs the statements of a text up to the first that fails.
void RunText(console::Database& database, const std::string& text) {
  std::istringstream input(text);
  console::StatementReader reader([&](bool) { return ReadLine(input); });
  while (const std::optional<std::string> statement = reader.Next()) {
    const std::string done = database.Run(*statement);
    if (!done.empty()) std::printf("%s\n", done.c_str());
  }
}

// The same for standard input, which may be a long list of changes: only what is found is printed.
void RunInput(console::Database& database, Echo echo) {
  console::StatementReader reader([&](bool) {
    std::optional<std::string> line = ReadLine(std::cin);
    if (line && echo == Echo::kYes) std::printf("%s\n", line->c_str());
    return line;
  });
  while (const std::optional<std::string> statement = reader.Next()) {
    try {
      database.Run(*statement);
    } catch (const std::exception& error) {
      throw std::runtime_error("Line " + std::to_string(reader.LineNumber()) + ": " + error.what());
    }
  }
}

// From the terminal, where it can be edited, and called back later.
std::optional<std::string> AskForLine(const char* prompt) {
  // readline hands over memory from malloc, so free has to release it. Null means the end of the
  // input.
  const std::unique_ptr<char, void (*)(void*)> line(readline(prompt), std::free);
  if (!line) return {};
  if (*line) add_history(line.get());
  return line.get();
}

void RunPrompt(console::Database& database) {
  std::printf("%sStatements end with a semicolon. \"quit\" ends the program.\n",
              database.Describe().c_str());
  // The line editor goes by LC_CTYPE to take the bytes of a UTF-8 letter as one character. The
  // other categories stay as they were, so numbers keep their decimal point.
  std::setlocale(LC_CTYPE, "C.UTF-8");
  bool isGivenUp = false;  // the statement, by Ctrl-D in front of its semicolon
  console::StatementReader reader([&](bool isContinued) -> std::optional<std::string> {
    std::optional<std::string> line = AskForLine(isContinued ? "  ... " : "kesk> ");
    if (!line) std::printf("\n");
    isGivenUp = !line && isContinued;
    // Inside a statement "quit" and "help" are part of its text and stay untouched.
    if (isContinued || !line) return line;
    std::string word = *line;
    // So "quit ;" and " quit" both count as "quit".
    std::erase_if(word, [](char c) { return c == ' ' || c == ';'; });
    const auto is = [&](const char* wanted) { return strcasecmp(word.c_str(), wanted) == 0; };
    // The reader takes this for the end of the input, which ends the loop below.
    if (is("quit") || is("exit")) return {};
    // With its semicolon it is a whole statement, which Database::Run refuses with the list of
    // commands.
    return is("help") ? "help;" : line;
  });
  while (const std::optional<std::string> statement = reader.Next()) {
    // At Ctrl-D the reader still returns the unfinished statement, which must not run. The next
    // prompt clears the flag.
    if (isGivenUp) continue;
    try {
      const std::string done = database.Run(*statement);
      database.Flush();  // whatever happens to the terminal
      if (!done.empty()) std::printf("%s\n", done.c_str());
    } catch (const std::exception& error) {
      std::printf("%s\n", error.what());
    }
  }
}

// Otherwise a database would get the number of a stream that is closed, and what is printed.
void KeepStandardStreams() {
  // open gives the lowest free number. If standard input is closed, the first call gets 0 and
  // keeps it; the next gets 3 if nothing else is open, which ends the loop and is closed again.
  int file = 0;
  while (file >= 0 && file <= STDERR_FILENO) file = open("/dev/null", O_RDONLY);
  close(file);
}

void Run(const std::string& path, const std::optional<std::string>& sql, Echo echo) {
  // The host is declared first, so it is destroyed last: the database's destructor still calls it.
  host::Host host;
  console::Database database(host, path);
  if (sql) {
    RunText(database, *sql);
  } else if (isatty(STDIN_FILENO)) {
    RunPrompt(database);
  } else {
    RunInput(database, echo);
  }
  // From here a failure still reaches main and the exit status; the destructor could just print
  // it.
  database.Close();
}

}  // namespace

int main(int count, char** arguments) {
  // Has to come before the program opens any file.
  KeepStandardStreams();
  std::vector<std::string> words(arguments + 1, arguments + count);
  const Echo echo = !words.empty() && words[0] == "--echo" ? Echo::kYes : Echo::kNo;
  if (echo == Echo::kYes) words.erase(words.begin());
  const bool isScript =
      !words.empty() && (words[0].ends_with(".bas") || words[0].ends_with(".BAS"));
  // A database can be followed by one argument with SQL, a script by none.
  const std::size_t mostWords = isScript ? 1 : 2;
  if (words.empty() || words.size() > mostWords || words[0].starts_with('-')) {
    const bool isAsked = words.size() == 1 && (words[0] == "--help" || words[0] == "-h");
    std::fputs(kUsage, isAsked ? stdout : stderr);
    return isAsked ? 0 : 2;
  }
  bool isDone = true;
  try {
    if (isScript) {
      isDone = console::RunScript(words[0]);
    } else {
      Run(words[0], words.size() == 2 ? std::optional(words[1]) : std::nullopt, echo);
    }
  } catch (const std::exception& error) {
    // Brings out what was printed before the error ahead of its message, when both go to the same
    // place.
    std::fflush(stdout);
    std::fprintf(stderr, "%s\n", error.what());
    isDone = false;
  }
  // Buffered output can fail as late as here, on a full disk for example. Then the exit status is
  // 1 even though the statements succeeded.
  if (std::fflush(stdout) != 0 || std::ferror(stdout)) {
    std::fputs("The output can't be written.\n", stderr);
    isDone = false;
  }
  return isDone ? 0 : 1;
}
