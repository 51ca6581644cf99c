// The table of a base object.
#pragma once

#include "db/kernel/field/id_field.h"
#include "db/kernel/field/table_ptr_field.h"
#include "db/kernel/table/indexed_table.h"

class OBL_BaseObject;

// A base object that inherits has one table per ancestor, the root's first, and its own last. Each
// of its records is one record in every table; the system field "TablePtr" of a table names the
// record in the table above, or 0 when that part is gone. System fields stand before all others.
//
// The tables that a base object has for its ancestors lie over the same records as the ancestors'
// own ones, and have the same fields at the same positions.
class OBL_ObjectTable : public FBL_IndexedTable {
 public:
  // Joins the owner's tables as the last one. Without an id: the owner's own table.
  explicit OBL_ObjectTable(OBL_BaseObject& owner);
  OBL_ObjectTable(OBL_BaseObject& owner, FBL_FileId recordFileId);

  void Prepare() override;  // makes the system fields
  void OpenOrCreate() override;
  RecID AddRecord() override;  // in the tables above first; in all of them or in none
  bool FirstRecord() override;
  bool LastRecord() override;
  bool NextRecord(bool tolerant = false) override;
  bool PrevRecord() override;
  bool GoToRecord(RecID record) override;
  void CheckUniqueBeforeAdd() override;  // user fields only
  u16 AddField(FBL_BaseField* field) override;
  void RemoveField(FBL_BaseField* field) override;  // from the derived objects too

  // The tables above go to the records that belong to the current one. tolerant: values that can't
  // be read are blank.
  void SyncParents(bool tolerant = false);

  OBL_BaseObject& GetOwner() const { return mOwner; }
  OBL_ObjectTable* GetParentTable() const { return mParent; }
  bool IsOwnTable() const;
  u16 SystemFieldCount() const { return mSystemFields; }
  F_ID* GetRecIDField() const { return mRecID; }
  BF_TablePTR* GetTablePtrField() const { return mTablePtr; }  // null in the root's tables

  // A table for a derived base object over the same records, with clones of the fields.
  OBL_ObjectTable* CloneFor(OBL_BaseObject& child);
  FBL_BaseField* AddCopy(FBL_BaseField& field);  // a clone of a new field of the ancestor's table
  FBL_BaseField* FindCopy(const FBL_BaseField& field) const;  // over the same values, or null

  // What a formula can read beside a field of this table: its own fields and those of the tables
  // above, "RecID" first; ignores ASCII case.
  FBL_BaseField* FindField(const char* name) const;
  RecID FindPart(RecID record, const FBL_BaseField& field) const override;

  // Replaces the field by one of another kind with the same values, converted. param: the maximum
  // length or segment size, 0 for the default. The old field is gone; on failure it stays.
  FBL_BaseField* ChangeFieldType(FBL_BaseField* field, u8 newType, u32 param);

 private:
  void AddSystemField(std::unique_ptr<FBL_BaseField> field);
  void AdoptOldPointers();
  void UndoAddition();

  OBL_BaseObject& mOwner;
  OBL_ObjectTable* mParent;
  u16 mSystemFields = 0;
  F_ID* mRecID = nullptr;
  BF_TablePTR* mTablePtr = nullptr;
};
