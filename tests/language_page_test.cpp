// docs/language.md and docs/ksscript.md against the system: their examples run, and the tables have
// all functions and errors.
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "database_fixture.h"
#include "example_script.h"
#include "host/console/compile_errors.h"
#include "script/runtime/built_ins.h"

namespace {

// Holds two pages of the documentation against the system. The examples are run, their output is
// written back into their text as comments, and the result must equal what the page shows. For the
// language page, ExampleProgram does this by marking the output with line numbers; the other page
// uses ExampleScript. The tables are compared with the list of built-in functions and with the
// descriptions of the compile errors.
constexpr const char* kPage = KESK_SOURCE "/docs/language.md";

// A program of the page. Its lines that have errors aren't part of it; each is tried alone.
class ExampleProgram {
 public:
  ExampleProgram(host::Host& host, const std::string& text)
      : mScript(host.New("KsScript")), mPrinted(1) {
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);) mLines.push_back(line);
    mPrinted.resize(mLines.size());
    // Each text comes with the number of the line that printed it.
    mScript.On("Print", [this](const auto& arguments) {
      const std::string text = arguments[0].AsString();
      const std::size_t colon = text.find(':');
      std::string& printed = mPrinted.at(std::stoul(text));
      // A line that prints several times, as in a loop, collects its texts like this: "  // 1 | 2
      // | 3".
      printed += (printed.empty() ? "  // " : " | ") + text.substr(colon + 1);
      return host::Value();
    });
    mScript.On("CompilerError", [this](const auto& arguments) {
      // Keeps the first error, since later ones may just follow from it.
      if (mError == 0) mError = arguments[1].AsInteger();
      return host::Value();
    });
  }

  // The same lines with what they print, and with the errors that they have.
  std::string Run() {
    std::string result;
    // No line has this index, so all lines with errors are left out.
    mScript.Set("Source", Source(mLines.size()));
    mScript.Call("Run");
    if (mError != 0) result = "error " + std::to_string(mError) + " in this program:\n";
    for (std::size_t i = 0; i < mLines.size(); i++) {
      if (HasError(i)) {
        // Forgets the error of the line before, or of the whole program, which is in the result
        // already.
        mError = 0;
        mScript.Set("Source", Source(i));
        mScript.Call("Precompile");
        result += CodeOf(i) + "  // error " + std::to_string(mError);
      } else {
        // The page's own comment is cut from a Print line and replaced by what was really printed.
        // Other lines keep theirs.
        result += (IsPrint(i) ? CodeOf(i) : mLines[i]) + mPrinted[i];
      }
      result += '\n';
    }
    return result;
  }

 private:
  bool HasError(std::size_t i) const { return mLines[i].find("  // error ") != std::string::npos; }
  // Without a comment, find returns npos and substr takes the whole line.
  std::string CodeOf(std::size_t i) const { return mLines[i].substr(0, mLines[i].find("  // ")); }
  // True if the statement is the first thing on its line. A blank line needs the first check,
  // because both searches return npos for it and would be equal.
  bool IsPrint(std::size_t i) const {
    const std::size_t print = mLines[i].find("Print ");
    return print != std::string::npos && print == mLines[i].find_first_not_of(' ');
  }

  // The program with at most one of its faulty lines. Those left out remain as empty lines, so
  // that line numbers stay the same.
  std::string Source(std::size_t lineWithError) const {
    std::string source;
    for (std::size_t i = 0; i < mLines.size(); i++) {
      if (HasError(i)) {
        if (i == lineWithError) source += mLines[i];
      } else if (IsPrint(i)) {
        const std::string code = CodeOf(i);
        const std::size_t text = code.find("Print ") + 6;
        source += "Print \"" + std::to_string(i) + ":\" + (" + code.substr(text) + ")";
      } else {
        source += mLines[i];
      }
      source += '\n';
    }
    return source;
  }

  host::Object mScript;
  std::vector<std::string> mLines;
  std::vector<std::string> mPrinted;
  int mError = 0;
};

class LanguagePageTest : public HostTest {};

TEST_F(LanguagePageTest, ShowsWhatProgramsDo) {
  host.Load("KSScript350");
  const PageExamples examples = RunExamples(
      kPage, [&](const std::string& example) { return ExampleProgram(host, example).Run(); });
  // Without this, a page in which no examples were found would pass, as both texts would be empty.
  EXPECT_NE(examples.shown, "");
  EXPECT_EQ(examples.run, examples.shown);
}

