/*
 * Drives FBL_DataBase on real files in a temporary folder, with an item table held in memory in
 * place of the object layer. TestedDatabase logs the loading, saving, opening and conversion calls
 * it gets in steps, which shows how far a Create or Open came. Its items belong to the object and
 * not to the files, so they are still there when the same object is opened again, while a second
 * object starts with none. Failures are compared by their code through CodeOf, where 0 stands for
 * success.
 */
#include "db/kernel/storage/database.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <random>

#include "db/kernel/base/error.h"
#include "db/kernel/storage/cache.h"
#include "db/kernel/storage/error_code.h"
#include "platform/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

// The size is passed along, so an empty text gives a key of length 0, which is another case than a
// null handle. The tests use both.
FBL_KeyHandle MakeKey(std::string_view text) {
  return MakeSharable<FBL_EncryptionKey>(text.data(), static_cast<u32>(text.size()));
}

// Items under the database's row, as a structure that outlives the database object.
class Items : public FBL_ItemTable {
 public:
  RecID AddItem(RecID, i32) override { return 1; }
  // Parent 0 is no row, so nothing is stored and 0 is returned. Any other parent is ignored, since
  // values is keyed by the item alone.
  RecID SetValue(RecID parent, i32 item, const char* text) override {
    if (parent == 0) return 0;
    values[item] = text;
    return 1;
  }
  RecID SetTextValue(RecID parent, i32 item, const char* text) override {
    return SetValue(parent, item, text);
  }
  // The row is the negated item: item -107 is found in row 107, and GetValue turns 107 back into
  // -107. This works for negative items only, and leaves 0 free for "not found".
  RecID FindItem(RecID, i32 item) override {
    return values.count(item) != 0 ? static_cast<RecID>(-item) : 0;
  }
  FBL_String GetValue(RecID row) override {
    return row != 0 ? values[-static_cast<i32>(row)] : FBL_String();
  }
  FBL_String GetTextValue(RecID row) override { return GetValue(row); }
  void DeleteItem(RecID) override {}
  FBL_CipherHandle GetItemEncryptor() const override { return encryptor; }
  FBL_CipherHandle GetItemDecryptor() const override { return decryptor; }
  // The old decryptor isn't needed because values holds plain text. The failure comes before
  // either handle is replaced, so the pair stays consistent.
  void ReplaceItemCiphers(const FBL_CipherHandle&, const FBL_CipherHandle& newEncryptor,
                          const FBL_CipherHandle& newDecryptor) override {
    if (isFailing) throw xFBL_Exception(platform::kDiskFull);
    encryptor = newEncryptor;
    decryptor = newDecryptor;
  }

  std::map<i32, FBL_String> values;
  FBL_CipherHandle encryptor;
  FBL_CipherHandle decryptor;
  bool isFailing = false;
};

class TestedDatabase : public FBL_DataBase {
 public:
  // Close must run here, while the overrides of this class can still be reached; in the base
  // destructor virtual calls no longer get to them. Errors are swallowed because an exception
  // leaving a destructor ends the program.
  ~TestedDatabase() override {
    try {
      Close();
    } catch (const xFBL_Exception&) {
    }
  }

  // The base class releases its objects first, so the error stands for a failure late in the
  // release, and Close has to go on in spite of it.
  void ReleaseObjects() override {
    FBL_DataBase::ReleaseObjects();
    if (releaseError != 0) throw xFBL_Exception(releaseError);
  }

  Items items;
  std::string steps;
  i32 releaseError = 0;
  bool isReadOnlyAtSystemTables = false;

