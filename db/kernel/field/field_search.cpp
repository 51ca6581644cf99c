/*
 * Answers searches on one field: for values, ranges, NULLs, patterns and leaves of a condition. A
 * value search becomes a range whose two ends are the same value, and a range goes to the index
 * file that GetFileForSearch hands out. Without that file a range search gives an empty set, while
 * null is kept for a question the field's kind can't answer. FindByCondition picks the search for
 * a leaf; the sets it gets can be inverted and cut down to the table's records. IsTaken and
 * IsTakenBeside look up the keys of the current value, so the value must be in the field before
 * they are called.
 */
#include "db/kernel/field/field_search.h"

#include "db/kernel/field/query_parser.h"
#include "db/kernel/field/regex_formula.h"
#include "db/kernel/field/value_scan.h"

// ---- Values

std::unique_ptr<FBL_BitSet> FBL_BaseField::FindValue(const void* value) {
  // Null stands for the value the field holds now. Both ends are then that same value, and both
  // are included, as an open end would leave it out.
  if (!value) value = mValue;
  return FindRange(value, true, value, true);
}

std::unique_ptr<FBL_ArraySet> FBL_BaseField::FindValueSorted(const void* value) {
  if (!value) value = mValue;
  return FindRangeSorted(value, true, value, true);
}

// The values are their own keys. Kinds that have others search in a way of their own.
std::unique_ptr<FBL_BitSet> FBL_BaseField::FindRange(const void* low, bool includeLow,
                                                     const void* high, bool includeHigh) {
  FBL_SecondaryIndex* const index = GetIndex().GetFileForSearch();
  // An empty set, not null: callers such as FindByCondition take null for a question that can't be
  // answered. A field without a table gets a set of no bits.
  if (!index) return mTable ? mTable->MakeEmptySet() : std::make_unique<FBL_BitSet>(0);
  return index->FindRange(low, includeLow, high, includeHigh);
}

std::unique_ptr<FBL_ArraySet> FBL_BaseField::FindRangeSorted(const void* low, bool includeLow,
                                                             const void* high, bool includeHigh) {
  FBL_SecondaryIndex* const index = GetIndex().GetFileForSearch();
  if (!index) return std::make_unique<FBL_ArraySet>();
  return index->FindRangeSorted(low, includeLow, high, includeHigh);
}

bool FBL_BaseField::ContainsValue(u32* count) {
  if (count) *count = 0;
  if (!GetIndex().HasOrder()) return false;
  FBL_SecondaryIndex* const index = GetIndex().GetFileForSearch();
  // Must come before IsNull and mValue are read, or a calculated field would be asked about the
  // value of an earlier computation.
  UpdateCalculatedValue();
  if (!index || IsNull()) return false;
  FBL_KeyList key;
  MakeSearchKey(mValue, key);
  // A value may give no key at all, so the list is checked before its front is taken. Only the
  // first key is looked up.
  return key.Count() != 0 && index->ContainsValue(key.Keys().front(), count);
}

// The record given as except may hold the value itself. An update passes its own record; a new
// record passes 0, which no holder has.
bool FBL_BaseField::IsTaken(RecID except) {
  if (!(GetFlags() & kUnique) || !GetIndex().HasOrder()) return false;
  FBL_SecondaryIndex* const index = GetIndex().GetFileForSearch();
  if (!index) return false;
  // One value can give several keys, and a single one held by another record is enough.
  for (const void* const key : MakeCurrentKeys(mCurrentRecID)) {
    const RecID holder = index->FindRecord(key);
    if (holder != 0 && holder != except) return true;
  }
  return false;
}

std::unique_ptr<FBL_BitSet> FBL_BaseField::FindByRegEx(const char* pattern, bool caseSensitive) {
  return IsTextType(GetTypeCode()) ? FindByRegExpr(*this, pattern, caseSensitive) : nullptr;
}

// ---- NULLs

std::unique_ptr<FBL_BitSet> FBL_BaseField::FindNulls() {
  if (!mTable) return std::make_unique<FBL_BitSet>(0);
  const RecID highest = GetRecordFile().maxRecID;
  if (HasMethod() && (GetFlags() & kNullable)) {
    // What a formula gives can have changed since the NULL marks were written.
    auto nulls = mTable->MakeEmptySet();
    // Each record is computed and looked at, so this takes far longer than reading the marks
    // below.
    const auto records = mTable->GetAllRecords();
    FBL_ValueScan scan(*this);
    for (RecID record = records->NextItem(0); record != 0; record = records->NextItem(record)) {
      scan.Read(record);
      if (scan.IsNull()) nulls->Add(record);
    }
    return nulls;
  }
  FBL_BitSetFile* const file = mProperties->files.nulls.get();
  if (!file) return mTable->MakeEmptySet();
  auto nulls = file->ToBitSet();
  // The set has to reach up to the highest record, since FindNotNulls inverts it and would miss
  // the records beyond its end.
  nulls->SetBitCount(highest);
  return nulls;
}

