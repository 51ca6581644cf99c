// The link that needs no field: a relation that stores pairs of records.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "db/kernel/object/link.h"
#include "db/kernel/storage/file.h"

// Lets the kernel load the relations of databases. Once, after InitKernel.
void InitRelations();

// Stores which record of one table is linked with which of another, or of the same. A record of
// branch 2 has at most one partner when branch 1 is of kind kOne, and the other way round.
//
// Deleting a record unlinks it; with kCascade as the control of its branch its partners go too.
class OBL_BinRelation : public OBL_Link {
 public:
  explicit OBL_BinRelation(const char* name);
  ~OBL_BinRelation() override;

  Type GetLinkType() const override { return kBinaryRelation; }
  const FBL_String& GetLinkName() const override { return mName; }

  // Two branches, then OpenStorage, which throws 308 when one is missing. A third one throws 307.
  void AddBranch(OBL_BaseObject* table, BranchKind kind, DeletionControl control) override;
  void OpenStorage() override;
  u16 BranchCount() const override { return mBranchCount; }
  OBL_BaseObject* BranchTable(u16 branch) const override;
  // Throws 344, and nothing changes, when a stored pair breaks the new kind.
  void SetBranchInfo(u16 branch, BranchKind kind, DeletionControl control) override;
  void GetBranchInfo(u16 branch, BranchKind& kind, DeletionControl& control) const override;

  bool AddLink(const RecID pair[2]) override;
  void RemoveLink(const RecID pair[2]) override;
  void BeginLinkLookup(u16 fromBranch) override;
  std::unique_ptr<FBL_ArraySet> LinkedRecords(u16 fromBranch, RecID record) override;
  void EndLinkLookup() override;
  u32 CountLinked(u16 fromBranch, RecID record) override;
  std::unique_ptr<FBL_BitSet> LinkedRecordSet(u16 fromBranch) override;

  bool AllowsDeletion(OBL_BaseObject* table) override;
  bool AllowsDeletionOfAll(OBL_BaseObject* table) override;
  bool IsEmpty() override;
  void Drop() override;  // throws 551, and nothing changes, while it holds pairs

  void LoadFromSysItems(OBL_SysItem& items) override;
  RecID SaveToSysItems() override;
  void WriteToStream(FBL_FileStream& stream) override;
  void ReadFromStream(FBL_FileStream& stream) override;

 protected:
  void DeleteLinked(OBL_BaseObject* table, RecID record, DeletionControl control) override;
  void DeleteAllLinked(OBL_BaseObject* table, DeletionControl control) override;

 private:
  class Branch;

  Branch& GetBranch(u16 branch) const;
  Branch& GetOther(u16 branch) const { return GetBranch(static_cast<u16>(3 - branch)); }
  bool CanLink(const RecID pair[2]);

  using Pairs = std::vector<std::pair<RecID, RecID>>;  // {record of branch 1, record of branch 2}
  Pairs ReadPairs();
  void MakeIndex(u16 branch, BranchKind otherKind, Pairs pairs);

  FBL_String mName;
  u16 mBranchCount = 0;
  std::unique_ptr<Branch> mBranches[2];
  std::optional<FBL_OpenedFile> mOpenedIndex;  // of a run of look-ups
};
