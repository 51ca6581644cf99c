// docs/classes.md against the system: its examples run, and it names whatever scripts can use. The
// examples of docs/regex-and-memory.md run, too.
#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <span>

#include "database_fixture.h"
#include "db/binding/script/classes.h"
#include "db/kernel/base/type_codes.h"
#include "example_script.h"

namespace {

constexpr const char* kPage = KESK_SOURCE "/docs/classes.md";

TEST_F(DatabaseTest, DoesWhatThePageOfClassesShows) {
  const std::filesystem::path before = std::filesystem::current_path();
  // Relative file names in the examples then lead to the folder of this test.
  std::filesystem::current_path(folder);
  PageExamples examples;
  {
    // The script ends with this block, before the old folder is current again.
    ExampleScript script(host);
    examples = RunExamples(kPage, [&](const std::string& example) { return script.Run(example); });
  }
  std::filesystem::current_path(before);
  // A page without examples would otherwise pass, with nothing equal to nothing.
  EXPECT_NE(examples.shown, "");
  EXPECT_EQ(examples.run, examples.shown);
}

TEST_F(HostTest, DoesWhatThePageOfTheSmallPlugInsShows) {
  host.Load("KSRegEx350");
  host.Load("plugin");
  PageExamples examples;
  {
    ExampleScript script(host);
    examples = RunExamples(KESK_SOURCE "/docs/regex-and-memory.md",
                           [&](const std::string& example) { return script.Run(example); });
  }
  EXPECT_NE(examples.shown, "");
  EXPECT_EQ(examples.run, examples.shown);
}

// "Create" of "Create(location as FolderItem) As Boolean"
std::string NameOf(const std::string& declaration) {
  // Without either character, find_first_of gives npos and the whole declaration is the name.
  return declaration.substr(0, declaration.find_first_of("( "));
}

// Members by class. Constructors aren't among them.
std::map<std::string, std::set<std::string>> RegisteredMembers() {
  std::vector<const PluginClassRecord*> records = {&YDataBaseClass(), &YBaseObjectClass(),
                                                   &YCursorClass(), &YFieldClass()};
  for (const PluginClassRecord* record : TypedFieldClasses()) records.push_back(record);
  std::map<std::string, std::set<std::string>> classes;
  for (const PluginClassRecord* record : records) {
    // A set, so methods declared several times under one name count once.
    std::set<std::string>& members = classes[record->name];
    for (const auto& property : std::span(record->properties, record->propertyCount)) {
      members.insert(property.name);
    }
    for (const auto& method : std::span(record->methods, record->methodCount)) {
      members.insert(NameOf(method.declaration));
    }
    // Constructors are declared as methods with the name of their class.
    members.erase(record->name);
  }
  return classes;
}

// The first word of each piece in backquotes.
std::set<std::string> QuotedNames(const std::string& text) {
  std::set<std::string> names;
  std::size_t begin = text.find('`');
  while (begin != std::string::npos) {
    const std::size_t end = text.find('`', begin + 1);
    const std::string quoted = text.substr(begin + 1, end - begin - 1);
    names.insert(quoted.substr(0, quoted.find_first_of("([ ")));
    // The quotes go in pairs, so the search continues behind the closing one.
    begin = text.find('`', end + 1);
  }
  return names;
}

TEST(ClassesPageTest, PagesNameAllFieldTypes) {
  const auto read = [](const char* path) {
    std::ifstream page(path);
    return std::string(std::istreambuf_iterator<char>(page), {});
  };
  const std::string classes = read(kPage);
  const std::string sql = read(KESK_SOURCE "/docs/sql.md");
  for (const FBL_ValueType& type : kValueTypes) {
    if (type.word.empty()) continue;
    const std::string word(type.word);
    // The page of classes needs code and word together, as in "3 Byte". The other page needs the
    // word at the start of a quoted piece, so a length in brackets may follow it.
    EXPECT_NE(classes.find(std::to_string(type.code) + " " + word), std::string::npos) << word;
    EXPECT_NE(sql.find("`" + word), std::string::npos) << word;
  }
}

// Each section has the members of the classes in its heading, before the colon.
TEST(ClassesPageTest, NamesAllMembers) {
  std::map<std::string, std::set<std::string>> classes = RegisteredMembers();
  std::set<std::string> expected, shown;
  std::string heading;
  const auto endSection = [&] {
    // At the first heading both sets are empty, so this passes.
    EXPECT_EQ(shown, expected) << heading;
    expected.clear();
    shown.clear();
  };
  std::ifstream page(kPage);
  for (std::string line; std::getline(page, line);) {
    if (line.starts_with("### `")) {
      endSection();
      heading = line;
      for (const std::string& name : QuotedNames(line.substr(0, line.find(':')))) {
        // Must end the test, for extract would give nothing to take the members from.
        ASSERT_TRUE(classes.contains(name)) << name;
        // Classes that share a heading share one section. Taking each out of the map leaves those
        // without a section for the last check, and makes a second section of the same class fail.
        expected.merge(classes.extract(name).mapped());
      }
    } else if (!heading.empty() && line.starts_with("| `")) {
      for (const std::string& name : QuotedNames(line.substr(0, line.find(" |")))) {
        // The heading quotes its classes, and their constructors aren't in the expected set.
        const bool isConstructor = heading.find('`' + name + '`') != std::string::npos;
        if (!isConstructor) shown.insert(name);
      }
    }
  }
  // No heading follows the last section to end it.
  endSection();
  // The name is read only when the check fails, so never from an empty map.
  EXPECT_TRUE(classes.empty()) << classes.begin()->first;
}

}  // namespace
