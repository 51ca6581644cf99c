// The stored description of a base object: its items, and its record in the structure stream of old
// databases:
//
//   name              u32 length and the characters
//   number            u32
//   parent's name     like the name; empty for a root object
//   inheritance       u16
//   abstract          u16
//   n                 u32, the number of its own fields
//   n fields          as each field writes itself
//   c                 u32, the number of derived objects
//   c objects         like this one
#include <algorithm>

#include "db/kernel/base/error.h"
#include "db/kernel/field/field_factory.h"
#include "db/kernel/field/field_items.h"
#include "db/kernel/object/base_object.h"
#include "db/kernel/object/object_database.h"
#include "db/kernel/object/object_items.h"

namespace {

OBL_BaseObject::Inheritance ToInheritance(i32 stored) {
  return stored == 1 || stored == 2 ? static_cast<OBL_BaseObject::Inheritance>(stored)
                                    : OBL_BaseObject::kNoInheritance;
}

}  // namespace

FBL_ItemTable* OBL_BaseObject::GetItems() const {
  return mNumber >= 0 && !mIsSystemObject ? mDataBase.GetItemTable() : nullptr;
}

// ---- Items

RecID OBL_BaseObject::StoreItems() {
  FBL_ItemTable* const items = GetItems();
  if (!items) return 0;
  if (mItemRow == 0) mItemRow = items->AddItem(mDataBase.GetItemRow(), kItemBaseObject);
  items->SetValue(mItemRow, kItemObjectName, mName.CString());
  items->SetIntValue(mItemRow, kItemObjectNumber, mNumber);
  items->SetValue(mItemRow, kItemObjectParent, GetParentName().CString());
  items->SetIntValue(mItemRow, kItemObjectInheritance, mInheritance);
  items->SetIntValue(mItemRow, kItemObjectAbstract, mIsAbstract);
  // Without the key everything would be described as plain.
  const bool isKeyKnown = !mKeys.LacksKey();
  if (isKeyKnown) mKeys.StoreKeyItems();
  for (FBL_BaseField* const field : GetOwnFields()) {
    if (isKeyKnown || field->GetProperties().itemRow == 0) field->StoreItems();
  }
  return mItemRow;
}

// Links find their tables by name too.
void OBL_BaseObject::SetName(const char* name) {
  if (!name || mName == name) return;
  mName = name;
  mDataBase.OnStructureChanged();
  FBL_ItemTable* const items = GetItems();
  if (!items || mItemRow == 0 || mDataBase.IsReadOnly()) return;
  FBL_WholeChange change(GetStoredDataBase());
  items->SetValue(mItemRow, kItemObjectName, name);
  for (const OBL_BaseObject* const child : mChildren) {
    items->SetValue(child->mItemRow, kItemObjectParent, name);
  }
  for (OBL_Link* const link : mLinks) {
    if (link->GetItemRow() != 0) link->SaveToSysItems();
  }
  change.Finish();
}

// Rows are filled from the lowest free one up, so a parent can stand behind its children.
OBL_BaseObject* OBL_BaseObject::FindStoredParent(OBL_SysItem& items, RecID row,
                                                 const FBL_String& name) {
  if (name.IsEmpty()) return nullptr;
  OBL_DataBase& database = items.GetDataBase();
  if (OBL_BaseObject* const loaded = database.FindBaseObject(name.CString())) return loaded;

  static std::vector<RecID> waiting;  // a damaged database can name its objects in a ring
  if (std::find(waiting.begin(), waiting.end(), row) != waiting.end()) return nullptr;
  waiting.push_back(row);
  struct Leave {
    ~Leave() { waiting.pop_back(); }
  } leave;
  const auto rows = items.FindItems(database.GetItemRow(), kItemBaseObject);
  for (RecID other = rows ? rows->NextItem(0) : 0; other != 0; other = rows->NextItem(other)) {
    if (std::find(waiting.begin(), waiting.end(), other) != waiting.end()) continue;
    const FBL_String candidate = items.GetItemValue(other, kItemObjectName);
    if (CompareNoCaseUpTo(candidate, name) == 0) return LoadFromItems(items, other);
  }
  return nullptr;
}

