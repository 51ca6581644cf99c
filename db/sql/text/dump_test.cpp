/*
 * Dumps small databases and checks either the SQL text itself or what an XML dump gives when it is
 * loaded into another database. Dump leaves its text at DumpPath, where Load picks it up, so a
 * test calls Dump or Write first. ExpectEqual compares settings, tables and records of both
 * databases, and takes pointers by the rank of their target, since the record numbers may differ.
 */
#include "db/sql/text/dump.h"

#include <fstream>
#include <random>
#include <sstream>

#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/string_field.h"
#include "db/kernel/object/object_pointer.h"
#include "db/kernel/object/object_test_support.h"
#include "db/sql/formula/formulas.h"

namespace {

class DumpTest : public ObjectTest {
 protected:
  // Before any test makes a field with a formula.
  DumpTest() { InitFormulas(); }

  std::string DumpPath() const { return folder + "/dump"; }

  std::string Dump(u8 kind) {
    DumpDataBase(*database, DumpPath().c_str(), kind);
    std::ostringstream text;
    // Read as binary, so that carriage returns and line feeds are compared as they were written.
    text << std::ifstream(DumpPath(), std::ios::binary).rdbuf();
    return text.str();
  }
  void Write(std::string_view text) const { std::ofstream(DumpPath(), std::ios::binary) << text; }
  void Load(OBL_DataBase& target) {
    // The new path counts only while the target is closed; an open one takes the tables in itself.
    LoadDump(target, DumpPath().c_str(), (folder + "/new.ydb").c_str(), kDumpXML);
  }

  FBL_BaseField& AddPointer(Object& owner, const char* name, Object* target,
                            OBL_Link::DeletionControl control = OBL_Link::kSetNull) {
    Object::FieldSettings settings;
    // The target can be the owner itself, as for a boss among people.
    settings.target = target;
    settings.control = control;
    return *owner.CreateField(name, kTypeObjectPtr, settings);
  }
  FBL_BaseField& AddFormula(Object& owner, const char* name, const char* formula) {
    Object::FieldSettings settings;
    // The text is what makes it a computed field; its result is a Long in all these tests.
    settings.methodText = formula;
    return *owner.CreateField(name, kTypeLong, settings);
  }
};

// Which one a record is in its table, from 1.
u32 RankOf(OBL_BaseObject& object, RecID record) {
  // Deleted records leave gaps in the numbers. With 1 and 2 gone, record 3 has rank 1, which is
  // also its number in a new database that has no gaps.
  const auto records = ::Records(object.GetAllRecords().get());
  const auto found = std::find(records.begin(), records.end(), record);
  return found == records.end() ? 0 : static_cast<u32>(found - records.begin()) + 1;
}

// The current value, such that equal ones look the same in every database.
std::string Show(FBL_BaseField& field) {
  if (field.IsNull()) return "NULL";
  if (auto* const pointer = dynamic_cast<F_ObjectPTR*>(&field)) {
    u32 target = 0;
    field.GetValue(&target);
    // The rank is looked up in the field's own target table, so each database answers for itself.
    // A pointer that is 0 leads nowhere.
    return target ? std::to_string(RankOf(*pointer->GetTarget(), target)) : "nowhere";
  }
  if (auto* const blob = dynamic_cast<BF_BLOB*>(&field)) {
    std::string bytes(blob->GetDataSize(), 0);
    if (!bytes.empty()) blob->ReadData(bytes.data(), static_cast<u32>(bytes.size()), 0);
    return "'" + bytes + "'";
  }
  // Filled with zeros, so bytes that GetValue leaves alone look the same on both sides. Comparing
  // bytes instead of numbers also lets a NAN equal a NAN.
  std::string value(field.GetValueSize() + 2, 0);
  field.GetValue(value.data());
  return "'" + value + "'";
}

void ExpectEqual(OBL_DataBase& expected, OBL_DataBase& found) {
  EXPECT_EQ(found.GetSchemaVersion(), expected.GetSchemaVersion());
  EXPECT_EQ(found.GetStorageMode(), expected.GetStorageMode());
  EXPECT_EQ(found.GetSegmentSize(), expected.GetSegmentSize());
  EXPECT_EQ(found.GetDateSettings().order, expected.GetDateSettings().order);
  EXPECT_EQ(found.GetDateSettings().dateSeparator, expected.GetDateSettings().dateSeparator);
  const auto tables = GetUserObjects(expected);
  const auto copies = GetUserObjects(found);
  // The loops below use the counts of the expected side for both, so a difference must end the
  // comparison here.
  ASSERT_EQ(copies.size(), tables.size());
  for (size_t i = 0; i < tables.size(); ++i) {
    OBL_BaseObject& table = *tables[i];
    OBL_BaseObject& copy = *copies[i];
    EXPECT_EQ(copy.GetName(), table.GetName());
    ASSERT_EQ(copy.GetFieldCount(), table.GetFieldCount());
    ASSERT_EQ(copy.GetRecordCount(), table.GetRecordCount());
    bool more = copy.FirstRecord();
    // Show reads the current record, so both tables have to step together. This moves the current
    // record of each table to its end.
    for (bool hasRecord = table.FirstRecord(); hasRecord; hasRecord = table.NextRecord()) {
      ASSERT_TRUE(more);
      for (u16 n = 1; n <= table.GetFieldCount(); ++n) {
        FBL_BaseField& field = *table.GetField(n);
        ASSERT_EQ(Show(*copy.GetField(n)), Show(field)) << field.GetName().CString();
      }
      more = copy.NextRecord();
    }
  }
}

}  // namespace

