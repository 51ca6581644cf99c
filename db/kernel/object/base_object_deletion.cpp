// Deleting records of a base object, with what belongs to them in others.
#include <algorithm>
#include <list>
#include <set>

#include "base/error.h"
#include "object/base_object.h"
#include "object/delete_records.h"
#include "object/object_database.h"

// Of records of one object. The current record is the one that goes.
class OBL_BaseObject::Deletion {
 public:
  explicit Deletion(OBL_BaseObject& object) : mObject(object) {}

  // Asked with all parts that will go, before anything changes.
  bool IsAllowed() const {
    if (!mObject.mOwnTable->CanModify(mObject.GetCurrentRecord()) || !AllLinksAllowDeletion())
      return false;
    for (const auto& [object, record] : GetPartsAbove()) {
      if (!object->mOwnTable->CanModify(record)) return false;
      if (object->mLinks.IsEmpty()) continue;  // nobody to ask about its current record
      if (object->GetCurrentRecord() != record && !object->GoToRecord(record)) continue;
      if (!Deletion(*object).AllLinksAllowDeletion()) return false;
    }
    for (OBL_BaseObject* const child : mObject.mChildren) {
      const Deletion part(*child);
      if (child->mInheritance != kManyChildren || !part.FindPartOf(mObject.GetCurrentRecord())) {
        continue;
      }
      if (!part.IsAllowed()) return false;
    }
    return true;
  }

  bool IsAllowedForAll() const {
    for (OBL_Link* const link : mObject.mLinks) {
      if (!link->AllowsDeletionOfAll(&mObject)) return false;
    }
    for (OBL_BaseObject* const child : mObject.mChildren) {
      if (child->mInheritance != kNoInheritance && !Deletion(*child).IsAllowedForAll())
        return false;
    }
    return true;
  }

  // Whether records that must go with all of this object's, or change, can't be read. What goes may
  // lead on to others.
  bool LacksKeyForAll() const {
    std::set<const OBL_BaseObject*> asked;
    return LacksKeyBelow(asked);
  }

  void DeleteOwnRecord(RecID record) const {
    OBL_ObjectTable& own = *mObject.mOwnTable;
    // What the links delete can lead the tables elsewhere, and the record away.
    if (own.GetCurrentRecord() != record && !own.GoToRecord(record)) return;
    auto parts = GetPartsAbove();
    parts.insert(parts.begin(), {&mObject, record});
    std::list<Mark> marks;
    for (const auto& [object, part] : parts) marks.emplace_back(*object, part);
    for (const auto& [object, part] : parts) {
      for (OBL_Link* const link : object->mLinks) link->OnDeleteRecord(object, part);
      Deletion(*object).ReleaseParts(part);
    }
    if (own.GetCurrentRecord() != record && !own.GoToRecord(record)) return;
    own.SyncParents();

    OBL_ObjectTable* table = &own;
    for (size_t i = 0; i < parts.size(); ++i, table = table->GetParentTable()) {
      table->DeleteRecord(true);
    }
    own.SyncParents();
  }

  // Derived objects without a rule of inheritance keep their records, and so do others whose record
  // couldn't go. These lose the inherited part: another record will have its number.
  void ReleaseParts(RecID record) const {
    const RecID nowhere = 0;
    for (OBL_BaseObject* const child : mObject.mChildren) {
      if (!Deletion(*child).FindPartOf(record) ||
          child->IsUnderDeletion(child->GetCurrentRecord())) {
        continue;
      }
      child->mOwnTable->GetTablePtrField()->SetValue(&nowhere);
      child->mOwnTable->UpdateRecord(false);
      std::vector<FBL_BaseField*> lost = child->GetFields(kStoredFields);
      std::erase_if(lost,
                    [child](const auto* field) { return field->GetTable() == child->mOwnTable; });
      child->DropMethodIndexes(std::move(lost), true);
    }
  }

  // For a derived object: goes to the part that it has of a record of its parent.
  bool FindPartOf(RecID parentRecord) const {
    BF_TablePTR* const pointer = mObject.mOwnTable->GetTablePtrField();
    if (!pointer || parentRecord == 0 || mObject.GetRecordCount() == 0) return false;
    const auto found = pointer->FindValueSorted(&parentRecord);
    return found && found->Count() != 0 && mObject.mOwnTable->GoToRecord(found->Items()[0]);
  }

  // Marks a record as being deleted for a scope. Records that cascade to one another in a ring are
  // met again on the way round.
  class Mark {
   public:
    Mark(OBL_BaseObject& object, RecID record)
        : mObject(object), mRecord(object.mUnderDeletion.insert(record).second ? record : 0) {}
    Mark(const Mark&) = delete;
    Mark& operator=(const Mark&) = delete;
    ~Mark() {
      if (mRecord != 0) mObject.mUnderDeletion.erase(mRecord);
    }

   private:
    OBL_BaseObject& mObject;
    RecID mRecord;
  };

 private:
  bool LacksKeyBelow(std::set<const OBL_BaseObject*>& asked) const {
    if (mObject.GetRecordCount() == 0 || !asked.insert(&mObject).second) return false;
    const auto& children = mObject.mChildren;
    const auto& links = mObject.mLinks;
    return mObject.mKeys.LacksKey() ||
           std::any_of(
               children.begin(), children.end(),
               [&](OBL_BaseObject* child) { return Deletion(*child).LacksKeyBelow(asked); }) ||
           std::any_of(links.begin(), links.end(),
                       [&](OBL_Link* link) { return LacksKeyBehind(*link, asked); });
  }

