/*
 * Tests links made from two fields, through MakeFieldLink as a statement would make them. Tables
 * with a few records are created, their fields linked, and the partners of single records looked
 * up from either side. The expected lists are record numbers, which follow from the order in which
 * the records were added. Covered are refused pairs, strings that are nearly equal, differing
 * languages, inherited fields, record numbers and calculated values.
 */
#include "db/sql/query/key_relation.h"

#include <gtest/gtest.h>

#include "db/kernel/field/string_field.h"
#include "db/kernel/object/object_pointer.h"
#include "db/kernel/object/object_test_support.h"
#include "db/sql/formula/formulas.h"
#include "db/sql/query/join_set_builder.h"
#include "db/sql/query/statement.h"

namespace {

using Found = std::vector<RecID>;

class KeyRelationTest : public ObjectTest {
 protected:
  // The left table is entry 0 and the right one entry 1, as the two fields' numbers say.
  static SQL_LInfo Link(Object& left, const char* leftField, Object& right,
                        const char* rightField) {
    const SQL_ObjectsArray objects{{&left, ""}, {&right, ""}};
    return MakeFieldLink(objects, {left.FindField(leftField), 0}, {right.FindField(rightField), 1},
                         SQL_LInfo::kInner);
  }

  // Looked up from the left entry, and from the right one for the record given.
  static Found FromLeft(const SQL_LInfo& link, RecID record) {
    return LookUp(link, link.leftBranch, record);
  }
  static Found FromRight(const SQL_LInfo& link, RecID record) {
    // The branches are 1 and 2, so 3 minus one of them is the other.
    return LookUp(link, static_cast<u16>(3 - link.leftBranch), record);
  }
  // Keeps to the order that a link needs: begin, look up, end. The records are copied out before
  // the lookup ends.
  static Found LookUp(const SQL_LInfo& link, u16 branch, RecID record) {
    link.link->BeginLinkLookup(branch);
    const Found found = Records(link.link->LinkedRecords(branch, record).get());
    link.link->EndLinkLookup();
    return found;
  }
};

TEST_F(KeyRelationTest, RefusesFieldsThatCannotBeCompared) {
  Object& target = Create("Target", {kTypeLong});
  Object& a = Create("A", {kTypeLong, kTypeString, kTypeText, kTypeBLOB, kTypeFixedBinary});
  Object& b = Create("B", {kTypeLong, kTypeVarChar, kTypeText, kTypeBLOB, kTypeFixedBinary});
  Object::FieldSettings settings;
  settings.target = &target;
  // P points to Target, so its values are no record numbers of B, and the pair with B's RecID
  // below must fail.
  a.CreateField("P", kTypeObjectPtr, settings);
  const auto codeOf = [&](const char* left, const char* right) {
    return CodeOf([&] { Link(a, left, b, right); });
  };
  EXPECT_EQ(codeOf("A", "A"), 0);
  EXPECT_EQ(codeOf("B", "B"), 0);
  for (const auto& [left, right] : {std::pair{"A", "B"},
                                    {"C", "C"},
                                    {"D", "D"},
                                    {"E", "E"},
                                    {"B", "C"},
                                    {"P", "RecID"},
                                    {"A", "RecID"}}) {
    EXPECT_EQ(codeOf(left, right), kErrorWrongLink) << left << " = " << right;
  }
  const SQL_ObjectsArray objects{{&a, ""}};
  EXPECT_EQ(
      CodeOf([&] {
        // Both fields are of entry 0, and a link needs two entries.
        MakeFieldLink(objects, {a.FindField("A"), 0}, {a.FindField("A"), 0}, SQL_LInfo::kInner);
      }),
      kErrorWrongLink);
}

TEST_F(KeyRelationTest, LinksEqualValuesOnly) {
  const std::string longText(260, 'x');
  const std::string longer = longText + "y";
  // The results must be the same whether V has a plain index or one by words.
  for (const bool byWords : {false, true}) {
    Object& a = Create(byWords ? "A1" : "A0", {kTypeVarChar});
    Object& b = Create(byWords ? "B1" : "B0", {});
    Object::FieldSettings settings;
    // "abcdefghij" just fits into ten characters, while "abcdefghijk" loses its last one in S but
    // not in V.
    settings.size = 10;
    b.CreateField("S", kTypeString, settings);
    b.CreateField("V", kTypeVarChar, {});
    for (Object* const object : {&a, &b}) {
      for (FBL_BaseField* const field : object->GetFields()) field->SetFlag(kNullable, true);
    }
    if (byWords) b.FindField("V")->SetFlag(kIndexByWords, true);
    for (const char* const value :
         {"", "abcdefghij", "abcdefghijk", longText.c_str(), "new york"}) {
      Add(a, {value});
    }
    for (const char* const value : {"", "abcdefghijk", "york", longer.c_str(), "new york"}) {
      Add(b, {value, value});
    }
    const SQL_LInfo shortKey = Link(a, "A", b, "S");  // "abcdefghijk" was cut there
    EXPECT_EQ(FromLeft(shortKey, 1), Found{});
    EXPECT_EQ(FromLeft(shortKey, 2), Found{2});
    // The value searched for isn't cut to the size of S: the eleven characters of record 3 don't
    // equal the ten that are stored.
    EXPECT_EQ(FromLeft(shortKey, 3), Found{});
    const SQL_LInfo key = Link(a, "A", b, "V");
    EXPECT_EQ(FromLeft(key, 3), Found{2});
    // 260 times x against the same with a y behind it: an equal beginning isn't enough.
    EXPECT_EQ(FromLeft(key, 4), Found{});
    EXPECT_EQ(FromLeft(key, 5), Found{5});
    // "york" is a word of "new york", but only whole texts may match.
    EXPECT_EQ(FromRight(key, 3), Found{});
    EXPECT_EQ(FromRight(key, 5), Found{5});
    EXPECT_EQ(FromRight(key, 1), Found{});
  }
}

// What a language finds equal must be so from both sides.
TEST_F(KeyRelationTest, LanguagesMustAgree) {
  Object& a = Create("A", {kTypeString});
  Object& b = Create("B", {kTypeString});
  // Only B's field gets this language, under which both spellings are equal, while A's tells them
  // apart. Each record must therefore find just the one with its own spelling, whichever side is
  // asked.
  dynamic_cast<BF_STRING&>(*b.FindField("A")).SetLanguageByName("English", true);
  for (const char* const value : {"abc", "ABC"}) {
    Add(a, {value});
    Add(b, {value});
  }
  const SQL_LInfo key = Link(a, "A", b, "A");
  for (const RecID record : {1u, 2u}) {
    EXPECT_EQ(FromLeft(key, record), Found{record});
    EXPECT_EQ(FromRight(key, record), Found{record});
  }
}

TEST_F(KeyRelationTest, RecordNumbersAndInheritedFields) {
  Object& target = Create("Target", {kTypeLong});
  Object& parent = Create("Parent", {kTypeLong});
  Object::FieldSettings settings;
  settings.target = &target;
  parent.CreateField("P", kTypeObjectPtr, settings);
  Object& child = Create("Child", {}, &parent);
  for (const char* const value : {"10", "20", "30"}) Add(target, {value});
  // Belongs to the parent alone. It holds 30 and points to target 1, so it would turn up below if
  // the parent's records weren't mapped to the child's.
  Add(parent, {"30", "1"});
  Add(child, {"20", "3"});  // record 1 here, 2 of the parent
  Add(child, {"30", "2"});

  const SQL_LInfo pointer = Link(child, "P", target, "RecID");
  EXPECT_EQ(FromLeft(pointer, 1), Found{3});
  EXPECT_EQ(FromRight(pointer, 2), Found{2});
  // Only the parent's own record points to target 1, and that is no record of the child.
  EXPECT_EQ(FromRight(pointer, 1), Found{});
  const SQL_LInfo key = Link(target, "A", child, "A");
  // The parent has 30 in records 1 and 3; record 3 is the child's 2.
  EXPECT_EQ(FromLeft(key, 3), Found{2});
  EXPECT_EQ(FromRight(key, 1), Found{2});
  const SQL_LInfo same = Link(target, "RecID", child, "RecID");
  EXPECT_EQ(FromLeft(same, 2), Found{2});
  // The child has two records, so number 3 has no partner there.
  EXPECT_EQ(FromLeft(same, 3), Found{});

  // Starts with the opposite of the expected kind, so that the call has to set it.
  OBL_Link::BranchKind kind = OBL_Link::kMany;
  OBL_Link::DeletionControl control = OBL_Link::kSetNull;
  pointer.link->GetBranchInfo(2, kind, control);
  EXPECT_EQ(kind, OBL_Link::kOne);
  EXPECT_TRUE(pointer.link->HasManyBranch());
  // Record numbers are unique on both sides, so neither branch is of kind kMany.
  EXPECT_FALSE(same.link->HasManyBranch());
}

TEST_F(KeyRelationTest, CalculatedFields) {
  // Needed before a field can be given a method text.
  InitFormulas();
  Object& a = Create("A", {kTypeLong});
  Object& b = Create("B", {kTypeLong});
  Object::FieldSettings settings;
  settings.methodText = "A * 2";
  b.CreateField("Twice", kTypeLong, settings);
  for (const char* const value : {"4", "6"}) Add(a, {value});
  // Twice becomes 6, 4, 6. So the 4 of A finds record 2, and the 6 finds records 1 and 3.
  for (const char* const value : {"3", "2", "3"}) Add(b, {value});
  const SQL_LInfo key = Link(a, "A", b, "Twice");
  EXPECT_EQ(FromLeft(key, 1), Found{2});
  EXPECT_EQ(FromLeft(key, 2), (Found{1, 3}));
  EXPECT_EQ(FromRight(key, 3), Found{2});
  // This is a global, so it is reset for the tests that run afterwards.
  FormulaCompiler = nullptr;
}

}  // namespace