// ---- Searches that are the same for every kind

std::unique_ptr<FBL_BitSet> FindNotNulls(FBL_BaseField& field) {
  // Inverting also sets the bits of deleted records, so the set is cut down to those that exist.
  // With records 1, 2, 4 and 5 and a NULL in 2, inverting {2} gives {1, 3, 4, 5}, and the cut
  // leaves {1, 4, 5}.
  auto records = field.FindNulls();
  records->Invert();
  if (field.GetTable()) records->AndWith(*field.GetTable()->GetAllRecords());
  return records;
}

std::unique_ptr<FBL_BitSet> SearchByPendingQuery(FBL_BaseField& field) {
  if (!field.GetPendingQuery()) return nullptr;
  // Clears the query when the scope is left, also when the parser throws. Otherwise a query that
  // failed would run again at the next search.
  struct Clear {
    explicit Clear(FBL_BaseField& field) : field(field) {}
    ~Clear() { field.SetPendingQuery(nullptr); }
    FBL_BaseField& field;
  } const clear(field);
  return FBL_QueryParser(field).Run();
}

std::unique_ptr<FBL_BitSet> FindByCondition(FBL_BaseField& field, const SQL_Condition* node) {
  if (!node) return nullptr;
  const FBL_String* const value = &node->value;
  const bool caseSensitive = node->flag != 0;
  switch (node->op) {
    case SQL_Condition::kEqual:
      return field.FindRangeByText(value, true, value, true);
    case SQL_Condition::kLess:
      return field.FindRangeByText(nullptr, false, value, false);
    case SQL_Condition::kGreater:
    case SQL_Condition::kGreaterOrEqual: {
      const bool isIncluded = node->op == SQL_Condition::kGreaterOrEqual;
      // One node can hold both ends of a range: greater than 3 with an upper end of 7 that is
      // included becomes (3, 7]. Without an upper node the range is open above.
      if (!node->upper) return field.FindRangeByText(value, isIncluded, nullptr, false);
      return field.FindRangeByText(value, isIncluded, &node->upper->value, node->upper->isIncluded);
    }
    case SQL_Condition::kLessOrEqual:
      return field.FindRangeByText(nullptr, false, value, true);
    case SQL_Condition::kNotEqual: {
      // Finds the equal ones first and then takes the rest of the table, so a record the first
      // search passes over ends up in the result.
      auto others = field.FindRangeByText(value, true, value, true);
      if (!others || !field.GetTable()) return others;
      others->Invert();
      others->AndWith(*field.GetTable()->GetAllRecords());
      return others;
    }
    case SQL_Condition::kPattern:
      return field.FindByPattern(value->CString(), caseSensitive);
    case SQL_Condition::kRegEx:
      return field.FindByRegEx(value->CString(), caseSensitive);
    case SQL_Condition::kIsNull:
      return field.FindNulls();
    case SQL_Condition::kIsNotNull:
      return FindNotNulls(field);
    case SQL_Condition::kBeginsWith:
      return IsTextType(field.GetTypeCode()) ? field.FindBeginsWith(value->CString()) : nullptr;
    case SQL_Condition::kNone:
    // FindByTree splits these two before it asks for a leaf, so they have no answer here.
    case SQL_Condition::kAnd:
    case SQL_Condition::kOr:
      break;
  }
  return nullptr;
}

bool IsTakenBeside(FBL_BaseField& field, const FBL_BitSet& changing, FBL_KeySet& others) {
  FBL_SecondaryIndex* const index = field.GetIndex().GetFileForSearch();
  if (!index || !index->IsUnique()) return false;  // words may occur twice
  for (const void* const key : field.MakeCurrentKeys(field.GetCurrentRecID())) {
    const RecID holder = index->FindRecord(key);
    // A holder that changes too gives its key up. If records 3 and 4 swap their values, each finds
    // the other as holder, and neither counts as taken.
    if (holder != 0 && !changing.Include(holder)) return true;
    // The index doesn't know the new values of the other changing records yet, so their keys are
    // gathered here. A key that is in the set already was claimed by an earlier record of the same
    // change. The caller passes one set through all calls of a change.
    if (!others.emplace(static_cast<const char*>(key), field.GetIndex().GetKeyLength(key)).second)
      return true;
  }
  return false;
}
