/*
 * Keeps the tables and cursors that scripts hold in step with one kernel database. Tables live as
 * declarations while the database is closed. Create makes them in new files, Open and LoadDump
 * look them up in existing ones, and CloseKernel unbinds them again after deleting the cursors.
 * Tables found only in the files are adopted and may vanish with the next database, whereas
 * declared ones are demanded.
 */
#include "db/binding/kit/kit_database.h"

#include <algorithm>
#include <filesystem>

#include "db/binding/kit/sql_commands.h"
#include "db/kernel/base/error.h"
#include "db/kernel/object/object_pointer.h"
#include "db/sql/formula/formulas.h"
#include "db/sql/query/relation.h"
#include "db/sql/text/dump.h"
#include "db/sql/text/text_port.h"
#include "platform/os_file.h"

YDK_DataBase* CurrentKitDataBase = nullptr;

namespace {

constexpr size_t kMostRestingCursors = 8;

std::vector<YDK_DataBase*> KitDataBaseList;

// Compares the files themselves and not the spelling, so "dir/./test" matches an open "dir/test".
// The extension is added when missing because the open path may carry it. A file that doesn't
// exist counts as different: this overload reports errors through its argument and returns false.
bool IsSameFile(const FBL_String& openPath, const char* path) {
  std::string whole = path;
  const std::string_view extension = GetFileExtensions().description;
  if (!whole.ends_with(extension)) whole += extension;
  std::error_code unused;
  return std::filesystem::equivalent(openPath.CString(), whole, unused);
}

}  // namespace

void InitDatabaseList() {
  InitKernel();
  InitFormulas();
  InitRelations();
  InitText();
}

// The loop ends because each destructor takes its database off the list. The databases go before
// TermKernel since their destructors still close kernel files.
void FreeDatabaseList() {
  while (!KitDataBaseList.empty()) delete KitDataBaseList.back();
  TermKernel();
}

YDK_DataBase::YDK_DataBase() {
  CurrentKitDataBase = this;
  KitDataBaseList.push_back(this);
}

YDK_DataBase::~YDK_DataBase() {
  script.Cut();
  std::erase(KitDataBaseList, this);
  // An exception must not leave a destructor, so a failure to close is dropped here.
  try {
    CloseKernel();
  } catch (...) {  // whoever needs to know has called Close
  }
  while (!mBaseObjects.empty()) RemoveBaseObject(*mBaseObjects.back());
  if (CurrentKitDataBase == this) CurrentKitDataBase = nullptr;
}

// ---- Creating, opening and closing

void YDK_DataBase::Create(const char* path, u32 segmentSize, u8 storageMode, u8 byteOrder) {
  // Closes whatever the count of openings is, unlike Close.
  CloseKernel();
  mKernel.Create(path, segmentSize, storageMode, byteOrder);
  // Counted before the tables are made: if one of them fails, a single Close still shuts the new
  // database.
  mOpenCount = 1;
  mName = mKernel.GetName();
  // The tables first: pointers need their targets.
  for (const auto& object : mBaseObjects) {
    // Declaring "t" and "T" is possible, but the second one finds the kernel table of the first
    // here and fails.
    if (mKernel.FindBaseObject(object->GetName())) throw xOBL_BaseObjectError();
    object->Bind(*mKernel.CreateBaseObject(object->GetName()));
  }
  CurrentDataBase = &mKernel;
  for (const auto& object : mBaseObjects) object->CreateKernelFields();
  mKernel.Flush();
}

void YDK_DataBase::Open(const char* path, const char* password) {
  if (IsOpen()) {
    if (!IsSameFile(mKernel.GetName(), path)) throw xFBL_Exception(platform::kFileInUse);
    ++mOpenCount;
    return;
  }
  DeleteCursors();
  mName.Assign(path);
  mKernel.Open(path, password);
  // Set before binding, which may throw: the database is open by then and needs its Close.
  mOpenCount = 1;
  BindToKernel();
}

void YDK_DataBase::Close() {
  // Counts of 0 and 1 both take the other branch, so closing a closed database can't wrap the
  // unsigned count.
  if (mOpenCount > 1) {
    --mOpenCount;
  } else {
    CloseKernel();
  }
}

void YDK_DataBase::CloseKernel() {
  // Cursors and bindings refer to kernel objects, so they go while the kernel still has them.
  DeleteCursors();
  for (const auto& object : mBaseObjects) object->Unbind();
  mOpenCount = 0;
  mKernel.Close();
}

