/*
 * Tests BLOB fields in two ways. A long random run works on two fields of one table and repeats
 * each change in a plain map of expected bytes, then compares both; the field objects' copies,
 * loaded on their own, must follow the records meanwhile. Shorter tests then fix single
 * behaviours: refused flags and offsets, hexadecimal text, import and export, compression,
 * encryption keys and the wording of the diagnosis. In the run the map must change exactly when
 * the stored record does, so each helper decides both together.
 */
#include "db/kernel/field/blob_field.h"

#include <fstream>
#include <map>
#include <optional>
#include <random>
#include <string>

#include "db/kernel/field/field_test_support.h"
#include "db/kernel/field/formula.h"
#include "db/kernel/field/string_field.h"
#include "db/kernel/storage/error_code.h"

namespace {

using Value = std::optional<std::string>;  // none: NULL

// NULL and an empty value are kept apart: the first gives no string, the second one of length 0.
// The '?' filling would show bytes that ReadData left alone.
Value Read(BF_BLOB& field) {
  if (field.IsNull()) return std::nullopt;
  std::string bytes(field.GetDataSize(), '?');
  field.ReadData(bytes.data(), static_cast<u32>(bytes.size()), 0);
  return bytes;
}

// Offset 0 replaces the value, a higher one edits it. The data pointer of an empty literal isn't
// null, so writing "" makes an empty value and not NULL.
void Write(BF_BLOB& field, std::string_view bytes, u32 offset = 0) {
  field.WriteData(bytes.data(), static_cast<u32>(bytes.size()), offset);
}

// What the diagnosis says of a field; it accounts for every segment of the BLOB file.
std::string Problems(FBL_BaseField& field) {
  // The report is returned instead of a bool, so that a failed comparison with "" prints what was
  // found.
  FBL_String report;
  return field.Diagnose(report, true) ? "" : report.CString();
}

u32 SegmentsOf(BF_BLOB& field) {
  return static_cast<FBL_BLOBFile&>(*field.GetProperties().files.second).SegmentsInFile();
}

// ---- A long run against a plain model

struct Variant {
  u8 byteOrder;
  bool isEnciphered;
  u32 segmentSize;
};

// Two equal fields in one table, run with the byte order, encipherment and segment size of a
// variant. Columns count from 0 here and in the model, but from 1 in the table.
class BlobRunTest : public testing::TestWithParam<Variant> {
 protected:
  BlobRunTest() {
    if (GetParam().isEnciphered) table.owner.SetKey("secret");
    for (const char* const name : {"First", "Second"}) {
      auto field = std::make_unique<BF_BLOB>(name, 0);
      // The size only counts for a BLOB file still to be made, so it is set before Add takes the
      // field.
      field->SetSegmentSize(GetParam().segmentSize, false);
      table.Add(std::move(field));
    }
  }

  // The bound must not be 0, as it is a divisor; callers rule out empty models and empty values
  // first.
  u32 Random(u32 below) { return mRandom() % below; }
  BF_BLOB& Field(u32 column) { return table.Get<BF_BLOB>(static_cast<u16>(column + 1)); }
  bool IsCompressed(u32 column) { return (Field(column).GetFlags() & kCompressed) != 0; }

  // One value in four may reach 2999 bytes and so span many small segments; the others stay below
  // 300, and either kind can be empty. A range of 1 gives only zero bytes, which compress well,
  // and a range of 256 gives bytes that hardly compress.
  std::string MakeBytes() {
    std::string bytes(Random(4) == 0 ? Random(3000) : Random(300), 0);
    const u32 range = 1 + Random(256);
    for (char& byte : bytes) byte = static_cast<char>(Random(range));
    return bytes;
  }
  Value MakeValue() {
    if (Random(6) == 0) return std::nullopt;
    return MakeBytes();
  }

