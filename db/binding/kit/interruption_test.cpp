// What a database keeps when the process, the machine or the disk fails at any moment.
#include <array>
#include <fstream>
#include <numeric>
#include <random>
#include <set>

#include "db/binding/kit/kit_test_support.h"
#include "db/binding/kit/watched_disk.h"
#include "db/kernel/object/object_pointer.h"

namespace {

using Files = DiskImage::Files;

// The "encryption" step sets this key, and OpenWithOrWithoutKey() tries it first, so both have to
// use the same one.
constexpr const char* kKey = "key";

// Statements of every kind, and what else changes a database.
struct Step {
  // Also a label: InterruptEverywhere() compares it with "encryption" and names the step in its
  // traces.
  std::string sql;  // or the name of the action
  std::function<void(YDK_DataBase&)> run;
  // When true, InterruptEverywhere() accepts nothing but the state after the step as soon as a
  // later one changes the disk. False claims less and suits a step that may fail or do nothing.
  bool saves = true;  // all that was done until its end
};

// Build() makes a small flushed database. A test then runs steps on it under a WatchedDisk, whose
// callback sees the disk changes and can refuse them by returning false. Files are put back as
// they would have been at some moment, and CheckLeft() opens them and compares the result with the
// states allowed there. States are compared as the text that Describe() makes of them.
class InterruptionTest : public KitTest {
 protected:
  InterruptionTest() : KitTest(platform::GetFolderInMemory()) {}

  // The lambda keeps the bare pointer, so the text must outlive the step, as a literal does.
  // RandomScript() composes its texts and therefore has a helper that captures a std::string.
  static Step Sql(const char* sql, bool saves) {
    return {sql, [sql](YDK_DataBase& database) { database.ExecuteSqlCommand(sql, {}); }, saves};
  }

  static YDK_Field& Field(YDK_DataBase& database, const char* table, const char* field) {
    return *database.FindBaseObject(table)->GetFieldByName(field);
  }