  bool LacksKeyBehind(OBL_Link& link, std::set<const OBL_BaseObject*>& asked) const {
    for (u16 branch = 1; branch <= link.BranchCount(); ++branch) {
      OBL_BaseObject* const other = link.BranchTable(static_cast<u16>(3 - branch));
      if (link.BranchTable(branch) != &mObject || !other || other->GetRecordCount() == 0) continue;
      const bool isPointedTo = link.GetLinkType() == OBL_Link::kObjectPointer && branch == 2;
      if (isPointedTo && other->mKeys.LacksKey()) return true;
      OBL_Link::BranchKind kind = OBL_Link::kMany;
      OBL_Link::DeletionControl control = OBL_Link::kSetNull;
      link.GetBranchInfo(branch, kind, control);
      // Each object is asked once, so a link that leads no record there mustn't be the one to do
      // it.
      if (control == OBL_Link::kCascade && !asked.contains(other) &&
          !link.LinkedRecordSet(branch)->IsEmpty() && Deletion(*other).LacksKeyBelow(asked)) {
        return true;
      }
    }
    return false;
  }

  bool AllLinksAllowDeletion() const {
    for (OBL_Link* const link : mObject.mLinks) {
      if (!link->AllowsDeletion(&mObject)) return false;
    }
    return true;
  }

  // Those of the current record that go with it, as records of the objects that defined them.
  std::vector<std::pair<OBL_BaseObject*, RecID>> GetPartsAbove() const {
    std::vector<std::pair<OBL_BaseObject*, RecID>> parts;
    OBL_BaseObject* object = &mObject;
    const OBL_ObjectTable* table = mObject.mOwnTable;
    while (object->mInheritance == kOneChild && object->mParent) {
      object = object->mParent;
      table = table->GetParentTable();
      if (table->GetCurrentRecord() == 0) break;
      parts.emplace_back(object, table->GetCurrentRecord());
    }
    return parts;
  }

  OBL_BaseObject& mObject;
};

// ---- One record

bool OBL_BaseObject::DeleteRecord() {
  const RecID record = GetCurrentRecord();
  if (IsReadOnly() || record == 0 || IsUnderDeletion(record)) return false;
  const FBL_Operation operation(GetStoredDataBase());
  RequireKey();
  if (mChildKind == kOneChild) {
    for (OBL_BaseObject* const child : mChildren) {
      if (child->mInheritance != kOneChild || !Deletion(*child).FindPartOf(record)) continue;
      if (!child->DeleteRecord()) return false;
      if (!mOwnTable->NextRecord()) mOwnTable->LastRecord();
      return true;
    }
    if (mIsAbstract) throw xOBL_CorruptedChain();
  }
  if (!Deletion(*this).IsAllowed()) return false;

  const Deletion::Mark mark(*this, record);
  for (OBL_BaseObject* const child : mChildren) {
    if (child->mInheritance == kManyChildren && Deletion(*child).FindPartOf(record)) {
      child->DeleteRecord();
    }
  }
  Deletion(*this).DeleteOwnRecord(record);
  return true;
}

// ---- Many

void OBL_BaseObject::DeleteRecords(std::unique_ptr<FBL_Set> records) {
  if (!records || IsReadOnly()) return;
  const FBL_Operation operation(GetStoredDataBase());
  if (const auto* const list = dynamic_cast<const FBL_ArraySet*>(records.get())) {
    records = std::make_unique<FBL_BitSet>(mOwnTable->GetMaxRecID(), *list);
  }
  RunTask(std::make_unique<OBL_DeleteRecords>(*this, std::move(records),
                                              "Deletion of BaseObject records"));
}

bool OBL_BaseObject::StandsAlone() const {
  return mLinks.IsEmpty() && mChildren.IsEmpty() && mTables.Count() == 1 && !mIsAbstract &&
         !mOwnTable->GetTablePtrField();
}

void OBL_BaseObject::DeleteAllRecords() {
  if (IsReadOnly() || mIsEmptying) return;
  RequireKey();
  if (Deletion(*this).LacksKeyForAll()) throw xFBL_WrongEncryptionKey();
  if (!Deletion(*this).IsAllowedForAll()) throw xOBL_RelationIsNotEmpty();
  FBL_WholeChange change(GetStoredDataBase());
  RemoveAllRecords();
  change.Finish();
}

void OBL_BaseObject::RemoveAllRecords() {
  if (mIsEmptying) return;
  struct Mark {
    explicit Mark(bool& flag) : flag(flag) { flag = true; }
    ~Mark() { flag = false; }
    bool& flag;
  } mark(mIsEmptying);
  for (OBL_BaseObject* const child : mChildren) {
    if (child->mInheritance != kNoInheritance) child->RemoveAllRecords();
  }
  for (OBL_Link* const link : mLinks) link->OnDeleteAllRecords(this);
  if (!mChildren.IsEmpty() && mChildKind == kNoInheritance) {
    const auto records = GetAllRecords();
    for (RecID record = records->NextItem(0); record != 0; record = records->NextItem(record)) {
      Deletion(*this).ReleaseParts(record);
    }
  }
  FBL_DataBase* const database = GetStoredDataBase();
  if (!database) return mOwnTable->DeleteAllRecords();
  database->RunForGood([this] { mOwnTable->DeleteAllRecords(); });
}
