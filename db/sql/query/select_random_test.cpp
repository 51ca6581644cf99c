// Random SELECT statements, run by cursors and by their definition, which looks at every
// combination of records. One wrong row here is a wrong row that DELETE takes.
#include <algorithm>
#include <functional>
#include <map>
#include <random>
#include <variant>

#include "db/kernel/base/value_text.h"
#include "db/sql/formula/formulas.h"
#include "db/sql/query/cursor.h"
#include "db/sql/query/query_test_support.h"

namespace {

// ---- The tables, and what is in them

using Value = std::variant<std::monostate, double, std::string>;  // their order: NULL comes first

// Index 0 is std::monostate.
bool IsNull(const Value& value) {
  return value.index() == 0;
}

// As result tables write it.
std::string TextOf(const Value& value) {
  if (IsNull(value)) return "-";
  if (const auto* const text = std::get_if<std::string>(&value)) return *text;
  char text[kMaxNumberText];
  // The converter returns the length, which becomes that of the string.
  return {text, ConvertValueToString(&std::get<double>(value), kTypeDouble, text, sizeof text)};
}

// Fields of one kind can be compared. Kinds named after a table are its record numbers.
enum Kind { kNumber, kText, kBase, kPart, kOther };

struct Column {
  const char* name;
  Kind kind;

  // What a field holds when nothing is put in: record numbers and pointers have 0, which isn't
  // NULL and so equals another 0 in a join.
  Value GetBlank() const { return kind == kNumber || kind == kText ? Value() : Value(0.0); }
};

using Record = std::vector<Value>;  // by column

// What a table should contain, kept beside the database. Rows point into the records, and a
// std::map leaves those in place while others are added.
struct Model {
  const char* name;
  std::vector<Column> columns;  // RecID first
  std::map<RecID, Record> records;
};

using Row = std::vector<const Record*>;  // by FROM entry; null for none

struct Field {
  u32 entry;
  u32 column;
  Value blank = {};

  // A row without a record counts as NULL, even where the field can't be that. It's shown as blank
  // then.
  Value Of(const Row& row) const { return row[entry] ? (*row[entry])[column] : Value(); }
  // For a missing record, a pointer is shown as 0 and a number or text as "-", while Of() gives
  // NULL for both.
  Value ShownOf(const Row& row) const { return row[entry] ? Of(row) : blank; }
};

// ---- Statements

struct Condition {
  // MakeCondition() casts 1 to 3 to the last three, so kComparison must stay the first.
  enum Operator { kComparison, kAnd, kOr, kNot };

  Operator op = kComparison;
  std::string text;
  std::vector<Condition> operands;
  u32 entry = 0;  // of a comparison
  // Gets the negation as an argument instead of having its result turned round, because a NULL can
  // fail both a comparison and its opposite.
  std::function<bool(const Record&, bool isNegated)> accepts;

  // NOT turns the comparisons into their opposites; no record satisfies none of them.
  bool Holds(const Row& row, bool isNegated = false) const {
    const auto holds = [&](const Condition& operand) { return operand.Holds(row, isNegated); };
    // Without a record the answer is false, negated or not. Turning the result round outside would
    // let NOT accept such rows.
    if (op == kComparison) return row[entry] && accepts(*row[entry], isNegated);
    if (op == kNot) return operands[0].Holds(row, !isNegated);
    // By De Morgan, a negated AND needs just one operand that fails, and a negated OR needs all of
    // them to fail. For AND with isNegated, true != true is false, which leads to any_of.
    return (op == kAnd) != isNegated ? std::all_of(operands.begin(), operands.end(), holds)
                                     : std::any_of(operands.begin(), operands.end(), holds);
  }

  // Which FROM entries the condition depends on, through all its levels. This decides whether it
  // can be tested before the join.
  void CollectEntries(std::set<u32>& entries) const {
    if (op == kComparison) entries.insert(entry);
    for (const Condition& operand : operands) operand.CollectEntries(entries);
  }
};

struct Link {
  // Write() takes the sign and AddLink() the random kind by these numbers, so the order must match
  // kSigns.
  enum Kind { kInner, kLeft, kRight, kFull };

  Field left;
  Field right;
  Kind kind;

