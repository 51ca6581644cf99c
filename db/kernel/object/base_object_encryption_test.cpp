/*
 * The tests encrypt single objects or a whole database, reopen it, and check what can still be
 * read, changed or deleted while a key is absent. IsReadable searches the raw bytes of a field's
 * file, so it shows how a value is stored, whereas Rows and Find go through the object itself.
 * ExpectLocked tries the calls that an object without its key has to refuse. A key given with
 * UseKey lasts until the next Reopen, after which the tests fetch their objects anew through
 * Table.
 */
#include <fstream>

#include "db/kernel/field/boolean_field.h"
#include "db/kernel/field/formula.h"
#include "db/kernel/object/object_items.h"
#include "db/kernel/object/object_test_support.h"

namespace {

using Expected = std::vector<std::string>;

class ObjectEncryptionTest : public ObjectTest {
 protected:
  // Whether the field's file holds the text as it is.
  static bool IsReadable(FBL_BaseField& field, const char* text) {
    // Text still held back from the file would be missed by the search, and a check that it is
    // unreadable would then pass for the wrong reason.
    field.GetFiles().Flush();
    FBL_EmbededFile& file = *field.GetProperties().files.values;
    std::string content(file.GetLength(), 0);
    file.ReadAt(content.data(), 0, static_cast<u32>(content.size()));
    return content.find(text) != std::string::npos;
  }
  bool IsReadable(const char* table, const char* field, const char* text) {
    return IsReadable(*Table(table).FindField(field), text);
  }