TEST_F(DumpTest, SQL) {
  // A database without user tables gives the heading alone.
  EXPECT_EQ(Dump(kDumpSQL), "# Yolvane dump \n#" + std::string(50, '-') + "\n\n");
  // SQL can't make a table without fields, so the expected text doesn't mention this one.
  Create("Without fields", {});
  Object& people = Create("People", {});
  Object::FieldSettings name;
  name.size = 40;
  people.CreateField("Name", kTypeVarChar, name)->SetFlag(kNullable, true);
  people.CreateField("Age", kTypeULong, {})->SetFlag(kUnique, true);
  AddPointer(people, "Boss", &people, OBL_Link::kCascade);
  AddFormula(people, "Twice", "Age * 2");
  // These take the numbers 1 and 2 and are deleted below, so that O'Neil's record is 3 here but
  // the first in the dump.
  for (const char* const age : {"1", "2"}) Add(people, {"Gone", age, ""});
  Add(people, {"O'Neil\\", "31", ""});
  Add(people, {"", "7", "3"});  // the number of O'Neil's record, which is 1 in a new database
  for (int i = 0; i < 2 && people.FirstRecord(); ++i) people.DeleteRecord();
  const std::string dump = Dump(kDumpSQL);
  // Skips the heading, which ends at the first blank line. In the rows, Twice is 31 * 2 = 62 and 7
  // * 2 = 14, the pointer to record 3 has become 1, an empty name is NULL, and a blank keeps the
  // last backslash away from the closing quote.
  EXPECT_EQ(dump.substr(dump.find("\n\n") + 2),
            "#\n# Table structure for 'People'\n#\n\n"
            "CREATE TABLE People (\n"
            "\tName VarChar(40,'ASCII'),\n"
            "\tAge ULong NOT NULL UNIQUE INDEXED,\n"
            "\tBoss ObjectPtr REFERENCES People ON DELETE CASCADE NOT NULL INDEXED,\n"
            "\tTwice Long METHOD(Age * 2) NOT NULL\n"
            ");\n\n"
            "#\n# Dumping data for table 'People'\n#\n\n"
            "INSERT INTO People (Name, Age, Boss, Twice) VALUES ('O\\'Neil\\ ', 31, 0, 62);\n"
            "INSERT INTO People (Name, Age, Boss, Twice) VALUES (NULL, 7, 1, 14);\n"
            "\n");
}

