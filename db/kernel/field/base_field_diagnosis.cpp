/*
 * Compares the size of a field's value file with what its table's record counts call for, and
 * reports the result as text. Diagnose picks the test by recordCount: an empty table wants an
 * empty file, any other wants one value for each id up to maxRecID. The tests write to details,
 * which goes into the report after the verdict.
 */
#include "db/kernel/field/base_field.h"

bool FBL_BaseField::Diagnose(FBL_String& report, bool verbose) {
  if (verbose) {
    report.Append("-----> Field: \"").Append(GetName()).Append("' of type ");
    report.Append(GetTypeName(GetTypeCode())).Append('\n');
  }
  FBL_String details;
  bool isRight = true;
  // A calculated field, or one without a table, isn't measured and passes.
  if (!IsMethod() && mTable) {
    isRight = GetRecordFile().recordCount == 0 ? DiagnoseEmpty(details, verbose)
                                               : DiagnoseRecords(details, verbose);
  }
  if (!verbose) return isRight;
  if (isRight) {
    report.Append("All right.\n\n");
  } else {
    report.Append("Problems found!\n\n").Append(details).Append("\n\n");
  }
  return isRight;
}

bool FBL_BaseField::DiagnoseEmpty(FBL_String& details, bool verbose) {
  FBL_EmbededFile* const file = mProperties->files.values.get();
  if (!file || file->IsEmpty()) return true;
  if (verbose) {
    details.Append("Table is empty but size of field file is ");
    details.AppendULLong(file->GetLength()).Append('\n');
  }
  return false;
}

bool FBL_BaseField::DiagnoseRecords(FBL_String& details, bool verbose) {
  FBL_EmbededFile* const file = mProperties->files.values.get();
  if (!file) return true;
  const u32 size = GetValueSize();
  const RecID highest = GetRecordFile().maxRecID;
  const u64 length = file->GetLength();
  const u64 expected = u64{highest} * size;
  if (length / size == highest) return true;
  // Enciphered files may have been written in whole units.
  const u64 units = (expected + kCipherUnit - 1) / kCipherUnit * kCipherUnit;
  // With units of 8, three values of 4 bytes expect 12 and may take 16, though 16 / 4 gives 4
  // records.
  if (GetFiles().GetEncryptor() && length >= expected && length <= units) return true;
  if (verbose) {
    details.Append("(!) Table has ").AppendULong(highest).Append(" physical records");
    details.Append(" but field has ").AppendULLong(length / size).Append('\n');
  }
  return false;
}
