/*
 * Runs a relation of record pairs against tables on disk: which pairs the kinds let in, what a
 * deletion takes along, and what is left when the database is opened again or cut off while open.
 * The fixture makes two tables of eight records, and a test joins them through Relate, then links,
 * looks up and deletes by record number. Records count from 1 in the order they were added, so 5
 * is just the fifth one. Reopening invalidates table and link pointers, so tests fetch both by
 * name afterwards; Crash does this for left and right itself.
 */
#include "db/sql/query/relation.h"

#include <gtest/gtest.h>

#include "db/kernel/object/object_test_support.h"

namespace {

using Found = std::vector<RecID>;
using Link = OBL_Link;

class RelationTest : public ObjectTest {
 protected:
  RelationTest() {
    InitRelations();
    left = &MakeTable("Left", 8);
    right = &MakeTable("Right", 8);
  }

  Object& MakeTable(const char* name, u32 records) {
    Object& object = Create(name, {kTypeLong});
    for (u32 i = 0; i < records; ++i) Add(object, {"7"});
    return object;
  }

  // The control goes to branch 1 alone. Branch 2 has kSetNull, so deleting a record of b only
  // unlinks it, whatever the test asks for. Both branches must be there before OpenStorage, which
  // throws otherwise.
  OBL_BinRelation& Relate(Object& a, Link::BranchKind aKind, Object& b, Link::BranchKind bKind,
                          Link::DeletionControl control = Link::kSetNull) {
    auto* const relation = new OBL_BinRelation("Owns");
    relation->AddBranch(&a, aKind, control);
    relation->AddBranch(&b, bKind, Link::kSetNull);
    relation->SaveToSysItems();
    relation->OpenStorage();
    return *relation;
  }

  // Returns false when the relation refuses the pair. This overload would hide the Add of
  // ObjectTest that fills tables, hence the using-declaration after it.
  static bool Add(OBL_Link& link, RecID a, RecID b) {
    const RecID pair[] = {a, b};
    return link.AddLink(pair);
  }
  using ObjectTest::Add;

  static Found Linked(OBL_Link& link, u16 branch, RecID record) {
    return Records(link.LinkedRecords(branch, record).get());
  }

  static bool Delete(Object& object, RecID record) {
    return object.GoToRecord(record) && object.DeleteRecord();
  }

  // Goes on with what a process leaves that ends now.
  void Crash() {
    // The files are copied while the database is still open, so the copy lacks whatever closing
    // would write.
    database->Flush();
    const std::string copy = folder + "/copy";
    std::filesystem::create_directory(copy);
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
      // The copy directory lies inside the folder that is being read and must not be copied into
      // itself.
      if (file.is_regular_file()) std::filesystem::copy(file, copy / file.path().filename());
    }
    // Closing may still write to the files. That is why the copies are put back only afterwards,
    // over the result.
    database = nullptr;
    for (const auto& file : std::filesystem::directory_iterator(copy)) {
      std::filesystem::copy(file, folder / file.path().filename(),
                            std::filesystem::copy_options::overwrite_existing);
    }
    // A second Crash needs an empty directory, since the first copy loop doesn't overwrite and
    // would throw on a file that exists.
    std::filesystem::remove_all(copy);
    Reopen();
    left = &Table("Left");
    right = &Table("Right");
  }

  Object* left;
  Object* right;
};

TEST_F(RelationTest, KindsDecideWhatCanBeLinked) {
  // canShareRight says whether two left records may have the same right partner, which depends on
  // the kind of the left branch, and canShareLeft the reverse. With kOne and kMany, 2-5 is refused
  // because 5 already has 1, while 1-6 is accepted.
  struct Case {
    Link::BranchKind left, right;
    bool canShareRight, canShareLeft;
  };
  for (const Case& c :
       {Case{Link::kMany, Link::kMany, true, true}, Case{Link::kOne, Link::kMany, false, true},
        Case{Link::kMany, Link::kOne, true, false}, Case{Link::kOne, Link::kOne, false, false}}) {
    OBL_BinRelation& link = Relate(*left, c.left, *right, c.right);
    EXPECT_TRUE(link.IsEmpty());
    EXPECT_TRUE(Add(link, 1, 5));
    // The same pair is refused a second time even when both branches are kMany.
    EXPECT_FALSE(Add(link, 1, 5));
    EXPECT_FALSE(Add(link, 1, 99));  // no such record
    EXPECT_EQ(Add(link, 2, 5), c.canShareRight);
    EXPECT_EQ(Add(link, 1, 6), c.canShareLeft);
    EXPECT_EQ(Linked(link, 1, 1), c.canShareLeft ? (Found{5, 6}) : Found{5});
    EXPECT_EQ(Linked(link, 2, 5), c.canShareRight ? (Found{1, 2}) : Found{1});
    EXPECT_EQ(Records(link.LinkedRecordSet(1).get()), c.canShareLeft ? (Found{5, 6}) : Found{5});
    EXPECT_EQ(link.CountLinked(2, 6), c.canShareLeft ? 1u : 0u);
    EXPECT_EQ(link.CountLinked(2, 0), 0u);
    EXPECT_EQ(CodeOf([&] { link.Drop(); }), kErrorRelationNotEmpty);

    // Goes through all four combinations, though 2-6 was never linked: removing a pair that isn't
    // there must do no harm.
    for (const RecID a : {1u, 2u}) {
      for (const RecID b : {5u, 6u}) {
        const RecID pair[] = {a, b};
        link.RemoveLink(pair);
      }
    }
    link.Drop();
    EXPECT_EQ(left->CountLinksTo(right), 0);
  }
}