  // The order matters. Later steps need what earlier ones left: Person has to exist until its drop
  // near the end. RandomScript() takes steps by index: 1 is "flush", and 7 to 10 are "type",
  // "length", "flags" and "encryption". A step added before those shifts them.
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
           // The cast isn't checked. It holds since Build() declares Name as String(20), and no
           // step changes its type.
           static_cast<BF_STRING*>(Field(database, "Person", "Name").GetKernel())
               ->SetMaxLength(33, true);
         }},
        {"flags",
         [](YDK_DataBase& database) { Field(database, "Person", "Name").SetFlags(kIndexed); }},
        {"encryption",
         [](YDK_DataBase& database) { database.GetKernel().ChangeEncryption(nullptr, Key(kKey)); }},
        {"no flags",
         [](YDK_DataBase& database) {
           Field(database, "City", "Zip").GetKernel()->ClearFlag(kUnique, true);
         }},
        {"target",
         [](YDK_DataBase& database) {
           // Home is an ObjectPtr from Build(), which the unchecked cast relies on. Its target
           // moves from City to Person itself.
           static_cast<F_ObjectPTR*>(Field(database, "Person", "Home").GetKernel())
               ->SetTarget(database.FindBaseObject("Person")->GetKernel(), true);
         }},
        Sql("reindex database", true),
        Sql("drop table Person", true),
        Sql("compact", true),
    };
  }

  // Statements that fail, since a table or a field isn't there, are part of it.
  static std::vector<Step> RandomScript(u32 seed) {
    // The steps depend on nothing but the seed, so the seed shown in a trace brings a failing
    // script back.
    std::mt19937 random(seed);
    // Gives 0 to count - 1, and pick(2) serves as a coin toss. The count must not be 0, since it
    // is a divisor.
    const auto pick = [&random](u32 count) { return static_cast<int>(random() % count); };
    // Wraps a statement so that its errors are swallowed, except that of a full disk, which
    // FillDisk() has to see. The text is captured by value because the caller's string is gone
    // when the step runs.
    const auto sql = [](const std::string& text, bool saves) {
      return Step{text,
                  [text](YDK_DataBase& database) {
                    ErrorOfStatement([&] { database.ExecuteSqlCommand(text.c_str(), {}); });
                  },
                  saves};
    };
    std::vector<Step> steps;
    // Each round adds exactly one step, so a script has 12. Of these, the flushes alone are marked
    // as saving: any other step may fail or find nothing to do, and then the state after it
    // needn't be on the disk.
    for (int left = 12; left != 0; --left) {
      const std::string word = "W" + std::to_string(pick(20));
      const std::string number = std::to_string(pick(50));
      // One text in four can have up to 8999 characters, the others have at most 299. It can also
      // be empty.
      const std::string text(static_cast<size_t>(pick(pick(4) == 0 ? 9000 : 300)), 't');
      const std::string table = pick(2) ? "City" : "Extra";
      // Cases that share a body are more frequent: inserts into City or Extra come up 3 times in
      // 21, a flush once, for the 20 that has no case.
      switch (pick(21)) {
        case 0:
        case 1:
        case 2:
          steps.push_back(sql("insert into " + table + " (Name, Zip, Note) values ('" + word +
                                  "', " + number + ", '" + text + "')",
                              false));
          break;
        case 3:
          steps.push_back(sql("insert into Person (Name, Home) values ('" + word + "', 2)", false));
          break;
        case 4:
          steps.push_back(sql("delete from " + table + " where Zip < " + number, false));
          break;
        case 5:
          steps.push_back(sql("delete from Person where Name = 'Person1'", false));
          break;
        case 6:
          steps.push_back(sql("update City set Note = '" + text + "' where Zip > 2", false));
          break;
        case 7:
          steps.push_back(sql("update Person set Name = '" + word + "'", false));
          break;
        case 8:
          // Extra doesn't exist before this step, so statements that name it earlier fail, as does
          // creating it twice.
          steps.push_back(
              sql("create table Extra (Name VarChar(300) indexed, Zip Long, Note Text "
                  "compressed, Half Double method (Zip / 2) indexed)",
                  false));
          break;
        case 9:
          steps.push_back(sql("drop table " + table, false));
          break;
        case 10:
          steps.push_back(sql("alter table Person add " + word + " VarChar(100) indexed", false));
          break;
        case 11:
          // Later steps can't count on these fields any more. Those that look a field up
          // themselves test for null.
          steps.push_back(
              sql("alter table City drop " + std::string(pick(2) ? "Zip" : "Note"), false));
          break;
        case 12:
          steps.push_back(sql("compact", false));
          break;
        case 13:
          steps.push_back(sql(pick(2) ? "reindex database" : "defragment", false));
          break;
        case 14:
          // 7 + pick(4) selects "type", "length", "flags" or "encryption" from the fixed script.
          steps.push_back(Script()[static_cast<size_t>(7 + pick(4))]);
          // The fixed steps use tables and fields without testing for null, but here City or its
          // Zip may have been dropped. The capture copies the old function before the assignment
          // replaces it.
          steps.back().run = [run = steps.back().run](YDK_DataBase& database) {
            if (!database.FindBaseObject("City") || !database.FindBaseObject("Person")) return;
            if (database.FindBaseObject("City")->GetFieldByName("Zip") == nullptr) return;
            ErrorOfStatement([&] { run(database); });
          };
          // The fixed steps claim to save, but this one can return early or fail, and then nothing
          // would have been saved.
          steps.back().saves = false;
          break;
        case 15:
          // The segment size in parentheses becomes 200, 900 or 1600.
          steps.push_back(
              sql("create table Part (Name VarChar(50) indexed, Whole ObjectPtr "
                  "references City on delete cascade, Long Text(" +
                      std::to_string(pick(3) * 700 + 200) + ") words indexed)",
                  false));
          break;
        case 16:
        case 17:
          // Whole gets 1 to 4, the numbers of the cities that Build() inserts. The text can be
          // about 60,000 characters long and so spread over many segments.
          steps.push_back(sql("insert into Part values ('" + word + "', " +
                                  std::to_string(1 + pick(4)) + ", '" + LongText(pick(60'000)) +
                                  "')",
                              false));
          break;
        case 18:
          steps.push_back({"no encryption",
                           [](YDK_DataBase& database) {
                             // A database without the key may refuse this. Such an error is
                             // ignored, so the step can come at any place in a script.
                             ErrorOfStatement([&] {
                               database.GetKernel().ChangeEncryption(Key(kKey), nullptr);
                             });
                           },
                           false});
          break;
        case 19: {
          const bool isSet = pick(2);
          // kNullable is listed twice and so comes up in half of the cases.
          const u16 flag = std::array<u16, 4>{kNullable, kUnique, kIndexed, kNullable}[pick(4)];
          const char* const field = pick(2) ? "Name" : "Zip";
          // The sign in the label tells setting from clearing: the u16 is promoted to int before
          // it is negated.
          steps.push_back({"flag " + std::string(field) + std::to_string(isSet ? flag : -flag),
                           [=](YDK_DataBase& database) {
                             if (!database.FindBaseObject("City")) return;
                             YDK_Field* const kit =
                                 database.FindBaseObject("City")->GetFieldByName(field);
                             // Zip may have been dropped by an earlier step.
                             if (!kit) return;
                             ErrorOfStatement([&] {
                               if (isSet) {
                                 kit->GetKernel()->SetFlag(flag, true);
                               } else {
                                 kit->GetKernel()->ClearFlag(flag, true);
                               }
                             });
                           },
                           false});
          break;
        }
        default:
          // Step 1 of the fixed script is the flush. It keeps saves = true, which gives
          // InterruptEverywhere() points where one state alone is right.
          steps.push_back(Script()[1]);
          break;
      }
    }
    return steps;
  }

  // The text ends with a whole word and a space, so it can be up to 7 characters longer than
  // asked; length 0 gives an empty text. The numbers run 0, 7, 14 to 497, then 4, 11 and so on. As
  // 7 and 500 have no common divisor, 500 different words pass before the text repeats, after 3890
  // characters.
  static std::string LongText(int length) {
    std::string text;
    for (int i = 0; static_cast<int>(text.size()) < length; ++i) {
      text += "word" + std::to_string(i * 7 % 500) + " ";
    }
    return text;
  }

  // What a full disk refuses is told; other failures belong to the script.
  template <class Run>
  static void ErrorOfStatement(Run run) {
    // A disk-full error is thrown again so that FillDisk() notices that the step failed. Any other
    // error ends here.
    const i32 error = CodeOf(run);
    if (error == platform::kDiskFull) throw xFBL_Exception(error);
  }

  // Person i has age 30 + i and lives in City i, and the note of City i has 20 * i characters. So
  // "Age < 33" in the script finds Person1 and Person2, with 31 and 32. The final flush makes this
  // the saved state from which the tests start.
  void Build(u32 segmentSize = 1024, u8 storageMode = 4, u8 byteOrder = 0) {
    database->Create(Path().c_str(), segmentSize, storageMode, byteOrder);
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

  // The structure and all values. A table can stand elsewhere when it is opened again, and the
  // first search by a field makes its index.
  static std::string Describe(YDK_DataBase& database) {
    // A sorted set makes the text independent of the order in which the database lists its tables.
    std::set<std::string> tables;
    for (OBL_BaseObject* const table : database.GetKernel().GetBaseObjects()) {
      if (table->IsSystemObject()) continue;
      std::string text = std::string(table->GetName().View()) + "\n";
      for (FBL_BaseField* const field : table->GetFields()) {
        // kIndexed and kUniqueMark are masked out, since they may differ between two openings of
        // the same data. kUnique stays in the comparison.
        text += " " + std::string(field->GetName().View()) + ":" +
                std::to_string(field->GetTypeCode()) + "," +
                std::to_string(field->GetFlags() & ~(kUniqueMark | kIndexed)) + "," +
                std::to_string(field->GetMaxTextLength()) +
                (field->GetFiles().IsEncrypted() ? " encrypted" : "");
        // Null for fields of other kinds. The target is described by its name, which stays the
        // same when the table stands elsewhere.
        const auto* const pointer = dynamic_cast<const F_ObjectPTR*>(field);
        if (pointer && pointer->GetTarget()) text += pointer->GetTarget()->GetName().View();
      }
      // FirstRecord() and NextRecord() move the current record, and the fields read their values
      // from it. The number of the record is part of the text, so a record that comes back under
      // another number counts as a difference.
      for (bool more = table->FirstRecord(); more; more = table->NextRecord()) {
        text += "\n " + std::to_string(table->GetCurrentRecord());
        for (FBL_BaseField* const field : table->GetFields()) {
          const auto value = field->GetString(1000);
          text += " " + std::string(value ? value->View() : "-");
        }
      }
      tables.insert(text + "\n");
    }
    return std::accumulate(tables.begin(), tables.end(), std::string());
  }

  // Each index must find for a value the records that have it, also for those that it had before.
  static void CheckIndexes(YDK_DataBase& database, std::set<std::string>& words) {
    for (OBL_BaseObject* const table : database.GetKernel().GetBaseObjects()) {
      if (table->IsSystemObject()) continue;
      for (FBL_BaseField* const field : table->GetFields()) {
        // An index by words has no entry for a whole value, so the search below wouldn't fit it.
        if (!(field->GetFlags() & kIndexed) || (field->GetFlags() & kIndexByWords)) continue;
        const bool isNumber = !dynamic_cast<BF_STRING*>(field);
        std::map<std::string, std::vector<RecID>> expected;
        // Mere access creates an empty list: unless a record below turns out to have the word, the
        // search must find nothing. Number fields are asked for words of digits alone, so "7" is
        // tried on Zip, but "W7" isn't.
        for (const std::string& word : words) {
          if (!isNumber || word.find_first_not_of("0123456789") == word.npos) expected[word];
        }
        for (bool more = table->FirstRecord(); more; more = table->NextRecord()) {
          const auto value = field->GetString(1000);
          // NULL and empty values are not searched for.
          if (!value || value->IsEmpty()) continue;
          words.insert(value->CString());
          expected[value->CString()].push_back(table->GetCurrentRecord());
        }
        for (const auto& [value, records] : expected) {
          OBL_SearchSet search(table);
          // The value goes between the quotes as it is, so the scripts must not store one with an
          // apostrophe.
          search.GetGroup(1)->AddCondition(field, ("= '" + value + "'").c_str());
          ASSERT_EQ(Records(table->FindBySearchSet(search).get()), records)
              << table->GetName().View() << "." << field->GetName().View() << " = " << value;
        }
      }
    }
  }

  // An interrupted change of encryption can leave the files with or without the key. The key is
  // tried first. If it is refused as wrong, a new object, which never had a key, opens them. Other
  // errors fail the test.
  void OpenWithOrWithoutKey() {
    database = std::make_unique<YDK_DataBase>();
    database->GetKernel().SetEncryption(Key(kKey));
    const i32 error = CodeOf([&] { Open(); });
    if (error == 0) return;
    ASSERT_EQ(error, kErrorWrongEncryptionKey);
    database = std::make_unique<YDK_DataBase>();
    Open();
  }

  // Opens what was left. It must be one of these states, sound, and fit for further use.
  void CheckLeft(const std::set<std::string>& allowed) {
    // An ASSERT leaves just the function it stands in. Without this wrapper the check would go on
    // with a database that isn't open.
    ASSERT_NO_FATAL_FAILURE(OpenWithOrWithoutKey());
    const std::string found = Describe(*database);
    ASSERT_TRUE(allowed.contains(found)) << found << "-- instead of --\n" << *allowed.begin();
    FBL_String report;
    ASSERT_TRUE(database->GetKernel().Diagnose(report, true)) << report.View();
    ASSERT_NO_FATAL_FAILURE(CheckIndexes(*database, mWords));
    Run("create table Added (Name VarChar(10) indexed)");
    Run("insert into Added values ('x')");
    // A script may have dropped City, which is a valid state.
    if (database->FindBaseObject("City")) {
      Run("insert into City (Name) values ('New')");
      Run("delete from City where Name = 'New'");
    }
    ASSERT_EQ(Select("select Name from Added where Name = 'x'"), Rows{"x"});
    // Diagnosed again, since damage may show only after the new table and the changed records have
    // used free space and indexes.
    ASSERT_TRUE(database->GetKernel().Diagnose(report, true)) << report.View();
    database->Close();
  }

  // Here step is the index of the step that was running, or the number of steps for changes made
  // while closing.
  struct Moment {
    DiskChange change;
    size_t step;
  };

  // Runs the steps and notes what they do to the disk. states[i] is that before step i.
  std::vector<Moment> Record(const std::vector<Step>& steps, std::vector<std::string>& states) {
    std::vector<Moment> moments;
    size_t current = 0;
    WatchedDisk disk{folder, [&](const DiskChange& change) {
                       // The lambda reads the counter by reference, so a change belongs to the
                       // step that runs at that time. True lets the change happen.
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
    // Must be reset before the disk goes out of scope, or the pointer would dangle.
    watchedDisk = nullptr;
    return moments;
  }

  // Ends the process, or the power, before each of the changes that the steps make to the disk.
  // Returns how often.
  int InterruptEverywhere(const std::vector<Step>& steps, u32 seed) {
    // Taken before any step runs, so that applying the recorded changes one by one leads through
    // each moment of the disk.
    DiskImage image(ownFolder.ReadFiles());
    std::vector<std::string> states;
    const std::vector<Moment> moments = Record(steps, states);
    std::mt19937 random(seed);
    // States allowed when just the process ends: what it has written is still there.
    std::set<std::string> saved{states[0]};
    // Kept apart because a power cut can also lose writes that were not yet synced. Older states
    // stay allowed here until the log has been synced.
    std::set<std::string> afterPowerCut = saved;
    size_t current = 0;
    int number = 0;
    for (const auto& [change, step] : moments) {
      // Catches up with the steps that ended before this change, also those that changed nothing
      // on the disk. If step 3 saves, states[4] alone is allowed from the first change of a later
      // step on.
      for (; current < step; ++current) {
        if (steps[current].saves) saved = afterPowerCut = {states[current + 1]};
      }
      SCOPED_TRACE(testing::Message() << "change " << number << " in "
                                      << (step < steps.size() ? steps[step].sql : "close") << ": "
                                      << change.file << " " << change.kind << " " << change.offset);
      // A sync changes no content, so the files would be the same as at the check before.
      if (change.kind != DiskChange::kSync) {
        ownFolder.WriteFiles(image.GetFiles());
        CheckLeft(saved);
        ++number;
      }
      // About one moment in five is also tried as a power cut.
      if (!HasFatalFailure() && random() % 5 == 0) {
        SCOPED_TRACE("power cut");
        ownFolder.WriteFiles(image.AfterPowerCut([&] { return random() % 2 == 0; }));
        CheckLeft(afterPowerCut);
        ++number;
      }
      if (HasFatalFailure()) return number;

      // The undo log is emptied by writing its header: what was done until then is saved.
      const bool isLog = change.file == "test.ydb.undo";
      const bool isEmptying = isLog && change.kind == DiskChange::kWrite && change.offset == 0 &&
                              change.bytes.size() == 12;
      // The change isn't applied yet, so this holds from the next one on. The log can be emptied
      // before or after the step has done its work, so the states on both sides of it are allowed.
      // While closing, step equals steps.size(), and min() keeps the index at the last state.
      if (isEmptying) {
        saved = {states[step], states[std::min(step + 1, steps.size())]};
        // Adds to the set instead of replacing it: until the log is synced, a power cut can bring
        // its old content back, and with it the older state.
        afterPowerCut.insert(saved.begin(), saved.end());
      }
      if (isLog && change.kind == DiskChange::kSync) afterPowerCut = saved;
      // All plain text in the log is from this step then.
      const bool hadSecrets = step > 0 && step < steps.size() && steps[step - 1].saves &&
                              steps[step].sql == "encryption";
      // The image still has the log as it was just before the cut. City2 is a name that Build()
      // stored, so finding it would mean that the log held old values unencrypted.
      if (isLog && change.kind == DiskChange::kCut && hadSecrets) {
        EXPECT_EQ(image.GetFiles().at(change.file).find("City2"), std::string::npos);
      }
      // Comes last because the checks above look at the disk as it was before this change.
      image.Apply(change);
    }
    return number;
  }

  // From one write on the disk is full, until a step has failed. The database goes on, or says that
  // it can't and is as it was flushed when it is opened again. Returns whether a step has failed.
  bool FillDisk(const std::vector<Step>& steps, int failAt) {
    // Counts writes from 0 over all steps and flushes. With failAt = 5 the sixth write is the
    // first one refused.
    int writes = 0;
    bool isFull = false;
    bool hasFailed = false;
    WatchedDisk disk{folder, [&](const DiskChange& change) {
                       // The test is for equality, so the disk fills up once: after the flag has
                       // been reset, later writes succeed.
                       if (change.kind == DiskChange::kWrite && writes++ == failAt) isFull = true;
                       // A full disk refuses writes, but still allows files to be synced or cut.
                       return !isFull || change.kind != DiskChange::kWrite;
                     }};
    std::string saved = Describe(*database);
    for (const Step& step : steps) {
      watchedDisk = &disk;
      if (CodeOf([&] { step.run(*database); }) == platform::kDiskFull) {
        hasFailed = true;
        // There is room again before the flush below, which shows whether the database can go on
        // after the failed step.
        isFull = false;
      }
      const i32 error = CodeOf([&] { database->GetKernel().Flush(); });
      // Describing the database is not watched, so writes that it might cause are neither counted
      // nor refused.
      watchedDisk = nullptr;
      EXPECT_TRUE(error == 0 || error == platform::kDiskFull) << error;
      if (error == 0) saved = Describe(*database);
    }
    // Has to be taken before closing. It becomes the expected state if closing succeeds; otherwise
    // that of the last successful flush remains.
    const std::string last = Describe(*database);
    if (CodeOf([&] { database->Close(); }) == 0) saved = last;
    CheckLeft({saved});
    return hasFailed;
  }

  // Kept for the whole test, so that the words of one interruption are searched for after the next
  // ones.
  std::set<std::string> mWords;
};

TEST_F(InterruptionTest, TheLastFlushOutlivesTheProcessAndThePower) {
  Build();
  // The lower bound makes sure that the disk was really watched; without recorded changes the loop
  // would pass without checking anything.
  EXPECT_GT(InterruptEverywhere(Script(), 1), 300);
}

TEST_F(InterruptionTest, AFullDiskCostsNothingThatWasSaved) {
  Build();
  database->Close();
  const Files files = ownFolder.ReadFiles();
  bool hasFailed = true;
  // Moves the moment of failure on by one write per round, each time from the same files. It ends
  // with the first round in which no step met the full disk.
  for (int failAt = 0; hasFailed; ++failAt) {
    SCOPED_TRACE(failAt);
    ownFolder.WriteFiles(files);
    ASSERT_NO_FATAL_FAILURE(OpenWithOrWithoutKey());
    ASSERT_NO_FATAL_FAILURE(hasFailed = FillDisk(Script(), failAt));
  }
}

TEST_F(InterruptionTest, OpeningCanBeInterruptedToo) {
  Build();
  const std::string saved = Describe(*database);
  Run("delete from City where Zip < 4");
  Run("insert into City values ('Other', 9, 'another')");
  for (FBL_DataFile* const file :
       {database->GetKernel().GetDescriptionFile(), database->GetKernel().GetDataFile(),
        database->GetKernel().GetIndexFile(), database->GetKernel().GetBLOBFile()}) {
    // Writes out the four files one by one instead of flushing the database, so the unsaved
    // changes are in them while the log can still undo them.
    file->Flush();
  }
  // Read before closing, which would save the changes. These are the files of a process that was
  // killed.
  const Files killed = ownFolder.ReadFiles();
  database->Close();
  for (const bool isPowerCut : {false, true}) {
    std::mt19937 random(1);
    DiskImage image(killed);
    std::vector<DiskChange> changes;
    ownFolder.WriteFiles(killed);
    WatchedDisk disk{folder, [&](const DiskChange& change) {
                       changes.push_back(change);
                       return true;
                     }};
    watchedDisk = &disk;
    Open();
    database->Close();
    watchedDisk = nullptr;
    // Opening has to undo something here; with fewer changes the loop below would test little.
    EXPECT_GT(changes.size(), 10u);
    for (const DiskChange& change : changes) {
      SCOPED_TRACE(testing::Message()
                   << isPowerCut << change.file << " " << change.kind << " " << change.offset);
      ownFolder.WriteFiles(isPowerCut ? image.AfterPowerCut([&] { return random() % 2 == 0; })
                                      : image.GetFiles());
      // The deletion and the insertion were never saved, so no moment of opening or closing may
      // show them.
      ASSERT_NO_FATAL_FAILURE(CheckLeft({saved}));
      image.Apply(change);
    }
  }
}

// A full disk can't fill holes of the files. What is as it was flushed may lie in one.
TEST_F(InterruptionTest, GoingBackToTheLastFlushNeedsNoRoom) {
  Build();
  Run("insert into City values ('Ulm', 9, '" + LongText(9000) + "x')");
  database->GetKernel().Flush();
  const std::string saved = Describe(*database);
  Run("delete from City where Zip = 9");
  // The text has the same length as the deleted one and differs in its last character alone, so
  // much of what the log puts back may equal what the file already holds.
  Run("insert into City values ('Ulm', 9, '" + LongText(9000) + "y')");
  for (FBL_DataFile* const file :
       {database->GetKernel().GetDataFile(), database->GetKernel().GetBLOBFile()}) {
    file->Flush();
  }
  const Files killed = ownFolder.ReadFiles();
  database->Close();
  ownFolder.WriteFiles(killed);

  int refused = 0;
  WatchedDisk disk{folder, [&](const DiskChange& change) {
                     if (change.kind != DiskChange::kWrite) return true;
                     const std::string& file = killed.at(change.file);
                     constexpr size_t kUnit = 1024;
                     // Goes through the write in units of 1024 bytes, so one of 3000 bytes is
                     // compared as 1024, 1024 and 952. A single unit that is already in the file
                     // as it is to be written makes the disk refuse the whole write, as if that
                     // unit lay in a hole.
                     for (size_t at = 0; at < change.bytes.size(); at += kUnit) {
                       const std::string unit = change.bytes.substr(at, kUnit);
                       if (file.compare(change.offset + at, unit.size(), unit) != 0) continue;
                       ++refused;
                       return false;
                     }
                     return true;
                   }};
  watchedDisk = &disk;
  {
    // The block ends the life of the log before CheckLeft() opens the same files.
    FBL_UndoLog log({Path(), folder + "/test.dat", folder + "/test.ind", folder + "/test.blb"});
    EXPECT_TRUE(log.PlayBack());
  }
  watchedDisk = nullptr;
  // Without a refused write the test would have proved nothing.
  EXPECT_GT(refused, 0);
  CheckLeft({saved});
}

TEST_F(InterruptionTest, OpensWithoutRoomForALog) {
  Build();
  const std::string saved = Describe(*database);
  database->Close();
  bool isFull = true;
  // Just writes to the log are refused; the other files still have room.
  WatchedDisk disk{folder, [&isFull](const DiskChange& change) {
                     return !isFull || change.kind != DiskChange::kWrite ||
                            change.file != "test.ydb.undo";
                   }};
  watchedDisk = &disk;
  Open();
  // It doesn't matter whether the deletion itself fails. What counts is that closing reports the
  // full disk and the old state is found afterwards.
  CodeOf([this] { Run("delete from City where Zip = 1"); });
  EXPECT_EQ(CodeOf([this] { database->Close(); }), platform::kDiskFull);
  Open();
  EXPECT_EQ(Describe(*database), saved);
  isFull = false;
  Run("delete from City where Zip = 1");
  const std::string changed = Describe(*database);
  database->Close();
  watchedDisk = nullptr;
  EXPECT_NE(changed, saved);
  CheckLeft({changed});
}

TEST_F(InterruptionTest, NothingMoreIsChangedUntilThereIsRoom) {
  Build();
  Run("delete from City where Zip = 1");
  const std::string changed = Describe(*database);
  bool isFull = true;
  WatchedDisk disk{folder, [&isFull](const DiskChange& change) {
                     return !isFull || change.kind != DiskChange::kWrite;
                   }};
  watchedDisk = &disk;
  EXPECT_EQ(CodeOf([this] { database->GetKernel().Flush(); }), platform::kDiskFull);
  // After the failed flush a further change is refused as well, and the description below shows
  // that nothing of it was done.
  EXPECT_EQ(CodeOf([this] { Run("delete from City where Zip = 2"); }), platform::kDiskFull);
  EXPECT_EQ(Describe(*database), changed);
  isFull = false;
  Run("insert into City values ('Ulm', 9, 'a note')");
  const std::string added = Describe(*database);
  EXPECT_NE(added, changed);
  // Read while the database is open and without another flush: the insertion must have reached the
  // files by itself.
  const Files killed = ownFolder.ReadFiles();
  database->Close();
  watchedDisk = nullptr;
  ownFolder.WriteFiles(killed);
  CheckLeft({added});
}

TEST_F(InterruptionTest, AFullDiskStopsNoUpdateHalfway) {
  Build();
  const std::string saved = Describe(*database);
  // Changes two fields of Person1, so an update that stopped halfway would show the new name with
  // the old age.
  const auto update = [this] { Run("update Person set Name = 'Ann', Age = 40 where Age = 31"); };
  WatchedDisk disk{folder,
                   [](const DiskChange& change) { return change.kind != DiskChange::kWrite; }};
  watchedDisk = &disk;
  EXPECT_EQ(CodeOf(update), platform::kDiskFull);
  watchedDisk = nullptr;
  const std::string left = Describe(*database);
  update();
  // If the first attempt did everything, the second finds nobody of age 31 and changes nothing, so
  // both descriptions agree. Otherwise the record must be as it was saved. A mixture equals
  // neither.
  EXPECT_TRUE(left == saved || left == Describe(*database)) << left;
}

TEST_F(InterruptionTest, ClosingKeepsTheLastFlushWhenNothingCanBeWritten) {
  Build();
  const std::string saved = Describe(*database);
  Run("delete from City where Zip = 1");
  WatchedDisk disk{folder,
                   [](const DiskChange& change) { return change.kind != DiskChange::kWrite; }};
  watchedDisk = &disk;
  EXPECT_EQ(CodeOf([this] { database->Close(); }), platform::kDiskFull);
  watchedDisk = nullptr;
  CheckLeft({saved});
}

// The system forgets what it couldn't bring to the disk: asked again, it reports success.
TEST_F(InterruptionTest, WhatDidntReachTheDiskIsntCalledSaved) {
  Build();
  const std::string saved = Describe(*database);
  database->Close();
  const Files files = ownFolder.ReadFiles();
  for (const bool isLog : {false, true}) {
    SCOPED_TRACE(isLog);
    ownFolder.WriteFiles(files);
    Open();
    Run("delete from City where Zip = 1");
    const std::string changed = Describe(*database);
    // For test.dat the very first sync fails. For the log it is the first one after a write of 12
    // bytes.
    bool isNext = !isLog;  // the log is emptied by writing its header
    WatchedDisk disk{folder, [&](const DiskChange& change) {
                       if (change.file != (isLog ? "test.ydb.undo" : "test.dat")) return true;
                       isNext = isNext || change.bytes.size() == 12;
                       // exchange() disarms the flag, so one sync fails and later ones succeed, as
                       // a system that has forgotten the error would report.
                       return change.kind != DiskChange::kSync || !std::exchange(isNext, false);
                     }};
    watchedDisk = &disk;
    // The second flush, the deletion and closing must fail too, although the disk reports success
    // by then.
    EXPECT_NE(CodeOf([this] { database->GetKernel().Flush(); }), 0);
    EXPECT_NE(CodeOf([this] { database->GetKernel().Flush(); }), 0);
    EXPECT_NE(CodeOf([this] { Run("delete from City where Zip = 2"); }), 0);
    EXPECT_NE(CodeOf([this] { database->Close(); }), 0);
    watchedDisk = nullptr;
    // When test.dat couldn't be synced, the log is still full and opening goes back. When the
    // log's own sync failed, its empty header was already written, so the change stays.
    ASSERT_NO_FATAL_FAILURE(CheckLeft({isLog ? changed : saved}));
  }
}

// Takes minutes: --gtest_also_run_disabled_tests --gtest_filter=*DISABLED*
TEST_F(InterruptionTest, DISABLED_ThousandsOfTimes) {
  int interruptions = 0;
  int fullDisks = 0;
  for (u32 seed = 1; interruptions < 10'000 || fullDisks < 1'000; ++seed) {
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    database = std::make_unique<YDK_DataBase>();
    // Segments have 1024, 2048 or 4096 bytes, the storage mode runs from 1 to 8, and each fifth
    // seed has the other byte order. As 3, 8 and 5 have no common divisor, the combinations repeat
    // after 120 seeds.
    Build(1024 << seed % 3, static_cast<u8>(1 + seed % 8), seed % 5 == 0 ? 1 : 0);
    database->Close();
    const Files files = ownFolder.ReadFiles();
    Open();
    const std::vector<Step> steps = RandomScript(seed);
    interruptions += InterruptEverywhere(steps, seed);
    ASSERT_FALSE(HasFailure());
    bool hasFailed = true;
    // Tries every seventh write to save time. The first one depends on the seed, so seven seeds in
    // a row cover all seven offsets, though with different scripts.
    for (int failAt = static_cast<int>(seed % 7); hasFailed; failAt += 7) {
      SCOPED_TRACE(failAt);
      ownFolder.WriteFiles(files);
      ASSERT_NO_FATAL_FAILURE(OpenWithOrWithoutKey());
      hasFailed = FillDisk(steps, failAt);
      fullDisks += hasFailed;
      ASSERT_FALSE(HasFailure());
    }
    std::printf("%d interruptions, %d full disks\n", interruptions, fullDisks);
    // Shows the progress at once even when the output goes to a file or a pipe.
    std::fflush(stdout);
  }
}

}  // namespace
