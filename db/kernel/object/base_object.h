// A base object: a named, numbered record type with fields, which may inherit from another one.
#pragma once

#include <memory>
#include <set>
#include <vector>

#include "db/kernel/base/array.h"
#include "db/kernel/base/language.h"
#include "db/kernel/base/string.h"
#include "db/kernel/field/field_context.h"
#include "db/kernel/object/link.h"
#include "db/kernel/object/object_keys.h"
#include "db/kernel/object/object_table.h"
#include "db/kernel/object/search_set.h"

class OBL_DataBase;
class OBL_SysItem;

class OBL_Object {
 public:
  virtual ~OBL_Object() = default;
};

// Stands in its database's list as long as it lives; the database deletes it. An object that
// inherits goes before its parent, if need be with it. A negative number marks a temporary object,
// which keeps no system items.
class OBL_BaseObject : public OBL_Object, public FBL_FieldOwner {
 public:
  // How a deletion travels between a parent's record and its parts in the children.
  enum Inheritance : u8 {
    kNoInheritance = 0,
    kOneChild = 1,      // a record belongs to at most one child, and goes with it from every table
    kManyChildren = 2,  // it may have parts in several children, which go before it
  };

  OBL_BaseObject(OBL_DataBase& database, const char* name, i32 number, OBL_BaseObject* parent,
                 Inheritance inheritance);
  OBL_BaseObject(const OBL_BaseObject&) = delete;
  OBL_BaseObject& operator=(const OBL_BaseObject&) = delete;
  ~OBL_BaseObject() override;

  // A null name becomes "Object " and the number. Neither stores items nor opens tables.
  static OBL_BaseObject* New(OBL_DataBase& database, const char* name, OBL_BaseObject* parent,
                             Inheritance inheritance, bool temporary);
  // The object of that row, when it is loaded already. Loads its parent first. Null for a row whose
  // description was never completed.
  static OBL_BaseObject* LoadFromItems(OBL_SysItem& items, RecID row);
  static OBL_BaseObject* ReadFromStructure(FBL_FileStream& stream);

  // ---- Who it is
  const FBL_String& GetName() const { return mName; }
  void SetName(const char* name);
  i32 GetNumber() const override { return mNumber; }
  OBL_DataBase& GetDataBase() const { return mDataBase; }
  OBL_DataBase* GetStoredDataBase() const { return mNumber < 0 ? nullptr : &mDataBase; }
  bool IsReadOnly() const { return !mOwnTable || mOwnTable->IsReadOnly(); }
  OBL_BaseObject* GetParent() const { return mParent; }
  Inheritance GetInheritance() const { return mInheritance; }
  // The stored name of its parent leads nowhere: it keeps its own fields and records.
  bool HasLostParent() const { return !mLostParent.IsEmpty(); }
  bool IsSystemObject() const { return mIsSystemObject; }
  const FBL_Array<OBL_BaseObject*>& GetChildren() const { return mChildren; }

  // Removes the object from its database and deletes it: this pointer is dead afterwards. Refused
  // with 307 while it has children, with 551 while a relation holds pairs, and with 326 while a key
  // is missing for records that point here; then nothing changed.
  void Drop();

  // ---- Tables
  const FBL_Array<OBL_ObjectTable*>& GetTables() const { return mTables; }
  OBL_ObjectTable* GetOwnTable() const { return mOwnTable; }
  OBL_ObjectTable* FindTableOf(const FBL_BaseField& field) const;  // null when it has none
  void OpenTables();
  void ReopenTables();
  void Flush() override;

  // ---- Fields: those of all tables but the system fields
  enum FieldsWanted : u8 { kAllFields = 0, kStoredFields = 1, kMethodFields = 2 };
  u16 GetFieldCount(FieldsWanted which = kAllFields) const {
    return static_cast<u16>(GetFields(which).size());
  }
  std::vector<FBL_BaseField*> GetFields(FieldsWanted which = kAllFields) const;
  // From 1; null when there is none.
  FBL_BaseField* GetField(u16 index) const { return mFields.GetItem(index); }
  FBL_BaseField* FindField(const char* name) const;  // "RecID" too; ignores ASCII case
  u16 FieldIndex(const FBL_BaseField* field) const {
    return static_cast<u16>(mFields.IndexOf(field));
  }
  std::vector<FBL_BaseField*> GetOwnFields() const;  // those that this object defined

