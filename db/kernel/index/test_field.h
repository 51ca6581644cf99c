// For tests: a field without values of its own, whose index is made from a list of keys.
#pragma once

#include <cstdio>
#include <filesystem>
#include <map>
#include <memory>
#include <string>

#include "db/kernel/index/secondary_index.h"
#include "db/kernel/storage/database.h"
#include "platform/os_file.h"

// A database on files under a temporary path; the hooks for items and system tables do nothing.
class TestDataBase : public FBL_DataBase {
 public:
  // Closes before deleting, since closing may still write. Files that were never created do no
  // harm: remove() returns false for them.
  ~TestDataBase() override {
    Close();
    for (const char* const extension : {"", ".ydb", ".dat", ".ind", ".blb"}) {
      std::filesystem::remove(mPath + extension);
    }
  }

  void CreateNew(u8 byteOrder) { Create(mPath.c_str(), 4096, 4, byteOrder); }
  // permissions() replaces all bits by default, so no write permission is left on the index file
  // when Open comes to it.
  void ReopenWithReadOnlyIndexes() {
    Close();
    std::filesystem::permissions(mPath + ".ind", std::filesystem::perms::owner_read);
    Open(mPath.c_str(), "");
  }
  // What a process would leave that ended now, and the start of the next one.
  void CopyFiles() {
    // The database stays open, so the copies have just what has reached the files by now. copy()
    // throws if a copy is already there.
    for (const std::string& file : GetWrittenFiles()) std::filesystem::copy(file, file + ".copy");
  }
  // Closes first, so that whatever Close writes goes to the files that the copies then replace.
  // Renaming uses the copies up: another call needs another CopyFiles before it.
  void OpenCopies() {
    Close();
    for (const std::string& file : GetWrittenFiles()) std::filesystem::rename(file + ".copy", file);
    Open(mPath.c_str(), "");
  }

 protected:
  void LoadItems() override {}
  void SaveItems() override {}
  void OpenSystemTables(bool) override {}

 private:
  std::vector<std::string> GetWrittenFiles() const {
    return {mPath + ".ydb", mPath + ".dat", mPath + ".ind"};
  }

  std::string mPath = platform::MakeTemporaryFile("kesk-index-");
};

// Values are numbers; MakeKey gives them the form that one kind of field has, in the same order.
class TestField : public FBL_IndexedField {
 public:
  enum class Type {
    kLong,      // 4 bytes, signed, 256 buckets
    kLongLong,  // 8 bytes, no buckets
    kDouble,    // 8 bytes, one bucket
    kText,      // 7 to 255 characters
    kByte,
  };

  // The destructor gives back the record file taken here, so the database must outlive the field.
  TestField(FBL_DataBase& database, Type type)
      : mDataBase(database), mType(type), mRecords(*database.GetRecordFile({7, kKindTable, 0})) {}
  ~TestField() { mDataBase.ReleaseRecordFile(&mRecords); }

