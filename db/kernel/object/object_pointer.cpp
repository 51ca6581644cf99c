// The value file holds a u32 for each record: the number of a record of the target, or 0.
//
// Besides its row as a field it has one as a link, under the database, which tells the numbers of
// the owner and the target, and the deletion control. In the structure stream of old databases
// follow, after the owner's name: the target's name (empty for none), u16 deletion control, u16 0.
#include "db/kernel/object/object_pointer.h"

#include <deque>

#include "db/kernel/base/error.h"
#include "db/kernel/field/field_apart.h"
#include "db/kernel/field/formula.h"
#include "db/kernel/field/text_field.h"
#include "db/kernel/object/delete_records.h"
#include "db/kernel/object/object_database.h"
#include "db/kernel/object/object_items.h"

namespace {

constexpr RecID kNowhere = 0;

void Enter(OBL_BaseObject* object, OBL_Link* link) {
  // IndexOf gives 0 for a link that isn't listed; the test keeps a field whose target is its own
  // object from being listed twice.
  if (object && object->GetLinks().IndexOf(link) == 0) object->GetLinks().Append(link);
}

void Leave(OBL_BaseObject* object, OBL_Link* link) {
  if (object) object->GetLinks().Remove(object->GetLinks().IndexOf(link));
}

OBL_Link::DeletionControl ToControl(i32 stored) {
  // Any other stored number becomes kSetNull, so an unknown value leads to cleared pointers and
  // not to deleted records.
  return stored == OBL_Link::kCascade || stored == OBL_Link::kRestrict
             ? static_cast<OBL_Link::DeletionControl>(stored)
             : OBL_Link::kSetNull;
}

// Collects the records that are pointed to.
class FBL_GetPointedFormula : public FBL_ConstFormula {
 public:
  explicit FBL_GetPointedFormula(FBL_BitSet& pointed) : mPointed(pointed) {}
  void Visit(RecID /*record*/, const void* value, u32 /*length*/, bool isNull) override {
    if (!isNull) mPointed.Add(Load<u32>(value));
  }

 private:
  FBL_BitSet& mPointed;
};

// Gives each record its own target.
class PointFormula : public FBL_Formula {
 public:
  explicit PointFormula(std::vector<RecID> targets) : mTargets(std::move(targets)) {}
  void Compute(RecID record, void* value, bool& isNull) override {
    Store<u32>(value, mTargets[record]);
    isNull = false;
  }

 private:
  std::vector<RecID> mTargets;  // by record
};

}  // namespace

// Held in the properties that clones share, so a change made through the link is seen by its
// clones.
struct F_ObjectPTR::Rule : FBL_Sharable {
  OBL_BaseObject* target = nullptr;
  DeletionControl control = kSetNull;
};

// ---- Who and where

F_ObjectPTR::F_ObjectPTR(const char* name, OBL_BaseObject* target, DeletionControl control)
    : BF_TablePTR(name, kTypeObjectPtr, nullptr, 0), OBL_Link(name == nullptr) {
  if (!name) return;
  mProperties->kindObject = MakeSharable<Rule>();
  GetRule().target = target;
  GetRule().control = control;
  Enter(target, this);
}

F_ObjectPTR::~F_ObjectPTR() {
  EndLinkLookup();
  // A clone ends here, since it isn't in the objects' lists of links.
  if (!mProperties || mCloneSource != this) return;
  Leave(GetOwnerObject(), this);
  Leave(GetTarget(), this);
  if (mTable && mTable->FieldIndex(this) != 0) mTable->RemoveField(this);
}

F_ObjectPTR::Rule& F_ObjectPTR::GetRule() const {
  return static_cast<Rule&>(*mProperties->kindObject);
}

OBL_BaseObject* F_ObjectPTR::GetTarget() const {
  return GetRule().target;
}

OBL_Link::DeletionControl F_ObjectPTR::GetDeletionControl() const {
  return GetRule().control;
}

OBL_BaseObject* F_ObjectPTR::GetOwnerObject() const {
  return static_cast<OBL_BaseObject*>(mOwner);
}