  // Expects an object that is encrypted and whose key has not been given. The refused calls must
  // also leave the data alone, since the tests go on to read the rows after giving the right key.
  void ExpectLocked(const char* name) {
    Object& object = Table(name);
    EXPECT_TRUE(object.GetKeys().IsEncrypted());
    EXPECT_EQ(CodeOf([&] { object.AddRecord(); }), kErrorWrongEncryptionKey);
    EXPECT_EQ(CodeOf([&] { object.DeleteAllRecords(); }), kErrorWrongEncryptionKey);
    EXPECT_EQ(CodeOf([&] {
                // The last field belongs to the object itself, even when others are inherited. It
                // must not be a text field already: ChangeFieldType returns at once for an
                // unchanged type, before it asks for the key.
                object.ChangeFieldType(object.GetField(object.GetFieldCount()), kTypeText, 0);
              }),
              kErrorWrongEncryptionKey);
    EXPECT_EQ(CodeOf([&] { object.RebuildIndexes(); }), kErrorWrongEncryptionKey);
    EXPECT_EQ(CodeOf([&] { object.GetKeys().ChangeKey(nullptr, nullptr); }),
              kErrorWrongEncryptionKey);
    EXPECT_EQ(CodeOf([&] { object.GetKeys().UseKey(Key("wrong")); }), kErrorWrongEncryptionKey);
    EXPECT_EQ(CodeOf([&] { object.GetKeys().UseKey(nullptr); }), kErrorWrongEncryptionKey);
  }
};

// Child stores B and C itself, while its A lies in Parent. A key for Child therefore hides B and C
// and leaves A readable.
TEST_F(ObjectEncryptionTest, AnObjectHasAKeyOfItsOwn) {
  Object& parent = Create("Parent", {kTypeString});
  Object& child = Create("Child", {kTypeString, kTypeVarChar}, &parent, Object::kOneChild);
  child.FindField("B")->SetFlag(kIndexed, true);
  Add(child, {"visible", "hiddenString", "hiddenText"});
  EXPECT_TRUE(IsReadable("Child", "B", "hiddenString"));
  // Child is still plain here, so the old key makes no difference. Once it is encrypted, a wrong
  // old key is refused, as the last check before reopening shows.
  child.GetKeys().ChangeKey(Key("ignored"), Key("secret"));
  EXPECT_FALSE(IsReadable("Child", "B", "hiddenString"));
  EXPECT_FALSE(IsReadable("Child", "C", "hiddenText"));
  EXPECT_TRUE(IsReadable("Child", "A", "visible"));
  EXPECT_FALSE(parent.GetKeys().IsEncrypted());
  EXPECT_EQ(CodeOf([&] { child.GetKeys().ChangeKey(Key("wrong"), nullptr); }),
            kErrorWrongEncryptionKey);

  Reopen();
  ExpectLocked("Child");
  // The record added through Child has its A part in Parent, which can be listed without the key
  // of Child.
  EXPECT_EQ(Rows(Table("Parent")), Expected{"visible"});
  Table("Child").StoreItems();  // knows nothing of the key, and so leaves it described as it is
  Reopen();
  const FBL_String wanted = "hiddenString";
  const auto search = [&] {
    Table("Child").FindField("B")->FindRangeByText(&wanted, true, &wanted, true);
  };
  EXPECT_EQ(CodeOf(search), kErrorWrongEncryptionKey);
  const auto replace = [&] {
    FBL_ApplyFormula(*Table("Child").FindField("B"),
                     std::make_unique<FBL_ReplaceFormula>(nullptr, 0),
                     Table("Child").GetAllRecords())
        .Run();
  };
  EXPECT_EQ(CodeOf(replace), kErrorWrongEncryptionKey);
  // The rows prove that the refused search and replacement changed nothing, and that storing the
  // items without the key did not lose the description of the encryption.
  Table("Child").GetKeys().UseKey(Key("secret"));
  EXPECT_EQ(Rows(Table("Child")), Expected{"visible hiddenString hiddenText"});
  EXPECT_EQ(Find(Table("Child"), "B", "hiddenString"), std::vector<RecID>{1});
  Add(Table("Child"), {"b", "c", "d"});

  // A null new key decrypts the object, so after reopening its rows are read with no call of
  // UseKey.
  Table("Child").GetKeys().ChangeKey(Key("secret"), nullptr);
  EXPECT_FALSE(Table("Child").GetKeys().IsEncrypted());
  Reopen();
  EXPECT_EQ(Rows(Table("Child")), (Expected{"visible hiddenString hiddenText", "b c d"}));
}

// SetColumn writes values for a whole column instead of going through a record, so it has to ask
// for the key itself. The 1 found at the end shows that the refused call wrote nothing.
TEST_F(ObjectEncryptionTest, AColumnOfBooleansNeedsTheKey) {
  Add(Create("Things", {kTypeBoolean}), {"1"});
  Table("Things").GetKeys().ChangeKey(nullptr, Key("secret"));
  Reopen();
  const u8 none = 0;
  const auto setColumn = [&] {
    dynamic_cast<BF_BOOL&>(*Table("Things").FindField("A")).SetColumn(&none, 1);
  };
  EXPECT_EQ(CodeOf(setColumn), kErrorWrongEncryptionKey);
  Table("Things").GetKeys().UseKey(Key("secret"));
  EXPECT_EQ(Rows(Table("Things")), Expected{"1"});
}

TEST_F(ObjectEncryptionTest, NothingReadableStaysInTheFiles) {
  Object& object = Create("Things", {kTypeString, kTypeVarChar, kTypeText});
  for (FBL_BaseField* const field : object.GetFields()) field->SetFlag(kIndexed, true);
  for (int i = 0; i < 200; ++i) Add(object, {"hiddenString", "hiddenVarChar", "hiddenText"});
  // Puts the readable values on disk before encrypting. Otherwise the test could pass because they
  // had never been written, and not because ChangeKey replaced them.
  database->Flush();
  object.GetKeys().ChangeKey(nullptr, Key("secret"));
  // The database is let go before its files are read from outside, so that they are in their final
  // state.
  database = nullptr;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    std::ifstream stream(file.path(), std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(stream), {});
    // All three values begin with the same word, so one search covers every field, and it runs
    // over each file in the folder, those of the indexes included.
    EXPECT_EQ(bytes.find("hidden"), std::string::npos) << file.path();
  }
}

