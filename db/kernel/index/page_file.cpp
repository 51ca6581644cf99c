// Layout of a page file. Integers are in the container's byte order.
//
//   0 .. data start    the subclass's: its header, with the number of inventory pages and the page
//                      size, and anything else it keeps there
//   data start ..      the physical pages 1, 2, ... of page size bytes each: first the inventory
//                      pages, then the data pages
//
// The inventory is one array of u32 words that runs through its pages. Word n, counted from 1,
// belongs to logical page n:
//
//   bits 0-29   the physical page
//   bit 30      the page is the first of a group (bit 31 is set too)
//   bit 31      the page belongs to a group
//
// There are as many logical pages as data pages. The words behind them are 0 or left over.
#include "db/kernel/index/page_file.h"

#include <algorithm>
#include <numeric>

#include "db/kernel/base/error.h"
#include "db/kernel/index/page_optimiser.h"
#include "db/kernel/storage/data_file.h"

namespace {

constexpr u32 kGroupStart = 0x40000000;
constexpr u32 kGroupMember = 0x80000000;
constexpr u32 kGroupBits = kGroupStart | kGroupMember;

constexpr u32 kMaxPageSize = 65536;
constexpr u32 kPiece = 32 * 1024;
constexpr u32 kSmallPiece = 4 * 1024;
constexpr u32 kMaxInventoryPages = 65535;

}  // namespace

FBL_PhysicalPage::FBL_PhysicalPage(FBL_PageFile& file, FBL_Block& block, u32 number, u8* data)
    : mFile(&file), mBlock(block), mNumber(number), mData(data), mIsSwapped(file.IsSwapped()) {}

void FBL_PhysicalPage::MarkDirty(u32 offset, u32 length) {
  mFile->GetCache().MarkBlockDirty(*mBlock, mFile->OffsetOf(mNumber) + offset, length);
}

FBL_PageFile::FBL_PageFile(FBL_DataFile& container, FBL_FileId id, Use use, u32 dataStart,
                           u32 pageSize)
    : FBL_EmbededFile(container, id), mPageSize(pageSize), mUse(use), mDataStart(dataStart) {}

void FBL_PageFile::ThrowDamaged() const {
  if (mUse == Use::kIndex) throw xFBL_InvPage();
  throw xFBL_InvPageVarChar();
}

// --- The file ------------------------------------------------------------------------------------

void FBL_PageFile::Open() {
  FBL_EmbededFile::Open();
  if (!IsOpen() || mInventoryPages != 0) return;
  try {
    ReadInventory();
  } catch (...) {
    FBL_EmbededFile::Close();
    throw;
  }
}

void FBL_PageFile::Flush() {
  StoreState();
  FBL_EmbededFile::Flush();
}

void FBL_PageFile::StoreState() {
  if (!mIsHeaderChanged && mUnstoredEnd == 0) return;
  FBL_OpenedFile opened(*this);
  if (!IsOpen()) return;  // it is gone
  StoreInventory();
  opened.Close();
}

u32 FBL_PageFile::GetClusterSize(u64 offset) {
  if (offset < OffsetOf(mInventoryPages + 1)) return mPageSize;
  return FBL_EmbededFile::GetClusterSize(offset);
}

// Reading ahead begins behind the inventory. Without it, pages are read in pieces all the same: a
// file that fits into the cache will be there as a whole before long, and of a larger one it costs
// no more to take what the operating system reads at once.
void FBL_PageFile::GetPrefetchRange(u64& start, u64& end, u32& unit) {
  FBL_EmbededFile::GetPrefetchRange(start, end, unit);
  if (end == 0) {
    end = mLength;
    unit = mLength <= GetCache().Capacity() ? kPiece : kSmallPiece;
  }
  start = std::max(start, OffsetOf(mInventoryPages + 1));
}

void FBL_PageFile::ResetState() {
  FBL_EmbededFile::ResetState();
  ForgetInventory();
}

// What was read with other ciphers may have been noise: the inventory is read again.
void FBL_PageFile::SetCipher(const FBL_CipherHandle& cipher, CipherUse use) {
  if ((use == kEncryptor ? GetWriteCipher() : GetReadCipher()) == cipher) return;
  Flush();
  FBL_EmbededFile::SetCipher(cipher, use);
  ForgetInventory();
}

void FBL_PageFile::Reset() {
  ForgetInventory();
  GetCache().DropFileBlocks(*this);
}

void FBL_PageFile::CreatePages() {
  if (Exists()) return;
  FBL_EmbededFile::Create();
  FBL_EmbededFile::Open();
  try {
    SetLength(mDataStart + mPageSize);
    ForgetInventory();
    mInventoryPages = 1;
    MarkHeaderChanged();
    Flush();
  } catch (...) {
    FBL_EmbededFile::Close();
    FBL_EmbededFile::Delete();  // half a file would count as a damaged one
    throw;
  }
  FBL_EmbededFile::Close();
}

