/*
 * Tests OsFile and the free functions beside it on real files. The fixture gives each test a fresh
 * folder, which goes away with the test. CodeOf turns a thrown Error into its number, so that a
 * failure can be compared, or sent through a pipe by OtherProcess. That class forks a child at a
 * chosen moment and lets it run a function later, on demand: what was open at the fork decides
 * what the child shares with the test.
 */
#include "platform/os_file.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <string>
#include <string_view>

#include "platform/temporary_folder.h"

namespace platform {
namespace {

// 0 means that nothing was thrown. Exceptions other than Error pass through.
template <class Function>
std::uint32_t CodeOf(Function function) {
  try {
    function();
  } catch (const Error& error) {
    return error.code;
  }
  return 0;
}

// Asks for ten bytes more than the file has, so that the count from ReadAt, not the length,
// decides where the text ends.
std::string ReadAll(const OsFile& file) {
  std::string text(file.GetLength() + 10, '?');
  text.resize(file.ReadAt(0, text.data(), text.size()));
  return text;
}

// Runs the function in another process, which shares no open file made later in this one.
class OtherProcess {
 public:
  // The child stays in this constructor: for each byte from mStart it runs the function and writes
  // the result to mResult. It works on its own copy of the memory, as it was at the fork. It
  // leaves with _exit, so that it never goes on with the test.
  template <class Function>
  explicit OtherProcess(Function function) {
    if (pipe(mStart) != 0 || pipe(mResult) != 0) abort();
    mProcess = fork();
    if (mProcess != 0) return;
    char go;
    while (read(mStart[0], &go, 1) == 1) {
      const std::uint32_t result = function();
      if (write(mResult[1], &result, sizeof result) != sizeof result) break;
    }
    _exit(0);
  }

  // The child holds the writing end of mStart as well, so closing the pipe here wouldn't end its
  // loop: it has to be killed.
  ~OtherProcess() {
    kill(mProcess, SIGKILL);
    waitpid(mProcess, nullptr, 0);
    for (const int end : {mStart[0], mStart[1], mResult[0], mResult[1]}) close(end);
  }

  std::uint32_t Run() {
    std::uint32_t result = ~0u;
    if (write(mStart[1], "", 1) != 1 || read(mResult[0], &result, sizeof result) < 0) return ~0u;
    return result;
  }

 private:
  int mStart[2];
  int mResult[2];
  pid_t mProcess;
};

class OsFileTest : public testing::Test {
 protected:
  // The file is closed on return, so a test can open it right afterwards.
  void Fill(std::string_view text) {
    OsFile file = OsFile::Create(path);
    file.WriteAt(0, text.data(), text.size());
  }

  std::string Content() { return ReadAll(OsFile::Open(path, OsFile::Access::kReadOnly)); }

