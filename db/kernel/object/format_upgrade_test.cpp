// Databases of old formats, made from new ones: their structure is written to a stream by hand, and
// the system tables go.
#include <fstream>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/object/crash_test_support.h"
#include "db/kernel/object/object_pointer.h"
#include "db/kernel/object/object_test_support.h"

namespace {

using Rows_ = std::vector<std::string>;
using Found = std::vector<RecID>;

// Build makes a current database, Age gives its closed files the form of an older version, and
// MakeOldBlobs does so for the large values of versions 1 and 18. ExpectContent then checks what
// the upgrade made of them.
class FormatUpgradeTest : public ObjectTest {
 protected:
  static constexpr u32 kOldSegment = 64;

  // "Parent" {A String(20), B BLOB}, its child {C Long, indexed}, and "Owner" {D pointer to
  // "Parent"}.
  void Build(u8 mode, u8 byteOrder) {
    database = nullptr;
    std::filesystem::remove_all(folder);
    std::filesystem::create_directory(folder);
    database = std::make_unique<OBL_DataBase>();
    database->Create(Path().c_str(), 4096, mode, byteOrder);
    Object& parent = Create("Parent", {kTypeString, kTypeBLOB});
    Object& child = Create("Child", {kTypeLong}, &parent, Object::kOneChild);
    child.FindField("C")->SetFlag(kIndexed, true);
    Object::FieldSettings settings;
    settings.target = &parent;
    settings.control = OBL_Link::kRestrict;
    Create("Owner", {}).CreateField("D", kTypeObjectPtr, settings);
    Add(parent, {"one", "01 02"});
    Add(parent, {"two"});
    // This also makes Parent record 3, which the Owner record below points to.
    Add(child, {"three", kLongBytes.c_str(), "30"});
    Add(Table("Owner"), {"3"});
    database = nullptr;
  }

  // Binary values are shown in groups of digits.
  static std::string WithoutBlanks(std::string text) {
    std::erase_if(text, [](char c) { return c == ' ' || c == '\n'; });
    return text;
  }
  Rows_ RowsWithoutBlanks(const char* name) {
    Rows_ rows = Rows(Table(name));
    for (std::string& row : rows) row = WithoutBlanks(row);
    return rows;
  }

  void ExpectContent() {
    EXPECT_EQ(RowsWithoutBlanks("Parent"),
              (Rows_{"one0102", "two-", "three" + WithoutBlanks(kLongBytes)}));
    EXPECT_EQ(RowsWithoutBlanks("Child"), Rows_{"three" + WithoutBlanks(kLongBytes) + "30"});
    EXPECT_EQ(Find(Table("Child"), "C", "30"), Found{1});
    EXPECT_EQ(Find(Table("Parent"), "A", "two"), Found{2});
    // Owner points to this record with kRestrict, so the refused deletion shows that the link came
    // through the upgrade.
    EXPECT_FALSE(Table("Parent").GoToRecord(3) && Table("Parent").DeleteRecord());
  }

  // What follows the flags depends on the version: the length of a String takes one byte before
  // 292 and two from then on, with another u16 after it from version 2; a BLOB has its 1024 only
  // from 292. Version 18 thus writes 20 as a byte, then a u16 zero.
  static void WriteField(FBL_FileStream& stream, u16 version, const char* name, u8 type,
                         u16 flags) {
    stream.WriteString(name);
    stream.WriteU8(type);
    stream.WriteU16(kValueFile | flags);
    if (type == kTypeString) {
      version < 292 ? stream.WriteU8(20) : stream.WriteU16(20);
      if (version >= 2) stream.WriteU16(0);
    }
    if (type == kTypeBLOB && version >= 292) stream.WriteU32(1024);
  }

  static void WriteObject(FBL_FileStream& stream, const char* name, u32 number, const char* parent,
                          u32 fields) {
    stream.WriteString(name);
    stream.WriteU32(number);
    stream.WriteString(parent);
    stream.WriteU16(*parent ? Object::kOneChild : Object::kNoInheritance);
    stream.WriteU16(0);
    stream.WriteU32(fields);
  }

