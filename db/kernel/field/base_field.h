// A field: one column of a table. This is the base of every kind of field.
//
// Beside it stand: field_properties.h, what a field shares with its clones; field_files.h, where
// its values lie; field_index.h, how its index is made and kept; field_search.h, the searches that
// are the same for all kinds.
#pragma once

#include <memory>
#include <vector>

#include "db/kernel/base/type_codes.h"
#include "db/kernel/field/condition.h"
#include "db/kernel/field/field_context.h"
#include "db/kernel/field/field_properties.h"
#include "db/kernel/field/stored_values.h"
#include "db/kernel/storage/database.h"

// A field object holds the value of one record at a time: the current value, with its null flag and
// a flag that tells whether it was changed since it was loaded or stored. The table moves it from
// record to record with LoadRecord and StoreRecord.
//
// A value is GetValueSize() bytes in the machine's byte order; for the string kinds a text with a
// zero byte after it. Operations that take a value take a pointer to that form.
//
// A calculated field has a formula in place of stored values. Its current value is computed when it
// is asked for as text, or by UpdateCalculatedValue.
class FBL_BaseField {
 public:
  FBL_BaseField(const FBL_BaseField&) = delete;
  FBL_BaseField& operator=(const FBL_BaseField&) = delete;
  virtual ~FBL_BaseField();  // its table must have let go of it

  const FBL_String& GetName() const { return mProperties->name; }
  u8 GetTypeCode() const { return mProperties->typeCode; }
  u16 GetFlags() const { return mProperties->flags; }  // see FBL_FieldFlag

  // ---- The current value
  const void* GetValuePointer() const { return mValue; }
  virtual u32 GetValueSize() const = 0;
  u32 GetValue(void* out) const;  // returns its size
  virtual void SetValue(const void* value);
  virtual bool IsNull() const { return mIsNull && (GetFlags() & kNullable) != 0; }
  void SetNull(bool isNull) { mIsNull = isNull; }
  virtual void SetBlank();  // 0 or empty, NULL where possible, changed
  bool HasChanged() const { return mHasChanged; }
  void SetChanged(bool changed) { mHasChanged = changed; }
  virtual void AssignFromField(FBL_BaseField& source) = 0;  // converts the source's current value
  virtual i32 Compare(const void* a, const void* b) const = 0;  // values
  i32 CompareValue(const void* other) const;  // the current value with another: 1, 0 or -1

  // ---- As text, in the forms that db/kernel/base/value_text.h gives to numbers and dates
  virtual u32 GetMaxTextLength() const = 0;
  virtual char* ValueToText(char* out, u32 size);  // empty for NULL; returns the place of its end
  virtual std::unique_ptr<FBL_String> GetString(u32 maxLength);  // null for NULL
  virtual std::unique_ptr<FBL_String> GetXmlString(u32 indent);
  virtual void SetFromText(const char* text);
  virtual void SetFromUTF8(FBL_String& text);  // folds the string in place
  // Reads one value written as text and moves the cursor behind it.
  virtual FBL_String ParseValueText(const char*& cursor) = 0;

  // ---- Records
  RecID GetCurrentRecID() const { return mCurrentRecID; }
  void SetCurrentRecID(RecID record) { mCurrentRecID = record; }
  // Makes the record current and loads its value. With a buffer: copies the record's stored value
  // there and changes nothing else. Returns the bytes of the value. The base's own pair serves the
  // kinds whose value file is an array of values of GetValueSize bytes.
  virtual u32 LoadRecord(RecID record, void* out = nullptr);
  virtual void StoreRecord(RecID record);
  // A record is being deleted: clears its NULL bit, and frees what the kind keeps for it.
  virtual void SetNullBit(RecID record);
  virtual void BeginManyChanges() {}  // for FBL_ManyChanges
  virtual void EndManyChanges() {}

  // ---- Changing a stored record, and the index with it
  // Stores the current value for the record, which is the current one. Returns false, and has done
  // nothing, when the same value is stored already. Without keepsIndex the index is the caller's.
  bool StoreChange(RecID record, bool keepsIndex = true);
  void IndexInsert(RecID record);          // the current value
  virtual void IndexRemove(RecID record);  // the value kept aside, or else the current one
  // Takes what is stored for the record, the current one, out of the index.
  void IndexRemoveStored(RecID record);
  // Keeps the stored value of the current record aside, until IndexRemove and StoreRecord need it;
  // of a calculated field what its formula gives now.
  virtual void LoadOldValue();
  virtual bool IsChanged();  // the current value differs from the one kept
  void FreeOldValue();

