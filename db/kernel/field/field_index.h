// The index of a field: it leads from values to records, and tells the order of records by value.
//
// How an index is made, kept, given up and built anew stands in field_index.cpp; how its pages are
// laid out, in db/kernel/index/index_pages.cpp.
#pragma once

#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "db/kernel/base/error.h"
#include "db/kernel/index/secondary_index.h"
#include "db/kernel/storage/sort_map.h"

class FBL_BaseField;

// The keys of one value, as the index takes them. Valid until it is changed.
class FBL_KeyList {
 public:
  void Clear();
  void Add(const void* key, u32 length);             // copied
  void AddText(const char* characters, u32 length);  // length byte and at most 255 characters
  u32 Count() const { return static_cast<u32>(mStarts.size()); }
  FBL_SecondaryIndex::Keys Keys();

 private:
  std::vector<u8> mBytes;
  std::vector<u32> mStarts;
  std::vector<const void*> mKeys;
};

// Keys of one field, copied.
using FBL_KeySet =
    std::set<std::string, std::function<bool(const std::string&, const std::string&)>>;

// Clones share it; it reads the values of the field that they were made from. There are two files,
// and both can be made from the values at any time: that of the index, while the field is Indexed,
// and a map for sorting, made when first needed. An index that can't be kept in step with the
// values is given up: its next use builds it anew.
//
// The base is the index of kinds that never have one. Others derive theirs by the form of their
// keys.
class FBL_FieldIndex : public FBL_IndexedField {
 public:
  explicit FBL_FieldIndex(FBL_BaseField& field) : mField(field) {}
  FBL_FieldIndex(const FBL_FieldIndex&) = delete;
  FBL_FieldIndex& operator=(const FBL_FieldIndex&) = delete;
  virtual ~FBL_FieldIndex();  // closes the files, deletes none

  // ---- The index file
  FBL_SecondaryIndex* GetFile() const { return mFile.get(); }  // null when there is none
  FBL_SecondaryIndex* GetFileForSearch();  // makes the field Indexed; null for kinds without index
  void AttachIndex();                      // makes the object of an Indexed field
  void DetachIndex() { mFile = nullptr; }
  virtual std::unique_ptr<FBL_SecondaryIndex> CreateIndexObject(bool unique);  // null: never
  void CreateIndexFile();
  virtual bool EnsureIndexBuilt();  // false when there is no index
  void RebuildIndex();
  void DefragmentIndex();
  virtual void DropIndexFile();  // and the map for sorting

  // Does something that needs the index. When it fails the index goes: its next use makes it anew.
  template <class F>
  bool TryIndex(F&& change);
  void GiveUpIndex();

  // ---- Its records
  // The same as removing the keys of many records, whatever their values are.
  void IndexRemoveRecords(const FBL_BitSet& records);
  // The records of each of many keys, sooner than one search after the other.
  FBL_RecordLists FindEachKey(FBL_SecondaryIndex::Keys keys);

  // ---- When the field changes
  // It has got or lost flags: makes the index that they ask for. 344 and nothing changed when
  // values aren't Unique.
  void OnFlagsAdded(u16 added);
  void OnFlagsRemoved(u16 removed);
  void SetFileId(u16 position);  // it has moved in its table
  void ChangeCipher(const FBL_CipherHandle& oldDecryptor, const FBL_CipherHandle& newEncryptor,
                    const FBL_CipherHandle& newDecryptor);

  // ---- The map for sorting
  // Whether each value has one key, whose place is that of its record.
  virtual bool HasOrder() const { return false; }
  // The place of every record in the order of the values; null for kinds without such an order.
  // Without build only a map that is still valid.
  FBL_SM* GetSortHelper(bool build);
  void DropSortHelper();
  void ClearSortEntry(RecID record);

  // ---- What the index file asks. Kinds that have one give their own answers to the first
  u32 GetKeyLength(const void* key) const override;
  u32 GetMaxKeyLength() const override;
  i32 CompareKeys(const void* /*a*/, const void* /*b*/) const override { return 0; }
  u16 GetBucketCount() const override { return 0; }
  u8 GetBucket(const void* /*key*/) const override { return 0; }
  void SwapKey(void* key, bool toMachine) const override;
  FBL_DataBase& GetIndexDataBase() const override;
  FBL_DataBaseFile& GetRecordFile() const override;
  FBL_CipherHandle GetIndexEncryptor() const override;
  FBL_CipherHandle GetIndexDecryptor() const override;
  FBL_String GetIndexName() const override;
  void CollectKeys(FBL_FieldSorter& sorter, FBL_Task& task, const FBL_BitSet* records) override;
  void OnIndexDeleted() override { DropSortHelper(); }

 protected:
  std::unique_ptr<FBL_SecondaryIndex> MakeFile(FBL_SecondaryIndex::Kind kind, bool unique);
  virtual std::unique_ptr<FBL_SM> BuildSortMap();  // null when that can't be
  std::unique_ptr<FBL_SM> MakeFilledMap(const std::function<void(FBL_SM&)>& fill);

  FBL_BaseField& mField;

 private:
  std::unique_ptr<FBL_SM> MakeSortMap(u32 entryCount, u16 position) const;  // the object
  FBL_SM* GetSortMap();

  std::unique_ptr<FBL_SecondaryIndex> mFile;
  std::unique_ptr<FBL_SM> mSortMap;
  bool mMayHaveSortFile = true;  // one from an earlier session may lie in the database
};

template <class F>
bool FBL_FieldIndex::TryIndex(F&& change) {
  try {
    change();
    return true;
  } catch (const xFBL_Exception&) {
    GiveUpIndex();
    return false;
  }
}
