// For tests of calculated fields: formulas that are sums of whole numbers, "a+b". The parser that
// compiles real ones stands above this folder.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/error.h"
#include "db/kernel/field/item.h"
#include "db/kernel/object/object_table.h"

// Texts count as 0. A field that stands on the record gives its current value, stored or not.
class SumOfFields : public OBL_Item {
 public:
  SumOfFields(const OBL_ObjectTable& table, std::vector<FBL_BaseField*> fields)
      : mTable(table), mFields(std::move(fields)) {}

  i32 GetLong(RecID record) override {
    i32 sum = 0;
    for (FBL_BaseField* const field : mFields) {
      const RecID part = mTable.FindPart(record, *field);
      const u8 type = field->GetTypeCode();
      if ((type != kTypeLong && type != kTypeULong) || (part == 0 && record != 0)) continue;
      i32 value = 0;
      if (field->IsMethod()) {
        field->CalculateMethod(part, &value);
      } else if (field->ShowsValueOf(part)) {
        if (!field->IsNull()) field->GetValue(&value);
      } else if (part != 0 && !field->GetFiles().IsNullRecord(part)) {
        field->LoadRecord(part, &value);
      }
      sum += value;
    }
    mIsNull = false;
    return sum;
  }
  i64 GetLLong(RecID record) override { return GetLong(record); }
  bool IsDirty() const override {
    for (FBL_BaseField* const field : mFields) {
      if (field->IsMethod() ? field->IsMethodDirty() : field->HasChanged()) return true;
    }
    return false;
  }
  bool UsesField(const FBL_BaseField* wanted) const override {
    for (const FBL_BaseField* const field : mFields) {
      if (field == wanted) return true;
    }
    return false;
  }

 private:
  const OBL_ObjectTable& mTable;
  std::vector<FBL_BaseField*> mFields;
};

// Every name must be that of a field.
inline std::unique_ptr<OBL_Item> CompileSum(const char* text, FBL_FieldTable& fields) {
  const auto& table = static_cast<OBL_ObjectTable&>(fields);
  std::vector<FBL_BaseField*> found;
  const std::string formula(text);
  for (size_t at = 0; at < formula.size();) {
    const size_t end = std::min(formula.find('+', at), formula.size());
    found.push_back(table.FindField(formula.substr(at, end - at).c_str()));
    if (!found.back()) throw xFBL_ParserError();
    at = end + 1;
  }
  return std::make_unique<SumOfFields>(table, std::move(found));
}