void YDK_DataBase::LoadDump(const char* dumpPath, const char* newPath, u8 kind) {
  DeleteCursors();
  // Runs after success and after failure, as a failed load can leave the kernel open with tables
  // to bind. The count is raised only from 0, so earlier openings stay counted.
  const auto bind = [this] {
    if (!IsOpen()) return;
    if (mOpenCount == 0) mOpenCount = 1;
    mName = mKernel.GetName();
    BindToKernel();
  };
  try {
    ::LoadDump(mKernel, dumpPath, newPath, kind);
  } catch (...) {
    try {
      bind();
    } catch (const xFBL_Exception&) {  // the first failure says more
    }
    throw;
  }
  bind();
}

// ---- Binding

OBL_BaseObject* YDK_DataBase::FindKernelObject(const char* name) const {
  OBL_BaseObject* const object = mKernel.FindBaseObject(name);
  return object && !object->IsSystemObject() ? object : nullptr;
}

void YDK_DataBase::BindToKernel() {
  // What was found in another database needn't be in this one.
  for (size_t i = mBaseObjects.size(); i-- != 0;) {
    YDK_BaseObject& object = *mBaseObjects[i];
    if (!object.mIsDeclared && !FindKernelObject(object.GetName())) RemoveBaseObject(object);
  }
  for (const auto& object : mBaseObjects) {
    OBL_BaseObject* const kernel = FindKernelObject(object->GetName());
    // Tables before this one are bound already and stay so; the caller gets an open database along
    // with the exception.
    if (!kernel) throw xOBL_ExpectedBONotFound();
    object->Bind(*kernel);
    object->BindFields();
  }
  // Runs after the declared tables are bound, since FindBaseObjectFor compares kernel pointers and
  // would otherwise take them for new ones.
  for (OBL_BaseObject* const kernel : GetUserObjects(mKernel)) {
    if (!FindBaseObjectFor(kernel)) AdoptKernelBaseObject(*kernel);
  }
}

YDK_BaseObject& YDK_DataBase::AdoptKernelBaseObject(OBL_BaseObject& kernel) {
  YDK_BaseObject& object = MakeBaseObject(kernel.GetName().CString());
  // Marks it as found, so that BindToKernel may remove it when the next database lacks it, instead
  // of failing.
  object.mIsDeclared = false;
  object.Bind(kernel);
  object.SyncFields();
  return object;
}

// ---- Tables

bool YDK_DataBase::Owns(const YDK_BaseObject* object) const {
  return std::any_of(mBaseObjects.begin(), mBaseObjects.end(),
                     [object](const auto& own) { return own.get() == object; });
}

u32 YDK_DataBase::GetBaseObjectCount() {
  return mKernel.GetBaseObjects().Count() - mKernel.SystemObjectCount();
}

YDK_BaseObject* YDK_DataBase::FindBaseObject(const char* name) const {
  const auto found =
      std::find_if(mBaseObjects.begin(), mBaseObjects.end(), [name](const auto& object) {
        return name && CompareNoCaseUpTo(object->GetName(), name) == 0;
      });
  return found != mBaseObjects.end() ? found->get() : nullptr;
}

YDK_BaseObject* YDK_DataBase::FindBaseObjectFor(const OBL_BaseObject* kernel) const {
  // Unbound tables have no kernel object either; without the test a null argument would match the
  // first of them.
  const auto found = std::find_if(
      mBaseObjects.begin(), mBaseObjects.end(),
      [kernel](const auto& object) { return kernel && object->GetKernel() == kernel; });
  return found != mBaseObjects.end() ? found->get() : nullptr;
}

YDK_BaseObject& YDK_DataBase::MakeBaseObject(const char* name) {
  CurrentKitDataBase = this;
  mBaseObjects.push_back(std::make_unique<YDK_BaseObject>(*this, name));
  return *(CurrentKitBaseObject = mBaseObjects.back().get());
}

void YDK_DataBase::RequireWritable() const {
  if (mKernel.IsReadOnly()) throw xFBL_Exception(kErrorCannotBeUpdated);
}

YDK_BaseObject& YDK_DataBase::CreateBaseObject(const char* name) {
  if (!IsOpen()) throw xFBL_DatabaseIsNotOpened();
  // Looks in both lists: the kernel's also holds the system's tables, which this layer doesn't
  // show.
  const bool isTaken = mKernel.FindBaseObject(name) || FindBaseObject(name);
  FBL_WholeChange change(&mKernel);
  OBL_BaseObject* const kernel = isTaken ? nullptr : mKernel.CreateBaseObject(name);
  if (!kernel) throw xOBL_BaseObjectError();
  YDK_BaseObject& object = AdoptKernelBaseObject(*kernel);
  change.Finish();
  return object;
}