void F_ObjectPTR::Attach(FBL_FieldTable* table, bool open, bool noCompile) {
  if (table && !dynamic_cast<OBL_ObjectTable*>(table)) throw xFBL_Exception(kErrorAssertionNull);
  BF_TablePTR::Attach(table, open, noCompile);
}

void F_ObjectPTR::SetOwner(FBL_FieldOwner* owner) {
  BF_TablePTR::SetOwner(owner);
  if (mCloneSource == this) Enter(GetOwnerObject(), this);
}

// A clone shares these settings, but only the field that it was made from is a link.
F_ObjectPTR* F_ObjectPTR::GetLink() {
  // A clone can be made from a clone, so the search goes back until a field is its own source.
  return mCloneSource == this ? this : static_cast<F_ObjectPTR*>(mCloneSource)->GetLink();
}

void F_ObjectPTR::SetTarget(OBL_BaseObject* target, bool store) {
  if (GetLink() != this) return GetLink()->SetTarget(target, store);
  OBL_BaseObject* const previous = GetTarget();
  if (target == previous) return;
  FBL_WholeChange change(store ? GetLinkDataBase() : nullptr);
  // The values are record numbers of the previous target and would name unrelated records in the
  // new one, so they are cleared before the change.
  if (previous) ClearAll();
  // A field that pointed to its own object stays in that object's list, where it still belongs as
  // the owner's link.
  if (previous != GetOwnerObject()) Leave(previous, this);
  GetRule().target = target;
  Enter(target, this);
  if (!store || !IsStoredLink()) return;
  GetLinkDataBase()->RunForGood([&] {
    GetLinkDataBase()->GetItemTable()->SetIntValue(OBL_Link::GetItemRow(), kItemLinkTarget,
                                                   target ? target->GetNumber() : 0);
  });
  change.Finish();
}

void F_ObjectPTR::SetDeletionControl(DeletionControl control, bool store) {
  if (GetLink() != this) return GetLink()->SetDeletionControl(control, store);
  GetRule().control = control;
  if (!store || !IsStoredLink()) return;
  FBL_WholeChange change(GetLinkDataBase());
  GetLinkDataBase()->GetItemTable()->SetIntValue(OBL_Link::GetItemRow(), kItemLinkDeletionControl,
                                                 control);
  change.Finish();
}

// ---- Stored description

bool F_ObjectPTR::IsStoredLink() const {
  const OBL_DataBase* const database = GetLinkDataBase();
  return OBL_Link::GetItemRow() != 0 && mOwner && database && database->GetItemTable() &&
         !database->IsReadOnly();
}

void F_ObjectPTR::SetName(const char* name, bool store) {
  if (GetLink() != this) return GetLink()->SetName(name, store);
  FBL_WholeChange change(store ? GetLinkDataBase() : nullptr);
  BF_TablePTR::SetName(name, store);
  if (!name || !store || !IsStoredLink()) return;
  // The name stands in two rows, the field's and the link's, and both have to get it.
  GetLinkDataBase()->GetItemTable()->SetValue(OBL_Link::GetItemRow(), kItemLinkName, name);
  change.Finish();
}

void F_ObjectPTR::Create() {
  BF_TablePTR::Create();
  SaveToSysItems();
}

void F_ObjectPTR::DeleteItems() {
  BF_TablePTR::DeleteItems();
  if (!IsStoredLink()) return;
  GetLinkDataBase()->GetItemTable()->DeleteItem(OBL_Link::GetItemRow());
  SetItemRow(0);
}

RecID F_ObjectPTR::SaveToSysItems() {
  const OBL_BaseObject* const owner = GetOwnerObject();
  // Links of system objects and temporary ones are not stored; row 0 says so.
  if (!owner || owner->IsSystemObject() || HasTemporaryOwner()) return 0;
  const RecID row = OBL_Link::SaveToSysItems();
  if (!IsStoredLink()) return row;
  FBL_ItemTable& items = *GetLinkDataBase()->GetItemTable();
  items.SetIntValue(row, kItemObjectNumber, owner->GetNumber());
  items.SetIntValue(row, kItemLinkTarget, GetTarget() ? GetTarget()->GetNumber() : 0);
  items.SetIntValue(row, kItemLinkDeletionControl, GetDeletionControl());
  return row;
}

