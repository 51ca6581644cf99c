// Layout of the value file, in the container's byte order:
//
//   u16 inventory pages, u16 0, u32 page size; the pages begin at 1024 (see page_file.cpp)
//
// Logical pages are in the order of records. A data page of P bytes holds the values of count
// consecutive records:
//
//   0 ..            the bytes of the values, one after another
//   P - 4 - 2k      u16 offset of value k, for k = 0 to count: the last one ends the values
//   P - 2           u16 count
//
// Bytes and offsets that aren't part of this may be left over. Databases below format 390 have u32
// numbers here: offset k at P - 8 - 4k, the count at P - 4.
//
// The reference file holds a u32 for every physical page: its first record, or 0 for the pages of
// the inventory.
#include "db/kernel/index/var_char_file.h"

#include <algorithm>

#include "db/kernel/base/error.h"
#include "db/kernel/storage/data_file.h"

namespace {

constexpr u32 kDataStart = 1024;
constexpr RecID kNoRecord = 0xFFFFFFFF;

}  // namespace

// A data page and what its directory says.
class FBL_VarCharFile::Page : public FBL_PhysicalPage {
 public:
  // Throws when the directory and the end of the values can't be right.
  explicit Page(FBL_PhysicalPage page) : FBL_PhysicalPage(std::move(page)) {
    if (Count() > MaxCount(Size()) || End() > Size() - 4 - 2 * Count()) {
      throw xFBL_CorruptedVarChar();
    }
  }

  static u32 MaxCount(u32 pageSize) { return (pageSize - 4) / 2; }

  u32 Count() const { return Get<u16>(Size() - 2); }
  void SetCount(u32 count) { Set<u16>(Size() - 2, static_cast<u16>(count)); }

  // For value k; for k = Count() the end of the values.
  u32 Offset(u32 k) const { return Get<u16>(Size() - 4 - 2 * k); }
  void SetOffset(u32 k, u32 offset) { Set<u16>(Size() - 4 - 2 * k, static_cast<u16>(offset)); }
  u32 End() const { return Offset(Count()); }

  u32 FreeSpace() const { return Size() - 4 - 2 * Count() - End(); }
  bool IsSparse() const { return u64{FreeSpace()} * 5 >= u64{Size()} * 4; }

  // The offset of value k, which is there, and its length.
  u32 Locate(u32 k, u32& length) const {
    const u32 start = Offset(k);
    const u32 next = Offset(k + 1);
    if (start > next || next > End()) throw xFBL_CorruptedVarChar();
    length = next - start;
    return start;
  }

  // Moves what follows value k, so that it has `length` bytes from its offset on.
  void Resize(u32 k, u32 length) {
    u32 oldLength = 0;
    const u32 start = Locate(k, oldLength);
    const u32 oldEnd = End();
    const u32 change = length - oldLength;  // modulo 2^32, as the sums below
    std::memmove(Data() + start + length, Data() + start + oldLength, oldEnd - start - oldLength);
    if (length < oldLength) std::memset(Data() + (oldEnd + change), 0, oldLength - length);
    for (u32 i = k + 1; i <= Count(); ++i) SetOffset(i, Offset(i) + change);
  }
};

// --- The two files -------------------------------------------------------------------------------

FBL_VarCharFile::FBL_VarCharFile(FBL_DataFile& container, FBL_FileId id, u32 maxLength,
                                 FBL_EmbededFile& references)
    : FBL_PageFile(container, id, Use::kVarChar, kDataStart, PageSizeFor(maxLength)),
      mReferences(references) {}

FBL_VarCharFile::~FBL_VarCharFile() {
  try {
    StoreState();
  } catch (const xFBL_Exception&) {  // whoever needs to know has flushed
  }
}

// Room for the directory of two values and for two values of the greatest length, so that a page of
// two never has to be split.
u32 FBL_VarCharFile::PageSizeFor(u32 maxLength) {
  if (maxLength > kMaxLength) throw xFBL_Exception(kErrorInvalidFieldLength);
  const u32 needed = (maxLength + 2) * 2 + 4;
  return std::max(kMinPageSize, (needed + 1023) / 1024 * 1024);
}

