// What a field knows of the table that it is a column of, and of the base object that defined it.
// Both stand above the fields; these interfaces say what they must offer.
#pragma once

#include <memory>
#include <vector>

#include "db/kernel/base/string.h"
#include "db/kernel/storage/bit_set_file.h"
#include "db/kernel/storage/cipher.h"
#include "db/kernel/storage/database.h"
#include "db/kernel/storage/record_set.h"

class FBL_BaseField;

// Implemented by FBL_Table.
class FBL_FieldTable {
 public:
  virtual FBL_DataBase& GetDataBase() const = 0;
  // Record count, highest RecID and live bits; its id {word, kind} is also that of the field files.
  virtual FBL_DataBaseFile& GetRecordFile() const = 0;
  virtual RecID GetCurrentRecord() const = 0;

  virtual u16 AddField(FBL_BaseField* field) = 0;  // owned from now on; returns its position from 1
  virtual void RemoveField(FBL_BaseField* field) = 0;            // handed back, not deleted
  virtual u16 FieldIndex(const FBL_BaseField* field) const = 0;  // 0 when absent

  // The live ones, of a universe up to the highest; and none, of the same universe.
  std::unique_ptr<FBL_BitSet> GetAllRecords() const {
    auto records = GetRecordFile().ToBitSet();
    records->SetBitCount(GetRecordFile().maxRecID);
    return records;
  }
  std::unique_ptr<FBL_BitSet> MakeEmptySet() const {
    return std::make_unique<FBL_BitSet>(GetRecordFile().maxRecID);
  }

  // The number that a record of this table has in that of a field, this one or one that it inherits
  // from; 0 when it has none.
  virtual RecID FindPart(RecID record, const FBL_BaseField& /*field*/) const { return record; }

 protected:
  ~FBL_FieldTable() = default;
};

// Implemented by OBL_BaseObject.
class FBL_FieldOwner {
 public:
  virtual const FBL_String& GetOwnerName() const = 0;
  virtual i32 GetNumber() const = 0;     // negative: temporary, without system items
  virtual RecID GetItemRow() const = 0;  // 0: none yet
  virtual FBL_CipherHandle GetEncryptor() const = 0;
  virtual FBL_CipherHandle GetDecryptor() const = 0;
  virtual void Flush() = 0;

  // The formula or the stored values of this field change: indexes over what is computed from it
  // go.
  virtual void DropDependentMethodIndexes(FBL_BaseField* changed) = 0;

  // A formula, or a field that formulas may read, has changed its form.
  virtual void RecompileMethodFields() = 0;

  // Throws 326 while data of the object is enciphered with a key that hasn't been given.
  virtual void RequireKey() = 0;

  // Whether that is so for the values of this stored field.
  virtual bool LacksKeyOf(FBL_BaseField& /*field*/) { return false; }

 protected:
  ~FBL_FieldOwner() = default;
};
