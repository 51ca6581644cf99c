/*
 * Checks FindRows against a slow second evaluation that works on a plain model of the tables. The
 * fixture fills three small tables and their models with the same random records, then builds
 * random links and conditions; for each link it also keeps a function that tells from the model
 * whether two records are linked. Naive joins by trying every pair with these functions, and both
 * results are compared after sorting. Two further tests fix the order of the rows and the errors,
 * with data small enough to follow by hand.
 */
#include "db/sql/query/join_set_builder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <optional>
#include <random>

#include "db/kernel/object/object_pointer.h"
#include "db/kernel/object/object_test_support.h"
#include "db/sql/query/key_relation.h"
#include "db/sql/query/relation.h"

namespace {

using Tuple = std::vector<RecID>;

// Tables with the fields A (Long), B (String) and P (pointer to the table before), and a model of
// their records.
struct Record {
  // Unset stands for NULL.
  std::optional<i32> number;
  std::optional<std::string> text;
  RecID pointer = 0;
};

// What a table should hold. Naive takes its records from here alone, so whatever changes the table
// has to change the model too.
struct Model {
  OBL_BaseObject* object;
  std::map<RecID, Record> records;
};

// The statement's rows by their definition: every combination of records is looked at.
class Naive {
 public:
  using Linked = std::function<bool(const SQL_LInfo&, RecID left, RecID right)>;

  // Keeps references to the statement and the tables and pointers into WHERE, so they must outlive
  // this object.
  Naive(const SQL_Statement& statement, const std::vector<Model*>& tables, Linked linked)
      : mStatement(statement), mTables(tables), mLinked(std::move(linked)) {
    if (statement.where) AddDemands(*statement.where);
  }

  std::vector<Tuple> Run() {
    const u32 first = mStatement.links.empty() ? 0 : mStatement.links[0].left;
    std::vector<Tuple> rows;
    for (const RecID record : Restricted(first)) rows.push_back(RowOf(first, record));
    std::set<u32> joined{first};
    while (joined.size() < mTables.size()) {
      // Follows the links in the same order as Joiner, because the result of several outer joins
      // can depend on it. The outer loop ends only if the links connect all tables, which the
      // random test sees to.
      for (const SQL_LInfo& link : mStatement.links) {
        if (joined.count(link.left) == joined.count(link.right)) continue;
        rows = Join(rows, link, joined.count(link.left) != 0);
        joined.insert({link.left, link.right});
      }
    }
    // Demands on a single entry have already acted in Restricted. Testing them again here would
    // remove rows that an outer join has filled with 0, since no comparison holds for those.
    std::erase_if(rows, [this](const Tuple& row) {
      return std::any_of(mDemands.begin(), mDemands.end(), [&](const SQL_Where* demand) {
        return IsMixed(*demand) && !Holds(*demand, row);
      });
    });
    return rows;
  }

 private:
  // Takes apart only the topmost ANDs: a AND (b OR (c AND d)) gives two demands, a and the whole
  // OR.
  void AddDemands(const SQL_Where& where) {
    if (where.kind != SQL_Where::kAnd) return mDemands.push_back(&where);
    for (const SQL_Where& operand : where.operands) AddDemands(operand);
  }

  static void CollectEntries(const SQL_Where& where, std::set<u32>& entries) {
    if (where.kind == SQL_Where::kComparison) entries.insert(where.entry);
    for (const SQL_Where& operand : where.operands) CollectEntries(operand, entries);
  }
  static bool IsMixed(const SQL_Where& where) {
    std::set<u32> entries;
    CollectEntries(where, entries);
    return entries.size() > 1;
  }
  // True also for an OR whose comparisons all concern this entry, so that it restricts the table
  // before the join.
  static bool Concerns(const SQL_Where& where, u32 entry) {
    std::set<u32> entries;
    CollectEntries(where, entries);
    return entries == std::set<u32>{entry};
  }

  Tuple RowOf(u32 entry, RecID record) const {
    Tuple row(mTables.size());
    row[entry] = record;
    return row;
  }

  std::vector<RecID> Restricted(u32 entry) const {
    std::vector<RecID> records;
    for (const auto& [record, values] : mTables[entry]->records) {
      const Tuple row = RowOf(entry, record);
      if (std::all_of(mDemands.begin(), mDemands.end(), [&](const SQL_Where* demand) {
            return !Concerns(*demand, entry) || Holds(*demand, row);
          })) {
        records.push_back(record);
      }
    }
    return records;
  }

