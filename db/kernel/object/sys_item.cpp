// Both are tables of the description file:
//
//   sysItemDescription   Kind          Long, unique: the item number
//                        ParentPtr     the row of the kind of item that this is a property of, or 0
//                        ColumnName    VarChar
//                        ColumnType    Byte: the type code of the property's value, 0 for kinds
//   sysItem              ItemDescrPtr  the row there that says what this item is
//                        Value         VarChar: the property's value as text, "0" for kinds
//                        TextValue     Text: long ones, as formulas
//                        ParentPtr     the item that this one hangs under, 0 for the database's own
//
// Item numbers stand for the same in every database; the rows of the catalogue needn't.
#include "db/kernel/object/sys_item.h"

#include "db/kernel/base/error.h"
#include "db/kernel/field/field_apart.h"
#include "db/kernel/field/value_scan.h"
#include "db/kernel/object/object_database.h"

namespace {

// The longest text, in characters, that ColumnName and Value are declared for. GetValue's buffer
// is one longer, for the closing zero.
constexpr u16 kTextLength = 504;

struct CatalogueRow {
  i16 item;
  const char* name;
  u8 type;
  u8 kind;  // its number in this table, from 1; 0 for the kinds themselves
};

// The names are spelled as databases have them.
constexpr CatalogueRow kCatalogue[] = {
    {-1, "Database", 0, 0},
    {-2, "BaseObject", 0, 0},
    {-3, "Field", 0, 0},
    {-4, "Link", 0, 0},
    {-5, "LinkBranch", 0, 0},
    {-6, "EnumType", 0, 0},
    {-7, "User", 0, 0},
    {-8, "Group", 0, 0},
    {-9, "Procedure", 0, 0},
    {-10, "EnumItem", 0, 0},
    {-100, "DateFormat", kTypeString, 1},
    {-101, "DateSep", kTypeString, 1},
    {-102, "TimeSep", kTypeString, 1},
    {-103, "DateCentury1", kTypeLong, 1},
    {-104, "DateCentury2", kTypeLong, 1},
    {-105, "DateBound", kTypeLong, 1},
    {-106, "Encrypted", kTypeBoolean, 1},
    {-107, "StructureEncrypted", kTypeBoolean, 1},
    {-108, "TimeOut", kTypeULong, 1},
    {-109, "Timer", kTypeLLong, 1},
    {-110, "BaseObjectLastID", kTypeLong, 1},
    {-111, "FieldLastID", kTypeLong, 1},
    {-112, "EncryptedExample", kTypeVarChar, 1},
    {-113, "EncStructExample", kTypeVarChar, 1},
    {-114, "DscExtension", kTypeVarChar, 1},
    {-115, "DatExtension", kTypeVarChar, 1},
    {-116, "BlbExtension", kTypeVarChar, 1},
    {-117, "IndExtension", kTypeVarChar, 1},
    {-118, "MacCreator", kTypeVarChar, 1},
    {-119, "MacDscType", kTypeVarChar, 1},
    {-120, "MacDatType", kTypeVarChar, 1},
    {-121, "MacBlbType", kTypeVarChar, 1},
    {-122, "MacIndType", kTypeVarChar, 1},
    {-200, "Name", kTypeVarChar, 2},
    {-201, "Encrypted", kTypeBoolean, 2},
    {-202, "BaseObjectID", kTypeLong, 2},
    {-203, "Parent", kTypeVarChar, 2},
    {-204, "InheritanceType", kTypeShort, 2},
    {-205, "Abstract", kTypeBoolean, 2},
    {-206, "EncryptedExample", kTypeVarChar, 2},
    {-207, "LastAutoID", kTypeULong, 2},
    {-301, "Name", kTypeVarChar, 3},
    {-302, "Encrypted", kTypeBoolean, 3},
    {-303, "Type", kTypeByte, 3},
    {-304, "FieldID", kTypeLong, 3},
    {-305, "Indexed", kTypeBoolean, 3},
    {-306, "Unique", kTypeBoolean, 3},
    {-307, "Nullable", kTypeBoolean, 3},
    {-308, "ByWords", kTypeBoolean, 3},
    {-309, "Compressed", kTypeBoolean, 3},
    {-310, "Method", kTypeBoolean, 3},
    {-311, "CaseInsensetive", kTypeBoolean, 3},
    {-312, "Unicode", kTypeBoolean, 3},
    {-313, "AutoInc", kTypeBoolean, 3},
    {-314, "Encoding", kTypeVarChar, 3},
    {-320, "MaxLength", kTypeULong, 3},
    {-321, "Language", kTypeVarChar, 3},
    {-322, "Segment", kTypeULong, 3},
    {-323, "Compression", kTypeUShort, 3},
    {-324, "Quality", kTypeUShort, 3},
    {-325, "MethodText", kTypeText, 3},
    {-328, "MinValue", kTypeVarChar, 3},
    {-329, "MaxValue", kTypeVarChar, 3},
    {-330, "DefaultValue", kTypeVarChar, 3},
    {-331, "Constrain", kTypeVarChar, 3},
    {-332, "EncryptedExample", kTypeVarChar, 3},
    {-400, "Name", kTypeVarChar, 4},
    {-401, "LinkType", kTypeByte, 4},
    {-402, "Target", kTypeVarChar, 4},
    {-403, "DeletionControl", kTypeVarChar, 4},
    {-404, "UpdateControl", kTypeVarChar, 4},
    {-500, "Name", kTypeVarChar, 5},
    {-501, "RelType", kTypeByte, 5},
    {-502, "DeletionControl", kTypeVarChar, 5},
    {-503, "UpdateControl", kTypeVarChar, 5},
    {-600, "Name", kTypeVarChar, 6},
    {-700, "Name", kTypeVarChar, 7},
    {-701, "Password", kTypeVarChar, 7},
    {-800, "Name", kTypeVarChar, 8},
    {-900, "Name", kTypeVarChar, 9},
    {-901, "ProcText", kTypeText, 9},
    {-1000, "EnumItemValue", kTypeVarChar, 10},
    {-1001, "EnumItemIndex", kTypeVarChar, 10},
};

// The field is released only after Attach has gone through, so one that throws there is still
// destroyed by its unique_ptr. The pointer returned is for the object's own use and doesn't own
// the field.
template <class Field>
Field* AttachTo(OBL_BaseObject& object, std::unique_ptr<Field> field) {
  field->Attach(object.GetOwnTable(), true);
  return field.release();
}

}  // namespace

