// What joins records of base objects: pointer fields and relations.
#pragma once

#include <functional>
#include <memory>

#include "db/kernel/base/string.h"
#include "db/kernel/storage/embedded_file.h"
#include "db/kernel/storage/record_set.h"

class OBL_BaseObject;
class OBL_DataBase;
class OBL_SysItem;

// A link has branches, numbered from 1: the base objects that it joins. Two branches may be the
// same base object; look-ups therefore take the branch that they start from.
//
// It stands in its database's list of links as long as it lives, unless it is detached, and in
// those of the base objects that it joins.
class OBL_Link {
 public:
  enum Type : u8 { kObjectPointer = 0, kBinaryRelation = 1, kKeyRelation = 2 };
  enum BranchKind : u16 { kMany = 0, kOne = 1 };
  enum DeletionControl : u8 { kSetNull = 0, kCascade = 1, kRestrict = 2 };

  OBL_Link(const OBL_Link&) = delete;
  OBL_Link& operator=(const OBL_Link&) = delete;
  virtual ~OBL_Link();

  virtual void OpenStorage() {}  // after the link has been loaded
  virtual Type GetLinkType() const = 0;
  virtual const FBL_String& GetLinkName() const = 0;

  virtual u16 BranchCount() const = 0;
  virtual OBL_BaseObject* BranchTable(u16 branch) const = 0;
  virtual void SetBranchInfo(u16 branch, BranchKind kind, DeletionControl control) = 0;
  virtual void GetBranchInfo(u16 branch, BranchKind& kind, DeletionControl& control) const = 0;
  virtual void AddBranch(OBL_BaseObject*, BranchKind, DeletionControl) {
  }  // where they aren't fixed

  // The first branch of that base object from this one up, 0 when there is none.
  u16 FindBranch(const OBL_BaseObject* table, u16 from = 1) const;
  bool HasManyBranch() const;
  // For the same base object twice: whether it has two branches.
  bool AreLinked(const OBL_BaseObject* a, const OBL_BaseObject* b) const;

  // {record of branch 1, record of branch 2}. False, and nothing changed, when the branch kinds
  // don't allow the link.
  virtual bool AddLink(const RecID pair[2]) = 0;
  virtual void RemoveLink(const RecID pair[2]) = 0;

  // Many look-ups from one branch stand between Begin and End. The records of the other branch that
  // are linked with this one; none for record 0.
  virtual void BeginLinkLookup(u16 fromBranch) = 0;
  virtual std::unique_ptr<FBL_ArraySet> LinkedRecords(u16 fromBranch, RecID record) = 0;
  virtual void EndLinkLookup() = 0;
  // The same for many records: calls visit for each, in their order.
  using PartnerVisitor = std::function<void(std::span<const RecID> partners)>;
  virtual void VisitLinked(u16 fromBranch, std::span<const RecID> records,
                           const PartnerVisitor& visit);
  virtual u32 CountLinked(u16 fromBranch, RecID record) = 0;
  // The records of the other branch that are linked with any record of this one.
  virtual std::unique_ptr<FBL_BitSet> LinkedRecordSet(u16 fromBranch) = 0;

  // Whether the base object's current record may be deleted, and all records at once.
  virtual bool AllowsDeletion(OBL_BaseObject* table) = 0;
  virtual bool AllowsDeletionOfAll(OBL_BaseObject* table) = 0;
  virtual bool IsEmpty() { return true; }  // a relation that holds pairs refuses to be dropped
  virtual void Drop() { delete this; }     // with what it has stored; this pointer is dead then
  // Whether the deletion of a record of this branch takes those along that are linked with it.
  virtual bool IsFollowed(u16 fromBranch) const;
  // Told before the records go. Clears or deletes what is linked with them.
  void OnDeleteRecord(OBL_BaseObject* table, RecID record);
  void OnDeleteAllRecords(OBL_BaseObject* table);

  RecID GetItemRow() const { return mItemRow; }
  void SetItemRow(RecID row) { mItemRow = row; }
  virtual void LoadFromSysItems(OBL_SysItem&) {}
  virtual RecID SaveToSysItems();
  virtual void WriteToStream(FBL_FileStream& stream);
  virtual void ReadFromStream(FBL_FileStream&) {}

  OBL_DataBase* GetLinkDataBase() const { return mDataBase; }

 protected:
  explicit OBL_Link(bool detached);  // belongs to CurrentDataBase

  virtual void DeleteLinked(OBL_BaseObject*, RecID, DeletionControl) {}
  virtual void DeleteAllLinked(OBL_BaseObject*, DeletionControl) {}

 private:
  OBL_DataBase* mDataBase;
  RecID mItemRow = 0;  // 0 until the link is stored
  bool mIsDetached;
};

// The items that describe a link, below its own row. The kinds add their own; an object pointer
// names its owner by kItemObjectNumber.
enum OBL_LinkItem : i32 {
  kItemLinkName = -400,
  kItemLinkType = -401,
  kItemLinkTarget = -402,  // the target's number; 0 for none
  kItemLinkDeletionControl = -403,
};

// Rebuild a link from its item row, or from the stream of an old database. A pointer field exists
// already and is found; null for items of an unknown type, 308 for a stream that names none.
OBL_Link* LoadLink(OBL_SysItem& items, RecID row);
OBL_Link* ReadLink(FBL_FileStream& stream);

// Relations stand on the layer above and register how they are made.
using OBL_RelationMaker = OBL_Link* (*)(const char* name);
extern OBL_RelationMaker RelationMaker;
