// {T, k} is the id of the table's record file, p the field's position in the table:
//
//   index         {T, 5, p}
//   sort map      {n, 6, p}    n: the owner's number. The place of every record in the order of the
//                              index; it goes when a record is added or a value changes
#include "db/kernel/field/field_index.h"

#include <algorithm>

#include "db/kernel/field/base_field.h"
#include "db/kernel/field/value_scan.h"

// ---- Keys

void FBL_KeyList::Clear() {
  mBytes.clear();
  mStarts.clear();
}

void FBL_KeyList::Add(const void* key, u32 length) {
  const u8* const bytes = static_cast<const u8*>(key);
  mStarts.push_back(static_cast<u32>(mBytes.size()));
  mBytes.insert(mBytes.end(), bytes, bytes + length);
}

void FBL_KeyList::AddText(const char* characters, u32 length) {
  const u8 kept = static_cast<u8>(std::min(length, u32{255}));
  Add(&kept, 1);
  mBytes.insert(mBytes.end(), characters, characters + kept);
}

FBL_SecondaryIndex::Keys FBL_KeyList::Keys() {
  mKeys.clear();
  for (const u32 start : mStarts) mKeys.push_back(mBytes.data() + start);
  return mKeys;
}

// ---- What the index asks

u32 FBL_FieldIndex::GetKeyLength(const void* /*key*/) const {
  return mField.GetValueSize();
}

u32 FBL_FieldIndex::GetMaxKeyLength() const {
  return mField.GetValueSize();
}

void FBL_FieldIndex::SwapKey(void* key, bool toMachine) const {
  mField.SwapBytes(key, mField.GetValueSize(), toMachine);
}

FBL_DataBase& FBL_FieldIndex::GetIndexDataBase() const {
  return *mField.GetDataBase();
}

FBL_DataBaseFile& FBL_FieldIndex::GetRecordFile() const {
  return mField.GetRecordFile();
}

FBL_String FBL_FieldIndex::GetIndexName() const {
  const FBL_FieldOwner* const owner = mField.GetOwner();
  FBL_String name = owner ? owner->GetOwnerName() : FBL_String();
  return name.Append(':').Append(mField.GetName());
}

// A calculated field has no values of its own, but its index holds what is computed from others.

FBL_CipherHandle FBL_FieldIndex::GetIndexEncryptor() const {
  if (!mField.IsMethod()) return mField.GetFiles().GetEncryptor();
  if (mFile && mFile->GetWriteCipher()) return mFile->GetWriteCipher();
  return mField.GetOwner() ? mField.GetOwner()->GetEncryptor() : nullptr;
}

FBL_CipherHandle FBL_FieldIndex::GetIndexDecryptor() const {
  if (!mField.IsMethod()) return mField.GetFiles().GetDecryptor();
  if (mFile && mFile->GetReadCipher()) return mFile->GetReadCipher();
  return mField.GetOwner() ? mField.GetOwner()->GetDecryptor() : nullptr;
}

void FBL_FieldIndex::CollectKeys(FBL_FieldSorter& sorter, FBL_Task& task,
                                 const FBL_BitSet* records) {
  std::unique_ptr<FBL_BitSet> all;
  if (!records) {
    all = mField.GetTable()->GetAllRecords();
    records = all.get();
  }
  FBL_ProgressPacer pacer(task, records->Count(), 2);
  FBL_ValueScan scan(mField);
  FBL_KeyList keys;
  for (RecID record = records->NextItem(0); record != 0 && !task.IsStopped();
       record = records->NextItem(record)) {
    const u8* const value = scan.Read(record);
    if (!scan.IsNull()) {
      keys.Clear();
      mField.MakeKeys(record, value, keys);
      for (const void* const key : keys.Keys()) sorter.Add(key, record);
    }
    pacer.ItemDone();
  }
}

// ---- The index file