  // What the kinds need beyond name and type.
  struct FieldSettings {
    u32 size = 0;  // maximum length, or segment size of the BLOB kinds
    FBL_Language* language = nullptr;
    OBL_BaseObject* target = nullptr;  // of an object pointer
    OBL_Link::DeletionControl control = OBL_Link::kSetNull;
    const char* methodText = nullptr;
  };
  static FieldSettings GetSettings(const FBL_BaseField& field);  // without a formula
  // Null when the name is taken, here or in a derived object, or the type has no kind.
  FBL_BaseField* CreateField(const char* name, u8 typeCode, const FieldSettings& settings);
  void DeleteField(FBL_BaseField* field);  // nothing for a field that another object defined
  FBL_BaseField* ChangeFieldType(FBL_BaseField* field, u8 newType, u32 param);
  void DropDependentMethodIndexes(FBL_BaseField* changed) override;
  void RecompileMethodFields() override;

  // ---- Records. The own table's current record is the object's
  virtual RecID AddRecord();    // 344 when a Unique field's value is taken; 0 when read-only
  virtual bool UpdateRecord();  // 344 for a taken value; false, nothing changed: locked, read-only
  bool AllowsUpdate();          // what UpdateRecord tests first, for all parts of the record
  bool DeleteRecord();          // false, nothing changed: locked, or a link refuses
  virtual bool RemoveRecord();  // the same within a deletion that has asked for all keys it needs
  void RequireKeysToDelete(RecID record);  // 326 when one is missing
  // 551 while records of other objects restrict it. The parts that these records have in derived
  // objects go too, those in the parent stay.
  void DeleteAllRecords();
  void DeleteRecords(std::unique_ptr<FBL_Set> records);  // skips those that can't go
  // Its records have no parts elsewhere, and nothing that links them: nobody has to be asked or
  // told when they go.
  bool StandsAlone() const;
  bool FirstRecord() { return mOwnTable->FirstRecord(); }
  bool LastRecord() { return mOwnTable->LastRecord(); }
  bool NextRecord(bool tolerant = false) { return mOwnTable->NextRecord(tolerant); }
  bool PrevRecord() { return mOwnTable->PrevRecord(); }
  bool GoToRecord(RecID record) { return mOwnTable->GoToRecord(record); }
  RecID GetCurrentRecord() const { return mOwnTable ? mOwnTable->GetCurrentRecord() : 0; }
  // It will be gone soon: a link that cascades leaves it alone, one that restricts doesn't count
  // it.
  bool IsUnderDeletion(RecID record) const { return mIsEmptying || mUnderDeletion.count(record); }
  u32 GetRecordCount() const { return mOwnTable ? mOwnTable->GetRecordCount() : 0; }
  std::unique_ptr<FBL_BitSet> GetAllRecords() const { return mOwnTable->GetAllRecords(); }
  void SetBlank();
  // The number that a record has in the table of a field, inherited or own; 0 when it has none.
  RecID FindPart(RecID record, const FBL_BaseField& field) const {
    return mOwnTable->FindPart(record, field);
  }
  // Records of another of the object's tables, as those of the own table that they are part of.
  std::unique_ptr<FBL_ArraySet> MapToOwnTable(std::unique_ptr<FBL_ArraySet> records,
                                              OBL_ObjectTable* table);

  // ---- Links
  FBL_Array<OBL_Link*>& GetLinks() { return mLinks; }  // each enters and leaves by itself
  OBL_Link* FindLink(const char* name) const;
  u16 CountLinksTo(const OBL_BaseObject* other) const;
  OBL_Link* GetLinkTo(const OBL_BaseObject* other, u16 n) const;
  std::vector<OBL_BaseObject*> GetLinkedObjects() const;