  // Whether rows of this entry stay when they find no partner. For kLeft that's the entry of the
  // left field, for kRight the other one, for kFull both and for kInner neither.
  bool Keeps(u32 entry) const {
    return kind == kFull || kind == (entry == left.entry ? kLeft : kRight);
  }
};

struct Item {
  Field field;
  std::string function;  // empty for the field itself
  bool isDistinct = false;
};

// List() sorts by the field and Aggregate() by the computed column. isColumn only decides how
// Write() spells the key: as a number or as a name.
struct Key {
  u32 column;  // of the result, from 0
  Field field;
  bool isColumn;
  bool isAscending;
};

// The same statement twice: as text for the cursor and in parts for Definition, which never reads
// the text.
struct Select {
  std::string text;
  std::vector<const Model*> entries;
  std::vector<Link> links;
  std::vector<Condition> where;  // none or one
  std::vector<Item> items;
  std::vector<Field> groupBy;
  std::vector<Key> orderBy;
  bool hasAggregates = false;
  bool isDistinct = false;
  bool isFromDistinct = false;
};

// ---- Their results by definition

struct Line {
  std::string text;
  // The values that the line is sorted by. Check() takes lines with equal ones as interchangeable.
  std::vector<Value> order;
};

// Works out the result in plain steps: filter the records, join them, then list or aggregate the
// rows and sort the lines. It keeps a reference to the statement and pointers to its conditions,
// so the statement must outlive it.
class Definition {
 public:
  explicit Definition(const Select& select) : mSelect(select) {
    if (!select.where.empty()) AddDemands(select.where[0], false);
  }

  std::vector<Line> Run() const {
    const std::vector<Row> rows = JoinAll();
    std::vector<Line> lines = mSelect.hasAggregates ? Aggregate(rows) : List(rows);
    const auto& orderBy = mSelect.orderBy;
    std::stable_sort(lines.begin(), lines.end(), [&](const Line& a, const Line& b) {
      for (u32 i = 0; i < a.order.size(); ++i) {
        if (a.order[i] == b.order[i]) continue;
        // Without ORDER BY there can still be values here, those of the group's key, and they
        // ascend. NULL is the smallest value, as it's the first alternative of the variant.
        return (a.order[i] < b.order[i]) == (orderBy.empty() || orderBy[i].isAscending);
      }
      return false;
    });
    return lines;
  }

 private:
  // One part of WHERE that must hold by itself, negated or not, and the entries it depends on.
  struct Demand {
    const Condition* condition;
    bool isNegated;
    std::set<u32> entries;
  };

  // What must hold for every row. What concerns one entry holds for its records before the join.
  void AddDemands(const Condition& condition, bool isNegated) {
    if (condition.op == Condition::kNot) return AddDemands(condition.operands[0], !isNegated);
    // An AND splits into its operands, and so does an OR under NOT: NOT (a OR b) becomes the two
    // demands NOT a and NOT b. Anything else stays whole, such as a OR b.
    if (condition.op == (isNegated ? Condition::kOr : Condition::kAnd)) {
      for (const Condition& operand : condition.operands) AddDemands(operand, isNegated);
      return;
    }
    mDemands.push_back({&condition, isNegated, {}});
    condition.CollectEntries(mDemands.back().entries);
  }

  // The records that meet the demands on this entry alone. Filtering before the join matters for
  // outer joins: a row whose only partner is filtered out here stays, without a partner, where a
  // filter behind the join would drop it.
  std::vector<const Record*> RecordsOf(u32 entry) const {
    std::vector<const Record*> records;
    Row row(mSelect.entries.size());
    for (const auto& [number, record] : mSelect.entries[entry]->records) {
      row[entry] = &record;
      if (std::all_of(mDemands.begin(), mDemands.end(), [&](const Demand& demand) {
            // Demands on other entries, or on several, are passed over here. The row has no other
            // records yet, so they could fail for that reason alone.
            return demand.entries != std::set<u32>{entry} ||
                   demand.condition->Holds(row, demand.isNegated);
          })) {
        records.push_back(&record);
      }
    }
    return records;
  }

