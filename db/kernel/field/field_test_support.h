// For tests of field kinds: a database in a folder of its own, and a table that does for its fields
// what the real one does, without the layers above.
//
//   class LongFieldTest : public FieldTest {};
//   TEST_F(LongFieldTest, FindsValues) {
//     auto& field = table.Add<BF_LONG>("Number", kIndexed);
//     field.SetFromText("5");
//     const RecID record = table.AddRecord();
//     EXPECT_TRUE(field.FindValue(nullptr)->Include(record));
//     table.Reopen();  // all fields are new objects, made from their items
//     EXPECT_EQ(table.Get<BF_LONG>(1).GetName(), "Number");
//   }
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "db/kernel/base/error.h"
#include "db/kernel/base/language.h"
#include "db/kernel/field/base_field.h"
#include "db/kernel/field/field_factory.h"
#include "db/kernel/field/field_items.h"
#include "db/kernel/storage/cache.h"
#include "db/kernel/storage/database.h"
#include "platform/temporary_folder.h"

// Items in memory; they outlive the closing of their database.
class TestItems : public FBL_ItemTable {
 public:
  // Rows are numbered from 1, each being its place in mRows plus one, so 0 is free to mean that
  // there is no row.
  RecID AddItem(RecID parent, i32 item) override {
    mRows.push_back({parent, item, {}, {}});
    return static_cast<RecID>(mRows.size());
  }
  RecID SetValue(RecID parent, i32 item, const char* text) override {
    // Parent 0 is turned down because deleted rows carry it.
    if (parent == 0) return 0;
    const RecID row = FindOrAdd(parent, item);
    mRows[row - 1].value = text;
    return row;
  }
  RecID SetTextValue(RecID parent, i32 item, const char* text) override {
    if (parent == 0) return 0;
    const RecID row = FindOrAdd(parent, item);
    mRows[row - 1].text = text;
    return row;
  }
  RecID FindItem(RecID parent, i32 item) override {
    for (RecID row = 1; row <= mRows.size(); ++row) {
      if (mRows[row - 1].parent == parent && mRows[row - 1].item == item) return row;
    }
    return 0;
  }
  FBL_String GetValue(RecID row) override { return row ? mRows[row - 1].value : FBL_String(); }
  FBL_String GetTextValue(RecID row) override { return row ? mRows[row - 1].text : FBL_String(); }
  // The row is blanked, not erased, so the numbers of the rows after it stay valid for the fields
  // that remember them. Its children go with it, at any depth. The row must exist: 0 is not
  // checked here.
  void DeleteItem(RecID row) override {
    mRows[row - 1] = {};
    for (RecID child = 1; child <= mRows.size(); ++child) {
      if (mRows[child - 1].parent == row) DeleteItem(child);
    }
  }
  FBL_CipherHandle GetItemEncryptor() const override { return nullptr; }
  FBL_CipherHandle GetItemDecryptor() const override { return nullptr; }
  void ReplaceItemCiphers(const FBL_CipherHandle&, const FBL_CipherHandle&,
                          const FBL_CipherHandle&) override {}

 private:
  struct Row {
    RecID parent = 0;
    i32 item = 0;  // 0: deleted
    FBL_String value;
    FBL_String text;
  };
  RecID FindOrAdd(RecID parent, i32 item) {
    const RecID row = FindItem(parent, item);
    return row ? row : AddItem(parent, item);
  }

  std::vector<Row> mRows;
};

// A real database file whose system items are kept in memory instead of in tables. Whoever has
// record files open must close them before Reopen, as TestTable does.
class TestDataBase : public FBL_DataBase {
 public:
  // byteOrder: 2 for that of this machine, 1 for the other. A file each for data and indexes.
  explicit TestDataBase(u8 byteOrder = 2) {
    InitCaches(4 << 20);
    // Languages belong to the process, not to the database, so only the first database of a test
    // run sets them up.
    if (!GetDefaultLanguage()) InitLanguages();
    Create((mFolder.Path() + "/test.ydb").c_str(), 4096, 3, byteOrder);
  }
  // Closes here, while mFolder, items and the overrides of this class still exist; in the base
  // destructor they would be gone.
  ~TestDataBase() override { Close(); }

  void Reopen() {
    Close();
    Open((mFolder.Path() + "/test.ydb").c_str(), nullptr);
  }

