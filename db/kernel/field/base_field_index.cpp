/*
 * Turns the values of a field into keys, feeds them to its secondary index, and derives from that
 * index a map with the sorting place of each record. Single records go through MakeCurrentKeys to
 * IndexInsert and IndexRemove, while CollectKeys hands the keys of many records to a sorter. The
 * index object and the map live in mProperties and are made on demand, so AttachIndex has to come
 * before GetIndex wherever the object may not exist yet. The map depends on the index order and
 * has to go when that order changes.
 */
#include <algorithm>

#include "base/error.h"
#include "field/base_field.h"
#include "field/value_scan.h"

// ---- Keys

void FBL_KeyList::Clear() {
  mBytes.clear();
  mStarts.clear();
}

void FBL_KeyList::Add(const void* key, u32 length) {
  const u8* const bytes = static_cast<const u8*>(key);
  // Offsets are kept instead of pointers, because mBytes can move as it grows. Keys turns them
  // into pointers, which hold only until the next Add or Clear.
  mStarts.push_back(static_cast<u32>(mBytes.size()));
  mBytes.insert(mBytes.end(), bytes, bytes + length);
}

void FBL_KeyList::AddText(const char* characters, u32 length) {
  // The length has to fit the one byte in front. A text of 300 characters becomes the byte 255 and
  // its first 255 characters, so texts that differ only after those share a key.
  const u8 kept = static_cast<u8>(std::min(length, u32{255}));
  Add(&kept, 1);
  mBytes.insert(mBytes.end(), characters, characters + kept);
}

FBL_SecondaryIndex::Keys FBL_KeyList::Keys() {
  mKeys.clear();
  for (const u32 start : mStarts) mKeys.push_back(mBytes.data() + start);
  return mKeys;
}

void FBL_BaseField::MakeKeys(RecID /*record*/, const void* value, FBL_KeyList& keys) {
  MakeSearchKey(value, keys);
}

void FBL_BaseField::MakeSearchKey(const void* value, FBL_KeyList& keys) {
  keys.Add(value, GetValueSize());
}

// None for NULL.
FBL_SecondaryIndex::Keys FBL_BaseField::MakeCurrentKeys(RecID record) {
  // mKeys is shared with IndexRemove, so the returned keys are good only until either one fills it
  // again.
  mKeys.Clear();
  if (!HasMethod()) {
    // A stored field makes its keys from the value now in mValue; the record number doesn't load
    // anything here.
    if (!IsNull()) MakeKeys(record, mValue, mKeys);
    return mKeys.Keys();
  }
  std::vector<u8> value(GetValueSize() + 1);
  // When the formula gives no value, a nullable field gets no key. Any other field is still
  // indexed, with what the buffer holds, which starts as zeros.
  if (CalculateMethod(record, value.data()) || !(GetFlags() & kNullable)) {
    MakeKeys(record, value.data(), mKeys);
  }
  return mKeys.Keys();
}

// ---- What the index asks

u32 FBL_BaseField::GetKeyLength(const void* /*key*/) const {
  return GetValueSize();
}

u32 FBL_BaseField::GetMaxKeyLength() const {
  return GetValueSize();
}

void FBL_BaseField::SwapKey(void* key, bool toMachine) const {
  SwapBytes(key, GetValueSize(), toMachine);
}

FBL_DataBase& FBL_BaseField::GetIndexDataBase() const {
  return mTable->GetDataBase();
}

FBL_DataBaseFile& FBL_BaseField::GetRecordFile() const {
  return mTable->GetRecordFile();
}

FBL_String FBL_BaseField::GetIndexName() const {
  FBL_String name = mOwner ? mOwner->GetOwnerName() : FBL_String();
  return name.Append(':').Append(GetName());
}

void FBL_BaseField::CollectKeys(FBL_FieldSorter& sorter, FBL_Task& task,
                                const FBL_BitSet* records) {
  std::unique_ptr<FBL_BitSet> all;
  if (!records) {
    all = mTable->GetAllRecords();
    records = all.get();
  }
  FBL_ProgressPacer pacer(task, records->Count(), 2);
  FBL_ValueScan scan(*this);
  FBL_KeyList keys;
  // Record ids start at 1, so 0 serves both to begin the walk and to end it. A stopped task leaves
  // the sorter with only part of the keys.
  for (RecID record = records->NextItem(0); record != 0 && !task.IsStopped();
       record = records->NextItem(record)) {
    const u8* const value = scan.Read(record);
    if (!scan.IsNull()) {
      keys.Clear();
      MakeKeys(record, value, keys);
      for (const void* const key : keys.Keys()) sorter.Add(key, record);
    }
    pacer.ItemDone();
  }
}

