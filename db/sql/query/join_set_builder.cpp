/*
 * Turns FROM, the links and WHERE into tuples of record numbers. The filter first restricts each
 * table by itself; then Joiner starts with the smaller table of the first link and adds one column
 * per link, each step reading the rows of the last one from a temporary set and writing a new one.
 * FindRows finally puts the columns back into the order of the entries, tests conditions that span
 * tables and keeps the selected columns. With a single table the restricted records are already
 * the result.
 */
#include "db/sql/query/join_set_builder.h"

#include <algorithm>

#include "db/kernel/base/error.h"
#include "db/kernel/object/object_database.h"
#include "db/sql/query/where_filter.h"

namespace {

constexpr u32 kNotJoined = 0xFFFFFFFF;

// Joins the tables link by link. The rows of every step are kept in a temporary file.
class Joiner {
 public:
  Joiner(OBL_DataBase& database, const SQL_Statement& statement, const SQL_WhereFilter& filter)
      : mDataBase(database),
        mStatement(statement),
        mFilter(filter),
        mColumns(statement.objects.size(), kNotJoined) {}

  std::unique_ptr<OBL_JoinSet_Disk> Run() {
    // Checked before the links, so an empty table gives no rows even where a link is missing. The
    // columns stay unset then, which is harmless only because there is no row to read with them.
    if (IsSurelyEmpty()) return std::make_unique<OBL_JoinSet_Disk>(mDataBase, 1);
    if (mStatement.links.empty()) throw xFBL_Exception(kErrorMissingLink);
    StartWithSmaller(mStatement.links.front());
    // A link waits until one of its tables has been joined by another one.
    for (u32 before = 0; before != mJoined;) {
      before = mJoined;
      // With the links 0-1, 2-3 and 1-2, the first pass has to skip 2-3 and the second one joins
      // it. A pass that joins nothing ends the loop.
      for (const SQL_LInfo& link : mStatement.links) {
        const bool hasLeft = mColumns[link.left] != kNotJoined;
        const bool hasRight = mColumns[link.right] != kNotJoined;
        if (hasLeft != hasRight) Join(link, hasLeft);
      }
    }
    if (mJoined != mColumns.size()) throw xFBL_Exception(kErrorMissingLink);
    return std::move(mRows);
  }

  // Where the records of an entry stand in the rows.
  u32 ColumnOf(u32 entry) const { return mColumns[entry]; }

 private:
  bool IsSurelyEmpty() const {
    // An outer join can have rows even if one of its tables has no records left.
    const auto isInner = [](const SQL_LInfo& link) { return link.kind == SQL_LInfo::kInner; };
    if (!std::all_of(mStatement.links.begin(), mStatement.links.end(), isInner)) return false;
    for (u32 entry = 0; entry < mColumns.size(); ++entry) {
      if (mFilter.GetRecords(entry).IsEmpty()) return true;
    }
    return false;
  }

  void StartWithSmaller(const SQL_LInfo& link) {
    const bool isLeft =
        mFilter.GetRecords(link.left).Count() <= mFilter.GetRecords(link.right).Count();
    const u32 entry = isLeft ? link.left : link.right;
    const FBL_BitSet& records = mFilter.GetRecords(entry);
    mRows = std::make_unique<OBL_JoinSet_Disk>(mDataBase, 1);
    for (RecID record = records.NextItem(0); record != 0; record = records.NextItem(record)) {
      mRows->AddTuple({&record, 1});
    }
    mColumns[entry] = mJoined++;
  }

  // Adds the column of the entry on the other side of the link.
  void Join(const SQL_LInfo& link, bool isLeftJoined) {
    const u32 joined = isLeftJoined ? link.left : link.right;
    const u32 added = isLeftJoined ? link.right : link.left;
    // Left and right are the sides of the link, wherever the join began. With kLeft and the right
    // table joined first, rows without a partner are dropped, but new left records without one are
    // kept.
    const auto keeps = [&](bool isLeft) {
      return link.kind == SQL_LInfo::kFull ||
             link.kind == (isLeft ? SQL_LInfo::kLeft : SQL_LInfo::kRight);
    };
    // The lookup starts from the side that is already joined. Branches count 1 and 2, so 3 minus
    // one of them is the other.
    const u16 branch = isLeftJoined ? link.leftBranch : static_cast<u16>(3 - link.leftBranch);

    link.link->BeginLinkLookup(branch);
    // Ends the lookup also when AddColumn throws.
    struct End {
      ~End() { link.EndLinkLookup(); }
      OBL_Link& link;
    } end{*link.link};
    AddColumn(*link.link, branch, mColumns[joined], mFilter.GetRecords(added), keeps(isLeftJoined),
              keeps(!isLeftJoined));
    mColumns[added] = mJoined++;
  }

