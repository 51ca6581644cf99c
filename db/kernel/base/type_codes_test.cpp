/*
 * Checks that names lead back to their codes, and pins down the two types that dumps call by
 * another name.
 */
#include "db/kernel/base/type_codes.h"

#include <gtest/gtest.h>

namespace {

TEST(TypeCodesTest, NamesReadBackToTheirCodes) {
  for (u8 code = 1; code < kTypeLongDouble; ++code) {
    const FBL_String name = GetTypeName(code);
    // Codes 11 and 16 have no name, and an empty name reads as 0.
    EXPECT_EQ(GetTypeCodeByName(name), name.IsEmpty() ? 0 : code) << name.CString();
  }
  EXPECT_EQ(GetTypeName(kTypeLong), "Long");
  EXPECT_EQ(GetTypeName(kTypeULLong), "ULong Long");
  EXPECT_EQ(GetTypeCodeByName("Long "), 0);
  EXPECT_EQ(GetTypeCodeByName("long"), 0);
  EXPECT_EQ(GetTypeName(0), "");
  // A code beyond the table gets an empty name instead of a read past its end.
  EXPECT_EQ(GetTypeName(255), "");
}

TEST(TypeCodesTest, TwoCodesHaveOtherNamesInDumps) {
  EXPECT_EQ(GetTypeName(kTypeLongDouble), "Long Double");
  EXPECT_EQ(GetTypeCodeByName("Long Double"), 0);
  EXPECT_EQ(GetTypeCodeByName("LDouble"), kTypeLongDouble);
  EXPECT_EQ(GetTypeName(kTypeRecID), "");
  EXPECT_EQ(GetTypeCodeByName("ID"), kTypeRecID);
}

}  // namespace
