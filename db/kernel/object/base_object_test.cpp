#include "db/kernel/object/base_object.h"

#include <algorithm>
#include <random>

#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/boolean_field.h"
#include "db/kernel/field/numeric_field.h"
#include "db/kernel/object/formula_test_support.h"
#include "db/kernel/object/object_items.h"
#include "db/kernel/object/object_test_support.h"
#include "db/kernel/object/sort_order.h"

namespace {

using Rows_ = std::vector<std::string>;
using Found = std::vector<RecID>;
constexpr auto kOneChild = OBL_BaseObject::kOneChild;
constexpr auto kManyChildren = OBL_BaseObject::kManyChildren;

// --- Who it is, and where it stands

class BaseObjectTest : public ObjectTest {};

TEST_F(BaseObjectTest, GetsANumberAndAName) {
  Object& first = *database->CreateBaseObject(nullptr);
  EXPECT_EQ(first.GetNumber(), 1);
  EXPECT_EQ(first.GetName(), "Object 1");
  Object* const temporary = Object::New(*database, nullptr, nullptr, Object::kNoInheritance, true);
  Object* const second = Object::New(*database, "Result", nullptr, Object::kNoInheritance, true);
  EXPECT_EQ(temporary->GetName(), "Object -1");
  EXPECT_EQ(second->GetNumber(), -2);
  EXPECT_EQ(second->StoreItems(), 0u);
  delete temporary;
  EXPECT_EQ(database->NextTempBaseObjectID(), -1);
  second->OpenTables();
  second->CreateField("Number", kTypeLong, {});
  EXPECT_EQ(Add(*second, {"5"}), 1u);
  second->Drop();

  Reopen();
  EXPECT_EQ(Table("OBJECT 1").GetNumber(), 1);
  EXPECT_EQ(database->CreateBaseObject(nullptr)->GetName(), "Object 2");
}

TEST_F(BaseObjectTest, AllChildrenInheritInOneWay) {
  Object& parent = Create("Parent", {kTypeLong});
  Create("First", {}, &parent, kOneChild);
  for (const auto other : {Object::kNoInheritance, kManyChildren}) {
    EXPECT_EQ(CodeOf([&] { Create("Second", {}, &parent, other); }), kErrorWrongChildType);
  }
  EXPECT_EQ(database->FindBaseObject("Second"), nullptr);
  EXPECT_EQ(CodeOf([&] { parent.Drop(); }), kErrorAssertionFailed);
  Table("First").Drop();
  Create("Second", {}, &parent, kManyChildren);
  Reopen();
  EXPECT_EQ(Table("Second").GetParent(), &Table("Parent"));
  EXPECT_EQ(database->FindBaseObject("First"), nullptr);
}

// --- Inheritance

class InheritanceTest : public ObjectTest {
 protected:
  void Build(Object::Inheritance inheritance) {
    Object& person = Create("Person", {kTypeVarChar});
    Object& worker = Create("Worker", {kTypeLong}, &person, inheritance);
    Create("Driver", {kTypeString}, &worker, inheritance);
    Add(person, {"Ann"});
    Add(worker, {"Bob", "20"});
    Add(Table("Driver"), {"Cid", "30", "truck"});
    Add(Table("Driver"), {"Dan", "40", "bus"});
  }

  u32 Count(const char* name) { return Table(name).GetRecordCount(); }
};

TEST_F(InheritanceTest, ARecordHasAPartInEveryTable) {
  Build(kOneChild);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Rows(Table("Person")), (Rows_{"Ann", "Bob", "Cid", "Dan"}));
    EXPECT_EQ(Rows(Table("Worker")), (Rows_{"Bob 20", "Cid 30", "Dan 40"}));
    EXPECT_EQ(Rows(Table("Driver")), (Rows_{"Cid 30 truck", "Dan 40 bus"}));
    Reopen();
  }
  Object& driver = Table("Driver");
  ASSERT_TRUE(driver.LastRecord());
  driver.FindField("a")->SetFromText("Dora");
  driver.FindField("c")->SetFromText("tram");
  driver.UpdateRecord();
  EXPECT_EQ(Rows(Table("Person")).back(), "Dora");
  EXPECT_EQ(Rows(Table("Worker")).back(), "Dora 40");

  // Inherited fields are searched and sorted by like one's own.
  EXPECT_EQ(Find(driver, "A", "Cid"), (Found{1}));
  EXPECT_EQ(Find(driver, "B", "> 30"), (Found{2}));
  EXPECT_EQ(Find(driver, "RecID", "2"), (Found{2}));
  SQL_Condition both;
  both.op = SQL_Condition::kAnd;
  both.left = std::make_unique<SQL_Condition>(SQL_Condition::kEqual, driver.FindField("A"), "Cid");
  both.right = std::make_unique<SQL_Condition>(SQL_Condition::kGreater, driver.FindField("C"), "a");
  EXPECT_EQ(Records(driver.FindByCondition(&both).get()), (Found{1}));
  both.left->negated = true;
  EXPECT_EQ(Records(driver.FindByCondition(&both).get()), (Found{2}));
  for (const char* const field : {"A", "B", "RecID"}) {
    const OBL_SortOrder order{{driver.FindField(field), false}};
    EXPECT_EQ(Records(SortRecords(driver, driver.GetAllRecords(), order).get()), (Found{2, 1}))
        << field;
  }
}

