// A table as scripts see it.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "db/binding/kit/field.h"
#include "db/kernel/object/base_object.h"

class YDK_DataBase;

struct YDK_FieldCondition {
  const YDK_Field* field;
  std::string query;  // a field query: "> 10 AND <= 20"
};
using YDK_SearchSet = std::vector<std::vector<YDK_FieldCondition>>;  // OR between groups of AND

struct YDK_SortItem {
  const YDK_Field* field;
  bool isAscending = true;
};

// Scripts declare tables and their fields before the database exists: then there is only this
// object, with the definitions. Creating the database makes kernel objects for them, opening it
// finds them by name; for tables that no script declared it makes such objects. When the database
// closes the kernel objects go, and these stay for the next time.
//
// Operations on records do nothing and answer 0, false or null while there is no kernel object.
// What a read-only database would ignore fails with 605.
class YDK_BaseObject {
 public:
  // Belongs to the database, but stands in no list of it: MakeBaseObject makes those that do.
  YDK_BaseObject(YDK_DataBase& database, const char* name);
  YDK_BaseObject(const YDK_BaseObject&) = delete;
  YDK_BaseObject& operator=(const YDK_BaseObject&) = delete;
  ~YDK_BaseObject();  // the kernel object stays

  YDK_DataBase& GetDataBase() const { return mDataBase; }
  OBL_BaseObject* GetKernel() const { return mKernel; }
  const char* GetName() const { return mName.CString(); }
  void SetName(const char* name);  // 501 when another table of the database has it

  // ---- Fields: numbered from 1. A hidden one, "RecID", has the number 0 and is found by name only
  u16 GetFieldCount() const { return mKernel ? mKernel->GetFieldCount() : 0; }  // the kernel's
  YDK_Field* GetField(u16 number) const;
  YDK_Field* GetFieldByName(const char* name) const;  // ignores ASCII case
  u16 GetFieldIndex(const YDK_Field* field) const;    // 0 when absent

  // Takes over a declaration. 346 when there is a field of that name.
  YDK_Field& AddField(std::unique_ptr<YDK_Field> field);
  // Deletes a declaration that another one takes the place of.
  void RemoveField(YDK_Field& field);

  // These change the stored table; cursors that show it go. Null when the kernel refuses.
  YDK_Field* CreateField(const char* name, u8 type, const YDK_FieldSettings& settings = {},
                         const char* methodText = nullptr);
  // 303, and nothing changed, for what is no field of this table or can't be deleted.
  void DeleteField(YDK_Field& field);
  // The new field has the number of the old one, which is gone; param: length or segment size.
  YDK_Field* ChangeType(YDK_Field& field, u8 newType, u32 param);

  // ---- Records
  u32 GetRecordCount() const { return mKernel ? mKernel->GetRecordCount() : 0; }
  u32 GetPhysicalRecordCount() const { return mKernel ? mKernel->GetOwnTable()->GetMaxRecID() : 0; }
  void SetBlank();
  RecID AddRecord();
  void UpdateRecord();
  bool DeleteRecord();
  void DeleteAllRecords();
  bool FirstRecord() { return mKernel && mKernel->FirstRecord(); }
  bool LastRecord() { return mKernel && mKernel->LastRecord(); }
  bool NextRecord() { return mKernel && mKernel->NextRecord(); }
  bool PrevRecord() { return mKernel && mKernel->PrevRecord(); }
  RecID GetRecID() const { return mKernel ? mKernel->GetCurrentRecord() : 0; }
  bool GoToRecID(RecID record) { return mKernel && mKernel->GoToRecord(record); }
  void Flush();

  // ---- Locks, which belong to the calling thread
  bool LockRecord(RecID record) { return mKernel && mKernel->GetOwnTable()->LockRecord(record); }
  void UnlockRecord(RecID record);
  u32 GetRecordLockOwner(RecID record);  // 0: none

  // ---- Sets of records
  bool RecordExists(RecID record) const;
  std::unique_ptr<FBL_BitSet> GetAllRecords() const;
  std::unique_ptr<FBL_BitSet> MakeEmptySet() const;  // with room for every record
  void DeleteRecords(std::unique_ptr<FBL_Set> records);
  std::unique_ptr<FBL_BitSet> Find(const YDK_SearchSet& search);  // null: nothing found
  std::unique_ptr<FBL_ArraySet> SortByFields(std::unique_ptr<FBL_Set> records,
                                             const std::vector<YDK_SortItem>& order);

  // ---- Keys
  bool IsEncrypted() const { return mKernel && mKernel->GetKeys().IsEncrypted(); }
  void SetEncryption(const FBL_KeyHandle& key);
  void ChangeEncryption(const FBL_KeyHandle& oldKey, const FBL_KeyHandle& newKey);

  YDK_ScriptLink script;

 private:
  friend class YDK_DataBase;
  friend class YDK_Cursor;

  void Bind(OBL_BaseObject& kernel);
  void Unbind();  // keeps the definitions
  void ForgetKernel();
  void CreateKernelFields();  // for the declared ones
  void BindFields();          // 525 when they aren't those of the kernel object
  void BindDeclaredFields();
  void SyncFields();  // makes a field for every kernel field that has none yet
  void FollowKernelFields();
  void ForgetTarget(const YDK_BaseObject& target);

  std::unique_ptr<YDK_Field> WrapKernelField(FBL_BaseField& kernel);
  OBL_BaseObject::FieldSettings ToKernel(const YDK_FieldSettings& settings,
                                         const char* methodText) const;

  YDK_DataBase& mDataBase;
  OBL_BaseObject* mKernel = nullptr;
  FBL_String mName;
  std::vector<std::unique_ptr<YDK_Field>> mFields;  // RecID first
  bool mIsDeclared = true;                          // by a script, rather than found in a database
};

// The table that the fields which a script declares belong to; null when there is none.
extern YDK_BaseObject* CurrentKitBaseObject;
