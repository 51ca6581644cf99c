/*
 * Checks a pointer field between two small objects, both as a field of its owner and as a link
 * that either side can follow. The fixture builds the same three owner and three target records
 * for each test, and the tests then change the link, its target or the records and read the rows
 * back. Several reopen the database halfway, so what they compare afterwards is what was stored.
 * The last two go further: a long random run of additions and deletions, and an index with false
 * entries.
 */
#include "db/kernel/object/object_pointer.h"

#include "db/kernel/object/object_test_support.h"

namespace {

using Found = std::vector<RecID>;
using Rows_ = std::vector<std::string>;

// Owner records 1, 2, 3 point to the target's 2, 2 and nowhere.
class ObjectPointerTest : public ObjectTest {
 protected:
  // The target comes first because the settings of the pointer field need its address. Its records
  // come before the owner's, so that the pointers to 2 have a record to point to.
  ObjectPointerTest() {
    Object& target = Create("Target", {kTypeLong});
    Object& owner = Create("Owner", {});
    Object::FieldSettings settings;
    settings.target = &target;
    owner.CreateField("Link", kTypeObjectPtr, settings);
    for (const char* const key : {"10", "20", "30"}) Add(target, {key});
    for (const char* const to : {"2", "2", "0"}) Add(owner, {to});
  }

