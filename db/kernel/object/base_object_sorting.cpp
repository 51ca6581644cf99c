// Sorting and searching. No value is compared here: fields tell the places of their records in the
// order of their indexes.
#include "base/error.h"
#include "object/base_object.h"
#include "object/object_database.h"
#include "storage/map_set.h"

OBL_ObjectTable* OBL_BaseObject::FindTableOf(const FBL_BaseField& field) const {
  for (OBL_ObjectTable* const table : mTables) {
    if (table->FindCopy(field)) return table;
  }
  return nullptr;
}

// ---- Sorting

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

}  // namespace

// The places of the own table's records in the order of a field; none when it has no order or
// belongs to another object.
class OBL_BaseObject::SortKeys {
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
    u32 level = object.mTables.IndexOf(table);
    while (mMap && level < object.mTables.Count()) {
      OBL_ObjectTable& below = *object.mTables.GetItem(++level);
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

std::unique_ptr<FBL_ArraySet> OBL_BaseObject::SortRecords(std::unique_ptr<FBL_Set> records,
                                                          const OBL_SortOrder& order,
                                                          SortGroups* groups) {
  if (!records || order.empty()) return nullptr;
  RequireKey();
  const auto* const list = dynamic_cast<const FBL_ArraySet*>(records.get());
  FBL_BitSet members = list ? FBL_BitSet(mOwnTable->GetMaxRecID(), *list)
                            : dynamic_cast<const FBL_BitSet&>(*records);
  members.SetBitCount(mOwnTable->GetMaxRecID());
  const u32 count = members.Count();
  if (count == 0) return nullptr;

  FBL_MapSet pairs(count);
  pairs.SetValuesFromBitSet(members);
  u16 applied = 0;
  for (const OBL_SortItem& item : order) {
    if (applied != 0 && !pairs.HasDuplicates()) break;
    const SortKeys keys(*this, *item.field);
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

// ---- Searching

std::unique_ptr<FBL_BitSet> OBL_BaseObject::MapToOwnTable(std::unique_ptr<FBL_BitSet> records,
                                                          OBL_ObjectTable* table) {
  if (!records || table == mOwnTable) return records;
  const auto mapped = MapToOwnTable(std::make_unique<FBL_ArraySet>(*records), table);
  return std::make_unique<FBL_BitSet>(mOwnTable->GetMaxRecID(), *mapped);
}

std::unique_ptr<FBL_BitSet> OBL_BaseObject::FindBySearchSet(OBL_SearchSet& searchSet) {
  RequireKey();
  std::unique_ptr<FBL_BitSet> result;
  for (u16 i = 1; i <= searchSet.GroupCount(); ++i) {
    auto found = FindGroup(*searchSet.GetGroup(i));
    if (!found || found->IsEmpty()) continue;
    result = result ? result->Union(*found) : std::move(found);
  }
  return result;
}

std::unique_ptr<FBL_BitSet> OBL_BaseObject::FindGroup(OBL_ConditionGroup& group) {
  std::unique_ptr<FBL_BitSet> result;
  group.ApplyToTable(this);
  try {
    for (OBL_ObjectTable* const table : mTables) {
      auto found = MapToOwnTable(table->FindByFieldQueries(), table);
      if (!found) continue;
      result = result ? result->Intersection(*found) : std::move(found);
    }
  } catch (...) {
    // Queries that weren't asked would join the next search.
    for (OBL_FieldCondition& condition : group.Conditions()) {
      condition.field->SetPendingQuery(nullptr);
    }
    throw;
  }
  return result;
}

std::unique_ptr<FBL_BitSet> OBL_BaseObject::FindByCondition(const SQL_Condition* node) {
  if (!node) throw xFBL_Exception(kErrorAssertionNull);
  RequireKey();
  if (node->op == SQL_Condition::kAnd || node->op == SQL_Condition::kOr) {
    if (!node->left || !node->right) throw xFBL_Exception(kErrorAssertionNull);
    auto left = FindByCondition(node->left.get());
    auto right = FindByCondition(node->right.get());
    if (!left || !right) return left ? std::move(left) : std::move(right);
    return node->op == SQL_Condition::kAnd ? left->Intersection(*right) : left->Union(*right);
  }
  if (!node->field) throw xFBL_Exception(kErrorAssertionFailed);
  OBL_ObjectTable* const table = FindTableOf(*node->field);
  return table ? MapToOwnTable(table->FindByCondition(node), table) : nullptr;
}

bool OBL_BaseObject::KeepByCondition(const SQL_Condition& node, FBL_BitSet& records) {
  RequireKey();
  return mOwnTable->FindCopy(*node.field) && node.field->KeepByCondition(node, records);
}
