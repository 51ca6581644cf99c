/*
 * Runs the kit's database against real files: tables are declared or made by SQL, filled, closed,
 * opened again and read back as rows of text. Later tests cover cursors, a disk without space,
 * settings changed through columns, and keys. Where objects must disappear, a Twin stands in for
 * the script's side and tells whether its link was cut. Tests that replace the database let the
 * old one close its files before the new one opens them.
 */
#include "db/binding/kit/kit_database.h"

#include <sys/resource.h>

#include <csignal>

#include "db/binding/kit/kit_test_support.h"
#include "db/binding/kit/typed_fields.h"
#include "db/kernel/field/field_factory.h"
#include "db/sql/text/dump.h"

namespace {

// What a script object would be: a word with its kit object, and the references on it.
struct Twin {
  void* kitObject = nullptr;
  int references = 1;

  // The link gets a reference of its own, so the count goes from 1 to 2, and the callback gives it
  // back. The link keeps the addresses of this twin and its word, so the twin must stay in place
  // until it is detached.
  void Show(const void* object, YDK_ScriptLink& link) {
    kitObject = const_cast<void*>(object);
    ++references;
    link.Connect(&kitObject, this, [](void* twin) { --static_cast<Twin*>(twin)->references; });
  }
  // Asks for exactly 1: a callback that never ran leaves 2, one that ran twice leaves 0.
  bool IsDetached() const { return !kitObject && references == 1; }
};

class KitDataBaseTest : public KitTest {
 protected:
  // A library: books point to their authors, who are declared later.
  void DeclareLibrary(YDK_DataBase& target) {
    YDK_BaseObject& books = target.MakeBaseObject("Books");
    // Made before the fields because Author needs its address. Both references stay valid as the
    // list grows, since it holds pointers to the tables.
    YDK_BaseObject& authors = target.MakeBaseObject("Authors");
    books.AddField(std::make_unique<YDK_String>("Title", 30, "German", kIndexed));
    books.AddField(std::make_unique<YDK_ObjectPtr>("Author", &authors, OBL_Link::kRestrict));
    books.AddField(std::make_unique<YDK_Text>("Summary", 256));
    authors.AddField(std::make_unique<YDK_VarChar>("Name", 60, nullptr, kUnique));
    authors.AddField(std::make_unique<YDK_Short>("Born", kNullable));
  }