// --- The inventory -------------------------------------------------------------------------------

void FBL_PageFile::ReadInventory() {
  const u32 knownPageSize = mPageSize;
  try {
    const u64 length = GetLength();
    if (length < mDataStart) ThrowDamaged();
    ReadHeader();
    if (mInventoryPages == 0 || mPageSize < kMinPageSize || mPageSize > kMaxPageSize) {
      ThrowDamaged();
    }
    const u64 pages = (length - mDataStart) / mPageSize;
    const u64 room = u64{mInventoryPages} * (mPageSize / 4);
    if (pages < mInventoryPages || pages - mInventoryPages > room) ThrowDamaged();

    mWords.resize(static_cast<u32>(pages) - mInventoryPages);
    SetPosition(mDataStart);
    if (!mWords.empty()) Read(mWords.data(), static_cast<u32>(mWords.size() * 4));
    if (IsSwapped()) {
      for (u32& word : mWords) word = ReverseBytes(word);
    }
    mDescents = CountDescents(2, PageCount());
  } catch (...) {
    ForgetInventory();
    mPageSize = knownPageSize;
    throw;
  }
}

void FBL_PageFile::ForgetInventory() {
  mInventoryPages = 0;
  mIsHeaderChanged = false;
  mWords.clear();
  mDescents = 0;
  mUnstoredFirst = mUnstoredEnd = 0;
}

void FBL_PageFile::StoreWords(u32 first, u32 end) {
  mUnstoredFirst = mUnstoredEnd == 0 ? first : std::min(mUnstoredFirst, first);
  mUnstoredEnd = std::max(mUnstoredEnd, end);
  if (mUse == Use::kIndex) MarkHeaderChanged();  // with the directory
}

void FBL_PageFile::StoreInventory() {
  if (mInventoryPages == 0) return;
  if (mIsHeaderChanged) {
    WriteHeader();
    mIsHeaderChanged = false;
  }
  // The inventory may have become shorter since.
  mUnstoredEnd = std::min(mUnstoredEnd, mInventoryPages * (mPageSize / 4) + 1);
  if (mUnstoredFirst < mUnstoredEnd) {
    std::vector<u32> words(mUnstoredEnd - mUnstoredFirst);  // 0 behind the last logical page
    const u32 before = mUnstoredFirst - 1;
    if (before < PageCount()) {
      const u32 known = std::min(mUnstoredEnd - 1, PageCount()) - before;
      std::copy_n(mWords.begin() + before, known, words.begin());
    }
    if (IsSwapped()) {
      for (u32& word : words) word = ReverseBytes(word);
    }
    SetPosition(mDataStart + u64{before} * 4);
    Write(words.data(), static_cast<u32>(words.size() * 4));
  }
  mUnstoredFirst = mUnstoredEnd = 0;
}

void FBL_PageFile::RequireInventory() {
  if (mInventoryPages == 0) ReadInventory();
}

u32& FBL_PageFile::FindWord(u32 logical) {
  RequireInventory();
  if (logical - 1 >= PageCount()) ThrowDamaged();
  return mWords[logical - 1];
}

u32 FBL_PageFile::LogicalOf(u32 physical) {
  // From the end, since what is asked for is mostly the last page of a file that grew at its end.
  for (u32 logical = PageCount(); logical != 0; --logical) {
    if ((mWords[logical - 1] & kPhysicalMask) == physical) return logical;
  }
  return 0;
}

std::vector<u32> FBL_PageFile::PagesInFileOrder() {
  std::vector<u32> order(PhysicalPages());
  for (u32 logical = 1; logical <= PageCount(); ++logical) order[PhysicalOf(logical) - 1] = logical;
  std::erase(order, 0);
  return order;
}

u32 FBL_PageFile::WithPhysical(u32 word, u32 physical) {
  return (word & kGroupBits) | physical;
}

void FBL_PageFile::SetPhysical(u32 logical, u32 physical) {
  u32& word = WordOf(logical);
  mDescents -= CountDescents(logical, logical + 1);
  word = WithPhysical(word, physical);
  mDescents += CountDescents(logical, logical + 1);
  StoreWords(logical, logical + 1);
}

// How many of the logical pages first to last lie before their predecessor.
u32 FBL_PageFile::CountDescents(u32 first, u32 last) const {
  u32 count = 0;
  const u32 end = std::min<u32>(last, static_cast<u32>(mWords.size()));
  for (u32 logical = std::max(first, 2u); logical <= end; ++logical) {
    if ((mWords[logical - 1] & kPhysicalMask) < (mWords[logical - 2] & kPhysicalMask)) ++count;
  }
  return count;
}