  bool Holds(const SQL_Where& where, const Tuple& row) const {
    const auto holds = [&](const SQL_Where& operand) { return Holds(operand, row); };
    const auto& operands = where.operands;
    if (where.kind == SQL_Where::kAnd) return std::all_of(operands.begin(), operands.end(), holds);
    if (where.kind == SQL_Where::kOr) return std::any_of(operands.begin(), operands.end(), holds);
    // Where there is no record, even IS NULL fails. The test also keeps at() from throwing for
    // record 0.
    return row[where.entry] != 0 &&
           Compare(where.condition, mTables[where.entry]->records.at(row[where.entry]));
  }

  static bool Compare(const SQL_Condition& condition, const Record& record) {
    const bool isNumber = condition.field->GetName() == "A";
    const bool isNull = isNumber ? !record.number : !record.text;
    i32 order = 0;
    // The order stays 0 for NULL, so the operators below have to look at isNull as well.
    if (!isNull && !condition.value.IsEmpty()) {
      order = isNumber ? *record.number - std::stoi(condition.value.CString())
                       : record.text->compare(condition.value.CString());
    }
    switch (condition.op) {
      case SQL_Condition::kEqual:
        return !isNull && order == 0;
      case SQL_Condition::kNotEqual:
        // NULL counts as different from a value, whereas the other comparisons with a value fail
        // for it.
        return isNull || order != 0;
      case SQL_Condition::kLess:
        return !isNull && order < 0;
      case SQL_Condition::kGreaterOrEqual:
        return !isNull && order >= 0;
      default:
        // For IS NULL: a NULL passes when it isn't negated, a value when it is.
        return isNull != condition.negated;
    }
  }

  std::vector<Tuple> Join(const std::vector<Tuple>& rows, const SQL_LInfo& link, bool fromLeft) {
    const u32 joined = fromLeft ? link.left : link.right;
    const u32 added = fromLeft ? link.right : link.left;
    const bool isFull = link.kind == SQL_LInfo::kFull;
    // The kind names a side of the link, so which one keeps the rows depends on the side that is
    // joined already.
    const bool keepsRows = isFull || link.kind == (fromLeft ? SQL_LInfo::kLeft : SQL_LInfo::kRight);
    const bool keepsNew = isFull || link.kind == (fromLeft ? SQL_LInfo::kRight : SQL_LInfo::kLeft);
    const std::vector<RecID> records = Restricted(added);
    std::vector<Tuple> result;
    std::set<RecID> matched;
    for (Tuple row : rows) {
      const RecID known = row[joined];
      bool hasPartner = false;
      for (const RecID record : records) {
        // A row that an earlier outer join has filled with 0 has no partner. It mustn't reach the
        // link's function either, which may look up its record with at() and throw.
        if (known == 0 || !mLinked(link, fromLeft ? known : record, fromLeft ? record : known)) {
          continue;
        }
        row[added] = record;
        result.push_back(row);
        matched.insert(record);
        hasPartner = true;
      }
      row[added] = 0;
      if (!hasPartner && keepsRows) result.push_back(row);
    }
    // Only after the last row is it certain which records have found no partner.
    for (const RecID record : records) {
      if (keepsNew && !matched.count(record)) result.push_back(RowOf(added, record));
    }
    return result;
  }

  const SQL_Statement& mStatement;
  const std::vector<Model*>& mTables;
  Linked mLinked;
  std::vector<const SQL_Where*> mDemands;  // what the topmost ANDs join
};

class JoinTest : public ObjectTest {
 protected:
  JoinTest() {
    InitRelations();
    for (const char* const name : {"One", "Two", "Three"}) MakeTable(name);
  }

  i32 Random(i32 count) { return static_cast<i32>(random() % count); }

  void MakeTable(const char* name) {
    Object& object = Create(name, {kTypeLong, kTypeString});
    for (const char* const field : {"A", "B"}) object.FindField(field)->SetFlag(kNullable, true);
    Object::FieldSettings settings;
    // One has no table before it and points to itself; Two points to One and Three to Two.
    settings.target = tables.empty() ? &object : tables.back().object;
    object.CreateField("P", kTypeObjectPtr, settings);
    tables.push_back({&object, {}});
  }