void FBL_VarCharFile::Create() {
  CreatePages();
}

void FBL_VarCharFile::Open() {
  mReferences.Open();
  try {
    try {
      FBL_PageFile::Open();
    } catch (const xFBL_InvPageVarChar&) {
      // An enciphered table is opened before its key is known. Until then, or when the file really
      // is damaged, every use of the pages fails in the same way.
      FBL_EmbededFile::Open();
    }
  } catch (...) {
    mReferences.Close();
    throw;
  }
}

void FBL_VarCharFile::Close() {
  FBL_PageFile::Close();
  mReferences.Close();
}

void FBL_VarCharFile::ReadHeader() {
  u8 header[8];
  SetPosition(0);
  Read(header, sizeof header);
  mInventoryPages = LoadStored<u16>(header, IsSwapped());
  mPageSize = LoadStored<u32>(header + 4, IsSwapped());
}

void FBL_VarCharFile::WriteHeader() {
  u8 header[8] = {};
  StoreStored<u16>(header, mInventoryPages, IsSwapped());
  StoreStored<u32>(header + 4, mPageSize, IsSwapped());
  SetPosition(0);
  Write(header, sizeof header);
}

void FBL_VarCharFile::Reset() {
  FBL_PageFile::Reset();
  mFirstRecords.clear();
}

void FBL_VarCharFile::Defragment() {
  FBL_OpenedFile opened(*this);
  if (Disorder() != 0) {
    FBL_PageFile::Defragment();
    RebuildReferences();
  }
  opened.Close();
}

// --- References ----------------------------------------------------------------------------------

void FBL_VarCharFile::SetReference(u32 physical, RecID first) {
  u8 word[4];
  StoreStored<u32>(word, first, mReferences.IsSwapped());
  mReferences.SetPosition(u64{physical - 1} * 4);
  mReferences.Write(word, sizeof word);
}

u32 FBL_VarCharFile::GetReference(u32 physical) {
  const u64 position = u64{physical - 1} * 4;
  u8 word[4];
  if (position + sizeof word > mReferences.GetLength()) return 0;
  mReferences.SetPosition(position);
  mReferences.Read(word, sizeof word);
  return LoadStored<u32>(word, mReferences.IsSwapped());
}

void FBL_VarCharFile::OnPageMoved(u32 from, u32 to) {
  const std::pair move(from, to);
  OnPagesMoved({&move, 1});
}

void FBL_VarCharFile::OnPagesMoved(Moves moves) {
  for (const auto& [from, to] : moves) SetReference(to, GetReference(from));
  for (const auto& [from, to] : moves) SetReference(from, 0);
}

std::vector<RecID>& FBL_VarCharFile::FirstRecords() {
  RequireInventory();
  if (mFirstRecords.size() != PageCount()) ReadReferences();
  return mFirstRecords;
}

// The first records ascend with the logical pages. When they don't, the references belong to
// another order of the pages: the file was put in order.
void FBL_VarCharFile::ReadReferences() {
  std::vector<RecID> words(mInventoryPages + PageCount());
  const u64 stored = std::min<u64>(mReferences.GetLength(), words.size() * 4) / 4;
  if (stored != 0) {
    mReferences.SetPosition(0);
    mReferences.Read(words.data(), static_cast<u32>(stored * 4));
  }
  std::vector<RecID> firsts;
  firsts.reserve(PageCount());
  for (u32 page = 1; page <= PageCount(); ++page) {
    firsts.push_back(LoadStored<u32>(&words[PhysicalOf(page) - 1], mReferences.IsSwapped()));
  }
  const bool ascend =
      std::adjacent_find(firsts.begin(), firsts.end(), std::greater_equal<>()) == firsts.end();
  if (firsts.empty() || (ascend && firsts.front() == 1)) {
    mFirstRecords = std::move(firsts);
  } else {
    RebuildReferences();
  }
}

