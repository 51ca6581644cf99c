/*
 * Answers which records of one table hold the same value as a record of another, by a search at
 * the time of the question. Each of the two fields is wrapped in a Side, which can read the value
 * of a record and find the records with a value. BeginLinkLookup prepares one side for reading and
 * the other for searching, LinkedRecords takes a value from the first to the second, and
 * EndLinkLookup lets go of what was prepared. VisitLinked does the same for many records at once
 * where the searched field allows it.
 */
#include "db/sql/query/key_relation.h"

#include <algorithm>
#include <optional>
#include <string>

#include "db/kernel/base/error.h"
#include "db/kernel/field/field_apart.h"
#include "db/kernel/field/string_field.h"
#include "db/kernel/field/value_scan.h"
#include "db/kernel/object/base_object.h"
#include "db/sql/query/statement.h"

namespace {

bool IsString(u8 type) {
  return type == kTypeString || type == kTypeVarChar;
}

// The long and binary types are refused even with themselves. Should only b be one of them, the
// default case refuses it, since the types then differ and aren't both strings.
bool CanCompare(u8 a, u8 b) {
  switch (a) {
    case kTypeText:
    case kTypePicture:
    case kTypeBLOB:
    case kTypeFixedBinary:
    case kTypeVarBinary:
      return false;
    default:
      return a == b || (IsString(a) && IsString(b));
  }
}

const FBL_Language* LanguageOf(const FBL_BaseField& field) {
  const auto* const string = dynamic_cast<const BF_STRING*>(&field);
  return string ? &string->GetLanguage() : nullptr;
}

// The text ends at its zero byte.
std::string_view TextOf(const void* value) {
  return static_cast<const char*>(value);
}

}  // namespace

// One of the two fields, with its table.
class OBL_RdbRelation::Side {
 public:
  // The reader works on the object's own table, so Read takes record numbers of the object even
  // for an inherited field. Searching needs the table that has the field itself, which is looked
  // for here; a field that none of the object's tables has is refused.
  Side(OBL_BaseObject* object, FBL_BaseField* field)
      : object(object), field(field), mReader(*field, object->GetOwnTable()) {
    for (OBL_ObjectTable* const candidate : object->GetTables()) {
      if (candidate->FindCopy(*field)) table = candidate;
    }
    if (!table) throw xFBL_Exception(kErrorWrongLink);
  }

  bool IsRecID() const { return field->GetTypeCode() == kTypeRecID; }

  // The value of a record of the object; null for NULL. Valid until the next call.
  const void* Read(RecID record) {
    // A record that can't be reached counts as NULL, and so has no partners.
    if (!mReader.GoTo(record)) return nullptr;
    // A calculated value has to be computed for this record before IsNull or the value is asked
    // for.
    if (mReader->HasMethod()) mReader->UpdateCalculatedValue();
    return mReader->IsNull() ? nullptr : mReader->GetValuePointer();
  }

  // Before and after many searches for values.
  void BeginSearch() {
    // Record numbers are looked up in the record file and need no preparation.
    if (IsRecID()) return;
    if (IsByWords()) return CollectTexts();
    // A search needs an index. A field without one gets the flag here and keeps it after
    // EndSearch.
    if (!(field->GetFlags() & kIndexed)) field->SetFlag(kIndexed, true);
    if (field->GetIndex().EnsureIndexBuilt() && field->GetIndex().GetFile())
      mOpenedIndex.emplace(*field->GetIndex().GetFile());
  }
  // Called for both sides, whichever of them was searched or read; what was never begun is simply
  // empty.
  void EndSearch() {
    mOpenedIndex.reset();
    mPrefetch.reset();
    mTexts.clear();
  }

  void BeginRead() {
    field->RequireOwnKey();
    FBL_EmbededFile* const file = field->GetProperties().files.values.get();
    if (file) mPrefetch.emplace(*file, 0, file->GetLength());
  }

  // The records of the object with this value.
  std::unique_ptr<FBL_ArraySet> Find(const void* value) {
    auto found = std::make_unique<FBL_ArraySet>();
    if (IsRecID()) {
      const RecID record = Load<RecID>(value);
      // A number whose record doesn't exist finds nothing.
      if (table->GetRecordFile().GetBit(record)) found->Append(record);
    } else if (IsByWords()) {
      FindText(TextOf(value), *found);
    } else {
      found = field->FindValueSorted(value);
    }
    // What was found are numbers of the table with the values. Say a parent has the wanted value
    // in records 1 and 3, and only 3 belongs to the child, as its record 2: the result for the
    // child is 2.
    return table == object->GetOwnTable() ? std::move(found)
                                          : object->MapToOwnTable(std::move(found), table);
  }

