// Layout of an index file. Integers are in the container's byte order.
//
//   0      u16  number of inventory pages
//   4      u32  key count: the records that the index accounts for, with a key or without
//   8      u32  page size; less than 1024 means 1024
//   12     zeros
//   1024   the directory (index_directory.h), at most 256 words, then zeros
//   2048   the pages (page_file.cpp)
//
// Each kind of index has pages of its own format: unique_page.cpp, counted_page.cpp,
// string_page.cpp, addressed_page.cpp.
#include "db/kernel/index/secondary_index.h"

#include "db/kernel/base/error.h"
#include "db/kernel/index/addressed_page.h"
#include "db/kernel/index/indexer_task.h"
#include "db/kernel/index/string_page.h"
#include "db/kernel/index/unique_page.h"
#include "db/kernel/storage/database.h"

namespace {

constexpr u32 kHeaderSize = 12;
constexpr u32 kKeyCountOffset = 4;
constexpr u32 kPageSizeOffset = 8;
constexpr u32 kDataStart = 2048;
constexpr u32 kReadAhead = 10'240;
constexpr u32 kReadAheadForAll = 262'144;  // when every page will be looked at
// A stale file uses up one attempt in Prepare, which leaves two for building.
constexpr u32 kLoadAttempts = 3;

std::unique_ptr<FBL_LogicalPage> MakeFormat(FBL_SecondaryIndex::Kind kind, FBL_PageFile& file,
                                            FBL_IndexedField& field) {
  switch (kind) {
    case FBL_SecondaryIndex::Kind::kUnique:
      return std::make_unique<FBL_UniquePage>(file, field);
    case FBL_SecondaryIndex::Kind::kString:
      return std::make_unique<FBL_StringPage>(file, field);
    case FBL_SecondaryIndex::Kind::kByte:
      return std::make_unique<FBL_AdressedPage>(file, field);
    case FBL_SecondaryIndex::Kind::kNotUnique:
      break;
  }
  return std::make_unique<FBL_CountedPage>(file, field);
}

// Calls visit(key) for each key that isn't equal to the one before.
template <class F>
void ForEachDistinct(const FBL_IndexedField& field, FBL_SecondaryIndex::Keys keys, F&& visit) {
  // Only neighbours are compared, so equal keys must lie side by side: a, a, b gives visits for a
  // and b, but a, b, a would give three.
  const void* previous = nullptr;
  for (const void* key : keys) {
    if (!previous || field.CompareKeys(previous, key) != 0) visit(key);
    previous = key;
  }
}

// Those whose keys are nowhere else. Few: the relations have them.
std::vector<FBL_SecondaryIndex*> soleKeepers;

}  // namespace

FBL_SecondaryIndex::FBL_SecondaryIndex(Kind kind, bool unique, u16 fieldPosition,
                                       FBL_IndexedField& field)
    : FBL_SecondaryIndex(kind, unique,
                         {field.GetRecordFile().GetId().word, kKindIndex, fieldPosition}, field) {}

// Members are initialised in the order of their declaration, mPages before mKind and mIsUnique, so
// its arguments come from the parameters and not from those members.
FBL_SecondaryIndex::FBL_SecondaryIndex(Kind kind, bool unique, FBL_FileId id,
                                       FBL_IndexedField& field)
    : FBL_PageFile(*field.GetIndexDataBase().GetTempSpaceFile(false), id, Use::kIndex, kDataStart,
                   kMinPageSize),
      mField(field),
      mPages(*this, MakeFormat(kind, *this, field), field, unique || kind == Kind::kUnique),
      mKind(kind),
      mIsUnique(unique || kind == Kind::kUnique) {
  // An index that can be rebuilt asks the sole keepers of its id to make way. One that can't be
  // rebuilt enters the list instead, where later claims find it.
  if (field.CanCollectKeys()) {
    ClaimId(GetContainer(), GetId());
  } else {
    soleKeepers.push_back(this);
  }
}

// The state is stored here because this class's overrides, such as WriteHeader, are no longer
// reached from the base's destructor. No exception may leave a destructor, so a failure is
// swallowed.
FBL_SecondaryIndex::~FBL_SecondaryIndex() {
  std::erase(soleKeepers, this);
  try {
    StoreState();
  } catch (const xFBL_Exception&) {  // the next use finds that the index isn't complete
  }
}