TEST_F(RelationTest, IsStoredWithTheSchema) {
  OBL_BinRelation& made = Relate(*left, Link::kOne, *right, Link::kMany, Link::kCascade);
  EXPECT_TRUE(Add(made, 1, 5) && Add(made, 1, 8));
  Reopen();
  OBL_Link* const link = Table("Right").GetLinkTo(&Table("Left"), 1);
  ASSERT_NE(link, nullptr);
  EXPECT_EQ(link->GetLinkName(), "Owns");
  EXPECT_EQ(link->BranchTable(1), &Table("Left"));
  // Both variables start with the value that is not expected, so the checks fail if GetBranchInfo
  // leaves them alone.
  Link::BranchKind kind = Link::kMany;
  Link::DeletionControl control = Link::kSetNull;
  link->GetBranchInfo(1, kind, control);
  EXPECT_EQ(kind, Link::kOne);
  EXPECT_EQ(control, Link::kCascade);
  EXPECT_EQ(Linked(*link, 1, 1), (Found{5, 8}));
  EXPECT_FALSE(Add(*link, 2, 5));

  // A table can't go before its pairs; with it goes the relation.
  EXPECT_EQ(CodeOf([&] { Table("Left").Drop(); }), kErrorRelationNotEmpty);
  EXPECT_EQ(Table("Left").GetRecordCount(), 8u);
  Table("Left").DeleteAllRecords();  // cascades
  // Records 5 and 8 went with their partner 1, which leaves 6 of 8.
  EXPECT_EQ(Table("Right").GetRecordCount(), 6u);
  Table("Left").Drop();
  Reopen();
  EXPECT_TRUE(Table("Right").GetLinks().IsEmpty());
}

TEST_F(RelationTest, FollowsDeletedRecords) {
  OBL_BinRelation& link = Relate(*left, Link::kMany, *right, Link::kMany, Link::kCascade);
  for (const auto& [a, b] : {std::pair{1, 1}, {1, 2}, {2, 2}, {3, 3}}) Add(link, a, b);
  EXPECT_TRUE(Delete(*right, 3));  // only unlinks
  EXPECT_EQ(left->GetRecordCount(), 8u);
  // The cascade takes 1 and 2 on the right. With the right 2 goes its other pair, 2-2, so the
  // relation is empty although the left 2 still exists.
  EXPECT_TRUE(Delete(*left, 1));
  EXPECT_EQ(Records(right->GetAllRecords().get()), (Found{4, 5, 6, 7, 8}));
  EXPECT_TRUE(link.IsEmpty());

  Add(link, 2, 4);
  right->DeleteAllRecords();
  EXPECT_TRUE(link.IsEmpty());
  EXPECT_EQ(left->GetRecordCount(), 7u);
}

TEST_F(RelationTest, JoinsATableWithItself) {
  constexpr u32 kLength = 3000;  // a chain that would be too deep for a recursion
  Object& object = MakeTable("Chain", kLength + 2);
  OBL_BinRelation& link = Relate(object, Link::kMany, object, Link::kMany, Link::kCascade);
  for (RecID record = 1; record < kLength; ++record) Add(link, record, record + 1);
  // The ring closes at 3000-1, so a cascade comes back to the record it started from and has to
  // end there.
  Add(link, kLength, 1);  // a ring
  Add(link, kLength + 1, kLength + 2);
  // In a table joined with itself only the branch tells the direction: 7 has 8 as its partner from
  // the left and 6 from the right.
  EXPECT_EQ(Linked(link, 1, 7), Found{8});
  EXPECT_EQ(Linked(link, 2, 7), Found{6});
  EXPECT_TRUE(Delete(object, kLength + 2));  // stands on the right only
  EXPECT_EQ(link.CountLinked(1, kLength + 1), 0u);
  // The cascade runs from 100 up to 3000, on to 1 and up to 99. Only 3001 stays, as it was never
  // part of the ring.
  EXPECT_TRUE(Delete(object, 100));
  EXPECT_EQ(Records(object.GetAllRecords().get()), Found{kLength + 1});
}

