/*
 * Checks the block cache against files kept in memory, which record the range of every read and
 * write that reaches them. Most tests build a cache of a chosen capacity with one or more files
 * over it, then compare block ranges, recorded transfers and stored bytes with numbers that follow
 * from that capacity. Failing disks are imitated by writesBeforeFailure, and files that call the
 * cache during their own transfers test its reentrancy. The last test alone uses the two caches of
 * the process.
 */
#include "db/kernel/storage/cache.h"

#include <gtest/gtest.h>

#include <deque>
#include <memory>
#include <vector>

#include "db/kernel/storage/error_code.h"
#include "db/kernel/storage/memory_file.h"

namespace {

using Range = MemoryFile::Range;

// A tenth of this, 10,240 bytes, bounds the ordinary loads below.
constexpr u32 kSmallCache = 102'400;
constexpr u32 kMegabyte = 1 << 20;

// The first term changes with every 1024 bytes and the second has a period that doesn't divide
// 1024, so data taken from a wrong offset shows up. Byte 5000 is 4 * 7 + 231 = 259, which the cast
// wraps to 3.
std::vector<u8> Pattern(u32 length) {
  std::vector<u8> bytes(length);
  for (u32 i = 0; i < length; ++i) bytes[i] = static_cast<u8>(i / 1024 * 7 + i % 251);
  return bytes;
}

// Built from the capacity, not the valid length, so the range may reach past the end of the file.
Range RangeOf(const FBL_Block& block) {
  return {block.Offset(), block.Offset() + block.Capacity()};
}

class Locker : public FBL_BlockLocker {
 public:
  // Keeps the offset rather than the block, which may not be used any more after kBlockReleased.
  void BlockNotify(FBL_BlockNotice notice, FBL_Block& block) override {
    notices.emplace_back(notice, block.Offset());
  }
  std::vector<std::pair<FBL_BlockNotice, u64>> notices;
};

// A read at 5000 gets the 4096 bytes around it, or a single unit in the small cache. A write
// starts at 4096 as well, but counts its load size from 5000 and rounds up: 5000 + 51,200 gives
// 56,320, and with the small cache's limit 5000 + 10,240 gives 15,360. A write in the first 1024
// bytes loads that unit alone.
TEST(CacheTest, LoadsTheRangesThatReadersAndWritersNeed) {
  const struct {
    u32 capacity;
    u64 offset;
    bool forWrite;
    Range expected;
  } cases[] = {
      {kMegabyte, 5000, false, {4096, 8192}},  {kSmallCache, 5000, false, {4096, 5120}},
      {kMegabyte, 5000, true, {4096, 56'320}}, {kSmallCache, 5000, true, {4096, 15'360}},
      {kMegabyte, 1000, true, {0, 1024}},
  };
  for (const auto& c : cases) {
    // Each case needs an empty cache, since blocks left by another would change what is loaded.
    FBL_Cache cache(c.capacity, 51'200);
    MemoryFile file(cache, Pattern(100'000));
    const FBL_OpenedFile opened(file);
    EXPECT_EQ(RangeOf(cache.GetBlock(file, c.offset, 1, c.forWrite)), c.expected);
    EXPECT_EQ(file.reads, std::vector{c.expected});
  }

  // Inside a prefetch range its unit is loaded, up to the next cached block.
  FBL_Cache cache(kMegabyte, 51'200);
  MemoryFile file(cache, Pattern(100'000));
  const FBL_OpenedFile opened(file);
  file.SetPrefetchSize(20'480);
  // The end of the range counts too: from 40,960 the load stops at 50,176, which is 50,000 rounded
  // up to 1024, and not at 61,440. The offset 60,000 lies outside and gets an ordinary load of
  // 4096 bytes.
  const FBL_PrefetchScope prefetch(file, 0, 50'000);
  EXPECT_EQ(RangeOf(cache.GetBlock(file, 20'480, 1, false)), (Range{20'480, 40'960}));
  EXPECT_EQ(RangeOf(cache.GetBlock(file, 10'240, 1, false)), (Range{10'240, 20'480}));
  EXPECT_EQ(RangeOf(cache.GetBlock(file, 40'960, 1, false)), (Range{40'960, 50'176}));
  EXPECT_EQ(RangeOf(cache.GetBlock(file, 60'000, 1, false)), (Range{57'344, 61'440}));
}

TEST(CacheTest, EvictsTheOldestUnlockedBlocksAndWritesThemBack) {
  Locker locker;
  // Room for 32 blocks of one unit, at 1024 bytes of data and 68 beside them.
  FBL_Cache cache(32 * 1092, 1024);
  MemoryFile file(cache, Pattern(200 * 1024));
  const FBL_OpenedFile opened(file);
  const auto touch = [&](u32 unit) {
    const u8 byte = 1;
    cache.Write(file, unit * 1024, 1, &byte);
  };

  // Two blocks' worth of room always stays free.
  for (u32 unit = 0; unit < 30; ++unit) touch(unit);
  EXPECT_TRUE(file.writes.empty());
  cache.GetBlock(file, 0, 1, false).Lock(locker);
  // Makes unit 2 recent again. With unit 0 locked, the three new units below must therefore push
  // out 1, 3 and 4, and of each only the changed byte is written.
  touch(2);
  for (u32 unit = 30; unit < 33; ++unit) touch(unit);
  EXPECT_EQ(file.writes, (std::vector<Range>{{1024, 1025}, {3072, 3073}, {4096, 4097}}));

  // Everything goes before the locked block does.
  for (u32 unit = 50; unit < 120; ++unit) touch(unit);
  EXPECT_TRUE(locker.notices.empty());
  cache.GetBlock(file, 0, 1, false).Unlock();
  // Thirty new units are enough to push out unit 0 now that its lock is gone; the single read
  // afterwards proves that it had left.
  for (u32 unit = 120; unit < 150; ++unit) touch(unit);
  file.reads.clear();
  cache.GetBlock(file, 0, 1, false);
  EXPECT_EQ(file.reads.size(), 1u);
}

TEST(CacheTest, TakesLockedBlocksOnlyWhenThereAreNoOthersAndLoadsLessFromThenOn) {
  Locker locker;
  FBL_Cache cache(600'000, 51'200);
  MemoryFile file(cache, Pattern(2 * kMegabyte));
  const FBL_OpenedFile opened(file);
  // Begins past the first unit, where a write would load only 1024 bytes.
  u64 offset = 2048;
  std::vector<u64> sizes;
  while (sizes.size() < 15) {
    FBL_Block& block = cache.GetBlock(file, offset, 1, true);
    block.Lock(locker);
    cache.MarkBlockDirty(block, offset, 1);
    sizes.push_back(block.Capacity());
    offset += block.Capacity();
  }
  // Eleven fit; the size of a load is chosen before room is made for it.
  std::vector<u64> expectedSizes(12, 51'200);
  // Eleven blocks hold 563,200 bytes, so the twelfth pushes out the one at 2048. The thirteenth,
  // of 25,600, still fits; the fourteenth would bring the data to 614,400 and pushes out the one
  // at 53,248. Hence two pairs of notices, each with the write before the release.
  expectedSizes.insert(expectedSizes.end(), {25'600, 25'600, 13'312});
  EXPECT_EQ(sizes, expectedSizes);
  const std::vector<std::pair<FBL_BlockNotice, u64>> expected{{kBlockWritingBack, 2048},
                                                              {kBlockReleased, 2048},  //
                                                              {kBlockWritingBack, 53'248},
                                                              {kBlockReleased, 53'248}};
  EXPECT_EQ(locker.notices, expected);
}

TEST(CacheTest, PinnedBlocksOutliveEverything) {
  FBL_Cache cache(kSmallCache, 1024);
  auto file = std::make_unique<MemoryFile>(cache, Pattern(400'000));
  file->Open();
  FBL_PinnedBlock first(cache.GetBlock(*file, 0, 10'000, false));
  // Loads 29 blocks of 10,240 bytes, nearly three times the capacity, so an unpinned first block
  // would be gone.
  for (u32 offset = 10'240; offset < 300'000; offset += 10'240) {
    cache.GetBlock(*file, offset, 10'240, false);
  }
  file->reads.clear();
  EXPECT_EQ(&cache.GetBlock(*file, 0, 1, false), &*first);
  EXPECT_TRUE(file->reads.empty());

  // A page that begins in the pinned block needs another block, which learns of later changes.
  cache.GetBlock(*file, 10'240, 1024, false);
  FBL_Block& span = cache.GetSpanBlock(*file, 9216, 2048);
  EXPECT_NE(&span, &*first);
  // Offset 9217 is byte 9217 of the first block, which begins at 0, but byte 1 of the span, which
  // begins at 9216. MarkBlockDirty carries the change over, and the flush then writes it from the
  // span.
  first->Data()[9217] = 99;
  cache.MarkBlockDirty(*first, 9217, 1);
  EXPECT_EQ(span.Data()[1], 99);
  file->Flush();
  EXPECT_EQ(file->bytes[9217], 99);

  std::vector<FBL_PinnedBlock> pins;
  const i32 code = CodeOf([&] {
    // Has no end condition: the loop is left by the error thrown once pinned blocks fill the cache
    // and none can make room.
    for (u32 offset = 20'480;; offset += 10'240) {
      pins.emplace_back(cache.GetBlock(*file, offset, 10'240, false));
    }
  });
  EXPECT_EQ(code, kErrorAssertionNull);
  // The pins still hold blocks of the file that goes here. Such blocks are deleted by their last
  // Unpin, and since the pins are declared after the cache, that happens before the cache is
  // destroyed.
  file.reset();
  pins[0]->Data()[0] = 1;
  cache.MarkBlockDirty(*pins[0], 20'480, 1);  // of no use, but no harm either
}

TEST(CacheTest, SpansLieInOneBlock) {
  FBL_Cache cache(kSmallCache, 1024);
  const std::vector<u8> content = Pattern(100'000);
  MemoryFile file(cache, content);
  const FBL_OpenedFile opened(file);
  const auto expectSpan = [&](u64 offset, u32 length, Range expected) {
    FBL_Block& block = cache.GetSpanBlock(file, offset, length);
    EXPECT_EQ(RangeOf(block), expected);
    // Compares with the file's own bytes, so it holds only if changes within the span have been
    // written back by then.
    EXPECT_TRUE(std::equal(block.Data(), block.Data() + block.ValidLength(),
                           file.bytes.begin() + expected.start));
  };

  expectSpan(4096, 4096, {4096, 8192});
  expectSpan(5000, 1000, {4096, 8192});

  // Neighbours are merged without reading, changes included.
  cache.GetBlock(file, 8192, 2048, false);
  const u8 byte = 77;
  cache.Write(file, 7000, 1, &byte);
  cache.Write(file, 9000, 1, &byte);
  file.reads.clear();
  // The two changes lie in different blocks, [4096, 8192) and [8192, 10,240). Both must reach the
  // file without a flush, as the checks below show.
  expectSpan(6144, 4096, {6144, 10'240});
  EXPECT_TRUE(file.reads.empty());
  EXPECT_EQ(file.bytes[7000], 77);
  EXPECT_EQ(file.bytes[9000], 77);

  // With a gap between them the range is read anew.
  cache.GetBlock(file, 12'288, 1024, false);
  // Rounds outwards to whole units: 10,000 down to 9216, and the end at 14,000 up to 14,336. The
  // bytes from 10,240 to 12,288 were in neither block.
  expectSpan(10'000, 4000, {9216, 14'336});

  // Merged neighbours may be too much for one block; the range alone isn't.
  cache.GetBlock(file, 20'480, 10'240, false);
  cache.GetBlock(file, 30'720, 10'240, false);
  // Both neighbours together would make 20,480 bytes, twice a tenth of the cache.
  expectSpan(29'696, 2048, {29'696, 31'744});

  EXPECT_EQ(CodeOf([&] { cache.GetSpanBlock(file, 50'000, 16'384); }), kErrorCacheTooSmall);

  // Reading ahead ends between two spans.
  {
    const FBL_PrefetchScope prefetch(file, 0, 100'000);
    // Three spans of 3072 make 9216 bytes; a fourth would exceed the limit of 10,240, and stopping
    // at the limit would cut it in two.
    expectSpan(71'680, 3072, {71'680, 80'896});
  }

  // The exact form leaves out what else a block holds.
  EXPECT_EQ(RangeOf(cache.GetBlock(file, 61'440, 8192, false)), (Range{61'440, 69'632}));
  const FBL_PrefetchScope prefetch(file, 0, 100'000);
  EXPECT_EQ(RangeOf(cache.GetExactSpanBlock(file, 62'464, 2048)), (Range{62'464, 64'512}));
}

// The 1500 bytes go out as two full units, and a change of one byte as the full unit around it,
// yet the file's length stays 1500.
TEST(CacheTest, StoresCipheredFilesInWholeUnits) {
  FBL_Cache cache(kSmallCache, 1024);
  MemoryFile file(cache);
  file.SetCiphers(MakeSharable<ToyCipher>(false), MakeSharable<ToyCipher>(true));
  const FBL_OpenedFile opened(file);
  const std::vector<u8> content = Pattern(1500);
  cache.Write(file, 0, 1500, content.data());
  file.Flush();
  const u8 byte = 3;
  cache.Write(file, 10, 1, &byte);
  file.Flush();
  EXPECT_EQ(file.writes, (std::vector<Range>{{0, 2048}, {0, 1024}}));
  EXPECT_EQ(file.GetLength(), 1500u);
  EXPECT_NE(file.bytes[1400], content[1400]);

  // The last unit can be deciphered though the file ends inside a cipher block.
  file.SetLength(1401);
  // Forces the next read to take the enciphered bytes from the file instead of the plain ones
  // still cached.
  cache.DropFileBlocks(file);
  u8 last[2] = {0, 0};
  EXPECT_EQ(cache.Read(file, 1400, 2, last), 1u);
  EXPECT_EQ(last[0], content[1400]);
  EXPECT_EQ(cache.GetBlock(file, 1400, 1, false).Data()[1401 - 1024], 0);
}

TEST(CacheTest, FailedWritesLeaveTheDataInTheCache) {
  FBL_Cache cache(kSmallCache, 1024);
  MemoryFile sick(cache, Pattern(10'000));
  MemoryFile healthy(cache, Pattern(10'000));
  const u8 byte = 200;
  for (const u64 offset : {0, 3000, 6000}) {
    for (MemoryFile* file : {&sick, &healthy}) {
      const FBL_OpenedFile opened(*file);
      cache.Write(*file, offset, 1, &byte);
    }
  }
  // Lets one write through and fails those after it. FlushAll must still write all of the healthy
  // file, here in the reverse order of the changes, before it passes the failure on, and must
  // close the files it opened.
  sick.writesBeforeFailure = 1;
  EXPECT_EQ(CodeOf([&] { cache.FlushAll(); }), static_cast<i32>(platform::kDiskFull));
  EXPECT_FALSE(sick.IsOpen());
  EXPECT_EQ(healthy.writes, (std::vector<Range>{{6000, 6001}, {3000, 3001}, {0, 1}}));

  sick.writesBeforeFailure = -1;
  cache.FlushAll();
  for (const u64 offset : {0, 3000, 6000}) EXPECT_EQ(sick.bytes[offset], 200);

  // Works though the file is closed, because the block at 0 is still cached. Dropping it then
  // loses the change, and byte 100 keeps its old value.
  cache.Write(sick, 100, 1, &byte);
  cache.DropFileBlocks(sick);
  cache.FlushAll();
  EXPECT_NE(sick.bytes[100], 200);
}

TEST(CacheTest, AFileThatCantBeWrittenLeavesRoomForOthers) {
  FBL_Cache cache(kSmallCache, 1024);
  MemoryFile sick(cache, Pattern(200'000));
  MemoryFile healthy(cache, Pattern(200'000));
  const FBL_OpenedFile openedSick(sick);
  const FBL_OpenedFile opened(healthy);
  const auto change = [&](MemoryFile& file, u64 end) {
    const u8 byte = 200;
    for (u64 offset = 0; offset < end; offset += 1024) cache.Write(file, offset, 1, &byte);
  };
  sick.writesBeforeFailure = 0;
  // What is changed before it fills the cache succeeds: a change that failed may be undone.
  for (const u64 end : {5000, 20'000, 200'000}) {
    EXPECT_EQ(CodeOf([&] { change(sick, end); }), end == 200'000 ? 112 : 0);
    EXPECT_EQ(CodeOf([&] { change(healthy, 200'000); }), 0);
    u8 read;
    for (u64 offset = 0; offset < 200'000; offset += 1024) cache.Read(sick, offset, 1, &read);
  }

  sick.writesBeforeFailure = -1;
  cache.FlushAll();
  for (const u64 offset : {0, 1024, 4096}) EXPECT_EQ(sick.bytes[offset], 200);
}

// Its database couldn't write another of its files.
class StuckFile : public MemoryFile {
 public:
  explicit StuckFile(FBL_Cache& cache) : MemoryFile(cache, Pattern(20'000)) {
    writesBeforeFailure = 0;
    Open();
  }
  bool IsStuck() const override { return true; }
};

TEST(CacheTest, ManyFilesThatCantBeWrittenLeaveRoomForOthersToo) {
  FBL_Cache cache(kSmallCache, 1024);
  // A deque, because blocks point to their file and growing it leaves the files where they are.
  std::deque<StuckFile> files;
  const u8 byte = 200;
  const auto change = [&](FBL_File& file, u64 offset) {
    return CodeOf([&] { cache.Write(file, offset, 1, &byte); });
  };
  while (change(files.emplace_back(cache), 0) == 0) ASSERT_LT(files.size(), 200u);
  MemoryFile healthy(cache, Pattern(20'000));
  const FBL_OpenedFile opened(healthy);
  EXPECT_EQ(change(healthy, 0), 0);

  // What is pinned takes its room anyway.
  const FBL_PinnedBlock pinned(cache.GetBlock(files.back(), 10'000, 1, false));
  EXPECT_EQ(change(files.back(), 10'000), 0);
  // Without a pin a further block of the same file is refused, unlike the one at 10,000.
  EXPECT_EQ(change(files.back(), 15'000), platform::kDiskFull);
}

// A file that needs another one, in the same cache, to find its bytes: as the containers' tables.
class FileWithTable : public MemoryFile {
 public:
  using MemoryFile::MemoryFile;
  u32 ReadAt(void* buffer, u64 position, u32 count) override {
    UseTable(position);
    return MemoryFile::ReadAt(buffer, position, count);
  }
  // The count lies at position 0, so a write there must not be counted: it would change the block
  // that is just being written, again and again.
  u32 WriteAt(const void* buffer, u64 position, u32 count) override {
    UseTable(position);
    // And it keeps a count of its writes in its own first bytes.
    if (position != 0) GetCache().Write(*this, 0, 4, &++writeCount);
    return MemoryFile::WriteAt(buffer, position, count);
  }

  u32 writeCount = 0;
  MemoryFile table{GetCache()};

 private:
  // Spreads the entries 200 bytes apart, so that units up to 292 of the file need 58 units of the
  // table. That is more than the cache holds, and table blocks are evicted during transfers too.
  void UseTable(u64 position) {
    const FBL_OpenedFile opened(table);
    const u64 entry = position / 1024 * 200;
    u32 uses = 0;
    GetCache().Read(table, entry, 4, &uses);
    ++uses;
    GetCache().Write(table, entry, 4, &uses);
  }
};

TEST(CacheTest, ServesFilesThatUseItWhileTheyAreWritten) {
  FBL_Cache cache(32 * 1092, 1024);
  FileWithTable file(cache);
  const FBL_OpenedFile opened(file);
  std::vector<u8> content = Pattern(300'000);
  for (u32 round = 0; round < 3; ++round) {
    for (u64 start = 1024; start < content.size(); start += 1000) {
      // Scatters the changes over the file; the largest offset is 298,999. The first 1024 bytes
      // are left out, as they belong to the write count.
      const u64 at = 1024 + (start * 37) % (content.size() - 2024);
      content[at] ^= 0x55;
      cache.Write(file, at, 1, &content[at]);
    }
    file.SetPosition(1024);
    if (round == 0) file.Write(content.data() + 1024, static_cast<u32>(content.size() - 1024));
  }
  cache.FlushAll();
  // The writes of the first pass change the count and the table themselves; the second pass brings
  // what was left of that to the file.
  cache.FlushAll();
  EXPECT_TRUE(std::equal(content.begin() + 1024, content.end(), file.bytes.begin() + 1024));
  u32 stored;
  std::memcpy(&stored, file.bytes.data(), 4);
  EXPECT_EQ(stored, file.writeCount);
  EXPECT_GT(stored, 300u);
}

// Frees the caches first, so that the result doesn't depend on what ran before. The second
// InitCaches finds them made and ignores its argument.
TEST(CacheTest, TheProcessHasTwo) {
  FreeCaches();
  EXPECT_EQ(InitCaches(50'000), 102'400u);
  EXPECT_EQ(InitCaches(500'000), 102'400u);
  EXPECT_EQ(GetDataFileCache()->Capacity(), 34'944u);
  FreeCaches();
  EXPECT_EQ(GetMainCache(), nullptr);
  EXPECT_GT(InitCaches(0), 1'000'000u);
  EXPECT_EQ(InitCaches(0), GetMainCache()->Capacity());
  FreeCaches();
}

}  // namespace