  std::vector<Row> JoinAll() const {
    // The join begins at the left side of the first link. A single entry has no links, and its
    // rows are just its records.
    const u32 first = mSelect.links.empty() ? 0 : mSelect.links[0].left.entry;
    std::vector<Row> rows;
    for (const Record* const record : RecordsOf(first)) {
      rows.emplace_back(mSelect.entries.size())[first] = record;
    }
    std::set<u32> joined{first};
    // Goes through the links until every entry has been joined. This ends because AddLink() ties
    // each new entry to an earlier one, so that the links connect them all.
    while (joined.size() < mSelect.entries.size()) {
      for (const Link& link : mSelect.links) {
        const bool hasLeft = joined.count(link.left.entry);
        // Skips a link while neither of its sides has been joined, and once both have been. The
        // first kind gets its turn in a later pass.
        if (hasLeft == (joined.count(link.right.entry) != 0)) continue;
        const Field& added = hasLeft ? link.right : link.left;
        rows = Join(rows, link, hasLeft ? link.left : link.right, added);
        joined.insert(added.entry);
      }
    }
    // Demands on several entries can be tested only now, when the rows are complete. Those on one
    // entry were met in RecordsOf() and aren't tested again, as they would fail for a missing
    // record and undo the outer join.
    std::erase_if(rows, [this](const Row& row) {
      return std::any_of(mDemands.begin(), mDemands.end(), [&](const Demand& demand) {
        return demand.entries.size() > 1 && !demand.condition->Holds(row, demand.isNegated);
      });
    });
    return rows;
  }

  // Adds one entry to the rows. Each row is repeated for every partner; what has none stays if the
  // link keeps that side.
  std::vector<Row> Join(const std::vector<Row>& rows, const Link& link, Field from,
                        Field to) const {
    std::vector<Row> result;
    std::set<const Record*> matched;
    const auto records = RecordsOf(to.entry);
    for (Row row : rows) {
      const Value value = from.Of(row);
      bool hasPartner = false;
      for (const Record* const record : records) {
        // NULL equals nothing, not even NULL. A row whose own record is missing has NULL here too
        // and finds no partner.
        if (IsNull(value) || (*record)[to.column] != value) continue;
        row[to.entry] = record;
        result.push_back(row);
        matched.insert(record);
        hasPartner = true;
      }
      // The copy still holds the last partner from the loop.
      row[to.entry] = nullptr;
      if (!hasPartner && link.Keeps(from.entry)) result.push_back(row);
    }
    // Records that no row has matched get a row of their own, in which the other entries are
    // missing.
    for (const Record* const record : records) {
      if (!link.Keeps(to.entry) || matched.count(record)) continue;
      result.emplace_back(rows.empty() ? mSelect.entries.size() : rows[0].size());
      result.back()[to.entry] = record;
    }
    return result;
  }

  std::vector<Line> List(const std::vector<Row>& rows) const {
    std::vector<Line> lines;
    std::set<std::vector<Value>> known;
    for (const Row& row : rows) {
      Line line;
      std::vector<Value> values;
      for (const Item& item : mSelect.items) {
        // DISTINCT compares these values and not the text. A pointer that is 0 and one of a
        // missing record both show 0, but stay two lines.
        values.push_back(item.field.Of(row));
        line.text += TextOf(item.field.ShownOf(row)) + " ";
      }
      for (const Key& key : mSelect.orderBy) line.order.push_back(key.field.Of(row));
      if (!mSelect.isDistinct || known.insert(values).second) lines.push_back(line);
    }
    return lines;
  }

  // Rows with equal keys form a group, where NULL equals NULL. Without GROUP BY the key is empty
  // and all rows form one group.
  std::vector<Line> Aggregate(const std::vector<Row>& rows) const {
    std::map<std::vector<Value>, std::vector<Row>> groups;
    for (const Row& row : rows) {
      std::vector<Value> key;
      for (const Field& field : mSelect.groupBy) key.push_back(field.Of(row));
      groups[key].push_back(row);
    }
    // Must be settled before the next line adds a group to an empty map. From no rows comes one
    // line even with GROUP BY, and it's computed as if there were no groups.
    const bool isGrouped = !mSelect.groupBy.empty() && !groups.empty();
    if (groups.empty()) groups[{}];
    std::vector<Line> lines;
    std::set<std::string> known;
    for (const auto& [key, members] : groups) {
      std::vector<Value> values;
      Line line;
      for (const Item& item : mSelect.items) {
        values.push_back(Compute(item, members, isGrouped));
        line.text += TextOf(values.back()) + " ";
      }
      for (const Key& order : mSelect.orderBy) line.order.push_back(values[order.column]);
      // Without ORDER BY the groups are expected in the order of their keys. With DISTINCT too,
      // the order stays empty and any will do.
      if (mSelect.orderBy.empty() && !mSelect.isDistinct) line.order = key;
      // Here DISTINCT goes by the text, unlike in List().
      if (!mSelect.isDistinct || known.insert(line.text).second) lines.push_back(line);
    }
    return lines;
  }