TEST_F(InheritanceTest, UniqueValuesAreTestedBeforeAnythingIsWritten) {
  Build(kOneChild);
  Table("Worker").FindField("B")->SetFlag(kUnique, true);
  Table("Person").FindField("A")->SetFlag(kUnique, true);
  Object& driver = Table("Driver");
  EXPECT_EQ(CodeOf([&] { Add(driver, {"Eve", "20", "car"}); }), kErrorFieldUnique);
  EXPECT_EQ(CodeOf([&] { Add(driver, {"Ann", "50", "car"}); }), kErrorFieldUnique);
  EXPECT_EQ(Count("Person"), 4u);
  EXPECT_EQ(Count("Driver"), 2u);

  driver.FirstRecord();
  driver.FindField("A")->SetFromText("Eve");
  driver.FindField("B")->SetFromText("20");
  EXPECT_EQ(CodeOf([&] { driver.UpdateRecord(); }), kErrorFieldUnique);
  EXPECT_EQ(Rows(Table("Person"))[2], "Cid");
}

TEST_F(InheritanceTest, WithOneChildAllPartsGoTogether) {
  Build(kOneChild);
  Table("Driver").GoToRecord(1);
  EXPECT_TRUE(Table("Driver").DeleteRecord());
  EXPECT_EQ(Row(Table("Driver")), "Dan 40 bus");
  EXPECT_EQ(Rows(Table("Person")), (Rows_{"Ann", "Bob", "Dan"}));

  Table("Person").GoToRecord(4);
  EXPECT_TRUE(Table("Person").DeleteRecord());
  EXPECT_EQ(Row(Table("Person")), "Bob");
  EXPECT_EQ(Count("Worker"), 1u);
  EXPECT_EQ(Count("Driver"), 0u);
  EXPECT_FALSE(Table("Driver").DeleteRecord());

  EXPECT_EQ(Add(Table("Driver"), {"Eve", "50", "car"}), 1u);
  EXPECT_EQ(Rows(Table("Worker")), (Rows_{"Bob 20", "Eve 50"}));
  Table("Driver").DeleteAllRecords();
  EXPECT_EQ(Count("Worker"), 2u);
  Table("Person").DeleteAllRecords();
  EXPECT_EQ(Count("Worker"), 0u);
}

TEST_F(InheritanceTest, WithManyChildrenPartsGoBeforeTheWhole) {
  Build(kManyChildren);
  Object& owner = Create("Owner", {kTypeLong}, &Table("Person"), kManyChildren);
  Add(owner, {"Eve", "7"});
  Table("Driver").FirstRecord();
  EXPECT_TRUE(Table("Driver").DeleteRecord());
  EXPECT_EQ(Rows(Table("Worker")), (Rows_{"Bob 20", "Cid 30", "Dan 40"}));
  const RecID all[] = {1, 4, 5, 9};
  auto records = std::make_unique<FBL_ArraySet>();
  records->AppendItems(all, 4);
  Table("Person").DeleteRecords(std::move(records));
  EXPECT_EQ(Rows(Table("Person")), (Rows_{"Bob", "Cid"}));
  EXPECT_EQ(Count("Driver"), 0u);
  EXPECT_EQ(Count("Owner"), 0u);
}

