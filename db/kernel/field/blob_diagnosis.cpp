#include "db/kernel/field/blob_field.h"

bool BF_BLOB::DiagnoseEmpty(FBL_String& details, bool verbose) {
  bool isRight = BF_ULONG::DiagnoseRecords(details, verbose);
  FBL_BLOBFile* const file = GetBlobFile();
  if (!file) return isRight;
  const FBL_OpenedFile opened(*file);
  // Values that are about to be added are in the file already.
  for (const BF_BLOB* const field : mFamily->members) {
    if (field->mIsUnsaved) return isRight;
  }
  if (!file->IsEmpty()) {
    isRight = false;
    if (verbose) details.Append("(!) Table is empty but BLOB file is not.\n");
  }
  if (file->GetFreedHead() != 0) {
    isRight = false;
    if (verbose) details.Append("(!) Table is empty but DeleteBlock is not ZERO.\n");
  }
  return isRight;
}

bool BF_BLOB::DiagnoseRecords(FBL_String& details, bool verbose) {
  FBL_BLOBFile* const file = GetBlobFile();
  if (!file) return true;
  const FBL_OpenedFile opened(*file);
  FBL_BitSet used(file->SegmentsInFile());
  const bool isRight = CheckChains(details, verbose, used);
  return DiagnoseOrphans(details, verbose, used) && isRight;
}

// Gives back segments that belong to no value: a full disk can keep them from being freed.
void BF_BLOB::DefragmentIndex() {
  BF_ULONG::DefragmentIndex();
  FBL_BLOBFile* const file = GetBlobFile();
  if (!file) return;
  FBL_OpenedFile opened(*file);
  file->RepairFreedChain();
  FBL_BitSet used(file->SegmentsInFile());
  FBL_String unused;
  if (CheckChains(unused, false, used)) file->FreeOthers(used);
  opened.Close();
}

// Marks the segments that belong to values, or to the chain of freed ones.
bool BF_BLOB::CheckChains(FBL_String& details, bool verbose, FBL_BitSet& used) {
  FBL_BLOBFile* const file = GetBlobFile();
  bool isRight = true;
  const u64 valueCount = mProperties->files.values->GetLength() / GetValueSize();
  const auto records = mTable->GetAllRecords();
  for (RecID record = records->NextItem(0); record != 0; record = records->NextItem(record)) {
    if (record > valueCount) {
      isRight = false;
      if (verbose) {
        details.Append("............Record ").AppendULong(record).Append(" is after EOF.\n");
      }
      continue;
    }
    u32 chain = 0;
    BF_ULONG::LoadRecord(record, &chain);
    FBL_String problems;
    if (chain == 0 || file->CheckChain(problems, verbose, chain, used)) continue;
    isRight = false;
    if (verbose) {
      details.Append("............Record ").AppendULong(record);
      details.Append(" has the following problems.\n").Append(problems);
    }
  }
  for (const BF_BLOB* const field : mFamily->members) {
    FBL_String problems;
    if (field->mIsUnsaved) file->CheckChain(problems, false, field->mNumber, used);
  }

  FBL_String problems;
  if (!file->CheckFreedChain(problems, verbose, used)) {
    isRight = false;
    if (verbose) details.Append("(!) Problem in the chain of deleted blocks:\n").Append(problems);
  }
  return isRight;
}

bool BF_BLOB::DiagnoseOrphans(FBL_String& details, bool verbose, FBL_BitSet& used) {
  u32 orphans = used.BitCount() - used.Count();
  // An enciphered file may be filled up to a whole unit.
  FBL_BLOBFile* const file = GetBlobFile();
  for (u32 last = used.BitCount(); orphans != 0 && file && GetFiles().GetEncryptor(); --last) {
    if (used.Include(last) || !file->IsBlankSegment(last)) break;
    --orphans;
  }
  if (orphans == 0) return true;
  if (verbose) {
    details.Append("(!) Minor problem: exists ").AppendULong(orphans);
    details.Append(" orphan segments.(indicate mistake in algorithm.)\n");
  }
  return false;
}
