/*
 * Runs SQL statements against a real database in a temporary folder and compares the rows, as
 * text, and the error codes. The fixture creates an empty database, and the tests build their own
 * tables in it. Refused statements mostly go through a helper that also holds the table to its
 * former rows, since a failure mustn't leave half a change behind. One test compares random
 * statements with a model in memory. Others close and reopen the database, to change the rights of
 * its files or to load what the kernel has stored.
 */
#include "db/binding/kit/sql_commands.h"

#include <algorithm>
#include <fstream>
#include <functional>
#include <map>
#include <optional>
#include <random>

#include "db/binding/kit/kit_test_support.h"
#include "db/binding/kit/typed_fields.h"
#include "db/kernel/field/boolean_field.h"
#include "db/sql/text/dump.h"

namespace {

class SqlCommandsTest : public KitTest {
 protected:
  SqlCommandsTest() { Create(); }

  struct Failure {
    const char* sql;
    i32 error;
  };
  // Gives the kernel's field behind the kit's one, for what SQL doesn't offer. Table and field
  // must exist, as neither lookup is checked.
  FBL_BaseField& FieldOf(const char* table, const char* field) {
    return *database->FindBaseObject(table)->GetFieldByName(field)->GetKernel();
  }

  // None of them may change the table.
  void ExpectFailures(std::initializer_list<Failure> failures, const char* select) {
    // Read once for the whole list and compared after each statement, so a mismatch names the
    // first statement that changed something. A statement that is wrongly accepted shows too,
    // because its code is then 0.
    const Rows before = Select(select);
    for (const auto& [sql, error] : failures) {
      EXPECT_EQ(Fail(sql), error) << sql;
      EXPECT_EQ(Select(select), before) << sql;
    }
  }
};

TEST_F(SqlCommandsTest, Inserts) {
  Run("create table t (a Long, b String(20), c BLOB(128))");
  EXPECT_EQ(Run("  INSERT into t (a, b) values (1, 'it\\'s') ; "), 1u);
  EXPECT_EQ(Run("insert into \"t\" ([B], A) values (\"a\\\"b\\'\", NULL)"), 1u);
  // The first value needs its length, as a plain literal would end at the zero byte. The BLOB gets
  // all three bytes, 78 00 79, while the text of the String shows just the x.
  const std::string_view binds[] = {std::string_view("x\0y", 3), "7", "nUll"};
  EXPECT_EQ(Run("insert into t (b, a, c) values (:1, :2, :1)", binds), 1u);
  // Without a field list the values go to the fields in their order. The bound "nUll" makes a NULL
  // in spite of its mixed case, whereas 'Nullable' only starts like the word and stays a text.
  EXPECT_EQ(Run("insert into t values (:3, 'Nullable', 'NULL')", binds), 1u);
  // Empty parentheses count as one empty value, so b is blank and not "-" like a, which isn't
  // named at all.
  EXPECT_EQ(Run("insert into t (b) values ()"), 1u);
  EXPECT_EQ(Select("select a, b, c from t"),
            (Rows{"1 it's ", "- a\"b\\' ", "7 x 78 00 79", "- Nullable ", "-  "}));

  // No values are bound in these calls, so even the well-formed :1 is refused.
  ExpectFailures({{"insert t (a) values (1)", 607},
                  {"insert into (a) values (1)", 602},
                  {"insert into nosuch (a) values (1)", 602},
                  {"insert into t (nosuch) values (1)", 603},
                  {"insert into t (a,) values (1, 2)", 603},
                  {"insert into t (a b) values (1, 2)", 618},
                  {"insert into t (a) value (1)", 623},
                  {"insert into t (", 623},
                  {"insert into t (a) values 1", 607},
                  {"insert into t (a) values (1", 618},
                  {"insert into t (b) values ('1)", 618},
                  {"insert into t (a) values (12:30)", 618},
                  {"insert into t (a) values (:0)", 618},
                  {"insert into t (a) values (:1)", 628},
                  {"insert into t (a) values (:-1)", 628},
                  {"insert into t (a, b) values (1)", 629},
                  {"insert into t values (1)", 629},
                  {"insert into t (a) values (1), (2)", 604},
                  {"insert into t (a) values (1);;", 604}},
                 "select a, b, c from t");
}

TEST_F(SqlCommandsTest, InsertsWhatASelectFinds) {
  Run("create table t (a Long, b Text(128))");
  Run("create table u (x String(5), y Text(128), z Long)");
  for (const char* const row : {"(1, 'one')", "(2, NULL)"})
    Run(std::string("insert into t values ") + row);
  // The Long 1 arrives in a String as text, the NULL stays one, and z, which isn't in the list, is
  // NULL.
  EXPECT_EQ(Run("insert into u (x, y) select a, b from t"), 2u);
  EXPECT_EQ(Select("select x, y, z from u"), (Rows{"1 one -", "2 - -"}));

  // Within one table each record gets a text of its own.
  EXPECT_EQ(Run("insert into t (a, b) select a, b from t where a = 1"), 1u);
  // Record 3 is the copy. If it shared the stored text with record 1, changing or deleting it
  // would take "one" away from there.
  Run("update t set b = 'changed', a = 3 where RecID = 3");
  Run("delete from t where RecID = 3");
  EXPECT_EQ(Select("select a, b from t"), (Rows{"1 one", "2 -"}));
  ExpectFailures({{"insert into t select a from t", 603},
                  {"insert into t (a) select a, b from t", 629},
                  {"insert into t (a) select nosuch from t", 603},
                  {"insert into nosuch (a) select a from t", 602}},
                 "select a, b from t");
}

TEST_F(SqlCommandsTest, Updates) {
  Run("create table t (a Long, b String(20), c Text(128), d Long unique, [left] Long)");
  for (const char* const row : {"1", "2", "3"}) {
    Run(std::string("insert into t (a, d) values (") + row + ", " + row + ")");
  }
  const char* const all = "select a, b, c, d from t";
  EXPECT_EQ(Run("update t set a = 5\nwhere\ta = 3"), 1u);
  // Two records match, with 2 and 5 in a, since the statement before turned the 3 into a 5.
  EXPECT_EQ(Run("update t set b='Nullable',[left]=9 where a>1;"), 2u);
  EXPECT_EQ(Run("update t set a = 0 where a = 77"), 0u);
  EXPECT_EQ(Select(all), (Rows{"1 - - 1", "2 Nullable - 2", "5 Nullable - 3"}));

  // Every record has a text of its own.
  EXPECT_EQ(Run("update t set c = 'same'"), 3u);
  Run("delete from t where a = 1");
  EXPECT_EQ(Select(all), (Rows{"2 Nullable same 2", "5 Nullable same 3"}));

  EXPECT_EQ(Run("update t set d = 7, b = null where a = 5"), 1u);
  // d holds 2 and 7 now. The first statement would put 8 into both records, the second a 2 that
  // the other record has already; the new text for c mustn't stay either.
  ExpectFailures({{"update t set d = 8", 344}, {"update t set c = 'x', d = 2 where a = 5", 344}},
                 all);
  // Unique doesn't count NULLs, so both records may have one.
  EXPECT_EQ(Run("update t set d = NULL"), 2u);
  EXPECT_EQ(Select(all), (Rows{"2 Nullable same -", "5 - same -"}));

  // Many of these have a sound SET part and go wrong only behind it. The whole statement therefore
  // has to be read before the first record changes.
  ExpectFailures({{"update set a = 1", 607},
                  {"update t a = 1", 607},
                  {"update t set", 603},
                  {"update t set a = 1,", 603},
                  {"update t set a 1", 625},
                  {"update t set a = :1", 628},
                  {"update t set nosuch = 1", 603},
                  {"update nosuch set a = 1", 602},
                  {"update t set a = a + 1 where a = 5", 604},
                  {"update t set b = 'it''s' where a = 5", 604},
                  {"update t set b = 12:30 where a = 5", 604},
                  {"update t set b = 'x where a = 5", 604},
                  {"update t set a = 1 wher a = 5", 604},
                  {"update t set a = 1 where a = 5 adn b = 2", 604},
                  {"update t set a = 1 where b = 'x", 604},
                  {"update t set a = 1 where", 616},
                  {"update t set a = 1 where nosuch = 5", 616},
                  {"update t set RecID = 9", 605}},
                 all);
}

TEST_F(SqlCommandsTest, Deletes) {
  Run("create table t (a Long)");
  for (int i = 1; i <= 5; ++i) Run("insert into t (a) values (" + std::to_string(i) + ")");
  // The long name is a temporary string that lives until the whole call has ended, so its c_str()
  // stays valid in the list.
  ExpectFailures({{"delete t", 601},
                  {"delete from", 602},
                  {"delete from nosuch", 602},
                  {("delete from " + std::string(128, 't')).c_str(), 602},
                  {"delete from t wher a = 1", 604},
                  {"delete from t where a = 1 adn a = 2", 604},
                  {"delete from t where a = 1; delete from t", 604},
                  {"delete from t where ;", 616},
                  {"delete from 't", 604}},
                 "select a from t");
  // From 1 to 5, the first part finds 2; the second finds 4 and 5 and leaves out the 5. So 2 and 4
  // go.
  EXPECT_EQ(Run("delete from t where a = 2 or (t.a > 3 and not a = 5)"), 2u);
  EXPECT_EQ(Select("select a from t"), (Rows{"1", "3", "5"}));
  EXPECT_EQ(Run("  delete from t ;"), 3u);
  EXPECT_EQ(Select("select a from t"), Rows{});

  // A record that others point to may be protected.
  Run("insert into t (a) values (1)");
  Run("insert into t (a) values (2)");
  Run("create table u (p ObjectPtr references t on delete restrict)");
  Run("insert into u (p) select RecID from t where a = 1");
  // The record with 1 is pointed at and stays, the one with 2 goes. A protected record is neither
  // an error nor counted.
  EXPECT_EQ(Run("delete from t"), 1u);
  EXPECT_EQ(Select("select a from t"), Rows{"1"});

  // None of these begins with a word from the command table. "insertx" shows that a longer word
  // isn't taken for the keyword that it starts with.
  for (const char* const other : {"", "select a from t", "explain t", "insertx into t"}) {
    EXPECT_EQ(Run(other), 0u);
  }
}

TEST_F(SqlCommandsTest, RefusesAReadOnlyDatabase) {
  Run("create table t (a Long)");
  Run("insert into t (a) values (1)");
  // The rights are changed while the database is closed, so that the next Open meets files that it
  // can't write.
  database->Close();
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    std::filesystem::permissions(file, std::filesystem::perms::owner_read);
  }
  Open();
  // The codes depend on the statement: only the first four and DROP TABLE give 605 here. The
  // SELECT for the comparison groups its rows, which has to work without write access as well.
  ExpectFailures({{"insert into t (a) values (2)", 605},
                  {"insert into t (a) select a from t", 605},
                  {"update t set a = 2", 605},
                  {"delete from t", 605},
                  {"create table u (a Long)", 501},
                  {"drop table t", 605},
                  {"alter table t drop a", 303},
                  {"alter table t add b Long", 349}},
                 "select a, Count(*) from t group by a");
}

