/*
 * Holds the tuples of record numbers that a join yields, in memory or in a temporary file, and
 * sorts those in memory. The memory form is a flat vector with a movable gap of removed rows:
 * reading skips the gap, while sorting and filtering close it first, so that a row's address is a
 * plain product. Sorting reorders row indexes key by key and copies the tuples once at the end.
 * The file form uses one buffer first for writing and then for reading, and Rewind switches
 * between the two.
 */
#include "db/sql/query/join_set.h"

#include <algorithm>
#include <utility>

#include "db/kernel/base/error.h"
#include "db/kernel/storage/database.h"
#include "db/sql/query/field_order.h"

// ---- In memory

OBL_JoinSet_Ram::OBL_JoinSet_Ram(u32 width, std::vector<RecID> tuples)
    : mWidth(width), mTuples(std::move(tuples)) {}

std::span<const RecID> OBL_JoinSet_Ram::ReadTuple(u32 row) const {
  if (row == 0 || row > Count()) throw xFBL_Exception(kErrorAssertionFailed);
  // Rows behind the gap lie mGap places further on: with mGapStart 2 and mGap 3, row 2 is at place
  // 1 and row 3 at place 5.
  const u32 place = row - 1 < mGapStart ? row - 1 : row - 1 + mGap;
  return {&mTuples[size_t{place} * mWidth], mWidth};
}

void OBL_JoinSet_Ram::AddTuple(std::span<const RecID> tuple) {
  mTuples.insert(mTuples.end(), tuple.begin(), tuple.begin() + mWidth);
}

void OBL_JoinSet_Ram::RemoveTuple(u32 row) {
  if (row == 0 || row > Count()) return;
  // The gap now ends right before the row to remove, so widening it by one swallows that row.
  // Removing row 5 again and again needs no further copying.
  MoveGap(row - 1);
  ++mGap;
}

// To behind that many rows.
void OBL_JoinSet_Ram::MoveGap(u32 row) {
  const auto at = [this](u32 place) { return mTuples.begin() + size_t{place} * mWidth; };
  if (mGap == 0) {
    // Nothing has to make room.
  } else if (row < mGapStart) {
    // Source and target can overlap, so moving rows up copies from the back and moving them down
    // from the front.
    std::copy_backward(at(row), at(mGapStart), at(mGapStart + mGap));
  } else {
    std::copy(at(mGapStart + mGap), at(row + mGap), at(mGapStart));
  }
  mGapStart = row;
}

void OBL_JoinSet_Ram::CloseGap() {
  MoveGap(Count());
  // Count() still subtracts mGap here, so the gap may be reset only after the resize.
  mTuples.resize(size_t{Count()} * mWidth);
  mGapStart = mGap = 0;
}

void OBL_JoinSet_Ram::Clear() {
  mTuples = {};
  mGapStart = mGap = 0;
}

void OBL_JoinSet_Ram::KeepTuples(const FBL_BitSet& rows) {
  CloseGap();
  auto end = mTuples.begin();
  // The row numbers ascend, so end never passes the row being read and the tuples can be packed in
  // place.
  for (u32 row = rows.NextItem(0); row != 0 && row <= Count(); row = rows.NextItem(row)) {
    const auto first = mTuples.begin() + (row - 1) * mWidth;
    end = std::copy(first, first + mWidth, end);
  }
  mTuples.erase(end, mTuples.end());
}

std::unique_ptr<FBL_ArraySet> OBL_JoinSet_Ram::GetArraySet(u32 column, bool once) const {
  auto records = std::make_unique<FBL_ArraySet>(Count());
  RecID highest = 0;
  for (u32 row = 1; row <= Count(); ++row) highest = std::max(highest, ReadTuple(row)[column]);
  FBL_BitSet taken(once ? highest : 0);
  for (u32 row = 1; row <= Count(); ++row) {
    const RecID record = ReadTuple(row)[column];
    // A column with 5, 0, 3, 5 gives 5, 3, 5, and with once 5, 3.
    if (record == 0 || (once && taken.Include(record))) continue;
    taken.Add(record);
    records->Append(record);
  }
  return records;
}

// ---- Sorting

namespace {

// Sorts rows key by key. As soon as a key is applied, only runs of rows that are equal in all keys
// so far are still open.
class RowSorter {
 public:
  RowSorter(const std::vector<RecID>& tuples, u32 width)
      : mTuples(tuples), mWidth(width), mOrder(tuples.size() / width), mShared(mOrder.size()) {
    for (u32 i = 0; i < mOrder.size(); ++i) mOrder[i] = i;
  }

