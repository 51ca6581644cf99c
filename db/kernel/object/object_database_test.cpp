/*
 * Tests an object database against real files: storing and reopening it in its storage modes, the
 * table of system items, passwords and keys, several databases at once, and files that can't be
 * written. The tests share the fixture's `database`; setting it to null closes the files, which
 * has to come before they are read raw. Opening them again is what shows that something reached
 * the files and not just memory. Where an operation must be refused, some tests compare the bytes
 * of the folder before and after it.
 */
#include "db/kernel/object/object_database.h"

#include <sys/resource.h>

#include <csignal>
#include <fstream>

#include "db/kernel/object/object_pointer.h"
#include "db/kernel/object/object_test_support.h"

namespace {

using Rows_ = std::vector<std::string>;
using Found = std::vector<RecID>;

class ObjectDataBaseTest : public ObjectTest {
 protected:
  void Point(Object& from, const char* name, Object& to, OBL_Link::DeletionControl control) {
    Object::FieldSettings settings;
    settings.target = &to;
    settings.control = control;
    ASSERT_NE(from.CreateField(name, kTypeObjectPtr, settings), nullptr);
  }

  i32 ErrorOfOpen(const char* password = nullptr, const char* dataKey = nullptr,
                  const char* structureKey = nullptr) {
    // The old database must be gone before the new one is made, as the assignment alone would
    // build the new one first and have both alive for a moment. Keys are set before Open, which
    // checks them; the result is 0 when it succeeds.
    database = nullptr;
    database = std::make_unique<OBL_DataBase>();
    if (dataKey) database->SetEncryption(Key(dataKey));
    if (structureKey) database->SetStructureEncryption(Key(structureKey));
    return CodeOf([&] { database->Open(Path().c_str(), password); });
  }
};

// --- Created, closed, opened

TEST_F(ObjectDataBaseTest, KeepsItsContentInEveryStorageMode) {
  const std::string texts[] = {std::string(300, 'a'), std::string(5000, 'b'), "c"};
  for (u8 mode = 1; mode <= 8; ++mode) {
    for (const u8 byteOrder : {u8{1}, u8{2}}) {
      // Modes 1 and 4 run with both byte orders, the others with order mode % 2 + 1: mode 2 takes
      // 1, mode 3 takes 2, mode 8 takes 1. That makes ten databases instead of sixteen.
      if (mode != 1 && mode != 4 && mode % 2 + 1 != byteOrder) continue;
      SCOPED_TRACE(testing::Message() << "mode " << int{mode} << ", order " << int{byteOrder});
      database = std::make_unique<OBL_DataBase>();
      database->Create(Path().c_str(), 4096, mode, byteOrder);
      database->SetDateFormat(FBL_DateSettings::kYearMonthDay);
      Object& city = Create("City", {kTypeVarChar, kTypeDouble, kTypeText});
      city.FindField("A")->SetFlag(kIndexed | kUnique, true);
      Object& person = Create("Person", {kTypeString, kTypeDate, kTypeBoolean}, &city);
      Point(person, "Home", city, OBL_Link::kRestrict);
      Add(city, {"Ulm", "0.5", texts[0].c_str()});
      Add(city, {"Rom", "-2", texts[1].c_str()});
      // Person inherits City, so its values begin with the three of City. The record also shows up
      // as City's third row, and the last value, 2, makes Home point to Rom.
      Add(person, {"Bern", "3", "c", "Ann", "1990-02-28", "true", "2"});
      Reopen();

      EXPECT_EQ(database->GetStorageMode(), mode);
      EXPECT_EQ(database->GetDateSettings().order, FBL_DateSettings::kYearMonthDay);
      EXPECT_EQ(Rows(Table("City")),
                (Rows_{"Ulm 0.5 " + texts[0], "Rom -2 " + texts[1].substr(0, 1000), "Bern 3 c"}));
      EXPECT_EQ(Rows(Table("Person")), Rows_{"Bern 3 c Ann 1990/02/28 1 2"});
      EXPECT_EQ(Find(Table("City"), "A", "Rom"), Found{2});
      EXPECT_EQ(CodeOf([&] { Add(Table("City"), {"Rom", "1", "x"}); }), kErrorFieldUnique);
      auto* const home = dynamic_cast<F_ObjectPTR*>(Table("Person").FindField("Home"));
      ASSERT_NE(home, nullptr);
      EXPECT_EQ(home->GetTarget(), &Table("City"));
      EXPECT_EQ(home->GetDeletionControl(), OBL_Link::kRestrict);
      FBL_String report;
      EXPECT_TRUE(database->Diagnose(report, true)) << report.CString();
      database = nullptr;
    }
  }
}

TEST_F(ObjectDataBaseTest, TheCatalogueIsComplete) {
  OBL_SysItemDescription& catalogue = database->GetSysItems()->GetDescriptions();
  EXPECT_EQ(catalogue.GetRecordCount(), 83u);
  EXPECT_EQ(catalogue.FindKindRow(kItemDataBase), 1u);
  EXPECT_EQ(catalogue.FindKindRow(-1001), 83u);
  catalogue.GoToRecord(52);
  EXPECT_EQ(Row(catalogue), "-311 3 CaseInsensetive 2");

  // What is missing or points wrongly is mended.
  catalogue.GoToRecord(11);
  // Row 11 belongs under row 10, as the last line of the test shows; 7 is a wrong parent for
  // Update to put right.
  catalogue.FindField("ParentPtr")->SetFromText("7");
  catalogue.UpdateRecord();
  catalogue.GoToRecord(83);
  EXPECT_TRUE(catalogue.DeleteRecord());
  EXPECT_EQ(catalogue.FindKindRow(-1001), 0u);
  catalogue.Update();
  EXPECT_EQ(catalogue.FindKindRow(-1001), 83u);
  catalogue.GoToRecord(11);
  EXPECT_EQ(Row(catalogue), "-100 1 DateFormat 10");
}

TEST_F(ObjectDataBaseTest, ItemsHangUnderOneAnother) {
  OBL_SysItem& items = *database->GetSysItems();
  const u32 before = items.GetRecordCount();
  const RecID object = items.AddItem(database->GetItemRow(), kItemBaseObject);
  const RecID name = items.SetValue(object, -200, "first");
  // A kind that the parent already has is overwritten in its row, so the row number stays the
  // same.
  EXPECT_EQ(items.SetValue(object, -200, "second"), name);
  EXPECT_EQ(items.GetItemValue(object, -200), "second");
  const std::string formula(3000, 'f');
  const RecID field = items.AddItem(object, -3);
  items.SetTextValue(field, -325, formula.c_str());
  EXPECT_EQ(items.GetTextValue(items.FindItem(field, -325)), formula.c_str());
  items.SetTextValue(field, -325, nullptr);
  EXPECT_EQ(items.GetTextValue(items.FindItem(field, -325)), "");
  // Row 0 is no parent: nothing is stored and the result is 0. A kind that is missing reads as an
  // empty string or as 0.
  EXPECT_EQ(items.SetValue(0, -200, "nowhere"), 0u);
  EXPECT_EQ(items.GetItemValue(object, -203), "");
  EXPECT_EQ(items.GetItemInt(object, -203), 0);
  items.SetIntValue(object, -203, -1);
  EXPECT_EQ(items.GetItemInt(object, -203), -1);

  // Changes that come as records count as well.
  const RecID second = items.AddItem(object, -3);
  EXPECT_EQ(Records(items.FindItems(object, -3).get()), (Found{field, second}));
  ASSERT_TRUE(items.GoToRecord(second));
  EXPECT_TRUE(items.DeleteRecord());
  EXPECT_EQ(Records(items.FindItems(object, -3).get()), Found{field});

  items.DeleteItem(object);
  EXPECT_EQ(items.GetRecordCount(), before);
  EXPECT_EQ(items.FindItems(object, -3), nullptr);
}

// --- Password and keys

TEST_F(ObjectDataBaseTest, WrongKeysAndPasswordsChangeNothing) {
  Add(Create("Things", {kTypeString}), {"value"});
  ASSERT_TRUE(database->ChangePassword(nullptr, "pass"));
  database->ChangeEncryption(nullptr, Key("data"));
  database->ChangeStructureEncryption(nullptr, Key("structure"));
  database = nullptr;
  const auto files = ownFolder.ReadFiles();
  EXPECT_EQ(files.at("test.ydb").find("Things"), std::string::npos);

  // Each attempt has one thing wrong or missing and the rest right, so the code must name just
  // that one. A missing password counts as a wrong one.
  EXPECT_EQ(ErrorOfOpen("pass", "data"), kErrorWrongStructureEncryptionKey);
  EXPECT_EQ(ErrorOfOpen("pass", "data", "wrong"), kErrorWrongStructureEncryptionKey);
  EXPECT_EQ(ErrorOfOpen("wrong", "data", "structure"), kErrorWrongPassword);
  EXPECT_EQ(ErrorOfOpen(nullptr, "data", "structure"), kErrorWrongPassword);
  EXPECT_EQ(ErrorOfOpen("pass", "wrong", "structure"), kErrorWrongEncryptionKey);
  EXPECT_FALSE(database->IsOpen());
  database = nullptr;
  const auto after = ownFolder.ReadFiles();
  for (const auto& [name, content] : files) EXPECT_TRUE(after.at(name) == content) << name;

  ASSERT_EQ(ErrorOfOpen("pass", "data", "structure"), 0);
  EXPECT_EQ(Rows(Table("Things")), Rows_{"value"});
  EXPECT_EQ(CodeOf([&] { database->ChangeEncryption(Key("wrong"), nullptr); }),
            kErrorWrongEncryptionKey);
  database->ChangeEncryption(Key("data"), nullptr);
  database->ChangeStructureEncryption(Key("structure"), nullptr);
  ASSERT_EQ(ErrorOfOpen("pass"), 0);
  EXPECT_EQ(Rows(Table("Things")), Rows_{"value"});
  EXPECT_EQ(ErrorOfOpen("pass", "data"), kErrorWrongEncryptionKey);
  EXPECT_EQ(ErrorOfOpen("pass", nullptr, "structure"), kErrorWrongStructureEncryptionKey);
}

TEST_F(ObjectDataBaseTest, ANewKeyIsForAllDataOrForNone) {
  database->ChangeEncryption(nullptr, Key("old"));
  // A and B stay below the file size limit of 100,000 bytes set further down, while C with its
  // 200,000 exceeds it.
  const std::vector<std::pair<const char*, std::string>> texts{{"A", std::string(10'000, 'a')},
                                                               {"B", std::string(10'000, 'b')},
                                                               {"C", std::string(200'000, 'c')}};
  for (const auto& [name, text] : texts) Add(Create(name, {kTypeText}), {text.c_str()});
  Table("A").GetKeys().ChangeKey(Key("old"),
                                 Key("new"));  // one that has the new key already keeps it
  database->Flush();

  // Some of the files get their new form; the old one of the next can't be kept aside.
  rlimit before{};
  getrlimit(RLIMIT_FSIZE, &before);
  rlimit limit = before;
  limit.rlim_cur = 100'000;
  // By default SIGXFSZ ends the process when a write passes the limit; ignored, the write fails
  // with an error that the database can report.
  std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &limit);
  const i32 error = CodeOf([&] { database->ChangeEncryption(Key("old"), Key("new")); });
  // Only the soft limit was lowered, so it can be raised again. That comes before the expectation
  // and the reopening, which must be able to write.
  setrlimit(RLIMIT_FSIZE, &before);
  EXPECT_NE(error, 0);

  // The first round shows that the failed change left the old key in force, then repeats the
  // change without the limit. The second round opens the result with the new key.
  for (const char* const key : {"old", "new"}) {
    Reopen(key);
    // A got the new key ahead of the database, so in the first round it has a key of its own and
    // must be given it before it can be read.
    if (*key == 'o') Table("A").GetKeys().UseKey(Key("new"));
    for (const auto& [name, text] : texts) {
      ASSERT_TRUE(Table(name).FirstRecord());
      EXPECT_TRUE(*Table(name).GetField(1)->GetString(300'000) == text.c_str()) << key << name;
    }
    if (*key == 'o') database->ChangeEncryption(Key("old"), Key("new"));
  }
}

TEST_F(ObjectDataBaseTest, IsCreatedWithKeys) {
  database = std::make_unique<OBL_DataBase>();
  // Set before Create, so that neither names nor values reach the file in plain form.
  database->SetEncryption(Key("data"));
  database->SetStructureEncryption(Key("structure"));
  database->Create(Path().c_str(), 4096, 1, 1);
  Add(Create("Things", {kTypeString}), {"hidden"});
  database = nullptr;
  const std::string content = ownFolder.ReadFiles().at("test.ydb");
  EXPECT_EQ(content.find("Things"), std::string::npos);
  EXPECT_EQ(content.find("hidden"), std::string::npos);
  EXPECT_EQ(ErrorOfOpen(), kErrorWrongStructureEncryptionKey);
  ASSERT_EQ(ErrorOfOpen(nullptr, "data", "structure"), 0);
  EXPECT_EQ(Rows(Table("Things")), Rows_{"hidden"});
}

// --- Several databases, and files that can't be written

TEST_F(ObjectDataBaseTest, OnlyTheCurrentDataBaseLeavesNone) {
  auto second = std::make_unique<OBL_DataBase>();
  EXPECT_EQ(CurrentDataBase, second.get());
  // The second database became current when it was made, so destroying the first must leave the
  // pointer alone; destroying the second then clears it.
  database = nullptr;
  EXPECT_EQ(CurrentDataBase, second.get());
  second = nullptr;
  EXPECT_EQ(CurrentDataBase, nullptr);
}

TEST_F(ObjectDataBaseTest, ReadOnlyFilesAreOnlyRead) {
  Object& things = Create("Things", {kTypeString});
  things.FindField("A")->SetFlag(kIndexed, true);
  Add(things, {"value"});
  database = nullptr;
  for (const auto& entry : std::filesystem::directory_iterator(folder)) {
    std::filesystem::permissions(entry.path(), std::filesystem::perms::owner_read);
  }
  const auto files = ownFolder.ReadFiles();
  Reopen();
  ASSERT_TRUE(database->IsReadOnly());
  EXPECT_EQ(Rows(Table("Things")), Rows_{"value"});
  EXPECT_EQ(Find(Table("Things"), "A", "value"), Found{1});
  // Refusals differ by call: null, record 0 or an error. SetName shows nothing by itself here; the
  // comparison of the files at the end covers it.
  EXPECT_EQ(database->CreateBaseObject("Other"), nullptr);
  EXPECT_EQ(Add(Table("Things"), {"x"}), 0u);
  Table("Things").SetName("Renamed");
  EXPECT_NE(CodeOf([&] { database->ChangeEncryption(nullptr, Key("k")); }), 0);
  database = nullptr;
  EXPECT_TRUE(ownFolder.ReadFiles() == files);
}

}  // namespace
