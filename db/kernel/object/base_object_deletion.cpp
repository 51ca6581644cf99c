// Deleting records of a base object, with what belongs to them in others.
#include <algorithm>
#include <deque>
#include <list>
#include <map>

#include "db/kernel/base/error.h"
#include "db/kernel/object/base_object.h"
#include "db/kernel/object/delete_records.h"
#include "db/kernel/object/object_database.h"

namespace {

// For a derived object: goes to the part that it has of a record of its parent.
bool GoToPart(OBL_BaseObject& object, RecID parentRecord) {
  BF_TablePTR* const pointer = object.GetOwnTable()->GetTablePtrField();
  if (!pointer || parentRecord == 0 || object.GetRecordCount() == 0) return false;
  const auto found = pointer->FindValueSorted(&parentRecord);
  return found && found->Count() != 0 && object.GoToRecord(found->Items()[0]);
}

// The parts of the current record that go with it, as records of the objects that defined them.
std::vector<std::pair<OBL_BaseObject*, RecID>> GetPartsAbove(const OBL_BaseObject& object) {
  std::vector<std::pair<OBL_BaseObject*, RecID>> parts;
  const OBL_ObjectTable* table = object.GetOwnTable();
  for (const OBL_BaseObject* part = &object;
       part->GetInheritance() == OBL_BaseObject::kOneChild && part->GetParent();
       part = part->GetParent()) {
    table = table->GetParentTable();
    if (table->GetCurrentRecord() == 0) break;
    parts.emplace_back(part->GetParent(), table->GetCurrentRecord());
  }
  return parts;
}

bool AllLinksAllowDeletion(OBL_BaseObject& object) {
  const auto& links = object.GetLinks();
  return std::all_of(links.begin(), links.end(),
                     [&](OBL_Link* link) { return link->AllowsDeletion(&object); });
}

// Asked for the current record with all parts that will go, before anything changes.
bool AllowsDeletion(OBL_BaseObject& object) {
  if (!object.GetOwnTable()->CanModify(object.GetCurrentRecord()) ||
      !AllLinksAllowDeletion(object)) {
    return false;
  }
  for (const auto& [above, record] : GetPartsAbove(object)) {
    if (!above->GetOwnTable()->CanModify(record)) return false;
    if (above->GetLinks().IsEmpty()) continue;  // nobody to ask about its current record
    if (above->GetCurrentRecord() != record && !above->GoToRecord(record)) continue;
    if (!AllLinksAllowDeletion(*above)) return false;
  }
  for (OBL_BaseObject* const child : object.GetChildren()) {
    if (child->GetInheritance() == OBL_BaseObject::kManyChildren &&
        GoToPart(*child, object.GetCurrentRecord()) && !AllowsDeletion(*child)) {
      return false;
    }
  }
  return true;
}

bool AllowsDeletionOfAll(OBL_BaseObject& object) {
  for (OBL_Link* const link : object.GetLinks()) {
    if (!link->AllowsDeletionOfAll(&object)) return false;
  }
  for (OBL_BaseObject* const child : object.GetChildren()) {
    if (child->GetInheritance() != OBL_BaseObject::kNoInheritance && !AllowsDeletionOfAll(*child)) {
      return false;
    }
  }
  return true;
}

// Follows what a deletion leads to, and looks for a key that is missing on the way: there it would
// stop, with the records before gone already.
class MissingKeySearch {
 public:
  bool FindsOne(OBL_BaseObject& object, const FBL_Set& records) {
    std::vector<RecID> first;
    const auto record = records.CreateIterator();
    for (bool more = record->First(); more; more = record->Next()) {
      first.push_back(record->Current());
    }
    AddGoing(object, first);
    while (!mWaiting.empty()) {
      const auto [next, going] = std::move(mWaiting.front());
      mWaiting.pop_front();
      if (next->GetKeys().LacksKey() || IsBeside(*next, going)) return true;
    }
    return false;
  }