FBL_FieldIndex::~FBL_FieldIndex() {
  for (FBL_EmbededFile* const file : {static_cast<FBL_EmbededFile*>(mFile.get()),
                                      static_cast<FBL_EmbededFile*>(mSortMap.get())}) {
    try {
      while (file && file->IsOpen()) file->Close();
    } catch (...) {
      // Whoever needs to know has closed them.
    }
  }
}

FBL_SecondaryIndex* FBL_FieldIndex::GetFileForSearch() {
  mField.RequireKey();
  if (!(mField.GetFlags() & kIndexed)) mField.SetFlag(kIndexed, true);
  AttachIndex();
  return GetFile();
}

void FBL_FieldIndex::AttachIndex() {
  const u16 flags = mField.GetFlags();
  if (!(flags & kIndexed) || !mField.GetTable() || mFile) return;
  mFile = CreateIndexObject((flags & kUnique) != 0);
}

std::unique_ptr<FBL_SecondaryIndex> FBL_FieldIndex::CreateIndexObject(bool /*unique*/) {
  return nullptr;
}

std::unique_ptr<FBL_SecondaryIndex> FBL_FieldIndex::MakeFile(FBL_SecondaryIndex::Kind kind,
                                                             bool unique) {
  return std::make_unique<FBL_SecondaryIndex>(kind, unique, mField.GetFiles().GetPosition(), *this);
}

void FBL_FieldIndex::CreateIndexFile() {
  AttachIndex();
  if (mFile) mFile->Create();
}

void FBL_FieldIndex::DropIndexFile() {
  if (!mField.GetTable()) return;
  AttachIndex();
  if (mFile && mFile->Exists()) mFile->Delete();
}

// Leaves no index file where the index looks for one. One that can't be written is left for
// temporary space.
void FBL_FieldIndex::GiveUpIndex() {
  try {
    DropIndexFile();
    if (mFile && mFile->Exists() && mFile->IsReadOnly()) {
      mFile->ResetState();
      mFile->MoveToTempSpace();
    }
  } catch (const xFBL_Exception&) {
    // The count of its keys tells when it is next loaded that it isn't complete.
  }
}

void FBL_FieldIndex::RebuildIndex() {
  mField.RequireKey();
  FBL_WholeChange change(mField.GetStoredDataBase());
  AttachIndex();
  if (mFile) mFile->Rebuild();
  change.Finish();
}

bool FBL_FieldIndex::EnsureIndexBuilt() {
  mField.RequireKey();
  AttachIndex();
  if (mFile) mFile->Build();
  return mFile != nullptr;
}

void FBL_FieldIndex::DefragmentIndex() {
  FBL_WholeChange change(mField.GetStoredDataBase());
  AttachIndex();
  if (mFile && mFile->Exists()) mFile->Defragment();
  change.Finish();
}

void FBL_FieldIndex::SetFileId(u16 position) {
  // The map for sorting is made again when needed. One that lay under the old position would be
  // taken for that of the next field there.
  if (mSortMap) DropSortHelper();
  if (mMayHaveSortFile && mField.GetTable()) {
    const FBL_EmbededFile* const file = mFile ? mFile.get() : mField.GetFiles().values.get();
    if (file) MakeSortMap(0, file->GetId().position)->Drop();
    mMayHaveSortFile = false;
  }
  if (!mFile) return AttachIndex();
  FBL_FileId id = mFile->GetId();
  id.position = position;
  FBL_SecondaryIndex::ClaimId(mFile->GetContainer(), id);
  mFile->ChangeId(id);
}

void FBL_FieldIndex::ChangeCipher(const FBL_CipherHandle& oldDecryptor,
                                  const FBL_CipherHandle& newEncryptor,
                                  const FBL_CipherHandle& newDecryptor) {
  if (!mFile) return;
  // It takes its ciphers when it is first used.
  if (!mFile->GetWriteCipher()) mFile->SetCipher(oldDecryptor, FBL_EmbededFile::kDecryptor);
  try {
    mFile->ChangeCipher(oldDecryptor, newEncryptor, newDecryptor);
  } catch (const xFBL_Exception&) {  // then it builds itself anew
    mFile->Delete();
    mFile->SetCipher(newEncryptor, FBL_EmbededFile::kEncryptor);
    mFile->SetCipher(newDecryptor, FBL_EmbededFile::kDecryptor);
  }
}