void FBL_VarCharFile::RebuildReferences() {
  std::vector<RecID> firsts;
  std::vector<u32> words(mInventoryPages + PageCount());
  RecID next = 1;
  for (u32 logical = 1; logical <= PageCount(); ++logical) {
    const Page page(GetPage(logical));
    firsts.push_back(next);
    StoreStored<u32>(&words[page.Number() - 1], next, mReferences.IsSwapped());
    next += page.Count();
  }
  if (!mReferences.IsReadOnly()) {
    mReferences.SetLength(words.size() * 4);
    mReferences.SetPosition(0);
    if (!words.empty()) mReferences.Write(words.data(), static_cast<u32>(words.size() * 4));
  }
  mFirstRecords = std::move(firsts);
}

// --- Pages ---------------------------------------------------------------------------------------

// The page that holds the record, or the last one for a record behind all pages.
u32 FBL_VarCharFile::FindPage(RecID record) {
  const std::vector<RecID>& firsts = FirstRecords();
  const auto after = std::upper_bound(firsts.begin(), firsts.end(), record);
  if (after == firsts.begin() && !firsts.empty()) throw xFBL_CorruptedVarChar();
  return static_cast<u32>(after - firsts.begin());
}

FBL_VarCharFile::Page FBL_VarCharFile::AddPage(u32 logical, RecID first) {
  std::vector<RecID>& firsts = FirstRecords();
  SetReference(mInventoryPages + PageCount() + 1, first);  // first, since this can fail
  Page page(InsertPage(logical));
  firsts.insert(firsts.begin() + (logical - 1), first);
  return page;
}

void FBL_VarCharFile::CutReferences() {
  mReferences.SetLength(u64{mInventoryPages + PageCount()} * 4);
}

// The values must be on other pages. A failure leaves everything as it was.
void FBL_VarCharFile::DropPages(std::span<const u32> pages) {
  std::vector<RecID>& firsts = FirstRecords();
  const u32 last = mInventoryPages + PageCount();
  SetReference(last, GetReference(last));  // a failure to load it comes before any change
  if (pages.size() == 1) {
    RemovePage(pages.front());
  } else {
    RemovePages(pages);
  }
  for (const u32 logical : pages) firsts[logical - 1] = kNoRecord;
  std::erase(firsts, kNoRecord);
  CutReferences();
}

void FBL_VarCharFile::DropPagesFrom(u32 logical) {
  RemovePagesFrom(logical);
  mFirstRecords.resize(logical - 1);
  CutReferences();
}

// --- Values --------------------------------------------------------------------------------------

u32 FBL_VarCharFile::ReadValue(RecID record, void* out, u32 maxLength) {
  const u32 logical = FindPage(record);
  const Page page(GetPage(logical));
  const u32 k = record - mFirstRecords[logical - 1];
  if (k >= page.Count()) throw xFBL_CorruptedVarChar();
  u32 length = 0;
  const u32 offset = page.Locate(k, length);
  length = std::min(length, maxLength);
  if (length != 0) std::memcpy(out, page.Data() + offset, length);
  return length;
}

void FBL_VarCharFile::WriteValue(RecID record, const void* data, u32 length) {
  RequireInventory();
  if (length > (GetPageSize() - 8) / 2) throw xFBL_CorruptedVarChar();
  u32 offset = 0;
  bool shrinks = false;
  {
    Page page = MakeRoom(record, length, offset, shrinks);
    if (length != 0) std::memcpy(page.Data() + offset, data, length);
    page.MarkDirty();
  }
  if (shrinks) MergeIfSparse(FindPage(record));
}

