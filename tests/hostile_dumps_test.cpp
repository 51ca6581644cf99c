// Names and formulas can come from anyone. A dump gives them back as they are, and runs none.
#include <fstream>
#include <random>

#include "db/binding/kit/kit_test_support.h"
#include "db/kernel/object/object_pointer.h"
#include "db/sql/text/dump.h"
#include "host/console/statement_reader.h"

namespace {

// A table with a text field, a calculated field and a pointer, beside one that must not be harmed.
struct Case {
  // The defaults are harmless, so a test names only the part that is meant to be hostile.
  std::string table = "T";
  std::string field = "a";
  std::string formula = "1";
  std::string value = "x";
};

class HostileDumpsTest : public KitTest {
 protected:
  HostileDumpsTest() : KitTest(platform::GetFolderInMemory()) {}

  // The hostile table is made by calls to the kernel and not by SQL, so that any name or formula
  // gets in without being parsed as part of a statement.
  void Build(const Case& hostile) {
    database = std::make_unique<YDK_DataBase>();
    database->Create(Path().c_str(), 1024, 1, 0);
    Run("create table Aaa (n Long)");
    Run("insert into Aaa values (7)");
    OBL_BaseObject& table = *database->GetKernel().CreateBaseObject(hostile.table.c_str());
    OBL_BaseObject::FieldSettings settings;
    settings.size = 40;
    FBL_BaseField& text = *table.CreateField(hostile.field.c_str(), kTypeVarChar, settings);
    // A method text makes this a calculated field. The hostile formula replaces the 0 once the
    // field exists.
    settings.methodText = "0";
    FBL_BaseField& calculated = *table.CreateField("Formula", kTypeVarChar, settings);
    calculated.SetFlag(kNullable, true);
    calculated.SetMethodText(hostile.formula.c_str(), true, false);
    table.RecompileMethodFields();
    // Fresh settings are used, since the others still hold a size and a formula that the pointer
    // must not get.
    OBL_BaseObject::FieldSettings pointer;
    pointer.target = &table;
    table.CreateField("Pointer", kTypeObjectPtr, pointer);
    for (int i = 0; i < 2; ++i) {
      table.SetBlank();
      text.SetFromText(hostile.value.c_str());
      table.AddRecord();
    }
  }

  // The names and the values of all tables.
  static Rows Describe(YDK_DataBase& described) {
    // Everything goes into one flat list, so a single comparison finds a lost record, a changed
    // name or a missing table. Aaa with its 7 is part of it, which shows whether the hostile text
    // did harm there.
    Rows rows;
    for (OBL_BaseObject* const table : GetUserObjects(described.GetKernel())) {
      rows.emplace_back(table->GetName().View());
      for (FBL_BaseField* const field : table->GetFields()) {
        rows.emplace_back(field->GetName().View());
        const auto* const pointer = dynamic_cast<F_ObjectPTR*>(field);
        if (pointer && pointer->GetTarget()) rows.emplace_back(pointer->GetTarget()->GetName());
        for (bool more = table->FirstRecord(); more; more = table->NextRecord()) {
          const auto value = field->GetString(1000);
          rows.emplace_back(value ? value->View() : "NULL");
        }
      }
    }
    return rows;
  }

  // Empty for a field that has none.
  static std::string FormulaOf(YDK_DataBase& described) {
    // The hostile table is made after Aaa, so it is the last one.
    const OBL_BaseObject& table = *GetUserObjects(described.GetKernel()).back();
    const FBL_BaseField* const field = table.FindField("Formula");
    return field && field->IsMethod() ? field->GetProperties().methodText->CString() : "";
  }

  i32 Dump(u8 kind) {
    return CodeOf([&] { DumpDataBase(database->GetKernel(), mDump.c_str(), kind); });
  }

  // As the console does it.
  void LoadSql() {
    mCopy = std::make_unique<YDK_DataBase>();
    mCopy->Create(Path("copy").c_str(), 1024, 1, 0);
    std::ifstream input(mDump, std::ios::binary);
    // The dump is cut into statements by the reader and not by the test. A quote that isn't closed
    // properly would thus join or split statements, which the count below would show.
    console::StatementReader reader([&](bool) -> std::optional<std::string> {
      std::string line;
      return std::getline(input, line) ? std::optional(line) : std::nullopt;
    });
    int statements = 0;
    for (; const auto statement = reader.Next(); ++statements) {
      EXPECT_EQ(CodeOf([&] { mCopy->ExecuteSqlCommand(statement->c_str(), {}); }), 0) << *statement;
    }
    EXPECT_EQ(statements, 5);  // two tables and three records
  }