// ---- The index

FBL_SecondaryIndex* FBL_BaseField::GetIndex() {
  FBL_SecondaryIndex* const index = mProperties->index.get();
  // The index calls back for key lengths, byte order and keys, so it is pointed at this object
  // each time. Code that takes mProperties->index directly misses that.
  if (index) index->SetField(*this);
  return index;
}

void FBL_BaseField::AttachIndex() {
  // Makes only the object, not the file, and does nothing when there is one, so callers may repeat
  // it freely.
  if (!(mProperties->flags & kIndexed) || !mTable || mProperties->index) return;
  mProperties->index = CreateIndexObject((mProperties->flags & kUnique) != 0);
}

std::unique_ptr<FBL_SecondaryIndex> FBL_BaseField::CreateIndexObject(bool unique) {
  const auto kind =
      unique ? FBL_SecondaryIndex::Kind::kUnique : FBL_SecondaryIndex::Kind::kNotUnique;
  return std::make_unique<FBL_SecondaryIndex>(kind, unique, GetFiles().GetPosition(), *this);
}

void FBL_BaseField::CreateIndexFile() {
  AttachIndex();
  if (FBL_SecondaryIndex* const index = GetIndex()) index->Create();
}

void FBL_BaseField::DropIndexFile(bool alsoSortHelper) {
  if (!mTable) return;
  // Without this, an index file whose object hasn't been made yet would be overlooked and stay
  // behind.
  AttachIndex();
  FBL_SecondaryIndex* const index = GetIndex();
  if (!index || !index->Exists()) return;
  index->Delete();
  if (alsoSortHelper) DropSortHelper();
}

// Leaves no index file where the index looks for one. One that can't be written is left for
// temporary space.
void FBL_BaseField::GiveUpIndex() {
  try {
    DropIndexFile(true);
    FBL_SecondaryIndex* const index = GetIndex();
    if (index && index->Exists() && index->IsReadOnly()) {
      index->ResetState();
      index->MoveToTempSpace();
    }
  } catch (const xFBL_Exception&) {
    // The count of its keys tells when it is next loaded that it isn't complete.
  }
}

void FBL_BaseField::RebuildIndex() {
  // Asked before the change begins, so that a missing key throws with nothing started.
  RequireKey();
  FBL_WholeChange change(GetStoredDataBase());
  AttachIndex();
  if (FBL_SecondaryIndex* const index = GetIndex()) index->Rebuild();
  change.Finish();
}

bool FBL_BaseField::EnsureIndexBuilt() {
  RequireKey();
  AttachIndex();
  FBL_SecondaryIndex* const index = GetIndex();
  if (index) index->Build();
  // Tells whether the field has an index at all, not whether Build had anything to do.
  return index != nullptr;
}

void FBL_BaseField::FlushIndex() {
  if (FBL_SecondaryIndex* const index = GetIndex()) index->Flush();
}

void FBL_BaseField::DefragmentIndex() {
  FBL_WholeChange change(GetStoredDataBase());
  AttachIndex();
  FBL_SecondaryIndex* const index = GetIndex();
  if (index && index->Exists()) index->Defragment();
  change.Finish();
}

void FBL_BaseField::IndexInsert(RecID record, bool dropSortHelper) {
  if (record == 0) record = mCurrentRecID;
  if (dropSortHelper) DropSortHelper();
  if (FBL_SecondaryIndex* const index = GetIndex()) {
    index->InsertRecord(record, MakeCurrentKeys(record));
  }
}

void FBL_BaseField::IndexRemove(RecID record, bool clearSortEntry) {
  if (record == 0) record = mCurrentRecID;
  // Taking a record out leaves the order of the others alone, so its entry is set to 0 and the map
  // is kept.
  if (FBL_SM* const map = clearSortEntry ? GetSortMap() : nullptr) {
    FBL_OpenedFile opened(*map);
    if (record < map->EntryCount()) map->SetEntry(record, 0);
  }
  FBL_SecondaryIndex* const index = GetIndex();
  if (!index) return;
  // The keys to remove must be those the record was inserted with. If an old value was saved they
  // come from it, as mValue may hold the new one; otherwise the current value is still the indexed
  // one.
  if (!mHasOldValue) return index->RemoveRecord(record, MakeCurrentKeys(record));
  mKeys.Clear();
  if (!mIsOldNull) MakeKeys(record, mOldValue.data(), mKeys);
  index->RemoveRecord(record, mKeys.Keys());
}