// The page that holds the record from now on, with `length` bytes for its value at the offset.
FBL_VarCharFile::Page FBL_VarCharFile::MakeRoom(RecID record, u32 length, u32& offset,
                                                bool& shrinks) {
  if (PageCount() == 0) {
    if (record != 1) throw xFBL_CorruptedVarChar();
    return AppendValue(AddPage(1, 1), length, offset);
  }
  for (;;) {
    const u32 logical = FindPage(record);
    Page page(GetPage(logical));
    const u32 k = record - mFirstRecords[logical - 1];
    if (k >= page.Count()) {
      if (k > page.Count() || logical != PageCount()) throw xFBL_CorruptedVarChar();
      const bool fits = page.Count() == 0 || length + 4 <= page.FreeSpace();
      return AppendValue(fits ? std::move(page) : AddPage(logical + 1, record), length, offset);
    }

    u32 oldLength = 0;
    offset = page.Locate(k, oldLength);
    if (length <= oldLength + page.FreeSpace()) {
      if (length != oldLength) page.Resize(k, length);
      shrinks = length < oldLength;
      return page;
    }
    Split(std::move(page), logical);
  }
}

FBL_VarCharFile::Page FBL_VarCharFile::AppendValue(Page page, u32 length, u32& offset) {
  const u32 count = page.Count();
  offset = page.End();
  page.SetOffset(count + 1, offset + length);
  page.SetCount(count + 1);
  page.MarkDirty();
  return page;
}

// Moves the values of the second half to a new page behind this one.
void FBL_VarCharFile::Split(Page page, u32 logical) {
  const u32 half = (page.Size() - 8) / 2;
  const u32 count = page.Count();
  const auto sizeBefore = [&](u32 k) { return 2 * k + page.Offset(k); };
  u32 k = count / 2;
  if (sizeBefore(k) < half) {
    while (k < count && sizeBefore(k) <= half) ++k;
    --k;
  } else {
    while (k > 1 && sizeBefore(k) > half) --k;
  }
  if (k == 0 || page.Offset(k) > page.End()) throw xFBL_CorruptedVarChar();

  Page next = AddPage(logical + 1, mFirstRecords[logical - 1] + k);
  page = Page(GetPage(logical));  // it may have been moved
  const u32 start = page.Offset(k);
  const u32 end = page.End();
  std::memcpy(next.Data(), page.Data() + start, end - start);
  for (u32 i = 0; i <= count - k; ++i) next.SetOffset(i, page.Offset(k + i) - start);
  next.SetCount(count - k);
  next.MarkDirty();

  std::memset(page.Data() + start, 0, end - start);
  for (u32 i = k + 1; i <= count; ++i) page.SetOffset(i, 0);
  page.SetCount(k);
  page.MarkDirty();
}

// Two neighbours of which each is hardly used become one.
void FBL_VarCharFile::MergeIfSparse(u32 logical) {
  if (logical == 1) return;
  const Page page(GetPage(logical));
  if (!page.IsSparse()) return;
  if (mJoinsLater) {
    const RecID first = mFirstRecords[logical - 1];
    if (mSparsePages.empty() || mSparsePages.back() != first) mSparsePages.push_back(first);
    return;
  }
  Page previous(GetPage(logical - 1));
  if (!previous.IsSparse()) return;

  const u32 count = previous.Count();
  MoveAllBehind(previous, page);
  try {
    DropPages({&logical, 1});
  } catch (const xFBL_Exception&) {  // they can stay as they are
    previous.SetCount(count);
    previous.MarkDirty();
  }
}

void FBL_VarCharFile::EndManyChanges() {
  mJoinsLater = false;
  std::vector<RecID> sparse;
  sparse.swap(mSparsePages);
  std::sort(sparse.begin(), sparse.end());
  sparse.erase(std::unique(sparse.begin(), sparse.end()), sparse.end());
  PageCounts grown;
  try {
    std::vector<u32> emptied;
    for (const RecID first : sparse) {
      const u32 logical = FindPage(first);
      if (logical <= 1 || mFirstRecords[logical - 1] != first) continue;  // it is gone
      // The values of the page before may have gone to another one just now.
      const bool isBehindEmptied = !emptied.empty() && emptied.back() == logical - 1;
      const u32 target = isBehindEmptied ? grown.back().first : logical - 1;
      const Page page(GetPage(logical));
      Page previous(GetPage(target));
      if (!page.IsSparse() || !previous.IsSparse()) continue;
      if (!isBehindEmptied) grown.emplace_back(target, previous.Count());
      MoveAllBehind(previous, page);
      emptied.push_back(logical);
    }
    if (!emptied.empty()) DropPages(emptied);
  } catch (const xFBL_Exception&) {  // they can stay as they are
    ShrinkAgain(grown);
  }
}

