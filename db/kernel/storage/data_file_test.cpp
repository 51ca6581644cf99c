/*
 * Checks a container of embedded files down to the bytes on disk: layout, reuse of space, damaged
 * input, old tables, failing writes and crashes. The tests fill mContainer through embedded files,
 * close it, then compare the raw bytes at mPath or open it again. Some put bytes of their own at
 * mPath, which needs the container closed first. The change tests let one write fail, read what is
 * left, repeat the change and compare. Fixed offsets rest on segments of 1024 bytes, numbered from
 * 1 behind a header of 1024 bytes, so segment n begins at n * 1024.
 */
#include "db/kernel/storage/data_file.h"

#include <sys/stat.h>

#include <map>
#include <random>

#include "db/kernel/storage/container_fixture.h"

#ifdef __SANITIZE_ADDRESS__
// These tests read whole containers over and over. Kept back as long as usual, the freed copies
// would fill the address space.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
  return "quarantine_size_mb=16";
}
#endif

namespace {

class DataFileTest : public ContainerTest {
 protected:
  static constexpr FBL_FileId kFirst{7, kKindTable, 1};
  // The bytes within the word differ, as do those of the last part, so a field stored in the wrong
  // byte order shows up in the expected tables.
  static constexpr FBL_FileId kSecond{0x01020304, kKindIndex, 0x0506};
  static constexpr FBL_FileId kThird{9, kKindBlob, 0};