void FBL_FieldIndex::IndexRemoveRecords(const FBL_BitSet& records) {
  if (FBL_SM* const map = GetSortMap()) {
    FBL_OpenedFile opened(*map);
    for (RecID record = records.NextItem(0); record != 0 && record < map->EntryCount();
         record = records.NextItem(record)) {
      map->SetEntry(record, 0);
    }
  }
  if (mFile) mFile->RemoveRecords(records);
}

FBL_RecordLists FBL_FieldIndex::FindEachKey(FBL_SecondaryIndex::Keys keys) {
  FBL_SecondaryIndex* const index = GetFileForSearch();
  FBL_RecordLists found(static_cast<u32>(keys.size()));
  if (!index) return found;

  struct Entry {
    u64 rank;
    u32 key;
  };
  std::vector<Entry> entries;
  entries.reserve(keys.size());
  for (const void* const key : keys) {
    entries.push_back({GetRank(key), static_cast<u32>(entries.size())});
  }
  const auto isLess = [&](const Entry& a, const Entry& b) {
    if (a.rank != b.rank) return a.rank < b.rank;
    return CompareKeys(keys[a.key], keys[b.key]) < 0;
  };
  std::sort(entries.begin(), entries.end(), isLess);

  std::vector<const void*> different;
  std::vector<u32> first;  // of the equal ones
  for (u32 i = 0; i < entries.size(); ++i) {
    if (i != 0 && !isLess(entries[i - 1], entries[i])) continue;
    different.push_back(keys[entries[i].key]);
    first.push_back(entries[i].key);
  }
  index->VisitKeys(different,
                   [&](u32 n, std::span<const RecID> records) { found.Extend(first[n], records); });
  u32 n = 0;
  for (const Entry& entry : entries) {
    if (n + 1 < first.size() && first[n + 1] == entry.key) ++n;
    found.Share(entry.key, first[n]);
  }
  return found;
}

// ---- Flags

namespace {

// An index file that steps aside for a new one: deleted in the end, or put back.
class IndexAside {
 public:
  explicit IndexAside(std::unique_ptr<FBL_SecondaryIndex>& slot)
      : mSlot(slot), mIndex(std::move(slot)) {
    if (!mIndex) return;
    mId = mIndex->GetId();
    FBL_FileId aside = mId;
    aside.kind |= 0x8000;
    FBL_EmbededFile(mIndex->GetContainer(), aside).Delete();
    mIndex->ChangeId(aside);
  }
  IndexAside(const IndexAside&) = delete;
  IndexAside& operator=(const IndexAside&) = delete;
  ~IndexAside() {
    if (!mIndex) return;
    try {
      if (mSlot) mSlot->Delete();
      mIndex->ChangeId(mId);
    } catch (...) {
      // Then the index is built anew when it is next used.
    }
    mSlot = std::move(mIndex);
  }

  void Delete() {
    if (mIndex) mIndex->Delete();
    mIndex = nullptr;
  }

 private:
  std::unique_ptr<FBL_SecondaryIndex>& mSlot;
  std::unique_ptr<FBL_SecondaryIndex> mIndex;
  FBL_FileId mId;
};

}  // namespace

// A unique index has to be built first, since the values may not be unique. Until that is known the
// old index stays.
void FBL_FieldIndex::OnFlagsAdded(u16 added) {
  if (!mField.GetTable() || (mFile && !(added & kUnique))) return;
  const bool isTableOpen = GetRecordFile().IsOpen();
  if (isTableOpen) mField.RequireKey();
  IndexAside old(mFile);
  AttachIndex();
  try {
    if (mFile && (added & kIndexed)) mFile->Delete();  // left over from somewhere
    if (mFile && isTableOpen) mFile->Build();
  } catch (...) {
    if (added & kIndexed) {
      DropIndexFile();
      DetachIndex();
    }
    throw;
  }
  old.Delete();
}