TEST_F(DumpTest, SQLKeepsNamesWithinTheirComments) {
  // A line feed in the comment would end it, and the rest of the name would be read as SQL.
  Create("A\n;B", {kTypeLong});
  EXPECT_NE(Dump(kDumpSQL).find("\n# Table structure for 'A ;B'\n"), std::string::npos);
}

TEST_F(DumpTest, SQLNamesNoUnknownDeletionControl) {
  Object& people = Create("People", {});
  // DumpField has words for three controls, 0 to 2. With 7 nothing may follow ON DELETE, and the
  // list must not be read beyond its end.
  AddPointer(people, "Boss", &people, static_cast<OBL_Link::DeletionControl>(7));
  EXPECT_NE(Dump(kDumpSQL).find("REFERENCES People ON DELETE NOT NULL"), std::string::npos);
}

TEST_F(DumpTest, OtherKindsDoNothing) {
  DumpDataBase(*database, DumpPath().c_str(), 3);
  EXPECT_FALSE(std::filesystem::exists(DumpPath()));
  OBL_DataBase copy;
  // The file to load doesn't even exist, yet there is no failure, because this kind is never
  // loaded.
  LoadDump(copy, DumpPath().c_str(), Path().c_str(), kDumpSQL);
  EXPECT_FALSE(copy.IsOpen());
}

TEST_F(DumpTest, SchemasComeBack) {
  database->SetSchemaVersion(12);
  database->SetDateFormat(FBL_DateSettings::kYearMonthDay);
  // A character that XML reserves, so it has to be escaped to come back.
  database->SetDateSeparator('<');
  // The name holds markup characters, both line ends, a tab, a byte beyond ASCII and a control
  // character. All must survive as they are.
  Object& first = Create("R&D \"<x>\"\r\n\t\xE4\x01", {kTypeVarChar, kTypeText, kTypeULong});
  Object& second = Create("Second", {kTypeString});
  dynamic_cast<BF_STRING&>(*second.FindField("A")).SetLanguageByName("English", true);
  first.FindField("A")->SetFlag(kNullable | kIndexByWords | kIndexed, true);
  first.FindField("B")->SetFlag(kCompressed, true);
  first.FindField("C")->SetFlag(kUnique, true);
  AddPointer(first, "To", &second, OBL_Link::kRestrict).SetFlag(kUnique, true);
  // It names a field that comes after it, once it has been changed.
  FBL_BaseField& sum = AddFormula(first, "Sum", "C + 1");
  AddFormula(first, "Later", "C * 2");
  // The loader meets Sum before Later, so it can't rely on the fields of a formula being there
  // when it creates one.
  sum.SetMethodText("Later + C", true, true);
  AddFormula(second, "Ten", "10");
  Add(first, {"word", "text", "5", ""});

  const std::string dump = Dump(kDumpXML);
  OBL_DataBase copy;
  Load(copy);
  ExpectEqual(*database, copy);
  Object& found = *GetUserObjects(copy)[0];
  for (u16 n = 1; n <= first.GetFieldCount(); ++n) {
    EXPECT_EQ(found.GetField(n)->GetName(), first.GetField(n)->GetName());
    EXPECT_EQ(found.GetField(n)->GetTypeCode(), first.GetField(n)->GetTypeCode());
    EXPECT_EQ(found.GetField(n)->GetFlags(), first.GetField(n)->GetFlags());
  }
  // Row shows the current record, so there must be one.
  found.FirstRecord();
  // C is 5, so Later is 5 * 2 = 10 and Sum is 10 + 5 = 15. The 0 is the pointer that was left
  // empty.
  EXPECT_EQ(Row(found), "word text 5 0 15 10");
  const auto& pointer = dynamic_cast<F_ObjectPTR&>(*found.FindField("To"));
  // The target must be the table of the copy, not the one of the first database.
  EXPECT_EQ(pointer.GetTarget(), copy.FindBaseObject("Second"));
  EXPECT_EQ(pointer.GetDeletionControl(), OBL_Link::kRestrict);

  // All of the description, languages and lengths too, but for the name of the database.
  DumpDataBase(copy, (folder + "/again").c_str(), kDumpXML);
  std::ostringstream again;
  again << std::ifstream(folder + "/again", std::ios::binary).rdbuf();
  const auto rest = [](const std::string& text) {
    // The name stands in front of this tag, so the comparison begins here.
    return text.substr(text.find("<DatabaseMode>"));
  };
  EXPECT_EQ(rest(again.str()), rest(dump));
}