  static Value Compute(const Item& item, const std::vector<Row>& rows, bool isGrouped) {
    // When grouped, each group has at least one row, so rows[0] exists. Otherwise there are no
    // rows, since AddAggregates() selects plain fields only along with GROUP BY.
    if (item.function.empty()) return isGrouped ? item.field.ShownOf(rows[0]) : item.field.blank;
    if (item.function == "Count(*)") return 1.0 * rows.size();
    std::multiset<Value> values;
    bool hasNull = false;
    for (const Row& row : rows) {
      const Value value = item.field.Of(row);
      hasNull |= IsNull(value);
      // NULL is left out for all functions, and DISTINCT drops repeated values before they are
      // added up or counted.
      if (!IsNull(value) && !(item.isDistinct && values.count(value))) values.insert(value);
    }
    if (item.function == "Count") {
      // A group without values counts as NULL, but as 0 when there are no groups. Without groups,
      // DISTINCT also counts NULL as one more value: 2, 2 and NULL give 2, where a group gives 1.
      if (isGrouped) return values.empty() ? Value() : 1.0 * values.size();
      return 1.0 * (values.size() + (item.isDistinct && hasNull));
    }
    if (values.empty()) return {};
    if (item.function == "Min") return *values.begin();
    if (item.function == "Max") return *values.rbegin();
    double sum = 0;
    // Throws for a text, so Sum and Avg are chosen only for numbers.
    for (const Value& value : values) sum += std::get<double>(value);
    return item.function == "Sum" ? sum : sum / values.size();
  }

  const Select& mSelect;
  std::vector<Demand> mDemands;
};

// ---- Making them up

class Generator {
 public:
  explicit Generator(const std::vector<Model>& tables) : mTables(tables) {}

  // From 0 to count - 1; count must not be 0. Each call moves the sequence on, so one more or less
  // changes all statements and records that follow.
  u32 Random(size_t count) { return static_cast<u32>(mRandom() % count); }

  Select MakeSelect() {
    mSelect = {};
    const u32 count = 1 + Random(3);
    for (u32 i = 0; i < count; ++i) mSelect.entries.push_back(&mTables[Random(mTables.size())]);
    // Ties each entry to one before it, which JoinAll() needs to reach them all.
    for (u32 i = 1; i < count; ++i) AddLink(Random(i), i);
    if (Random(4)) mSelect.where.push_back(MakeCondition(Random(4)));
    mSelect.hasAggregates = Random(3) == 0;
    mSelect.isDistinct = Random(4) == 0;
    mSelect.isFromDistinct = Random(8) == 0;
    mSelect.hasAggregates ? AddAggregates() : AddFields();
    Write();
    return std::move(mSelect);
  }

  // For a condition without a whole statement. The table becomes entry 0, so the text calls it e0,
  // and the caller's FROM must do the same.
  Condition MakeCondition(const Model& table) {
    mSelect = {};
    mSelect.entries = {&table};
    return MakeCondition(2);
  }

 private:
  const Column& ColumnOf(Field field) const {
    return mSelect.entries[field.entry]->columns[field.column];
  }
  Field PickField(u32 entry) {
    const u32 column = Random(mSelect.entries[entry]->columns.size());
    return {entry, column, mSelect.entries[entry]->columns[column].GetBlank()};
  }
  Field PickField() { return PickField(Random(mSelect.entries.size())); }
  std::string NameOf(Field field) const {
    return "e" + std::to_string(field.entry) + "." + ColumnOf(field).name;
  }

  void AddLink(u32 one, u32 other) {
    Field left, right;
    // Draws until both fields can be compared. This ends, as all tables have a number and a text.
    do {
      left = PickField(one);
      right = PickField(other);
    } while (ColumnOf(left).kind != ColumnOf(right).kind);
    if (Random(2)) std::swap(left, right);
    // Five of eight links are inner joins: one half, and a quarter of the other. The remaining
    // kinds get one in eight each.
    mSelect.links.push_back({left, right, static_cast<Link::Kind>(Random(2) ? 0 : Random(4))});
  }

