// What links say to the deletion of records, and what becomes of the linked ones.
#include "db/kernel/object/delete_records.h"
#include "db/kernel/object/object_pointer.h"
#include "db/kernel/object/object_test_support.h"

namespace {

using Found = std::vector<RecID>;

// Builds small tables linked by pointer fields, deletes records or whole tables, and compares what
// is left as rows of text. Such a row shows a pointer as the number of the record it names, with 0
// for none. Records are addressed by number, counted from 1 in the order in which they were added,
// so the order of the Add calls is part of each case. Tables are fetched by name, which also works
// after the database was reopened.
class DeletionTest : public ObjectTest {
 protected:
  static constexpr auto kSetNull = OBL_Link::kSetNull;
  static constexpr auto kCascade = OBL_Link::kCascade;
  static constexpr auto kRestrict = OBL_Link::kRestrict;

  // Creating the pointer field creates the link as well, and the control decides what becomes of
  // this field's records when their target goes. A failed ASSERT leaves only this helper; the test
  // calling it goes on.
  void Point(Object& from, const char* name, Object& to, OBL_Link::DeletionControl control) {
    Object::FieldSettings settings;
    settings.target = &to;
    settings.control = control;
    ASSERT_NE(from.CreateField(name, kTypeObjectPtr, settings), nullptr);
  }