u8 FBL_PageFile::Disorder() {
  const u32 pages = PageCount();
  if (mDescents == 0) return 0;
  return static_cast<u8>((u64{mDescents} * 255 + pages - 2) / (pages - 1));  // rounded up
}

// --- Groups --------------------------------------------------------------------------------------

bool FBL_PageFile::IsGroupMember(u32 logical) {
  return logical - 1 < PageCount() && (mWords[logical - 1] & kGroupMember) != 0;
}

bool FBL_PageFile::IsGroupStart(u32 logical) {
  return logical - 1 < PageCount() && (mWords[logical - 1] & kGroupStart) != 0;
}

void FBL_PageFile::SetGroupMember(u32 logical) {
  WordOf(logical) |= kGroupMember;
  StoreWords(logical, logical + 1);
}

void FBL_PageFile::SetGroupStart(u32 logical) {
  WordOf(logical) |= kGroupBits;
  StoreWords(logical, logical + 1);
}

u32 FBL_PageFile::GroupStart(u32 logical) {
  WordOf(logical);
  while (logical != 0 && !IsGroupStart(logical)) --logical;
  return logical;
}

u32 FBL_PageFile::GroupEnd(u32 logical) {
  WordOf(logical);
  while (IsGroupMember(logical + 1) && !IsGroupStart(logical + 1)) ++logical;
  return logical;
}

// Keeps the group of a page right when the page goes: the next one becomes its start, and a single
// page that is left is no group. Changes the neighbours' words in memory only.
void FBL_PageFile::LeaveGroup(u32 logical) {
  const u32 end = GroupEnd(logical);
  if (IsGroupStart(logical)) {
    if (end == logical) return;
    u32& next = WordOf(logical + 1);
    next = end == logical + 1 ? next & ~kGroupBits : next | kGroupStart;
  } else if (IsGroupMember(logical) && end == logical && IsGroupStart(logical - 1)) {
    WordOf(logical - 1) &= ~kGroupBits;
  }
}

// --- Pages ---------------------------------------------------------------------------------------

u64 FBL_PageFile::OffsetOf(u32 physical) const {
  return mDataStart + u64{physical - 1} * mPageSize;
}

FBL_PhysicalPage FBL_PageFile::GetPage(u32 logical) {
  return GetPhysicalPage(PhysicalOf(logical));
}

FBL_PhysicalPage FBL_PageFile::GetPhysicalPage(u32 physical) {
  RequireInventory();
  if (physical - 1 >= PhysicalPages()) ThrowDamaged();
  return LoadPage(physical);
}

FBL_PhysicalPage FBL_PageFile::LoadPage(u32 physical) {
  const u64 offset = OffsetOf(physical);
  FBL_Block& block = GetCache().GetSpanBlock(*this, offset, mPageSize);
  return {*this, block, physical, block.Data() + (offset - block.Offset())};
}

// Behind the last page; they don't count until the inventory knows them.
void FBL_PageFile::AppendZeroPages(u32 count) {
  const u64 end = OffsetOf(PhysicalPages() + 1);
  const std::vector<u8> zeros(mPageSize);
  try {
    SetPosition(end);
    for (u32 i = 0; i < count; ++i) Write(zeros.data(), mPageSize);
  } catch (...) {
    CutBehindPages();
    throw;
  }
}

void FBL_PageFile::CutBehindPages() {
  SetLength(OffsetOf(PhysicalPages() + 1));
}

void FBL_PageFile::CopyPage(u32 from, u32 to) {
  const FBL_PhysicalPage source = LoadPage(from);
  FBL_PhysicalPage target = LoadPage(to);
  std::memcpy(target.Data(), source.Data(), mPageSize);
  target.MarkDirty();
}

FBL_PhysicalPage FBL_PageFile::InsertPage(u32 logical) {
  RequireInventory();
  const u32 pages = PageCount();
  if (logical - 1 > pages) ThrowDamaged();
  const u32 added = PhysicalPages() + 1;
  const bool isFull = pages >= mInventoryPages * (mPageSize / 4);
  if (isFull && mInventoryPages == kMaxInventoryPages) ThrowDamaged();

  // Everything that can fail comes before the first change of the inventory.
  AppendZeroPages(isFull ? 2 : 1);
  FBL_PhysicalPage page;
  try {
    page = LoadPage(added);
    if (isFull) AddInventoryPage(added + 1);
  } catch (...) {
    CutBehindPages();
    throw;
  }
  mDescents -= CountDescents(logical, logical);
  mWords.insert(mWords.begin() + (logical - 1), added);
  mDescents += CountDescents(logical, logical + 1);
  StoreWords(logical, pages + 2);
  return page;
}