void F_ObjectPTR::LoadFromSysItems(OBL_SysItem& items) {
  const RecID row = OBL_Link::GetItemRow();
  const i32 target = items.GetItemInt(row, kItemLinkTarget);
  GetRule().control = ToControl(items.GetItemInt(row, kItemLinkDeletionControl));
  // The target is looked up by number, so the objects must be known to the database before their
  // links are loaded.
  GetRule().target = target != 0 ? items.GetDataBase().FindBaseObjectByID(target) : nullptr;
  Enter(GetTarget(), this);
}

void F_ObjectPTR::WriteToStream(FBL_FileStream& stream) {
  OBL_Link::WriteToStream(stream);
  // ReadFromStream starts with the target's name, so its caller has to have read the owner's name
  // that is written here before it.
  stream.WriteString(mOwner ? mOwner->GetOwnerName().CString() : "");
  stream.WriteString(GetTarget() ? GetTarget()->GetName().CString() : "");
  stream.WriteU16(GetDeletionControl());
  stream.WriteU16(0);
}

void F_ObjectPTR::ReadFromStream(FBL_FileStream& stream) {
  FBL_String target;
  stream.ReadString(target);
  GetRule().control = ToControl(stream.ReadU16());
  stream.ReadU16();  // whether the field owned its target: the database owns all objects
  GetRule().target =
      target.IsEmpty() ? nullptr : GetLinkDataBase()->FindBaseObject(target.CString());
  Enter(GetTarget(), this);
}

// ---- Branches

OBL_BaseObject* F_ObjectPTR::BranchTable(u16 branch) const {
  return branch == 1 ? GetOwnerObject() : GetTarget();
}

void F_ObjectPTR::SetBranchInfo(u16 branch, BranchKind kind, DeletionControl /*control*/) {
  // The target's side can't be set: a record holds one pointer, so GetBranchInfo reports that side
  // as kOne whatever is asked for. On the owner's side kOne becomes kUnique, which lets a target
  // be pointed to by one record at most.
  if (branch != 1) return;
  if (kind == kOne) {
    SetFlag(kUnique, true);
  } else {
    ClearFlag(kUnique, true);
  }
}

void F_ObjectPTR::GetBranchInfo(u16 branch, BranchKind& kind, DeletionControl& control) const {
  kind = branch != 1 || (GetFlags() & kUnique) ? kOne : kMany;
  control = branch != 1 ? GetDeletionControl() : kSetNull;
}

// ---- Linking and looking up

bool F_ObjectPTR::AddLink(const RecID pair[2]) {
  OBL_BaseObject* const owner = GetOwnerObject();
  // pair[0] is the owner's record and pair[1] the target's. Both must exist before the value is
  // set.
  if (!owner || !GetTarget() || !GetTarget()->GetOwnTable()->GetRecordFile().GetBit(pair[1]) ||
      !owner->GoToRecord(pair[0])) {
    return false;
  }
  SetValue(&pair[1]);
  bool isStored = false;
  try {
    isStored = owner->UpdateRecord();
  } catch (const xFBL_FieldIsUnique&) {
  }
  // A refused update leaves the new value in the field, so the stored one is loaded again.
  if (!isStored) LoadRecord(pair[0]);
  return isStored;
}

void F_ObjectPTR::RemoveLink(const RecID pair[2]) {
  OBL_BaseObject* const owner = GetOwnerObject();
  // ReadPointer gives 0 for a missing record or an empty pointer, so a pair with 0 would match; it
  // is sorted out first. A record that points elsewhere is left alone.
  if (!owner || pair[1] == 0 || ReadPointer(pair[0]) != pair[1] || !owner->GoToRecord(pair[0])) {
    return;
  }
  SetValue(&kNowhere);
  owner->UpdateRecord();
}