void FBL_SecondaryIndex::ClaimId(FBL_DataFile& container, FBL_FileId id) {
  // Runs over a copy of the list, since an index that is made or destroyed during OnIdWanted
  // changes soleKeepers and would invalidate the iteration.
  for (FBL_SecondaryIndex* const index : std::vector(soleKeepers)) {
    if (&index->GetContainer() == &container && index->GetId() == id) index->mField.OnIdWanted();
  }
}

bool FBL_SecondaryIndex::IsSoleKeeper(const FBL_DataFile& container, FBL_FileId id) {
  return std::any_of(soleKeepers.begin(), soleKeepers.end(), [&](const FBL_SecondaryIndex* index) {
    // An id counts only together with its container; the same id in another container is no match.
    return &index->GetContainer() == &container && index->GetId() == id;
  });
}

// --- The file ------------------------------------------------------------------------------------

u32 FBL_SecondaryIndex::RecordCount() const {
  return mField.GetRecordFile().recordCount;
}

void FBL_SecondaryIndex::ReadHeader() {
  u8 header[kHeaderSize];
  SetPosition(0);
  Read(header, kHeaderSize);
  mInventoryPages = LoadStored<u16>(header, IsSwapped());
  mKeyCount = LoadStored<u32>(header + kKeyCountOffset, IsSwapped());
  mPageSize = std::max(LoadStored<u32>(header + kPageSizeOffset, IsSwapped()), kMinPageSize);
  mPages.ReadDirectory();
}

void FBL_SecondaryIndex::WriteHeader() {
  // Zeroed as a whole, so that the two bytes between the inventory count and the key count are
  // written as zeros too.
  u8 header[kHeaderSize] = {};
  StoreStored<u16>(header, mInventoryPages, IsSwapped());
  StoreStored<u32>(header + kKeyCountOffset, mKeyCount, IsSwapped());
  StoreStored<u32>(header + kPageSizeOffset, mPageSize, IsSwapped());
  SetPosition(0);
  Write(header, kHeaderSize);
  mPages.Directory().Write();
}

void FBL_SecondaryIndex::ChangeKeyCount(i32 by) {
  // A negative change works through unsigned wrap-around: 5 plus -1 gives 4. The header has to be
  // marked, or the new count would stay in memory only.
  mKeyCount += by;
  MarkHeaderChanged();
}

void FBL_SecondaryIndex::Reset() {
  // Key count and pages go together with the base's state, as they describe the same file;
  // whatever replaces it must not be read with the old ones.
  FBL_PageFile::Reset();
  mKeyCount = 0;
  mPages.Clear();
}

void FBL_SecondaryIndex::Open() {
  // Zero inventory pages mean that nothing has been loaded yet. Prepare itself calls the Open of
  // the base, since this one would lead back into it.
  if (!IsOpen() && mInventoryPages == 0) Prepare(RecordCount());
  FBL_PageFile::Open();
}

// Reads what is needed to use the file and leaves it closed. A file that is missing, or has another
// key count than expected, is made from the table; returns whether that happened.
bool FBL_SecondaryIndex::Prepare(u32 expectedKeyCount) {
  bool isNew = false;
  const bool canRebuild = mField.CanCollectKeys();
  // A doubtful file is dropped before its header is looked at, but only where the table can supply
  // the keys again.
  if (canRebuild && GetContainer().TakeDoubtful(GetId())) Discard();
  for (u32 attempt = 0; attempt < kLoadAttempts; ++attempt) {
    TakeCiphers();
    if (!Exists()) {
      Build();
      if (!Exists()) throw xFBL_FailToBuild();  // it was stopped
      isNew = true;
    }
    IsEmpty();  // throws for a length that can't be right
    SetPrefetchSize(kReadAhead);
    // Opened and closed just to load the header and the directory, which the checks below need.
    FBL_PageFile::Open();
    FBL_PageFile::Close();
    if (!mPages.Directory().IsValid()) {
      // Forgets what was read from the damaged file before the exception leaves.
      Reset();
      throw xFBL_SXCorrupted();
    }
    // Without a table to rebuild from, a differing key count is no reason to drop the file, so it
    // isn't compared.
    if (!canRebuild) return false;
    // A file just built holds every present record, an older one only those expected by the
    // caller. When InsertRecord adds the tenth record it expects 9, but an index made in this call
    // has 10.
    if (mKeyCount == (isNew ? RecordCount() : expectedKeyCount)) return isNew;
    Discard();
  }
  throw xFBL_FailToBuild();
}