TEST_F(SqlCommandsTest, ChangesTablesWithBracketsInTheirNames) {
  // Quotes are used for these names because a bracket inside would end a name that is written in
  // brackets.
  Run("create table 'a]b' ('c]d' Long, e Long)");
  Run("insert into 'a]b' values (1, 10)");
  // Reads record 1, with e = 10 and RecID = 1, and stores both the other way round in the list,
  // which gives a second "1 10". The number in RecID then tells the two apart.
  EXPECT_EQ(Run("insert into 'a]b' (e, 'c]d') select e, RecID from 'a]b'"), 1u);
  EXPECT_EQ(Select("select * from 'a]b'"), (Rows{"1 10", "1 10"}));
  EXPECT_EQ(Run("update 'a]b' set 'c]d' = 2, e = 20 where RecID = 2"), 1u);
  EXPECT_EQ(Run("delete from 'a]b' where e = 10"), 1u);
  EXPECT_EQ(Select("select * from 'a]b'"), Rows{"2 20"});
}

// Otherwise a dump with such a value, or with a formula that gives one, couldn't be read.
TEST_F(SqlCommandsTest, TakesWhatIsNotFiniteAsDumpsWriteIt) {
  Run("create table t (f Float, d Double, a Long)");
  Run("insert into t (f, d) values (INF, -INF)");
  Run("insert into t (f, d) values (NAN, 1)");
  EXPECT_EQ(Select("select f, d from t"), (Rows{"INF -INF", "NAN 1"}));
  // A Long has no value for infinity. INFO must be refused as a whole and not be read as INF with
  // something left over.
  ExpectFailures({{"update t set a = INF", 604}, {"update t set d = INFO", 604}},
                 "select f, d from t");
}

