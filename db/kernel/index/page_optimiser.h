// Puts the pages of a page file into their logical order.
#pragma once

#include "db/kernel/index/page_file.h"
#include "db/kernel/storage/task.h"

// Writes the pages into a new file that then takes the old one's place. When it fails or is
// stopped, the page file stays as it was. The page file must be open.
class FBL_PageOptimiser : public FBL_Task {
 public:
  explicit FBL_PageOptimiser(FBL_PageFile& file);

  void Run() override;

 private:
  void WriteCopy(FBL_EmbededFile& copy);

  FBL_PageFile& mFile;
};
