/*
 * Checks a secondary index from two sides: by what its queries answer and by the words it leaves
 * on its pages. A fixture owns a database, a test field with the value of each record, and the
 * index over that field; changes go to field and index together, because the index may build
 * itself from the field. The randomised runs keep a plain map as a model beside both and compare
 * queries with it. The remaining tests pin down builds, read-only files, crash recovery and
 * refused duplicates, then the page layouts, and last the answers to damaged words. Layout tests
 * keep the file open while they read pages.
 */
#include "db/kernel/index/secondary_index.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <random>
#include <set>

#include "db/kernel/index/test_field.h"
#include "db/kernel/storage/error_code.h"

namespace {

using Kind = FBL_SecondaryIndex::Kind;
using Type = TestField::Type;
using Records = std::vector<RecID>;

// Copies the records out, so that the result outlives the set, which in most callers is a
// temporary.
Records ToVector(const FBL_ArraySet& set) {
  return {set.Items().begin(), set.Items().end()};
}

// The index is made over the field and the field over the database, so they are let go in the
// opposite order wherever they are replaced.
class IndexTest : public testing::Test {
 protected:
  IndexTest() { InitCaches(1); }
  // Members would be destroyed after this body, and so after FreeCaches. Resetting them here lets
  // them go while the caches still exist.
  ~IndexTest() override {
    index.reset();
    field.reset();
    database.reset();
    FreeCaches();
  }

  // Starts over with an empty database. The old index and field go before the database they were
  // made with, and the ciphers are set before Reopen makes the index, so the first page is already
  // written with them.
  void Make(Type fieldType, Kind indexKind, u8 byteOrder = 2, bool unique = false,
            bool ciphered = false) {
    // Kept in members because Reopen makes later index objects from the same two settings.
    kind = indexKind;
    isUnique = unique;
    index.reset();
    field.reset();
    database = std::make_unique<TestDataBase>();
    database->CreateNew(byteOrder);
    field = std::make_unique<TestField>(*database, fieldType);
    if (ciphered) {
      const auto key = MakeSharable<FBL_EncryptionKey>("secret", 6);
      field->encryptor = CreateCipher(kBlowfish, key, false);
      field->decryptor = CreateCipher(kBlowfish, key, true);
    }
    Reopen();
  }
  // What the old object held in memory goes with it; the new one has to rely on the file and the
  // field. Without the reset, make_unique would construct the second index while the first was
  // still alive.
  void Reopen() {
    index.reset();
    index = std::make_unique<FBL_SecondaryIndex>(kind, isUnique, 3, *field);
  }

  // The field gets the value first: an insertion that finds no usable index builds one from the
  // field, and the record has to be there by then.
  void Add(RecID record, u32 value) {
    field->SetValue(record, value);
    index->InsertRecord(record, field->MakeKey(value).data());
  }
  // The reverse order of Add, since the key is made from the value that the field still holds. A
  // record without a value makes at() throw.
  void Remove(RecID record) {
    index->RemoveRecord(record, field->MakeKey(field->values.at(record)).data());
    field->Forget(record);
  }

  // A missing bound is passed as a null pointer and leaves that end open. The records come ordered
  // by key, and by number within a key. The key strings are locals so that their data lasts
  // through the call.
  Records Sorted(std::optional<u32> low = {}, bool includeLow = true, std::optional<u32> high = {},
                 bool includeHigh = true) {
    const std::string lowKey = low ? field->MakeKey(*low) : "";
    const std::string highKey = high ? field->MakeKey(*high) : "";
    return ToVector(*index->FindRangeSorted(low ? lowKey.data() : nullptr, includeLow,
                                            high ? highKey.data() : nullptr, includeHigh));
  }

  Kind kind = Kind::kUnique;
  bool isUnique = false;
  std::unique_ptr<TestDataBase> database;
  std::unique_ptr<TestField> field;
  std::unique_ptr<FBL_SecondaryIndex> index;
};

// One run of the random test. Values are drawn from 0 to values - 1, and the ratio of records to
// values decides how many records share a key.
struct Setting {
  const char* name;
  Type type;
  Kind kind;
  u32 values;   // distinct ones
  u32 records;  // at most
  u8 byteOrder = 2;
  bool isCiphered = false;
};

// Each change to the index is repeated in the model. A value that loses its last record is erased
// from the model, since CheckVisit and CheckSortKeys count on an owner for every entry.
class RandomIndexTest : public IndexTest, public testing::WithParamInterface<Setting> {
 protected:
  // The model: the records of each value.
  std::map<u32, std::set<RecID>> model;

  // Walking the map and its sets gives the order that FindRangeSorted has to deliver: by value,
  // then by record. With {1: {4}, 2: {1, 3}} and a low bound of 1 that is not included, the result
  // is {1, 3}. A low bound above the high one gives nothing.
  Records Expected(std::optional<u32> low, bool includeLow, std::optional<u32> high,
                   bool includeHigh) {
    Records records;
    for (const auto& [value, owners] : model) {
      if (low && (value < *low || (value == *low && !includeLow))) continue;
      if (high && (value > *high || (value == *high && !includeHigh))) continue;
      records.insert(records.end(), owners.begin(), owners.end());
    }
    return records;
  }