 protected:
  void LoadItems() override { steps += "load "; }
  void SaveItems() override { steps += "save "; }
  void OpenSystemTables(bool create) override {
    steps += create ? "create " : "open ";
    // From here on the database can read and store its own items, under row 1.
    mItemTable = &items;
    mItemRow = 1;
    isReadOnlyAtSystemTables = IsReadOnly();
  }
  void CheckStructureKey() override {
    // items.encryptor plays the cipher the structure was stored with. It survives Close, so a
    // reopening with another key is noticed.
    if (!AreSameCipher(items.encryptor, mStructureEncryptor)) {
      throw xFBL_WrongStructureEncryptionKey();
    }
  }
  // False asks for the next conversion, true ends the chain. A file of version 1 goes through 1,
  // 18 and 289, and 393 isn't reached because a conversion has answered true.
  bool ConvertFromVersion1(bool) override { return Convert("1 ", false); }
  bool ConvertFromVersion18(bool) override { return Convert("18 ", false); }
  bool ConvertFromVersion289(bool) override { return Convert("289 ", true); }
  bool ConvertFromVersion393(bool) override { return Convert("393 ", false); }

 private:
  bool Convert(const char* step, bool result) {
    steps += step;
    return result;
  }
};

class DatabaseTest : public testing::Test {
 protected:
  // The databases are local to the test bodies, so they are gone before the fixture's destructor
  // frees the caches.
  DatabaseTest() { InitCaches(1); }
  ~DatabaseTest() override { FreeCaches(); }

  // The extensions of the files that exist, in alphabetical order.
  std::string Files() const {
    std::string files;
    for (const char* extension : {".blb", ".dat", ".ind", ".ydb"}) {
      if (fs::exists(mPath + extension)) files += extension;
    }
    return files;
  }

  // Must stay the first of the three: members are initialized in the order of declaration, and the
  // paths are derived from this folder.
  const platform::TemporaryFolder mOwnFolder;
  const std::string mFolder = mOwnFolder.Path();
  const std::string mPath = mFolder + "/test";
};

// The same file comes up more than once when it plays several roles. Asking for the BLOB file
// makes it, so a call can change what Files() returns.
std::vector<FBL_DataFile*> Roles(FBL_DataBase& database) {
  return {database.GetDescriptionFile(), database.GetDataFile(), database.GetIndexFile(),
          database.GetBLOBFile()};
}

// The position is part of the stream's id, so texts for different roles don't overwrite each other
// when one container holds them all.
void WriteText(FBL_DataFile& container, u16 position) {
  FBL_FileStream file(container, {9, kKindTable, position});
  file.Create();
  const FBL_OpenedFile opened(file);
  file.WriteString(("content " + std::to_string(position)).c_str());
}

std::string ReadText(FBL_DataFile& container, u16 position) {
  FBL_FileStream file(container, {9, kKindTable, position});
  const FBL_OpenedFile opened(file);
  FBL_String text;
  file.ReadString(text);
  return text.CString();
}

TEST_F(DatabaseTest, KeepsEveryRoleInTheFileOfItsMode) {
  const struct {
    u8 mode;
    const char* files;
    // With 8192 asked for, a description file that also holds the data gets 8192, and one without
    // the data 4096. A BLOB file of its own gets 32768, otherwise the BLOB role shows the size of
    // the file it shares.
    u32 sizes[4];  // of the segments of the description, data, index and BLOB file
  } cases[] = {
      {1, ".ydb", {8192, 8192, 8192, 8192}},
      {2, ".dat.ydb", {4096, 8192, 8192, 8192}},
      {3, ".dat.ind.ydb", {4096, 8192, 8192, 8192}},
      {4, ".blb.dat.ind.ydb", {4096, 8192, 8192, 32768}},
      {5, ".ind.ydb", {8192, 8192, 8192, 8192}},
      {6, ".blb.ind.ydb", {8192, 8192, 8192, 32768}},
      {7, ".blb.ydb", {8192, 8192, 8192, 32768}},
      {8, ".blb.dat.ydb", {4096, 8192, 8192, 32768}},
  };
  for (const u8 byteOrder : {1, 2}) {
    for (const auto& c : cases) {
      SCOPED_TRACE(int{c.mode});
      TestedDatabase database;
      database.Create((mPath + ".ydb").c_str(), 8192, c.mode, byteOrder);
      EXPECT_EQ(database.GetName(), mPath + ".ydb");
      EXPECT_EQ(database.GetStorageMode(), c.mode);
      // The size asked for is returned even in modes 2, 3, 4 and 8, where the description file's
      // own header says 4096.
      EXPECT_EQ(database.GetSegmentSize(), 8192u);
      EXPECT_EQ(database.GetSchemaVersion(), 1);
      for (u16 i = 0; i < 4; ++i) {
        EXPECT_EQ(Roles(database)[i]->GetHeader().segmentSize, c.sizes[i]);
        WriteText(*Roles(database)[i], i);
      }
      database.SetSchemaVersion(77);
      database.Close();
      EXPECT_FALSE(database.IsOpen());
      EXPECT_EQ(Files(), c.files);

      // A new object can know the texts and the version 77 only from the files. Its path lacks the
      // extension that Create was given, and both forms name the same database.
      TestedDatabase reopened;
      reopened.Open(mPath.c_str(), nullptr);
      EXPECT_EQ(reopened.steps, "open load ");
      EXPECT_EQ(reopened.GetSchemaVersion(), 77);
      for (u16 i = 0; i < 4; ++i)
        EXPECT_EQ(ReadText(*Roles(reopened)[i], i), "content " + std::to_string(i));
      reopened.Compact();
      for (u16 i = 0; i < 4; ++i)
        EXPECT_EQ(ReadText(*Roles(reopened)[i], i), "content " + std::to_string(i));
      reopened.Close();
      // Files left by one mode would turn up in Files() for the next, for example the .blb of mode
      // 4 in mode 5.
      fs::remove_all(mFolder);
      fs::create_directory(mFolder);
    }
  }
}

