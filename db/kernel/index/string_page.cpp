// A page of a string index is a counted page (counted_page.cpp) with a longer header:
//
//   0      u16, the number of keys
//   2      u16, the number of records
//   4      u16, where the last entry begins, counted from the first one
//   6      u16, the length of all entries together
//   8      the entries, each a length byte, the characters and the u32 count of records
#include "db/kernel/index/string_page.h"

namespace {
constexpr u32 kLastEntryOffset = 4;
constexpr u32 kEntriesSizeOffset = 6;
constexpr u32 kHeaderSize = 8;
}  // namespace

FBL_StringPage::FBL_StringPage(const FBL_PageFile& file, FBL_IndexedField& field)
    : FBL_CountedPage(file, field, kHeaderSize, 0) {}

u32 FBL_StringPage::EntriesEnd(const FBL_PhysicalPage& page) const {
  return kHeaderSize + page.Get<u16>(kEntriesSizeOffset);
}

void FBL_StringPage::SetEntries(FBL_PhysicalPage& page, u32 lastEntry, u32 end) {
  page.Set<u16>(kLastEntryOffset, lastEntry - kHeaderSize);
  page.Set<u16>(kEntriesSizeOffset, end - kHeaderSize);
}
