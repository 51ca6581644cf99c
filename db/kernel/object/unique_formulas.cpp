/*
 * Tries new values out without writing a record. From the topmost parent down through all
 * children, each object is moved to the records that would change, its copies of the fields take
 * the new values, and every Unique formula that this makes dirty is tested against the set of
 * changing records and the keys gathered so far. The first clash throws.
 */
#include "db/kernel/object/unique_formulas.h"

#include <algorithm>

#include "db/kernel/base/error.h"
#include "db/kernel/field/field_search.h"

namespace {

// Takes the object back where it was at the end of a scope, without the values that it got there.
struct WayBack {
  // Often runs while an exception is already on its way; a second one leaving a destructor would
  // end the program.
  ~WayBack() {
    try {
      object.GoToRecord(record);
    } catch (const xFBL_Exception&) {  // what led here says more
    }
  }
  OBL_BaseObject& object;
  const RecID record = object.GetCurrentRecord();
};

// The object's copy of a changed field, in one of its tables.
struct Copy {
  const OBL_NewValue& value;
  OBL_ObjectTable* table;
  FBL_BaseField* field;
};

std::vector<Copy> FindCopies(const OBL_BaseObject& object,
                             const std::vector<OBL_NewValue>& values) {
  std::vector<Copy> copies;
  for (const OBL_NewValue& value : values) {
    for (OBL_ObjectTable* const table : object.GetTables()) {
      if (FBL_BaseField* const copy = table->FindCopy(*value.field)) {
        copies.push_back({value, table, copy});
      }
    }
  }
  return copies;
}

// The values must differ when all records have changed. On the way there two may share one.
void CheckOwnFormulas(OBL_BaseObject& object, const std::vector<OBL_NewValue>& values) {
  // Each formula has its own key set, ordered by its index's comparison, so values that the index
  // holds equal count as equal here too.
  std::vector<std::pair<FBL_BaseField*, FBL_KeySet>> formulas;
  for (FBL_BaseField* const field : object.GetOwnTable()->GetFields()) {
    if (!field->HasMethod() || !(field->GetFlags() & kUnique)) continue;
    formulas.emplace_back(field, [field](const std::string& a, const std::string& b) {
      return field->GetIndex().CompareKeys(a.data(), b.data()) < 0;
    });
  }
  if (formulas.empty()) return;
  const std::vector<Copy> copies = FindCopies(object, values);
  if (copies.empty()) return;

  FBL_BitSet changing(object.GetOwnTable()->GetMaxRecID());
  for (const Copy& copy : copies) {
    auto records = std::make_unique<FBL_ArraySet>(*copy.value.records);
    // Each value's records are numbered by the table of its field, so they are mapped to the own
    // table before they are joined.
    changing.AddItems(object.MapToOwnTable(std::move(records), copy.table)->Items());
  }
  const WayBack wayBack{object};
  for (RecID record = changing.NextItem(0); record != 0; record = changing.NextItem(record)) {
    if (!object.GoToRecord(record)) continue;
    for (const Copy& copy : copies) {
      // A record may be in the set because of another value only.
      if (!copy.value.records->Include(copy.table->GetCurrentRecord())) continue;
      copy.field->AssignFromField(*copy.value.field);
    }
    for (auto& [field, keys] : formulas) {
      if (field->IsMethodDirty() && IsTakenBeside(*field, changing, keys)) {
        throw xFBL_FieldIsUnique();
      }
    }
  }
}

void CheckFrom(OBL_BaseObject& object, const std::vector<OBL_NewValue>& values,
               const std::vector<OBL_BaseObject*>& without) {
  if (std::find(without.begin(), without.end(), &object) == without.end()) {
    CheckOwnFormulas(object, values);
  }
  for (OBL_BaseObject* const child : object.GetChildren()) CheckFrom(*child, values, without);
}

}  // namespace

void CheckUniqueFormulas(OBL_BaseObject& object, const std::vector<OBL_NewValue>& values,
                         bool alsoOwn) {
  OBL_BaseObject* root = &object;
  std::vector<OBL_BaseObject*> without;
  for (OBL_BaseObject* level = &object; level; level = level->GetParent()) {
    root = level;
    // For an object C under B under A, all three are left out, but A's other children are still
    // checked.
    if (!alsoOwn) without.push_back(level);
  }
  CheckFrom(*root, values, without);
}
