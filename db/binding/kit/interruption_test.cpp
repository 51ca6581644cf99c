// What a database keeps when the process, the machine or the disk fails at any moment.
#include <fstream>
#include <random>
#include <set>

#include "kit/kit_test_support.h"
#include "kit/watched_disk.h"

namespace {

using Files = DiskImage::Files;

constexpr const char* kKey = "key";

// Statements of every kind, and what else changes a database.
struct Step {
  std::string sql;  // or the name of the action
  std::function<void(YDK_DataBase&)> run;
  bool saves = true;  // all that was done until then, and itself
};

class InterruptionTest : public KitTest {
 protected:
  InterruptionTest() {
    const bool hasMemory = std::filesystem::is_directory("/dev/shm");
    std::string made = (hasMemory ? "/dev/shm/" : platform::GetTemporaryFolder()) + "diskXXXXXX";
    if (mkdtemp(made.data()) == nullptr) std::abort();
    std::filesystem::remove_all(folder);
    folder = made;
  }

  static Step Sql(const char* sql, bool saves) {
    return {sql, [sql](YDK_DataBase& database) { database.ExecuteSqlCommand(sql, {}); }, saves};
  }

  static YDK_Field& Field(YDK_DataBase& database, const char* table, const char* field) {
    return *database.FindBaseObject(table)->GetFieldByName(field);
  }

  static std::vector<Step> Script() {
    return {
        Sql("insert into City values ('Ulm', 7, 'a note of some length')", false),
        {"flush", [](YDK_DataBase& database) { database.GetKernel().Flush(); }},
        Sql("delete from City where Zip = 1", false),
        Sql("update Person set Name = 'Zoe' where Age < 33", true),
        Sql("insert into City values ('Bonn', 8, 'another one')", false),
        Sql("alter table City add Size Long indexed", true),
        Sql("alter table Person drop Age", true),
        {"type",
         [](YDK_DataBase& database) {
           database.FindBaseObject("City")->ChangeType(Field(database, "City", "Zip"), kTypeString,
                                                       10);
         }},
        {"length",
         [](YDK_DataBase& database) {
           static_cast<BF_STRING*>(Field(database, "Person", "Name").GetKernel())
               ->SetMaxLength(33, true);
         }},
        {"flags",
         [](YDK_DataBase& database) { Field(database, "Person", "Name").SetFlags(kIndexed); }},
        {"encryption",
         [](YDK_DataBase& database) { database.GetKernel().ChangeEncryption(nullptr, Key(kKey)); }},
        Sql("reindex database", true),
        Sql("drop table Person", true),
        Sql("compact", true),
    };
  }

  void Build() {
    database->Create(Path().c_str(), 1024, 4, 0);
    Run("create table City (Name VarChar(40) indexed, Zip Long unique, Note Text)");
    Run("create table Person (Name String(20), Age Short indexed, Home ObjectPtr references City)");
    for (int i = 1; i <= 4; ++i) {
      const std::string number = std::to_string(i);
      Run("insert into City values ('City" + number + "', " + number + ", '" +
          std::string(i * 20, 'n') + "')");
      Run("insert into Person values ('Person" + number + "', 3" + number + ", " + number + ")");
    }
    database->GetKernel().Flush();
  }

  // The structure and all values.
  static std::string Describe(YDK_DataBase& database) {
    std::string text;
    for (OBL_BaseObject* const table : database.GetKernel().GetBaseObjects()) {
      if (table->IsSystemObject()) continue;
      text += std::string(table->GetName().View()) + "\n";
      for (FBL_BaseField* const field : table->GetFields()) {
        text += " " + std::string(field->GetName().View()) + ":" +
                std::to_string(field->GetTypeCode()) + "," +
                std::to_string(field->GetFlags() & ~kUniqueMark) + "," +
                std::to_string(field->GetMaxTextLength()) +
                (field->IsEncrypted() ? " encrypted" : "");
      }
      for (bool more = table->FirstRecord(); more; more = table->NextRecord()) {
        text += "\n " + std::to_string(table->GetCurrentRecord());
        for (FBL_BaseField* const field : table->GetFields()) {
          const auto value = field->GetString(1000);
          text += " " + std::string(value ? value->View() : "-");
        }
      }
      text += "\n";
    }
    return text;
  }

  // Each index must find for a value the records that have it, also for those that it had before.
  static void CheckIndexes(YDK_DataBase& database, std::set<std::string>& words) {
    for (OBL_BaseObject* const table : database.GetKernel().GetBaseObjects()) {
      if (table->IsSystemObject()) continue;
      for (FBL_BaseField* const field : table->GetFields()) {
        if (!(field->GetFlags() & kIndexed)) continue;
        const bool isNumber = !dynamic_cast<BF_STRING*>(field);
        std::map<std::string, std::vector<RecID>> expected;
        for (const std::string& word : words) {
          if (!isNumber || word.find_first_not_of("0123456789") == word.npos) expected[word];
        }
        for (bool more = table->FirstRecord(); more; more = table->NextRecord()) {
          const auto value = field->GetString(1000);
          if (!value || value->IsEmpty()) continue;
          words.insert(value->CString());
          expected[value->CString()].push_back(table->GetCurrentRecord());
        }
        for (const auto& [value, records] : expected) {
          OBL_SearchSet search(table);
          search.GetGroup(1)->AddCondition(field, value.c_str());
          ASSERT_EQ(Records(table->FindBySearchSet(search).get()), records)
              << table->GetName().View() << "." << field->GetName().View() << " = " << value;
        }
      }
    }
  }