TEST_F(InheritanceTest, WithoutARuleRecordsLoseTheInheritedPart) {
  Build(Object::kNoInheritance);
  Table("Person").GoToRecord(3);
  EXPECT_TRUE(Table("Person").DeleteRecord());
  Add(Table("Person"), {"Eve"});
  EXPECT_EQ(Rows(Table("Worker")), (Rows_{"Bob 20", "- 30", "Dan 40"}));
  EXPECT_EQ(Rows(Table("Driver"))[0], "- 30 truck");
  Reopen();
  Table("Person").DeleteAllRecords();
  EXPECT_EQ(Rows(Table("Driver")), (Rows_{"- 30 truck", "- 40 bus"}));
  Add(Table("Driver"), {"Fay", "60", "bike"});
  EXPECT_EQ(Rows(Table("Person")), (Rows_{"Fay"}));
}

// --- Changes of the schema, on a filled database that is opened again after each

class SchemaTest : public InheritanceTest {
 protected:
  SchemaTest() { Build(kOneChild); }

  void ExpectRows(const char* name, const Rows_& expected) {
    EXPECT_EQ(Rows(Table(name)), expected);
    Reopen();
    EXPECT_EQ(Rows(Table(name)), expected) << "opened again";
    FBL_String report;
    EXPECT_TRUE(database->Diagnose(report, true)) << report.CString();
  }
};

TEST_F(SchemaTest, ARenamedParentKeepsItsChildren) {
  Table("Worker").SetName("Employee");
  ExpectRows("Driver", {"Cid 30 truck", "Dan 40 bus"});
  EXPECT_EQ(Table("Driver").GetParent(), &Table("Employee"));
}

TEST_F(SchemaTest, AParentCanStandBehindItsChildren) {
  Create("Early", {kTypeLong});
  Table("Early").Drop();  // leaves rows free before those that come next
  Object& late = Create("Late", {kTypeLong});
  Add(Create("Child", {kTypeLong}, &late, kManyChildren), {"1", "2"});
  ExpectRows("Child", {"1 2"});
}

TEST_F(SchemaTest, FieldsComeAndGo) {
  EXPECT_EQ(Table("Worker").CreateField("c", kTypeLong, {}), nullptr);  // the driver's
  EXPECT_EQ(Table("Worker").CreateField("recid", kTypeLong, {}), nullptr);
  EXPECT_EQ(Table("Worker").CreateField("X", 18, {}), nullptr);
  Table("Driver").FirstRecord();
  Object::FieldSettings settings;
  settings.size = 40;
  Table("Worker").CreateField("X", kTypeString, settings)->SetFlag(kIndexed, true);
  EXPECT_EQ(Row(Table("Driver")), "Cid 30 - truck");
  Table("Driver").FindField("X")->SetFromText("new");
  Table("Driver").UpdateRecord();
  ExpectRows("Driver", {"Cid 30 new truck", "Dan 40 - bus"});
  EXPECT_EQ(Find(Table("Worker"), "x", "new"), (Found{2}));

  Object& driver = Table("Driver");
  driver.DeleteField(driver.FindField("B"));  // inherited: not its own to delete
  EXPECT_EQ(driver.GetFieldCount(), 4);
  Table("Worker").DeleteField(Table("Worker").FindField("B"));
  ExpectRows("Driver", {"Cid new truck", "Dan - bus"});
  EXPECT_EQ(Find(Table("Worker"), "x", "new"), (Found{2}));
  Table("Person").DeleteField(Table("Person").FindField("A"));
  ExpectRows("Driver", {"new truck", "- bus"});
}

TEST_F(SchemaTest, AFieldChangesItsType) {
  Object& worker = Table("Worker");
  worker.FindField("B")->SetFlag(kIndexed, true);
  EXPECT_EQ(worker.ChangeFieldType(worker.FindField("A"), kTypeLong, 0), nullptr);
  FBL_BaseField* const text = worker.ChangeFieldType(worker.FindField("B"), kTypeVarChar, 0);
  EXPECT_EQ(text, worker.FindField("B"));
  EXPECT_EQ(text->GetMaxTextLength(), 20u);
  EXPECT_EQ(Table("Driver").FindField("B")->GetTypeCode(), kTypeVarChar);
  Add(Table("Driver"), {"Eve", "many", "car"});
  ExpectRows("Driver", {"Cid 30 truck", "Dan 40 bus", "Eve many car"});
  EXPECT_EQ(Find(Table("Driver"), "B", "many"), (Found{3}));

  Object& blobs = Create("Blobs", {kTypeBLOB});
  EXPECT_EQ(CodeOf([&] { blobs.ChangeFieldType(blobs.GetField(1), kTypeText, 0); }),
            kErrorInternal);
}