TEST_F(DatabaseTest, CreateReplacesWhatWasThere) {
  TestedDatabase database;
  // Mode 9 isn't among the eight modes and is taken as 4. The BLOB file of that mode is missing
  // from the folder until GetBLOBFile is called.
  database.Create(mPath.c_str(), 1024, 9, 0);
  EXPECT_EQ(database.GetStorageMode(), 4u);
  EXPECT_EQ(Files(), ".dat.ind.ydb");
  WriteText(*database.GetBLOBFile(), 1);
  EXPECT_EQ(Files(), ".blb.dat.ind.ydb");

  // In use, and so left alone.
  TestedDatabase other;
  EXPECT_EQ(CodeOf([&] { other.Create(mPath.c_str(), 1024, 4, 0); }), platform::kFileInUse);
  EXPECT_EQ(CodeOf([&] { other.Open(mPath.c_str(), nullptr); }), platform::kFileInUse);
  EXPECT_EQ(ReadText(*database.GetBLOBFile(), 1), "content 1");

  // Create on an open object gives up its present files first, so they don't count as in use. The
  // old BLOB file goes as well, although the new database hasn't made one yet.
  database.Create(mPath.c_str(), 1024, 4, 0);
  EXPECT_EQ(Files(), ".dat.ind.ydb");
}

TEST_F(DatabaseTest, MakesAMissingIndexFileButNoDataFile) {
  TestedDatabase database;
  database.Create(mPath.c_str(), 1024, 3, 0);
  database.ChangePassword("", "word");
  database.Close();
  fs::remove(mPath + ".ind");
  // The wrong password must be found before the missing index file is made, so the folder still
  // holds only two files.
  EXPECT_EQ(CodeOf([&] { database.Open(mPath.c_str(), "other"); }), kErrorWrongPassword);
  EXPECT_EQ(Files(), ".dat.ydb");
  database.Open(mPath.c_str(), "word");
  // A replaced index file gets segments of 32768, whatever size the database was created with.
  EXPECT_EQ(database.GetIndexFile()->GetHeader().segmentSize, 32768u);
  database.Close();

  // Data can't be built anew as an index can, so Open fails and leaves no empty data file behind.
  fs::remove(mPath + ".dat");
  EXPECT_EQ(CodeOf([&] { database.Open(mPath.c_str(), "word"); }), kErrorFileNotFound);
  EXPECT_FALSE(database.IsOpen());
  EXPECT_EQ(Files(), ".ind.ydb");
  fs::remove(mPath + ".ydb");
  EXPECT_EQ(CodeOf([&] { database.Open(mPath.c_str(), "word"); }), platform::kFileNotFound);
}

