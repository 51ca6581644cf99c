/*
 * Tests export and import, both through cursors and with tasks built directly. The fixture sets up
 * formulas and the text port for each test, since cursors need the port for text. Its helpers
 * share one file in the test's folder: Export lets a cursor write it and reads it back, Import
 * writes it first and lets a cursor read it.
 */
#include <fstream>
#include <sstream>

#include "db/kernel/field/string_field.h"
#include "db/kernel/object/object_test_support.h"
#include "db/kernel/storage/memory_file.h"
#include "db/kernel/storage/os_file.h"
#include "db/sql/formula/formulas.h"
#include "db/sql/query/cursor.h"
#include "db/sql/text/text_exporter.h"
#include "db/sql/text/text_importer.h"
#include "db/sql/text/text_port.h"

namespace {

class TextTransferTest : public ObjectTest {
 protected:
  using Lines = std::vector<std::string>;

  TextTransferTest() {
    InitFormulas();
    InitText();
  }

  std::string TextPath() const { return folder + "/text"; }

  OBL_TextFile File(char delimiter) const {
    // The null is the name of the task, so exporter and importer fall back on their own.
    return {std::make_unique<FBL_FileWin>(TextPath().c_str()), delimiter, '\r', nullptr};
  }
  std::string Read() const {
    std::ostringstream text;
    text << std::ifstream(TextPath(), std::ios::binary).rdbuf();
    return text.str();
  }
  void Write(std::string_view text) const { std::ofstream(TextPath(), std::ios::binary) << text; }

  std::string Export(const char* sql, char delimiter = '\t') {
    OBL_Cursor cursor(*database);
    EXPECT_EQ(cursor.Prepare(sql), 0);
    EXPECT_EQ(cursor.Open(), 0);
    cursor.ExportText(File(delimiter));
    return Read();
  }
  // Returns the number of rows that the cursor has then.
  u32 Import(const char* sql, std::string_view text, char delimiter = '\t') {
    Write(text);
    OBL_Cursor cursor(*database);
    EXPECT_EQ(cursor.Prepare(sql), 0);
    EXPECT_EQ(cursor.Open(), 0);
    cursor.ImportText(File(delimiter));
    return cursor.GetRecordCount();
  }
};

}  // namespace

TEST_F(TextTransferTest, CursorsExportTheirRows) {
  Object& people = Create("People", {kTypeLong, kTypeVarChar, kTypeText, kTypeBLOB});
  people.FindField("B")->SetFlag(kNullable, true);
  Object::FieldSettings formula;
  formula.methodText = "A * 2";
  people.CreateField("Twice", kTypeLong, formula);
  Object& staff = Create("Staff", {kTypeLong}, &people);
  Write("what was there before, and longer than what comes now");

  // No rows give no line at all, not even an empty one.
  EXPECT_EQ(Export("SELECT * FROM People"), "");
  Add(people, {"12", "", "abc", "FF"});
  Add(people, {"3", "x\ry", "", ""});
  people.GoToRecord(2);
  // D holds the byte FF in one record, but as a BLOB it gives an empty column. Twice is calculated
  // on the way: 3 * 2 = 6 and 12 * 2 = 24.
  EXPECT_EQ(Export("SELECT A, B, C, D, Twice FROM People ORDER BY A"),
            "3\tx\ry\t\t\t6\r12\t\tabc\t\t24\r");
  EXPECT_EQ(Row(people), "3 x\ry - - 6");  // where it was

  // With a comma as delimiter the values stand in quotes, even empty ones, and the line end inside
  // the second value stays as it is.
  EXPECT_EQ(Export("SELECT A, B FROM People", ','), "\"12\",\"\"\r\"3\",\"x\ry\"\r");
  EXPECT_EQ(Export("SELECT COUNT(*) FROM People"), "2\r");
  using std::filesystem::perms;
  EXPECT_EQ(std::filesystem::status(TextPath()).permissions(),
            perms::owner_read | perms::owner_write);

  // Staff has the five fields of People before its own, so the sixth value goes to E, and Twice
  // gives 5 * 2 = 10.
  Add(staff, {"5", "boss", "", "", "", "7"});
  EXPECT_EQ(Export("SELECT B, Twice, E FROM Staff"), "boss\t10\t7\r");
}

TEST_F(TextTransferTest, OpenDatabasesAreNotOverwritten) {
  Create("People", {kTypeLong});
  // An empty set will do, because the file is already refused while the exporter is being built.
  const FBL_BitSet none(0);
  const auto exportTo = [&](const std::string& path) {
    OBL_TextFile file{std::make_unique<FBL_FileWin>(path.c_str())};
    FBL_TextExporter(none, Table("People").GetFields(), std::move(file)).Run();
  };
  EXPECT_EQ(CodeOf([&] { exportTo(Path()); }), platform::kFileInUse);
  EXPECT_EQ(CodeOf([&] { exportTo(folder + "/no/text"); }), platform::kPathNotFound);
  // If the export had emptied the file before it was refused, the table would be missing after
  // reopening.
  Reopen();
  EXPECT_NE(database->FindBaseObject("People"), nullptr);
}

TEST_F(TextTransferTest, FailuresOfTheFileArePassedOn) {
  Object& object = Create("Numbers", {kTypeLong});
  Add(object, {"1"});
  auto full = std::make_unique<MemoryFile>(*GetMainCache());
  // The very first write fails. One short record stays far below the 256 KiB at which EndPiece
  // writes, so the failure comes from Finish and has to pass through Run.
  full->writesBeforeFailure = 0;
  const auto records = object.GetAllRecords();
  FBL_TextExporter exporter(*records, object.GetFields(), {std::move(full)});
  EXPECT_EQ(CodeOf([&] { exporter.Run(); }), platform::kDiskFull);
  // No text was written to the folder in this test, so the importer finds no file when Run opens
  // it.
  EXPECT_EQ(CodeOf([&] { FBL_TextImporter(object.GetFields(), File('\t')).Run(); }),
            platform::kFileNotFound);
}