// Numbers without quotes, for fields that hold numbers.
TEST_F(SqlCommandsTest, ReadsNumbersToTheirEnd) {
  // The values below are chosen for the limits of these types: 4294967295 is the greatest ULong,
  // and 9007199254740993 is 2^53 + 1, which a double can't hold, so it mustn't pass through one on
  // its way into the LLong.
  Run("create table t (a Long, b Byte, u ULong, d Double, l LLong, s String(20), day Date)");
  // The unquoted 3-2 is a text for the String and 12-31-2020 a day for the Date; which characters
  // belong to a value depends on the field.
  Run("insert into t values (1, 44, 4294967295, 2e2, 9007199254740993, 3-2, 12-31-2020)");
  Run("insert into t values (+3, 0, 0, -.5, 1e3, 1e3, 1-1-2021)");
  const char* const all = "select a, b, u, d, l, s from t";
  EXPECT_EQ(Select(all), (Rows{"1 44 4294967295 200 9007199254740993 3-2", "3 0 0 -0.5 1000 1e3"}));
  // For a number field, what follows the number makes the statement invalid. Stopping at the 9 of
  // 9-4 or 9x would store a value that nobody wrote. The test with a = 77 matches no record and
  // must fail all the same.
  ExpectFailures({{"update t set a = 9-4", 604},
                  {"update t set a = b", 604},
                  {"insert into t (a) values (b)", 604},
                  {"update t set a = 9x where a = 77", 604},
                  {"insert into t (s, d) values ('x', 1e)", 604},
                  {"delete from t where a = 3-2", 604},
                  {"delete from t where d < 1e5x", 604}},
                 all);
  // The same holds for conditions, on both sides of the comparison and for RecID.
  for (const char* const condition :
       {"a <> 3-2", "a = 3x", "3-2 = a", "a <> 3 - 2", "a <> 3 * 2", "RecID = 1-1"}) {
    EXPECT_EQ(CodeOf([&] { Select(std::string("select a from t where ") + condition); }), 604)
        << condition;
  }

  struct Case {
    const char* condition;
    Rows found;  // by a
  };
  // The constant must be compared as it stands, not first squeezed into the field's type. Cut to a
  // byte, 300 would be 300 - 256 = 44, the b of the first record; -1 as a ULong would be
  // 4294967295, its u; and 1.9 cut to 1 would match its a. As doubles, 9007199254740992 and
  // 9007199254740993 would be equal. A limit outside the type's range finds all records or none,
  // as b < 300 and b > 300 do.
  const std::initializer_list<Case> cases = {
      {"d < 1e5", {"1", "3"}},
      {"d < 1e+2", {"3"}},
      {"s = 3-2", {"1"}},
      {"day > 12-31-2020", {"3"}},
      {"a = 1.9", {}},
      {"a <> 1.9", {"1", "3"}},
      {"a < 1.5", {"1"}},
      {"a <= 1.5 and a >= 0.5", {"1"}},
      {"a > 1.2 and a < 1.8", {}},
      {"a >= 10e-1", {"1", "3"}},
      {"a > -1.5", {"1", "3"}},
      {"a < '1.5'", {"1"}},
      {"b = 300", {}},
      {"b < 300", {"1", "3"}},
      {"b > 300 or b < -1", {}},
      {"b > -1", {"1", "3"}},
      {"u = -1", {}},
      {"u < 1e99", {"1", "3"}},
      {"l = 9007199254740992", {}},
      {"l = 9007199254740993.0", {"1"}},
      {"a = 99999999999", {}},
      {"RecID = 1.5", {}},
      {"RecID < 1.5", {"1"}},
      {"RecID > -1", {"1", "3"}},
      {"s = '3-2' and a < 1.5", {"1"}},  // by reading the values of few records
      {"s = '3-2' and a <> 1.5", {"1"}},
      {"s = '3-2' and a = 1.5", {}},
  };
  for (const auto& [condition, found] : cases) {
    EXPECT_EQ(Select(std::string("select a from t where ") + condition), found) << condition;
  }

  // A resting cursor mustn't take what a new one refuses.
  database->ReleaseCursor(database->OpenCursor("select a from t where a = 1"));
  EXPECT_EQ(database->ResumeCursor("select a from t where a = 3-2"), nullptr);
  EXPECT_EQ(database->ResumeCursor("select a from t where a = 3x"), nullptr);
  EXPECT_TRUE(database->ResumeCursor("select a from t where a = 3e0"));
}

