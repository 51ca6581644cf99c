// Values are visited in the order of their records, whatever group these are in: so they are read
// from the table's files in one pass.
#include "db/sql/query/row_groups.h"

#include <algorithm>

#include "db/kernel/base/error.h"
#include "db/kernel/base/number_types.h"
#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/field_apart.h"
#include "db/kernel/field/value_scan.h"
#include "db/sql/query/field_order.h"

namespace {

// The rows, from 1, that differ from the one before in some key.
std::vector<u32> SortIntoRuns(OBL_JoinSet_Ram& rows, const std::vector<SQL_SortKey>& keys) {
  std::vector<u32> starts;
  const std::vector<u16> shared = rows.Sort(keys);
  for (u32 i = 0; i < shared.size(); ++i) {
    // An entry of shared is the number of leading keys that a row has in common with the one
    // before. With two keys, 0, 2, 1 gives the starts 1 and 3: row 2 agrees in both keys, row 3
    // only in the first.
    if (shared[i] < keys.size()) starts.push_back(i + 1);
  }
  return starts;
}

}  // namespace

void KeepDistinctRows(OBL_JoinSet_Ram& rows, const std::vector<SQL_SortKey>& keys) {
  FBL_BitSet distinct(rows.Count());
  // Sorting happens in place before the loop begins, so the row numbers already refer to the new
  // order that KeepTuples works on.
  for (const u32 row : SortIntoRuns(rows, keys)) distinct.Add(row);
  rows.KeepTuples(distinct);
}

// ---- Sums

u8 GetSumType(u8 fieldType) {
  const FBL_ValueForm form = FormOf(fieldType);
  if (form != FBL_ValueForm::kNumber && form != FBL_ValueForm::kBoolean) {
    throw xFBL_Exception(kErrorWrongFieldType);
  }
  return VisitNumberType(fieldType, []<class T>(T) {
    if (kIsFraction<T>) return kTypeDouble;
    // T(-1) is below zero only for signed types. Types of one byte are summed as signed too, so a
    // u16 gives kTypeULLong but a single byte kTypeLLong.
    return T(-1) < T(0) || sizeof(T) == 1 ? kTypeLLong : kTypeULLong;
  });
}

namespace {

// The sum of integers wraps at 64 bits.
struct Total {
  u32 count = 0;
  u64 integer = 0;
  double real = 0;

  void Add(u8 type, const u8* value) {
    VisitNumber(type, value, [this]<class T>(T number) {
      if constexpr (kIsFraction<T>) {
        real += number;
      } else {
        // Signed and unsigned numbers share one total, because adding modulo 2^64 gives the right
        // bits for both: -1 becomes 2^64 - 1, and adding 3 leaves 2.
        integer += static_cast<u64>(Widen(number));
      }
    });
  }

  // The count must not be 0; the writer of AddUp returns before that. The sum type decides how the
  // bits are read: 2^64 - 6 over four values is -6 / 4 = -1.5 when signed.
  double Average(u8 sumType) const {
    if (sumType == kTypeDouble) return real / count;
    if (sumType == kTypeULLong) return static_cast<double>(integer) / count;
    return static_cast<double>(static_cast<i64>(integer)) / count;
  }
};

}  // namespace

// ---- Groups

SQL_RowGroups::SQL_RowGroups(const SQL_Statement& statement, std::unique_ptr<OBL_JoinSet_Ram> rows)
    : mStatement(statement),
      mRows(std::move(rows)),
      mIsGrouped(!statement.groupBy.empty() && mRows->Count() != 0) {
  if (mIsGrouped) {
    std::vector<SQL_SortKey> keys;
    for (const SQL_EntryField& key : statement.groupBy) {
      keys.push_back({key.entry, key.field, statement.objects[key.entry].object});
    }
    // From here on the rows of a group stand next to each other, so two neighbouring starts are
    // enough to describe it.
    mStarts = SortIntoRuns(*mRows, keys);
  } else {
    mStarts.push_back(1);
  }
  // The end mark gives the last group a bound like the others. Five rows with groups at 1 and 4
  // give 1, 4, 6; no rows at all give 1, 1, which is one empty group.
  mStarts.push_back(mRows->Count() + 1);
}

