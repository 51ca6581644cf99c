#pragma once

#include "db/kernel/index/logical_page.h"

// Pages of an index whose keys may have many records: each key once, with the number of its
// records, and the records packed at the end of the page. counted_page.cpp describes the layout.
class FBL_CountedPage : public FBL_LogicalPage {
 public:
  FBL_CountedPage(const FBL_PageFile& file, FBL_IndexedField& field);

  u32 EntryCount(const FBL_PhysicalPage& page) const override;
  u32 RecordCount(const FBL_PhysicalPage& page) const override;
  u32 FreeSpace(const FBL_PhysicalPage& page) const override;
  u32 ReadStart(const FBL_PhysicalPage& page, u8* key, RecID& record) const override;
  void Read(const FBL_PhysicalPage& page, u32 firstEntry, u32 endEntry, FBL_PageRuns& out) override;
  Place Find(const FBL_PhysicalPage& page, const FBL_IndexItem& item) override;
  bool Insert(FBL_PhysicalPage& page, const Place& place, const FBL_IndexItem& item) override;
  void Remove(FBL_PhysicalPage& page, const Place& place) override;
  u32 Append(FBL_PhysicalPage& page, const void* key, std::span<const RecID> records) override;
  u32 RemoveRecords(FBL_PhysicalPage& page, const FBL_BitSet& records) override;
  void Split(FBL_PhysicalPage& page, FBL_PhysicalPage& upper) override;
  void MoveAllBehind(FBL_PhysicalPage& target, FBL_PhysicalPage& page) override;

  bool HasGroups() const override { return true; }

 protected:
  // keyLength 0: keys begin with a byte that tells how many follow it.
  FBL_CountedPage(const FBL_PageFile& file, FBL_IndexedField& field, u32 headerSize, u32 keyLength);

  // What the header says of the entries.
  virtual u32 EntriesEnd(const FBL_PhysicalPage& page) const;
  virtual void SetEntries(FBL_PhysicalPage& /*page*/, u32 /*lastEntry*/, u32 /*end*/) {}

 private:
  struct Entry {
    u32 offset;
    u32 slot;  // of its first record
  };

  u32 KeyLength(const void* key) const {
    return mKeyLength != 0 ? mKeyLength : *static_cast<const u8*>(key) + 1u;
  }
  void Parse(const FBL_PhysicalPage& page);
  u32 KeyCount() const { return static_cast<u32>(mEntries.size()) - 1; }
  i32 CompareAt(const FBL_PhysicalPage& page, u32 offset, const FBL_IndexItem& item) const;
  void MoveTail(FBL_PhysicalPage& page, u32 firstEntry, FBL_PhysicalPage& target);
  void MoveUpperRecords(FBL_PhysicalPage& page, FBL_PhysicalPage& upper);

  const u32 mHeaderSize;
  const u32 mKeyLength;
  // The entries of the page parsed last, and one more where they end.
  std::vector<Entry> mEntries;
};