TEST_F(SqlCommandsTest, JoinsOverNumbersDeclaredWithWords) {
  Run("create table t (a Long words, p ObjectPtr references t words)");
  Run("create table u (a Long words, p ObjectPtr references t words)");
  // The second value is the number that the record itself gets, so both joins pair each record of
  // t with just one of u.
  for (const char* const row : {"(5, 1)", "(6, 2)", "(7, 3)"}) {
    Run(std::string("insert into t values ") + row);
    Run(std::string("insert into u values ") + row);
  }
  EXPECT_EQ(Select("select t.a from t, u where t.a = u.a and u.a > 5"), (Rows{"6", "7"}));
  EXPECT_EQ(Select("select t.a from t, u where t.p = u.p and u.a < 7"), (Rows{"5", "6"}));
}

TEST_F(SqlCommandsTest, UniqueFieldsKeepTheirNulls) {
  Run("create table t (a Long unique, b Long)");
  for (int i = 0; i < 2; ++i) Run("insert into t (b) values (1)");
  YDK_Field& field = *database->FindBaseObject("t")->GetField(1);
  // Without kNullable the two NULLs would both become 0, which Unique forbids. The refusal has to
  // leave both flags as they were.
  EXPECT_EQ(CodeOf([&] { field.ClearFlags(kNullable); }), 344);
  EXPECT_TRUE(field.HasFlags(kNullable | kUnique));
  EXPECT_EQ(Select("select a from t where a is null"), (Rows{"-", "-"}));
  Run("insert into t (b) values (1)");
  // Leaves record 1 with its NULL, to which the next statement adds a real 0.
  Run("delete from t where RecID > 1");
  Run("insert into t values (0, 1)");
  EXPECT_EQ(CodeOf([&] { field.ClearFlags(kNullable); }), 344);  // it would be a second 0
  Run("delete from t where a = 0");
  // Now the single NULL can become 0. From here on it counts as a value, so another 0 is refused.
  field.ClearFlags(kNullable);
  EXPECT_EQ(Select("select a from t where a = 0"), Rows{"0"});
  EXPECT_EQ(Fail("insert into t values (0, 1)"), 344);
}

// Whatever changes the values that they are computed from.
TEST_F(SqlCommandsTest, IndexesOfCalculatedFieldsFollow) {
  Run("create table t (a Long, b Long, c Long method (a + b))");
  Run("create table u (p ObjectPtr references t on delete set null, q Long method (p * 10))");
  // The indexes are switched on through the kernel before there are records, so each later change
  // has to keep them up to date.
  FieldOf("t", "c").SetFlag(kIndexed, true);
  FieldOf("u", "q").SetFlag(kIndexed, true);
  Run("insert into t values (1, 10)");
  Run("insert into t values (2, 20)");
  Run("insert into u values (2)");
  EXPECT_EQ(Select("select p from u where q = 20"), Rows{"2"});
  // Deleting record 2 of t sets the pointer in u to NULL, and q is computed from it. The index of
  // q must lose its 20 and gain a 0, although no statement named u.
  Run("delete from t where a = 2");
  EXPECT_EQ(Select("select p from u where q = 20"), Rows{});
  EXPECT_EQ(Select("select p from u where q = 0"), Rows{"0"});

  // a is NULL here, so c has no value although b is 30. Without kNullable such a result counts as
  // 0 and is found as 0; with the flag back it mustn't be found any more. The index has to follow
  // both switches.
  Run("insert into t (b) values (30)");
  FieldOf("t", "c").ClearFlag(kNullable, true);
  EXPECT_EQ(Select("select b from t where c = 0"), Rows{"30"});
  FieldOf("t", "c").SetFlag(kNullable, true);
  EXPECT_EQ(Select("select b from t where c = 0"), Rows{});

  Run("create table v (f Boolean, g Long method (f + 1) indexed)");
  Run("insert into v (f) values (1)");
  const u8 no = 0;
  // Writes the values of the column directly, without an UPDATE. With f = 0 the formula gives 0 +
  // 1 = 1, and the search through g must find that.
  dynamic_cast<BF_BOOL&>(FieldOf("v", "f")).SetColumn(&no, 1);
  EXPECT_EQ(Select("select f from v where g = 1"), Rows{"0"});
}