void FBL_FieldIndex::OnFlagsRemoved(u16 removed) {
  if (!mFile || !(removed & (kUnique | kIndexed))) return;
  DropIndexFile();
  DetachIndex();
  AttachIndex();
  if (mFile && GetRecordFile().IsOpen()) mFile->Build();
}

// ---- The map for sorting

std::unique_ptr<FBL_SM> FBL_FieldIndex::MakeSortMap(u32 entryCount, u16 position) const {
  const FBL_FieldOwner* const owner = mField.GetOwner();
  const u32 number = owner ? static_cast<u32>(owner->GetNumber()) : 0;
  return std::make_unique<FBL_SM>(GetIndexDataBase(), entryCount, number, position,
                                  !mField.HasTemporaryOwner());
}

// The map there is: that of an earlier session is taken up when first asked for.
FBL_SM* FBL_FieldIndex::GetSortMap() {
  if (!mSortMap && mMayHaveSortFile && mField.GetTable()) {
    mMayHaveSortFile = false;
    const u32 entryCount = GetRecordFile().maxRecID + 1;
    auto map = MakeSortMap(entryCount, mField.GetFiles().GetPosition());
    if (map->Exists()) {
      if (map->GetLength() == u64{entryCount} * 4) {
        mSortMap = std::move(map);
      } else {
        map->Drop();
      }
    }
  }
  return mSortMap.get();
}

FBL_SM* FBL_FieldIndex::GetSortHelper(bool build) {
  if (!HasOrder() || !mField.GetTable() || !GetRecordFile().IsOpen()) return nullptr;
  const RecID highest = GetRecordFile().maxRecID;
  if (FBL_SM* const map = GetSortMap()) {
    if (map->EntryCount() == highest + 1 && map->Exists()) {
      if (!map->IsOpen()) map->Open();
      return map;
    }
    DropSortHelper();
  }
  if (build && highest != 0) mSortMap = BuildSortMap();
  return mSortMap.get();
}

// NULLs share the first place.
std::unique_ptr<FBL_SM> FBL_FieldIndex::BuildSortMap() {
  FBL_SecondaryIndex* const index = GetFileForSearch();
  if (!index) return nullptr;
  const FBL_OpenedFile opened(*index);
  return MakeFilledMap([&](FBL_SM& map) {
    const bool isNullable = (mField.GetFlags() & kNullable) != 0;
    if (isNullable) {
      const auto nulls = mField.FindNulls();
      for (RecID record = nulls->NextItem(0); record != 0; record = nulls->NextItem(record)) {
        map.SetEntry(record, 1);
      }
    }
    index->FillSortKeys(map, isNullable ? 2 : 1);
  });
}

std::unique_ptr<FBL_SM> FBL_FieldIndex::MakeFilledMap(const std::function<void(FBL_SM&)>& fill) {
  auto map = MakeSortMap(GetRecordFile().maxRecID + 1, mField.GetFiles().GetPosition());
  try {
    map->Create();
    map->Open();
    fill(*map);
  } catch (...) {
    try {
      map->Drop();
      DropIndexFile();
    } catch (const xFBL_Exception&) {  // what led here says more
    }
    throw;
  }
  return map;
}

void FBL_FieldIndex::DropSortHelper() {
  FBL_SM* const map = GetSortMap();
  if (!map) return;
  map->Drop();
  mSortMap = nullptr;
}

void FBL_FieldIndex::ClearSortEntry(RecID record) {
  FBL_SM* const map = GetSortMap();
  if (!map) return;
  FBL_OpenedFile opened(*map);
  if (record < map->EntryCount()) map->SetEntry(record, 0);
}