  Condition MakeCondition(u32 depth) {
    if (depth == 0) return MakeComparison();
    Condition made;
    made.op = static_cast<Condition::Operator>(1 + Random(3));
    const u32 count = made.op == Condition::kNot ? 1 : 2 + Random(2);
    if (made.op == Condition::kNot) made.text = "NOT ";
    for (u32 i = 0; i < count; ++i) {
      // An operand is always less deep than its condition, so the recursion ends at depth 0.
      Condition operand = MakeCondition(Random(depth));
      if (i != 0) made.text += made.op == Condition::kAnd ? " AND " : " OR ";
      // Operands that keep their meaning without brackets. An OR inside an AND isn't one: a AND (b
      // OR c) would turn into (a AND b) OR c. Safe ones get brackets too, one time in four, so
      // that both spellings are tried.
      const bool isSafe = operand.op == Condition::kComparison || operand.op == Condition::kNot ||
                          (operand.op == Condition::kAnd && made.op == Condition::kOr);
      made.text += isSafe && Random(4) ? operand.text : "(" + operand.text + ")";
      made.operands.push_back(std::move(operand));
    }
    return made;
  }

  Condition MakeComparison() {
    const Field field = PickField();
    const Kind kind = ColumnOf(field).kind;
    const bool isText = kind == kText;
    const std::string name = NameOf(field);
    Condition made;
    made.entry = field.entry;
    // Form 0 tests for NULL, 1 to 3 compare with a literal, and 4 and 5, for texts only, look for
    // a piece of text.
    const u32 form = Random(isText ? 6 : 4);
    if (form == 0) {
      const bool isNull = Random(2);
      made.text = name + (isNull ? " IS NULL" : " IS NOT NULL");
      made.accepts = [=](const Record& record, bool isNegated) {
        return (IsNull(record[field.column]) == isNull) != isNegated;
      };
    } else if (form < 4) {
      // Reaches beyond what AddRecord() stores, -2 to 3 against -1 to 3, so that some literals
      // match nothing. Record numbers and pointers are compared with 0 to 5.
      const double number = Random(6) - (kind == kNumber ? 2.0 : 0.0);
      const Value value = isText ? Value(PickText()) : Value(number);
      const std::string literal = isText ? "'" + TextOf(value) + "'" : TextOf(value);
      // Opposites differ in the lowest bit: 2 is < and 2 ^ 1 = 3 is >=.
      const u32 op = Random(6);  // pairs of opposites
      constexpr const char* kSigns[] = {"=", "<>", "<", ">=", ">", "<="};
      made.text = Random(4) ? name + kSigns[op] + literal : literal + kSigns[op] + name;
      made.accepts = [=](const Record& record, bool isNegated) {
        return Compare(record[field.column], isNegated ? op ^ 1 : op, value);
      };
    } else {
      const bool isLeft = form == 4;
      const bool isStart = isLeft || Random(2);
      const bool hasCase = isLeft || Random(2);
      const std::string text = PickText();
      made.text = isLeft ? "LEFT(" + name + ", 1) = '" + text + "'"
                         : name + (Random(2) ? " LIKE '" : " REGEX '") + (isStart ? "^" : "") +
                               text + (hasCase ? "'" : "' NO_CASE");
      made.accepts = [=](const Record& record, bool isNegated) {
        const auto* const value = std::get_if<std::string>(&record[field.column]);
        // NULL contains no text, so it passes only when negated.
        if (!value) return isNegated;
        const size_t place = hasCase ? value->find(text) : ToLower(*value).find(ToLower(text));
        return (isStart ? place == 0 : place != std::string::npos) != isNegated;
      };
    }
    return made;
  }

  static std::string ToLower(std::string text) {
    std::replace(text.begin(), text.end(), 'B', 'b');  // the only upper-case letter
    return text;
  }

  static bool Compare(const Value& value, u32 op, const Value& other) {
    // NULL passes <> and nothing else. For N < 3 it fails, and for its opposite N >= 3 as well, so
    // NOT doesn't bring it back.
    if (IsNull(value)) return op == 1;
    switch (op) {
      case 0:
        return value == other;
      case 1:
        return value != other;
      case 2:
        return value < other;
      case 3:
        return value >= other;
      case 4:
        return value > other;
      default:
        return value <= other;
    }
  }

