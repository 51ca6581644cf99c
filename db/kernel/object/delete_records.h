// The task that deletes a set of records of a base object.
#pragma once

#include <memory>

#include "db/kernel/storage/record_set.h"
#include "db/kernel/storage/task.h"

class OBL_BaseObject;

// In ascending order. A record that any thread has locked, that a link protects or that is gone
// already is passed over.
class OBL_DeleteRecords : public FBL_Task {
 public:
  OBL_DeleteRecords(OBL_BaseObject& object, std::unique_ptr<FBL_Set> records,
                    const char* name = "DeleteRecords");

  void Run() override;

 private:
  bool GoTogether();
  void DeleteTogether();
  void DeleteOneByOne();

  OBL_BaseObject& mObject;
  std::unique_ptr<FBL_Set> mRecords;
};