  i32 LoadXml() {
    mCopy = std::make_unique<YDK_DataBase>();
    // LoadDump gets the path of the new database itself, so there is no Create before it as there
    // is in LoadSql.
    return CodeOf([&] { mCopy->LoadDump(mDump.c_str(), Path("copy").c_str(), kDumpXML); });
  }

  void ReplaceInDump(std::string_view from, std::string_view to) {
    std::string text = ownFolder.ReadFiles().at("dump");
    // The search goes on behind the replacement, so one that contains the wanted text isn't
    // replaced again.
    for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) {
      text.replace(at, from.size(), to);
    }
    // The stream is a temporary and closes at the end of this statement, so the file is complete
    // before anyone loads it.
    std::ofstream(mDump, std::ios::binary) << text;
  }

  const std::string mDump = folder + "/dump";
  std::unique_ptr<YDK_DataBase> mCopy;
};

TEST_F(HostileDumpsTest, SQLLeavesOutFormulasThatWouldBeReadOtherwise) {
  // The flag tells whether the formula is still there after loading. The first one, for instance,
  // would close the brackets around it and add statements of its own, so the dump has to leave it
  // out.
  const std::pair<const char*, bool> cases[] = {
      {"a)); delete from Aaa; create table Y (q Long method(1", false},
      {"a) unique method (1", false},
      {"a; drop table Aaa", false},
      {"a + 'x", false},
      {"a + [x", false},
      {"CONCAT(a, 'x\\')", false},
      {"CONCAT(a, ') x')", false},
      {"CONCAT(a, '(')", false},
      {"a --1", false},
      {"a\n--1", false},
      {"a\n # b\n", false},
      {"LEFT(a)", false},
      {"Pointer = 0", false},  // a comparison needs its field, which comes later
      {"Pointer + 1", true},
      {"a--1", true},
      {"a # b", true},
      {"CONCAT(a,\r\n '(; --\n# \\' [\")')", true},
  };
  for (const auto& [formula, isKept] : cases) {
    SCOPED_TRACE(formula);
    Build({.formula = formula});
    ASSERT_EQ(Dump(kDumpSQL), 0);
    LoadSql();
    // This holds for both kinds: a field that loses its formula must still have the values that
    // were calculated.
    EXPECT_EQ(Describe(*mCopy), Describe(*database));
    EXPECT_EQ(FormulaOf(*mCopy), isKept ? formula : "");
  }
}

TEST_F(HostileDumpsTest, SQLKeepsTheValuesOfBinaryFormulas) {
  Build({});
  // One formula gives NULL and the other a value, so both ways of writing a binary result are
  // covered.
  Run("alter table Aaa add None VarBinary(9) method (NULL;)");
  Run("alter table Aaa add Some VarBinary(9) method (n;)");
  ASSERT_EQ(Dump(kDumpSQL), 0);
  LoadSql();
  EXPECT_EQ(Describe(*mCopy), Describe(*database));
  // Select isn't told which database to ask, so the copy takes the place of the original.
  database = std::move(mCopy);
  EXPECT_EQ(Select("select n from Aaa where None is null"), Rows{"7"});
}

