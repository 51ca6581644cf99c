/*
 * Checks aggregates by computing them a second time in a simple way. The rows of a random query
 * are read through a SELECT without aggregates over the same tables and conditions, grouped in a
 * map and reduced by a small model, whose lines must equal those of the temporary table. The model
 * relies on the other cursor table for its rows, so a failure can come from either side. Tests
 * with fixed data cover the types of sums, names and long values, order and DISTINCT, and how long
 * the temporary object lives.
 */
#include "db/sql/query/cursor_table_tmp.h"

#include <map>
#include <optional>
#include <random>

#include "db/kernel/base/value_text.h"
#include "db/kernel/field/string_field.h"
#include "db/sql/query/cursor_table_indirect.h"
#include "db/sql/query/query_test_support.h"

namespace {

using Lines = std::vector<std::string>;

class AggregateTest : public ObjectTest {
 protected:
  AggregateTest() { InitRelations(); }

  i32 Random(i32 count) { return static_cast<i32>(random() % count); }

  Lines Execute(const Query& query) {
    OBL_CursorTable_Tmp table(*database);
    table.Prepare(query.statement);
    EXPECT_TRUE(table.IsReadOnly());
    return AllRows(table);
  }

  static Query CountByA(Object& table) {
    Query query({&table});
    query.GroupBy("A").Select({"A"}).Add(SQL_SelectExpr::kCountAll, nullptr);
    return query;
  }

  std::mt19937 random{3};
};

// The rules, applied to rows of texts. All fields here are whole numbers.
class NaiveAggregate {
 public:
  using Value = std::optional<i32>;
  using Row = std::vector<Value>;

  // Keeps a reference to the item, so the query must outlive it. The last argument is false also
  // for a query with GROUP BY that found no rows.
  NaiveAggregate(const SQL_SelectExpr& item, u32 column, bool isGrouped)
      : mItem(item), mColumn(column), mIsGrouped(isGrouped) {}

  std::string Of(const std::vector<Row>& rows) const {
    using Expr = SQL_SelectExpr;
    if (mItem.kind == Expr::kCountAll) return std::to_string(rows.size());
    // Only a real group is sure to have a first row; the single line of an empty result shows "-"
    // instead.
    if (mItem.kind == Expr::kField) return mIsGrouped ? Text(rows[0][mColumn]) : "-";
    std::multiset<i32> values;
    bool hasNull = false;
    for (const Row& row : rows) {
      const Value value = row[mColumn];
      hasNull |= !value;
      // NULL never gets into the values. With DISTINCT a value enters once, so 2, 2 and 1 add up
      // to 3 and not to 5.
      if (value && !(mItem.isDistinct && values.count(*value))) values.insert(*value);
    }
    if (mItem.kind == Expr::kCount) {
      // In a group without values Count gives NULL, not 0. Without groups it gives 0, and there
      // DISTINCT counts NULL as one more value: 1, 1 and NULL make 2, but 1 within a group.
      if (mIsGrouped) return values.empty() ? "-" : std::to_string(values.size());
      return std::to_string(values.size() + (mItem.isDistinct && hasNull));
    }
    if (values.empty()) return "-";
    i32 sum = 0;
    for (const i32 value : values) sum += value;
    if (mItem.kind == Expr::kSum) return std::to_string(sum);
    // The set is sorted, so its ends are the lowest and the highest value.
    if (mItem.kind == Expr::kMin) return std::to_string(*values.begin());
    if (mItem.kind == Expr::kMax) return std::to_string(*values.rbegin());
    const double average = static_cast<double>(sum) / values.size();
    char text[kMaxNumberText];
    // Written by the same function and as the same type as the average in a field, so both round
    // alike and the texts can be compared.
    return {text, ConvertValueToString(&average, kTypeDouble, text, sizeof text)};
  }

  static std::string Text(Value value) { return value ? std::to_string(*value) : "-"; }