  void AddFields() {
    for (u32 i = 1 + Random(3); i != 0; --i) mSelect.items.push_back({PickField(), ""});
    for (u32 i = Random(3); i != 0; --i) {
      const u32 column = Random(mSelect.items.size());
      Key key{column, mSelect.items[column].field, Random(2) != 0, Random(2) != 0};
      // With DISTINCT only selected fields are sorted by, since lines that were merged could
      // differ in any other.
      if (!mSelect.isDistinct && Random(2)) {  // one that isn't selected
        key.field = PickField(key.field.entry);
        key.isColumn = false;
      }
      mSelect.orderBy.push_back(key);
    }
  }

  void AddAggregates() {
    constexpr const char* kFunctions[] = {"Count(*)", "Count", "Min", "Max", "Sum", "Avg"};
    // Fields to group by needn't be selected; one in four is left out.
    for (u32 i = Random(3); i != 0; --i) {
      mSelect.groupBy.push_back(PickField());
      if (Random(4)) mSelect.items.push_back({mSelect.groupBy.back(), ""});
    }
    for (u32 i = 1 + Random(3); i != 0; --i) {
      const Field field = PickField();
      // Sum and Avg stand last in the list, so that the first four can be drawn for the other
      // kinds.
      const std::string function = kFunctions[Random(ColumnOf(field).kind == kNumber ? 6 : 4)];
      mSelect.items.push_back({field, function, function != "Count(*)" && Random(3) == 0});
    }
    for (u32 i = Random(3); i != 0; --i) {
      const u32 column = Random(mSelect.items.size());
      // Always by column number, as the key is the result of the function and not its field.
      mSelect.orderBy.push_back({column, mSelect.items[column].field, true, Random(2) != 0});
    }
  }

  std::string PickText() {
    constexpr const char* kTexts[] = {"", "a", "ab", "b", "B", "bc"};
    return kTexts[Random(std::size(kTexts))];
  }

  // The tables have it: the pointer of the one entry, or of the first one of the same table.
  bool IsImplied(const Link& link) const {
    if (mSelect.entries.size() != 2 || link.kind != Link::kInner) return false;
    // The side that isn't RecID. If both are, the right one is taken and the test below rejects
    // its column 0.
    const Field& pointer = link.left.column != 0 ? link.left : link.right;
    const Field& record = link.left.column != 0 ? link.right : link.left;
    const Kind kind = ColumnOf(pointer).kind;
    return pointer.column != 0 && record.column == 0 &&
           (kind == kBase || (kind == kOther && pointer.entry == 0));
  }

  void Write() {
    const auto join = [](const std::vector<std::string>& parts, const char* between) {
      std::string text;
      for (const std::string& part : parts) text += (&part == &parts[0] ? "" : between) + part;
      return text;
    };
    std::vector<std::string> items, entries, where, groupBy, orderBy;
    for (const Item& item : mSelect.items) {
      const std::string name = (item.isDistinct ? "DISTINCT " : "") + NameOf(item.field);
      const bool isField = item.function.empty();
      items.push_back(isField                       ? name
                      : item.function == "Count(*)" ? item.function
                                                    : item.function + "(" + name + ")");
    }
    for (u32 i = 0; i < mSelect.entries.size(); ++i) {
      entries.push_back(std::string(mSelect.entries[i]->name) + " e" + std::to_string(i));
    }
    constexpr const char* kSigns[] = {" = ", " *= ", " =* ", " *=* "};
    for (const Link& link : mSelect.links) {
      // Leaves out such a link half of the time. Definition still joins by it, so the cursor must
      // find the same rows without being told.
      if (IsImplied(link) && Random(2)) continue;
      where.push_back(NameOf(link.left) + kSigns[link.kind] + NameOf(link.right));
    }
    for (const Condition& condition : mSelect.where) {
      // In brackets, because AND joins it to the links and an OR inside would otherwise take them
      // apart.
      const std::string text = "(" + condition.text + ")";
      where.insert(where.begin() + Random(where.size() + 1), text);
    }
    for (const Field& field : mSelect.groupBy) groupBy.push_back(NameOf(field));
    for (const Key& key : mSelect.orderBy) {
      // SQL counts result columns from 1.
      const std::string name = key.isColumn ? std::to_string(key.column + 1) : NameOf(key.field);
      orderBy.push_back(name + (key.isAscending ? "" : " DESC"));
    }
    mSelect.text = (mSelect.isDistinct ? "SELECT DISTINCT " : "SELECT ") + join(items, ", ") +
                   (mSelect.isFromDistinct ? " FROM DISTINCT " : " FROM ") + join(entries, ", ");
    if (!where.empty()) mSelect.text += " WHERE " + join(where, " AND ");
    if (!groupBy.empty()) mSelect.text += " GROUP BY " + join(groupBy, ", ");
    if (!orderBy.empty()) mSelect.text += " ORDER BY " + join(orderBy, ", ");
  }