// All of its files change together, so one that can't be written stops all changes.
TEST_F(SqlCommandsTest, OneReadOnlyFileMakesTheDatabaseReadOnly) {
  Run("create table t (a Long indexed, b Text(128), c Long)");
  for (const char* const row : {"(3, 'z', 3)", "(1, 'x', 5)", "(2, 'y', 4)"}) {
    Run(std::string("insert into t values ") + row);
  }
  Run("delete from t where a = 3");  // leaves room for another text
  database->Close();
  namespace fs = std::filesystem;
  // Each round takes the write access from one file alone and gives it back at the end. The rounds
  // need the same rows to start with, so the changes made in between are undone.
  for (const char* const extension : {".ydb", ".dat", ".ind", ".blb"}) {
    const fs::path file = folder + "/test" + extension;
    fs::permissions(file, fs::perms::owner_read);
    Open();
    YDK_BaseObject& table = *database->FindBaseObject("t");
    EXPECT_TRUE(database->GetKernel().IsReadOnly()) << extension;
    EXPECT_EQ(Fail("update t set a = 9"), 605) << extension;
    EXPECT_EQ(table.CreateField("d", kTypeLong), nullptr) << extension;
    auto& field = dynamic_cast<YDK_Long&>(*table.GetField(1));
    ASSERT_TRUE(table.FirstRecord());
    // With nothing changed there is nothing to write, so this must pass in spite of the read-only
    // file, and so must setting a flag that is set already. Only from SetValue on does the record
    // hold a change that an update would have to store.
    table.UpdateRecord();       // nothing to store
    field.SetFlags(kNullable);  // it is
    field.SetValue(9);
    const std::function<void()> changes[] = {
        [&] { table.UpdateRecord(); },
        [&] { table.AddRecord(); },
        [&] { table.DeleteRecord(); },
        [&] { table.DeleteAllRecords(); },
        [&] { table.ChangeType(field, kTypeShort, 0); },
        [&] { table.SetName("u"); },
        [&] { field.SetName("d"); },
        [&] { field.ClearFlags(kNullable); },
    };
    // After each refusal the next change is tried on the same table and field, so a refused change
    // must leave both usable.
    for (const auto& change : changes) EXPECT_EQ(CodeOf(change), 605) << extension;
    EXPECT_EQ(CodeOf([&] { field.ChangeEncryption(nullptr, Key("k")); }), platform::kAccessDenied);
    auto cursor = database->OpenCursor("select a, b from t");
    // Column 1 is the Long a, column 2 the Text b. Setting the text is refused at once, while the
    // number can be set in the record and is refused only when that is stored.
    const auto set = [&](u32 column) { cursor->GetField(column)->GetKernel()->SetFromText("7"); };
    EXPECT_EQ(CodeOf([&] { set(2); }), platform::kAccessDenied) << extension;
    set(1);
    // The cursor reports the refusal by returning false. The outer check makes sure that it
    // doesn't throw as well.
    EXPECT_EQ(CodeOf([&] { EXPECT_FALSE(cursor->GetKernel().UpdateRecord()); }), 0) << extension;
    cursor = nullptr;
    // Sorting and grouping must work on a read-only database too. Of the two records left, only
    // the one with a = 1 and c = 5 fits the condition.
    EXPECT_EQ(Select("select a, b from t where a < 9 and c > 4 order by b"), Rows{"1 x"});
    EXPECT_EQ(Select("select c, Count(*) from t group by c"), (Rows{"4 1", "5 1"}));
    database->Close();

    fs::permissions(file, fs::perms::owner_read | fs::perms::owner_write);
    Open();
    EXPECT_EQ(Select("select a, b, c from t where a > 0"), (Rows{"1 x 5", "2 y 4"})) << extension;
    // Writing works again once the file has its rights back. The second update restores the 2 for
    // the next round.
    Run("update t set a = 3 where a = 2");
    EXPECT_EQ(Select("select b from t where a = 3"), Rows{"y"});
    Run("update t set a = 2 where a = 3");
    database->Close();
  }
  Open();
}

TEST_F(SqlCommandsTest, ReadsTheDumpOfATable) {
  Run("create table 'a b' (k LLong, m DateTime, d Date not null, v VarBinary(9), "
      "'c [d]' VarChar(9), [from] ObjectPtr)");
  // The value for m is January 2 while months come first. The dump below is made with days first
  // and read with months first again; a date written as 2/1/03 would come back as February 1. The
  // dump must therefore not depend on the setting.
  Run("insert into 'a b' values (5000000000, '1/2/03 10:11:12', '1/2/03', 'AB 01', 'it\\'s', 0)");
  Run("insert into 'a b' (v) values ('')");
  Run("create table Target (x Long)");
  Run("insert into Target values (7)");
  // 'a b' is older than Target but points to it now. The dump has to be written so that its
  // statements can run one after the other all the same.
  Run("alter table 'a b' add p ObjectPtr references Target");
  Run("update 'a b' set p = 1");
  const Rows rows = Select("select * from 'a b'");
  const std::string path = folder + "/dump.sql";
  database->GetKernel().SetDateFormat(FBL_DateSettings::kDayMonthYear);
  DumpDataBase(database->GetKernel(), path.c_str(), kDumpSQL);
  database->GetKernel().SetDateFormat(FBL_DateSettings::kMonthDayYear);  // as new ones have it
  Run("drop table 'a b'");
  Run("drop table Target");
  std::ifstream dump(path);
  std::string statement;
  // Joins the lines up to one that ends with a semicolon, leaves that out and runs the result.
  // Lines that begin with # are skipped, and std::exchange empties the text for the next
  // statement.
  for (std::string line; std::getline(dump, line);) {
    if (line.starts_with('#')) continue;
    statement += line;
    if (!line.ends_with(';')) continue;
    statement.pop_back();
    Run(std::exchange(statement, {}));
  }
  EXPECT_EQ(Select("select * from 'a b'"), rows);
  EXPECT_EQ(Select("select x from 'a b', Target"), (Rows{"7", "7"}));
}

