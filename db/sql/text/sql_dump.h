// A database as SQL text: for each table a CREATE TABLE and an INSERT INTO for every record.
#pragma once

#include <map>

#include "db/kernel/object/object_pointer.h"
#include "db/sql/text/dump.h"

class OBL_DumpSQL : public OBL_Dump {
 public:
  explicit OBL_DumpSQL(const char* path) : OBL_Dump(path) {}
  void Dump(OBL_DataBase& database) override;
  void DumpStructure(OBL_BaseObject& object) override;

 private:
  void DumpComment(std::string_view text, const OBL_BaseObject& object);
  void DumpField(FBL_BaseField& field);
  void DumpData(OBL_BaseObject& object);
  void DumpValue(FBL_BaseField& field);
  // The dump numbers the records of each table anew, from 1 and without gaps.
  RecID GetNewTarget(const F_ObjectPTR& pointer);

  std::map<const OBL_BaseObject*, FBL_ArraySet> mTargets;  // with their records in order
};