 private:
  void AddGoing(OBL_BaseObject& object, std::span<const RecID> records) {
    const u32 highest = object.GetOwnTable()->GetMaxRecID();
    FBL_BitSet& going = mGoing.try_emplace(&object, highest).first->second;
    std::vector<RecID> added;
    for (const RecID record : records) {
      // A damaged index can name records that aren't there.
      if (record > highest || going.Include(record)) continue;
      going.Add(record);
      added.push_back(record);
    }
    if (!added.empty()) mWaiting.emplace_back(&object, std::move(added));
  }

  // Where a key is missing nobody can tell which records belong to these.
  bool IsBeside(OBL_BaseObject& object, const std::vector<RecID>& records) {
    for (OBL_BaseObject* const child : object.GetChildren()) {
      if (child->GetRecordCount() == 0) continue;
      if (child->GetKeys().LacksKey()) return true;
      if (child->GetInheritance() == OBL_BaseObject::kNoInheritance) continue;
      auto wholes = std::make_unique<FBL_ArraySet>();
      for (const RecID record : records) wholes->Append(record);
      const auto& tables = child->GetTables();
      const auto parts =
          child->MapToOwnTable(std::move(wholes), tables.GetItem(tables.Count() - 1));
      AddGoing(*child, parts->Items());
    }
    const auto& links = object.GetLinks();
    return std::any_of(links.begin(), links.end(),
                       [&](OBL_Link* link) { return IsBehind(*link, object, records); });
  }

  bool IsBehind(OBL_Link& link, const OBL_BaseObject& object, const std::vector<RecID>& records) {
    for (u16 branch = 1; branch <= link.BranchCount(); ++branch) {
      OBL_BaseObject* const other = link.BranchTable(static_cast<u16>(3 - branch));
      if (link.BranchTable(branch) != &object || !other || other->GetRecordCount() == 0) continue;
      const bool isPointedTo = link.GetLinkType() == OBL_Link::kObjectPointer && branch == 2;
      if (isPointedTo && other->GetKeys().LacksKey()) return true;
      OBL_Link::BranchKind kind = OBL_Link::kMany;
      OBL_Link::DeletionControl control = OBL_Link::kSetNull;
      link.GetBranchInfo(branch, kind, control);
      if (control != OBL_Link::kCascade) continue;
      std::vector<RecID> linked;
      link.VisitLinked(branch, records, [&linked](std::span<const RecID> partners) {
        linked.insert(linked.end(), partners.begin(), partners.end());
      });
      AddGoing(*other, linked);
    }
    return false;
  }

  std::map<OBL_BaseObject*, FBL_BitSet> mGoing;
  std::deque<std::pair<OBL_BaseObject*, std::vector<RecID>>> mWaiting;
};

// Stands over a whole deletion. Before anything changes it asks for the keys (326); the deletions
// that this one leads to are asked with it.
class KeysForDeletion {
 public:
  KeysForDeletion(OBL_BaseObject& object, const FBL_Set& records) : mIsFirst(!isAsked) {
    const auto& objects = object.GetDataBase().GetBaseObjects();
    const auto lacksKey = [](OBL_BaseObject* any) { return any->GetKeys().LacksKey(); };
    if (mIsFirst && std::any_of(objects.begin(), objects.end(), lacksKey) &&
        MissingKeySearch().FindsOne(object, records)) {
      throw xFBL_WrongEncryptionKey();
    }
    isAsked = true;
  }
  KeysForDeletion(const KeysForDeletion&) = delete;
  KeysForDeletion& operator=(const KeysForDeletion&) = delete;
  ~KeysForDeletion() {
    if (mIsFirst) isAsked = false;
  }

 private:
  static inline bool isAsked = false;
  const bool mIsFirst;
};

}  // namespace

// Marks a record as being deleted for a scope. Records that cascade to one another in a ring are
// met again on the way round.
class OBL_BaseObject::DeletionMark {
 public:
  DeletionMark(OBL_BaseObject& object, RecID record)
      : mObject(object), mRecord(object.mUnderDeletion.insert(record).second ? record : 0) {}
  DeletionMark(const DeletionMark&) = delete;
  DeletionMark& operator=(const DeletionMark&) = delete;
  ~DeletionMark() {
    if (mRecord != 0) mObject.mUnderDeletion.erase(mRecord);
  }

