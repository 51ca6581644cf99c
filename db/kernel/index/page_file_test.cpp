/*
 * Runs a page file with a minimal header against a plain vector that mirrors it: a long random mix
 * of insertions, removals, groups, reopening and defragmenting must leave both alike. Shorter
 * tests pin down page numbers when the inventory grows and shrinks, the group bits as stored, the
 * errors for damaged numbers, and a stopped defragmentation. Pages carry a mark in their first
 * word and its complement in the last, so a mixed-up or half-copied page shows.
 */
#include "db/kernel/index/page_file.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <memory>
#include <random>

#include "db/kernel/index/page_optimiser.h"
#include "db/kernel/storage/data_file.h"
#include "db/kernel/storage/error_code.h"

namespace {

constexpr u32 kDataStart = 2048;
constexpr FBL_FileId kId{7, kKindIndex, 1};

// Its header holds the page size at 0 and the number of inventory pages at 4.
class PlainPageFile : public FBL_PageFile {
 public:
  // With pages of 1024 bytes, the smallest size allowed, one inventory page maps 256 logical
  // pages, so a test can outgrow it quickly.
  PlainPageFile(FBL_DataFile& container, bool isIndex = true)
      : FBL_PageFile(container, kId, isIndex ? Use::kIndex : Use::kVarChar, kDataStart, 1024) {}

  // Has to happen here: in the base destructor the virtual WriteHeader would no longer reach this
  // class.
  ~PlainPageFile() override { StoreState(); }

  void Create() override { CreatePages(); }
  u32 InventoryPages() const { return mInventoryPages; }

  std::vector<std::pair<u32, u32>> moves;