void YDK_DataBase::DeleteBaseObject(YDK_BaseObject* object) {
  // Only addresses are compared, so null and tables of another database end here untouched.
  if (!Owns(object)) return;
  RequireWritable();
  if (OBL_BaseObject* const kernel = object->GetKernel()) {
    // What the kernel would refuse must not cost the pointers.
    if (!kernel->GetChildren().IsEmpty()) throw xFBL_Exception(kErrorAssertionFailed);
    // Checks everything before anything is changed. A pointer that needs a missing key would
    // otherwise fail after others had been cleared.
    for (OBL_Link* const link : kernel->GetLinks()) {
      if (!link->IsEmpty()) throw xOBL_RelationIsNotEmpty();
      const auto* const pointer = dynamic_cast<F_ObjectPTR*>(link);
      if (pointer && pointer->GetTarget() == kernel && pointer->GetRecordFile().recordCount != 0) {
        pointer->RequireKey();
      }
    }
    DeleteCursorsOf(*kernel);
    FBL_WholeChange change(&mKernel);
    // Items count from 1. Going down stays right even if clearing a target takes the link off this
    // list.
    for (u32 i = kernel->GetLinks().Count(); i != 0; --i) {
      auto* const pointer = dynamic_cast<F_ObjectPTR*>(kernel->GetLinks().GetItem(i));
      if (pointer && pointer->GetTarget() == kernel) pointer->SetTarget(nullptr, true);
    }
    kernel->Drop();
    // The kernel's table is gone after Drop, so the kit object must let go of it before it is
    // deleted.
    object->ForgetKernel();
    RemoveBaseObject(*object);
    return change.Finish();
  }
  RemoveBaseObject(*object);
}

// The object must be in the list. It is kept alive until the other tables have forgotten it as a
// target, and is deleted on return.
void YDK_DataBase::RemoveBaseObject(YDK_BaseObject& object) {
  const auto place = std::find_if(mBaseObjects.begin(), mBaseObjects.end(),
                                  [&object](const auto& own) { return own.get() == &object; });
  const std::unique_ptr<YDK_BaseObject> removed = std::move(*place);
  mBaseObjects.erase(place);
  for (const auto& other : mBaseObjects) other->ForgetTarget(object);
}

// ---- SQL

std::unique_ptr<YDK_Cursor> YDK_DataBase::OpenCursor(const char* sql) {
  auto cursor = std::make_unique<YDK_Cursor>(*this);
  if (const i32 error = cursor->Open(sql)) throw xFBL_Exception(error);
  return cursor;
}

std::unique_ptr<YDK_Cursor> YDK_DataBase::ResumeCursor(const char* sql) {
  // Tries the cursor that rested last first. A match leaves the list, so nobody else gets it while
  // it is in use.
  for (size_t i = mRestingCursors.size(); i-- != 0;) {
    YDK_Cursor* const cursor = mRestingCursors[i];
    if (!cursor->Resume(sql)) continue;
    mRestingCursors.erase(mRestingCursors.begin() + static_cast<std::ptrdiff_t>(i));
    return std::unique_ptr<YDK_Cursor>(cursor);
  }
  return nullptr;
}

void YDK_DataBase::ReleaseCursor(std::unique_ptr<YDK_Cursor> cursor) {
  // A cursor that can't rest is deleted with the argument.
  if (!cursor->Rest()) return;
  if (mRestingCursors.size() == kMostRestingCursors) delete mRestingCursors.front();
  mRestingCursors.push_back(cursor.release());
}

u32 YDK_DataBase::ExecuteSqlCommand(const char* sql, std::span<const std::string_view> binds) {
  return ExecuteSql(*this, sql, binds);
}

void YDK_DataBase::EndDeclaration() {
  CurrentKitDataBase = this;
  CurrentKitBaseObject = nullptr;
}

// Ends because a cursor takes itself off mCursors when it is deleted.
void YDK_DataBase::DeleteCursors() {
  while (!mCursors.IsEmpty()) delete mCursors.GetItem(mCursors.Count());
}

// Resting cursors are in mCursors too, so they go as well. Counting down skips none when one
// leaves the array.
void YDK_DataBase::DeleteCursorsOf(const OBL_BaseObject& table) {
  for (u32 i = mCursors.Count(); i != 0; --i) {
    YDK_Cursor* const cursor = mCursors.GetItem(i);
    if (cursor && cursor->GetKernel().Reads(table)) delete cursor;
  }
}