// 0 for a record that isn't there.
RecID F_ObjectPTR::ReadPointer(RecID record) {
  RecID target = kNowhere;
  if (mTable && GetRecordFile().GetBit(record)) LoadRecord(record, &target);
  return target;
}

std::unique_ptr<FBL_BitSet> F_ObjectPTR::FindLinked() {
  // Takes the values above 0 without an upper bound, which are the records that point somewhere.
  return FindRange(&kNowhere, false, nullptr, false);
}

void F_ObjectPTR::BeginLinkLookup(u16 fromBranch) {
  EndLinkLookup();
  RequireOwnKey();
  // From the owner's side the values are read, so their file is fetched in advance; from the
  // target's side the index is searched, so it is kept open. EndLinkLookup gives both up.
  if (fromBranch == 1) {
    FBL_EmbededFile* const file = mProperties->files.values.get();
    if (file) mPrefetch.emplace(*file, 0, file->GetLength());
  } else if (GetIndex().EnsureIndexBuilt()) {
    mOpenedIndex.emplace(*GetIndex().GetFile());
  }
}

void F_ObjectPTR::EndLinkLookup() {
  mPrefetch.reset();
  mOpenedIndex.reset();
}

std::unique_ptr<FBL_ArraySet> F_ObjectPTR::LinkedRecords(u16 fromBranch, RecID record) {
  auto linked = std::make_unique<FBL_ArraySet>();
  // Searched as a value, 0 would find the records that point nowhere.
  if (record == 0) return linked;
  if (fromBranch != 1) {
    if (auto found = FindValueSorted(&record)) linked = std::move(found);
  } else if (const RecID target = ReadPointer(record); target != kNowhere) {
    linked->Append(target);
  }
  return linked;
}

void F_ObjectPTR::VisitLinked(u16 fromBranch, std::span<const RecID> records,
                              const PartnerVisitor& visit) {
  // A 0 can't go into the common search below, as it would match the records without a target, so
  // such a call takes the general way.
  const bool hasNone = std::find(records.begin(), records.end(), 0) != records.end();
  if (fromBranch == 1 || hasNone) return OBL_Link::VisitLinked(fromBranch, records, visit);
  std::vector<const void*> values;
  // A reference is needed: the addresses kept in values must be those in the span, not that of a
  // loop variable.
  for (const RecID& record : records) values.push_back(&record);
  const FBL_RecordLists pointing = FindEachValue(values);
  for (u32 i = 0; i < records.size(); ++i) visit(pointing[i]);
}

u32 F_ObjectPTR::CountLinked(u16 fromBranch, RecID record) {
  return LinkedRecords(fromBranch, record)->Count();
}

std::unique_ptr<FBL_BitSet> F_ObjectPTR::LinkedRecordSet(u16 fromBranch) {
  // From the target's side the answer is the records that point somewhere; from the owner's side
  // it is the target records that are pointed to, collected in a set sized by the target's highest
  // record number.
  if (fromBranch != 1) return FindLinked();
  auto pointed = std::make_unique<FBL_BitSet>(
      GetTarget() ? GetTarget()->GetOwnTable()->GetRecordFile().maxRecID : 0);
  RunTask(std::make_unique<FBL_UseFormula>(*this, std::make_unique<FBL_GetPointedFormula>(*pointed),
                                           mTable->GetAllRecords()));
  return pointed;
}

// ---- Deleted records

bool F_ObjectPTR::AllowsDeletion(OBL_BaseObject* table) {
  OBL_BaseObject* const owner = GetOwnerObject();
  if (table != GetTarget() || !owner || owner->GetRecordCount() == 0) return true;
  owner->RequireKey();  // whatever is to happen to those that point here
  if (GetDeletionControl() != kRestrict) return true;
  const RecID record = table->GetCurrentRecord();
  const auto pointing = LinkedRecords(2, record);
  for (const RecID other : pointing->Items()) {
    // With kRestrict, record 5 that points to itself can be deleted. If record 8 points to it as
    // well, it can't, unless 8 is under deletion too.
    const bool isItself = owner == table && other == record;
    if (!isItself && !owner->IsUnderDeletion(other)) return false;
  }
  return true;
}

