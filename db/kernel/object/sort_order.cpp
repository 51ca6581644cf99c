// No value is compared here: fields tell the places of their records in the order of their indexes.
#include "db/kernel/object/sort_order.h"

#include "db/kernel/object/base_object.h"
#include "db/kernel/object/object_database.h"
#include "db/kernel/storage/map_set.h"

namespace {

// Lies in the file that a field of the object at this position would have for its own map.
std::unique_ptr<FBL_SM> MakeMap(const OBL_ObjectTable& table, u16 position) {
  auto map =
      std::make_unique<FBL_SM>(table.GetDataBase(), table.GetMaxRecID() + 1,
                               static_cast<u32>(table.GetOwner().GetNumber()), position, false);
  map->Create();
  map->Open();
  return map;
}

// The places of the own table's records in the order of a field; none when it has no order or
// belongs to another object.
class SortKeys {
 public:
  SortKeys(const OBL_BaseObject& object, const FBL_BaseField& sorted) {
    OBL_ObjectTable* const table = object.FindTableOf(sorted);
    if (!table) return;
    FBL_BaseField& field = *table->FindCopy(sorted);
    if (field.GetTypeCode() == kTypeRecID) {
      mOwn = MakeMap(*table, kOwnPosition);
      for (u32 record = 1; record < mOwn->EntryCount(); ++record) mOwn->SetEntry(record, record);
      mMap = mOwn.get();
      return;
    }
    mMap = field.GetIndex().GetSortHelper(true);
    u32 level = object.GetTables().IndexOf(table);
    while (mMap && level < object.GetTables().Count()) {
      OBL_ObjectTable& below = *object.GetTables().GetItem(++level);
      auto mapped = MakeMap(below, static_cast<u16>(kOwnPosition + level));
      below.GetTablePtrField()->GetIndex().EnsureIndexBuilt();
      below.GetTablePtrField()->GetIndex().GetFile()->MapThrough(*mMap, *mapped);
      mOwn = std::move(mapped);
      mMap = mOwn.get();
    }
  }

  FBL_SM* Get() const { return mMap; }

 private:
  static constexpr u16 kOwnPosition = 0x8000;  // behind those of all fields

  std::unique_ptr<FBL_SM> mOwn;  // not the one that the field keeps
  FBL_SM* mMap = nullptr;
};

}  // namespace

std::unique_ptr<FBL_ArraySet> SortRecords(OBL_BaseObject& object, std::unique_ptr<FBL_Set> records,
                                          const OBL_SortOrder& order, OBL_SortGroups* groups) {
  if (!records || order.empty()) return nullptr;
  object.RequireKey();
  const auto* const list = dynamic_cast<const FBL_ArraySet*>(records.get());
  FBL_BitSet members = list ? FBL_BitSet(object.GetOwnTable()->GetMaxRecID(), *list)
                            : dynamic_cast<const FBL_BitSet&>(*records);
  members.SetBitCount(object.GetOwnTable()->GetMaxRecID());
  const u32 count = members.Count();
  if (count == 0) return nullptr;

  FBL_MapSet pairs(count);
  pairs.SetValuesFromBitSet(members);
  u16 applied = 0;
  for (const OBL_SortItem& item : order) {
    if (applied != 0 && !pairs.HasDuplicates()) break;
    const SortKeys keys(object, *item.field);
    if (!keys.Get()) break;
    if (applied == 0) {
      pairs.SetKeysFromSortMap(keys.Get());
      pairs.SortByKey(item.ascending);
      pairs.CheckDuplicateKeys();
    } else {
      pairs.RefineByField(keys.Get(), item.ascending);
    }
    ++applied;
    if (groups && groups->level == applied) groups->groupStarts = pairs.FirstOfEachKey();
  }
  if (applied == 0) return nullptr;
  if (groups) {
    groups->appliedLevels = applied;
    groups->distinctStarts = pairs.FirstOfEachKey();
    if (groups->level > applied) groups->groupStarts = pairs.FirstOfEachKey();
  }
  return pairs.ToArraySet();
}