  // ---- Searches. They go through the index, and leave the current value as it is; a field that
  // has no index becomes Indexed for good by its first search. A null value means the current one
  virtual std::unique_ptr<FBL_BitSet> FindValue(const void* value);
  virtual std::unique_ptr<FBL_ArraySet> FindValueSorted(const void* value);
  // What FindValueSorted gives for each of many values, sooner than one after the other. They must
  // all be such that their key in the index tells them from all other values.
  virtual FBL_RecordLists FindEachValue(std::span<const void* const> values) {
    return GetIndex().FindEachKey(values);
  }
  virtual bool HasKeyOfItsOwn(const void* /*value*/) const { return false; }
  virtual std::unique_ptr<FBL_BitSet> FindRange(const void* low, bool includeLow, const void* high,
                                                bool includeHigh);
  virtual std::unique_ptr<FBL_ArraySet> FindRangeSorted(const void* low, bool includeLow,
                                                        const void* high, bool includeHigh);
  virtual std::unique_ptr<FBL_BitSet> FindRangeByText(const FBL_String* low, bool includeLow,
                                                      const FBL_String* high, bool includeHigh) = 0;
  // The values that begin with a text; null from kinds that are no texts.
  virtual std::unique_ptr<FBL_BitSet> FindBeginsWith(const char* /*text*/) { return nullptr; }
  // Null from kinds that can't answer; 305 for a pattern that is none.
  virtual std::unique_ptr<FBL_BitSet> FindByRegEx(const char* pattern, bool caseSensitive);
  std::unique_ptr<FBL_BitSet> FindByPattern(const char* pattern, bool caseSensitive) {
    return FindByRegEx(pattern, caseSensitive);
  }
  virtual std::unique_ptr<FBL_BitSet> FindNulls();
  virtual bool ContainsValue(u32* count);  // whether a record holds the current value
  // For Unique fields: whether another record holds the current value. Never for NULL.
  bool IsTaken(RecID except);
  // Drops the records that don't satisfy the condition by reading their values: better than a
  // search when there are few. False, and nothing happened, when that can't be told from a value.
  // Like any search it makes the field Indexed, and fails where the index can't be built.
  virtual bool KeepByCondition(const SQL_Condition& /*node*/, FBL_BitSet& /*records*/) {
    return false;
  }
  // Queries as a person types them, see query_parser.h; only tests ask them.
  void SetPendingQuery(std::unique_ptr<FBL_String> text) { mPendingQuery = std::move(text); }
  const FBL_String* GetPendingQuery() const { return mPendingQuery.get(); }

  // ---- Calculated fields
  bool IsMethod() const { return (GetFlags() & kIsMethod) != 0; }
  bool HasMethod() const { return GetMethod() != nullptr; }
  OBL_Item* GetMethod() const { return mMethod ? mMethod.get() : mProperties->method.get(); }
  void SetMethodText(const char* text, bool store, bool compile);
  void CompileMethod();  // over the fields of its table
  // Computes the value for a record into out; returns false for NULL. A field whose formula needs
  // itself is NULL. Changes neither the current value nor the current record.
  virtual bool CalculateMethod(RecID record, void* out) = 0;
  // Comes before the current value is read. Computes it and its null flag for the current record,
  // when there is a formula. Throws 326 when it is enciphered with a key that hasn't been given.
  void UpdateCalculatedValue();
  bool IsMethodDirty();  // the formula reads a field whose value has changed
  // For formulas: whether the field's current value is the one to take for a record.
  bool ShowsValueOf(RecID record) const {
    return record == mCurrentRecID && !FBL_StoredValues::AreWanted();
  }
  // For FBL_FieldApart: from now on the formula reads stored values only, not those that the fields
  // it uses hold for their current record, and it is NULL while this field is on no record.
  void ComputeFromStoredValues() { mComputesFromStored = true; }

  // ---- The definition. With store a change is written to the system items
  virtual void SetName(const char* name, bool store);
  virtual void SetFlag(u16 mask, bool store);    // 344 and nothing changed: values aren't Unique
  virtual void ClearFlag(u16 mask, bool store);  // the same when NULLs would become equal values
  bool MayStoreItems() const;                    // now
  virtual void LoadItems(FBL_ItemTable& items);
  virtual RecID StoreItems();
  virtual void DeleteItems();
  virtual void WriteStructure(FBL_FileStream& stream);
  virtual void ReadStructure(FBL_FileStream& stream);

  // ---- Where it belongs
  FBL_FieldTable* GetTable() const { return mTable; }
  u16 FieldIndex() const { return mTable ? mTable->FieldIndex(this) : 0; }  // from 1; 0: absent
  FBL_DataBaseFile& GetRecordFile() const { return mTable->GetRecordFile(); }
  FBL_FieldOwner* GetOwner() const { return mOwner; }
  virtual void SetOwner(FBL_FieldOwner* owner) { mOwner = owner; }
  bool HasTemporaryOwner() const { return mOwner && mOwner->GetNumber() < 0; }
  // Null before Attach, the last two also for a field of a temporary table.
  FBL_DataBase* GetDataBase() const { return mTable ? &mTable->GetDataBase() : nullptr; }
  FBL_DataBase* GetStoredDataBase() const { return HasTemporaryOwner() ? nullptr : GetDataBase(); }
  FBL_ItemTable* GetItemTable() const;
  // Joins the table. With open it also compiles the formula and makes the objects of its files.
  virtual void Attach(FBL_FieldTable* table, bool open, bool noCompile = false);