  // Asks for the same range twice, once as a sorted list and once as a bit set.
  void CheckRange(std::optional<u32> low, bool includeLow, std::optional<u32> high,
                  bool includeHigh) {
    Records expected = Expected(low, includeLow, high, includeHigh);
    ASSERT_EQ(Sorted(low, includeLow, high, includeHigh), expected);
    const std::string lowKey = low ? field->MakeKey(*low) : "";
    const std::string highKey = high ? field->MakeKey(*high) : "";
    const auto bits = index->FindRange(low ? lowKey.data() : nullptr, includeLow,
                                       high ? highKey.data() : nullptr, includeHigh);
    ASSERT_EQ(bits->BitCount(), field->GetRecordFile().maxRecID);
    // A bit set knows no key order, so the expected records are put in order of their numbers: {3,
    // 1, 2} becomes {1, 2, 3}.
    std::sort(expected.begin(), expected.end());
    ASSERT_EQ(ToVector(FBL_ArraySet(*bits)), expected);
  }

  void CheckValue(u32 value) {
    const std::string key = field->MakeKey(value);
    const auto found = model.find(value);
    const u32 expected = found == model.end() ? 0 : static_cast<u32>(found->second.size());
    // Starts at 1, so that for an absent value the check for 0 fails unless ContainsValue writes
    // the count.
    u32 count = 1;
    ASSERT_EQ(index->ContainsValue(key.data(), &count), expected != 0);
    ASSERT_EQ(count, expected);
    ASSERT_EQ(index->ContainsValue(key.data()), expected != 0);
    // FindRecord has to give the lowest record of the value, or 0 when there is none; the iterator
    // is dereferenced just in the first case.
    ASSERT_EQ(index->FindRecord(key.data()), expected == 0 ? 0 : *found->second.begin());
  }

  // The records of one key may arrive in several calls, so the calls are matched to the model by
  // counting records and not by counting calls.
  void CheckVisit(u32 from) {
    auto expected = model.lower_bound(from);
    std::set<RecID> seen;
    const std::string start = field->MakeKey(from);
    index->VisitFrom(start.data(), [&](const void* key, std::span<const RecID> records) {
      // The key is complete once as many records were seen as the model has. If 300 records come
      // as 253 and 47, the second call stays with the same value and the call after it moves on.
      if (seen.size() == expected->second.size()) {
        ++expected;
        seen.clear();
      }
      const std::string expectedKey = field->MakeKey(expected->first);
      EXPECT_EQ(field->CompareKeys(key, expectedKey.data()), 0);
      seen.insert(records.begin(), records.end());
      // Compares the part seen so far, which catches a foreign record in the very call that brings
      // it.
      EXPECT_TRUE(std::includes(expected->second.begin(), expected->second.end(), seen.begin(),
                                seen.end()));
      return !HasFailure();
    });
    if (expected == model.end()) return;
    ASSERT_EQ(seen, expected->second);
    // The last call leaves the iterator on its value, so one step further must be the end;
    // otherwise the visit stopped too early.
    ASSERT_EQ(++expected, model.end());
  }

  // Those of consecutive values, and here and there another one.
  void RemoveMany(u32 low, u32 high, u32 every) {
    FBL_BitSet removed(field->GetRecordFile().maxRecID);
    // Collects the records before anything is changed, because Forget, called further down, alters
    // the map that this loop walks.
    for (const auto& [record, value] : field->values) {
      if ((low <= value && value < high) || record % every == 0) removed.Add(record);
    }
    index->RemoveRecords(removed);
    // Record numbers start at 1, so 0 serves both as the place to begin and as the sign that no
    // record is left. The value is looked up before Forget drops it.
    for (RecID record = removed.NextItem(0); record != 0; record = removed.NextItem(record)) {
      const auto owners = model.find(field->values.at(record));
      owners->second.erase(record);
      if (owners->second.empty()) model.erase(owners);
      field->Forget(record);
    }
  }

