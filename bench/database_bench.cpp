// The speed of a table: records added in bulk, then found by key and by range.
//
//   database_bench [records]...    one table after another; 100,000 and 1,000,000 when not given
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "db/kernel/base/language.h"
#include "db/kernel/base/value_text.h"
#include "db/kernel/field/date_field.h"
#include "db/kernel/field/numeric_field.h"
#include "db/kernel/field/var_char_field.h"
#include "db/kernel/storage/cache.h"
#include "db/kernel/table/indexed_table.h"
#include "measuring.h"
#include "platform/temporary_folder.h"

namespace {

constexpr u32 kCacheSize = 32 << 20;
constexpr u32 kLookUps = 100'000;
constexpr u32 kRanges = 1'000;
constexpr u32 kRangeSize = 1'000;

// A database without a schema, in a folder that goes with it.
class Database : public FBL_DataBase {
 public:
  Database() { Create((mFolder.Path() + "/bench.ydb").c_str(), 32768, 4, 2); }
  // Runs before mFolder is destroyed, so the files are closed by the time their folder goes.
  ~Database() override { Close(); }

 protected:
  void LoadItems() override {}
  void SaveItems() override {}
  void OpenSystemTables(bool) override {}

 private:
  const platform::TemporaryFolder mFolder;
};

// Keeps one table and, in mKeys, the key that each record must have, so that every search can be
// checked. Run holds to a fixed order: records are added without the non-unique indexes, these are
// built afterwards, and only then are keys looked for.
class People {
 public:
  explicit People(u32 count) : mCount(count) {
    mTable.Init();
    mKey = &Add<BF_LONG>("Key", u16{kUnique});
    mName = &Add<BF_VarChar>("Name", u16{64}, u16{kIndexed});
    mBalance = &Add<BF_DOUBLE>("Balance", u16{0});
    mBirthday = &Add<BF_DATE>("Birthday", u16{0});
    for (u32 i = 0; i < count; ++i) mKeys.push_back(static_cast<i32>(Scatter(i, count)));
  }

  double Run() {
    std::printf("%u records\n", mCount);
    double total = Time("add", [&] { AddAll(); });
    total += Time("build the indexes", [&] { BuildIndexes(); });
    total += Time("find 100,000 keys", [&] { FindKeys(); });
    total += Time("find 1,000 ranges of 1,000", [&] { FindRanges(false); });
    total += Time("the same, reading the records", [&] { FindRanges(true); });
    std::printf("  %-32s %8.2f s\n", "together", total);
    return total;
  }

 private:
  // The unique_ptr frees the field if attaching it throws. After release nothing here deletes it,
  // and the caller keeps a plain reference for setting values.
  template <class Field, class... Arguments>
  Field& Add(Arguments... arguments) {
    auto field = std::make_unique<Field>(arguments...);
    field->Attach(&mTable, true);
    Field& added = *field.release();
    added.Create();
    return added;
  }

  // As an import does: only what is needed to refuse a key is kept in step.
  void AddAll() {
    mTable.DropNonUniqueIndexes();
    for (const i32 key : mKeys) {
      const double balance = key / 100.0;
      // Days stop at 28, so the date is valid in every month. Key 100 gives 1950 + 30, month 1 + 4
      // and day 1 + 16: 17 May 1980.
      const i32 day = PackDate(1950 + key % 70, 1 + key % 12, 1 + key % 28);
      mKey->SetValue(&key);
      mName->SetFromText(("Customer " + std::to_string(key * 7919LL % mCount)).c_str());
      mBalance->SetValue(&balance);
      mBirthday->SetValue(&day);
      mTable.CheckUniqueBeforeAdd();
      mTable.AddRecord();
    }
    // Part of the timed action, so that the writing counts as well.
    mTable.Flush();
  }

  void BuildIndexes() {
    mTable.OpenIndexes();
    for (FBL_BaseField* const field : mTable.GetFields()) field->GetIndex().EnsureIndexBuilt();
  }

  void FindKeys() {
    for (u32 i = 0; i < kLookUps; ++i) {
      // Records are numbered from 1 but mKeys from 0, hence the 1 added here and taken off in the
      // next line.
      const RecID record = static_cast<RecID>(Scatter(i, mCount)) + 1;
      const auto found = mKey->FindValueSorted(&mKeys[record - 1]);
      Require(found->Count() == 1 && found->Items()[0] == record && mTable.GoToRecord(record));
    }
  }

  // The keys are the numbers from 0 to mCount - 1, each once, so a range that leaves out its upper
  // end holds exactly size records. A table of 500 records has size 500, and low is picked from
  // one value only.
  void FindRanges(bool readsRecords) {
    const i32 size = static_cast<i32>(std::min(kRangeSize, mCount));
    for (u32 i = 0; i < kRanges; ++i) {
      const i32 low = static_cast<i32>(Scatter(i, mCount - size + 1));
      const i32 high = low + size;
      const auto found = mKey->FindRangeSorted(&low, true, &high, false);
      Require(found->Count() == static_cast<u32>(size));
      if (!readsRecords) continue;
      for (const RecID record : found->Items()) Require(mTable.GoToRecord(record));
    }
  }

  u32 mCount;
  std::vector<i32> mKeys;  // of the records from 1 on
  // Declared before mTable, which refers to it: members are destroyed in reverse, so the table
  // goes first.
  Database mDatabase;
  FBL_IndexedTable mTable{mDatabase, {1, kKindTable, 0}};
  BF_LONG* mKey;
  BF_VarChar* mName;
  BF_DOUBLE* mBalance;
  BF_DATE* mBirthday;
};

}  // namespace

int main(int argumentCount, char** arguments) {
  std::vector<u32> counts;
  for (int i = 1; i < argumentCount; ++i) {
    counts.push_back(static_cast<u32>(std::strtoul(arguments[i], nullptr, 10)));
  }
  if (counts.empty()) counts = {100'000, 1'000'000};

  InitCaches(kCacheSize);
  InitLanguages();
  double previous = 0;
  for (const u32 count : counts) {
    // An empty table has no keys to look for. An argument that is no number also ends up here as
    // 0.
    if (count == 0) continue;
    // The temporary lives until the end of this statement, so one table is gone before the next
    // begins.
    const double total = People(count).Run();
    // With 100,000 and then 1,000,000 records, about 10 means that the time grows in step with the
    // size. The first table has nothing to be compared with.
    if (previous != 0) std::printf("  %.1f times as long as before\n", total / previous);
    previous = total;
  }
}
