// Searching.
#include "base/error.h"
#include "object/base_object.h"
#include "object/object_database.h"

OBL_ObjectTable* OBL_BaseObject::FindTableOf(const FBL_BaseField& field) const {
  for (OBL_ObjectTable* const table : mTables) {
    if (table->FindCopy(field)) return table;
  }
  return nullptr;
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
