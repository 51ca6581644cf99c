// Databases after something went wrong: damaged files, and processes that were killed.
#include <fstream>
#include <random>

#include "db/kernel/object/crash_test_support.h"
#include "db/kernel/object/object_pointer.h"
#include "db/kernel/object/sort_order.h"

namespace {

using Files = platform::TemporaryFolder::Files;

// Damage is done to copies in memory: Build returns the files of a closed database, a test changes
// them and writes them back, and OpenAndExercise has to end in results or error numbers, not in a
// crash.
class DamageTest : public ObjectTest {
 protected:
  // A database with something of everything.
  Files Build(u8 mode, const char* word) {
    database = std::make_unique<OBL_DataBase>();
    database->Create(Path().c_str(), 1024, mode, 2);
    Object& city = Create("City", {kTypeVarChar, kTypeText, kTypeBLOB});
    city.FindField("A")->SetFlag(kIndexed | kUnique, true);
    Object& person = Create("Person", {kTypeString, kTypeLong}, &city, Object::kOneChild);
    person.FindField("E")->SetFlag(kIndexed | kNullable, true);
    Object::FieldSettings settings;
    settings.target = &city;
    settings.control = OBL_Link::kCascade;
    person.CreateField("F", kTypeObjectPtr, settings);
    // Each record also makes a City record of the same number, so the pointer in F leads to the
    // record's own City part. WhatWasFlushedOutlivesTheProcess counts on the text length of i *
    // 100.
    for (int i = 1; i <= 20; ++i) {
      const std::string name = word + std::to_string(i);
      const std::string text(static_cast<size_t>(i) * 100, 'x');
      const std::string number = std::to_string(i);
      Add(person, {name.c_str(), text.c_str(), "01 02 03", word, number.c_str(), number.c_str()});
    }
    database = nullptr;
    return ownFolder.ReadFiles();
  }

  // Uses all that a database can do; what fails has to say so by its number.
  void Exercise() {
    FBL_String report;
    // Each step has a CodeOf of its own, so that a failure in one doesn't keep the next from
    // running.
    CodeOf([&] { database->Diagnose(report, true); });
    for (const char* const name : {"City", "Person"}) {
      Object* const object = database->FindBaseObject(name);
      if (!object) continue;
      CodeOf([&] { Rows(*object); });
      for (FBL_BaseField* const field : object->GetFields()) {
        CodeOf([&] { Find(*object, field->GetName().CString(), "> 10"); });
        CodeOf([&] { SortRecords(*object, object->GetAllRecords(), {{field}}); });
      }
      CodeOf([&] {
        object->SetBlank();
        for (FBL_BaseField* const field : object->GetFields()) field->SetFromText("100");
        object->AddRecord();
        object->FirstRecord();
        for (FBL_BaseField* const field : object->GetFields()) field->SetFromText("7");
        object->UpdateRecord();
      });
      CodeOf([&] { object->LastRecord() && object->DeleteRecord(); });
    }
    CodeOf([&] { database->ReindexAll(); });
    CodeOf([&] { Create("Added", {kTypeLong, kTypeVarChar}); });
    CodeOf([&] { database->Defragment(); });
    CodeOf([&] { database->Close(); });
  }