void FBL_VarCharFile::ShrinkAgain(const PageCounts& pages) {
  for (const auto& [logical, count] : pages) {
    try {
      Page page(GetPage(logical));
      page.SetCount(count);
      page.MarkDirty();
    } catch (const xFBL_Exception&) {  // it has values twice that are found on the next page
    }
  }
}

void FBL_VarCharFile::MoveAllBehind(Page& target, const Page& page) {
  const u32 shift = target.End();
  const u32 count = target.Count();
  std::memcpy(target.Data() + shift, page.Data(), page.End());
  for (u32 i = 1; i <= page.Count(); ++i) target.SetOffset(count + i, shift + page.Offset(i));
  target.SetCount(count + page.Count());
  target.MarkDirty();
}

// As many as fit; returns their number.
u32 FBL_VarCharFile::AppendEmptyValues(Page& page, u32 count) {
  const u32 added = std::min(count, page.FreeSpace() / 2);
  const u32 end = page.End();
  const u32 before = page.Count();
  for (u32 i = 1; i <= added; ++i) page.SetOffset(before + i, end);
  page.SetCount(before + added);
  page.MarkDirty();
  return added;
}

u32 FBL_VarCharFile::CountValues() {
  const std::vector<RecID>& firsts = FirstRecords();
  return firsts.empty() ? 0 : firsts.back() + Page(GetPage(PageCount())).Count() - 1;
}

void FBL_VarCharFile::SetValueCount(u32 records) {
  u32 last = CountValues();
  if (records < last) {
    CutValues(records);
    return;
  }

  if (PageCount() != 0) {
    Page page(GetPage(PageCount()));
    last += AppendEmptyValues(page, records - last);
  }
  while (last < records) {
    Page page = AddPage(PageCount() + 1, last + 1);
    const u32 added = std::min(records - last, Page::MaxCount(page.Size()));
    page.SetCount(added);
    page.MarkDirty();
    last += added;
  }
}

// Leaves the values of the records up to this one.
void FBL_VarCharFile::CutValues(RecID last) {
  const u32 pages = last == 0 ? 0 : FindPage(last);
  if (pages != 0) {
    Page page(GetPage(pages));
    page.SetCount(std::min(page.Count(), last - mFirstRecords[pages - 1] + 1));
    page.MarkDirty();
  }
  DropPagesFrom(pages + 1);
}

// --- Pages of older databases --------------------------------------------------------------------

namespace {

// Whether the page can be one with u32 numbers. In the current layout the same bytes read as a
// count or offsets out of range, unless all its values are empty: then both layouts mean the same.
bool HasOldLayout(const FBL_PhysicalPage& page) {
  const u32 size = page.Size();
  const u32 count = page.Get<u32>(size - 4);
  if (count > (size - 8) / 4) return false;
  u32 previous = 0;
  for (u32 k = 0; k <= count; ++k) {
    const u32 offset = page.Get<u32>(size - 8 - 4 * k);
    if (offset < previous || (k == 0 && offset != 0)) return false;
    previous = offset;
  }
  return previous <= size - 8 - 4 * count;
}

void ConvertPage(FBL_PhysicalPage& page) {
  const u32 size = page.Size();
  const u32 count = page.Get<u32>(size - 4);
  std::vector<u32> offsets;
  for (u32 k = 0; k <= count; ++k) offsets.push_back(page.Get<u32>(size - 8 - 4 * k));

  std::memset(page.Data() + size - 8 - 4 * count, 0, 8 + 4 * count);
  page.Set<u16>(size - 2, static_cast<u16>(count));
  for (u32 k = 0; k <= count; ++k) page.Set<u16>(size - 4 - 2 * k, static_cast<u16>(offsets[k]));
  page.MarkDirty();
}

}  // namespace