  void CheckSortKeys() {
    // One entry more than the highest record number, since entry 0 exists as well.
    FBL_SM map(*database, field->GetRecordFile().maxRecID + 1, 7, 3, false);
    map.Create();
    const FBL_OpenedFile opened(map);
    index->FillSortKeys(map, 5);
    // The numbering was asked to begin with 5, and the loop counts up before it compares: the
    // records of the first three values must have 5, 6 and 7. Records with equal values share a
    // number.
    u32 place = 4;
    for (const auto& [value, owners] : model) {
      ++place;
      for (const RecID record : owners) ASSERT_EQ(map.GetEntry(record), place);
    }
    ASSERT_EQ(map.GetEntry(0), place == field->values.size() ? 0 : 1);
  }
};

TEST_P(RandomIndexTest, AgreesWithAModel) {
  const Setting& run = GetParam();
  Make(run.type, run.kind, run.byteOrder, false, run.isCiphered);
  // The seed depends on the setting alone, so a failing run repeats itself exactly.
  std::mt19937 random(run.values + run.records);
  const bool isUniqueKind = run.kind == Kind::kUnique;
  const u32 steps = run.records * 4;

  for (u32 step = 0; step < steps; ++step) {
    // Grows, shrinks until nothing is left, and grows again.
    const bool isShrinking = step > steps * 2 / 5 && step < steps * 4 / 5;
    // Eight of ten steps add while growing, one of ten while shrinking. With 1500 records there
    // are 6000 steps, of which 2401 to 4799 shrink. An adding step that meets a full table removes
    // instead.
    const bool adds = random() % 10 < (isShrinking ? 1 : 8);
    if (adds && field->values.size() < run.records) {
      // Half of the records aim at a number within the range, the others at one beyond the
      // highest. The loop then moves up to the first free number, which may exceed run.records.
      RecID record =
          random() % 2 != 0 ? random() % run.records + 1 : field->GetRecordFile().maxRecID + 1;
      while (field->values.contains(record)) ++record;
      const u32 value = random() % run.values;
      // Make was told that values need not be unique, so this refusal comes from the kind of
      // index. The field holds the value just for the attempt, and the model doesn't change.
      if (isUniqueKind && model.contains(value)) {
        field->SetValue(record, value);
        const std::string key = field->MakeKey(value);
        ASSERT_EQ(CodeOf([&] { index->InsertRecord(record, key.data()); }), kErrorFieldUnique);
        field->Forget(record);
      } else {
        Add(record, value);
        model[value].insert(record);
      }
    } else if (!field->values.empty()) {
      // Takes the first record from a random number on, or the lowest one if none follows.
      auto victim = field->values.lower_bound(random() % run.records);
      if (victim == field->values.end()) victim = field->values.begin();
      // A copy and not a reference, as Remove makes the field forget the record before its number
      // and value are used again for the model.
      const auto [record, value] = *victim;
      Remove(record);
      model[value].erase(record);
      if (model[value].empty()) model.erase(value);
    }

    if (step % (run.records / 2) == 0) Reopen();
    // With 1500 records this happens at steps 100, 600, 1100 and so on. The remainder 100 can
    // occur only while a third of the records is more than 100.
    if (step % (run.records / 3) == 100) {
      const u32 low = random() % run.values;
      RemoveMany(low, low + random() % (run.values / 3 + 1), 2 + random() % 20);
    }
    if (step % run.records == run.records - 1) index->Defragment();
    if (step == steps / 3) index->Rebuild();
    if (step % 4 == 0) CheckValue(random() % run.values);
    // The comparisons below go through the whole index, so they run at 25 evenly spaced steps.
    if (step % (steps / 25) != 0) continue;
    const u32 a = random() % run.values;
    const u32 b = std::min(run.values - 1, a + random() % (run.values / 2 + 1));
    // Bit 0 says whether the lower bound is included, bit 1 the upper one. The three ranges are an
    // ordinary one, a single value, and a reversed one that is empty unless a equals b and both
    // bounds are included.
    for (const u32 bounds : {0, 1, 2, 3}) {
      CheckRange(a, (bounds & 1) != 0, b, (bounds & 2) != 0);
      CheckRange(a, (bounds & 1) != 0, a, (bounds & 2) != 0);
      CheckRange(b, (bounds & 1) != 0, a, (bounds & 2) != 0);
    }
    CheckRange({}, true, {}, true);
    CheckRange(a, true, {}, true);
    CheckRange({}, true, a, false);
    CheckVisit(a);
    CheckSortKeys();
    ASSERT_EQ(index->GetKeyCount(), field->values.size());
    // A failed ASSERT in a helper returns from the helper alone, so the test has to stop itself
    // here.
    if (HasFailure()) return;
  }
  // Leaves room for the build at the first use and for the one Rebuild; reopening must not cause
  // another.
  EXPECT_LE(field->builds, 2u);  // everything else came by insertions
}

// Few values give keys with hundreds of records, which spread over several pages, while many
// values give keys with about one. The names become parts of the test names, so they have to
// differ and consist of letters and digits.
INSTANTIATE_TEST_SUITE_P(
    All, RandomIndexTest,
    testing::Values(
        Setting{"Unique", Type::kLong, Kind::kUnique, 2000, 1500},
        Setting{"UniqueWithoutBuckets", Type::kLongLong, Kind::kUnique, 2000, 1500, 1, true},
        Setting{"FewKeys", Type::kLong, Kind::kNotUnique, 2, 1600},
        Setting{"FewKeysSwapped", Type::kDouble, Kind::kNotUnique, 3, 1600, 1},
        Setting{"ManyKeys", Type::kLong, Kind::kNotUnique, 1500, 1600, 1},
        Setting{"ManyKeysCiphered", Type::kLongLong, Kind::kNotUnique, 400, 1600, 2, true},
        Setting{"FewTexts", Type::kText, Kind::kString, 3, 1600},
        Setting{"ManyTexts", Type::kText, Kind::kString, 1000, 1500, 1, true},
        Setting{"TextsAndRuns", Type::kText, Kind::kString, 60, 1600},
        Setting{"FewBytes", Type::kByte, Kind::kByte, 3, 1600, 1},
        Setting{"ManyBytes", Type::kByte, Kind::kByte, 100, 800, 2, true}),
    [](const auto& info) { return std::string(info.param.name); });

TEST_F(IndexTest, FindsKeySets) {
  for (const Kind indexKind : {Kind::kUnique, Kind::kNotUnique}) {
    Make(Type::kLong, indexKind);
    index->Create();  // not from the field, whose keys are no record numbers
    std::map<u32, Records> model;
    std::mt19937 random(5);
    u32 next = 1;
    for (RecID record = 1; record <= 3000; ++record) {
      // Unique keys rise by 1 to 3 per record, from 2 up to 9001 at most; the others repeat within
      // 1 to 500.
      const u32 key = indexKind == Kind::kUnique ? next += 1 + random() % 3 : random() % 500 + 1;
      field->SetValue(record, key);
      index->InsertRecord(record, &key);
      model[key].push_back(record);
    }
    for (const u32 count : {1, 3, 200, 4000}) {
      FBL_ArraySet keys;
      std::set<u32> wanted;
      for (u32 i = 0; i < count; ++i) {
        wanted.insert(random() % 7000);
        // Appends a random one of the numbers drawn so far, so keys come unordered and may come
        // twice.
        keys.Append(*std::next(wanted.begin(), random() % wanted.size()));
      }
      // Some drawn numbers were never appended, so the set is made again from the keys really
      // asked for. Keys 9, 4, 9 become {4, 9}: a repeated key must not repeat its records.
      wanted = {keys.Items().begin(), keys.Items().end()};
      Records expected;
      for (const u32 key : wanted) {
        expected.insert(expected.end(), model[key].begin(), model[key].end());
      }
      EXPECT_EQ(ToVector(*index->FindByKeySet(keys)), expected);
    }

    FBL_SM parents(*database, 5000, 8, 1, false);
    FBL_SM children(*database, 3001, 9, 1, false);
    parents.Create();
    children.Create();
    const FBL_OpenedFile openedParents(parents);
    const FBL_OpenedFile openedChildren(children);
    for (u32 i = 0; i < 5000; ++i) parents.SetEntry(i, 3 * i);
    index->MapThrough(parents, children);
    for (const auto& [key, records] : model) {
      for (const RecID record : records) {
        // Each record gets what the parents hold for its key: key 200 gives 600. Keys from 5000 on
        // lie outside the parents' entries and give 0.
        ASSERT_EQ(children.GetEntry(record), key < 5000 ? 3 * key : 0);
      }
    }
  }
}

TEST_F(IndexTest, AccountsForRecordsOnce) {
  Make(Type::kText, Kind::kString);
  const std::string words[] = {field->MakeKey(1), field->MakeKey(1), field->MakeKey(4)};
  const void* const list[] = {words[0].data(), words[1].data(), words[2].data()};
  const FBL_SecondaryIndex::Keys keys(list);
  Add(1, 9);
  field->SetValue(2, 1);
  index->InsertRecord(2, keys);
  ++field->nulls;
  field->CountRecords();
  // Record 3 has no key at all, so no query result below contains it.
  index->InsertRecord(3, FBL_SecondaryIndex::Keys());
  EXPECT_EQ(index->GetKeyCount(), 3u);
  // Record 2 comes under keys 1 and 4, once for each, although key 1 was handed over twice; record
  // 1 follows with key 9.
  EXPECT_EQ(Sorted(), (Records{2, 2, 1}));

  index->RemoveRecord(2, keys);
  index->RemoveRecord(3, FBL_SecondaryIndex::Keys());
  EXPECT_EQ(index->GetKeyCount(), 1u);
  EXPECT_EQ(Sorted(), Records{1});
  // A key that isn't there leaves everything as it is.
  index->RemoveRecord(8, keys);
  EXPECT_EQ(index->GetKeyCount(), 1u);
}

TEST_F(IndexTest, IsMadeWhenItIsMissingOrIncomplete) {
  for (const Kind indexKind : {Kind::kUnique, Kind::kNotUnique}) {
    Make(Type::kLong, indexKind);
    // The values run from 1999 down to 1000, so a search up to 999 finds just the records added
    // later with small values.
    for (RecID record = 1; record <= 1000; ++record) field->SetValue(record, 2000 - record);
    // The insertion that makes the index finds its record in the table.
    Add(1001, 5);
    EXPECT_EQ(field->builds, 1u);
    EXPECT_EQ(Sorted().size(), 1001u);
    EXPECT_EQ(Sorted({}, true, 999), (Records{1001}));

    // Loaded again, it is known to lack just the record that is being inserted.
    Reopen();
    Add(1002, 6);
    EXPECT_EQ(field->builds, 1u);
    // Records that it wasn't told of
    Reopen();
    // Record 1003 reaches the field but not the index. After reopening, the index lacks more than
    // the record being inserted, so it has to be built again.
    field->SetValue(1003, 7);
    Add(1004, 8);
    EXPECT_EQ(field->builds, 2u);
    EXPECT_EQ(Sorted({}, true, 999), (Records{1001, 1002, 1003, 1004}));
    Reopen();
    // The same for a removal: the build picks up 1005, and 1004 must still be gone afterwards.
    field->SetValue(1005, 9);
    Remove(1004);
    EXPECT_EQ(field->builds, 3u);
    EXPECT_EQ(Sorted({}, true, 999), (Records{1001, 1002, 1003, 1005}));

    // Without a file there is nothing to remove.
    index->Delete();
    Remove(1005);
    EXPECT_FALSE(index->Exists());
    index->Rebuild();
    EXPECT_EQ(Sorted({}, true, 999), (Records{1001, 1002, 1003}));
  }
}

TEST_F(IndexTest, IsMadeElsewhereWhenItsFileIsReadOnly) {
  Make(Type::kText, Kind::kString);
  for (RecID record = 1; record <= 300; ++record) Add(record, record);
  // The field is replaced below, so its values are kept here and set again in the new one.
  const std::map<RecID, u32> values = field->values;
  for (const bool isComplete : {true, false}) {
    index.reset();
    field.reset();
    database->ReopenWithReadOnlyIndexes();
    field = std::make_unique<TestField>(*database, Type::kText);
    for (const auto& [record, value] : values) field->SetValue(record, value);
    // One record more than the read-only file knows. The index then has to be built, and the
    // result is writable; a complete file is used as it is.
    if (!isComplete) field->SetValue(301, 7);
    Reopen();
    EXPECT_EQ(Sorted().size(), field->values.size());
    EXPECT_EQ(field->builds, isComplete ? 0u : 1u);
    EXPECT_EQ(index->IsReadOnly(), isComplete);
  }
}

TEST_F(IndexTest, IsMadeAnewAfterACrash) {
  Make(Type::kLong, Kind::kNotUnique);
  for (RecID record = 1; record <= 5000; ++record) Add(record, record % 1000);
  database->Flush();
  const std::map<RecID, u32> values = field->values;
  // The small cache writes some of the changed pages, and the number of records stays the same.
  for (RecID record = 1; record <= 5000; record += 3) {
    Remove(record);
    Add(record, 1500);
  }
  // Copies the files while the index is still open, before closing it could write the remaining
  // changes.
  database->CopyFiles();
  index.reset();
  field.reset();
  database->OpenCopies();
  field = std::make_unique<TestField>(*database, Type::kLong);
  for (const auto& [record, value] : values) field->SetValue(record, value);
  Reopen();
  EXPECT_EQ(Sorted(1500).size(), 0u);
  // Records 7 and 3007 were among those moved to 1500 and must be back at 7, as in the values
  // saved at the flush.
  EXPECT_EQ(Sorted(7, true, 7), (Records{7, 1007, 2007, 3007, 4007}));
}

TEST_F(IndexTest, FailedBuildsLeaveNoFile) {
  Make(Type::kLong, Kind::kUnique);
  for (RecID record = 1; record <= 500; ++record) field->SetValue(record, record);
  // Three ways to fail follow: a stopped task, an exception from within the build, which must keep
  // its own code, and a value that two records share. After each one no file may remain.
  field->duringBuild = [](FBL_Task& task) { task.SetState(FBL_Task::kStopped); };
  EXPECT_EQ(CodeOf([&] { Sorted(); }), kErrorCannotBuildIndex);
  EXPECT_FALSE(index->Exists());
  field->duringBuild = [](FBL_Task&) { throw xFBL_Exception(kErrorEndOfFile); };
  EXPECT_EQ(CodeOf([&] { index->Build(); }), kErrorEndOfFile);
  EXPECT_FALSE(index->Exists());

  field->duringBuild = nullptr;
  field->SetValue(501, 77);
  EXPECT_EQ(CodeOf([&] { index->Build(); }), kErrorFieldUnique);
  EXPECT_FALSE(index->Exists());
  field->Forget(501);
  EXPECT_EQ(Sorted().size(), 500u);
}

TEST_F(IndexTest, RefusesSecondRecords) {
  struct Case {
    Type type;
    Kind kind;
  };
  for (const Case& tested : {Case{Type::kLong, Kind::kUnique}, Case{Type::kLongLong, Kind::kUnique},
                             Case{Type::kText, Kind::kString}, Case{Type::kByte, Kind::kByte}}) {
    Make(tested.type, tested.kind, 2, true);
    // A byte can't tell 1000 values apart, so this kind gets 200.
    const u32 count = tested.kind == Kind::kByte ? 200 : 1000;
    for (u32 i = 1; i <= count; ++i) Add(i, i);
    // The last key of a full last page among them
    for (u32 i = 1; i <= count; ++i) {
      const std::string key = field->MakeKey(i);
      // The new record is offered under every key there is. Each refusal must leave the index
      // unchanged, which the counts below confirm.
      ASSERT_EQ(CodeOf([&] { index->InsertRecord(count + 1, key.data()); }), kErrorFieldUnique);
    }
    EXPECT_EQ(index->GetKeyCount(), count);
    EXPECT_EQ(Sorted().size(), count);
  }
}

// --- The formats ---------------------------------------------------------------------------------

class FormatTest : public IndexTest {
 protected:
  template <class T>
  T At(u32 page, u32 offset) {
    return index->GetPage(page).Get<T>(offset);
  }
  // Collects the same word of all pages, numbered from 1, so one comparison shows both the number
  // of pages and their contents. The first argument serves only to name the type.
  template <class T>
  std::vector<u32> Column(T, u32 offset) {
    std::vector<u32> values;
    for (u32 page = 1; page <= index->PageCount(); ++page) values.push_back(At<T>(page, offset));
    return values;
  }
  using Numbers = std::vector<u32>;
};

TEST_F(FormatTest, UniquePages) {
  Make(Type::kLong, Kind::kUnique);
  index->Create();
  EXPECT_EQ(index->GetLength(), 3072u);
  const FBL_OpenedFile opened(*index);
  // 127 entries of 8 bytes fill a page; what follows the last page's last key gets a new one.
  for (u32 i = 0; i < 127; ++i) Add(i + 1, 1010 + 2 * i);
  Add(128, 1010 + 2 * 127);
  EXPECT_EQ(Column(u32{}, 0), (Numbers{127, 1}));
  // Values become keys in steps of 60,000 from 1000 on: 1010 gives 10 * 60,000. The key follows
  // the page's count, and its record follows the key.
  EXPECT_EQ(At<u32>(1, 4), 600'000u);
  EXPECT_EQ(At<u32>(1, 8), 1u);
  // Falls between the first two keys of the full page, 1010 and 1012, so its 128 entries are split
  // into halves.
  Add(129, 1011);
  EXPECT_EQ(Column(u32{}, 0), (Numbers{64, 64, 1}));
  // The page of a smaller bucket comes first.
  Add(130, 1);
  EXPECT_EQ(Column(u32{}, 0), (Numbers{1, 64, 64, 1}));
  // The directory is read straight from the file below, so the state is written there first.
  index->StoreState();
  u32 directory[256];
  index->SetPosition(1024);
  index->Read(directory, sizeof directory);
  // The larger keys begin on page 2, behind the page of the smaller one. Two buckets are in use,
  // which leaves 254 of the 256 entries at 0.
  EXPECT_EQ(directory[0x80], 2u);
  EXPECT_EQ(std::count(std::begin(directory), std::end(directory), 0u), 254);
}

TEST_F(FormatTest, CountedPages) {
  Make(Type::kLong, Kind::kNotUnique);
  index->Create();
  const FBL_OpenedFile opened(*index);
  Add(5, 1001);
  Add(3, 1001);
  Add(9, 1000);
  // Keys 0 and 60,000 with 1 and 2 records, which lie at the end, from there downwards
  EXPECT_EQ(At<u16>(1, 0), 2);
  EXPECT_EQ(At<u16>(1, 2), 3);
  EXPECT_EQ(At<u32>(1, 4), 0u);
  EXPECT_EQ(At<u32>(1, 8), 1u);
  EXPECT_EQ(At<u32>(1, 12), 60'000u);
  EXPECT_EQ(At<u32>(1, 16), 2u);
  EXPECT_EQ(At<u32>(1, 1020), 9u);
  // Record 5 was added before 3, yet they lie in ascending order, counted downwards from the
  // page's end.
  EXPECT_EQ(At<u32>(1, 1016), 3u);
  EXPECT_EQ(At<u32>(1, 1012), 5u);

  // A key outgrows its page: 253 records fit beside it.
  for (const RecID record : {3, 5, 9}) Remove(record);
  EXPECT_EQ(index->PageCount(), 0u);
  for (u32 i = 1; i <= 254; ++i) Add(2 * i, 1001);
  // Of 1024 bytes the page's two counts take 4 and the key with its count 8, which leaves 1012, or
  // 253 records of 4 bytes. The 254th opens a page.
  EXPECT_EQ(Column(u16{}, 2), (Numbers{253, 1}));
  EXPECT_TRUE(index->IsGroupStart(1) && index->IsGroupMember(2) && !index->IsGroupStart(2));
  // Belongs between 2 and 4 on the full first page, which is split into 128 and 126 records.
  Add(3, 1001);
  EXPECT_EQ(Column(u16{}, 2), (Numbers{128, 126, 1}));
  EXPECT_EQ(index->GroupEnd(1), 3u);
  // Other keys stay out of the group.
  Add(1, 1002);
  Add(7, 1000);
  EXPECT_EQ(Column(u16{}, 2), (Numbers{1, 128, 126, 1, 1}));
  EXPECT_EQ(Column(u16{}, 0), (Numbers{1, 1, 1, 1, 1}));
  // A group page that loses its records goes, and a single page is no group.
  Remove(508);
  // These are the 126 records 256 to 506, all that the second group page holds.
  for (u32 i = 128; i < 254; ++i) Remove(2 * i);
  EXPECT_EQ(Column(u16{}, 2), (Numbers{1, 128, 1}));
  EXPECT_FALSE(index->IsGroupMember(2));
}

// Files of older versions have group pages that lost their records.
TEST_F(FormatTest, PassesOverEmptiedGroupPages) {
  Make(Type::kLong, Kind::kNotUnique);
  index->Create();
  const FBL_OpenedFile opened(*index);
  for (u32 i = 1; i <= 1000; ++i) Add(2 * i, 1001);
  ASSERT_EQ(index->PageCount(), 4u);
  // Pages 2 and 3 hold 253 records each. Clearing the page's record count and the key's count
  // makes them empty while they stay in the group.
  for (const u32 page : {2, 3}) {
    FBL_PhysicalPage held = index->GetPage(page);
    held.Set<u16>(2, 0);
    held.Set<u32>(8, 0);
    held.MarkDirty();
  }
  // The 506 records of the two emptied pages, forgotten so that the field agrees with the 494 that
  // remain.
  for (u32 i = 254; i <= 759; ++i) field->Forget(2 * i);
  EXPECT_EQ(Sorted().size(), 494u);
  // Page 1 ends with 506 and page 4 begins with 1520, so these numbers fall before the group's
  // first record, into the gap, and right before page 4. Five come and four go: 494 + 5 - 4 = 495.
  for (const RecID record : {509, 1, 1517, 1519, 1100}) Add(record, 1001);
  for (const RecID record : {509, 4, 1520, 1100}) Remove(record);
  EXPECT_EQ(Sorted().size(), 495u);
  EXPECT_TRUE(std::ranges::is_sorted(Sorted()));
}

TEST_F(FormatTest, StringPages) {
  Make(Type::kText, Kind::kString);
  index->Create();
  const FBL_OpenedFile opened(*index);
  const auto words = [&] {
    return Numbers{At<u16>(1, 0), At<u16>(1, 2), At<u16>(1, 4), At<u16>(1, 6)};
  };
  Add(1, 23);  // 7 characters
  // The words are the number of strings, the number of records, the start of the last string and
  // the end of all strings, both counted from byte 8. A string takes its length byte, its
  // characters and 4 bytes: 1 + 7 + 4 = 12.
  EXPECT_EQ(words(), (Numbers{1, 1, 0, 12}));
  EXPECT_EQ(At<u8>(1, 8), 7);
  EXPECT_EQ(At<u32>(1, 16), 1u);
  Add(2, 25);  // 9
  EXPECT_EQ(words(), (Numbers{2, 2, 12, 26}));
  Add(3, 24);  // 8, between them
  Add(4, 24);
  // Text 24 takes 13 bytes although it has two records, so the last string starts at 12 + 13 = 25
  // and ends at 39.
  EXPECT_EQ(words(), (Numbers{3, 4, 25, 39}));
  Remove(2);
  EXPECT_EQ(words(), (Numbers{2, 3, 12, 25}));
  Remove(1);
  EXPECT_EQ(words(), (Numbers{1, 2, 0, 13}));
}

TEST_F(FormatTest, AddressedPages) {
  Make(Type::kByte, Kind::kByte);
  index->Create();
  const FBL_OpenedFile opened(*index);
  for (u32 i = 1; i <= 255; ++i) Add(2 * i, 7);
  // Two words of 4 bytes leave room for 254 records on a page. The second word holds the bucket's
  // total on its first page and 0 on the others.
  EXPECT_EQ(Column(u32{}, 0), (Numbers{254, 1}));
  EXPECT_EQ(Column(u32{}, 4), (Numbers{255, 0}));
  Add(5, 7);
  EXPECT_EQ(Column(u32{}, 0), (Numbers{128, 127, 1}));
  EXPECT_EQ(Column(u32{}, 4), (Numbers{256, 0, 0}));
  // The bucket's count stays on its first page.
  Remove(5);
  for (u32 i = 1; i <= 127; ++i) Remove(2 * i);
  // With 5 and 2 to 254 gone, the former first page is empty and disappears, and the total of 128
  // has moved to the page that is now first.
  EXPECT_EQ(Column(u32{}, 4), (Numbers{128, 0}));
}

// Every word that a page or the file's header begins with, damaged in turn: errors of the index or
// other results are all right, nothing else is.
TEST_F(FormatTest, DamageIsReported) {
  struct Case {
    Type type;
    Kind kind;
    u32 values;
  };
  for (const Case& tested :
       {Case{Type::kLong, Kind::kUnique, 3000}, Case{Type::kLong, Kind::kNotUnique, 3},
        Case{Type::kLongLong, Kind::kNotUnique, 90}, Case{Type::kText, Kind::kString, 90},
        Case{Type::kByte, Kind::kByte, 3}}) {
    Make(tested.type, tested.kind);
    for (u32 i = 1; i <= 900; ++i) field->SetValue(i, i % tested.values);
    index->Build();
    std::mt19937 random(3);
    u32 errors = 0;
    for (u32 round = 0; round < 60; ++round) {
      // Half of the rounds go through the six words at offsets 0 to 10; the others take any even
      // offset of the page.
      const u32 offset = round % 12 < 6 ? round % 12 * 2 : random() % 1024 / 2 * 2;
      const u16 damage = random() % 3 == 0 ? 0xFFFF : random() % 3 == 0 ? 0 : random() % 2000;
      u16 old;
      u32 page;
      {
        const FBL_OpenedFile opened(*index);
        page = random() % index->PageCount() + 1;
        FBL_PhysicalPage held = index->GetPage(page);
        old = held.Get<u16>(offset);
        held.Set<u16>(offset, damage);
      }
      const std::string key = field->MakeKey(random() % tested.values);
      // Code 0 means that the query ran through, with whatever result; an error has to be the one
      // for a corrupted index.
      for (const i32 code : {
               CodeOf([&] { Sorted(); }),
               CodeOf([&] { index->ContainsValue(key.data()); }),
               CodeOf([&] {
                 index->VisitFrom(key.data(),
                                  [](const void*, std::span<const RecID>) { return true; });
               }),
           }) {
        if (code == 0) continue;
        ++errors;
        EXPECT_EQ(code, kErrorIndexCorrupted);
      }
      // Puts the word back, so that each round meets a single damaged word. After the last round
      // all 900 records must be found again.
      const FBL_OpenedFile opened(*index);
      index->GetPage(page).Set<u16>(offset, old);
    }
    EXPECT_GT(errors, 8u);
    EXPECT_EQ(Sorted().size(), 900u);

    // The same with changes, which may do harm of their own.
    for (u32 round = 0; round < 25; ++round) {
      // Changes made on a damaged page can spread, so restoring one word wouldn't be enough here.
      index->Rebuild();
      {
        const FBL_OpenedFile opened(*index);
        FBL_PhysicalPage held = index->GetPage(random() % index->PageCount() + 1);
        held.Set<u16>(random() % 8 * 2, static_cast<u16>(random() % 1500));
      }
      for (u32 i = 0; i < 40; ++i) {
        const RecID record = random() % 900 + 1;
        const std::string key = field->MakeKey(field->values[record]);
        const i32 code = CodeOf([&] {
          index->RemoveRecord(record, key.data());
          index->InsertRecord(record, key.data());
        });
        if (code == 0) continue;
        // A removal that misses its record because of the damage can leave the key behind, and the
        // insertion then meets it as a duplicate.
        EXPECT_TRUE(code == kErrorIndexCorrupted || code == kErrorFieldUnique) << code;
        break;
      }
    }
  }
}

TEST_F(FormatTest, DamagedHeadersAreReported) {
  Make(Type::kLong, Kind::kUnique);
  for (u32 i = 1; i <= 900; ++i) field->SetValue(i, i);
  struct Case {
    u64 offset;
    u32 word;
    i32 code;
  };
  // Offsets count from the start of the file. 1024 + 4 * 0x60 is entry 0x60 of the directory,
  // which is made to name page 500.
  for (const Case& tested :
       {Case{0, 0, kErrorIndexInventory}, Case{0, 60, kErrorIndexInventory},
        Case{8, 0x7FFFFFFF, kErrorIndexInventory}, Case{1024 + 4 * 0x60, 500, kErrorIndexCorrupted},
        Case{2048, 0, kErrorIndexInventory}}) {
    index->Rebuild();
    {
      const FBL_OpenedFile opened(*index);
      index->SetPosition(tested.offset);
      index->Write(&tested.word, 4);
    }
    // A new object has to read the damaged header from the file, where the old one might still
    // know the former state.
    Reopen();
    EXPECT_EQ(CodeOf([&] { Sorted(); }), tested.code) << tested.offset;
    EXPECT_FALSE(index->IsOpen());
  }
  // A count that doesn't fit the table, and a length that no index has
  index->Rebuild();
  {
    const FBL_OpenedFile opened(*index);
    const u32 count = 899;
    index->SetPosition(4);
    index->Write(&count, 4);
  }
  Reopen();
  // A count of 899 against 900 records in the field is no error to the caller: the search still
  // has to deliver them all.
  EXPECT_EQ(Sorted().size(), 900u);
  {
    const FBL_OpenedFile opened(*index);
    // Less than the 3072 bytes that even an empty index has. Searching reports this, while Rebuild
    // must be able to replace such a file.
    index->SetLength(2000);
  }
  Reopen();
  EXPECT_EQ(CodeOf([&] { Sorted(); }), kErrorIndexCorrupted);
  index->Rebuild();
  EXPECT_EQ(Sorted().size(), 900u);
}

}  // namespace