// Leaves no file where the index looks for one.
void FBL_SecondaryIndex::Discard() {
  if (IsReadOnly()) {
    // A read-only file stays where it is; the index turns to temporary space, where the next build
    // puts its file.
    ResetState();
    MoveToTempSpace();
  } else {
    Delete();
  }
}

// The index is enciphered like the values.
void FBL_SecondaryIndex::TakeCiphers() {
  // Ciphers are taken once. Prepare does so before it reads and Create before it makes the pages,
  // since both need them in place; a field without an encryptor leaves the file plain.
  if (GetWriteCipher()) return;
  const FBL_CipherHandle encryptor = mField.GetIndexEncryptor();
  if (!encryptor) return;
  SetCipher(encryptor, kEncryptor);
  SetCipher(mField.GetIndexDecryptor(), kDecryptor);
}

void FBL_SecondaryIndex::Create() {
  if (Exists()) return;
  MoveToTempSpace();
  TakeCiphers();
  mPageSize = kMinPageSize;
  mKeyCount = 0;
  mPages.Clear();
  CreatePages();
  SetPrefetchSize(kReadAhead);
}

void FBL_SecondaryIndex::Delete() {
  FBL_PageFile::Delete();
  Reset();
  // Told last, when file and state are gone already, so that a field that looks at the index from
  // there finds it deleted.
  mField.OnIndexDeleted();
}

bool FBL_SecondaryIndex::IsEmpty() {
  // Header, directory and one inventory page: 2048 + 1024 = 3072 bytes. A length of 0 or 3072 is
  // empty, 1 to 3071 throws, and more than 3072 has pages.
  constexpr u32 kEmptyLength = kDataStart + kMinPageSize;
  const u64 length = GetLength();
  if (length != 0 && length < kEmptyLength) throw xFBL_SXCorrupted();
  return length <= kEmptyLength;
}

void FBL_SecondaryIndex::Build() {
  const FBL_MutexHolder lock(mBuildMutex);
  // Looked up under the lock, so that of two callers the second finds the file that the first has
  // made.
  if (Exists()) return;
  // With no records, or with keys that can't be collected, there is nothing for a task to do and
  // an empty index is enough.
  if (RecordCount() == 0 || !mField.CanCollectKeys()) return Create();
  FBL_String name("Indexing: ");
  name.Append(mField.GetIndexName());
  const u32 code = RunTask(std::make_unique<FBL_IndexerTask>(name.CString(), *this));
  // The task reports failure by a code, which becomes an exception for the caller here.
  if (code != 0) throw xFBL_Exception(static_cast<i32>(code));
}

// Whoever has the file open keeps it open.
void FBL_SecondaryIndex::Rebuild() {
  if (!mField.CanCollectKeys()) return;
  // Remembered before the file goes: each user will still close it once, so with a count of 2 it
  // is opened twice again.
  const u32 users = mOpenCount;
  if (Exists()) Discard();
  Build();
  for (u32 i = 0; i < users; ++i) Open();
}

// --- Changes -------------------------------------------------------------------------------------

void FBL_SecondaryIndex::InsertRecord(RecID record, Keys keys) {
  const FBL_MutexHolder lock(mInsertionMutex);
  // The table counts the record already, a complete index doesn't. One that is made now has it.
  if (!IsOpen() && mInventoryPages == 0 && Prepare(RecordCount() - 1)) return;

  FBL_OpenedFile opened(*this);
  // All keys are checked before the first is inserted; otherwise a duplicate among the later ones
  // would leave the earlier ones in the index.
  if (mIsUnique && keys.size() > 1) {
    for (const void* key : keys) {
      if (mPages.Contains(key)) throw xFBL_FieldIsUnique();
    }
  }
  // A record without keys counts as well, and one with three new keys counts once. If all its keys
  // were there already, the count stays.
  bool isNew = keys.empty();
  ForEachDistinct(mField, keys, [&](const void* key) {
    if (mPages.Insert({key, record})) isNew = true;
  });
  if (isNew) ChangeKeyCount(1);
  opened.Close();
}

void FBL_SecondaryIndex::RemoveRecord(RecID record, Keys keys) {
  const FBL_MutexHolder lock(mInsertionMutex);
  // Nothing to remove from; a later build takes the table as it is then.
  if (!Exists()) return;
  FBL_OpenedFile opened(*this);
  // Stays true for a record without keys, so the count falls by one, matching what InsertRecord
  // added for it.
  bool wasComplete = true;
  ForEachDistinct(mField, keys, [&](const void* key) {
    if (!mPages.Remove({key, record})) wasComplete = false;
  });
  // A count that doesn't fit the table lets the next load of the file make it anew.
  if (wasComplete) ChangeKeyCount(-1);
  opened.Close();
}