  std::string MakeKey(u32 value) const {
    const auto bytes = [](auto number) {
      return std::string(reinterpret_cast<const char*>(&number), sizeof number);
    };
    switch (mType) {
      case Type::kLong:
        // Unsigned arithmetic wraps and the cast makes the result signed: 999 gives -60,000. Keys
        // keep the order of values up to 36,791, the last whose product fits into an i32.
        return bytes(static_cast<i32>((value - 1000) * 60'000));
      case Type::kLongLong:
        return bytes(u64{value} * 1'000'000'007);
      case Type::kDouble:
        return bytes((value - 1000.0) / 7);
      case Type::kByte:
        // Distinct and in order only up to 255; 256 becomes 0 again.
        return bytes(static_cast<u8>(value));
      case Type::kText:
        break;
    }
    char digits[8];
    // Leading zeros make the order of characters that of the numbers. Value 3 gets 248 more
    // characters, 255 in all, the most a length byte can tell; value 23 gets none.
    std::snprintf(digits, sizeof digits, "%07u", value);
    std::string text = digits + std::string(value % 16 == 3 ? 248 : value % 23, 'x');
    return std::string(1, static_cast<char>(text.size())) + text;
  }

  // The table: its records and their values, as the index has to know them.
  void SetValue(RecID record, u32 value) {
    values[record] = value;
    CountRecords();
  }
  void Forget(RecID record) {
    values.erase(record);
    CountRecords();
  }
  std::map<RecID, u32> values;
  u32 nulls = 0;  // records without a key

  // Has to be called after a direct change of values or nulls. With values for records 2 and 9 and
  // 3 nulls, the count is 5 and maxRecID is 9.
  void CountRecords() {
    mRecords.recordCount = static_cast<u32>(values.size()) + nulls;
    mRecords.maxRecID = values.empty() ? 0 : values.rbegin()->first;
  }

  u32 GetKeyLength(const void* key) const override {
    return mType == Type::kText ? *static_cast<const u8*>(key) + 1u : GetMaxKeyLength();
  }
  u32 GetMaxKeyLength() const override {
    switch (mType) {
      case Type::kLong:
        return 4;
      case Type::kText:
        return 255;
      case Type::kByte:
        return 1;
      default:
        return 8;
    }
  }
  i32 CompareKeys(const void* a, const void* b) const override {
    const auto compare = [](auto x, auto y) { return (x > y) - (x < y); };
    switch (mType) {
      case Type::kLong:
        return compare(Load<i32>(a), Load<i32>(b));
      case Type::kLongLong:
        return compare(Load<u64>(a), Load<u64>(b));
      case Type::kDouble:
        return compare(Load<double>(a), Load<double>(b));
      case Type::kByte:
        return compare(Load<u8>(a), Load<u8>(b));
      case Type::kText:
        break;
    }
    return Text(a).compare(Text(b));
  }
  u16 GetBucketCount() const override {
    if (mType == Type::kDouble) return 1;
    return mType == Type::kLong || mType == Type::kByte ? 256 : 0;
  }
  // For kLong, the top byte with its sign bit flipped, so that buckets ascend with signed keys:
  // -60,000 goes to 0x7F, 0 to 0x80.
  u8 GetBucket(const void* key) const override {
    if (mType == Type::kByte) return Load<u8>(key);
    return mType == Type::kLong ? static_cast<u8>((Load<u32>(key) >> 24) ^ 0x80) : 0;
  }
  // Doing it twice restores the key, so the direction doesn't matter. The length byte of a text
  // stays as it is, since the loop needs it both times.
  void SwapKey(void* key, bool) const override {
    if (mType == Type::kLong) SwapBytes4(key);
    if (mType == Type::kLongLong || mType == Type::kDouble) SwapBytes8(key);
    if (mType != Type::kText) return;
    u8* const text = static_cast<u8*>(key);
    for (u32 i = 1; i <= text[0]; ++i) text[i] ^= 0x80;  // as if by a character table
  }

  FBL_DataBase& GetIndexDataBase() const override { return mDataBase; }
  FBL_DataBaseFile& GetRecordFile() const override { return mRecords; }
  FBL_CipherHandle GetIndexEncryptor() const override { return encryptor; }
  FBL_CipherHandle GetIndexDecryptor() const override { return decryptor; }
  FBL_String GetIndexName() const override { return "Person:Name"; }
  void CollectKeys(FBL_FieldSorter& sorter, FBL_Task& task, const FBL_BitSet* records) override {
    ++builds;
    // Runs before the first key, so if the hook stops the task, no key is added.
    if (duringBuild) duringBuild(task);
    for (const auto& [record, value] : values) {
      if (task.IsStopped()) return;
      if (records && !records->Include(record)) continue;
      sorter.Add(MakeKey(value).data(), record);
    }
  }

  FBL_CipherHandle encryptor;
  FBL_CipherHandle decryptor;
  u32 builds = 0;
  void (*duringBuild)(FBL_Task& task) = nullptr;

 private:
  static std::string_view Text(const void* key) {
    const char* const text = static_cast<const char*>(key);
    // Without the cast a length of 255 would be negative where char is signed.
    return {text + 1, static_cast<u8>(text[0])};
  }

  FBL_DataBase& mDataBase;
  Type mType;
  FBL_DataBaseFile& mRecords;
};
