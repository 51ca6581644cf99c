// The index of one field: leads from values to records, in the order of the values.
#pragma once

#include <memory>
#include <span>

#include "db/kernel/base/mutex.h"
#include "db/kernel/index/index_pages.h"
#include "db/kernel/index/page_file.h"
#include "db/kernel/storage/bit_set_file.h"
#include "db/kernel/storage/record_set.h"
#include "db/kernel/storage/sort_map.h"
#include "db/kernel/storage/task.h"

class FBL_FieldSorter;
class FBL_DataBase;

// What an index asks of the field whose values are its keys. A key is the value as the field hands
// it to its index, in the machine's byte order: GetValueSize bytes, or, for the string kinds, a
// length byte and the characters. Keys that are stored lie at any address: read them with Load.
class FBL_IndexedField {
 public:
  virtual u32 GetKeyLength(const void* key) const = 0;
  virtual u32 GetMaxKeyLength() const = 0;
  virtual i32 CompareKeys(const void* a, const void* b) const = 0;  // negative, 0 or positive

  // A number that ascends with the keys, for sorting many of them. Equal keys have the same one;
  // different ones may share it.
  virtual u64 GetRank(const void* /*key*/) const { return 0; }

  // The index is cut into buckets by a byte that ascends with the keys; 0 buckets: it is not.
  virtual u16 GetBucketCount() const = 0;
  virtual u8 GetBucket(const void* key) const = 0;

  // Turns a stored key of the other byte order into one of this machine, or back, in place.
  virtual void SwapKey(void* key, bool toMachine) const = 0;

  virtual FBL_DataBase& GetIndexDataBase() const = 0;
  virtual FBL_DataBaseFile& GetRecordFile() const = 0;
  virtual FBL_CipherHandle GetIndexEncryptor() const = 0;  // those of the field's values
  virtual FBL_CipherHandle GetIndexDecryptor() const = 0;
  virtual FBL_String GetIndexName() const = 0;  // "table:field", for the task that builds it

  // Hands the keys of every live record, or of those in a set, to the sorter, one call of Add for
  // each, in ascending order of records, until the task is stopped. Leaves the field's current
  // value as it is. This is the first of the task's two equal phases: an FBL_ProgressPacer(task,
  // records, 2) tells its progress.
  virtual void CollectKeys(FBL_FieldSorter& sorter, FBL_Task& task, const FBL_BitSet* records) = 0;

  // Without, the index is the only place where its keys are. Then it is never made anew, and can
  // hold any number of them; who uses it after a crash has to check it.
  virtual bool CanCollectKeys() const { return true; }

  // The file of this index is wanted by another one: it must take another id.
  virtual void OnIdWanted() {}

  // The index file is gone. What was made from it (the map for sorting) may be as wrong as it was.
  virtual void OnIndexDeleted() {}

 protected:
  ~FBL_IndexedField() = default;
};

// Makes itself from the table's records when it is missing, and again when it doesn't account for
// as many records as the table has. Insertions and removals lock the index; searches don't.
//
// Each record is accounted for once, however many keys it has: one for most fields, one per word
// for those indexed by words, none for NULL. A record with several keys gives them in their order.
//
// An insertion or removal may be what makes the index, from the table as it is then. So the table
// adds a record first, with its value, and then inserts its keys; it removes the keys of a record
// before it changes the stored value or forgets the record. When an operation fails other than with
// 344, delete the index: its next use makes it anew.
class FBL_SecondaryIndex : public FBL_PageFile {
 public:
  enum class Kind : u8 {
    kUnique,     // one record per key
    kNotUnique,  // keys of fixed size
    kString,     // keys with a length byte
    kByte,       // the key is the bucket
  };

  // The field must outlive the index.
  FBL_SecondaryIndex(Kind kind, bool unique, u16 fieldPosition, FBL_IndexedField& field);
  FBL_SecondaryIndex(Kind kind, bool unique, FBL_FileId id, FBL_IndexedField& field);
  ~FBL_SecondaryIndex() override;

  // Before an index takes an id: one that is there and can't be made anew makes way.
  static void ClaimId(FBL_DataFile& container, FBL_FileId id);
  static bool IsSoleKeeper(const FBL_DataFile& container, FBL_FileId id);  // there is such a one
  bool IsUnique() const { return mIsUnique; }

  void Open() override;    // makes or remakes the file when needed; 371 when that doesn't help
  void Create() override;  // an empty index, in temporary space when the index file is read-only
  void Delete() override;
  bool IsEmpty() override;  // throws 370 for a length that no index has

  void Build();  // nothing when the file exists
  void Rebuild();

  using Keys = std::span<const void* const>;
  // 344 for a key that a unique index has already: then nothing has changed.
  void InsertRecord(RecID record, Keys keys);
  void InsertRecord(RecID record, const void* key) { InsertRecord(record, Keys(&key, 1)); }
  void RemoveRecord(RecID record, Keys keys);
  void RemoveRecord(RecID record, const void* key) { RemoveRecord(record, Keys(&key, 1)); }

  // Whether so many of a table's records make it worth going through the whole index, as the two
  // below do, in place of looking for the keys of each.
  static bool AreMany(u32 count, u32 recordCount) { return count >= recordCount / 64; }

  // Removes records that the index accounts for, whatever their keys.
  void RemoveRecords(const FBL_BitSet& records);
  // Records that have other values now: the field is asked for their keys. Not for unique indexes.
  // The task is the one that has changed them.
  void UpdateRecords(const FBL_BitSet& records, FBL_Task& task);

