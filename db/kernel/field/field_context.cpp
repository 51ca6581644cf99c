/*
 * Builds record sets for a table, sized by the highest record number in its record file.
 */
#include "field/field_context.h"

std::unique_ptr<FBL_BitSet> FBL_FieldTable::GetAllRecords() const {
  auto records = GetRecordFile().ToBitSet();
  records->SetBitCount(GetRecordFile().maxRecID);
  return records;
}

std::unique_ptr<FBL_BitSet> FBL_FieldTable::MakeEmptySet() const {
  return std::make_unique<FBL_BitSet>(GetRecordFile().maxRecID);
}