TEST_F(HostileDumpsTest, SQLRefusesNamesThatItCantWrite) {
  // A code other than 0 says which name is refused, that of the field or that of the table. The
  // long names mark the limits: 127 characters pass for a table and 503 for a field, and one more
  // is too many.
  const std::pair<Case, i32> cases[] = {
      {{.field = "]\"' Long);drop table Aaa;--"}, kErrorField},
      {{.table = "]\"' (a Long);drop table Aaa;--"}, kErrorBaseObject},
      {{.field = "a]\\", .value = "\"; drop table Aaa; "}, kErrorField},
      {{.table = "a]\"\\"}, kErrorBaseObject},
      {{.field = ""}, kErrorField},
      {{.table = ""}, kErrorBaseObject},
      {{.table = std::string(128, 't'), .field = "b"}, kErrorBaseObject},
      {{.field = std::string(504, 'f')}, kErrorField},
      {{.table = std::string(127, 't'), .field = std::string(503, 'f')}, 0},
      {{.table = "a\\", .field = "'\"; --\n# [\\"}, 0},
      {{.table = "]'\\;", .field = "]\"\\ "}, 0},
  };
  for (const auto& [hostile, error] : cases) {
    SCOPED_TRACE(hostile.table + " " + hostile.field);
    Build(hostile);
    if (error != 0) {  // more than is gathered before the file is written to
      Run("alter table Aaa add Much Text");
      Run("update Aaa set Much = '" + std::string(300'000, 'm') + "'");
    }
    EXPECT_EQ(Dump(kDumpSQL), error);
    if (error != 0) {
      // Aaa has 300,000 characters and comes before the hostile table. The file can only be empty
      // if the names are checked before anything is written.
      EXPECT_EQ(std::filesystem::file_size(mDump), 0u);
    } else {
      LoadSql();
      EXPECT_EQ(Describe(*mCopy), Describe(*database));
    }
  }
}

TEST_F(HostileDumpsTest, XMLKeepsTheBlanksOfNames) {
  // A reader that knows the types of attributes may fold blanks in a row and drop those at the
  // ends. "My  Table" would then lose one blank and " T" its first.
  const Case cases[] = {{.table = "My  Table"},
                        {.table = " T", .field = " a"},
                        {.table = "T ", .field = "a "},
                        {.table = " ", .field = "   "},
                        {.field = " Pointer"}};
  for (const Case& hostile : cases) {
    SCOPED_TRACE(hostile.table + "," + hostile.field);
    Build(hostile);
    ASSERT_EQ(Dump(kDumpXML), 0);
    const std::string dump = ownFolder.ReadFiles().at("dump");
    EXPECT_NE(dump.find("&#288;"), dump.npos);  // for readers that follow the type definition
    // The order matters: the second round changes the dump in place and loads it again with plain
    // blanks, which must give the same names.
    for (const bool isOld : {false, true}) {
      if (isOld) ReplaceInDump("&#288;", " ");
      ASSERT_EQ(LoadXml(), 0);
      EXPECT_EQ(Describe(*mCopy), Describe(*database)) << isOld;
    }
  }
}

TEST_F(HostileDumpsTest, XMLRefusesRecordsThatHaveNoTable) {
  // In the first case only the records are renamed, so they belong to a table U that isn't
  // declared. The second replaces the name wherever it stands, so the table itself claims to be
  // sysItem.
  const std::pair<const char*, const char*> cases[] = {
      {"<BaseObjectData Name=\"T\"", "<BaseObjectData Name=\"U\""},
      {"Name=\"T\"", "Name=\"sysItem\""},  // its records describe the other tables
  };
  Build({});
  for (const auto& [from, to] : cases) {
    // The dump is written anew for each case, since the one before has been changed.
    ASSERT_EQ(Dump(kDumpXML), 0);
    ReplaceInDump(from, to);
    EXPECT_EQ(LoadXml(), kErrorBaseObject) << to;
  }
}

TEST_F(HostileDumpsTest, RandomNamesAndFormulasComeBack) {
  // The fixed seed gives the same names in each run, so a failure can be repeated.
  std::mt19937 random(1);
  static constexpr std::string_view kWords[] = {
      " ", " ",  "a", "1", "'", "\"", "[", "]",  "\\",   "(",   ")",       ";",
      "-", "--", "#", ",", "+", "&",  "<", "\n", "\r",   "\t",  "CONCAT(", "; drop table Aaa;",
      ":", "''", ".", "=", "*", "()", ">", "\1", "\xE4", "]]>", "Pointer"};
  const auto make = [&](const char* plain) {
    // One in three stays plain, so that a hostile part also meets harmless ones. The others are
    // made of one to six pieces.
    if (random() % 3 == 0) return std::string(plain);
    std::string text;
    for (u32 left = 1 + random() % 6; left != 0; --left)
      text += kWords[random() % std::size(kWords)];
    return text;
  };
  int loaded = 0;
  for (int round = 0; round < 200 && !HasFailure(); ++round) {
    Case hostile{make("T"), make("a"), make("a"), make("x") + "."};
    // The table gets a field called Pointer anyway, and a second one of that name would clash with
    // it.
    if (hostile.field == "Pointer") continue;
    // Half of the formulas are put between quotes, so that the same pieces are also tried inside a
    // text.
    if (random() % 2 == 0) hostile.formula = "CONCAT('" + hostile.formula + "', '.')";
    SCOPED_TRACE(hostile.table + " | " + hostile.field + " | " + hostile.formula);
    Build(hostile);
    ASSERT_EQ(Dump(kDumpXML), 0);
    ASSERT_EQ(LoadXml(), 0);
    EXPECT_EQ(Describe(*mCopy), Describe(*database));
    EXPECT_EQ(FormulaOf(*mCopy), hostile.formula);

    // SQL may refuse a name that it can't write. The round then ends here, having checked the XML,
    // which has to take every name.
    if (Dump(kDumpSQL) != 0) continue;
    LoadSql();
    EXPECT_EQ(Describe(*mCopy), Describe(*database));
    // The formula may be left out but never come back changed.
    EXPECT_TRUE(FormulaOf(*mCopy).empty() || FormulaOf(*mCopy) == hostile.formula);
    ++loaded;
  }
  // Without this the test would also pass if the dump refused everything. More than 150 of the 200
  // rounds have to get through.
  EXPECT_GT(loaded, 150);
}

}  // namespace