SQL_RowGroups::Writer SQL_RowGroups::Compute(const SQL_SelectExpr& item) const {
  switch (item.kind) {
    case SQL_SelectExpr::kField:
      return CopyValues(item, FindFirst(item.entry));
    case SQL_SelectExpr::kMin:
    case SQL_SelectExpr::kMax:
      return CopyValues(item, FindExtremes(item));
    case SQL_SelectExpr::kCountAll:
      // This writer reads mStarts through the groups, so it must not be called once they are gone.
      return [this](u32 group, FBL_BaseField& target) {
        const u32 count = mStarts[group + 1] - mStarts[group];
        target.SetValue(&count);
      };
    default:
      return AddUp(item);
  }
}

// ---- The records of the groups

// Ascending. Rows without a record of the entry are left out: they have no values.
SQL_RowGroups::Members SQL_RowGroups::GetMembers(u32 entry) const {
  Members members;
  members.reserve(mRows->Count());
  for (u32 group = 0; group < Count(); ++group) {
    for (u32 row = mStarts[group]; row < mStarts[group + 1]; ++row) {
      // Record 0 means that the row has no record of this entry. A record that stands in several
      // rows becomes a member several times.
      if (const RecID record = mRows->ReadTuple(row)[entry]) members.push_back({record, group});
    }
  }
  // The order is by record, then by group. RankMembers relies on it, and so does the single pass
  // over the files.
  if (!std::is_sorted(members.begin(), members.end())) std::sort(members.begin(), members.end());
  return members;
}

// The place of each member's value among all: 0 for NULL, equal values share theirs.
std::vector<u32> SQL_RowGroups::RankMembers(const SQL_SelectExpr& item,
                                            const Members& members) const {
  std::vector<RecID> records;
  for (const Member& member : members) {
    // Members ascend, so repeated records are neighbours and a look at the last one is enough to
    // rank each record once.
    if (records.empty() || records.back() != member.record) records.push_back(member.record);
  }
  const std::vector<u32> ranks = RankRecords(ObjectOf(item), *item.field, records);
  std::vector<u32> result;
  result.reserve(members.size());
  u32 place = 0;
  for (const Member& member : members) {
    // Walks both lists in step to spread the ranks again: members with records 3, 3, 7 and ranks
    // 2, 1 for 3 and 7 give 2, 2, 1.
    if (records[place] != member.record) ++place;
    result.push_back(ranks[place]);
  }
  return result;
}

// Those of the groups' first rows; 0 for no group.
std::vector<RecID> SQL_RowGroups::FindFirst(u32 entry) const {
  std::vector<RecID> records(Count());
  // Without grouping the records stay 0, as no single row can speak for the whole result.
  for (u32 group = 0; group < Count() && mIsGrouped; ++group) {
    records[group] = mRows->ReadTuple(mStarts[group])[entry];
  }
  return records;
}

// Those with the least or greatest value, 0 in groups without any.
std::vector<RecID> SQL_RowGroups::FindExtremes(const SQL_SelectExpr& item) const {
  const Members members = GetMembers(item.entry);
  const std::vector<u32> ranks = RankMembers(item, members);
  std::vector<RecID> records(Count());
  std::vector<u32> best(Count());
  for (u32 i = 0; i < members.size(); ++i) {
    const auto [record, group] = members[i];
    const bool isBetter =
        item.kind == SQL_SelectExpr::kMin ? ranks[i] < best[group] : ranks[i] > best[group];
    // A best rank of 0 means that the group has no value yet, so the first one is taken
    // unconditionally; kMin could never get below 0 otherwise. For kMin, the ranks 0, 3, 2 are
    // skipped, taken and taken. Among equal values the lowest record stays.
    if (ranks[i] == 0 || (best[group] != 0 && !isBetter)) continue;
    best[group] = ranks[i];
    records[group] = record;
  }
  return records;
}

