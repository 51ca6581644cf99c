/*
 * Checks the file class against real temporary files, comparing what it reports with what the disk
 * holds. Each test gets a path and a small cache of its own, so bytes can be observed while they
 * are only cached, after a flush and under write-through. The error test provokes failures through
 * a second object on the same path, changed permissions and missing names, and expects the
 * system's numbers.
 */
#include "db/kernel/storage/os_file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "db/kernel/base/error.h"
#include "db/kernel/storage/cache.h"
#include "db/kernel/storage/error_code.h"

namespace {

class OsFileTest : public testing::Test {
 protected:
  // The tests have a cache of their own, whatever the process has.
  class TestedFile : public FBL_FileWin {
   public:
    TestedFile(const char* path, FBL_Cache& cache) : FBL_FileWin(path, cache) {}
  };

  ~OsFileTest() override {
    if (platform::FileExists(mPath)) platform::DeleteFile(mPath);
  }

  u64 StoredLength() const { return platform::GetFileLength(mPath); }

  // The cache stands before mFile because members are destroyed in reverse order, and the file's
  // destructor still flushes.
  FBL_Cache mCache{102'400, 1024};
  std::string mPath = platform::MakeTemporaryFile("kesk-os-file-");
  TestedFile mFile{mPath.c_str(), mCache};
};

TEST_F(OsFileTest, KeepsWhatIsWrittenAcrossClosing) {
  mFile.CreateOSFile();
  EXPECT_FALSE(mFile.IsOpen());
  mFile.Open();
  // Opened twice, so that the first Close below only lowers the count.
  mFile.Open();
  mFile.Write("0123456789", 10);
  EXPECT_EQ(mFile.GetLength(), 10u);
  // The ten bytes are in the cache; the disk has none of them yet.
  EXPECT_EQ(StoredLength(), 0u);
  mFile.Close();
  EXPECT_TRUE(mFile.IsOpen());
  mFile.Close();
  EXPECT_FALSE(mFile.IsOpen());

  // Still in the cache only, and yet part of the file.
  EXPECT_EQ(mFile.GetLength(), 10u);
  mFile.Open();
  EXPECT_EQ(mFile.Seek(-3, FBL_FileWin::kFromEnd), 7u);
  char text[3];
  mFile.Read(text, 3);
  EXPECT_EQ(std::string(text, 3), "789");
  // Reading three bytes from 7 has moved the position to 10, so -11 would lead before the start.
  EXPECT_EQ(CodeOf([&] { mFile.Seek(-11, FBL_FileWin::kFromPosition); }), 87);

  mFile.SetLength(4);
  EXPECT_EQ(mFile.GetLength(), 4u);
  // Growing again must show zeros in bytes 4 and 5, not the old "45" from the cache.
  mFile.SetLength(6);
  mFile.Close();
  mFile.Flush();
  char stored[10];
  EXPECT_EQ(
      platform::OsFile::Open(mPath, platform::OsFile::Access::kReadOnly).ReadAt(0, stored, 10), 6u);
  EXPECT_EQ(std::string(stored, 6), std::string("0123\0\0", 6));

  mFile.CreateOSFile();
  EXPECT_EQ(mFile.GetLength(), 0u);
}

TEST_F(OsFileTest, WriteThroughFilesAreStoredAtOnce) {
  const FBL_OpenedFile opened(mFile);
  mFile.Write("ab", 2);
  // Turning it on also stores what was waiting, without a Flush.
  mFile.SetWriteThrough(true);
  EXPECT_EQ(StoredLength(), 2u);
  mFile.Write("cd", 2);
  EXPECT_EQ(StoredLength(), 4u);
}

TEST_F(OsFileTest, ReportsTheSystemsNumbers) {
  mFile.Open();
  TestedFile other(mPath.c_str(), mCache);
  // The first object holds the file exclusively, even against the same process.
  EXPECT_EQ(CodeOf([&] { other.Open(); }), 32);
  EXPECT_EQ(CodeOf([&] { other.CreateOSFile(); }), 32);
  EXPECT_EQ(CodeOf([&] { other.Delete(); }), 32);
  EXPECT_FALSE(other.IsOpen());
  mFile.Close();

  chmod(mPath.c_str(), 0444);
  mFile.Open();
  EXPECT_TRUE(mFile.IsReadOnly());
  // Refused at the write itself, so no block is left behind that a later flush would fail on.
  EXPECT_EQ(CodeOf([&] { mFile.Write("x", 1); }), 5);
  mFile.Flush();  // nothing waits for it
  mFile.Close();
  chmod(mPath.c_str(), 0644);

  other.Delete();
  EXPECT_FALSE(other.Exists());
  EXPECT_EQ(other.GetLength(), 0u);
  EXPECT_EQ(CodeOf([&] { other.Open(); }), 2);
  EXPECT_EQ(CodeOf([&] { other.Delete(); }), 2);
  // A missing folder is told apart from a missing file, which gives 2.
  EXPECT_EQ(CodeOf([&] { TestedFile("/no such folder/file", mCache).Open(); }), 3);
  EXPECT_EQ(CodeOf([&] { other.SetLength(1); }), 6);
}

TEST(MainCacheTest, FilesNeedIt) {
  // With a main cache in the process, the constructor would find one and not throw.
  if (GetMainCache()) GTEST_SKIP();
  EXPECT_EQ(CodeOf([] { FBL_FileWin file("x"); }), kErrorCacheMissing);
}

}  // namespace