TEST_F(SqlCommandsTest, UniqueFormulasStayUnique) {
  // The records below start with c = 7, 6 and 9.
  Run("create table t (a Long, b Long, c Long method (a + b) unique)");
  for (const char* const row : {"(2, 5)", "(3, 3)", "(9, 0)"}) {
    Run(std::string("insert into t (a, b) values ") + row);
  }
  // Uniqueness has to be judged by the final values. While the first record already has 1 + 5 = 6,
  // the second still has its old 3 + 3.
  Run("update t set a = 1 where a < 9");  // 6, 4, 9: on the way there was another 6
  // Gives 1 + 4 = 5 in two records. The next statement gives 1 + 8 = 9, which the third record
  // has.
  EXPECT_EQ(Fail("update t set b = 4"), 344);
  EXPECT_EQ(Fail("update t set b = 8 where b = 5"), 344);
  EXPECT_EQ(Select("select c from t order by c"), (Rows{"4", "6", "9"}));

  // Nothing has changed either when texts and Unique fields go with it.
  EXPECT_EQ(Fail("alter table t add k Long unique"), 344);  // 0 in all records
  // The star leaves out the calculated c. Just a and b in the row show that the refused k is gone.
  EXPECT_EQ(Select("select * from t where c = 9"), (Rows{"9 0"}));
  Run("alter table t add s Text(128)");
  Run("alter table t add k Long");
  Run("update t set k = null");
  // All values are NULL at this point, so the field can become Unique; with a 0 in each record it
  // was refused above.
  database->FindBaseObject("t")->GetFieldByName("k")->SetFlags(kUnique);
  EXPECT_EQ(Fail("update t set b = 5, k = null, s = 'new' where c > 4"), 0);  // 6, 14
  // Records 2 and 3 would both get 1 + 3 = 4. The new text and k are part of the same statement
  // and must be dropped with it, so "new" stays in the third record.
  EXPECT_EQ(Fail("update t set a = 1, b = 3, k = null, s = 'newer' where RecID > 1"), 344);
  EXPECT_EQ(Select("select c, s from t order by c"), (Rows{"4 -", "6 new", "14 new"}));
  Run("update t set b = 0 where c = 14");

  // A record can stand in several rows.
  Run("create table u (p ObjectPtr references t)");
  for (int i = 0; i < 2; ++i) Run("insert into u values (1)");
  // Both records of u point to record 1 of t, which thus stands in two rows. Its c goes from 6 to
  // 1 + 7 = 8, and storing it for the second row mustn't count as a duplicate of itself.
  auto cursor = database->OpenCursor("select b from t, u where u.p = 1");
  cursor->GetField(1)->GetKernel()->SetFromText("7");
  EXPECT_TRUE(cursor->GetKernel().UpdateAllRecords());
  cursor = nullptr;
  EXPECT_EQ(Select("select c from t order by c"), (Rows{"4", "8", "9"}));
}

TEST_F(SqlCommandsTest, UniqueFormulasStayUniqueThroughInheritance) {
  OBL_DataBase& kernel = database->GetKernel();
  OBL_BaseObject* const parent =
      kernel.CreateBaseObject("parent", nullptr, OBL_BaseObject::kNoInheritance);
  parent->CreateField("a", kTypeLong, {});
  kernel.CreateBaseObject("child", parent, OBL_BaseObject::kOneChild)
      ->CreateField("b", kTypeLong, {});
  database->Close();
  Open();
  // This record takes number 1 in parent only. The three records of child are 1 to 3 there, but 2
  // to 4 in parent, so mixing up the two numberings would show.
  Run("insert into parent values (100)");  // from here on the numbers of the records differ
  // A change of a in parent touches two Unique formulas: twice in the same table and total in
  // child, which also needs b from there.
  Run("alter table parent add twice Long unique method (a * 2)");
  Run("alter table child add total Long unique method (a + b)");
  for (const char* const values : {"(1, 5)", "(2, 6)", "(3, 4)"}) {
    Run(std::string("insert into child values ") + values);
  }
  const Rows before = {"1 2 6", "2 4 8", "3 6 7"};
  EXPECT_EQ(Fail("update child set a = 9"), kErrorFieldUnique);               // in twice
  // The new twice, 8, is free, but total becomes 4 + 4 = 8, which the record with 2 and 6 has. The
  // check must therefore reach from parent into child.
  EXPECT_EQ(Fail("update parent set a = 4 where a = 3"), kErrorFieldUnique);  // 8 in total
  OBL_BaseObject& table = *database->FindBaseObject("parent")->GetKernel();
  // Record 4 of parent is the third one of child. The same change as before, this time through the
  // record and not through SQL, has to fail in the same way.
  table.GoToRecord(4);
  table.FindField("a")->SetFromText("4");
  EXPECT_EQ(CodeOf([&] { table.UpdateRecord(); }), kErrorFieldUnique);
  EXPECT_EQ(Select("select a, twice, total from child"), before);
  // twice becomes 10 and total 5 + 4 = 9, both free, and the index of total in child must know the
  // new value.
  Run("update parent set a = 5 where a = 3");
  EXPECT_EQ(Select("select a from child where total = 9"), Rows{"5"});
}

// ---- A few hundred statements against a model

struct Row {
  std::optional<i32> id;  // unique
  std::optional<i32> number;
  std::optional<std::string> text;
};

// Must give the same text as Select does for id, n and s, with "-" for NULL, as the two are
// compared directly.
std::string Show(const Row& row) {
  return (row.id ? std::to_string(*row.id) : "-") + ' ' +
         (row.number ? std::to_string(*row.number) : "-") + ' ' + row.text.value_or("-");
}

