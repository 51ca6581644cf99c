/*
 * Makes and ends base objects, and keeps each one's place in its database, its parent and its
 * links. The constructor enters the object into the lists and the destructor takes it out; New
 * adds the tables once the object is fully constructed. Drop asks everything that may refuse
 * before it changes anything, then DropForGood removes records, links, tables and description and
 * deletes the object. The remaining methods walk the tables, links or fields for reopening, lookup
 * and maintenance.
 */
#include "db/kernel/object/base_object.h"

#include "db/kernel/base/error.h"
#include "db/kernel/object/object_database.h"
#include "db/kernel/object/object_pointer.h"

// ---- Making an object

OBL_BaseObject::OBL_BaseObject(OBL_DataBase& database, const char* name, i32 number,
                               OBL_BaseObject* parent, Inheritance inheritance)
    : mDataBase(database),
      mName(name),
      mNumber(number),
      mParent(parent),
      mInheritance(inheritance) {
  // The first child decides the kind for all its siblings. The check comes before the object
  // enters any list, because no destructor runs to take it out when a constructor throws.
  if (parent) {
    if (parent->mChildKind != kNoInheritance && parent->mChildKind != inheritance) {
      throw xOBL_WrongChildType();
    }
    parent->mChildKind = inheritance;
    parent->mChildren.Append(this);
  }
  (number < 0 ? database.GetTempBaseObjects() : database.GetBaseObjects()).Append(this);
  // Temporary objects have a list of their own and don't count as a change of the structure.
  if (number >= 0) database.OnStructureChanged();
}

// Deletes children from the last to the first. Each removes itself from mChildren, which is what
// ends the loop.
OBL_BaseObject::~OBL_BaseObject() {
  while (!mChildren.IsEmpty()) delete mChildren.GetItem(mChildren.Count());
  mTables.DeleteItems();
  if (mParent) {
    FBL_Array<OBL_BaseObject*>& siblings = mParent->mChildren;
    siblings.Remove(siblings.IndexOf(this));
    // Without children the parent is free again to take either kind.
    if (siblings.IsEmpty()) mParent->mChildKind = kNoInheritance;
  }
  FBL_Array<OBL_BaseObject*>& objects =
      mNumber < 0 ? mDataBase.GetTempBaseObjects() : mDataBase.GetBaseObjects();
  objects.Remove(objects.IndexOf(this));
  if (mNumber >= 0) mDataBase.OnStructureChanged();
}

OBL_BaseObject* OBL_BaseObject::New(OBL_DataBase& database, const char* name,
                                    OBL_BaseObject* parent, Inheritance inheritance,
                                    bool temporary) {
  const i32 number = temporary ? database.NextTempBaseObjectID() : database.NextBaseObjectID();
  FBL_String chosen(name);
  if (!name) chosen.Assign("Object ").AppendLong(number);
  // Held by a unique_ptr until the tables are made: if OnCreated throws, the destructor takes the
  // object out of the lists again.
  auto object =
      std::make_unique<OBL_BaseObject>(database, chosen.CString(), number, parent, inheritance);
  object->OnCreated();
  return object.release();
}

void OBL_BaseObject::OnCreated() {
  if (!mIsSystemObject) mKeys.LoadKeys();
  if (mParent) {
    // The parent's tables include those it inherited itself, so one level covers all ancestors.
    for (OBL_ObjectTable* const table : mParent->mTables) table->CloneFor(*this);
  }
  mOwnTable = new OBL_ObjectTable(*this);  // mTables owns it
  mOwnTable->Prepare();
}

// ---- Its end

void OBL_BaseObject::Drop() {
  if (IsReadOnly()) return;
  if (!mChildren.IsEmpty()) throw xFBL_Exception(kErrorAssertionFailed);
  for (OBL_Link* const link : mLinks) {
    if (!link->IsEmpty()) throw xOBL_RelationIsNotEmpty();
  }
  // The last question that can refuse; up to here nothing has changed.
  RequireKeysToEmpty();
  FBL_WholeChange change(GetStoredDataBase());
  mDataBase.RunForGood([this] { DropForGood(); });
  // The object is deleted by now, so only locals may be used here.
  change.Finish();
}