  void Age(u16 version) {
    FBL_DataFile file(Path().c_str(), nullptr);
    file.Open();
    if (version < 391) {
      // User objects have the numbers 1 to 3 here, so the limit picks out the files of the system
      // tables.
      for (u32 i = 1; i < file.GetHeader().fileCount; ++i) {
        const FBL_FileId id = file.GetFilesTable().ReadDescriptor(static_cast<i32>(i)).id;
        if (id.word >= 0x7FFFFFFE) FBL_EmbededFile(file, id).Delete();
      }
      FBL_FileStream stream(file, {1, 2, 0});
      stream.Create();
      stream.Open();
      // Parent and Owner are the two objects without a parent; Child stands inside Parent, after a
      // child count of 1. The zeros say that Child and Owner have no children, and the last 1
      // counts the links.
      stream.WriteU32(2);
      WriteObject(stream, "Parent", 1, "", 2);
      WriteField(stream, version, "A", kTypeString, 0);
      WriteField(stream, version, "B", kTypeBLOB, 0);
      stream.WriteU32(1);
      WriteObject(stream, "Child", 2, "Parent", 1);
      WriteField(stream, version, "C", kTypeLong, kIndexed);
      stream.WriteU32(0);
      WriteObject(stream, "Owner", 3, "", 1);
      WriteField(stream, version, "D", kTypeObjectPtr, kIndexed);
      stream.WriteU32(0);
      stream.WriteU32(1);
      stream.WriteU8(OBL_Link::kObjectPointer);
      for (const char* const text : {"D", "Owner", "Parent"}) stream.WriteString(text);
      stream.WriteU16(OBL_Link::kRestrict);
      stream.WriteU16(0);
      stream.Close();
    }
    FBL_DataFileHeader header = file.GetHeader();
    // The schema version 7 goes into the upper half and the format version into the lower: for 292
    // that is 458752 + 292 = 459044.
    header.version = 7u << 16 | version;
    file.SetHeader(header);
    const bool isSwapped = file.IsSwapped();
    file.Close();
    // The table of files has its current form already.
    std::fstream stored(Path(), std::ios::binary | std::ios::in | std::ios::out);
    // A plain stream knows nothing of the file's byte order, so the place of the byte is chosen by
    // hand.
    stored.seekp(isSwapped ? 3 : 2);
    stored.put(64);
  }

  // The large values as formats 1 and 18 had them.
  void MakeOldBlobs() {
    FBL_DataFile blobs((folder + "/test.blb").c_str(), nullptr);
    FBL_DataFile data((folder + "/test.dat").c_str(), nullptr);
    const FBL_OpenedFile openedBlobs(blobs);
    const FBL_OpenedFile openedData(data);
    FBL_EmbededFile(blobs, {1, kKindBlob, 3}).Delete();
    // The old file begins with 1024 bytes that hold the segment size; segments of 64 bytes follow,
    // counted from 1.
    std::vector<u8> bytes(1024);
    Store<u32>(bytes.data(), kOldSegment);
    const auto append = [&bytes](const std::vector<u32>& numbers, size_t count) {
      const size_t start = bytes.size();
      bytes.resize(start + kOldSegment);
      for (size_t i = 0; i < numbers.size(); ++i) Store<u32>(&bytes[start + i * 4], numbers[i]);
      std::fill_n(&bytes[start + numbers.size() * 4], count, 0x5A);
    };
    // The first segment of a value starts with its length, the count of further segments and their
    // numbers: 150 bytes, 2 more segments, 2 and 4. The pieces of 48, 64 and 38 bytes add up to
    // 150.
    append({kLongBytes.size() / 3, 2, 2, 4}, 48);  // segments 1, 2 and 4
    append({}, 64);
    append({2, 0}, 0);  // segment 3
    // Segment 3 starts with 8 bytes of numbers, so its two bytes of value stand 56 and 55 before
    // the end.
    bytes[bytes.size() - 56] = 1;
    bytes[bytes.size() - 55] = 2;
    append({}, 38);
    FBL_EmbededFile old(blobs, {1, kKindTable, 3});
    old.Create();
    FBL_OpenedFile opened(old);
    old.Write(bytes.data(), static_cast<u32>(bytes.size()));
    old.Flush();
    opened.Close();

    FBL_EmbededFile values(data, {1, kKindTable, 3});
    const FBL_OpenedFile openedValues(values);
    // One entry for each Parent record, naming the first segment of its value: record 1 has
    // segment 3, record 2 has no value, and record 3 has the long one from segment 1.
    for (const u32 number : {3u, 0u, 1u}) {
      const u32 stored = data.IsSwapped() ? ReverseBytes(number) : number;
      values.Write(&stored, sizeof stored);
    }
    values.Flush();
  }

