/*
 * Copies a page file with its pages in logical order, as a task that can be stopped. Run has
 * WriteCopy fill a temporary file with the header, a renumbered inventory and the pages, lets it
 * replace the old file and then reads the inventory again, since the page places held in memory
 * are those of the old file.
 */
#include "db/kernel/index/page_optimiser.h"

#include <vector>

#include "db/kernel/base/error.h"

namespace {

// The new file while it is written; goes when it hasn't taken the old one's place.
class TemporaryCopy : public FBL_EmbededFile {
 public:
  explicit TemporaryCopy(FBL_PageFile& original)
      : FBL_EmbededFile(original.GetContainer(), {original.GetId().word, kKindConvertedValues, 0}) {
    SetCipher(original.GetWriteCipher(), kEncryptor);
    SetCipher(original.GetReadCipher(), kDecryptor);
    Create();
  }
  ~TemporaryCopy() override {
    if (isTaken) return;
    try {
      Close();
      Delete();
    } catch (const xFBL_Exception&) {  // it is a temporary file: the container drops it later
    }
  }

  bool isTaken = false;
};

}  // namespace

FBL_PageOptimiser::FBL_PageOptimiser(FBL_PageFile& file)
    : FBL_Task("Page defragmentation"), mFile(file) {}

void FBL_PageOptimiser::Run() {
  SetState(kRunning);
  const FBL_StTask running(*this);
  mFile.RequireInventory();

  TemporaryCopy copy(mFile);
  {
    const FBL_PrefetchScope ahead(mFile, 0, mFile.GetLength());
    WriteCopy(copy);
  }
  if (IsStopped()) return;
  copy.ReplaceFile(mFile);
  // Set only after ReplaceFile has returned: if that throws, the destructor still deletes the
  // copy.
  copy.isTaken = true;
  mFile.Reset();
  mFile.RequireInventory();
}

void FBL_PageOptimiser::WriteCopy(FBL_EmbededFile& copy) {
  FBL_OpenedFile opened(copy);
  const u32 inventoryPages = mFile.mInventoryPages;
  const u32 pageSize = mFile.mPageSize;

  mFile.StoreInventory();  // with the header
  std::vector<u8> start(mFile.mDataStart + inventoryPages * pageSize);
  mFile.SetPosition(0);
  mFile.Read(start.data(), mFile.mDataStart);
  for (u32 page = 1; page <= mFile.PageCount(); ++page) {
    // Logical page n goes right behind the inventory pages: with 2 of them, page 1 becomes
    // physical page 3. The loop below writes the pages in just this order, so both must change
    // together.
    const u32 word = FBL_PageFile::WithPhysical(mFile.mWords[page - 1], inventoryPages + page);
    StoreStored<u32>(&start[mFile.mDataStart + (page - 1) * 4], word, mFile.IsSwapped());
  }
  copy.Write(start.data(), static_cast<u32>(start.size()));

  FBL_ProgressPacer pacer(*this, mFile.PageCount());
  for (u32 page = 1; page <= mFile.PageCount() && !IsStopped(); ++page) {
    copy.Write(mFile.GetPage(page).Data(), pageSize);
    pacer.ItemDone();
  }
  opened.Close();
}