  // The field is looked up by name at each call, so nothing is held over a Reopen. After a SetName
  // this no longer finds it.
  F_ObjectPTR& Link() { return dynamic_cast<F_ObjectPTR&>(*Table("Owner").FindField("Link")); }
  Found Linked(u16 from, RecID record) { return Records(Link().LinkedRecords(from, record).get()); }
};

TEST_F(ObjectPointerTest, LooksUpFromBothSides) {
  // Each pass asks in both directions, so a run begun for one side must not disturb answers for
  // the other. With 0 no run is begun, and EndLinkLookup has to bear that.
  for (const u16 from : {u16{1}, u16{2}, u16{0}}) {  // in a run of look-ups, and without one
    if (from != 0) Link().BeginLinkLookup(from);
    EXPECT_EQ(Linked(1, 1), Found{2});
    EXPECT_EQ(Linked(1, 3), Found{});
    // The owner has no record 9, and that gives an empty result like a pointer to nowhere.
    EXPECT_EQ(Linked(1, 9), Found{});
    EXPECT_EQ(Linked(2, 2), (Found{1, 2}));
    // Owner record 3 holds 0, yet it must not be found as linked to a record 0.
    EXPECT_EQ(Linked(2, 0), Found{});
    EXPECT_EQ(Link().CountLinked(2, 2), 2u);
    EXPECT_EQ(Link().CountLinked(1, 3), 0u);
    Link().EndLinkLookup();
  }
  // From branch 1 the set holds the targets in use, so 2 is there once for its two owners; from
  // branch 2 it holds the owners that point somewhere.
  EXPECT_EQ(Records(Link().LinkedRecordSet(1).get()), Found{2});
  EXPECT_EQ(Records(Link().LinkedRecordSet(2).get()), (Found{1, 2}));
  EXPECT_TRUE(Link().AreLinked(&Table("Owner"), &Table("Target")));
  EXPECT_FALSE(Link().AreLinked(&Table("Owner"), &Table("Owner")));
  EXPECT_TRUE(Link().HasManyBranch());
}

TEST_F(ObjectPointerTest, LinksOneToOneWhenUnique) {
  // Refused because owner records 1 and 2 both point to 2.
  EXPECT_EQ(CodeOf([&] { Link().SetFlag(kUnique, true); }), kErrorFieldUnique);
  const RecID second[] = {2, 2};
  const RecID wrong[] = {2, 1};
  // Owner record 2 points to 2 and not to 1, so removing this pair must leave its pointer alone.
  Link().RemoveLink(wrong);
  EXPECT_EQ(Linked(1, 2), Found{2});
  Link().RemoveLink(second);
  // Works now, as the pointers are 2, 0, 0 and the two zeros are no duplicates.
  Link().SetBranchInfo(1, OBL_Link::kOne, OBL_Link::kSetNull);
  EXPECT_FALSE(Link().HasManyBranch());
  // Target 2 is still held by owner record 1. The next pair fails for another reason: the target
  // has no record 7.
  EXPECT_FALSE(Link().AddLink(second));
  const RecID missing[] = {2, 7};
  EXPECT_FALSE(Link().AddLink(missing));
  const RecID free[] = {2, 3};
  EXPECT_TRUE(Link().AddLink(free));
  EXPECT_EQ(Rows(Table("Owner")), (Rows_{"2", "3", "0"}));
  Reopen();
  EXPECT_FALSE(Link().HasManyBranch());
}

TEST_F(ObjectPointerTest, AnotherTargetClearsThePointers) {
  Object& other = Create("Other", {kTypeLong});
  // Record 1 is locked while the target changes, and its pointer is expected to be cleared like
  // the others.
  Table("Owner").GetOwnTable()->LockRecord(1);
  Link().SetTarget(&other, true);
  Link().SetDeletionControl(OBL_Link::kCascade, true);
  Link().SetName("Renamed", true);
  EXPECT_EQ(Rows(Table("Owner")), (Rows_{"0", "0", "0"}));
  EXPECT_TRUE(Table("Target").GetLinks().IsEmpty());
  Reopen();
  auto* const link = dynamic_cast<F_ObjectPTR*>(Table("Other").FindLink("Renamed"));
  ASSERT_NE(link, nullptr);
  EXPECT_EQ(link->GetTarget(), &Table("Other"));
  EXPECT_EQ(link->GetDeletionControl(), OBL_Link::kCascade);

  // A renamed target is found too, and a link that is dropped leaves nothing behind.
  Table("Other").SetName("Another");
  Reopen();
  const u32 items = database->GetSysItems()->GetRecordCount();
  EXPECT_EQ(Table("Another").GetLinks().Count(), 1u);
  Table("Another").GetLinks().GetItem(1)->Drop();
  EXPECT_TRUE(Table("Another").GetLinks().IsEmpty());
  EXPECT_EQ(Table("Owner").GetFieldCount(), 0);
  // At least six items have to go: of 40, no more than 34 may be left.
  EXPECT_LT(database->GetSysItems()->GetRecordCount(), items - 5);
}

TEST_F(ObjectPointerTest, DerivedObjectsShareTheLink) {
  Object& child = Create("Child", {kTypeLong}, &Table("Owner"), Object::kOneChild);
  // The inherited field comes first in the row, so 3 is the pointer and 7 the child's own value.
  // After the change of target only the pointer is cleared, which gives "0 7".
  Add(child, {"3", "7"});
  Object& other = Create("Other", {kTypeLong});
  auto* const copy = dynamic_cast<F_ObjectPTR*>(child.FindField("Link"));
  ASSERT_NE(copy, nullptr);
  EXPECT_EQ(copy->GetTarget(), &Table("Target"));
  Link().SetTarget(&other, true);
  EXPECT_EQ(copy->GetTarget(), &other);
  EXPECT_EQ(Rows(child), Rows_{"0 7"});
  other.Drop();
  EXPECT_EQ(copy->GetTarget(), nullptr);
}

TEST_F(ObjectPointerTest, TakesOverKeysOfARelationalLink) {
  Object& owner = Table("Owner");
  owner.CreateField("Key", kTypeString, {});
  // Key 30 leads to target record 3. The empty key of record 2 leaves the pointer 2 from the
  // fixture as it was. Key 20 is in target records 2 and 4 once the fourth is added.
  const char* const keys[] = {"30", "", "20"};
  for (RecID record = 1; record <= 3; ++record) {
    owner.GoToRecord(record);
    owner.FindField("Key")->SetFromText(keys[record - 1]);
    owner.UpdateRecord();
  }
  Add(Table("Target"), {"20"});
  Link().ConvertFromRDB(*Table("Target").FindField("A"), *owner.FindField("Key"));
  EXPECT_EQ(Rows(owner), (Rows_{"3 30", "2 -", "4 20"}));  // the later of two with the same key
  EXPECT_EQ(Linked(2, 4), Found{3});
}

// Rings of three objects in random states: nothing points to a record that is gone, whatever goes.
TEST_F(ObjectPointerTest, NoPointerOutlivesItsRecord) {
  const char* const names[] = {"X", "Y", "Z"};
  const OBL_Link::DeletionControl controls[] = {OBL_Link::kSetNull, OBL_Link::kCascade,
                                                OBL_Link::kRestrict};
  for (const char* const name : names) Create(name, {});
  // Field j of object i points to object (i + j) % 3. So P points to its own object and sets null,
  // while Q cascades round the ring X, Y, Z, X and R restricts round it the other way.
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {
      Object::FieldSettings settings;
      settings.target = &Table(names[(i + j) % 3]);
      settings.control = controls[j];
      Table(names[i]).CreateField(j == 0 ? "P" : j == 1 ? "Q" : "R", kTypeObjectPtr, settings);
    }
  }
  u32 seed = 7;
  const auto random = [&seed](u32 below) {
    // The seed is fixed, so each run takes the same steps. The upper half of the number is used,
    // as the low bits of such a generator repeat quickly.
    seed = seed * 1664525 + 1013904223;
    return (seed >> 16) % below;
  };
  for (int step = 0; step < 400; ++step) {
    Object& object = Table(names[random(3)]);
    if (random(3) != 0 || object.GetRecordCount() == 0) {
      object.SetBlank();
      for (FBL_BaseField* const field : object.GetFields()) {
        const Object& target = *dynamic_cast<F_ObjectPTR&>(*field).GetTarget();
        const RecID to = random(target.GetOwnTable()->GetMaxRecID() + 1);
        // The number may be that of a record already deleted; the pointer then stays blank.
        if (target.GetOwnTable()->GetRecordFile().GetBit(to)) field->SetValue(&to);
      }
      object.AddRecord();
    } else if (object.GoToRecord(random(object.GetOwnTable()->GetMaxRecID()) + 1)) {
      const RecID record = object.GetCurrentRecord();
      const bool isDeleted = object.DeleteRecord();
      // A refused deletion must leave the record, an accepted one must remove it.
      EXPECT_NE(object.GetOwnTable()->GetRecordFile().GetBit(record), isDeleted);
    }
    if (step % 10 != 0) continue;
    for (const char* const name : names) {
      for (FBL_BaseField* const field : Table(name).GetFields()) {
        auto& pointer = dynamic_cast<F_ObjectPTR&>(*field);
        const auto dangling = pointer.LinkedRecordSet(1);
        const auto live = pointer.GetTarget()->GetAllRecords();
        live->Invert();
        // Leaves the targets that are pointed to but don't exist: with pointers to 2 and 5 and
        // live records 1 and 2, that is 5.
        dangling->AndWith(*live);
        ASSERT_TRUE(dangling->IsEmpty()) << step << name << field->GetName().CString();
      }
    }
  }
  FBL_String report;
  EXPECT_TRUE(database->Diagnose(report, true)) << report.CString();
}

TEST_F(ObjectPointerTest, ADamagedIndexLeadsToNoOtherRecord) {
  const RecID target = 2;
  Link().GetIndex().EnsureIndexBuilt();
  // The index now claims that records 3 and 50,000,000 point to 2 as well. The first points
  // nowhere and the second doesn't exist.
  for (const RecID wrong : {3u, 50'000'000u})
    Link().GetIndex().GetFile()->InsertRecord(wrong, &target);
  ASSERT_TRUE(Table("Target").GoToRecord(target));
  EXPECT_TRUE(Table("Target").DeleteRecord());
  EXPECT_EQ(Rows(Table("Owner")), (Rows_{"0", "0", "0"}));
  // Three pointers of four bytes. Clearing one for record 50,000,000 would have made the file
  // grow.
  EXPECT_EQ(Link().GetProperties().files.values->GetLength(), 12u);
}

}  // namespace
