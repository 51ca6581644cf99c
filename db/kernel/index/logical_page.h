// What the pages of an index have in common, whatever their format.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "db/kernel/index/page_file.h"
#include "db/kernel/index/page_starts.h"
#include "db/kernel/storage/record_set.h"

class FBL_IndexedField;

// A key, in the machine's byte order, and one of its records.
struct FBL_IndexItem {
  const void* key;
  RecID record;
};

// Some consecutive entries of a page.
struct FBL_PageRuns {
  struct Run {
    const u8* key;  // in the machine's byte order; null when the format stores no keys
    u32 count;
  };
  std::vector<Run> runs;
  std::vector<RecID> records;  // of all runs, one after another
  std::vector<u8> keys;        // those that had to be converted

  void Clear() {
    runs.clear();
    records.clear();
    keys.clear();
  }
};

// A page format: an ordered sequence of entries, each a key and the run of its records, ascending.
// Formats read and change one page at a time; FBL_IndexPages keeps the pages in order.
//
// Pages come from files: their counts are checked against the page, and throw 370 when they can't
// be right, before anything is read or written by them.
class FBL_LogicalPage {
 public:
  static constexpr u32 kMaxKeyLength = 256;  // a length byte and 255 characters

  // Where an item stands in a page, or belongs.
  struct Place {
    u32 entry = 0;  // the first one whose key isn't less than the item's
    u32 slot = 0;   // of the record among all records of the page
    bool hasKey = false;
    bool hasRecord = false;
    bool isPastEnd = false;  // behind everything: it could stand on the next page as well
  };

  FBL_LogicalPage(const FBL_PageFile& file, FBL_IndexedField& field) : mFile(file), mField(field) {}
  virtual ~FBL_LogicalPage() = default;

  virtual u32 EntryCount(const FBL_PhysicalPage& page) const = 0;
  virtual u32 RecordCount(const FBL_PhysicalPage& page) const = 0;
  virtual u32 FreeSpace(const FBL_PhysicalPage& page) const = 0;

  // What a page starts with puts the pages of one bucket in order: its first key, in the machine's
  // byte order, or its first record where there are no keys. Returns the key's length, at most
  // kMaxKeyLength. The page must not be empty; record: 0 for a group page without records.
  virtual u32 ReadStart(const FBL_PhysicalPage& page, u8* key, RecID& record) const = 0;
  // Negative, 0 or positive.
  virtual i32 CompareWithStart(const FBL_IndexItem& item, const FBL_PageStarts::Start& start) const;

  // A number that ascends with what CompareWithStart compares. Equal ones have the same number;
  // different ones may share it.
  virtual u64 GetRank(const FBL_IndexItem& item) const;

  // Appends the entries [firstEntry, endEntry), which the page must have, to empty runs.
  virtual void Read(const FBL_PhysicalPage& page, u32 firstEntry, u32 endEntry,
                    FBL_PageRuns& out) = 0;

  // Insert and Remove take the place that Find gave last, for the same page, unchanged since.
  virtual Place Find(const FBL_PhysicalPage& page, const FBL_IndexItem& item) = 0;
  virtual bool Insert(FBL_PhysicalPage& page, const Place& place,
                      const FBL_IndexItem& item) = 0;  // false when there is no room
  virtual void Remove(FBL_PhysicalPage& page, const Place& place) = 0;

  // Puts a key behind all others of the page, with the first ones of its ascending records, as many
  // as there is room for. Returns how many.
  virtual u32 Append(FBL_PhysicalPage& page, const void* key, std::span<const RecID> records) = 0;

  // Takes the members of a set from all entries; returns how many there were.
  virtual u32 RemoveRecords(FBL_PhysicalPage& page, const FBL_BitSet& records) = 0;

  virtual void Split(FBL_PhysicalPage& page, FBL_PhysicalPage& upper) = 0;  // upper: an empty page
  virtual void MoveAllBehind(FBL_PhysicalPage& target, FBL_PhysicalPage& page) = 0;  // must fit

  // Formats with runs that may outgrow a page: then the key's records go on in a group of pages
  // that hold that key alone.
  virtual bool HasGroups() const { return false; }

  // Formats that count the records of a whole bucket on its first page.
  virtual bool HasBucketTotal() const { return false; }
  virtual u32 GetBucketTotal(const FBL_PhysicalPage& /*first*/) const { return 0; }
  virtual void SetBucketTotal(FBL_PhysicalPage& /*first*/, u32 /*total*/) {}

 protected:
  i32 CompareKeys(const void* key, const FBL_PhysicalPage& page, const u8* storedKey,
                  u32 length) const;
  u32 LoadKey(u8* out, const u8* storedKey, u32 length) const;  // returns the length
  void StoreKey(u8* out, const void* key, u32 length) const;
  void AppendRun(FBL_PageRuns& out, const u8* storedKey, u32 length, u32 count) const;

  const FBL_PageFile& mFile;
  FBL_IndexedField& mField;
};

// The first of `count` ascending records, given by record(i), that isn't less than this one.
template <class F>
u32 FindRecord(u32 count, RecID record, F&& recordAt) {
  u32 low = 0;
  u32 high = count;
  while (low < high) {
    const u32 middle = (low + high) / 2;
    if (recordAt(middle) < record) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}