  // Level is the number of keys applied before. Only records in open runs are ranked, since the
  // other rows have their final place. Ties get level + 1 in mShared and the rest keep their
  // value: ranks 2, 1, 2 at level 0 become 1, 2, 2 with the shared counts 0, 0, 1.
  void Apply(const SQL_SortKey& key, u16 level) {
    mRecords.clear();
    mRecords.reserve(mOrder.size());
    ForEachRun(level, [&](u32 first, u32 end) {
      for (u32 i = first; i < end; ++i) {
        if (const RecID record = RecordOf(i, key.column)) mRecords.push_back(record);
      }
    });
    if (!std::is_sorted(mRecords.begin(), mRecords.end())) {
      std::sort(mRecords.begin(), mRecords.end());
    }
    mRecords.erase(std::unique(mRecords.begin(), mRecords.end()), mRecords.end());
    mRanks = RankRecords(*key.object, *key.field, mRecords);
    const u32 highest = mRanks.empty() ? 0 : *std::max_element(mRanks.begin(), mRanks.end());

    ForEachRun(level, [&](u32 first, u32 end) {
      mKeys.resize(end - first);
      u32 hint = 0;
      for (u32 i = first; i < end; ++i) {
        const u32 rank = RankOf(RecordOf(i, key.column), hint);
        // Mirroring the rank instead of the order leaves ties as they were. Record 0 has rank 0,
        // so it comes last when descending.
        mKeys[i - first] = {key.isAscending ? rank : highest - rank, mOrder[i]};
      }
      SortRun(highest);
      for (u32 i = first; i < end; ++i) {
        const Key& sorted = mKeys[i - first];
        mOrder[i] = sorted.row;
        if (i != first && sorted.rank == mKeys[i - first - 1].rank) mShared[i] = level + 1;
      }
    });
  }

  bool HasEqualRows(u16 level) const {
    return std::find(mShared.begin(), mShared.end(), level) != mShared.end();
  }

  std::vector<RecID> MakeTuples() const {
    std::vector<RecID> sorted(mTuples.size());
    RecID* next = sorted.data();
    for (const u32 row : mOrder) {
      const RecID* const tuple = &mTuples[size_t{row} * mWidth];
      for (u32 column = 0; column < mWidth; ++column) *next++ = tuple[column];
    }
    return sorted;
  }

  std::vector<u16> TakeShared() { return std::move(mShared); }

 private:
  struct Key {
    u32 rank;
    u32 row;
  };

  RecID RecordOf(u32 position, u32 column) const {
    return mTuples[size_t{mOrder[position]} * mWidth + column];
  }

  // The hint, where the last record stood, makes a walk in ascending order cheap.
  u32 RankOf(RecID record, u32& hint) const {
    if (record == 0) return 0;
    // Tries the last place, then the one behind it, then searches. Apply has collected each record
    // asked for, so hint stays inside mRecords.
    if (mRecords[hint] != record && (++hint == mRecords.size() || mRecords[hint] != record)) {
      const auto found = std::lower_bound(mRecords.begin(), mRecords.end(), record);
      hint = static_cast<u32>(found - mRecords.begin());
    }
    return mRanks[hint];
  }

  // Calls visit(first, end) for each run of rows that share all keys below this level.
  template <class Visit>
  void ForEachRun(u16 level, Visit visit) {
    const u32 count = static_cast<u32>(mOrder.size());
    for (u32 first = 0; first < count;) {
      u32 end = first + 1;
      while (end < count && mShared[end] == level && level != 0) ++end;
      if (level == 0) end = count;
      if (end - first > 1) visit(first, end);
      first = end;
    }
  }

  // Equal ranks keep their order.
  void SortRun(u32 highest) {
    // Counting needs a table of highest + 1 entries, too much for a small run. With a highest rank
    // of 1000, runs below 250 rows are sorted by comparison.
    if (mKeys.size() < highest / 4) {
      std::stable_sort(mKeys.begin(), mKeys.end(),
                       [](const Key& a, const Key& b) { return a.rank < b.rank; });
      return;
    }
    std::vector<u32> places(size_t{highest} + 1);
    for (const Key& key : mKeys) ++places[key.rank];
    u32 next = 0;
    // Turns the counts into the first place of each rank: 2, 0, 3 become 0, 2, 2.
    for (u32& place : places) next += std::exchange(place, next);
    mSorted.resize(mKeys.size());
    for (const Key& key : mKeys) mSorted[places[key.rank]++] = key;
    mKeys.swap(mSorted);
  }