// All pages are looked at before the first one is changed. Pages in the current layout are left
// alone: an earlier conversion may have been cut off.
void FBL_VarCharFile::ConvertPages() {
  if (mIsConverted) return;
  RequireInventory();
  std::vector<u32> old;
  for (u32 logical = 1; logical <= PageCount(); ++logical) {
    const FBL_PhysicalPage page = GetPage(logical);
    if (HasOldLayout(page)) {
      old.push_back(logical);
    } else {
      const Page checked(GetPage(logical));
    }
  }
  for (const u32 logical : old) {
    FBL_PhysicalPage page = GetPage(logical);
    ConvertPage(page);
  }
  mIsConverted = true;
}

// --- Diagnosis -----------------------------------------------------------------------------------

namespace {

bool DiagnosePage(const FBL_PhysicalPage& page, RecID first, const FBL_BitSet& live, bool verbose,
                  FBL_String& report) {
  const u32 size = page.Size();
  const u32 count = page.Get<u16>(size - 2);
  const u32 maxCount = (size - 4) / 2;
  if (count > maxCount) {
    if (verbose) {
      report.Append("(!) ItemCount =").AppendULong(count);
      report.Append(" is bigger of max possible value =").AppendULong(maxCount).Append('\n');
    }
    return false;
  }

  bool isRight = true;
  const u32 limit = size - 4 - 2 * count;
  for (u32 k = 0; k < count; ++k) {
    const RecID record = first + k;
    const u32 offset = page.Get<u16>(size - 4 - 2 * k);
    const u32 next = page.Get<u16>(size - 6 - 2 * k);
    if (offset > limit) {
      isRight = false;
      if (verbose) {
        report.Append("(!) Offset of record ").AppendULong(record).Append(" is wrong. It is = ");
        report.AppendULong(offset).Append(" but can be maximum = ").AppendULong(limit).Append('\n');
      }
    }
    if (next < offset) {
      isRight = false;
      if (verbose) {
        report.Append("Next offset must be >=, but it is less. For RecID = ");
        report.AppendULong(record).Append('\n');
      }
    } else if (next != offset && !live.Include(record)) {
      isRight = false;
      if (verbose) {
        report.Append("(!) Length of deleted ").AppendULong(record).Append(" record is NOT zero\n");
      }
    }
  }
  return isRight;
}

}  // namespace

bool FBL_VarCharFile::Diagnose(FBL_String& report, bool verbose, FBL_DataBaseFile& records) {
  const std::unique_ptr<FBL_BitSet> live = records.ToBitSet();
  bool isRight = true;
  bool areReferencesRight = true;
  RecID expected = 1;
  try {
    RequireInventory();
    for (u32 logical = 1; logical <= PageCount(); ++logical) {
      const FBL_PhysicalPage page = GetPage(logical);
      const RecID first = GetReference(page.Number());
      FBL_String pageReport;
      if (first != expected) {
        areReferencesRight = false;
        pageReport.Append("(!) FirstRecID is not correct Must be ").AppendULong(expected);
        pageReport.Append(" but it is ").AppendULong(first).Append('\n');
      }
      if (!DiagnosePage(page, first, *live, verbose, pageReport)) {
        isRight = false;
        if (verbose) {
          report.Append("...........Page ").AppendULong(logical).Append('\n').Append(pageReport);
        }
      }
      expected += page.Get<u16>(page.Size() - 2);
    }
  } catch (const xFBL_Exception& failure) {
    isRight = false;
    if (verbose) report.Append("(!) ").Append(failure.what()).Append('\n');
  }
  if (!areReferencesRight && verbose) {
    report.Append("(!) RefFile is not correct. Must be rebuilt.\n");
  }
  return isRight && areReferencesRight;
}