  TestItems items;

 protected:
  void LoadItems() override {}
  void SaveItems() override {}
  // Points to the member, so the rows written before a Close are found again after the next Open.
  void OpenSystemTables(bool) override { mItemTable = &items; }

 private:
  const platform::TemporaryFolder mFolder{platform::GetFolderInMemory()};
};

// Stands in for the table object above the fields. It counts the calls of Flush and
// DropDependentMethodIndexes so that a test can look at them.
class TestOwner : public FBL_FieldOwner {
 public:
  const FBL_String& GetOwnerName() const override { return name; }
  i32 GetNumber() const override { return number; }
  // Must not be 0, as SetValue in TestItems refuses that parent.
  RecID GetItemRow() const override { return 1000000; }
  FBL_CipherHandle GetEncryptor() const override { return encryptor; }
  FBL_CipherHandle GetDecryptor() const override { return decryptor; }
  void Flush() override { ++flushes; }
  void DropDependentMethodIndexes(FBL_BaseField*) override { ++dependentDrops; }
  void RecompileMethodFields() override {}
  void RequireKey() override {}

  // For fields that are added from now on. An empty text takes the ciphers away.
  void SetKey(std::string_view text) {
    const auto key = MakeSharable<FBL_EncryptionKey>(text.data(), static_cast<u32>(text.size()));
    encryptor = CreateCipher(kBlowfish, key, false);
    decryptor = CreateCipher(kBlowfish, key, true);
  }

  FBL_String name = "Table";
  i32 number = 1;
  FBL_CipherHandle encryptor;
  FBL_CipherHandle decryptor;
  int flushes = 0;
  int dependentDrops = 0;
};

// Owns its fields and one record file, and keeps the steps of storing, indexing and deleting in
// their order. Positions of fields start at 1. One record is current, and 0 means none.
class TestTable : public FBL_FieldTable {
 public:
  explicit TestTable(TestDataBase& database, u32 word = 1, u16 kind = kKindTable)
      : mDataBase(database), mId{word, kind, 0} {
    OpenRecordFile();
  }
  ~TestTable() { Close(); }

  FBL_DataBase& GetDataBase() const override { return mDataBase; }
  FBL_DataBaseFile& GetRecordFile() const override { return *mRecords; }
  RecID GetCurrentRecord() const override { return mCurrent; }
  u16 AddField(FBL_BaseField* field) override {
    mFields.emplace_back(field);
    return static_cast<u16>(mFields.size());
  }
  // The field is released before its place is erased, so it is not deleted and belongs to the
  // caller from then on. The fields behind it move up: the third becomes the second.
  void RemoveField(FBL_BaseField* field) override {
    const u16 position = FieldIndex(field);
    if (position == 0) return;
    (void)mFields[position - 1].release();
    mFields.erase(mFields.begin() + (position - 1));
  }
  u16 FieldIndex(const FBL_BaseField* field) const override {
    for (size_t i = 0; i < mFields.size(); ++i) {
      if (mFields[i].get() == field) return static_cast<u16>(i + 1);
    }
    return 0;
  }

  // A new field with its files; the table owns it.
  template <class Field, class... Arguments>
  Field& Add(Arguments&&... arguments) {
    return Add(std::make_unique<Field>(std::forward<Arguments>(arguments)...));
  }
  template <class Field>
  Field& Add(std::unique_ptr<Field> newField) {
    newField->SetOwner(&owner);
    newField->Attach(this, true);
    // Attaching has handed the field to mFields through AddField, so the local pointer must let go
    // or the field would be deleted twice. The owner is set first, since it supplies the ciphers.
    Field& field = *newField.release();
    field.Create();
    return field;
  }

  template <class Field = FBL_BaseField>
  Field& Get(u16 position) {
    // A position that doesn't exist makes at() throw, and a field of another kind makes the cast
    // throw, so a wrong test fails at once.
    return dynamic_cast<Field&>(*mFields.at(position - 1));
  }

  u16 FieldCount() const { return static_cast<u16>(mFields.size()); }

