/*
 * Checks SELECTs without aggregates by the rows they show and by what edits through those rows
 * leave in the tables. Queries are built in code, prepared on a cursor table and read back as
 * lines of text, in which NULL is "-". After an edit the tests read the tables themselves again,
 * so that a change to a wrong record, or one half of a refused change, shows up. One test takes
 * random steps and compares the tables with a model after each; the others set up single cases
 * with their results written out by hand.
 */
#include "db/sql/query/cursor_table_indirect.h"

#include <map>
#include <random>

#include "db/kernel/field/binary_field.h"
#include "db/kernel/field/text_field.h"
#include "db/kernel/object/object_pointer.h"
#include "db/sql/query/query_test_support.h"

namespace {

using Lines = std::vector<std::string>;

class IndirectTableTest : public ObjectTest {
 protected:
  IndirectTableTest() { InitRelations(); }

  // With a field P that points to the target.
  Object& CreatePointing(const char* name, const std::vector<u8>& types, Object* target,
                         bool isUnique, OBL_Link::DeletionControl control = OBL_Link::kSetNull) {
    Object& object = Create(name, types);
    // The loop runs before P is created, so P doesn't get the flag: an unset pointer reads as 0,
    // while the other fields show "-" when they are empty.
    for (FBL_BaseField* const field : object.GetFields()) field->SetFlag(kNullable, true);
    Object::FieldSettings settings;
    // Without a target the table points to itself, which the tests with one table twice in FROM
    // need.
    settings.target = target ? target : &object;
    settings.control = control;
    FBL_BaseField* const pointer = object.CreateField("P", kTypeObjectPtr, settings);
    // The unique P is what makes a link one to one. Unset pointers may still repeat: two of the
    // first five records in EditingTest have none.
    if (isUnique) pointer->SetFlag(kUnique, true);
    return object;
  }

  Lines Execute(const Query& query) {
    OBL_CursorTable_Indirect table(*database);
    table.Prepare(query.statement);
    return AllRows(table);
  }

