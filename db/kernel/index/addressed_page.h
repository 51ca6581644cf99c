/*
 * Keeps the records of one key as a plain ascending array on each page, without the key, since a
 * bucket holds a single one. Find yields a place that Insert or Remove then uses, and it holds
 * only until the page changes. Insert refuses when the page is full, and Append takes what fits.
 */
#pragma once

#include "db/kernel/index/logical_page.h"

// Pages of an index whose buckets are its keys; addressed_page.cpp describes the layout. A page is
// one entry.
class FBL_AdressedPage : public FBL_LogicalPage {
 public:
  using FBL_LogicalPage::FBL_LogicalPage;

  u32 EntryCount(const FBL_PhysicalPage& page) const override;
  u32 RecordCount(const FBL_PhysicalPage& page) const override;
  u32 FreeSpace(const FBL_PhysicalPage& page) const override;
  u32 ReadStart(const FBL_PhysicalPage& page, u8* key, RecID& record) const override;
  // Within a bucket all keys are equal, so the record alone gives the order.
  u64 GetRank(const FBL_IndexItem& item) const override { return item.record; }
  i32 CompareWithStart(const FBL_IndexItem& item,
                       const FBL_PageStarts::Start& start) const override;
  void Read(const FBL_PhysicalPage& page, u32 firstEntry, u32 endEntry, FBL_PageRuns& out) override;
  Place Find(const FBL_PhysicalPage& page, const FBL_IndexItem& item) override;
  bool Insert(FBL_PhysicalPage& page, const Place& place, const FBL_IndexItem& item) override;
  void Remove(FBL_PhysicalPage& page, const Place& place) override;
  u32 Append(FBL_PhysicalPage& page, const void* key, std::span<const RecID> records) override;
  u32 RemoveRecords(FBL_PhysicalPage& page, const FBL_BitSet& records) override;
  void Split(FBL_PhysicalPage& page, FBL_PhysicalPage& upper) override;
  void MoveAllBehind(FBL_PhysicalPage& target, FBL_PhysicalPage& page) override;

  // Adding, removing and moving records leave this total alone; only SetBucketTotal changes it.
  bool HasBucketTotal() const override { return true; }
  u32 GetBucketTotal(const FBL_PhysicalPage& first) const override;
  void SetBucketTotal(FBL_PhysicalPage& first, u32 total) override;

 private:
  static RecID RecordAt(const FBL_PhysicalPage& page, u32 slot);
  void MoveTail(FBL_PhysicalPage& page, u32 firstSlot, FBL_PhysicalPage& target);
};