  void Fill(Model& table, const Model& target, i32 count) {
    for (i32 i = 0; i < count; ++i) {
      Record record;
      // One value in five is NULL, and the others come from four numbers and three letters, so
      // that links by value find many partners.
      if (Random(5)) record.number = Random(4);
      if (Random(5)) record.text = std::string(1, static_cast<char>('a' + Random(3)));
      // Read anew for each record. In One, which points to itself, a record can thus point only to
      // earlier ones, and the first gets no pointer.
      const auto targets = Records(target.object->GetAllRecords().get());
      if (Random(4) && !targets.empty()) {
        record.pointer = targets[Random(static_cast<i32>(targets.size()))];
      }
      table.object->SetBlank();
      if (record.number) table.object->FindField("A")->SetValue(&*record.number);
      if (record.text) table.object->FindField("B")->SetFromText(record.text->c_str());
      table.object->FindField("P")->SetValue(&record.pointer);
      // The model takes over the number that AddRecord returns, so that both sides name a record
      // alike.
      table.records[table.object->AddRecord()] = record;
    }
  }

  SQL_Where Comparison(u32 entry) {
    constexpr SQL_Condition::Operator kOperators[] = {
        SQL_Condition::kEqual, SQL_Condition::kNotEqual, SQL_Condition::kLess,
        SQL_Condition::kGreaterOrEqual, SQL_Condition::kIsNull};
    SQL_Where where;
    where.entry = entry;
    const bool isNumber = Random(2);
    where.condition = SQL_Condition(kOperators[Random(5)],
                                    used[entry]->object->FindField(isNumber ? "A" : "B"), "");
    if (where.condition.op == SQL_Condition::kIsNull) {
      where.condition.negated = Random(2);
    } else {
      where.condition.value = isNumber ? std::to_string(Random(4)).c_str()
                                       : std::string(1, static_cast<char>('a' + Random(3))).c_str();
    }
    return where;
  }

  SQL_Where Condition(u32 depth) {
    // Depth 0 forces a comparison, which ends the recursion.
    if (depth == 0 || Random(3) == 0) return Comparison(Random(static_cast<i32>(used.size())));
    SQL_Where where;
    where.kind = Random(2) ? SQL_Where::kAnd : SQL_Where::kOr;
    // The limit is drawn anew at each check, but 0 and 1 always pass and 3 never does, so there
    // are two or three operands.
    for (i32 i = 0; i < 2 + Random(2); ++i) where.operands.push_back(Condition(depth - 1));
    return where;
  }

  // A random link between two entries; its test is kept for AreLinked.
  SQL_LInfo Link(const SQL_ObjectsArray& objects, u32 left, u32 right) {
    const auto field = [&](u32 entry, const char* name) {
      return SQL_EntryField{objects[entry].object->FindField(name), entry};
    };
    const auto pointsTo = [&](u32 from, u32 to) {
      return dynamic_cast<const F_ObjectPTR&>(*field(from, "P").field).GetTarget() ==
             objects[to].object;
    };
    // Half of the links get kind 0 at once and the others one of four, so 0 comes up in about five
    // cases of eight.
    const auto kind = static_cast<SQL_LInfo::Kind>(Random(2) ? 0 : Random(4));
    const Model& a = *used[left];
    const Model& b = *used[right];
    // Each way out of this function adds exactly one function to tests, because the caller finds
    // it by the position of the link.
    if (Random(2) && pointsTo(left, right)) {
      tests.push_back([&](RecID l, RecID r) { return a.records.at(l).pointer == r; });
      return MakeFieldLink(objects, field(left, "P"), field(right, "RecID"), kind);
    }
    if (Random(2) && pointsTo(right, left)) {
      tests.push_back([&](RecID l, RecID r) { return b.records.at(r).pointer == l; });
      return MakeFieldLink(objects, field(left, "RecID"), field(right, "P"), kind);
    }
    if (Random(4) == 0) {
      const auto pairs = std::make_shared<std::set<std::pair<RecID, RecID>>>();
      auto relation = std::make_unique<OBL_BinRelation>("Pairs");
      // The right table becomes branch 1 and the left one branch 2. So leftBranch is 2 below and a
      // pair is given as right, left; a join that mixed up the branches would find other partners.
      relation->AddBranch(b.object, OBL_Link::kMany, OBL_Link::kSetNull);
      relation->AddBranch(a.object, OBL_Link::kMany, OBL_Link::kSetNull);
      relation->OpenStorage();
      for (const auto& [l, values] : a.records) {
        for (const auto& [r, others] : b.records) {
          const RecID pair[] = {r, l};
          // Links about one pair in five. The model notes only those that AddLink has accepted.
          if (Random(5) == 0 && relation->AddLink(pair)) pairs->emplace(l, r);
        }
      }
      tests.push_back([pairs](RecID l, RecID r) { return pairs->count({l, r}) != 0; });
      SQL_LInfo info;
      info.left = left;
      info.right = right;
      info.kind = kind;
      // The relation has to outlive this function; the test drops it at the end of the run.
      info.link = relation.release();
      info.leftBranch = 2;
      return info;
    }
    const bool byNumber = Random(2);
    tests.push_back([&a, &b, byNumber](RecID l, RecID r) {
      const Record& x = a.records.at(l);
      const Record& y = b.records.at(r);
      // NULL is linked to nothing, not even to another NULL. The test of x is needed because two
      // unset optionals compare equal.
      return byNumber ? x.number && x.number == y.number : x.text && x.text == y.text;
    });
    const char* const name = byNumber ? "A" : "B";
    return MakeFieldLink(objects, field(left, name), field(right, name), kind);
  }