TEST_F(RelationTest, ChangesItsKindWhenThePairsAllowIt) {
  OBL_BinRelation& link = Relate(*left, Link::kMany, *right, Link::kMany);
  Add(link, 1, 5);
  Add(link, 2, 5);
  // Record 5 has two partners, which kOne for branch 1 forbids. The other change is possible
  // because 1 and 2 have one partner each.
  EXPECT_EQ(CodeOf([&] { link.SetBranchInfo(1, Link::kOne, Link::kSetNull); }), kErrorFieldUnique);
  EXPECT_EQ(Linked(link, 2, 5), (Found{1, 2}));
  link.SetBranchInfo(2, Link::kOne, Link::kSetNull);
  EXPECT_FALSE(Add(link, 1, 6));
  EXPECT_EQ(Linked(link, 1, 1), Found{5});
  EXPECT_EQ(Linked(link, 2, 5), (Found{1, 2}));
}

// Indexes of fields build themselves anew after a crash. The pairs are nowhere else.
TEST_F(RelationTest, PairsSurviveACrash) {
  OBL_BinRelation& link = Relate(*left, Link::kMany, *right, Link::kOne);
  left->FindField("A")->SetFlag(kIndexed, true);
  Add(link, 1, 5);
  Add(link, 2, 5);
  // The second round starts from files that were already recovered once.
  for (u32 i = 0; i < 2; ++i) {
    Crash();
    OBL_Link& kept = *left->GetLinkTo(right, 1);
    EXPECT_EQ(Linked(kept, 1, 1), Found{5});
    EXPECT_EQ(Linked(kept, 2, 5), (Found{1, 2}));
    EXPECT_EQ(Find(*left, "A", "7").size(), 8u);
    EXPECT_FALSE(Add(kept, 1, 6));
  }
}

// The files of the pairs have ids that belong to fields by right.
TEST_F(RelationTest, PairsMakeWayForFieldsAndStayApart) {
  OBL_BinRelation& link = Relate(*left, Link::kMany, *right, Link::kMany);
  OBL_BinRelation& second = Relate(*left, Link::kMany, *right, Link::kMany);
  Add(link, 1, 5);
  Add(second, 1, 6);
  // Makes 24 indexed fields, B to Y, in each table, so that their files claim ids which the pairs
  // may be using.
  for (char name[] = "B"; *name < 'Z'; ++*name) {
    for (Object* const object : {left, right}) {
      object->CreateField(name, kTypeLong, {});
      object->FindField(name)->SetFlag(kIndexed, true);
    }
  }
  // The records are older than the field and read as 0 in it, so all eight are found.
  EXPECT_EQ(Find(*left, "K", "0").size(), 8u);
  left->DeleteField(left->FindField("C"));  // the others move up
  // Checks once in the running database and once after it was opened again.
  for (u32 i = 0; i < 2; ++i) {
    Found partners;
    // Both relations have the same name and tables. If their pairs got mixed up, one of them would
    // yield both partners or the wrong one.
    for (OBL_Link* const kept : Table("Left").GetLinks()) {
      for (const RecID partner : Linked(*kept, 1, 1)) partners.push_back(partner);
      EXPECT_EQ(Linked(*kept, 2, partners.back()), Found{1});
    }
    EXPECT_EQ(partners, (Found{5, 6}));
    Reopen();
  }
}

TEST_F(RelationTest, RefusesIncompleteDescriptions) {
  OBL_BinRelation relation("Broken");
  relation.AddBranch(left, Link::kMany, Link::kSetNull);
  EXPECT_EQ(CodeOf([&] { relation.OpenStorage(); }), kErrorAssertionNull);
  // The failed OpenStorage leaves the relation usable: it still takes its second branch, and only
  // the third is refused.
  relation.AddBranch(right, Link::kMany, Link::kSetNull);
  EXPECT_EQ(CodeOf([&] { relation.AddBranch(right, Link::kMany, Link::kSetNull); }),
            kErrorAssertionFailed);
}

}  // namespace
