/*
 * Tests a file that keeps values as chains of fixed-size segments inside a container, and at the
 * end the reader of an older layout. Each test calls Make, which builds the container before the
 * file in it; Store and Load then pass whole values through, while ReadWord and WriteWord reach
 * single header words. The consistency checks share a set of the segments already claimed, so that
 * overlaps and lost segments show. Failing writes come from a count-down, damaged files from words
 * overwritten at chosen or random places.
 */
#include "db/kernel/storage/blob_file.h"

#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <random>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/error.h"
#include "db/kernel/storage/cache.h"
#include "db/kernel/storage/data_file.h"
#include "db/kernel/storage/error_code.h"

namespace {

constexpr u32 kSegmentSize = 160;  // 128 bytes of data each
constexpr FBL_FileId kId{1, kKindBlob, 3};

// Fails the write that the count-down reaches.
class TestedBLOBFile : public FBL_BLOBFile {
 public:
  using FBL_BLOBFile::FBL_BLOBFile;
  // With writesLeft at n, the n-th write from now throws before anything is written. The count
  // then stands at 0, which means off, so later writes succeed.
  u32 Write(const void* buffer, u32 count) override {
    if (writesLeft != 0 && --writesLeft == 0) throw xFBL_Exception(platform::kDiskFull);
    return FBL_BLOBFile::Write(buffer, count);
  }
  u32 writesLeft = 0;
};

class BLOBFileTest : public testing::Test {
 protected:
  // InitCaches raises 1 to 102,400 bytes, unless the machine allows less, while 0 would ask for
  // the largest cache it permits. A small cache makes the tests meet evictions as well.
  BLOBFileTest() { InitCaches(1); }
  ~BLOBFileTest() override {
    // The file is built on the container, and cached blocks point at their files, so the order is
    // file, container, caches.
    mFile.reset();
    mContainer.reset();
    FreeCaches();
    platform::DeleteFile(mPath);
  }

  // A file left from an earlier call must be reset first, since this replaces the container it was
  // built on. The ciphers are set before Create, so that they are in place for whatever it writes.
  void Make(u8 byteOrder = 2, const char* key = nullptr) {
    mContainer = std::make_unique<FBL_DataFile>(mPath.c_str(), nullptr);
    mContainer->CreateNew(1024, 1, byteOrder);
    mContainer->Open();
    mFile = std::make_unique<TestedBLOBFile>(*mContainer, kId, kSegmentSize);
    if (key) {
      const auto bytes = MakeSharable<FBL_EncryptionKey>(key, static_cast<u32>(strlen(key)));
      mFile->SetCipher(CreateCipher(kBlowfish, bytes, false), FBL_EmbededFile::kEncryptor);
      mFile->SetCipher(CreateCipher(kBlowfish, bytes, true), FBL_EmbededFile::kDecryptor);
    }
    mFile->Create();
    mFile->Open();
  }

  // A first segment of 0 asks WriteChain for a new chain; the number it returns stands for the
  // value from then on.
  u32 Store(const std::string& value) {
    return mFile->WriteChain(value.data(), static_cast<u32>(value.size()), 0, 0);
  }
  std::string Load(u32 first) {
    std::string value(mFile->GetStoredSize(first), '?');
    mFile->ReadChain(value.data(), static_cast<u32>(value.size()), first, 0);
    return value;
  }
  // The word comes back as stored, so callers reverse it themselves for byte order 1.
  u32 ReadWord(u64 position) {
    u32 word;
    mFile->SetPosition(position);
    mFile->Read(&word, 4);
    return word;
  }
  void WriteWord(u64 position, u32 word) {
    mFile->SetPosition(position);
    mFile->Write(&word, 4);
  }
  // Segments count from 1 and follow 1024 bytes of file header: segment 3 begins at 1024 + 2 * 160
  // = 1344. With 0, segment - 1 would wrap around.
  static u64 PositionOf(u32 segment) { return 1024 + u64{segment - 1} * kSegmentSize; }

