// The fields of a base object. It defines those of its own table, behind the system fields. The
// tables above hold clones of its ancestors' fields, which follow the originals.
#include <algorithm>

#include "db/kernel/base/error.h"
#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/field_factory.h"
#include "db/kernel/field/field_items.h"
#include "db/kernel/field/string_field.h"
#include "db/kernel/field/text_field.h"
#include "db/kernel/object/base_object.h"
#include "db/kernel/object/object_database.h"
#include "db/kernel/object/object_pointer.h"
#include "platform/ascii.h"

namespace {

// Formulas refer to fields: those that are left are compiled anew, whatever has happened.
class Recompiling {
 public:
  // Create it before a field is removed. The destructor does the work when the scope is left, by
  // an exception too, and by then the formulas see the fields that remain.
  explicit Recompiling(OBL_BaseObject& object) : mObject(object) {}
  Recompiling(const Recompiling&) = delete;
  Recompiling& operator=(const Recompiling&) = delete;
  ~Recompiling() { mObject.RecompileMethodFields(); }

 private:
  OBL_BaseObject& mObject;
};

// A size of 0 or a null language keeps what the field has, and settings that do not suit its type
// are ignored. The length of a string must fit 16 bits: 65535 passes, while 65536 throws instead
// of being cut to 0.
void ApplySettings(FBL_BaseField& field, const OBL_BaseObject::FieldSettings& settings) {
  if (auto* const text = dynamic_cast<BF_STRING*>(&field)) {
    if (settings.size > 0xFFFF) throw xFBL_Exception(kErrorInvalidFieldLength);
    if (settings.size != 0) text->SetMaxLength(static_cast<u16>(settings.size), false);
    if (settings.language) text->SetLanguage(settings.language, false);
  } else if (auto* const blob = dynamic_cast<BF_BLOB*>(&field)) {
    auto* const longText = dynamic_cast<BF_TEXT*>(blob);
    if (longText && settings.language) longText->SetLanguage(settings.language, false);
    if (settings.size != 0) blob->SetSegmentSize(settings.size, false);
  } else if (auto* const pointer = dynamic_cast<F_ObjectPTR*>(&field)) {
    pointer->SetTarget(settings.target, false);
    pointer->SetDeletionControl(settings.control, false);
  }
}

}  // namespace

// The counterpart of ApplySettings, except that the text of a method is not filled in. Languages
// are looked up by name, so the settings do not refer to the field's own language object.
OBL_BaseObject::FieldSettings OBL_BaseObject::GetSettings(const FBL_BaseField& field) {
  const auto find = [](const FBL_Language& language) {
    return FindOrAddLanguage(language.GetName().CString());
  };
  FieldSettings settings;
  if (const auto* const text = dynamic_cast<const BF_STRING*>(&field)) {
    settings.size = text->GetMaxLength();
    settings.language = find(text->GetLanguage());
  } else if (const auto* const blob = dynamic_cast<const BF_BLOB*>(&field)) {
    settings.size = blob->GetSegmentSize();
    const auto* const longText = dynamic_cast<const BF_TEXT*>(blob);
    if (longText) settings.language = find(longText->GetLanguage());
  } else if (const auto* const pointer = dynamic_cast<const F_ObjectPTR*>(&field)) {
    settings.target = pointer->GetTarget();
    settings.control = pointer->GetDeletionControl();
  }
  return settings;
}

// ---- The list: the fields of the root first, each table's in its order

std::vector<FBL_BaseField*> OBL_BaseObject::GetFields(FieldsWanted which) const {
  std::vector<FBL_BaseField*> fields;
  for (FBL_BaseField* const field : mFields) {
    // With kMethodFields only calculated fields pass, and with the remaining choice only those
    // that are not calculated.
    if (which != kAllFields && field->IsMethod() != (which == kMethodFields)) continue;
    fields.push_back(field);
  }
  return fields;
}

// The RecID field is a system field and so not in mFields, which is why it is compared separately.
// Case is ignored, and a null name finds nothing.
FBL_BaseField* OBL_BaseObject::FindField(const char* name) const {
  if (!name) return nullptr;
  FBL_BaseField* const recID = mOwnTable ? mOwnTable->GetRecIDField() : nullptr;
  if (recID && platform::EqualIgnoringCase(recID->GetName(), name)) return recID;
  for (FBL_BaseField* const field : mFields) {
    if (platform::EqualIgnoringCase(field->GetName(), name)) return field;
  }
  return nullptr;
}

std::vector<FBL_BaseField*> OBL_BaseObject::GetOwnFields() const {
  const auto& fields = mOwnTable->GetFields();
  return {fields.begin() + mOwnTable->SystemFieldCount(), fields.end()};
}

// The position counts from 1 within the table and must lie behind its system fields, or the
// subtraction wraps around. With one system field per table, position 3 gives 1; a table above
// with four fields adds 3, so the field goes behind four others in the list.
void OBL_BaseObject::InsertField(OBL_ObjectTable& table, FBL_BaseField* field, u16 position) {
  u32 index = position - table.SystemFieldCount() - 1u;
  for (const OBL_ObjectTable* const above : mTables) {
    if (above == &table) break;
    index += above->GetFields().Count() - above->SystemFieldCount();
  }
  mFields.InsertAt(index, field);
  // A field that is its own clone source is an original. Clones do not get their owner here.
  if (field->GetCloneSource() == field) field->SetOwner(this);
}