TEST_F(SqlCommandsTest, RandomStatementsDoWhatTheySayOrNothing) {
  Run("create table t (id Long unique, n Long indexed, s Text(128))");
  // A fixed seed makes the same build run the same statements each time, so a failing step can be
  // repeated.
  std::mt19937 random(8);
  const auto pick = [&random](u32 limit) { return static_cast<i32>(random() % limit); };
  std::vector<Row> model;
  u32 failures = 0;
  for (u32 step = 0; step < 500; ++step) {
    const i32 id = pick(60);
    const i32 number = pick(10);
    const std::string text(1 + pick(400), static_cast<char>('a' + pick(26)));
    const std::string idText = std::to_string(id);
    const std::string_view binds[] = {text, idText};
    const i32 from = pick(10);
    const std::string where =
        " where n >= " + std::to_string(from) + " and n < " + std::to_string(from + 1 + pick(3));
    // Read back from the end of the condition, so that the model uses the very limit that the
    // statement has. For "n < 6" the last blank stands before the 6.
    const i32 to = std::stoi(where.substr(where.rfind(' ')));
    const auto isMeant = [&](const Row& row) {
      // As in SQL, a NULL satisfies neither comparison, so such a record isn't meant.
      return row.number && *row.number >= from && *row.number < to;
    };
    const bool isTaken =
        std::any_of(model.begin(), model.end(), [id](const Row& row) { return row.id == id; });

    std::string sql;
    std::vector<Row> after = model;
    bool mustFail = false;
    const i32 kind = pick(10);
    if (kind < 5) {
      sql = "insert into t (s, n, id) values (:1, " + std::to_string(number) + ", :2)";
      after.push_back({id, number, text});
      mustFail = isTaken;
    } else if (kind < 7) {
      sql = "update t set n = " + std::to_string(number) + ", s = :1" + where;
      for (Row& row : after) {
        if (isMeant(row)) row.number = number, row.text = text;
      }
    } else if (kind < 8) {
      sql = "update t set n = NULL, id = :2" + where;
      const auto count = std::count_if(model.begin(), model.end(), isMeant);
      for (Row& row : after) {
        if (!isMeant(row)) continue;
        // The new id is the same for all meant records, so more than one can't have it. A single
        // one may take an id that is free or is its own already. When no record is meant, this
        // isn't reached and the statement must succeed.
        mustFail = count > 1 || (isTaken && row.id != id);
        row.number = {};
        row.id = id;
      }
    } else {
      sql = "delete from t" + where;
      std::erase_if(after, isMeant);
    }

    // Breaks that leave no other meaning.
    switch (pick(14)) {
      case 0:
        sql += " x";
        mustFail = true;
        break;
      case 1:
        sql += " 'x";
        mustFail = true;
        break;
      case 2:
        // The first " t" is the table's name in all four kinds of statement, and no table is
        // called tt.
        sql.replace(sql.find(" t") + 1, 1, "tt");
        mustFail = true;
        break;
      case 3:
        // Cuts an INSERT before its last value and the others at the comparison with the upper
        // limit, so something is missing at the end.
        sql = sql.substr(0, sql.find_last_of("<,"));
        mustFail = true;
        break;
      case 4:
        // Only two values are bound, so :3 has none. DELETE uses no bound value and stays as it
        // is; the breaks below likewise leave a statement alone when they find no place for
        // themselves.
        if (const size_t bind = sql.find(':'); bind != std::string::npos) {
          sql[bind + 1] = '3';
          mustFail = true;
        }
        break;
      case 5:
        if (const size_t place = sql.find("where"); place != std::string::npos) {
          sql.erase(place + 2, 1);
          mustFail = true;
        }
        break;
      case 6:
        if (const size_t place = sql.find(" n "); place != std::string::npos) {
          // An INSERT has a comma behind its n and isn't touched; in the others the first n
          // becomes a field that t doesn't have.
          sql.replace(place, 3, " m ");
          mustFail = true;
        }
        break;
      default:
        break;
    }

    // The model takes over the new rows only after a success. The comparison below runs in either
    // case, so a failed statement that changed something is found at its own step.
    if (mustFail) {
      ++failures;
      EXPECT_NE(Fail(sql, binds), 0) << sql;
    } else {
      ASSERT_EQ(Fail(sql, binds), 0) << sql;
      model = after;
    }
    Rows expected;
    for (const Row& row : model) expected.push_back(Show(row));
    Rows found = Select("select id, n, s from t");
    // The model says nothing about the order of the records, so both sides are sorted before they
    // are compared.
    std::sort(expected.begin(), expected.end());
    std::sort(found.begin(), found.end());
    ASSERT_EQ(found, expected) << "step " << step << ": " << sql;
  }
  // Makes sure that the random mix really tried many refusals. The diagnosis then checks the
  // database after all the steps, beyond what the rows show.
  EXPECT_GT(failures, 200u);
  FBL_String report;
  EXPECT_TRUE(database->GetKernel().Diagnose(report, true)) << report.CString();
}

// ---- Schema and maintenance

TEST_F(SqlCommandsTest, CreatesTables) {
  // Boss refers to the table that is just being created, so the name must be known before the
  // statement is finished.
  Run("create table People (Name String(40, German) not null indexed, Age Byte,\n"
      " Boss ObjectPtr references People on delete cascade,\n"
      " Twice Double method((Age + 1) * 2), Notes Text(256) words compressed)");
  const YDK_BaseObject& people = *database->FindBaseObject("People");
  EXPECT_EQ(people.GetFieldCount(), 5);
  const auto& name = dynamic_cast<YDK_String&>(*people.GetField(1));
  EXPECT_EQ(name.GetMaxLength(), 40u);
  EXPECT_EQ(name.GetLanguage()->GetName(), "German");
  EXPECT_TRUE(name.HasFlags(kIndexed) && !name.HasFlags(kNullable));
  EXPECT_TRUE(people.GetField(2)->HasFlags(kNullable) && !people.GetField(2)->HasFlags(kIndexed));
  const auto& boss = dynamic_cast<YDK_ObjectPtr&>(*people.GetField(3));
  EXPECT_EQ(boss.GetTarget(), &people);
  EXPECT_EQ(boss.GetDeletionControl(), OBL_Link::kCascade);
  // The formula is kept without the parentheses around the whole but with its inner ones. For the
  // age 20 it gives (20 + 1) * 2 = 42.
  EXPECT_STREQ(people.GetField(4)->GetMethodText(), "(Age + 1) * 2");
  EXPECT_TRUE(people.GetField(5)->HasFlags(kIndexByWords | kCompressed));
  Run("insert into People (Name, Age) values ('Ann', 20)");
  EXPECT_EQ(Select("select Twice from People"), Rows{"42"});

  const u32 count = database->GetBaseObjectCount();
  for (const auto& [sql, error] :
       std::initializer_list<Failure>{{"create t (a Long)", 620},
                                      {"create table (a Long)", 602},
                                      {"create table t a Long", 607},
                                      {"create table t ()", 603},
                                      {"create table t (a Long, b Long", 618},
                                      {"create table t (a Lung)", 610},
                                      {"create table t (a String())", 627},
                                      {"create table t (a String(4 5))", 608},
                                      {"create table t (a Long(5, German))", 604},
                                      {"create table t (a Long not)", 606},
                                      {"create table t (a Long method a)", 607},
                                      {"create table t (a Long method (a)", 618},
                                      {"create table t (a Long references People)", 610},
                                      {"create table People (a Long)", 501}}) {
    EXPECT_EQ(Fail(sql), error) << sql;
  }
  EXPECT_EQ(database->GetBaseObjectCount(), count);
  // The second a is refused only when its turn comes. By then the table exists with a and b, and
  // both stay.
  EXPECT_EQ(Fail("create table t (a Long, b Long, a Long)"), 349);
  EXPECT_EQ(database->FindBaseObject("t")->GetFieldCount(), 2);
}