  // ---- Clones
  FBL_FieldProperties& GetProperties() const { return *mProperties; }
  FBL_FieldFiles& GetFiles() const { return mProperties->files; }
  FBL_FieldIndex& GetIndex() const { return *mProperties->index; }
  FBL_BaseField* GetCloneSource() const { return mCloneSource; }  // itself unless cloned
  // Becomes a clone: shares the properties of the source, which must be of the same kind.
  void CopyProperties(FBL_BaseField& source, FBL_FieldTable* table);
  virtual void CopyKindProperties(FBL_BaseField& /*source*/) {}

  // ---- Files
  virtual void Create();  // the storage of a new field, and its items
  virtual void CreateStorageObjects(u16 position);
  virtual void OpenFiles();
  virtual void CloseFiles() { GetFiles().CloseFiles(); }
  virtual void DeleteFiles() { GetFiles().DeleteFiles(); }
  virtual void SetRecordCount(u32 maxRecID);
  void SetFileIds(u16 position);
  virtual void DefragmentIndex() { GetIndex().DefragmentIndex(); }  // and the kind's own files
  // True when nothing was found.
  bool Diagnose(FBL_String& report, bool verbose);
  virtual bool DiagnoseEmpty(FBL_String& details, bool verbose);
  virtual bool DiagnoseRecords(FBL_String& details, bool verbose);

  // ---- Another type
  // For a new field in no table: takes over the values of a field of another kind, whose files go,
  // and the flags that this kind allows.
  void ConvertFrom(FBL_BaseField& source, bool dropSourceIndex);
  // After ConvertFrom: takes over what else the source has, its place among the system items, its
  // NULLs and formula. The caller puts it in the source's place in the table, calls AttachIndex and
  // deletes the source.
  void Replace(FBL_BaseField& source);

  // ---- Encryption
  // 326 when values of the table can't be read: an index made of those would stay.
  void RequireKey() const {
    if (mOwner) mOwner->RequireKey();
  }
  // Its own values are enciphered, and their key hasn't been given.
  bool LacksKey() { return mOwner && !IsMethod() && mOwner->LacksKeyOf(*this); }
  void RequireOwnKey() {  // 326 then
    if (LacksKey()) throw xFBL_WrongEncryptionKey();
  }
  virtual void SetCipher(const FBL_CipherHandle& cipher, FBL_EmbededFile::CipherUse use);

  // ---- What the index and FBL_ValueScan ask
  // The keys under which a value enters the index: itself, unless the kind says otherwise. None for
  // values that are only to be counted.
  virtual void MakeKeys(RecID /*record*/, const void* value, FBL_KeyList& keys) {
    MakeSearchKey(value, keys);
  }
  FBL_SecondaryIndex::Keys MakeCurrentKeys(RecID record);  // valid until they are made again
  // Turns a stored value of the other byte order into one of this machine, or back, in place.
  virtual void SwapBytes(void* /*value*/, u32 /*size*/, bool /*toMachine*/) const {}

 protected:
  // A null name makes a field without properties, which CopyProperties must give it.
  FBL_BaseField(const char* name, u8 typeCode, u16 flags);

  // Kinds tell where they keep their current value, and their index, unless they never have one.
  void SetValueStorage(void* value) { mValue = static_cast<u8*>(value); }
  template <class Index>
  void UseIndex() {
    if (mProperties) mProperties->index = std::make_unique<Index>(*this);
  }

  // The object of the file with the values; kinds that lay them out in another way have their own.
  virtual std::unique_ptr<FBL_EmbededFile> MakeValueFile(FBL_DataFile& container, FBL_FileId id) {
    return std::make_unique<FBL_EmbededFile>(container, id);
  }

  // The one key that a search looks for, or a bound of it.
  virtual void MakeSearchKey(const void* value, FBL_KeyList& keys) {
    keys.Add(value, GetValueSize());
  }

  // For CalculateMethod, in evaluation.h: hands the formula to compute(OBL_Item&), which writes to
  // out. False, and GetValueSize zero bytes in out, when the result is NULL, there is no formula,
  // or this is it.
  template <class F>
  bool Evaluate(void* out, F&& compute);

  FBL_Handle<FBL_FieldProperties> mProperties;
  FBL_FieldTable* mTable = nullptr;
  FBL_FieldOwner* mOwner = nullptr;
  RecID mCurrentRecID = 0;
  u8* mValue = nullptr;
  bool mIsNull = true;
  bool mHasChanged = false;
  std::vector<u8> mOldValue;
  bool mHasOldValue = false;
  bool mIsOldNull = true;
  std::unique_ptr<FBL_String> mPendingQuery;
  FBL_BaseField* mCloneSource = this;
  std::unique_ptr<OBL_Item> mMethod;  // of an inherited field, over those that stand beside it

 private:
  class Conversion;

  FBL_KeyList mKeys;  // that enter or leave the index: keeps its memory for the next ones
  bool mComputesFromStored = false;
};