  const std::vector<RecID>& mTuples;
  u32 mWidth;
  std::vector<u32> mOrder;   // old places from 0
  std::vector<u16> mShared;  // leading keys shared with the row before
  std::vector<RecID> mRecords;
  std::vector<u32> mRanks;  // of mRecords
  std::vector<Key> mKeys;
  std::vector<Key> mSorted;
};

}  // namespace

std::vector<u16> OBL_JoinSet_Ram::Sort(const std::vector<SQL_SortKey>& keys) {
  CloseGap();
  RowSorter sorter(mTuples, mWidth);
  u16 level = 0;
  for (const SQL_SortKey& key : keys) {
    if (level != 0 && !sorter.HasEqualRows(level)) break;
    sorter.Apply(key, level++);
  }
  // The sorter refers to mTuples, so once they are replaced only the shared counts may still be
  // taken from it.
  if (level != 0) mTuples = sorter.MakeTuples();
  return sorter.TakeShared();
}

// ---- In a file
//
// The record numbers of the tuples, one behind the other, in the machine's byte order. Small sets
// never leave the buffer.

namespace {

constexpr u16 kKindJoinSet = 0xFFFB;
constexpr u32 kBufferSize = 16384;  // record numbers

std::unique_ptr<FBL_EmbededFile> MakeFile(FBL_DataBase& database) {
  static u32 counter = 0;
  auto file = std::make_unique<FBL_EmbededFile>(*database.GetTempSpaceFile(true),
                                                FBL_FileId{++counter, kKindJoinSet, 1});
  file->Create();
  file->Open();
  return file;
}

}  // namespace

OBL_JoinSet_Disk::OBL_JoinSet_Disk(FBL_DataBase& database, u32 width)
    : mDataBase(database), mWidth(width) {
  mBuffer.reserve(kBufferSize);
}

OBL_JoinSet_Disk::~OBL_JoinSet_Disk() {
  try {
    if (mFile) {
      mFile->Close();
      mFile->Delete();
    }
  } catch (...) {  // a temporary file that stays goes when the database is next opened
  }
}

void OBL_JoinSet_Disk::AddTuple(std::span<const RecID> tuple) {
  // The buffer holds whole tuples only. With width 3 it takes 5461 of them, 16383 numbers, and the
  // next one causes a write first.
  if (mBuffer.size() + mWidth > kBufferSize) WriteBuffer();
  mBuffer.insert(mBuffer.end(), tuple.begin(), tuple.begin() + mWidth);
  ++mCount;
}

void OBL_JoinSet_Disk::WriteBuffer() {
  if (!mFile) mFile = MakeFile(mDataBase);
  if (!mBuffer.empty()) mFile->Write(mBuffer.data(), static_cast<u32>(mBuffer.size() * 4));
  mBuffer.clear();
}

void OBL_JoinSet_Disk::Rewind() {
  // Later calls find rows in the buffer that were read, and mIsReading keeps them from being
  // appended to the file again. Without a file the buffer still has all rows, and only the
  // positions go back.
  if (mFile && !mIsReading) {
    WriteBuffer();
    mIsReading = true;
  }
  if (mFile) {
    mFile->SetPosition(0);
    mBuffer.clear();
  }
  mUsed = 0;
  mNext = 0;
}

const RecID* OBL_JoinSet_Disk::ReadTuple() {
  if (mNext == mCount) return nullptr;
  // Without a file the buffer runs out just when mNext reaches mCount, so this point is reached
  // only with one. The block is rounded down to whole tuples, so that none is split between two
  // reads.
  if (mUsed == mBuffer.size()) {
    const u64 left = (mCount - mNext) * mWidth;
    mBuffer.resize(static_cast<u32>(std::min<u64>(left, kBufferSize / mWidth * mWidth)));
    mFile->Read(mBuffer.data(), static_cast<u32>(mBuffer.size() * 4));
    mUsed = 0;
  }
  const RecID* const tuple = &mBuffer[mUsed];
  mUsed += mWidth;
  ++mNext;
  return tuple;
}
