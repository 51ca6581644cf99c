/*
 * Runs a SELECT in the kernel cursor and wraps each column of the result in a field for scripts.
 * Open prepares and opens the query and builds the columns when that succeeds. Each column gets
 * its wrapper from the kit table that it comes from, or from a temporary one that the cursor
 * keeps. Rest cuts the script links, so that Resume can take the same cursor and columns into use
 * again.
 */
#include "db/binding/kit/cursor.h"

#include <algorithm>

#include "db/binding/kit/kit_database.h"
#include "db/kernel/storage/os_file.h"
#include "db/sql/text/record_view.h"

YDK_Cursor::YDK_Cursor(YDK_DataBase& database)
    : mDataBase(database), mKernel(database.GetKernel()) {
  database.mCursors.Append(this);
}

YDK_Cursor::~YDK_Cursor() {
  mDataBase.mCursors.Remove(mDataBase.mCursors.IndexOf(this));
  // A resting cursor stands in a second list, which would otherwise keep a pointer to it.
  std::erase(mDataBase.mRestingCursors, this);
}

i32 YDK_Cursor::Open(const char* sql) {
  mKernel.Prepare(sql);
  const i32 error = mKernel.Open();
  if (error == 0) BuildFields();
  return error;
}

bool YDK_Cursor::Rest() {
  if (!mKernel.Rest()) return false;
  script.Cut();
  for (const auto& object : mTemporaryBaseObjects) {
    object->script.Cut();
    for (const auto& field : object->mFields) field->script.Cut();
  }
  for (const auto& column : mColumns) column->script.Cut();
  return true;
}

bool YDK_Cursor::Resume(const char* sql) {
  if (!mKernel.Resume(sql)) return false;
  mDataBase.EndDeclaration();
  return true;
}

// ---- Columns

void YDK_Cursor::BuildFields() {
  for (u16 column = 1; column <= mKernel.GetFieldCount(); ++column) {
    FBL_BaseField& field = *mKernel.GetField(column);
    // The wrapper names the table as its owner but stands in mColumns alone, so the table's own
    // list and numbers don't change.
    mColumns.push_back(FindOwner(GetBaseObject(field)).WrapKernelField(field));
  }
  mDataBase.EndDeclaration();
}

YDK_BaseObject& YDK_Cursor::FindOwner(OBL_BaseObject& table) {
  if (YDK_BaseObject* const listed = mDataBase.FindBaseObjectFor(&table)) return *listed;
  // Columns of the same unlisted table share one temporary object.
  for (const auto& object : mTemporaryBaseObjects) {
    if (object->GetKernel() == &table) return *object;
  }
  mTemporaryBaseObjects.push_back(
      std::make_unique<YDK_BaseObject>(mDataBase, table.GetName().CString()));
  YDK_BaseObject& made = *mTemporaryBaseObjects.back();
  made.Bind(table);
  made.SyncFields();
  return made;
}

YDK_Field* YDK_Cursor::GetField(u16 column) const {
  // Columns start at index 0, unlike a table's fields, where RecID takes that place.
  return column != 0 && column <= mColumns.size() ? mColumns[column - 1].get() : nullptr;
}

YDK_Field* YDK_Cursor::FindField(const char* name) const {
  const auto found = std::find_if(mColumns.begin(), mColumns.end(), [name](const auto& column) {
    return name && CompareNoCaseUpTo(column->GetName(), name) == 0;
  });
  return found != mColumns.end() ? found->get() : nullptr;
}

// ---- Text

void YDK_Cursor::ImportText(const char* path, char fieldDelimiter, char lineDelimiter,
                            const char* taskName) {
  mKernel.ImportText(
      {std::make_unique<FBL_FileWin>(path), fieldDelimiter, lineDelimiter, taskName});
}

void YDK_Cursor::ExportText(const char* path, char fieldDelimiter, char lineDelimiter,
                            const char* taskName) {
  mKernel.ExportText(
      {std::make_unique<FBL_FileWin>(path), fieldDelimiter, lineDelimiter, taskName});
}