TEST_F(SchemaTest, ADroppedObjectIsGone) {
  Table("Driver").Drop();
  ExpectRows("Worker", {"Bob 20", "Cid 30", "Dan 40"});
  EXPECT_EQ(database->FindBaseObject("Driver"), nullptr);
  Create("Driver", {kTypeLong}, &Table("Worker"), kOneChild);
  ExpectRows("Driver", {});
}

TEST_F(SchemaTest, CalculatedFieldsFollowTheFieldsTheyUse) {
  FormulaCompiler = CompileSum;
  struct Reset {
    ~Reset() { FormulaCompiler = nullptr; }
  } reset;
  Object& driver = Table("Driver");
  Object::FieldSettings settings;
  settings.methodText = "nothing";
  EXPECT_EQ(CodeOf([&] { driver.CreateField("M", kTypeLong, settings); }), kErrorParser);
  EXPECT_EQ(driver.FindField("M"), nullptr);
  settings.methodText = "b";  // inherited
  driver.CreateField("M", kTypeLong, settings)->SetFlag(kIndexed, true);
  EXPECT_EQ(driver.GetFields(Object::kMethodFields), std::vector{driver.FindField("M")});
  EXPECT_EQ(driver.GetFieldCount(Object::kStoredFields), 3);
  EXPECT_EQ(Find(driver, "M", "40"), (Found{2}));
  ExpectRows("Driver", {"Cid 30 truck 30", "Dan 40 bus 40"});

  Object& worker = Table("Worker");
  for (Object* const object : {&worker, &Table("Driver")}) {
    object->LastRecord();
    object->FindField("B")->SetFromText(object == &worker ? "41" : "40");
    object->UpdateRecord();
    EXPECT_EQ(Find(Table("Driver"), "M", object == &worker ? "41" : "40"), (Found{2}));
  }
  worker.ChangeFieldType(worker.FindField("B"), kTypeULong, 0);
  EXPECT_EQ(Find(Table("Driver"), "M", "40"), (Found{2}));
  worker.DeleteField(worker.FindField("B"));
  EXPECT_EQ(Find(Table("Driver"), "M", "40"), (Found{}));
  ExpectRows("Driver", {"Cid truck 0", "Dan bus 0"});
}

TEST_F(SchemaTest, FormulasFollowFormulasAndDerivedObjects) {
  FormulaCompiler = CompileSum;
  struct Reset {
    ~Reset() { FormulaCompiler = nullptr; }
  } reset;
  Object& worker = Table("Worker");
  Object& driver = Table("Driver");
  for (const auto& [name, formula] : {std::pair{"M1", "B"}, {"M2", "M1"}, {"M3", "M2"}}) {
    worker.CreateField(name, kTypeLong, {.methodText = formula});
  }
  EXPECT_EQ(Find(worker, "M3", "40"), (Found{3}));

  // What is being changed through a derived object.
  driver.LastRecord();
  driver.FindField("B")->SetFromText("41");
  EXPECT_EQ(*driver.FindField("M3")->GetString(9), "41");
  worker.LastRecord();
  EXPECT_EQ(*worker.FindField("M3")->GetString(9), "40");
  driver.UpdateRecord();
  EXPECT_EQ(Find(worker, "M3", "41"), (Found{3}));
  EXPECT_EQ(Find(worker, "M3", "40"), (Found{}));

  worker.FindField("M1")->SetMethodText("B+B", true, true);
  EXPECT_EQ(Find(worker, "M3", "82"), (Found{3}));

  worker.FindField("B")->SetName("Renamed", true);
  EXPECT_EQ(driver.FindField("B"), nullptr);
  EXPECT_EQ(Find(worker, "M3", "0"), (Found{1, 2, 3}));
  worker.CreateField("B", kTypeLong, {});  // formulas waited for it
  worker.LastRecord();
  worker.FindField("B")->SetFromText("7");
  worker.UpdateRecord();
  EXPECT_EQ(Find(worker, "M3", "14"), (Found{3}));
}