TEST_F(TextTransferTest, ValuesComeBack) {
  const std::vector<u8> types = {kTypeLong,      kTypeDouble,  kTypeDate,
                                 kTypeDateTime,  kTypeVarChar, kTypeText,
                                 kTypeVarBinary, kTypeBoolean, kTypeULLong};
  Object& from = Create("Source", types);
  Object& to = Create("Copy", types);
  // These values contain what the format itself uses: commas, quotes and line ends, besides a zero
  // byte. The last number is the largest that 64 bits hold.
  Add(from, {"-5", "0.1", "12/31/1999", "01/02/2003 04:05:06", ",a\"b", "\"x\r\r\n,\xE4",
             "00 0D 2C FF", "true", "18446744073709551615"});
  // The 70,000 characters exceed the exporter's first buffer of 65,536, so it has to grow.
  Add(from, {"", "1e-300", "", "", "\r", std::string(70'000, 'q').c_str(), "", "", ""});
  // Dates and times have to come back even when the separators are zero characters.
  database->SetDateSeparator('\0');
  database->SetTimeSeparator('\0');
  const std::string text = Export("SELECT * FROM Source", ',');
  EXPECT_EQ(Import("SELECT * FROM Copy", text, ','), 2u);
  EXPECT_EQ(Rows(to), Rows(from));
  EXPECT_EQ(Export("SELECT * FROM Copy", ','), text);
}

TEST_F(TextTransferTest, ImportedColumnsFindTheirFields) {
  Object& object = Create("Things", {kTypeLong, kTypeVarChar, kTypeBLOB});
  object.FindField("B")->SetFlag(kIndexed, true);
  dynamic_cast<BF_STRING&>(*object.FindField("B")).SetMaxLength(3, true);
  Add(object, {"1", "old", ""});
  // Columns follow the order of the SELECT: "abcdef" goes to B, which keeps 3 characters, 2 goes
  // to A, and "more" has no field. The empty last line still adds a blank record. The cursor then
  // has 1 + 3 = 4 rows, although A isn't 1 in the new ones.
  EXPECT_EQ(Import("SELECT B, A FROM Things WHERE A = 1", "abcdef\t2\tmore\r\nx\r\n\r\n"), 4u);
  EXPECT_EQ(Rows(object), (Lines{"1 old -", "2 abc -", "0 x -", "0 - -"}));
  // The text has 20 bytes and its first record about 15, so 1 record is expected. That is more
  // than 1 / 10 = 0, and the import takes the bulk way; the index must know the new record
  // afterwards.
  EXPECT_EQ(Find(object, "B", "=abc"), std::vector<RecID>{2});

  EXPECT_EQ(Import("SELECT A FROM Things", ""), 4u);
  EXPECT_EQ(Import("SELECT A FROM Things", "5"), 4u);  // no line at all

  Write("\"a,b\",\"7\"\r");
  // The null passes over the column "a,b", whose comma is part of the value, so 7 reaches A.
  FBL_TextImporter importer({nullptr, object.FindField("A")}, File(','));
  importer.Run();
  EXPECT_EQ(Records(importer.TakeNewRecords().get()), std::vector<RecID>{5});
  EXPECT_EQ(Rows(object).back(), "7 - -");
}

TEST_F(TextTransferTest, DerivedRecordsAreComplete) {
  Object& people = Create("People", {kTypeVarChar});
  Object& staff = Create("Staff", {kTypeLong}, &people);
  people.FindField("A")->SetFlag(kUnique, true);
  Add(people, {"Ann"});
  // Ann is taken, and Bob comes twice.
  EXPECT_EQ(Import("SELECT A, B FROM Staff", "Bob\t1\rAnn\t2\rBob\t3\rCid\t4\r"), 2u);
  // The refused records of Staff must leave nothing behind in People either.
  EXPECT_EQ(Rows(people), (Lines{"Ann", "Bob", "Cid"}));
  EXPECT_EQ(Rows(staff), (Lines{"Bob 1", "Cid 4"}));
  // Cid is the third record of People but the second of Staff, and a search in Staff gives the
  // number there.
  EXPECT_EQ(Find(staff, "A", "=Cid"), std::vector<RecID>{2});
}

TEST_F(TextTransferTest, ObserversStopIt) {
  class Stopper : public FBL_Progresser {
   public:
    void Progress(u32 value) override {
      // The tasks check for the stop between records, so the record at hand is still completed.
      if (value == 3) task->SetState(FBL_Task::kStopped);
    }
    FBL_Task* task = nullptr;
  } stopper;
  Object& object = Create("Numbers", {kTypeLong});
  std::string text;
  for (int i = 1000; i < 2000; ++i) text += std::to_string(i) + "\r";
  Write(text);
  FBL_TextImporter importer(object.GetFields(), File('\t'));
  importer.SetObserver(&stopper);
  stopper.task = &importer;
  importer.Run();
  // The text has 1000 lines of 5 bytes, so a step is 50 bytes. Position 55 passes the first
  // threshold, 105 the second and 155 the third, which is after 31 records.
  EXPECT_EQ(object.GetRecordCount(), 31u);

  const auto records = object.GetAllRecords();
  FBL_TextExporter exporter(*records, object.GetFields(), File('\t'));
  exporter.SetObserver(&stopper);
  stopper.task = &exporter;
  exporter.Run();
  // With only 31 records each one moves the progress on by one step, so the value 3 comes with the
  // third.
  EXPECT_EQ(Read(), "1000\r1001\r1002\r");
}