  // The fixed seed makes the run number in a failure message stand for the same statement each
  // time.
  std::mt19937 random{7};
  std::vector<Model> tables;
  std::vector<Model*> used;                              // by FROM entry
  std::vector<std::function<bool(RecID, RecID)>> tests;  // by link
};

// One line of text per row, so that a failure shows which rows differ.
std::string Describe(const std::vector<Tuple>& rows) {
  std::string text;
  for (const Tuple& row : rows) {
    for (const RecID record : row) text += std::to_string(record) + " ";
    text += "\n";
  }
  return text;
}

// All kinds of links and conditions over one to three entries, self-joins included.
TEST_F(JoinTest, FindsTheRowsOfTheDefinition) {
  tables.reserve(3);
  for (u32 i = 0; i < 3; ++i) Fill(tables[i], tables[i == 0 ? 0 : i - 1], 8);
  for (u32 i = 0; i < 3; ++i) {
    // Record 3 goes from One, 4 from Two and 5 from Three, which leaves holes in the numbers. In
    // the models, One and Two lose their pointers to 3 and Three loses those to 4; no table points
    // to Three.
    const RecID gone = 3 + i;  // pointers to it become 0
    tables[i].object->GoToRecord(gone);
    ASSERT_TRUE(tables[i].object->DeleteRecord());
    tables[i].records.erase(gone);
    for (Model& table : tables) {
      const auto* const pointer = dynamic_cast<const F_ObjectPTR*>(table.object->FindField("P"));
      if (pointer->GetTarget() != tables[i].object) continue;
      for (auto& [record, values] : table.records) {
        if (values.pointer == gone) values.pointer = 0;
      }
    }
  }
  u32 found = 0;
  for (u32 run = 0; run < 600; ++run) {
    SQL_Statement statement;
    used.clear();
    tests.clear();
    const u32 count = 1 + Random(3);
    for (u32 entry = 0; entry < count; ++entry) {
      used.push_back(&tables[Random(3)]);
      statement.objects.push_back({used.back()->object, ""});
    }
    for (u32 entry = 1; entry < count; ++entry) {
      // Linking each entry to an earlier one connects them all with count - 1 links, so no run
      // fails for a missing link.
      const u32 other = Random(static_cast<i32>(entry));
      const bool isTurned = Random(2);
      statement.links.push_back(
          Link(statement.objects, isTurned ? entry : other, isTurned ? other : entry));
    }
    if (Random(5)) statement.where = std::make_unique<SQL_Where>(Condition(Random(4)));

    std::vector<Tuple> expected =
        Naive(statement, used, [&](const SQL_LInfo& link, RecID l, RecID r) {
          // The position of the link in the vector selects its function, so Naive has to hand on
          // references to the statement's own links; a copy would give a wrong index.
          return tests[&link - statement.links.data()](l, r);
        }).Run();
    std::vector<u32> entries(count);
    for (u32 entry = 0; entry < count; ++entry) entries[entry] = entry;
    const auto rows = FindRows(*database, statement, entries);
    std::vector<Tuple> actual;
    for (u32 row = 1; row <= rows->Count(); ++row) {
      const auto tuple = rows->ReadTuple(row);
      actual.emplace_back(tuple.begin(), tuple.end());
    }
    // Naive yields its rows in another order, so only the rows and how often they occur are
    // compared.
    std::sort(actual.begin(), actual.end());
    std::sort(expected.begin(), expected.end());
    ASSERT_EQ(Describe(actual), Describe(expected)) << "run " << run;
    found += !actual.empty();
    for (const SQL_LInfo& link : statement.links) {
      // Only these links got a storage of their own in Link. It is emptied and dropped after the
      // comparison, so that the relations don't pile up over the runs.
      if (link.link->GetLinkType() != OBL_Link::kBinaryRelation) continue;
      link.link->OnDeleteAllRecords(link.link->BranchTable(1));
      link.link->Drop();
    }
  }
  // Two empty results are equal too, so more than half of the runs must have found rows for the
  // test to mean something.
  EXPECT_GT(found, 300u);
}

// The smaller table leads, in ascending order; records without a partner stand before the first row
// with a later one.
TEST_F(JoinTest, RowsComeInAnOrderThatCallersRelyOn) {
  Object& masters = *tables[0].object;
  Object& details = *tables[1].object;
  for (u32 i = 0; i < 4; ++i) Add(masters, {"1"});
  // Details 1 and 4 belong to master 3 and detail 3 to master 1. Masters 2 and 4 and details 2 and
  // 5 have no partner.
  for (const char* const owner : {"3", "0", "1", "3", "0"}) Add(details, {"1", "x", owner});

  const auto find = [&](SQL_LInfo::Kind kind, bool isDistinct, const std::vector<u32>& entries) {
    SQL_Statement statement;
    statement.isFromDistinct = isDistinct;
    statement.objects = {{&masters, ""}, {&details, ""}};
    statement.links.push_back(MakeFieldLink(statement.objects, {masters.FindField("RecID"), 0},
                                            {details.FindField("P"), 1}, kind));
    std::vector<Tuple> rows;
    const auto found = FindRows(*database, statement, entries);
    for (u32 row = 1; row <= found->Count(); ++row) {
      const auto tuple = found->ReadTuple(row);
      rows.emplace_back(tuple.begin(), tuple.end());
    }
    return rows;
  };
  using Rows = std::vector<Tuple>;
  EXPECT_EQ(find(SQL_LInfo::kInner, false, {0, 1}), (Rows{{1, 3}, {3, 1}, {3, 4}}));
  // Four masters against five details: the masters lead, so the rows follow them although the
  // details are selected first.
  EXPECT_EQ(find(SQL_LInfo::kLeft, false, {1, 0}), (Rows{{3, 1}, {0, 2}, {1, 3}, {4, 3}, {0, 4}}));
  // Detail 2 stands before 3, the first larger partner. No partner is larger than 5, so that one
  // comes at the end.
  EXPECT_EQ(find(SQL_LInfo::kRight, false, {0, 1}), (Rows{{0, 2}, {1, 3}, {3, 1}, {3, 4}, {0, 5}}));
  EXPECT_EQ(find(SQL_LInfo::kInner, false, {0}), (Rows{{1}, {3}, {3}}));
  // The two rows of master 3 are neighbours, so the second one is dropped.
  EXPECT_EQ(find(SQL_LInfo::kInner, true, {0}), (Rows{{1}, {3}}));
}

TEST_F(JoinTest, RefusesWhatHasNoAnswer) {
  SQL_Statement statement;
  statement.objects = {{tables[0].object, ""}, {tables[1].object, ""}};
  // Without records the search would end with no rows before it looked for a link, and nothing
  // would be thrown.
  for (const auto& table : tables) Add(*table.object, {"1"});
  EXPECT_EQ(CodeOf([&] { FindRows(*database, statement, {0}); }), kErrorMissingLink);

  // A single table needs no link, so from here on the condition alone decides.
  statement.objects.pop_back();
  statement.where = std::make_unique<SQL_Where>();
  statement.where->condition =
      SQL_Condition(SQL_Condition::kNone, tables[0].object->FindField("A"), "1");
  EXPECT_EQ(CodeOf([&] { FindRows(*database, statement, {0}); }), kErrorWrongExpression);

  // A number has no pattern: that selects nothing, negated or not.
  statement.where->condition.op = SQL_Condition::kPattern;
  for (const bool isNegated : {false, true}) {
    statement.where->condition.negated = isNegated;
    EXPECT_EQ(FindRows(*database, statement, {0})->Count(), 0u);
  }
}

}  // namespace
