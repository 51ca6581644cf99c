// Runs the console program as a shell would, on a database of its own.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

namespace {

class ConsoleTest : public testing::Test {
 protected:
  ConsoleTest() {
    std::string name = testing::TempDir() + "consoleXXXXXX";
    mFolder = mkdtemp(name.data());
  }
  ~ConsoleTest() override { std::filesystem::remove_all(mFolder); }

  // What it prints, with the exit status behind it if that isn't 0.
  std::string Kesk(std::vector<std::string> arguments, const std::string& input = "") {
    const std::string inputPath = mFolder + "/input";
    const std::string outputPath = mFolder + "/output";
    std::ofstream(inputPath) << input;
    arguments.insert(arguments.begin(), {KESK_COMMAND});
    const pid_t child = fork();
    if (child == 0) {
      dup2(open(inputPath.c_str(), O_RDONLY), STDIN_FILENO);
      dup2(open(outputPath.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600), STDOUT_FILENO);
      dup2(STDOUT_FILENO, STDERR_FILENO);
      std::vector<char*> words;
      for (std::string& argument : arguments) words.push_back(argument.data());
      words.push_back(nullptr);
      execvp(words[0], words.data());
      _exit(127);
    }
    int status = 0;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_TRUE(WIFEXITED(status));
    std::ifstream file(outputPath);
    std::string output{std::istreambuf_iterator<char>(file), {}};
    if (WEXITSTATUS(status) != 0) output += "status " + std::to_string(WEXITSTATUS(status));
    return output;
  }

  std::string mFolder;
};

TEST_F(ConsoleTest, AnswersStatements) {
  const std::string path = mFolder + "/books";
  EXPECT_EQ(Kesk({path, "create table Book (Title VarChar(40), Year Short)"}),
            path + ".ydb is a new database.\nDone.\n");
  EXPECT_EQ(Kesk({path},
                 "-- Comments aren't run;\n"
                 "insert into Book values ('Herr; Arnes',\n1903);insert into Book\n"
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
  EXPECT_EQ(Kesk({path}, "\ndelete from Book where;\ndelete from Book;"),
            "Line 2: Error 616: Wrong expression\nstatus 1");
  EXPECT_EQ(Kesk({path, "drop table Author; delete from Book"}),
            "Nothing has changed.\n2 records\n");
  EXPECT_TRUE(Kesk({path, "slect * from Book"}).starts_with("slect is no command."));
  EXPECT_EQ(Kesk({mFolder + "/none/books", "select"}),
            "Error 3: There is no such folder\nstatus 1");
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
      isResult = !line.ends_with(" rows)") && line != "(1 row)";
      continue;
    }
    statements += line + '\n';
    isSelect = isSelect || line.starts_with("select");
    if (!line.ends_with(';')) continue;
    isResult = isSelect;
    isSelect = false;
  }
  ASSERT_NE(shown, "");

  std::ifstream file(KESK_SOURCE "/examples/library.sql");
  const std::string library{std::istreambuf_iterator<char>(file), {}};
  const std::string path = mFolder + "/library.ydb";
  EXPECT_EQ(Kesk({path}, library), path + " is a new database.\n");
  EXPECT_EQ(Kesk({"--echo", path}, statements), shown);
}

}  // namespace