TEST_F(ObjectEncryptionTest, ObjectsFollowTheKeyOfTheDatabase) {
  Object& parent = Create("Parent", {kTypeString});
  Add(Create("Child", {kTypeString}, &parent, Object::kOneChild), {"inherited", "hiddenString"});
  Add(Create("Own", {kTypeString}), {"ownSecret"});
  Add(Create("Plain", {kTypeString}), {"visible"});
  // Own gets its key before the database has one, and keeps it through all later changes of the
  // database's key.
  Table("Own").GetKeys().ChangeKey(nullptr, Key("own"));
  database->ChangeEncryption(nullptr, Key("first"));
  EXPECT_FALSE(IsReadable("Child", "B", "hiddenString"));
  // Plain took on the database's key like Parent and Child, so that key is the old one here. Once
  // decrypted by itself, it stays plain when the database moves on to another key.
  Table("Plain").GetKeys().ChangeKey(Key("first"), nullptr);
  EXPECT_TRUE(IsReadable("Plain", "A", "visible"));

  Reopen("first");
  EXPECT_EQ(Rows(Table("Child")), Expected{"inherited hiddenString"});
  EXPECT_EQ(Rows(Table("Plain")), Expected{"visible"});
  ExpectLocked("Own");
  Table("Own").GetKeys().UseKey(Key("own"));
  EXPECT_EQ(Rows(Table("Own")), Expected{"ownSecret"});
  database->ChangeEncryption(Key("first"), Key("second"));

  Reopen();
  ExpectLocked("Child");
  ExpectLocked("Parent");
  EXPECT_EQ(Rows(Table("Plain")), Expected{"visible"});
  // With the database opened without a key, each object needs it separately. A row of Child has a
  // part in Parent, so both must be unlocked before it can be listed.
  Table("Parent").GetKeys().UseKey(Key("second"));
  Table("Child").GetKeys().UseKey(Key("second"));
  EXPECT_EQ(Rows(Table("Child")), Expected{"inherited hiddenString"});

  Reopen("second");
  // The key of Own has not been given since reopening. The change must succeed all the same and
  // leave Own encrypted as it was.
  database->ChangeEncryption(Key("second"), nullptr);
  Reopen();
  EXPECT_EQ(Rows(Table("Child")), Expected{"inherited hiddenString"});
  EXPECT_EQ(Rows(Table("Plain")), Expected{"visible"});
  ExpectLocked("Own");
}

TEST_F(ObjectEncryptionTest, AMissingKeyStopsADeletionAndNothingElse) {
  Object& target = Create("Target", {kTypeString});
  Add(target, {"one"});
  for (const auto& [name, control] :
       {std::pair("Part", OBL_Link::kCascade), std::pair("Locked", OBL_Link::kSetNull)}) {
    Object& source = Create(name, {});
    source.CreateField("To", kTypeObjectPtr, {.target = &target, .control = control});
    Add(source, {"1"});
  }
  Table("Locked").GetKeys().ChangeKey(nullptr, Key("secret"));
  Reopen();
  // Deleting record 1 would delete the record of Part and clear the pointer in Locked. The second
  // step needs the missing key, so the refusal has to come before the first is done: Part still
  // holds its pointer at the end.
  EXPECT_EQ(CodeOf([this] { Table("Target").DeleteAllRecords(); }), kErrorWrongEncryptionKey);
  Add(Table("Target"), {"two"});
  Reopen();
  EXPECT_EQ(Rows(Table("Target")), (Expected{"one", "two"}));
  EXPECT_EQ(Rows(Table("Part")), Expected{"1"});
}

// Near points to Target, Far to Near and Locked to Far, all cascading, so the missing key lies
// three steps from the deletion.
TEST_F(ObjectEncryptionTest, AMissingKeyFurtherAwayStopsTheDeletion) {
  const char* const names[] = {"Target", "Near", "Far", "Locked"};
  Add(Create("Target", {kTypeString}), {"one"});
  for (int i = 1; i < 4; ++i) {
    Create(names[i], {})
        .CreateField("To", kTypeObjectPtr,
                     {.target = &Table(names[i - 1]), .control = OBL_Link::kCascade});
    // Pointers of 0 lead nowhere, so these records are not reached by deleting in Target.
    Add(Table(names[i]), {"0"});
  }
  Table("Near").CreateField("Also", kTypeObjectPtr,
                            {.target = &Table("Target"), .control = OBL_Link::kCascade});
  Table("Locked").GetKeys().ChangeKey(nullptr, Key("secret"));
  Reopen();
  Table("Target").DeleteAllRecords();  // nothing points there
  EXPECT_EQ(Table("Near").GetRecordCount(), 1u);

  Add(Table("Target"), {"two"});
  // The new record of Target is number 1 again. Near's records 2 and 3 point to it through Also,
  // and Far's record 2 will point to Near's 3. From there the way leads to Locked, whose pointers
  // cannot be read. Its only one is 0, so the missing key alone causes the refusal.
  for (int i = 0; i < 2; ++i) Add(Table("Near"), {"", "1"});  // by the second of its pointers
  Add(Table("Far"), {"3"});
  Add(Table("Target"), {"three"});
  EXPECT_EQ(CodeOf([this] { Table("Target").DeleteAllRecords(); }), kErrorWrongEncryptionKey);
  EXPECT_EQ(CodeOf([this] { Table("Target").DeleteRecords(Table("Target").GetAllRecords()); }),
            kErrorWrongEncryptionKey);
  Table("Target").FirstRecord();
  EXPECT_EQ(CodeOf([this] { Table("Target").DeleteRecord(); }), kErrorWrongEncryptionKey);
  EXPECT_EQ(CodeOf([this] { Table("Target").Drop(); }), kErrorWrongEncryptionKey);
  // Each count is the number of records before the refused calls, so no deletion was carried out
  // halfway.
  EXPECT_EQ(Table("Target").GetRecordCount(), 2u);
  EXPECT_EQ(Table("Near").GetRecordCount(), 3u);
  EXPECT_EQ(Table("Far").GetRecordCount(), 2u);
  Table("Target").LastRecord();
  EXPECT_TRUE(Table("Target").DeleteRecord());  // nothing points to this one
}