  void MakeReadOnly() {
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
      // The folder itself stays writable, so the next Build can still clear it.
      std::filesystem::permissions(entry.path(), std::filesystem::perms::owner_read);
    }
  }

  std::string ReadFile(const char* name) const {
    std::ifstream file(folder + "/" + name, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
  }

  u16 GetStoredVersion() const { return FBL_DataFile::PeekHeader(Path().c_str())->FormatVersion(); }

  inline static const std::string kLongBytes = [] {  // 150 times 5A
    std::string digits;
    for (int i = 0; i < 150; ++i) digits += "5A ";
    return digits;
  }();
};

TEST_F(FormatUpgradeTest, EveryOldVersionBecomesTheCurrentOne) {
  for (const u16 version : {1, 18, 289, 292, 384, 390, 393}) {
    SCOPED_TRACE(version);
    // Odd versions get byte order 1 and even ones 2, so that both are converted.
    Build(4, version % 2 ? 1 : 2);
    Age(version);
    if (version <= 18) MakeOldBlobs();
    database = std::make_unique<OBL_DataBase>();
    ASSERT_EQ(CodeOf([&] { database->Open(Path().c_str(), nullptr); }), 0);
    ExpectContent();
    EXPECT_EQ(database->GetSchemaVersion(), 7);
    database = nullptr;
    EXPECT_EQ(GetStoredVersion(), kFormatVersion);
    // The second opening finds the current version, so it shows what the upgrade stored.
    Reopen();
    ExpectContent();
    Create("New", {kTypeText});
    Add(Table("Parent"), {"four", "07"});
    FBL_String report;
    EXPECT_TRUE(database->Diagnose(report, true)) << report.CString();
    database = nullptr;
  }
}

TEST_F(FormatUpgradeTest, WhatCantBeConvertedStaysAsItIs) {
  Build(4, 2);
  Age(292);
  MakeReadOnly();
  const std::string before = ReadFile("test.ydb");
  // Version 292 can be used without saving its new form, so read-only files open and keep their
  // bytes.
  Reopen();
  ExpectContent();
  database = nullptr;
  EXPECT_TRUE(ReadFile("test.ydb") == before);

  // The reasons differ: 393 can't be converted in read-only files, 17 and 391 have no step that
  // starts from them, and in modes 1 and 3 the large values share a container with the value
  // files, which ConvertBLOBFiles refuses when there are records.
  for (const auto& [mode, version] : {std::pair{4, 393}, {4, 17}, {4, 391}, {1, 18}, {3, 1}}) {
    SCOPED_TRACE(testing::Message() << "mode " << mode << ", version " << version);
    Build(static_cast<u8>(mode), 2);
    Age(static_cast<u16>(version));
    if (version == 393) MakeReadOnly();
    const std::string description = ReadFile("test.ydb");
    const std::string data = ReadFile("test.dat");
    EXPECT_EQ(CodeOf([&] { Reopen(); }), kErrorCannotReadDomain);
    database = nullptr;
    EXPECT_TRUE(ReadFile("test.ydb") == description);
    EXPECT_TRUE(ReadFile("test.dat") == data);
  }
}

TEST_F(FormatUpgradeTest, MayBeKilledAtAnyMoment) {
  Build(4, 2);
  Age(18);
  MakeOldBlobs();
  const std::string aside = folder + "/aside";
  std::filesystem::create_directory(aside);
  for (const char* const name : {"/test.ydb", "/test.dat", "/test.ind", "/test.blb"}) {
    std::filesystem::copy(folder + name, aside + name);
  }
  u32 time = 2000;
  // The kill comes half as late again each time, after 2000, 3000, 4500, until the process
  // finishes first; that last round is checked as well.
  for (bool isDone = false; !isDone; time += time / 2) {
    SCOPED_TRACE(time);
    std::filesystem::copy(aside, folder, std::filesystem::copy_options::overwrite_existing);
    isDone = KillAfter(time, [this] { Reopen(); });
    // Whatever the killed process left has to open here and show its whole content.
    Reopen();
    ExpectContent();
    database = nullptr;
  }
}

}  // namespace