TEST_F(DatabaseTest, DoesWhatThePageOfKsScriptShows) {
  host.Load("KSScript350");
  PageExamples examples;
  {
    ExampleScript script(host);
    examples = RunExamples(KESK_SOURCE "/docs/ksscript.md",
                           [&](const std::string& example) { return script.Run(example); });
  }
  EXPECT_NE(examples.shown, "");
  EXPECT_EQ(examples.run, examples.shown);
}

// The first cells of the tables below this heading, without backquotes.
std::vector<std::string> FirstColumn(const std::string& wantedHeading) {
  std::vector<std::string> cells;
  std::ifstream page(kPage);
  bool isWanted = false;
  for (std::string line; std::getline(page, line);) {
    // A heading of the same level ends the section, while "### " doesn't match and stays inside
    // it.
    if (line.starts_with("## ")) isWanted = line == "## " + wantedHeading;
    // The header row passes too, so callers have to expect its cell. A ruler such as "|---"
    // doesn't.
    if (!isWanted || !line.starts_with("| ")) continue;
    std::string cell = line.substr(2, line.find(" |", 2) - 2);
    std::erase(cell, '`');
    cells.push_back(cell);
  }
  return cells;
}

// "i:ss" for "text, find" and "Integer". The page says which names stand for which types.
std::string TypesOf(const std::string& arguments, const std::string& result) {
  static const std::map<std::string, char> kTypes = {
      {"", '-'},       {"Boolean", 'b'},   {"Integer", 'i'}, {"Double", 'd'},  {"String", 's'},
      {"Color", 'c'},  {"Object", 'o'},    {"text", 's'},    {"find", 's'},    {"with", 's'},
      {"prompt", 's'}, {"separator", 's'}, {"count", 'i'},   {"start", 'i'},   {"code", 'i'},
      {"n", 'i'},      {"m", 'i'},         {"mode", 'i'},    {"red", 'i'},     {"green", 'i'},
      {"blue", 'i'},   {"pattern", 's'},   {"colour", 'c'},  {"variant", 'v'}, {"other", 'v'},
      {"array", 'a'}};
  // An unknown result type throws here, whereas an unknown argument name below counts as a Double.
  std::string types(1, kTypes.at(result));
  types += ':';
  std::string name;
  // The comma added at the end finishes the last name. Empty names are skipped, so no arguments
  // give no letters.
  for (const char c : arguments + ',') {
    if (c == ' ') continue;
    if (c != ',') {
      name += c;
    } else if (!name.empty()) {
      const auto type = kTypes.find(name);
      types += type == kTypes.end() ? 'd' : type->second;
      name.clear();
    }
  }
  return types;
}

TEST_F(LanguagePageTest, ListsAllFunctions) {
  // Multisets, so that a function which occurs twice with the same types has to be listed twice.
  std::multiset<std::string> shown, expected;
  for (const BuiltInFunction& function : GetBuiltInFunctions()) {
    if (function.scriptName)
      expected.insert(function.scriptName + std::string(" ") + function.types);
  }
  for (const std::string& cell : FirstColumn("Functions")) {
    const std::size_t open = cell.find('(');
    if (open == cell.npos) continue;
    const std::size_t close = cell.find(')');
    // The type follows ") As ", which is five characters long. A cell that ends before that has no
    // result.
    const std::string result = close + 5 < cell.size() ? cell.substr(close + 5) : "";
    std::string arguments = cell.substr(open + 1, close - open - 1);
    const std::size_t optional = arguments.find('['), end = arguments.find(']');
    if (optional != arguments.npos) {
      // A row with an optional part stands for two functions: "Mid(text, start[, count]) As
      // String" gives "Mid s:si" and "Mid s:sii".
      const std::string without = arguments.substr(0, optional) + arguments.substr(end + 1);
      shown.insert(cell.substr(0, open) + " " + TypesOf(without, result));
      // The closing bracket goes first, because erasing the opening one would shift its position.
      arguments.erase(end, 1).erase(optional, 1);
    }
    shown.insert(cell.substr(0, open) + " " + TypesOf(arguments, result));
  }
  EXPECT_EQ(shown, expected);
}

TEST_F(LanguagePageTest, ListsAllCompileErrors) {
  std::ifstream file(kPage);
  const std::string page{std::istreambuf_iterator<char>(file), {}};
  // The description of 0 serves as the mark of numbers that have no meaning.
  const std::string unknown = console::DescribeCompileError(0);
  for (int number = 1; number < 256; number++) {
    const std::string meaning = console::DescribeCompileError(number);
    const std::string row = "\n| " + std::to_string(number) + " | " + meaning + " |";
    // Works both ways: a number with a meaning must have its row, and one without mustn't have a
    // row with the text for unknown errors.
    EXPECT_EQ(page.find(row) != page.npos, meaning != unknown) << row;
  }
}

}  // namespace
