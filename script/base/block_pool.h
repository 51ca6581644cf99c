// Blocks of one size, cut from pages. Whoever frees a block doesn't need to know its pool, and a
// page whose blocks are all free goes back to the heap.
#pragma once

#include <cstddef>
#include <cstdint>

struct BlockPage {
  struct FreeBlock {
    FreeBlock* next;  // of the page, at an even address
  };

  class BlockPool* pool;
  BlockPage* previous;  // of the pool
  BlockPage* next;
  FreeBlock* freeBlocks;
  std::int32_t usedCount;
  // For the pool's user, 0 at first: pages in which something is to be found can form a list.
  std::int32_t markedCount;
  BlockPage* nextMarked;

  // The page of a block that is in use.
  static BlockPage* Of(void* block) {
    return reinterpret_cast<BlockPage*>(reinterpret_cast<std::uintptr_t>(block) & ~(kSize - 1));
  }

#ifdef __SANITIZE_ADDRESS__
  static constexpr std::uintptr_t kSize = 64;  // one block each: the heap notices its misuse
#else
  static constexpr std::uintptr_t kSize = 4096;
#endif
};

// A record of zeros is a pool without blocks.
class BlockPool {
 public:
  // Null where there is no memory. The contents aren't cleared, but those of a block that was never
  // used are 0 behind the first word. All calls name the same size, which
  // is a multiple of 4.
  void* Allocate(std::int32_t blockSize) {
    if ((!mFirst || !mFirst->freeBlocks) && !AddPage(blockSize)) return nullptr;
    BlockPage& page = *mFirst;
    BlockPage::FreeBlock* const block = page.freeBlocks;
    page.freeBlocks = block->next;
    page.usedCount++;
    if (!page.freeBlocks) MoveToEnd(page);
    return block;
  }

  static void Free(void* block) {
    BlockPage& page = *BlockPage::Of(block);
    const bool wasFull = !page.freeBlocks;
    auto* const freeBlock = static_cast<BlockPage::FreeBlock*>(block);
    freeBlock->next = page.freeBlocks;
    page.freeBlocks = freeBlock;
    page.usedCount--;
    if (wasFull || page.usedCount == 0) page.pool->Rearrange(page);
  }

  std::int32_t CountUsed() const;

  // Gives all pages back.
  void Clear();

  // Calls visit(block) for each block, used or free, of the pool or of one page.
  template <class Visitor>
  void VisitBlocks(std::int32_t blockSize, Visitor visit) const {
    for (BlockPage* page = mFirst; page; page = page->next) {
      VisitBlocks(*page, blockSize, visit);
    }
  }
  template <class Visitor>
  static void VisitBlocks(BlockPage& page, std::int32_t blockSize, Visitor visit) {
    char* block = reinterpret_cast<char*>(&page + 1);
    for (std::int32_t i = CountBlocks(blockSize); i > 0; i--, block += blockSize) visit(block);
  }

 private:
  // As many as a page has room for, and one at least.
  static std::int32_t CountBlocks(std::int32_t blockSize);

  // What is rarely needed stays apart from what each block takes.
  [[gnu::noinline]] bool AddPage(std::int32_t blockSize);
  [[gnu::noinline]] void MoveToEnd(BlockPage& page);
  // After a block of a full page, or the last one of any page, has become free.
  [[gnu::noinline]] void Rearrange(BlockPage& page);
  void LinkBetween(BlockPage* previous, BlockPage& page, BlockPage* next);
  void Unlink(BlockPage& page);

  // The pages that have free blocks come first.
  BlockPage* mFirst;
  BlockPage* mLast;
};