// A full inventory takes the place of the first data page, which moves to the end of the file,
// behind the page that is being inserted.
void FBL_PageFile::AddInventoryPage(u32 newPlace) {
  const u32 place = mInventoryPages + 1;
  FBL_PhysicalPage emptied = LoadPage(place);
  CopyPage(place, newPlace);
  OnPageMoved(place, newPlace);
  std::memset(emptied.Data(), 0, mPageSize);
  emptied.MarkDirty();

  ++mInventoryPages;
  MarkHeaderChanged();
  if (const u32 moved = LogicalOf(place)) SetPhysical(moved, newPlace);
}

void FBL_PageFile::RemovePage(u32 logical) {
  const u32 removed = PhysicalOf(logical);
  const u32 pages = PageCount();
  const u32 last = PhysicalPages();
  if (removed != last) {
    CopyPage(last, removed);
    OnPageMoved(last, removed);
  }

  LeaveGroup(logical);
  if (removed != last) {
    if (const u32 moved = LogicalOf(last)) SetPhysical(moved, removed);
  }
  mDescents -= CountDescents(logical, logical + 1);
  mWords.erase(mWords.begin() + (logical - 1));
  mDescents += CountDescents(logical, logical);
  StoreWords(std::max(logical, 2u) - 1, pages + 1);
  CutBehindPages();

  if (logical != pages && mInventoryPages > 1 &&
      pages - 1 <= (mInventoryPages - 1) * (mPageSize / 4)) {
    RemoveInventoryPage();
  }
}

void FBL_PageFile::RemovePagesFrom(u32 logical) {
  RequireInventory();
  if (logical == 0 || logical > PageCount()) return;
  std::vector<u32> pages(PageCount() - logical + 1);
  std::iota(pages.begin(), pages.end(), logical);
  RemovePages(pages);
}

// All at once: one change of the file's length, and as few pages moved as can be.
void FBL_PageFile::RemovePages(std::span<const u32> removed) {
  if (removed.empty()) return;
  RequireInventory();
  const u32 pages = PageCount();
  if (removed.back() > pages) ThrowDamaged();
  const u32 end = PhysicalPages() - static_cast<u32>(removed.size());  // the last one that stays

  std::vector<u32> words = WordsWithout(removed);
  std::vector<u32> holes;
  for (const u32 page : removed) {
    const u32 physical = PhysicalOf(page);
    if (physical <= end) holes.push_back(physical);
  }
  std::vector<std::pair<u32, u32>> moves;
  for (u32& word : words) {
    const u32 physical = word & kPhysicalMask;
    if (physical <= end) continue;
    if (moves.size() == holes.size()) ThrowDamaged();
    const u32 place = holes[moves.size()];
    moves.emplace_back(physical, place);
    word = WithPhysical(word, place);
  }
  for (const auto& [from, to] : moves) CopyPage(from, to);
  OnPagesMoved(moves);
  mWords = std::move(words);
  mDescents = CountDescents(2, PageCount());
  StoreWords(1, pages + 1);
  CutBehindPages();
}

// The first page that is left of a group becomes its start; one that is left alone is no group.
std::vector<u32> FBL_PageFile::WordsWithout(std::span<const u32> removed) const {
  std::vector<u32> words;
  words.reserve(mWords.size() - removed.size());
  size_t groupStart = 0;
  bool hasShrunk = false;
  const auto endGroup = [&] {
    if (hasShrunk && groupStart < words.size()) {
      u32& first = words[groupStart];
      first = groupStart + 1 == words.size() ? first & ~kGroupBits : first | kGroupStart;
    }
    groupStart = words.size();
    hasShrunk = false;
  };
  auto next = removed.begin();
  for (u32 logical = 1; logical <= mWords.size(); ++logical) {
    const u32 word = mWords[logical - 1];
    if (!(word & kGroupMember) || (word & kGroupStart)) endGroup();
    if (next != removed.end() && *next == logical) {
      hasShrunk |= (word & kGroupMember) != 0;
      ++next;
    } else {
      words.push_back(word);
    }
  }
  endGroup();
  return words;
}

// The last page of the file takes its place.
void FBL_PageFile::RemoveInventoryPage() {
  const u32 place = mInventoryPages;
  const u32 last = PhysicalPages();
  CopyPage(last, place);
  OnPageMoved(last, place);
  --mInventoryPages;
  MarkHeaderChanged();
  if (const u32 moved = LogicalOf(last)) SetPhysical(moved, place);
  CutBehindPages();
}

void FBL_PageFile::Defragment() {
  FBL_OpenedFile opened(*this);
  if (Disorder() != 0) {
    FBL_PageOptimiser optimiser(*this);
    optimiser.Run();
  }
  opened.Close();
}
