// The link that a SELECT makes from two fields.
#pragma once

#include <memory>

#include "db/kernel/field/base_field.h"
#include "db/kernel/object/link.h"

// Links the records whose fields hold equal values. NULL equals nothing. Stores nothing; made for
// one statement.
class OBL_RdbRelation : public OBL_Link {
 public:
  // The fields may be ones that the tables inherit. Throws 613 for fields that can't be compared.
  OBL_RdbRelation(OBL_BaseObject* leftTable, FBL_BaseField* left, OBL_BaseObject* rightTable,
                  FBL_BaseField* right);
  ~OBL_RdbRelation() override;

  Type GetLinkType() const override { return kKeyRelation; }
  const FBL_String& GetLinkName() const override { return mName; }  // none
  u16 BranchCount() const override { return 2; }
  OBL_BaseObject* BranchTable(u16 branch) const override;
  void SetBranchInfo(u16, BranchKind, DeletionControl) override {}
  // A branch is of kind kOne when no two of its records can hold the same value.
  void GetBranchInfo(u16 branch, BranchKind& kind, DeletionControl& control) const override;

  bool AddLink(const RecID*) override { return false; }
  void RemoveLink(const RecID*) override {}
  void BeginLinkLookup(u16 fromBranch) override;
  std::unique_ptr<FBL_ArraySet> LinkedRecords(u16 fromBranch, RecID record) override;
  void EndLinkLookup() override;
  void VisitLinked(u16 fromBranch, std::span<const RecID> records,
                   const PartnerVisitor& visit) override;
  u32 CountLinked(u16 fromBranch, RecID record) override;
  std::unique_ptr<FBL_BitSet> LinkedRecordSet(u16 fromBranch) override;

  bool AllowsDeletion(OBL_BaseObject*) override { return true; }
  bool AllowsDeletionOfAll(OBL_BaseObject*) override { return true; }

 private:
  class Side;

  FBL_String mName;
  std::unique_ptr<Side> mSides[2];
  bool mHasOneOrder = true;  // both fields find the same values equal
};
