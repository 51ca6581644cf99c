// The table of system items as the layers below it see it.
#pragma once

#include "db/kernel/base/integers.h"
#include "db/kernel/base/string.h"
#include "db/kernel/storage/cipher.h"
#include "db/kernel/storage/record_set.h"

// Items describe a database: rows of "sysItem" that hang under one another. What a row says is told
// by its item number (-100 "DateFormat", -301 "Name", ...).
class FBL_ItemTable {
 public:
  virtual ~FBL_ItemTable() = default;

  virtual RecID AddItem(RecID parent, i32 item) = 0;  // a new row; returns it

  // Write the first row of that item under that parent, or a new one; return it. Nothing and 0 for
  // parent 0.
  virtual RecID SetValue(RecID parent, i32 item, const char* text) = 0;
  virtual RecID SetTextValue(RecID parent, i32 item, const char* text) = 0;  // null: no text
  RecID SetIntValue(RecID parent, i32 item, i32 value);                      // as decimal text

  virtual RecID FindItem(RecID parent, i32 item) = 0;  // the lowest row, or 0
  virtual FBL_String GetValue(RecID row) = 0;          // empty for row 0
  virtual FBL_String GetTextValue(RecID row) = 0;
  FBL_String GetItemValue(RecID parent, i32 item) { return GetValue(FindItem(parent, item)); }
  i32 GetItemInt(RecID parent, i32 item);  // a missing item reads as 0

  virtual void DeleteItem(RecID row) = 0;  // with all rows below it

  // The ciphers of the stored structure.
  virtual FBL_CipherHandle GetItemEncryptor() const = 0;
  virtual FBL_CipherHandle GetItemDecryptor() const = 0;
  virtual void ReplaceItemCiphers(const FBL_CipherHandle& oldDecryptor,
                                  const FBL_CipherHandle& newEncryptor,
                                  const FBL_CipherHandle& newDecryptor) = 0;
};