TEST_F(DatabaseTest, ChecksItsPasswordBeforeAnythingIsLoaded) {
  TestedDatabase database;
  database.Create(mPath.c_str(), 1024, 4, 0);
  // A null password and one of blanks alone count as the empty password.
  EXPECT_TRUE(database.CheckPassword(nullptr));
  EXPECT_TRUE(database.CheckPassword(" \t"));
  EXPECT_FALSE(database.CheckPassword("x"));
  EXPECT_FALSE(database.ChangePassword("x", "new"));
  EXPECT_TRUE(database.ChangePassword("", "pass word"));
  // Blanks don't count, so "pass word" is matched by "password". The order of the letters does, so
  // "passwrod" fails.
  EXPECT_TRUE(database.CheckPassword("password"));
  EXPECT_FALSE(database.CheckPassword("passwrod"));
  EXPECT_FALSE(database.CheckPassword(""));
  database.Close();

  // A BLOB file made later doesn't lock its owner out, nor does one that is not open yet.
  for (const char* password : {"password", "second"}) {
    database.steps.clear();
    EXPECT_EQ(CodeOf([&] { database.Open(mPath.c_str(), nullptr); }), kErrorWrongPassword);
    // No step was logged, so the password was refused before the system tables were opened.
    EXPECT_EQ(database.steps, "");
    database.Open(mPath.c_str(), password);
    WriteText(*database.GetBLOBFile(), 1);
    EXPECT_TRUE(database.ChangePassword(password, "second"));
    database.Close();
  }
  database.Open(mPath.c_str(), "second");
  EXPECT_TRUE(database.ChangePassword("second", nullptr));
  for (const FBL_DataFile* file : Roles(database)) EXPECT_EQ(file->GetHeader().passwordHash[0], 0u);
  database.Close();
  database.Open(mPath.c_str(), "");
}

TEST_F(DatabaseTest, WritesNothingToReadOnlyFiles) {
  TestedDatabase database;
  database.Create(mPath.c_str(), 1024, 4, 0);
  WriteText(*database.GetDataFile(), 1);
  EXPECT_EQ(database.GetTempSpaceFile(true), database.GetIndexFile());
  database.Close();
  for (const auto& file : fs::directory_iterator(mFolder)) {
    fs::permissions(file, fs::perms::owner_read);
  }

  database.Open(mPath.c_str(), nullptr);
  EXPECT_TRUE(database.IsReadOnly());
  // The read-only state must be known by the time the system tables open, or they might try to
  // write.
  EXPECT_TRUE(database.isReadOnlyAtSystemTables);
  EXPECT_EQ(ReadText(*database.GetDataFile(), 1), "content 1");
  EXPECT_EQ(CodeOf([&] { database.ChangePassword("", "new"); }), platform::kAccessDenied);
  EXPECT_EQ(CodeOf([&] { database.SetSchemaVersion(5); }), platform::kAccessDenied);

  // What must be written all the same goes to a temporary file.
  EXPECT_EQ(database.GetTempSpaceFile(false), database.GetIndexFile());
  FBL_DataFile* const space = database.GetTempSpaceFile(true);
  EXPECT_NE(space, database.GetIndexFile());
  EXPECT_EQ(database.GetTempSpaceFile(true), space);
  // Copied now, because Close destroys the file object that space points to.
  const std::string spacePath = space->GetPath().CString();
  EXPECT_EQ(fs::path(spacePath).filename().string().substr(0, 3), "yol");
  WriteText(*space, 2);
  FBL_DataBaseFile* const records = database.GetRecordFile({1, kKindTemporaryTable, 0});
  EXPECT_EQ(&records->GetContainer(), space);
  database.Close();
  EXPECT_FALSE(fs::exists(spacePath));
}