// What inherits goes with the parts that it has above, and so with what hangs on those.
TEST_F(ObjectEncryptionTest, AMissingKeyBehindAnInheritedPartStopsTheDeletion) {
  // Target's record 2 is pointed to by the Worker record, whose Person part is in turn pointed to
  // by Locked. Deleting in Target therefore reaches Locked only by way of the inherited part.
  Object& target = Create("Target", {kTypeString});
  Object& person = Create("Person", {kTypeString});
  Object& worker = Create("Worker", {}, &person, Object::kOneChild);
  worker.CreateField("To", kTypeObjectPtr, {.target = &target, .control = OBL_Link::kCascade});
  Create("Locked", {}).CreateField("To", kTypeObjectPtr, {.target = &person});
  for (const char* const name : {"one", "two"}) Add(target, {name});
  Add(worker, {"Ann", "2"});
  Add(Table("Locked"), {"1"});
  Table("Locked").GetKeys().ChangeKey(nullptr, Key("secret"));
  Reopen();
  EXPECT_EQ(CodeOf([this] { Table("Target").DeleteRecords(Table("Target").GetAllRecords()); }),
            kErrorWrongEncryptionKey);
  // Record 1 has nothing pointing to it, yet it stays too: the selection is deleted as a whole or
  // not at all.
  EXPECT_EQ(Rows(Table("Target")), (Expected{"one", "two"}));
  Table("Locked").GetKeys().UseKey(Key("secret"));
  Table("Target").DeleteRecords(Table("Target").GetAllRecords());
  EXPECT_EQ(Table("Person").GetRecordCount(), 0u);
  // With the key known, the deletion takes the Person part along and sets the pointer in Locked to
  // 0, keeping its record.
  EXPECT_EQ(Rows(Table("Locked")), Expected{"0"});
}

// One that inherits from nothing, or from an object that is lost, has no parts above.
TEST_F(ObjectEncryptionTest, DeletesWhatHasNoParentWhileAnotherKeyIsMissing) {
  Add(Create("Root", {kTypeString}, nullptr, Object::kOneChild), {"one"});
  Object& person = Create("Person", {kTypeString});
  Add(Create("Worker", {kTypeString}, &person, Object::kOneChild), {"Ann", "two"});
  // Overwrites the stored parent with a name that no object has, so that after reopening Worker is
  // loaded without a parent.
  database->GetSysItems()->SetValue(Table("Worker").GetItemRow(), kItemObjectParent, "Nobody");
  // Locked has no pointer to the other objects, so its missing key must not hinder their
  // deletions.
  Create("Locked", {kTypeString}).GetKeys().ChangeKey(nullptr, Key("secret"));
  Reopen();
  for (const char* const name : {"Root", "Worker"}) {
    ASSERT_TRUE(Table(name).FirstRecord());
    EXPECT_TRUE(Table(name).DeleteRecord()) << name;
  }
}

TEST_F(ObjectEncryptionTest, EmptyingATableLeavesAnEmptyDerivedOneThatLacksItsKey) {
  Object& person = Create("Person", {kTypeString});
  Create("Worker", {kTypeText}, &person, Object::kManyChildren);
  Add(person, {"Ann"});
  Table("Worker").GetKeys().ChangeKey(nullptr, Key("secret"));
  Reopen();
  // Ann exists in Person only, so Worker has no records to decrypt or delete, and its missing key
  // is no obstacle.
  Table("Person").DeleteAllRecords();
  EXPECT_EQ(Table("Person").GetRecordCount(), 0u);
  Table("Worker").GetKeys().UseKey(Key("secret"));
  Add(Table("Worker"), {"Bob", "text"});
  EXPECT_EQ(Rows(Table("Worker")), Expected{"Bob text"});
}

}  // namespace