bool F_ObjectPTR::AllowsDeletionOfAll(OBL_BaseObject* table) {
  const OBL_BaseObject* const owner = GetOwnerObject();
  if (table != GetTarget() || table == owner || GetDeletionControl() != kRestrict || !owner) {
    return true;
  }
  const auto pointing = FindLinked();
  for (RecID record = pointing->NextItem(0); record != 0; record = pointing->NextItem(record)) {
    if (!owner->IsUnderDeletion(record)) return false;
  }
  return true;
}

bool F_ObjectPTR::IsFollowed(u16 fromBranch) const {
  return fromBranch != 1 && GetDeletionControl() == kCascade;
}

// A record that points to a deleted one and must go as well.
struct F_ObjectPTR::Cascade {
  // Kept for each entry, as one queue serves the different links that a chain can pass through.
  F_ObjectPTR* link;
  RecID target;
  std::unique_ptr<FBL_ArraySet> pointing;
};

void F_ObjectPTR::DeleteLinked(OBL_BaseObject* table, RecID record, DeletionControl /*control*/) {
  if (table != GetTarget() || !mOwner || GetOwnerObject()->GetRecordCount() == 0) return;
  if (IsFollowed(2)) DeletePointing(record);
  if (GetDeletionControl() == kSetNull) ClearPointers(record);
}

// What these deletions lead to waits until they are done: records can hang on one another in chains
// as long as the table.
void F_ObjectPTR::DeletePointing(RecID target) {
  // Set while the outermost call is at work. Deleting records comes back here through
  // DeleteLinked, and those inner calls just add to the queue and return. With 3 pointing to 2 and
  // 2 to 1, deleting 1 queues 2, and deleting 2 queues 3, so the depth stays the same however long
  // the chain is.
  static std::deque<Cascade>* running = nullptr;
  auto pointing = LinkedRecords(2, target);
  if (pointing->IsEmpty()) return;
  if (running) {
    running->push_back({this, target, std::move(pointing)});
    return;
  }
  std::deque<Cascade> waiting;
  // The destructor resets the pointer after an exception too; otherwise running would point to a
  // queue that is gone.
  struct Run {
    explicit Run(std::deque<Cascade>& waiting) { running = &waiting; }
    ~Run() { running = nullptr; }
  } run(waiting);
  waiting.push_back({this, target, std::move(pointing)});
  while (!waiting.empty()) {
    Cascade next = std::move(waiting.front());
    waiting.pop_front();
    RunTask(std::make_unique<OBL_DeleteRecords>(*next.link->GetOwnerObject(),
                                                std::move(next.pointing)));
    // Records that the deletion left, such as locked ones, lose their pointers.
    next.link->ClearPointers(next.target);
  }
}

// Also those of locked records: the target's number will be taken again.
void F_ObjectPTR::ClearPointers(RecID target) {
  const OBL_BaseObject* const owner = GetOwnerObject();
  std::optional<FBL_FieldApart> apart;
  const auto pointing = LinkedRecords(2, target);
  for (const RecID record : pointing->Items()) {
    // A damaged index can name records that don't point there, or aren't there.
    if (owner->IsUnderDeletion(record) || ReadPointer(record) != target) continue;
    // Made for the first record that needs a change, so a call that finds nothing leaves the sort
    // helper and the dependent indexes alone.
    if (!apart) {
      apart.emplace(*this);
      GetIndex().DropSortHelper();
      mOwner->DropDependentMethodIndexes(this);
    }
    apart->GoTo(record);
    FBL_BaseField& field = **apart;
    field.SetValue(&kNowhere);
    field.StoreChange(record);
    // The field shows this record, so its value has to follow. A change that hasn't been stored
    // yet is kept.
    if (record == mCurrentRecID && !HasChanged()) LoadRecord(record);
  }
}