TEST_F(DatabaseTest, SharesRecordFiles) {
  TestedDatabase database;
  database.Create(mPath.c_str(), 1024, 4, 0);
  // The kind decides the container: number 5 as a table lies in the data file, as a system table
  // in the description file.
  FBL_DataBaseFile* const file = database.GetRecordFile({5, kKindTable, 0});
  EXPECT_EQ(&file->GetContainer(), database.GetDataFile());
  EXPECT_EQ(database.GetRecordFile({5, kKindTable, 0}), file);
  EXPECT_EQ(file->useCount, 2u);
  FBL_DataBaseFile* const system = database.GetRecordFile({5, kKindSystemTable, 0});
  EXPECT_EQ(&system->GetContainer(), database.GetDescriptionFile());

  file->Create();
  file->Open();
  file->recordCount = 3;
  file->maxRecID = 9;
  file->WriteHeader();
  file->SetBit(9, true);
  file->Close();
  // The first release only lowers the count from 2 to 1. After the second the pointer mustn't be
  // used any more.
  database.ReleaseRecordFile(file);
  EXPECT_EQ(file->useCount, 1u);
  database.ReleaseRecordFile(file);

  // The count starts at 1 again, and the numbers and the bit have to come from the container. Bit
  // 9 is the only one set, so FirstItem finds 9.
  FBL_DataBaseFile* const again = database.GetRecordFile({5, kKindTable, 0});
  EXPECT_EQ(again->useCount, 1u);
  again->Open();
  again->ReadHeader();
  EXPECT_EQ(again->recordCount, 3u);
  EXPECT_EQ(again->maxRecID, 9u);
  EXPECT_EQ(again->FirstItem(), 9u);
  EXPECT_EQ(CodeOf([&] { database.GetRecordFile({5, kKindBlob, 0}); }), kErrorAssertionNull);
}

TEST_F(DatabaseTest, ConvertsOldVersionsStepByStep) {
  // Version 393 has a conversion that answers false with none behind it, and 200 has no conversion
  // at all. Both end in the same error, and the database is closed again.
  const struct {
    u16 version;
    const char* steps;
    i32 code;
  } cases[] = {
      {1, "open 1 18 289 ", 0},
      {18, "open 18 289 ", 0},
      {289, "open 289 ", 0},
      {393, "open 393 ", kErrorCannotReadDomain},
      {200, "open ", kErrorCannotReadDomain},
  };
  for (const auto& c : cases) {
    TestedDatabase database;
    database.Create(mPath.c_str(), 1024, 1, 0);
    // Closed before the version is changed on disk, so the file isn't in use and no later flush
    // overwrites the mark.
    database.Close();
    // Marked as one whose table of files is in the present form.
    const u16 marks[] = {64, c.version};
    platform::OsFile::Open(mPath + ".ydb", platform::OsFile::Access::kReadWrite)
        .WriteAt(2, marks, sizeof marks);
    // Create has logged steps of its own, which would spoil the comparison.
    database.steps.clear();
    EXPECT_EQ(CodeOf([&] { database.Open(mPath.c_str(), nullptr); }), c.code);
    EXPECT_EQ(database.steps, c.steps);
    EXPECT_EQ(database.IsOpen(), c.code == 0);
  }
}

TEST_F(DatabaseTest, NeedsItsStructureKey) {
  TestedDatabase database;
  database.Create(mPath.c_str(), 1024, 3, 0);
  EXPECT_FALSE(database.IsStructureEncrypted());
  // With the item table refusing the new ciphers, the database must fall back to having no
  // structure key.
  database.items.isFailing = true;
  EXPECT_EQ(CodeOf([&] { database.ChangeStructureEncryption(nullptr, MakeKey("a")); }),
            platform::kDiskFull);
  EXPECT_FALSE(database.GetStructureEncryptor());
  EXPECT_FALSE(database.IsStructureEncrypted());
  database.items.isFailing = false;

  // Nothing is encrypted yet, so any old key will do. In the loop below a null, a different and an
  // empty key are all refused.
  database.ChangeStructureEncryption(MakeKey("ignored"), MakeKey("a"));
  EXPECT_TRUE(database.IsStructureEncrypted());
  EXPECT_EQ(database.items.values[-107], "1");
  for (const FBL_KeyHandle& wrong : {FBL_KeyHandle(), MakeKey("b"), MakeKey("")}) {
    EXPECT_EQ(CodeOf([&] { database.ChangeStructureEncryption(wrong, nullptr); }),
              kErrorWrongStructureEncryptionKey);
  }
  database.Close();

  // The missing index file shows whether Open writes before it has checked the key: as long as the
  // key is wrong, no .ind may appear.
  fs::remove(mPath + ".ind");
  for (const FBL_KeyHandle& wrong : {FBL_KeyHandle(), MakeKey("b")}) {
    database.SetStructureEncryption(wrong);
    EXPECT_EQ(CodeOf([&] { database.Open(mPath.c_str(), nullptr); }),
              kErrorWrongStructureEncryptionKey);
    EXPECT_EQ(Files(), ".dat.ydb");
  }
  database.SetStructureEncryption(MakeKey("a"));
  database.Open(mPath.c_str(), nullptr);
  // An empty new key ends the encryption, and the last Open needs no key.
  database.ChangeStructureEncryption(MakeKey("a"), MakeKey(""));
  EXPECT_FALSE(database.IsStructureEncrypted());
  database.Close();
  database.Open(mPath.c_str(), nullptr);
}