  YDK_BaseObject& Table(const char* name) { return *database->FindBaseObject(name); }
  template <class Field>
  Field& FieldOf(const char* table, const char* name) {
    // The cast to a reference throws when the field is of another class, so a wrong type fails the
    // test at once.
    return dynamic_cast<Field&>(*Table(table).GetFieldByName(name));
  }
};

TEST_F(KitDataBaseTest, MakesAndFindsWhatIsDeclared) {
  DeclareLibrary(*database);
  YDK_BaseObject& books = Table("books");
  // While the database is closed the declared fields aren't counted, though they can be found by
  // name and number.
  EXPECT_EQ(books.GetFieldCount(), 0);
  EXPECT_EQ(books.GetField(0), nullptr);
  // Numbers start with 1 at Title, which makes Author 2; RecID has a name but doesn't shift them.
  EXPECT_EQ(books.GetFieldIndex(books.GetFieldByName("author")), 2);
  EXPECT_STREQ(books.GetFieldByName("recid")->GetName(), "RecID");
  // Without files there is nothing to add to, and 0 is no record's ID.
  EXPECT_EQ(books.AddRecord(), 0u);
  EXPECT_TRUE(books.GetField(1)->GetText().IsEmpty());

  // The first turn looks at fields just created, the second at the same declarations bound to
  // stored ones.
  for (const bool isNew : {true, false}) {
    if (isNew) {
      Create();
    } else {
      // The old database must have closed its files before the new one opens them.
      database = nullptr;
      database = std::make_unique<YDK_DataBase>();
      DeclareLibrary(*database);
      Open();
    }
    EXPECT_EQ(database->GetBaseObjectCount(), 2u);
    auto& title = FieldOf<YDK_String>("Books", "Title");
    EXPECT_EQ(title.GetMaxLength(), 30u);
    EXPECT_EQ(title.GetLanguage()->GetName(), "German");
    EXPECT_TRUE(title.HasFlags(kIndexed));
    auto& author = FieldOf<YDK_ObjectPtr>("Books", "Author");
    EXPECT_EQ(author.GetTarget(), &Table("Authors"));
    EXPECT_EQ(author.GetDeletionControl(), OBL_Link::kRestrict);
    EXPECT_EQ(FieldOf<YDK_Text>("Books", "Summary").GetSegmentSize(), 256u);
    EXPECT_TRUE(FieldOf<YDK_VarChar>("Authors", "Name").HasFlags(kUnique));
    EXPECT_TRUE(FieldOf<YDK_Short>("Authors", "Born").HasFlags(kNullable));
  }
  auto& born = FieldOf<YDK_Short>("Authors", "Born");
  Table("Authors").SetBlank();
  EXPECT_TRUE(born.IsNull());
  // A negative year shows that the sign survives storing.
  born.SetValue(-44);
  EXPECT_EQ(Table("Authors").AddRecord(), 1u);
  EXPECT_EQ(Select("SELECT Born, RecID FROM Authors"), Rows{"-44 1"});

  // Closed, everything is a declaration again, from which the same can be made.
  database->Close();
  // The value went with the binding, while the field object itself is still the same one.
  EXPECT_EQ(born.GetValue(), 0);
  database->Create(Path("second").c_str(), 4096, 1, 0);
  // The pointer still leads to the kit's table, so Create could give the new kernel field its
  // target.
  EXPECT_EQ(FieldOf<YDK_ObjectPtr>("Books", "Author").GetTarget(), &Table("Authors"));
  EXPECT_EQ(FieldOf<YDK_String>("Books", "Title").GetMaxLength(), 30u);
}

TEST_F(KitDataBaseTest, OpensWithColumnsThatOnlyTheKernelKnows) {
  // A kind of field that is registered with the kernel alone, so the kit has no class of its own
  // for it.
  struct Sound : BF_LONG {
    explicit Sound(const char* name) : BF_LONG(name, kTypeSound, 0) {}
  };
  RegisterFieldKind(kTypeSound, [](const char* name) -> std::unique_ptr<FBL_BaseField> {
    return std::make_unique<Sound>(name);
  });
  database->MakeBaseObject("t").AddField(std::make_unique<YDK_Long>("n"));
  Create();
  // Goes past the kit straight to the kernel's table, so only the files tell of this column.
  Table("t").GetKernel()->CreateField("sound", kTypeSound, {});
  Run("insert into t (n) values (7)");
  // The new database is made before the old one is deleted. The old destructor then leaves
  // CurrentKitDataBase alone, as that already points to the new one, and closes the files before
  // Open.
  database = std::make_unique<YDK_DataBase>();
  Open();
  EXPECT_EQ(Select("select n from t"), Rows{"7"});
  const YDK_Field* const sound = Table("t").GetFieldByName("sound");
  ASSERT_NE(sound, nullptr);
  // The adopted field must report the stored type even though it has no matching class.
  EXPECT_EQ(sound->GetType(), kTypeSound);
}

TEST_F(KitDataBaseTest, RefusesOtherDeclarations) {
  {
    // Names are cut first, and then compared.
    YDK_DataBase twice;
    YDK_BaseObject& table = twice.MakeBaseObject("t");
    // Forty letters are cut to 32. With an x behind them they are cut to the same 32, so the
    // second field clashes with the first.
    const std::string name(40, 'n');
    table.AddField(std::make_unique<YDK_Long>(name.c_str()));
    EXPECT_STREQ(table.GetField(1)->GetName(), name.substr(0, 32).c_str());
    EXPECT_EQ(CodeOf([&] { table.AddField(std::make_unique<YDK_Long>((name + 'x').c_str())); }),
              kErrorFieldNameNotUnique);
    // Declaring both is allowed. Create makes "t", fails at "T" and leaves the database open with
    // a count of 1, which is why one Close is enough below.
    twice.MakeBaseObject("T");
    EXPECT_EQ(CodeOf([&] { twice.Create(Path("twice").c_str(), 4096, 4, 0); }), kErrorBaseObject);
    EXPECT_TRUE(twice.IsOpen());
    twice.Close();
    EXPECT_FALSE(twice.IsOpen());
  }
  DeclareLibrary(*database);
  Create();
  // Opens the library's files with other declarations and returns the error. The database must be
  // open after each attempt, failed or not, because Open counts before it binds.
  const auto openWith = [this](auto declare) {
    database = nullptr;
    database = std::make_unique<YDK_DataBase>();
    declare();
    const i32 error = CodeOf([this] { Open(); });
    EXPECT_TRUE(database->IsOpen());
    return error;
  };
  EXPECT_EQ(openWith([this] { database->MakeBaseObject("Readers"); }),
            kErrorExpectedBaseObjectNotFound);
  // Name is stored as a VarChar, and a Long of that name doesn't match it.
  EXPECT_EQ(openWith([this] {
              database->MakeBaseObject("Authors").AddField(std::make_unique<YDK_Long>("Name"));
            }),
            kErrorExpectedFieldNotFound);

  // Another kind of number than the stored one must not write beyond it.
  EXPECT_EQ(openWith([this] {
              // The table is found in spite of its case. Double for a stored Short and String for
              // a stored VarChar are both accepted.
              YDK_BaseObject& authors = database->MakeBaseObject("AUTHORS");
              authors.AddField(std::make_unique<YDK_Double>("Born"));
              authors.AddField(std::make_unique<YDK_String>("Name"));
            }),
            0);
  Run("alter table Authors add Country VarChar(20)");  // leaves the declared ones as they are
  FieldOf<YDK_Double>("Authors", "Born").SetValue(1.5);
  // The stored Short has no room for a Double, so 0 comes back and not 1.5.
  EXPECT_EQ(FieldOf<YDK_Double>("Authors", "Born").GetValue(), 0);
  EXPECT_TRUE(FieldOf<YDK_String>("Authors", "Name").GetString());
}

TEST_F(KitDataBaseTest, CountsItsOpenings) {
  Create();
  Run("create table t (a Long)");
  // The first Close brings the count to 0 and the second finds nothing to do.
  database->Close();
  database->Close();
  EXPECT_FALSE(database->IsOpen());

  Open();
  // Another spelling of the open file, without its extension, so it only raises the count to 2.
  database->Open((folder + "/./test").c_str(), nullptr);
  // Another file is refused and the count stays at 2: after one Close the insert still works,
  // after the second the database is closed.
  EXPECT_EQ(CodeOf([this] { Open("other"); }), 32);
  database->Close();
  EXPECT_EQ(Run("insert into t (a) values (1)"), 1u);
  database->Close();
  EXPECT_FALSE(database->IsOpen());
  EXPECT_EQ(Fail("insert into t (a) values (1)"), kErrorDatabaseNotOpen);

  // What was found in one database isn't asked for in the next.
  YDK_BaseObject* const found = database->FindBaseObject("t");
  ASSERT_TRUE(found);
  {
    // Lives in a block of its own so that its files are closed before they are opened below.
    YDK_DataBase other;
    other.Create(Path("other").c_str(), 4096, 4, 0);
    other.ExecuteSqlCommand("create table u (a Long)");
    other.ExecuteSqlCommand("create table T (b Long)");
  }
  Open("other");
  EXPECT_EQ(database->GetBaseObjects().size(), 2u);
  // "T" of the new file matches the "t" found in the old one, so the same object is bound again.
  // Its fields are replaced: a is gone and b is there.
  EXPECT_EQ(database->FindBaseObject("t"), found);
  EXPECT_STREQ(found->GetField(1)->GetName(), "b");
  EXPECT_EQ(found->GetField(2), nullptr);
}

TEST_F(KitDataBaseTest, ChangesTables) {
  Create();
  YDK_BaseObject& table = database->CreateBaseObject("t");
  EXPECT_EQ(CodeOf([this] { database->CreateBaseObject("T"); }), kErrorBaseObject);
  YDK_Field* const a = table.CreateField("a", kTypeLong);
  YDK_Field* const b = table.CreateField("b", kTypeString, {5});
  table.CreateField("c", kTypeLong, {}, "a * 2");
  // A used name and an unusable type give null here, whereas CreateBaseObject and SetName throw.
  EXPECT_EQ(table.CreateField("A", kTypeLong), nullptr);
  EXPECT_EQ(table.CreateField("d", 11), nullptr);
  EXPECT_EQ(CodeOf([&] { b->SetName("A"); }), kErrorFieldNameNotUnique);
  // A field may change the case of its own name; that is no clash with itself.
  b->SetName("B");
  // One more than 16 bits can hold.
  EXPECT_EQ(CodeOf([&] { dynamic_cast<YDK_String&>(*b).SetMaxLength(65536); }),
            kErrorInvalidFieldLength);
  Run("insert into t (a, b) values (21, '123456')");
  // The string is cut to its five characters, and c is computed as 21 * 2.
  EXPECT_EQ(Select("select a, b, c from t"), Rows{"21 12345 42"});

  // Only the table's own visible fields.
  YDK_BaseObject& other = database->CreateBaseObject("other");
  YDK_Field* const foreign = other.CreateField("x", kTypeLong);
  const auto cursor = database->OpenCursor("select x from other");
  // A field of another table, the record ID and a cursor's column: none of them may be changed
  // through this table.
  for (YDK_Field* const field : {foreign, table.GetFieldByName("RecID"), cursor->GetField(1)}) {
    EXPECT_EQ(CodeOf([&] { table.DeleteField(*field); }), kErrorField);
    EXPECT_EQ(CodeOf([&] { table.ChangeType(*field, kTypeByte, 0); }), kErrorField);
  }

  Twin twins[2];
  twins[0].Show(b, b->script);
  twins[1].Show(a, a->script);
  // The field object is replaced and the old one deleted, so b must not be used from here on. The
  // new one keeps number 2.
  YDK_Field* const changed = table.ChangeType(*b, kTypeShort, 0);
  EXPECT_EQ(table.GetField(2), changed);
  EXPECT_EQ(dynamic_cast<YDK_Short&>(*changed).GetType(), kTypeShort);
  EXPECT_TRUE(twins[0].IsDetached());
  table.DeleteField(*a);
  EXPECT_TRUE(twins[1].IsDetached());
  // With a gone, the changed field moves up from 2 to 1.
  EXPECT_EQ(table.GetField(1), changed);
  // The stored text was converted to a number; 12345 fits into a Short.
  EXPECT_EQ(Select("select b from t"), Rows{"12345"});
}

TEST_F(KitDataBaseTest, CalculatedFieldsKnowWhetherTheyAreNull) {
  Create();
  YDK_BaseObject& table = database->CreateBaseObject("t");
  auto& a = dynamic_cast<YDK_Long&>(*table.CreateField("a", kTypeLong));
  a.SetFlags(kNullable);
  YDK_Field* const twice = table.CreateField("twice", kTypeLong, {}, "a * 2");
  YDK_Field* const text = table.CreateField("text", kTypeText, {}, "a");
  // Computed fields need the flag too before they can report null.
  for (YDK_Field* const field : {twice, text}) field->SetFlags(kNullable);
  Run("insert into t (a) values (1)");
  Run("insert into t (a) values (NULL)");
  ASSERT_TRUE(table.GoToRecID(1));
  EXPECT_FALSE(twice->IsNull() || text->IsNull());
  ASSERT_TRUE(table.GoToRecID(2));
  EXPECT_TRUE(twice->IsNull() && text->IsNull());
  // Changes record 2 in memory only. The computed fields follow that value, so they are no longer
  // null.
  a.SetValue(3);  // not stored yet
  EXPECT_FALSE(twice->IsNull() || text->IsNull());
  // Asking the computed fields must not reload the record: the unsaved 3 and the position are
  // still there.
  EXPECT_EQ(a.GetValue(), 3);
  EXPECT_EQ(a.GetRecID(), 2u);
}

TEST_F(KitDataBaseTest, FindsSortsAndLocksRecords) {
  YDK_BaseObject& table = database->MakeBaseObject("t");
  YDK_Field* const a = &table.AddField(std::make_unique<YDK_Long>("a"));
  YDK_Field* const b = &table.AddField(std::make_unique<YDK_Long>("b"));
  // No database is open yet, so there is no set to return, not even an empty one.
  EXPECT_EQ(table.Find({{{a, "> 0"}}}), nullptr);
  EXPECT_FALSE(table.RecordExists(1));
  Create();
  for (const char* const row : {"(1, 1)", "(2, 1)", "(3, 2)", "(4, 2)"}) {
    Run(std::string("insert into t values ") + row);
  }
  using RecIDs = std::vector<RecID>;
  // Conditions within a group must hold together, and one group is enough: a > 1 with b = 1 gives
  // record 2, a = 4 gives record 4.
  EXPECT_EQ(Records(table.Find({{{a, "> 1"}, {b, "1"}}, {{a, "4"}}}).get()), (RecIDs{2, 4}));
  // False sorts b downwards. The records with 2 come first, 3 before 4 by a, then 1 and 2.
  EXPECT_EQ(Records(table.SortByFields(table.GetAllRecords(), {{b, false}, {a}}).get()),
            (RecIDs{3, 4, 1, 2}));
  EXPECT_TRUE(table.LockRecord(2));
  EXPECT_NE(table.GetRecordLockOwner(2), 0u);
  table.UnlockRecord(2);
  EXPECT_EQ(table.GetRecordLockOwner(2), 0u);

  auto some = table.MakeEmptySet();
  some->Add(1);
  some->Add(4);
  table.DeleteRecords(std::move(some));
  // 0 is no record ID, 4 has just been deleted and 5 was never made.
  EXPECT_FALSE(table.RecordExists(0) || table.RecordExists(4) || table.RecordExists(5));
  EXPECT_EQ(Records(table.GetAllRecords().get()), (RecIDs{2, 3}));
  // Two records are left but three places: the gap of record 1 still counts, while the last place
  // went with record 4.
  EXPECT_EQ(table.GetPhysicalRecordCount(), 3u);
}

TEST_F(KitDataBaseTest, DropsTablesThatOthersPointTo) {
  DeclareLibrary(*database);
  Create();
  Run("insert into Authors (Name) values ('Ann')");
  Run("insert into Books (Title, Author) values ('One', 1)");
  Twin table, field;
  table.Show(&Table("Authors"), Table("Authors").script);
  field.Show(Table("Authors").GetField(1), Table("Authors").GetField(1)->script);
  {
    // Doesn't own the table, so its DeleteBaseObject must return without touching it.
    YDK_DataBase other;
    other.DeleteBaseObject(&Table("Authors"));
  }
  EXPECT_FALSE(table.IsDetached());
  // The pointer was declared as restricting deletions, yet dropping the whole table clears it: the
  // book stays and its author becomes 0.
  database->DeleteBaseObject(&Table("Authors"));
  EXPECT_TRUE(table.IsDetached() && field.IsDetached());
  EXPECT_EQ(Select("select Title, Author from Books"), Rows{"One 0"});
  EXPECT_EQ(FieldOf<YDK_ObjectPtr>("Books", "Author").GetTarget(), nullptr);
}

// Whatever goes first: nothing is left that leads to it.
TEST_F(KitDataBaseTest, CursorsGoWithWhatTheyShow) {
  Create();
  Run("create table t (a Long, b Long)");
  Run("create table u (a Long)");
  for (const char* const row : {"(1, 2)", "(3, 4)"})
    Run(std::string("insert into t values ") + row);

  struct Shown {
    Twin cursor, column;
  };
  const auto show = [this](Shown& shown, const char* sql) {
    // Nothing here owns the cursor. The database has to delete it, which the twins then show.
    auto* const cursor = new YDK_Cursor(*database);
    EXPECT_EQ(cursor->Open(sql), 0);
    shown.cursor.Show(cursor, cursor->script);
    shown.column.Show(cursor->GetField(1), cursor->GetField(1)->script);
    return cursor;
  };
  // Used again further down: a detached twin is back at one reference and can be shown anew.
  Shown t, sum, u, system;
  show(t, "select a, a from t where b = 4");
  YDK_Cursor* const sumCursor = show(sum, "select Sum(a) from t");
  show(u, "select a from u");
  // The result of an aggregate belongs to a table made for the cursor, which the database doesn't
  // list among its own.
  EXPECT_STREQ(sumCursor->GetField(1)->GetOwner()->GetName(), "tmp");
  EXPECT_EQ(sumCursor->FindField("SUM(A)"), sumCursor->GetField(1));
  EXPECT_EQ(database->FindBaseObject("tmp"), nullptr);

  // Takes every cursor on t with it, also the sum, which never mentions b. The one on u stays.
  Run("alter table t drop b");
  EXPECT_TRUE(t.cursor.IsDetached() && t.column.IsDetached());
  EXPECT_TRUE(sum.cursor.IsDetached() && sum.column.IsDetached());
  EXPECT_FALSE(u.cursor.IsDetached());

  // The system's tables can be read, and stay.
  const std::string name = database->GetKernel().GetBaseObjects().GetItem(1)->GetName().CString();
  // Deleted by hand this time: a cursor cuts its script links whoever deletes it.
  delete show(system, ("select * from " + name).c_str());
  EXPECT_TRUE(system.cursor.IsDetached());
  EXPECT_EQ(Fail("delete from " + name), kErrorSqlTableNotFound);

  {
    // A failed Open gives an error code instead of throwing, and the cursor is left without
    // columns.
    YDK_Cursor failed(*database);
    EXPECT_EQ(failed.Open("selec a from t"), kErrorExpectedSelect);
    EXPECT_EQ(failed.GetFieldCount(), 0);
  }
  show(sum, "select Count(*) from t");
  show(t, "select a from t");
  EXPECT_EQ(Select("select a from t"), (Rows{"1", "3"}));
  // Drops the table through the kit instead of SQL, and its cursor goes just the same.
  database->DeleteBaseObject(&Table("u"));
  EXPECT_TRUE(u.cursor.IsDetached());
  database->Close();
  EXPECT_TRUE(t.cursor.IsDetached() && sum.column.IsDetached());
}

TEST_F(KitDataBaseTest, ClosingDeletesCursors) {
  Create();
  Run("create table t (a Long)");
  Twin cursors[2];
  for (Twin& twin : cursors) {
    auto* const cursor = new YDK_Cursor(*database);
    cursor->Open("select Count(*) from t");
    twin.Show(cursor, cursor->script);
    // Only the first turn closes and opens again. The second cursor is left for the destructor of
    // the database.
    if (&twin == cursors) {
      database->Close();
      EXPECT_TRUE(twin.IsDetached());
      Open();
    }
  }
  database = nullptr;
  EXPECT_TRUE(cursors[1].IsDetached());
}

TEST_F(KitDataBaseTest, StoppingDeletesDatabases) {
  DeclareLibrary(*database);
  Create();
  Twin twins[2];
  twins[0].Show(database.get(), database->script);
  twins[1].Show(&Table("Books"), Table("Books").script);
  (void)database.release();
  // Deletes every database in the list, this one included, which is why the pointer was released
  // before: otherwise it would be deleted twice.
  FreeDatabaseList();
  EXPECT_TRUE(twins[0].IsDetached() && twins[1].IsDetached());
  EXPECT_EQ(CurrentKitDataBase, nullptr);
  EXPECT_EQ(CurrentKitBaseObject, nullptr);
  // Starts the system again for whatever runs after this test.
  InitDatabaseList();
}

TEST_F(KitDataBaseTest, LoadsDumps) {
  DeclareLibrary(*database);
  Create();
  Run("insert into Authors (Name) values ('Ann')");
  const std::string dump = folder + "/dump.xml";
  DumpDataBase(database->GetKernel(), dump.c_str(), kDumpXML);
  database = nullptr;

  database = std::make_unique<YDK_DataBase>();
  // This kind does nothing, so no file is made and the database stays closed.
  database->LoadDump(dump.c_str(), Path("copy").c_str(), kDumpSQL);
  EXPECT_FALSE(database->IsOpen());
  database->LoadDump(dump.c_str(), Path("copy").c_str(), kDumpXML);
  EXPECT_EQ(database->GetName(), Path("copy").c_str());
  // Nothing was declared here; the table was adopted from the loaded files.
  EXPECT_EQ(Select("select Name from Authors"), Rows{"Ann"});
  // One Close is enough, because the load raised the count from 0 to 1.
  database->Close();
  EXPECT_FALSE(database->IsOpen());
  EXPECT_NE(CodeOf([&] { database->LoadDump("nowhere", Path("x").c_str(), kDumpXML); }), 0);
}

TEST_F(KitDataBaseTest, CopiesText) {
  Create();
  Run("create table t (a Long, b String(9))");
  Run("insert into t values (1, 'x')");
  const std::string file = folder + "/t.txt";
  const auto cursor = database->OpenCursor("select a, b from t");
  cursor->ExportText(file.c_str(), '\t', '\r', "Exporting...");
  // The single row just exported is appended, so it is there twice afterwards.
  cursor->ImportText(file.c_str(), '\t', '\r', "Importing...");
  EXPECT_EQ(Select("select a, b from t"), (Rows{"1 x", "1 x"}));
}

TEST_F(KitDataBaseTest, WaitsForBLOBsOnADiskThatIsAway) {
  namespace fs = std::filesystem;
  Create();
  Run("create table T (t Text)");
  Run("insert into T values ('text')");
  database->Close();
  fs::rename(folder + "/test.blb", folder + "/away");
  // The link is relative and leads to "there" in the same folder, which doesn't exist yet.
  fs::create_symlink("there", folder + "/test.blb");
  EXPECT_EQ(CodeOf([this] { Open(); }), platform::kFileNotFound);
  // Puts the file where the link leads. The failed attempt must have left nothing that hinders a
  // second Open.
  fs::rename(folder + "/away", folder + "/there");
  Open();
  EXPECT_EQ(Select("select t from T"), Rows{"text"});
}

TEST_F(KitDataBaseTest, ResultsOfEncipheredValuesAreEnciphered) {
  // Groups, sorting and aggregates put values aside. Later is computed from Same, which is
  // computed from s, so a need for encryption has to pass through two methods.
  const char* const statements[] = {
      "select s, count(*) from T group by s order by s desc",
      "select Max(s) from T",
      "select f, Min(t) from T group by f",
      "select Sum(n) from T",
      "select Max(Later), Min(Later) from T",
  };
  enum Keyed { kFields, kTable, kDataBase };
  // Keys are set for single fields, the table or the whole database, and every statement runs with
  // each.
  for (const Keyed keyed : {kFields, kTable, kDataBase}) {
    for (const char* const sql : statements) {
      SCOPED_TRACE(testing::Message() << keyed << " " << sql);
      Create();
      Run("create table T (s VarChar(20), f String(20), t Text, n LLong, "
          "Same VarChar(20) method (s), Later VarChar(20) method (Same))");
      database->ReleaseCursor(database->OpenCursor(sql));  // may rest, from a time without keys
      OBL_BaseObject& table = *database->FindBaseObject("T")->GetKernel();
      if (keyed == kDataBase) database->GetKernel().ChangeEncryption(nullptr, Key("key"));
      if (keyed == kTable) table.GetKeys().ChangeKey(nullptr, Key("key"));
      // Computed fields store nothing of their own, so only the stored ones get a key.
      for (FBL_BaseField* const field : table.GetFields(OBL_BaseObject::kStoredFields)) {
        if (keyed == kFields) field->GetFiles().ChangeEncryption(nullptr, Key(field->GetName()));
      }
      // The literal and its closing zero make eight bytes, so this number is the word in memory
      // and would be found in a file if its sum were stored openly. The second row adds 0 and
      // leaves the sum as it is.
      const std::string number = std::to_string(Load<i64>("secret\0"));
      Run("insert into T values ('secret 1', 'secret 2', 'secret 3', " + number + ")");
      Run("insert into T values ('secret 4', 'secret 5', 'secret 6', 0)");

      // Takes the cursor from before the keys if it still fits; its results must be enciphered as
      // well.
      auto cursor = database->ResumeCursor(sql);
      if (!cursor) cursor = database->OpenCursor(sql);
      // Writes out what is still in memory, or the search below would miss it.
      database->GetKernel().Flush();
      for (const auto& [name, content] : ownFolder.ReadFiles()) {
        EXPECT_EQ(content.find("secret"), content.npos) << name;
      }
      const FBL_String value = cursor->GetField(1)->GetText();
      // The result must still be readable through the cursor: one of the texts, or the number for
      // the sum.
      EXPECT_TRUE(value.View().starts_with("secret ") || value == number.c_str()) << value.View();
      // The cursor must go before its database, which would delete it and leave this pointer to
      // delete it again.
      cursor = nullptr;
      database = std::make_unique<YDK_DataBase>();
    }
  }
}

// A cursor that rests belongs to the database, like those in use.
TEST_F(KitDataBaseTest, UsesCursorsAgain) {
  Create();
  Run("create table T (A Long)");
  Run("create table U (A Long)");
  for (const char* const value : {"1", "2"})
    Run(std::string("insert into T values (") + value + ")");

  Twin cursorTwin, columnTwin;
  auto cursor = database->OpenCursor("select A from T where A = 1");
  const YDK_Cursor* const first = cursor.get();
  cursorTwin.Show(first, cursor->script);
  columnTwin.Show(cursor->GetField(1), cursor->GetField(1)->script);
  // The cursor lives on, but the script's objects must let go of it and its columns.
  database->ReleaseCursor(std::move(cursor));
  EXPECT_TRUE(cursorTwin.IsDetached() && columnTwin.IsDetached());

  EXPECT_EQ(database->ResumeCursor("select A from U where A = 2"), nullptr);
  // The same question with another value gets the same cursor object, which now has to find the
  // row with 2.
  cursor = database->ResumeCursor("select A from T where A = 2");
  ASSERT_EQ(cursor.get(), first);
  EXPECT_EQ(cursor->GetField(1)->GetText(), "2");
  EXPECT_EQ(database->ResumeCursor("select A from T where A = 2"), nullptr);  // it is in use

  database->ReleaseCursor(std::move(cursor));
  // A resting cursor that reads the table has to go with it.
  Run("drop table T");
  EXPECT_EQ(database->ResumeCursor("select A from T where A = 2"), nullptr);

  // The ones that rested first make way.
  for (int i = 0; i < 20; ++i) {
    // The number of spaces makes each text different. With none, "U" and "where" would run
    // together, so 0 is left out.
    const std::string text = "select A from U" + std::string(i, ' ') + "where A = 1";
    if (i != 0) database->ReleaseCursor(database->OpenCursor(text.c_str()));
  }
  // Nineteen cursors were laid to rest and eight may stay, those with 12 to 19 spaces. The one
  // with a single space went first.
  EXPECT_EQ(database->ResumeCursor("select A from U where A = 1"), nullptr);
  database->Close();
}

// Files can't be written from this place on, as on a full disk.
class LittleSpace {
 public:
  explicit LittleSpace(u32 place) {
    // The signal would end the process by default. Ignored, it lets the write fail with an error
    // instead.
    std::signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &mBefore);
    rlimit limit = mBefore;
    // Only the soft limit is lowered, so the destructor may raise it again without special rights.
    limit.rlim_cur = place;
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~LittleSpace() { setrlimit(RLIMIT_FSIZE, &mBefore); }

