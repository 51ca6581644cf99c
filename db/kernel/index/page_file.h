// An embedded file of pages in an order of their own: the files of secondary indexes and of
// variable-length values.
#pragma once

#include <span>
#include <utility>
#include <vector>

#include "db/kernel/storage/cache.h"
#include "db/kernel/storage/embedded_file.h"

class FBL_PageFile;

// A page in the cache, pinned there as long as this exists. Its bytes are changed in place and are
// always in the file's byte order: integers go through Get and Set. Keep only a few at a time, and
// none across an operation that may move pages (inserting, removing, defragmenting).
class FBL_PhysicalPage {
 public:
  FBL_PhysicalPage() = default;

  u32 Number() const { return mNumber; }  // physical, from 1; 0: no page
  u8* Data() const { return mData; }
  u32 Size() const;
  bool IsSwapped() const { return mIsSwapped; }  // stored in the other byte order

  template <class T>
  T Get(u32 offset) const;
  template <class T>
  void Set(u32 offset, std::type_identity_t<T> value);  // doesn't mark the page

  void MarkDirty() { MarkDirty(0, Size()); }
  void MarkDirty(u32 offset, u32 length);

 private:
  friend class FBL_PageFile;
  FBL_PhysicalPage(FBL_PageFile& file, FBL_Block& block, u32 number, u8* data);

  FBL_PageFile* mFile = nullptr;
  FBL_PinnedBlock mBlock;
  u32 mNumber = 0;
  u8* mData = nullptr;
  bool mIsSwapped = false;
};

// Pages have a logical number, their place in the order that the owner of the file gives them, and
// a physical one, their place in the file. The first physical pages hold the inventory, which leads
// from one to the other, so that a page can be put between two others without moving them.
// Consecutive logical pages may be joined into groups. page_file.cpp describes the layout.
//
// Everything but Create needs the file open. Numbers that the inventory can't map throw 372, or 348
// in the file of a VarChar field.
//
// Subclasses call StoreState in their destructors.
class FBL_PageFile : public FBL_EmbededFile {
 public:
  static constexpr u32 kMinPageSize = 1024;

  void Open() override;
  void Flush() override;
  void StoreState() override;
  u32 GetClusterSize(u64 offset) override;
  void GetPrefetchRange(u64& start, u64& end, u32& unit) override;
  void ResetState() override;
  void SetCipher(const FBL_CipherHandle& cipher, CipherUse use) override;

  u32 GetPageSize() const { return mPageSize; }
  u32 PageCount() const { return static_cast<u32>(mWords.size()); }  // logical pages

  FBL_PhysicalPage GetPage(u32 logical);
  FBL_PhysicalPage GetPhysicalPage(u32 physical);
  u32 PhysicalOf(u32 logical);
  u32 LogicalOf(u32 physical);  // 0 when no logical page is there

  // All logical pages, in the order in which they lie in the file: the fastest to read them in.
  std::vector<u32> PagesInFileOrder();

  FBL_PhysicalPage InsertPage(u32 logical);  // a page of zeros before that one, or at the end
  void RemovePage(u32 logical);
  void RemovePages(std::span<const u32> logical);  // ascending
  void RemovePagesFrom(u32 logical);               // that one and all behind it

  bool IsGroupMember(u32 logical);
  bool IsGroupStart(u32 logical);
  void SetGroupMember(u32 logical);
  void SetGroupStart(u32 logical);
  u32 GroupStart(u32 logical);  // the page itself when it starts a group; 0: there is no start
  u32 GroupEnd(u32 logical);    // the last page of the group

  // 0 when the pages lie in the file in their logical order, up to 255 when they don't at all.
  // Below kNearlyOrdered it pays to read the whole file ahead.
  static constexpr u8 kNearlyOrdered = 21;
  u8 Disorder();

  // Rewrites the file in logical order. A failure leaves it as it was.
  virtual void Defragment();