TEST_F(DatabaseTest, ClosesEverythingWhateverFails) {
  TestedDatabase database;
  database.Create(mPath.c_str(), 1024, 4, 0);
  WriteText(*database.GetBLOBFile(), 1);
  database.SetDateSeparator('.');
  EXPECT_EQ(database.items.values[-101], ".");
  database.releaseError = 1117;
  // Close reports the error only after it has done its work: the database is closed and the
  // separator is back at '/'.
  EXPECT_EQ(CodeOf([&] { database.Close(); }), 1117);
  EXPECT_FALSE(database.IsOpen());
  EXPECT_EQ(database.GetDateSettings().dateSeparator, '/');

  // This works only if the failed Close has let go of the files, as the first object still exists.
  // The text shows that the BLOB file was saved too.
  TestedDatabase other;
  other.Open(mPath.c_str(), nullptr);
  EXPECT_EQ(ReadText(*other.GetBLOBFile(), 1), "content 1");
}

TEST_F(DatabaseTest, SurvivesDamagedAndExchangedFiles) {
  const auto create = [&] {
    TestedDatabase database;
    database.Create(mPath.c_str(), 1024, 4, 0);
    for (u16 i = 0; i < 4; ++i) WriteText(*Roles(database)[i], i);
    database.Close();
  };
  create();
  // The fixed seed gives the same damage in each run, so a failure can be repeated.
  std::mt19937 random(1);
  const char* const extensions[] = {".ydb", ".dat", ".ind", ".blb"};
  for (int round = 0; round < 60; ++round) {
    const std::string path = mPath + extensions[random() % 4];
    const u64 size = fs::file_size(path);
    // Six of the 60 rounds, 0 to 50, cut a file short; the others overwrite four bytes. Each cut
    // meets fresh files, since round 9 and its like end with create().
    if (round % 10 == 0) {
      fs::resize_file(path, random() % size);
    } else {
      platform::OsFile file = platform::OsFile::Open(path, platform::OsFile::Access::kReadWrite);
      // Half of the words can be any value and half lie between 0 and 7. They go to offsets 0 to
      // 44 or 1024 to 1068, in steps of 4.
      const u32 word = random() % 2 ? random() : random() % 8;
      file.WriteAt(random() % 2 ? random() % 12 * 4 : 1024 + random() % 12 * 4, &word, 4);
    }
    TestedDatabase database;
    // No particular code is expected, as damage may go unnoticed. The inner CodeOf calls keep one
    // role's failure from stopping the others, so code tells only how Open ended.
    const i32 code = CodeOf([&] {
      database.Open(mPath.c_str(), nullptr);
      for (u16 i = 0; i < 4; ++i) {
        CodeOf([&] { ReadText(*Roles(database)[i], i); });
        CodeOf([&] { WriteText(*Roles(database)[i], i + 4); });
      }
    });
    CodeOf([&] { database.Close(); });
    // Damage that Open accepts piles up over at most five rounds before the files are made anew.
    if (code != 0 || round % 5 == 4) create();
  }
}

}  // namespace