  bool ContainsValue(const void* key, u32* count = nullptr);  // count: its records
  // The record of a key of a unique index, 0 when there is none.
  RecID FindRecord(const void* key);

  // Records whose key lies between the bounds; a null bound is open. In key order, or as a bit set
  // of so many records (0: up to the table's highest).
  std::unique_ptr<FBL_BitSet> FindRange(const void* low, bool includeLow, const void* high,
                                        bool includeHigh, u32 bitCount = 0);
  std::unique_ptr<FBL_ArraySet> FindRangeSorted(const void* low, bool includeLow, const void* high,
                                                bool includeHigh);

  // Walks the keys in order from the first one not below `from` (null: from the first) as long as
  // the visitor says so. It gets a key in the machine's byte order and the key's records,
  // ascending; a key with very many records comes in several calls. It may not use this index
  // meanwhile.
  using Visitor = bool (*)(void* context, const void* key, std::span<const RecID> records);
  void VisitFrom(const void* from, Visitor visitor, void* context);
  template <class F>
  void VisitFrom(const void* from, F&& visit) {
    VisitFrom(
        from,
        [](void* context, const void* key, std::span<const RecID> records) -> bool {
          return (*static_cast<std::remove_reference_t<F>*>(context))(key, records);
        },
        &visit);
  }

  // For each of these keys, which ascend without equal ones: visit(n, records) with those that have
  // key n, ascending, if there are any; a key with very many comes in several calls. Where many
  // keys lie close together one walk finds them all.
  template <class F>
  void VisitKeys(Keys keys, F&& visit);

  // For keys that are record numbers of another table: the records whose key is in the set (which
  // gets sorted), in key order.
  std::unique_ptr<FBL_ArraySet> FindByKeySet(FBL_ArraySet& keys);
  void MapThrough(FBL_SM& from, FBL_SM& to);  // to[record] = from[key] for every entry

  // Writes the place of every record in key order into the map, counting from `first`; records with
  // equal keys share one. Entry 0 becomes 0 when the last place is the number of records, else 1.
  void FillSortKeys(FBL_SM& map, u32 first);

  u32 GetKeyCount() const { return mKeyCount; }  // records accounted for

 protected:
  void ReadHeader() override;
  void WriteHeader() override;
  void OnPageMoved(u32 from, u32 to) override { mPages.PageMoved(from, to); }
  void Reset() override;

 private:
  friend class FBL_IndexerTask;
  friend class FBL_FieldSorter;

  struct Range {
    FBL_IndexPosition from;
    FBL_IndexPosition end;
  };

  u32 RecordCount() const;  // of the table
  void TakeCiphers();
  bool Prepare(u32 expectedKeyCount);
  void Discard();
  void RebuildWhenWronglyEmpty();
  void ChangeKeyCount(i32 by);
  Range FindBounds(const void* low, bool includeLow, const void* high, bool includeHigh);
  template <class F>
  void Walk(const Range& range, F&& visit);

  FBL_IndexedField& mField;
  FBL_IndexPages mPages;
  FBL_Mutex mInsertionMutex;
  FBL_Mutex mBuildMutex;
  u32 mKeyCount = 0;
  Kind mKind;
  bool mIsUnique;
};

template <class F>
void FBL_SecondaryIndex::VisitKeys(Keys keys, F&& visit) {
  const FBL_OpenedFile opened(*this);
  RebuildWhenWronglyEmpty();
  size_t next = 0;
  bool goesOn = true;
  while (goesOn && next < keys.size()) {
    goesOn = false;
    const size_t searched = next;
    bool isFirstPage = true;
    const Range range = FindBounds(keys[next], true, nullptr, false);
    mPages.Walk(range.from, range.end, [&](const FBL_PageRuns& runs, bool) {
      if (!isFirstPage && mField.CompareKeys(runs.runs.back().key, keys[next]) < 0) {
        goesOn = true;  // by a new search
        return false;
      }
      isFirstPage = false;
      const RecID* records = runs.records.data();
      for (const FBL_PageRuns::Run& run : runs.runs) {
        i32 order = 1;
        while (next < keys.size() && (order = mField.CompareKeys(run.key, keys[next])) > 0) ++next;
        if (next == keys.size()) return false;
        if (order == 0 && run.count != 0) {
          visit(static_cast<u32>(next), std::span<const RecID>(records, run.count));
        }
        records += run.count;
      }
      return true;
    });
    if (next == searched) ++next;  // only damaged pages don't lead on
  }
}

// Sorts the keys of a whole table in memory, batch by batch, and enters them into the index that is
// being built in key order.
class FBL_FieldSorter {
 public:
  FBL_FieldSorter(FBL_SecondaryIndex& index, u32 recordCount, FBL_Task& task);
  FBL_FieldSorter(const FBL_FieldSorter&) = delete;
  FBL_FieldSorter& operator=(const FBL_FieldSorter&) = delete;
  ~FBL_FieldSorter();

  void Add(const void* key, RecID record);
  void Flush();  // after the last key

 private:
  struct Entry {
    u64 rank;
    RecID record;
    u32 key;  // its place in the chunks
  };

  u32 KeepKey(const void* key);
  const u8* KeyOf(const Entry& entry) const;
  void Sort();

  FBL_SecondaryIndex& mIndex;
  FBL_Task& mTask;
  FBL_ProgressPacer mPacer;
  std::vector<Entry> mEntries;
  std::vector<std::unique_ptr<u8[]>> mChunks;  // hold the keys of this batch
  u32 mChunkUsed = 0;                          // of the last one
  u32 mBudget;
};