TEST_F(SchemaTest, AStructureStreamRebuildsTheTree) {
  const std::string path = folder + "/copy.ydb";
  OBL_DataBase copy;
  copy.Create(path.c_str(), 4096, 1, 1);  // of the other byte order
  FBL_FileStream stream(*copy.GetDescriptionFile(), {77, 2, 0});
  stream.Create();
  const FBL_OpenedFile opened(stream);
  Table("Person").WriteStructure(stream);
  stream.SetPosition(0);
  CurrentDataBase = &copy;
  OBL_BaseObject::ReadFromStructure(stream);
  Object& driver = *copy.FindBaseObject("Driver");
  EXPECT_EQ(driver.GetParent()->GetParent(), copy.FindBaseObject("Person"));
  EXPECT_EQ(driver.GetNumber(), Table("Driver").GetNumber());
  Add(driver, {"Eve", "1", "car"});
  EXPECT_EQ(Rows(driver), (Rows_{"Eve 1 car"}));
}

// --- Failures

class FullField : public BF_LONG {
 public:
  using BF_LONG::BF_LONG;
  void StoreRecord(RecID) override { throw xFBL_Exception(112); }
};

TEST_F(InheritanceTest, AFailingAdditionLeavesNoPart) {
  Build(kOneChild);
  Object& driver = Table("Driver");
  auto* const full = new FullField("Full", u16{0});
  full->Attach(driver.GetOwnTable(), true);
  full->Create();
  driver.FirstRecord();
  EXPECT_EQ(CodeOf([&] { Add(driver, {"Eve", "50", "car"}); }), 112);
  EXPECT_EQ(Count("Person"), 4u);
  EXPECT_EQ(Count("Worker"), 3u);
  EXPECT_EQ(Count("Driver"), 2u);
}

TEST_F(InheritanceTest, PointersOfOlderVersionsAreTakenOver) {
  Build(kOneChild);
  // Both files as the older versions left them: that of the worker knows Bob only.
  FBL_BaseField& pointer = *Table("Worker").GetOwnTable()->GetTablePtrField();
  FBL_EmbededFile& values = *pointer.GetProperties().files.values;
  FBL_FileId id = values.GetId();
  id.position = 1;
  const RecID nowhere = 0;
  {
    FBL_EmbededFile old(values.GetContainer(), id);
    old.Create();
    const FBL_OpenedFile opened(old);
    for (const RecID record : {1, 2, 3}) {
      RecID part = 0;
      pointer.LoadRecord(record, &part);
      if (record == 1) part = 0;
      old.Write(&part, sizeof part);
      if (record == 1) continue;
      pointer.SetValue(&nowhere);
      pointer.StoreRecord(record);
    }
    old.Flush();
  }
  for (int i = 0; i < 2; ++i) {
    Reopen();
    EXPECT_EQ(Rows(Table("Driver")), (Rows_{"Cid 30 truck", "Dan 40 bus"}));
    EXPECT_EQ(Rows(Table("Worker")), (Rows_{"Bob 20", "Cid 30", "Dan 40"}));
  }
  EXPECT_FALSE(FBL_EmbededFile(*database->GetDataFile(), id).Exists());
}

