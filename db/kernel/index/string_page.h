#pragma once

#include "db/kernel/index/counted_page.h"

// Counted pages whose keys are a length byte and so many characters; string_page.cpp describes what
// their header has in addition.
class FBL_StringPage : public FBL_CountedPage {
 public:
  FBL_StringPage(const FBL_PageFile& file, FBL_IndexedField& field);

 protected:
  u32 EntriesEnd(const FBL_PhysicalPage& page) const override;
  void SetEntries(FBL_PhysicalPage& page, u32 lastEntry, u32 end) override;
};