  // False means either that the record can't be reached or that its deletion was refused. Tests
  // that expect a refusal therefore look at the remaining rows or counts, too.
  bool Delete(const char* name, RecID record) {
    return Table(name).GoToRecord(record) && Table(name).DeleteRecord();
  }
  u32 Count(const char* name) { return Table(name).GetRecordCount(); }
};

TEST_F(DeletionTest, LinksCanRefuse) {
  const u32 linksAtFirst = database->GetLinks().Count();
  Create("Target", {kTypeLong});
  Create("Owner", {kTypeLong});
  Point(Table("Owner"), "Link", Table("Target"), kRestrict);
  for (const char* const value : {"1", "2", "3"}) Add(Table("Target"), {value});
  Add(Table("Owner"), {"10", "2"});
  // Both ends must find the same link: the owner by the name of its field, the target by the
  // object that points to it.
  EXPECT_EQ(Table("Owner").FindLink("Link"), Table("Target").GetLinkTo(&Table("Owner"), 1));
  EXPECT_EQ(Table("Owner").CountLinksTo(&Table("Target")), 1);
  EXPECT_EQ(Table("Target").GetLinkedObjects(), std::vector<Object*>{&Table("Owner")});

  Reopen();
  // Owner's only record points to 2, so that one is protected. Emptying the table fails as a
  // whole, while DeleteRecords passes over what it may not delete: 1 and 3 go, 2 stays.
  EXPECT_FALSE(Delete("Target", 2));
  EXPECT_EQ(CodeOf([&] { Table("Target").DeleteAllRecords(); }), kErrorRelationNotEmpty);
  Table("Target").DeleteRecords(Table("Target").GetAllRecords());
  EXPECT_EQ(Rows(Table("Target")), std::vector<std::string>{"2"});

  // Dropping the target only resets the pointers.
  Table("Target").Drop();
  Reopen();
  EXPECT_EQ(Rows(Table("Owner")), std::vector<std::string>{"10 0"});
  Table("Owner").Drop();
  Reopen();
  EXPECT_EQ(database->GetLinks().Count(), linksAtFirst);
}

TEST_F(DeletionTest, PointersAreClearedOrFollowed) {
  Create("Target", {kTypeLong});
  Create("Owner", {kTypeLong});
  Point(Table("Owner"), "Weak", Table("Target"), kSetNull);
  Point(Table("Owner"), "Strong", Table("Target"), kCascade);
  for (const char* const value : {"1", "2", "3"}) Add(Table("Target"), {value});
  Add(Table("Owner"), {"10", "1", "2"});
  Add(Table("Owner"), {"20", "2", "1"});
  Add(Table("Owner"), {"30", "1", "3"});
  EXPECT_TRUE(Delete("Target", 1));
  // Record 1 is the strong target of row 20, which goes along. Rows 10 and 30 name it only through
  // the weak pointer, which becomes 0, while their strong ones still name 2 and 3.
  EXPECT_EQ(Rows(Table("Owner")), (std::vector<std::string>{"10 0 2", "30 0 3"}));
  Table("Target").DeleteAllRecords();
  EXPECT_EQ(Count("Owner"), 0u);
}

TEST_F(DeletionTest, InheritedPartsGoWithAllThatPoint) {
  Create("Target", {kTypeLong});
  Create("Person", {kTypeLong});
  database->CreateBaseObject("Driver", &Table("Person"), Object::kOneChild);
  Point(Table("Driver"), "Link", Table("Target"), kCascade);
  Add(Table("Target"), {"1"});
  Add(Table("Person"), {"10"});
  // The first value fills the field inherited from Person, the second the link. Person thus has
  // three records, and only the first has no Driver part. Dropping Target must take the other two
  // from both tables.
  Add(Table("Driver"), {"20", "1"});
  Add(Table("Driver"), {"30", "1"});
  Table("Target").Drop();
  EXPECT_EQ(Count("Driver"), 0u);
  EXPECT_EQ(Rows(Table("Person")), std::vector<std::string>{"10"});
}

TEST_F(DeletionTest, RingsEnd) {
  Create("Left", {});
  Create("Right", {});
  Point(Table("Left"), "A", Table("Right"), kCascade);
  Point(Table("Right"), "A", Table("Left"), kCascade);
  Point(Table("Left"), "B", Table("Left"), kCascade);
  const auto fill = [this] {
    // 1 -> 1 -> 2 -> 2 -> 1, and 3 points to itself.
    Add(Table("Left"), {"1", "0"});
    Add(Table("Left"), {"2", "0"});
    Add(Table("Left"), {"0", "3"});
    Add(Table("Right"), {"2"});
    Add(Table("Right"), {"1"});
  };
  fill();
  // The record is its own partner in the cascade, so its deletion meets it again while it is still
  // under way.
  EXPECT_TRUE(Delete("Left", 3));
  EXPECT_EQ(Count("Left"), 2u);
  // Right 2 points to Left 1, Left 2 to Right 2, Right 1 to Left 2, and Left 1 to Right 1, which
  // closes the ring.
  EXPECT_TRUE(Delete("Left", 1));
  EXPECT_EQ(Count("Left"), 0u);
  EXPECT_EQ(Count("Right"), 0u);
  // The pointers are fixed numbers, so this works only if the emptied tables count from 1 again.
  fill();
  Table("Right").DeleteAllRecords();
  EXPECT_EQ(Count("Right"), 0u);
  // The first two records of Left pointed into Right and went with it. The third has 0 there and
  // points only to itself.
  EXPECT_EQ(Rows(Table("Left")), std::vector<std::string>{"0 3"});
}

TEST_F(DeletionTest, LongChainsEnd) {
  Create("Chain", {});
  Point(Table("Chain"), "Previous", Table("Chain"), kCascade);
  constexpr RecID kLength = 5000;
  for (RecID record = 0; record < kLength; ++record) {
    // Record n gets n - 1 as its predecessor, since the loop starts at 0 and record numbers at 1.
    // Deleting 10 then pulls 11 to 5000 along one after another and leaves 1 to 9.
    Table("Chain").GetField(1)->SetValue(&record);
    Table("Chain").AddRecord();
  }
  EXPECT_TRUE(Delete("Chain", 10));
  EXPECT_EQ(Count("Chain"), 9u);
}

// A record that may not go keeps no pointer to one that is gone: that number will be taken again.
TEST_F(DeletionTest, WhatMayNotFollowIsUnlinked) {
  for (const char* const name : {"A", "B", "C"}) Create(name, {});
  Point(Table("B"), "Link", Table("A"), kCascade);
  Point(Table("C"), "Link", Table("B"), kRestrict);
  Add(Table("A"), {});
  Add(Table("B"), {"1"});
  Add(Table("B"), {"1"});
  Add(Table("C"), {"2"});
  // Both records of B should follow A's. The first does, but C holds the second, which stays with
  // its pointer set to 0. The refusal further down the cascade doesn't stop the deletion of A's
  // record.
  EXPECT_TRUE(Delete("A", 1));
  EXPECT_EQ(Rows(Table("B")), std::vector<std::string>{"0"});
  EXPECT_FALSE(Delete("B", 2));
}

TEST_F(DeletionTest, LinksOfInheritedPartsAreAskedAndTold) {
  Object& person = Create("Person", {kTypeString});
  Create("Worker", {kTypeLong}, &person, OBL_BaseObject::kOneChild);
  Create("Letter", {kTypeLong});
  Point(Table("Letter"), "To", person, kSetNull);
  Point(Table("Letter"), "From", person, kRestrict);
  Add(person, {"Ann"});
  Add(Table("Worker"), {"Bob", "1"});
  Add(Table("Worker"), {"Cid", "2"});
  Add(Table("Letter"), {"7", "2", "3"});
  // Worker 2 is Cid, whose inherited part is Person 3. The letter's restricting link points to
  // that part, not to the Worker, and must still be asked. Worker 1 has Person 2, where the other
  // link only clears its pointer.
  EXPECT_FALSE(Delete("Worker", 2));
  EXPECT_EQ(Count("Person"), 3u);
  EXPECT_TRUE(Delete("Worker", 1));
  EXPECT_EQ(Rows(Table("Letter")), std::vector<std::string>{"7 0 3"});
}

TEST_F(DeletionTest, LockedRecordsStay) {
  Object& object = Create("Things", {kTypeLong});
  for (const char* const value : {"1", "2", "3"}) Add(object, {value});
  object.GetOwnTable()->LockRecord(2);
  // Deleting many passes over a locked record even when the lock belongs to this thread; deleting
  // it singly doesn't.
  object.DeleteRecords(object.GetAllRecords());
  EXPECT_EQ(Rows(object), std::vector<std::string>{"2"});
  EXPECT_TRUE(Delete("Things", 2));  // this thread holds the lock
}

// Records that nothing hangs on go from every index and file together. That leaves what deleting
// one after another leaves.
TEST_F(DeletionTest, ManyTogetherGoLikeOneByOne) {
  const auto fill = [this](const char* name) -> Object& {
    Object& object = Create(name, {kTypeLong, kTypeVarChar, kTypeText, kTypeByte});
    for (const char* const field : {"A", "B", "D"})
      object.FindField(field)->SetFlag(kIndexed, true);
    object.FindField("A")->SetFlag(kNullable, true);
    // Numbers repeat up to three times and every eleventh is empty, so that one key of A stands
    // for several records. The texts are all different, as 7 and 900 have no common divisor.
    for (u32 i = 1; i <= 900; ++i) {
      const std::string number = i % 11 == 0 ? "" : std::to_string(i % 300);
      const std::string text = "text " + std::to_string(i * 7 % 900);
      Add(object, {number.c_str(), text.c_str(), text.c_str(), std::to_string(i % 3).c_str()});
    }
    object.FindField("B")->GetIndex().GetSortHelper(true);
    return object;
  };
  Object& together = fill("Together");
  Object& single = fill("Single");
  const auto expectSame = [&] {
    EXPECT_EQ(Row(together), Row(single));
    EXPECT_EQ(together.GetCurrentRecord(), single.GetCurrentRecord());
    EXPECT_EQ(Rows(together), Rows(single));
    for (const char* const field : {"A", "B", "D"}) {
      EXPECT_EQ(
          Records(together.FindField(field)->FindRangeSorted(nullptr, true, nullptr, true).get()),
          Records(single.FindField(field)->FindRangeSorted(nullptr, true, nullptr, true).get()));
      // Every record must have exactly one key in each index, those with an empty A included.
      EXPECT_EQ(together.FindField(field)->GetIndex().GetFile()->GetKeyCount(),
                single.GetRecordCount());
    }
    FBL_String report;
    EXPECT_TRUE(together.Diagnose(report, true)) << report.CString();
  };

  const std::pair<RecID, RecID> ranges[] = {{100, 420}, {800, 900}, {1, 2}, {1, 900}};
  for (const auto& [first, last] : ranges) {
    SCOPED_TRACE(first);
    auto records = std::make_unique<FBL_BitSet>(900);
    records->SetRange(first, last);
    // Beside the closed range, single records spread over the table go as well: 5, 14, 23 and so
    // on up to 797.
    for (RecID record = 5; record < 800; record += 9) records->Add(record);
    if (first != 1) {
      together.GetOwnTable()->LockRecord(first + 1);
      single.GetOwnTable()->LockRecord(first + 1);
    }
    for (RecID record = records->NextItem(0); record != 0; record = records->NextItem(record)) {
      // This thread owns the locks, so DeleteRecord would take those records. They are skipped
      // here to match what DeleteRecords does. Later rounds name records that are gone already,
      // for which GoToRecord fails.
      const bool isLocked = single.GetOwnTable()->GetRecordLockOwner(record) != 0;
      if (!isLocked && single.GoToRecord(record)) single.DeleteRecord();
    }
    // The set is handed over here, so the loop above has to be done with it.
    together.DeleteRecords(std::move(records));
    expectSame();
    EXPECT_EQ(Add(together, {"1", "new", "new", "1"}), Add(single, {"1", "new", "new", "1"}));
  }
}

}  // namespace