TEST_F(DumpTest, UniqueFormulasCanReadPointers) {
  Object& room = Create("Room", {kTypeLong});
  Object& seat = Create("Seat", {kTypeLong});
  AddPointer(seat, "Room", &room);
  // With the records 1 and 2 as rooms, the seats get 1 * 10 + 5 = 15 and 2 * 10 + 5 = 25. Only the
  // pointer tells them apart, so a loader that checked Id before the pointers are set would find a
  // duplicate.
  AddFormula(seat, "Id", "Room * 10 + A").SetFlag(kUnique, true);
  for (const char* const number : {"1", "2"}) {
    Add(room, {number});
    Add(seat, {"5", number});
  }
  Dump(kDumpXML);
  OBL_DataBase copy;
  Load(copy);
  ExpectEqual(*database, copy);
  EXPECT_EQ(copy.FindBaseObject("Seat")->FindField("Id")->GetFlags(),
            seat.FindField("Id")->GetFlags());

  // The pointers are set to null with their rooms, and A is 5 in both seats. The dump then holds a
  // duplicate in a unique field, and both records must still come back.
  room.DeleteAllRecords();  // leaves two seats with the same Id
  // Otherwise the second dump would join the tables of the first.
  copy.Close();
  Dump(kDumpXML);
  Load(copy);
  ExpectEqual(*database, copy);
}