  void OpenAndExercise() {
    database = std::make_unique<OBL_DataBase>();
    if (CodeOf([&] { database->Open(Path().c_str(), nullptr); }) == 0) Exercise();
    database = nullptr;
  }
};

TEST_F(DamageTest, DamagedFilesGiveErrorNumbers) {
  // The fixed seed draws the same numbers in each run of the test, so a failure can be repeated.
  std::mt19937 random(1);
  for (const u8 mode : {u8{4}, u8{1}}) {
    const Files whole = Build(mode, "a");
    for (int run = 0; run < 12; ++run) {
      SCOPED_TRACE(testing::Message() << "mode " << int{mode} << ", run " << run);
      Files files = whole;
      auto damaged = files.begin();
      std::advance(damaged, random() % files.size());
      std::string& content = damaged->second;
      // About one run in five cuts the file short, down to nothing at worst; the others overwrite
      // 1 to 8 bytes, where a place may come up twice.
      if (random() % 5 == 0) {
        content.resize(random() % content.size());
      } else {
        for (u32 left = 1 + random() % 8; left != 0; --left) {
          content[random() % content.size()] = static_cast<char>(random());
        }
      }
      ownFolder.WriteFiles(files);
      OpenAndExercise();
    }
  }
}

// The files are whole, but what they say makes no sense.
TEST_F(DamageTest, WrongItemsGiveErrorNumbers) {
  std::mt19937 random(1);
  const Files whole = Build(1, "a");
  for (int run = 0; run < 15; ++run) {
    SCOPED_TRACE(run);
    ownFolder.WriteFiles(whole);
    Reopen();
    OBL_SysItem& items = *database->GetSysItems();
    for (u32 left = 1 + random() % 3; left != 0; --left) {
      // A column of one row gets the value that another row has there.
      FBL_BaseField& column = *items.GetField(static_cast<u16>("\1\2\2\2\4"[random() % 5]));
      const u32 count = items.GetRecordCount();
      items.GoToRecord(1 + random() % count);
      const auto value = column.GetString(100);
      // Without a value in the first row, or when the second can't be reached, the change is
      // skipped, so a run can make fewer changes than it drew.
      if (!value || !items.GoToRecord(1 + random() % count)) continue;
      column.SetFromText(value->CString());
      items.UpdateRecord();
    }
    // The database is still open here; the assignment in OpenAndExercise destroys it before the
    // changed files are opened again.
    OpenAndExercise();
  }
}

TEST_F(DamageTest, MissingAndExchangedFilesAreNoticed) {
  const Files other = Build(4, "b");
  const Files whole = Build(4, "a");
  for (const auto& [name, content] : whole) {
    SCOPED_TRACE(name);
    Files files = whole;
    files.erase(name);
    ownFolder.WriteFiles(files);
    database = std::make_unique<OBL_DataBase>();
    const i32 error = CodeOf([&] { database->Open(Path().c_str(), nullptr); });
    if (name == "test.ind") {  // it is made anew
      EXPECT_EQ(error, 0);
      EXPECT_EQ(Find(Table("City"), "A", "a7"), std::vector<RecID>{7});
    } else if (name != "test.blb") {
      EXPECT_NE(error, 0);
    }
    // A missing test.blb may or may not be refused; if the database opens, it has to stand
    // Exercise without that file.
    if (error == 0) Exercise();
    database = nullptr;
    files[name] = other.at(name);
    ownFolder.WriteFiles(files);
    OpenAndExercise();
  }
}

TEST_F(DamageTest, WhatWasFlushedOutlivesTheProcess) {
  const Files whole = Build(4, "a");
  // Beside the folder, not in it, so that rewriting the database's files leaves it alone.
  const std::string journal = folder + "-journal";
  for (u32 time = 3000; time < 200'000; time += time / 2) {
    SCOPED_TRACE(time);
    ownFolder.WriteFiles(whole);
    // Build stored 20 records, so 20 is the right count when the process dies before its first
    // flush.
    std::ofstream(journal) << 20 << '\n';
    KillAfter(time, [&] {
      Reopen();
      for (int i = 21; i < 1000; ++i) {
        const std::string name = "a" + std::to_string(i);
        const std::string text(static_cast<size_t>(i) * 37 % 3000 + 1, 'y');
        Add(Table("Person"), {name.c_str(), text.c_str(), "", "later", name.c_str() + 1});
        if (i % 7 != 0) continue;
        if (i % 3 == 0) Create(name.c_str(), {kTypeString});
        database->Flush();
        // Written only after Flush returned, so a kill between the two leaves the journal too low,
        // never too high. The stream ends with the statement, which hands the number to the system
        // before the next record.
        std::ofstream(journal, std::ios::app) << i << '\n';
      }
    });
    int flushed = 0;
    // Reading past the last number fails without changing flushed, so that number remains.
    for (std::ifstream lines(journal); lines >> flushed;) {
    }
    Reopen();
    Object& person = Table("Person");
    for (RecID i = 1; i <= static_cast<RecID>(flushed); ++i) {
      ASSERT_TRUE(person.GoToRecord(i)) << i << " of " << flushed;
      const std::string name = "a" + std::to_string(i);
      ASSERT_EQ(*person.GetField(1)->GetString(100), name.c_str());
      // The first 20 lengths come from Build, the rest from the killed process: 100 gives 3700 %
      // 3000 + 1 = 701.
      const u32 length = i <= 20 ? i * 100 : i * 37 % 3000 + 1;
      ASSERT_EQ(person.GetField(2)->GetString(100'000)->Length(), length);
      const auto found = Table("City").GetField(1)->FindValueSorted(name.c_str());
      ASSERT_EQ(Records(found.get()), std::vector<RecID>{i});
      // An object was created where i divides by both 7 and 3, before the flush of the same i:
      // a21, a42 and so on.
      if (i > 20 && i % 21 == 0) {
        ASSERT_NE(database->FindBaseObject(name.c_str()), nullptr);
      }
    }
    EXPECT_NE(Add(person, {"new"}), 0u);
    database = nullptr;
  }
  std::filesystem::remove(journal);
}

}  // namespace
