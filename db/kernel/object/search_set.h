// A search over a base object: groups of field conditions, AND inside a group, OR between them.
// Only tests search so: SQL hands trees of conditions to OBL_BaseObject::FindByCondition.
#pragma once

#include <memory>
#include <vector>

#include "db/kernel/base/string.h"
#include "db/kernel/field/base_field.h"

class OBL_BaseObject;

struct OBL_FieldCondition {
  FBL_BaseField* field;
  FBL_String value;   // a query text, as field queries have it: "> 10 AND <= 20"
  bool used = false;  // taken by a search of a linked base object
};

class OBL_ConditionGroup {
 public:
  // At most one condition per field: a second one replaces its text, unless that is null.
  void AddCondition(FBL_BaseField* field, const char* text);
  std::vector<OBL_FieldCondition>& Conditions() { return mConditions; }

  void ClearUsed();
  void ApplyToTable(const OBL_BaseObject* table);  // as pending queries of its fields
  // False when the table has no condition here, or one that was marked already.
  bool MarkTableUsed(const OBL_BaseObject* table);

 private:
  std::vector<OBL_FieldCondition> mConditions;
};

// A new one holds one empty group.
class OBL_SearchSet {
 public:
  explicit OBL_SearchSet(OBL_BaseObject* owner);

  OBL_BaseObject* GetOwner() const { return mOwner; }
  u16 GroupCount() const { return static_cast<u16>(mGroups.size()); }
  OBL_ConditionGroup* GetGroup(u16 n) const;  // from 1; null when there is none
  OBL_ConditionGroup& AppendGroup(std::unique_ptr<OBL_ConditionGroup> group);

 private:
  OBL_BaseObject* mOwner;
  std::vector<std::unique_ptr<OBL_ConditionGroup>> mGroups;
};
