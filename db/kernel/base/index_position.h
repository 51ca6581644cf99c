#pragma once

#include "db/kernel/base/integers.h"

// A place in a secondary index: an entry of one of its logical pages, or one of the two ends.
struct FBL_IndexPosition {
  enum Kind : u8 { kBeforeFirst = 0, kAtEntry = 1, kPastLast = 2 };

  FBL_IndexPosition(u32 page, u16 entry) : kind(kAtEntry), page(page), entry(entry) {}
  // The two ends sort by page and entry too: all bits are 0 before the first and 1 past the last.
  explicit FBL_IndexPosition(Kind kind)
      : kind(kind),
        page(kind == kPastLast ? 0xFFFFFFFF : 0),
        entry(kind == kPastLast ? 0xFFFF : 0) {}

  friend bool operator==(const FBL_IndexPosition&, const FBL_IndexPosition&) = default;

  Kind kind;
  u32 page;
  u16 entry;
};
