// The field kind that points from a record to one of another base object, or of the same.
#pragma once

#include <optional>

#include "db/kernel/field/table_ptr_field.h"
#include "db/kernel/object/link.h"

// Branch 1 is the owner of the field, branch 2 the target. Unique makes the link one-to-one;
// records that point nowhere don't count for that.
//
// Pointers to a deleted record become 0 or, with kCascade, their records go too; those that may not
// go are unlinked. kRestrict keeps a record from being deleted while others point to it.
class F_ObjectPTR : public BF_TablePTR, public OBL_Link {
 public:
  // Without a name: a field for CopyProperties, which is in no list of links.
  F_ObjectPTR(const char* name, OBL_BaseObject* target, DeletionControl control);
  ~F_ObjectPTR() override;

  OBL_BaseObject* GetTarget() const;
  // Another target than before clears every pointer.
  void SetTarget(OBL_BaseObject* target, bool store);
  DeletionControl GetDeletionControl() const;
  void SetDeletionControl(DeletionControl control, bool store);

  // Points every record to the one whose primary key its foreign key holds. 303 when that isn't a
  // field of this table.
  void ConvertFromRDB(FBL_BaseField& primaryKey, FBL_BaseField& foreignKey);

  // ---- As a field
  void Attach(FBL_FieldTable* table, bool open, bool noCompile = false) override;
  void SetOwner(FBL_FieldOwner* owner) override;
  void SetName(const char* name, bool store) override;
  void Create() override;
  void DeleteItems() override;

  // ---- As a link
  Type GetLinkType() const override { return kObjectPointer; }
  const FBL_String& GetLinkName() const override { return GetName(); }
  u16 BranchCount() const override { return 2; }
  OBL_BaseObject* BranchTable(u16 branch) const override;
  void SetBranchInfo(u16 branch, BranchKind kind, DeletionControl control) override;
  void GetBranchInfo(u16 branch, BranchKind& kind, DeletionControl& control) const override;

  // These go to the owner's record.
  bool AddLink(const RecID pair[2]) override;
  void RemoveLink(const RecID pair[2]) override;

  void BeginLinkLookup(u16 fromBranch) override;
  std::unique_ptr<FBL_ArraySet> LinkedRecords(u16 fromBranch, RecID record) override;
  void EndLinkLookup() override;
  void VisitLinked(u16 fromBranch, std::span<const RecID> records,
                   const PartnerVisitor& visit) override;
  u32 CountLinked(u16 fromBranch, RecID record) override;
  std::unique_ptr<FBL_BitSet> LinkedRecordSet(u16 fromBranch) override;

  bool AllowsDeletion(OBL_BaseObject* table) override;
  bool AllowsDeletionOfAll(OBL_BaseObject* table) override;
  bool IsFollowed(u16 fromBranch) const override;
  void Drop() override;  // deletes the field

  void LoadFromSysItems(OBL_SysItem& items) override;
  RecID SaveToSysItems() override;  // nothing for fields of system tables and temporary objects
  void WriteToStream(FBL_FileStream& stream) override;
  void ReadFromStream(FBL_FileStream& stream) override;

 protected:
  void DeleteLinked(OBL_BaseObject* table, RecID record, DeletionControl control) override;
  void DeleteAllLinked(OBL_BaseObject* table, DeletionControl control) override;

 private:
  struct Rule;  // shared with the clones
  struct Cascade;

  Rule& GetRule() const;
  F_ObjectPTR* GetLink();
  OBL_BaseObject* GetOwnerObject() const;
  bool IsStoredLink() const;  // has a row that can be written

  RecID ReadPointer(RecID record);
  std::unique_ptr<FBL_BitSet> FindLinked();
  void ClearAll();
  void ClearPointers(RecID target);
  void DeletePointing(RecID target);

  std::optional<FBL_PrefetchScope> mPrefetch;  // of a run of look-ups
  std::optional<FBL_OpenedFile> mOpenedIndex;
};