void FBL_BaseField::IndexRemoveRecords(const FBL_BitSet& records) {
  if (FBL_SM* const map = GetSortMap()) {
    FBL_OpenedFile opened(*map);
    // The ids come in rising order, so the first one past the end of the map ends the loop.
    for (RecID record = records.NextItem(0); record != 0 && record < map->EntryCount();
         record = records.NextItem(record)) {
      map->SetEntry(record, 0);
    }
  }
  if (FBL_SecondaryIndex* const index = GetIndex()) index->RemoveRecords(records);
}

// ---- The map for sorting: the place of every record in the order of the index. It is made when
// first needed, kept in a file, and goes when a record is added or a value changes.

std::unique_ptr<FBL_SM> FBL_BaseField::MakeSortMap(u32 entryCount, u16 position) const {
  const u32 owner = mOwner ? static_cast<u32>(mOwner->GetNumber()) : 0;
  return std::make_unique<FBL_SM>(mTable->GetDataBase(), entryCount, owner, position,
                                  !HasTemporaryOwner());
}

// The map there is: that of an earlier session is taken up when first asked for.
FBL_SM* FBL_BaseField::GetSortMap() {
  FBL_FieldProperties& properties = *mProperties;
  if (!properties.sortMap && properties.mayHaveSortFile && mTable) {
    // Cleared before looking, so the file is searched for once and not at every call.
    properties.mayHaveSortFile = false;
    const u32 entryCount = GetRecordFile().maxRecID + 1;
    auto map = MakeSortMap(entryCount, GetFiles().GetPosition());
    if (map->Exists()) {
      // Entries take 4 bytes and are numbered by record id, with one more for the unused id 0: a
      // maxRecID of 9 needs 10 entries, 40 bytes. Another length means the map was made for a
      // different number of records.
      if (map->GetLength() == u64{entryCount} * 4) {
        properties.sortMap = std::move(map);
      } else {
        map->Drop();
      }
    }
  }
  return properties.sortMap.get();
}

FBL_SM* FBL_BaseField::GetSortHelper(bool build) {
  if (!mTable || !GetRecordFile().IsOpen()) return nullptr;
  const RecID highest = GetRecordFile().maxRecID;
  if (FBL_SM* const map = GetSortMap()) {
    // A map made before records were added is too short and is dropped; a fresh one is built only
    // if the caller asks for it.
    if (map->EntryCount() == highest + 1 && map->Exists()) {
      if (!map->IsOpen()) map->Open();
      return map;
    }
    DropSortHelper();
  }
  if (!build || highest == 0) return nullptr;
  FBL_SecondaryIndex* const index = GetSearchIndex();
  if (!index) return nullptr;
  mProperties->sortMap = BuildSortMap(*index);
  return mProperties->sortMap.get();
}

// NULLs share the first place.
std::unique_ptr<FBL_SM> FBL_BaseField::BuildSortMap(FBL_SecondaryIndex& index) {
  const FBL_OpenedFile opened(index);
  auto map = MakeSortMap(GetRecordFile().maxRecID + 1, GetFiles().GetPosition());
  try {
    map->Create();
    map->Open();
    const bool isNullable = (GetFlags() & kNullable) != 0;
    if (isNullable) {
      const auto nulls = FindNulls();
      for (RecID record = nulls->NextItem(0); record != 0; record = nulls->NextItem(record)) {
        map->SetEntry(record, 1);
      }
    }
    // Places start behind the NULLs: at 2 in a nullable field, where they hold 1, and at 1
    // elsewhere. That keeps 0 for removed records.
    index.FillSortKeys(*map, isNullable ? 2 : 1);
  } catch (...) {
    try {
      // The map isn't in mProperties yet, so DropSortHelper couldn't reach it. The index it was
      // read from goes too.
      map->Drop();
      DropIndexFile(true);
    } catch (const xFBL_Exception&) {  // what led here says more
    }
    throw;
  }
  return map;
}

void FBL_BaseField::DropSortHelper() {
  // GetSortMap also takes up a file from an earlier session, so that one is dropped as well.
  FBL_SM* const map = GetSortMap();
  if (!map) return;
  map->Drop();
  mProperties->sortMap = nullptr;
}