  // Each of these is built from the one before, so their order matters.
  const TemporaryFolder ownFolder;
  const std::string folder = ownFolder.Path() + "/";
  const std::string path = folder + "data";
};

TEST_F(OsFileTest, ReadsAndWritesAtOffsetsPastFourGigabytes) {
  // Cut to 32 bits, this offset would be 1 GiB + 7, and the lengths below would differ.
  constexpr std::uint64_t kFar = (std::uint64_t{5} << 30) + 7;
  OsFile file = OsFile::Create(path);
  file.WriteAt(kFar, "end", 3);
  EXPECT_EQ(file.GetLength(), kFar + 3);
  EXPECT_EQ(GetFileLength(path), kFar + 3);

  char bytes[8] = "???????";
  // Starts two bytes before "end": two zeros from the gap and three letters make 5, and the last
  // two bytes of the buffer stay as they were.
  EXPECT_EQ(file.ReadAt(kFar - 2, bytes, 7), 5u);
  EXPECT_EQ(std::string_view(bytes, 7), std::string_view("\0\0end??", 7));
  EXPECT_EQ(file.ReadAt(kFar + 100, bytes, 1), 0u);

  // The three bytes that remain were part of the gap, hence the zeros at the end.
  file.SetLength(3);
  file.Sync();
  file.Close();
  file.Close();
  EXPECT_EQ(Content(), std::string(3, '\0'));
}

TEST_F(OsFileTest, NothingElseUsesAnOpenFile) {
  Fill("kept");
  // A second name for the same file: the lock must go by the file, not by its path.
  std::filesystem::create_hard_link(path, folder + "alias");
  // Gives kFileInUse only if all attempts under both names fail with it, otherwise the first other
  // code, which is 0 for an attempt that succeeded.
  const auto tryAll = [this] {
    for (const std::string& name : {path, folder + "alias"}) {
      const std::uint32_t codes[] = {
          CodeOf([&] { OsFile::Open(name, OsFile::Access::kReadOnly); }),
          CodeOf([&] { OsFile::Open(name, OsFile::Access::kReadWrite); }),
          CodeOf([&] { OsFile::Create(name); }),
          CodeOf([&] { DeleteFile(name); }),
      };
      for (const std::uint32_t code : codes) {
        if (code != kFileInUse) return code;
      }
    }
    return std::uint32_t{kFileInUse};
  };
  OtherProcess other(tryAll);

  for (const auto access : {OsFile::Access::kReadOnly, OsFile::Access::kReadWrite}) {
    OsFile file = OsFile::Open(path, access);
    EXPECT_EQ(tryAll(), kFileInUse);
    EXPECT_EQ(other.Run(), kFileInUse);
    // The lock goes along with the move, so closing the emptied object must not end it.
    OsFile moved = std::move(file);
    file.Close();
    EXPECT_EQ(tryAll(), kFileInUse);
    EXPECT_EQ(ReadAll(moved), "kept");
  }
  EXPECT_EQ(Content(), "kept");
}

TEST_F(OsFileTest, AProcessForkedMeanwhileNeitherKeepsNorEndsTheLock) {
  Fill("text");
  // Forked before the file is opened, so it holds no copy of the descriptor. The two children
  // below are forked afterwards and do.
  OtherProcess outsider(
      [this] { return CodeOf([this] { OsFile::Open(path, OsFile::Access::kReadOnly); }); });
  OsFile file = OsFile::Open(path, OsFile::Access::kReadWrite);
  OtherProcess child([&] {
    file.Close();
    return 0u;
  });
  // Keeps its copy of the descriptor open to the end. The last check succeeds only if Close ends
  // the lock in spite of such copies.
  OtherProcess idleChild([] { return 0u; });
  EXPECT_EQ(child.Run(), 0u);
  EXPECT_EQ(outsider.Run(), kFileInUse);
  file.Close();
  EXPECT_EQ(outsider.Run(), 0u);
}

TEST_F(OsFileTest, ReplacingKeepsTheModeOfTheFile) {
  // The longer text comes first: if the file weren't emptied, its tail would follow "short".
  Fill("longer than the next");
  chmod(path.c_str(), 0600);
  Fill("short");
  EXPECT_EQ(Content(), "short");
  struct stat status;
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST_F(OsFileTest, FailuresCarryTheirNumbers) {
  const auto open = [](const std::string& name) {
    return CodeOf([&] { OsFile::Open(name, OsFile::Access::kReadWrite); });
  };
  const auto create = [](const std::string& name) { return CodeOf([&] { OsFile::Create(name); }); };
  const auto remove = [](const std::string& name) { return CodeOf([&] { DeleteFile(name); }); };

  EXPECT_EQ(open(path), kFileNotFound);
  EXPECT_EQ(remove(path), kFileNotFound);
  for (const std::string& name : {folder + "none/data", std::string()}) {
    EXPECT_EQ(open(name), kPathNotFound) << name;
    EXPECT_EQ(create(name), kPathNotFound) << name;
    EXPECT_EQ(remove(name), kPathNotFound) << name;
  }
  EXPECT_EQ(open(folder), kAccessDenied);
  EXPECT_EQ(create(folder), kAccessDenied);
  EXPECT_EQ(remove(folder), kAccessDenied);
  // Linux file systems commonly allow 255 bytes for a name.
  EXPECT_EQ(create(folder + std::string(300, 'x')), kNameTooLong);

  const std::string fifo = folder + "pipe";
  ASSERT_EQ(mkfifo(fifo.c_str(), 0600), 0);
  EXPECT_EQ(open(fifo), kAccessDenied);

  Fill("x");
  EXPECT_EQ(open(path + "/data"), kPathNotFound);
  OsFile file = OsFile::Open(path, OsFile::Access::kReadOnly);
  EXPECT_EQ(CodeOf([&] { file.WriteAt(0, "y", 1); }), kAccessDenied);
  EXPECT_EQ(CodeOf([&] { file.SetLength(0); }), kAccessDenied);
  file.Close();
  EXPECT_EQ(CodeOf([&] { file.WriteAt(0, "y", 1); }), kInvalidHandle);
  EXPECT_EQ(Content(), "x");
}

TEST_F(OsFileTest, ReadOnlyFilesStayAsTheyAre) {
  // There is no file yet, and a mode that can't be read counts as read-only.
  EXPECT_TRUE(IsReadOnlyFile(path));
  Fill("kept");
  EXPECT_FALSE(IsReadOnlyFile(path));
  chmod(path.c_str(), 0444);
  EXPECT_TRUE(IsReadOnlyFile(path));
  EXPECT_EQ(CodeOf([&] { OsFile::Open(path, OsFile::Access::kReadWrite); }), kAccessDenied);
  EXPECT_EQ(CodeOf([&] { OsFile::Create(path); }), kAccessDenied);
  EXPECT_EQ(CodeOf([&] { DeleteFile(path); }), kAccessDenied);
  EXPECT_EQ(Content(), "kept");
}

TEST_F(OsFileTest, DeletesAFileThatNobodyUses) {
  Fill("x");
  EXPECT_TRUE(FileExists(path));
  DeleteFile(path);
  EXPECT_FALSE(FileExists(path));
  EXPECT_EQ(GetFileLength(path), 0u);
}

TEST_F(OsFileTest, AWriteThatFindsNoRoomIsReported) {
  OsFile file = OsFile::Create(path);
  // Runs in a child because the lowered limit would stay in force for the tests that follow.
  // SIGXFSZ has to be ignored, as it would end the process before the write could report its
  // failure.
  OtherProcess other([&] {
    signal(SIGXFSZ, SIG_IGN);
    const rlimit limit{1000, 1000};
    setrlimit(RLIMIT_FSIZE, &limit);
    const std::string bytes(600, 'x');
    file.WriteAt(0, bytes.data(), bytes.size());
    // The system takes the first 400 bytes.
    return CodeOf([&] { file.WriteAt(600, bytes.data(), bytes.size()); });
  });
  EXPECT_EQ(other.Run(), kDiskFull);
}

TEST_F(OsFileTest, TemporaryFilesArePrivateAndDistinct) {
  // TMPDIR is set without its final slash, which the path of the new file must contain all the
  // same.
  setenv("TMPDIR", folder.substr(0, folder.size() - 1).c_str(), 1);
  const std::string first = MakeTemporaryFile("tmp");
  const std::string second = MakeTemporaryFile("tmp");
  unsetenv("TMPDIR");
  EXPECT_TRUE(first.starts_with(folder + "tmp"));
  EXPECT_NE(first, second);
  struct stat status;
  ASSERT_EQ(stat(first.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  EXPECT_EQ(GetTemporaryFolder().back(), '/');
}

}  // namespace
}  // namespace platform