// Can run after RemoveFromChildren has already been called for the field: no copies are found
// then, and only the list changes.
void OBL_BaseObject::ForgetField(FBL_BaseField& field) {
  mFields.Remove(mFields.IndexOf(&field));
  RemoveFromChildren(field);
}

void OBL_BaseObject::ReplaceField(FBL_BaseField& field, FBL_BaseField& replacement) {
  const u32 position = mFields.IndexOf(&field);
  mFields.Remove(position);
  // IndexOf counts from 1, while InsertAt takes the number of fields in front. A field found at 3
  // is thus replaced with InsertAt(2), which keeps the order.
  mFields.InsertAt(position - 1, &replacement);
}

// ---- Derived objects

void OBL_BaseObject::CopyToChildren(FBL_BaseField& field) {
  // The tables of a child begin with the same levels as those of its parent, so the level found
  // here is valid there. Each child passes on its own copy, and the clones of a grandchild are
  // made from those of the child.
  const u32 level = mTables.IndexOf(FindTableOf(field));
  for (OBL_BaseObject* const child : mChildren) {
    child->CopyToChildren(*child->mTables.GetItem(level)->AddCopy(field));
  }
}

void OBL_BaseObject::RemoveFromChildren(FBL_BaseField& field) {
  for (OBL_BaseObject* const child : mChildren) {
    for (OBL_ObjectTable* const table : child->mTables) {
      FBL_BaseField* const copy = table->FindCopy(field);
      if (!copy) continue;
      table->RemoveField(copy);  // from the child's children first
      // Only closed, not deleted: a clone shares the files of its original.
      copy->CloseFiles();
      delete copy;
    }
  }
}

// A new field shows up in all derived objects, so their names count as well. If Worker derives
// from Person and has a field Age, Person cannot get one.
bool OBL_BaseObject::IsNameTaken(const char* name) const {
  return FindField(name) ||
         std::any_of(mChildren.begin(), mChildren.end(),
                     [name](const auto* child) { return child->IsNameTaken(name); });
}

// ---- Creating, deleting and changing fields

// When the database is opened again, fields stand in the order of their rows and find their files
// by their positions. So a new field takes a row behind those of the others.
RecID OBL_BaseObject::AddFieldRow() {
  FBL_ItemTable* const items = GetItems();
  if (!items) return 0;
  // The rows of fields hang on the row of the object, which must therefore exist first.
  if (mItemRow == 0) StoreItems();
  RecID last = 0;
  for (const FBL_BaseField* const field : GetOwnFields()) {
    last = std::max(last, field->GetProperties().itemRow);
  }
  std::vector<RecID> tooLow;
  // Rows that are too low are kept until a good one is found, as freeing them at once would bring
  // them back. With fields in rows 5 and 9 and rows 3, 7 and 10 free, 3 and 7 are set aside, 10 is
  // taken, and the two are deleted. A row of 0 ends the search.
  RecID row = items->AddItem(mItemRow, kItemOfField);
  for (; row != 0 && row < last; row = items->AddItem(mItemRow, kItemOfField)) {
    tooLow.push_back(row);
  }
  for (const RecID unused : tooLow) items->DeleteItem(unused);
  return row;
}

FBL_BaseField* OBL_BaseObject::CreateField(const char* name, u8 typeCode,
                                           const FieldSettings& settings) {
  if (!name || IsReadOnly() || IsNameTaken(name)) return nullptr;
  auto made = CreateFieldByType(name, typeCode);
  if (!made) return nullptr;
  // The key and the settings are checked before the change begins, so an exception from either
  // leaves nothing to undo.
  RequireKey();
  ApplySettings(*made, settings);
  made->SetOwner(this);
  if (settings.methodText) made->SetMethodText(settings.methodText, false, false);

  FBL_WholeChange change(GetStoredDataBase());
  made->GetProperties().itemRow = AddFieldRow();
  FBL_BaseField* const field = made.get();
  try {
    // From here on the table owns the field. If Attach throws, it still belongs to the unique
    // pointer, and the handler below tells the two cases apart by that.
    field->Attach(mOwnTable, true);
    (void)made.release();
    field->Create();
    CopyToChildren(*field);
    RecompileMethodFields();  // some may have waited for this field
    DropDependentMethodIndexes(field);
  } catch (...) {
    if (made) {
      made->DeleteItems();
    } else {
      // The field may already have files and clones in derived objects, so it takes the full
      // deletion.
      DeleteField(field);
    }
    throw;
  }
  change.Finish();
  return field;
}