OBL_BaseObject* OBL_BaseObject::LoadFromItems(OBL_SysItem& items, RecID row) {
  OBL_DataBase& database = items.GetDataBase();
  for (OBL_BaseObject* const object : database.GetBaseObjects()) {
    if (object->mItemRow == row) return object;
  }
  const i32 number = items.GetItemInt(row, kItemObjectNumber);
  if (number <= 0) return nullptr;  // its description was never completed
  const FBL_String parentName = items.GetItemValue(row, kItemObjectParent);
  OBL_BaseObject* const parent = FindStoredParent(items, row, parentName);
  auto object = std::make_unique<OBL_BaseObject>(
      database, items.GetItemValue(row, kItemObjectName).CString(), number, parent,
      ToInheritance(items.GetItemInt(row, kItemObjectInheritance)));
  object->mItemRow = row;
  object->mIsAbstract = items.GetItemInt(row, kItemObjectAbstract) != 0;
  if (!parent) object->mLostParent = parentName;
  object->OnCreated();
  object->LoadFields(items);
  return object.release();
}

void OBL_BaseObject::LoadFields(OBL_SysItem& items) {
  const auto rows = items.FindItems(mItemRow, kItemOfField);
  for (RecID row = rows ? rows->NextItem(0) : 0; row != 0; row = rows->NextItem(row)) {
    if (items.FindItem(row, kItemType) == 0) continue;  // the same
    auto field = CreateFieldFromItems(items, row);
    field->Attach(mOwnTable, true, true);  // formulas are compiled when all fields are there
    (void)field.release();
  }
  OpenTables();
}

// ---- The structure stream

void OBL_BaseObject::WriteStructure(FBL_FileStream& stream) {
  stream.WriteString(mName.CString());
  stream.WriteU32(static_cast<u32>(mNumber));
  stream.WriteString(GetParentName().CString());
  stream.WriteU16(mInheritance);
  stream.WriteU16(mIsAbstract);
  const std::vector<FBL_BaseField*> fields = GetOwnFields();
  stream.WriteU32(static_cast<u32>(fields.size()));
  for (FBL_BaseField* const field : fields) field->WriteStructure(stream);
  stream.WriteU32(mChildren.Count());
  for (OBL_BaseObject* const child : mChildren) child->WriteStructure(stream);
}

OBL_BaseObject* OBL_BaseObject::ReadFromStructure(FBL_FileStream& stream) {
  if (!CurrentDataBase) throw xFBL_Exception(kErrorAssertionNull);
  FBL_String name;
  FBL_String parentName;
  stream.ReadString(name);
  const i32 number = static_cast<i32>(stream.ReadU32());
  stream.ReadString(parentName);
  const Inheritance inheritance = ToInheritance(stream.ReadU16());
  const bool isAbstract = stream.ReadU16() != 0;

  OBL_BaseObject* const parent =
      parentName.IsEmpty() ? nullptr : CurrentDataBase->FindBaseObject(parentName.CString());
  auto object = std::make_unique<OBL_BaseObject>(*CurrentDataBase, name.CString(), number, parent,
                                                 inheritance);
  object->mIsAbstract = isAbstract;
  if (!parent) object->mLostParent = parentName;
  object->OnCreated();
  object->ReadStructure(stream);
  return object.release();
}

void OBL_BaseObject::ReadStructure(FBL_FileStream& stream) {
  for (u32 left = stream.ReadU32(); left != 0; --left) {
    auto field = ReadFieldStructure(stream);
    field->Attach(mOwnTable, true, true);
    (void)field.release();
  }
  OpenTables();
  for (u32 left = stream.ReadU32(); left != 0; --left) ReadFromStructure(stream);
}