  // Every segment must belong to one of these values or be free.
  void ExpectSound(const std::map<u32, std::string>& values) {
    // Only the keys matter here; the texts aren't compared.
    FBL_String report;
    FBL_BitSet used(mFile->SegmentsInFile());
    for (const auto& [first, value] : values) {
      EXPECT_TRUE(mFile->CheckChain(report, true, first, used));
    }
    EXPECT_TRUE(mFile->CheckFreedChain(report, true, used));
    EXPECT_EQ(report, "");
    // Inverted, the set holds the segments that no chain has claimed. A plain file may have none.
    // A ciphered one is written in whole cipher units, which can reach past the last segment in
    // use, and what lies there must be blank.
    used.Invert();
    for (RecID n = used.NextItem(0); n != 0; n = used.NextItem(n)) {
      EXPECT_TRUE(mFile->GetWriteCipher() && mFile->IsBlankSegment(n)) << "segment " << n;
    }
  }

  std::string mPath = platform::MakeTemporaryFile("kesk-blob-");
  std::unique_ptr<FBL_DataFile> mContainer;
  std::unique_ptr<TestedBLOBFile> mFile;
};

std::string MakeText(std::mt19937& random, u32 size) {
  std::string text(size, 0);
  for (char& c : text) c = static_cast<char>('a' + random() % 26);
  return text;
}

TEST_F(BLOBFileTest, LaysSegmentsOutInTheContainersByteOrder) {
  for (const u8 order : {2, 1}) {
    Make(order);
    const auto stored = [&](u32 word) { return order == 2 ? word : ReverseBytes(word); };
    EXPECT_TRUE(mFile->IsEmpty());
    EXPECT_EQ(mFile->GetLength(), 1024u);
    std::string value(300, 'a');
    const u32 first = Store(value);
    EXPECT_EQ(first, 1u);
    mFile->SetUncompressedSize(first, 999);
    // The words are the next segment, the first one, the place in the chain, the bytes held here,
    // and, in the first segment only, the stored and the uncompressed size. 300 bytes split into
    // 128 + 128 + 44.
    const u32 words[3][6] = {{2, 1, 1, 128, 300, 999}, {3, 1, 2, 128, 0, 0}, {0, 1, 3, 44, 0, 0}};
    for (u32 n = 1; n <= 3; ++n) {
      for (u32 i = 0; i < 6; ++i) {
        EXPECT_EQ(ReadWord(PositionOf(n) + 4 * i), stored(words[n - 1][i])) << n << " " << i;
      }
    }
    EXPECT_EQ(ReadWord(0), stored(kSegmentSize));

    // The second write covers bytes 250 to 269 and so crosses from segment 2 into segment 3 at
    // 256. Both stay inside the value, so no segment may be added.
    mFile->WriteChain("0123456789", 10, first, 5);
    mFile->WriteChain("01234567890123456789", 20, first, 250);
    value.replace(5, 10, "0123456789").replace(250, 20, "01234567890123456789");
    EXPECT_EQ(Load(first), value);
    EXPECT_EQ(mFile->SegmentsInFile(), 3u);

    // Freed segments are linked from the first of the value on.
    const u32 other = Store("x");
    // The fourth segment, still in use, keeps the file from becoming empty, so the links can be
    // looked at. The word at 4 is the head of the freed chain; in a freed segment the second word
    // names the one before it.
    mFile->DeleteChain(first);
    EXPECT_EQ(ReadWord(4), stored(1));
    EXPECT_EQ(ReadWord(PositionOf(2)), stored(3));
    EXPECT_EQ(ReadWord(PositionOf(2) + 4), stored(1));
    mFile->DeleteChain(other);
    EXPECT_TRUE(mFile->IsEmpty());
    mFile.reset();
  }
}

TEST_F(BLOBFileTest, AgreesWithTextsInMemory) {
  const struct {
    u8 byteOrder;
    const char* key;
  } cases[] = {{2, nullptr}, {1, nullptr}, {2, "secret"}};
  for (const auto& c : cases) {
    Make(c.byteOrder, c.key);
    std::mt19937 random(c.byteOrder);
    std::map<u32, std::string> values;
    for (int step = 0; step < 1500; ++step) {
      const u32 what = random() % 10;
      // Sizes around the ends of segments are the ones that go wrong.
      const u32 size = random() % 2 ? random() % 900 : random() % 7 * 128 + random() % 3;
      // With 30 values stored, a draw below 3 falls through to the overwriting branch, which keeps
      // their number bounded.
      if (values.empty() || (what < 3 && values.size() < 30)) {
        const std::string value = MakeText(random, size);
        const u32 first = Store(value);
        // A number that is already in the map would mean that two live values share a segment.
        ASSERT_TRUE(values.emplace(first, value).second);
        continue;
      }
      const auto chosen = std::next(values.begin(), random() % values.size());
      const u32 first = chosen->first;
      std::string& value = chosen->second;
      if (what < 6) {
        // The offset may equal the size, which makes the write an append.
        const u32 offset = random() % (value.size() + 1);
        const std::string piece = MakeText(random, size);
        ASSERT_EQ(mFile->WriteChain(piece.data(), size, first, offset), first);
        // The piece replaces what is there and extends the value if it is longer: 50 bytes at
        // offset 80 of 100 replace 20 and make it 130.
        value.replace(offset, std::min<std::size_t>(size, value.size() - offset), piece);
      } else if (what < 8) {
        mFile->SetChainSize(first, size);
        // A size of 0 removes the whole chain, so its number is no longer valid.
        if (size == 0) {
          values.erase(chosen);
          continue;
        }
        const std::size_t old = value.size();
        value.resize(size, 'z');
        // The test assumes nothing about the content of the added bytes, so it writes them before
        // they are compared.
        if (size > old) mFile->WriteChain(&value[old], size - old, first, old);
      } else if (what < 9) {
        mFile->DeleteChain(first);
        values.erase(chosen);
      } else {
        const u32 offset = random() % (value.size() + 1);
        std::string part(value.size() - offset, '?');
        mFile->ReadChain(part.data(), part.size(), first, offset);
        ASSERT_EQ(part, value.substr(offset));
      }
      // Steps that store a new value or cut one to 0 have already gone on to the next, so some of
      // these checks are passed over. Every third one also closes the container, to see that the
      // values survive that.
      if (step % 100 == 0) {
        mFile->Close();
        if (step % 300 == 0) {
          mFile->Flush();
          mContainer->Close();
          mContainer->Open();
        }
        mFile->Open();
        for (const auto& [number, text] : values) ASSERT_EQ(Load(number), text);
        ExpectSound(values);
      }
    }
    for (const auto& [first, value] : values) mFile->DeleteChain(first);
    EXPECT_TRUE(mFile->IsEmpty());
    mFile.reset();
  }
}

TEST_F(BLOBFileTest, RefusesOffsetsBeyondTheValue) {
  Make();
  // A new chain has size 0, so only offset 0 fits.
  EXPECT_EQ(CodeOf([&] { mFile->WriteChain("a", 1, 0, 1); }), 38);
  const u32 first = Store(std::string(256, 'a'));
  char byte;
  EXPECT_EQ(CodeOf([&] { mFile->ReadChain(&byte, 0, first, 256); }), 0);
  EXPECT_EQ(CodeOf([&] { mFile->ReadChain(&byte, 1, first, 256); }), 38);
  EXPECT_EQ(CodeOf([&] { mFile->WriteChain("a", 1, first, 257); }), 38);
  // In 32 bits the offset plus this count wraps around to 0; the call must be refused all the
  // same.
  EXPECT_EQ(CodeOf([&] { mFile->WriteChain("ab", 0xFFFFFFFF, first, 1); }), 38);
  EXPECT_EQ(mFile->SegmentsInFile(), 2u);
  // Even an empty value takes a segment, since it needs a number to be found by.
  const u32 empty = Store("");
  EXPECT_EQ(mFile->GetStoredSize(empty), 0u);
  EXPECT_EQ(mFile->SegmentsInFile(), 3u);
}

TEST_F(BLOBFileTest, AFailingWriteLeavesTheValueAsLongAsItWas) {
  Make();
  const std::string value(200, 'a');
  const std::string more(1000, 'b');
  const u32 first = Store(value);
  const u32 hole = Store(std::string(500, 'c'));
  const u32 last = Store("last");
  // This frees four segments. Growing the first value from 200 to 1200 bytes takes eight more, so
  // the file has to be extended, too.
  mFile->DeleteChain(hole);
  mFile->writesLeft = 1;
  EXPECT_EQ(CodeOf([&] { Store(value); }), platform::kDiskFull);
  EXPECT_EQ(mFile->GetFreedHead(), hole);
  int failures = 0;
  // Each round lets one more write through, until the call finishes before the count-down does. So
  // each of its writes fails once.
  for (u32 n = 1;; ++n) {
    mFile->writesLeft = n;
    const i32 code = CodeOf([&] { mFile->WriteChain(more.data(), 1000, first, 200); });
    mFile->writesLeft = 0;
    if (code == 0) break;
    ++failures;
    ASSERT_EQ(code, platform::kDiskFull);
    ASSERT_EQ(Load(first), value);
    // A second store, cut short at the same count, works on whatever the failed one left behind.
    // It may also succeed when it needs fewer writes, so its result is ignored.
    mFile->writesLeft = n;
    CodeOf([&] { Store(more); });
    mFile->writesLeft = 0;
    FBL_String report;
    // Both chains are checked against one set, so a segment that ended up in both is found.
    FBL_BitSet used(mFile->SegmentsInFile());
    ASSERT_TRUE(mFile->CheckChain(report, true, first, used)) << report.CString();
    ASSERT_TRUE(mFile->CheckChain(report, true, last, used)) << report.CString();
  }
  EXPECT_GT(failures, 10);
  EXPECT_EQ(Load(first), value + more);
}

TEST_F(BLOBFileTest, AValueThatCantBeShortenedOrDeletedDoesNoHarm) {
  Make();
  const std::string value(300, 'a');
  const u32 first = Store(value);
  const u32 hole = Store(value);
  const u32 middle = Store("middle");
  const u32 last = Store(value);
  // One write gets through and the second fails; by then the value must already read as its first
  // 200 bytes.
  mFile->writesLeft = 2;
  EXPECT_EQ(CodeOf([&] { mFile->SetChainSize(first, 200); }), platform::kDiskFull);
  EXPECT_EQ(Load(first), value.substr(0, 200));

  mFile->DeleteChain(hole);
  mFile->writesLeft = 4;  // its three segments are written, but not the start of the chain
  EXPECT_EQ(CodeOf([&] { mFile->DeleteChain(last); }), platform::kDiskFull);
  // The count-down is used up, so this deletion is written in full. It must join a freed chain
  // that the interrupted one has not spoiled.
  mFile->DeleteChain(middle);
  FBL_String report;
  FBL_BitSet used(mFile->SegmentsInFile());
  EXPECT_TRUE(mFile->CheckFreedChain(report, true, used)) << report.CString();
}

TEST_F(BLOBFileTest, CopiesAndImportsByteForByte) {
  Make();
  std::mt19937 random(5);
  const std::string content = MakeText(random, 70000);
  const std::string path = platform::MakeTemporaryFile("kesk-blob-import-");
  // The temporary stream is closed at the end of the statement, so the content is in the file
  // before the import.
  std::ofstream(path, std::ios::binary) << content;
  const u32 first = mFile->ImportFile(path.c_str(), 0);
  EXPECT_EQ(Load(first), content);
  const u32 copy = mFile->CopyChain(*mFile, first);
  EXPECT_NE(copy, first);
  EXPECT_EQ(Load(copy), content);

  std::ofstream(path, std::ios::binary | std::ios::trunc) << "short";
  // Importing onto an existing chain keeps its number but shrinks it from 547 segments to one.
  // ExpectSound below then finds the other 546 in the freed chain or fails.
  EXPECT_EQ(mFile->ImportFile(path.c_str(), first), first);
  EXPECT_EQ(Load(first), "short");
  platform::DeleteFile(path);
  EXPECT_EQ(CodeOf([&] { mFile->ImportFile(path.c_str(), first); }), 2);
  ExpectSound({{first, ""}, {copy, ""}});
}

TEST_F(BLOBFileTest, ReportsWhatIsWrong) {
  Make();
  const u32 a = Store(std::string(300, 'a'));  // segments 1 to 3
  const u32 b = Store(std::string(300, 'b'));  // 4 to 6
  const u32 c = Store(std::string(300, 'c'));  // 7 to 9
  Store("d");
  mFile->DeleteChain(c);
  // The offsets select the byte count (12), the index (8), the next segment (0) and, in a freed
  // segment, the previous one (4). The third write leads chain b from segment 5 into segment 2,
  // which belongs to a.
  WriteWord(PositionOf(2) + 12, 129);
  WriteWord(PositionOf(3) + 8, 7);
  WriteWord(PositionOf(5), 2);
  WriteWord(PositionOf(8) + 4, 5);

  FBL_String report;
  FBL_BitSet used(mFile->SegmentsInFile());
  EXPECT_FALSE(mFile->CheckChain(report, true, a, used));
  EXPECT_EQ(report,
            "\t\t\t\t\tBlock 2 has wrong mBytesInBlock must be <= 128 in fact 129\n"
            "\t\t\t\t\tBlock 3 has wrong mIndex must be 3 in fact 7\n");
  report.Clear();
  // Segment 2 is reached as the third of this chain, hence the expected index 3 and first block 4.
  // The walk ends there: the damaged index of segment 3 isn't reported again.
  EXPECT_FALSE(mFile->CheckChain(report, true, b, used));
  EXPECT_EQ(report,
            "\t\t\t\t\tBlock 2 already belong to OTHER record."
            "Probably developer forget call SetBlank() before AddRecord().\n"
            "\t\t\t\t\tBlock 2 has wrong mBytesInBlock must be <= 128 in fact 129\n"
            "\t\t\t\t\tBlock 2 has wrong mIndex must be 3 in fact 2\n"
            "\t\t\t\t\tBlock 2 has wrong mFirstBlock must be 4 in fact 1\n");
  report.Clear();
  EXPECT_FALSE(mFile->CheckFreedChain(report, true, used));
  EXPECT_EQ(report, "\t\t\t\t\tDeleted block 8 has wrong mPrevBlock must be 7 in fact 5\n");
  report.Clear();
  // Ten segments end at 1024 + 10 * 160 = 2624. Segment 12 begins beyond that, at 2784; segment 11
  // begins exactly there, so only its end, 2783, is reported.
  EXPECT_FALSE(mFile->CheckChain(report, true, 12, used));
  EXPECT_EQ(
      report,
      "\t\t\t\t\tBlock 12 has beging after EOF file length is 2624 but block beging is 2784\n");
  report.Clear();
  EXPECT_FALSE(mFile->CheckChain(report, true, 11, used));
  EXPECT_EQ(report,
            "\t\t\t\t\tBlock 11 has end after EOF file length is 2624 but block end is 2783\n");
  report.Clear();
  // Without reporting, the result is still false but no text is added.
  EXPECT_FALSE(mFile->CheckChain(report, false, a, used));
  EXPECT_EQ(report, "");

  mFile->RepairFreedChain();
  FBL_BitSet freed(mFile->SegmentsInFile());
  EXPECT_TRUE(mFile->CheckFreedChain(report, true, freed));
  EXPECT_EQ(freed.Count(), 3u);

  // A head beyond the file: the lowest free segment takes its place.
  WriteWord(4, 1000);
  // Reopening lets the file meet the head that was written behind its back.
  mFile->Close();
  mFile->Open();
  mFile->RepairFreedChain();
  EXPECT_EQ(ReadWord(4), 7u);
}

TEST_F(BLOBFileTest, SurvivesDamagedHeaders) {
  std::mt19937 random(3);
  int refused = 0;
  for (int round = 0; round < 300; ++round) {
    Make();
    std::vector<u32> firsts;
    for (u32 i = 0; i < 8; ++i) firsts.push_back(Store(MakeText(random, random() % 700)));
    mFile->DeleteChain(firsts[2]);
    mFile->DeleteChain(firsts[5]);
    const u32 count = mFile->SegmentsInFile();
    for (int i = 0; i < 3; ++i) {
      // Segment 0 stands for the file's own header, which PositionOf can't locate.
      const u32 segment = random() % (count + 1);
      const u64 at = (segment == 0 ? 0 : PositionOf(segment)) + random() % 6 * 4;
      // Two words in three get a number from 0 to just past the last segment, which makes
      // believable links, such as loops and chains that run into each other. The others are
      // arbitrary.
      WriteWord(at, random() % 3 != 0 ? random() % (count + 2) : random());
    }
    mFile->Close();
    if (CodeOf([&] { mFile->Open(); }) == 0) {
      FBL_String report;
      FBL_BitSet used(mFile->SegmentsInFile());
      // Any call may be refused here, so the codes are mostly ignored; what counts is that each
      // one returns.
      for (const u32 first : firsts) {
        mFile->CheckChain(report, true, first, used);
        refused += CodeOf([&] { Load(first); }) != 0;
        CodeOf([&] { Store(MakeText(random, 400)); });
        CodeOf([&] { mFile->SetChainSize(first, 900); });
        CodeOf([&] { mFile->DeleteChain(first); });
      }
      mFile->CheckFreedChain(report, true, used);
      CodeOf([&] { mFile->RepairFreedChain(); });
      // The bound shows that a chain linked in a circle doesn't fill the report without end.
      EXPECT_LT(report.Length(), 20000u);
      mFile->Close();
    }
    mFile->Delete();
    EXPECT_FALSE(mFile->Exists());
    mFile.reset();
  }
  // Guards against damage so mild that the test would prove nothing.
  EXPECT_GT(refused, 100);
}

TEST_F(BLOBFileTest, ReadsTheOldFormat) {
  Make();
  FBL_oldBLOBFile old(*mContainer, {1, kKindTable, 3}, 64);
  old.Create();
  old.Open();
  EXPECT_TRUE(old.IsEmpty());
  // Segment 1 and, in this order, 4 and 2 hold the first value, segment 3 the second.
  std::mt19937 random(1);
  const std::string value = MakeText(random, 48 + 64 + 20);
  const auto write = [&](u64 position, const auto& content, u32 size) {
    old.SetPosition(position);
    old.Write(content, size);
  };
  // The header holds the size, the number of further segments and then their numbers. After its 16
  // bytes the first segment has room for 48 of data; the others hold data only, so 48 + 64 + 20 =
  // 132.
  const u32 header[] = {132, 2, 4, 2};
  const u32 shortHeader[] = {5, 0};
  write(1024, header, 16);
  write(1040, value.data(), 48);
  write(1024 + 3 * 64, value.data() + 48, 64);
  write(1024 + 64, value.data() + 112, 20);
  write(1024 + 2 * 64, shortHeader, 8);
  write(1024 + 2 * 64 + 8, "short", 5);
  EXPECT_EQ(old.GetValueSize(1), 132u);
  std::string read(132, '?');
  old.ReadValue(1, read.data(), 132);
  EXPECT_EQ(read, value);
  std::string five(10, '?');
  // Asking for more than is stored leaves the rest of the buffer as it was.
  old.ReadValue(3, five.data(), 10);
  EXPECT_EQ(five, "short?????");

  // A million bytes can't fit in three segments, nor 132 in the first one alone. Four bytes for
  // each of 0x40000000 numbers would come to 0 in 32 bits.
  const u32 damaged[][2] = {{1000000, 2}, {132, 0x40000000}, {132, 0}};
  for (const auto& words : damaged) {
    write(1024, words, 8);
    EXPECT_EQ(CodeOf([&] { old.GetValueSize(1); }), 301);
  }
  EXPECT_EQ(CodeOf([&] { old.GetValueSize(9); }), 301);
  old.Close();
}

}  // namespace