TEST_F(DumpTest, RandomRecordsComeBack) {
  // A fixed seed, so that a failure can be repeated.
  std::mt19937 random(3);
  static constexpr u8 kTypes[] = {
      kTypeBoolean, kTypeByte,    kTypeShort,       kTypeUShort,   kTypeMedium,  kTypeUMedium,
      kTypeLong,    kTypeULong,   kTypeLLong,       kTypeULLong,   kTypeFloat,   kTypeDouble,
      kTypeDate,    kTypeTime,    kTypeDateTime,    kTypeString,   kTypeVarChar, kTypeText,
      kTypeBLOB,    kTypePicture, kTypeFixedBinary, kTypeVarBinary};
  static constexpr std::string_view kCharacters =
      " ab\"'<>&;]\r\n\t\v\x01\x1F\x7F\x80\x9F\xC4\xE4\xFF";
  const auto makeText = [&](u32 maxLength) {
    // A quarter of the texts is empty on purpose; the others have fewer than maxLength bytes.
    std::string text(random() % 4 == 0 ? 0 : random() % maxLength, 0);
    for (char& c : text) c = kCharacters[random() % kCharacters.size()];
    return text;
  };
  std::vector<Object*> tables;
  for (const char* const name : {"One", "Two"}) {
    Object& table = Create(name, {kTypes, kTypes + std::size(kTypes)});
    for (FBL_BaseField* const field : table.GetFields()) {
      if (random() % 2) field->SetFlag(kNullable, true);
      if (random() % 3 == 0) field->SetFlag(kIndexed, true);
    }
    tables.push_back(&table);
  }
  // Only when both tables exist. Each points to itself and to the other, so in no order do all
  // targets come before the tables that need them.
  for (Object* const table : tables) {
    AddPointer(*table, "To One", tables[0]);
    AddPointer(*table, "To Two", tables[1]).SetFlag(kIndexed, true);
  }
  for (int i = 0; i < 400; ++i) {
    Object& table = *tables[random() % 2];
    table.SetBlank();
    for (FBL_BaseField* const field : table.GetFields()) {
      const u8 type = field->GetTypeCode();
      // A quarter of the fields stays blank, which tests NULL and default values.
      if (random() % 4 == 0) continue;
      if (auto* const blob = dynamic_cast<BF_BLOB*>(field)) {
        const std::string text = makeText(random() % 50 == 0 ? 20'000 : 40);
        blob->WriteData(text.data(), static_cast<u32>(text.size()), 0);
      } else if (auto* const pointer = dynamic_cast<F_ObjectPTR*>(field)) {
        const u32 target = random() % 100;
        // Only a record that is there can be a target; for other numbers the field stays blank.
        if (pointer->GetTarget()->GetOwnTable()->GetRecordFile().GetBit(target)) {
          field->SetValue(&target);
        }
      } else if (type == kTypeFixedBinary || type == kTypeVarBinary) {
        std::string value = makeText(18);
        // These types carry their length in front, in two bytes with the low one first. There are
        // at most 17 bytes, so the high one is 0.
        value.insert(0, {static_cast<char>(value.size()), 0});
        field->SetValue(value.data());
      } else if (auto* const string = dynamic_cast<BF_STRING*>(field)) {
        const std::string text = makeText(20);
        if (random() % 4 == 0) {
          string->SetString(text.data(), static_cast<u16>(text.size()));
        } else {
          string->SetText(text);
        }
      } else if (type == kTypeFloat) {
        // The exponents run from -60 to -1, which gives tiny fractions as well as numbers near two
        // billion.
        const float value = random() % 9 == 0 ? -INFINITY
                                              : std::ldexp(static_cast<float>(random()),
                                                           static_cast<int>(random() % 60) - 60);
        field->SetValue(&value);
      } else if (type == kTypeDouble) {
        // The two draws fill 64 bits, more than a double can hold, so its text needs all of its
        // digits to read back the same.
        const double value = random() % 9 == 0 ? NAN
                                               : std::ldexp(random() * 4294967296.0 + random(),
                                                            static_cast<int>(random() % 900) - 500);
        field->SetValue(&value);
      } else if (type == kTypeDate || type == kTypeDateTime || type == kTypeTime) {
        // No day beyond 28, so each date exists in each month. The years run from 100 to 3099.
        const std::string date = std::to_string(1 + random() % 12) + "/" +
                                 std::to_string(1 + random() % 28) + "/" +
                                 std::to_string(100 + random() % 3000);
        const std::string time = std::to_string(random() % 24) + ":" +
                                 std::to_string(random() % 60) + ":" +
                                 std::to_string(random() % 60);
        field->SetFromText((type == kTypeDate   ? date
                            : type == kTypeTime ? time
                                                : date + " " + time)
                               .c_str());
      } else {
        // The number can be negative or too large for the type. Whatever the field makes of it is
        // the value that must come back.
        field->SetFromText(std::to_string(static_cast<i32>(random())).c_str());
      }
    }
    table.AddRecord();
    // Leaves gaps in the record numbers and clears the pointers that led to the deleted record, so
    // a copy that kept old numbers would be noticed.
    if (i % 3 == 0 && table.GoToRecord(1 + random() % 50)) table.DeleteRecord();
  }
  // Only after the records are in, as the texts above have the month first and slashes between.
  // The dump must carry its dates under these settings, too.
  database->SetDateFormat(7);  // as 2
  database->SetDateSeparator('\xE4');
  database->SetTimeSeparator('\0');
  Dump(kDumpXML);
  OBL_DataBase copy;
  Load(copy);
  ExpectEqual(*database, copy);
  // Equal values don't prove that the files are sound, so the copy is also checked as a whole.
  FBL_String report;
  EXPECT_TRUE(copy.Diagnose(report, false)) << report.CString();
}

TEST_F(DumpTest, DumpsJoinAnOpenDatabase) {
  Object& people = Create("People", {kTypeVarChar, kTypeLong});
  AddPointer(people, "Boss", &people);
  people.FindField("B")->SetFlag(kUnique, true);
  Add(people, {"Ann", "1"});
  Add(people, {"Bob", "2", "1"});
  Dump(kDumpXML);
  // The dump was made before this and still has both, with Ann as Bob's boss. Loading adds Ann
  // again, but the dumped Bob has the 2 that the unique field B already holds, so he is left out
  // and the old Bob stays without a boss.
  people.FirstRecord();
  people.DeleteRecord();  // Bob's boss goes, and his number is free
  Load(*database);
  EXPECT_EQ(Rows(people), (std::vector<std::string>{"Ann 1 0", "Bob 2 0"}));  // there is a Bob
}

TEST_F(DumpTest, BadDumpsLeaveNoDatabaseOpen) {
  Object& people = Create("People", {kTypeVarChar});
  AddPointer(people, "Boss", &people);
  AddFormula(people, "Ten", "10");
  for (int i = 0; i < 100; ++i) Add(people, {"Ann", "1"});
  const std::string dump = Dump(kDumpXML);
  const auto with = [&](std::string_view from, std::string_view to) {
    std::string changed = dump;
    // Changes the first place only. If the text isn't in the dump, replace throws, so a case can't
    // pass with an unchanged dump.
    return changed.replace(changed.find(from), from.size(), to);
  };
  const struct {
    std::string text;
    i32 code;
    const char* place;
  } cases[] = {
      {"", 3, "no element found, line: 1, position 0"},
      {"plain text", 2, ", line: 1, position 0"},
      {"<html>\n</html>", kErrorParser, ", line: 2, position 7"},
      {dump.substr(0, dump.rfind("<Record>")), 3, ", line: "},
      {with("</Record>", "</Recird>"), 7, ", line: "},
      {with("<MaxLength>504", "<MaxLength>70000"), kErrorInvalidFieldLength, ", line: "},
      {with("<MaxLength>504", "<MaxLength>0"), kErrorInvalidFieldLength, ", line: "},
      {with("<FieldDesc Name=\"A\">", "<FieldDesc>"), kErrorField, ", line: "},
      {with("<FieldDesc Name=\"A\">", "<FieldDesc Name=\"&#256;\">"), kErrorField, ", line: "},
      {with("<DatabaseSegment>4096</DatabaseSegment>", ""), kErrorDatabaseNotOpen, ", line: "},
  };
  for (const auto& [text, code, place] : cases) {
    Write(text);
    // A new one for each case, though the files of the case before are still at the new path.
    OBL_DataBase copy;
    try {
      Load(copy);
      // Reached only when the bad text was loaded without a failure.
      ADD_FAILURE() << place;
    } catch (const xFBL_Exception& failure) {
      EXPECT_EQ(failure.GetCode(), code) << failure.what();
      EXPECT_NE(std::string(failure.what()).find(place), std::string::npos) << failure.what();
    }
    // Also where the failure came after the database had been created and partly filled.
    EXPECT_FALSE(copy.IsOpen());
  }
  // What a reader can't use is no failure.
  for (const auto& text : {with("<f n=\"A\">Ann</f>", "<f>x</f><f n=\"Z\">y</f>"),
                           with("<Method>10", "<Method>Gone + 1")}) {
    Write(text);
    OBL_DataBase copy;
    Load(copy);
    ASSERT_TRUE(copy.FindBaseObject("People"));
    // Only the value or the formula is passed over; no record is lost with it.
    EXPECT_EQ(copy.FindBaseObject("People")->GetRecordCount(), 100u);
  }
}
