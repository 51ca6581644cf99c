// The pairs {l, r} of a relation are kept twice, in the format of the indexes of fields
// (db/kernel/index/secondary_index.cpp): under key l with record r in the index of branch 1, and
// under key r with record l in that of branch 2. Keys are record numbers.
//
// The two files have the id of a field index of their branch's table, at position 12 for branch 1
// and 21 for branch 2. Where that belongs to a field or to another relation they have one of their
// own: {row of the relation's item, kKindIndex, 0xFFF1 or 0xFFF2}.
//
// Below the row of the link stands one "LinkBranch" item for each branch, with the name of its
// table, its kind and its deletion control. In the structure stream of old databases follow after
// the name:
//
//   u16 number of branches, then for each: the table's name, u16 kind, u16 deletion control
#include "db/sql/query/relation.h"

#include <algorithm>
#include <deque>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/error.h"
#include "db/kernel/object/object_database.h"

namespace {

enum BranchItem : i32 {
  kItemBranchTable = -500,
  kItemBranchKind = -501,
  kItemBranchControl = -502,
};

constexpr u32 kMaxNameLength = 255;
constexpr u16 kFieldPositions[] = {12, 21};
constexpr u16 kOwnPosition = 0xFFF1;
constexpr u16 kRebuiltKind = kKindIndex | 0x8000;  // of an index that isn't complete yet

u16 PositionOf(u16 branch) {
  return kFieldPositions[branch - 1];
}

OBL_Link::BranchKind ToKind(i32 stored) {
  return stored == OBL_Link::kOne ? OBL_Link::kOne : OBL_Link::kMany;
}

OBL_BaseObject* RequireTable(const OBL_DataBase& database, const FBL_String& name) {
  OBL_BaseObject* const table = database.FindBaseObject(name.CString());
  if (!table) throw xFBL_Exception(kErrorAssertionNull);
  return table;
}

}  // namespace

void InitRelations() {
  RelationMaker = [](const char* name) -> OBL_Link* { return new OBL_BinRelation(name); };
}

// One side, and the index from its records to those of the other one.
class OBL_BinRelation::Branch : public FBL_IndexedField {
 public:
  Branch(const OBL_BinRelation& relation, u16 number, OBL_BaseObject* table, BranchKind kind,
         DeletionControl control)
      : table(table), kind(kind), control(control), mRelation(relation), mNumber(number) {}

  // ---- The index
  FBL_FileId FieldId() const {
    return {GetRecordFile().GetId().word, kKindIndex, PositionOf(mNumber)};
  }
  FBL_FileId OwnId() const {
    const RecID row = mRelation.GetItemRow();
    return {row != 0 ? row : GetRecordFile().GetId().word, kKindIndex,
            static_cast<u16>(kOwnPosition + mNumber - 1)};
  }

  std::unique_ptr<FBL_SecondaryIndex> NewIndex(FBL_FileId id, BranchKind otherKind) {
    const bool isUnique = otherKind == kOne;
    return std::make_unique<FBL_SecondaryIndex>(
        isUnique ? FBL_SecondaryIndex::Kind::kUnique : FBL_SecondaryIndex::Kind::kNotUnique,
        isUnique, id, *this);
  }

  std::unique_ptr<FBL_ArraySet> Find(RecID record) {
    return index->FindRangeSorted(&record, true, &record, true);
  }
  u32 CountOf(RecID record) {
    u32 count = 0;
    index->ContainsValue(&record, &count);
    return count;
  }

  // ---- What the index asks
  u32 GetKeyLength(const void*) const override { return sizeof(RecID); }
  u32 GetMaxKeyLength() const override { return sizeof(RecID); }
  i32 CompareKeys(const void* a, const void* b) const override {
    const RecID first = Load<RecID>(a);
    const RecID second = Load<RecID>(b);
    return (first > second) - (first < second);
  }
  u16 GetBucketCount() const override { return 0; }
  u8 GetBucket(const void*) const override { return 0; }
  void SwapKey(void* key, bool) const override { SwapBytes4(key); }
  FBL_DataBase& GetIndexDataBase() const override { return table->GetDataBase(); }
  FBL_DataBaseFile& GetRecordFile() const override { return table->GetOwnTable()->GetRecordFile(); }
  FBL_CipherHandle GetIndexEncryptor() const override { return nullptr; }
  FBL_CipherHandle GetIndexDecryptor() const override { return nullptr; }
  FBL_String GetIndexName() const override { return mRelation.GetLinkName(); }
  void CollectKeys(FBL_FieldSorter&, FBL_Task&, const FBL_BitSet*) override {}
  bool CanCollectKeys() const override { return false; }
  void OnIdWanted() override { index->ChangeId(OwnId()); }

  OBL_BaseObject* const table;
  BranchKind kind;
  DeletionControl control;
  std::unique_ptr<FBL_SecondaryIndex> index;