void FBL_SecondaryIndex::RemoveRecords(const FBL_BitSet& records) {
  const FBL_MutexHolder lock(mInsertionMutex);
  if (!Exists()) return;
  FBL_OpenedFile opened(*this);
  {
    const FBL_PrefetchScope ahead(*this, 0, GetLength(), kReadAheadForAll);
    mPages.RemoveRecords(records);
  }
  // Takes off the size of the set, not the number of entries found, so the set may hold only
  // records that the index accounts for.
  ChangeKeyCount(-static_cast<i32>(records.Count()));
  opened.Close();
}

void FBL_SecondaryIndex::UpdateRecords(const FBL_BitSet& records, FBL_Task& task) {
  // The table has the new values already, so a full build includes them.
  if (!Exists()) return Build();
  FBL_OpenedFile opened(*this);
  // Takes and releases the insertion lock itself, hence the lock below comes after it. It also
  // lowers the key count by the size of the set, which is added again at the end.
  RemoveRecords(records);
  const FBL_MutexHolder lock(mInsertionMutex);
  const u32 count = records.Count();
  FBL_FieldSorter sorter(*this, count, task);
  mField.CollectKeys(sorter, task, &records);
  sorter.Flush();
  ChangeKeyCount(static_cast<i32>(count));
  opened.Close();
}

// --- Searches ------------------------------------------------------------------------------------

bool FBL_SecondaryIndex::ContainsValue(const void* key, u32* count) {
  const FBL_OpenedFile opened(*this);
  if (!count) return mPages.Contains(key);
  *count = mPages.CountRecords(key);
  return *count != 0;
}

RecID FBL_SecondaryIndex::FindRecord(const void* key) {
  const FBL_OpenedFile opened(*this);
  return mPages.FindRecord(key);
}

FBL_SecondaryIndex::Range FBL_SecondaryIndex::FindBounds(const void* low, bool includeLow,
                                                         const void* high, bool includeHigh) {
  // The range is half open: from is its first position, end the first one behind it. With keys 3,
  // 5, 5, 8 and a low bound of 5 it starts at the first 5 if inclusive, else at 8; a high bound of
  // 5 ends it before 8 if inclusive, else before the first 5.
  Range range{FBL_IndexPosition(FBL_IndexPosition::kBeforeFirst),
              FBL_IndexPosition(FBL_IndexPosition::kPastLast)};
  if (low) range.from = includeLow ? mPages.LowerBound(low) : mPages.UpperBound(low);
  if (high) range.end = includeHigh ? mPages.UpperBound(high) : mPages.LowerBound(high);
  return range;
}

template <class F>
void FBL_SecondaryIndex::Walk(const Range& range, F&& visit) {
  // Reading ahead pays only when the range spans several pages and these lie nearly in order in
  // the file; otherwise the scope covers 0 bytes.
  const bool readsAhead = range.from.page < range.end.page && Disorder() < kNearlyOrdered;
  const FBL_PrefetchScope ahead(*this, 0, readsAhead ? GetLength() : 0);
  mPages.Walk(range.from, range.end, visit);
}

void FBL_SecondaryIndex::RebuildWhenWronglyEmpty() {
  // An index without pages is right when its records have no keys, and then the counts agree.
  // Callers have the file open already, which Rebuild preserves.
  if (PageCount() == 0 && mKeyCount != RecordCount()) Rebuild();
}

std::unique_ptr<FBL_BitSet> FBL_SecondaryIndex::FindRange(const void* low, bool includeLow,
                                                          const void* high, bool includeHigh,
                                                          u32 bitCount) {
  const FBL_OpenedFile opened(*this);
  RebuildWhenWronglyEmpty();
  auto found =
      std::make_unique<FBL_BitSet>(bitCount != 0 ? bitCount : mField.GetRecordFile().maxRecID);
  // Compares the pointers, not the keys: equal keys at two addresses take the walk below.
  if (mIsUnique && low && low == high && includeLow && includeHigh) {
    found->Add(mPages.FindRecord(low));
    return found;
  }
  Walk(FindBounds(low, includeLow, high, includeHigh), [&](const FBL_PageRuns& runs, bool) {
    found->AddItems(runs.records);
    return true;
  });
  return found;
}

