/*
 * Snapshots of a folder stand in for a process that was killed. The fixture stores one set of
 * files as a clean close leaves them and one taken between writing the data file and the
 * database's flush. Each test puts files into the folder, damaged, mixed or linked as it needs,
 * opens the database and looks at the error code, at the text it reads and at the files left
 * behind. A replaced system clock lets the last test pass a minute without waiting.
 */
#include "db/kernel/storage/undo_log.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>
#include <zlib.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <random>

#include "db/kernel/storage/cache.h"
#include "db/kernel/storage/database.h"
#include "db/kernel/storage/error_code.h"
#include "platform/temporary_folder.h"

// Added to every clock reading of the whole process, so a test that changes it has to set it back
// to 0.
static int secondsAhead = 0;

// Stands in for that of the system's library.
extern "C" __attribute__((visibility("default"))) int clock_gettime(clockid_t clock,
                                                                    timespec* time) noexcept {
  // The system call is made directly, because calling clock_gettime here would end up in this
  // function again.
  const int result = static_cast<int>(syscall(SYS_clock_gettime64, clock, time));
  time->tv_sec += secondsAhead;
  return result;
}

namespace {

namespace fs = std::filesystem;

// A database without tables of its own: the hooks for items and system tables do nothing, so the
// tests see only what they write themselves.
class PlainDatabase : public FBL_DataBase {
 public:
  // Close can throw, as it does after a refused change. An exception that left a destructor would
  // end the whole test program.
  ~PlainDatabase() override {
    try {
      Close();
    } catch (const xFBL_Exception&) {
    }
  }

 protected:
  void LoadItems() override {}
  void SaveItems() override {}
  void OpenSystemTables(bool) override {}
};

class UndoLogTest : public testing::Test {
 protected:
  using Files = platform::TemporaryFolder::Files;

  // Makes both snapshots. mClosed holds "flushed" and no log. mKilled has "changed" in the data
  // file while the log still holds what is needed to return to "flushed".
  UndoLogTest() {
    InitCaches(1);
    mDatabase = std::make_unique<PlainDatabase>();
    mDatabase->Create(Path().c_str(), 1024, 4, 0);
    Write("flushed");
    mDatabase->Close();
    mClosed = mOwnFolder.ReadFiles();

    mDatabase->Open(Path().c_str(), nullptr);
    Write("changed");
    mDatabase->GetDataFile()->Flush();  // written, but not saved
    mKilled = mOwnFolder.ReadFiles();
    // The folder itself goes on to a complete flush, so a test that opens it without restoring a
    // snapshot finds "changed".
    mDatabase->Flush();
    mDatabase->Close();
  }
  // The database goes first, since its destructor still closes files and the caches must exist
  // until then. Left to the members' own destruction, it would outlive FreeCaches.
  ~UndoLogTest() override {
    mDatabase.reset();
    FreeCaches();
  }

  std::string Path() const { return mFolder + "/test.ydb"; }

  // Writes the text over and over into two embedded files. The texts used are seven letters long,
  // so 715 copies make 5005 bytes, which is more than one block of 1024 and leaves several to be
  // undone.
  void Write(const std::string& text) {
    for (const u32 word : {1u, 2u}) {
      FBL_EmbededFile file(*mDatabase->GetDataFile(), {word, kKindTable, 0});
      file.Create();
      const FBL_OpenedFile opened(file);
      std::string content;
      while (content.size() < 5000) content += text;
      file.Write(content.data(), static_cast<u32>(content.size()));
    }
  }

  // Position 3500 is 500 times 7, the start of a copy, so exactly one whole text comes back. A
  // text of another length would be read out of step.
  std::string Read() {
    FBL_EmbededFile file(*mDatabase->GetDataFile(), {2, kKindTable, 0});
    const FBL_OpenedFile opened(file);
    std::string text(7, ' ');
    file.SetPosition(3500);
    file.Read(text.data(), 7);
    return text;
  }