// Adds, changes and deletes through any object of the chain, against a plain list.
TEST_F(InheritanceTest, ALongRunKeepsAllPartsTogether) {
  const char* const names[] = {"Person", "Worker", "Driver"};
  Object* parent = nullptr;
  for (const char* const name : names) {
    parent = &Create(name, {kTypeLong}, parent, parent ? kOneChild : Object::kNoInheritance);
    parent->GetField(parent->GetFieldCount())->SetFlag(kIndexed, true);
  }
  std::mt19937 random(7);
  const auto pick = [&random](u32 below) { return static_cast<u32>(random() % below); };
  std::vector<std::vector<std::string>>
      model;  // the values of each record, as many as it has parts
  for (int step = 1; step <= 1500; ++step) {
    const u32 level = pick(3);
    Object& object = Table(names[level]);
    std::vector<std::string> values;
    for (u32 i = 0; i <= level; ++i) values.push_back(std::to_string(step * 10 + i));
    if (pick(3) == 0 || object.GetRecordCount() == 0) {
      std::vector<const char*> texts;
      for (const std::string& value : values) texts.push_back(value.c_str());
      Add(object, texts);
      model.push_back(values);
    } else {
      const auto records = object.GetAllRecords();
      ASSERT_TRUE(object.GoToRecord(records->FindNth(1 + pick(records->Count()))));
      const auto id = object.GetField(1)->GetString(20);
      const auto found = std::find_if(model.begin(), model.end(),
                                      [&id](const auto& row) { return *id == row[0]; });
      ASSERT_NE(found, model.end());
      if (pick(2) == 0) {
        EXPECT_TRUE(object.DeleteRecord());
        model.erase(found);
      } else {
        const u32 changed = pick(level + 1);
        object.GetField(static_cast<u16>(changed + 1))->SetFromText(values[changed].c_str());
        object.UpdateRecord();
        (*found)[changed] = values[changed];
      }
    }
    if (step % 250 != 0) continue;
    if (step % 500 == 0) Reopen();
    for (u32 i = 0; i < 3; ++i) {
      std::set<std::string> expected;
      for (const auto& row : model) {
        if (row.size() <= i) continue;
        std::string text = row[0];
        for (u32 column = 1; column <= i; ++column) text += " " + row[column];
        expected.insert(text);
        EXPECT_EQ(Find(Table(names[i]), "A", row[0].c_str()).size(), 1u);
      }
      const Rows_ rows = Rows(Table(names[i]));
      ASSERT_EQ(std::set<std::string>(rows.begin(), rows.end()), expected) << names[i];
      ASSERT_EQ(rows.size(), expected.size());
    }
  }
  FBL_String report;
  EXPECT_TRUE(database->Diagnose(report, true)) << report.CString();
}

TEST_F(InheritanceTest, AnObjectOutlivesTheNameOfItsParent) {
  Build(kOneChild);
  OBL_SysItem& items = *database->GetSysItems();
  items.SetValue(Table("Worker").GetItemRow(), kItemObjectParent, "Nobody");
  Reopen();
  EXPECT_EQ(Rows(Table("Worker")), (Rows_{"20", "30", "40"}));
  Add(Table("Driver"), {"50", "car"});
  Table("Worker").StoreItems();
  Reopen();
  EXPECT_EQ(Rows(Table("Driver")), (Rows_{"30 truck", "40 bus", "50 car"}));
  database->GetSysItems()->SetValue(Table("Worker").GetItemRow(), kItemObjectParent, "person");
  Reopen();
  EXPECT_EQ(Rows(Table("Driver")), (Rows_{"Cid 30 truck", "Dan 40 bus", "- 50 car"}));
}

TEST_F(BaseObjectTest, ReportsWhatItsFieldsFind) {
  Object& object = *database->CreateBaseObject("Empty");
  const std::string line = std::string(72, '*') + "\n";
  FBL_String report;
  EXPECT_TRUE(object.Diagnose(report, true));
  EXPECT_EQ(report, line + "* BaseObject: \"Empty\"\n" + line + "All right.\n\n\n\n");

  FBL_BaseField* const field = object.CreateField("A", kTypeLong, {});
  Add(object, {"5"});
  field->GetProperties().files.values->SetLength(2);
  report.Clear();
  EXPECT_FALSE(object.Diagnose(report, false));
  EXPECT_TRUE(report.IsEmpty());
  EXPECT_FALSE(object.Diagnose(report, true));
  EXPECT_NE(report.Find("Problems found.\n\n"), FBL_String::kNotFound);
}

// --- Sorting and searching

