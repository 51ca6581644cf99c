// Tables, fields, records and cursors as scripts use them.
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <utility>

#include "database_fixture.h"

namespace {

// The field objects returned by the Create calls are the table's current record: a value set on
// them goes into the table with the next AddRecord.
TEST_F(DatabaseTest, KeepsRecordsOfADeclaredTable) {
  const host::Object database = NewDatabase();
  const host::Object books = database.Call("CreateBaseObject", "Book").AsObject();
  const host::Object title = books.Call("CreateStringField", "title", 40, "", nullptr).AsObject();
  const host::Object year = books.Call("CreateShortField", "year", nullptr).AsObject();
  ASSERT_FALSE(title.IsNil() || year.IsNil()) << Error(database);
  for (const auto& [name, number] : {std::pair{"Emma", 1815}, std::pair{"Ulysses", 1922}}) {
    // Blanks the current record first, so that no value of the record before it can stay in the
    // new one.
    books.Call("SetBlank");
    title.Set("Value", name);
    year.Set("Value", number);
    books.Call("AddRecord");
  }
  EXPECT_EQ(Select(database, "select title, year from Book order by year desc"),
            (Rows{"Ulysses 1922", "Emma 1815"}));
  EXPECT_EQ(Error(database), "0 No error");
}

// Person, name, Pet and owner are never handed to the database or to a table. The order of
// construction ties them: a table joins the database made before it, a field the table made before
// it. Moving one of these lines changes what is declared.
TEST_F(DatabaseTest, DeclaredTablesAreMadeAndFoundAgain) {
  host::Object database = host.New("YDataBase");
  const host::Object people = host.New("YBaseObject", "Person");
  const host::Object name = host.New("YString", "name", 30);
  const host::Object pets = host.New("YBaseObject", "Pet");
  const host::Object owner = host.New("YObjectPtr", "owner", people, 1);
  // Declared tables don't count until Create or Open has tied them to a file; after Create the
  // count is 2.
  EXPECT_EQ(database.Get("BaseObjectsCount").AsInteger(), 0);
  people.Call("AddRecord");  // does nothing yet
  EXPECT_EQ(people.Get("RecordCount").AsInteger(), 0);

  ASSERT_TRUE(database.Call("Create", File("zoo.ydb"), 4, 4096).AsBoolean()) << Error(database);
  EXPECT_EQ(database.Get("BaseObjectsCount").AsInteger(), 2);
  EXPECT_EQ(database.Get("Name").AsString(), folder + "/zoo.ydb");
  name.Set("Value", "Ann");
  people.Call("AddRecord");
  // A pointer field holds the RecID of the record it points to, so Ann has to be added before her
  // number can be read. The join further down relies on it.
  owner.Set("Value", people.Call("GetRecID").AsInteger());
  pets.Call("AddRecord");
  database.Call("Close");
  // The declared objects outlive Close. They answer with no records and set no error, and the next
  // Open fills them again.
  EXPECT_EQ(people.Get("RecordCount").AsInteger(), 0);
  EXPECT_EQ(Error(database), "0 No error");

  // Opening through the same database object ties the old declarations to the stored tables, so
  // the objects for Person and name read the stored record without being made anew.
  ASSERT_TRUE(database.Call("Open", File("zoo.ydb")).AsBoolean()) << Error(database);
  EXPECT_TRUE(people.Call("FirstRecord").AsBoolean());
  EXPECT_EQ(name.Get("Value").AsString(), "Ann");

  // Without declarations, the tables are those that are stored.
  const host::Object other = host.New("YDataBase");
  EXPECT_FALSE(other.Call("Open", File("zoo.ydb")).AsBoolean());  // in use
  EXPECT_EQ(Error(other), "32 ");
  // Only once the first database has let go of the file can the second one open it.
  database.Call("Close");
  EXPECT_TRUE(other.Call("Open", File("zoo.ydb")).AsBoolean()) << Error(other);
  EXPECT_EQ(Select(other, "select name from Person, Pet where Pet.owner = Person.RecID"),
            (Rows{"Ann"}));

  // What is declared must be there.
  const host::Object third = host.New("YDataBase");
  const host::Object unknown = host.New("YBaseObject", "Plant");
  // This has to come after Plant is declared. NewDatabase makes a database object of its own, and
  // Plant would otherwise be declared for that one and not for the third. The result isn't kept,
  // and the Open below meets 524, not the 32 of a file in use.
  NewDatabase("empty.ydb");
  EXPECT_FALSE(third.Call("Open", File("empty.ydb")).AsBoolean());
  EXPECT_EQ(third.Get("ErrNumber").AsInteger(), 524);
}

// Comparing Get() of two objects checks that a lookup returns the very object handed out before,
// not a second one for the same table or field.
TEST_F(DatabaseTest, FindsTheSameTablesAndFields) {
  const host::Object database = NewDatabase();
  database.Call("SqlExecute", "create table A (x Long, y String(10))");
  database.Call("SqlExecute", "create table B (z Long)");
  const host::Object table = database.Call("BaseObject", 1).AsObject();
  EXPECT_EQ(table.Get("Name").AsString(), "A");
  EXPECT_EQ(table.Get("FieldCount").AsInteger(), 2);
  // Names are found whatever their case: "a" finds A, as "Y" and "recid" do for fields below.
  EXPECT_EQ(database.Call("BaseObject", "a").AsObject().Get(), table.Get());
  EXPECT_EQ(table.Get("DataBase").AsObject().Get(), database.Get());
  // Tables are numbered from 1, so with two tables 0 and 3 are both outside. A lookup that finds
  // nothing gives nil and sets no error, as the check after the field lookups shows.
  EXPECT_TRUE(database.Call("BaseObject", 0).IsNil());
  EXPECT_TRUE(database.Call("BaseObject", 3).IsNil());
  EXPECT_TRUE(database.Call("BaseObject", "C").IsNil());

  const host::Object field = table.Call("Field", "Y").AsObject();
  EXPECT_TRUE(field.IsA("YString"));
  EXPECT_EQ(table.Call("Field", 2).AsObject().Get(), field.Get());
  // Only the low 16 bits of the index count: 65538 = 65536 + 2, which is field 2.
  EXPECT_EQ(table.Call("Field", 65538).AsObject().Get(), field.Get());
  // RecID can be found by name, but has no index and isn't part of FieldCount, which is 2 here.
  EXPECT_TRUE(table.Call("Field", "recid").AsObject().IsA("YULong"));
  EXPECT_TRUE(table.Call("Field", 0).IsNil());
  EXPECT_TRUE(table.Call("Field", 3).IsNil());
  EXPECT_EQ(Error(database), "0 No error");

  // B is the other table's name, so the change is refused with 501. C is free, and the same object
  // is then found under it.
  table.Set("Name", "B");
  EXPECT_EQ(database.Get("ErrNumber").AsInteger(), 501);
  table.Set("Name", "C");
  EXPECT_EQ(database.Call("BaseObject", "C").AsObject().Get(), table.Get());
}

// Each field is named after its kind, which keeps the names distinct and lets the calculated field
// refer to the one called Long.
TEST_F(DatabaseTest, CreatesFieldsOfEveryKind) {
  const host::Object database = NewDatabase();
  const host::Object table = database.Call("CreateBaseObject", "T").AsObject();
  for (const char* kind :
       {"Boolean", "Byte", "Short", "UShort", "Medium", "UMedium", "Long", "ULong", "LLong",
        "ULLong", "Float", "Double", "Date", "Time", "DateTime"}) {
    const std::string type = kind;
    const host::Object field = table.Call("Create" + type + "Field", type, nullptr).AsObject();
    EXPECT_EQ(field.ClassName(), "Y" + type) << Error(database);
  }
  for (const char* kind : {"FixedBinary", "VarBinary", "BLOB", "Picture"}) {
    const std::string type = kind;
    const host::Object field = table.Call("Create" + type + "Field", type, 300).AsObject();
    EXPECT_EQ(field.ClassName(), "Y" + type) << Error(database);
  }
  for (const char* kind : {"String", "VarChar", "Text"}) {
    const std::string type = kind;
    const host::Object field =
        table.Call("Create" + type + "Field", type, 300, "German", nullptr).AsObject();
    EXPECT_EQ(field.ClassName(), "Y" + type) << Error(database);
    EXPECT_EQ(field.Get("Language").AsString(), "German");
  }
  const host::Object pointer = table.Call("CreateObjectPtrField", "up", table, 2).AsObject();
  EXPECT_EQ(pointer.Get("Target").AsObject().Get(), table.Get());
  // 15 plain kinds, 4 binary ones, 3 for text and the pointer make 23; RecID isn't counted.
  EXPECT_EQ(table.Get("FieldCount").AsInteger(), 23);

  // The last argument, nullptr for the fields above, is here an expression over another field of
  // the table.
  const host::Object twice =
      table.Call("CreateLongField", "twice", "Long * 2").AsObject();  // a calculated one
  EXPECT_TRUE(twice.Get("IsMethod").AsBoolean());
  table.Call("Field", "Long").AsObject().Set("Value", 21);
  table.Call("AddRecord");
  // Long was 21 when the record was added, so the expression gives 21 * 2 = 42.
  EXPECT_EQ(twice.Get("Value").AsInteger(), 42);
}

TEST_F(DatabaseTest, CreatesAndChangesFieldsByTypeNumber) {
  const host::Object database = NewDatabase();
  const host::Object table = database.Call("CreateBaseObject", "T").AsObject();
  // Takes any list of arguments, and returns the class of the new field, or nil, with the error
  // number read straight after the call. A 0 that follows a failure also shows that a call that
  // succeeds clears the old number.
  const auto create = [&](auto... arguments) {
    const host::Object field = table.Call("CreateField", arguments...).AsObject();
    return (field.IsNil() ? "nil" : field.ClassName()) + " " +
           std::to_string(database.Get("ErrNumber").AsInteger());
  };
  EXPECT_EQ(create("a", 2), "YBoolean 0");
  EXPECT_EQ(create("b", 10), "nil 1001");  // needs a length
  EXPECT_EQ(create("b", 10, 12), "YString 0");
  EXPECT_EQ(create("B", 6), "nil 349");  // the name is used
  // The name c is new, so here 349 comes from the type number and not from the name.
  EXPECT_EQ(create("c", 11), "nil 349");
  EXPECT_EQ(create("d", 15, 0), "YObjectPtr 0");
  EXPECT_EQ(create("e", 15, 12345), "nil 1001");  // a table can't be a number
  // 15 + 256 is 271, whose low byte is 15; the answer is the one that 15 gets.
  EXPECT_EQ(create("e", 15 + 256, 12345, "x"), "nil 1001");
  EXPECT_EQ(create("e", 15, table, 1), "YObjectPtr 0");
  EXPECT_EQ(create("f", 6, table, 1), "nil 1001");
  // The refused call before it hasn't used up the name f.
  EXPECT_EQ(create("f", 10, 20, 12345), "YString 0");
  EXPECT_EQ(create("g", 17, 128, "German"), "YText 0");
  EXPECT_EQ(create("h", 10, 20, 0, "b"), "YString 0");
  EXPECT_EQ(create("i", 26, 20, "German", nullptr), "YVarChar 0");
  EXPECT_EQ(create(nullptr, 6), "YLong 0");
  // A field without a name is named by its place. Eight calls have succeeded before it (a, b, d,
  // e, f, g, h and i), so it becomes "Field 9". Adding or removing a successful call above changes
  // this number.
  EXPECT_FALSE(table.Call("Field", "Field 9").IsNil());

  const host::Object field = table.Call("Field", "a").AsObject();
  // A change of type makes a new object of another class in the same place. The old object can
  // still be asked, but its Type is 0 and it no longer stands for a field.
  const host::Object changed = table.Call("ChangeType", field, 3, 0).AsObject();
  EXPECT_EQ(changed.ClassName(), "YByte");
  EXPECT_EQ(field.Get("Type").AsInteger(), 0);
  EXPECT_EQ(table.Call("Field", 1).AsObject().Get(), changed.Get());

  const host::Object recID = table.Call("Field", "RecID").AsObject();
  // RecID belongs to every table and can't be deleted: the call sets 303 and the field keeps its
  // type.
  table.Call("DeleteField", recID);
  EXPECT_EQ(database.Get("ErrNumber").AsInteger(), 303);
  EXPECT_EQ(recID.Get("Type").AsInteger(), 7);
  const int count = table.Get("FieldCount").AsInteger();
  table.Call("DeleteField", changed);
  EXPECT_EQ(table.Get("FieldCount").AsInteger(), count - 1);
  EXPECT_EQ(changed.Get("Name").AsString(), "");

  // This table is made when the database is already open, so it isn't tied to the file and can't
  // be given fields. The error still arrives at the database, though the table was never passed to
  // it.
  const host::Object detached = host.New("YBaseObject", "later");
  EXPECT_TRUE(detached.Call("CreateField", "a", 6).IsNil());
  EXPECT_EQ(database.Get("ErrNumber").AsInteger(), 349);
}

TEST_F(DatabaseTest, WalksAndChangesRecordsOfATable) {
  const host::Object database = NewDatabase();
  const host::Object table = database.Call("CreateBaseObject", "T").AsObject();
  const host::Object n = table.Call("CreateLongField", "n", nullptr).AsObject();
  for (int i = 1; i <= 4; ++i) {
    table.Call("SetBlank");
    n.Set("Value", i * 10);
    table.Call("AddRecord");
    // RecIDs count up from 1, so record i holds i * 10.
    EXPECT_EQ(table.Call("GetRecID").AsInteger(), i);
  }
  EXPECT_TRUE(table.Call("GoToRecID", 2).AsBoolean());
  EXPECT_TRUE(table.Call("DeleteRecord").AsBoolean());
  EXPECT_FALSE(table.Call("GoToRecID", 2).AsBoolean());
  EXPECT_TRUE(table.Call("FirstRecord").AsBoolean());
  // Record 2 is gone, so the step from record 1 leads to record 3, which holds 30.
  EXPECT_TRUE(table.Call("NextRecord").AsBoolean());
  EXPECT_EQ(n.Get("Value").AsInteger(), 30);
  n.Set("Value", 31);
  table.Call("UpdateRecord");
  EXPECT_TRUE(table.Call("LastRecord").AsBoolean());
  EXPECT_FALSE(table.Call("NextRecord").AsBoolean());
  // Goes back to the last record after the step past the end, so that PrevRecord starts from
  // record 4 and reaches record 3 with its new value.
  EXPECT_TRUE(table.Call("LastRecord").AsBoolean());
  EXPECT_TRUE(table.Call("PrevRecord").AsBoolean());
  EXPECT_EQ(n.Get("Value").AsInteger(), 31);
  table.Call("Flush");
  EXPECT_EQ(table.Get("RecordCount").AsInteger(), 3);
  // The deleted record still takes up its place in the table: 3 records are left, 4 places are
  // used.
  EXPECT_EQ(table.Get("PhysicalRecordCount").AsInteger(), 4);
  table.Call("DeleteAllRecords");
  EXPECT_EQ(table.Get("RecordCount").AsInteger(), 0);

  const host::Object other = NewDatabase("other.ydb");
  other.Call("DeleteBaseObject", table);  // none of its own
  EXPECT_EQ(table.Get("Name").AsString(), "T");
  database.Call("DeleteBaseObject", table);
  EXPECT_EQ(table.Get("Name").AsString(), "");
  EXPECT_EQ(database.Get("BaseObjectsCount").AsInteger(), 0);
}

TEST_F(DatabaseTest, CursorsShowAndChangeTheirRows) {
  const host::Object database = NewDatabase();
  database.Call("SqlExecute", "create table T (n Long, s String(10), d Double)");
  database.Call("SqlExecute", "insert into T values (1, 'one', 1.5)");
  const host::Object cursor = host.New("YCursor", database, "select * from T");
  EXPECT_EQ(cursor.Get("SQLstring").AsString(), "select * from T");
  EXPECT_EQ(cursor.Get("DataBase").AsObject().Get(), database.Get());
  EXPECT_EQ(cursor.Get("FieldCount").AsInteger(), 3);
  // The typed lookups neither check nor convert: this one returns the Double field d as it is.
  EXPECT_EQ(cursor.Call("UMedeiumField", "d").AsObject().ClassName(), "YDouble");
  // As with tables, only the low 16 bits count: 65537 = 65536 + 1, the first field, n.
  EXPECT_EQ(cursor.Call("LongField", 65537).AsObject().Get(),
            cursor.Call("Field", "N").AsObject().Get());
  EXPECT_TRUE(cursor.Call("Field", 0).IsNil());
  EXPECT_TRUE(cursor.Call("Field", 4).IsNil());
  EXPECT_TRUE(cursor.Call("Field", "x").IsNil());

  const host::Object n = cursor.Call("LongField", "n").AsObject();
  cursor.Call("SetBlank");
  n.Set("Value", 2);
  EXPECT_TRUE(cursor.Call("Add").AsBoolean());
  EXPECT_EQ(cursor.Get("RecordCount").AsInteger(), 2);
  // Positions count from 1, and setting one loads that row into the field objects already held.
  cursor.Set("CurrentPosition", 1);
  EXPECT_EQ(n.Get("Value").AsInteger(), 1);
  n.Set("Value", 7);
  EXPECT_TRUE(cursor.Call("Update").AsBoolean());
  EXPECT_EQ(Select(database, "select n from T"), (Rows{"7", "2"}));
  n.Set("Value", 9);
  // Writes the value just set to every row of the cursor, not only to the current one.
  EXPECT_TRUE(cursor.Call("UpdateAll").AsBoolean());
  EXPECT_EQ(Select(database, "select n from T"), (Rows{"9", "9"}));
  EXPECT_TRUE(cursor.Call("LastRecord").AsBoolean());
  // Takes the row out of the cursor but leaves it in the table. That is why one 9 is still there
  // after the Delete below.
  cursor.Call("DropRecord");
  EXPECT_EQ(cursor.Get("RecordCount").AsInteger(), 1);
  EXPECT_FALSE(cursor.Call("PrevRecord").AsBoolean());
  EXPECT_TRUE(cursor.Call("FirstRecord").AsBoolean());
  EXPECT_TRUE(cursor.Call("Delete").AsBoolean());
  EXPECT_EQ(Select(database, "select n from T"), (Rows{"9"}));
  // A new cursor is needed, since the first one no longer holds the dropped row.
  const host::Object rest = database.Call("SqlSelect", "select * from T").AsObject();
  EXPECT_TRUE(rest.Call("DeleteAll").AsBoolean());
  EXPECT_EQ(Select(database, "select n from T"), Rows());

  const host::Object sum = database.Call("SqlSelect", "select count(*) from T").AsObject();
  EXPECT_TRUE(sum.Get("ReadOnly").AsBoolean());
  EXPECT_FALSE(sum.Call("Add").AsBoolean());
  EXPECT_EQ(database.Get("ErrNumber").AsInteger(), 605);

  // A select that fails still returns a cursor, not nil: it has no fields, is read only and finds
  // no first record. The reason is in the database's error number.
  const host::Object failed = database.Call("SqlSelect", "select * frm T").AsObject();
  EXPECT_NE(database.Get("ErrNumber").AsInteger(), 0);
  EXPECT_EQ(failed.Get("FieldCount").AsInteger(), 0);
  EXPECT_TRUE(failed.Get("ReadOnly").AsBoolean());
  EXPECT_FALSE(failed.Call("FirstRecord").AsBoolean());

  // Without a database the cursor is empty too, but unlike the failed one it doesn't say it is
  // read only.
  const host::Object none = host.New("YCursor", host.Nil("YDataBase"), "select * from T");
  EXPECT_EQ(none.Get("FieldCount").AsInteger(), 0);
  EXPECT_FALSE(none.Get("ReadOnly").AsBoolean());

  database.Call("Close");
  // The file is closed before its permissions change, so the next Open meets a file it may only
  // read. That Open succeeds, and the refusal comes with the first attempt to add.
  std::filesystem::permissions(folder + "/test.ydb", std::filesystem::perms::owner_read);
  EXPECT_TRUE(database.Call("Open", File("test.ydb")).AsBoolean()) << Error(database);
  EXPECT_FALSE(database.Call("SqlSelect", "select * from T").AsObject().Call("Add").AsBoolean());
  EXPECT_EQ(database.Get("ErrNumber").AsInteger(), 605);
}

TEST_F(DatabaseTest, CursorsReadAndWriteDelimitedText) {
  const host::Object database = NewDatabase();
  database.Call("SqlExecute", "create table T (n Long, s String(10))");
  database.Call("SqlExecute", "insert into T values (1, 'one')");
  // A new cursor for each call, so that no export or import depends on where an earlier one
  // stopped.
  const auto select = [&] { return database.Call("SqlSelect", "select * from T").AsObject(); };
  const auto read = [this](const char* name) {
    // Binary, so that the line ends are compared exactly as they were written.
    std::ifstream file(folder + "/" + name, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
  };
  // All exports come before the first import, while the table has one row; later files would hold
  // more. By default a tab parts the fields, a carriage return ends the record and nothing is
  // quoted. A given field separator puts quotes around each value, numbers too, and a third
  // argument replaces the carriage return.
  select().Call("ExportText", File("default.txt"));
  select().Call("ExportText", File("fields.txt"), ",");
  select().Call("ExportText", File("both.txt"), ",", ";");
  EXPECT_EQ(read("default.txt"), "1\tone\r");
  EXPECT_EQ(read("fields.txt"), "\"1\",\"one\"\r");
  EXPECT_EQ(read("both.txt"), "\"1\",\"one\";");
  select().Call("ImportText", File("default.txt"));
  select().Call("ImportText", File("fields.txt"), ",");
  select().Call("ImportText", File("both.txt"), ",", ";");
  // Each of the three imports adds one row to the first, whatever the format, so four equal rows
  // are left.
  EXPECT_EQ(Select(database, "select * from T"), (Rows{"1 one", "1 one", "1 one", "1 one"}));
  const host::Object cursor = select();
  // A nil file is passed over without an error, while a file that doesn't exist sets 2.
  cursor.Call("ImportText", host.Nil("FolderItem"));
  EXPECT_EQ(Error(database), "0 No error");
  cursor.Call("ImportText", File("missing.txt"));
  EXPECT_EQ(database.Get("ErrNumber").AsInteger(), 2);
  const host::Object count = database.Call("SqlSelect", "select count(*) from T").AsObject();
  count.Call("ImportText", File("both.txt"));
  EXPECT_EQ(database.Get("ErrNumber").AsInteger(), 605);
}

TEST_F(DatabaseTest, BindsTakeTheirTextsAsTheyAre) {
  const host::Object database = NewDatabase();
  database.Call("SqlExecute", "create table T (n Long, s String(30))");
  // Returns the number of rows the statement changed, which is 0 when it fails.
  const auto run = [&](const char* sql, const host::StringArray& binds) {
    return database.Call("SqlExecute", sql, binds).AsInteger();
  };
  // The number after the colon picks the text, not the order of appearance: :2 puts "5" into n and
  // :1 the other text into s. Its quote and semicolon are stored as part of the value and don't
  // end the statement.
  EXPECT_EQ(run("insert into T values (:2, :1)", {"it's; drop table T", "5"}), 1);
  EXPECT_EQ(run("update T set n = 6", {}), 1);
  EXPECT_EQ(Select(database, "select * from T"), (Rows{"6 it's; drop table T"}));
  // There is no third text, so the statement fails as a whole; the last check finds no row added.
  EXPECT_EQ(run("insert into T values (:3, :1)", {"a", "b"}), 0);
  EXPECT_NE(database.Get("ErrNumber").AsInteger(), 0);
  EXPECT_EQ(database.Call("SqlExecute", "delete from T wher n = 1").AsInteger(), 0);
  EXPECT_EQ(database.Get("ErrNumber").AsInteger(), 604);
  EXPECT_EQ(Select(database, "select n from T"), (Rows{"6"}));
}

// The script lets go of what the variable held when the call has returned.
TEST_F(DatabaseTest, TheErrorOfACallOutlivesWhatItReplaces) {
  const host::Object database = NewDatabase();
  database.Call("SqlExecute", "create table t (a Long)");
  host::Object cursor = database.Call("SqlSelect", "select a from t").AsObject();
  host::Object field = cursor.Call("Field", 1).AsObject();
  // The failing select runs first and sets 603; only then does the assignment let go of the first
  // cursor.
  cursor = database.Call("SqlSelect", "select nosuch from t").AsObject();
  // The field belongs to the first cursor, so it is let go as well before the number is read.
  // Releasing either of them must not clear the error.
  field = host::Object();
  EXPECT_EQ(database.Get("ErrNumber").AsInteger(), 603);
}

}  // namespace
