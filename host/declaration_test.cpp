#include "host/declaration.h"

#include <gtest/gtest.h>

#include "host/host.h"

namespace {

using host::Kind;

TEST(Declaration, ReadsEveryForm) {
  host::Declaration plain = host::ParseDeclaration("Close");
  EXPECT_EQ(plain.name, "Close");
  EXPECT_EQ(plain.result.kind, Kind::kNone);

  host::Declaration full = host::ParseDeclaration(
      "Private Function Find( binds() as String,size As integer = -5, Optional to as FolderItem, "
      "sep as string=\",)\" ) As Object");
  EXPECT_EQ(full.name, "Find");
  EXPECT_EQ(full.result.kind, Kind::kObject);
  EXPECT_EQ(full.result.className, "");
  ASSERT_EQ(full.parameters.size(), 4u);
  EXPECT_EQ(full.RequiredParameters(), 1u);
  EXPECT_TRUE(full.parameters[0].type.isArray);
  EXPECT_EQ(full.parameters[0].type.kind, Kind::kString);
  EXPECT_EQ(full.parameters[1].defaultValue, host::Literal(-5));
  EXPECT_EQ(full.parameters[2].type.className, "FolderItem");
  EXPECT_EQ(full.parameters[2].defaultValue, host::Literal(nullptr));
  EXPECT_EQ(full.parameters[3].defaultValue, host::Literal(std::string(",)")));
}

TEST(Declaration, RefusesWhatItCannotCall) {
  for (const char* text :
       {"", "F(", "F(a)", "F(a as Integer", "F(a as Integer) b", "F() as", "F(ByRef a as Integer)",
        "F(a as Integer = 1e12)", "F(a as String = \"x"}) {
    EXPECT_THROW(host::ParseDeclaration(text), host::UsageError) << text;
  }
}

}  // namespace