  static void Set(OBL_I_Table& table, u16 column, const char* text) {
    table.GetField(column)->SetFromText(text);
  }
};

TEST_F(IndirectTableTest, SortsAndDropsDuplicates) {
  Object& table = Create("T", {kTypeLong, kTypeString, kTypeText});
  for (const char* const name : {"A", "B"}) table.FindField(name)->SetFlag(kNullable, true);
  const std::string longText(300, 'x');  // differs behind what an index holds
  const std::string x = longText + "1", y = longText + "2";
  Add(table, {"2", "b", y.c_str()});
  Add(table, {"1", "b", x.c_str()});
  Add(table, {"", "a", y.c_str()});
  // Record 4 has A = 2 like record 1, but no B. If it stood for the rows with A = 2 when DISTINCT
  // rows are ordered by B, the line "2" would come first, because NULL sorts before "a".
  Add(table, {"2", "", x.c_str()});
  Add(table, {"", "a", x.c_str()});
  Add(table, {"2", "b", x.c_str()});

  // Without ORDER BY the rows come by record number, and a field that is selected twice gives two
  // columns.
  EXPECT_EQ(Execute(Query({&table}).Select({"B", "A", "B"})),
            (Lines{"b 2 b", "b 1 b", "a - a", "- 2 -", "a - a", "b 2 b"}));
  // NULL counts as the lowest value: it ends a descending order and starts an ascending one. Among
  // the records with A = 2, number 4 without B therefore precedes 1 and 6, which are equal and
  // stay in the order of their numbers.
  EXPECT_EQ(Execute(Query({&table}).Select({"RecID"}).OrderBy("A", false).OrderBy("B")),
            (Lines{"4", "1", "6", "2", "3", "5"}));
  // Records 2, 4, 5 and 6 hold x, and 1 and 3 hold y. The long texts have to be compared to their
  // last character, or the second key would mix both groups into 6 5 4 3 2 1.
  EXPECT_EQ(Execute(Query({&table}).Select({"RecID"}).OrderBy("C").OrderBy("RecID", false)),
            (Lines{"6", "5", "4", "2", "3", "1"}));
  // DISTINCT leaves the rows sorted by their columns, not in the order of the records.
  EXPECT_EQ(Execute(Query({&table}).Select({"A", "B"}).Distinct()),
            (Lines{"- a", "1 b", "2 -", "2 b"}));
  EXPECT_EQ(Execute(Query({&table}).Select({"A"}).Distinct().OrderBy("A", false)),
            (Lines{"2", "1", "-"}));
  // By a field that isn't selected: that of the first of the equal rows decides.
  EXPECT_EQ(Execute(Query({&table}).Select({"A"}).Distinct().OrderBy("B")), (Lines{"-", "1", "2"}));
  EXPECT_EQ(Execute(Query({&table}).Select({"C"}).Distinct()), (Lines{x, y}));
  EXPECT_EQ(Execute(Query({&table}).Select({"A"}).Where("A", SQL_Condition::kEqual, "9")), Lines());
}

TEST_F(IndirectTableTest, OneTableTwice) {
  Object& people = CreatePointing("People", {kTypeString}, nullptr, false);
  Add(people, {"Ann", "0"});
  Add(people, {"Bob", "1"});
  Add(people, {"Cid", "1"});
  Add(people, {"Dan", "3"});
  Query query({&people, &people});
  // A left link keeps Ann, whose pointer is 0, with a blank second record. Her line comes last, as
  // NULL does in a descending order.
  query.Link("P", "1.RecID", SQL_LInfo::kLeft).Select({"A", "1.A"});
  query.OrderBy("1.A", false).OrderBy("A");
  EXPECT_EQ(Execute(query), (Lines{"Dan Cid", "Bob Ann", "Cid Ann", "Ann -"}));

  Query bosses({&people, &people});
  bosses.Link("P", "1.RecID").Select({"1.A"}).Distinct();
  EXPECT_EQ(Execute(bosses), (Lines{"Ann", "Cid"}));
  // The plain A belongs to the first People, of which no field is selected. The rows hold no
  // record numbers for that entry, so there is nothing to sort by.
  bosses.OrderBy("A");
  EXPECT_EQ(CodeOf([&] { Execute(bosses); }), kErrorOrderByNotSelected);
}

// Two tables linked one to one. A model tells what they must hold after each step: nothing but the
// records of the current row may change.
class EditingTest : public IndirectTableTest {
 protected:
  struct Record {
    std::string text;
    RecID pointer = 0;
  };
  using Model = std::map<RecID, Record>;

  EditingTest() {
    objects[0] = &Create("One", {kTypeString});
    objects[1] = &CreatePointing("Two", {kTypeString}, objects[0], true);
    for (i32 i = 0; i < 6; ++i) AddTo(0, 0);
    // Records 1, 3 and 6 of the first table get a partner, the others none, and two records of the
    // second table point nowhere. Outer links thus find lone records on both sides.
    for (const RecID pointer : {3, 0, 1, 6, 0}) AddTo(1, pointer);
  }

  i32 Random(i32 count) { return static_cast<i32>(random() % count); }
  // No text is given out twice, so a value that lands in a wrong record can't pass for the right
  // one.
  std::string NewText() { return "v" + std::to_string(++texts); }

  void AddTo(u32 table, RecID pointer) {
    const std::string text = NewText();
    const std::string target = pointer ? std::to_string(pointer) : "";
    std::vector<const char*> values{text.c_str()};
    if (table == 1) values.push_back(target.c_str());
    models[table][Add(*objects[table], values)] = {text, pointer};
  }

  // Follows what the link does on deletion: pointers to a deleted record of the first table are
  // set to 0. Passing 0 as the record changes nothing, which the caller uses for rows with one
  // side missing.
  void Forget(u32 table, RecID record) {
    models[table].erase(record);
    if (table != 0) return;
    for (auto& [other, values] : models[1]) {
      if (values.pointer == record) values.pointer = 0;
    }
  }

  // Must give the same format as DescribeStored, such as "3v3 0" and a line break for record 3
  // without a pointer. The map yields records by ascending number, the order in which the table is
  // walked.
  std::string Describe(u32 table) {
    std::string text;
    for (const auto& [record, values] : models[table]) {
      text += std::to_string(record) + values.text + " " + std::to_string(values.pointer) + "\n";
    }
    return text;
  }
  std::string DescribeStored(u32 table) {
    std::string text;
    Object& object = *objects[table];
    for (bool more = object.FirstRecord(); more; more = object.NextRecord()) {
      FBL_BaseField* const pointer = object.FindField("P");
      text += std::to_string(object.GetCurrentRecord()) + TextOf(*object.FindField("A")) + " " +
              (pointer ? TextOf(*pointer) : "0") + "\n";
    }
    return text;
  }