 protected:
  enum class Use { kIndex, kVarChar };

  // dataStart: where the first page lies; the bytes before it are the subclass's.
  FBL_PageFile(FBL_DataFile& container, FBL_FileId id, Use use, u32 dataStart, u32 pageSize);

  // The subclass's header, of which the page file uses the inventory page count and the page size.
  // What is read is checked: sizes and counts that can't be right throw as above.
  virtual void ReadHeader() = 0;
  virtual void WriteHeader() = 0;

  // Called while both physical pages hold the bytes, before the old one gets others or goes.
  virtual void OnPageMoved(u32 /*from*/, u32 /*to*/) {}
  using Moves = std::span<const std::pair<u32, u32>>;  // from, to: no page stands in two of them
  virtual void OnPagesMoved(Moves moves) {
    for (const auto& [from, to] : moves) OnPageMoved(from, to);
  }

  // Forgets everything read from the file and drops its cached blocks unwritten; the next Open
  // reads the header again.
  virtual void Reset();

  // Reads the header and the inventory unless they are known.
  void RequireInventory();

  void MarkHeaderChanged() { mIsHeaderChanged = true; }

  // For Create: an empty file with one inventory page, header written, left closed. Nothing when
  // the file exists.
  void CreatePages();

  u16 mInventoryPages = 0;  // 0: the header has not been read
  u32 mPageSize;
  bool mIsHeaderChanged = false;

 private:
  friend class FBL_PhysicalPage;
  friend class FBL_PageOptimiser;

  static constexpr u32 kPhysicalMask = 0x3FFFFFFF;  // of a word

  // The inventory is kept in memory as a whole. Its changes are written to the file's blocks when
  // the file is flushed, with the header.
  void ReadInventory();
  void ForgetInventory();
  void StoreWords(u32 first, u32 end);
  void StoreInventory();

  u64 OffsetOf(u32 physical) const;
  u32 PhysicalPages() const { return mInventoryPages + static_cast<u32>(mWords.size()); }
  u32& WordOf(u32 logical) {
    return logical - 1 < mWords.size() ? mWords[logical - 1] : FindWord(logical);
  }
  u32& FindWord(u32 logical);
  u32 CountDescents(u32 first, u32 last) const;
  static u32 WithPhysical(u32 word, u32 physical);  // keeps the group bits
  void SetPhysical(u32 logical, u32 physical);
  FBL_PhysicalPage LoadPage(u32 physical);
  void CopyPage(u32 from, u32 to);
  void AppendZeroPages(u32 count);
  void CutBehindPages();
  void AddInventoryPage(u32 newPlace);
  void RemoveInventoryPage();
  void LeaveGroup(u32 logical);
  std::vector<u32> WordsWithout(std::span<const u32> removed) const;
  [[noreturn]] void ThrowDamaged() const;

  Use mUse;
  u32 mDataStart;
  std::vector<u32> mWords;  // one per logical page
  u32 mDescents = 0;        // pages that lie before their logical predecessor in the file
  u32 mUnstoredFirst = 0;   // words [first, end) that aren't written yet
  u32 mUnstoredEnd = 0;
};

#include "db/kernel/base/byte_order.h"

inline u32 FBL_PhysicalPage::Size() const {
  return mFile->GetPageSize();
}

inline u32 FBL_PageFile::PhysicalOf(u32 logical) {
  const u32 physical = WordOf(logical) & kPhysicalMask;
  if (physical <= mInventoryPages || physical > PhysicalPages()) ThrowDamaged();
  return physical;
}

template <class T>
T FBL_PhysicalPage::Get(u32 offset) const {
  return LoadStored<T>(mData + offset, mIsSwapped);
}

template <class T>
void FBL_PhysicalPage::Set(u32 offset, std::type_identity_t<T> value) {
  StoreStored<T>(mData + offset, value, mIsSwapped);
}