std::unique_ptr<FBL_ArraySet> FBL_SecondaryIndex::FindRangeSorted(const void* low, bool includeLow,
                                                                  const void* high,
                                                                  bool includeHigh) {
  const FBL_OpenedFile opened(*this);
  RebuildWhenWronglyEmpty();
  auto found = std::make_unique<FBL_ArraySet>();
  Walk(FindBounds(low, includeLow, high, includeHigh), [&](const FBL_PageRuns& runs, bool) {
    // Pages come in key order, so the records do too. A record with several keys in the range is
    // appended for each of them, while the bit set of FindRange holds it once.
    found->AppendItems(runs.records.data(), static_cast<u32>(runs.records.size()));
    return true;
  });
  return found;
}

void FBL_SecondaryIndex::VisitFrom(const void* from, Visitor visitor, void* context) {
  const FBL_OpenedFile opened(*this);
  Walk(FindBounds(from, true, nullptr, false), [&](const FBL_PageRuns& runs, bool) {
    // A page's records lie in one block that the runs divide: with counts 2 and 3 the first key
    // gets records 0 and 1, the second 2 to 4. So the pointer moves on by every run's count.
    const RecID* records = runs.records.data();
    for (const FBL_PageRuns::Run& run : runs.runs) {
      if (run.count != 0 && !visitor(context, run.key, {records, run.count})) return false;
      records += run.count;
    }
    return true;
  });
}

std::unique_ptr<FBL_ArraySet> FBL_SecondaryIndex::FindByKeySet(FBL_ArraySet& keys) {
  const FBL_OpenedFile opened(*this);
  // Null tells the caller that the index can't answer, unlike an empty set. The keys of the byte
  // kind are too short to be record numbers.
  if (PageCount() == 0 || mKind == Kind::kByte) return nullptr;
  keys.Sort();
  std::vector<const void*> wanted;
  wanted.reserve(keys.Count());
  for (const RecID& key : keys.Items()) {
    // Sorting has put equal numbers side by side, so 4, 4, 7 leaves two keys, ascending as
    // VisitKeys needs them. The pointers lead into the set itself, which must stay unchanged until
    // the visit ends.
    if (wanted.empty() || Load<u32>(wanted.back()) != key) wanted.push_back(&key);
  }
  auto found = std::make_unique<FBL_ArraySet>();
  VisitKeys(wanted, [&](u32, std::span<const RecID> records) {
    found->AppendItems(records.data(), static_cast<u32>(records.size()));
  });
  return found;
}

void FBL_SecondaryIndex::MapThrough(FBL_SM& from, FBL_SM& to) {
  if (mKind == Kind::kByte) return;
  VisitFrom(nullptr, [&](const void* key, std::span<const RecID> records) {
    const u32 parent = Load<u32>(key);
    // With key 3 and from[3] = 12, record 7 gets to[7] = 12. A key beyond the map gives 0, and
    // entries of records without a key aren't touched.
    const u32 place = parent < from.EntryCount() ? from.GetEntry(parent) : 0;
    for (const RecID record : records) {
      if (record < to.EntryCount()) to.SetEntry(record, place);
    }
    return true;
  });
}

void FBL_SecondaryIndex::FillSortKeys(FBL_SM& map, u32 first) {
  const FBL_OpenedFile opened(*this);
  // One below the first place, since each new key counts up before it is used; for a first of 0
  // this wraps around and comes back to 0.
  u32 place = first - 1;
  Walk(FindBounds(nullptr, false, nullptr, false), [&](const FBL_PageRuns& runs, bool isContinued) {
    const RecID* record = runs.records.data();
    for (const FBL_PageRuns::Run& run : runs.runs) {
      // A key that goes on from the page before keeps its place. Counting from 1, a page with A, B
      // and a next one with more of B, then C, gives 1, 2, 2, 3. Only the first run of a page can
      // be continued, so the flag is cleared after it.
      if (!isContinued) ++place;
      isContinued = false;
      for (const RecID* const end = record + run.count; record != end; ++record) {
        // Record 0 is left out because entry 0 of the map holds the flag set at the end.
        if (*record != 0 && *record < map.EntryCount()) map.SetEntry(*record, place);
      }
    }
    return true;
  });
  // Counting from 1, four records with keys A, B, B, C end at place 3, so the entry becomes 1;
  // with four different keys the last place is 4 and it becomes 0.
  map.SetEntry(0, place != RecordCount() ? 1 : 0);
  map.Flush();
}