// ---- The catalogue

OBL_SysItemDescription::OBL_SysItemDescription(OBL_DataBase& database)
    : OBL_BaseObject(database, "sysItemDescription", kNumber, nullptr, kNoInheritance) {
  mIsSystemObject = true;
}

// The fields are attached between OnCreated and OpenTables. Until the last step is done the
// unique_ptr holds the table, so an exception on the way destroys the half-made one. ParentPtr
// points back into this same table, since properties stand beside their kinds.
OBL_SysItemDescription* OBL_SysItemDescription::Make(OBL_DataBase& database) {
  std::unique_ptr<OBL_SysItemDescription> table(new OBL_SysItemDescription(database));
  table->OnCreated();
  table->mKind = AttachTo(*table, std::make_unique<BF_LONG>("Kind", kIndexed | kUnique));
  table->mParentPtr = AttachTo(
      *table, std::make_unique<F_ObjectPTR>("ParentPtr", table.get(), OBL_Link::kRestrict));
  table->mColumnName =
      AttachTo(*table, std::make_unique<BF_VarChar>("ColumnName", kTextLength, u16{0}));
  table->mColumnType = AttachTo(*table, std::make_unique<BF_BYTE>("ColumnType", u16{0}));
  table->OpenTables();
  return table.release();
}

// Calls the base class's AddRecord, as the override here would mark the known rows as out of date.
// Instead the new row is entered in mRows and mKnownCount grows with the record count, so filling
// a new catalogue doesn't read the whole table again for each entry. That needs an mKnownCount
// that is current, as it is after FindKindRow.
RecID OBL_SysItemDescription::AddRow(i32 item, const char* name, u8 type, RecID parent) {
  SetBlank();
  mKind->SetValue(&item);
  mParentPtr->SetValue(&parent);
  mColumnName->SetFromText(name);
  mColumnType->SetValue(&type);
  const RecID row = OBL_BaseObject::AddRecord();
  mRows.emplace(item, row);
  ++mKnownCount;
  return row;
}

void OBL_SysItemDescription::Fill() {
  Update();
}

