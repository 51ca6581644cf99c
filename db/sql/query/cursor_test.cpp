/*
 * Each test runs SQL texts through a cursor over a small database and compares its return codes,
 * its rows and, where something is written, the records of the table. The usual path is Prepare,
 * Open, then reading the rows. Rest and Resume are the shorter way, by which an opened cursor lets
 * go of its rows and takes a similar text. The tests also fix what a cursor must refuse, and that
 * a refusal or failure leaves the table as it was.
 */
#include "db/sql/query/cursor.h"

#include <functional>

#include "db/sql/formula/formulas.h"
#include "db/sql/query/query_test_support.h"

namespace {

// The records 1, 2 and 3 of t hold 3, 1 and 2 in a, so the order of the records can't be mistaken
// for the order of the values. In b all have 'x', so a condition on b takes all of them or none.
class CursorTest : public ObjectTest {
 protected:
  CursorTest() {
    InitRelations();
    Object& table = Create("t", {kTypeLong, kTypeString});
    for (const char* const number : {"3", "1", "2"}) Add(table, {number, "x"});
  }
};

TEST_F(CursorTest, RunsStatements) {
  OBL_Cursor cursor(*database);
  EXPECT_EQ(cursor.Open(), kErrorExpectedSelect);  // nothing prepared yet

  // The line breaks of both kinds count as spaces between words, and GetSQL must still give the
  // text back with them.
  const char* const text = "SELECT a\r\nFROM t WHERE b = 'x'\nORDER BY a";
  EXPECT_EQ(cursor.Prepare(text), 0);
  EXPECT_EQ(cursor.GetSQL(), text);
  EXPECT_EQ(cursor.GetRecordCount(), 0u);  // not before Open
  EXPECT_EQ(cursor.Open(), 0);
  EXPECT_EQ(cursor.GetFieldCount(), 1u);
  EXPECT_EQ(cursor.GetCurrentPosition(), 1u);
  EXPECT_EQ(AllRows(cursor), (std::vector<std::string>{"1", "2", "3"}));

  // The rows are found anew; a change of all of them is safe on the disk.
  Add(Table("t"), {"0", "x"});
  EXPECT_EQ(cursor.Open(), 0);
  EXPECT_EQ(AllRows(cursor), (std::vector<std::string>{"0", "1", "2", "3"}));
  // All four rows get the value that was set in the current one, although a is also the field that
  // orders them.
  cursor.GetField(1)->SetFromText("7");
  EXPECT_TRUE(cursor.UpdateAllRecords());
  EXPECT_EQ(Rows(Table("t")), std::vector<std::string>(4, "7 x"));
}

// Of two texts with the same answer, one is prepared and the other one takes its place.
TEST_F(CursorTest, GoesOnWithOtherValues) {
  // A text can take over when only values compared with a field differ, even if a number becomes a
  // quoted text. Another column, another ORDER BY, a further condition, a field in place of a
  // value or another argument of LEFT is refused. The rows are those expected after Resume and
  // matter only where canResume is true. With a < 4 the sum is 3 + 1 + 2 = 6 of 3 values; with a <
  // 0 it is NULL, written as "-", and the count is 0.
  const struct {
    const char* text;
    const char* next;
    bool canResume;
    std::vector<std::string> rows;
  } cases[] = {
      {"SELECT a FROM t WHERE a = 3", "SELECT a FROM t WHERE a = 21", true, {}},
      {"SELECT a FROM t WHERE a = 3", "SELECT a FROM t WHERE a = '2'", true, {"2"}},
      {"SELECT a FROM t WHERE a = 3", "SELECT a FROM t WHERE a = b", false, {}},
      {"SELECT a FROM t WHERE a = 3", "SELECT a FROM t WHERE a = 1 OR a = 2", false, {}},
      {"SELECT a FROM t WHERE a = 3", "SELECT a FROM t WHERE a = 3", true, {"3"}},
      {"SELECT a FROM t WHERE a = 3", "SELECT a FROM t WHERE a = ", false, {}},
      {"SELECT a FROM t WHERE a = 3", "SELECT b FROM t WHERE a = 3", false, {}},
      {"SELECT a FROM t", "SELECT a FROM t", true, {"3", "1", "2"}},
      {"SELECT a FROM t ORDER BY 1", "SELECT a FROM t ORDER BY 2", false, {}},
      {"SELECT Sum(a), Count(a) FROM t WHERE a < 3",
       "SELECT Sum(a), Count(a) FROM t WHERE a < 4",
       true,
       {"6 3"}},
      {"SELECT Sum(a), Count(*) FROM t WHERE a < 3",
       "SELECT Sum(a), Count(*) FROM t WHERE a < 0",
       true,
       {"- 0"}},
      {"SELECT a FROM t WHERE a > 1 AND (NOT a=7 OR b like 'y') ORDER BY a DESC",
       "SELECT a FROM t WHERE a > 0 AND (NOT a=\"3\" OR b like 'it\\'s') ORDER BY a DESC",
       true,
       {"2", "1"}},
      {"SELECT a FROM t WHERE LEFT(b, 1) = 'y'",
       "SELECT a FROM t WHERE LEFT(b, 2) = 'y'",
       false,
       {}},
      {"SELECT a FROM t WHERE LEFT(b, 1) = 'y'",
       "SELECT a FROM t WHERE LEFT(b, 1) = 'x'",
       true,
       {"3", "1", "2"}},
  };
  for (const auto& item : cases) {
    OBL_Cursor cursor(*database);
    ASSERT_EQ(cursor.Prepare(item.text), 0);
    ASSERT_EQ(cursor.Open(), 0);
    ASSERT_TRUE(cursor.Rest());
    // A resting cursor shows no rows, even if Open had found some.
    EXPECT_EQ(cursor.GetRecordCount(), 0u);
    ASSERT_EQ(cursor.Resume(item.next), item.canResume) << item.next;
    if (!item.canResume) continue;
    EXPECT_EQ(cursor.GetSQL(), item.next);
    // Resume finds the rows itself and goes to the first one, so no Open comes between.
    EXPECT_EQ(cursor.GetCurrentPosition(), item.rows.empty() ? 0u : 1u);
    EXPECT_EQ(AllRows(cursor), item.rows) << item.next;
    EXPECT_TRUE(cursor.Rest());
    // Having taken one text doesn't wear the statement out: it rests again and takes the first
    // text back.
    EXPECT_TRUE(cursor.Resume(item.text));
  }

  // Without a row the columns are as new.
  OBL_Cursor cursor(*database);
  ASSERT_EQ(cursor.Prepare("SELECT a FROM t WHERE a = 3"), 0);
  ASSERT_EQ(cursor.Open(), 0);
  cursor.GetField(1)->SetFromText("9");
  ASSERT_TRUE(cursor.Rest());
  // The table stands on record 2 while the cursor's last row was record 1, so the check below can
  // tell which of them the field follows once there is no row.
  Table("t").GoToRecord(2);
  ASSERT_TRUE(cursor.Resume("SELECT a FROM t WHERE a = 8"));
  EXPECT_EQ(cursor.GetField(1)->GetCurrentRecID(), 2u);
  // Neither the 3 that was read nor the 9 that was set may remain.
  EXPECT_EQ(CurrentRow(cursor), "0");
  EXPECT_FALSE(cursor.GetField(1)->HasChanged());

  // Names mean something else when the tables change.
  ASSERT_TRUE(cursor.Rest());
  Table("t").FindField("a")->SetName("c", true);
  EXPECT_FALSE(cursor.Resume("SELECT a FROM t WHERE a = 3"));
  // Groups and joins can be opened but not put to rest, unlike the sums without GROUP BY in the
  // cases above.
  for (const char* const text :
       {"SELECT c, Count(*) FROM t GROUP BY c", "SELECT x.c FROM t x, t y WHERE x.c = y.c"}) {
    ASSERT_EQ(cursor.Prepare(text), 0);
    ASSERT_EQ(cursor.Open(), 0);
    EXPECT_FALSE(cursor.Rest());
  }
}

// Of two conditions for a field, the second may be answered together with the first, or by the
// values of the few records that this one leaves. Not every kind can do either.
TEST_F(CursorTest, CombinesConditions) {
  Object& table = Create("u", {kTypeBoolean, kTypeText});
  Add(table, {"1", "m"});
  Add(table, {"0", "x"});
  // The first two pairs enclose a boolean from both sides, the third spans two fields, and the
  // last takes a range of texts that holds "m" but not "x".
  const struct {
    const char* where;
    std::vector<std::string> rows;
  } cases[] = {
      {"a >= 1 AND a < 1", {}},
      {"a > 0 AND a <= 1", {"1 m"}},
      {"a = 1 AND b >= 'a'", {"1 m"}},
      {"b >= 'a' AND b < 'p'", {"1 m"}},
  };
  for (const auto& item : cases) {
    OBL_Cursor cursor(*database);
    cursor.Prepare((std::string("SELECT a, b FROM u WHERE ") + item.where).c_str());
    ASSERT_EQ(cursor.Open(), 0) << item.where;
    EXPECT_EQ(AllRows(cursor), item.rows) << item.where;
  }

  // That a condition can't be searched for doesn't depend on how many records are left for it.
  FBL_BaseField& number = *Table("t").FindField("a");
  number.SetFlag(kUnique | kNullable, true);
  // Two records without a value for a are fine while the unique field may be NULL. They no longer
  // are when that is taken from it below.
  for (int i = 0; i < 2; ++i) Add(Table("t"), {"", "x"});
  number.GetProperties().flags &= static_cast<u16>(~kNullable);  // as older versions did
  number.GetProperties().files.nulls = nullptr;
  number.GetIndex().DropIndexFile();
  OBL_Cursor cursor(*database);
  // No record has b = 'y', so nothing is left to compare with 0. Open must report the error of a
  // all the same.
  cursor.Prepare("SELECT a FROM t WHERE b = 'y' AND a > 0");
  EXPECT_EQ(cursor.Open(), kErrorFieldUnique);
}

// A refused change is told, and has no other effect.
TEST_F(CursorTest, ReadOnlyResults) {
  OBL_Cursor cursor(*database);
  ASSERT_EQ(cursor.Prepare("SELECT Count(*) FROM t"), 0);
  ASSERT_EQ(cursor.Open(), 0);
  // ImportText is judged by its error code alone, so its entry gives false by itself.
  const std::function<bool()> changes[] = {
      [&] { return cursor.AddRecord(); },        [&] { return cursor.UpdateRecord(); },
      [&] { return cursor.UpdateAllRecords(); }, [&] { return cursor.DeleteRecord(); },
      [&] { return cursor.DeleteAllRecords(); }, [&] { return cursor.ImportText({}), false; },
  };
  for (const auto& change : changes) {
    EXPECT_FALSE(change());
    EXPECT_EQ(cursor.GetErrorCode(), kErrorCannotBeUpdated);
    // The error of the refused change must not stick: the same statement opens again, and a count
    // of 3 shows that nothing was added or deleted.
    EXPECT_EQ(cursor.Open(), 0);
    EXPECT_EQ(AllRows(cursor), std::vector<std::string>{"3"});
  }
}

// An outer join leaves a place without a record: nothing is computed from what a table is adding.
TEST_F(CursorTest, CalculatesNothingWithoutARecord) {
  InitFormulas();
  Object& other = Create("u", {kTypeLong});
  Object::FieldSettings settings;
  settings.methodText = "A + 1";
  // As the field itself can't be NULL, a "-" in the result can come only from the missing record.
  other.CreateField("next", kTypeLong, settings)->SetFlag(kNullable, false);
  other.SetBlank();
  // The record being added is never stored, so u has none to join. If its 5 were used, next would
  // show 6.
  other.FindField("A")->SetFromText("5");
  OBL_Cursor cursor(*database);
  ASSERT_EQ(cursor.Prepare("SELECT t.a, u.next FROM t, u WHERE t.a *= u.a ORDER BY 1"), 0);
  ASSERT_EQ(cursor.Open(), 0);
  EXPECT_EQ(AllRows(cursor), (std::vector<std::string>{"1 -", "2 -", "3 -"}));
}

TEST_F(CursorTest, HasNoRowsAfterAFailure) {
  // Errors of the grammar come from Prepare, and Open repeats them. Those that depend on the
  // tables, such as the sum of a text field, come only from Open.
  const struct {
    const char* text;
    i32 parseError;
    i32 openError;
  } cases[] = {
      {nullptr, kErrorExpectedSelect, kErrorExpectedSelect},
      {"SELECT a", kErrorExpectedFrom, kErrorExpectedFrom},
      {"SELECT a FROM t WHERE a != 1", 0, kErrorWrongExpression},
      {"SELECT x.a FROM t x, t y WHERE x.a = y.a ORDER BY y.b", 0, kErrorOrderByNotSelected},
      {"SELECT Sum(b) FROM t", 0, kErrorWrongFieldType},
  };
  OBL_Cursor cursor(*database);
  for (const auto& item : cases) {
    // A good statement goes first each time, so that rows kept from it would be noticed after the
    // failure.
    ASSERT_EQ(cursor.Prepare("SELECT a FROM t"), 0);
    ASSERT_EQ(cursor.Open(), 0);
    EXPECT_EQ(cursor.Prepare(item.text), item.parseError);
    EXPECT_EQ(cursor.Open(), item.openError);
    EXPECT_EQ(cursor.GetErrorCode(), item.openError);
    EXPECT_EQ(cursor.GetRecordCount(), 0u);
    EXPECT_FALSE(cursor.First() || cursor.Last() || cursor.Next() || cursor.Prev());
    EXPECT_FALSE(cursor.GoToRecord(1));
    // Without a row these calls must do nothing; the count after the loop shows that no record of
    // t was lost.
    cursor.SetBlank();
    cursor.DropRecord();
    EXPECT_FALSE(cursor.DeleteAllRecords());
  }
  EXPECT_EQ(Table("t").GetRecordCount(), 3u);
}

TEST_F(CursorTest, GoesWithItsDataBase) {
  // This cursor still has an opened join with groups when the database goes, while the other one
  // is destroyed before and must leave the list by itself.
  auto* const left = new OBL_Cursor(*database);
  auto other = std::make_unique<OBL_Cursor>(*database);
  EXPECT_EQ(left->Prepare("SELECT x.a, Count(*) FROM t x, t y WHERE x.a = y.a GROUP BY x.a"), 0);
  EXPECT_EQ(left->Open(), 0);
  EXPECT_EQ(database->GetCursors().Count(), 2u);
  other = nullptr;
  EXPECT_EQ(database->GetCursors().Count(), 1u);
  database = nullptr;
}

}  // namespace
