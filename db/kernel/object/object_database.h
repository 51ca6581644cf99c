// The database as the object layer sees it: its files, and all objects that live in them.
#pragma once

#include <memory>

#include "db/kernel/base/array.h"
#include "db/kernel/base/mutex.h"
#include "db/kernel/object/base_object.h"
#include "db/kernel/object/sys_item.h"
#include "db/kernel/storage/database.h"

// Something that must go before the database's objects do: a cursor. It stands in the list as long
// as it lives.
class OBL_DependentObject {
 public:
  virtual ~OBL_DependentObject() = default;
};

class OBL_DataBase : public FBL_DataBase {
 public:
  OBL_DataBase();  // becomes CurrentDataBase
  ~OBL_DataBase() override;

  void ReleaseObjects() override;

  // The objects enter and leave these lists by themselves; ReleaseObjects deletes them. The first
  // SystemObjectCount() base objects are the system tables; databases of old formats that can't be
  // written have none.
  FBL_Array<OBL_BaseObject*>& GetBaseObjects() { return mBaseObjects; }
  FBL_Array<OBL_BaseObject*>& GetTempBaseObjects() { return mTempBaseObjects; }
  FBL_Array<OBL_Link*>& GetLinks() { return mLinks; }
  FBL_Array<OBL_DependentObject*>& GetCursors() { return mCursors; }
  u16 SystemObjectCount() const { return mSysItems ? 2 : 0; }
  OBL_SysItem* GetSysItems() const { return mSysItems; }

  OBL_BaseObject* FindBaseObject(const char* name) const;  // ignores ASCII case; null: none
  OBL_BaseObject* FindBaseObjectByID(i32 number) const;
  OBL_BaseObject* FindTempBaseObjectByID(i32 number) const;
  OBL_BaseObject* CreateBaseObject(const char* name, OBL_BaseObject* parent = nullptr,
                                   OBL_BaseObject::Inheritance inheritance =
                                       OBL_BaseObject::kNoInheritance);  // null when read-only
  i32 NextBaseObjectID();
  i32 NextTempBaseObjectID() const;

  void ReindexAll();
  void DefragmentIndexes();
  void Defragment();
  bool Diagnose(FBL_String& report, bool verbose);

  // For an open database: a plain one is enciphered, as by ChangeEncryption; the tables of an
  // enciphered one take the key, which must be the right one (326). An empty key is only forgotten.
  void SetEncryption(const FBL_KeyHandle& key) override;
  void ChangeEncryption(const FBL_KeyHandle& oldKey, const FBL_KeyHandle& newKey) override;

  void WriteStructure(FBL_FileStream& stream) override;
  void ReadStructure(FBL_FileStream& stream) override;

 protected:
  void LoadItems() override;
  void SaveItems() override;
  void OpenSystemTables(bool create) override;
  void CheckStructureKey() override;
  bool ConvertFromVersion1(bool readOnly) override;
  bool ConvertFromVersion18(bool readOnly) override;
  bool ConvertFromVersion289(bool readOnly) override;
  bool ConvertFromVersion292(bool readOnly) override;
  bool ConvertFromVersion384(bool readOnly) override;
  bool ConvertFromVersion390(bool readOnly) override;
  bool ConvertFromVersion393(bool readOnly) override;

 private:
  std::vector<OBL_BaseObject*> GetUserObjects() const;
  void StoreKeyItems();
  void MakeSystemTables();

  // Format upgrades.
  void LoadAsVersion(u16 version);
  bool SaveUpgraded(bool readOnly);
  void ConvertBLOBFiles();
  bool UpgradeFieldStorage(OBL_BaseObject& object);

  FBL_Array<OBL_BaseObject*> mBaseObjects{10};
  FBL_Array<OBL_BaseObject*> mTempBaseObjects{10};
  FBL_Array<OBL_Link*> mLinks{10};
  FBL_Array<OBL_DependentObject*> mCursors{20};
  OBL_SysItem* mSysItems = nullptr;
  u32 mTimeOut = 0xFFFFFFFF;
  i32 mBaseObjectLastID = 0;
  u32 mFieldLastID = 0;
  FBL_CriticalWin mNumbering;
  bool mIsStructureLoaded = false;  // by a step of the upgrade
};

// The database that base objects and links attach themselves to when they are made.
extern OBL_DataBase* CurrentDataBase;

// Start and stop of the kernel, after InitCaches and before FreeCaches: languages, date settings,
// the kinds of this layer. Every database must be gone at the stop.
void InitKernel();
void TermKernel();