void F_ObjectPTR::ClearAll() {
  if (!mTable || !GetRecordFile().IsOpen() || GetRecordFile().recordCount == 0) return;
  RunTask(std::make_unique<FBL_ApplyFormula>(
      *this, std::make_unique<FBL_ReplaceFormula>(&kNowhere, sizeof kNowhere),
      mTable->GetAllRecords()));
  if (!GetRecordFile().lockFile) return;
  const auto locked = FindLinked();
  for (RecID record = locked->NextItem(0); record != 0; record = locked->NextItem(record)) {
    // One call clears the records that share this target. If locked records 4 and 9 both point to
    // 2, the call at 4 clears both; at 9 ReadPointer gives 0, for which LinkedRecords is empty.
    ClearPointers(ReadPointer(record));
  }
}

void F_ObjectPTR::DeleteAllLinked(OBL_BaseObject* table, DeletionControl /*control*/) {
  OBL_BaseObject* const owner = GetOwnerObject();
  if (table != GetTarget() || table == owner || !owner || owner->GetRecordCount() == 0) return;
  if (IsFollowed(2)) {
    auto pointing = FindLinked();
    // Emptying a table leaves the inherited parts of its records, which have to go too.
    const bool hasPartsAbove = owner->GetInheritance() == OBL_BaseObject::kOneChild;
    // Emptying the table is tried when each of its records points to the target. If a relation
    // forbids it, DeleteRecords below takes those that may go.
    if (!hasPartsAbove && pointing->Count() == owner->GetRecordCount()) {
      try {
        owner->DeleteAllRecords();
      } catch (const xOBL_RelationIsNotEmpty&) {  // some can go, and nothing has changed yet
      }
    }
    if (owner->GetRecordCount() != 0) owner->DeleteRecords(std::move(pointing));
  }
  if (GetDeletionControl() != kRestrict) ClearAll();
}

void F_ObjectPTR::Drop() {
  if (mOwner) GetOwnerObject()->DeleteField(this);
}

// ---- From a relational link

// Keys are compared as values of the foreign key: what doesn't fit there matches nothing.
void F_ObjectPTR::ConvertFromRDB(FBL_BaseField& primaryKey, FBL_BaseField& foreignKey) {
  if (!primaryKey.GetTable() || !mTable) throw xFBL_Exception(kErrorAssertionNull);
  // The foreign key must belong to the same table as this field: the records found by it are the
  // ones that get a pointer.
  if (!foreignKey.GetTable() || &foreignKey.GetRecordFile() != &GetRecordFile()) {
    throw xFBL_FieldError();
  }
  FBL_FieldApart key(primaryKey);
  const FBL_FieldApart wanted(foreignKey);
  const bool isText = dynamic_cast<BF_TEXT*>(&foreignKey) != nullptr;
  // One more than the highest number, because record numbers serve as the index and begin at 1.
  std::vector<RecID> targets(GetRecordFile().maxRecID + 1);
  auto linked = std::make_unique<FBL_BitSet>(GetRecordFile().maxRecID);
  const auto records = primaryKey.GetTable()->GetAllRecords();
  for (RecID record = records->NextItem(0); record != 0; record = records->NextItem(record)) {
    key.GoTo(record);
    wanted->AssignFromField(*key);
    const auto original = key->GetString(0xFFFF);
    const auto converted = wanted->GetString(0xFFFF);
    // The key goes into the foreign key's type and both are compared as text. If "007" came back
    // as "7" from a numeric field, it would match nothing.
    if (!original || !converted || !(*original == *converted)) continue;
    const void* const value = isText ? converted->CString() : wanted->GetValuePointer();
    const auto found = foreignKey.FindValueSorted(value);
    if (!found) continue;
    for (const RecID owner : found->Items()) {
      // If several primary records have an equal key, the last one wins.
      targets[owner] = record;
      linked->Add(owner);
    }
  }
  if (linked->IsEmpty()) return;
  // linked limits the change to the records that found a partner; the others keep their pointers.
  RunTask(std::make_unique<FBL_ApplyFormula>(*this,
                                             std::make_unique<PointFormula>(std::move(targets)),
                                             std::move(linked), "Replacing..."));
}