  // ---- Searching; for sorting see sort_order.h
  std::unique_ptr<FBL_BitSet> FindBySearchSet(OBL_SearchSet& searchSet);  // null: nothing found
  std::unique_ptr<FBL_BitSet> FindByCondition(const SQL_Condition* node);
  // See FBL_BaseField; false for a field that another object defined, too.
  bool KeepByCondition(const SQL_Condition& node, FBL_BitSet& records);

  // ---- Maintenance
  void RebuildIndexes();
  void DefragmentIndexes();
  bool Diagnose(FBL_String& report, bool verbose);

  // ---- Stored description
  RecID StoreItems();
  RecID GetItemRow() const override { return mItemRow; }
  FBL_ItemTable* GetItems() const;  // null for objects that keep none
  void WriteStructure(FBL_FileStream& stream);
  void ReadStructure(FBL_FileStream& stream);

  // ---- Encryption
  OBL_ObjectKeys& GetKeys() { return mKeys; }
  FBL_CipherHandle GetEncryptor() const override { return mKeys.GetEncryptor(); }
  FBL_CipherHandle GetDecryptor() const override { return mKeys.GetDecryptor(); }
  void RequireKey() override { mKeys.RequireKey(); }
  bool LacksKeyOf(FBL_BaseField& field) override { return mKeys.LacksKeyOf(field); }

  const FBL_String& GetOwnerName() const override { return mName; }

 protected:
  friend class OBL_ObjectTable;

  void OnCreated();  // makes the tables; the last step of making an object
  void LoadFields(OBL_SysItem& items);

  // Told by a table of this object: a user field has joined it, left it, or taken another's place.
  void InsertField(OBL_ObjectTable& table, FBL_BaseField* field, u16 position);
  void ForgetField(FBL_BaseField& field);
  void ReplaceField(FBL_BaseField& field, FBL_BaseField& replacement);

  OBL_DataBase& mDataBase;
  FBL_String mName;
  i32 mNumber;
  bool mIsSystemObject = false;  // its tables are kept in the description file
  bool mIsAbstract = false;      // each record must belong to a child
  OBL_BaseObject* mParent;
  Inheritance mInheritance;
  Inheritance mChildKind = kNoInheritance;  // shared by all children
  FBL_Array<OBL_BaseObject*> mChildren{10};
  FBL_Array<OBL_Link*> mLinks{10};
  FBL_Array<FBL_BaseField*> mFields{10};
  FBL_Array<OBL_ObjectTable*> mTables{10, true};
  OBL_ObjectTable* mOwnTable = nullptr;
  RecID mItemRow = 0;
  OBL_ObjectKeys mKeys{*this};

 private:
  class DeletionMark;

  FBL_String GetParentName() const { return mParent ? mParent->mName : mLostParent; }
  static OBL_BaseObject* FindStoredParent(OBL_SysItem& items, RecID row, const FBL_String& name);

  bool IsNameTaken(const char* name) const;
  void DropForGood();
  void DeleteForGood(FBL_BaseField* field, u16 position);
  RecID AddFieldRow();
  void CopyToChildren(FBL_BaseField& field);
  void RemoveFromChildren(FBL_BaseField& field);
  void DropMethodIndexes(std::vector<FBL_BaseField*> changed, bool alsoOwn);

  void DeleteOwnRecord(RecID record);  // with its parts above
  void ReleaseParts(RecID record);     // that derived objects have of a record that goes
  void RequireKeysToEmpty();  // 326 when one is missing that the deletion of all records needs
  void RemoveAllRecords();

  std::unique_ptr<FBL_BitSet> MapToOwnTable(std::unique_ptr<FBL_BitSet> records,
                                            OBL_ObjectTable* table);
  std::unique_ptr<FBL_BitSet> FindGroup(OBL_ConditionGroup& group);

  FBL_String mLostParent;
  std::set<RecID> mUnderDeletion;
  bool mIsEmptying = false;
};