void OBL_BaseObject::DeleteField(FBL_BaseField* field) {
  // Null gives position 0 and system fields stand at or below SystemFieldCount, so neither is
  // deleted.
  const u16 position = field ? mOwnTable->FieldIndex(field) : 0;
  if (position <= mOwnTable->SystemFieldCount() || IsReadOnly()) return;
  FBL_WholeChange change(GetStoredDataBase());
  mDataBase.RunForGood([&] { DeleteForGood(field, position); });
  change.Finish();
}

void OBL_BaseObject::DeleteForGood(FBL_BaseField* field, u16 position) {
  // Must come while the field still exists, because the dependent formulas are found by asking
  // whether they use it. They are compiled again only when this method ends, after the field is
  // gone.
  DropDependentMethodIndexes(field);
  const Recompiling formulas(*this);
  RemoveFromChildren(*field);
  field->GetIndex().DropIndexFile();
  field->GetIndex().DropSortHelper();
  field->DeleteFiles();
  field->DeleteItems();
  mOwnTable->RemoveField(field);
  delete field;

  const auto& fields = mOwnTable->GetFields();
  // The fields behind have moved up by one, and their files have to follow. After deleting number
  // 3 of 5, the old 4 and 5 become 3 and 4. Going upwards, each number is free by the time it is
  // taken.
  for (u16 i = position; i <= fields.Count(); ++i) fields.GetItem(i)->SetFileIds(i);
}

FBL_BaseField* OBL_BaseObject::ChangeFieldType(FBL_BaseField* field, u8 newType, u32 param) {
  if (!field) return nullptr;
  const u8 oldType = field->GetTypeCode();
  if (oldType == kTypeBLOB || oldType == kTypeObjectPtr) throw xFBL_Exception(kErrorInternal);
  const u16 position = mOwnTable->FieldIndex(field);
  if (position <= mOwnTable->SystemFieldCount()) return nullptr;
  // An unchanged type is answered before the read-only and key checks, so it succeeds without the
  // key.
  if (oldType == newType) return field;
  if (IsReadOnly()) return nullptr;
  RequireKey();
  FBL_WholeChange change(GetStoredDataBase());
  DropDependentMethodIndexes(field);
  const Recompiling formulas(*this);
  // The clones have the old type, so they are removed and made anew from the result.
  RemoveFromChildren(*field);
  FBL_BaseField* changed = nullptr;
  try {
    changed = mOwnTable->ChangeFieldType(field, newType, param);
  } catch (...) {
    // Derived objects get their clones back after a failure too. The field is fetched by its
    // position, since the old pointer need not be valid any more.
    CopyToChildren(*mOwnTable->GetFields().GetItem(position));
    throw;
  }
  CopyToChildren(*changed);
  if (auto* const link = dynamic_cast<OBL_Link*>(changed); link && GetItems()) {
    link->SaveToSysItems();
  }
  change.Finish();
  return changed;
}

// ---- Calculated fields

void OBL_BaseObject::DropDependentMethodIndexes(FBL_BaseField* changed) {
  // Does nothing for a field that is not in the object's own table.
  FBL_BaseField* const own = mOwnTable ? mOwnTable->FindCopy(*changed) : nullptr;
  if (own) DropMethodIndexes({own}, true);
}

// Of the fields whose formulas read these, directly or through other formulas.
void OBL_BaseObject::DropMethodIndexes(std::vector<FBL_BaseField*> changed, bool alsoOwn) {
  // The list grows while it is walked, hence the index instead of iterators. If B reads A and C
  // reads B, starting with A adds B and then C. The search for fields already listed also ends the
  // walk when formulas refer to each other in a ring.
  for (size_t i = 0; i < changed.size(); ++i) {
    for (FBL_BaseField* const field : mOwnTable->GetFields()) {
      const OBL_Item* const method = field->GetMethod();
      if (!method || !method->UsesField(changed[i]) ||
          std::find(changed.begin(), changed.end(), field) != changed.end()) {
        continue;
      }
      changed.push_back(field);
      // Without alsoOwn the indexes of this object stay, but its dependent fields are still
      // collected for the derived objects.
      if (alsoOwn) field->GetIndex().DropIndexFile();
    }
  }
  for (OBL_BaseObject* const child : mChildren) {
    // Formulas of a child refer to its clones, so the changed fields are translated into those
    // before going down a level.
    std::vector<FBL_BaseField*> copies;
    for (const OBL_ObjectTable* const table : child->mTables) {
      for (const FBL_BaseField* const field : changed) {
        if (FBL_BaseField* const copy = table->FindCopy(*field)) copies.push_back(copy);
      }
    }
    child->DropMethodIndexes(std::move(copies), true);
  }
}

void OBL_BaseObject::RecompileMethodFields() {
  // Objects with a negative number do not report a change of structure to the database.
  if (mNumber >= 0) mDataBase.OnStructureChanged();
  for (FBL_BaseField* const field : mFields) {
    if (!field->IsMethod()) continue;
    try {
      field->CompileMethod();
    } catch (const xFBL_Exception&) {  // it names a field that is gone: its values are NULL now
    }
  }
  // Formulas in derived objects can read inherited fields, so they are compiled again as well.
  for (OBL_BaseObject* const child : mChildren) child->RecompileMethodFields();
}