// Goes through kCatalogue in its order, where the kinds come first, so that a kind's row exists by
// the time its properties look for it. Rows already there keep their name and type, and only a
// wrong parent is set right. A second run finds nothing to add.
void OBL_SysItemDescription::Update() {
  if (GetOwnTable()->IsReadOnly()) return;
  for (const CatalogueRow& entry : kCatalogue) {
    // The kind's number less one is its place in kCatalogue: entry -301 has kind 3, so
    // kCatalogue[2] gives item -3, and the row of that item becomes the parent. Kinds get the
    // parent 0. Moving or inserting an entry among the first ten would hang properties under the
    // wrong kind.
    const RecID kindRow = entry.kind != 0 ? FindKindRow(kCatalogue[entry.kind - 1].item) : 0;
    const RecID row = FindKindRow(entry.item);
    if (row == 0) {
      AddRow(entry.item, entry.name, entry.type, kindRow);
      continue;
    }
    RecID parent = 0;
    mParentPtr->LoadRecord(row, &parent);
    // The row of a kind is left as it is, whatever its parent, and a property that already points
    // to its kind isn't written again.
    if (kindRow == 0 || parent == kindRow || !GoToRecord(row)) continue;
    mParentPtr->SetValue(&kindRow);
    // The item number of the row stays the same, so mRows still holds and the base class's method
    // is enough.
    OBL_BaseObject::UpdateRecord();
  }
  Flush();
}

// Answers from mRows, which is read anew when the record count differs from the one it was built
// for. If two rows have the same item number, emplace keeps the first one met. An unknown number
// gives 0.
RecID OBL_SysItemDescription::FindKindRow(i32 item) {
  if (mKnownCount != GetRecordCount()) {
    mKnownCount = GetRecordCount();
    mRows.clear();
    const auto records = GetAllRecords();
    FBL_ValueScan kinds(*mKind);
    for (RecID row = records->NextItem(0); row != 0; row = records->NextItem(row)) {
      mRows.emplace(Load<i32>(kinds.Read(row)), row);
    }
  }
  const auto found = mRows.find(item);
  return found != mRows.end() ? found->second : 0;
}

// A record written from outside may bring any item number. An update doesn't even change the
// record count that FindKindRow compares, so these three overrides set mKnownCount to kUnknown to
// force a new reading.
RecID OBL_SysItemDescription::AddRecord() {
  mKnownCount = kUnknown;
  return OBL_BaseObject::AddRecord();
}

bool OBL_SysItemDescription::UpdateRecord() {
  mKnownCount = kUnknown;
  return OBL_BaseObject::UpdateRecord();
}

bool OBL_SysItemDescription::RemoveRecord() {
  mKnownCount = kUnknown;
  return OBL_BaseObject::RemoveRecord();
}

// ---- The items

OBL_SysItem::OBL_SysItem(OBL_DataBase& database, OBL_SysItemDescription& descriptions)
    : OBL_BaseObject(database, "sysItem", kNumber, nullptr, kNoInheritance),
      mDescriptions(&descriptions) {
  mIsSystemObject = true;
}

// The catalogue is made first because ItemDescrPtr needs it as its target. Both tables stay in
// unique_ptrs until OpenTables has gone through, so a failure before that destroys both.
OBL_SysItem* OBL_SysItem::Make(OBL_DataBase& database) {
  CurrentDataBase = &database;
  std::unique_ptr<OBL_SysItemDescription> descriptions(OBL_SysItemDescription::Make(database));
  std::unique_ptr<OBL_SysItem> table(new OBL_SysItem(database, *descriptions));
  table->GetKeys().TakeStructureKey();
  table->OnCreated();
  table->mItemDescrPtr = AttachTo(
      *table,
      std::make_unique<F_ObjectPTR>("ItemDescrPtr", descriptions.get(), OBL_Link::kRestrict));
  table->mValue = AttachTo(*table, std::make_unique<BF_VarChar>("Value", kTextLength, u16{0}));
  table->mTextValue = AttachTo(*table, std::make_unique<BF_TEXT>("TextValue", u16{0}));
  table->mParentPtr =
      AttachTo(*table, std::make_unique<F_ObjectPTR>("ParentPtr", table.get(), OBL_Link::kCascade));
  table->OpenTables();
  (void)descriptions.release();
  return table.release();
}