 private:
  const SQL_SelectExpr& mItem;
  u32 mColumn;
  bool mIsGrouped;
};

// Over one table, and over two of which the second doesn't have a record in every row.
TEST_F(AggregateTest, FollowsTheRules) {
  constexpr u8 kTypes[] = {kTypeShort, kTypeLLong, kTypeDouble};
  Object* tables[2];
  for (Object*& table : tables) {
    table = &Create(&table == tables ? "One" : "Two", {kTypes, std::end(kTypes)});
    for (FBL_BaseField* const field : table->GetFields()) field->SetFlag(kNullable, true);
    for (i32 i = 0; i < 14; ++i) {
      Lines values;
      for (u32 field = 0; field < 3; ++field) {
        // A quarter of the values is NULL, and the rest lies between -2 and 2, so that duplicates
        // and links with several matches are common.
        values.push_back(Random(4) ? std::to_string(Random(5) - 2) : "");
      }
      Add(*table, {values[0].c_str(), values[1].c_str(), values[2].c_str()});
    }
  }
  const char* const names[] = {"A", "B", "C", "1.A", "1.B", "1.C"};

  for (u32 run = 0; run < 80; ++run) {
    // Even runs take one table and odd runs both.
    const u32 entries = 1 + run % 2;
    Query query({tables, tables + entries});
    Query source({tables, tables + entries});
    for (Query* const one : {&query, &source}) {
      if (entries == 2) one->Link("A", "1.A", SQL_LInfo::kLeft);
      // No B is greater than 5, so every tenth run, from run 4 on, finds no rows at all. Runs 9,
      // 19 and so on keep the rows with a B of 1 or 2.
      if (run % 5 == 4) one->Where("B", SQL_Condition::kGreater, run % 2 ? "0" : "5");
    }
    const i32 fields = static_cast<i32>(entries * 3);
    source.Select({names, names + fields});
    std::vector<u32> groupBy, columns;
    // Zero to two fields, and the same one may be drawn twice.
    for (i32 i = Random(3); i > 0; --i) groupBy.push_back(Random(fields));
    for (const u32 field : groupBy) {
      query.GroupBy(names[field]);
      query.Add(SQL_SelectExpr::kField, names[field]);
      columns.push_back(field);
    }
    for (i32 i = Random(4); i >= 0; --i) {
      // Takes the kinds 1 to 6, from Count(*) to Max. Plain fields, kind 0, come in by GROUP BY
      // alone.
      const auto kind = static_cast<SQL_SelectExpr::Kind>(1 + Random(6));
      // Count(*) gets an entry too, though it has no field: the list must stay parallel to the
      // selected items.
      columns.push_back(Random(fields));
      const bool isAll = kind == SQL_SelectExpr::kCountAll;
      query.Add(kind, isAll ? nullptr : names[columns.back()], !isAll && Random(2));
    }

    OBL_CursorTable_Indirect joined(*database);
    joined.Prepare(source.statement);
    std::map<NaiveAggregate::Row, std::vector<NaiveAggregate::Row>> groups;  // NULL comes first
    for (bool more = joined.First(); more; more = joined.Next()) {
      NaiveAggregate::Row row, key;
      for (u16 i = 1; i <= fields; ++i) {
        const std::string text = TextOf(*joined.GetField(i));
        row.push_back(text == "-" ? std::nullopt : std::optional(std::stoi(text)));
      }
      // Without GROUP BY each key is empty, and all rows fall into one group.
      for (const u32 field : groupBy) key.push_back(row[field]);
      groups[key].push_back(row);
    }
    // Has to be settled before the next line adds a group. Otherwise an empty result would count
    // as grouped, and Count would be expected to give "-" instead of 0.
    const bool isGrouped = !groupBy.empty() && !groups.empty();
    // Aggregates over nothing still give one line, with 0 for the counts and "-" for the rest.
    if (groups.empty()) groups[{}];
    Lines expected;
    for (const auto& [key, rows] : groups) {
      expected.emplace_back();
      for (u32 i = 0; i < columns.size(); ++i) {
        const NaiveAggregate aggregate(query.statement.select[i], columns[i], isGrouped);
        expected.back() += (i == 0 ? "" : " ") + aggregate.Of(rows);
      }
    }
    ASSERT_EQ(Execute(query), expected) << "run " << run;
  }
}

TEST_F(AggregateTest, SumsAndAveragesOfEveryNumber) {
  // Most sums don't fit the type of their field: 200 + 100 is too much for a byte, and twice
  // -2147483648 needs 64 bits. The sum 9223372036854775810 fits only without a sign, which is why
  // unsigned fields of 16 bits and more have an unsigned sum.
  const struct {
    u8 type;
    const char* values[2];
    u8 sumType;
    const char* sum;
    const char* average;
  } cases[] = {
      {kTypeBoolean, {"1", "1"}, kTypeLLong, "2", "1"},
      {kTypeByte, {"200", "100"}, kTypeLLong, "300", "150"},
      {kTypeShort, {"-300", "-1"}, kTypeLLong, "-301", "-150.5"},
      {kTypeUShort, {"65535", "1"}, kTypeULLong, "65536", "32768"},
      {kTypeMedium, {"-8000000", "1"}, kTypeLLong, "-7999999", "-3999999.5"},
      {kTypeUMedium, {"16000000", "16000000"}, kTypeULLong, "32000000", "16000000"},
      {kTypeLong, {"-2147483648", "-2147483648"}, kTypeLLong, "-4294967296", "-2147483648"},
      {kTypeULong, {"1", "2"}, kTypeULLong, "3", "1.5"},
      {kTypeULLong,
       {"9223372036854775808", "2"},
       kTypeULLong,
       "9223372036854775810",
       "4.611686018427388E+18"},
      {kTypeFloat, {"0.5", "0.25"}, kTypeDouble, "0.75", "0.375"},
  };
  for (const auto& expected : cases) {
    Object& table = Create(("T" + std::to_string(expected.type)).c_str(), {expected.type});
    for (const char* const value : expected.values) Add(table, {value});
    Query query({&table});
    query.Add(SQL_SelectExpr::kSum, "A").Add(SQL_SelectExpr::kAvg, "A");
    OBL_CursorTable_Tmp rows(*database);
    rows.Prepare(query.statement);
    EXPECT_EQ(rows.GetField(1)->GetTypeCode(), expected.sumType);
    EXPECT_EQ(AllRows(rows), Lines{std::string(expected.sum) + " " + expected.average});
  }
  Object& texts = Create("Texts", {kTypeString});
  // There is no sum of texts, so the query is refused instead of giving 0 or NULL.
  EXPECT_EQ(CodeOf([&] { Execute(Query({&texts}).Add(SQL_SelectExpr::kSum, "A")); }),
            kErrorWrongFieldType);
}

// Values are whole, and columns can be told apart.
TEST_F(AggregateTest, Columns) {
  Object& table = Create("T", {kTypeString, kTypeText, kTypeVarBinary});
  auto& text = dynamic_cast<BF_STRING&>(*table.FindField("A"));
  text.SetMaxLength(100, true);
  text.SetFlag(kNullable, true);
  Object::FieldSettings settings;
  settings.target = &table;
  table.CreateField("P", kTypeObjectPtr, settings);
  // The two differ in the last of 90 characters, so a value that is cut short, when compared or
  // when copied, gives a wrong Max or Min.
  const std::string a(90, 'a'), b = std::string(89, 'a') + 'b';
  Add(table, {b.c_str(), a.c_str(), "01 02 ", "1"});
  Add(table, {a.c_str(), b.c_str(), "01 02 03 ", "2"});
  // Shares a group with the first record. Its empty fields are passed over: Min(B) is still the
  // long text, and Count(B) is 1 where Count(*) is 2.
  Add(table, {"", "", "", "1"});

  Query query({&table});
  // RecID is neither grouped by nor aggregated, and takes the value of the first record of its
  // group: 1 for the group of records 1 and 3.
  query.Select({"P", "RecID", "P"}).GroupBy("P").OrderBy(1, false);
  query.Add(SQL_SelectExpr::kMax, "A").Add(SQL_SelectExpr::kMin, "B");
  query.Add(SQL_SelectExpr::kMax, "C").Add(SQL_SelectExpr::kCount, "A", true);
  query.Add(SQL_SelectExpr::kCountAll, nullptr).Add(SQL_SelectExpr::kMin, "RecID");
  query.Add(SQL_SelectExpr::kMax, "P").Add(SQL_SelectExpr::kCount, "B");
  OBL_CursorTable_Tmp rows(*database);
  rows.Prepare(query.statement);
  const Lines names = {
      "P",        "RecID",      "P 2",    "Max(A)",  "Min(B)", "Max(C)", "Count(DISTINCT A)",
      "Count(*)", "Min(RecID)", "Max(P)", "Count(B)"};
  for (u16 i = 0; i < names.size(); ++i)
    EXPECT_EQ(rows.GetField(i + 1)->GetName(), names[i].c_str());
  EXPECT_EQ(rows.GetFieldCount(), names.size());
  // There are eleven columns, so 12 is the first number past the end.
  EXPECT_EQ(rows.GetField(12), nullptr);
  EXPECT_EQ(AllRows(rows), (Lines{"2 2 2 " + a + " " + b + " 01 02 03 1 1 2 2 1",
                                  "1 1 1 " + b + " " + a + " 01 02 1 2 1 1 1"}));
}

TEST_F(AggregateTest, OrderAndDistinct) {
  Object& table = Create("T", {kTypeLong, kTypeLong});
  for (const char* const number : {"3", "1", "2", "1", "2", "3", "3"}) Add(table, {number, "1"});
  const auto count = [&] { return CountByA(table); };
  EXPECT_EQ(Execute(count()), (Lines{"1 2", "2 2", "3 3"}));
  // The values 1 and 2 both occur twice, so the second key decides between them.
  EXPECT_EQ(Execute(count().OrderBy(2, false).OrderBy(1, false)), (Lines{"3 3", "2 2", "1 2"}));
  // ORDER BY takes the number of a column here, and there are only two.
  EXPECT_EQ(CodeOf([&] { Execute(count().OrderBy(3)); }), kErrorSqlFieldNotFound);
  Query distinct({&table});
  distinct.GroupBy("A").Add(SQL_SelectExpr::kCountAll, nullptr).Distinct();
  // The counts are 2, 2 and 3. DISTINCT compares the computed rows, whose A isn't selected, so the
  // two groups with 2 become one line.
  EXPECT_EQ(Execute(distinct), (Lines{"2", "3"}));
}

// The object that holds the rows is no part of the database, and leaves nothing behind.
TEST_F(AggregateTest, WorksInReadOnlyDatabases) {
  Object& table = Create("T", {kTypeString});
  for (const char* const text : {"a", "b", "a"}) Add(table, {text});
  for (const bool isReadOnly : {false, true}) {
    // The database has to be closed before the permissions change, because it finds out on opening
    // whether it may write.
    database = nullptr;
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
      std::filesystem::permissions(file, isReadOnly ? std::filesystem::perms::owner_read
                                                    : std::filesystem::perms::owner_all);
    }
    Reopen();
    ASSERT_EQ(database->IsReadOnly(), isReadOnly);
    const Query first = CountByA(Table("T")), second = CountByA(Table("T"));
    {
      OBL_CursorTable_Tmp one(*database);
      one.Prepare(first.statement);
      // Makes and drops a second object named "tmp" while the first is in use. The first must keep
      // its rows, as the next line checks.
      EXPECT_EQ(Execute(second), (Lines{"a 2", "b 1"}));
      EXPECT_EQ(AllRows(one), (Lines{"a 2", "b 1"}));
      // Just the one of the table that is still open; the other went when Execute returned.
      EXPECT_EQ(database->GetTempBaseObjects().Count(), 1u);
      EXPECT_EQ(database->FindBaseObject("tmp"), nullptr);
    }
    // Leaving the block destroys the table, and its object must go with it, in a read-only
    // database too.
    EXPECT_EQ(database->GetTempBaseObjects().Count(), 0u);
  }
}

}  // namespace