  // Also used for an id that exists already: Create must accept it, and the file must keep its
  // entry in the table.
  void Put(FBL_FileId id, const Bytes& bytes) {
    FBL_EmbededFile file(*mContainer, id);
    file.Create();
    WriteWhole(file, bytes);
  }
};

// Pads with zeros up to the length, so a table of 44 bytes can be compared with a whole segment.
// Parts that are longer together are cut.
Bytes Join(std::initializer_list<Bytes> parts, u32 length) {
  Bytes all;
  for (const Bytes& part : parts) all.insert(all.end(), part.begin(), part.end());
  all.resize(length);
  return all;
}

// Nothing is checked here: start + count must not exceed the size, so callers make sure of the
// size first.
Bytes Slice(const Bytes& bytes, u32 start, u32 count) {
  return {bytes.begin() + start, bytes.begin() + start + count};
}

// Compares the stored bytes with tables written out by hand. The link of segment n is at 1024 + 4
// * (n - 1) and names the next segment of its chain; 255 four times ends a chain, 0 is a free
// segment. An entry of the table of files has 24 bytes: first segment, number of segments, length
// in 8 bytes, then the id. Entry 0 is the table itself, hence its length of 72 for two files and a
// file count of 3.
TEST_F(DataFileTest, StoresItsTablesInBothByteOrders) {
  const Bytes littleHeader = {0, 2, 32, 0, 0x90, 1, 1, 0, 0, 4, 0, 0, 1, 0, 0, 0, 3, 0, 0, 0, 2, 0,
                              0, 0, 4,  0, 0,    0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  const Bytes bigHeader = {0, 1, 0, 32, 0, 1, 1, 0x90, 0, 0, 4, 0, 0, 0, 0, 1, 0, 0, 0, 3, 0, 0,
                           0, 2, 0, 0,  0, 4, 0, 0,    0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  // Segment 1 holds the links; 2 the table of files; 3 and 5 the first file, 4 the second.
  const Bytes littleLinks = {1,   0,   0,   0,   255, 255, 255, 255, 5, 0, 0, 0,
                             255, 255, 255, 255, 255, 255, 255, 255, 0, 0, 0, 0};
  const Bytes bigLinks = {0,   0,   0,   1,   255, 255, 255, 255, 0, 0, 0, 5,
                          255, 255, 255, 255, 255, 255, 255, 255, 0, 0, 0, 0};
  const Bytes littleFiles = {2, 0, 0, 0, 1, 0, 0, 0, 72, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                             0, 0, 1, 0, 0, 0, 3, 0, 0,  0, 2, 0, 0, 0, 1, 4, 0, 0,
                             0, 0, 0, 0, 7, 0, 0, 0, 3,  0, 1, 0, 4, 0, 0, 0, 1, 0,
                             0, 0, 5, 0, 0, 0, 0, 0, 0,  0, 4, 3, 2, 1, 5, 0, 6, 5};
  const Bytes bigFiles = {0, 0, 0, 2, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 72, 0, 0, 0, 0, 0, 1, 0, 0,
                          0, 0, 0, 3, 0, 0, 0, 2, 0, 0, 0, 0, 0, 0, 4, 1,  0, 0, 0, 7, 0, 3, 0, 1,
                          0, 0, 0, 4, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 5,  1, 2, 3, 4, 0, 5, 5, 6};
  for (const bool isBig : {false, true}) {
    CreateAndOpen(1024, isBig ? 1 : 0);
    EXPECT_EQ(mContainer->IsSwapped(), isBig);
    // The order matters: the first file gets segment 3, the second 4, so the first can grow only
    // into 5. Its chain 3, 5 then shows that links are followed rather than neighbours read.
    Put(kFirst, {'a'});
    Put(kSecond, {'h', 'e', 'l', 'l', 'o'});
    const Bytes longer = Pattern(1025, 1);
    Put(kFirst, longer);
    mContainer->Close();

    const Bytes bytes = LoadFile(mPath);
    // The header and five segments. The slices below read up to byte 5120, so a shorter file must
    // end the test here.
    ASSERT_EQ(bytes.size(), 6 * 1024u);
    EXPECT_EQ(Slice(bytes, 0, 1024), Join({isBig ? bigHeader : littleHeader}, 1024));
    EXPECT_EQ(Slice(bytes, 1024, 1024), Join({isBig ? bigLinks : littleLinks}, 1024));
    EXPECT_EQ(Slice(bytes, 2048, 72), isBig ? bigFiles : littleFiles);
    EXPECT_EQ(Slice(bytes, 3072, 1024), Slice(longer, 0, 1024));
    EXPECT_EQ(Slice(bytes, 4096, 5), (Bytes{'h', 'e', 'l', 'l', 'o'}));
    // Byte 1025 of the longer file is the first one in its second segment, number 5.
    EXPECT_EQ(bytes[5120], longer[1024]);

    mContainer->Open();
    FBL_EmbededFile first(*mContainer, kFirst);
    EXPECT_EQ(ReadWhole(first), longer);
    mContainer->Close();
    // Peeking needs no open container, and gives the numbers in the machine's own order whichever
    // order they are stored in.
    const auto header = FBL_DataFile::PeekHeader(mPath.c_str());
    ASSERT_TRUE(header);
    EXPECT_EQ(header->segmentSize, 1024u);
    EXPECT_EQ(header->FormatVersion(), 400);
  }
}

TEST_F(DataFileTest, RoundsTheSegmentSize) {
  // A new container has a header of 1024 bytes whatever the segment size, one segment of links and
  // one for the table of files. Asking for 5000 gives 1024 + 2 * 4096 = 9216 bytes.
  for (const auto& [asked, given] : {std::pair{1000u, 1024u}, {5000, 4096}, {100'000, 65536}}) {
    mContainer->CreateNew(asked, 1, 0);
    EXPECT_FALSE(mContainer->IsOpen());
    EXPECT_EQ(platform::GetFileLength(mPath), 1024 + 2 * given);
    EXPECT_EQ(FBL_DataFile::PeekHeader(mPath.c_str())->segmentSize, given);
  }
  EXPECT_FALSE(FBL_DataFile::PeekHeader((mPath + "none").c_str()));
  // Long enough to hold a header, so it must be turned down for its content and not for its
  // length.
  StoreFile(mPath, Pattern(5000, 3));
  EXPECT_FALSE(FBL_DataFile::PeekHeader(mPath.c_str()));
}

TEST_F(DataFileTest, ReusesEntriesAndSegmentsOfDeletedFiles) {
  CreateAndOpen(1024);
  // Each file takes two segments: 3 and 4, 5 and 6, 7 and 8.
  for (const FBL_FileId id : {kFirst, kSecond, kThird}) Put(id, Pattern(2000, id.word));
  FBL_FilesTableEmb& table = mContainer->GetFilesTable();
  FBL_EmbededFile(*mContainer, kFirst).Delete();
  // The freed entry is in the middle, so the table keeps its length of four entries while the file
  // count drops to 3, the table itself included.
  EXPECT_EQ(table.GetLength(), 4 * 24u);
  EXPECT_EQ(mContainer->GetHeader().fileCount, 3u);

  // Takes over entry 1 and segment 3 of the deleted file. Even an empty file holds one segment,
  // which leaves 4 free for the compaction below.
  Put({20, 3, 0}, {});
  EXPECT_EQ(table.FindDescriptor({20, 3, 0})->index, 1);
  EXPECT_EQ(table.FindDescriptor({20, 3, 0})->descriptor.firstSegment, 3u);
  FBL_EmbededFile(*mContainer, kThird).Delete();
  // This entry was the last one, so the table can be cut from 96 to 72 bytes.
  EXPECT_EQ(table.GetLength(), 3 * 24u);
  EXPECT_FALSE(table.FindDescriptor(kThird));

  // The freed segment lies before the file's end; compaction moves the last one there.
  const u64 before = mContainer->GetLength();
  mContainer->Compact();
  EXPECT_EQ(mContainer->GetLength(), before - 1024);
  FBL_EmbededFile second(*mContainer, kSecond);
  EXPECT_EQ(ReadWhole(second), Pattern(2000, kSecond.word));
  mContainer->Close();
  CheckStructure(LoadFile(mPath));
}

TEST_F(DataFileTest, GrowsItsLinkTableAndReachesFarSegmentsQuickly) {
  CreateAndOpen(1024);
  // This takes 586 segments. A segment of links covers 256 of them, so two would reach only to 512
  // and a third is needed.
  const Bytes large = Pattern(600'000, 5);
  Put(kFirst, large);
  Put(kSecond, {'x'});
  EXPECT_EQ(mContainer->GetHeader().linkTableSegments, 3u);
  // The link table stays in one piece from segment 1 on, so its second segment displaces the table
  // of files from 2. The first segment beyond the 256 covered until then is 257.
  EXPECT_EQ(mContainer->GetHeader().filesTableSegment, 257u);

  FBL_EmbededFile file(*mContainer, kFirst);
  file.Open();
  for (u32 i = 0, at = 0; i < 2000; ++i) {
    // Jumps both ways: 377777, then back to 156554, then on to 534331. The remainder keeps the
    // position below the length of 600000.
    at = (at + 377'777) % 599'000;
    u8 byte;
    file.SetPosition(at);
    file.Read(&byte, 1);
    ASSERT_EQ(byte, large[at]);
  }
  file.Close();
  mContainer->Close();
  CheckStructure(LoadFile(mPath));
}

TEST_F(DataFileTest, RefusesWhatItCantReadAndLeavesItAsItIs) {
  CreateAndOpen(1024);
  Put(kFirst, Pattern(3000, 1));
  mContainer->Close();
  // Here segment 2 has the table of files and 3, 4 and 5 the file, which the offsets below depend
  // on.
  const Bytes good = LoadFile(mPath);

  const struct {
    u32 offset;
    u32 word;
    i32 code;
  } kCases[] = {
      {4, 0x00010191, kErrorNewerVersion},  // format 401
      {8, 0, kErrorDataFile},               // segment size
      {8, 1000, kErrorDataFile},
      {12, 0, kErrorDataFile},  // link table segments
      {12, 0x7FFFFFFF, kErrorDataFile},
      {12, 2, kErrorDataFile},
      {20, 0, kErrorDataFile},  // table of files
      {20, 0x10000000, kErrorDataFile},
      {2048 + 8, 0x7FFFFFFF, kErrorDataFile},  // its length
      {2048 + 20, 5, kErrorDataFile},          // its id
  };
  // A refused container must stay closed, and its bytes must stay as they were found: opening may
  // not mend or mark anything before it has accepted the tables.
  for (const auto& damage : kCases) {
    Bytes bytes = good;
    Store<u32>(&bytes[damage.offset], damage.word);
    StoreFile(mPath, bytes);
    EXPECT_EQ(CodeOf([&] { mContainer->Open(); }), damage.code) << damage.offset;
    EXPECT_FALSE(mContainer->IsOpen());
    EXPECT_EQ(LoadFile(mPath), bytes);
  }

  // What is no database has no version that could be too new.
  const std::string_view text = "Dear all, this is a letter and holds no records whatever.";
  const Bytes letter(text.begin(), text.end());
  StoreFile(mPath, letter);
  EXPECT_EQ(CodeOf([&] { mContainer->Open(); }), kErrorDataFile);
  EXPECT_EQ(LoadFile(mPath), letter);

  // Damage to one file leaves the others alone.
  const struct {
    u32 offset;
    u32 word;
    i32 openCode;
    // Looked at only when opening succeeds. A chain that ends early is noticed when reading gets
    // there: segments 3 and 4 hold 2048 of the 3000 bytes.
    i32 readCode;
  } kFileCases[] = {
      {2048 + 24, 99, kErrorDataFile, 0},                    // first segment
      {2048 + 24 + 8, 0x7FFFFFFF, kErrorDataFile, 0},        // length
      {1024 + 4 * 3, 3, kErrorDataFile, 0},                  // 3, 4, 3, ...
      {1024 + 4 * 3, 2, kErrorDataFile, 0},                  // into the table of files
      {1024 + 4 * 3, 0xFFFFFFFF, 0, kErrorAssertionFailed},  // too short
  };
  for (const auto& damage : kFileCases) {
    Bytes bytes = good;
    Store<u32>(&bytes[damage.offset], damage.word);
    StoreFile(mPath, bytes);
    mContainer->Open();
    // Comes before the damaged file is touched, so its segments must be found without harm from
    // the bad entry or chain.
    Put(kSecond, {'o', 'k'});
    {
      FBL_EmbededFile first(*mContainer, kFirst);
      EXPECT_EQ(CodeOf([&] { first.Open(); }), damage.openCode) << damage.word;
      EXPECT_EQ(first.IsOpen(), damage.openCode == 0);
      if (first.IsOpen()) {
        Bytes buffer(3000);
        EXPECT_EQ(CodeOf([&] { first.Read(buffer.data(), 3000); }), damage.readCode);
        first.Close();
      }
      // Deleting must cope with a chain that runs in a circle or into the table of files. The
      // second file is read after reopening to show that nothing of it was given away.
      first.Delete();
      EXPECT_FALSE(first.Exists());
      first.Create();
      EXPECT_EQ(ReadWhole(first), Bytes{});
    }
    mContainer->Close();
    mContainer->Open();
    FBL_EmbededFile second(*mContainer, kSecond);
    EXPECT_EQ(ReadWhole(second), (Bytes{'o', 'k'}));
    mContainer->Close();
  }
}

// Builds a table with entries of 20 bytes, whose length has 4 bytes instead of 8, and opens it in
// both byte orders.
TEST_F(DataFileTest, ConvertsOldTablesOfFilesOnce) {
  for (const u8 byteOrder : {2, 1}) {
    const bool swapped = byteOrder != 2;
    CreateAndOpen(1024, byteOrder);
    Put(kFirst, Pattern(3000, 1));
    Put(kSecond, Pattern(10, 2));
    mContainer->Close();

    // The same container as format 393 had it.
    Bytes old = LoadFile(mPath);
    StoreStored<u32>(&old[4], 0x00010000 | 393, swapped);
    const Bytes table = Slice(old, 2048, 72);
    for (u32 i = 0; i < 3; ++i) {
      const u8* const entry = &table[24 * i];
      u8* const out = &old[2048 + 20 * i];
      std::copy(entry, entry + 8, out);
      // Entry 0 describes the table itself, so its length must shrink with the entries: 3 * 20 =
      // 60 instead of 72.
      const u64 length = i == 0 ? 60 : LoadStored<u64>(entry + 8, swapped);
      StoreStored<u32>(out + 8, static_cast<u32>(length), swapped);
      std::copy(entry + 16, entry + 24, out + 12);
    }
    StoreFile(mPath, old);

    // The version remains 393 after the conversion, so it can't tell that the entries are long
    // already. The second round shows that they aren't converted again.
    for (int time = 0; time < 2; ++time) {
      mContainer->Open();
      EXPECT_EQ(mContainer->GetHeader().tableMark, 64);
      EXPECT_EQ(mContainer->GetHeader().FormatVersion(), 393);
      EXPECT_EQ(mContainer->GetFilesTable().GetLength(), 72u);
      {
        FBL_EmbededFile first(*mContainer, kFirst);
        FBL_EmbededFile second(*mContainer, kSecond);
        EXPECT_EQ(ReadWhole(first), Pattern(3000, 1));
        EXPECT_EQ(ReadWhole(second), Pattern(10, 2));
      }
      mContainer->Close();
    }
    if (!swapped) CheckStructure(LoadFile(mPath));
  }
}

TEST_F(DataFileTest, ReadOnlyFilesAreReadAndNeverWritten) {
  CreateAndOpen(1024);
  Put(kFirst, Pattern(3000, 1));
  Put({5, kKindLocks, 0}, {1, 2, 3});
  mContainer->Flush();
  mContainer->CopyTo(mOtherPath);  // as after a crash
  mContainer->Close();
  const Bytes bytes = LoadFile(mOtherPath);
  StoreFile(mPath, bytes);

  // Opening a copy taken in use would otherwise clean up and write. The comparison of bytes below
  // shows that neither this nor the refused calls change anything.
  ASSERT_EQ(chmod(mPath.c_str(), 0400), 0);
  mContainer->Open();
  EXPECT_TRUE(mContainer->IsReadOnly());
  {
    FBL_EmbededFile first(*mContainer, kFirst);
    EXPECT_EQ(ReadWhole(first), Pattern(3000, 1));
    // Deleting does nothing here and reports nothing, whereas creating a file throws.
    first.Delete();
    EXPECT_TRUE(first.Exists());
    EXPECT_EQ(CodeOf([&] { Put(kThird, {}); }), 5);
    EXPECT_FALSE(FBL_EmbededFile(*mContainer, kThird).Exists());
  }
  mContainer->Close();
  EXPECT_EQ(LoadFile(mPath), bytes);
  ASSERT_EQ(chmod(mPath.c_str(), 0600), 0);
}

// --- Failing writes at every point of every change

class ChangeTest : public DataFileTest {
 protected:
  using Contents = std::map<u32, Bytes>;  // of the files of kind 3, by the word of their id

  struct Change {
    const char* name;
    // Gets the test as an argument because the list of changes is built once and outlives any
    // single test object.
    std::function<void(ChangeTest&)> run;
    u32 moreFiles = 1;  // of 100 segments
  };

  static std::unique_ptr<FBL_EmbededFile> Get(FBL_DataFile& container, u32 word) {
    return std::make_unique<FBL_EmbededFile>(container, FBL_FileId{word, kKindTable, 0});
  }
  std::unique_ptr<FBL_EmbededFile> Get(u32 word) { return Get(*mContainer, word); }

  // With the right number of large files the link table is almost full. There are free segments
  // before the end.
  void Prepare(u32 moreFiles) {
    CreateAndOpen(1024);
    for (u32 word = 1; word <= 60; ++word) {
      auto file = Get(word);
      file->Create();
      // Files 2 to 1 + moreFiles are the large ones, of 98 segments each. With one of them about
      // 220 of the 256 links are in use, and the 78 segments that lengthening file 50 adds go past
      // the end. Four and six large files come as close to 512 and 768.
      WriteWhole(*file, Pattern(word <= 1 + moreFiles && word > 1 ? 100'000 : 1500, word));
    }
    Get(20)->Delete();
    Get(21)->Delete();
    // Nothing but the change itself may have to be written.
    mContainer->Flush();
  }

  // A word that is missing means no such file, which differs from an empty one. Only kKindTable is
  // looked at, so a renamed file counts as gone. The range reaches past 60 to take in file 65,
  // which a change creates.
  static Contents ReadAll(FBL_DataFile& container) {
    Contents contents;
    for (u32 word = 1; word <= 70; ++word) {
      auto file = Get(container, word);
      if (file->Exists()) contents[word] = ReadWhole(*file);
    }
    return contents;
  }

  // Whether `now` is `before` with some of the bytes that make it `after`; the others are zero.
  static bool IsGrowing(const Bytes& before, const Bytes& now, const Bytes& after) {
    // These bounds also keep the accesses to `after` below within range.
    if (now.size() < before.size() || now.size() > after.size()) return false;
    for (u32 i = 0; i < now.size(); ++i) {
      // Within the old length each byte must be right already; beyond it zero will do too. Growing
      // from 1500 to 81500 bytes, a file of 3000 may have zeros from 2000 on, but no stray bytes.
      if (now[i] != after[i] && (i < before.size() || now[i] != 0)) return false;
    }
    return std::equal(before.begin(), before.end(), after.begin());
  }

  // Every file must be as it was before or after the change; one that is being lengthened may be
  // anything between.
  static void ExpectBetween(const Contents& before, const Contents& after, const Contents& now) {
    for (u32 word = 1; word <= 70; ++word) {
      const auto get = [word](const Contents& contents) -> const Bytes* {
        const auto found = contents.find(word);
        return found == contents.end() ? nullptr : &found->second;
      };
      const Bytes* const was = get(before);
      const Bytes* const is = get(now);
      const Bytes* const becomes = get(after);
      if (!is) {
        // A file may be missing only if it was missing before or is to be missing afterwards.
        EXPECT_TRUE(!was || !becomes) << "file " << word << " is lost";
      } else {
        EXPECT_TRUE((was && *is == *was) || (becomes && *is == *becomes) ||
                    (becomes && IsGrowing(was ? *was : Bytes{}, *is, *becomes)))
            << "file " << word << ", " << is->size() << " bytes";
      }
    }
  }

  static const std::vector<Change>& Changes() {
    const auto lengthen = [](ChangeTest& test) {
      auto file = test.Get(50);
      // The first 1500 bytes repeat what the file holds, since a file caught halfway must still
      // begin with its old content.
      WriteWhole(*file, Join({Pattern(1500, 50), Pattern(80'000, 99)}, 81'500));
      file->Flush();
    };
    // The link table grows over the first segment of the table of files, that of another file, and
    // one in the middle of a chain.
    static const std::vector<Change> changes = {
        {"grow the link table", lengthen},
        {"grow the link table again", lengthen, 4},
        {"grow the link table once more", lengthen, 6},
        {"shorten",
         [](ChangeTest& test) {
           auto file = test.Get(2);
           file->Open();
           file->SetLength(1000);
           file->Close();
         }},
        {"create", [](ChangeTest& test) { test.Get(65)->Create(); }},
        {"delete", [](ChangeTest& test) { test.Get(2)->Delete(); }},
        {"rename",
         [](ChangeTest& test) {
           auto file = test.Get(3);
           // The change is run again after a failure, and also after it has succeeded; by then the
           // file may have its new id.
           if (file->Exists()) {
             EXPECT_TRUE(file->ChangeId({3, kKindNulls, 0}));
           }
         }},
        {"replace",
         [](ChangeTest& test) {
           // Has another kind than the files compared, so a copy left behind by a failure isn't
           // taken for one of them.
           FBL_EmbededFile copy(*test.mContainer, {2, kKindConvertedValues, 0});
           copy.Create();
           WriteWhole(copy, Pattern(5000, 77));
           auto file = test.Get(2);
           copy.ReplaceFile(*file);
         }},
        {"compact", [](ChangeTest& test) { test.mContainer->Compact(); }},
    };
    return changes;
  }
};

TEST_F(ChangeTest, AFailingWriteLosesNothingAndTheChangeCanBeRepeated) {
  for (const Change& change : Changes()) {
    SCOPED_TRACE(change.name);
    bool hasFailed = true;
    // Tries the writes 0 to 8 one by one, then 21, 34 and 47, and stops early once a change gets
    // through without reaching the failing write.
    for (int failAt = 0; hasFailed && failAt < 60; failAt += failAt < 8 ? 1 : 13) {
      SCOPED_TRACE(failAt);
      Prepare(change.moreFiles);
      const Contents before = ReadAll(*mContainer);
      int writes = 0;
      mContainer->beforeWrite = [&] {
        // Exactly one write fails; later ones go through, so cleaning up after the failure can
        // still write.
        if (writes++ == failAt) throw xFBL_Exception(112);
      };
      hasFailed = CodeOf([&] { change.run(*this); }) == 112;
      // The function refers to `writes`, which goes with this round, and the repeated change must
      // not fail.
      mContainer->beforeWrite = nullptr;
      // Read from the container that is still open, so what it keeps in memory must fit what the
      // failed change left behind.
      const Contents failed = ReadAll(*mContainer);
      change.run(*this);
      const Contents after = ReadAll(*mContainer);
      ExpectBetween(before, after, failed);
      mContainer->Close();
      mContainer->Open();
      EXPECT_EQ(ReadAll(*mContainer), after);
      mContainer->Compact();  // gives back what the failure may have lost
      mContainer->Close();
      CheckStructure(LoadFile(mPath));
      if (HasFailure()) return;
    }
  }
}

TEST_F(DataFileTest, OpeningAfterACrashDeletesTemporaryFiles) {
  CreateAndOpen(1024);
  for (const u16 kind : {kKindLocks, kKindTable, kKindTemporaryTable, kKindIndex}) {
    Put({1, kind, 0}, Pattern(3000, kind));
  }
  mContainer->Flush();
  // Copied while in use, so the copy looks like a container that was never closed. It is put at
  // mPath only after the original has been closed.
  mContainer->CopyTo(mOtherPath);
  mContainer->Close();
  StoreFile(mPath, LoadFile(mOtherPath));
  mContainer->Open();
  for (const u16 kind : {kKindLocks, kKindTable, kKindTemporaryTable, kKindIndex}) {
    FBL_EmbededFile file(*mContainer, {1, kind, 0});
    // The bit 0x8000 of the kind marks temporary files; the others must survive with their
    // content.
    EXPECT_EQ(file.Exists(), (kind & 0x8000) == 0);
    if (file.Exists()) {
      EXPECT_EQ(ReadWhole(file), Pattern(3000, kind));
    }
  }
  mContainer->Close();
  CheckStructure(LoadFile(mPath));
}

TEST_F(DataFileTest, DamagedFilesGiveErrorsOnly) {
  CreateAndOpen(1024);
  for (u32 word = 1; word <= 30; ++word) Put({word, kKindTable, 0}, Pattern(word * 500, word));
  mContainer->Close();
  const Bytes good = LoadFile(mPath);
  const u32 table = 1024 + (mContainer->GetHeader().filesTableSegment - 1) * 1024;

  // A fixed seed makes each run damage the same bytes, so a failing round can be repeated by its
  // number.
  std::mt19937 random(1);
  int readable = 0;
  Bytes bytes;
  for (int i = 0; i < 80; ++i) {
    SCOPED_TRACE(i);
    bytes = good;
    bytes[36] = i % 2;  // cleaning up after a crash must cope too
    if (i % 10 == 0) bytes.resize(random() % bytes.size());
    // Containers cut to 4096 bytes or less get no further damage, since the offsets below might
    // lie beyond their end.
    for (u32 changes = 1 + random() % 4; changes != 0 && bytes.size() > 4096; --changes) {
      // The header, the links and the table of files. The 31 entries of the latter take 744 bytes.
      const u32 areas[] = {random() % 44, 1024 + random() % 900, table + random() % 740};
      const u32 offset = areas[random() % 3];
      const u32 values[] = {0, 1, 255, random() % 256, bytes[offset] ^ (1u << random() % 8)};
      bytes[offset] = static_cast<u8>(values[random() % 5]);
    }
    StoreFile(mOtherPath, bytes);
    FBL_DataFile damaged(mOtherPath.c_str(), nullptr);
    // Which error comes out doesn't matter here, nor whether there is one; the container just has
    // to stay usable or closed.
    CodeOf([&] { damaged.Open(); });
    if (!damaged.IsOpen()) continue;
    for (u32 word = 1; word <= 30; ++word) {
      FBL_EmbededFile file(damaged, {word, kKindTable, 0});
      CodeOf([&] {
        file.Open();
        if (!file.IsOpen()) return;
        // A damaged length could ask for any amount of memory. The longest undamaged file has
        // 15000 bytes, so the limit cuts none of them.
        Bytes content(static_cast<u32>(std::min<u64>(file.GetLength(), 100'000)));
        file.Read(content.data(), static_cast<u32>(content.size()));
        if (content == Pattern(word * 500, word)) ++readable;
        // Lengthening and writing make the container allocate segments while its links may be
        // wrong.
        file.SetLength(word * 700);
        file.SetPosition(0);
        file.Write(good.data(), 100);
        file.Flush();
      });
      if (word % 7 == 0) CodeOf([&] { file.Delete(); });
    }
    CodeOf([&] { damaged.Compact(); });
    CodeOf([&] { damaged.Close(); });
  }
  // Of at most 80 * 30 = 2400 reads. Without this the test would also pass if no damaged container
  // could be opened.
  EXPECT_GT(readable, 200);
}

}  // namespace