  // In one piece, or in several.
  void Set(BF_BLOB& field, const Value& value) {
    // The cut is at least 1 unless the value is empty, because a second write at offset 0 would
    // start a new value. Five bytes cut at 2 are written as 2 bytes at 0 and 3 at offset 2; cut at
    // 5 they need one write.
    if (!value) return field.DeleteData();
    const std::string_view bytes = *value;
    const size_t cut = bytes.empty() ? 0 : 1 + Random(static_cast<u32>(bytes.size()));
    Write(field, bytes.substr(0, cut));
    if (cut < bytes.size()) Write(field, bytes.substr(cut), static_cast<u32>(cut));
  }

  RecID Choose() {
    if (mModel.empty()) return 0;
    return std::next(mModel.begin(), Random(static_cast<u32>(mModel.size())))->first;
  }

  // A field left untouched still names the chain of the visited record, so adding must copy it.
  // Were the chain shared, a later edit or deletion of one record would show in the other.
  void Add() {
    const RecID visited = Choose();
    std::array<Value, 2> values;
    table.GoTo(visited);
    if (visited != 0) values = mModel[visited];
    for (u32 i = 0; i < 2; ++i) {
      if (Random(3) == 0) continue;  // the new record has the visited one's value too
      values[i] = MakeValue();
      Set(Field(i), values[i]);
    }
    mModel[table.AddRecord()] = values;
  }

  // The second field can't store its value.
  void FailToAdd() {
    // Plays by hand what a failed AddRecord does: the first field stores and is undone, the second
    // never gets that far and still holds any new chain until DeleteData. The model stays as it
    // is, so the visited record must keep its own values through all this.
    table.GoTo(Choose());
    for (u32 i = 0; i < 2; ++i) {
      if (Random(2) == 0) Set(Field(i), MakeValue());
    }
    const RecID record = table.GetRecordFile().maxRecID + 1;
    Field(0).StoreRecord(record);
    Field(0).SetNullBit(record);
    Field(0).SetRecordCount(record - 1);
    for (u32 i = 0; i < 2; ++i) Field(i).DeleteData();
  }

  // Two expectations are kept: "edited" is what the field shows now, "value" is what the record
  // has if no update follows. They move together only while the record's own chain is being
  // edited.
  void Edit(RecID record) {
    table.GoTo(record);
    const u32 column = Random(2);
    Value& value = mModel[record][column];
    BF_BLOB& field = Field(column);
    // Without an update, only changes in place stay.
    const bool isStored = Random(4) != 0;
    Value edited = value;
    // A compressed value is written anew as a whole, so its edits don't reach the record before
    // the update.
    bool isInPlace = value && !IsCompressed(column);
    for (u32 count = 1 + Random(3); count != 0; --count) {
      const u32 size = edited ? static_cast<u32>(edited->size()) : 0;
      // An empty or NULL value must be replaced first, since the other two branches need at least
      // one byte to work on.
      if (size == 0 || Random(4) == 0) {
        edited = MakeValue();
        Set(field, edited);
        // From here on the field holds a new chain, and further edits change that one, not the
        // record's.
        isInPlace = false;
      } else if (Random(3) == 0) {
        // A size of 10 becomes anything from 1 to 20, so this both cuts and lengthens. The
        // string's added bytes are 0, as those of SetDataSize are.
        edited->resize(1 + Random(2 * size));
        field.SetDataSize(static_cast<u32>(edited->size()));
      } else {
        const std::string bytes = MakeBytes();
        // The offset runs from 1 to the size itself, where the write only appends. With 10 bytes,
        // 5 more at offset 8 give 13.
        const u32 offset = 1 + Random(size);
        edited->resize(std::max<size_t>(size, offset + bytes.size()));
        edited->replace(offset, bytes.size(), bytes);
        Write(field, bytes, offset);
      }
      if (isInPlace) value = edited;
      ASSERT_EQ(Read(field), edited);
    }
    // The unsaved chain stays with the field object, which has to free it when it moves to another
    // record.
    if (!isStored) return;
    value = edited;
    table.UpdateRecord();
  }