TEST_F(BaseObjectTest, SortsByOneFieldAfterAnother) {
  Object& object = Create("Things", {kTypeString, kTypeLong});
  const char* const values[][2] = {{"b", "2"}, {"a", "1"}, {"b", "1"}, {"a", "1"}, {"c", "0"}};
  for (const auto& [text, number] : values) Add(object, {text, number});
  FBL_BaseField* const text = object.GetField(1);
  FBL_BaseField* const number = object.GetField(2);

  OBL_SortGroups groups;
  groups.level = 1;
  const auto sort = [&](const OBL_SortOrder& order) {
    return Records(SortRecords(object, object.GetAllRecords(), order, &groups).get());
  };
  EXPECT_EQ(sort({{text}, {number}}), (Found{2, 4, 3, 1, 5}));
  EXPECT_EQ(Records(groups.groupStarts.get()), (Found{1, 3, 5}));
  EXPECT_EQ(Records(groups.distinctStarts.get()), (Found{1, 3, 4, 5}));
  EXPECT_EQ(groups.appliedLevels, 2);
  EXPECT_EQ(sort({{text, false}, {number, false}}), (Found{5, 1, 3, 2, 4}));
  EXPECT_EQ(sort({{object.FindField("RecID"), false}, {text}}), (Found{5, 4, 3, 2, 1}));
  EXPECT_EQ(groups.appliedLevels, 1);
  EXPECT_TRUE(text->GetFlags() & kIndexed);

  const RecID twice[] = {5, 1, 5, 9, 3};
  auto records = std::make_unique<FBL_ArraySet>();
  records->AppendItems(twice, 5);
  EXPECT_EQ(Records(SortRecords(object, std::move(records), {{number}}).get()), (Found{5, 3, 1}));

  EXPECT_EQ(SortRecords(object, object.GetAllRecords(), {}), nullptr);
  EXPECT_EQ(SortRecords(object, std::make_unique<FBL_BitSet>(5), {{text}}), nullptr);
  text->SetFlag(kIndexByWords, false);
  EXPECT_EQ(SortRecords(object, object.GetAllRecords(), {{text}}), nullptr);
}

TEST_F(BaseObjectTest, JoinsTheConditionsOfASearch) {
  Object& object = Create("Things", {kTypeLong, kTypeLong});
  for (const char* const value : {"1", "2", "3", "4"}) Add(object, {value, "0"});
  FBL_BaseField* const a = object.GetField(1);
  FBL_BaseField* const b = object.GetField(2);
  OBL_SearchSet search(&object);
  ASSERT_EQ(search.GroupCount(), 1);
  EXPECT_EQ(search.GetGroup(0), nullptr);
  EXPECT_EQ(search.GetGroup(2), nullptr);
  OBL_ConditionGroup& group = *search.GetGroup(1);
  group.AddCondition(a, "5");
  group.AddCondition(a, "> 1");
  group.AddCondition(a, nullptr);
  group.AddCondition(b, "0");
  EXPECT_EQ(group.Conditions().size(), 2u);
  EXPECT_EQ(Records(object.FindBySearchSet(search).get()), (Found{2, 3, 4}));
  group.AddCondition(a, "3");
  search.AppendGroup(std::make_unique<OBL_ConditionGroup>()).AddCondition(a, "1");
  EXPECT_EQ(Records(object.FindBySearchSet(search).get()), (Found{1, 3}));

  EXPECT_TRUE(group.MarkTableUsed(&object));
  EXPECT_FALSE(group.MarkTableUsed(&object));
  group.ClearUsed();
  EXPECT_TRUE(group.MarkTableUsed(&object));

  // A search that fails leaves nothing behind for the next one.
  group.AddCondition(a, "> ");
  EXPECT_NE(CodeOf([&] { object.FindBySearchSet(search); }), 0);
  EXPECT_EQ(Find(object, "A", "4"), (Found{4}));
  EXPECT_EQ(object.FindBySearchSet(*std::make_unique<OBL_SearchSet>(&object)), nullptr);
}

// Some fields write before UpdateRecord could refuse it.
TEST_F(BaseObjectTest, FieldsChangeNothingInAReadOnlyDatabase) {
  Add(Create("Things", {kTypeBoolean, kTypeBLOB}), {"1", "01020304"});
  const std::string row = Row(Table("Things"));
  database = nullptr;
  std::filesystem::permissions(Path(), std::filesystem::perms::owner_read);
  Reopen();
  ASSERT_TRUE(Table("Things").FirstRecord());
  auto& flag = dynamic_cast<BF_BOOL&>(*Table("Things").FindField("A"));
  auto& blob = dynamic_cast<BF_BLOB&>(*Table("Things").FindField("B"));
  const u8 byte = 0;
  EXPECT_EQ(CodeOf([&] { flag.SetColumn(&byte, 1); }), kErrorCannotBeUpdated);
  EXPECT_EQ(CodeOf([&] { blob.WriteData(&byte, 1, 3); }), platform::kAccessDenied);
  EXPECT_EQ(CodeOf([&] { blob.SetDataSize(2); }), platform::kAccessDenied);
  EXPECT_EQ(Rows(Table("Things")), Rows_{row});
}

}  // namespace
