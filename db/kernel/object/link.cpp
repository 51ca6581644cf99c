// A link in the structure stream of an old database:
//
//   type   u8
//   name   u32 length and the characters, at most 255
//   then what the kind adds; an object pointer first the name of its owner, likewise
#include "db/kernel/object/link.h"

#include "db/kernel/base/error.h"
#include "db/kernel/object/object_database.h"
#include "db/kernel/object/object_items.h"
#include "db/kernel/object/object_pointer.h"

// Stays null until the layer above sets it. Until then LoadLink skips the relations it meets and
// ReadLink throws on them.
OBL_RelationMaker RelationMaker = nullptr;

namespace {

constexpr u32 kMaxNameLength = 255;

// It exists since its base object has been loaded. Other objects' pointers to that one can have the
// same name.
F_ObjectPTR* FindPointer(const OBL_BaseObject* owner, const FBL_String& name) {
  if (!owner) return nullptr;
  for (OBL_Link* const link : const_cast<OBL_BaseObject*>(owner)->GetLinks()) {
    auto* const pointer = dynamic_cast<F_ObjectPTR*>(link);
    if (pointer && pointer->GetOwner() == owner && pointer->GetName() == name) return pointer;
  }
  return nullptr;
}

OBL_Link* MakeRelation(const FBL_String& name) {
  return RelationMaker ? RelationMaker(name.CString()) : nullptr;
}

}  // namespace

// The database is remembered here, so the destructor takes the link out of the same list even if
// CurrentDataBase has changed since.
OBL_Link::OBL_Link(bool detached) : mDataBase(CurrentDataBase), mIsDetached(detached) {
  if (!mIsDetached && mDataBase) mDataBase->GetLinks().Append(this);
}

OBL_Link::~OBL_Link() {
  if (mIsDetached || !mDataBase) return;
  FBL_Array<OBL_Link*>& links = mDataBase->GetLinks();
  links.Remove(links.IndexOf(this));
}

// ---- Branches

u16 OBL_Link::FindBranch(const OBL_BaseObject* table, u16 from) const {
  for (u16 branch = from; branch <= BranchCount(); ++branch) {
    if (BranchTable(branch) == table) return branch;
  }
  return 0;
}

bool OBL_Link::HasManyBranch() const {
  for (u16 branch = 1; branch <= BranchCount(); ++branch) {
    BranchKind kind = kMany;
    DeletionControl control = kSetNull;
    GetBranchInfo(branch, kind, control);
    if (kind != kOne) return true;
  }
  return false;
}

bool OBL_Link::AreLinked(const OBL_BaseObject* a, const OBL_BaseObject* b) const {
  const u16 branch = FindBranch(a);
  if (branch == 0) return false;
  // For the same base object the second search starts behind the first hit. With branches {T, T}
  // the first is 1 and the search from 2 finds 2, so T is linked with itself; with {T, U} it finds
  // 0.
  return FindBranch(b, a == b ? branch + 1 : 1) != 0;
}

void OBL_Link::VisitLinked(u16 fromBranch, std::span<const RecID> records,
                           const PartnerVisitor& visit) {
  // A record without partners still gets its call, so a visitor can count along with records. The
  // set lives only until visit returns: partners that are needed longer must be copied.
  for (const RecID record : records) visit(LinkedRecords(fromBranch, record)->Items());
}

// ---- Deleted records

// Relations know no restriction: whatever isn't only unlinked goes.
bool OBL_Link::IsFollowed(u16 fromBranch) const {
  BranchKind kind = kMany;
  DeletionControl control = kSetNull;
  GetBranchInfo(fromBranch, kind, control);
  return control != kSetNull;
}

void OBL_Link::OnDeleteRecord(OBL_BaseObject* table, RecID record) {
  // Record 0 is no record and has nothing linked. If the table stands on both branches, the first
  // one's deletion control decides.
  const u16 branch = record != 0 ? FindBranch(table) : 0;
  if (branch == 0) return;
  BranchKind kind = kMany;
  DeletionControl control = kSetNull;
  GetBranchInfo(branch, kind, control);
  DeleteLinked(table, record, control);
}

void OBL_Link::OnDeleteAllRecords(OBL_BaseObject* table) {
  const u16 branch = FindBranch(table);
  if (branch == 0) return;
  BranchKind kind = kMany;
  DeletionControl control = kSetNull;
  GetBranchInfo(branch, kind, control);
  DeleteAllLinked(table, control);
}

// ---- Stored description

RecID OBL_Link::SaveToSysItems() {
  FBL_ItemTable* const items = mDataBase ? mDataBase->GetItemTable() : nullptr;
  // Without an item table, or read-only, nothing is written and the row stays what it was, 0 for a
  // link never stored.
  if (!items || mDataBase->IsReadOnly()) return mItemRow;
  // The row is added once; later saves overwrite its items.
  if (mItemRow == 0) mItemRow = items->AddItem(mDataBase->GetItemRow(), kItemLink);
  items->SetIntValue(mItemRow, kItemLinkType, GetLinkType());
  items->SetValue(mItemRow, kItemLinkName, GetLinkName().CString());
  return mItemRow;
}

// ReadLink expects this order. For an object pointer it reads the owner's name next, before it
// calls ReadFromStream.
void OBL_Link::WriteToStream(FBL_FileStream& stream) {
  stream.WriteU8(GetLinkType());
  stream.WriteString(GetLinkName().CString());
}

OBL_Link* LoadLink(OBL_SysItem& items, RecID row) {
  const i32 type = items.GetItemInt(row, kItemLinkType);
  const FBL_String name = items.GetItemValue(row, kItemLinkName);
  OBL_Link* link = nullptr;
  if (type == OBL_Link::kObjectPointer) {
    const i32 owner = items.GetItemInt(row, kItemObjectNumber);
    // The owner must have been loaded by now. If no base object has that number, FindPointer gets
    // null and the link is skipped.
    link = FindPointer(items.GetDataBase().FindBaseObjectByID(owner), name);
  } else if (type == OBL_Link::kBinaryRelation) {
    link = MakeRelation(name);
  }
  if (!link) return nullptr;
  // The row comes first, because LoadFromSysItems is handed only the table and has to know where
  // its items stand. Storage opens last, with the description complete.
  link->SetItemRow(row);
  link->LoadFromSysItems(items);
  link->OpenStorage();
  return link;
}

OBL_Link* ReadLink(FBL_FileStream& stream) {
  const u8 type = stream.ReadU8();
  FBL_String name;
  stream.ReadString(name);
  if (name.Length() > kMaxNameLength) throw xFBL_Exception(kErrorAssertionFailed);
  OBL_Link* link = nullptr;
  if (type == OBL_Link::kObjectPointer) {
    FBL_String owner;
    stream.ReadString(owner);
    if (CurrentDataBase) link = FindPointer(CurrentDataBase->FindBaseObject(owner.CString()), name);
  } else if (type == OBL_Link::kBinaryRelation) {
    link = MakeRelation(name);
  }
  // Unlike an item row, an entry here can't be skipped: it carries no length, so the start of the
  // next one would be unknown.
  if (!link) throw xFBL_Exception(kErrorAssertionNull);
  link->ReadFromStream(stream);
  link->OpenStorage();
  return link;
}
