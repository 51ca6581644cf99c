/*
 * Compares the bit map with a plain model: random runs of bits go into both the file and a
 * std::set, and after each step the queries must agree. A second test pins down the stored bytes
 * and the fresh start after deletion. The fixture makes a new container for each test, so both can
 * use the same file id.
 */
#include "db/kernel/storage/bit_set_file.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "db/kernel/storage/cache.h"
#include "db/kernel/storage/data_file.h"

namespace {

class BitSetFileTest : public testing::Test {
 protected:
  BitSetFileTest() {
    InitCaches(1);
    mContainer = std::make_unique<FBL_DataFile>(mPath.c_str(), nullptr);
    mContainer->CreateNew(1024, 1, 1);
    mContainer->Open();
  }
  ~BitSetFileTest() override {
    // Left to the member's own destructor, the container would outlive the caches, since members
    // go after this body.
    mContainer.reset();
    FreeCaches();
    platform::DeleteFile(mPath);
  }

  std::string mPath = platform::MakeTemporaryFile("kesk-bits-");
  std::unique_ptr<FBL_DataFile> mContainer;
};

TEST_F(BitSetFileTest, AgreesWithASetOfNumbers) {
  FBL_BitSetFile file(*mContainer, {1, kKindNulls, 1}, 5);
  file.Create();
  file.Open();
  file.Write("head!", 5);
  EXPECT_EQ(file.FirstItem() + file.LastItem() + file.FirstClearItem(), 0u);

  std::mt19937 random(2);
  std::set<RecID> model;
  for (int step = 0; step < 3000; ++step) {
    // Runs of set bits, so that whole bytes are full or empty.
    const RecID record = random() % 6000 + 1;
    const bool value = random() % 3 != 0;
    // The limit is drawn again before each pass, so a run has 0 to 39 records and ends at 6038 at
    // the latest.
    for (RecID r = record; r < record + random() % 40; ++r) {
      file.SetBit(r, value);
      if (value) {
        model.insert(r);
      } else {
        model.erase(r);
      }
    }
    if (step % 500 == 499) {
      const u32 count = random() % 7000;
      file.SetBitCount(count);
      // Records count from 1, so the one numbered count keeps its bit.
      model.erase(model.upper_bound(count), model.end());
      EXPECT_EQ(file.StoredBytes(), (count + 7) / 8);
    }

    const RecID place = random() % 7000;
    const auto next = model.upper_bound(place);
    const auto same = model.lower_bound(place);
    ASSERT_EQ(file.NextItem(place), next == model.end() ? 0 : *next);
    ASSERT_EQ(file.PrevItem(place), same == model.begin() ? 0 : *std::prev(same));
    ASSERT_EQ(file.GetBit(place), model.count(place) != 0);
    ASSERT_EQ(file.FirstItem(), model.empty() ? 0 : *model.begin());
    ASSERT_EQ(file.LastItem(), model.empty() ? 0 : *model.rbegin());
    RecID clear = 1;
    while (model.count(clear) != 0) ++clear;
    // With 3 stored bytes and records 1 to 24 set, clear is 25, beyond the map, so 0 is expected.
    ASSERT_EQ(file.FirstClearItem(), clear <= file.StoredBytes() * 8 ? clear : 0);
  }
  file.Close();

  const auto set = file.ToBitSet();
  EXPECT_EQ(set->BitCount(), file.StoredBytes() * 8);
  EXPECT_EQ(set->Count(), model.size());
  for (const RecID record : model) EXPECT_TRUE(set->Include(record));
}

TEST_F(BitSetFileTest, StoresAByteMoreThanItsRecordsFill) {
  FBL_BitSetFile file(*mContainer, {1, kKindNulls, 1}, 0);
  file.Create();
  file.Open();
  file.SetBit(0, true);
  EXPECT_EQ(file.StoredBytes(), 0u);
  file.SetBit(16, true);
  EXPECT_EQ(file.StoredBytes(), 3u);
  u8 bytes[3];
  file.SetPosition(0);
  file.Read(bytes, 3);
  // Record 16 is bit 15 counted from 0: byte 1, highest bit. The third byte is the spare one.
  EXPECT_EQ(bytes[1], 0x80);

  // A file that was deleted begins anew.
  file.Close();
  file.Delete();
  file.Create();
  file.Open();
  EXPECT_FALSE(file.GetBit(16));
  file.Close();
}

}  // namespace