  void Assign(RecID record) {
    const RecID other = Choose();
    table.GoTo(record);
    const u32 target = Random(2), source = Random(2);
    // The source value comes through a clone because the table's own fields already show the
    // target record. Both may be the same record and even the same column.
    LoadClone(source, other);
    Field(target).AssignFromField(*mClones[source]);
    mModel[record][target] = mModel[other][source];
    table.UpdateRecord();
  }

  // One chain for many records: each gets a copy.
  void Apply(RecID record) {
    // With an out pointer LoadRecord delivers only the chain number. The formula then offers this
    // one number to each record of the set, which may include the record it came from, and 0 makes
    // them all NULL.
    const u32 column = Random(2);
    u32 chain = 0;
    Field(column).LoadRecord(record, &chain);
    auto records = table.MakeEmptySet();
    for (int i = 0; i < 4; ++i) records->Add(Choose());
    for (RecID r = records->NextItem(0); r != 0; r = records->NextItem(r)) {
      mModel[r][column] = mModel[record][column];
    }
    FBL_ApplyFormula(Field(column), std::make_unique<FBL_ReplaceFormula>(&chain, 4),
                     std::move(records))
        .Run();
  }

  void Delete(RecID record) {
    table.GoTo(record);
    // An unsaved chain replaces the shown one here, so the deletion has to deal with two chains:
    // the record's and the field's.
    if (Random(2) == 0) Write(Field(0), "not stored");
    table.DeleteRecord();
    mModel.erase(record);
  }

  // Field objects of their own. Where they show a record's chain, they show the one that follows
  // it.
  void MoveClones() {
    // Clones are made on the first call and again after a reopening. One in four then gets a value
    // of its own, which belongs to no record and is therefore not compared.
    for (u32 i = 0; i < 2; ++i) {
      if (!mClones[i]) {
        std::unique_ptr<FBL_BaseField> clone(CloneField(Field(i), nullptr));
        clone->Attach(&table, false);
        mClones[i].reset(dynamic_cast<BF_BLOB*>(clone.release()));
      }
      LoadClone(i, Choose());
      if (Random(4) != 0) continue;
      Write(*mClones[i], MakeBytes());
      mCloneRecords[i] = 0;
    }
  }

  void LoadClone(u32 column, RecID record) {
    mClones[column]->LoadRecord(record);
    // A clone that shows NULL names no chain and so has nothing to follow when the record gets a
    // value later.
    mCloneRecords[column] = mClones[column]->IsNull() ? 0 : record;
  }

  void CheckClones() {
    for (u32 i = 0; i < 2; ++i) {
      if (mCloneRecords[i] == 0) continue;
      const auto found = mModel.find(mCloneRecords[i]);
      // A clone of a deleted record must have become NULL, not keep the number of a freed chain.
      ASSERT_EQ(Read(*mClones[i]), found != mModel.end() ? found->second[i] : std::nullopt);
      if (mClones[i]->IsNull()) mCloneRecords[i] = 0;
    }
  }

  void Check() {
    for (u32 i = 0; i < 2; ++i) {
      ASSERT_EQ(Problems(Field(i)), "");
      std::vector<RecID> nulls;
      // The map is ordered by record, so the list of NULL records comes out ascending, like the
      // items of the set that FindNulls returns.
      for (const auto& [record, values] : mModel) {
        Field(i).LoadRecord(record);
        ASSERT_EQ(Read(Field(i)), values[i]) << record;
        if (!values[i]) nulls.push_back(record);
      }
      const FBL_ArraySet found(*Field(i).FindNulls());
      ASSERT_EQ(std::vector<RecID>(found.Items().begin(), found.Items().end()), nulls);
    }
  }