// ---- Where each row stands

const std::set<OBL_SysItem::Place>& OBL_SysItem::GetPlaces() {
  // The places hold while nothing has reset the flag and there are as many of them as records. The
  // second test also notices records that were added or deleted without passing through this
  // class.
  if (mKnowsPlaces && mPlaces.size() == GetRecordCount()) return mPlaces;
  std::vector<Place> places;
  places.reserve(GetRecordCount());
  const auto records = GetAllRecords();
  FBL_ValueScan kinds(*mItemDescrPtr);
  FBL_ValueScan parents(*mParentPtr);
  for (RecID row = records->NextItem(0); row != 0; row = records->NextItem(row)) {
    places.emplace_back(Load<u32>(parents.Read(row)), Load<u32>(kinds.Read(row)), row);
  }
  // A set is built in linear time from a sorted range, so sorting the vector first is cheaper than
  // inserting the places one by one.
  std::sort(places.begin(), places.end());
  mPlaces = std::set<Place>(places.begin(), places.end());
  mKnowsPlaces = true;
  return mPlaces;
}

// Whoever comes in by these three overrides may change the parent or the kind, so the places are
// dropped and read again at the next search. The class's own methods go round them to the base
// class or the table and keep mPlaces in step themselves.
RecID OBL_SysItem::AddRecord() {
  mKnowsPlaces = false;
  return OBL_BaseObject::AddRecord();
}

bool OBL_SysItem::UpdateRecord() {
  mKnowsPlaces = false;
  return OBL_BaseObject::UpdateRecord();
}

bool OBL_SysItem::RemoveRecord() {
  mKnowsPlaces = false;
  return OBL_BaseObject::RemoveRecord();
}

std::unique_ptr<FBL_BitSet> OBL_SysItem::FindItems(RecID parent, i32 item) {
  const RecID kindRow = mDescriptions->FindKindRow(item);
  const std::set<Place>& places = GetPlaces();
  std::unique_ptr<FBL_BitSet> rows;
  // Places are ordered by parent, then kind, then row. Row 0 comes before any real row, so the
  // search lands on the first match, and the matches stand together until the parent or the kind
  // changes.
  for (auto place = places.lower_bound({parent, kindRow, 0}); place != places.end(); ++place) {
    const auto& [itsParent, itsKind, row] = *place;
    if (itsParent != parent || itsKind != kindRow) break;
    if (!rows) rows = std::make_unique<FBL_BitSet>(GetOwnTable()->GetMaxRecID());
    rows->Add(row);
  }
  return rows;
}

// When several rows match, the one with the lowest number is returned. FindItems gives them all.
RecID OBL_SysItem::FindItem(RecID parent, i32 item) {
  const RecID kindRow = mDescriptions->FindKindRow(item);
  const std::set<Place>& places = GetPlaces();
  const auto place = places.lower_bound({parent, kindRow, 0});
  // An item number that the catalogue lacks finds nothing. Without this test, a row whose
  // ItemDescrPtr is 0 would match it.
  if (kindRow == 0 || place == places.end()) return 0;
  const auto& [itsParent, itsKind, row] = *place;
  return itsParent == parent && itsKind == kindRow ? row : 0;
}

// ---- Reading and writing

FBL_String OBL_SysItem::GetValue(RecID row) {
  // A row that isn't in use gives an empty string, the same as a row with an empty value.
  if (!GetOwnTable()->GetRecordFile().GetBit(row)) return {};
  char text[kTextLength + 1] = {};
  mValue->LoadRecord(row, text);
  return text;
}

FBL_String OBL_SysItem::GetTextValue(RecID row) {
  if (!GetOwnTable()->GetRecordFile().GetBit(row)) return {};
  FBL_FieldApart reader(*mTextValue);
  reader.GoTo(row);
  const auto text = reader->GetString(0xFFFFFFFE);
  return text ? *text : FBL_String();
}

// The catalogue is brought up to date only when the first search fails, so known items cost one
// look into the map. The second search still fails for a number that kCatalogue lacks, or when the
// catalogue is read-only and Update does nothing; then this throws.
RecID OBL_SysItem::RequireKindRow(i32 item) {
  if (const RecID row = mDescriptions->FindKindRow(item)) return row;
  mDescriptions->Update();  // an item that the database's maker didn't know yet
  const RecID row = mDescriptions->FindKindRow(item);
  if (row == 0) throw xFBL_Exception(kErrorAssertionNull);
  return row;
}

