// A database as scripts see it.
#pragma once

#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "db/binding/kit/base_object.h"
#include "db/binding/kit/cursor.h"
#include "db/kernel/object/object_database.h"

// The kernel's database, with what only scripts change.
class YDK_KernelDataBase : public OBL_DataBase {
 public:
  void SetCenturyBound(u16 bound) { mDateSettings.pivot = bound; }  // isn't stored
};

// Owns its base objects, and deletes the cursors that are left when it closes. Settings, keys and
// the password need nothing of this layer: GetKernel has them.
//
// Failures are thrown as the kernel's exceptions.
class YDK_DataBase {
 public:
  YDK_DataBase();  // becomes CurrentKitDataBase
  YDK_DataBase(const YDK_DataBase&) = delete;
  YDK_DataBase& operator=(const YDK_DataBase&) = delete;
  ~YDK_DataBase();

  YDK_KernelDataBase& GetKernel() { return mKernel; }
  const FBL_String& GetName() const { return mName; }
  bool IsOpen() const { return mKernel.IsOpen(); }
  // For changes that the kernel would ignore in a read-only database: 605 there.
  void RequireWritable() const;

  // Closes what is open, then makes the files and a table for every declared one. After 501 or 308
  // the new database is open, with the tables made so far.
  void Create(const char* path, u32 segmentSize, u8 storageMode, u8 byteOrder);
  // Opening the open database again only counts: it takes as many calls of Close. 32 for another
  // one. 524 and 525 when what was declared isn't there; the database is open then.
  void Open(const char* path, const char* password);
  void Close();

  // Every other kind than kDumpXML does nothing.
  void LoadDump(const char* dumpPath, const char* newPath, u8 kind);

  // ---- Tables: the declared ones first, then those found in the database. Neither the system's
  // nor those of cursors
  const std::vector<std::unique_ptr<YDK_BaseObject>>& GetBaseObjects() const {
    return mBaseObjects;
  }
  bool Owns(const YDK_BaseObject* object) const;           // whether it is one of these
  u32 GetBaseObjectCount();                                // in the files
  YDK_BaseObject* FindBaseObject(const char* name) const;  // ignores ASCII case
  YDK_BaseObject* FindBaseObjectFor(const OBL_BaseObject* kernel) const;
  YDK_BaseObject& MakeBaseObject(const char* name);    // declares it
  YDK_BaseObject& CreateBaseObject(const char* name);  // in the open database; 501 for a used name
  // With its records. Pointers to them are cleared before, cursors that show it go. Nothing for an
  // object that isn't in the list.
  void DeleteBaseObject(YDK_BaseObject* object);

  // ---- SQL
  std::unique_ptr<YDK_Cursor> OpenCursor(const char* sql);  // throws what the query fails with
  // The same, but makes use of a cursor that rests, and may lay the cursor that is no longer needed
  // to rest: a program mostly asks the same questions again, with other values.
  std::unique_ptr<YDK_Cursor> ResumeCursor(const char* sql);  // null: none fits, or the query fails
  void ReleaseCursor(std::unique_ptr<YDK_Cursor> cursor);
  // Any statement but SELECT, which does nothing, as do unknown ones. Returns the number of records
  // that it was about. :1 stands for the first bind.
  u32 ExecuteSqlCommand(const char* sql, std::span<const std::string_view> binds = {});
  void EndDeclaration();  // of a table: any query does

  YDK_ScriptLink script;

 private:
  friend class YDK_Cursor;
  friend class YDK_BaseObject;

  void DeleteCursors();
  void DeleteCursorsOf(const OBL_BaseObject& table);
  void CloseKernel();
  void BindToKernel();
  OBL_BaseObject* FindKernelObject(const char* name) const;
  YDK_BaseObject& AdoptKernelBaseObject(OBL_BaseObject& kernel);
  void RemoveBaseObject(YDK_BaseObject& object);

  YDK_KernelDataBase mKernel;
  FBL_String mName;
  std::vector<std::unique_ptr<YDK_BaseObject>> mBaseObjects;
  FBL_Array<YDK_Cursor*> mCursors{20};       // each enters and leaves by itself
  std::vector<YDK_Cursor*> mRestingCursors;  // of these; the one that rested last is the last
  u16 mOpenCount = 0;
};

// The database that tables which a script declares belong to; null when there is none.
extern YDK_DataBase* CurrentKitDataBase;

// Start and stop of the database system, after InitCaches and before FreeCaches. The stop deletes
// all databases.
void InitDatabaseList();
void FreeDatabaseList();
