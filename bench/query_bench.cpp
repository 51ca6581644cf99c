// The speed of queries: a condition on an indexed field, a join over a key, ORDER BY beside the
// sorting of the same values in memory.
//
//   query_bench [records]    1,000,000 when not given; the joined table has a tenth of them
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "db/kernel/object/object_database.h"
#include "db/kernel/storage/cache.h"
#include "db/sql/query/join_set_builder.h"
#include "measuring.h"
#include "platform/temporary_folder.h"

namespace {

constexpr u32 kCacheSize = 64 << 20;

// Orders has all the records and Customers a tenth, with keys from 0 on in both, so every query
// has a known number of rows to be checked against. Run indexes the key of Orders before the
// searches that are to use it.
class Shop {
 public:
  explicit Shop(u32 count) : mCount(count) {
    mDatabase.Create((mFolder.Path() + "/bench.ydb").c_str(), 32768, 4, 2);
    mOrders = MakeTable("Orders", count);
    mCustomers = MakeTable("Customers", count / 10);
  }
  ~Shop() { mDatabase.Close(); }

  void Run() {
    std::printf("%u records\n", mCount);
    Time("index the key", [&] { mOrders->FindField("Key")->SetFlag(kIndexed, true); });
    Time("1,000 times WHERE Key = ...", [&] { Select(); });
    Time("join, one partner each", [&] { Join(); });
    Time("the same, 100 rows of the smaller table", [&] { Join(100); });
    Sort();
  }

 private:
  // Key: each number once. Name: a text of it.
  OBL_BaseObject* MakeTable(const char* name, u32 count) {
    OBL_BaseObject* const object = mDatabase.CreateBaseObject(name);
    FBL_BaseField* const key = object->CreateField("Key", kTypeLong, {});
    FBL_BaseField* const text = object->CreateField("Name", kTypeVarChar, {});
    for (u32 i = 0; i < count; ++i) {
      const i32 number = Scatter(i, count);
      key->SetValue(&number);
      text->SetFromText(NameOf(number).c_str());
      object->AddRecord();
    }
    return object;
  }

  // Multiplies in 64 bits: 999,999 * 7919 is nearly 8 billion, too much for an i32.
  static std::string NameOf(i32 number) { return "Customer " + std::to_string(number * 7919LL); }

  // Entry is a position in statement.objects, so the caller must fill that list first. An earlier
  // condition is replaced.
  void Restrict(SQL_Statement& statement, u32 entry, SQL_Condition::Operator op, u32 value) {
    statement.where = std::make_unique<SQL_Where>();
    statement.where->entry = entry;
    statement.where->condition = SQL_Condition(
        op, statement.objects[entry].object->FindField("Key"), FBL_String().AssignULong(value));
  }

  void Select() {
    for (u32 i = 0; i < 1000; ++i) {
      SQL_Statement statement;
      statement.objects = {{mOrders, ""}};
      Restrict(statement, 0, SQL_Condition::kEqual, i);
      const auto rows = FindRows(mDatabase, statement, {0});
      // Record numbers start at 1 and the scattered numbers at 0, hence the - 1. As i runs to 999,
      // the table needs at least 1,000 records.
      Require(rows->Count() == 1 &&
              Scatter(rows->ReadTuple(1)[0] - 1, mCount) == static_cast<i32>(i));
    }
  }

  void Join(u32 limit = 0) {
    SQL_Statement statement;
    statement.objects = {{mOrders, ""}, {mCustomers, ""}};
    statement.links.push_back(MakeFieldLink(statement.objects, {mOrders->FindField("Key"), 0},
                                            {mCustomers->FindField("Key"), 1}, SQL_LInfo::kInner));
    if (limit != 0) Restrict(statement, 1, SQL_Condition::kLess, limit);
    const auto rows = FindRows(mDatabase, statement, {0, 1});
    // Each customer key also occurs once in Orders, so the join has a row for each customer:
    // 100,000 for a million orders. A limit of 100 leaves the keys 0 to 99.
    Require(rows->Count() == (limit != 0 ? limit : mCount / 10));
  }

  void Sort() {
    std::vector<i32> numbers;
    std::vector<std::string> texts;
    // The copies for sorting in memory are made before any clock starts.
    for (u32 i = 0; i < mCount; ++i) {
      numbers.push_back(Scatter(i, mCount));
      texts.push_back(NameOf(numbers.back()));
    }
    SQL_Statement statement;
    statement.objects = {{mOrders, ""}};
    const auto sort = [&](const char* field) {
      // Finding the rows is timed along with the sorting, once for each field.
      const auto rows = FindRows(mDatabase, statement, {0});
      rows->Sort({{0, mOrders->FindField(field), mOrders}});
      // Record 1 comes first in both orders when it holds number 0, because "Customer 0" also
      // sorts ahead of every other name.
      Require(rows->ReadTuple(1)[0] == 1);
    };
    Time("numbers sorted in memory", [&] { std::sort(numbers.begin(), numbers.end()); });
    Time("ORDER BY the number", [&] { sort("Key"); });
    Time("texts sorted in memory", [&] { std::sort(texts.begin(), texts.end()); });
    Time("ORDER BY the text", [&] { sort("Name"); });
  }

  u32 mCount;
  // Declared before mDatabase and so destroyed after it; the destructor has closed the database by
  // then.
  const platform::TemporaryFolder mFolder;
  OBL_DataBase mDatabase;
  OBL_BaseObject* mOrders;
  OBL_BaseObject* mCustomers;
};

}  // namespace

int main(int argc, char** argv) {
  try {
    InitCaches(kCacheSize);
    InitKernel();
    // The temporary Shop ends with this statement, so its database is closed before the kernel and
    // the caches go.
    Shop(argc > 1 ? static_cast<u32>(std::strtoul(argv[1], nullptr, 10)) : 1'000'000).Run();
    TermKernel();
    FreeCaches();
  } catch (const std::exception& failure) {
    std::fprintf(stderr, "query_bench: %s\n", failure.what());
    return 1;
  }
  return 0;
}
