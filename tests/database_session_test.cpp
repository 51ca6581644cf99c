// Databases from start to end: settings, keys, dumps, closing, and what is left of it.
#include <algorithm>
#include <filesystem>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "database_fixture.h"

namespace {

// Some settings come back from the file otherwise than they were set. The number is cut to 16
// bits, a separator keeps one character, and CenturyBound and Creator fall back to 20 and four
// blanks.
TEST_F(DatabaseTest, SettingsAndWhatTheyKeep) {
  host::Object database = host.New("YDataBase");
  EXPECT_EQ(database.Get("SchemaVersion").AsInteger(), 0);
  EXPECT_FALSE(database.Get("Encrypted").AsBoolean());
  // A nil file makes Create return false but sets no error, so callers have to look at the result
  // as well as at the error.
  EXPECT_FALSE(database.Call("Create", host.Nil("FolderItem"), 4, 4096).AsBoolean());
  EXPECT_EQ(Error(database), "0 No error");
  EXPECT_TRUE(database.Call("Create", File("s.ydb"), 4, 4096, 2).AsBoolean());
  // 65536 + 7 is 65543, and 65543 modulo 65536 leaves the 7 that is read after opening again.
  database.Set("SchemaVersion", 65536 + 7);
  database.Set("DateFormat", 2);
  database.Set("DateSep", "-/");
  database.Set("TimeSep", "");
  database.Set("CenturyBound", 50);
  database.Set("Creator", "KESK");
  // Within the session the new bound holds; after the file is opened again, the same property
  // gives 20.
  EXPECT_EQ(database.Get("CenturyBound").AsInteger(), 50);
  database.Call("Flush");
  database.Call("Close");
  // A new object is used so that what is read below comes from the file, and not from the memory
  // of the object that wrote it.
  database = host.New("YDataBase");
  EXPECT_TRUE(database.Call("Open", File("s.ydb")).AsBoolean()) << Error(database);
  EXPECT_EQ(database.Get("SchemaVersion").AsInteger(), 7);
  EXPECT_EQ(database.Get("DateFormat").AsInteger(), 2);
  EXPECT_EQ(database.Get("DateSep").AsString(), "-");
  // An empty separator comes back as one zero character. The length has to be given, since a plain
  // "\0" literal would make an empty string and the comparison would fail.
  EXPECT_EQ(database.Get("TimeSep").AsString(), std::string(1, '\0'));
  EXPECT_EQ(database.Get("CenturyBound").AsInteger(), 20);
  EXPECT_EQ(database.Get("Creator").AsString(), "    ");
}

// Data and structure have keys of their own, and an empty string stands for no key. Changing a key
// takes the old one first, then the new one.
TEST_F(DatabaseTest, KeysOpenWhatTheyLocked) {
  host::Object database = NewDatabase("k.ydb");
  database.Call("SqlExecute", "create table T (s String(20))");
  database.Call("SqlExecute", "insert into T values ('secret')");
  database.Call("ChangeEncryption", "", "data");
  database.Call("ChangeStructureEncryption", "", "structure");
  EXPECT_EQ(Error(database), "0 No error");
  EXPECT_TRUE(database.Get("Encrypted").AsBoolean());
  // The refused change has to leave the key "data" in force; the second Open below, which uses
  // that key, proves it.
  database.Call("ChangeEncryption", "wrong", "x");
  EXPECT_EQ(database.Get("ErrNumber").AsInteger(), 326);
  database.Call("Close");

  database = host.New("YDataBase");
  EXPECT_FALSE(database.Call("Open", File("k.ydb")).AsBoolean());
  EXPECT_EQ(database.Get("ErrNumber").AsInteger(), 328);
  // Both keys have to be given before Open. The same object is used again, so the failed Open with
  // 328 must not have spoiled it.
  database.Call("SetStructureEncryption", "structure");
  database.Call("SetEncryption", "data");
  EXPECT_TRUE(database.Call("Open", File("k.ydb")).AsBoolean()) << Error(database);
  EXPECT_EQ(Select(database, "select s from T"), (Rows{"secret"}));
  // The key of the database goes away here, so that the steps below depend on nothing but the
  // table's own key.
  database.Call("ChangeEncryption", "data", "");

  const host::Object table = database.Call("BaseObject", "T").AsObject();
  table.Call("ChangeEncryption", "", "own");
  EXPECT_TRUE(table.Get("Encrypted").AsBoolean()) << Error(database);
  // A wrong key for the table is reported by the database, since its ErrNumber holds the failures
  // of its tables too.
  table.Call("SetEncryption", "wrong");
  EXPECT_EQ(database.Get("ErrNumber").AsInteger(), 326);
  table.Call("SetEncryption", "own");
  EXPECT_EQ(Select(database, "select s from T"), (Rows{"secret"}));
}

// The first dump is only checked for having content, the second is loaded into a new file. The &
// in the value is markup in XML, so the value comes back right only if it is escaped and read
// back.
TEST_F(DatabaseTest, DumpsBecomeDatabases) {
  const host::Object database = NewDatabase();
  database.Call("SqlExecute", "create table T (s String(20))");
  database.Call("SqlExecute", "insert into T values ('a & b')");
  database.Call("Dump", File("dump.sql"), 1);
  EXPECT_GT(std::filesystem::file_size(folder + "/dump.sql"), 0u);
  database.Call("Dump", File("dump.xml"), 2);
  const host::Object copy = host.New("YDataBase");
  copy.Call("LoadDump", File("dump.xml"), File("copy.ydb"), 2);
  EXPECT_EQ(Error(copy), "0 No error");
  EXPECT_EQ(Select(copy, "select * from T"), (Rows{"a & b"}));
}

// Whatever goes first, the others notice. A column goes before all others or after them.
TEST_F(DatabaseTest, ObjectsGoInEveryOrder) {
  // next_permutation returns false after the last order, so the list has to start sorted for all
  // 24 to come up.
  std::vector<int> order{0, 1, 2, 3};
  bool isColumnFirst = false;
  do {
    // By index these are the database, its table, the table's field and a cursor. Each one is got
    // from an earlier one, so letting go of the earlier one first is the hard case.
    host::Object objects[4];
    objects[0] = NewDatabase();
    objects[0].Call("SqlExecute", "create table T (n Long)");
    objects[0].Call("SqlExecute", "insert into T values (5)");
    objects[1] = objects[0].Call("BaseObject", "T").AsObject();
    objects[2] = objects[1].Call("Field", "n").AsObject();
    objects[3] = objects[0].Call("SqlSelect", "select n from T").AsObject();
    host::Object column = objects[3].Call("Field", "n").AsObject();
    // This flips in each round, so 12 of the 24 orders let the column go first. In the other 12 it
    // lives until the end of the round, when the four others are nil already.
    isColumnFirst = !isColumnFirst;
    if (isColumnFirst) column = {};
    for (const int going : order) {
      // After each release the ones that are left are called once more. No result is compared: the
      // calls just have to come back when what they belong to is gone.
      objects[going] = {};
      if (!objects[1].IsNil()) objects[1].Call("FirstRecord");
      if (!objects[2].IsNil()) objects[2].Call("GetString");
      if (!objects[3].IsNil()) objects[3].Call("FirstRecord");
      if (!column.IsNil()) column.Call("GetString");
    }
  } while (std::next_permutation(order.begin(), order.end()));
}

// Objects that the script still holds stay usable after their table or database is gone, and
// answer with 0 or an empty text. The test goes through three steps, each taking more away: drop,
// Close and shutdown.
TEST_F(DatabaseTest, ClosingAndDroppingDetachesWhatShowsIt) {
  const host::Object database = NewDatabase();
  database.Call("SqlExecute", "create table T (n Long)");
  database.Call("SqlExecute", "insert into T values (5)");
  const host::Object table = database.Call("BaseObject", "T").AsObject();
  const host::Object field = table.Call("Field", "n").AsObject();
  host::Object cursor = database.Call("SqlSelect", "select n from T").AsObject();
  host::Object column = cursor.Call("Field", 1).AsObject();
  // The drop must succeed although a table object, a field, a cursor and a column of T are still
  // held.
  database.Call("SqlExecute", "drop table T");
  EXPECT_EQ(Error(database), "0 No error");
  EXPECT_EQ(cursor.Get("FieldCount").AsInteger(), 0);
  EXPECT_EQ(column.Get("Type").AsInteger(), 0);
  EXPECT_EQ(field.Get("Type").AsInteger(), 0);
  EXPECT_EQ(table.Get("RecordCount").AsInteger(), 0);

  // What showed T is empty by now and could tell nothing about Close, so a second table gets a new
  // cursor and column.
  database.Call("SqlExecute", "create table U (n Long)");
  cursor = database.Call("SqlSelect", "select n from U").AsObject();
  column = cursor.Call("Field", 1).AsObject();
  const host::Object own = database.Call("BaseObject", "U").AsObject();
  database.Call("Close");
  EXPECT_EQ(cursor.Get("FieldCount").AsInteger(), 0);
  EXPECT_EQ(column.Get("Type").AsInteger(), 0);
  // Close empties cursors and columns as a drop does, but the table object still knows its name.
  // Only the shutdown below takes that too.
  EXPECT_EQ(own.Get("Name").AsString(), "U");

  host.Call("YolvaneShutDown");
  EXPECT_EQ(own.Get("Name").AsString(), "");
  EXPECT_FALSE(database.Call("Open", File("test.ydb")).AsBoolean());
  EXPECT_EQ(Error(database), "0 No error");  // it has no database any more
}

// A query finds its table by name, but goes on showing the same one.
TEST_F(DatabaseTest, CursorsGoWithTheirTableAndNotItsName) {
  const host::Object database = NewDatabase();
  database.Call("SqlExecute", "create table T (n Long)");
  database.Call("SqlExecute", "insert into T values (5)");
  const host::Object cursor = database.Call("SqlSelect", "select n from T").AsObject();
  // Renaming makes the name T free for a second table with the same column. A cursor that looked
  // its table up by name again would now show the wrong one.
  database.Call("BaseObject", "T").AsObject().Set("Name", "Old");
  database.Call("SqlExecute", "create table T (n Long)");
  const host::Object other = database.Call("SqlSelect", "select n from T").AsObject();
  // Dropping Old has to empty the cursor that was opened when this table was called T, and to
  // leave the one on the new T its single column.
  database.Call("SqlExecute", "drop table Old");
  EXPECT_EQ(cursor.Get("FieldCount").AsInteger(), 0);
  EXPECT_EQ(other.Get("FieldCount").AsInteger(), 1);
}

// Those of aggregates and of the system: cursors show them, and they can go with the cursor.
TEST_F(DatabaseTest, UnlistedTablesKeepTheirFieldsAndAreNoTargets) {
  const host::Object database = NewDatabase();
  // The pointer refers to its own table, so there is a known target that must still be there after
  // each refused change.
  database.Call("SqlExecute", "create table T (n Long, up ObjectPtr references T)");
  const host::Object own = database.Call("BaseObject", "T").AsObject();
  const host::Object pointer = own.Call("Field", "up").AsObject();
  for (const char* sql : {"select count(*) from T", "select * from sysItem"}) {
    SCOPED_TRACE(sql);
    const host::Object cursor = database.Call("SqlSelect", sql).AsObject();
    const host::Object column = cursor.Call("Field", 1).AsObject();
    // The column leads to the table behind the cursor. The calls below try to change that table,
    // and each has to be refused.
    const host::Object table = column.Get("BaseObject").AsObject();
    const host::Object field = table.Call("Field", 1).AsObject();
    table.Call("DeleteField", field);
    EXPECT_EQ(Error(database), "303 Field error");
    EXPECT_TRUE(table.Call("ChangeType", field, 10, 5).IsNil());
    EXPECT_EQ(Error(database), "303 Field error");
    EXPECT_TRUE(table.Call("CreateLongField", "x", nullptr).IsNil());
    pointer.Call("SetTarget", table, 1);
    EXPECT_EQ(Error(database), "391 Wrong boRef");
    // Get() compares the objects themselves and not their names, so the old target has to be the
    // very same table object.
    EXPECT_EQ(pointer.Get("Target").AsObject().Get(), own.Get());
    EXPECT_TRUE(cursor.Call("FirstRecord").AsBoolean());
  }
  // The statement above didn't name RecID, yet the table has it. Renaming it is refused with the
  // same 303 as the changes above.
  own.Call("Field", "RecID").AsObject().Set("Name", "x");
  EXPECT_EQ(Error(database), "303 Field error");

  const host::Object second = host.New("YDataBase");
  const host::Object declared = host.New("YBaseObject", "U");
  // The pointer is made after `second` but aims at a table of `database`. The refusal is reported
  // by `second`.
  const host::Object stranger = host.New("YObjectPtr", "p", own, 0);
  EXPECT_EQ(Error(second), "391 Wrong boRef");
}

TEST_F(DatabaseTest, TheEngineStartsAndStops) {
  EXPECT_EQ(host.Call("YolvaneVersion").AsString(), "1.9.5");
  EXPECT_EQ(host.Call("YolvaneInit", 0).AsInteger(), 0);
  // Without the engine a database object can still be made, but its Create fails with 306.
  host.Call("YolvaneShutDown");
  host::Object database = host.New("YDataBase");
  EXPECT_FALSE(database.Call("Create", File("a.ydb"), 4, 4096).AsBoolean());
  EXPECT_EQ(database.Get("ErrNumber").AsInteger(), 306);
  EXPECT_EQ(host.Call("YolvaneInit", -1).AsInteger(), 306);  // still the last failure

  // The first of the four is the extension of the database file: "a" becomes "a.abc".
  host.Call("YolvaneSetExtensions", "abc", "", "blb", "ind");
  database = host.New("YDataBase");
  EXPECT_TRUE(database.Call("Create", File("a"), 4, 4096).AsBoolean()) << Error(database);
  EXPECT_TRUE(std::filesystem::exists(folder + "/a.abc"));
}

// At 2 a trace has the name of the call, then its outcome. At 1 only failures are written, without
// the name.
TEST_F(DatabaseTest, TracesWhatMembersDo) {
  const host::Object database = host.New("YDataBase");
  EXPECT_EQ(host.TakeDebugOutput(), "");
  host.Call("YolvaneDebugON", 2);
  // The name is written when a call begins and the outcome when it ends. Tracing was still off
  // when this call began, so only its "done" appears.
  EXPECT_EQ(host.TakeDebugOutput(), "done\n");
  database.Call("Open", File("missing.ydb"));
  EXPECT_EQ(host.TakeDebugOutput(), "DataBase_Open...error  2\n");
  host.Call("YolvaneDebugON", 1);
  // Drops what the change of the level wrote itself, so that the next comparison sees only the
  // output of Open.
  host.TakeDebugOutput();
  database.Call("Open", File("missing.ydb"));
  EXPECT_EQ(host.TakeDebugOutput(), "error  2\n");
  database.Call("Flush");
  EXPECT_EQ(host.TakeDebugOutput(), "");
  host.Call("YolvaneDebugON", -1);
  database.Call("Close");
  host.Call("YolvaneVersion");
  host.Call("YolvaneDebugOFF");
  // The first "done" ends the call that set -1. Close is traced in full and YolvaneVersion not at
  // all. YolvaneDebugOFF has its name written, but tracing is off before its outcome could follow.
  EXPECT_EQ(host.TakeDebugOutput(), "done\nDataBase_Close...done\nYolvaneDebugOFF...");
}

// This host says it is version 3.9, so the test makes it by itself and has to load, start and stop
// the plug-in too. SqlExecute works there, but the form with an array is unknown to the host,
// which throws.
TEST(DatabaseHostTest, OlderHostsGetNoMethodWithAnArray) {
  host::Host host({.version = 3.9});
  host.Load("Y4KS");
  host.Call("YolvaneInit", 0);
  const host::Object database = host.New("YDataBase");
  EXPECT_EQ(database.Call("SqlExecute", "").AsInteger(), 0);
  EXPECT_THROW(database.Call("SqlExecute", "", host::StringArray{"a"}), host::UsageError);
  host.Call("YolvaneShutDown");
}

// Half of the statements are broken, or hit a number that is used.
TEST_F(DatabaseTest, RandomStatementsDoWhatTheySayOrNothing) {
  const host::Object database = NewDatabase();
  database.Call("SqlExecute", "create table T (id Long unique, s String(20))");
  // The map holds what the table should hold. The seed is fixed, so a failing run can be repeated.
  std::map<int, std::string> expected;
  std::mt19937 random(8);
  const auto pick = [&random](int count) { return static_cast<int>(random() % count); };
  for (int i = 0; i < 1000; ++i) {
    const int id = pick(40);
    const int to = pick(40);
    const std::string word = "w" + std::to_string(pick(5));
    const std::string where = " where id = " + std::to_string(id);
    std::string sql;
    auto after = expected;
    switch (pick(5)) {
      case 0:
      case 1:
        sql = "insert into T values (" + std::to_string(id) + ", '" + word + "')";
        // emplace leaves an id that exists as it is, just as the unique column must refuse a
        // second record with that id.
        after.emplace(id, word);
        break;
      case 2:
        sql = "update T set s = '" + word + "'" + where;
        if (after.contains(id)) after[id] = word;
        break;
      case 3:
        sql = "update T set id = " + std::to_string(to) + where;
        // The id moves only if it exists and the new one is free. With 3 to 3 the new one counts
        // as used, and nothing changes, which is right as well.
        if (after.contains(id) && !after.contains(to)) {
          after[to] = after[id];
          after.erase(id);
        }
        break;
      default:
        sql = "delete from T" + where;
        after.erase(id);
        break;
    }
    // A third gets a broken end, and a quarter of the other two thirds loses its table: 1/3 + 1/6
    // is one half. For these the map goes back to what it was.
    if (pick(3) == 0) {
      const char* const broken[] = {" x", " '", ")", ", 1", " = 1"};
      sql += broken[pick(5)];
      after = expected;
    } else if (pick(4) == 0) {
      sql.erase(sql.find(" T ") + 1, 1);  // no such table
      after = expected;
    }
    SCOPED_TRACE(sql);
    database.Call("SqlExecute", sql);
    expected = after;
    if (i % 20 != 0) continue;
    Rows rows;
    // The map is sorted by id, so its rows come in the order that the query asks for.
    for (const auto& [key, text] : expected) rows.push_back(std::to_string(key) + " " + text);
    ASSERT_EQ(Select(database, "select id, s from T order by id"), rows);
  }
}

}  // namespace