  TestDataBase database{GetParam().byteOrder};
  TestTable table{database};
  // Declared after the table they are attached to, so that they are destroyed before it.
  std::array<std::unique_ptr<BF_BLOB>, 2> mClones;
  std::array<RecID, 2> mCloneRecords{};  // 0: the clone shows no record's chain
  std::map<RecID, std::array<Value, 2>> mModel;
  // The fixed seed repeats the same steps in each run, so a reported step number can be reached
  // again.
  std::mt19937 mRandom{5};
};

// Any chain that is freed twice, shared or forgotten should show up as a wrong value, a complaint
// of the diagnosis or a segment left at the end.
TEST_P(BlobRunTest, EveryChainHasOneHolder) {
  for (int step = 0; step < 600; ++step) {
    // Step 0 makes the clones, which Assign needs.
    if (step % 20 == 0) MoveClones();
    const RecID record = Choose();
    // Below 10 records only additions happen. After that, of 20 choices 5 add, 1 fails to add, 6
    // edit, 2 assign, 1 applies a formula, 4 delete and the last may switch compression or reopen
    // the table.
    const u32 choice = record == 0 || mModel.size() < 10 ? 0 : Random(20);
    if (choice < 5) {
      Add();
    } else if (choice < 6) {
      FailToAdd();
    } else if (choice < 12) {
      Edit(record);
    } else if (choice < 14) {
      Assign(record);
    } else if (choice < 15) {
      Apply(record);
    } else if (choice < 19) {
      Delete(record);
    } else if (Random(3) == 0) {
      const u32 column = Random(2);
      IsCompressed(column) ? Field(column).ClearFlag(kCompressed, true)
                           : Field(column).SetFlag(kCompressed, true);
    } else if (Random(3) == 0) {
      // The clones must go before the table closes its fields; new ones are then made from the
      // reopened fields.
      mClones = {};
      table.Reopen();
      MoveClones();
    }
    CheckClones();
    if (step % 100 == 0) Check();
    // A failed ASSERT only leaves the helper it stands in, so the loop has to ask for it and stop.
    if (HasFatalFailure()) FAIL() << "step " << step;
  }
  Check();
  mClones = {};
  while (!mModel.empty()) Delete(mModel.begin()->first);
  // Leaves the last record, so that the fields give up chains they have not stored. With no
  // records and no clones nothing holds a chain, and the files must have no segments in use.
  table.GoTo(0);
  for (u32 i = 0; i < 2; ++i) {
    EXPECT_EQ(Problems(Field(i)), "");
    EXPECT_EQ(SegmentsOf(Field(i)), 0u);
  }
}

// Covers the smallest size that SetSegmentSize allows, one that is no power of two, and a larger
// one in an enciphered file.
INSTANTIATE_TEST_SUITE_P(Variants, BlobRunTest,
                         testing::Values(Variant{2, false, 128}, Variant{1, false, 200},
                                         Variant{2, true, 1024}));

// ---- Single things

class BlobFieldTest : public FieldTest {
 protected:
  // Asks for all flags except compression and calculation, so the constructor has to drop those
  // that a BLOB can't have.
  BF_BLOB& field = table.Add<BF_BLOB>("Data", 0xFFFF & ~(kCompressed | kIsMethod));
};

TEST_F(BlobFieldTest, RefusesIndexesAndNullMarks) {
  field.SetFlag(kIndexed | kUnique | kNullable, true);
  EXPECT_EQ(field.GetFlags() & (kIndexed | kUnique | kUniqueMark | kNullable), 0);
  EXPECT_EQ(field.GetValueSize(), 4u);
  EXPECT_EQ(field.GetMaxTextLength(), 0xFFFFFFFF);
  EXPECT_EQ(field.GetIndex().GetSortHelper(true), nullptr);
  field.SetSegmentSize(100, true);
  EXPECT_EQ(field.GetSegmentSize(), 128u);
  // The minimum of 128 belongs to the setter. A size already in the item table is taken as it is,
  // so 100 stays 100 after reopening.
  database.items.SetIntValue(field.GetProperties().itemRow, kItemSegment, 100);
  table.Reopen();
  EXPECT_EQ(table.Get<BF_BLOB>(1).GetSegmentSize(), 100u);
}

TEST_F(BlobFieldTest, OffsetsBeyondTheEndAreRefused) {
  for (const bool isCompressed : {false, true}) {
    if (isCompressed) field.SetFlag(kCompressed, false);
    field.SetBlank();
    char bytes[4] = {1, 1, 1, 1};
    EXPECT_EQ(CodeOf([&] { Write(field, "a", 1); }), 38);
    // Reading NULL returns the whole length asked for and clears the buffer, which held ones
    // before.
    EXPECT_EQ(field.ReadData(bytes, 4, 0), 4u);
    EXPECT_EQ(std::string(bytes, 4), std::string(4, '\0'));
    Write(field, "abc");
    // Offset 3 would append to "abc"; 4 would leave a gap.
    EXPECT_EQ(CodeOf([&] { Write(field, "a", 4); }), 38);
    EXPECT_EQ(CodeOf([&] { field.ReadData(bytes, 2, 2); }), 38);
    // No bytes at the very end is still inside the value, whereas two bytes from offset 2 would
    // end at 4.
    EXPECT_EQ(CodeOf([&] { field.ReadData(bytes, 0, 3); }), 0);
    EXPECT_EQ(Read(field), "abc");
    Write(field, "");
    EXPECT_EQ(Read(field), "");
    // A null pointer makes the value NULL whatever the length says, unlike the empty value above.
    field.WriteData(nullptr, 5, 0);
    EXPECT_TRUE(field.IsNull());
  }
}

TEST_F(BlobFieldTest, HexTextReadsBack) {
  // The length is given because the first byte is 0 and would end the text.
  const std::string_view bytes("\x00\x1F\xAB\xFF\x10", 5);
  Write(field, bytes);
  // The limit counts bytes of the value, not characters of the text: 4 bytes give 11 characters.
  EXPECT_EQ(*field.GetString(4), "00 1F AB FF");
  // Sixteen bytes fill a line, so the 17th shows the break.
  Write(field, std::string(17, 'A'));
  EXPECT_EQ(*field.GetXmlString(1),
            "\n\t\t41 41 41 41 41 41 41 41 41 41 41 41 41 41 41 41\n\t\t41\n\t");
  FBL_String text("41 42 43");
  field.SetFromUTF8(text);
  EXPECT_EQ(Read(field), "ABC");
  FBL_String none("");
  field.SetFromUTF8(none);
  EXPECT_EQ(Read(field), "ABC");
}

TEST_F(BlobFieldTest, TakesWholeTextsOfOtherKinds) {
  auto& source = table.Add<BF_STRING>("Text", u16{2000}, u16{0});
  // Longer than the default segment of 1024 bytes, so the copied text needs more than one.
  const std::string text(1500, 'x');
  source.SetFromText(text.c_str());
  field.AssignFromField(source);
  EXPECT_EQ(Read(field), text);
}

// Larger than the compressor's buffer before and after.
TEST_F(BlobFieldTest, FilesComeAndGoWhole) {
  std::mt19937 random(1);
  std::string content(150'000, 0);
  for (char& byte : content) byte = static_cast<char>(random());
  const std::string path = platform::MakeTemporaryFile("kesk-blob-");
  for (const bool isCompressed : {false, true}) {
    if (isCompressed) field.SetFlag(kCompressed, true);
    std::ofstream(path, std::ios::binary | std::ios::trunc) << content;
    field.ImportFromFile(path.c_str());
    // Compared outside EXPECT_EQ, which would print 150,000 bytes on a failure.
    EXPECT_TRUE(Read(field) == content);
    table.AddRecord();
    // Export must replace this content, not add to it.
    std::ofstream(path, std::ios::binary | std::ios::trunc) << "something else";
    field.ExportToFile(path.c_str());
    std::ifstream file(path, std::ios::binary);
    EXPECT_TRUE(std::string(std::istreambuf_iterator<char>(file), {}) == content);
  }
  platform::DeleteFile(path);
  // The file can't be opened any more; the failed import has to leave the current value alone.
  EXPECT_EQ(CodeOf([&] { field.ImportFromFile(path.c_str()); }), 2);
  EXPECT_TRUE(Read(field) == content);
  EXPECT_EQ(Problems(field), "");
}

// What databases hold where an empty value was compressed, or where the flag came later.
TEST_F(BlobFieldTest, ReadsValuesWrittenOtherwise) {
  Write(field, std::string_view("\x78\xDA\x03\x00\x00\x00\x00\x01", 8));
  table.AddRecord();
  Write(field, "plain");
  table.AddRecord();
  // Set directly, because SetFlag would rewrite the stored values and the chains would then agree
  // with the flag.
  field.GetProperties().flags |= kCompressed;
  table.GoTo(1);
  EXPECT_EQ(Read(field), "");
  table.GoTo(2);
  EXPECT_EQ(Read(field), "plain");
  field.ClearFlag(kCompressed, false);
  table.GoTo(1);
  EXPECT_EQ(Read(field), "");
}

TEST_F(BlobFieldTest, NewKeysKeepTheValues) {
  const auto makeKey = [](std::string_view text) {
    return MakeSharable<FBL_EncryptionKey>(text.data(), static_cast<u32>(text.size()));
  };
  Write(field, "secret");
  table.AddRecord();
  field.GetFiles().ChangeEncryption(nullptr, makeKey("one"));
  // The old key is still given as none, though the file now has one, so the change is refused and
  // the first key stays.
  EXPECT_THROW(field.GetFiles().ChangeEncryption(nullptr, makeKey("two")), xFBL_WrongEncryptionKey);
  EXPECT_EQ(CodeOf([&] { table.Reopen(); }), 301);  // the BLOB file can't be read yet
  // The field is there although opening failed, and can take its key afterwards.
  auto& reopened = table.Get<BF_BLOB>(1);
  reopened.GetFiles().SetEncryption(makeKey("one"));
  table.GoTo(1);
  EXPECT_EQ(Read(reopened), "secret");
}

// ---- Diagnosis

TEST_F(BlobFieldTest, ReportsWhatIsWrongWithItsFiles) {
  auto& file = static_cast<FBL_BLOBFile&>(*field.GetProperties().files.second);
  auto& values = *field.GetProperties().files.values;
  // Runs the check that fits the number of records, once with and once without details. Both must
  // reach the same verdict, and the quiet one must write nothing.
  const auto details = [&] {
    FBL_String text, nothing;
    const bool isEmpty = table.GetRecordFile().recordCount == 0;
    const auto diagnose = [&](FBL_String& out, bool verbose) {
      return isEmpty ? field.DiagnoseEmpty(out, verbose) : field.DiagnoseRecords(out, verbose);
    };
    EXPECT_EQ(diagnose(text, true), diagnose(nothing, false));
    EXPECT_TRUE(nothing.IsEmpty());
    return std::string(text.View());
  };
  EXPECT_EQ(details(), "");
  // Written past the field, so no record names this chain.
  file.WriteChain("lost", 4, 0, 0);
  EXPECT_EQ(details(), "(!) Table is empty but BLOB file is not.\n");

  for (int i = 0; i < 3; ++i) {
    Write(field, "value");
    table.AddRecord();
  }
  const std::string orphan =
      "(!) Minor problem: exists 1 orphan segments.(indicate mistake in algorithm.)\n";
  EXPECT_EQ(details(), orphan);
  // Rewriting the values leaves out the chain that nobody names.
  field.DefragmentIndex();
  EXPECT_EQ(details(), "");

  // Each record has 4 bytes in the value file, so record 2 is at position 4. It now names the
  // chain of record 1, and its own former chain becomes the orphan in the report.
  const u32 first = 2;
  values.SetPosition(4);
  values.Write(&first, 4);
  EXPECT_EQ(details(),
            "............Record 2 has the following problems.\n\t\t\t\t\tBlock 2 already belong to "
            "OTHER record.Probably developer forget call SetBlank() before AddRecord().\n" +
                orphan);
  // Eight bytes have room for two records, so the third lies behind the end.
  values.SetLength(8);
  EXPECT_NE(details().find("............Record 3 is after EOF.\n"), std::string::npos);
}

}  // namespace
