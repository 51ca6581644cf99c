// Deleting records of a base object, with what belongs to them in others.
#include <algorithm>
#include <list>
#include <map>

#include "db/kernel/base/error.h"
#include "db/kernel/object/base_object.h"
#include "db/kernel/object/delete_records.h"
#include "db/kernel/object/object_database.h"

namespace {

// For a derived object: the part that it has of a record of its parent, 0 when there is none.
RecID FindChildPart(OBL_BaseObject& object, RecID parentRecord) {
  BF_TablePTR* const pointer = object.GetOwnTable()->GetTablePtrField();
  if (!pointer || parentRecord == 0 || object.GetRecordCount() == 0) return 0;
  const auto found = pointer->FindValueSorted(&parentRecord);
  return found && found->Count() != 0 ? found->Items()[0] : 0;
}

bool GoToPart(OBL_BaseObject& object, RecID parentRecord) {
  const RecID part = FindChildPart(object, parentRecord);
  return part != 0 && object.GoToRecord(part);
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

// Follows the records that a deletion takes along, and asks for the keys that it will need (326):
// it would stop where one is missing, with others gone already. Records that a link protects are
// followed, too.
class KeysForDeletion {
 public:
  static void RequireFor(OBL_BaseObject& object, RecID record) {
    if (IsOneMissing(object.GetDataBase())) KeysForDeletion(nullptr).Follow(object, record);
  }

  static void RequireFor(OBL_BaseObject& object, const FBL_BitSet& records) {
    if (!IsOneMissing(object.GetDataBase())) return;
    KeysForDeletion keys(nullptr);
    records.ForEach([&](RecID record) { keys.Follow(object, record); });
  }

  // The records of an object that is emptied leave the parts that they have above.
  static void RequireForAll(OBL_BaseObject& object) {
    if (!IsOneMissing(object.GetDataBase())) return;
    KeysForDeletion keys(&object);
    keys.GetGoing(object);  // pointers are reset though there are no records
    object.GetAllRecords()->ForEach([&](RecID record) { keys.Follow(object, record); });
  }

 private:
  explicit KeysForDeletion(const OBL_BaseObject* emptied) : mEmptied(emptied) {}

  static bool IsOneMissing(OBL_DataBase& database) {
    const auto& objects = database.GetBaseObjects();
    return std::any_of(objects.begin(), objects.end(),
                       [](OBL_BaseObject* object) { return object->GetKeys().LacksKey(); });
  }

  void Follow(OBL_BaseObject& object, RecID first) {
    Add(object, first);
    while (!mWaiting.empty()) {
      const auto [next, record] = mWaiting.back();
      mWaiting.pop_back();
      AddParts(*next, record);
      for (OBL_Link* const link : next->GetLinks()) AddLinked(*link, *next, record);
    }
  }

  void Add(OBL_BaseObject& object, RecID record) {
    FBL_BitSet& going = GetGoing(object);
    // A damaged index can name records that aren't there.
    if (!object.GetOwnTable()->GetRecordFile().GetBit(record) || going.Include(record)) return;
    if (&object != mEmptied) object.RequireKey();
    going.Add(record);
    mWaiting.emplace_back(&object, record);
  }

  // The records of an object that go. Without the key of those that point there, nobody can tell
  // which of them must go or change.
  FBL_BitSet& GetGoing(OBL_BaseObject& object) {
    const auto [entry, isNew] = mGoing.try_emplace(&object, object.GetOwnTable()->GetMaxRecID());
    if (!isNew) return entry->second;
    for (OBL_Link* const link : object.GetLinks()) {
      OBL_BaseObject* const source = link->BranchTable(1);
      if (link->GetLinkType() == OBL_Link::kObjectPointer && source != &object &&
          source->GetRecordCount() != 0) {
        source->RequireKey();
      }
    }
    return entry->second;
  }

  void AddParts(OBL_BaseObject& object, RecID record) {
    OBL_BaseObject* const parent = object.GetParent();
    const bool takesPartAbove = object.GetInheritance() == OBL_BaseObject::kOneChild;
    if (parent && takesPartAbove && &object != mEmptied) {
      RecID above = 0;
      object.GetOwnTable()->GetTablePtrField()->LoadRecord(record, &above);
      Add(*parent, above);
    }
    for (OBL_BaseObject* const child : object.GetChildren()) {
      const RecID part = FindChildPart(*child, record);
      if (part == 0) continue;
      child->RequireKey();
      if (child->GetInheritance() != OBL_BaseObject::kNoInheritance) Add(*child, part);
    }
  }

  void AddLinked(OBL_Link& link, const OBL_BaseObject& object, RecID record) {
    for (u16 branch = 1; branch <= link.BranchCount(); ++branch) {
      if (link.BranchTable(branch) != &object || !link.IsFollowed(branch)) continue;
      OBL_BaseObject& other = *link.BranchTable(static_cast<u16>(3 - branch));
      if (&other == mEmptied || other.GetRecordCount() == 0) continue;
      const auto linked = link.LinkedRecords(branch, record);
      for (const RecID partner : linked->Items()) Add(other, partner);
    }
  }

  const OBL_BaseObject* const mEmptied;
  std::map<OBL_BaseObject*, FBL_BitSet> mGoing;
  std::vector<std::pair<OBL_BaseObject*, RecID>> mWaiting;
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
  if (IsReadOnly() || record == 0) return false;
  const FBL_Operation operation(GetStoredDataBase());
  RequireKeysToDelete(record);
  return RemoveRecord();
}

void OBL_BaseObject::RequireKeysToDelete(RecID record) {
  KeysForDeletion::RequireFor(*this, record);
}

bool OBL_BaseObject::RemoveRecord() {
  const RecID record = GetCurrentRecord();
  if (record == 0 || IsUnderDeletion(record)) return false;
  RequireKey();
  if (mChildKind == kOneChild) {
    for (OBL_BaseObject* const child : mChildren) {
      if (child->mInheritance != kOneChild || !GoToPart(*child, record)) continue;
      if (!child->RemoveRecord()) return false;
      if (!mOwnTable->NextRecord()) mOwnTable->LastRecord();
      return true;
    }
    if (mIsAbstract) throw xOBL_CorruptedChain();
  }
  if (!AllowsDeletion(*this)) return false;

  const DeletionMark mark(*this, record);
  for (OBL_BaseObject* const child : mChildren) {
    if (child->mInheritance == kManyChildren && GoToPart(*child, record)) {
      child->RemoveRecord();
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
  KeysForDeletion::RequireFor(*this, static_cast<const FBL_BitSet&>(*records));
  RunTask(std::make_unique<OBL_DeleteRecords>(*this, std::move(records),
                                              "Deletion of BaseObject records"));
}

bool OBL_BaseObject::StandsAlone() const {
  return mLinks.IsEmpty() && mChildren.IsEmpty() && mTables.Count() == 1 && !mIsAbstract &&
         !mOwnTable->GetTablePtrField();
}

void OBL_BaseObject::RequireKeysToEmpty() {
  KeysForDeletion::RequireForAll(*this);
}

void OBL_BaseObject::DeleteAllRecords() {
  if (IsReadOnly() || mIsEmptying) return;
  RequireKey();
  RequireKeysToEmpty();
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
    // Nobody has asked for the key of an empty one, and its new files would lack it.
    if (child->mInheritance != kNoInheritance && child->GetRecordCount() != 0) {
      child->RemoveAllRecords();
    }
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
