/*
 * Walks the rows by a position that runs from 1 to the record count, with LoadCurrent filling the
 * fields after each successful move; 0 means no row.
 */
#include "db/sql/query/cursor_table.h"

OBL_TextPort TextPort = {};

bool OBL_CursorTable_Base::First() {
  mPosition = GetRecordCount() != 0 ? 1 : 0;
  if (mPosition != 0) LoadCurrent();
  return mPosition != 0;
}

bool OBL_CursorTable_Base::Last() {
  mPosition = GetRecordCount();
  if (mPosition != 0) LoadCurrent();
  return mPosition != 0;
}

bool OBL_CursorTable_Base::Next() {
  if (mPosition >= GetRecordCount()) return false;
  ++mPosition;
  LoadCurrent();
  return true;
}

bool OBL_CursorTable_Base::Prev() {
  if (mPosition <= 1) return false;
  --mPosition;
  LoadCurrent();
  return true;
}

bool OBL_CursorTable_Base::GoToRecord(u32 row) {
  // With five rows, 5 is loaded, while 6 and 0 both end at 0 and blank the fields. First and Last
  // leave the fields alone when there are no rows.
  mPosition = row <= GetRecordCount() ? row : 0;
  if (mPosition != 0) {
    LoadCurrent();
  } else {
    SetBlank();
  }
  return mPosition != 0;
}

void OBL_CursorTable_Base::SetBlank() {
  for (u16 column = 1; column <= GetFieldCount(); ++column) {
    if (FBL_BaseField* const field = GetField(column)) field->SetBlank();
  }
}
