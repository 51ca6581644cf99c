/*
 * Keeps entries of one fixed size, a key and its record, sorted by key without gaps, so that an
 * entry is found by halving and its offset by multiplication. The pages come in as arguments; the
 * class itself adds just the two sizes. Find gives the place that Insert and Remove work on, so
 * the page must not change in between.
 */
#pragma once

#include "db/kernel/index/logical_page.h"

// Pages of an index with one record per key; unique_page.cpp describes the layout.
class FBL_UniquePage : public FBL_LogicalPage {
 public:
  FBL_UniquePage(const FBL_PageFile& file, FBL_IndexedField& field);

  u32 EntryCount(const FBL_PhysicalPage& page) const override;
  u32 RecordCount(const FBL_PhysicalPage& page) const override { return EntryCount(page); }
  u32 FreeSpace(const FBL_PhysicalPage& page) const override;
  u32 ReadStart(const FBL_PhysicalPage& page, u8* key, RecID& record) const override;
  void Read(const FBL_PhysicalPage& page, u32 firstEntry, u32 endEntry, FBL_PageRuns& out) override;
  // The key alone tells the entry: hasRecord is hasKey.
  Place Find(const FBL_PhysicalPage& page, const FBL_IndexItem& item) override;
  bool Insert(FBL_PhysicalPage& page, const Place& place, const FBL_IndexItem& item) override;
  void Remove(FBL_PhysicalPage& page, const Place& place) override;
  u32 Append(FBL_PhysicalPage& page, const void* key, std::span<const RecID> records) override;
  u32 RemoveRecords(FBL_PhysicalPage& page, const FBL_BitSet& records) override;
  void Split(FBL_PhysicalPage& page, FBL_PhysicalPage& upper) override;
  void MoveAllBehind(FBL_PhysicalPage& target, FBL_PhysicalPage& page) override;

 private:
  u32 OffsetOf(u32 entry) const;
  void MoveTail(FBL_PhysicalPage& page, u32 firstEntry, FBL_PhysicalPage& target);

  // Must stay declared before mEntrySize, which the constructor computes from it.
  u32 mKeySize;
  u32 mEntrySize;
};