 private:
  rlimit mBefore{};
};

TEST_F(KitDataBaseTest, ChangesThatFailLateLeaveNoFieldWithoutItsKernelField) {
  u32 failures = 0;
  // Two steps share each limit, one deleting the field and one changing its type: steps 4 and 5
  // both get 4096 bytes. The last limit is 29 * 2048 = 59392.
  for (u32 step = 0; step < 60; ++step) {
    Create();
    YDK_BaseObject& table = database->CreateBaseObject("t");
    YDK_Field& field = *table.CreateField("a", kTypeLong);
    table.CreateField("b", kTypeText, {128});
    Run("insert into t values (1, 'text')");
    // Writes the preparations out, so that it is the change below that meets the limit.
    database->GetKernel().Flush();
    {
      const LittleSpace space(step / 2 * 2048);
      failures += CodeOf([&] {
                    if (step % 2 == 0) {
                      table.DeleteField(field);
                    } else {
                      table.ChangeType(field, kTypeText, 0);
                    }
                  }) != 0;
    }
    // There must be no field behind the last counted one.
    EXPECT_EQ(table.GetField(table.GetFieldCount() + 1), nullptr) << step;
    for (u16 number = 1; number <= table.GetFieldCount(); ++number) {
      ASSERT_TRUE(table.GetField(number)) << step;
      // Whether the change failed or not, kit and kernel must agree on the field at each number.
      EXPECT_EQ(table.GetField(number)->GetKernel(), table.GetKernel()->GetField(number)) << step;
    }
    // Happens after the limit is lifted, so closing can write again.
    database = nullptr;
    database = std::make_unique<YDK_DataBase>();
  }
  // Makes sure that the limits really stopped a good part of the changes; otherwise the checks
  // above would prove little.
  EXPECT_GT(failures, 10u);
}

TEST_F(KitDataBaseTest, ColumnsHandSettingsOnToTheirFields) {
  DeclareLibrary(*database);
  Create();
  database->CreateBaseObject("Editors");
  Run("insert into Authors (Name) values ('Ann')");
  Run("insert into Books (Title, Author) values ('One', 1)");
  {
    const auto cursor = database->OpenCursor("select Author, RecID from Books");
    auto& column = dynamic_cast<YDK_ObjectPtr&>(*cursor->GetField(1));
    // Called on a column of the cursor, these must reach the field of the table behind it.
    column.SetDeletionControl(OBL_Link::kCascade, true);
    column.SetTarget(&Table("Editors"), true);
    column.SetName("Editor");
    // Every query needs it.
    EXPECT_EQ(CodeOf([&] { cursor->GetField(2)->SetMethodText("1 + 1"); }), kErrorField);
  }
  // Record 1 was an author. With Editors as the new target the stored pointer is cleared to 0.
  EXPECT_EQ(Select("select Editor, RecID from Books"), Rows{"0 1"});
  database->Close();
  // After opening again, the settings come from the files and not from objects in memory.
  Open();
  const auto& editor = FieldOf<YDK_ObjectPtr>("Books", "Editor");
  EXPECT_EQ(editor.GetTarget(), &Table("Editors"));
  EXPECT_EQ(editor.GetDeletionControl(), OBL_Link::kCascade);
}

TEST_F(KitDataBaseTest, ConvertsForeignKeysOfItsOwnTableOnly) {
  Create();
  Run("create table Customers (No Long)");
  Run("create table Orders (CustNo Long, Customer ObjectPtr references Customers)");
  // All have the same number, so the conversion below has 500 records to choose from; the last one
  // is expected.
  for (int i = 0; i < 500; ++i) Run("insert into Customers values (7)");
  Run("insert into Orders (CustNo) values (7)");
  auto& pointer = FieldOf<YDK_ObjectPtr>("Orders", "Customer");
  const YDK_Field& foreign = *Table("Orders").GetFieldByName("CustNo");
  const YDK_Field& primary = *Table("Customers").GetFieldByName("No");
  // The order matters: the key of the target table comes first, then the one in the pointer's own
  // table.
  EXPECT_EQ(CodeOf([&] { pointer.ConvertFromRDB(foreign, primary); }), kErrorField);
  pointer.ConvertFromRDB(primary, foreign);
  EXPECT_EQ(Select("select Customer from Orders"), Rows{"500"});
}

// What a script is doing to a record shows in its fields, not in queries.
TEST_F(KitDataBaseTest, QueriesComputeFromStoredValues) {
  Create();
  Run("create table t (a Long, f Long method (a * 2), s Text(128) method (a))");
  Run("create table u (f Long, s Text(128))");
  for (const char* const row : {"1", "2"}) {
    Run(std::string("insert into t (a) values (") + row + ")");
  }
  YDK_BaseObject& table = Table("t");
  ASSERT_TRUE(table.GoToRecID(2));
  // Changes record 2 in memory without storing it, so queries must go on using 2 while the field
  // shows -50.
  FieldOf<YDK_Long>("t", "a").SetValue(-50);
  // Computed from the stored 1 and 2; the unsaved value would have given -100 and -50.
  EXPECT_EQ(Select("select f, s from t"), (Rows{"2 1", "4 2"}));
  EXPECT_EQ(Select("select Max(f), Min(f) from t"), Rows{"4 2"});
  EXPECT_EQ(Select("select a from t where s = '2'"), Rows{"2"});
  EXPECT_EQ(Select("select distinct s from t order by s desc"), (Rows{"2", "1"}));
  Run("insert into u (f, s) select f, s from t");
  EXPECT_EQ(Select("select f, s from u"), (Rows{"2 1", "4 2"}));
  EXPECT_EQ(Select("select t.a from t, u where t.f = u.f"), (Rows{"1", "2"}));
  // The queries in between left the script's record alone: -50 * 2.
  EXPECT_EQ(FieldOf<YDK_Long>("t", "f").GetValue(), -100);
}

// Scripts can't make derived tables, but files of older versions have some.
TEST_F(KitDataBaseTest, DerivedTablesFollowTheFieldsOfTheirParents) {
  Create();
  Run("create table Parent (a Long, b Long)");
  OBL_DataBase& kernel = database->GetKernel();
  // Made through the kernel, since SQL and the kit offer no parent. Opening again lets the kit
  // find the table.
  kernel.CreateBaseObject("Child", kernel.FindBaseObject("Parent"), OBL_BaseObject::kOneChild);
  database->Close();
  Open();
  Run("alter table Parent add c Long");
  Run("alter table Parent drop a");
  Table("Parent").ChangeType(FieldOf<YDK_Long>("Parent", "b"), kTypeString, 10);
  YDK_BaseObject& child = Table("Child");
  // The child has followed all three changes of its parent: c was added, a dropped and b turned
  // into a string.
  ASSERT_EQ(child.GetFieldCount(), 2);
  EXPECT_EQ(child.GetFieldByName("a"), nullptr);
  FieldOf<YDK_String>("Child", "b").SetString("text");
  FieldOf<YDK_Long>("Child", "c").SetString("5");
  child.AddRecord();
  EXPECT_EQ(Select("select * from Child"), Rows{"text 5"});
}

// ---- Keys

TEST_F(KitDataBaseTest, TakesItsKeyWhileItIsOpen) {
  Create();
  Run("create table t (a String(20))");
  Run("insert into t values ('before')");
  // Stays valid through Close and Open, as the kernel is a member of the database, which isn't
  // replaced here.
  YDK_KernelDataBase& kernel = database->GetKernel();
  // Given after t was filled, the key still covers it: after opening again, t can't be read
  // without it.
  kernel.SetEncryption(Key("right"));
  EXPECT_TRUE(kernel.IsEncrypted());
  Run("create table u (a String(20))");
  Run("insert into u values ('after')");
  database->Close();

  Open();
  EXPECT_EQ(CodeOf([&] { Select("select a from t"); }), kErrorWrongEncryptionKey);
  // A wrong key is refused and doesn't count as one, so the insert below fails as well.
  EXPECT_EQ(CodeOf([&] { kernel.SetEncryption(Key("wrong")); }), kErrorWrongEncryptionKey);
  EXPECT_EQ(Fail("insert into t values ('lost')"), kErrorWrongEncryptionKey);
  kernel.SetEncryption(Key("right"));
  EXPECT_EQ(Select("select a from t where a = 'before'"), Rows{"before"});
  EXPECT_EQ(Select("select a from u"), Rows{"after"});
  Run("create table v (a String(20))");
  Run("insert into v (a) select a from u");
  database->Close();

  // The key may also be given while the database is closed, before Open.
  kernel.SetEncryption(Key("right"));
  Open();
  EXPECT_EQ(Select("select a from v"), Rows{"after"});
}

TEST_F(KitDataBaseTest, ReadsNothingWithoutItsKey) {
  Create();
  Run("create table t (a Long, b VarChar(40), c Text(128), d Long method (a + 1),"
      " e Long method (Length(b)), p ObjectPtr references t)");
  Run("create table u (b VarChar(40))");
  Run("insert into u values ('secret')");
  Run("insert into t (a, b, c) values (1, 'secret', 'more')");
  // The fields a and d stay readable without a key. The method e stores nothing but reads b, so it
  // needs the key of b.
  for (const char* const name : {"b", "c", "p"}) {
    Table("t").GetFieldByName(name)->ChangeEncryption(nullptr, Key("k"));
  }
  database->Close();
  Open();
  EXPECT_EQ(Select("select a, d, RecID from t"), Rows{"1 2 1"});
  // Each statement meets an enciphered value in another way: as a column, through a method, in
  // sorting, grouping, an aggregate or a join.
  for (const char* const sql :
       {"select b from t", "select a, c from t", "select * from t", "select e from t",
        "select a from t order by b", "select Count(*) from t group by b", "select Max(b) from t",
        "select t.a from t, u where t.b = u.b"}) {
    EXPECT_EQ(CodeOf([&] { Select(sql); }), kErrorWrongEncryptionKey) << sql;
  }
  EXPECT_EQ(Fail("insert into u (b) select b from t"), kErrorWrongEncryptionKey);
  // The failed insert left no record behind.
  EXPECT_EQ(Select("select b from u"), Rows{"secret"});

  YDK_BaseObject& table = Table("t");
  // Going to a record works without the keys; only reading an enciphered field fails.
  ASSERT_TRUE(table.FirstRecord());
  EXPECT_EQ(FieldOf<YDK_Long>("t", "a").GetValue(), 1);
  EXPECT_EQ(table.GetFieldByName("d")->GetText(), "2");
  for (const char* const name : {"b", "c", "e", "p"}) {
    EXPECT_EQ(CodeOf([&] { table.GetFieldByName(name)->GetText(); }), kErrorWrongEncryptionKey)
        << name;
  }
  for (const char* const name : {"b", "c", "p"}) {
    table.GetFieldByName(name)->SetEncryption(Key("k"));
  }
  ASSERT_TRUE(table.FirstRecord());
  // With the keys in place e can be computed again: "secret" has 6 letters.
  EXPECT_EQ(Select("select b, c, e from t"), Rows{"secret more 6"});
}

TEST_F(KitDataBaseTest, DropsNoTableWhilePointersToItCantBeCleared) {
  Create();
  Run("create table t (a Long)");
  Run("insert into t values (1)");
  for (const char* const name : {"u", "v", "w"}) {  // a drop begins with the last one
    Run(std::string("create table ") + name + " (p ObjectPtr references t)");
    Run(std::string("insert into ") + name + " values (1)");
  }
  // Locks the middle table, so a drop that cleared pointers as it went would have changed w before
  // failing at v.
  Table("v").ChangeEncryption(nullptr, Key("k"));
  database->Close();
  Open();
  EXPECT_EQ(Fail("drop table t"), kErrorWrongEncryptionKey);
  // The pointer in w is still whole after the refused drop.
  EXPECT_EQ(Select("select t.a from t, w where w.p = t.RecID"), Rows{"1"});
  Table("v").SetEncryption(Key("k"));
  Run("drop table t");
  for (const char* const name : {"u", "v", "w"}) {
    EXPECT_EQ(Select(std::string("select p from ") + name), Rows{"0"}) << name;
  }
}

TEST_F(KitDataBaseTest, DeletesAJoinedRowOnlyWithAllKeysThatItNeeds) {
  Create();
  Run("create table t (a Long)");
  Run("insert into t values (1)");
  const char* const tables[] = {"t", "u", "v"};
  // Builds a chain of cascades: u points to t and v points to u, so deleting the record of t
  // reaches v.
  for (int i = 0; i < 2; ++i) {
    const std::string name = tables[i + 1];
    Run("create table " + name + " (p ObjectPtr references " + tables[i] + " on delete cascade)");
    Run("insert into " + name + " values (1)");
  }
  Run("create table Near (p ObjectPtr unique references t)");
  Run("insert into Near values (1)");
  Table("v").ChangeEncryption(nullptr, Key("k"));
  database->Close();
  Open();
  const auto rows = database->OpenCursor("select Near.p, t.a from Near, t where Near.p = t.RecID");
  ASSERT_TRUE(rows->GetKernel().First());
  // The row consists of a record of Near and one of t. Deleting the latter would end in v, whose
  // key is missing.
  EXPECT_EQ(CodeOf([&] { rows->GetKernel().DeleteRecord(); }), kErrorWrongEncryptionKey);
  // The record of Near must not have been deleted before the missing key was noticed.
  EXPECT_EQ(Select("select p from Near"), Rows{"1"});
  Table("v").SetEncryption(Key("k"));
  EXPECT_TRUE(rows->GetKernel().DeleteRecord());
  // Counts are unsigned, so a sum of 0 means that both tables are empty.
  EXPECT_EQ(Table("Near").GetRecordCount() + Table("v").GetRecordCount(), 0u);
}

}  // namespace
