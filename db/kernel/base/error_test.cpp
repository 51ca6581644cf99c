#include "db/kernel/base/error.h"

#include <gtest/gtest.h>

namespace {

TEST(ErrorTest, FindsCodesAndTexts) {
  EXPECT_EQ(ErrorIndex(0), 1u);
  EXPECT_EQ(ErrorIndex(640), 91u);
  EXPECT_EQ(ErrorIndex(2), 0u);
  EXPECT_EQ(ErrorIndex(kErrorEndOfFile), 0u);

  FBL_String text("old");
  xFBL_NeedLeftBound().GetErrorString(&text);
  EXPECT_EQ(text, "Need left bound");
  xFBL_Exception(5).GetErrorString(&text);
  EXPECT_EQ(text, "");
  xFBL_Exception(5).GetErrorString(nullptr);
}

TEST(ErrorTest, MessageReplacesTheTextInCopiesToo) {
  FBL_String text;
  try {
    const xFBL_Exception original(kErrorParser, "line 3");
    throw original;
  } catch (const xFBL_Exception& error) {
    error.GetErrorString(&text);
    EXPECT_EQ(error.GetCode(), kErrorParser);
    EXPECT_STREQ(error.what(), "line 3");
  }
  EXPECT_EQ(text, "line 3");
}

template <class Kind, class Thrown>
i32 CodeCaughtAs(const Thrown& thrown) {
  try {
    throw thrown;
  } catch (const Kind& error) {
    return error.GetCode();
  } catch (...) {
    return -1;
  }
}

TEST(ErrorTest, IsCaughtByKind) {
  EXPECT_EQ(CodeCaughtAs<xFBL_DataFileError>(xFBL_WrongStructureEncryptionKey()), 328);
  EXPECT_EQ(CodeCaughtAs<xFBL_IndexError>(xFBL_InvPage()), 372);
  EXPECT_EQ(CodeCaughtAs<xFBL_IndexError>(xFBL_FieldIsUnique()), -1);
  EXPECT_EQ(CodeCaughtAs<xOBL_RelationError>(xOBL_RelationIsNotEmpty()), 551);
  EXPECT_EQ(CodeCaughtAs<xOBL_Exception>(xOBL_ParserError(kErrorSyntaxError)), 604);
  EXPECT_EQ(CodeCaughtAs<xFBL_ParserError>(xOBL_ParserError(kErrorSyntaxError)), -1);
}

}  // namespace