TEST_F(SqlCommandsTest, AltersAndDropsTables) {
  Run("create table t (a Long, b Long)");
  Run("insert into t values (1, 2)");
  Run("alter table t add c VarChar(100)");
  Run("alter table t drop a");
  // Neither ADD nor DROP follows, so nothing happens and the table keeps its name.
  Run("alter table t rename x");
  EXPECT_EQ(Select("select * from t"), Rows{"2 "});
  ExpectFailures({{"alter t drop b", 620},
                  {"alter table nosuch drop b", 602},
                  {"alter table t drop nosuch", 603},
                  {"alter table t drop RecID", 603},
                  {"alter table t add b Long", 349}},
                 "select * from t");
  Run("drop table nosuch");
  Run("drop table t");
  EXPECT_EQ(Fail("delete from t"), 602);
}

TEST_F(SqlCommandsTest, ConvertsEqualValuesIntoPointers) {
  Run("create table Customers (No Long)");
  Run("create table Orders (CustNo Long, Customer ObjectPtr references Customers, n Long)");
  // 30 becomes record 1 and 10 record 2. The pointers must hold these numbers, not the values: the
  // order for 10 gets 2, the one for 30 gets 1, and 20 has no customer and stays 0.
  for (const char* const no : {"30", "10"})
    Run(std::string("insert into Customers values (") + no + ")");
  for (const char* const no : {"10", "20", "30"}) {
    Run(std::string("insert into Orders (CustNo) values (") + no + ")");
  }
  for (const char* const pointer : {"Customer", "Orders.Customer"}) {
    // Clears the result of the first round, so that the second has to find the pointers by itself.
    Run("update Orders set Customer = 0");
    Run(std::string("convert rdblink Orders.CustNo = Customers.No into ") + pointer);
    EXPECT_EQ(Select("select CustNo, Customer from Orders"), (Rows{"10 2", "20 0", "30 1"}));
  }
  ExpectFailures({{"convert Orders.CustNo = Customers.No into Customer", 604},
                  {"convert rdblink Orders = Customers.No into Customer", 626},
                  {"convert rdblink Orders.CustNo, Customers.No into Customer", 625},
                  {"convert rdblink Orders.CustNo = Customers.No Customer", 607},
                  {"convert rdblink Orders.CustNo = Customers.No into Customers.No", 602},
                  {"convert rdblink Orders.CustNo = Customers.No into n", 610}},
                 "select CustNo, Customer from Orders");
}

TEST_F(SqlCommandsTest, LooksAfterTheDatabase) {
  Run("create table t (f Long indexed)");
  for (int i = 0; i < 50; ++i) Run("insert into t (f) values (" + std::to_string(i) + ")");
  // Ten of the fifty records stay, 40 to 49, so the commands below work on a table with many
  // deleted records and an index that has shrunk.
  Run("delete from t where f < 40");
  // A blank before the point is accepted, one behind it is not, as the 603 below shows. Words
  // after COMPACT are ignored.
  for (const char* const sql : {"reindex database", "reindex table t", "reindex field t .f",
                                "compact now please", "defragment"}) {
    Run(sql);
    EXPECT_EQ(Select("select f from t where f > 48"), Rows{"49"}) << sql;
  }
  EXPECT_EQ(Fail("reindex field t. f"), 603);
  EXPECT_EQ(Fail("reindex field t"), 626);
  EXPECT_EQ(Fail("reindex"), 604);

  const auto previous = std::filesystem::current_path();
  // The report goes into the current folder, which belongs to the whole process. It is moved to
  // the test's folder here and set back at the end, as later tests would otherwise start in a
  // folder that is gone.
  std::filesystem::current_path(folder);
  for (const char* const sql : {"diagnose database", "diagnose table t", "diagnose field t.f"}) {
    Run(sql);
    // A refused command mustn't touch the report, which is read only after this.
    EXPECT_EQ(Fail("diagnose everything"), 604);
    std::ifstream file("diagnose report.txt");
    const std::string report{std::istreambuf_iterator<char>(file), {}};
    EXPECT_TRUE(report.starts_with("All right!\n\n")) << report;
    EXPECT_NE(report.find("Field"), std::string::npos) << report;
    file.close();
    std::filesystem::remove("diagnose report.txt");
  }

  // The report takes the place of a link, not of what that leads to.
  std::ofstream("letter") << "Dear all";
  for (const char* const target : {"letter", "nothing"}) {
    std::filesystem::create_symlink(target, "diagnose report.txt");
    // The first run finds a link in the report's place, the second an ordinary file. One link
    // leads to an existing file, whose content must stay, the other to none, which mustn't be
    // created.
    for (int time = 0; time < 2; ++time) Run("diagnose database");
    const auto files = ownFolder.ReadFiles();
    EXPECT_TRUE(files.at("diagnose report.txt").starts_with("All right!"));
    EXPECT_EQ(files.at("letter"), "Dear all");
    EXPECT_FALSE(files.contains("nothing"));
    std::filesystem::remove("diagnose report.txt");
  }
  std::filesystem::current_path(previous);
}

}  // namespace
