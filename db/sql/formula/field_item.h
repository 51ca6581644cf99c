// The value of another field, in a formula.
#pragma once

#include <memory>
#include <vector>

#include "db/kernel/field/base_field.h"
#include "db/kernel/field/item.h"

class OBL_ObjectTable;

// For the record that the field is on, this is the field's current value, stored or not. For others
// it is the stored one. Of a calculated field it is what the formula gives. The field itself stays
// as it is. Once the field has another maximum length, the formula has to be compiled anew.
class OBL_Item_Field : public OBL_Item {
 public:
  // table: that of the formula, whose records the item is asked for.
  OBL_Item_Field(FBL_BaseField& field, const OBL_ObjectTable& table);

  FBL_BaseField& GetField() const { return mField; }

  // The value in the field's own form, of any alignment; null for NULL. Valid until the next call.
  const u8* ReadValue(RecID record);

  char* GetString(RecID record, char* buffer, u32 size) override;
  FBL_String GetStringObject(RecID record, u32 maxLength) override;
  bool IsDirty() const override;
  bool UsesField(const FBL_BaseField* field) const override { return field == &mField; }

 protected:
  // The number that a record has in the field's table. 0: that part of it is gone.
  RecID FindPart(RecID record) const;

  FBL_BaseField& mField;

 private:
  const OBL_ObjectTable* mHeir;  // the table, when the field stands in one above; or null
  std::vector<u8> mValue;
};

// Null for a kind that has no place in formulas: BLOB, Picture.
std::unique_ptr<OBL_Item> MakeFieldItem(FBL_BaseField& field, const OBL_ObjectTable& table);
