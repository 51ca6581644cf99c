// Runs the console program as a shell would, on a database of its own.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "platform/temporary_folder.h"

namespace {

// A file that doesn't exist yet gives an empty text.
std::string ReadFile(const std::string& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Each test has a folder of its own, with the program's input and output in two files there. Files
// rather than pipes let the program write as much as it wants while nobody reads.
class ConsoleTest : public testing::Test {
 protected:
  // What it prints, with the exit status behind it if that isn't 0.
  std::string Kesk(const std::vector<std::string>& arguments, const std::string& input = "") {
    const pid_t child = Start(arguments, input);
    int status = 0;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    // Death by a signal fails here, since it has no exit status.
    EXPECT_TRUE(WIFEXITED(status));
    std::string output = ReadFile(mFolder + "/output");
    if (WEXITSTATUS(status) != 0) output += "status " + std::to_string(WEXITSTATUS(status));
    return output;
  }

  // Returns in the parent only, with the child's number; the caller has to wait for it. The
  // arguments come as a copy, since the command goes in front of them and exec wants pointers to
  // writable text.
  pid_t Start(std::vector<std::string> arguments, const std::string& input) {
    const std::string inputPath = mFolder + "/input";
    const std::string outputPath = mFolder + "/output";
    // The temporary stream closes at the end of this statement, so the input is complete before
    // the child opens it.
    std::ofstream(inputPath) << input;
    arguments.insert(arguments.begin(), {KESK_COMMAND});
    const pid_t child = fork();
    if (child != 0) return child;
    dup2(open(inputPath.c_str(), O_RDONLY), STDIN_FILENO);
    dup2(open(outputPath.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600), STDOUT_FILENO);
    // Has to follow the line above, so that errors land in the same file, in the order of writing.
    dup2(STDOUT_FILENO, STDERR_FILENO);
    std::vector<char*> words;
    for (std::string& argument : arguments) words.push_back(argument.data());
    words.push_back(nullptr);
    execvp(words[0], words.data());
    // Reached only when exec fails. Plain exit would run the cleanup of the test program in the
    // child, too; 127 is what shells give for a command they can't find.
    _exit(127);
  }

  // The same for a program, without the name of its file.
  std::string RunScript(const std::string& source, const std::string& input = "") {
    const std::string path = mFolder + "/script.bas";
    std::ofstream(path) << source;
    std::string output = Kesk({path}, input);
    // A message that begins with the path and ":2: error 5" becomes "2: error 5", wherever it
    // stands in the output.
    for (std::size_t place; (place = output.find(path + ":")) != output.npos;) {
      output.erase(place, path.size() + 1);
    }
    return output;
  }

  // Members are made in this order, so the folder is there when its path is taken.
  const platform::TemporaryFolder mOwnFolder;
  const std::string mFolder = mOwnFolder.Path();
};

TEST_F(ConsoleTest, AnswersStatements) {
  const std::string path = mFolder + "/books";
  EXPECT_EQ(Kesk({path, "create table Book (Title VarChar(40), Year Short)"}),
            path + ".ydb is a new database.\nDone.\n");
  // Semicolons in comments and quotes end nothing, a statement may run over two lines, and the
  // last one needs no semicolon. Inserts that come from the input print nothing.
  EXPECT_EQ(Kesk({path},
                 "\xEF\xBB\xBF-- Comments aren't run;\n"
                 "# Nor are those of a dump;\n"
                 "insert into Book values ('Herr; Arnes',\n1903);insert into Book -- and\n"
                 "values ('Gösta Berlings saga', NULL)"),
            "");
  EXPECT_EQ(Kesk({path + ".ydb", "select * from Book;"}),
            "Title                Year\n"
            "-------------------  ----\n"
            "Herr; Arnes          1903\n"
            "Gösta Berlings saga  NULL\n"
            "(2 rows)\n");
  EXPECT_EQ(Kesk({"--echo", path}, "select Year from Book\nwhere Year > 1900;\n"),
            "select Year from Book\nwhere Year > 1900;\nYear\n----\n1903\n(1 row)\n");

  EXPECT_EQ(Kesk({path, "select Author from Book"}), "Error 603: Field Not Found\nstatus 1");
  // The error also keeps the second delete from running: the next command still finds both
  // records.
  EXPECT_EQ(Kesk({path}, "\ndelete from Book where;\ndelete from Book;"),
            "Line 2: Error 616: Wrong expression\nstatus 1");
  EXPECT_EQ(Kesk({path, "drop table Author; delete from Book"}),
            "Nothing has changed.\n2 records\n");
  EXPECT_TRUE(Kesk({path, "slect * from Book"}).starts_with("slect is no command."));
  EXPECT_EQ(Kesk({mFolder + "/none/books", "create table Book (Year Short)"}),
            "Error 3: There is no such folder\nstatus 1");
}

// It would end the statement, and take away the conditions behind it.
TEST_F(ConsoleTest, RefusesAZeroByteInQuotes) {
  using namespace std::string_literals;
  const std::string path = mFolder + "/books.ydb";
  Kesk({path,
        "create table Book (Title VarChar(40), Year Short); insert into Book values ('a', 1)"});
  const std::string error = "Line 2: Error 604: Syntax error\nstatus 1";
  const std::string known = "select Year from Book where Title = 'a';\n";
  // The suffix s keeps the zero byte and what follows; a plain literal would end there.
  const std::string condition = "where Title = 'a\0' and Year = 2;"s;
  for (const char* const command : {"select Year from Book ", "delete from Book ",
                                    "insert into Book (Year) select Year from Book "}) {
    const std::string output = Kesk({path}, known + command + condition);
    EXPECT_TRUE(output.ends_with("(1 row)\n" + error)) << output;
  }
}

TEST_F(ConsoleTest, MakesADatabaseOnlyForItsFirstTable) {
  const std::string path = mFolder + "/typo.ydb";
  const std::string missing = "There is no " + path + " yet. \"create table\" makes it.\nstatus 1";
  EXPECT_EQ(Kesk({path, "select * from Book"}), missing);
  EXPECT_EQ(Kesk({path, "drop table Book; insert into Book values (1)"}),
            "Nothing has changed.\n" + missing);
  EXPECT_EQ(Kesk({path, "create table Book (Year Shirt)"}),
            "Error 610: Wrong field type\nstatus 1");
  EXPECT_FALSE(std::filesystem::exists(path));
}

TEST_F(ConsoleTest, ForgetsAStatementThatIsGivenUpAtThePrompt) {
  const std::string path = mFolder + "/books.ydb";
  Kesk({path, "create table Book (Year Short); insert into Book values (1903)"});

  // The terminal must not become the controlling one of the tests.
  const int terminal = posix_openpt(O_RDWR | O_NOCTTY);
  ASSERT_TRUE(grantpt(terminal) == 0 && unlockpt(terminal) == 0);
  for (const char* name : {"/input", "/output"}) {
    // Start opens both files by name, so links in their place lead it to the terminal.
    std::filesystem::remove(mFolder + name);
    std::filesystem::create_symlink(ptsname(terminal), mFolder + name);
  }
  termios settings;
  tcgetattr(terminal, &settings);
  settings.c_lflag &= ~ICANON;  // leaves Ctrl-D to the program, though it hasn't begun
  tcsetattr(terminal, TCSANOW, &settings);
  // All is typed before the program starts and waits in the terminal. The first Ctrl-D, \x04,
  // drops the unfinished delete, so the select still finds 1903.
  const std::string typed = "delete from Book\n\x04select Year from Book;\nQUIT ;\n;\n\x04";
  ASSERT_EQ(write(terminal, typed.data(), typed.size()), static_cast<ssize_t>(typed.size()));
  int status = 0;
  waitpid(Start({path}, ""), &status, 0);
  EXPECT_EQ(status, 0);

  char shown[4096];
  std::string output;
  // Once the program has closed its side, read gives what is left and then an error, which ends
  // the loop.
  for (ssize_t size; (size = read(terminal, shown, sizeof shown)) > 0;) output.append(shown, size);
  close(terminal);
  EXPECT_NE(output.find("\r\n1903\r\n(1 row)"), output.npos) << output;
  EXPECT_EQ(output.find("no command"), output.npos) << output;  // QUIT, whatever its case
}

TEST_F(ConsoleTest, TellsWhenChangesBeforeAnErrorAreLost) {
  const std::string path = mFolder + "/books.ydb";
  Kesk({path}, "create table Long (A Text(128)); insert into Long values ('" +
                   std::string(2 << 20, 'a') + "'); create table Book (Year Short);");
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // Only the soft limit changes. With a lower hard limit the old value couldn't be set again.
  const rlimit low{1 << 20, before.rlim_max};  // too low for what lies behind the long text
  // The child inherits both the limit and the ignored signal through fork and exec. Otherwise
  // SIGXFSZ would kill it at the first write beyond the limit; now the write fails and the program
  // can tell.
  signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &low);
  const std::string output = Kesk({path, "insert into Book values (1903); slect"});
  setrlimit(RLIMIT_FSIZE, &before);
  signal(SIGXFSZ, SIG_DFL);
  EXPECT_NE(output.find("1 record\n"), output.npos) << output;
  EXPECT_NE(output.find("Not all changes are saved. Error 112: "), output.npos) << output;
  EXPECT_NE(output.find("slect is no command."), output.npos) << output;
}

TEST_F(ConsoleTest, FailsWhenItsOutputIsLost) {
  // Every write to /dev/full fails for want of room. Reading it never ends, so Kesk, which reads
  // the output, can't be used here.
  std::filesystem::create_symlink("/dev/full", mFolder + "/output");
  int status = 0;
  waitpid(Start({KESK_SOURCE "/examples/greeting.bas"}, ""), &status, 0);
  // Exit status 1, which waitpid gives in the second byte.
  EXPECT_EQ(status, 0x100);
}

// The page shows statements, each ending with a semicolon, and what they print.
TEST_F(ConsoleTest, DoesWhatItsDocumentationShows) {
  std::ifstream page(KESK_SOURCE "/docs/sql.md");
  std::string shown;
  std::string statements;
  bool isExample = false;
  bool isResult = false;
  bool isSelect = false;
  for (std::string line; std::getline(page, line);) {
    if (line.starts_with("```")) {
      isExample = line == "```sql";
      continue;
    }
    if (!isExample) continue;
    shown += line + '\n';
    if (isResult) {
      // A result goes on to its count of rows, "(2 rows)" or "(1 row)".
      isResult = !line.ends_with(" rows)") && line != "(1 row)";
      continue;
    }
    statements += line + '\n';
    // A select may begin lines before its semicolon, so it is remembered until then. Other
    // statements have no result on the page.
    isSelect = isSelect || line.starts_with("select");
    if (!line.ends_with(';')) continue;
    isResult = isSelect;
    isSelect = false;
  }
  ASSERT_NE(shown, "");

  const std::string library = ReadFile(KESK_SOURCE "/examples/library.sql");
  const std::string path = mFolder + "/library.ydb";
  EXPECT_EQ(Kesk({path}, library), path + " is a new database.\n");
  // With --echo the statements come out between their results, so the output should equal the
  // examples of the page.
  EXPECT_EQ(Kesk({"--echo", path}, statements), shown);
}

TEST_F(ConsoleTest, RunsScripts) {
  EXPECT_EQ(RunScript("Print \"Gösta\" + Chr(10) + Input(\"Who? \")", "Selma Lagerlöf\n"),
            "Who? Gösta\nSelma Lagerlöf\n");
  EXPECT_EQ(RunScript("Print \"[\" + Input(\"\") + \"]\""), "[]\n");
  EXPECT_EQ(RunScript("Print \"[\" + Input(\"\") + \"]\"", "yes\r\n"), "[yes]\n");
  // An answer that a text can't hold is reported, and Input asks again.
  EXPECT_EQ(RunScript("Print Input(\"? \")", "↯\nyes\n"),
            "? Texts can't hold the character ↯: they are Western European (code page 1252).\n"
            "? yes\n");
  EXPECT_EQ(RunScript("Raise New RuntimeException\nPrint \"on\""),
            "on\nAn exception was raised.\nstatus 1");
  // A hundred questions at the end of the input still get empty answers; a program that never
  // stops asking is ended, as the next one shows.
  EXPECT_EQ(
      RunScript("Dim i As Integer\nFor i = 1 To 100\nIf Input(\"\") = \"\" Then\nEnd If\nNext"),
      "");
  EXPECT_EQ(RunScript("Dim text As String\nDo\ntext = Input(\"\")\nLoop", "yes"),
            "\nThe program asks on and on, but the input has ended.\nstatus 1");
  EXPECT_EQ(Kesk({mFolder + "/none.bas"}),
            mFolder + "/none.bas can't be read: No such file or directory\nstatus 1");
}

TEST_F(ConsoleTest, ShowsTheLineOfAnError) {
  // A message has the number of the line, the error and, for errors with a number, the text of the
  // line behind two spaces and its own indentation: a line indented by two is shown with four.
  // \r\n counts as one line end.
  const std::pair<const char*, const char*> cases[] = {
      {"Print \"a\"\r\nPrint missing", "2: error 11: unknown name\n  Print missing"},
      {"Print missing\n\n' nothing\n\nPrint \"a\"\n", "1: error 11: unknown name\n  Print missing"},
      {"Dim i As Integer\nIf i = 0 Then\n  i = \"5\"\nEnd If",
       "3: error 2: these types don't go together\n    i = \"5\""},
      // What is noticed at the end of a block.
      {"Dim i As Integer\nIf i Then\n  If i = 1 Then\n  End If\nEnd If\nPrint \"a\"",
       "2: error 2: these types don't go together\n  If i Then"},
      {"Dim i As Integer\nIf i = 0 Then\nElseIf i Then\n  i = 1\nElse\nEnd If",
       "3: error 2: these types don't go together\n  ElseIf i Then"},
      {"Dim i As Integer\nSelect Case i\nCase 1\n  i = 2\nCase \"a\"\n  i = 3\nEnd Select",
       "5: error 2: these types don't go together\n  Case \"a\""},
      {"Dim i As Integer\nDo\n  i = 1\nLoop Until i",
       "4: error 2: these types don't go together\n  Loop Until i"},
      {"Dim len As Integer\nRem\nPrint Str(Len(\"a\"))\nRem\n",
       "3: error 16: this isn't an array\n  Print Str(Len(\"a\"))"},
      {"For missing = 1 To 3\nNext\n", "1: error 11: unknown name\n  For missing = 1 To 3"},
      {"Dim i As Integer\nFor i = 1 To 3\nNext i", "3: error 5: syntax error\n  Next i"},
      // What is missing in a method, or at the end.
      {"Class A\n  Sub B()\nEnd Class\nSub C()\n  D\nEnd Sub\nSub D()\nEnd Sub\nPrint \"a\"",
       "3: error 5: syntax error\n  End Class"},
      {"Dim i As Integer\nFor i = 1 To 3\n  Print \"a\"",
       "3: error 5: syntax error\n    Print \"a\""},
      {"Class A\nEnd Class\nClass B\n  Implements A\nEnd Class",
       "4: error 27: this isn't an interface\n    Implements A"},
      {"Print \"a\"\n' ↯",
       "2: Texts can't hold the character ↯: they are Western European (code page 1252)."},
  };
  for (const auto& [source, message] : cases) {
    EXPECT_EQ(RunScript(source), message + std::string("\nstatus 1"));
  }
}

TEST_F(ConsoleTest, EndsAtOnceWhenInterrupted) {
  const std::string path = mFolder + "/endless.bas";
  std::ofstream(path) << "Print \"begun\"\nDo\nLoop";
  const pid_t child = Start({path}, "");
  // Waits up to 3000 times 10 ms, or 30 seconds, for the program to get to its loop. A signal sent
  // sooner might come before the script runs.
  for (int i = 0; i < 3000 && ReadFile(mFolder + "/output") != "begun\n"; i++) usleep(10'000);
  kill(child, SIGINT);
  int status = 0;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  // It has to die by the signal rather than exit with a status, since a shell can tell the two
  // apart.
  EXPECT_EQ(WTERMSIG(status), SIGINT);
}

TEST_F(ConsoleTest, RunsItsExamples) {
  const std::string examples = KESK_SOURCE "/examples/";
  EXPECT_EQ(Kesk({examples + "greeting.bas"}, " Eve\n"),
            "What is your name? Hello, Eve!\nHello, Eve!\nHello, Eve!\n");
  EXPECT_NE(Kesk({examples + "mandelbrot.bas"}).find("@@@@@@@@@@"), std::string::npos);
  EXPECT_TRUE(
      Kesk({examples + "zoo.bas"}).starts_with("Leo says Roar!\nDay 1\nThe keeper feeds Leo"));
  // The commands are a whole way through the game, so its ending must be reached.
  EXPECT_TRUE(Kesk({examples + "adventure.bas"},
                   "north\neast\ntake lantern\ndown\nuse lantern\ntake key\ntake can\nup\nuse key\n"
                   "go east\nup\nuse can\n")
                  .ends_with("You have saved it!\n"));
}

}  // namespace