  OBL_BaseObject* const object;
  FBL_BaseField* const field;
  OBL_ObjectTable* table = nullptr;  // the one of the object's tables that holds the values

 private:
  using Text = std::pair<std::string, RecID>;

  // Any field can have the flag, but it means something for texts only.
  bool IsByWords() const { return (field->GetFlags() & kIndexByWords) && LanguageOf(*field); }

  // An index by words doesn't lead to whole texts.
  void CollectTexts() {
    mTexts.clear();
    FBL_ValueScan scan(*field);
    const auto records = table->GetAllRecords();
    for (RecID record = records->NextItem(0); record != 0; record = records->NextItem(record)) {
      const char* const value = reinterpret_cast<const char*>(scan.Read(record));
      // NULL equals nothing, so it never gets into the list.
      if (!scan.IsNull()) mTexts.emplace_back(std::string(value, scan.Length()), record);
    }
    // Stable, so that records with equal texts stay in the order they were read in.
    std::stable_sort(mTexts.begin(), mTexts.end(), [this](const Text& a, const Text& b) {
      return LanguageOf(*field)->Compare(a.first, b.first) < 0;
    });
  }

  void FindText(std::string_view text, FBL_ArraySet& found) {
    const FBL_Language& language = *LanguageOf(*field);
    // Must compare as CollectTexts sorted, by the language of the field, or the binary search
    // misses entries. Equal texts stand together, so the walk stops at the first different one.
    auto entry = std::lower_bound(mTexts.begin(), mTexts.end(), text,
                                  [&](const Text& candidate, std::string_view wanted) {
                                    return language.Compare(candidate.first, wanted) < 0;
                                  });
    for (; entry != mTexts.end() && language.Compare(entry->first, text) == 0; ++entry) {
      found.Append(entry->second);
    }
  }

  FBL_FieldApart mReader;
  // Filled between BeginSearch and EndSearch only. Outside of that, a field indexed by words finds
  // nothing.
  std::vector<Text> mTexts;
  std::optional<FBL_OpenedFile> mOpenedIndex;
  std::optional<FBL_PrefetchScope> mPrefetch;
};

OBL_RdbRelation::OBL_RdbRelation(OBL_BaseObject* leftTable, FBL_BaseField* left,
                                 OBL_BaseObject* rightTable, FBL_BaseField* right)
    : OBL_Link(true) {
  const auto isPointer = [](const FBL_BaseField& field) {
    return field.GetTypeCode() == kTypeObjectPtr || field.GetTypeCode() == kTypeRecID;
  };
  // Record numbers and object pointers may be mixed, since both hold the number of a record. A
  // plain number can't be linked with either.
  if (!CanCompare(left->GetTypeCode(), right->GetTypeCode()) &&
      !(isPointer(*left) && isPointer(*right))) {
    throw xFBL_Exception(kErrorWrongLink);
  }
  mSides[0] = std::make_unique<Side>(leftTable, left);
  mSides[1] = std::make_unique<Side>(rightTable, right);
  const FBL_Language* const language = LanguageOf(*left);
  // CanCompare pairs a string with a string only, so the right field has a language whenever the
  // left one has.
  mHasOneOrder = !language || language->IsBinary() == LanguageOf(*right)->IsBinary();
}

OBL_RdbRelation::~OBL_RdbRelation() = default;

OBL_BaseObject* OBL_RdbRelation::BranchTable(u16 branch) const {
  return branch == 1 || branch == 2 ? mSides[branch - 1]->object : nullptr;
}

void OBL_RdbRelation::GetBranchInfo(u16 branch, BranchKind& kind, DeletionControl& control) const {
  // Branch 1 is the left side, at index 0, and branch 2 the right one, at index 1.
  const Side& side = *mSides[branch == 2];
  kind = side.IsRecID() || (side.field->GetFlags() & kUnique) ? kOne : kMany;
  control = kSetNull;
}

