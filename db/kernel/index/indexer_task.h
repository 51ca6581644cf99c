#pragma once

#include "db/kernel/storage/task.h"

class FBL_SecondaryIndex;

// Makes the file of an index from the records of its table; nothing when there is one. A build that
// fails or is stopped leaves no file.
class FBL_IndexerTask : public FBL_Task {
 public:
  FBL_IndexerTask(const char* name, FBL_SecondaryIndex& index) : FBL_Task(name), mIndex(index) {}

  void Run() override;

 private:
  void Fill();

  FBL_SecondaryIndex& mIndex;
};