 private:
  OBL_BaseObject& mObject;
  RecID mRecord;
};

// ---- One record

bool OBL_BaseObject::DeleteRecord() {
  const RecID record = GetCurrentRecord();
  if (IsReadOnly() || record == 0 || IsUnderDeletion(record)) return false;
  const FBL_Operation operation(GetStoredDataBase());
  RequireKey();
  if (mChildKind == kOneChild) {
    for (OBL_BaseObject* const child : mChildren) {
      if (child->mInheritance != kOneChild || !GoToPart(*child, record)) continue;
      if (!child->DeleteRecord()) return false;
      if (!mOwnTable->NextRecord()) mOwnTable->LastRecord();
      return true;
    }
    if (mIsAbstract) throw xOBL_CorruptedChain();
  }
  FBL_ArraySet going(1);
  going.Append(record);
  const KeysForDeletion keys(*this, going);
  if (!AllowsDeletion(*this)) return false;

  const DeletionMark mark(*this, record);
  for (OBL_BaseObject* const child : mChildren) {
    if (child->mInheritance == kManyChildren && GoToPart(*child, record)) {
      child->DeleteRecord();
    }
  }
  DeleteOwnRecord(record);
  return true;
}

void OBL_BaseObject::DeleteOwnRecord(RecID record) {
  // What the links delete can lead the tables elsewhere, and the record away.
  if (GetCurrentRecord() != record && !GoToRecord(record)) return;
  auto parts = GetPartsAbove(*this);
  parts.insert(parts.begin(), {this, record});
  std::list<DeletionMark> marks;
  for (const auto& [object, part] : parts) marks.emplace_back(*object, part);
  for (const auto& [object, part] : parts) {
    for (OBL_Link* const link : object->mLinks) link->OnDeleteRecord(object, part);
    object->ReleaseParts(part);
  }
  if (GetCurrentRecord() != record && !GoToRecord(record)) return;
  mOwnTable->SyncParents();

  OBL_ObjectTable* table = mOwnTable;
  for (size_t i = 0; i < parts.size(); ++i, table = table->GetParentTable()) {
    table->DeleteRecord(true);
  }
  mOwnTable->SyncParents();
}

// Derived objects without a rule of inheritance keep their records, and so do others whose record
// couldn't go. These lose the inherited part: another record will have its number.
void OBL_BaseObject::ReleaseParts(RecID record) {
  const RecID nowhere = 0;
  for (OBL_BaseObject* const child : mChildren) {
    if (!GoToPart(*child, record) || child->IsUnderDeletion(child->GetCurrentRecord())) continue;
    child->mOwnTable->GetTablePtrField()->SetValue(&nowhere);
    child->mOwnTable->UpdateRecord(false);
    std::vector<FBL_BaseField*> lost = child->GetFields(kStoredFields);
    std::erase_if(lost,
                  [child](const auto* field) { return field->GetTable() == child->mOwnTable; });
    child->DropMethodIndexes(std::move(lost), true);
  }
}

// ---- Many

void OBL_BaseObject::DeleteRecords(std::unique_ptr<FBL_Set> records) {
  if (!records || IsReadOnly()) return;
  const FBL_Operation operation(GetStoredDataBase());
  if (const auto* const list = dynamic_cast<const FBL_ArraySet*>(records.get())) {
    records = std::make_unique<FBL_BitSet>(mOwnTable->GetMaxRecID(), *list);
  }
  const KeysForDeletion keys(*this, *records);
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
  const KeysForDeletion keys(*this, *GetAllRecords());
  if (!AllowsDeletionOfAll(*this)) throw xOBL_RelationIsNotEmpty();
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
      ReleaseParts(record);
    }
  }
  FBL_DataBase* const database = GetStoredDataBase();
  if (!database) return mOwnTable->DeleteAllRecords();
  database->RunForGood([this] { mOwnTable->DeleteAllRecords(); });
}