void OBL_RdbRelation::BeginLinkLookup(u16 fromBranch) {
  // Drops what an earlier lookup prepared, perhaps in the other direction.
  EndLinkLookup();
  mSides[fromBranch == 2]->BeginRead();
  mSides[fromBranch != 2]->BeginSearch();
}

void OBL_RdbRelation::EndLinkLookup() {
  for (const auto& side : mSides) side->EndSearch();
}

// Where the languages differ on what is equal, both must agree: the answer may not depend on the
// side that is asked.
std::unique_ptr<FBL_ArraySet> OBL_RdbRelation::LinkedRecords(u16 fromBranch, RecID record) {
  Side& from = *mSides[fromBranch == 2];
  Side& to = *mSides[fromBranch != 2];
  // Stays valid through the loop below, because the candidates are read by the other side's own
  // reader.
  const void* const value = from.Read(record);
  if (!value) return std::make_unique<FBL_ArraySet>();
  auto found = to.Find(value);
  if (mHasOneOrder) return found;
  auto agreed = std::make_unique<FBL_ArraySet>();
  for (const RecID candidate : found->Items()) {
    // The search has already compared by the rules of the other side; this adds those of the
    // asking side. If that one tells "abc" from "ABC" and the searched one doesn't, both are found
    // for "abc" and one remains.
    if (from.field->Compare(to.Read(candidate), value) == 0) agreed->Append(candidate);
  }
  return agreed;
}

void OBL_RdbRelation::VisitLinked(u16 fromBranch, std::span<const RecID> records,
                                  const PartnerVisitor& visit) {
  Side& from = *mSides[fromBranch == 2];
  Side& to = *mSides[fromBranch != 2];
  const u32 valueSize = from.field->GetValueSize();
  const bool isText = IsString(from.field->GetTypeCode());
  std::vector<u8> bytes;  // of all values
  // Offsets and not pointers, because bytes may move while it grows. The pointers are made once
  // all values are in.
  std::vector<size_t> starts;
  std::vector<bool> haveValues(records.size());
  // The short way needs one idea of equality and record numbers that needn't be mapped to another
  // table.
  bool haveKeys = mHasOneOrder && to.table == to.object->GetOwnTable();
  for (u32 i = 0; i < records.size() && haveKeys; ++i) {
    const u8* const value = static_cast<const u8*>(from.Read(records[i]));
    if (!value) continue;
    // One value without a key of its own sends all records the long way. Nothing has been visited
    // by then, so no record is visited twice.
    haveKeys = to.field->HasKeyOfItsOwn(value);
    starts.push_back(bytes.size());
    // The values are copied because the next Read overwrites them; a text takes its zero byte
    // along.
    bytes.insert(bytes.end(), value, value + (isText ? TextOf(value).size() + 1 : valueSize));
    haveValues[i] = true;
  }
  if (!haveKeys) return OBL_Link::VisitLinked(fromBranch, records, visit);

  std::vector<const void*> values;
  values.reserve(starts.size());
  for (const size_t start : starts) values.push_back(bytes.data() + start);
  const FBL_RecordLists found = to.field->FindEachValue(values);
  u32 n = 0;
  // There is one list for each value but one visit for each record. For the values 7, NULL, 9 the
  // visits get found[0], an empty list and found[1].
  for (const bool hasValue : haveValues) visit(hasValue ? found[n++] : std::span<const RecID>());
}

u32 OBL_RdbRelation::CountLinked(u16 fromBranch, RecID record) {
  return LinkedRecords(fromBranch, record)->Count();
}

std::unique_ptr<FBL_BitSet> OBL_RdbRelation::LinkedRecordSet(u16 fromBranch) {
  const auto records = BranchTable(fromBranch)->GetAllRecords();
  // Sized for the other table, whose numbers LinkedRecords gives. A record found from several
  // others is one bit, so it counts once.
  auto linked =
      std::make_unique<FBL_BitSet>(mSides[fromBranch != 2]->object->GetOwnTable()->GetMaxRecID());
  BeginLinkLookup(fromBranch);
  for (RecID record = records->NextItem(0); record != 0; record = records->NextItem(record)) {
    const auto found = LinkedRecords(fromBranch, record);
    for (const RecID other : found->Items()) linked->Add(other);
  }
  EndLinkLookup();
  return linked;
}