  // Each row with each of its partners among the records. A row without any has 0 there when rows
  // are kept; a record without any comes in a row of its own when records are kept, in ascending
  // order before the rows with later records.
  void AddColumn(OBL_Link& link, u16 branch, u32 column, const FBL_BitSet& records, bool keepsRows,
                 bool keepsRecords) {
    const u32 width = mRows->Width() + 1;
    auto rows = std::make_unique<OBL_JoinSet_Disk>(mDataBase, width);
    std::vector<RecID> tuple(width);
    RecID& partner = tuple.back();

    std::unique_ptr<FBL_BitSet> lonely;
    // This takes a pass of its own over the rows, because even the last row can bring a record its
    // only partner.
    if (keepsRecords) lonely = FindLonely(link, branch, column, records);
    std::vector<RecID> lonelyTuple(width);
    RecID& next = lonelyTuple.back();
    if (lonely) next = lonely->NextItem(0);
    // With 2 and 5 lonely and rows whose partners are 3, then 1 and 4, the new column reads 2, 3,
    // 1, 4, 5.
    const auto addLonely = [&](RecID end) {
      for (; next != 0 && next < end; next = lonely->NextItem(next)) rows->AddTuple(lonelyTuple);
    };

    ForEachRow(link, branch, column, [&](const RecID* row, std::span<const RecID> linked) {
      std::copy(row, row + width - 1, tuple.begin());
      bool hasPartner = false;
      for (const RecID record : linked) {
        // A linked record that WHERE has excluded is no partner, so hasPartner may be set only
        // behind this test.
        if (!records.Include(record)) continue;
        hasPartner = true;
        addLonely(record);
        partner = record;
        rows->AddTuple(tuple);
      }
      if (!hasPartner && keepsRows) {
        partner = 0;
        rows->AddTuple(tuple);
      }
    });
    addLonely(0xFFFFFFFF);
    // Only now, since ForEachRow has been reading the old rows. Their file goes with them.
    mRows = std::move(rows);
  }

  // Calls visit(row, partners) for all rows. The partners of many are looked up together.
  template <class Visit>
  void ForEachRow(OBL_Link& link, u16 branch, u32 column, Visit visit) {
    constexpr u32 kRowsTogether = 65'536;
    const u32 width = mRows->Width();
    std::vector<RecID> rows;
    std::vector<RecID> records;
    mRows->Rewind();
    for (const RecID* row = mRows->ReadTuple(); row;) {
      rows.clear();
      records.clear();
      // A row is valid only until the next ReadTuple, so it is copied. When the batch is full, row
      // already stands on the first one of the next batch.
      for (; row && records.size() < kRowsTogether; row = mRows->ReadTuple()) {
        rows.insert(rows.end(), row, row + width);
        records.push_back(row[column]);
      }
      const RecID* next = rows.data();
      // The visitor steps one row per call, so it depends on one call for each record, in the
      // given order, even for a record without partners.
      link.VisitLinked(branch, records, [&](std::span<const RecID> linked) {
        visit(next, linked);
        next += width;
      });
    }
  }

  // The records without a partner among the rows.
  std::unique_ptr<FBL_BitSet> FindLonely(OBL_Link& link, u16 branch, u32 column,
                                         const FBL_BitSet& records) {
    auto lonely = std::make_unique<FBL_BitSet>(records);
    ForEachRow(link, branch, column, [&](const RecID*, std::span<const RecID> linked) {
      for (const RecID record : linked) lonely->Remove(record);
    });
    return lonely;
  }

  OBL_DataBase& mDataBase;
  const SQL_Statement& mStatement;
  const SQL_WhereFilter& mFilter;
  std::vector<u32> mColumns;  // by entry
  u32 mJoined = 0;            // entries
  std::unique_ptr<OBL_JoinSet_Disk> mRows;
};

}  // namespace

std::unique_ptr<OBL_JoinSet_Ram> FindRows(OBL_DataBase& database, const SQL_Statement& statement,
                                          const std::vector<u32>& entries) {
  const SQL_WhereFilter filter(statement);
  const u32 width = static_cast<u32>(entries.size());
  if (statement.objects.size() == 1) {
    const FBL_BitSet& found = filter.GetRecords(0);
    std::vector<RecID> records;
    records.reserve(found.Count());
    found.ForEach([&](RecID record) { records.push_back(record); });
    return std::make_unique<OBL_JoinSet_Ram>(width, std::move(records));
  }

  Joiner joiner(database, statement, filter);
  const auto joined = joiner.Run();
  auto rows = std::make_unique<OBL_JoinSet_Ram>(width);
  std::vector<RecID> tuple(statement.objects.size());  // in the order of the entries
  std::vector<RecID> selected(width);
  joined->Rewind();
  while (const RecID* const row = joined->ReadTuple()) {
    // The columns stand in the order of joining, but the filter and the selection count by entry.
    for (u32 entry = 0; entry < tuple.size(); ++entry) tuple[entry] = row[joiner.ColumnOf(entry)];
    // Tested before the selection, because the condition may use entries that aren't selected.
    if (filter.IsMixed() && !filter.Accepts(tuple.data())) continue;
    std::transform(entries.begin(), entries.end(), selected.begin(),
                   [&](u32 entry) { return tuple[entry]; });
    // Only the last row kept is compared: 1, 3, 3 becomes 1, 3, while equal rows further apart
    // both stay. ReadTuple throws for row 0, hence the test of the count.
    if (statement.isFromDistinct && rows->Count() != 0 &&
        std::equal(selected.begin(), selected.end(), rows->ReadTuple(rows->Count()).begin())) {
      continue;
    }
    rows->AddTuple(selected);
  }
  return rows;
}