 protected:
  void ReadHeader() override {
    u32 header[2];
    SetPosition(0);
    Read(header, sizeof header);
    mPageSize = LoadStored<u32>(&header[0], IsSwapped());
    mInventoryPages = static_cast<u16>(LoadStored<u32>(&header[1], IsSwapped()));
  }
  void WriteHeader() override {
    u32 header[2];
    StoreStored<u32>(&header[0], mPageSize, IsSwapped());
    StoreStored<u32>(&header[1], mInventoryPages, IsSwapped());
    SetPosition(0);
    Write(header, sizeof header);
  }
  void OnPageMoved(u32 from, u32 to) override { moves.emplace_back(from, to); }
};

struct Setting {
  const char* name;
  u8 byteOrder;
  bool isCiphered;
};

class PageFileTest : public testing::Test {
 protected:
  explicit PageFileTest(const Setting& setting = {"", 2, false}) {
    InitCaches(102'400);
    if (setting.isCiphered) key = MakeSharable<FBL_EncryptionKey>("secret", 6);
    container = std::make_unique<FBL_DataFile>(path.c_str(), nullptr);
    container->CreateNew(4096, 0, setting.byteOrder);
    container->Open();
    MakeFile();
    file->Create();
    file->Open();
  }

  // The file goes first, since its destructor may still store the inventory in the container; the
  // caches go after both.
  ~PageFileTest() override {
    file->Close();
    file.reset();
    container->Close();
    container.reset();
    FreeCaches();
    std::filesystem::remove(path);
  }

  void MakeFile() {
    file = std::make_unique<PlainPageFile>(*container);
    if (!key) return;
    // The ciphers are set before Create or Open, so the header is already written and read through
    // them.
    file->SetCipher(CreateCipher(kBlowfish, key, false), FBL_EmbededFile::kEncryptor);
    file->SetCipher(CreateCipher(kBlowfish, key, true), FBL_EmbededFile::kDecryptor);
  }

  void Reopen() {
    file->Close();
    file.reset();
    container->Close();
    container->Open();
    MakeFile();
    file->Open();
  }

  void Insert(u32 logical, u32 mark) {
    FBL_PhysicalPage page = file->InsertPage(logical);
    ASSERT_TRUE(std::all_of(page.Data(), page.Data() + page.Size(), [](u8 b) { return b == 0; }));
    page.Set<u32>(0, mark);
    page.Set<u32>(page.Size() - 4, ~mark);
    page.MarkDirty();
  }

  // The inventory's changes wait in memory, so they are stored first; a word behind the last
  // logical page can be read too.
  u32 StoredWord(u32 logical) {
    file->StoreState();
    u8 word[4];
    file->SetPosition(kDataStart + (logical - 1) * 4);
    file->Read(word, 4);
    return LoadStored<u32>(word, file->IsSwapped());
  }

  std::string path = platform::MakeTemporaryFile("kesk-pages-");
  FBL_KeyHandle key;
  std::unique_ptr<FBL_DataFile> container;
  std::unique_ptr<PlainPageFile> file;
};

// What a page file must look like from outside.
struct ModelPage {
  u32 mark;
  u32 group;  // 0: none
};
using Model = std::vector<ModelPage>;

void Compare(PlainPageFile& file, const Model& model) {
  ASSERT_EQ(file.PageCount(), model.size());
  u32 groupStart = 0;
  for (u32 i = 0; i < model.size(); ++i) {
    const u32 logical = i + 1;
    SCOPED_TRACE(logical);
    const FBL_PhysicalPage page = file.GetPage(logical);
    ASSERT_EQ(page.Get<u32>(0), model[i].mark);
    ASSERT_EQ(page.Get<u32>(page.Size() - 4), ~model[i].mark);

    const u32 group = model[i].group;
    const bool starts = group != 0 && (i == 0 || model[i - 1].group != group);
    if (starts) groupStart = logical;
    ASSERT_EQ(file.IsGroupMember(logical), group != 0);
    ASSERT_EQ(file.IsGroupStart(logical), starts);
    if (group == 0) continue;
    // end is the number of a page and also the index of the one behind it: for a group of pages 2
    // to 4 it goes from 2 over model[2] and model[3] to 4.
    u32 end = logical;
    while (end < model.size() && model[end].group == group) ++end;
    ASSERT_EQ(file.GroupEnd(logical), end);
    ASSERT_EQ(file.GroupStart(logical), groupStart);
  }
}

class RandomPageFileTest : public PageFileTest, public testing::WithParamInterface<Setting> {
 protected:
  RandomPageFileTest() : PageFileTest(GetParam()) {}
};

TEST_P(RandomPageFileTest, BehavesAsAListOfPages) {
  std::mt19937 random(1);
  const auto below = [&](size_t limit) { return static_cast<u32>(random() % limit); };
  Model model;
  u32 lastMark = 0;
  u32 lastGroup = 0;
  // As in the page file, a group of which a single page is left is no group any more.
  const auto dissolveSingle = [&](u32 group) {
    const auto isOfGroup = [&](const ModelPage& page) { return page.group == group; };
    if (group != 0 && std::count_if(model.begin(), model.end(), isOfGroup) == 1) {
      std::find_if(model.begin(), model.end(), isOfGroup)->group = 0;
    }
  };

  for (u32 step = 0; step < 6000; ++step) {
    SCOPED_TRACE(step);
    // Grows to some 900 pages, which need four inventory pages, and shrinks again.
    const bool grows = step / 1500 % 2 == 0;
    const u32 action = below(100);
    // Insertions and removals swap their shares, 75 and 15 in a hundred, every 1500 steps: a
    // growing phase gains about 1500 * 0.6 = 900 pages.
    if (action < (grows ? 75u : 15u)) {
      const u32 at = below(3) == 0 ? static_cast<u32>(model.size()) : below(model.size() + 1);
      const bool isInGroup = at > 0 && at < model.size() && model[at].group != 0 &&
                             model[at].group == model[at - 1].group;
      Insert(at + 1, ++lastMark);
      // A new page has no group bits; between two pages of one group it would cut the group in
      // two.
      if (isInGroup) file->SetGroupMember(at + 1);
      model.insert(model.begin() + at, {lastMark, isInGroup ? model[at].group : 0});
    } else if (action < 90) {
      if (model.empty()) continue;
      const u32 at = below(5) == 0 ? static_cast<u32>(model.size()) - 1 : below(model.size());
      const u32 group = model[at].group;
      file->RemovePage(at + 1);
      model.erase(model.begin() + at);
      dissolveSingle(group);
    } else if (action < 99) {
      const u32 size = 2 + below(4);
      if (model.size() < size) continue;
      const u32 at = below(model.size() - size + 1);
      if (std::any_of(&model[at], &model[at] + size, [](auto& page) { return page.group != 0; })) {
        continue;
      }
      ++lastGroup;
      for (u32 i = 0; i < size; ++i) {
        i == 0 ? file->SetGroupStart(at + 1) : file->SetGroupMember(at + i + 1);
        model[at + i].group = lastGroup;
      }
    } else if (below(5) == 0) {
      std::vector<u32> removed;
      // The numbers ascend without duplicates, as RemovePages needs; steps of 1 to 4 and of 1 to
      // 60 mix dense and thin stretches.
      for (u32 at = below(20); at < model.size(); at += 1 + below(below(2) == 0 ? 4 : 60)) {
        removed.push_back(at + 1);
      }
      file->RemovePages(removed);
      for (auto page = removed.rbegin(); page != removed.rend(); ++page) {
        const u32 group = model[*page - 1].group;
        model.erase(model.begin() + (*page - 1));
        dissolveSingle(group);
      }
    } else if (below(5) == 0) {
      const u32 kept = static_cast<u32>(model.size()) - below(model.size() / 8 + 1);
      const u32 group = kept == 0 ? 0 : model[kept - 1].group;
      file->RemovePagesFrom(kept + 1);
      model.resize(kept);
      dissolveSingle(group);
    } else if (below(5) == 0) {
      Reopen();
    } else if (below(10) == 0) {
      file->Defragment();
      ASSERT_EQ(file->Disorder(), 0);
      for (u32 logical = 1; logical <= file->PageCount(); ++logical) {
        ASSERT_EQ(file->PhysicalOf(logical), file->InventoryPages() + logical);
      }
    }
    if (step % 500 == 0) Compare(*file, model);
    // A failed ASSERT in a helper leaves just that helper, so the loop has to stop by itself.
    if (HasFatalFailure()) return;
  }
  Compare(*file, model);
  Reopen();
  Compare(*file, model);
}

INSTANTIATE_TEST_SUITE_P(All, RandomPageFileTest,
                         testing::Values(Setting{"Plain", 2, false},
                                         Setting{"CipheredOtherOrder", 1, true}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_F(PageFileTest, MovesTheFirstDataPageWhenTheInventoryGrows) {
  EXPECT_EQ(file->GetLength(), kDataStart + 1024u);
  for (u32 i = 1; i <= 256; ++i) Insert(i, i);
  EXPECT_EQ(file->PhysicalOf(1), 2u);
  EXPECT_EQ(file->Disorder(), 0);

  Insert(257, 257);
  // The file had 257 physical pages. The new page becomes 258, and page 2 moves to 259 to make
  // room for the second inventory page.
  EXPECT_EQ(file->InventoryPages(), 2u);
  EXPECT_EQ(file->PhysicalOf(1), 259u);
  EXPECT_EQ(file->moves, (std::vector<std::pair<u32, u32>>{{2, 259}}));
  EXPECT_EQ(file->GetLength(), kDataStart + 259 * 1024u);
  EXPECT_EQ(file->GetClusterSize(kDataStart + 2047), 1024u);
  EXPECT_EQ(file->GetClusterSize(kDataStart + 2048), 0xFFFFFFFF);
  EXPECT_EQ(file->LogicalOf(259), 1u);
  EXPECT_EQ(file->LogicalOf(2), 0u);
  // One descent, from page 259 to 3, among 257 pages: (255 + 255) / 256 gives 1, as rounding up
  // keeps it from becoming 0.
  EXPECT_NE(file->Disorder(), 0);

  // Giving the inventory page back: the last page takes its place. Not for the last logical page.
  file->RemovePage(257);
  EXPECT_EQ(file->InventoryPages(), 2u);
  // 255 pages will be left, which one inventory page can map, and the removed page isn't the last
  // logical one.
  file->RemovePage(100);
  EXPECT_EQ(file->InventoryPages(), 1u);
  EXPECT_EQ(file->PageCount(), 255u);
  EXPECT_EQ(file->GetLength(), kDataStart + 256 * 1024u);
  EXPECT_EQ(file->GetPage(255).Get<u32>(0), 256u);
}

TEST_F(PageFileTest, StoresGroupsInTheInventory) {
  for (u32 i = 1; i <= 4; ++i) Insert(i, i);
  file->SetGroupStart(2);
  file->SetGroupMember(3);
  file->SetGroupMember(4);
  EXPECT_EQ(StoredWord(1), 2u);
  EXPECT_EQ(StoredWord(2), 0xC0000003);
  EXPECT_EQ(StoredWord(3), 0x80000004);

  // The last page takes its group's bits and its own word with it.
  file->RemovePage(4);
  EXPECT_EQ(StoredWord(4), 0u);
  EXPECT_EQ(file->GroupEnd(2), 3u);
  file->RemovePage(3);
  EXPECT_EQ(StoredWord(2), 3u);
}

TEST_F(PageFileTest, RefusesDamagedFiles) {
  for (u32 i = 1; i <= 3; ++i) Insert(i, i);
  EXPECT_EQ(CodeOf([&] { file->GetPage(0); }), kErrorIndexInventory);
  EXPECT_EQ(CodeOf([&] { file->GetPage(4); }), kErrorIndexInventory);
  EXPECT_EQ(CodeOf([&] { file->InsertPage(5); }), kErrorIndexInventory);
  EXPECT_EQ(CodeOf([&] { file->RemovePage(4); }), kErrorIndexInventory);

  // Patches four bytes behind the page file's back, opens a second one on them and puts the old
  // bytes back, so that the cases don't add up. Gives the error code, 0 for none.
  const auto openWith = [&](u64 position, u32 value, bool isIndex) {
    FBL_EmbededFile raw(*container, kId);
    raw.Open();
    raw.SetPosition(position);
    u32 old = 0;
    raw.Read(&old, 4);
    raw.SetPosition(position);
    raw.Write(&value, 4);
    raw.Flush();
    const i32 code = CodeOf([&] {
      PlainPageFile damaged(*container, isIndex);
      damaged.Open();
      damaged.GetPage(1);
      damaged.Close();
    });
    raw.SetPosition(position);
    raw.Write(&old, 4);
    raw.Flush();
    raw.Close();
    return code;
  };
  file->Flush();
  // These bytes before the data start belong to no header field, so the change does no harm.
  EXPECT_EQ(openWith(2000, 0, true), 0);
  // 65536 is a permitted size, but the 4096 bytes behind the data start don't make one such page.
  for (const u32 pageSize : {0u, 512u, 65537u, 0xFFFFFFFFu, 65536u}) {
    EXPECT_EQ(openWith(0, pageSize, true), kErrorIndexInventory) << pageSize;
  }
  // Four physical pages exist, so 5 inventory pages can't be there.
  for (const u32 inventoryPages : {0u, 5u, 65535u}) {
    EXPECT_EQ(openWith(4, inventoryPages, true), kErrorIndexInventory) << inventoryPages;
  }
  // Valid are 2 to 4. Open doesn't look at where the words lead; GetPage(1) does, and the error
  // depends on the file's use.
  for (const u32 word : {0u, 1u, 5u, 0x3FFFFFFFu}) {
    EXPECT_EQ(openWith(kDataStart, word, true), kErrorIndexInventory) << word;
    EXPECT_EQ(openWith(kDataStart, word, false), kErrorVarCharInventory) << word;
  }
}

TEST_F(PageFileTest, StaysAsItWasWhenDefragmentationIsStopped) {
  struct Stopper : FBL_Progresser {
    void Progress(u32) override { task->SetState(FBL_Task::kStopped); }
    FBL_Task* task = nullptr;
  };
  // Each page is put before the others, so logical page i holds mark 301 - i and nearly all
  // neighbours lie in descending order.
  for (u32 i = 1; i <= 300; ++i) Insert(1, i);
  FBL_PageOptimiser optimiser(*file);
  Stopper stopper;
  stopper.task = &optimiser;
  optimiser.SetObserver(&stopper);
  optimiser.Run();
  EXPECT_GT(file->Disorder(), FBL_PageFile::kNearlyOrdered);
  for (u32 i = 1; i <= 300; ++i) ASSERT_EQ(file->GetPage(i).Get<u32>(0), 301 - i);
  EXPECT_FALSE(FBL_EmbededFile(*container, {kId.word, kKindConvertedValues, 0}).Exists());
}

}  // namespace
