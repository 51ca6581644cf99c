// Blocks of one size, cut from pages: the objects of a class. Whoever frees a block doesn't need to
// know its pool, all blocks can be visited, and a page without blocks in use goes back to the heap.
#pragma once

#include <cstddef>
#include <cstdint>

struct BlockPage {
  struct FreeBlock {
    FreeBlock* next;  // of the page, at an even address
  };
  struct Links {
    BlockPage* previous;
    BlockPage* next;
  };

  class BlockPool* pool;
  FreeBlock* freeBlocks;
  std::int32_t usedCount;
  Links inPool;
  Links inFree;  // only while it has free blocks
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
  // used are 0 behind the first word. All calls name the same size, which is a multiple of 4.
  void* Allocate(std::int32_t blockSize);
  static void Free(void* block);

  // Gives all pages back.
  void Clear();

  // Calls visit(block) for each block, used or free, of the pool or of one page.
  template <class Visitor>
  void VisitBlocks(std::int32_t blockSize, Visitor visit) const {
    for (BlockPage* page = mPages; page; page = page->inPool.next) {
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
  bool AddPage(std::int32_t blockSize);

  BlockPage* mPages;
  BlockPage* mFreePages;  // those with free blocks, the one that got one last first
};
