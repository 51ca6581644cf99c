/*
 * Tests reading, writing and line reading through a real cache over a file in memory, first with
 * fixed examples, then with a long random run. RandomRun applies its changes both to a file and to
 * a plain array, its model, and compares the two; two files share one small cache, so they compete
 * for its room. A second record, flushed and changed, tells which bytes the device must still hold
 * when a write has failed. The seeds are fixed, so a failing run can be repeated.
 */
#include "db/kernel/storage/file.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "db/kernel/storage/memory_file.h"

namespace {

constexpr u32 kSmallCache = 102'400;

std::vector<u8> Bytes(const std::string& text) {
  return {text.begin(), text.end()};
}

TEST(FileTest, ReadsAllBytesOrNone) {
  FBL_Cache cache(kSmallCache, 1024);
  MemoryFile file(cache, Bytes("0123456789"));
  const FBL_OpenedFile opened(file);
  char buffer[20];
  EXPECT_EQ(file.Read(buffer, 8), 8u);
  EXPECT_THROW(file.Read(buffer, 3), xFBL_Exception);
  EXPECT_EQ(file.GetPosition(), 8u);
  EXPECT_EQ(file.Read(buffer, 2), 2u);
  EXPECT_EQ(file.Read(buffer, 0), 0u);
  EXPECT_THROW(file.Read(buffer, 1), xFBL_Exception);
  file.SetPosition(11);
  EXPECT_THROW(file.Read(buffer, 0), xFBL_Exception);

  // A write past the end leaves zeros before it, in this block and in those that were skipped.
  for (const u32 start : {20u, 70'000u}) {
    file.SetPosition(start);
    file.Write("x", 1);
    EXPECT_EQ(file.GetLength(), start + 1);
  }
  file.Flush();
  std::string expected = "0123456789";
  expected.resize(70'001);
  expected[20] = expected[70'000] = 'x';
  // The device grows in whole units, so bytes may go on past 70,001 with filling that isn't part
  // of the file.
  EXPECT_EQ(std::string(file.bytes.begin(), file.bytes.begin() + 70'001), expected);
}

TEST(FileTest, ReadsLines) {
  struct Line {
    std::string text;
    u32 count;
    u64 position;
  };
  // With "abc" and the CR the line fills exactly 1024 bytes, so its LF is the first byte after the
  // block.
  const std::string filler(1020, 'f');
  const struct {
    std::string content;
    u8 stop;
    std::vector<Line> lines;
  } cases[] = {
      {"ab\ncd", '\n', {{"ab\n", 2, 3}, {"cd", 2, 5}, {"", 0, 5}}},
      {"ab\r\nc\rd", '\r', {{"ab\r", 3, 4}, {"c\r", 2, 6}, {"d", 1, 7}}},
      {"abcdefgh\r\ni", '\r', {{"abcdefgh\r", 9, 10}, {"i", 1, 11}}},
      {filler + "abc\r\nd", '\r', {{filler + "abc\r", 1024, 1025}, {"d", 1, 1026}}},
  };
  for (const auto& c : cases) {
    FBL_Cache cache(kSmallCache, 1024);
    MemoryFile file(cache, Bytes(c.content));
    const FBL_OpenedFile opened(file);
    cache.GetBlock(file, 0, 1, false);  // so that the long line ends with its block
    for (const Line& line : c.lines) {
      // The extra '#' must survive: it would be overwritten if the LF that follows a CR were
      // stored too.
      std::string buffer(line.text.size() + 1, '#');
      const u32 maximum = std::max<u32>(1, static_cast<u32>(line.text.size()));
      EXPECT_EQ(file.ReadLine(buffer.data(), maximum, c.stop), line.count);
      EXPECT_EQ(buffer, line.text + '#') << "or more than the maximum was stored";
      EXPECT_EQ(file.GetPosition(), line.position);
    }
  }
}

// Keeps the block of a page locked until another page is wanted or the cache takes it away.
class PageHolder : public FBL_BlockLocker {
 public:
  ~PageHolder() override {
    if (mBlock) mBlock->Unlock();
  }
  FBL_Block& Hold(FBL_File& file, u32 page) {
    if (mBlock && mBlock->Covers(page, page + 3000)) return *mBlock;
    // The old pin goes before another block is asked for, so a holder keeps at most one block of
    // the cache in place.
    if (mBlock) std::exchange(mBlock, nullptr)->Unlock();
    mBlock = &file.GetCache().GetSpanBlock(file, page, 3000);
    mBlock->Lock(*this);
    return *mBlock;
  }
  void BlockNotify(FBL_BlockNotice notice, FBL_Block&) override {
    // The block is gone after this notice, so the pointer must not be used or unlocked again.
    if (notice == kBlockReleased) mBlock = nullptr;
  }

 private:
  FBL_Block* mBlock = nullptr;
};

// Reads, writes, resizes, flushes, closes and page accesses of two files in a small cache must
// agree with plain arrays, while some writes to the device fail half done.
class RandomRun {
 public:
  RandomRun(bool ciphered, bool failing, u32 seed) : mFailing(failing), mRandom(seed) {
    for (Tested& tested : mTested) {
      if (ciphered) {
        tested.file.SetCiphers(MakeSharable<ToyCipher>(false), MakeSharable<ToyCipher>(true));
      }
      tested.file.Open();
    }
  }

  void Run(int steps) {
    // A fatal assertion leaves only the function it stands in, so the loop has to ask for failures
    // itself.
    for (int i = 0; i < steps && !testing::Test::HasFailure(); ++i) {
      Tested& tested = mTested[Below(2)];
      // About one step in 20 arms the device: after 0 to 2 more good writes, its writes fail until
      // the counter is set back to -1.
      if (mFailing && Below(20) == 0) tested.file.writesBeforeFailure = static_cast<int>(Below(3));
      Step(tested);
    }
    for (Tested& tested : mTested) CheckStored(tested);
  }

 private:
  static constexpr u32 kLongest = 200'000;

  struct Tested {
    explicit Tested(FBL_Cache& cache) : file(cache) {}
    MemoryFile file;
    // Declared after the file so that it is destroyed first, and unlocks its block before the file
    // drops its blocks.
    PageHolder holder;
    std::vector<u8> model;
    std::vector<u8> flushed;    // the content after the last flush
    // As long as flushed, not as the model: bytes added since the last flush are not yet promised
    // to be on the device.
    std::vector<bool> changed;  // since then
  };

  u32 Below(u32 bound) { return static_cast<u32>(mRandom() % bound); }

  // What fails is tried once more with a healthy device. Until then, the device must hold what was
  // flushed to it and not changed since.
  template <class Call>
  void Retrying(Tested& tested, Call call) {
    const u64 position = tested.file.GetPosition();
    try {
      call();
    } catch (const xFBL_Exception& error) {
      ASSERT_EQ(error.GetCode(), static_cast<i32>(platform::kDiskFull));
      // Both files are checked, since making room for one can write back blocks of the other; for
      // the same reason both are healed before the retry.
      for (Tested& each : mTested) CheckFlushed(each);
      for (Tested& each : mTested) each.file.writesBeforeFailure = -1;
      // A failing call can leave the position moved, as SetLength of a ciphered MemoryFile does,
      // so the retry starts from the old one.
      tested.file.SetPosition(position);
      call();
    }
  }

  void Step(Tested& tested) {
    MemoryFile& file = tested.file;
    std::vector<u8>& model = tested.model;
    const u32 length = static_cast<u32>(model.size());
    const u32 at = Below(length + 1);
    const u32 what = Below(100);
    if (what < 40) {
      // One write in ten may start past the end. Change then lengthens the model with zeros, which
      // is what the file must show in the gap.
      const u32 start = Below(10) == 0 ? std::min(kLongest, at + Below(5000)) : at;
      std::vector<u8> data(1 + Below(Below(4) == 0 ? 20'000 : 300));
      for (u8& byte : data) byte = static_cast<u8>(mRandom());
      // Marked before the write is tried, because a write that fails half done may already have
      // altered these bytes on the device.
      Change(tested, start, start + static_cast<u32>(data.size()));
      std::copy(data.begin(), data.end(), model.begin() + start);
      Retrying(tested, [&] {
        file.SetPosition(start);
        file.Write(data.data(), static_cast<u32>(data.size()));
      });
    } else if (what < 75) {
      const u32 count = std::min(length - at, Below(Below(4) == 0 ? 30'000 : 500));
      std::vector<u8> data(count);
      Retrying(tested, [&] {
        file.SetPosition(at);
        file.Read(data.data(), count);
      });
      ASSERT_TRUE(std::equal(data.begin(), data.end(), model.begin() + at)) << at << ' ' << count;
    } else if (what < 85) {
      // A page is changed in place.
      const u32 page = at / 3000 * 3000;
      // The whole page counts as changed, not just the 50 bytes at 100: MarkBlockDirty names all
      // 3,000, and the file must grow to the page's end.
      Change(tested, page, page + 3000);
      std::fill_n(model.begin() + page + 100, 50, static_cast<u8>(what));
      Retrying(tested, [&] {
        FBL_Block& block = tested.holder.Hold(file, page);
        // The block may begin before the page, so the page's place inside it is the difference of
        // their offsets.
        std::fill_n(block.Data() + (page - block.Offset()) + 100, 50, static_cast<u8>(what));
        file.GetCache().MarkBlockDirty(block, page, 3000);
      });
    } else if (what < 90) {
      const u32 newLength = Below(2) == 0 ? at : std::min(kLongest, length + Below(9000));
      // What is cut off may be overwritten on the device at any time.
      for (u32 i = newLength; i < tested.changed.size(); ++i) tested.changed[i] = true;
      Retrying(tested, [&] { file.SetLength(newLength); });
      model.resize(newLength);
    } else if (what < 93) {
      const u32 count = Below(3000);
      const u32 end = count == 0 ? length : std::min(length, at + count);
      Change(tested, at, std::max(at, end));
      std::fill(model.begin() + at, model.begin() + std::max(at, end), 0);
      Retrying(tested, [&] { file.ZeroRange(at, count); });
    } else if (what < 97) {
      Retrying(tested, [&] { file.Flush(); });
      // Reached once a flush has gone through, so from here on the device must hold the whole
      // model.
      tested.flushed = model;
      tested.changed.assign(model.size(), false);
    } else {
      // Close writes nothing here and needs no retry. Unwritten data stays in the cache, and must
      // count in the length both while the file is closed and after Open.
      file.Close();
      ASSERT_EQ(file.GetLength(), model.size());
      file.Open();
    }
    ASSERT_EQ(file.GetLength(), model.size()) << "after step " << what;
  }

  static void Change(Tested& tested, u32 start, u32 end) {
    if (end > tested.model.size()) tested.model.resize(end);
    for (u32 i = start; i < end && i < tested.changed.size(); ++i) tested.changed[i] = true;
  }

  // What the device holds, deciphered; valid until the next call.
  const std::vector<u8>& Stored(const MemoryFile& file) {
    mStored = file.bytes;
    if (file.GetReadCipher()) {
      file.GetReadCipher()->ProcessBuffer(mStored.data(), static_cast<u32>(mStored.size()));
    }
    return mStored;
  }

  void CheckFlushed(const Tested& tested) {
    const std::vector<u8>& stored = Stored(tested.file);
    for (u32 i = 0; i < tested.flushed.size(); ++i) {
      ASSERT_TRUE(tested.changed[i] || stored[i] == tested.flushed[i]) << "lost at " << i;
    }
  }

  void CheckStored(Tested& tested) {
    tested.file.writesBeforeFailure = -1;
    tested.file.Flush();
    const std::vector<u8>& stored = Stored(tested.file);
    ASSERT_EQ(tested.file.storedLength, tested.model.size());
    ASSERT_TRUE(std::equal(tested.model.begin(), tested.model.end(), stored.begin()));
  }

  bool mFailing;
  std::mt19937 mRandom;
  std::vector<u8> mStored;
  // Declared before the files, which drop their blocks from it when they are destroyed.
  FBL_Cache mCache{kSmallCache, 51'200};
  Tested mTested[2]{Tested(mCache), Tested(mCache)};
};

TEST(FileTest, AgreesWithAnArrayWhateverHappens) {
  constexpr u32 kSeeds = 1;  // more of them take long, and are worth it after a change of the cache
  for (const bool ciphered : {false, true}) {
    for (const bool failing : {false, true}) {
      for (u32 seed = 1; seed <= kSeeds; ++seed) {
        SCOPED_TRACE(testing::Message()
                     << "ciphered " << ciphered << ", failing " << failing << ", seed " << seed);
        RandomRun(ciphered, failing, seed).Run(1500);
        if (HasFailure()) return;
      }
    }
  }
}

}  // namespace