void OBL_BaseObject::DropForGood() {
  if (GetRecordCount() != 0) RemoveAllRecords();
  FBL_ItemTable* const items = GetItems();
  // Links leave mLinks as they go, so the walk runs backwards, and a place that has become empty
  // is skipped.
  for (u32 i = mLinks.Count(); i != 0; --i) {
    OBL_Link* const link = mLinks.GetItem(i);
    if (!link) continue;
    auto* const pointer = dynamic_cast<F_ObjectPTR*>(link);
    // Three cases: a pointer field of this object goes later with its own table, a pointer field
    // of another object stays but loses its target, and any other link is dropped whole.
    const bool isOwn = pointer && pointer->GetOwner() == this;
    // The description of a link hangs under the database: it doesn't go with the object's.
    if (items && link->GetItemRow() != 0 && (isOwn || !pointer)) {
      items->DeleteItem(link->GetItemRow());
      link->SetItemRow(0);
    }
    if (!pointer) {
      link->Drop();
    } else if (!isOwn) {
      pointer->SetTarget(nullptr, true);
    }
  }
  mOwnTable->Drop();
  if (items) items->DeleteItem(mItemRow);
  // The destructor takes the object out of its parent and database, so this must be the last step.
  delete this;
}

// ---- Tables

void OBL_BaseObject::OpenTables() {
  for (OBL_ObjectTable* const table : mTables) table->Init();
}

// Those of derived objects have the same files open.
void OBL_BaseObject::ReopenTables() {
  // Collects all descendants level by level. The list grows during the loop, hence the index
  // instead of an iterator.
  std::vector<OBL_BaseObject*> objects{this};
  for (size_t i = 0; i < objects.size(); ++i) {
    const std::vector<OBL_BaseObject*> children(objects[i]->mChildren.begin(),
                                                objects[i]->mChildren.end());
    objects.insert(objects.end(), children.begin(), children.end());
  }
  // Every table closes before the first one opens again, as they share their files.
  for (OBL_BaseObject* const object : objects) {
    for (OBL_ObjectTable* const table : object->mTables) table->Close();
  }
  for (OBL_BaseObject* const object : objects) {
    for (OBL_ObjectTable* const table : object->mTables) table->Open();
  }
}

// What a temporary object holds needn't outlive the process.
void OBL_BaseObject::Flush() {
  if (IsReadOnly() || mNumber < 0) return;
  mDataBase.Flush();
}

// ---- Links

OBL_Link* OBL_BaseObject::FindLink(const char* name) const {
  for (OBL_Link* const link : mLinks) {
    if (link->GetLinkName() == name) return link;
  }
  return nullptr;
}

u16 OBL_BaseObject::CountLinksTo(const OBL_BaseObject* other) const {
  u16 count = 0;
  for (const OBL_Link* const link : mLinks) count += link->AreLinked(this, other);
  return count;
}

// Counts n from 1: for n = 2 the first match lowers it to 1 and the second is returned. Null when
// there are fewer matches.
OBL_Link* OBL_BaseObject::GetLinkTo(const OBL_BaseObject* other, u16 n) const {
  for (OBL_Link* const link : mLinks) {
    if (link->AreLinked(this, other) && n-- == 1) return link;
  }
  return nullptr;
}

// An object appears once for every branch that leads to it, so it may be listed repeatedly.
std::vector<OBL_BaseObject*> OBL_BaseObject::GetLinkedObjects() const {
  std::vector<OBL_BaseObject*> objects;
  for (const OBL_Link* const link : mLinks) {
    for (u16 branch = 1; branch <= link->BranchCount(); ++branch) {
      OBL_BaseObject* const object = link->BranchTable(branch);
      if (object && object != this) objects.push_back(object);
    }
  }
  return objects;
}

// ---- Maintenance. Inherited fields are looked after by the objects that defined them.

void OBL_BaseObject::RebuildIndexes() {
  // A missing key is noticed before the change begins.
  RequireKey();
  FBL_WholeChange change(GetStoredDataBase());
  for (FBL_BaseField* const field : mOwnTable->GetFields()) field->GetIndex().RebuildIndex();
  change.Finish();
}

void OBL_BaseObject::DefragmentIndexes() {
  RequireKey();
  FBL_WholeChange change(GetStoredDataBase());
  for (FBL_BaseField* const field : mOwnTable->GetFields()) field->DefragmentIndex();
  change.Finish();
}

bool OBL_BaseObject::Diagnose(FBL_String& report, bool verbose) {
  FBL_String details;
  bool isSound = true;
  // Unlike &&, &= still calls Diagnose after a failure, so every field is examined.
  for (FBL_BaseField* const field : mFields) isSound &= field->Diagnose(details, verbose);
  if (verbose) {
    const FBL_String line = FBL_String(72, '*').Append('\n');
    report.Append(line).Append("* BaseObject: \"").Append(mName).Append("\"\n").Append(line);
    report.Append(isSound ? "All right.\n\n" : "Problems found.\n\n");
    report.Append(details).Append("\n\n");
  }
  return isSound;
}