  // Gives 0 for success and otherwise the number of the error, so that tests can compare failures
  // like values.
  i32 Open() {
    return CodeOf([this] { mDatabase->Open(Path().c_str(), nullptr); });
  }

  // Declared before mFolder, which is initialized from it, and before mDatabase, so the folder
  // outlives the database that has files in it.
  const platform::TemporaryFolder mOwnFolder;
  const std::string mFolder = mOwnFolder.Path();
  std::unique_ptr<PlainDatabase> mDatabase;
  Files mClosed;
  Files mKilled;
  static constexpr const char* kLog = "test.ydb.undo";
};

TEST_F(UndoLogTest, TakesTheContainersBackToTheLastFlush) {
  EXPECT_FALSE(mClosed.contains(kLog));
  ASSERT_TRUE(mKilled.contains(kLog));
  EXPECT_EQ(Open(), 0);
  EXPECT_EQ(Read(), "changed");
  mDatabase->Close();

  // From here on "flushed" can only come from playing back, as the data file of this snapshot
  // contains "changed".
  mOwnFolder.WriteFiles(mKilled);
  EXPECT_EQ(Open(), 0);
  EXPECT_EQ(Read(), "flushed");
  mDatabase->Close();
  EXPECT_FALSE(fs::exists(mFolder + "/" + kLog));
  EXPECT_EQ(Open(), 0);
  EXPECT_EQ(Read(), "flushed");

  // The log is found by whatever name the database is opened.
  mDatabase->Close();
  mOwnFolder.WriteFiles(mKilled);
  for (const char* const extension : {".ydb", ".dat", ".ind"}) {
    fs::create_symlink(mFolder + "/test" + extension, mFolder + "/link" + extension);
  }
  mDatabase->Open((mFolder + "/link").c_str(), nullptr);
  EXPECT_EQ(Read(), "flushed");
}

TEST_F(UndoLogTest, PlayingBackMayEndBeforeTheDatabaseIsOpen) {
  mOwnFolder.WriteFiles(mKilled);
  // Each round makes a new log object and drops it without TakeOver, so the file stays as found.
  // Playing it back writes the same old bytes again, which may happen any number of times.
  for (int time = 0; time < 3; ++time) {
    FBL_UndoLog log({Path(), mFolder + "/test.dat", mFolder + "/test.ind", mFolder + "/test.blb"});
    EXPECT_TRUE(log.PlayBack()) << time;
  }
  EXPECT_EQ(Open(), 0);
  EXPECT_EQ(Read(), "flushed");
}

TEST_F(UndoLogTest, ALogOfAnotherTimeIsntPlayedBack) {
  // The containers were closed properly, but beside them lies a log from a later opening. It has
  // to be ignored and removed, and the containers must end up byte for byte as they were.
  Files backup = mClosed;
  backup[kLog] = mKilled[kLog];
  mOwnFolder.WriteFiles(backup);
  EXPECT_EQ(Open(), 0);
  EXPECT_EQ(Read(), "flushed");
  mDatabase->Close();
  EXPECT_TRUE(mOwnFolder.ReadFiles() == mClosed);

  // A copy of an open database needn't be closed to be sound.
  mDatabase->Open(Path().c_str(), nullptr);
  Write("changed");
  mDatabase->Flush();
  backup = mOwnFolder.ReadFiles();
  Write("another");
  mDatabase->Flush();
  Write("flushed");
  mDatabase->GetDataFile()->Flush();
  // The containers were copied when "changed" had just been flushed; this log was begun one flush
  // later and holds old bytes of "another". Played back into the copy, it would mix two states, so
  // "changed" must stay.
  backup[kLog] = mOwnFolder.ReadFiles()[kLog];
  mDatabase->Close();
  mOwnFolder.WriteFiles(backup);
  EXPECT_EQ(Open(), 0);
  EXPECT_EQ(Read(), "changed");
  mDatabase->Close();

  mOwnFolder.WriteFiles(mKilled);
  // Creating over the killed database must discard its log. Otherwise old bytes could be put back
  // into the new containers, which have the same names.
  mDatabase->Create(Path().c_str(), 1024, 4, 0);
  Write("another");
  mDatabase->Close();
  EXPECT_EQ(Open(), 0);
  EXPECT_EQ(Read(), "another");
}

TEST_F(UndoLogTest, ADamagedOrForeignLogDoesNoHarm) {
  // The fixed seed makes each run damage the same places, so a failing round can be repeated.
  std::mt19937 random(1);
  const std::string log = mKilled[kLog];
  for (int round = 0; round < 60; ++round) {
    SCOPED_TRACE(round);
    Files files = mKilled;
    files["letter"] = "Dear all";
    std::string& damaged = files[kLog];
    // The rounds take turns: a log cut short, one changed byte, and up to 2999 equal bytes. The
    // value for the exclusive or is between 1 and 255, never 0, so the byte really changes.
    if (round % 3 == 0) damaged.resize(random() % log.size());
    if (round % 3 == 1) damaged[random() % log.size()] ^= static_cast<char>(1 + random() % 255);
    if (round % 3 == 2) damaged = std::string(random() % 3000, static_cast<char>(random()));
    mOwnFolder.WriteFiles(files);
    // Whether opening succeeds depends on the damage, and so does reading. Only the harm is
    // checked: the letter stays as it is and the data file doesn't grow.
    if (Open() == 0) CodeOf([this] { Read(); });
    CodeOf([this] { mDatabase->Close(); });
    const Files left = mOwnFolder.ReadFiles();
    EXPECT_EQ(left.at("letter"), "Dear all");
    EXPECT_LE(left.at("test.dat").size(), mKilled["test.dat"].size());
  }

  Files files = mKilled;
  // With the layout of the log made by hand further down, the header takes 12 bytes and a record
  // 20 before its data. Byte 40 is then the ninth data byte of the first record, which its
  // checksum covers.
  files[kLog][40] ^= 1;  // in the first record
  mOwnFolder.WriteFiles(files);
  EXPECT_EQ(Open(), 0);
  EXPECT_EQ(Read(), "flushed");
  mDatabase->Close();

  // A sound log of other containers: its bytes lie behind the end of these.
  files = mKilled;
  // The two embedded files alone have 10010 bytes, so cutting to 5120 leaves records pointing
  // behind the end. The result of Open doesn't matter, only that the size stays 5120.
  files["test.dat"].resize(5 * 1024);
  mOwnFolder.WriteFiles(files);
  Open();
  mDatabase->Close();
  EXPECT_EQ(mOwnFolder.ReadFiles().at("test.dat").size(), 5 * 1024u);
}

TEST_F(UndoLogTest, LeavesNothingBesideAFileThatIsNoDatabase) {
  const Files letter = {{"test.ydb", "Dear all, this is a letter and holds no records whatever."}};
  mOwnFolder.WriteFiles(letter);
  // Opening has to find out that this is no database before it leaves a log or another container
  // in the folder.
  EXPECT_EQ(Open(), kErrorDataFile);
  EXPECT_TRUE(mOwnFolder.ReadFiles() == letter);
}

// A database can come out of an archive, or lie in a folder that others can write to.
TEST_F(UndoLogTest, NoFileIsMadeOrEmptiedThroughALink) {
  enum Use { kOpen, kCreate };
  enum Link { kSymbolic, kDangling, kHard };
  // The data file is only tried with Create, since opening without one fails anyway. A missing
  // index, BLOB file or log is made anew on opening, so for these both ways are tried.
  const std::pair<const char*, Use> cases[] = {
      {kLog, kOpen},         {kLog, kCreate},     {"test.dat", kCreate}, {"test.ind", kCreate},
      {"test.blb", kCreate}, {"test.ind", kOpen}, {"test.blb", kOpen}};
  // The length is given because the text contains a zero byte, at which a plain C string would
  // end.
  const std::string letter("D\0ear all, this looks like a container that isn't finished", 58);
  for (const auto& [name, use] : cases) {
    for (const Link link : {kSymbolic, kDangling, kHard}) {
      SCOPED_TRACE(testing::Message() << name << " " << use << " " << link);
      Files files = mClosed;
      files.erase(name);
      if (link != kDangling) files["letter"] = letter;
      mOwnFolder.WriteFiles(files);
      if (link == kHard) {
        fs::create_hard_link(mFolder + "/letter", mFolder + "/" + name);
      } else {
        fs::create_symlink("letter", mFolder + "/" + name);
      }
      if (use == kCreate) mDatabase->Create(Path().c_str(), 1024, 4, 0);
      if (use == kOpen) mDatabase->Open(Path().c_str(), nullptr);
      // Asks for the BLOB container, so that it is made in every case and the link in its place is
      // really met.
      mDatabase->GetBLOBFile();
      Write("another");
      mDatabase->Close();
      // With a dangling link there is no letter, and both lookups give an empty string unless
      // something was written through the link.
      EXPECT_EQ(mOwnFolder.ReadFiles()["letter"], files["letter"]);
      ASSERT_EQ(Open(), 0);
      EXPECT_EQ(Read(), "another");
      mDatabase->Close();
    }
  }
}

TEST_F(UndoLogTest, ATrueLogWithAnotherNameIsntLost) {
  const std::string log = mFolder + "/" + kLog;
  mOwnFolder.WriteFiles(mKilled);
  fs::rename(log, mFolder + "/other");
  fs::create_symlink("other", log);
  // A symbolic link isn't followed, but what it leads to may be needed, so opening is refused
  // instead of starting a new log.
  EXPECT_EQ(Open(), platform::kAccessDenied);
  fs::remove(log);
  fs::create_hard_link(mFolder + "/other", log);
  ASSERT_EQ(Open(), 0);
  EXPECT_EQ(Read(), "flushed");
  mDatabase->Close();
  // After playing back through a hard link, the other name still has the whole log: it was not
  // emptied in place, which would have changed both names.
  EXPECT_EQ(mOwnFolder.ReadFiles().at("other"), mKilled[kLog]);
}

TEST_F(UndoLogTest, IsPlayedBackOnlyIntoContainersOfItsDatabase) {
  const std::string letter(5000, 'x');
  mDatabase->Create((mFolder + "/one").c_str(), 1024, 1, 0);
  // Copied while the database is open, so that the description bears the mark that makes a log
  // matter.
  const std::string oneFile = mOwnFolder.ReadFiles().at("one.ydb");  // marked as open
  mDatabase->Close();
  // Byte 24 of the header is the storage mode; the rest of the file stays as it is.
  const auto withMode = [](std::string file, char mode) { return file.replace(24, 1, 1, mode); };
  const struct {
    std::string description;
    FBL_UndoLog::Role role;
    const char* name;
    std::string content;
  } cases[] = {
      {oneFile, FBL_UndoLog::kData, "test.dat", letter},
      {oneFile, FBL_UndoLog::kData, "test.dat", oneFile},
      {oneFile, FBL_UndoLog::kIndex, "test.ind", letter},
      {mKilled["test.ydb"], FBL_UndoLog::kData, "test.dat", letter},
      {mKilled["test.ydb"], FBL_UndoLog::kData, "test.dat", oneFile},
      {mKilled["test.ydb"], FBL_UndoLog::kIndex, "test.ind", letter},
      {mKilled["test.ydb"], FBL_UndoLog::kBlob, "test.blb", letter},
      {withMode(oneFile, 9), FBL_UndoLog::kBlob, "test.blb", withMode(oneFile, 9)},
      {withMode(oneFile, 2), FBL_UndoLog::kData, "test.dat", withMode(oneFile, 3)},
      {letter, FBL_UndoLog::kDescription, "test.ydb", letter},
  };
  for (const auto& [description, role, name, content] : cases) {
    SCOPED_TRACE(testing::Message() << name << " " << content.size());
    // The header, with a number as older programs have them, and a record of four bytes at 100.
    u32 log[] = {0x6F646E55, 1, 7, 0, role, 4, 100, 0, 0x21212121};
    const auto* const bytes = reinterpret_cast<const Bytef*>(log);
    // The checksum covers the number at bytes 8 to 11 and then 20 bytes from 16 on: role, size,
    // offset and data. It skips itself at 12. As it is correct, only the containers can be the
    // reason for refusing the log.
    log[3] = static_cast<u32>(crc32(crc32(0, bytes + 8, 4), bytes + 16, 20));
    Files files = mKilled;
    files["test.ydb"] = description;
    files[name] = content;
    files[kLog].assign(bytes, bytes + sizeof log);
    mOwnFolder.WriteFiles(files);
    EXPECT_EQ(Open(), kErrorDataFile);
    // Nothing at all may have been written, neither the four bytes nor a mark, and the log has to
    // be there still.
    EXPECT_TRUE(mOwnFolder.ReadFiles() == files);
  }
}

TEST_F(UndoLogTest, IsPlayedBackIntoHeadersThatAreWrittenInPart) {
  mOwnFolder.WriteFiles(mClosed);
  ASSERT_EQ(Open(), 0);
  Write("changed");
  // Flushing the two containers one by one puts their new headers on the disk without completing a
  // flush of the database, so the log keeps the old ones.
  for (FBL_DataFile* const file : {mDatabase->GetDescriptionFile(), mDatabase->GetDataFile()}) {
    FBL_EmbededFile(*file, {3, kKindTable, 0}).Create();
    file->Flush();
  }
  Files files = mOwnFolder.ReadFiles();
  mDatabase->Close();
  // The link table has grown, and the table of files seems to be where it was.
  files["test.ydb"][12] = files["test.dat"][12] = 2;
  mOwnFolder.WriteFiles(files);
  ASSERT_EQ(Open(), 0);
  EXPECT_EQ(Read(), "flushed");
}

// Without a header it would count as missing, and be made anew.
TEST_F(UndoLogTest, GivesTheFileOfBLOBsItsHeaderBack) {
  const FBL_FileId id{1, kKindTable, 0};
  mOwnFolder.WriteFiles(mClosed);
  ASSERT_EQ(Open(), 0);
  FBL_EmbededFile(*mDatabase->GetBLOBFile(), id).Create();
  // This flush makes the first BLOB file part of the state to return to. The second one comes
  // after it, so the log gets the old header before the container is written again.
  mDatabase->Flush();
  FBL_EmbededFile(*mDatabase->GetBLOBFile(), {2, kKindTable, 0}).Create();
  mDatabase->GetBLOBFile()->Flush();
  Files files = mOwnFolder.ReadFiles();
  mDatabase->Close();
  // All 44 bytes of the header become zero, as if it had never been written.
  files["test.blb"].replace(0, 44, 44, 0);
  mOwnFolder.WriteFiles(files);

  // Behind a link it could be any file.
  fs::rename(mFolder + "/test.blb", mFolder + "/other");
  fs::create_symlink("other", mFolder + "/test.blb");
  EXPECT_EQ(Open(), kErrorDataFile);
  EXPECT_TRUE(mOwnFolder.ReadFiles().at("other") == files["test.blb"]);
  // Renaming replaces the link itself, so the container is back under its own name.
  fs::rename(mFolder + "/other", mFolder + "/test.blb");
  ASSERT_EQ(Open(), 0);
  EXPECT_TRUE(FBL_EmbededFile(*mDatabase->GetBLOBFile(), id).Exists());
}

TEST_F(UndoLogTest, AnOpeningThatFailsLeavesItAsItWas) {
  const struct {
    const char* name;
    size_t offset;
    std::string bytes;
  } damages[] = {
      {"test.ydb", 0, std::string(44, 0)},      // the whole header
      {"test.ydb", 12, std::string(32, 0)},     // from the middle on
      {"test.ydb", 24, "\x09"},                 // the storage mode
      {"test.ydb", 24, "\x01"},                 // and one without a data file
      {"test.ydb", 28, "password"},             // its hash
      {"test.ydb", 35, std::string("x\0", 2)},  // the hash, and the mark of an open file
      {"test.ydb", 1024, "link"},               // the link table
      {"test.dat", 0, std::string(44, 0)},
      {"test.ind", 1024, "link"},
  };
  for (const auto& [name, offset, bytes] : damages) {
    SCOPED_TRACE(testing::Message() << name << " " << offset);
    Files files = mKilled;
    files[name].replace(offset, bytes.size(), bytes);
    mOwnFolder.WriteFiles(files);
    ASSERT_NE(Open(), 0);
    files = mOwnFolder.ReadFiles();
    // A failed opening must not reach TakeOver, so the log is compared byte for byte.
    EXPECT_TRUE(files[kLog] == mKilled[kLog]);

    // It still does its work when the damage is mended.
    files[name].replace(offset, bytes.size(), mKilled[name], offset, bytes.size());
    // The failed attempt may already have played back into the data file. With "changed" in it
    // again, reading "flushed" proves that the log still works.
    files["test.dat"] = mKilled["test.dat"];
    mOwnFolder.WriteFiles(files);
    ASSERT_EQ(Open(), 0);
    EXPECT_EQ(Read(), "flushed");
    mDatabase->Close();
  }
}

TEST_F(UndoLogTest, NewFilesHaveThePermissionsOfTheDescription) {
  // Mode 0660 shows whether the process's mask is overcome: with the common mask 022, a file
  // simply created that way would get 0640. Mode 0600 shows that nothing becomes readable to more
  // users than the description is.
  for (const fs::perms mode : {fs::perms{0600}, fs::perms{0660}, fs::perms{0644}}) {
    for (const bool isLogThere : {false, true}) {
      SCOPED_TRACE(testing::Message() << std::oct << static_cast<int>(mode) << " " << isLogThere);
      Files files = isLogThere ? mKilled : mClosed;
      // Without its index file the database still opens and makes a new one, whose permissions can
      // then be checked.
      files.erase("test.ind");
      mOwnFolder.WriteFiles(files);
      fs::permissions(Path(), mode);
      ASSERT_EQ(Open(), 0);
      mDatabase->GetBLOBFile();
      for (const char* const name : {kLog, "test.ind", "test.blb"}) {
        EXPECT_EQ(fs::status(mFolder + "/" + name).permissions(), mode) << name;
      }
      mDatabase->Create(Path().c_str(), 1024, 4, 0);
      for (const char* const name : {kLog, "test.dat", "test.ind"}) {
        EXPECT_EQ(fs::status(mFolder + "/" + name).permissions(), mode) << name;
      }
      mDatabase->Close();
    }
  }
}

// Its extensions may have been set only later, or its disk may not have been there yet.
TEST_F(UndoLogTest, WaitsForAMissingContainer) {
  Files files = mKilled;
  files.erase("test.dat");
  mOwnFolder.WriteFiles(files);
  EXPECT_EQ(Open(), kErrorFileNotFound);
  EXPECT_TRUE(mOwnFolder.ReadFiles() == files);
  // The temporary stream is closed at the end of the statement, so the file is complete before
  // Open looks at it.
  std::ofstream(mFolder + "/test.dat", std::ios::binary) << mKilled["test.dat"];
  EXPECT_EQ(Open(), 0);
  EXPECT_EQ(Read(), "flushed");
}

TEST_F(UndoLogTest, TakesTheOthersBackWithoutTheIndexes) {
  mOwnFolder.WriteFiles(mClosed);
  ASSERT_EQ(Open(), 0);
  FBL_EmbededFile(*mDatabase->GetIndexFile(), {1, kKindIndex, 0}).Create();
  mDatabase->Flush();
  Write("changed");
  FBL_EmbededFile(*mDatabase->GetIndexFile(), {2, kKindIndex, 0}).Create();
  mDatabase->GetIndexFile()->Flush();
  mDatabase->GetDataFile()->Flush();
  Files files = mOwnFolder.ReadFiles();
  mDatabase->Close();
  // The log now has records for a container that is gone. Unlike a missing data file this doesn't
  // stop the opening, and the records of the others must still be played back.
  files.erase("test.ind");
  mOwnFolder.WriteFiles(files);
  EXPECT_EQ(Open(), 0);
  EXPECT_EQ(Read(), "flushed");
}

TEST_F(UndoLogTest, AReadOnlyDatabaseThatNeedsItCantBeOpened) {
  mOwnFolder.WriteFiles(mKilled);
  for (const auto& file : fs::directory_iterator(mFolder)) {
    fs::permissions(file, fs::perms::owner_read);
  }
  // The containers are marked as open and can't be restored, so even reading is refused: it would
  // show a state that was never flushed.
  EXPECT_EQ(Open(), platform::kAccessDenied);
  EXPECT_TRUE(mOwnFolder.ReadFiles() == mKilled);
  for (const auto& file : fs::directory_iterator(mFolder)) {
    fs::permissions(file, fs::perms::owner_read | fs::perms::owner_write);
  }
  EXPECT_EQ(Open(), 0);
  EXPECT_EQ(Read(), "flushed");
  mDatabase->Close();

  Files files = mKilled;
  files.erase(kLog);
  mOwnFolder.WriteFiles(files);
  fs::create_directory(mFolder + "/" + kLog);  // stands for a log that can't be read
  EXPECT_EQ(Open(), platform::kAccessDenied);
}

TEST_F(UndoLogTest, WithoutALogTheDatabaseIsReadOnly) {
  mOwnFolder.WriteFiles(mClosed);
  // A directory with the log's name keeps the log from being made. Since these containers were
  // closed properly, they can be read without it.
  fs::create_directory(mFolder + "/" + kLog);
  EXPECT_EQ(Open(), 0);
  EXPECT_TRUE(mDatabase->IsReadOnly());
  EXPECT_EQ(Read(), "flushed");
  const auto create = [this] {
    FBL_EmbededFile(*mDatabase->GetDataFile(), {3, kKindTable, 0}).Create();
  };
  EXPECT_EQ(CodeOf(create), platform::kAccessDenied);
  // Temporary data must not go to the index container, which may not be written to now.
  EXPECT_NE(mDatabase->GetTempSpaceFile(true), mDatabase->GetIndexFile());
  CodeOf([this] { mDatabase->Close(); });
  EXPECT_TRUE(mOwnFolder.ReadFiles() == mClosed);
}

// In a process of its own, since the administrator may replace anything.
TEST_F(UndoLogTest, BesideALinkThatMustStayTheDatabaseIsReadOnly) {
  mOwnFolder.WriteFiles(mClosed);
  for (const auto& file : fs::directory_iterator(mFolder)) fs::permissions(file, fs::perms{0666});
  fs::create_symlink("nothing", mFolder + "/" + kLog);
  fs::permissions(mFolder, fs::perms{0555});
  const auto read = [this] {
    // The folder is entered before the user is changed, and the database is then opened by its
    // relative name.
    fs::current_path(mFolder);  // those above it may be closed to others
    // Where there is no other user to become, the link is replaced.
    const bool mayReplace = geteuid() == 0 && setuid(65534) != 0;
    mDatabase->Open("test.ydb", nullptr);
    // Leaves at once without running destructors, which would otherwise clean up the folder that
    // the parent process still uses. The result is 0 if the database is read-only exactly when the
    // link couldn't be replaced.
    _exit(mDatabase->IsReadOnly() != mayReplace && Read() == "flushed" ? 0 : 1);
  };
  EXPECT_EXIT(read(), testing::ExitedWithCode(0), "");
  // Without the right to write, the folder couldn't be emptied at the end of the test.
  fs::permissions(mFolder, fs::perms::owner_all);
  EXPECT_FALSE(fs::exists(mFolder + "/nothing"));
}

// The mark in the description file stays where nothing may be written.
TEST_F(UndoLogTest, StaysUntilTheDatabaseIsMarkedAsClosed) {
  mOwnFolder.WriteFiles(mKilled);
  const std::string index = mFolder + "/test.ind";
  fs::permissions(index, fs::perms::owner_read);
  // Playing back is possible here, but the read-only index makes the whole database read-only. The
  // log must therefore survive this Close and be used again by the next opening.
  EXPECT_EQ(Open(), 0);
  EXPECT_TRUE(mDatabase->IsReadOnly());
  mDatabase->Close();
  EXPECT_TRUE(fs::exists(mFolder + "/" + kLog));
  fs::permissions(index, fs::perms::owner_read | fs::perms::owner_write);
  EXPECT_EQ(Open(), 0);
  EXPECT_EQ(Read(), "flushed");
  mDatabase->Close();
  EXPECT_FALSE(fs::exists(mFolder + "/" + kLog));
}

TEST_F(UndoLogTest, WhatCantBeUndoneEndsWithClose) {
  mOwnFolder.WriteFiles(mClosed);
  ASSERT_EQ(Open(), 0);
  Write("changed");
  mDatabase->GetDataFile()->Flush();
  EXPECT_EQ(
      CodeOf([this] { mDatabase->RunForGood([] { throw xFBL_Exception(platform::kDiskFull); }); }),
      platform::kDiskFull);
  // The first error is kept, and each later attempt to change something reports it again, while
  // reading goes on.
  EXPECT_EQ(CodeOf([this] { mDatabase->Flush(); }), platform::kDiskFull);
  EXPECT_EQ(CodeOf([this] { const FBL_Operation operation(mDatabase.get()); }),
            platform::kDiskFull);
  EXPECT_EQ(CodeOf([this] { const FBL_WholeChange change(mDatabase.get()); }), platform::kDiskFull);
  EXPECT_EQ(Read(), "changed");
  const Files files = mOwnFolder.ReadFiles();
  EXPECT_EQ(CodeOf([this] { mDatabase->Close(); }), platform::kDiskFull);
  // Close reports the error too and writes nothing, so the log still fits and the next opening
  // returns to "flushed".
  EXPECT_TRUE(mOwnFolder.ReadFiles() == files);
  EXPECT_EQ(Open(), 0);
  EXPECT_EQ(Read(), "flushed");
}

TEST_F(UndoLogTest, FlushesByItselfBetweenTwoOperations) {
  mOwnFolder.WriteFiles(mClosed);
  ASSERT_EQ(Open(), 0);
  Write("changed");
  // A log of 12 bytes is a header without records, which is how a finished flush leaves it.
  const auto isSaved = [this] { return fs::file_size(mFolder + "/" + kLog) == 12; };
  {
    const FBL_Operation operation(mDatabase.get());
    EXPECT_FALSE(isSaved());
    // More than a minute has now passed, but neither an operation within another nor a finished
    // change may flush. Only the end of the outermost operation does.
    secondsAhead = 61;
    const FBL_Operation within(mDatabase.get());
    EXPECT_FALSE(isSaved());
    FBL_WholeChange(mDatabase.get()).Finish();
    EXPECT_FALSE(isSaved());
  }
  EXPECT_TRUE(isSaved());

  // What is written between two operations belongs to the next one.
  Write("another");
  // Another 61 seconds after the last flush. The start of the operation must not flush, though the
  // time is up; its end does.
  secondsAhead = 122;
  {
    const FBL_Operation next(mDatabase.get());
    EXPECT_FALSE(isSaved());
  }
  EXPECT_TRUE(isSaved());
  secondsAhead = 0;
}

}  // namespace
