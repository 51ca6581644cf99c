// A table that keeps the indexes of its fields in step with their values.
#pragma once

#include <memory>
#include <vector>

#include "db/kernel/table/table.h"

// An index that can't be kept is dropped and builds itself again on its next use; only a value that
// a Unique field has already stops an operation, before anything is written (344).
class FBL_IndexedTable : public FBL_Table {
 public:
  using FBL_Table::FBL_Table;

  void OpenOrCreate() override;
  void Create() override;
  void Drop() override;
  RecID AddRecord() override;
  void UpdateRecord(bool checkLock) override;
  void DeleteRecord(bool force) override;
  void DeleteRecords(const FBL_BitSet& records) override;

  // Throws 344 when another record holds the current value of a Unique field. Whoever adds a record
  // calls it first, for every table that the record will have a part in.
  virtual void CheckUniqueBeforeAdd();
  // The same for the changed values of the current record.
  void CheckUniqueBeforeUpdate();
  // UpdateRecord without its checks, for who has made them in all tables.
  void StoreChanges();

  void VerifyIndexes();  // opens the index of every Indexed field, building it when needed
  void DropAllIndexes();
  bool DropNonUniqueIndexes();  // true when a unique one remains
  void OpenIndexes();

  // The records that satisfy the pending queries of all fields; null when there are none.
  std::unique_ptr<FBL_BitSet> FindByFieldQueries();
  std::unique_ptr<FBL_BitSet> FindByCondition(const SQL_Condition* node);

 protected:
  void CheckUniqueFrom(u16 position);  // the fields from that one on
};