  const std::vector<Model>& mTables;
  Select mSelect;
  std::mt19937 mRandom{5};
};

// ---- The comparison

class SelectTest : public ObjectTest {
 protected:
  // "part" inherits from "base"; "other" points to "base" and to itself, and computes C.
  SelectTest() {
    InitRelations();
    InitFormulas();
    Object& base = Create("base", {});
    base.CreateField("N", kTypeLong, {});
    base.CreateField("T", kTypeString, {});
    Object& part = Create("part", {}, &base, Object::kManyChildren);
    part.CreateField("M", kTypeLong, {});
    Object& other = Create("other", {});
    other.CreateField("N", kTypeLong, {});
    other.CreateField("T", kTypeVarChar, {});
    Object::FieldSettings settings;
    settings.target = &base;
    other.CreateField("P", kTypeObjectPtr, settings);
    settings.target = &other;
    other.CreateField("Q", kTypeObjectPtr, settings);
    // The settings are reused from field to field. The formula comes last, so that only C gets it.
    settings.methodText = "N * 2 - 1";
    other.CreateField("C", kTypeLong, settings);
    for (Object* const object : {&base, &part, &other}) {
      for (FBL_BaseField* const field : object->GetFields()) field->SetFlag(kNullable, true);
    }
  }

  Object& ObjectOf(const Model& table) { return Table(table.name); }

  // Puts the same values into the database and into the model. What is left blank in one must be
  // blank in the other.
  void AddRecord(Model& table) {
    Object& object = ObjectOf(table);
    Record record(table.columns.size());
    object.SetBlank();
    for (u32 i = 1; i < record.size(); ++i) {
      const auto [name, kind] = table.columns[i];
      record[i] = table.columns[i].GetBlank();
      FBL_BaseField& field = *object.FindField(name);
      // Such fields stay blank: computed ones, which can't be filled in here, and a quarter of the
      // others.
      if (field.HasMethod() || generator.Random(4) == 0) continue;
      if (kind == kNumber) {
        record[i] = generator.Random(5) - 1.0;
      } else if (kind == kText) {
        // The start can be 6, the length of the string, which gives an empty text. Any start
        // beyond that would throw.
        record[i] = std::string("ababcB").substr(generator.Random(7), 1 + generator.Random(2));
      } else {
        const auto& targets = (kind == kBase ? base : other).records;
        // Nothing to point to yet, so the pointer stays 0.
        if (targets.empty()) continue;
        record[i] = 1.0 * std::next(targets.begin(), generator.Random(targets.size()))->first;
      }
      field.SetFromText(TextOf(record[i]).c_str());
    }
    const RecID number = object.AddRecord();
    record[0] = 1.0 * number;
    if (&table == &part) {
      // A record of part has a record of base as its inherited portion, with a number of its own.
      // The model of base needs it as well, since statements on base find it.
      const RecID above = object.FindPart(number, *object.FindField("N"));
      base.records[above] = {1.0 * above, record[1], record[2]};
    }
    // What the formula of C gives: 5 for N = 3. Without N it stays NULL.
    if (&table == &other && !IsNull(record[1])) {
      record[5] = std::get<double>(record[1]) * 2 - 1;
    }
    table.records[number] = std::move(record);
  }

  void Refill() {
    // The tables that point to base or inherit from it are emptied before it.
    for (Model* const table : {&other, &part, &base}) {
      ObjectOf(*table).DeleteAllRecords();
      table->records.clear();
    }
    // Up to 24 records, and sometimes none, so that empty tables are tried too.
    for (u32 i = generator.Random(25); i != 0; --i) AddRecord(tables[generator.Random(3)]);
  }