  void WriteFiles(const Files& files) {
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
      if (!files.contains(entry.path().filename())) std::filesystem::remove(entry.path());
    }
    for (const auto& [name, content] : files) {
      std::ofstream(folder + "/" + name, std::ios::binary) << content;
    }
  }

  Files ReadFiles() const {
    Files files;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
      std::ifstream file(entry.path(), std::ios::binary);
      files[entry.path().filename()].assign(std::istreambuf_iterator<char>(file), {});
    }
    return files;
  }

  void OpenWithOrWithoutKey() {
    database = std::make_unique<YDK_DataBase>();
    database->GetKernel().SetEncryption(Key(kKey));
    const i32 error = ErrorOf([&] { Open(); });
    if (error == 0) return;
    ASSERT_EQ(error, kErrorWrongEncryptionKey);
    database = std::make_unique<YDK_DataBase>();
    Open();
  }

  // Opens what was left. It must be one of these states, sound, and fit for further use.
  void CheckLeft(const std::set<std::string>& allowed) {
    ASSERT_NO_FATAL_FAILURE(OpenWithOrWithoutKey());
    const std::string found = Describe(*database);
    ASSERT_TRUE(allowed.contains(found)) << found << "-- instead of --\n" << *allowed.begin();
    FBL_String report;
    ASSERT_TRUE(database->GetKernel().Diagnose(report, true)) << report.View();
    ASSERT_NO_FATAL_FAILURE(CheckIndexes(*database, mWords));
    Run("insert into City (Name) values ('New')");
    Run("create table Added (Name VarChar(10) indexed)");
    Run("insert into Added values ('x')");
    Run("delete from City where Name = 'New'");
    ASSERT_NO_FATAL_FAILURE(CheckIndexes(*database, mWords));
    ASSERT_TRUE(database->GetKernel().Diagnose(report, true)) << report.View();
    database->Close();
  }

  struct Moment {
    DiskChange change;
    size_t step;
  };

  // Runs the steps and notes what they do to the disk. states[i] is that before step i.
  std::vector<Moment> Record(const std::vector<Step>& steps, std::vector<std::string>& states) {
    std::vector<Moment> moments;
    size_t current = 0;
    WatchedDisk disk{folder, [&](const DiskChange& change) {
                       moments.push_back({change, current});
                       return true;
                     }};
    watchedDisk = &disk;
    for (; current < steps.size(); ++current) {
      states.push_back(Describe(*database));
      steps[current].run(*database);
    }
    states.push_back(Describe(*database));
    database->Close();
    watchedDisk = nullptr;
    return moments;
  }

  // What may be found after an end within a step: what was saved, and what the step saves.
  static std::set<std::string> Allowed(const std::vector<Step>& steps,
                                       const std::vector<std::string>& states, size_t step) {
    size_t saved = step;
    while (saved != 0 && !steps[saved - 1].saves) --saved;
    std::set<std::string> allowed{states[saved]};
    const bool saves = step == steps.size() || steps[step].saves;
    if (saves) allowed.insert({states[step], states[std::min(step + 1, steps.size())]});
    return allowed;
  }

  std::set<std::string> mWords;
};

TEST_F(InterruptionTest, TheLastFlushOutlivesTheProcessAndThePower) {
  Build();
  DiskImage image(ReadFiles());
  const std::vector<Step> steps = Script();
  std::vector<std::string> states;
  const std::vector<Moment> moments = Record(steps, states);
  std::mt19937 random(1);
  int number = 0;
  for (const auto& [change, step] : moments) {
    SCOPED_TRACE(testing::Message() << "change " << number << ", step " << step << ", "
                                    << (step < steps.size() ? steps[step].sql : "close") << ", "
                                    << change.file << " " << change.kind << " " << change.offset);
    if (change.kind != DiskChange::kSync) {
      WriteFiles(image.GetFiles());
      ASSERT_NO_FATAL_FAILURE(CheckLeft(Allowed(steps, states, step)));
    }
    if (++number % 5 == 0) {
      SCOPED_TRACE("power cut");
      WriteFiles(image.AfterPowerCut([&] { return random() % 2 == 0; }));
      ASSERT_NO_FATAL_FAILURE(CheckLeft(Allowed(steps, states, step)));
    }
    image.Apply(change);
  }
}

// One step or more fail; then there is room again. The database goes on, or says that it can't and
// is as it was flushed when it is opened again.
TEST_F(InterruptionTest, AFullDiskCostsNothingThatWasSaved) {
  Build();
  database->Close();
  const Files files = ReadFiles();
  const std::vector<Step> steps = Script();
  bool hasFailed = true;
  for (int failAt = 0; hasFailed; failAt += 1 + failAt / 8) {
    SCOPED_TRACE(failAt);
    WriteFiles(files);
    ASSERT_NO_FATAL_FAILURE(OpenWithOrWithoutKey());
    int writes = 0;
    bool isFull = false;
    WatchedDisk disk{folder, [&](const DiskChange& change) {
                       if (change.kind == DiskChange::kWrite && writes++ == failAt) isFull = true;
                       return !isFull;
                     }};
    std::string saved = Describe(*database);
    watchedDisk = &disk;
    hasFailed = false;
    for (const Step& step : steps) {
      const std::string before = Describe(*database);
      const i32 error = ErrorOf([&] { step.run(*database); });
      if (error != 0) {
        ASSERT_TRUE(hasFailed || error == platform::kDiskFull) << step.sql << " " << error;
        hasFailed = true;
        isFull = false;
      }
      if (ErrorOf([&] { database->GetKernel().Flush(); }) == 0) saved = Describe(*database);
    }
    watchedDisk = nullptr;
    ErrorOf([&] { database->Close(); });
    ASSERT_NO_FATAL_FAILURE(CheckLeft({saved}));
  }
}

}  // namespace