// Leaves one member of a group for each value, and none for NULL. Returns whether there was a NULL.
bool SQL_RowGroups::KeepDistinct(const SQL_SelectExpr& item, Members& members) const {
  // The order of the fields matters: sorting by group, then rank, brings equal values of a group
  // together, the lowest record first.
  struct Ranked {
    u32 group;
    u32 rank;
    RecID record;
    auto operator<=>(const Ranked&) const = default;
  };
  std::vector<Ranked> values;
  const std::vector<u32> ranks = RankMembers(item, members);
  for (u32 i = 0; i < members.size(); ++i) {
    if (ranks[i] != 0) values.push_back({members[i].group, ranks[i], members[i].record});
  }
  // Compares with the rows, not the members, because rows without a record never became members
  // and count as NULL too.
  const bool hasNull = values.size() < mRows->Count();
  std::sort(values.begin(), values.end());
  members.clear();
  for (u32 i = 0; i < values.size(); ++i) {
    const bool isFirst =
        i == 0 || values[i].group != values[i - 1].group || values[i].rank != values[i - 1].rank;
    if (isFirst) members.push_back({values[i].record, values[i].group});
  }
  // Back to the order of records, which the sort by value has destroyed. Ranks 2, 1, 2 for the
  // records 4, 6, 9 of one group leave 4 and 6.
  std::sort(members.begin(), members.end());
  return hasNull;
}

// ---- Their values

SQL_RowGroups::Writer SQL_RowGroups::CopyValues(const SQL_SelectExpr& item,
                                                std::vector<RecID> records) const {
  // std::function copies what it holds, so the field is shared between the copies of the writer.
  const auto field = std::make_shared<FBL_FieldApart>(*item.field, ObjectOf(item).GetOwnTable());
  return [field, records = std::move(records)](u32 group, FBL_BaseField& target) {
    // When there is no record to go to, the target is left untouched, which stands for NULL.
    if (field->GoTo(records[group])) target.AssignFromField(**field);
  };
}

// Count, Sum and Avg.
SQL_RowGroups::Writer SQL_RowGroups::AddUp(const SQL_SelectExpr& item) const {
  const bool isCount = item.kind == SQL_SelectExpr::kCount;
  const u8 type = item.field->GetTypeCode();
  // Count accepts fields of any type, so it must not ask GetSumType, which throws for those that
  // are no numbers.
  const u8 sumType = isCount ? kTypeULong : GetSumType(type);
  std::vector<Total> totals(Count());
  Members members = GetMembers(item.entry);
  if (item.isDistinct) {
    // Over the whole result NULL is one of the values that are counted, in groups it is none.
    const bool hasNull = KeepDistinct(item, members);
    // Starts the count at 1 if there was a NULL: the values 5, 5, NULL count as 2 over the whole
    // result, but as 1 within a group.
    if (isCount && !mIsGrouped) totals[0].count = hasNull;
  }

  const FBL_FieldApart field(*item.field, ObjectOf(item).GetOwnTable());
  const bool isBlob = dynamic_cast<const BF_BLOB*>(item.field) != nullptr;
  FBL_ValueScan scan(*item.field);
  for (const auto [record, group] : members) {
    const RecID part = field.FindPart(record);
    if (part == 0) continue;
    const u8* const value = scan.Read(part);
    // A BLOB whose stored number is 0 is treated like NULL, so it is neither counted nor added.
    if (scan.IsNull() || (isBlob && Load<u32>(value) == 0)) continue;
    ++totals[group].count;
    if (!isCount) totals[group].Add(type, value);
  }

  return [=, kind = item.kind, isGrouped = mIsGrouped, totals = std::move(totals)](
             u32 group, FBL_BaseField& target) {
    const Total& total = totals[group];
    // Without any value, Sum and Avg stay NULL, which also keeps Avg from dividing by 0. Count
    // writes its 0 only when the result is not grouped; in a group it stays NULL as well.
    if (total.count == 0 && (!isCount || isGrouped)) return;
    if (isCount) return target.SetValue(&total.count);
    if (kind == SQL_SelectExpr::kAvg) {
      const double average = total.Average(sumType);
      target.SetValue(&average);
    } else if (sumType == kTypeDouble) {
      target.SetValue(&total.real);
    } else {
      // A signed sum needs no conversion, since its 64 bits are the same and the type of the
      // target decides how they are read.
      target.SetValue(&total.integer);
    }
  };
}