 private:
  const OBL_BinRelation& mRelation;
  u16 mNumber;
};

OBL_BinRelation::OBL_BinRelation(const char* name) : OBL_Link(false), mName(name) {}

OBL_BinRelation::~OBL_BinRelation() {
  for (const auto& branch : mBranches) {
    if (!branch) continue;
    FBL_Array<OBL_Link*>& links = branch->table->GetLinks();
    links.Remove(links.IndexOf(this));
  }
}

// ---- Branches

OBL_BinRelation::Branch& OBL_BinRelation::GetBranch(u16 branch) const {
  if (branch == 0 || branch > mBranchCount) throw xFBL_Exception(kErrorAssertionNull);
  return *mBranches[branch - 1];
}

OBL_BaseObject* OBL_BinRelation::BranchTable(u16 branch) const {
  return branch != 0 && branch <= mBranchCount ? mBranches[branch - 1]->table : nullptr;
}

void OBL_BinRelation::AddBranch(OBL_BaseObject* table, BranchKind kind, DeletionControl control) {
  if (!table) throw xFBL_Exception(kErrorAssertionNull);
  if (mBranchCount == 2) throw xFBL_Exception(kErrorAssertionFailed);
  mBranches[mBranchCount] =
      std::make_unique<Branch>(*this, static_cast<u16>(mBranchCount + 1), table, kind, control);
  ++mBranchCount;
  if (table->GetLinks().IndexOf(this) == 0) table->GetLinks().Append(this);
}

void OBL_BinRelation::GetBranchInfo(u16 branch, BranchKind& kind, DeletionControl& control) const {
  if (branch == 0 || branch > mBranchCount) return;
  kind = mBranches[branch - 1]->kind;
  control = mBranches[branch - 1]->control;
}

void OBL_BinRelation::SetBranchInfo(u16 branch, BranchKind kind, DeletionControl control) {
  if (branch == 0 || branch > mBranchCount) return;
  Branch& changed = GetBranch(branch);
  if (changed.kind != kind) {
    if (mBranchCount == 2 && GetOther(branch).index) {
      MakeIndex(static_cast<u16>(3 - branch), kind, ReadPairs());
    }
    changed.kind = kind;
  }
  changed.control = control;
}

// ---- The pairs

void OBL_BinRelation::OpenStorage() {
  if (mBranchCount != 2) throw xFBL_Exception(kErrorAssertionNull);
  bool isDoubtful = false;
  u32 present = 0;
  for (u16 number = 1; number <= 2; ++number) {
    Branch& branch = GetBranch(number);
    if (branch.index) return;
    FBL_DataFile& container = *branch.GetIndexDataBase().GetTempSpaceFile(false);
    const FBL_BaseField* const field =
        branch.table->GetOwnTable()->GetFields().GetItem(PositionOf(number));
    const bool isTaken = (field && (field->GetFlags() & kIndexed)) ||
                         FBL_SecondaryIndex::IsSoleKeeper(container, branch.FieldId());
    const bool isMoved = container.GetFilesTable().FindIndex(branch.OwnId()) >= 0;
    branch.index = branch.NewIndex(isMoved || isTaken ? branch.OwnId() : branch.FieldId(),
                                   GetOther(number).kind);
    isDoubtful |= container.TakeDoubtful(branch.index->GetId());
    present += branch.index->Exists();
  }
  if (present == 0) {
    for (const auto& branch : mBranches) branch->index->Create();
  } else if (present == 1 || isDoubtful) {
    // After a crash one of them can lack pairs that the other one has.
    const Pairs pairs = ReadPairs();
    for (u16 number = 1; number <= 2; ++number) MakeIndex(number, GetOther(number).kind, pairs);
  }
}

// Those in either index whose records exist, as far as their kinds allow. A damaged index gives
// what can still be read.
OBL_BinRelation::Pairs OBL_BinRelation::ReadPairs() {
  Pairs pairs;
  for (u16 number = 1; number <= 2; ++number) {
    FBL_SecondaryIndex& index = *GetBranch(number).index;
    try {
      if (!index.Exists()) continue;
      index.VisitFrom(nullptr, [&](const void* key, std::span<const RecID> records) {
        for (const RecID record : records) {
          const RecID own = Load<RecID>(key);
          pairs.emplace_back(number == 1 ? own : record, number == 1 ? record : own);
        }
        return true;
      });
    } catch (const xFBL_Exception&) {
    }
  }
  std::sort(pairs.begin(), pairs.end());
  pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());
  const auto isGone = [this](const std::pair<RecID, RecID>& pair) {
    return !GetBranch(1).GetRecordFile().GetBit(pair.first) ||
           !GetBranch(2).GetRecordFile().GetBit(pair.second);
  };
  std::erase_if(pairs, isGone);
  return pairs;
}

