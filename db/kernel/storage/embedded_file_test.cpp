/*
 * Tests embedded files against a real container, first one behaviour at a time and then in a long
 * random run. The single tests often drop a file's cached blocks or read through a second object,
 * so that what they compare comes from storage and not from the cache of the object that wrote it.
 * The random run applies the same operations to files and to byte vectors in memory and compares
 * the two. Both the cipher test and the random run end with a check of the closed container's
 * structure.
 */
#include "db/kernel/storage/embedded_file.h"

#include <optional>
#include <random>

#include "db/kernel/storage/container_fixture.h"
#include "db/kernel/storage/sort_map.h"

namespace {

// The keys used in these tests have five characters, which the fixed 5 relies on.
FBL_CipherHandle MakeCipher(const char* key, bool forDecryption) {
  return CreateCipher(kBlowfish, MakeSharable<FBL_EncryptionKey>(key, 5), forDecryption);
}

class EmbeddedFileTest : public ContainerTest {
 protected:
  static constexpr FBL_FileId kId{7, kKindTable, 1};
  static constexpr FBL_FileId kOtherId{7, kKindTable, 2};

  // Reading and writing have separate slots, so both need a cipher made from the same key.
  static void Encipher(FBL_EmbededFile& file, const char* key) {
    file.SetCipher(MakeCipher(key, false), FBL_EmbededFile::kEncryptor);
    file.SetCipher(MakeCipher(key, true), FBL_EmbededFile::kDecryptor);
  }
};

TEST_F(EmbeddedFileTest, ExistsFromCreateToDelete) {
  CreateAndOpen(1024);
  FBL_EmbededFile file(*mContainer, kId);
  file.Open();
  EXPECT_FALSE(file.IsOpen());
  EXPECT_FALSE(file.Exists());
  EXPECT_EQ(file.GetLength(), 0u);
  // A file without storage refuses writes instead of creating itself.
  EXPECT_EQ(CodeOf([&] { file.WriteAt("x", 0, 1); }), kErrorAssertionFailed);

  // An Open that found nothing doesn't keep Create from making the file.
  file.Create();
  EXPECT_TRUE(file.Exists());
  EXPECT_FALSE(file.IsOpen());
  file.Open();
  file.Open();
  file.Write("hello", 5);
  // Opens are counted: after two of them the first Close leaves the file open.
  file.Close();
  EXPECT_TRUE(file.IsOpen());
  file.Close();
  EXPECT_FALSE(file.IsOpen());

  // Not written back yet, and yet there, also for the next Open.
  EXPECT_EQ(mContainer->GetFilesTable().FindDescriptor(kId)->descriptor.length, 0u);
  EXPECT_EQ(file.GetLength(), 5u);
  EXPECT_EQ(ReadWhole(file), (Bytes{'h', 'e', 'l', 'l', 'o'}));
  file.Create();
  EXPECT_EQ(file.GetLength(), 5u);

  file.Delete();
  file.Delete();
  EXPECT_FALSE(file.Exists());
  file.Create();
  EXPECT_EQ(ReadWhole(file), Bytes{});
}

TEST_F(EmbeddedFileTest, ClosingTheContainerWritesWhatIsCached) {
  CreateAndOpen(1024);
  FBL_EmbededFile file(*mContainer, kId);
  file.Create();
  WriteWhole(file, Pattern(5000, 1));
  mContainer->Close();
  EXPECT_FALSE(file.Exists());
  mContainer->Open();
  EXPECT_EQ(ReadWhole(file), Pattern(5000, 1));
  // The read before may have been served from the cache; this one has to fetch the bytes from the
  // container again.
  GetMainCache()->DropFileBlocks(file);
  EXPECT_EQ(ReadWhole(file), Pattern(5000, 1));
}

TEST_F(EmbeddedFileTest, GainedBytesReadZero) {
  for (const bool isCiphered : {false, true}) {
    SCOPED_TRACE(isCiphered);
    CreateAndOpen(2048);
    // What was in the segments before must not shine through.
    {
      FBL_EmbededFile old(*mContainer, kOtherId);
      old.Create();
      WriteWhole(old, Pattern(30'000, 1));
      FBL_EmbededFile behind(*mContainer, {1, 1, 1});
      behind.Create();
      old.Delete();
    }
    FBL_EmbededFile file(*mContainer, kId);
    if (isCiphered) Encipher(file, "key-1");
    file.Create();
    WriteWhole(file, Pattern(9000, 2));
    file.Open();
    file.Flush();
    file.SetLength(1003);
    file.SetPosition(4);
    file.SetLength(7001);
    // Changing the length leaves the position alone as long as it lies within the file.
    EXPECT_EQ(file.GetPosition(), 4u);
    file.SetPosition(20'000);
    file.Write("x", 1);
    file.Close();
    file.Flush();
    GetMainCache()->DropFileBlocks(file);

    // The model takes the same steps: 1003 bytes of the pattern survive the cut, zeros fill 1003
    // to 19,999, and 'x' at 20,000 makes 20,001 bytes. The stop at 7001 needs no step of its own,
    // since it only added zeros.
    Bytes expected = Pattern(9000, 2);
    expected.resize(1003);
    expected.resize(20'000);
    expected.push_back('x');
    EXPECT_EQ(ReadWhole(file), expected);
    mContainer->Close();
  }
}

TEST_F(EmbeddedFileTest, ChangesItsIdUnlessTaken) {
  CreateAndOpen(1024);
  FBL_EmbededFile file(*mContainer, kId);
  FBL_EmbededFile other(*mContainer, kOtherId);
  file.Create();
  other.Create();
  WriteWhole(file, {1, 2, 3});
  EXPECT_FALSE(file.ChangeId(kOtherId));
  EXPECT_EQ(file.GetId(), kId);
  EXPECT_TRUE(file.ChangeId({8, 8, 8}));
  FBL_EmbededFile renamed(*mContainer, {8, 8, 8});
  // The other object reads from storage, so the bytes still cached for this one must be written
  // first.
  file.Flush();
  EXPECT_EQ(ReadWhole(renamed), (Bytes{1, 2, 3}));
  EXPECT_FALSE(FBL_EmbededFile(*mContainer, kId).Exists());
}

TEST_F(EmbeddedFileTest, ChangesItsCipher) {
  CreateAndOpen(1024);
  // Length 0 takes the path that only swaps the handles. The length is also part of the id, which
  // gives each pass a file of its own.
  for (const u32 length : {0u, 5u, 1024u, 70'001u}) {
    SCOPED_TRACE(length);
    const Bytes content = Pattern(length, 3);
    FBL_EmbededFile file(*mContainer, {length, 1, 1});
    file.Create();
    WriteWhole(file, content);
    file.Open();  // the caller's own, which must stay good

    // The file isn't enciphered with this key, so the call must change nothing.
    file.ChangeCipher(MakeCipher("other", true), nullptr, nullptr);
    EXPECT_FALSE(file.GetReadCipher());
    file.ChangeCipher(nullptr, MakeCipher("key-1", false), MakeCipher("key-1", true));
    EXPECT_EQ(ReadWhole(file), content);
    if (length > 8) {
      // An object without ciphers sees the bytes as stored, which must not be the plain text. An
      // empty file would compare equal, so the short lengths are left out.
      FBL_EmbededFile raw(*mContainer, file.GetId());
      EXPECT_NE(ReadWhole(raw), content);
    }
    file.ChangeCipher(MakeCipher("other", true), nullptr, nullptr);
    EXPECT_TRUE(file.GetReadCipher());
    file.ChangeCipher(MakeCipher("key-1", true), MakeCipher("key-2", false),
                      MakeCipher("key-2", true));
    GetMainCache()->DropFileBlocks(file);
    EXPECT_EQ(ReadWhole(file), content);

    // A failure on the way leaves the file and its ciphers as they were.
    if (length > 0) {
      int writes = 0;
      mContainer->beforeWrite = [&] {
        // Only the first write fails; later ones pass, so the file can be used again afterwards.
        if (++writes == 1) throw xFBL_Exception(112);
      };
      EXPECT_EQ(CodeOf([&] { file.ChangeCipher(MakeCipher("key-2", true), nullptr, nullptr); }),
                112);
      mContainer->beforeWrite = nullptr;
      // Forces a read from storage with the ciphers the object still holds, which shows that bytes
      // and key still belong together.
      GetMainCache()->DropFileBlocks(file);
      EXPECT_EQ(ReadWhole(file), content);
    }
    file.ChangeCipher(MakeCipher("key-2", true), nullptr, nullptr);
    // ChangeCipher opens and closes the file for itself and must leave the caller's Open in place.
    EXPECT_TRUE(file.IsOpen());
    file.Close();
    FBL_EmbededFile raw(*mContainer, file.GetId());
    EXPECT_EQ(ReadWhole(raw), content);
  }
  mContainer->Close();
  CheckStructure(LoadFile(mPath));
}

TEST_F(EmbeddedFileTest, StreamsHaveTheContainersByteOrder) {
  for (const u8 byteOrder : {2, 1}) {
    CreateAndOpen(1024, byteOrder);
    FBL_FileStream stream(*mContainer, kId);
    stream.Create();
    stream.Open();
    EXPECT_EQ(stream.WriteString("hello"), 9u);
    EXPECT_EQ(stream.WriteString(""), 4u);
    stream.WriteU8(1);
    stream.WriteU16(0x0203);
    stream.WriteU32(100);
    const Bytes big = {0, 0, 0, 5, 'h', 'e', 'l', 'l', 'o', 0, 0, 0, 0, 1, 2, 3, 0, 0, 0, 100};
    const Bytes little = {5, 0, 0, 0, 'h', 'e', 'l', 'l', 'o', 0, 0, 0, 0, 1, 3, 2, 100, 0, 0, 0};
    EXPECT_EQ(ReadWhole(stream), byteOrder == 1 ? big : little);

    stream.SetPosition(0);
    FBL_String text;
    EXPECT_EQ(stream.ReadString(text), 9u);
    EXPECT_EQ(text, "hello");
    EXPECT_EQ(stream.ReadString(text), 4u);
    EXPECT_EQ(text, "");
    EXPECT_EQ(stream.ReadU8(), 1);
    EXPECT_EQ(stream.ReadU16(), 0x0203);
    // The position is 16, where the number 100 stands. Taken as a text length it asks for 100
    // bytes with none left, so the read is refused.
    EXPECT_EQ(CodeOf([&] { stream.ReadString(text); }), kErrorAssertionFailed);
    // The failed ReadString had already consumed those four bytes, so the position is set back.
    stream.SetPosition(16);
    EXPECT_EQ(stream.ReadU32(), 100u);
    stream.Close();
    mContainer->Close();
  }
}

TEST_F(EmbeddedFileTest, WordsCountFromOne) {
  CreateAndOpen(1024);
  FBL_ULongFile words(*mContainer, {7, kKindLocks, 0});
  words.Create();
  words.Open();
  EXPECT_EQ(words.GetWord(1), 0u);
  // Word 3 fills bytes 8 to 11 and word 5 bytes 16 to 19, so the length becomes 20 and the skipped
  // word 4 reads 0.
  words.SetWord(3, 33);
  words.SetWord(5, 55);
  EXPECT_EQ(words.GetLength(), 20u);
  EXPECT_EQ(words.GetWord(3), 33u);
  EXPECT_EQ(words.GetWord(4), 0u);
  words.Truncate(9);
  EXPECT_EQ(words.GetWord(5), 55u);
  words.Truncate(3);
  EXPECT_EQ(words.GetLength(), 12u);
  EXPECT_EQ(words.GetWord(3), 33u);
  EXPECT_EQ(words.GetWord(5), 0u);
}

// --- A long random run against a model in memory

class RandomRun : public EmbeddedFileTest {
 protected:
  // One file and what it should hold. A null key means plain text; the key is kept because a new
  // file object starts without ciphers.
  struct Modelled {
    std::unique_ptr<FBL_EmbededFile> file;
    std::optional<Bytes> content;  // none: the file doesn't exist
    const char* key = nullptr;
  };

  // Gives 0 to limit - 1; the limit must not be 0.
  u32 Below(u32 limit) { return mRandom() % limit; }

  void Reopen(u32 number) {
    Modelled& modelled = mFiles[number];
    // The new object exists before the assignment destroys the old one, whose destructor then
    // writes back what it had cached.
    modelled.file = std::make_unique<FBL_EmbededFile>(*mContainer, FBL_FileId{number, 3, 0});
    if (modelled.key) Encipher(*modelled.file, modelled.key);
  }

  void Check(Modelled& modelled) {
    ASSERT_EQ(modelled.file->Exists(), modelled.content.has_value());
    if (modelled.content) {
      // Compared inside ASSERT_TRUE so that a mismatch doesn't print thousands of bytes.
      ASSERT_TRUE(ReadWhole(*modelled.file) == *modelled.content);
    }
  }

  void ChangeContent(Modelled& modelled) {
    FBL_EmbededFile& file = *modelled.file;
    Bytes& content = *modelled.content;
    file.Open();
    if (Below(4) == 0) {
      // One time in three any length below 60,000, otherwise 0 to 149 percent of the present one:
      // 1000 bytes become at most 1490.
      content.resize(Below(3) == 0 ? Below(60'000) : content.size() * Below(150) / 100);
      file.SetLength(content.size());
    } else {
      // Mostly a place inside the file or right at its end. One time in ten the limit is 20,000
      // higher, so the write can leave a gap, which the resize below fills with zeros in the
      // model.
      const u32 start = Below(static_cast<u32>(content.size()) + (Below(10) == 0 ? 20'000 : 1));
      const Bytes data = Pattern(1 + Below(Below(5) == 0 ? 9000 : 100), mRandom());
      if (content.size() < start + data.size()) content.resize(start + data.size());
      std::copy(data.begin(), data.end(), content.begin() + start);
      file.SetPosition(start);
      file.Write(data.data(), static_cast<u32>(data.size()));
    }
    ASSERT_EQ(file.GetLength(), content.size());
    file.Close();
    // Keeps the files small enough for thousands of steps, and tries a deep cut as well.
    if (content.size() > 60'000) {
      file.Open();
      file.SetLength(100);
      file.Close();
      content.resize(100);
    }
  }

  void Replace(u32 number) {
    Modelled& modelled = mFiles[number];
    FBL_EmbededFile copy(*mContainer, {number, kKindConvertedValues, 0});
    // After the replacement the old object reads the new content with its own ciphers, so the copy
    // must use the same key.
    if (modelled.key) Encipher(copy, modelled.key);
    copy.Create();
    modelled.content = Pattern(Below(9000), number);
    WriteWhole(copy, *modelled.content);
    copy.ReplaceFile(*modelled.file);
  }

  void Step() {
    const u32 number = Below(kFiles);
    Modelled& modelled = mFiles[number];
    // A missing file can only be created, and that takes the whole step.
    if (!modelled.content) {
      modelled.file->Create();
      modelled.content.emplace();
      return;
    }
    // Out of 200, content changes take 150 and checks 20; the rarer actions share the rest, and
    // 196 to 199 do nothing.
    const u32 action = Below(200);
    if (action < 150) {
      ChangeContent(modelled);
    } else if (action < 170) {
      Check(modelled);
    } else if (action < 175) {
      modelled.file->Flush();
    } else if (action < 180) {
      Reopen(number);
    } else if (action < 184) {
      modelled.file->Delete();
      modelled.content.reset();
    } else if (action < 186) {
      mContainer->Compact();
    } else if (action < 188) {
      // Plain text and the two keys are equally likely. Passing the file's own read cipher as the
      // old one makes sure that the change isn't skipped.
      const char* const key = Below(3) == 0 ? nullptr : Below(2) == 0 ? "key-1" : "key-2";
      modelled.file->ChangeCipher(modelled.file->GetReadCipher(),
                                  key ? MakeCipher(key, false) : nullptr,
                                  key ? MakeCipher(key, true) : nullptr);
      modelled.key = key;
    } else if (action < 190) {
      Replace(number);
    } else if (action < 192) {
      // The file objects live on through this and must find their content again.
      mContainer->Close();
      mContainer->Open();
    } else if (action < 196) {
      modelled.file->SetWriteThrough(!modelled.file->IsWriteThrough());
    }
  }

  static constexpr u32 kFiles = 6;
  // The fixed seed makes a failing step come back when the same build runs again.
  std::mt19937 mRandom{42};
  // Destroyed before the members of the base class, so the files are gone before the container
  // they point to.
  Modelled mFiles[kFiles];
};

TEST_F(RandomRun, AgreesWithAModelInMemory) {
  CreateAndOpen(1024);
  for (u32 i = 0; i < kFiles; ++i) Reopen(i);
  for (int step = 0; step < 2500; ++step) {
    SCOPED_TRACE(step);
    Step();
    // A failed ASSERT only leaves the helper it stands in. Without this the run would go on with a
    // file and a model that no longer agree.
    if (HasFailure()) return;
  }
  for (Modelled& modelled : mFiles) Check(modelled);
  mContainer->Close();
  CheckStructure(LoadFile(mPath));
}

}  // namespace
