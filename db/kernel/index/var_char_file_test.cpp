/*
 * Runs FBL_VarCharFile inside a container in a temporary file and checks it from the outside. The
 * fixture makes a value file, its reference file and a bit set of records, and leaves the value
 * file open for the test. To imitate a restart, a test closes the value file, drops the objects,
 * opens the container, makes new objects and opens the value file again. A random test compares
 * the file with a vector of strings, while the others pin down page layout, ciphers, conversion,
 * reference repair and damaged bytes. The generators have fixed seeds, so a failing run repeats.
 */
#include "db/kernel/index/var_char_file.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <memory>
#include <random>
#include <string>

#include "db/kernel/storage/database.h"
#include "db/kernel/storage/error_code.h"
#include "platform/os_file.h"

namespace {

// All three files live in one container. The ids of values and records differ only in their last
// part, so that part must stay different.
constexpr FBL_FileId kValuesId{7, kKindTable, 1};
constexpr FBL_FileId kReferencesId{7, 12, 1};
constexpr FBL_FileId kRecordsId{7, kKindTable, 0};

// Loads, saves and opens nothing, so a database object can exist here without stored items or
// system tables.
class EmptyDataBase : public FBL_DataBase {
 protected:
  void LoadItems() override {}
  void SaveItems() override {}
  void OpenSystemTables(bool) override {}
};

// One row of the random test. The name becomes part of the test's name, so it must be unique and
// consist of letters, digits or underscores.
struct Setting {
  const char* name;
  u32 maxLength;
  u8 byteOrder = 2;
  bool isCiphered = false;
};

class VarCharFileTest : public testing::Test {
 protected:
  // The key is made before MakeFiles because ciphers must be set before Create. Opening the value
  // file takes care of the reference file too.
  explicit VarCharFileTest(const Setting& setting = {"", 508}) : maxLength(setting.maxLength) {
    InitCaches(102'400);
    if (setting.isCiphered) key = MakeSharable<FBL_EncryptionKey>("secret", 6);
    database = std::make_unique<EmptyDataBase>();
    container = std::make_unique<FBL_DataFile>(path.c_str(), nullptr);
    container->CreateNew(4096, 0, setting.byteOrder);
    container->Open();
    MakeFiles();
    references->Create();
    file->Create();
    records->Create();
    file->Open();
  }

  // Undoes the constructor backwards: the value file closes while its container is open, and the
  // caches are freed only after container and database are gone. Each test therefore ends with the
  // file open.
  ~VarCharFileTest() override {
    file->Close();
    DropFiles();
    container.reset();
    database.reset();
    FreeCaches();
    std::filesystem::remove(path);
  }

  // Only makes the objects; the caller decides between Create and Open. The references come before
  // the value file, which keeps a C++ reference to them.
  void MakeFiles() {
    records = std::make_unique<FBL_DataBaseFile>(*database, *container, kRecordsId);
    references = std::make_unique<FBL_EmbededFile>(*container, kReferencesId);
    file = std::make_unique<FBL_VarCharFile>(*container, kValuesId, maxLength, *references);
    if (key) SetCiphers();
  }

  void SetCiphers() {
    file->SetCipher(CreateCipher(kBlowfish, key, false), FBL_EmbededFile::kEncryptor);
    file->SetCipher(CreateCipher(kBlowfish, key, true), FBL_EmbededFile::kDecryptor);
  }

  // The value file goes first because the reference file must outlive it. The container is closed
  // but not deleted, so callers can open it again.
  void DropFiles() {
    file.reset();
    references.reset();
    records.reset();
    container->Close();
  }

  // The key survives, so the new objects get the same ciphers and must find the same values.
  void Reopen() {
    file->Close();
    DropFiles();
    container->Open();
    MakeFiles();
    file->Open();
  }

  void Write(RecID record, const std::string& value) {
    file->WriteValue(record, value.data(), static_cast<u32>(value.size()));
  }

  // The buffer has one byte more than the longest value, so a result that is too long shows up in
  // the comparison instead of being cut.
  std::string Read(RecID record) {
    std::string value(maxLength + 1, '\0');
    value.resize(file->ReadValue(record, value.data(), static_cast<u32>(value.size())));
    return value;
  }

  // Entry i of the model is record i + 1. The record behind the last must be refused, and Diagnose
  // must find nothing to report.
  void Compare(const std::vector<std::string>& model) {
    for (u32 i = 0; i < model.size(); ++i) ASSERT_EQ(Read(i + 1), model[i]) << "record " << i + 1;
    if (file->PageCount() != 0) {
      EXPECT_THROW(Read(static_cast<u32>(model.size()) + 1), xFBL_CorruptedVarChar);
    }
    // Records with an empty value are marked as deleted, which the format allows. Every bit is
    // written, the cleared ones too, because an earlier call left its own bits there.
    records->Open();
    records->SetBitCount(static_cast<u32>(model.size()));
    for (u32 i = 0; i < model.size(); ++i) records->SetBit(i + 1, !model[i].empty());
    records->Close();
    FBL_String report;
    ASSERT_TRUE(file->Diagnose(report, true, *records)) << report.CString();
    ASSERT_EQ(report, "");
  }

  std::string path = platform::MakeTemporaryFile("kesk-varchar-");
  u32 maxLength;
  // Null for plain values. While it is set, MakeFiles gives its ciphers to every new value file.
  FBL_KeyHandle key;
  std::unique_ptr<EmptyDataBase> database;
  std::unique_ptr<FBL_DataFile> container;
  std::unique_ptr<FBL_DataBaseFile> records;
  std::unique_ptr<FBL_EmbededFile> references;
  std::unique_ptr<FBL_VarCharFile> file;
};

class RandomVarCharFileTest : public VarCharFileTest, public testing::WithParamInterface<Setting> {
 protected:
  RandomVarCharFileTest() : VarCharFileTest(GetParam()) {}
};

// Does the same random steps to the file and to a vector. About 35 percent append and 63 percent
// overwrite; the rest change the count, empty a stretch, reopen or defragment. Once the model has
// 3000 values, a step that would append overwrites instead.
TEST_P(RandomVarCharFileTest, BehavesAsAListOfTexts) {
  std::mt19937 random(2);
  const auto below = [&](size_t limit) { return static_cast<u32>(random() % limit); };
  std::vector<std::string> model;
  const auto makeValue = [&] {
    // Mostly short, at times as long as can be.
    const u32 kind = below(10);
    // Of ten draws, on average one is empty, one has full length, six have up to 29 bytes and two
    // have any length up to the maximum.
    const u32 length = kind == 0 ? 0 : kind == 1 ? maxLength : below(kind < 8 ? 30 : maxLength + 1);
    std::string value(std::min(length, maxLength), '\0');
    for (char& character : value) character = static_cast<char>(below(256));
    return value;
  };

  for (u32 step = 0; step < 4000; ++step) {
    SCOPED_TRACE(step);
    const u32 action = below(1000);
    if (action < 350 && model.size() < 3000) {
      model.push_back(makeValue());
      Write(static_cast<u32>(model.size()), model.back());
    } else if (action < 980) {
      if (model.empty()) continue;
      // Steps 1400 to 2099 and 3500 to 3999 write only empty values: 1400 / 700 is 2, and 2 % 3 is
      // 2.
      const u32 at = below(model.size());
      // Long stretches of shrinking make neighbours merge.
      model[at] = step / 700 % 3 == 2 ? "" : makeValue();
      Write(at + 1, model[at]);
      ASSERT_EQ(Read(at + 1), model[at]);
    } else if (action < 990) {
      const u32 size = static_cast<u32>(model.size());
      // One time in twenty all values go; otherwise the count grows by up to 699 or shrinks by up
      // to a quarter. With 8 values, 8 / 4 + 1 = 3 removes 0 to 2. The + 1 also keeps the divisor
      // above zero for small models.
      const u32 count = below(20) == 0  ? 0
                        : below(2) == 0 ? size + below(700)
                                        : size - below(size / 4 + 1);
      file->SetValueCount(count);
      // Growing adds empty strings, just as the file must add empty values.
      model.resize(count);
    } else if (action < 994) {
      if (model.empty()) continue;
      const u32 first = below(model.size());
      file->BeginManyChanges();
      for (u32 at = first; at < std::min<size_t>(model.size(), first + 600); ++at) {
        // Skipping about one in thirty leaves scattered values behind, so pages become nearly
        // empty rather than wholly empty before EndManyChanges joins them.
        if (below(30) == 0) continue;
        model[at] = "";
        Write(at + 1, "");
      }
      file->EndManyChanges();
    } else if (action < 997) {
      Reopen();
    } else {
      file->Defragment();
      ASSERT_EQ(file->Disorder(), 0);
    }
    if (step % 1000 == 0) Compare(model);
    // A failed ASSERT inside Compare only leaves Compare, so the loop has to stop itself.
    if (HasFatalFailure()) return;
  }
  Compare(model);
  Reopen();
  Compare(model);
}

INSTANTIATE_TEST_SUITE_P(All, RandomVarCharFileTest,
                         testing::Values(Setting{"Plain", 504}, Setting{"LargePages", 1500},
                                         Setting{"CipheredOtherOrder", 100, 1, true}),
                         [](const auto& info) { return std::string(info.param.name); });

// Two values of the greatest length just fill a page: 2 x 508 bytes of text, 2 for the count and 3
// x 2 for the offsets make 1024. In the same way 2 x 32764 + 8 is 65536.
TEST_F(VarCharFileTest, ChoosesThePageSize) {
  EXPECT_EQ(FBL_VarCharFile::PageSizeFor(20), 1024u);
  EXPECT_EQ(FBL_VarCharFile::PageSizeFor(508), 1024u);
  EXPECT_EQ(FBL_VarCharFile::PageSizeFor(509), 2048u);
  EXPECT_EQ(FBL_VarCharFile::PageSizeFor(32764), 65536u);
  EXPECT_EQ(CodeOf([] { FBL_VarCharFile::PageSizeFor(32765); }), kErrorInvalidFieldLength);
}

TEST_F(VarCharFileTest, PacksValuesAsTheFormatSays) {
  // Without values there are just two pages of 1024 bytes, the header and the inventory, so
  // reading record 1 fails.
  EXPECT_EQ(file->GetLength(), 2048u);
  EXPECT_EQ(CodeOf([&] { Read(1); }), kErrorVarCharInventory);

  Write(1, std::string(508, 'a'));
  Write(2, "");
  Write(3, "bc");
  // The directory grows down from the end of the page: the count at 1022, then one offset more
  // than there are values. Value 2 is empty because its start and its end are both 508; the last
  // offset, 510, ends value 3.
  FBL_PhysicalPage page = file->GetPage(1);
  EXPECT_EQ(page.Get<u16>(1022), 3u);
  EXPECT_EQ(page.Get<u16>(1020), 0u);
  EXPECT_EQ(page.Get<u16>(1018), 508u);
  EXPECT_EQ(page.Get<u16>(1016), 508u);
  EXPECT_EQ(page.Get<u16>(1014), 510u);

  // 1024 - 4 - 2 x 3 - 508 bytes are there for the third value; the next byte splits the page.
  Write(3, std::string(506, 'd'));
  EXPECT_EQ(file->PageCount(), 1u);
  Write(3, std::string(507, 'd'));
  ASSERT_EQ(file->PageCount(), 2u);
  EXPECT_EQ(file->GetPage(1).Get<u16>(1022), 1u);
  EXPECT_EQ(file->GetPage(2).Get<u16>(1022), 2u);

  u32 words[3] = {};
  ASSERT_EQ(references->GetLength(), sizeof words);
  references->SetPosition(0);
  references->Read(words, sizeof words);
  // The first word stands for no page of values; the next two are the first records of the two
  // pages made by the split.
  EXPECT_EQ(words[0], 0u);
  EXPECT_EQ(words[1], 1u);
  EXPECT_EQ(words[2], 2u);

  // Two pages of which a fifth is used become one.
  Write(1, std::string(100, 'a'));
  // 100 + 507 bytes would fit into one page, but the second page is still half full, so they stay
  // apart until its value shrinks too.
  EXPECT_EQ(file->PageCount(), 2u);
  Write(3, "e");
  EXPECT_EQ(file->PageCount(), 1u);
  EXPECT_EQ(Read(3), "e");

  file->SetValueCount(0);
  EXPECT_EQ(file->PageCount(), 0u);
  // Empty values still need offsets: 510 of them take 2 + 511 x 2 = 1024 bytes, so the 511th needs
  // a second page.
  file->SetValueCount(511);
  EXPECT_EQ(file->PageCount(), 2u);
}

TEST_F(VarCharFileTest, AcceptsItsKeyAfterItIsOpen) {
  file->Close();
  key = MakeSharable<FBL_EncryptionKey>("secret", 6);
  file->ChangeCipher(nullptr, CreateCipher(kBlowfish, key, false),
                     CreateCipher(kBlowfish, key, true));
  file->Open();
  Write(1, "value");
  file->Close();

  // With the key taken away, MakeFiles sets no ciphers. Opening must still work, while reading,
  // writing and changing the count must fail without harming the stored value.
  const FBL_KeyHandle rightKey = std::exchange(key, nullptr);
  DropFiles();
  container->Open();
  MakeFiles();
  file->Open();
  EXPECT_EQ(CodeOf([&] { Read(1); }), kErrorVarCharInventory);
  EXPECT_EQ(CodeOf([&] { Write(1, "lost"); }), kErrorVarCharInventory);
  EXPECT_EQ(CodeOf([&] { file->SetValueCount(0); }), kErrorVarCharInventory);
  key = rightKey;
  SetCiphers();
  EXPECT_EQ(Read(1), "value");
}

TEST_F(VarCharFileTest, ConvertsOldPagesOnce) {
  for (u32 record = 1; record <= 40; ++record) Write(record, std::string(300, char('A' + record)));
  const auto makeOld = [&](u32 logical) {
    FBL_PhysicalPage page = file->GetPage(logical);
    const u32 count = page.Get<u16>(1022);
    std::vector<u32> offsets;
    // All offsets are read before anything is written, because the wide directory overlaps the
    // narrow one. Three values of 300 bytes end at 900 and the last wide offset lies at 1016 - 4 x
    // 3 = 1004, so the texts stay intact.
    for (u32 k = 0; k <= count; ++k) offsets.push_back(page.Get<u16>(1020 - 2 * k));
    page.Set<u32>(1020, count);
    for (u32 k = 0; k <= count; ++k) page.Set<u32>(1016 - 4 * k, offsets[k]);
    page.MarkDirty();
  };
  ASSERT_GT(file->PageCount(), 2u);
  for (u32 logical = 2; logical <= file->PageCount(); ++logical) makeOld(logical);

  // The first page stands for a conversion that was cut off.
  file->ConvertPages();
  file->ConvertPages();
  for (u32 record = 1; record <= 40; ++record) {
    ASSERT_EQ(Read(record), std::string(300, char('A' + record)));
  }
}

TEST_F(VarCharFileTest, RebuildsReferencesOfAnotherOrder) {
  for (u32 record = 1; record <= 10; ++record) Write(record, std::string(400, char('a' + record)));
  const u32 swapped[2] = {3, 1};
  // Skips the first word, which stands for no page of values, and swaps the first records of the
  // first two pages.
  references->SetPosition(4);
  references->Write(swapped, sizeof swapped);
  FBL_String report;
  EXPECT_FALSE(file->Diagnose(report, true, *records));
  EXPECT_NE(report.Find("(!) RefFile is not correct. Must be rebuilt.\n"), FBL_String::kNotFound);
  references->Flush();

  Reopen();
  for (u32 record = 1; record <= 10; ++record) {
    ASSERT_EQ(Read(record), std::string(400, char('a' + record)));
  }
}

// Whatever the bytes of the file say: a right answer, a wrong value or an error of this file.
TEST_F(VarCharFileTest, SurvivesDamage) {
  std::mt19937 random(3);
  for (u32 round = 0; round < 40; ++round) {
    SCOPED_TRACE(round);
    for (u32 record = 1; record <= 60; ++record) Write(record, std::string(random() % 100, 'x'));
    file->Close();
    {
      // Opens the same bytes as a plain embedded file, which knows nothing of pages, after the
      // value file has closed.
      FBL_EmbededFile raw(*container, kValuesId);
      raw.Open();
      for (u32 i = 0; i < 8; ++i) {
        const u8 byte = static_cast<u8>(random());
        // The header, the inventory or the directory of a page.
        const u32 page = 1024 + 1024 * (1 + random() % 4);
        const u32 places[] = {static_cast<u32>(random() % 8),
                              static_cast<u32>(1024 + random() % 40),
                              static_cast<u32>(page + 1023 - random() % 60)};
        // Every fourth round may hit any of the three places; the others damage only the ends of
        // pages, where counts and offsets lie.
        raw.SetPosition(places[round % 4 == 0 ? random() % 3 : 2]);
        raw.Write(&byte, 1);
      }
      raw.Flush();
      raw.Close();
    }
    DropFiles();
    container->Open();
    MakeFiles();
    // Stands outside expectCode: even with a damaged header, opening must not throw.
    file->Open();
    const auto expectCode = [](const std::function<void()>& action) {
      const i32 code = CodeOf(action);
      EXPECT_TRUE(code == 0 || code == kErrorVarCharInventory ||
                  code == kErrorVarCharFieldCorrupted)
          << code;
    };
    FBL_String report;
    // The result is ignored, since a random byte may change nothing; the call just has to return.
    file->Diagnose(report, true, *records);
    for (u32 record = 1; record <= 61; ++record) {
      expectCode([&] { Read(record); });
      expectCode([&] { Write(record, std::string(random() % 509, 'y')); });
    }
    expectCode([&] { file->Defragment(); });
    expectCode([&] { file->ConvertPages(); });
    expectCode([&] { file->SetValueCount(20); });

    // Both files are deleted and created anew, so that no damage reaches the next round.
    file->Close();
    file->Delete();
    references->Delete();
    DropFiles();
    container->Open();
    MakeFiles();
    references->Create();
    file->Create();
    file->Open();
    if (HasFailure()) return;
  }
}

}  // namespace