  // Puts another kind over the values of a field, as changing its type does.
  template <class Field>
  Field& Convert(u16 position, std::unique_ptr<Field> converted) {
    FBL_BaseField& old = Get(position);
    // The old field must live through ConvertFrom and Replace, which both use it. The assignment
    // to mFields below deletes it, and the reference old must not be touched after that.
    converted->ConvertFrom(old, true);
    converted->Replace(old);
    Field& field = *converted;
    mFields[position - 1] = std::move(converted);
    field.GetIndex().AttachIndex();
    if (mCurrent != 0) field.LoadRecord(mCurrent);
    return field;
  }

  RecID AddRecord() {
    // All unique fields are checked before the first one stores, so a refused record leaves
    // nothing behind. There is no record yet to exempt, hence the 0.
    for (auto& field : mFields) {
      if ((field->GetFlags() & kUnique) && field->IsTaken(0)) throw xFBL_FieldIsUnique();
    }
    RecID record = mRecords->FirstClearItem();
    // Numbers of deleted records are used again. With records 1 to 5 and 3 deleted, the new one is
    // 3; with none free, the highest number grows to 6.
    if (record == 0 || record > mRecords->maxRecID) record = ++mRecords->maxRecID;
    for (auto& field : mFields) field->StoreRecord(record);
    ++mRecords->recordCount;
    mRecords->WriteHeader();
    mRecords->SetBit(record, true);
    mCurrent = record;
    for (auto& field : mFields) field->IndexInsert(record);
    return record;
  }

  void UpdateRecord() {
    // Checks first and stores in a second pass, so that a value taken in the last field doesn't
    // leave the first ones changed.
    for (auto& field : mFields) {
      if (field->HasChanged() && field->IsTaken(mCurrent)) throw xFBL_FieldIsUnique();
    }
    for (auto& field : mFields) {
      if (field->HasChanged()) field->StoreChange(mCurrent);
    }
  }

  // There is no current record afterwards.
  void DeleteRecord() {
    // Loads the stored values again, as the index is cleared by the keys of the current ones. An
    // edit that was never stored would give keys the index doesn't have for this record.
    GoTo(mCurrent);
    for (auto& field : mFields) field->IndexRemove(mCurrent);
    for (auto& field : mFields) field->SetNullBit(mCurrent);
    mRecords->SetBit(mCurrent, false);
    --mRecords->recordCount;
    mRecords->WriteHeader();
    mCurrent = 0;
  }

  // Values that were set but not stored are lost, so load the record first and set values
  // afterwards.
  void GoTo(RecID record) {
    mCurrent = record;
    for (auto& field : mFields) field->LoadRecord(record);
  }

  void SetBlank() {
    for (auto& field : mFields) field->SetBlank();
  }

  // Closes the database and opens it again. Every field is another object afterwards.
  void Reopen() {
    // Closing deletes the field objects, so their item rows are noted before. Going through them
    // in the same order gives each field its old position.
    std::vector<RecID> rows;
    for (auto& field : mFields) rows.push_back(field->GetProperties().itemRow);
    Close();
    mDataBase.Reopen();
    OpenRecordFile();
    for (const RecID row : rows) {
      auto field = CreateFieldFromItems(mDataBase.items, row);
      field->SetOwner(&owner);
      field->Attach(this, true);
      field.release()->OpenFiles();
    }
  }

  TestOwner owner;

 private:
  void OpenRecordFile() {
    mRecords = mDataBase.GetRecordFile(mId);
    const bool isNew = !mRecords->Exists();
    if (isNew) mRecords->Create();
    mRecords->Open();
    if (isNew) {
      mRecords->WriteHeader();
    } else {
      // Brings back the highest record number and the record count, which AddRecord goes on from.
      mRecords->ReadHeader();
    }
  }
  void Close() {
    // Fields close and go away before the record file they work on. The current record is reset,
    // since the new field objects have loaded none.
    for (auto& field : mFields) field->CloseFiles();
    mFields.clear();
    mRecords->Close();
    mDataBase.ReleaseRecordFile(mRecords);
    mCurrent = 0;
  }

  TestDataBase& mDataBase;
  FBL_FileId mId;
  FBL_DataBaseFile* mRecords = nullptr;
  std::vector<std::unique_ptr<FBL_BaseField>> mFields;
  RecID mCurrent = 0;
};

class FieldTest : public testing::Test {
 protected:
  TestDataBase database;
  // Declared after the database, so it is destroyed first and closes its files while the database
  // is still open.
  TestTable table{database};
};