  // Where the order of lines isn't told, any will do.
  void Check(const Select& select) {
    OBL_Cursor cursor(*database);
    ASSERT_EQ(cursor.Prepare(select.text.c_str()), 0);
    ASSERT_EQ(cursor.Open(), 0);
    std::vector<std::string> actual;
    for (bool more = cursor.First(); more; more = cursor.Next()) {
      // Lines of Definition end with a blank as well.
      actual.push_back(CurrentRow(cursor) + " ");
    }
    std::vector<Line> lines = Definition(select).Run();
    std::vector<std::string> expected;
    for (const Line& line : lines) expected.push_back(line.text);
    // Which rows get dropped depends on the order in which the cursor meets them. So only the set
    // of different lines is compared, and that there aren't too many.
    if (select.isFromDistinct && !select.hasAggregates) {  // which rows are equal to the one before
      ASSERT_LE(actual.size(), expected.size());
      ASSERT_EQ(std::set<std::string>(actual.begin(), actual.end()),
                std::set<std::string>(expected.begin(), expected.end()));
      return;
    }
    // Sorts each run of lines with equal order on both sides, at the same places. With the orders
    // 1, 2, 2, 3 only the middle two may change places; a line in the wrong run still fails.
    for (size_t start = 0, end = 0; start < lines.size(); start = end) {
      while (end < lines.size() && lines[end].order == lines[start].order) ++end;
      std::sort(expected.begin() + start, expected.begin() + end);
      // With too few lines there is nothing to sort at the end, and the comparison below fails
      // anyway.
      if (end <= actual.size()) std::sort(actual.begin() + start, actual.begin() + end);
    }
    ASSERT_EQ(actual, expected);
    found += !actual.empty();
  }

  // Deletes what a condition selects.
  void CheckDeletion() {
    const Condition condition = generator.MakeCondition(other);
    OBL_Cursor cursor(*database);
    const std::string text = "SELECT RecID FROM other e0 WHERE " + condition.text;
    SCOPED_TRACE(text);
    ASSERT_EQ(cursor.Prepare(text.c_str()), 0);
    ASSERT_EQ(cursor.Open(), 0);
    std::vector<RecID> expected;
    for (const auto& [number, record] : other.records) {
      // Whatever the condition doesn't accept must remain. The map yields the numbers in ascending
      // order.
      if (!condition.Holds({&record})) expected.push_back(number);
    }
    ASSERT_TRUE(cursor.DeleteAllRecords());
    ASSERT_EQ(Records(ObjectOf(other).GetAllRecords().get()), expected);
  }

  // The names must be those of the tables created above. AddRecord() relies on the places of N, T
  // and C, and on part beginning with the columns of base.
  std::vector<Model> tables{
      {"base", {{"RecID", kBase}, {"N", kNumber}, {"T", kText}}, {}},
      {"part", {{"RecID", kPart}, {"N", kNumber}, {"T", kText}, {"M", kNumber}}, {}},
      {"other",
       {{"RecID", kOther},
        {"N", kNumber},
        {"T", kText},
        {"P", kBase},
        {"Q", kOther},
        {"C", kNumber}},
       {}},
  };
  // References into the vector, which must not grow or they would dangle.
  Model& base = tables[0];
  Model& part = tables[1];
  Model& other = tables[2];
  // Declared behind the tables because it keeps a reference to them.
  Generator generator{tables};
  u32 found = 0;
};

TEST_F(SelectTest, FindsWhatItsDefinitionSays) {
  for (u32 round = 0; round < 12; ++round) {
    Refill();
    for (u32 run = 0; run < 50; ++run) {
      const Select select = generator.MakeSelect();
      SCOPED_TRACE(select.text);
      Check(select);
      // A failed ASSERT leaves only Check(), so the test has to stop by itself.
      if (HasFatalFailure()) return;
    }
    // Last in its round, as it leaves the model out of date.
    CheckDeletion();
    if (HasFatalFailure()) return;
  }
  // Of 600 statements more than half must return rows, or the comparison would mostly be between
  // empty results. Those that leave Check() early, with FROM DISTINCT, aren't counted.
  EXPECT_GT(found, 300u);
}

}  // namespace
