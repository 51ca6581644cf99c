#include "db/kernel/object/search_set.h"

#include <algorithm>

#include "db/kernel/object/base_object.h"

namespace {

// Its own fields, and the inherited ones as it sees them.
bool HasField(const OBL_BaseObject* table, const FBL_BaseField* field) {
  return field->GetOwner() == table || table->FieldIndex(field) != 0;
}

}  // namespace

void OBL_ConditionGroup::AddCondition(FBL_BaseField* field, const char* text) {
  const auto found =
      std::find_if(mConditions.begin(), mConditions.end(),
                   [field](const OBL_FieldCondition& item) { return item.field == field; });
  if (found == mConditions.end()) {
    mConditions.push_back({field, text});
  } else if (text) {
    found->value = text;
  }
}

void OBL_ConditionGroup::ClearUsed() {
  for (OBL_FieldCondition& condition : mConditions) condition.used = false;
}

void OBL_ConditionGroup::ApplyToTable(const OBL_BaseObject* table) {
  for (const OBL_FieldCondition& condition : mConditions) {
    if (!HasField(table, condition.field)) continue;
    condition.field->SetPendingQuery(std::make_unique<FBL_String>(condition.value));
  }
}

bool OBL_ConditionGroup::MarkTableUsed(const OBL_BaseObject* table) {
  bool isAnyMarked = false;
  for (OBL_FieldCondition& condition : mConditions) {
    if (!HasField(table, condition.field)) continue;
    if (condition.used) return false;
    condition.used = true;
    isAnyMarked = true;
  }
  return isAnyMarked;
}

OBL_SearchSet::OBL_SearchSet(OBL_BaseObject* owner) : mOwner(owner) {
  AppendGroup(std::make_unique<OBL_ConditionGroup>());
}

OBL_ConditionGroup* OBL_SearchSet::GetGroup(u16 n) const {
  return n != 0 && n <= mGroups.size() ? mGroups[n - 1].get() : nullptr;
}

OBL_ConditionGroup& OBL_SearchSet::AppendGroup(std::unique_ptr<OBL_ConditionGroup> group) {
  return *mGroups.emplace_back(std::move(group));
}