RecID OBL_SysItem::AddRow(RecID parent, i32 item, const char* value, const char* text) {
  if (GetOwnTable()->IsReadOnly()) return 0;
  const RecID kindRow = RequireKindRow(item);
  // The places must be current before the record is added. Afterwards one place and one record
  // have been added, so the sizes still agree and GetPlaces needn't read the table again. Entering
  // a place in an outdated set would leave it outdated.
  GetPlaces();
  // Clears what the fields still hold from the record before, so that a Value or TextValue not
  // given here stays blank.
  SetBlank();
  mItemDescrPtr->SetValue(&kindRow);
  mParentPtr->SetValue(&parent);
  if (value) mValue->SetFromText(value);
  if (text) mTextValue->SetFromText(text);
  const RecID row = OBL_BaseObject::AddRecord();
  mPlaces.emplace(parent, kindRow, row);
  return row;
}

// Adds another row even if the parent already has one of that kind, as a base object has many
// fields. SetValue and SetTextValue look for an existing row first.
RecID OBL_SysItem::AddItem(RecID parent, i32 item) {
  return AddRow(parent, item, "0", nullptr);
}

// A property needs an item to hang under, so parent 0 is refused with 0. Otherwise the row is
// returned, whether it was added, changed or already held that text.
RecID OBL_SysItem::SetValue(RecID parent, i32 item, const char* text) {
  if (parent == 0) return 0;
  const RecID row = FindItem(parent, item);
  if (row == 0) return AddRow(parent, item, text, nullptr);
  // The same text is not written again. When it is written, parent and kind stay as they were, so
  // mPlaces holds and the base class's UpdateRecord is called.
  if (GetValue(row) == text || !GoToRecord(row)) return row;
  mValue->SetFromText(text);
  OBL_BaseObject::UpdateRecord();
  return row;
}

RecID OBL_SysItem::SetTextValue(RecID parent, i32 item, const char* text) {
  if (parent == 0) return 0;
  const RecID row = FindItem(parent, item);
  if (row == 0) return AddRow(parent, item, nullptr, text);
  // Null counts as the empty text here, so setting null where there is no text writes nothing.
  if (GetTextValue(row) == (text ? text : "") || !GoToRecord(row)) return row;
  // The old text goes first; with null nothing follows it, and the record is left without a text.
  mTextValue->DeleteData();
  if (text) mTextValue->SetFromText(text);
  OBL_BaseObject::UpdateRecord();
  return row;
}

// Below the items of a damaged database can stand those above them.
void OBL_SysItem::DeleteItem(RecID row) {
  if (row == 0 || GetOwnTable()->IsReadOnly()) return;
  GetPlaces();
  // The list grows while it is walked. With 6 and 7 under 5 and 8 under 6, it becomes 5, 6, 7, 8.
  // Each place is erased as it is found, so a ring of items comes to an end too.
  std::vector<RecID> rows{row};
  for (size_t i = 0; i < rows.size(); ++i) {
    auto below = mPlaces.lower_bound({rows[i], 0, 0});
    while (below != mPlaces.end() && std::get<0>(*below) == rows[i]) {
      rows.push_back(std::get<2>(*below));
      below = mPlaces.erase(below);
    }
  }
  // Sorting through reverse iterators puts the highest row first, so 5, 6, 7, 8 are deleted as 8,
  // 7, 6, 5. In a ring the first row can be listed twice; a row that can't be gone to is passed
  // over.
  std::sort(rows.rbegin(), rows.rend());
  for (const RecID gone : rows) {
    RecID parent = 0;
    RecID kindRow = 0;
    if (!GoToRecord(gone)) continue;
    mParentPtr->GetValue(&parent);
    mItemDescrPtr->GetValue(&kindRow);
    // The walk erased the places below the first row, but not the first row's own, which stands
    // under its parent. Parent and kind are read before the deletion because the place can't be
    // found without them.
    mPlaces.erase({parent, kindRow, gone});
    // Deletes in the table itself, since RemoveRecord would drop all the places just kept in step.
    GetOwnTable()->DeleteRecord(true);
  }
}
