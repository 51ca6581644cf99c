// Flags and what follows from them, and the stored descriptions of a field: its items, and its part
// of the structure stream of old databases:
//
//   name (u32 length and the characters), u8 type code, u16 flags, the formula as a text when the
//   flags have IsMethod; then what the kind adds
#include <algorithm>

#include "db/kernel/base/error.h"
#include "db/kernel/field/base_field.h"
#include "db/kernel/field/field_items.h"

namespace {

constexpr u16 kFirstWithMethodText = 384;  // the format whose streams hold formulas

struct FlagItem {
  u16 flag;
  FBL_FieldItem item;
};
constexpr FlagItem kFlagItems[] = {
    {kIndexed, kItemIndexed},      {kUnique, kItemUnique},         {kNullable, kItemNullable},
    {kIndexByWords, kItemByWords}, {kCompressed, kItemCompressed},
};

void StoreFlagItems(FBL_BaseField& field, u16 mask, i32 value) {
  if (!field.MayStoreItems()) return;
  field.GetDataBase()->RunForGood([&] {
    for (const auto& [flag, item] : kFlagItems) {
      if (mask & flag)
        field.GetItemTable()->SetIntValue(field.GetProperties().itemRow, item, value);
    }
  });
}

// NULL can stand in a Unique field more than once, the blank value that takes its place can't.
void CheckNullsCanGo(FBL_BaseField& field) {
  if (!field.GetTable() || !field.GetRecordFile().IsOpen()) return;
  const auto nulls = field.FindNulls();
  if (nulls->IsEmpty()) return;
  const std::vector<u8> blank(field.GetValueSize() + 1);
  FBL_KeyList keys;
  field.MakeKeys(nulls->NextItem(0), blank.data(), keys);
  if (keys.Count() == 0) return;
  FBL_SecondaryIndex* const index = field.GetIndex().GetFileForSearch();
  const bool isTaken = index && index->FindRecord(keys.Keys().front()) != 0;
  if (isTaken || nulls->Count() > 1) throw xFBL_FieldIsUnique();
}

}  // namespace

// ---- Flags

void FBL_BaseField::SetFlag(u16 mask, bool store) {
  if (!mProperties || (mask & ~mProperties->flags) == 0) return;
  if (mask & kUnique) mask |= kIndexed | kUniqueMark;
  FBL_WholeChange change(store ? GetStoredDataBase() : nullptr);
  const u16 before = mProperties->flags;
  const u16 added = mask & ~before;
  mProperties->flags |= mask;
  try {
    GetIndex().OnFlagsAdded(added);
    if (added & kNullable) mProperties->files.AddNullsFile();
    if ((added & kNullable) && HasMethod()) {
      GetIndex().DropIndexFile();  // what the formula gives no value for has no key any more
      if (mOwner) mOwner->DropDependentMethodIndexes(this);
    }
  } catch (...) {
    mProperties->flags = before;
    throw;
  }
  if (store) StoreFlagItems(*this, mask, 1);
  change.Finish();
}

void FBL_BaseField::ClearFlag(u16 mask, bool store) {
  if (!mProperties) return;
  FBL_FieldProperties& properties = *mProperties;
  const u16 removed = mask & properties.flags;
  if (removed == 0) return;
  if ((removed & kNullable) && (properties.flags & ~mask & kUnique)) CheckNullsCanGo(*this);
  FBL_WholeChange change(store ? GetStoredDataBase() : nullptr);
  properties.flags &= ~mask;
  if (store) StoreFlagItems(*this, mask, 0);  // building the index can fail

  GetIndex().OnFlagsRemoved(removed);
  if ((removed & kNullable) && properties.files.nulls) {
    properties.files.DropNullsFile();
    GetIndex().DropIndexFile();  // the values that were NULL need keys now
    if (mOwner) mOwner->DropDependentMethodIndexes(this);
  }
  change.Finish();
}

bool FBL_BaseField::MayStoreItems() const {
  return GetItemTable() && mProperties->itemRow != 0 && !mTable->GetDataBase().IsReadOnly();
}

void FBL_BaseField::SetName(const char* name, bool store) {
  if (!name) return;
  FBL_WholeChange change(store ? GetStoredDataBase() : nullptr);
  // Formulas know it by its name.
  FBL_FieldOwner* const owner = mTable ? mOwner : nullptr;
  if (owner) owner->DropDependentMethodIndexes(this);
  mProperties->name = name;
  if (owner) {
    owner->RecompileMethodFields();
    owner->DropDependentMethodIndexes(this);
  }
  if (!store || !MayStoreItems()) return;
  GetItemTable()->SetValue(mProperties->itemRow, kItemFieldName, name);
  change.Finish();
}

// ---- Items

void FBL_BaseField::LoadItems(FBL_ItemTable& items) {
  const RecID row = mProperties->itemRow;
  for (const auto& [flag, item] : kFlagItems) {
    if (items.GetItemInt(row, item) != 0) mProperties->flags |= flag;
  }
  if (items.GetItemInt(row, kItemMethod) != 0) {
    const FBL_String formula = items.GetTextValue(items.FindItem(row, kItemMethodText));
    SetMethodText(formula.CString(), false, false);
  }
}

RecID FBL_BaseField::StoreItems() {
  FBL_ItemTable* const items = GetItemTable();
  if (!items) return 0;
  RecID& row = mProperties->itemRow;
  if (row == 0) row = items->AddItem(mOwner ? mOwner->GetItemRow() : 0, kItemOfField);
  items->SetValue(row, kItemFieldName, GetName().CString());
  items->SetIntValue(row, kItemType, GetTypeCode());
  const FBL_CipherHandle encryptor = GetFiles().GetEncryptor();
  items->SetIntValue(row, kItemEncrypted, encryptor ? 1 : 0);
  if (encryptor && !(mOwner && AreSameCipher(encryptor, mOwner->GetEncryptor()))) {
    items->SetValue(row, kItemEncryptedExample, encryptor->GetCheckText().CString());
  }
  for (const auto& [flag, item] : kFlagItems) {
    items->SetIntValue(row, item, (mProperties->flags & flag) != 0);
  }
  items->SetIntValue(row, kItemMethod, IsMethod());
  const FBL_String* const formula = mProperties->methodText.get();
  items->SetTextValue(row, kItemMethodText, formula ? formula->CString() : nullptr);
  return row;
}

void FBL_BaseField::DeleteItems() {
  if (!MayStoreItems()) return;
  GetItemTable()->DeleteItem(mProperties->itemRow);
  mProperties->itemRow = 0;
}

// ---- The structure stream

void FBL_BaseField::WriteStructure(FBL_FileStream& stream) {
  stream.WriteString(GetName().CString());
  stream.WriteU8(GetTypeCode());
  stream.WriteU16(mProperties->flags);
  if (!IsMethod()) return;
  const FBL_String* const formula = mProperties->methodText.get();
  stream.WriteString(formula ? formula->CString() : "");
}

// The name and the type code have been read: they told what to make.
void FBL_BaseField::ReadStructure(FBL_FileStream& stream) {
  mProperties->flags = stream.ReadU16();
  if (!IsMethod() || LoadingFormatVersion < kFirstWithMethodText) return;
  FBL_String formula;
  stream.ReadString(formula);
  SetMethodText(formula.CString(), false, false);
}