// Replaces the index of a branch by one with these pairs. It is built beside the old one, which
// stays when that fails.
void OBL_BinRelation::MakeIndex(u16 branch, BranchKind otherKind, Pairs pairs) {
  Branch& side = GetBranch(branch);
  const FBL_FileId id = side.index->GetId();
  auto made = side.NewIndex({id.word, kRebuiltKind, id.position}, otherKind);
  made->Create();
  try {
    if (branch == 2) {
      for (auto& [left, right] : pairs) std::swap(left, right);
      std::sort(pairs.begin(), pairs.end());
    }
    FBL_OpenedFile opened(*made);
    for (const auto& [key, record] : pairs) made->InsertRecord(record, &key);
    opened.Close();
    if (side.index->Exists()) {
      made->ReplaceFile(*side.index);
    } else {
      made->ChangeId(id);
    }
  } catch (...) {
    if (made->GetId().kind == kRebuiltKind) made->Delete();
    throw;
  }
  side.index = std::move(made);
}

bool OBL_BinRelation::CanLink(const RecID pair[2]) {
  Branch& left = GetBranch(1);
  Branch& right = GetBranch(2);
  if (!left.GetRecordFile().GetBit(pair[0]) || !right.GetRecordFile().GetBit(pair[1])) return false;
  const u32 ofLeft = left.CountOf(pair[0]);
  const u32 ofRight = right.CountOf(pair[1]);
  if (left.kind == kOne && ofRight != 0) return false;
  if (right.kind == kOne && ofLeft != 0) return false;
  if (ofLeft == 0 || ofRight == 0) return true;
  return ofLeft <= ofRight ? !left.Find(pair[0])->Include(pair[1])
                           : !right.Find(pair[1])->Include(pair[0]);
}

bool OBL_BinRelation::AddLink(const RecID pair[2]) {
  if (!CanLink(pair)) return false;
  GetBranch(1).index->InsertRecord(pair[1], &pair[0]);
  try {
    GetBranch(2).index->InsertRecord(pair[0], &pair[1]);
  } catch (...) {
    GetBranch(1).index->RemoveRecord(pair[1], &pair[0]);
    throw;
  }
  return true;
}

// An index with unique keys would remove any record's.
void OBL_BinRelation::RemoveLink(const RecID pair[2]) {
  if (!GetBranch(1).Find(pair[0])->Include(pair[1])) return;
  GetBranch(1).index->RemoveRecord(pair[1], &pair[0]);
  GetBranch(2).index->RemoveRecord(pair[0], &pair[1]);
}

bool OBL_BinRelation::IsEmpty() {
  if (mBranchCount == 0 || !GetBranch(1).index) return true;
  bool isEmpty = true;
  GetBranch(1).index->VisitFrom(nullptr, [&](const void*, std::span<const RecID>) {
    isEmpty = false;
    return false;
  });
  return isEmpty;
}

void OBL_BinRelation::Drop() {
  if (!IsEmpty()) throw xOBL_RelationIsNotEmpty();
  for (const auto& branch : mBranches) {
    if (branch && branch->index) branch->index->Delete();
  }
  FBL_ItemTable* const items = GetLinkDataBase() ? GetLinkDataBase()->GetItemTable() : nullptr;
  if (items && GetItemRow() != 0 && !GetLinkDataBase()->IsReadOnly()) {
    items->DeleteItem(GetItemRow());
  }
  delete this;
}

// ---- Looking up. The indexes stay open between Begin and End.

void OBL_BinRelation::BeginLinkLookup(u16 fromBranch) {
  EndLinkLookup();
  mOpenedIndex.emplace(*GetBranch(fromBranch).index);
}

void OBL_BinRelation::EndLinkLookup() {
  mOpenedIndex.reset();
}

std::unique_ptr<FBL_ArraySet> OBL_BinRelation::LinkedRecords(u16 fromBranch, RecID record) {
  if (record == 0) return std::make_unique<FBL_ArraySet>();
  return GetBranch(fromBranch).Find(record);
}

u32 OBL_BinRelation::CountLinked(u16 fromBranch, RecID record) {
  return record != 0 ? GetBranch(fromBranch).CountOf(record) : 0;
}

std::unique_ptr<FBL_BitSet> OBL_BinRelation::LinkedRecordSet(u16 fromBranch) {
  const RecID highest = GetOther(fromBranch).GetRecordFile().maxRecID;
  if (highest == 0) return std::make_unique<FBL_BitSet>(0);
  return GetBranch(fromBranch).index->FindRange(nullptr, false, nullptr, false, highest);
}

// ---- Deleted records

bool OBL_BinRelation::AllowsDeletion(OBL_BaseObject*) {
  return true;
}

bool OBL_BinRelation::AllowsDeletionOfAll(OBL_BaseObject*) {
  return true;
}