  // Does one random thing to a random row. The second argument holds the record numbers expected
  // in each row, 0 where a side has none, and must be changed along with the rows.
  void Step(OBL_I_Table& rows, std::vector<std::array<RecID, 2>>& shown);

  Object* objects[2];
  Model models[2];
  std::mt19937 random{5};
  u32 texts = 0;
};

void EditingTest::Step(OBL_I_Table& rows, std::vector<std::array<RecID, 2>>& shown) {
  if (shown.empty()) return;
  const u32 position = 1 + Random(static_cast<i32>(shown.size()));
  ASSERT_TRUE(rows.GoToRecord(position));
  const auto tuple = shown[position - 1];
  // Record numbers start at 1, so a 0 in the tuple is never in the model.
  const auto isThere = [&](u32 table) { return models[table].count(tuple[table]) != 0; };
  // A row is whole if no record that it names has been deleted. A side that was missing from the
  // start doesn't count against it.
  const bool isWhole = (tuple[0] == 0 || isThere(0)) && (tuple[1] == 0 || isThere(1));
  for (u32 table = 0; table < 2; ++table) {
    // A lost or missing record shows blank fields: "-" in the second table, whose A is nullable,
    // and an empty text in the first.
    const std::string text = isThere(table) ? models[table][tuple[table]].text : table ? "-" : "";
    ASSERT_EQ(TextOf(*rows.GetField(static_cast<u16>(table + 1))), text);
  }

  // The tables stand somewhere else, with values that nobody has stored.
  for (Object* const object : objects) {
    // An edit of the row has to move the tables to its own records first. If it stored whatever
    // the tables held, "unsaved" would turn up in their last record.
    if (Random(2) && object->LastRecord()) object->FindField("A")->SetFromText("unsaved");
  }
  switch (Random(6)) {
    case 0:
    case 1: {
      const u32 table = Random(2);
      const std::string text = NewText();
      Set(rows, static_cast<u16>(table + 1), text.c_str());
      // One deleted record is enough to refuse the update, even if the changed column belongs to
      // the other one. A side with no record has nowhere to put a value.
      const bool isPossible = isWhole && tuple[table] != 0;
      ASSERT_EQ(rows.UpdateRecord(), isPossible);
      if (isPossible) models[table][tuple[table]].text = text;
      break;
    }
    case 2: {
      ASSERT_EQ(rows.DeleteRecord(), isWhole);
      if (!isWhole) break;
      for (u32 table = 0; table < 2; ++table) Forget(table, tuple[table]);
      shown.erase(shown.begin() + position - 1);
      // The next row moves up to the same position. With five rows, deleting row 2 leaves position
      // 2 and deleting row 5 leaves 4; deleting the last remaining row gives 0.
      ASSERT_EQ(rows.GetCurrentPosition(), std::min<size_t>(position, shown.size()));
      break;
    }
    case 3: {
      const std::string texts[] = {NewText(), NewText()};
      for (u32 table = 0; table < 2; ++table) {
        Set(rows, static_cast<u16>(table + 1), texts[table].c_str());
      }
      // Adding works from any row, even one that has lost a record, since it makes a new record in
      // both tables.
      ASSERT_TRUE(rows.AddRecord());
      std::array<RecID, 2> added;
      for (u32 table = 0; table < 2; ++table) {
        added[table] =
            static_cast<RecID>(std::stoul(TextOf(*rows.GetField(static_cast<u16>(table + 3)))));
        // The number must be free, but it may be that of a deleted record.
        ASSERT_EQ(models[table].count(added[table]), 0u);
        // P isn't among the columns, so the new records are not linked to each other although they
        // share a row.
        models[table][added[table]] = {texts[table], 0};
        // Lines that had lost this record show the new one.
      }
      shown.push_back(added);
      break;
    }
    case 4:
      // Takes the row out of the result alone: the models stay as they are, and the comparison
      // after the step proves that the records are still there.
      rows.DropRecord();
      shown.erase(shown.begin() + position - 1);
      break;
    default: {
      const u32 table = Random(2);
      if (!isThere(table)) break;
      // Deletes behind the back of the result. The list of expected rows is left alone, because
      // the row must stay and be counted.
      ASSERT_TRUE(objects[table]->GoToRecord(tuple[table]));
      ASSERT_TRUE(objects[table]->DeleteRecord());
      Forget(table, tuple[table]);
    }
  }
}

TEST_F(EditingTest, ChangesNothingButTheRow) {
  for (const auto kind : {SQL_LInfo::kInner, SQL_LInfo::kLeft, SQL_LInfo::kRight, SQL_LInfo::kFull,
                          SQL_LInfo::kFull, SQL_LInfo::kFull}) {
    while (models[0].size() < 8) AddTo(0, 0);
    for (const auto& [record, values] : models[0]) {
      const bool isTaken = std::any_of(models[1].begin(), models[1].end(), [&](const auto& other) {
        return other.second.pointer == record;
      });
      // Only records without a partner get one, as the unique P would refuse a second pointer to
      // the same record. The loop walks the first model while the second one grows, so its
      // iterators stay valid.
      if (!isTaken && Random(2)) AddTo(1, record);
    }
    Query query({objects[0], objects[1]});
    query.Link("RecID", "1.P", kind).Select({"A", "1.A", "RecID", "1.RecID"});
    OBL_CursorTable_Indirect rows(*database);
    rows.Prepare(query.statement);
    ASSERT_FALSE(rows.IsReadOnly());
    std::vector<std::array<RecID, 2>> shown;
    for (bool more = rows.First(); more; more = rows.Next()) {
      shown.push_back({});
      // Columns count from 1, and 3 and 4 are the two RecIDs. A side without a record has to give
      // 0 here.
      for (u16 i = 0; i < 2; ++i) rows.GetField(i + 3)->GetValue(&shown.back()[i]);
    }
    ASSERT_FALSE(shown.empty());
    for (u32 step = 0; step < 25; ++step) {
      Step(rows, shown);
      // A failed ASSERT in Step leaves only Step, so the test has to stop by itself.
      if (HasFatalFailure()) return;
      ASSERT_EQ(rows.GetRecordCount(), shown.size());
      for (u32 table = 0; table < 2; ++table) {
        ASSERT_EQ(DescribeStored(table), Describe(table)) << "kind " << kind << ", step " << step;
      }
    }
  }
}

TEST_F(IndirectTableTest, RefusedEditsChangeNothing) {
  Object& master = Create("Master", {kTypeString});
  Object& detail = CreatePointing("Detail", {kTypeString, kTypeLong}, &master, true);
  Object& guard = CreatePointing("Guard", {}, &detail, false, OBL_Link::kRestrict);
  detail.FindField("B")->SetFlag(kUnique, true);
  Add(master, {"m1"});
  Add(master, {"m2"});
  Add(detail, {"d1", "1", "1"});
  Add(detail, {"d2", "2", "2"});
  const Lines masters = Rows(master);
  const Lines details = Rows(detail);

  Query query({&master, &detail});
  query.Link("RecID", "1.P").Select({"A", "1.A", "1.B"});
  OBL_CursorTable_Indirect rows(*database);
  rows.Prepare(query.statement);
  const auto expectUnchanged = [&] {
    EXPECT_EQ(Rows(master), masters);
    EXPECT_EQ(Rows(detail), details);
    EXPECT_EQ(rows.GetRecordCount(), 2u);
  };

  // The second table has the value already.
  rows.First();
  Set(rows, 1, "new");
  // The new A of the first table would be valid alone. It must not stay behind when the unique B
  // of the second, where d2 has 2 already, is refused.
  Set(rows, 3, "2");
  EXPECT_EQ(CodeOf([&] { rows.UpdateRecord(); }), kErrorFieldUnique);
  EXPECT_EQ(CodeOf([&] { rows.AddRecord(); }), kErrorFieldUnique);
  // Stores whatever the refused edits left in the fields of both tables. Had they not put the old
  // values back, "new" or the 2 would get written now.
  master.UpdateRecord();
  detail.UpdateRecord();
  expectUnchanged();

  // A record of a third table keeps the second one from being deleted.
  Add(guard, {"1"});
  rows.First();
  // The first record could be deleted by itself, and that would set the pointer of d1 to 0. Both
  // tables must therefore be as before.
  EXPECT_FALSE(rows.DeleteRecord());
  expectUnchanged();

  EXPECT_FALSE(rows.GoToRecord(0));
  // Without a current row each of the three returns false; as soon as one returned true, the
  // expression would be true.
  EXPECT_FALSE(rows.UpdateRecord() || rows.UpdateAllRecords() || rows.DeleteRecord());
  EXPECT_EQ(CodeOf([&] { rows.ImportText({}); }), kErrorCannotBeUpdated);
  // Over linked tables this empties the result and leaves the details alone. They still have their
  // pointers, which deleting a master would have set to 0.
  EXPECT_TRUE(rows.DeleteAllRecords());
  EXPECT_EQ(rows.GetRecordCount(), 0u);
  EXPECT_EQ(Rows(detail), details);

  // Linked one to many, only a result over one of the tables can be edited.
  Query many({&detail, &guard});
  many.Link("RecID", "1.P").Select({"A"});
  OBL_CursorTable_Indirect single(*database);
  single.Prepare(many.statement);
  EXPECT_FALSE(single.IsReadOnly());
  // Select adds to the columns already there, so now both tables have one and the rows hold
  // records of both.
  many.Select({"1.P"});
  OBL_CursorTable_Indirect both(*database);
  both.Prepare(many.statement);
  EXPECT_TRUE(both.IsReadOnly());
  EXPECT_FALSE(both.First() &&
               (both.AddRecord() || both.DeleteRecord() || both.DeleteAllRecords()));
}

// Deleting a record takes the one that points to it, which may be the next one of the row.
TEST_F(IndirectTableTest, CascadesWithinTheRow) {
  Object& people = CreatePointing("People", {kTypeString}, nullptr, true, OBL_Link::kCascade);
  Add(people, {"Ann", "0"});
  Add(people, {"Bob", "1"});
  Add(people, {"Cid", ""});
  Query query({&people, &people});
  query.Link("RecID", "1.P").Select({"A", "1.A"});
  OBL_CursorTable_Indirect rows(*database);
  rows.Prepare(query.statement);
  ASSERT_EQ(AllRows(rows), Lines{"Ann Bob"});
  Set(rows, 1, "Ada");
  // Both columns are the same field of the same table, but for different records. Each needs a
  // value of its own, or Ann and Bob would get the same name.
  Set(rows, 2, "Ben");
  EXPECT_TRUE(rows.UpdateRecord());
  EXPECT_EQ(Rows(people), (Lines{"Ada 0", "Ben 1", "Cid 0"}));
  // Deleting Ann already takes Bob. That his record is gone when its turn comes must not count as
  // a failure.
  EXPECT_TRUE(rows.DeleteRecord());
  EXPECT_EQ(Rows(people), (Lines{"Cid 0"}));
  EXPECT_EQ(rows.GetCurrentPosition(), 0u);
}

TEST_F(IndirectTableTest, AllRowsGetValuesOfTheirOwn) {
  Object& table = Create("T", {kTypeText, kTypeVarBinary, kTypeFixedBinary, kTypeLong, kTypeLong});
  table.FindField("D")->SetFlag(kNullable, true);
  table.FindField("E")->SetFlag(kUnique, true);
  for (const char* const number : {"1", "2", "3", "4"}) {
    Add(table, {"old", "01 02 03 ", "01 ", number, number});
  }
  {
    Query query({&table});
    query.Select({"A", "B", "C", "D", "E"}).Where("D", SQL_Condition::kGreater, "1");
    OBL_CursorTable_Indirect rows(*database);
    rows.Prepare(query.statement);
    rows.First();
    Set(rows, 1, "a new text");
    Set(rows, 2, "0A ");
    Set(rows, 3, "0A 0B 0C ");
    rows.GetField(4)->SetBlank();
    // E is unique, so one value can't go to three records. The expected lines show that each keeps
    // its old number while the other columns change.
    Set(rows, 5, "9");
    EXPECT_TRUE(rows.UpdateAllRecords());
    const std::string changed = "a new text 0A 0A 0B 0C - ";
    // D is NULL now and no longer greater than 1, but the rows stay: the condition isn't applied
    // again after an edit.
    EXPECT_EQ(AllRows(rows), (Lines{changed + "2", changed + "3", changed + "4"}));

    rows.First();
    EXPECT_TRUE(rows.DeleteRecord());
    // Deleting record 2 made record 3 current. Record 4 got its text in the same update and must
    // keep it, so neither step may touch a value that another record uses.
    Set(rows, 1, "another");
    EXPECT_TRUE(rows.UpdateRecord());
    EXPECT_EQ(AllRows(rows), (Lines{"another 0A 0A 0B 0C - 3", changed + "4"}));
  }
  FBL_String report;
  EXPECT_TRUE(database->Diagnose(report, false)) << report.CString();
  Reopen();
  EXPECT_EQ(Execute(Query({&Table("T")}).Select({"A", "E"})),
            (Lines{"old 1", "another 3", "a new text 4"}));
}

// The records of a derived table have other numbers than their inherited parts.
TEST_F(IndirectTableTest, InheritedFields) {
  Object& parent = Create("Parent", {kTypeString});
  for (const char* const name : {"p1", "p2", "p3"}) Add(parent, {name});
  Object& child = Create("Child", {kTypeString}, &parent, Object::kOneChild);
  // These become records 1 to 3 of Child but 4 to 6 of Parent. Taking one number for the other
  // would overwrite p1 to p3.
  for (const char* const name : {"x", "y", "z"}) Add(child, {name, name});

  Query query({&child});
  query.Select({"A", "B"}).OrderBy("A", false).Where("A", SQL_Condition::kGreater, "x");
  OBL_CursorTable_Indirect rows(*database);
  rows.Prepare(query.statement);
  EXPECT_EQ(AllRows(rows), (Lines{"z z", "y y"}));
  // Reading all rows leaves the last one current, here "y y", which is record 5 of Parent.
  Set(rows, 1, "one");
  EXPECT_TRUE(rows.UpdateRecord());
  EXPECT_EQ(Rows(parent), (Lines{"p1", "p2", "p3", "x", "one", "z"}));
  Set(rows, 1, "all");
  // "one" isn't greater than "x", yet its row is still in the result and is changed with the
  // other. Only x, which was never selected, keeps its value.
  EXPECT_TRUE(rows.UpdateAllRecords());
  EXPECT_EQ(Rows(parent), (Lines{"p1", "p2", "p3", "x", "all", "all"}));
  EXPECT_TRUE(rows.DeleteAllRecords());
  EXPECT_EQ(Rows(parent), (Lines{"p1", "p2", "p3", "x"}));
  EXPECT_EQ(Rows(child), Lines{"x x"});
}

TEST_F(IndirectTableTest, ImportedRecordsJoinTheRows) {
  // Static, so that the function below can use it without capturing anything.
  static Object* table;
  table = &Create("T", {kTypeString});
  for (const char* const text : {"c", "a", "b"}) Add(*table, {text});
  const OBL_TextPort port = TextPort;
  TextPort.importRecords = [](const std::vector<FBL_BaseField*>& fields, OBL_TextFile) {
    auto records = std::make_unique<FBL_ArraySet>();
    EXPECT_EQ(fields, table->GetFields());
    for (const char* const text : {"e", "d"}) {
      table->FindField("A")->SetFromText(text);
      records->Append(table->AddRecord());
    }
    return records;
  };
  Query query({table});
  query.Select({"A"}).OrderBy("A").Where("A", SQL_Condition::kGreater, "a");
  OBL_CursorTable_Indirect rows(*database);
  rows.Prepare(query.statement);
  rows.First();
  ASSERT_EQ(CurrentRow(rows), "b");
  rows.ImportText({});
  TextPort = port;
  // The import puts the rows in the order of their numbers: c is record 1, b is 3, and e and d are
  // 4 and 5. Position 1 therefore shows c instead of b, and a, which the condition left out, stays
  // out.
  EXPECT_EQ(CurrentRow(rows), "c");  // by their numbers now
  EXPECT_EQ(AllRows(rows), (Lines{"c", "b", "e", "d"}));
}

}  // namespace