// A table can be on both sides. What is deleted for a record waits until the deletion that led to
// it is done: records can hang on one another in chains as long as the table.
void OBL_BinRelation::DeleteLinked(OBL_BaseObject* table, RecID record,
                                   DeletionControl /*control*/) {
  using Partner = std::pair<OBL_BaseObject*, RecID>;
  static std::deque<Partner>* running = nullptr;
  std::deque<Partner> waiting;
  std::deque<Partner>& partners = running ? *running : waiting;
  for (u16 number = 1; number <= 2; ++number) {
    Branch& branch = GetBranch(number);
    if (branch.table != table) continue;
    const auto linked = branch.Find(record);
    for (const RecID other : linked->Items()) {
      const RecID pair[2] = {number == 1 ? record : other, number == 1 ? other : record};
      RemoveLink(pair);
      if (IsFollowed(number)) partners.emplace_back(GetOther(number).table, other);
    }
  }
  if (running || waiting.empty()) return;

  struct Run {
    explicit Run(std::deque<Partner>& waiting) { running = &waiting; }
    ~Run() { running = nullptr; }
  } run(waiting);
  while (!waiting.empty()) {
    const auto [other, partner] = waiting.front();
    waiting.pop_front();
    if (!other->IsUnderDeletion(partner) && other->GoToRecord(partner)) other->RemoveRecord();
  }
}

// Every pair has a record of the table.
void OBL_BinRelation::DeleteAllLinked(OBL_BaseObject* table, DeletionControl /*control*/) {
  std::vector<std::pair<OBL_BaseObject*, std::unique_ptr<FBL_BitSet>>> partners;
  for (u16 number = 1; number <= 2; ++number) {
    const Branch& branch = GetBranch(number);
    OBL_BaseObject* const other = GetOther(number).table;
    if (branch.table == table && other != table && IsFollowed(number)) {
      partners.emplace_back(other, LinkedRecordSet(number));
    }
  }
  for (const auto& branch : mBranches) {
    branch->index->Delete();
    branch->index->Create();
  }
  for (auto& [other, records] : partners) other->DeleteRecords(std::move(records));
}

// ---- Stored description

void OBL_BinRelation::LoadFromSysItems(OBL_SysItem& items) {
  const auto rows = items.FindItems(GetItemRow(), kItemLinkBranch);
  for (RecID row = rows ? rows->NextItem(0) : 0; row != 0; row = rows->NextItem(row)) {
    AddBranch(RequireTable(*GetLinkDataBase(), items.GetItemValue(row, kItemBranchTable)),
              ToKind(items.GetItemInt(row, kItemBranchKind)),
              static_cast<DeletionControl>(items.GetItemInt(row, kItemBranchControl)));
  }
}

RecID OBL_BinRelation::SaveToSysItems() {
  const RecID row = OBL_Link::SaveToSysItems();
  OBL_SysItem* const items = GetLinkDataBase() ? GetLinkDataBase()->GetSysItems() : nullptr;
  if (!items || row == 0 || GetLinkDataBase()->IsReadOnly()) return row;
  const auto rows = items->FindItems(row, kItemLinkBranch);
  RecID branchRow = 0;
  for (const auto& branch : mBranches) {
    if (!branch) break;
    if (rows) branchRow = rows->NextItem(branchRow);
    const RecID target = rows && branchRow != 0 ? branchRow : items->AddItem(row, kItemLinkBranch);
    items->SetValue(target, kItemBranchTable, branch->table->GetName().CString());
    items->SetIntValue(target, kItemBranchKind, branch->kind);
    items->SetIntValue(target, kItemBranchControl, branch->control);
    // An id of its own is known only now.
    if (branch->index && branch->index->GetId() != branch->FieldId()) {
      branch->index->ChangeId(branch->OwnId());
    }
  }
  return row;
}

void OBL_BinRelation::WriteToStream(FBL_FileStream& stream) {
  OBL_Link::WriteToStream(stream);
  stream.WriteU16(mBranchCount);
  for (const auto& branch : mBranches) {
    if (!branch) break;
    stream.WriteString(branch->table->GetName().CString());
    stream.WriteU16(branch->kind);
    stream.WriteU16(branch->control);
  }
}

void OBL_BinRelation::ReadFromStream(FBL_FileStream& stream) {
  for (u16 left = stream.ReadU16(); left != 0; --left) {
    FBL_String name;
    stream.ReadString(name);
    if (name.Length() > kMaxNameLength) throw xFBL_Exception(kErrorAssertionFailed);
    const BranchKind kind = ToKind(stream.ReadU16());
    const u8 control = static_cast<u8>(stream.ReadU16());
    AddBranch(RequireTable(*GetLinkDataBase(), name), kind, static_cast<DeletionControl>(control));
  }
}
